/*
 * Checks that an image run's prepared request and quote belong to one plan, and that the right
 * payer stands behind it. cleanImageBinding rebuilds the stored binding from the plan, with
 * assertImageInput comparing request and plan field by field. imageParent derives protocol and
 * funding from the model session, and assertImageParentBinding holds the prepared body to that
 * answer. Expiry is left to the caller, which has the real time.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { createImageContract } from '#shared/models/protocols/image-run/contract.ts'
import { fail, type ImageRunProtocol } from '#shared/models/protocols/image-run/core.ts'
import type { ImageRunBody, PreparedImageRun } from '#shared/models/protocols/image-run/request.ts'
import type { ModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import type { HarnessModelSession } from '../../model/types.ts'
import type { MainGenerationPlan } from '../plan.ts'
import { type PlanSubject, policyOf } from '../plan-identity.ts'
import { type ParentTerms, payingTaskId } from '../submission/funding-parent.ts'
import type { ImageRunBinding } from './run.ts'

// What ties a picture's price to its plan, and to the account and the model task that pay for it.

const SCHEMAS = {
  'image-run-v1': 'main-image-run-binding-v1',
  'image-run-v2': 'main-image-run-binding-v2',
} as const

export const bindingSchema = (protocol: ImageRunProtocol): ImageRunBinding['schema'] => SCHEMAS[protocol]

/**
 * Where the policy has a qualified catalogue, only plans of kind image count; without one the kind
 * is not looked at, which is why assertImageInput tests it again.
 */
export function isImageRunPlan(plan: PlanSubject): boolean {
  const { imageRunProtocol, qualifiedImageCatalog } = policyOf(plan)
  return imageRunProtocol === 'image-run-v1' && (!qualifiedImageCatalog || plan.kind === 'image')
}

export function assertImageInput(
  plan: MainGenerationPlan,
  { body }: Pick<PreparedImageRun, 'body'>,
  { modelId, appId }: Pick<ModelBinding, 'modelId' | 'appId'>,
): void {
  const { kind, request, executionIdentity } = plan
  const { input, generationSettings } = request.node
  const { aspectRatio, sizePreset, lineId } = generationSettings ?? {}
  // The two lists are compared by position, so a field added to one needs its partner at the same
  // index in the other. The attempt id doubles as clientRunId, which ties the request to this one
  // attempt.
  const asked = [executionIdentity.generationAttemptId, input, aspectRatio, sizePreset, modelId, appId]
  const given = [body.clientRunId, body.input.prompt, body.input.aspectRatio, body.specId, body.modelId, body.appId]
  // Reference assets and a chosen line rule a plan out, since they are not among the compared
  // fields and would otherwise be lost unnoticed.
  const isPlain = isImageRunPlan(plan) && kind === 'image' && request.referenceAssets.length === 0 && !lineId
  if (!isPlain || asked.some((value, index) => value !== given[index])) fail('PLAN')
}

export function cleanImageBinding(plan: MainGenerationPlan): ImageRunBinding {
  const { imageRun, modelBinding, confirmationSummary } = plan
  // The protocol has to be read from the still unchecked record, because it decides which contract
  // does the checking. The contract then validates the record as a whole.
  const { protocol } = asRecord(asRecord(asRecord(imageRun).prepared).body)
  const contract = createImageContract(protocol)
  const binding = contract.exact(contract.clone(imageRun), ['schema', 'accountDigest', 'prepared', 'quote'])
  // The binding's schema must fit the protocol inside it: a v2 body under the v1 schema is
  // refused.
  if (binding.schema !== bindingSchema(contract.PROTOCOL) || !modelBinding) return fail('PLAN')
  const accountDigest = contract.sha(binding.accountDigest)
  const prepared = contract.assertPrepared(binding.prepared)
  assertImageInput(plan, prepared, modelBinding)
  // Whether it has lapsed is asked where it is used.
  const { expiresAt } = asRecord(asRecord(binding.quote).quote)
  // The quote is checked as of just before its own expiry, so an old plan can still be read.
  // assertPayable in the transport checks it again with the current time.
  const quote = contract.cleanQuote(binding.quote, prepared, contract.utc(expiresAt) - 1)
  const { userChargePoints } = quote.quote
  const { cost } = confirmationSummary
  // The user must have been shown the quoted price: a quote of '0.1' needs costPoints of 0.1.
  const isPriced = 'costPoints' in cost && cost.costPoints === Number(userChargePoints)
  // Beyond 9007199254740991 a number cannot hold every integer exactly, and the comparison above
  // could pass for two different prices.
  if (!isPriced || contract.points(userChargePoints) > BigInt(Number.MAX_SAFE_INTEGER)) fail('QUOTE')
  return Object.freeze({ schema: binding.schema, accountDigest, prepared, quote }) as ImageRunBinding
}

/** The version of the protocol follows from who pays: the user's wallet, or the run's own model task. */
export type ImageParent =
  | { readonly protocol: 'image-run-v1' }
  | { readonly protocol: 'image-run-v2'; readonly fundingContext: NonNullable<ImageRunBody['fundingContext']> }

function failParent(reason: 'IDENTITY' | 'NEW_CHARGE_BLOCKED' | 'BINDING'): never {
  throw codedError(`MAIN_IMAGE_PARENT_${reason}`)
}

/**
 * A null task id means that no model task pays, which selects v1. Otherwise the task id goes into
 * the funding context of v2.
 */
export function imageParent(
  session: HarnessModelSession | undefined,
  terms: ParentTerms & { readonly accountDigest: string; readonly appId: string },
): ImageParent {
  const taskId = payingTaskId(session, terms, failParent)
  return taskId === null
    ? { protocol: 'image-run-v1' }
    : { protocol: 'image-run-v2', fundingContext: { protocol: 'model-task-v2', taskId } }
}

/**
 * Derives the payer afresh from the session and compares it with what the body was prepared for,
 * so a run cannot go ahead once its payer has changed.
 */
export function assertImageParentBinding(
  session: HarnessModelSession | undefined,
  { accountDigest, prepared }: Pick<ImageRunBinding, 'accountDigest' | 'prepared'>,
  terms: ParentTerms,
): void {
  const { protocol, fundingContext, appId } = prepared.body
  const parent = imageParent(session, { ...terms, accountDigest, appId })
  // The key is left out when there is no funding context, to match the shape that imageParent
  // gives for v1.
  const bound = { protocol, ...(fundingContext && { fundingContext }) }
  if (canonicalJson(parent) !== canonicalJson(bound)) failParent('BINDING')
}

/**
 * Derived from the attempt, so asking again to cancel the same attempt yields the same id: attempt
 * 'a1' gives 'cancel-a1'.
 */
export const cancelIdOf = ({ executionIdentity }: Pick<MainGenerationPlan, 'executionIdentity'>): string =>
  `cancel-${asText(executionIdentity.generationAttemptId)}`
