/*
 * Takes user messages into a running task in two journaled steps. `applyGoalInput` checks a
 * message and appends it to `requests`; `applyGoalApplication` later turns the oldest waiting one
 * into the next goal revision and appends to `applications`. The two lists are matched by index,
 * so messages are applied strictly in the order of acceptance. Both reducers raise the one shared
 * `version` by 1 and refuse a frame that does not carry exactly that next number. Every refusal is
 * thrown as a coded error through `failGoalInput`.
 */
import { canonicalJson, digest, frozenJsonClone } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, type Fail, HEX64_PATTERN, matches, safeInteger } from '#shared/kit/records.ts'
import { codePointLength } from '#shared/kit/values.ts'
import { isHarnessRun } from '../harness/owned-run.ts'
import { nextJournal, recordHarnessEvent } from '../journal/apply-event.ts'
import { replayHarnessJournal } from '../journal/replay.ts'
import type { GoalApplicationPayload, HarnessJournalSnapshot } from '../journal/types.ts'
import { applySources } from '../media/submission-media.ts'
import { classifyUserReferences } from '../media/user-references.ts'
import { inheritedGoalRevision } from '../policy/goal-authorization.ts'
import { harnessRegistryPolicy, harnessUsesGoalContinuation, UNNAMED_REVISION } from '../registry/revisions.ts'
import { isExecutionTruth } from '../runs/clean-execution.ts'
import { cleanGoalRevisionTransition } from '../runs/clean-run.ts'
import { applyGoalRevision } from '../runs/run-reducers.ts'
import type { DerivedRunState, GoalRevisionTransition, RunReducer } from '../runs/types.ts'
import {
  GOAL_INPUT_PROTOCOL,
  type GoalInputApplication,
  type GoalInputMessage,
  type GoalInputRequest,
  type GoalInputs,
} from './types.ts'

// A message to the running task is accepted first and becomes the task's goal later, when no turn and no tool is at
// work. Both steps stand in the run's journal, and the run keeps what was approved for its first goal.

export const LIMITS = Object.freeze({
  pending: 8,
  requests: 32,
  bodyCodePoints: 2_000,
  bodyBytes: 32_768,
  totalBytes: 131_072,
})
/**
 * Room for the rest of the request's JSON on top of `bodyBytes`: 32,768 + 2,048 = 34,816 bytes for
 * the whole text, or 40,960 where attachments are taken.
 */
const REQUEST_BYTES = 2_048
const REQUEST_BYTES_WITH_ATTACHMENTS = 8_192

export const NO_GOAL_INPUTS: GoalInputs = Object.freeze({
  version: 0,
  requests: Object.freeze([]),
  applications: Object.freeze([]),
})

/**
 * Returns `never`, so it can stand on the right of `??` or in a conditional and the other branch
 * keeps its type.
 */
export function failGoalInput(reason: string): never {
  throw codedError(`HARNESS_GOAL_INPUT_${reason}`)
}
const demand = (holds: unknown, reason: string): void => (holds ? undefined : failGoalInput(reason))

export const goalInputsOf = ({ mainGoalInputs }: Pick<DerivedRunState, 'mainGoalInputs'>): GoalInputs =>
  mainGoalInputs ?? NO_GOAL_INPUTS

/**
 * The number of applications is also the index of the next request: with three requests and two
 * applications it is `requests[2]`. When all are applied the index is past the end, which gives
 * null.
 */
export const pendingGoalInput = ({ requests, applications }: GoalInputs): GoalInputRequest | null =>
  requests[applications.length] ?? null

/** Refuses unless the run may take goal inputs at all; gives its registry revision. */
export function goalInputOwner(state: DerivedRunState): string {
  // The approved budget offer must be for this very run, and the current goal must be the one it
  // was made for or one inherited from it. This is how later goal revisions go on under the first
  // approval.
  const { record, modelSession, mainGoalInputs } = state
  const offer = modelSession?.budgetOffer
  const isOwner =
    isHarnessRun(state) &&
    offer?.runDigest === record.runDigest &&
    harnessUsesGoalContinuation(offer.registryRevision) &&
    modelSession!.budgetDecision?.decision === 'approve' &&
    (record.goal.revision === offer.goalRevision ||
      inheritedGoalRevision(record, modelSession, mainGoalInputs, offer.goalRevision))
  return isOwner ? (offer!.registryRevision ?? UNNAMED_REVISION) : failGoalInput('OWNER')
}

/**
 * Adds to ownership that the run is still open. A journal whose last event is `task-ended` counts
 * as over even when the record and session show no end yet.
 */
export function activeGoalInputOwner(state: DerivedRunState): string {
  const registryRevision = goalInputOwner(state)
  const { terminal, stopIntent } = state.record
  const { cancel, close, fence } = state.modelSession!
  const isOver = terminal ?? stopIntent ?? cancel ?? close ?? fence
  demand(!isOver && state.harness?.events.at(-1)?.type !== 'task-ended', 'INACTIVE')
  return registryRevision
}

const takesAttachments = (registryRevision: string): boolean =>
  harnessRegistryPolicy(registryRevision).goalAttachments === true

/**
 * Works on a frozen clone, so the caller cannot change the message after it was checked and before
 * it is digested or stored.
 */
export function cleanMessage(value: unknown, registryRevision: string): GoalInputMessage {
  const message = frozenJsonClone(
    exactRecord(value, ['sourceMessageId', 'body', 'attachmentRefs'], () => failGoalInput('MESSAGE')),
  ) as unknown as GoalInputMessage
  const { sourceMessageId, body, attachmentRefs } = message
  const isMessage =
    matches(sourceMessageId, /^[A-Za-z0-9._:-]{1,128}$/) &&
    typeof body === 'string' &&
    body.trim() !== '' &&
    !body.includes('\0') &&
    codePointLength(body) <= LIMITS.bodyCodePoints &&
    Buffer.byteLength(body) <= LIMITS.bodyBytes
  demand(isMessage, 'MESSAGE')
  // An empty list passes under every registry revision; references need a revision whose policy
  // has `goalAttachments`.
  const areConnected =
    Array.isArray(attachmentRefs) && (attachmentRefs.length === 0 || takesAttachments(registryRevision))
  demand(areConnected, 'MEDIA_NOT_CONNECTED')
  // Called for its checks alone; the classification itself is not used here.
  if (attachmentRefs.length > 0) classifyUserReferences(attachmentRefs, { groupReferences: true })
  return message
}

export const messageDigestOf = (message: GoalInputMessage): string => digest(GOAL_INPUT_PROTOCOL, message)

function assertLimits(
  { requests, applications }: GoalInputs,
  message: GoalInputMessage,
  registryRevision: string,
): void {
  // The new message is counted together with all earlier ones, applied ones included, so the total
  // only grows during a run and applying a message frees no bytes.
  const messages = [...requests.map((request) => request.message), message]
  const sum = (sizeOf: (each: GoalInputMessage) => string) =>
    messages.reduce((bytes, each) => bytes + Buffer.byteLength(sizeOf(each)), 0)
  // Both counts are taken before the new request is added: with 7 pending it becomes the 8th and
  // passes, with 8 pending it is refused. Where attachments are taken, the canonical JSON of the
  // messages must also fit the total, so long reference lists count too.
  const isWithin =
    requests.length < LIMITS.requests &&
    requests.length - applications.length < LIMITS.pending &&
    sum(({ body }) => body) <= LIMITS.totalBytes &&
    (!takesAttachments(registryRevision) || sum(canonicalJson) <= LIMITS.totalBytes)
  demand(isWithin, 'LIMIT')
}

const REQUEST_KEYS = ['runDigest', 'acceptedGoalRevision', 'message', 'messageDigest', 'sourceMessageDigest'] as const

type RequestFacts = Omit<GoalInputRequest, 'acceptedAt' | 'sequence' | 'eventDigest'>

/**
 * Measures the text in bytes before parsing it, so an oversized request is refused without being
 * parsed.
 */
function readRequest(requestJson: unknown, registryRevision: string): RequestFacts {
  const badFrame: Fail = () => failGoalInput('FRAME')
  const allowance = takesAttachments(registryRevision) ? REQUEST_BYTES_WITH_ATTACHMENTS : REQUEST_BYTES
  if (typeof requestJson !== 'string' || Buffer.byteLength(requestJson) > LIMITS.bodyBytes + allowance)
    return badFrame()
  let value: unknown
  try {
    value = JSON.parse(requestJson)
  } catch {
    return badFrame()
  }
  // `mediaSources` is an allowed key only where attachments are taken.
  const optionalKeys = takesAttachments(registryRevision) ? (['mediaSources'] as const) : []
  return exactRecord(value, REQUEST_KEYS, badFrame, optionalKeys) as unknown as RequestFacts
}

/** The reducer of `harness-goal-input-recorded`. */
export const applyGoalInput: RunReducer = (draft, payload, cursor) => {
  // Comes first, as the registry revision decides which keys, sizes and attachments the checks
  // below allow.
  const registryRevision = activeGoalInputOwner(draft)
  const badFrame: Fail = () => failGoalInput('FRAME')
  const { protocol, version, requestJson, now } = exactRecord(
    payload,
    ['protocol', 'version', 'requestJson', 'now'],
    badFrame,
  )
  const inputs = goalInputsOf(draft)
  // The version counts requests and applications together: after two requests and one application
  // it is 3, and the next frame must carry 4. A repeated or skipped frame fails here.
  demand(protocol === GOAL_INPUT_PROTOCOL && version === inputs.version + 1, 'FRAME')
  const acceptedAt = safeInteger(now, { min: 0 }, badFrame)
  const request = frozenJsonClone(readRequest(requestJson, registryRevision))
  const message = cleanMessage(request.message, registryRevision)
  const { runDigest, goal } = draft.record
  // The text must be exactly the canonical form of what was read from it, so other spacing or key
  // order is refused. The digest is computed anew from the message. A source message counts once
  // per run: neither the current goal's message nor any earlier request, applied or pending, may
  // come again.
  const isOfRun =
    canonicalJson(request) === requestJson &&
    request.runDigest === runDigest &&
    request.acceptedGoalRevision === goal.revision &&
    request.messageDigest === messageDigestOf(message) &&
    matches(request.sourceMessageDigest, HEX64_PATTERN) &&
    message.sourceMessageId !== goal.sourceMessageId &&
    !inputs.requests.some((known) => known.message.sourceMessageId === message.sourceMessageId)
  demand(isOfRun, 'IDENTITY')
  assertLimits(inputs, message, registryRevision)
  applySources(draft, request)
  // Time and journal position come from the frame and the cursor, not from the request's own JSON.
  const accepted = { ...request, acceptedAt, sequence: cursor.sequence, eventDigest: cursor.lastDigest }
  draft.mainGoalInputs = Object.freeze({
    ...inputs,
    version: inputs.version + 1,
    requests: Object.freeze([...inputs.requests, Object.freeze(accepted)]),
  })
}

/**
 * All that one application needs, worked out before the goal or the list of applications changes.
 */
export interface PreparedApplication {
  readonly request: GoalInputRequest
  readonly transition: GoalRevisionTransition
  readonly journal: HarnessJournalSnapshot
  readonly payload: GoalApplicationPayload
}

/**
 * Null means that work is still open. A settled journal without any turn gives an object with a
 * null `afterTurnId`, so the two cases stay apart.
 */
function isSettled(journal: HarnessJournalSnapshot, runId: string): { readonly afterTurnId: string | null } | null {
  const state = replayHarnessJournal(journal, runId)
  const turn = state.turns.at(-1)
  // An `uncertain` result does not count as an outcome, so such a call holds back the new goal.
  const hasOutcome = ({ id }: { readonly id: string }) => {
    const status = state.toolCalls[id]?.result?.status
    return status !== undefined && status !== 'uncertain'
  }
  // A last turn without a response yields undefined and is not ready; a response without tool
  // calls is ready, since `every` holds for an empty list.
  const isReady =
    state.phase !== 'idle' && !state.terminal && !state.stopped && (!turn || turn.response?.toolCalls.every(hasOutcome))
  return isReady ? { afterTurnId: turn?.id ?? null } : null
}

/**
 * The message body becomes the summary of the next goal, one revision higher. What hung on the old
 * goal is listed as invalidated, while references that pass `isExecutionTruth` are kept.
 */
function transitionOf(
  { record, events }: DerivedRunState,
  { message }: GoalInputRequest,
  transitionedAt: number,
): GoalRevisionTransition {
  const { scope, goal, planRevision, clarificationRef, activeItemIds, executionTruthRefs } = record
  // Takes only confirmations asked for under the current revision. Events without a confirmation
  // id leave empty values, which `filter(Boolean)` removes below.
  const confirmations = events
    .slice()
    .filter(({ kind, goalRevision }) => kind === 'confirmation-required' && goalRevision === goal.revision)
    .map(({ actionIntent }) => actionIntent && 'confirmationId' in actionIntent && actionIntent.confirmationId)
  return cleanGoalRevisionTransition({
    schema: 'assistant-goal-revision-transition-v1',
    scope,
    supersededRevision: goal.revision,
    nextGoal: { revision: goal.revision + 1, summary: message.body, sourceMessageId: message.sourceMessageId },
    invalidated: {
      grantRefs: [],
      actionIntentRefs: confirmations.filter(Boolean),
      itemIds: activeItemIds,
      ...(planRevision !== undefined && { planRevision }),
      ...(clarificationRef !== undefined && { clarificationRef }),
    },
    preservedExecutionTruthRefs: executionTruthRefs.filter(isExecutionTruth),
    requiresAbort: true,
    transitionedAt,
  })
}

const APPLICATION_KEYS = [
  'protocol',
  'version',
  'sourceMessageId',
  'expectedGoalRevision',
  'kernelVersion',
  'now',
] as const

/**
 * Checks the frame against the current state and derives the rest from the pending request; the
 * frame supplies no goal text of its own.
 */
export function prepareApplication(state: DerivedRunState, frame: unknown): PreparedApplication {
  activeGoalInputOwner(state)
  const badIdentity: Fail = () => failGoalInput('APPLICATION_IDENTITY')
  const fields = exactRecord(frame, APPLICATION_KEYS, badIdentity)
  const inputs = goalInputsOf(state)
  const request = pendingGoalInput(inputs) ?? badIdentity()
  const { scope, goal } = state.record
  const now = safeInteger(fields.now, { min: 0 }, badIdentity)
  // `acceptedGoalRevision` may be lower than the current one. If two messages are accepted at
  // revision 3, applying the first moves the goal to 4, and the second, still marked 3, must pass.
  // `expectedGoalRevision` and `kernelVersion` must match exactly, so a frame prepared before some
  // other change is refused.
  const isNext =
    fields.protocol === GOAL_INPUT_PROTOCOL &&
    fields.version === inputs.version + 1 &&
    fields.sourceMessageId === request.message.sourceMessageId &&
    fields.expectedGoalRevision === goal.revision &&
    fields.kernelVersion === (state.harness?.version ?? 0) &&
    request.acceptedGoalRevision <= goal.revision
  demand(isNext, 'APPLICATION_IDENTITY')
  // A run without a kernel journal is replayed as an empty one at version 0.
  const ready = isSettled(state.harness ?? { version: 0, events: [] }, scope.runId)
  const { afterTurnId } = ready ?? failGoalInput('APPLICATION_NOT_READY')
  const transition = transitionOf(state, request, now)
  const { revision, summary: body, sourceMessageId } = transition.nextGoal
  const payload = { revision, sourceMessageId, body, sourceMessageDigest: request.sourceMessageDigest, afterTurnId }
  const event = { taskId: scope.runId, type: 'goal-input-applied', payload }
  // Must be built on the journal as it stands: the kernel version was matched above, so this event
  // takes the next number, for example 8 after 7.
  const journal = nextJournal(state, (fields.kernelVersion as number) + 1, canonicalJson(event))
  return { request, transition, journal, payload }
}

/** The reducer of `harness-goal-input-applied`: the run's goal and the kernel's event move together. */
export const applyGoalApplication: RunReducer = (draft, frame, cursor) => {
  // Has to run before the goal moves, because afterwards `expectedGoalRevision` would no longer
  // equal the goal's revision.
  const { request, transition, journal, payload } = prepareApplication(draft, frame)
  const inputs = goalInputsOf(draft)
  applyGoalRevision(draft, transition)
  recordHarnessEvent(draft, journal, cursor)
  // `requestIndex` is the index by which `pendingGoalInput` chose the request, so the application
  // lands at the same position in its own list.
  const application: GoalInputApplication = Object.freeze({
    requestIndex: inputs.applications.length,
    nextGoal: transition.nextGoal,
    afterTurnId: payload.afterTurnId,
    sourceMessageDigest: request.sourceMessageDigest,
    kernelVersion: journal.version,
    appliedAt: transition.transitionedAt,
    sequence: cursor.sequence,
    eventDigest: cursor.lastDigest,
  })
  // The applied request stays in `requests`; the longer `applications` list is what makes the next
  // request the pending one.
  draft.mainGoalInputs = Object.freeze({
    ...inputs,
    version: inputs.version + 1,
    applications: Object.freeze([...inputs.applications, application]),
  })
}
