/*
 * Turns a generation plan into the fields that the user confirms, and names the schema they belong
 * to. generationReview takes one of three ways, by the plan's run binding: first protocol, second
 * protocol, or none. The two run ways clean the binding before they read it, and each way ends in
 * a shared clean function for its kind of review. confirmationSchema decides by the same tests
 * separately, so a change to one choice must be carried over to the other. The last function
 * stands apart and tells from a decision who approved.
 */
import {
  AUDIO_SCHEMA,
  type GenerationReview,
  IMAGE_SCHEMA,
  IMAGE_V2_SCHEMA,
  MEDIA_SCHEMA,
  REVIEW_SCHEMA,
  SCHEMA,
  TEXT_SCHEMA,
} from '#shared/assistant/formats/generation-confirmation.ts'
import {
  type AudioSettings,
  cleanAudioReview,
  cleanImageRunReview,
  cleanMediaReview,
  cleanReview,
  cleanTextReview,
} from '#shared/assistant/formats/generation-review.ts'
import { VOICE_STUDIO_MODEL_ID } from '#shared/generation/capabilities/audio-rules.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asText, isOneOf } from '#shared/kit/values.ts'
import type { RunInputProfile } from '#shared/models/protocols/run-v2/capability.ts'
import type { FrozenSpec } from '#main/generation/records/run-v2/catalog-freeze.ts'
import { displayedRules } from '#main/generation/records/run-v2/image-semantics.ts'
import { type PreparedRequest, profileOf } from '#main/generation/records/run-v2/request.ts'
import { inputProfile } from '#shared/models/protocols/run-v1/request.ts'
import { generationCharge } from '../policy/execution-policy.ts'
import { harnessUsesExecutionModes } from '../registry/revisions.ts'
import { cleanMediaRunBinding } from './media/run-binding.ts'
import type { MainGenerationPlan } from './plan.ts'
import { enabled as hasPurposes, PURPOSES } from './purposes.ts'
import type { GenerationRunBindingV2 } from './run-v2.ts'
import { cleanBinding } from './submission/binding.ts'
import type { GenerationOperation } from './types.ts'

// What the user reads before he pays: what is made, how often, from which words, and for how much at most.

export type ReviewFields = Pick<GenerationReview, 'review'>['review']

function fail(): never {
  throw codedError('GENERATION_REVIEW_INVALID')
}

/**
 * Undefined for a plan of the first protocol too, which keeps such plans out of showsAudio.
 */
const bindingOf = ({ generationRun }: MainGenerationPlan): GenerationRunBindingV2 | undefined =>
  generationRun?.schema === 'main-generation-run-binding-v2' ? generationRun : undefined

/**
 * Judged by the result policy and not by the plan's kind, since the result can be text although
 * the plan's kind is audio.
 */
const isText = ({ request }: MainGenerationPlan): boolean =>
  request.generationCommitBinding?.resultPolicy === 'text-result-v1'

/** The maker's own speech model has more to say of a recording than others. */
const showsAudio = (plan: MainGenerationPlan): boolean =>
  plan.kind === 'audio' &&
  hasPurposes(plan.source.registryRevision) &&
  bindingOf(plan)?.prepared.body.modelId === VOICE_STUDIO_MODEL_ID

/**
 * The order goes from the special to the general. A plan that shows audio has a run as well, so
 * asking for the run first would give it a text or media schema.
 */
export function confirmationSchema(plan: MainGenerationPlan): GenerationReview['schema'] {
  if (showsAudio(plan)) return AUDIO_SCHEMA
  if (plan.generationRun) return isText(plan) ? TEXT_SCHEMA : plan.kind === 'image' ? IMAGE_V2_SCHEMA : MEDIA_SCHEMA
  // Reached only without a run. The registry revision outweighs an image run here, so such a plan
  // gets REVIEW_SCHEMA even when `imageRun` is set.
  if (harnessUsesExecutionModes(plan.source.registryRevision)) return REVIEW_SCHEMA
  return plan.imageRun ? IMAGE_SCHEMA : SCHEMA
}

/**
 * With automatic routing the spec is sought among the model's own; otherwise only among those of
 * the chosen line. An unknown line gives an empty list and so ends in a refusal.
 */
function specOf({ catalogModel, prepared }: GenerationRunBindingV2): FrozenSpec {
  const { selection, specId } = prepared.body
  const { specs, lineOptions } = catalogModel
  const offered =
    selection.mode === 'auto' ? specs : (lineOptions.find(({ id }) => id === selection.lineId)?.specs ?? [])
  return offered.find(({ id }) => id === specId) ?? fail()
}

const OPERATIONS = {
  speech: 'audio.generate',
  transcribe: 'audio.transcribe',
  'voice-design': 'audio.voice-design',
  'voice-clone': 'audio.voice-clone',
} as const

/**
 * The spec id serves as the purpose and must agree with the profile's operation: 'transcribe'
 * passes only with 'audio.transcribe'. Settings that do not belong to the purpose are null, so a
 * transcription shows a language but no format or voice.
 */
export function settings(
  { body }: PreparedRequest,
  { operation }: RunInputProfile,
  { voiceLabel }: MainGenerationPlan['confirmationSummary'],
): AudioSettings {
  const purpose = body.specId
  if (!isOneOf(purpose, PURPOSES) || operation !== OPERATIONS[purpose]) return fail()
  const { format, voice, voiceDescription, language } = body.input.parameters
  // Only speech has a voice to show. Its label is the plan's own if there is one, then 默认 for
  // 'default', then the voice's id; without a voice both fields are null.
  const spoken = purpose === 'speech' ? asText(voice) : ''
  return {
    purpose,
    format: purpose === 'transcribe' ? null : (format as AudioSettings['format']),
    voice: spoken || null,
    voiceLabel: spoken ? voiceLabel || (spoken === 'default' ? '默认' : spoken) : null,
    voiceDescription: purpose === 'voice-design' ? asText(voiceDescription) : null,
    language: purpose === 'transcribe' ? asText(language) || null : null,
  }
}

/**
 * Adds up the bounds of the rules that apply. Two rules of 1 to 2 and 0 to 1 pieces give a count
 * of 3 and a countMin of 1; with no rule both are 0.
 */
function countsOf({ kind }: MainGenerationPlan, profile: RunInputProfile) {
  const rules = kind === 'image' ? displayedRules(profile) : profile.resultProfile.filter((rule) => rule.kind === kind)
  const sum = (bound: 'min' | 'max') => rules.reduce((total, rule) => total + rule[bound], 0)
  return { count: sum('max'), countMin: sum('min') }
}

function reviewRun(plan: MainGenerationPlan): ReviewFields {
  const binding = cleanBinding(plan)
  const { prepared, quote } = binding
  const profile = profileOf(prepared)
  const { input, actionContext } = prepared.body
  const { aspectRatio = null, durationSeconds = null } = input.parameters
  // The points shown are the limit of what the user can be charged, not an estimate.
  const { quoteKind, userChargeLimitPoints: chargePoints } = quote.quote
  const price = { quoteKind, chargePoints }
  const plain = { aspectRatio: null, durationSeconds: null, prompt: input.prompt }
  // A transcription counts as one result, whatever the profile's rules say.
  const transcript = { kind: 'audio-transcription', count: 1, countMin: 1 }
  if (showsAudio(plan) || isText(plan)) {
    const spec = specOf(binding)
    const counted = isText(plan) ? transcript : { kind: 'audio', ...countsOf(plan, profile) }
    const review = { ...counted, ...plain, specLabel: spec.label, ...price }
    return showsAudio(plan)
      ? cleanAudioReview({ ...review, audioSettings: settings(prepared, profile, plan.confirmationSummary) })
      : cleanTextReview(review)
  }
  const { kind, request, confirmationSummary } = plan
  // With an action context, the label comes from the summary and the words from the plan's
  // request. specOf is then not called, so a spec missing from the catalogue refuses only plans
  // without that context.
  const review = {
    kind,
    ...countsOf(plan, profile),
    aspectRatio: kind === 'audio' ? null : aspectRatio,
    durationSeconds: kind === 'video' ? durationSeconds : null,
    specLabel: actionContext ? confirmationSummary.specLabel : specOf(binding).label,
    prompt: actionContext ? request.source : input.prompt,
    ...price,
  }
  return kind === 'image' ? cleanImageRunReview(review) : cleanMediaReview(review)
}

/**
 * The first protocol takes its counts from the input profile. Shape and length are read for video
 * only, and a spec that the catalogue lacks refuses the review.
 */
function reviewFirstRun(plan: MainGenerationPlan): ReviewFields {
  const { catalogModel, prepared, quote } = cleanMediaRunBinding(plan)
  const { body, selection } = prepared
  const { outputCount } = inputProfile(selection.capability, body)
  const { quoteKind, userChargeLimitPoints: chargePoints } = quote.quote
  const isVideo = body.mediaKind === 'video'
  return cleanMediaReview({
    kind: body.mediaKind,
    count: outputCount.max,
    countMin: outputCount.min,
    aspectRatio: isVideo ? body.input.aspectRatio : null,
    durationSeconds: isVideo ? body.input.durationSeconds : null,
    specLabel: catalogModel.specs.find(({ id }) => id === body.specId)?.label ?? fail(),
    prompt: body.input.prompt,
    quoteKind,
    chargePoints,
  })
}

export function generationReview(plan: MainGenerationPlan): ReviewFields {
  if (plan.generationRun?.schema === 'main-generation-run-binding-v1') return reviewFirstRun(plan)
  if (plan.generationRun) return reviewRun(plan)
  const { kind, confirmationSummary, request, imageChoices } = plan
  const { aspectRatio, durationSeconds, modelItemId, sizePreset } = request.node.generationSettings ?? {}
  // The size preset is looked up as a spec id within the chosen model. When nothing matches, or
  // the plan has no image choices, the summary's label is used.
  const qualified = imageChoices?.models
    .find((model) => model.modelItemId === modelItemId)
    ?.specs.find(({ specId }) => specId === sizePreset)
  // Without a run there is one piece. An empty shape and a length of 0 or less become null, so
  // `durationSeconds: 0` is shown as no length, while 5 stays 5.
  return cleanReview({
    kind,
    count: 1,
    aspectRatio: kind === 'audio' ? null : aspectRatio || null,
    specLabel: qualified?.label ?? confirmationSummary.specLabel,
    durationSeconds: durationSeconds && durationSeconds > 0 ? durationSeconds : null,
    prompt: request.node.input,
    chargePoints: generationCharge(plan),
  })
}

/** Who allowed a generation, as the model and later tasks are told. */
export function generationApprovalObservation({
  decision,
}: Pick<GenerationOperation, 'decision'>): 'user-confirmed' | 'task-mode-approved' | undefined {
  // An approval without a finite time is not reported as one.
  if (decision?.decision !== 'approve' || !Number.isFinite(decision.at)) return undefined
  // A decision with no `source` key at all came from the user. A source other than 'task-mode'
  // gives undefined, so that neither statement is made without grounds.
  if (!('source' in decision)) return 'user-confirmed'
  return decision.source === 'task-mode' ? 'task-mode-approved' : undefined
}
