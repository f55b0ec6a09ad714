/*
 * Turns a cloud model spec into short texts for display and reads from it whether the result has
 * sound. The declared audio fields come first; words found in the id, label and description are
 * the fallback. The summary line uses the declared fields alone.
 */
import { ADAPTIVE_ASPECT_RATIO } from '#shared/canvas/constants.ts'
import type { CloudModelSpec } from '#shared/models/cloud/model-specs.ts'

export type SpecAudioMode = 'audio' | 'silent'

/**
 * The first matching row wins, so the negated form must stay on top: "no-audio" also matches the
 * second pattern through its "-audio" ending and would otherwise count as sound.
 */
const AUDIO_MODE_WORDS: readonly (readonly [RegExp, SpecAudioMode])[] = [
  [/no[-_\s]?audio/, 'silent'],
  [/有声|(?:^|[-_\s])audio(?:$|[-_\s])/, 'audio'],
  [/无声|silent|mute/, 'silent'],
]

/**
 * Lower case is needed because the patterns above carry no i flag.
 */
export const specText = ({ id, label, description }: CloudModelSpec): string =>
  [id, label, description].join(' ').toLowerCase()

function declaredAudioMode({ audioEnabled, audioSupported }: CloudModelSpec): SpecAudioMode | undefined {
  if (audioSupported || audioEnabled === undefined) return undefined
  return audioEnabled ? 'audio' : 'silent'
}

/** Nothing when the user chooses, or when nothing is known. */
export function specAudioMode(spec: CloudModelSpec | null | undefined): SpecAudioMode | undefined {
  if (!spec || spec.audioSupported) return undefined
  return declaredAudioMode(spec) ?? AUDIO_MODE_WORDS.find(([words]) => words.test(specText(spec)))?.[1]
}

export const aspectRatioLabel = (ratio: string): string => (ratio === ADAPTIVE_ASPECT_RATIO ? '跟随参考图' : ratio)

export function specSummaryText(spec: CloudModelSpec): string {
  const { supportedAspectRatios: ratios = [], durationOptions: durations = [] } = spec
  // A mode guessed from words is left out here; the label and description that hold those words
  // are already part of the line.
  const audioMode = declaredAudioMode(spec)
  return [
    spec.label || spec.id,
    ratios.length > 0 && `比例 ${ratios.map(aspectRatioLabel).join('/')}`,
    durations.length > 0 && `时长 ${durations.join('/')}秒`,
    audioMode && (audioMode === 'audio' ? '有声' : '无声'),
    spec.description,
  ]
    .filter(Boolean)
    .join(' · ')
}
