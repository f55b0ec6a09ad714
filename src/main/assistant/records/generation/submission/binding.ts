/*
 * Compiles a generation plan and its terms into a prepared request, and proves stored requests by
 * compiling them again. compile checks the plan, its policy and the evidence beside it before the
 * selection is made, then whether the result can be owned. assertCompiled takes the terms from the
 * stored record, calls compile and compares the two as JSON; cleanBinding adds the check of quote
 * and price. A change in how a request is compiled can therefore make bindings stored earlier
 * fail.
 */
import { isTranscription } from '#shared/assistant/facades/generation.ts'
import type { RunInputProfile } from '#shared/models/protocols/run-v2/capability.ts'
import { clone, digest, exact, fail, integer, sha } from '#shared/models/protocols/run-v2/core.ts'
import { outputKind } from '#shared/models/protocols/run-v2/capability.ts'
import type { FundingContext } from '#shared/models/protocols/run-v2/request-body.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { ModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import type { ReferencePreparation } from '#main/generation/records/references/reference-record.ts'
import { assertSupported } from '#main/generation/records/run-v2/image-semantics.ts'
import {
  assertPrepared,
  cleanAcceptedQuote,
  type PreparedRequest,
  prepareRequest,
  profileOf,
  sameJson,
} from '#main/generation/records/run-v2/request.ts'
import { assertProfile } from '#main/generation/records/run-v2/text-output.ts'
import { freezeGenerationIntentModel } from '#main/generation/runs/v2/actions/action-catalog.ts'
import { compileGenerationRunSelection } from '#main/generation/runs/v2/input/selection.ts'
import type { VoiceConsent } from '#main/generation/runs/v2/input/voice-consent.ts'
import type { MainGenerationPlan } from '../plan.ts'
import { isMediaRunPlan, policyOf, usesV2 } from '../plan-identity.ts'
import type { CatalogModel, GenerationRunBindingV2 } from '../run-v2.ts'
import { pinnedReferences } from './references.ts'
import { checkSnapshot, originalNodeOf } from './voice-binding.ts'

// The request that a plan sends. It is made again wherever it is read: a stored one counts only if it is the same.

export const SCHEMA = 'main-generation-run-binding-v2'
/**
 * Repeated preparations are numbered 1 to 16. The first one carries no number, which compile reads
 * as 0.
 */
export const MAX_REVISION = 16

export interface RequestTerms {
  readonly modelBinding: ModelBinding
  readonly catalogModel: CatalogModel
  readonly fundingContext: FundingContext
  readonly maxUserChargePoints: string
  readonly referencePreparation?: ReferencePreparation
  readonly voiceConsent?: VoiceConsent
  readonly preparationRevision?: number
}

export const cleanRevision = (value: unknown): number => integer(value, 1, MAX_REVISION)

/** A repeated preparation is a request of its own: the refused one may not be confused with it. */
function revised(prepared: PreparedRequest, plan: MainGenerationPlan, preparationRevision: number): PreparedRequest {
  if (policyOf(plan).taskSpending !== true) fail('PREPARATION_REVISION')
  if (preparationRevision < 1 || preparationRevision > MAX_REVISION) fail('PREPARATION_REVISION')
  const { source, executionIdentity } = plan
  // The key depends on the source, the execution identity and the revision alone, so making
  // revision 2 again gives the same client run id, while revision 3 gives another. The rest of the
  // body stays as it was compiled.
  const key = digest('request', { source, executionIdentity, preparationRevision }).slice(0, 48)
  return prepareRequest({ ...prepared.body, clientRunId: `generation-prepare-${key}` }, prepared.selection)
}

/** Refuses a run whose result no node of this kind could take. */
export function assertResultOwner(plan: MainGenerationPlan, profile: RunInputProfile): void {
  const { kind, request } = plan
  assertSupported(profile, kind)
  if (request.generationCommitBinding?.resultPolicy === 'text-result-v1') {
    // A text result needs the policy's leave and an empty source in the request. It returns before
    // the media rules below, which it could not meet.
    if (policyOf(plan).generationTextResults !== true || request.source !== '') fail('RESULT_OWNER_UNAVAILABLE')
    assertProfile(profile)
    return
  }
  // At least one result of the plan's own kind must be certain, and images are the one other kind
  // allowed beside it. For audio, a rule for audio with min 1 and a rule for images pass; audio
  // with min 0 alone fails.
  const rules = profile.resultProfile
  const isOwned =
    outputKind(profile) === kind &&
    rules.some((rule) => rule.kind === kind && rule.min > 0) &&
    rules.every((rule) => rule.kind === kind || rule.kind === 'image')
  if (!isOwned) fail('RESULT_OWNER_UNAVAILABLE')
}

export function compile(plan: MainGenerationPlan, terms: RequestTerms): PreparedRequest {
  const { modelBinding, catalogModel, referencePreparation, voiceConsent, preparationRevision = 0 } = terms
  const { fundingContext, maxUserChargePoints } = terms
  const { request, kind, executionIdentity } = plan
  const policy = policyOf(plan)
  const isTranscript =
    kind === 'audio' && policy.generationTextResults === true && isTranscription(request.node.generationSettings)
  // An image run carries no result policy, so the check below then asks for undefined on both
  // sides. A transcript is an audio run that ends as text.
  const resultPolicy = kind === 'image' ? undefined : isTranscript ? 'text-result-v1' : 'media-result-v1'
  const isOwnRun =
    usesV2(plan.source) && isMediaRunPlan(plan) && request.generationCommitBinding?.resultPolicy === resultPolicy
  if (!isOwnRun) fail('PLAN')
  const originalNode = originalNodeOf(plan, () => fail('PLAN'))
  if (asRecord(originalNode.data).mjActionJson !== undefined && policy.mjActions !== true) {
    fail('ACTION_BIRTH_UNSUPPORTED')
  }
  checkSnapshot(plan, modelBinding, catalogModel, referencePreparation, voiceConsent)
  const { prepared, sourceAspect } = compileGenerationRunSelection({
    request,
    originalNode,
    executionIdentity,
    binding: modelBinding,
    catalogModel,
    pinnedReferences: pinnedReferences(plan, referencePreparation),
    fundingContext,
    maxUserChargePoints,
    ...(policy.generationSourceAspect && { sourceAspectPolicy: policy.generationSourceAspect }),
    ...(isTranscript && { transcriptSource: true }),
    ...(voiceConsent && { voiceConsent }),
  })
  // A source aspect counts only under a policy that names one; otherwise the plan is refused
  // rather than compiled on terms it did not have.
  if (sourceAspect !== null && !policy.generationSourceAspect) fail('PLAN')
  assertResultOwner(plan, profileOf(prepared))
  // Without a revision the request must come back untouched, since a stored binding that has none
  // is compared with exactly this.
  return preparationRevision === 0 ? prepared : revised(prepared, plan, preparationRevision)
}

type Compiled = Pick<
  GenerationRunBindingV2,
  'accountDigest' | 'catalogModel' | 'prepared' | 'referencePreparation' | 'voiceConsent' | 'preparationRevision'
>

export const OPTIONAL_KEYS = ['referencePreparation', 'voiceConsent', 'preparationRevision'] as const

/** Whether the stored request is the one that the plan makes, with the models and proofs stored beside it. */
export function assertCompiled(plan: MainGenerationPlan, modelBinding: ModelBinding, stored: Compiled, reason: string) {
  const { accountDigest, referencePreparation, voiceConsent, preparationRevision } = stored
  sha(accountDigest)
  if (preparationRevision !== undefined) cleanRevision(preparationRevision)
  const prepared = assertPrepared(stored.prepared)
  const catalogModel = freezeGenerationIntentModel(stored.catalogModel, prepared)
  // Freezing the stored model again must change nothing; a record that was not stored in its
  // frozen form is refused.
  if (!sameJson(catalogModel, stored.catalogModel)) fail('CATALOG')
  pinnedReferences(plan, referencePreparation, { accountDigest })
  const { body } = prepared
  if (referencePreparation && referencePreparation.manifest.appId !== body.appId) fail('REFERENCE_ACCOUNT')
  // The funding context and the highest charge are read from the stored body itself, so the
  // comparison below says nothing about whether they are right. The payer is checked in
  // assertMediaFundingParent and the price of a new intent in assertNewIntent.
  const { fundingContext, budget } = body
  const terms = { modelBinding, catalogModel: catalogModel as CatalogModel, referencePreparation, voiceConsent }
  const { maxUserChargePoints } = budget
  const compiled = compile(plan, { ...terms, fundingContext, maxUserChargePoints, preparationRevision })
  if (!sameJson(prepared, compiled)) fail(reason)
  return { prepared, catalogModel }
}

/** The binding of a plan that has a price. The price may have lapsed meanwhile. */
export function cleanBinding(plan: MainGenerationPlan): GenerationRunBindingV2 {
  const { modelBinding, confirmationSummary } = plan
  if (!modelBinding) return fail('PLAN')
  const keys = ['schema', 'accountDigest', 'catalogModel', 'prepared', 'quote'] as const
  const binding = exact(clone(plan.generationRun), keys, OPTIONAL_KEYS) as unknown as GenerationRunBindingV2
  if (binding.schema !== SCHEMA) fail('PLAN')
  const { prepared } = assertCompiled(plan, modelBinding, binding, 'PLAN')
  const quote = cleanAcceptedQuote(binding.quote, prepared)
  const { cost } = confirmationSummary
  // The price in the confirmation summary must be the charge limit of the quote. They are compared
  // as text, so a cost of 120 matches "120". A summary whose price is unavailable is refused even
  // if the amounts agree.
  const isPriced =
    cost.quoteKind !== 'unavailable' &&
    cost.quoteKind === quote.quote.quoteKind &&
    String(cost.costPoints) === quote.quote.userChargeLimitPoints
  return isPriced ? binding : fail('QUOTE')
}
