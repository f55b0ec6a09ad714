/*
 * Reduces the loose data of a node to a frozen record of generation choices. One fixed list of
 * fields decides both what is kept and in which order, so equal choices serialize to equal JSON
 * whatever the order of the source. A value that does not qualify fails the whole pick with one
 * error code. Text can be passed through the cleaner beforehand, since the pick rejects control
 * characters and does not remove them.
 */
import type { ChoiceField } from '#shared/canvas/types.ts'
import { fieldList } from '#shared/kit/field-list.ts'
import { finiteNumber, text, type Fail } from '#shared/kit/records.ts'
import { isRecord } from '#shared/kit/values.ts'
import type { ParameterValue } from '#shared/models/inputs/input-profile.ts'

/** The last two are parameters of a run; today no node holds them. */
type InputField = ChoiceField | 'imageCount' | 'durationSeconds'

/** The fields of a node that are generation choices. A preset acts through the prompt. */
export const FIELDS = Object.freeze(
  fieldList<InputField, 'generationPreset'>()([
    'kind',
    'modelId',
    'specId',
    'resolution',
    'qualityId',
    'lineId',
    'prompt',
    'aspectRatio',
    'imageCount',
    'durationSeconds',
    'durationId',
    'audioVoice',
    'audioFormat',
    'audioSpeed',
    'audioPitch',
    'audioVolume',
    'audioLanguage',
    'videoInputMode',
    'videoReferenceMode',
    'audioEnabled',
    'generateAudio',
    'voiceDescription',
    'authorizedVoiceClone',
    'instrumental',
    'imageWeight',
    'stylize',
    'chaos',
    'raw',
    'seed',
    'weird',
    'mjActionJson',
  ]),
)

export type ManualGenerationInput = Readonly<Partial<Record<(typeof FIELDS)[number], ParameterValue>>>

const CONTROLS_BUT_LINE_BREAKS_AND_TABS = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/
export const MAX_INPUT_TEXT_LENGTH = 32_768

const fail: Fail = () => {
  throw new Error('MANUAL_GENERATION_INPUT_INVALID')
}

/**
 * Booleans pass, other non-strings must be finite numbers, and null therefore fails. An empty
 * string is accepted.
 */
function readValue(value: unknown): ParameterValue {
  if (typeof value !== 'string') return typeof value === 'boolean' ? value : finiteNumber(value, {}, fail)
  return CONTROLS_BUT_LINE_BREAKS_AND_TABS.test(value)
    ? fail()
    : text(value, { maxLength: MAX_INPUT_TEXT_LENGTH, allowEmpty: true }, fail)
}

/** Text copied from documents may hold control characters, which no run takes. Two of them break lines. */
export const cleanInputText = (value: string): string =>
  value
    .replace(/[\u000b\u000c]/g, '\n')
    .split(CONTROLS_BUT_LINE_BREAKS_AND_TABS)
    .join('')

export function pickInput(data: unknown): ManualGenerationInput {
  if (!isRecord(data)) return fail()
  const entries = FIELDS.flatMap((field) => {
    // Looking at the descriptor reads own properties only and never runs a getter; an accessor
    // fails the pick.
    const property = Object.getOwnPropertyDescriptor(data, field)
    if (property && !('value' in property)) fail()
    // An undefined field is left out, so it gives the same result as a missing one.
    return property?.value === undefined ? [] : [[field, readValue(property.value)] as const]
  })
  return Object.freeze(Object.fromEntries(entries))
}
