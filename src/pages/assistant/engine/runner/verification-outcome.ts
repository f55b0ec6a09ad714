/*
 * Reduces the verifications of a batch to one outcome, where the first rule that fits decides: a
 * failure blocks, a needed clarification waits, and proof is looked at last.
 */
import type { AssistantTaskLedger } from '#shared/canvas/assistant/types.ts'
import type { ActionVerification, TurnOutcome } from '../types.ts'

/** What a batch comes to; `unverified` when nothing of what the step is for was proven. */
export function deriveVerificationOutcome({
  allowedActionTypes = [],
  ledger,
  needsClarification,
  verifications,
}: {
  readonly verifications: readonly ActionVerification[]
  readonly needsClarification: boolean
  readonly allowedActionTypes?: readonly string[]
  readonly ledger: AssistantTaskLedger | null | undefined
}): { readonly outcome: TurnOutcome; readonly unverified: boolean } {
  if (verifications.some(({ status }) => status !== 'verified')) return { outcome: 'blocked', unverified: false }
  if (needsClarification) return { outcome: 'waiting', unverified: false }
  const isNamed = allowedActionTypes.length > 0
  // Without named types any verification is a hit. An empty list has none, which counts as
  // unverified if types are named or a plan is running.
  const isHit = verifications.some(({ actionType }) => !isNamed || allowedActionTypes.includes(actionType))
  const unverified = (isNamed || ledger?.workflowPlan?.status === 'running') && !isHit
  return { outcome: unverified ? 'blocked' : 'verified', unverified }
}
