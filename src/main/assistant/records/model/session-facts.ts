import { type FundingObservationKind, observeFunding } from '#shared/assistant/model/funding-watermark.ts'
import type { TaskGrant } from '#shared/assistant/model/wire-records.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { Fail } from '#shared/kit/records.ts'
import { codecOf } from './codecs.ts'
import type { HarnessModelSession } from './types.ts'

export type SessionRefusal =
  | 'OWNER'
  | 'VERSION'
  | 'INVALID'
  | 'IDENTITY'
  | 'TASK_UNKNOWN'
  | 'INACTIVE'
  | 'GOAL'
  /** The event does not follow from what stands. */
  | 'CONFLICT'

export function failSession(reason: SessionRefusal): never {
  throw codedError(`HARNESS_MODEL_SESSION_${reason}`, 'Model session facts are unconfirmed')
}
export const invalid: Fail = () => failSession('INVALID')

export function demand(holds: unknown, reason: SessionRefusal = 'CONFLICT'): void {
  if (!holds) failSession(reason)
}

/** What every status of the run's task is checked against. */
export function grantFor({ authorization, ack }: HarnessModelSession): TaskGrant {
  if (!authorization || !ack) return failSession('TASK_UNKNOWN')
  const { clientTaskId, modelId, budget } = authorization.create
  const { maxTurns } = budget
  const paidBy = 'funding' in budget ? { funding: budget.funding } : { maxChargePoints: budget.maxChargePoints }
  return { taskId: ack.taskId, clientTaskId, modelId, maxTurns, ...paidBy }
}

export interface ObservedSession {
  readonly session: HarnessModelSession
  /** False: a newer decision or a newer state of the turn is known already. */
  readonly isNews: boolean
}

/** Turn protocol 1 says nothing of funding: there every answer is news. */
export function observeSessionFunding(
  session: HarnessModelSession,
  kind: FundingObservationKind,
  value: unknown,
): ObservedSession {
  const grant = grantFor(session)
  const { taskProtocol } = codecOf(session.authorization!.capability)
  if (taskProtocol === 'model-task-v1') return { session, isNews: true }
  const { accepted, state } = observeFunding(
    session.funding ?? null,
    { kind, value },
    { authorization: grant, expiresAt: session.ack!.expiresAt, taskProtocol },
  )
  return { session: accepted ? { ...session, funding: state } : session, isNews: accepted }
}
