/*
 * Cleans the stored data of image, video and audio nodes. Each kind starts from the same
 * `generationFields` core, which reads the result first and derives the run status from it, then
 * adds its own fields. Most damaged values become undefined and are simply not kept. Image
 * controls are the exception: a present but unreadable one throws, and the whole node is refused.
 */
import { preserve as preserveActionDraft } from '#shared/models/midjourney/action-draft.ts'
import { codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, ID_PATTERN, matches, optional } from '#shared/kit/records.ts'
import { asRecord, asText, clamp, isFiniteNumber, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { RESULT_POLICIES, RUN_OUTCOME_CODES, RUN_STAGES, RUN_STATUSES, VIDEO_REFERENCE_MODES } from '../constants.ts'
import { cleanTranscriptRecord } from '../derived/transcript-identity.ts'
import { normalizeAspectRatioAuthority } from '../nodes/aspect-ratio.ts'
import { normalizeAppliedGenerationPreset } from '../nodes/generation-presets.ts'
import type {
  AudioNodeData,
  GenerationNodeFields,
  GenerationResultFields,
  ImageControlValues,
  ImageNodeData,
  MediaKind,
  PictureFields,
  RunFields,
  RunStatus,
  VideoNodeData,
} from '../types.ts'
import { normalizeReferenceAnnotation, normalizeVisualSummary } from './annotations.ts'
import { choice, finite, flag, nonBlank, nonEmpty, onlyTrue, positive, textMap } from './fields.ts'
import { normalizeGenerationResultFields, normalizePendingGeneratedArtifact } from './result-fields.ts'

// The data rules of image, video and audio nodes. A field that is not named here is lost at the next save, so a new one
// does not compile until it is.

type EveryOwnField<Data, Others> = Readonly<Record<Exclude<keyof Data, keyof Others>, unknown>> & UnknownRecord
/**
 * Removes the fields that the shared helpers supply, leaving those a kind must name itself. The
 * `satisfies` checks below look only for the presence of a key, since its value is typed
 * `unknown`; they don't notice when a helper's spread is taken away.
 */
type EveryKindField<Data> = EveryOwnField<Data, GenerationNodeFields & PictureFields & ImageControlValues>

const MAX_MJ_PROMPT_LENGTH = 32768
const MAX_CANDIDATE_SOURCE_LENGTH = 512

const patterned = (value: unknown, pattern: RegExp) => (matches(value, pattern) ? value : undefined)
/**
 * An overlong text is dropped whole, not cut: with a limit of 32768, a text of 32768 UTF-16 units
 * stays and one of 32769 gives undefined.
 */
const boundedText = (value: unknown, limit: number) =>
  typeof value === 'string' && value.length <= limit ? value : undefined

export const normalizeRunStage = (value: unknown) => choice(value, RUN_STAGES)
export const normalizeRunOutcomeCode = (value: unknown) => choice(value, RUN_OUTCOME_CODES)
/**
 * Out-of-range numbers are pulled in rather than refused: 1.4 becomes 1 and -0.2 becomes 0. Text
 * such as `'0.5'` gives undefined.
 */
export const normalizeRunProgress = (value: unknown) => (isFiniteNumber(value) ? clamp(value, 0, 1) : undefined)
export const normalizeVideoReferenceMode = (value: unknown) => choice(value, VIDEO_REFERENCE_MODES)
/** Each model's catalogue entry names its own input modes, so only their form is checked. */
export const normalizeVideoInputMode = (value: unknown) => patterned(value, /^[A-Za-z][\w.:-]{0,79}$/)
/**
 * Entries with a blank key or blank text fall out, and a map left with none becomes undefined.
 */
export const normalizeReferenceMentionHints = textMap

/** A node at rest is "done" exactly when it holds a result. */
export function normalizeRunStatus(value: unknown, hasResult: boolean): RunStatus {
  const status = choice(value, RUN_STATUSES) ?? 'idle'
  // Statuses other than these two pass unchanged, even when a result exists. A stored `'done'`
  // without a result becomes `'idle'`, and a stored `'idle'` with one becomes `'done'`; an unknown
  // status counts as idle first.
  if (status !== 'idle' && status !== 'done') return status
  return hasResult ? 'done' : 'idle'
}

function generationFields<Kind extends MediaKind>(
  stored: UnknownRecord,
  kind: Kind,
): GenerationNodeFields & { readonly kind: Kind } {
  // Read before the status, which depends on `generatedAsset`. The second argument carries the
  // kind, as in `v2-image-generated`.
  const result = normalizeGenerationResultFields(stored, `v2-${kind}-generated`, kind)
  // Audio can finish with text instead of a media asset, so a transcript also counts as a result.
  // The raw stored value is tested here; `normalizeAudioNodeData` cleans it later.
  const hasTranscript = kind === 'audio' && (result.artifactOutputKind ?? stored.transcriptionResult) !== undefined
  const runStatus = normalizeRunStatus(stored.runStatus, result.generatedAsset !== undefined || hasTranscript)
  // An idle status is written as undefined, so a missing `runStatus` means idle. `autoFocus` is
  // reset to false whatever was stored, so a restored node does not ask for focus.
  return withoutAbsent({
    autoFocus: false,
    displayName: nonEmpty(stored.displayName),
    ...result,
    generationResultPolicy: choice(stored.generationResultPolicy, RESULT_POLICIES),
    ...runOwnership(stored),
    generatedAt: positive(stored.generatedAt),
    kind,
    lineId: nonEmpty(stored.lineId),
    locked: onlyTrue(stored.locked),
    modelId: asText(stored.modelId),
    prompt: asText(stored.prompt),
    referenceAnnotation: normalizeReferenceAnnotation(stored.referenceAnnotation),
    referenceMentionHints: normalizeReferenceMentionHints(stored.referenceMentionHints),
    referencePromptSeededText: textMap(stored.referencePromptSeededText),
    runAsyncTaskId: nonEmpty(stored.runAsyncTaskId),
    runExecutionKey: nonEmpty(stored.runExecutionKey),
    runInputSignature: nonEmpty(stored.runInputSignature),
    runMessage: nonEmpty(stored.runMessage),
    runModelTitle: nonEmpty(stored.runModelTitle),
    routeLineId: nonEmpty(stored.routeLineId),
    routeLineName: nonEmpty(stored.routeLineName),
    runStatus: runStatus === 'idle' ? undefined : runStatus,
  } satisfies EveryOwnField<GenerationNodeFields, GenerationResultFields & RunFields> & { readonly kind: Kind })
}

function runOwnership(stored: UnknownRecord): RunFields {
  // Each member is judged alone: a malformed digest or request id becomes undefined without
  // affecting the others. `'assistant'` is the one owner accepted.
  return withoutAbsent({
    runOwner: choice(stored.runOwner, ['assistant']),
    runPlanDigest: patterned(stored.runPlanDigest, HEX64_PATTERN),
    runExecutionRequestId: patterned(stored.runExecutionRequestId, ID_PATTERN),
    runRequestedAt: positive(stored.runRequestedAt),
    runResultPolicy: choice(stored.runResultPolicy, RESULT_POLICIES),
  })
}

/**
 * Kept apart from `generationFields` because the video and audio rules spread it in and the image
 * rule does not.
 */
function runProgressFields(stored: UnknownRecord): RunFields {
  return withoutAbsent({
    runProgress: normalizeRunProgress(stored.runProgress),
    runStage: normalizeRunStage(stored.runStage),
    runStartedAt: positive(stored.runStartedAt),
  })
}

function pictureFields(stored: UnknownRecord, defaultAspectRatio: string): PictureFields {
  // The automatic authority is the unwritten default, so it is stored as undefined and only
  // another accepted authority is kept. The default ratio comes from the caller: `'1:1'` for
  // images, `'16:9'` for video.
  const authority = normalizeAspectRatioAuthority(stored.aspectRatioAuthority)
  return withoutAbsent({
    adaptiveVisualAspectRatio: nonBlank(stored.adaptiveVisualAspectRatio),
    aspectRatio: asText(stored.aspectRatio, defaultAspectRatio),
    aspectRatioAuthority: authority === 'automatic' ? undefined : authority,
    visualSummary: normalizeVisualSummary(stored.visualSummary),
  })
}

function imageControls(stored: UnknownRecord): ImageControlValues {
  const control = <Value>(value: unknown, read: (present: unknown) => Value | undefined) => {
    // Comparing with undefined lets real falsy settings through: a seed of 0 and `raw: false` are
    // kept. An absent control is fine, but `chaos: '20'` throws because `finite` takes no text.
    // Dropping it silently would run the node with settings other than those stored.
    if (value !== undefined && read(value) === undefined) throw codedError('GENERATION_IMAGE_CONTROLS_INVALID')
    return read(value)
  }
  return withoutAbsent({
    imageWeight: control(stored.imageWeight, finite),
    stylize: control(stored.stylize, finite),
    chaos: control(stored.chaos, finite),
    raw: control(stored.raw, flag),
    seed: control(stored.seed, finite),
    weird: control(stored.weird, finite),
  })
}

export function normalizeImageNodeData(data: unknown): ImageNodeData {
  const stored = asRecord(data)
  const candidateSource = stored.imageCandidateSourceNodeId
  // `resolution` and `specId` fill in for each other: with only `specId: '2K'` stored, both become
  // `'2K'`, while two different stored values both stay. Both read from `stored`, so their order
  // doesn't matter. Unlike the overlong prompt, a long candidate source id is cut to its limit
  // instead of dropped.
  return withoutAbsent<ImageNodeData>({
    ...generationFields(stored, 'image'),
    mjPromptOriginal: boundedText(stored.mjPromptOriginal, MAX_MJ_PROMPT_LENGTH),
    ...imageControls(stored),
    // Dropping a damaged action would turn the next run into an ordinary, paid generation.
    mjActionJson: preserveActionDraft(stored.mjActionJson),
    imageCandidateSourceNodeId:
      typeof candidateSource === 'string' ? candidateSource.slice(0, MAX_CANDIDATE_SOURCE_LENGTH) : undefined,
    ...pictureFields(stored, '1:1'),
    generationPreset: normalizeAppliedGenerationPreset(stored.generationPreset),
    resolution: nonEmpty(stored.resolution) ?? asText(stored.specId),
    specId: nonEmpty(stored.specId) ?? asText(stored.resolution),
    runOutcomeCode: normalizeRunOutcomeCode(stored.runOutcomeCode),
  } satisfies EveryKindField<ImageNodeData>)
}

export function normalizeVideoNodeData(data: unknown): VideoNodeData {
  const stored = asRecord(data)
  // `qualityId` and `specId` fill in for each other as in the image rule. `generateAudio` is true
  // unless a boolean was stored, whereas `audioEnabled` stays undefined, so "not set" remains
  // distinct from false.
  return withoutAbsent<VideoNodeData>({
    ...generationFields(stored, 'video'),
    ...runProgressFields(stored),
    ...pictureFields(stored, '16:9'),
    durationId: asText(stored.durationId, '5s'),
    audioEnabled: flag(stored.audioEnabled),
    generateAudio: flag(stored.generateAudio) ?? true,
    pendingGeneratedArtifact: optional(stored.pendingGeneratedArtifact, normalizePendingGeneratedArtifact),
    qualityId: nonEmpty(stored.qualityId) ?? asText(stored.specId),
    specId: nonEmpty(stored.specId) ?? asText(stored.qualityId),
    videoInputMode: normalizeVideoInputMode(stored.videoInputMode),
    videoReferenceMode: normalizeVideoReferenceMode(stored.videoReferenceMode),
  } satisfies EveryKindField<VideoNodeData>)
}

export function normalizeAudioNodeData(data: unknown): AudioNodeData {
  const stored = asRecord(data)
  // Numbers go through `finite`, so a pitch or volume of 0 survives, and flags keep an explicit
  // false. `specId` has no second field to fall back on here.
  return withoutAbsent<AudioNodeData>({
    ...generationFields(stored, 'audio'),
    ...runProgressFields(stored),
    transcriptionResult: optional(stored.transcriptionResult, cleanTranscriptRecord),
    audioFormat: nonEmpty(stored.audioFormat),
    audioLanguage: nonEmpty(stored.audioLanguage),
    audioVoice: nonEmpty(stored.audioVoice),
    voiceDescription: nonEmpty(stored.voiceDescription),
    specId: nonEmpty(stored.specId),
    audioPitch: finite(stored.audioPitch),
    audioSpeed: finite(stored.audioSpeed),
    audioVolume: finite(stored.audioVolume),
    authorizedVoiceClone: flag(stored.authorizedVoiceClone),
    instrumental: flag(stored.instrumental),
  } satisfies EveryKindField<AudioNodeData>)
}
