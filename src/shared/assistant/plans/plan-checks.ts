import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import {
  exactRecord,
  hex64,
  list,
  literal,
  matching,
  oneOf,
  plainRecord,
  safeInteger,
  text,
  type Fail,
} from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { isAssistantReceiptTargetId } from '#shared/canvas/assistant/receipt-targets.ts'
import { TOOL_SOURCE_SCHEMA } from '../formats/tool-source.ts'
import { PROJECT_UNDO_POLICY, type DigestPorts, type MutationKind, type PlanBinding } from './types.ts'

// What all plans have in common, checked once. Whatever can be worked out again from the tool call is worked out again.

export const COMMON_PLAN_KEYS = [
  'schema',
  'source',
  'binding',
  'operation',
  'changes',
  'actionTypes',
  'requiresConfirmation',
  'actionId',
  'executionKey',
  'canvasTransactionId',
  'undoTransactionId',
  'undoPolicy',
  'undoSnapshotDigest',
  'safeProjection',
  'intentDigest',
] as const

/** The same functions in the page and in the main process. */
export const DIGEST_PORTS: DigestPorts = Object.freeze({ digest, canonical: canonicalJson })

export const MUTATION_KINDS: readonly MutationKind[] = ['node', 'edge', 'group']
export const VISIBLE_NODE_REF = /^node-[a-f0-9]{64}$/
const MAX_BINDINGS = 256

/** A text without U+0000, U+0008, U+000B and U+000C; line feeds and tabs may stand in it. */
export function contentText(value: unknown, maxLength: number, fail: Fail, allowEmpty = false): string {
  const content = text(value, { maxLength, allowEmpty }, fail)
  return /[\u0000\b\v\f]/.test(content) ? fail() : content
}

export const titleText = (value: unknown, fail: Fail): string =>
  text(value, { maxLength: 160, allowEmpty: true, noControls: true }, fail)

export const targetId = (value: unknown, fail: Fail): string => (isAssistantReceiptTargetId(value) ? value : fail())

export const objectKindRef = (value: unknown, kind: string, fail: Fail): string =>
  matching(value, new RegExp(`^${kind}-[a-f0-9]{48}$`), fail)

export function without(record: UnknownRecord, key: string): UnknownRecord {
  const { [key]: _left, ...rest } = record
  return rest
}

export const planIds = (prefix: string, identity: string) => ({
  actionId: `${prefix}-${identity}`,
  executionKey: `${prefix}-execution-${identity}`,
  canvasTransactionId: `${prefix}-transaction-${identity}`,
  undoTransactionId: `${prefix}-undo-${identity}`,
})

/** The last step of making a plan: from here on no field can change unnoticed. */
export const sealPlan = <Body extends { readonly schema: string }>({ digest: hash }: DigestPorts, body: Body) => ({
  ...body,
  intentDigest: hash(body.schema, body),
})

export interface FrameRules {
  readonly ports: DigestPorts
  readonly schema: string
  readonly toolNames: readonly string[]
  /** The four ids of a plan are this prefix, a word for each, and the identity of the call. */
  readonly idPrefix: string
  readonly identity: (sourceDigest: string) => string
}

/** Checks the tool call, the plan's digest, its ids and its undo policy. Gives the arguments of the call. */
export function assertPlanFrame(plan: UnknownRecord, rules: FrameRules, fail: Fail): UnknownRecord {
  const { ports, schema, toolNames, idPrefix } = rules
  literal(plan.schema, schema, fail)
  if (plan.intentDigest !== ports.digest(schema, without(plan, 'intentDigest'))) fail()
  const source = plainRecord(plan.source, fail)
  literal(source.schema, TOOL_SOURCE_SCHEMA, fail)
  oneOf(source.toolName, toolNames, fail)
  const sourceDigest = ports.digest(TOOL_SOURCE_SCHEMA, without(source, 'sourceDigest'))
  literal(source.sourceDigest, sourceDigest, fail)

  for (const [key, id] of Object.entries(planIds(idPrefix, rules.identity(sourceDigest)))) literal(plan[key], id, fail)
  literal(plan.undoPolicy, PROJECT_UNDO_POLICY, fail)
  hex64(plan.undoSnapshotDigest, fail)
  safeInteger(plainRecord(plan.binding, fail).sceneRevision, { min: 0 }, fail)
  return plainRecord(source.arguments, fail)
}

/** The node that a plan names three times: by id, for the model, and within the capture. */
export function assertPlannedNode(plan: UnknownRecord, argumentRef: unknown, fail: Fail): void {
  titleText(plan.nodeTitle, fail)
  if (matching(plan.nodeRef, VISIBLE_NODE_REF, fail) !== argumentRef) fail()
  objectKindRef(plan.queryNodeRef, 'node', fail)
  hex64(plan.queryNodeDigest, fail)
}

export function assertSummary(plan: UnknownRecord, summary: string, fail: Fail): void {
  literal(exactRecord(plan.safeProjection, ['summary'], fail).summary, summary, fail)
}

export function assertSameData(ports: DigestPorts, value: unknown, expected: unknown, fail: Fail): void {
  if (ports.canonical(value) !== ports.canonical(expected)) fail()
}

const CHANGE_KEYS = ['kind', 'id', 'beforeDigest', 'afterDigest'] as const
export const readChange = (value: unknown, fail: Fail) => exactRecord(value, CHANGE_KEYS, fail)

/** Exactly one change, of the planned node itself. */
export function assertSingleNodeChange(changes: unknown, nodeId: unknown, fail: Fail): void {
  const [change] = list(changes, { min: 1, max: 1 }, (item) => readChange(item, fail), fail)
  literal(change!.kind, 'node', fail)
  literal(change!.id, nodeId, fail)
  if (hex64(change!.beforeDigest, fail) === hex64(change!.afterDigest, fail)) fail()
}

/** 1 to 256 objects, each named once by its id and once by its reference. */
export function readPlanBindings(value: unknown, kinds: readonly MutationKind[], fail: Fail): readonly PlanBinding[] {
  const bindings = list(
    value,
    { min: 1, max: MAX_BINDINGS },
    (item) => {
      const binding = exactRecord(item, ['kind', 'id', 'beforeDigest', 'queryRef', 'queryDigest'], fail)
      const kind = oneOf(binding.kind, kinds, fail)
      return {
        kind,
        id: targetId(binding.id, fail),
        beforeDigest: hex64(binding.beforeDigest, fail),
        queryRef: objectKindRef(binding.queryRef, kind, fail),
        queryDigest: hex64(binding.queryDigest, fail),
      }
    },
    fail,
  )
  assertDistinct(bindings.map(keyOf), fail)
  assertDistinct(
    bindings.map(({ queryRef }) => queryRef),
    fail,
  )
  return bindings
}

export const keyOf = ({ kind, id }: { readonly kind: unknown; readonly id: unknown }): string =>
  `${String(kind)}:${String(id)}`

export function assertDistinct(items: readonly unknown[], fail: Fail): void {
  if (new Set(items).size !== items.length) fail()
}
