/*
 * Finds the input profile that fits an audio node's purpose and derives from it the text limits
 * and the usable formats. Both checks start from `selectAudioProfile` and give way when no single
 * profile is known: no message appears and the format controls stay as they are. An empty message
 * means there is no objection. Nothing is thrown for an unsuitable text or format; the caller gets
 * a sentence to show.
 */
import type { AudioControlOption, AudioControls, CloudModelSpec } from '#shared/models/cloud/model-specs.ts'
import { asText, trimmedText, unique } from '#shared/kit/values.ts'
import { VOICE_STUDIO_MODEL_ID } from '../capabilities/audio-rules.ts'
import type { LinkedReference } from '../capabilities/video-references.ts'
import type { PageCatalogModel } from '../catalog/page-catalog.ts'
import {
  generationInputTextIssue,
  selectGenerationInputHints,
  type SelectedInputHints,
} from '#shared/models/inputs/profile-matching.ts'
import { enumTextsOf, referenceRolesOf } from './profiles.ts'

// What the profile of an audio purpose says about the node's texts and format.

export interface AudioProfileQuery {
  readonly model: PageCatalogModel | null | undefined
  readonly spec: CloudModelSpec | null | undefined
  readonly lineId?: string
  readonly references?: readonly LinkedReference[]
}

export interface AudioFormatChoice {
  readonly controls: Omit<AudioControls, 'formatOptions'> & {
    readonly formatOptions?: readonly (AudioControlOption & { readonly disabled?: boolean })[]
  }
  readonly selectedFormat?: string
  readonly blockedMessage: string
  readonly canChooseDesignFormat: boolean
}

export function selectAudioProfile({ model, spec, lineId, references = [] }: AudioProfileQuery): SelectedInputHints {
  if (!model || !spec) return { status: 'unknown' }
  // A spec's own task types take the place of the model's list; an empty list counts as none.
  const taskTypes = spec.taskTypes?.length ? spec.taskTypes : model.allowedTaskTypes
  const operations = taskTypes
    .map((type) => type.replace(/^content-node\./, ''))
    .filter((type) => type.startsWith('audio.'))
  // 'content-node.audio.speech' and 'audio.speech' fall together after the prefix is removed and
  // count as one purpose. Two different purposes leave the choice open, so the answer is
  // 'unknown'.
  const [operation, ...others] = unique(operations)
  if (!operation || others.length > 0) return { status: 'unknown' }
  const referenceRoles = referenceRolesOf(references, operation)
  return selectGenerationInputHints(model.generationInputHints, { specId: spec.id, lineId, operation, referenceRoles })
}

/**
 * Only texts that have been filled in are objected to here: an issue with an empty prompt or
 * description gives an empty message.
 */
export function checkAudioTextLimits(
  query: AudioProfileQuery & { readonly prompt: string; readonly voiceDescription?: string },
): string {
  const selected = selectAudioProfile(query)
  if (selected.status !== 'known') return ''
  const { profile } = selected
  const prompt = query.prompt.trim()
  const voiceDescription = trimmedText(query.voiceDescription)
  const issue = generationInputTextIssue(profile, prompt, { voiceDescription })
  if (issue === 'voiceDescription' && voiceDescription) return '音色描述超过当前模型支持的长度，请缩短描述后再生成。'
  if (issue !== 'prompt' || !prompt) return ''
  // A limit of 0 bytes means that no text fits, so shortening would not help and the user is told
  // to clear it.
  return profile.operation === 'audio.transcribe' && profile.inputLimits.maxPromptUtf8Bytes === 0
    ? '此用途只需要音频，请清空生成描述后再转写。'
    : '正文超过当前模型支持的长度，请分成较短的段落后再生成。'
}

/**
 * Short plain names are shown in capitals, 'flac' as 'FLAC'. A value with other characters or more
 * than 16 of them gets a general label instead of being shown raw.
 */
function keptFormatOption(value: string) {
  const label = /^[a-z0-9-]{1,16}$/i.test(value) ? value.toUpperCase() : '已保存的格式'
  return { value, label, disabled: true, note: '保留的格式当前不可用' }
}

export function checkAudioFormatOptions(
  query: AudioProfileQuery & { readonly controls: AudioControls; readonly selectedFormat?: string },
): AudioFormatChoice {
  const { model, spec, controls, selectedFormat: stored } = query
  const selected = selectAudioProfile(query)
  const profile = selected.status === 'known' ? selected.profile : undefined
  const descriptor = profile?.parameterSchema.format
  // Without a list of formats there is nothing to compare with, so the stored format is passed on
  // unjudged.
  if (!profile || descriptor?.type !== 'enum')
    return { controls, selectedFormat: stored, blockedMessage: '', canChooseDesignFormat: false }
  const accepted = enumTextsOf([profile], 'format')
  // A stored format is kept even if it is not accepted, so the user gets the blocking message
  // instead of a silent switch. The profile's default applies only when nothing is stored.
  const selectedFormat = stored || asText(descriptor.default)
  // Unsupported options stay visible but disabled. `map` also makes a new array, so the push below
  // does not alter the caller's controls.
  const options = (controls.formatOptions ?? []).map((option) =>
    accepted.includes(option.value) ? option : { ...option, disabled: true, note: '当前用途不支持这个格式' },
  )
  if (stored && !options.some(({ value }) => value === stored)) options.push(keptFormatOption(stored))
  // Accepted 'mp3' and 'wav' read 'MP3、WAV' in the message; an empty list falls back to a general
  // wording.
  const choices = accepted.join('、').toUpperCase() || '其它格式'
  return {
    controls: { ...controls, formatOptions: options },
    selectedFormat,
    blockedMessage: accepted.includes(selectedFormat) ? '' : `当前用途不支持已保存的音频格式，请选择${choices}。`,
    canChooseDesignFormat: model?.runtimeModelId === VOICE_STUDIO_MODEL_ID && spec?.id === 'voice-design',
  }
}
