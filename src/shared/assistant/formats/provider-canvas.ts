/*
 * Checks both halves of an exchange about a planned canvas change: the command and the answer to
 * it. A command is copied under size limits, its identity is read field by field, and only a
 * report may carry a report envelope. An answer is checked against the command it replies to and
 * is either a refusal, a claimed envelope or an owner state. The last two must repeat the
 * command's identity, so an answer about another action does not pass. Two further helpers build
 * the values from which scope and intent digests are taken.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import { codePointLength, type UnknownRecord } from '#shared/kit/values.ts'
import { copyPlainData } from '#shared/kit/plain-copy.ts'
import { exactRecord, hex64, id, literal, oneOf, plainRecord, refuseBare, safeInteger } from '#shared/kit/records.ts'
import type { CanvasScope, RunScope } from '#shared/kit/runtime-scopes.ts'
import { readScope } from './mutation-readback.ts'
import { sameRecord } from './wire-data.ts'

// A page claims a change that a cloud run has planned, carries it out and reports it. The main process still finds the
// stored grant itself: passing this syntax permits nothing.

export const COMMAND_SCHEMA = 'assistant-provider-canvas-tool-command-v2'
export const REPORT_PROTOCOL = 'assistant-provider-canvas-tool-report-v2'
export const GENERATION_CONTROL = 'assistant-provider-canvas-generation-control-v2'
export const CLAIM = 'claim-provider-canvas-tool-v2'
export const RECOVER = 'recover-provider-canvas-tool-v2'
export const REPORT = 'report-provider-canvas-tool-v2'

/**
 * maxText counts UTF-16 units, since snapshot measures a text by its length; keys cost nothing.
 */
const ORDINARY = { maxValues: 20_000, maxText: 256_000 }
const LARGE = { maxValues: 100_000, maxText: 2_097_152 }
const IDENTITY_KEYS = ['scope', 'actionRef', 'executionKey', 'intentDigest', 'actionGrantDigest'] as const

export interface ProviderCanvasIdentity {
  readonly scope: RunScope
  readonly actionRef: string
  readonly executionKey: string
  readonly intentDigest: string
  readonly actionGrantDigest: string
}

export interface ProviderReportEnvelope {
  readonly protocol: typeof REPORT_PROTOCOL
  readonly actionGrantDigest: string
  readonly claimId: string
  readonly report: UnknownRecord & { readonly protocol: string }
}

export type ProviderCanvasCommand = ProviderCanvasIdentity & { readonly schema: typeof COMMAND_SCHEMA } & (
    | { readonly type: typeof CLAIM | typeof RECOVER }
    | { readonly type: typeof REPORT; readonly report: ProviderReportEnvelope }
  )

const FAILURE_STATUSES = ['invalid', 'unavailable', 'scope-mismatch', 'conflict', 'recovery-required'] as const
type FailureStatus = (typeof FAILURE_STATUSES)[number]

export interface ClaimedEnvelope extends UnknownRecord {
  readonly schema: string
  readonly status: 'dispatch' | 'reconcile-only' | 'reconcile-final'
  readonly claimId: string
}

/**
 * result is tied to status: it must be absent for prepared and blocked, and present for reported
 * and recovery-required. assertOwnerState enforces this, the type does not.
 */
export interface OwnerState {
  readonly status: 'prepared' | 'blocked' | 'reported' | 'recovery-required'
  readonly reference: ProviderCanvasIdentity
  readonly result?: {
    readonly status: 'verified' | 'failed' | 'rejected' | 'cancelled' | 'recovery-required'
    readonly mutationCount: 0 | 1
    readonly summary: string
    readonly code?: string
  }
}

/**
 * A refusal says its status twice and both must agree: conflict goes with canvas-v2-conflict.
 */
export type ProviderCanvasResponse =
  | { readonly ok: false; readonly status: FailureStatus; readonly reasonClass: `canvas-v2-${FailureStatus}` }
  | { readonly ok: true; readonly result: ClaimedEnvelope | OwnerState }

const ENVELOPE_KEYS = [
  'schema',
  'status',
  'scope',
  'requestId',
  'providerRunId',
  'modelCallRef',
  'toolCallId',
  'requestSequence',
  'actionRef',
  'executionKey',
  'actionGrantDigest',
  'claimId',
  'planDigest',
  'primitiveIntentDigest',
] as const
const GENERATION_CLAIMED = 'assistant-provider-canvas-generation-claimed-v2'
/**
 * The keys that each schema adds to ENVELOPE_KEYS. A new claimed schema needs an entry here, and
 * one in LARGE_SCHEMAS as well if its content can outgrow the ordinary budget.
 */
const LAST_KEYS: Readonly<Record<string, readonly string[]>> = {
  'assistant-provider-canvas-table-claimed-v2': ['intent'],
  'assistant-provider-canvas-mutation-claimed-v2': ['intent'],
  'assistant-provider-canvas-focus-claimed-v2': ['intent'],
  [GENERATION_CLAIMED]: ['delivery', 'deliveryDigest'],
  'assistant-provider-canvas-basic-claimed-v2': ['reference', 'execution'],
}
/** A table of 100 rows by 80 columns has to pass. */
const LARGE_SCHEMAS = [
  'assistant-provider-canvas-table-claimed-v2',
  'assistant-provider-canvas-mutation-claimed-v2',
  GENERATION_CLAIMED,
]
const FOCUS_SUMMARY = '已发起节点定位，未修改画布内容'

const fail = refuseBare('ASSISTANT_PROVIDER_CANVAS_COMMAND_V2_INVALID')

const snapshot = <Value>(value: Value, budget = ORDINARY): Value =>
  copyPlainData(
    value,
    {
      ...budget,
      maxDepth: 16,
      maxItems: 5000,
      maxKeys: Infinity,
      measureText: (text) => text.length,
      measureKey: () => 0,
    },
    fail,
  )

/**
 * Builds a new object from the five identity fields, so it can be given a whole command or
 * envelope and leaves their other fields out.
 */
function readIdentity(record: UnknownRecord): ProviderCanvasIdentity {
  return Object.freeze({
    scope: readScope(record.scope, fail),
    actionRef: id(record.actionRef, fail),
    executionKey: id(record.executionKey, fail),
    intentDigest: hex64(record.intentDigest, fail),
    actionGrantDigest: hex64(record.actionGrantDigest, fail),
  })
}

function assertSameIdentity(record: UnknownRecord, command: ProviderCanvasIdentity): void {
  const { scope, ...identity } = readIdentity(record)
  // The scope is an object and would differ by reference even when equal, so it is skipped here
  // and compared member by member on the next line.
  const isSame = IDENTITY_KEYS.every((key) => key === 'scope' || identity[key] === command[key])
  if (!isSame || !sameRecord({ ...scope }, { ...command.scope })) fail()
}

export const cleanAssistantProviderCanvasIdentityV2 = (value: unknown): ProviderCanvasIdentity =>
  readIdentity(exactRecord(snapshot(value), IDENTITY_KEYS, fail))

function readReport(value: unknown, actionGrantDigest: string): ProviderReportEnvelope {
  const envelope = exactRecord(value, ['protocol', 'actionGrantDigest', 'claimId', 'report'], fail)
  literal(envelope.protocol, REPORT_PROTOCOL, fail)
  // The digest stands both in the command and in the report envelope; tying them together keeps a
  // report for one grant from travelling under another.
  literal(envelope.actionGrantDigest, actionGrantDigest, fail)
  id(envelope.claimId, fail)
  // Only the protocol of the inner report is checked here; its other fields pass through unread.
  id(plainRecord(envelope.report, fail).protocol, fail)
  return envelope as ProviderReportEnvelope
}

export function cleanAssistantProviderCanvasCommandV2(value: unknown): ProviderCanvasCommand {
  const command = exactRecord(snapshot(value), ['schema', 'type', ...IDENTITY_KEYS], fail, ['report'])
  const schema = literal(command.schema, COMMAND_SCHEMA, fail)
  const type = oneOf(command.type, [CLAIM, RECOVER, REPORT] as const, fail)
  const identity = readIdentity(command)
  // This refuses both mismatches: a report command without a report, and a claim or recover
  // command that brings one.
  if ('report' in command !== (type === REPORT)) return fail()
  if (type !== REPORT) return Object.freeze({ schema, type, ...identity })
  return Object.freeze({ schema, type, ...identity, report: readReport(command.report, identity.actionGrantDigest) })
}

function assertClaimed(result: UnknownRecord, command: ProviderCanvasCommand): void {
  // The schema decides which trailing keys the envelope must have: the generation schema asks for
  // delivery and deliveryDigest, the basic one for reference and execution.
  const lastKeys = LAST_KEYS[String(result.schema)] ?? fail()
  const envelope: UnknownRecord = exactRecord(result, [...ENVELOPE_KEYS, ...lastKeys], fail)
  if (command.type === REPORT) {
    // A report is normally answered with an owner state. A claimed envelope is accepted only for a
    // generation whose inner report speaks the control protocol.
    const isStep = envelope.schema === GENERATION_CLAIMED && command.report.report.protocol === GENERATION_CONTROL
    if (!isStep) fail()
  }
  // Only a claim may be told to dispatch. A recover command, or a generation report, can get just
  // the two reconcile statuses, so it cannot start the change a second time.
  if (envelope.status === 'dispatch' && command.type !== CLAIM) fail()
  safeInteger(envelope.requestSequence, { min: 1 }, fail)
  for (const key of ['requestId', 'providerRunId', 'modelCallRef', 'toolCallId', 'claimId']) id(envelope[key], fail)
  hex64(envelope.primitiveIntentDigest, fail)
  // The envelope names its intent digest planDigest, so it is put under the name that readIdentity
  // expects before the comparison.
  assertSameIdentity({ ...envelope, intentDigest: envelope.planDigest }, command)
}

function assertOwnerState(value: UnknownRecord, command: ProviderCanvasCommand): void {
  const state = exactRecord(value, ['status', 'reference'], fail, ['result'])
  assertSameIdentity(exactRecord(state.reference, IDENTITY_KEYS, fail), command)
  if (state.status === 'prepared' || state.status === 'blocked') {
    // Neither status has an outcome yet, so a result is refused, and so is either status as the
    // answer to a report.
    if ('result' in state || command.type === REPORT) fail()
    return
  }
  const status = oneOf(state.status, ['reported', 'recovery-required'] as const, fail)
  const result = exactRecord(state.result, ['status', 'mutationCount', 'summary'], fail, ['code'])
  const outcomes = ['verified', 'failed', 'rejected', 'cancelled', 'recovery-required'] as const
  const isVerified = oneOf(result.status, outcomes, fail) === 'verified'
  const changed = oneOf(result.mutationCount, [0, 1] as const, fail)
  // A verified result must sit under the status reported. The other outcomes may come under
  // reported or recovery-required.
  if (isVerified && status !== 'reported') fail()
  // Verified with a mutationCount of 0 is allowed for focusing a node only, which is recognised by
  // its fixed summary; any other verified result must count 1.
  if (isVerified && !changed) literal(result.summary, FOCUS_SUMMARY, fail)
  const { summary } = result
  // The limit is in code points, so a character outside the basic plane counts once although its
  // length is 2.
  if (typeof summary !== 'string' || codePointLength(summary) > 240 || summary.includes('\0')) fail()
  if ('code' in result) id(result.code, fail)
}

/** An own stored member, read without running anything. */
const storedMember = (value: unknown, key: string): unknown =>
  typeof value === 'object' && value !== null ? Object.getOwnPropertyDescriptor(value, key)?.value : undefined

export function cleanAssistantProviderCanvasResponseV2(value: unknown, answered: unknown): ProviderCanvasResponse {
  // The answered command is cleaned again, so the comparisons below never rest on an unchecked
  // command.
  const command = cleanAssistantProviderCanvasCommandV2(answered)
  // The schema has to be known before the copy, because it picks the budget of the copy. An
  // accessor has no stored value, so it yields undefined and the ordinary budget applies.
  const schema = storedMember(storedMember(value, 'result'), 'schema')
  const copy = snapshot(value, LARGE_SCHEMAS.includes(schema as string) ? LARGE : ORDINARY)
  const answer = exactRecord(copy, ['ok'], fail, ['status', 'reasonClass', 'result'])
  if (answer.ok === false) {
    // The first reading allowed the optional keys of both forms. This second one is exact, so a
    // refusal cannot also carry a result.
    const failure = exactRecord(answer, ['ok', 'status', 'reasonClass'], fail)
    literal(failure.reasonClass, `canvas-v2-${oneOf(failure.status, FAILURE_STATUSES, fail)}`, fail)
    return copy as ProviderCanvasResponse
  }
  literal(answer.ok, true, fail)
  const result = plainRecord(exactRecord(answer, ['ok', 'result'], fail).result, fail)
  // Any status outside these three is read as an owner state, which refuses the ones it does not
  // know.
  const isClaimed = ['dispatch', 'reconcile-only', 'reconcile-final'].includes(result.status as string)
  if (isClaimed) assertClaimed(result, command)
  else assertOwnerState(result, command)
  return copy as ProviderCanvasResponse
}

/** What binds a digest to a canvas; thread and run are no part of it. */
export const canvasScopeBindingIdentityV1 = (scope: CanvasScope) => ({
  workspaceId: scope.workspaceId,
  projectId: scope.projectId,
  canvasId: scope.canvasId,
  workflowScopeKey: scope.workflowScopeKey,
  workflowId: scope.workflowId ?? null,
})

/**
 * Hashed together with the binding identity, in which a missing workflowId stands as null. A scope
 * without that member and one where it is undefined therefore give the same digest.
 */
export const CANVAS_SCOPE_BINDING_SCHEMA = 'assistant-canvas-scope-binding-v1'

/** The `scopeDigest` of summaries, contexts and grants. */
export const canvasScopeBindingDigest = (scope: CanvasScope): string =>
  digest(CANVAS_SCOPE_BINDING_SCHEMA, canvasScopeBindingIdentityV1(scope))

/**
 * These four members tie an intent to one tool call, so the same intent under another toolCallId
 * is hashed from different data.
 */
export interface ProviderCallIdentity {
  readonly requestId: string
  readonly providerRunId: string
  readonly modelCallRef: string
  readonly toolCallId: string
}

/** The label of the digest over it. */
export const CANVAS_EXECUTION_INTENT = 'assistant-provider-canvas-execution-intent-v1'

/** The intent as both sides hash it: with the identity of the call, without its own digest and its summary. */
export function canvasExecutionIntentCoreV1<Intent extends object>(intent: Intent, call: ProviderCallIdentity) {
  const { requestId, providerRunId, modelCallRef, toolCallId } = call
  // The call's members come after the spread, so they win over members of the same name in the
  // intent.
  return { ...intent, requestId, providerRunId, modelCallRef, toolCallId }
}
