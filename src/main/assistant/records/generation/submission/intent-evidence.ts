/*
 * Throws unless an intent may lead to a charge. assertNewIntent runs the shared checks of
 * assertChargeable first, then bounds the price in one of two ways: under a policy with limits for
 * each kind by the price check, otherwise by the allowance worked out from the operations so far.
 */
import { codedError } from '#shared/kit/errors.ts'
import { points } from '#shared/assistant/model/v1/task-budget.ts'
import { generationQuoteAllowance, policyFromDerived } from '../../policy/execution-policy.ts'
import type { ExecutionPolicyV1 } from '../../policy/types.ts'
import type { GenerationRunIntentV2 } from '../run-v2.ts'
import { enabled as hasLimits } from '../spending/ledger.ts'
import type { ReductionFacts } from '../types.ts'
import { verifySource } from './call-evidence.ts'
import { assertMediaFundingParent } from './funding-parent.ts'
import { assertPriceBound } from './price-bound.ts'
import { assertIntentReferences } from './reference-events.ts'
import { assertIntentConsent } from './voice-events.ts'

/** What the journals must hold before anything of this intent may cost: consent, media, the call and who pays. */
export function assertChargeable(
  { state, derived, kernel, now }: ReductionFacts,
  callId: string,
  intent: GenerationRunIntentV2,
): void {
  assertIntentConsent(state, intent)
  assertIntentReferences(state, intent, now)
  verifySource({ derived, kernel, callId, plan: intent.plan })
  // newCharge demands a paying task that is open, and now is needed to tell that it has not
  // expired.
  assertMediaFundingParent(derived.modelSession, intent, { now, newCharge: true })
}

export function assertNewIntent(context: ReductionFacts, callId: string, intent: GenerationRunIntentV2): void {
  const { state, derived, now } = context
  assertChargeable(context, callId, intent)
  const policy = policyFromDerived(derived)
  if (hasLimits(policy)) return assertPriceBound(intent, now)
  const allowance = generationQuoteAllowance(policy as ExecutionPolicyV1 | null, state.operations)
  // Amounts are texts and must be compared as numbers, since "900" sorts after "1000" as text. A
  // charge equal to the allowance passes.
  if (points(intent.prepared.body.budget.maxUserChargePoints) > points(allowance)) {
    throw codedError('GENERATION_RUN_V2_INTENT_BUDGET')
  }
}
