/*
 * Turns an untyped value into a frozen run intent, or fails. The value is cloned and its keys
 * checked, its plan must be clean and carry no price yet, and the compiled request must then match
 * that plan and model binding. Results are remembered by object identity, so handing one back
 * skips the work, while an equal copy goes through it again.
 */
import { clone, exact, fail } from '#shared/models/protocols/run-v2/core.ts'
import type { MainGenerationPlan } from '../plan.ts'
import { isUnquoted, policyOf } from '../plan-identity.ts'
import { cleanMainGenerationPlan } from '../plan-record.ts'
import type { GenerationRunIntentV2 } from '../run-v2.ts'
import { assertCompiled, OPTIONAL_KEYS } from './binding.ts'
import { assertPriceBound } from './price-bound.ts'

// What is asked a price for. It is written down before anybody is asked.

export const INTENT_SCHEMA = 'main-generation-run-intent-v2'

const KEYS = ['schema', 'plan', 'modelBinding', 'accountDigest', 'catalogModel', 'prepared'] as const

/** The checker's own results. What comes from a journal is checked whole. */
const checkedIntents = new WeakSet<object>()

function cleanUnquoted(value: unknown): MainGenerationPlan {
  const plan = cleanMainGenerationPlan(value)
  return isUnquoted(plan) ? plan : fail('INTENT')
}

export function cleanIntent(value: unknown): GenerationRunIntentV2 {
  if (typeof value === 'object' && value !== null && checkedIntents.has(value)) return value as GenerationRunIntentV2
  const stored = exact(clone(value), KEYS, [...OPTIONAL_KEYS, 'priceBound']) as unknown as GenerationRunIntentV2
  if (stored.schema !== INTENT_SCHEMA) fail('INTENT')
  const plan = cleanUnquoted(stored.plan)
  exact(stored.modelBinding, ['modelItemId', 'modelId', 'appId', 'kind'])
  if (stored.prepared.body.fundingContext.protocol !== 'model-task-v2') fail('INTENT')
  assertCompiled(plan, stored.modelBinding, stored, 'INTENT')
  const isLimited = policyOf(plan).taskSpending === true
  // The bound must be present exactly when the plan's policy has task spending: a limited plan
  // without one fails, and so does an unlimited plan that carries one.
  if (isLimited !== Object.hasOwn(stored, 'priceBound')) fail('PRICE_BOUND_BINDING')
  const intent = Object.freeze({ ...stored, plan })
  if (isLimited) assertPriceBound(intent)
  // Added after the last check, so an intent whose bound was refused is never taken as checked.
  checkedIntents.add(intent)
  return intent
}
