/*
 * Checks the report that a page sends back on a generation it has claimed. The outer envelope must
 * name the claim and its grant, the inner report the execution and intent of the same action, and
 * the status must belong to the phase. The caller gets a typed phase and status, or a refusal.
 */
import { GENERATION_CONTROL } from '#shared/assistant/formats/provider-canvas.ts'
import { refuseBare } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { ActionGrant } from '../evidence/action-grant.ts'
import { REPORT_PROTOCOL_V2 } from '../evidence/stored-reports.ts'
import type { OwnerClaim } from '../evidence/tool-report.ts'
import type { GenerationActionPlan } from '../plans/generation-action-plan.ts'
import { exact } from '../schema/fields.ts'

/** A generation that one page has claimed. */
export interface OwnedGeneration {
  readonly grant: ActionGrant
  readonly plan: GenerationActionPlan
  readonly claim: OwnerClaim
}

/** What a page may say of each phase. That it is so, is read from the saved canvas. */
const STATUSES = {
  reserve: ['reserved', 'rejected'],
  install: ['installed'],
  release: ['released'],
  reconcile: ['recover'],
} as const

type Phase = keyof typeof STATUSES

export interface GenerationControl {
  readonly phase: Phase
  readonly status: (typeof STATUSES)[Phase][number]
}

const fail = refuseBare('ASSISTANT_PROVIDER_CANVAS_GENERATION_CONTROL_V2_INVALID')

export function cleanGenerationControlReportV2(value: unknown, { claim, grant, plan }: OwnedGeneration) {
  const keys = ['protocol', 'actionGrantDigest', 'claimId', 'report'] as const
  const envelope = exact(value, keys, [], 'generation control envelope')
  const controlKeys = ['protocol', 'phase', 'status', 'executionKey', 'intentDigest'] as const
  const control = exact(envelope.report, controlKeys, [], 'generation control report')
  const { phase, status } = control
  // The claim id is compared as well as the digests, so a report made under another claim of the
  // same action is refused too.
  const isOfAction =
    envelope.protocol === REPORT_PROTOCOL_V2 &&
    envelope.actionGrantDigest === grant.actionGrantDigest &&
    envelope.claimId === claim.claimId &&
    control.protocol === GENERATION_CONTROL &&
    control.executionKey === grant.executionKey &&
    control.intentDigest === plan.primitiveIntent.intentDigest
  // The phase comes first, since STATUSES may only be indexed by one of its own keys. For example,
  // 'install' with 'reserved' is refused, because 'install' allows 'installed' alone.
  const isPhase =
    isOneOf(phase, Object.keys(STATUSES) as Phase[]) && isOneOf(status, STATUSES[phase] as readonly string[])
  return isOfAction && isPhase ? (control as unknown as GenerationControl) : fail()
}
