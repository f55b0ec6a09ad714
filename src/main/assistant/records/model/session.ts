/*
 * Rebuilds the model session of a run by applying recorded events one at a time. The reducer at
 * the end checks the payload, reads the event from its JSON text and hands it to applyEvent, which
 * handles the task's own steps here and passes budget, approval, preparation and turn events to
 * their modules. Handlers return a new session or throw, and the draft is assigned only after they
 * succeed. Versions rise by one with each event, so events must arrive in the order they were
 * recorded.
 */
import { canonicalJson, frozenJsonClone } from '#shared/kit/canonical-json.ts'
import { exactRecord, type Fail, literal, matching, safeInteger } from '#shared/kit/records.ts'
import { isHarnessRun } from '../harness/owned-run.ts'
import { applyTaskRefusal } from '../policy/billing-refusal.ts'
import { applyBudgetEvent, assertBudgetAuthorization } from '../policy/budget-offer.ts'
import { inheritedGoalRevision } from '../policy/goal-authorization.ts'
import { applyApproval } from '../policy/turn-approval.ts'
import type { DerivedRunState, RunReducer } from '../runs/types.ts'
import { harnessClientTaskId } from './call-identity.ts'
import { codecOf } from './codecs.ts'
import { applyContextPreparation } from './context-preparation.ts'
import { demand, failSession, grantFor, invalid, observeSessionFunding } from './session-facts.ts'
import { applySessionTurn } from './session-turn.ts'
import {
  type HarnessModelSession,
  MODEL_SESSION_PROTOCOL,
  type ModelSessionEvent,
  type ModelSessionEventFields,
  type ModelSessionEventType,
  type SessionTurn,
} from './types.ts'

// Everything that the model port asked of the service for one run, or learned from it. No event grants or sends work
// once the run has a stop or an end, or its task is being cancelled, closed or barred.

export const EMPTY_SESSION: HarnessModelSession = Object.freeze({
  version: 0,
  authorization: null,
  dispatched: false,
  ack: null,
  taskStatus: null,
  cancel: null,
  close: null,
  fence: null,
  turns: Object.freeze({}),
})

/**
 * The five preparation events share one shape and differ in type alone.
 */
const CONTEXT_FIELDS = ['localTurnId', 'id', 'sourceDigest', 'sourceMessageCount'] as const

/** The fields of each event beside its type. */
const FIELDS: { readonly [Type in ModelSessionEventType]: readonly (keyof ModelSessionEventFields[Type])[] } = {
  'budget-offered': ['offer'],
  'budget-decided': ['confirmationId', 'decision', 'source'],
  'task-authorized': ['authorization'],
  'task-dispatched': [],
  'task-ack': ['ack'],
  'task-billing-protocol-rejected': ['httpStatus', 'error'],
  'task-status': ['status'],
  'turn-admission': ['localTurnId', 'admission'],
  'turn-preflight-rejected': ['localTurnId', 'requestDigest', 'httpStatus', 'error'],
  'turn-admission-refused': ['localTurnId', 'admission'],
  'turn-funding-blocked': ['localTurnId'],
  'turn-billing-protocol-rejected': ['localTurnId', 'httpStatus', 'error'],
  'turn-approval-offered': ['localTurnId', 'offer'],
  'turn-approval-refresh-requested': ['localTurnId', 'confirmationId'],
  'turn-approval-decided': ['localTurnId', 'confirmationId', 'decision', 'source'],
  'turn-dispatched': ['localTurnId'],
  'turn-start-wallet-rejected': ['localTurnId', 'httpStatus', 'error'],
  'turn-ack': ['localTurnId', 'ack'],
  'turn-status': ['localTurnId', 'status'],
  'stream-events': ['localTurnId', 'records'],
  'creation-fence-requested': ['body'],
  'creation-fence-ack': ['ack'],
  'cancel-requested': ['body'],
  'cancel-ack': ['ack'],
  'close-requested': ['body'],
  'close-ack': ['ack'],
  'context-preparation-started': CONTEXT_FIELDS,
  'context-preparation-completed': CONTEXT_FIELDS,
  'context-preparation-failed': CONTEXT_FIELDS,
  'context-preparation-limit': CONTEXT_FIELDS,
  'context-preparation-cancelled': CONTEXT_FIELDS,
}

/**
 * Turns the recorded text into a frozen event with exactly the fields listed for its type. What
 * the values mean is left to the handlers.
 */
function readEvent(eventJson: unknown): ModelSessionEvent {
  if (typeof eventJson !== 'string') return invalid()
  let value: unknown
  try {
    value = JSON.parse(eventJson)
    // Text that parses but is not in canonical form is refused, so an event has one spelling in
    // the journal. The throw lands in the catch below, which raises the same INVALID.
    if (canonicalJson(value) !== eventJson) invalid()
  } catch {
    return invalid()
  }
  const event = frozenJsonClone(value) as ModelSessionEvent
  // An own-key test is needed: a type such as "toString" would otherwise find an inherited member
  // instead of a field list.
  if (!Object.hasOwn(FIELDS, event.type)) return invalid()
  return exactRecord(event, ['type', ...FIELDS[event.type]], invalid) as ModelSessionEvent
}

const badIdentity: Fail = () => failSession('IDENTITY')
/**
 * An id has 1 to 160 characters, so the returned string is never empty and can stand as a truthy
 * term inside demand.
 */
const identity = (value: unknown): string => matching(value, /^[A-Za-z0-9._:-]{1,160}$/, badIdentity)

/**
 * The check is made from the session as it stood before the event and runs only when a handler
 * calls it. Handlers that merely record an answer do not, so late acknowledgements and statuses
 * still get in.
 */
function createGuard(session: HarnessModelSession, { record, mainGoalInputs }: DerivedRunState): () => void {
  return () => {
    const { authorization, cancel, close, fence, billingPolicyRejection } = session
    const isOver = record.terminal ?? record.stopIntent ?? cancel ?? close ?? fence ?? billingPolicyRejection
    demand(!isOver, 'INACTIVE')
    // Until the task is authorized the run's current goal revision is used, which makes the
    // comparison below hold by itself. Afterwards a changed goal stops new work, unless the
    // authorized revision counts as inherited.
    const revision = authorization?.goalRevision ?? record.goal.revision
    const isInherited = () => inheritedGoalRevision(record, session, mainGoalInputs, revision)
    demand(revision === record.goal.revision || isInherited(), 'GOAL')
  }
}

interface EventContext {
  readonly run: DerivedRunState
  readonly assertActive: () => void
  readonly now: number
}

type Apply<Type extends ModelSessionEventType> = (
  session: HarnessModelSession,
  event: ModelSessionEvent<Type>,
  context: EventContext,
) => HarnessModelSession

/**
 * Fixes the terms of the run's task, once. The capability kept here chooses the codec that reads
 * every later answer about the task.
 */
const authorize: Apply<'task-authorized'> = (session, { authorization: value }, { run, assertActive }) => {
  assertActive()
  const keys = ['runDigest', 'goalRevision', 'accountDigest', 'authorizationRef', 'capability', 'create'] as const
  exactRecord(value, keys, invalid, ['processInput'])
  const { runDigest, create, capability, authorizationRef } = value
  identity(authorizationRef)
  const codec = codecOf(capability)
  codec.cleanCreateTask(create)
  // The client task id is derived from the run digest, so an authorization made for another run
  // fails even if its other fields are well formed.
  const isOfRun = runDigest === run.record.runDigest && create.clientTaskId === harnessClientTaskId(runDigest)
  demand(!session.authorization && isOfRun)
  assertBudgetAuthorization(session, value)
  return { ...session, authorization: value }
}

/**
 * Marks the task as sent, once. An acknowledgement and a creation fence both demand this mark, so
 * it has to be recorded before either.
 */
const claimTask: Apply<'task-dispatched'> = (session, _, { assertActive }) => {
  assertActive()
  demand(session.authorization && !session.dispatched)
  return { ...session, dispatched: true }
}

/** The codec of the task, which exists once it was authorized. */
const taskCodec = ({ authorization }: HarnessModelSession) =>
  codecOf((authorization ?? failSession('CONFLICT')).capability)

const acknowledge: Apply<'task-ack'> = (session, { ack: value }) => {
  const ack = taskCodec(session).cleanTaskAck(value)
  const { clientTaskId, modelId } = session.authorization!.create
  const isOfTask = ack.clientTaskId === clientTaskId && ack.modelId === modelId
  const held = session.ack
  // A repeated acknowledgement must name the same task and expiry. A changed expiry is a conflict,
  // because funding observations are checked against it.
  const isSame = !held || (held.taskId === ack.taskId && held.expiresAt === ack.expiresAt)
  // A fence or cancel does not matter here: an acknowledgement that was already on its way is
  // still recorded.
  demand(session.dispatched && !session.billingPolicyRejection && isOfTask && isSame)
  return { ...session, ack }
}

/**
 * The grant needs an acknowledged task, so a status that comes earlier fails with TASK_UNKNOWN.
 */
const observeTask: Apply<'task-status'> = (session, { status: value }) => {
  const status = taskCodec(session).cleanTaskStatus(value, grantFor(session))
  const { session: observed, isNews } = observeSessionFunding(session, 'task-status', status)
  // A status that is not news changes none of these facts, though the event still takes its
  // version and its place in the list.
  return isNews ? { ...observed, taskStatus: status } : session
}

/**
 * Each control is recorded as a request first and completed by its acknowledgement, which keeps
 * the request's body. A fence is for a dispatched task that has no acknowledgement yet; cancel and
 * close need the task id that the acknowledgement brings. Each can be requested once.
 */
const CONTROLS: Pick<
  { readonly [Type in ModelSessionEventType]: Apply<Type> },
  | 'creation-fence-requested'
  | 'creation-fence-ack'
  | 'cancel-requested'
  | 'cancel-ack'
  | 'close-requested'
  | 'close-ack'
> = {
  'creation-fence-requested': (session, { body }) => {
    const { appId, clientCancelId } = exactRecord(body, ['appId', 'clientCancelId'], invalid, ['protocol'])
    const { isWalletTask, taskProtocol } = taskCodec(session)
    demand(appId === session.authorization!.create.appId && identity(clientCancelId))
    // For a wallet task the body has to name the protocol of that task, not just any known one.
    demand(body.protocol === (isWalletTask && taskProtocol) && session.dispatched && !session.ack && !session.fence)
    return { ...session, fence: { body, ack: null } }
  },
  'creation-fence-ack': (session, { ack }) => {
    const { body } = session.fence ?? failSession('CONFLICT')
    const { clientTaskId } = session.authorization!.create
    // The answer must carry the client ids of this task and this request, so the codec is given
    // both to compare.
    const expected = { clientTaskId, clientCancelId: body.clientCancelId }
    return { ...session, fence: { body, ack: taskCodec(session).cleanTaskCreationFenceAck(ack, expected) } }
  },
  'cancel-requested': (session, { body }) => {
    const { appId, clientCancelId } = exactRecord(body, ['appId', 'clientCancelId'], invalid)
    // With no authorization the expected appId is undefined, which a real one does not equal, so
    // the request is refused.
    demand(appId === session.authorization?.create.appId && identity(clientCancelId) && session.ack && !session.cancel)
    return { ...session, cancel: { body, ack: null } }
  },
  'cancel-ack': (session, { ack: value }) => {
    const { body } = session.cancel ?? failSession('CONFLICT')
    const ack = taskCodec(session).cleanCancelAck(value)
    // Both ids must match: the task's own, and the one chosen for this cancel request.
    demand(ack.taskId === session.ack?.taskId && ack.clientCancelId === body.clientCancelId)
    return { ...session, cancel: { body, ack } }
  },
  'close-requested': (session, { body }) => {
    const { appId, clientCloseId } = exactRecord(body, ['appId', 'clientCloseId'], invalid)
    demand(appId === session.authorization?.create.appId && identity(clientCloseId) && session.ack && !session.close)
    return { ...session, close: { body, ack: null } }
  },
  'close-ack': (session, { ack }) => {
    const { body } = session.close ?? failSession('CONFLICT')
    // A close request was accepted only with an acknowledgement held, so the task id is present by
    // now.
    const expected = { taskId: session.ack!.taskId, clientCloseId: body.clientCloseId }
    return { ...session, close: { body, ack: taskCodec(session).cleanTaskCloseAck(ack, expected) } }
  },
}

/**
 * Routes an event by type. Everything that falls to the default branch belongs to a single turn
 * and needs that turn's saved request.
 */
function applyEvent(
  session: HarnessModelSession,
  event: ModelSessionEvent,
  context: EventContext,
): HarnessModelSession {
  const { run, assertActive, now } = context
  switch (event.type) {
    case 'budget-offered':
    case 'budget-decided':
      return applyBudgetEvent(session, event, { record: run.record, assertActive, now })
    case 'task-authorized':
      return authorize(session, event, context)
    case 'task-dispatched':
      return claimTask(session, event, context)
    case 'task-ack':
      return acknowledge(session, event, context)
    case 'task-status':
      return observeTask(session, event, context)
    case 'task-billing-protocol-rejected':
      return applyTaskRefusal(session, event)
    case 'creation-fence-requested':
    case 'creation-fence-ack':
    case 'cancel-requested':
    case 'cancel-ack':
    case 'close-requested':
    case 'close-ack':
      // The cast is for the type checker, which cannot tie the handler looked up to the type of
      // this very event.
      return (CONTROLS[event.type] as Apply<typeof event.type>)(session, event, context)
    // These events name a turn as well but must not reach the default branch: a preparation starts
    // before the turn's request is saved, and there that would be a conflict.
    case 'context-preparation-started':
    case 'context-preparation-completed':
    case 'context-preparation-failed':
    case 'context-preparation-limit':
    case 'context-preparation-cancelled':
      return applyContextPreparation(session, event, run, assertActive, now)
    default: {
      const localTurnId = identity(event.localTurnId)
      // The request has to be saved in the run before any event of its turn; the handlers compare
      // answers with it.
      const saved = run.modelTurns?.turns.find(({ request }) => request.localTurnId === localTurnId)
      const { request } = saved ?? failSession('CONFLICT')
      // A turn's first event starts from an empty hash list, so its first stream record must have
      // sequence 1.
      const turn: SessionTurn = session.turns[localTurnId] ?? { hashes: [] }
      const isApproval =
        event.type === 'turn-approval-offered' ||
        event.type === 'turn-approval-decided' ||
        event.type === 'turn-approval-refresh-requested'
      // Approval changes the turn alone, so the session is passed on as it was; other turn events
      // may return a session with newer funding.
      const next = isApproval
        ? { session, turn: applyApproval(turn, event, { session, request, run: run.record, assertActive, now }) }
        : applySessionTurn({ session, turn }, event, { request, run: run.record, assertActive, now })
      // Only this turn's entry is replaced; the other turns are carried over untouched.
      return { ...next.session, turns: { ...session.turns, [localTurnId]: next.turn } }
    }
  }
}

/** The reducer of `harness-model-session-recorded`. */
export const applyModelSession: RunReducer = (draft, payload) => {
  const keys = ['protocol', 'version', 'eventJson', 'now'] as const
  const { protocol, version, eventJson, now } = exactRecord(payload, keys, invalid)
  literal(protocol, MODEL_SESSION_PROTOCOL, invalid)
  // Ownership is settled before the event is read, so a run of another kind cannot gain a model
  // session.
  demand(isHarnessRun(draft), 'OWNER')
  const session = draft.modelSession ?? EMPTY_SESSION
  // A new session stands at 0, so its first event must be version 1. A repeated or skipped event
  // fails here instead of being applied twice or out of order.
  demand(version === session.version + 1, 'VERSION')
  const event = readEvent(eventJson)
  // The time comes from the payload and not from the clock, so applying the same events again
  // gives the same checks and times.
  const context = { run: draft, assertActive: createGuard(session, draft), now: safeInteger(now, { min: 0 }, invalid) }
  const next = applyEvent(session, event, context)
  // The version is written after the spread, so no handler can set it, and the event's exact text
  // is appended to those before it.
  draft.modelSession = Object.freeze({
    ...next,
    version: session.version + 1,
    events: Object.freeze([...(session.events ?? []), eventJson as string]),
  })
}
