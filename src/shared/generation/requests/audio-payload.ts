/*
 * Builds the payload of an audio run from a node's data and the model catalog. It resolves the
 * target, derives the capability from the spec, checks what that capability requires, and then
 * hands the candidate operations and the input to the shared finishing step. Failures come back as
 * results, so callers must look at ok first.
 */
import type { AudioNodeData } from '#shared/canvas/types.ts'
import { trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import {
  classifyAudioCapability,
  classifyAudioModelFamily,
  fitAudioControlValues,
  isSpeechLike,
  normalizeTranscriptionLanguage,
  resolveAudioControls,
  VOICE_STUDIO_MODEL_ID,
  type AudioCapability,
  type AudioControlValues,
} from '../capabilities/audio-rules.ts'
import type { PageCatalogModel } from '../catalog/page-catalog.ts'
import {
  finishPayload,
  payloadFailure,
  resolveRunTarget,
  type PayloadOptions,
  type PayloadResult,
  type RunTarget,
} from './run-payload.ts'

export interface AudioPayloadInput extends AudioControlValues {
  readonly language?: string
  readonly authorizedVoiceClone?: true
  readonly voiceDescription?: string
}

export interface AudioPayloadOptions extends PayloadOptions {
  /** The request is only made to ask for the consent to clone a voice. */
  readonly voiceConsent?: 'prepare'
}

const MUSIC_OPERATIONS = ['audio.music.generate', 'audio.music']

const OPERATIONS: Readonly<Record<AudioCapability, readonly string[]>> = {
  generate: ['audio.generate', 'audio.speech', ...MUSIC_OPERATIONS],
  speech: ['audio.speech', 'audio.generate'],
  transcribe: ['audio.transcribe'],
  'voice-clone': ['audio.voice-clone'],
  'voice-design': ['audio.voice-design'],
}

/**
 * The spec's own task types lead the list. For a music model the music operations move ahead of
 * the general ones; they then occur twice, as the generate list also ends with them.
 */
function operationsOf({ model, spec }: RunTarget, capability: AudioCapability): string[] {
  const isMusic = capability === 'generate' && classifyAudioModelFamily(model) === 'music'
  return [...(spec.taskTypes ?? []), ...(isMusic ? MUSIC_OPERATIONS : []), ...OPERATIONS[capability]]
}

export function buildAudioRunPayload(
  data: AudioNodeData,
  models: readonly PageCatalogModel[],
  options: AudioPayloadOptions = {},
): PayloadResult<AudioPayloadInput> {
  const target = resolveRunTarget(models, data)
  if (!target.ok) return target
  const capability = classifyAudioCapability(target.spec)
  const prompt = data.prompt.trim()
  const voiceDescription = trimmedText(data.voiceDescription)
  const isClone = capability === 'voice-clone'
  // Asking for consent applies to cloning with this one model only; with another model the option
  // has no effect and authorization is still required.
  const preparesConsent =
    isClone && target.runtimeModelId === VOICE_STUDIO_MODEL_ID && options.voiceConsent === 'prepare'
  // The prompt is already trimmed, so blanks alone count as missing. A price preview is excused
  // from this check, but not from the two below.
  if (capability !== 'transcribe' && !prompt && !options.pricePreview) return payloadFailure('missing_prompt')
  if (capability === 'voice-design' && !voiceDescription) return payloadFailure('missing_voice_description')
  if (isClone && !preparesConsent && data.authorizedVoiceClone !== true)
    return payloadFailure('missing_voice_authorization')
  // Fitted for each capability, though the result enters the input only in the two cases below.
  const fitted = fitAudioControlValues(resolveAudioControls(target.model, target.spec, { fallback: false }), data)
  // Spreading false adds no field, so each condition decides whether its field exists at all. A
  // consent request carries the audio format but no authorization; an authorized clone carries the
  // flag.
  return finishPayload<AudioPayloadInput>(target, operationsOf(target, capability), {
    capability: 'audio',
    input: withoutAbsent({
      prompt,
      ...(isSpeechLike(capability) && fitted),
      ...(preparesConsent && { audioFormat: fitted.audioFormat }),
      ...(capability === 'transcribe' && { language: normalizeTranscriptionLanguage(data.audioLanguage) }),
      ...(isClone && !preparesConsent && { authorizedVoiceClone: true as const }),
      ...(capability === 'voice-design' && { voiceDescription }),
    }),
  })
}
