/*
 * Sorts audio models and specs by family and capability, and works out which voice, format, speed,
 * pitch and volume settings apply to them. Declared task types decide a model's family first;
 * otherwise its names are joined into one lower-case fingerprint and tested against word patterns.
 * The controls come from the spec, with gaps filled from a built-in table for speech models, and
 * stored values are then fitted to those controls. The word patterns have no case flag, so names
 * have to pass through fingerprintOf before a test.
 */
import {
  unlessEmpty,
  type AudioControlOption,
  type AudioControlRange,
  type AudioControls,
  type CloudModelSpec,
} from '#shared/models/cloud/model-specs.ts'
import { clamp, finiteOr, trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import type { PageCatalogModel } from '../catalog/page-catalog.ts'

export type AudioModelFamily = 'speech' | 'transcription' | 'music'
export type AudioCapability = 'voice-clone' | 'voice-design' | 'transcribe' | 'speech' | 'generate'

/** The one model whose cloned voices need a recorded consent and whose designed voices have a format. */
export const VOICE_STUDIO_MODEL_ID = 'tessary-torvaline-s1'

/** Whole Latin words, or Chinese ones anywhere. */
const words = (latin: string, chinese = '(?!)') => new RegExp(`(?<![a-z0-9])(?:${latin})(?![a-z0-9])|${chinese}`)

const TRANSCRIPTION_WORDS = words('whisper|transcription|asr|stt|speech-to-text|transcrib(?:e|er|ing)?')
const MUSIC_WORDS = words('suno|music|song|lyrics|udio', '音乐|歌曲|歌词')

/**
 * The first match wins, so the order matters: "voice-clone" also contains the speech word "voice"
 * and would count as plain speech if that row came first.
 */
const CAPABILITY_WORDS: readonly (readonly [RegExp, AudioCapability])[] = [
  [words('clone|voice[-_\\s]?clone', '音色克隆'), 'voice-clone'],
  [words('voice[-_\\s]?design', '音色设计'), 'voice-design'],
  [words('transcribe|transcription|asr|stt', '转写|识别'), 'transcribe'],
  [words('speech|tts|read|voice', '朗读|配音'), 'speech'],
]

const SPEED_RANGE = { min: 0.5, max: 2, step: 0.05, defaultValue: 1 }
const formats = (...values: string[]) => values.map((value) => ({ value, label: value.toUpperCase() }))

/**
 * Tried in order. "speech-02" fits both patterns, so the narrower row has to stand first to give
 * its three voices. Neither row has a pitch or volume range, so those two can come only from a
 * spec.
 */
const FALLBACK_CONTROLS: readonly (readonly [RegExp, AudioControls])[] = [
  [
    /minimax|speech[-_ ]?0?2|m2\.?7/,
    {
      voiceOptions: [
        { value: 'female-warm', label: '温暖女声' },
        { value: 'male-steady', label: '沉稳男声' },
        { value: 'narrator', label: '旁白' },
      ],
      formatOptions: formats('mp3', 'wav', 'flac'),
      speedRange: SPEED_RANGE,
    },
  ],
  [
    /tts|speech|audio|语音|配音|旁白/,
    {
      voiceOptions: [{ value: 'default', label: '默认音色' }],
      formatOptions: formats('mp3', 'wav'),
      speedRange: SPEED_RANGE,
    },
  ],
]

export const TRANSCRIPTION_LANGUAGE_OPTIONS: readonly AudioControlOption[] = Object.freeze([
  { value: 'auto', label: '自动识别' },
  { value: 'zh', label: '中文' },
  { value: 'en', label: '英语' },
  { value: 'ja', label: '日语' },
  { value: 'ko', label: '韩语' },
])

/** A regional form such as "zh-CN" counts as its language. */
export function normalizeTranscriptionLanguage(value: unknown): string {
  const [language] = trimmedText(value).toLowerCase().split(/[-_]/)
  // "EN_us" gives "en", while a language outside the list, such as "fr", gives "auto".
  return TRANSCRIPTION_LANGUAGE_OPTIONS.find((option) => option.value === language)?.value ?? 'auto'
}

/**
 * The word has to fill a whole dot-separated part: "audio.transcribe" passes and
 * "audio.transcriber" does not.
 */
export const isAudioTranscriptionTaskType = (taskType: string): boolean =>
  /(?:^|\.)transcri(?:be|ption)(?:\.|$)/i.test(taskType)
export const isAudioVoiceCloneTaskType = (taskType: string): boolean =>
  /(?:^|\.)voice[-_]?clone(?:\.|$)/i.test(taskType)
export const isAudioMusicTaskType = (taskType: string): boolean =>
  /(?:^|\.)(?:music|song|lyrics)(?:\.|$)/i.test(taskType)

/**
 * Empty names are dropped before the join, and the space between the others keeps neighbouring
 * names apart for the whole-word patterns.
 */
export const fingerprintOf = (...names: unknown[]): string =>
  names.map(trimmedText).filter(Boolean).join(' ').toLowerCase()

const modelFingerprint = ({ model, runtimeModelId, title }: PageCatalogModel) =>
  fingerprintOf(model, runtimeModelId, title)

/**
 * Transcription words are tested before music words, so "song transcription" is transcription. A
 * text with neither counts as speech.
 */
export function audioFamilyOfFingerprint(fingerprint: string): AudioModelFamily {
  if (TRANSCRIPTION_WORDS.test(fingerprint)) return 'transcription'
  return MUSIC_WORDS.test(fingerprint) ? 'music' : 'speech'
}

/**
 * Task types outrank names: a model called "whisper" that allows "audio.music" is music. The names
 * decide only when no task type points to transcription or music.
 */
export function classifyAudioModelFamily(model: PageCatalogModel): AudioModelFamily {
  if (model.allowedTaskTypes.some(isAudioTranscriptionTaskType)) return 'transcription'
  if (model.allowedTaskTypes.some(isAudioMusicTaskType)) return 'music'
  return audioFamilyOfFingerprint(modelFingerprint(model))
}

/**
 * The id, label and task types are searched as one text, so a word in one of them is enough.
 * Without a match the answer is "generate", which isSpeechLike treats like speech.
 */
export function classifyAudioCapability(spec: CloudModelSpec | null | undefined): AudioCapability {
  const text = fingerprintOf(spec?.id, spec?.label, ...(spec?.taskTypes ?? []))
  return CAPABILITY_WORDS.find(([pattern]) => pattern.test(text))?.[1] ?? 'generate'
}

/** These take a voice, a format, speed, pitch and volume. */
export const isSpeechLike = (capability: AudioCapability): boolean =>
  capability === 'speech' || capability === 'generate'

export function fallbackAudioControls(model: PageCatalogModel): AudioControls | undefined {
  if (classifyAudioModelFamily(model) !== 'speech') return undefined
  return FALLBACK_CONTROLS.find(([pattern]) => pattern.test(modelFingerprint(model)))?.[1]
}

/**
 * Equal ends are refused too, since such a range leaves nothing to choose. Step and default are
 * not checked here; snapToRangeStep copes when they are missing.
 */
function isValidRange(range: AudioControlRange | undefined): range is AudioControlRange {
  return range !== undefined && Number.isFinite(range.min) && Number.isFinite(range.max) && range.min < range.max
}

export function resolveAudioControls(
  model: PageCatalogModel | null | undefined,
  spec: CloudModelSpec | null | undefined,
  { fallback = true }: { readonly fallback?: boolean } = {},
): AudioControls {
  const own = spec?.audioControls ?? {}
  const spare = (fallback && model && fallbackAudioControls(model)) || {}
  // Each control is settled by itself: an empty list or a broken range in the spec gives way to
  // the fallback for that control alone, and the spec's other controls stay.
  return withoutAbsent({
    voiceOptions: unlessEmpty(own.voiceOptions ?? []) ?? spare.voiceOptions,
    formatOptions: unlessEmpty(own.formatOptions ?? []) ?? spare.formatOptions,
    speedRange: [own.speedRange, spare.speedRange].find(isValidRange),
    pitchRange: [own.pitchRange, spare.pitchRange].find(isValidRange),
    volumeRange: [own.volumeRange, spare.volumeRange].find(isValidRange),
  })
}

/**
 * Steps are counted from min, not from zero. With 0.5 to 2 by 0.05, the value 1.23 lies 14.6 steps
 * up, rounds to 15 and gives 1.25; 9 is held at 2, and a missing value takes the default 1.
 */
export function snapToRangeStep(range: AudioControlRange | undefined, value: unknown): number | undefined {
  if (!isValidRange(range)) return undefined
  const { min, max, step } = range
  const held = clamp(finiteOr(Number(value), finiteOr(range.defaultValue, min)), min, max)
  // The second clamp is needed when the step does not divide the range: from 0 to 1 by 0.6, the
  // value 1 rounds up to two steps, or 1.2, and has to come back to 1.
  const snapped = step && step > 0 ? clamp(min + Math.round((held - min) / step) * step, min, max) : held
  // Rounding to three decimals removes floating-point noise, so a step finer than 0.001 would be
  // lost here.
  return Number(snapped.toFixed(3))
}

export interface AudioControlValues {
  readonly audioVoice?: string
  readonly audioFormat?: string
  readonly audioSpeed?: number
  readonly audioPitch?: number
  readonly audioVolume?: number
}

/** The stored option when it is offered, else the first. */
export function pickAudioOption(
  options: readonly AudioControlOption[] = [],
  value?: string,
): AudioControlOption | undefined {
  return options.find((option) => option.value === trimmedText(value)) ?? options[0]
}

/** The stored values as the controls allow them; a value without a control is left out. */
export function fitAudioControlValues(controls: AudioControls, stored: AudioControlValues): AudioControlValues {
  // A control without a usable stored value still yields one: the first option, or the range's
  // default.
  return withoutAbsent({
    audioVoice: pickAudioOption(controls.voiceOptions, stored.audioVoice)?.value,
    audioFormat: pickAudioOption(controls.formatOptions, stored.audioFormat)?.value,
    audioSpeed: snapToRangeStep(controls.speedRange, stored.audioSpeed),
    audioPitch: snapToRangeStep(controls.pitchRange, stored.audioPitch),
    audioVolume: snapToRangeStep(controls.volumeRange, stored.audioVolume),
  })
}
