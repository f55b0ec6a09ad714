/*
 * Checks what the service reports about money: the observation after a turn, the status of a turn
 * and the status of a task. The status cleaners check the added funding fields here, pass a copy
 * in version 1 form to the older cleaners and return the record under its own names. Rules that
 * join several fields, such as settlement with phase and continuation, run on the newer record. At
 * the end, an observation or a task status can be reduced to whether a new charge is permitted.
 */
import { freeze } from '#shared/kit/plain-json.ts'
import { CAPACITY_REJECTED } from '../error-codes.ts'
import * as v1Budget from '../v1/task-budget.ts'
import * as v1 from '../v1/transport.ts'
import type {
  FundingObservation,
  FundingState,
  Settlement,
  TaskStatus,
  TerminalFacts,
  TurnStatus,
} from '../wire-records.ts'
import { olderForm, v2Shape } from './shape.ts'

// The service alone decides what may be charged. Each of its answers says whether the task may go on, and when that
// was decided.

const { assert, count, hex, id, is, orNull, points, positive, record, utc } = v2Shape

/**
 * Used both to strip these fields for version 1 and to drive checkFundingState, so each key needs
 * its entry in FUNDING_FIELDS.
 */
export const FUNDING_KEYS = ['continuation', 'fundingRevision', 'fundingUpdatedAt', 'observedAt'] as const

export const FUNDING_FIELDS = {
  continuation: is('allowed', 'review_required', 'task_closed'),
  fundingRevision: positive,
  fundingUpdatedAt: utc,
  observedAt: utc,
}

export function checkFundingState(state: Partial<FundingState>): void {
  for (const key of FUNDING_KEYS) FUNDING_FIELDS[key](state[key])
}

const settlementFields = record<Settlement>({
  state: is('reserved', 'settled', 'released', 'review_required'),
  chargedPoints: orNull(points),
})

function checkSettlement(value: unknown, isTerminal: boolean, continuation: unknown): void {
  const { state, chargedPoints } = settlementFields(value)
  // Only "settled" states an amount; the other three states have to carry null.
  assert((state === 'settled') === (chargedPoints !== null))
  // A finished turn can no longer hold a reserve: it is settled, released or under review.
  assert(!(isTerminal && state === 'reserved'))
  assert(!(state === 'review_required' && continuation === 'allowed'))
}

const observationFields = record<FundingObservation>({
  protocol: is('model-turn-funding-observation-v1'),
  taskId: id,
  turnId: id,
  terminalSequence: positive,
  completionDigest: orNull(hex),
  turnRevision: count,
  ...FUNDING_FIELDS,
  taskExpiresAt: utc,
  // Left open here because checkSettlement also needs the continuation that stands beside it.
  settlement: () => undefined,
})

const EXPECTED_KEYS = ['taskId', 'turnId', 'terminalSequence', 'completionDigest'] as const

export function cleanFundingObservation(
  value: unknown,
  expected?: Pick<FundingObservation, (typeof EXPECTED_KEYS)[number]>,
): FundingObservation {
  const observation = observationFields(freeze(value))
  checkSettlement(observation.settlement, true, observation.continuation)
  // Without expected nothing is compared. With it, an observation of another turn, sequence or
  // completion is refused, and a null digest matches only null.
  if (expected) for (const key of EXPECTED_KEYS) assert(observation[key] === expected[key])
  return observation
}

export function cleanTurnStatus(value: unknown): TurnStatus & FundingState {
  const { record: frozen, older } = olderForm(value, {
    names: { protocol: ['model-turn-v2', 'model-turn-v1'] },
    added: FUNDING_KEYS,
  })
  const status = frozen as unknown as TurnStatus & FundingState
  checkFundingState(status)
  // Version 1 gets null in place of CAPACITY_REJECTED, while the returned status keeps the code.
  v1.cleanTurnStatus({ ...older, code: status.code === CAPACITY_REJECTED ? null : status.code })
  const { usage } = status
  assert(!usage.authoritative || (usage.inputTokens !== null && usage.outputTokens !== null))
  // Looks at the original code, because the copy above may have had it blanked: a completed turn
  // with CAPACITY_REJECTED fails here.
  assert(status.code === null || status.state !== 'completed')
  checkSettlement(status.settlement, status.phase === 'terminal', status.continuation)
  return status
}

export const terminalFacts = (value: unknown): TerminalFacts | null => v1.terminalFactsOf(cleanTurnStatus(value))

/** "task_closed" exactly when the task is not open, and nothing is allowed while a charge is unresolved. */
export function checkTaskContinuation(
  { state, continuation, budget }: Pick<TaskStatus, 'state' | 'continuation' | 'budget'>,
  check: (holds: boolean) => void = assert,
): void {
  check((continuation === 'task_closed') === (state !== 'open'))
  check(!(continuation === 'allowed' && points(budget.unresolvedPoints) > 0n))
}

export function cleanTaskStatus(value: unknown, grant: unknown): TaskStatus & FundingState {
  const { record: frozen, older } = olderForm(value, {
    names: { protocol: ['model-task-v2', 'model-task-v1'] },
    added: FUNDING_KEYS,
  })
  const status = frozen as unknown as TaskStatus & FundingState
  checkFundingState(status)
  v1Budget.cleanTaskStatus(older, grant)
  checkTaskContinuation(status)
  return status
}

/** Reserves nothing: the service decides again at admission and start. */
export function permitsNewCharge(value: FundingObservation | (TaskStatus & FundingState)): boolean {
  const observation = freeze(value)
  // The two records name the task's expiry differently, and taskExpiresAt tells an observation
  // from a task status.
  const expiresAt = 'taskExpiresAt' in observation ? observation.taskExpiresAt : observation.expiresAt
  checkFundingState(observation)
  utc(expiresAt)
  // Compares two times from the record itself, so the local clock plays no part. Equal times give
  // false.
  return observation.continuation === 'allowed' && Date.parse(observation.observedAt) < Date.parse(expiresAt)
}
