/*
 * Checks an unknown value as a run event and returns a deeply frozen result, refusing with
 * `TRANSITION_INVALID` through one shared rule set. `cleanRuntimeEvent` settles the keys first,
 * then the kind, then the rules that tie members to each other, and last builds the result member
 * by member. The exported checks on source messages and tool failures take their own `refuse`, so
 * a caller can give them a different error. Beside these stand the step from an event to the next
 * run status, a maker for the store's own events, and the test of which records may follow a
 * settled run.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import type { RunStatus } from '#shared/assistant/runtime/run-terms.ts'
import { cleanAssistantRuntimeActionIntentV1 } from '#shared/assistant/undo/action-intents.ts'
import { cleanAssistantRuntimeUndoActionV1 } from '#shared/assistant/undo/undo-action.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import { INPUT_LIMIT_CODE, validateAssistantInputLimitRunEventV1 } from '../failures/input-limit.ts'
import { cleanAssistantToolFailureEvidenceV1 } from '../failures/tool-failure.ts'
import { cleanUsage } from './clean-item.ts'
import { cleanNumericEvidence } from './clean-run.ts'
import { cleanAssistantContextEventEvidenceV2 } from './context-usage.ts'
import { rulesFor, whenGiven } from './fields.ts'
import {
  CALLER_EVENT_STATUSES,
  type CallerEventKind,
  type RuntimeEvent,
  type RuntimeEventKind,
  STORE_EVENT_STATUSES,
  type ToolFailureEvidence,
} from './types.ts'

type Refuse = (text: string) => never

const rules = rulesFor('TRANSITION_INVALID')
const { exact, text, integer, hex64, oneOf, fail } = rules

export const TERMINAL_EVENT_KINDS = Object.freeze([
  'run-succeeded',
  'run-failed',
  'run-canceled',
  'recovery-required',
] as const)

/**
 * A kind is accepted when either status table has a key for it, so a new kind needs an entry
 * there, even one that leaves the status alone.
 */
const KINDS = [...Object.keys(CALLER_EVENT_STATUSES), ...Object.keys(STORE_EVENT_STATUSES)] as RuntimeEventKind[]
const USER_INPUT_KINDS = ['run-created', 'goal-revised', 'clarification-answered'] as const
/**
 * Unanchored, so prefixes don't matter: `PROVIDER_STREAM_TOOL_RESULT_UNCERTAIN` fits the second
 * form, while `PROVIDER_STREAM_TIMEOUT` fits none.
 */
const UNCERTAIN_TOOL = /TOOL.*RECOVERY_REQUIRED|TOOL.*RESULT.*UNCERTAIN|EXECUTION.*UNKNOWN/s

const KEYS = ['eventId', 'scope', 'goalRevision', 'kind', 'at'] as const
const OPTIONAL_KEYS = [
  'sourceMessageId',
  'reasonCode',
  'evidenceDigest',
  'numericEvidence',
  'itemId',
  'modelCallRef',
  'modelPurpose',
  'contextCheckpointId',
  'usage',
  'contextUsage',
  'inputAdmission',
  'inputLimitStage',
  'toolFailureEvidence',
  'actionIntent',
  'undoAction',
] as const

export const isCallerEventKind = (kind: string): kind is CallerEventKind => Object.hasOwn(CALLER_EVENT_STATUSES, kind)

/** The status of a run after an event that does not end it. */
export function assistantRunStatusForEventV1(
  current: RunStatus,
  { kind }: { readonly kind: RuntimeEventKind },
): RunStatus {
  // A table entry of null or undefined means no change: a planning run stays at planning after
  // `item-delta`.
  const next = isCallerEventKind(kind) ? CALLER_EVENT_STATUSES[kind] : STORE_EVENT_STATUSES[kind]
  return next ?? current
}

/**
 * The three user-input kinds may carry a message id and other kinds must not. Of the three,
 * `clarification-answered` can't do without it.
 */
export function validateAssistantRunSourceMessageBoundaryV1(event: unknown, refuse: Refuse): void {
  const { kind, sourceMessageId } = asRecord(event)
  if (sourceMessageId !== undefined && !isOneOf(kind, USER_INPUT_KINDS)) {
    refuse('source message id is only valid on a user-input process boundary')
  }
  if (kind === 'clarification-answered' && sourceMessageId === undefined) {
    refuse('clarification answer requires one source message id')
  }
}

/**
 * Gives null when the event carries no evidence. Evidence that is there has to stand on a
 * `model-request-failed` event whose reason code tells of an uncertain tool outcome. An error of
 * the inner cleaner goes to `refuse` as the cause.
 */
export function cleanAssistantRunToolFailureEvidenceV1(
  event: unknown,
  refuse: (text: string, cause?: unknown) => never,
): ToolFailureEvidence | null {
  const { kind, reasonCode, toolFailureEvidence } = asRecord(event)
  if (toolFailureEvidence === undefined) return null
  if (kind !== 'model-request-failed' || typeof reasonCode !== 'string' || !UNCERTAIN_TOOL.test(reasonCode)) {
    return refuse('tool failure evidence is not bound to a tool failure event')
  }
  try {
    return cleanAssistantToolFailureEvidenceV1(toolFailureEvidence)
  } catch (cause) {
    return refuse('tool failure evidence is invalid', cause)
  }
}

export function cleanRuntimeEvent(value: unknown): RuntimeEvent {
  // Runs first, since the later steps read this snapshot rather than the caller's value.
  const event = exact(value, KEYS, 'runtime event', OPTIONAL_KEYS)
  const reference = <const Key extends (typeof OPTIONAL_KEYS)[number]>(key: Key, maxCodePoints: number) =>
    whenGiven(event, key, (member) => text(member, maxCodePoints, `event ${key}`))
  const kind = oneOf(event.kind, KINDS, 'event kind')
  validateAssistantRunSourceMessageBoundaryV1(event, fail)
  const { contextUsage, inputAdmission } = cleanAssistantContextEventEvidenceV2(event, fail)
  const toolFailureEvidence = cleanAssistantRunToolFailureEvidenceV1(event, fail)
  if (event.inputLimitStage !== undefined && event.reasonCode !== INPUT_LIMIT_CODE) {
    fail('input limit event reason is invalid')
  }
  const inputLimit = validateAssistantInputLimitRunEventV1(event, (reason) => fail(reason ?? ''))
  // Absent members stay off the result instead of becoming undefined. The context, input limit and
  // tool failure members come from the cleaned values above, not straight from `event`. Goal
  // revisions start at 1, times at 0.
  return deepFreeze<RuntimeEvent>({
    eventId: text(event.eventId, 256, 'event id'),
    scope: runScope(event.scope),
    goalRevision: integer(event.goalRevision, 'event goal revision', 1),
    kind,
    at: integer(event.at, 'event time'),
    ...reference('sourceMessageId', 128),
    ...reference('reasonCode', 256),
    ...whenGiven(event, 'evidenceDigest', (hash) => hex64(hash, 'event evidence digest')),
    ...whenGiven(event, 'numericEvidence', (numbers) => cleanNumericEvidence(numbers, 'event numeric evidence', rules)),
    ...reference('itemId', 128),
    ...reference('modelCallRef', 256),
    ...reference('modelPurpose', 64),
    ...reference('contextCheckpointId', 128),
    ...whenGiven(event, 'usage', (usage) => cleanUsage(usage)),
    ...(contextUsage && { contextUsage }),
    ...(inputAdmission && { inputAdmission }),
    ...(inputLimit && { inputLimitStage: inputLimit.stage }),
    ...(toolFailureEvidence && { toolFailureEvidence }),
    ...whenGiven(event, 'actionIntent', (intent) => cleanAssistantRuntimeActionIntentV1(intent, fail)),
    ...whenGiven(event, 'undoAction', (undo) => cleanAssistantRuntimeUndoActionV1(undo, fail)),
  })
}

/** An event that the store itself makes; it carries goal revision 1 unless `extra` says otherwise. */
export function makeRuntimeEvent(
  scope: RunScope,
  eventId: string,
  kind: RuntimeEventKind,
  at: number,
  extra: Partial<Omit<RuntimeEvent, 'scope' | 'eventId' | 'kind' | 'at'>> = {},
): RuntimeEvent {
  // `extra` is spread last so that its `goalRevision` wins over the 1; its type leaves out the
  // four members given as parameters. The event isn't run through `cleanRuntimeEvent`, so callers
  // have to pass members that already keep its rules.
  return deepFreeze({ eventId, scope, goalRevision: 1, kind, at, ...extra })
}

const AFTER_TERMINAL = [
  'late-event-isolated',
  'harness-model-session-recorded',
  'harness-model-turn-recorded',
  'harness-generation-recorded',
  'harness-mutation-confirmation-recorded',
  'harness-media-upload-recorded',
  'harness-media-evidence-recorded',
]

/** Whether a record of the run's journal may stand after the one that settled the run. */
export function validReplayedTerminalTail({ kind, payload }: Pick<JournalRecord, 'kind' | 'payload'>): boolean {
  // An execution reference added after the end is judged by the event inside its payload as well.
  // For other kinds the payload isn't read, so it may be null.
  if (kind !== 'terminal-execution-reference-added') return AFTER_TERMINAL.includes(kind)
  return asRecord(asRecord(payload).event).kind === 'execution-reference-added'
}
