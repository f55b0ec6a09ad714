/*
 * Checks the messages that arrive around a protocol 2 task or turn: acknowledgements, events,
 * pending results, media snapshots and errors. Most take the same path: olderForm demands the
 * version 2 name and makes a copy under the version 1 name, the version 1 cleaner judges the copy,
 * and the newer record is returned. Terminal events, media error codes and the added error codes
 * have further rules here. A terminal event is judged by the capability and, if that promises a
 * funding snapshot, also needs the task's id.
 */
import { freeze } from '#shared/kit/plain-json.ts'
import { asRecord } from '#shared/kit/values.ts'
import { CAPACITY_REJECTED } from '../error-codes.ts'
import { cleanTaskCreationFenceAck as cleanFenceV1 } from '../v1/creation-fence.ts'
import { cleanTaskCloseAck as cleanCloseV1 } from '../v1/task-budget.ts'
import * as v1 from '../v1/transport.ts'
import type {
  ErrorEnvelope,
  ModelTurnCapability,
  ResultPending,
  TaskAck,
  TaskCloseAck,
  TaskCreationFenceAck,
  TerminalEvent,
  TurnAck,
  TurnEvent,
  TurnInput,
  TurnMediaSnapshot,
} from '../wire-records.ts'
import { cleanFundingObservation } from './funding.ts'
import { cleanModelTurnCapability } from './input.ts'
import { olderForm, v2Shape } from './shape.ts'

const { assert, count, flag, is, record } = v2Shape

export { cleanCancelAck } from '../v1/transport.ts'
export { cleanTurnStatus, terminalFacts } from './funding.ts'

const TURN = { names: { protocol: ['model-turn-v2', 'model-turn-v1'] } } as const
const TASK = { names: { protocol: ['model-task-v2', 'model-task-v1'] } } as const

export function cleanTaskAck(value: unknown): TaskAck {
  const { record: ack, older } = olderForm(value, TASK)
  v1.cleanTaskAck(older)
  return ack as unknown as TaskAck
}

export function cleanTurnAck(value: unknown): TurnAck {
  const { record: ack, older } = olderForm(value, TURN)
  v1.cleanTurnAck(older)
  return ack as unknown as TurnAck
}

export function assertSameTurnIdentity(ack: TurnAck, input: TurnInput): void {
  // The version 1 comparison gets both records without renaming, so their protocols are settled
  // here first.
  assert(ack.protocol === 'model-turn-v2' && input.protocol === 'model-turn-input-v2')
  v1.assertSameTurnIdentity(ack, input)
}

/** Events of capability and task; a terminal event may have to say how its turn was paid. */
export function cleanTurnEvent(value: unknown, terms: ModelTurnCapability, taskId?: string): TurnEvent {
  const capability = cleanModelTurnCapability(terms)
  // An event carries its protocol name under "version" instead of "protocol", which is why TURN
  // does not serve here.
  const { record: frozen, older } = olderForm(value, { names: { version: ['model-turn-v2', 'model-turn-v1'] } })
  const event = frozen as unknown as TurnEvent
  if (event.type === 'turn_terminal') {
    v1.cleanTurnEvent({ ...older, payload: checkTerminal(event, capability, taskId) })
  } else {
    v1.cleanTurnEvent(older)
    // A reasoning delta must come in the very mode that the capability states; other events are
    // not held to it.
    assert(event.type !== 'reasoning_delta' || event.payload.mode === capability.reasoning)
  }
  return event
}

/** Gives the payload as version 1 has it. */
function checkTerminal(event: TerminalEvent, { admission }: ModelTurnCapability, taskId: string | undefined) {
  const { fundingObservation, ...payload } = asRecord(event.payload) as unknown as TerminalEvent['payload']
  const isObserved = admission!.fundingObservation === 'terminal-snapshot-v1'
  // The field must be there exactly when the terms promise it: missing under
  // "terminal-snapshot-v1" and present under "status-get-v1" are both refused. Presence is what
  // counts, so a field that holds undefined is present.
  assert(Object.hasOwn(asRecord(event.payload), 'fundingObservation') === isObserved)
  if (isObserved) {
    // The parameter is optional, but a snapshot cannot be tied to its task without it, so a
    // missing id is a refusal and not a skipped check.
    if (typeof taskId !== 'string') v2Shape.fail()
    else
      cleanFundingObservation(fundingObservation, {
        taskId,
        turnId: event.turnId,
        terminalSequence: event.sequence,
        completionDigest: payload.completionDigest,
      })
  }
  // Reads the code before the swap below: a completed turn with CAPACITY_REJECTED would otherwise
  // reach version 1 with a null code.
  assert(payload.state !== 'completed' || payload.code === null)
  return { ...payload, code: payload.code === CAPACITY_REJECTED ? null : payload.code }
}

export function cleanResultPending(value: unknown): ResultPending {
  const { record: pending, older } = olderForm(value, TURN)
  v1.cleanResultPending(older)
  return pending as unknown as ResultPending
}

export function cleanTaskCloseAck(value: unknown, expected: { taskId: string; clientCloseId: string }): TaskCloseAck {
  const { record: ack, older } = olderForm(value, TASK)
  cleanCloseV1(older, expected)
  return ack as unknown as TaskCloseAck
}

export function cleanTaskCreationFenceAck(
  value: unknown,
  expected: { clientTaskId: string; clientCancelId: string },
): TaskCreationFenceAck {
  const { record: ack, older } = olderForm(value, TASK)
  cleanFenceV1(older, expected)
  return ack as unknown as TaskCreationFenceAck
}

export function cleanTurnMediaSnapshot(value: unknown): TurnMediaSnapshot {
  const { record: frozen, older } = olderForm(value, {
    names: { protocol: ['model-turn-media-v2', 'model-turn-media-v1'] },
  })
  v1.cleanTurnMediaSnapshot(older)
  const snapshot = frozen as unknown as TurnMediaSnapshot
  // An item may leave its errorCode out or carry this one code; null is refused like any other
  // value.
  for (const { errorCode } of snapshot.items) assert([undefined, 'MEDIA_REFERENCE_UNAVAILABLE'].includes(errorCode))
  return snapshot
}

/**
 * The keys also decide which errors are checked here instead of by version 1.
 */
export const ADDED_ERROR_STATUSES = Object.freeze({
  MODEL_TASK_FUNDING_REVIEW_REQUIRED: 409,
  MODEL_TURN_FUNDING_COVERAGE_UNAVAILABLE: 503,
} as const)

const addedError = record<ErrorEnvelope>(
  { ok: is(false), code: is(...Object.keys(ADDED_ERROR_STATUSES)), retryable: flag, retryAfterMs: count },
  ['retryAfterMs'],
)

export function cleanErrorEnvelope(value: unknown, status?: number): ErrorEnvelope {
  const body = freeze(value)
  const { code } = asRecord(body)
  // Other codes go on to version 1 together with their status. Object.hasOwn keeps inherited names
  // such as "toString" from counting as added codes.
  if (typeof code !== 'string' || !Object.hasOwn(ADDED_ERROR_STATUSES, code)) return v1.cleanErrorEnvelope(body, status)
  // The status is optional in the signature but needed for an added code, since undefined equals
  // neither 409 nor 503.
  assert(ADDED_ERROR_STATUSES[code as keyof typeof ADDED_ERROR_STATUSES] === status)
  return addedError(body)
}
