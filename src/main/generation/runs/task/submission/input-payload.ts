/*
 * Builds the `input` object of a run from the node's prompt, settings and references.
 * Transcription, voice cloning and music each get a narrow payload of their own, while the
 * remaining task types share one that combines prompt, video settings and audio settings. A
 * setting that is missing or out of range becomes undefined and is left out of the payload instead
 * of being sent as a default. The Midjourney builder comes after the general one and extends a
 * copy of its result.
 */
import {
  isAudioMusicTaskType,
  isAudioTranscriptionTaskType,
  isAudioVoiceCloneTaskType,
} from '#shared/generation/capabilities/audio-rules.ts'
import { midjourneyGridSpecId } from '#shared/models/midjourney/image-semantics.ts'
import {
  asList,
  asRecord,
  asText,
  finiteOr,
  isFiniteNumber,
  trimmedText,
  withoutAbsent,
  type UnknownRecord,
} from '#shared/kit/values.ts'
import { referenceKind } from '../references/reference-facts.ts'
import {
  isWebAddress,
  lowerText,
  nodeOf,
  promptOf,
  referencesOf,
  settingsOf,
  type RuntimeItem,
  type RuntimeRequest,
} from '../runtime-request.ts'

// The `input` of a run, which differs by task type.

const ADDRESS = /https?:\/\/[^\s"'<>]+/i
/**
 * ADDRESS stops at whitespace, quotes and angle brackets, so punctuation that follows an address
 * in a sentence is matched along with it and has to be cut off.
 */
const CLOSING_MARKS = ')]}>，。；;、,.!?！？'

/**
 * Zero and negative numbers count as not set.
 */
const positive = (value: unknown) => (isFiniteNumber(value) && value > 0 ? value : undefined)

/**
 * Spread into a larger payload, so an item of another capability yields an empty object. The
 * format goes out under two keys with the same value. Pitch may be zero or negative, unlike speed
 * and volume.
 */
export function runtimeAudioSettings(item: RuntimeItem, request: RuntimeRequest): UnknownRecord {
  if (item.capability !== 'audio') return {}
  const { audioVoice, audioFormat, audioSpeed, audioPitch, audioVolume } = settingsOf(request)
  const format = lowerText(audioFormat) || undefined
  const voice = trimmedText(audioVoice) || undefined
  return withoutAbsent({
    voice,
    responseFormat: format,
    format,
    speed: positive(audioSpeed),
    pitch: finiteOr(audioPitch, undefined),
    volume: positive(audioVolume),
  })
}

function runtimeVideoSettings(item: RuntimeItem, request: RuntimeRequest) {
  const settings = item.capability === 'video' ? settingsOf(request) : {}
  const duration = positive(settings.durationSeconds)
  const audioMode = lowerText(settings.videoAudioMode)
  // Audio has three states: on, off, and undefined for an unknown mode. A duration of 7.6 becomes
  // 8, and 0.4 rounds to 0 but is raised to 1.
  return {
    audioEnabled: audioMode === 'audio' || audioMode === 'silent' ? audioMode === 'audio' : undefined,
    durationSeconds: duration && Math.max(1, Math.round(duration)),
    videoInputMode: trimmedText(settings.videoInputMode) || undefined,
  }
}

function firstAddressIn(text: unknown): string {
  const address = ADDRESS.exec(asText(text))?.[0] ?? ''
  // Keeps everything up to the last character that is no closing mark: `clip.mp3).` ends as
  // `clip.mp3`. Without a match the index is -1 and the slice is empty. `split('')` counts in the
  // same UTF-16 units as `slice`, so the index fits.
  return address.slice(0, address.split('').findLastIndex((character) => !CLOSING_MARKS.includes(character)) + 1)
}

function audioAddressesOf(assets: unknown): string[] {
  const clips = asList(assets)
    .map(asRecord)
    .filter((asset) => referenceKind(asset) === 'audio')
  // A path counts only when it holds a web address; a clip that is just a local file drops out.
  return clips.map(({ url, path }) => firstAddressIn(url) || firstAddressIn(path)).filter(Boolean)
}

function transcriptionInput(request: RuntimeRequest, prompt: string): UnknownRecord {
  // The order is the precedence: an address typed in the prompt beats the request's source, then
  // come the references and last the node's own assets.
  const audioUrl = [
    ...[prompt, request.source].map(firstAddressIn),
    ...[request.referenceAssets, nodeOf(request).assets].flatMap(audioAddressesOf),
  ].find(Boolean)
  if (!audioUrl) throw new Error('音频转写需要先上传或选择一段音频。')
  const language = trimmedText(settingsOf(request).audioLanguage) || 'auto'
  // The punctuation that closed the address goes with it.
  const written = ADDRESS.exec(prompt)?.[0] ?? ''
  // A string pattern is matched literally and once, so `?` and `.` in the address do no harm. With
  // no address `written` is empty and the prompt stays as it is; a prompt that was nothing but the
  // address is left out.
  return withoutAbsent({ audioUrl, language, prompt: prompt.replace(written, '').trim() || undefined })
}

function voiceCloneInput(request: RuntimeRequest, prompt: string): UnknownRecord {
  // Consent must be the boolean true; the text 'true' is refused.
  if (settingsOf(request).authorizedVoiceClone !== true) throw new Error('请先确认你已获得该声音的合法授权。')
  // The clip is merely required here. It travels in the `referenceAssets` of the business payload,
  // not in this input.
  if (audioAddressesOf(request.referenceAssets).length === 0) throw new Error('音色克隆需要上传一段已授权的参考音频。')
  return { prompt, authorizedVoiceClone: true }
}

export function runtimeInputPayload(item: RuntimeItem, request: RuntimeRequest, taskType: string): UnknownRecord {
  const prompt = promptOf(request)
  if (isAudioTranscriptionTaskType(taskType)) return transcriptionInput(request, prompt)
  if (isAudioVoiceCloneTaskType(taskType)) return voiceCloneInput(request, prompt)
  const { audioEnabled, durationSeconds, videoInputMode } = runtimeVideoSettings(item, request)
  if (isAudioMusicTaskType(taskType)) return withoutAbsent({ prompt, durationSeconds })
  const voiceDescription = trimmedText(settingsOf(request).voiceDescription) || undefined
  return withoutAbsent({
    prompt,
    audioEnabled,
    durationSeconds,
    ...runtimeAudioSettings(item, request),
    videoInputMode,
    voiceDescription,
  })
}

export function midjourneyImagineInputPayload(
  input: UnknownRecord,
  request: RuntimeRequest,
  aspectRatio: string | undefined,
  specId: string,
): UnknownRecord {
  // One picture goes out as `image_url`, two or more as `image_urls`, so the two keys exclude each
  // other. References without a web address are skipped. Existing `tessary` fields survive, except
  // `spec_id`, which is overwritten.
  const urls = referencesOf(request)
    .filter((reference) => referenceKind(reference) === 'image')
    .map(({ url }) => url)
    .filter(isWebAddress)
  return withoutAbsent({
    ...input,
    size: aspectRatio,
    image_url: urls.length === 1 ? urls[0] : undefined,
    image_urls: urls.length > 1 ? urls : undefined,
    tessary: { ...asRecord(input.tessary), spec_id: specId || midjourneyGridSpecId() },
  })
}
