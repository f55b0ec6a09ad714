/*
 * Works out what a consent to clone a voice must be bound to, and holds a recorded consent against
 * it. The expected binding is derived anew from the unpriced plan, the selected profile and the
 * captured sample, so an approval for another node, model or recording does not fit. The titles
 * shown to the user are prepared here as well. Plans whose policy does not ask for consent are
 * refused a binding.
 */
import { publicText } from '#shared/assistant/formats/public-data.ts'
import { VOICE_STUDIO_MODEL_ID } from '#shared/generation/capabilities/audio-rules.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { exact, fail } from '#shared/models/protocols/run-v2/core.ts'
import type { ModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import type { ReferenceManifest } from '#main/generation/records/references/reference-manifest.ts'
import type { ReferencePreparation } from '#main/generation/records/references/reference-record.ts'
import { sameJson } from '#main/generation/records/run-v2/request.ts'
import { selectGenerationRunProfile } from '#main/generation/runs/v2/input/selection.ts'
import {
  assertApproved,
  type ConsentBinding,
  type ConsentTitles,
  fromCaptured,
  type VoiceConsent,
} from '#main/generation/runs/v2/input/voice-consent.ts'
import type { MainGenerationPlan } from '../plan.ts'
import { isUnquoted, policyOf, unquotedPlan } from '../plan-identity.ts'
import type { CatalogModel } from '../run-v2.ts'

// The user's consent to clone a voice belongs to one generation and one recording.

const MAX_TITLE = 160

export const enabled = (plan: MainGenerationPlan): boolean => policyOf(plan).voiceConsent === true

export function originalNodeOf({ originalDraft, nodeId }: MainGenerationPlan, refuse: () => never) {
  // The id must name exactly one node. With two of the same id it would be open which one was
  // meant, so that is refused like a missing one.
  const [node, ...namesakes] = originalDraft.nodes.filter(({ id }) => id === nodeId)
  return node && namesakes.length === 0 ? node : refuse()
}

/**
 * Spreading splits by code points, so a cut never halves a surrogate pair: 161 emoji become 160
 * whole ones, although each takes two UTF-16 units.
 */
const cutTitle = (title: string): string => [...title].slice(0, MAX_TITLE).join('')

export function review({ confirmationSummary, request }: MainGenerationPlan): ConsentTitles {
  const title = cutTitle(request.referenceAssets?.[0]?.title ?? '')
  // The title is cut again after the conversion to public text and then trimmed. A missing title,
  // or one of blanks only, falls back to the fixed label.
  return {
    nodeTitle: confirmationSummary.nodeTitle,
    sampleTitle: (title && cutTitle(publicText(title, MAX_TITLE)).trim()) || '参考音频',
  }
}

/** For the plan as it was before it had a price. */
export function expected(
  plan: MainGenerationPlan,
  modelBinding: ModelBinding,
  catalogModel: CatalogModel,
  manifest: ReferenceManifest,
): ConsentBinding {
  if (!enabled(plan) || plan.kind !== 'audio' || !isUnquoted(plan)) return fail('VOICE_CONSENT_OWNER')
  exact(modelBinding, ['kind', 'modelItemId', 'modelId', 'appId'])
  const originalNode = originalNodeOf(plan, () => fail('VOICE_CONSENT_OWNER'))
  const input = { request: plan.request, originalNode, binding: modelBinding, catalogModel }
  const { model, profile, specId } = selectGenerationRunProfile(input)
  const { authorizedVoiceClone } = profile.parameterSchema
  const [rule, ...otherRules] = profile.referenceRules
  // The selected profile must be a voice clone in the strict sense: the Voice Studio model, the
  // manifest's own app, and a single rule for exactly one sample. The authorization parameter may
  // take only true and has no default, so a profile that would authorize by itself is refused.
  const isClone =
    sameJson(model, catalogModel) &&
    profile.operation === 'audio.voice-clone' &&
    modelBinding.modelId === VOICE_STUDIO_MODEL_ID &&
    modelBinding.appId === manifest.appId &&
    authorizedVoiceClone?.type === 'enum' &&
    sameJson(authorizedVoiceClone.values, [true]) &&
    authorizedVoiceClone.default === null &&
    otherRules.length === 0 &&
    rule?.role === 'voice_sample' &&
    rule.min === 1 &&
    rule.max === 1
  if (!isClone) return fail('VOICE_CONSENT_PROFILE')
  // The input digest covers the plan digest, the model binding and the profile. A change in any of
  // them gives another binding, and an earlier consent no longer fits.
  const binding = fromCaptured({
    entry: 'assistant',
    manifest,
    scopeDigest: scopeDigest(plan.source.scope),
    nodeId: plan.nodeId,
    executionIdentity: plan.executionIdentity,
    inputDigest: digest('main-voice-consent-input-v1', { planDigest: plan.planDigest, modelBinding, profile }),
    modelId: modelBinding.modelId,
    specId,
  })
  const { mimeType, sizeBytes } = binding.sample
  // The sample must meet its own rule as well as the profile's total. With a rule of 10 MB and a
  // total of 8 MB, a 9 MB sample is refused.
  const isTaken =
    rule.mimeTypes.includes(mimeType) && sizeBytes <= rule.maxBytes && sizeBytes <= profile.inputLimits.maxTotalBytes
  return isTaken ? binding : fail('VOICE_CONSENT_SAMPLE')
}

/** Without a record there is nothing to hold it against: then the request itself must need no consent. */
export function checkSnapshot(
  plan: MainGenerationPlan,
  modelBinding: ModelBinding,
  catalogModel: CatalogModel,
  preparation: ReferencePreparation | undefined,
  record: VoiceConsent | undefined,
): void {
  if (record === undefined) return
  const { manifest } = preparation ?? fail('VOICE_CONSENT_OWNER')
  // Consent was given before the price existed, so a priced plan is first taken back to its
  // unpriced form. The expected binding would refuse it otherwise.
  const subject = plan.generationRun ? unquotedPlan(plan) : plan
  assertApproved(record, expected(subject, modelBinding, catalogModel, manifest))
}
