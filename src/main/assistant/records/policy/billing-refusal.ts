/*
 * Checks a billing refusal against the request that it should answer and records it in the session
 * or the turn. cleanBillingRefusal judges the refusal by itself, and matchBillingRefusal adds the
 * comparison with the expected ids. applyTaskRefusal and applyTurnRefusal first check that the
 * state admits a refusal, then take the client task id from the authorization and return a new
 * object without altering the old one. refusalResponse reduces a recorded refusal to a status.
 */
import { v2Shape } from '#shared/assistant/model/v2/shape.ts'
import type { TurnInput } from '#shared/assistant/model/wire-records.ts'
import { codedError } from '#shared/kit/errors.ts'
import { freeze } from '#shared/kit/plain-json.ts'
import { exactRecord } from '#shared/kit/records.ts'
import type { HarnessModelResponse } from '../model/port.ts'
import type {
  BillingPolicyRefusal,
  BillingRejection,
  HarnessModelSession,
  ModelSessionEvent,
  SessionTurn,
} from '../model/types.ts'

// The service refuses a request when its billing demands a newer task protocol than the one that was spoken.

export const BILLING_CODE = 'MODEL_BILLING_PROTOCOL_REQUIRED'
export const BILLING_PROTOCOL = 'model-billing-policy-v1'

const { flag, id, orNull, record, text } = v2Shape

const fields = record<BillingPolicyRefusal>({
  ok: flag,
  protocol: text,
  code: text,
  retryable: flag,
  requiredTaskProtocol: text,
  operation: text,
  requestState: text,
  clientTaskId: id,
  taskId: orNull(id),
  clientTurnId: orNull(id),
})

function fail(): never {
  throw codedError('MODEL_BILLING_POLICY_UNCONFIRMED')
}

export function cleanBillingRefusal(value: unknown, httpStatus: unknown): BillingPolicyRefusal {
  const refusal = fields(freeze(value))
  const { operation, requestState, taskId, clientTurnId } = refusal
  // A refused task_create has no task yet, so both ids must be null, while a turn_preflight must
  // name both. With just one of them set neither constant holds, and the refusal fails under
  // either operation.
  const namesTurn = taskId !== null && clientTurnId !== null
  const namesNone = taskId === null && clientTurnId === null
  const isOfOperation = operation === 'task_create' ? namesNone : operation === 'turn_preflight' && namesTurn
  const isKnown =
    httpStatus === 409 &&
    !refusal.ok &&
    !refusal.retryable &&
    refusal.protocol === BILLING_PROTOCOL &&
    refusal.code === BILLING_CODE &&
    refusal.requiredTaskProtocol === 'model-task-v4' &&
    (requestState === 'not_started' || requestState === 'existing')
  return isKnown && isOfOperation ? refusal : fail()
}

export type RefusedRequest =
  | { readonly operation: 'task_create'; readonly clientTaskId: string }
  | {
      readonly operation: 'turn_preflight'
      readonly clientTaskId: string
      readonly taskId: string
      readonly clientTurnId: string
    }

/** The refusal, when it answers exactly this request. */
export function matchBillingRefusal(
  value: unknown,
  httpStatus: unknown,
  expected: RefusedRequest,
  refuse: () => never = fail,
): BillingPolicyRefusal {
  const refusal = cleanBillingRefusal(value, httpStatus)
  // Only the facts in expected are compared. For task_create these are the operation and
  // clientTaskId; that taskId and clientTurnId are null was settled by the cleaner.
  const isSame = Object.entries(expected).every(([key, fact]) => refusal[key as keyof RefusedRequest] === fact)
  return isSame ? refusal : refuse()
}

export const notStarted = ({ error }: BillingRejection): boolean => error.requestState === 'not_started'

function failRecord(): never {
  throw codedError('MODEL_BILLING_POLICY_RECORD_UNCONFIRMED')
}

/**
 * failRecord replaces the error for a mismatch with the request; a refusal that is malformed in
 * itself still raises the code of cleanBillingRefusal.
 */
function rejectionOf({ httpStatus, error }: BillingRejection, expected: RefusedRequest): BillingRejection {
  return Object.freeze({ httpStatus, error: matchBillingRefusal(error, httpStatus, expected, failRecord) })
}

export function applyTaskRefusal(
  session: HarnessModelSession,
  event: ModelSessionEvent<'task-billing-protocol-rejected'>,
): HarnessModelSession {
  exactRecord(event, ['type', 'httpStatus', 'error'], failRecord)
  const { authorization, dispatched, ack, billingPolicyRejection } = session
  // A task can be refused only between its dispatch and its acknowledgement, and only once.
  if (!authorization || !dispatched || ack || billingPolicyRejection) return failRecord()
  const { clientTaskId } = authorization.create
  return { ...session, billingPolicyRejection: rejectionOf(event, { operation: 'task_create', clientTaskId }) }
}

export function applyTurnRefusal(
  { authorization }: HarnessModelSession,
  turn: SessionTurn,
  { taskId, clientTurnId }: Pick<TurnInput, 'taskId' | 'clientTurnId'>,
  event: ModelSessionEvent<'turn-billing-protocol-rejected'>,
): SessionTurn {
  exactRecord(event, ['type', 'localTurnId', 'httpStatus', 'error'], failRecord)
  // Unlike a task, a turn must not have been dispatched yet: its refusal answers the preflight. A
  // turn already rejected for either reason keeps its first rejection.
  if (!authorization || turn.dispatched || turn.rejection || turn.billingPolicyRejection) return failRecord()
  const { clientTaskId } = authorization.create
  const expected = { operation: 'turn_preflight', clientTaskId, taskId, clientTurnId } as const
  return { ...turn, billingPolicyRejection: rejectionOf(event, expected) }
}

/** What the kernel hears of a refused turn. */
export function refusalResponse(
  { httpStatus, error }: BillingRejection,
  taskId: string,
  turnId: string,
): HarnessModelResponse {
  const { requestState } = cleanBillingRefusal(error, httpStatus)
  // The cleaner admits two states, not_started and existing. The second becomes unknown, so the
  // kernel is not told that the turn never began.
  const status = requestState === 'not_started' ? 'not-started' : 'unknown'
  return Object.freeze({ status, taskId, turnId, reason: 'billing-protocol-required' })
}
