/*
 * Proves that a plan's media run belongs to it before the price on it is relied on. The stored run
 * is copied and checked for its keys, its request is compiled again from the plan and compared,
 * and only then is its quote read and matched against the cost that the plan shows. Each failed
 * step throws with its own reason, and nothing is kept between calls. The stop id at the end is
 * derived apart from all this.
 */
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { freezeGenerationCatalogModel } from '#shared/models/protocols/run-v1/catalog.ts'
import { clone, exact, fail, sha, utc } from '#shared/models/protocols/run-v1/core.ts'
import { cleanQuote } from '#shared/models/protocols/run-v1/replies.ts'
import { assertPrepared, type MediaRunPrepared } from '#shared/models/protocols/run-v1/request.ts'
import type { ModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import { compileGenerationRunSelection } from '#main/generation/runs/older/media-selection.ts'
import type { MainGenerationPlan } from '../plan.ts'
import { isMediaRunPlan } from '../plan-identity.ts'
import type { MediaRunBinding } from './run.ts'

// What ties the price of a clip to its plan.

export const SCHEMA = 'main-generation-run-binding-v1'

const KEYS = ['schema', 'accountDigest', 'catalogModel', 'prepared', 'quote'] as const

/** The request must be the very one that this plan comes to. */
export function assertCompiled(
  plan: MainGenerationPlan,
  binding: ModelBinding,
  given: Pick<MediaRunBinding, 'catalogModel' | 'prepared'>,
  reason: 'PLAN' | 'INTENT',
): MediaRunPrepared {
  // The stored catalogue model must already be in the form that freezing gives it; one that
  // freezing would alter is refused.
  const catalogModel = freezeGenerationCatalogModel(given.catalogModel)
  if (canonicalJson(catalogModel) !== canonicalJson(given.catalogModel)) fail('CATALOG')
  const prepared = assertPrepared(given.prepared)
  // These two values come from the request under test, so the comparison below shows that the rest
  // follows from the plan, but is no separate evidence for them.
  const { fundingContext, budget } = prepared.body
  const { maxUserChargePoints } = budget
  const compiled = compileGenerationRunSelection({ plan, binding, catalogModel, fundingContext, maxUserChargePoints })
  return canonicalJson(compiled) === canonicalJson(prepared) ? prepared : fail(reason)
}

export function cleanMediaRunBinding(plan: MainGenerationPlan): MediaRunBinding {
  const { kind, modelBinding, generationRun, request, confirmationSummary } = plan
  // Images may go without a result policy; video and audio need one of these two.
  const hasPolicy = isOneOf(request.generationCommitBinding?.resultPolicy, ['media-result-v1', 'text-result-v1'])
  if (!isMediaRunPlan(plan) || !modelBinding || (kind !== 'image' && !hasPolicy)) return fail('PLAN')
  const binding = exact(clone(generationRun), KEYS) as unknown as MediaRunBinding
  if (binding.schema !== SCHEMA) fail('PLAN')
  const accountDigest = sha(binding.accountDigest)
  // The request is proven first because the quote is checked against it. The quote's own expiry
  // less one serves as its clock, so one that ends at 5000 is read as at 4999 and an old plan
  // stays readable.
  const prepared = assertCompiled(plan, modelBinding, binding, 'PLAN')
  // Whether it has lapsed is asked where it is used.
  const quote = cleanQuote(binding.quote, prepared, utc(binding.quote.quote?.expiresAt) - 1)
  const { quoteKind, userChargeLimitPoints } = quote.quote
  const { cost } = confirmationSummary
  // The cost in the summary is turned into text before it is compared: 12 matches '12', but not
  // '12.0'.
  const isPriced =
    'costPoints' in cost && cost.quoteKind === quoteKind && String(cost.costPoints) === userChargeLimitPoints
  return isPriced ? Object.freeze({ ...binding, accountDigest, prepared, quote }) : fail('QUOTE')
}

/**
 * The id depends on the attempt id alone, so stopping the same attempt again gives the same id.
 */
export const cancelIdOf = ({ executionIdentity }: Pick<MainGenerationPlan, 'executionIdentity'>): string => {
  const { generationAttemptId } = executionIdentity
  return `media-stop-${digest('main-generation-stop-v1', { generationAttemptId })}`
}
