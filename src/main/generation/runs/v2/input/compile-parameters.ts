/*
 * Builds the parameters of a run from its settings and the saved node, and fails where the two
 * disagree. compileParameters walks the fields table, holds each entry against the profile's
 * schema and takes the selected value or the schema's default. Consent, sound and duration have
 * rules of their own in the helpers. A ratio of source is replaced near the end by the measured
 * one, so the references have to be compiled before the parameters.
 */
import { VOICE_STUDIO_MODEL_ID } from '#shared/generation/capabilities/audio-rules.ts'
import type { ParameterDescriptor } from '#shared/models/inputs/input-profile.ts'
import { fail } from '#shared/models/protocols/run-v2/core.ts'
import type { PublicInputProfile } from '#shared/models/protocols/run-v2/profile.ts'
import { matches } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { SourceAspect } from './compile-references.ts'
import { assertApproved, type VoiceConsent } from './voice-consent.ts'

// What is sent must be what the saved node says: a choice is never dropped or replaced on the way.

/** For each parameter, its field in the run's settings and in the saved node. */
export const fields: Readonly<Record<string, string>> = Object.freeze({
  aspectRatio: 'aspectRatio',
  imageCount: 'imageCount',
  durationSeconds: 'durationSeconds',
  imageWeight: 'imageWeight',
  stylize: 'stylize',
  chaos: 'chaos',
  raw: 'raw',
  seed: 'seed',
  weird: 'weird',
  voice: 'audioVoice',
  format: 'audioFormat',
  speed: 'audioSpeed',
  pitch: 'audioPitch',
  volume: 'audioVolume',
  language: 'audioLanguage',
  videoInputMode: 'videoInputMode',
  voiceDescription: 'voiceDescription',
  authorizedVoiceClone: 'authorizedVoiceClone',
  instrumental: 'instrumental',
})

/**
 * Settings may carry these names, but none of them becomes a parameter here.
 */
const NAMING_SETTINGS = ['model', 'modelItemId', 'modelTitle', 'sizePreset', 'taskType', 'lineId']
const ALLOWED_SETTINGS = new Set([...Object.values(fields), ...NAMING_SETTINGS, 'referenceOrder', 'videoAudioMode'])
const SOUND_OF_MODE = new Map<unknown, boolean>([
  ['audio', true],
  ['silent', false],
])
/**
 * Accepts 5s and 7.5s, but not 05s, 0.5s or a bare 5.
 */
const DURATION_ID = /^[1-9]\d*(?:\.\d+)?s$/

export interface ParameterSources {
  readonly profile: PublicInputProfile
  readonly settings: UnknownRecord
  /** Of the saved node. */
  readonly data: UnknownRecord
  readonly sourceAspect?: SourceAspect | null
  readonly voiceConsent?: VoiceConsent
}

/**
 * Only undefined and the empty text count as not supplied; null, false and 0 are choices.
 */
export const supplied = (value: unknown): boolean => value !== undefined && value !== ''

const unmapped = () => fail('UNMAPPED_PARAMETER')
const changed = () => fail('SELECTION_CHANGED')

function selectedValue({ profile, settings, data }: ParameterSources, field: string): unknown {
  // In this one case a format missing from the settings is taken from the saved node. For other
  // profiles that take a format, one that is saved but not selected counts as a changed selection.
  const keepsSavedFormat =
    field === 'audioFormat' && profile.modelId === VOICE_STUDIO_MODEL_ID && profile.operation === 'audio.voice-design'
  return keepsSavedFormat ? (settings[field] ?? data[field]) : settings[field]
}

/** Every picture node is saved with a ratio, whether or not its model takes one. */
const isNoChoice = (key: string, saved: unknown) =>
  !supplied(saved) || key === 'aspectRatio' || (key === 'authorizedVoiceClone' && saved === false)

/**
 * The flag is derived from the consent record, not from the settings or the saved node. It is true
 * or the compile fails, also when the profile is for another operation.
 */
function consentValue({ profile, voiceConsent }: ParameterSources): true {
  const record = voiceConsent ?? fail('VOICE_CONSENT_NOT_CONNECTED')
  assertApproved(record, record.binding)
  return profile.operation === 'audio.voice-clone' || fail('VOICE_CONSENT_PROFILE')
}

function soundValue({ settings, data }: ParameterSources, descriptor: ParameterDescriptor): unknown {
  const { videoAudioMode: mode } = settings
  // Without a mode the schema's default holds, and an unknown mode is refused. The ?? keeps the
  // false that silent stands for.
  const value = mode === undefined ? descriptor.default : (SOUND_OF_MODE.get(mode) ?? changed())
  // Each saved switch may be absent but must not contradict: with mode audio the value is true,
  // and a saved generateAudio of false is refused.
  return [data.audioEnabled, data.generateAudio].every((saved) => (saved ?? value) === value) ? value : changed()
}

function checkSavedDuration(durationId: unknown, durationSeconds: unknown): void {
  if (!supplied(durationId) || durationSeconds === undefined) return
  // A saved 5s agrees with 5 and is refused beside 10. The pattern is tested first because
  // parseFloat would also read a number from text with anything after it.
  if (!matches(durationId, DURATION_ID) || Number.parseFloat(durationId) !== durationSeconds) changed()
}

/** Values are not held against their ranges here: the body check does that. */
export function compileParameters(sources: ParameterSources): UnknownRecord {
  const { profile, settings, data, sourceAspect } = sources
  const schema = profile.parameterSchema
  // An unknown setting is refused at the start, as the loop looks only at names from the table and
  // would pass over it.
  if (Object.keys(settings).some((key) => !ALLOWED_SETTINGS.has(key))) unmapped()

  const parameters: Record<string, unknown> = {}
  for (const [key, field] of Object.entries(fields)) {
    const descriptor = schema[key]
    const [saved, selected] = [data[field], selectedValue(sources, field)]
    if (!descriptor) {
      // The profile lacks this parameter. A selected value is then refused without exception,
      // while a saved one may stay if it counts as no choice, as a saved ratio does.
      if (supplied(selected) || !isNoChoice(key, saved)) unmapped()
    } else if (key === 'authorizedVoiceClone') {
      parameters[key] = consentValue(sources)
    } else {
      // A saved value needs an equal selection. If 5 is saved and nothing selected, this fails
      // rather than letting the default take its place.
      if (supplied(saved) && saved !== selected) changed()
      parameters[key] = supplied(selected) ? selected : descriptor.default
    }
  }

  // Like its ratio, a video node's sound switch and duration are always saved: alone they choose nothing.
  if (schema.audioEnabled) parameters.audioEnabled = soundValue(sources, schema.audioEnabled)
  else if (supplied(settings.videoAudioMode)) unmapped()
  checkSavedDuration(data.durationId, parameters.durationSeconds)

  if (parameters.aspectRatio === 'source') {
    parameters.aspectRatio = sourceAspect?.aspectRatio ?? fail('SOURCE_DIMENSIONS_REQUIRED')
  }
  // A schema key that neither the table nor the sound rule covers would be missing here, and the
  // compile fails instead of sending an incomplete record. A key whose value is undefined counts
  // as present.
  return Object.keys(schema).every((key) => key in parameters) ? parameters : unmapped()
}
