/*
 * Holds the report on a focus move to its plan and turns it into the text that the model reads.
 * One table ties a presentation to its status and its summary, so a report names the presentation
 * and its other facts have to follow from that table and from the plan. The cleaned report is
 * frozen and carries a digest of its own facts. A stored report goes through the same check again
 * before its result is written out for the model.
 */
import { deepFreeze, digest, snapshotExact } from '#shared/kit/canonical-json.ts'
import { literal, refuseBare } from '#shared/kit/records.ts'
import { FOCUS_PLAN_SCHEMA, FOCUS_TOOL, type FocusPlan } from './focus-plan.ts'

// How the camera's move went, in words that are never the page's own.

export const FOCUS_REPORT_PROTOCOL = 'assistant-provider-canvas-focus-report-v2'
const CODE = 'ASSISTANT_PROVIDER_CANVAS_FOCUS_REPORT_V2_INVALID'
const STARTED = { status: 'verified', summary: '已发起节点定位，未修改画布内容' } as const
const SKIPPED = { status: 'cancelled', summary: '已跳过节点定位，未修改画布内容' } as const
const OUTCOMES = {
  started: STARTED,
  'already-visible': STARTED,
  discarded: SKIPPED,
  unavailable: SKIPPED,
  interrupted: SKIPPED,
} as const
export type FocusPresentation = keyof typeof OUTCOMES

export interface FocusReport {
  readonly protocol: typeof FOCUS_REPORT_PROTOCOL
  readonly tool: string
  readonly status: 'verified' | 'cancelled'
  readonly executionKey: string
  readonly intentDigest: string
  readonly mutationCount: 0
  readonly presentation: FocusPresentation
  readonly summary: string
  readonly resultDigest: string
}

/**
 * The summary has to stay last: the check below cuts off the last key to make it the optional one.
 */
const KEYS = [
  'protocol',
  'tool',
  'status',
  'executionKey',
  'intentDigest',
  'mutationCount',
  'presentation',
  'summary',
] as const

const fail = refuseBare(CODE)
/**
 * Asks for an own key, so that an inherited name such as "toString" is no presentation.
 */
const isPresentation = (value: unknown): value is FocusPresentation =>
  typeof value === 'string' && Object.hasOwn(OUTCOMES, value)

export function cleanFocusReportV2(value: unknown, plan: FocusPlan): FocusReport {
  const given = snapshotExact(value, KEYS, { code: CODE, label: 'focus report', requiredKeys: KEYS.slice(0, -1) })
  const { executionKey, intentDigest } = plan.primitiveIntent
  literal(plan.schema, FOCUS_PLAN_SCHEMA, fail)
  const { presentation } = given
  if (!isPresentation(presentation)) return fail()
  const { status, summary } = OUTCOMES[presentation]
  // With "discarded" the given status must be "cancelled". The summary is taken from the table,
  // whatever text was given.
  const report = {
    protocol: literal(given.protocol, FOCUS_REPORT_PROTOCOL, fail),
    tool: literal(given.tool, FOCUS_TOOL, fail),
    status: literal(given.status, status, fail),
    executionKey: literal(given.executionKey, executionKey, fail),
    intentDigest: literal(given.intentDigest, intentDigest, fail),
    mutationCount: literal(given.mutationCount, 0, fail),
    presentation,
    summary,
  }
  return deepFreeze({ ...report, resultDigest: digest(FOCUS_REPORT_PROTOCOL, report) })
}

/** What the model is told. */
export function focusSafeResultV2(stored: FocusReport, plan: FocusPlan): string {
  // The digest is not among KEYS, so it has to come off before the facts can be cleaned again.
  const { resultDigest: _digest, ...facts } = stored
  const { presentation, status, summary } = cleanFocusReportV2(facts, plan)
  return JSON.stringify({
    status: status === 'verified' ? 'succeeded' : 'cancelled',
    action: 'focus',
    summary,
    targetCount: plan.primitiveIntent.targets.length,
    presentation,
    mutationCount: 0,
    contentChanged: false,
    snapshotDigest: plan.arguments.snapshotDigest,
  })
}
