/*
 * Checks the service's status, turn quote and close acknowledgement, refusing each mismatch with
 * one code. assertTurnBudget starts with cleanTaskStatus, which ties the status to the caller's
 * grant and proves that the ledger adds up; only then does it compare the quote, the turns left
 * and the expiry. Amounts stay as they came in the records and are read with `points` for each
 * comparison.
 */
import { freeze } from '#shared/kit/plain-json.ts'
import { createShape } from '../shape.ts'
import type { TaskCloseAck, TaskGrant, TaskLedger, TaskStatus, TurnQuote } from '../wire-records.ts'
import { CLOSE_REASONS } from './transport.ts'
import { MAX_TASK_TURNS } from './turn-input.ts'

// What the service says of a task's money. It is the authority; the gate here only spares turns it would refuse.

const { assert, count, id, integer, is, orNull, points, record, sameId, text, utc } = createShape(
  'MODEL_TASK_BUDGET_UNCONFIRMED',
)

export { points }

type CeilingGrant = TaskGrant & { readonly maxChargePoints: string }

const grantFields = record<CeilingGrant>({
  taskId: id,
  clientTaskId: id,
  modelId: id,
  maxChargePoints: points,
  maxTurns: integer(1, MAX_TASK_TURNS),
})

type CeilingLedger = Omit<Required<TaskLedger>, 'funding'>

const ledgerFields = record<CeilingLedger>({
  currency: is('points'),
  authorizedPoints: points,
  spentPoints: points,
  reservedPoints: points,
  unresolvedPoints: points,
  availablePoints: points,
  releasedPoints: points,
  maxTurns: count,
  createdTurns: count,
})

const statusFields = record<TaskStatus & { readonly budget: CeilingLedger }>({
  ok: is(true),
  protocol: is('model-task-v1'),
  taskId: id,
  clientTaskId: id,
  modelId: id,
  state: is(...Object.keys(CLOSE_REASONS)),
  closeReason: orNull(text),
  expiresAt: utc,
  budget: ledgerFields,
})

/**
 * The caller passes its own `check`, so a mismatch is refused with the caller's code.
 */
export function assertSameTask(
  status: Pick<TaskStatus, 'taskId' | 'clientTaskId' | 'modelId'>,
  grant: TaskGrant,
  check: (holds: boolean) => void,
): void {
  check(status.taskId === grant.taskId)
  check(status.clientTaskId === grant.clientTaskId)
  check(status.modelId === grant.modelId)
}

export function cleanTaskStatus(value: unknown, authorized: unknown): TaskStatus & { budget: CeilingLedger } {
  const grant = grantFields(freeze(authorized))
  const status = statusFields(freeze(value))
  const { budget } = status
  assertSameTask(status, grant, assert)
  // The table checks the two fields apart; this checks the pair. "open" goes with null, and "open"
  // with "expired" is refused.
  assert(CLOSE_REASONS[status.state].includes(status.closeReason))
  // Equal counts pass here, since a task that has used all its turns still has a valid status.
  assert(budget.maxTurns === grant.maxTurns && budget.createdTurns <= budget.maxTurns)
  const authorizedPoints = points(budget.authorizedPoints)
  const parts = [
    budget.spentPoints,
    budget.reservedPoints,
    budget.unresolvedPoints,
    budget.availablePoints,
    budget.releasedPoints,
  ]
  assert(authorizedPoints === points(grant.maxChargePoints))
  // No point may go missing: 100 authorized can be 30 spent, 20 reserved, 0 unresolved, 50
  // available and 0 released. The sum is a bigint, so large amounts are not rounded.
  assert(authorizedPoints === parts.reduce((sum, part) => sum + points(part), 0n))
  return status
}

const quoteFields = record<Pick<TurnQuote, 'currency' | 'maxTurnChargePoints'> & { taskMaxChargePoints: string }>({
  currency: is('points'),
  maxTurnChargePoints: points,
  taskMaxChargePoints: points,
})

export function assertTurnBudget(value: unknown, grant: unknown, turnQuote: unknown, now: number): TaskStatus {
  const status = cleanTaskStatus(value, grant)
  const quote = quoteFields(freeze(turnQuote))
  const { budget } = status
  count(now)
  assert(points(quote.taskMaxChargePoints) === points(budget.authorizedPoints))
  // A quote of exactly the available amount still passes.
  assert(points(quote.maxTurnChargePoints) <= points(budget.availablePoints))
  // Strict, because the new turn adds one: with 32 allowed, 31 created passes and 32 does not. At
  // the very moment of expiry the task is already refused.
  assert(status.state === 'open' && budget.createdTurns < budget.maxTurns && now < Date.parse(status.expiresAt))
  return status
}

/**
 * An expected id that is malformed is refused as well, even if the answer repeats it.
 */
export function cleanTaskCloseAck(value: unknown, expected: { taskId: string; clientCloseId: string }): TaskCloseAck {
  return record<TaskCloseAck>({
    ok: is(true),
    protocol: is('model-task-v1'),
    taskId: sameId(expected.taskId),
    clientCloseId: sameId(expected.clientCloseId),
    state: is('closed'),
    closeReason: is(...CLOSE_REASONS.closed),
    expiresAt: utc,
  })(freeze(value))
}
