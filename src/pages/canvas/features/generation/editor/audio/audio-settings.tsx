/*
 * Turns the plan of an audio run into one dropdown of button groups and sliders. The plan supplies
 * what the model accepts and the values as they would be sent; the lists and ranges that exist for
 * the operation are collected first, and both the trigger's text and the panel are built from
 * them. A pressed button goes to the editor through `choose`, a moved slider through `edit` after
 * snapping. With nothing to set, no dropdown is rendered.
 */
import { SlidersHorizontal } from 'lucide-react'
import type { AudioControlOption, AudioControlRange } from '#shared/models/cloud/model-specs.ts'
import {
  isSpeechLike,
  snapToRangeStep,
  TRANSCRIPTION_LANGUAGE_OPTIONS,
} from '#shared/generation/capabilities/audio-rules.ts'
import { joinParts } from '../../references/reference-views.ts'
import { Dropdown } from '../controls/dropdown.tsx'
import { sliderFill } from '../controls/numeric-parameter-input.tsx'
import { SettingsSection } from '../controls/spec-picker.tsx'
import { labelOf } from '../editor-panel.tsx'
import type { NodeEditor } from '../use-node-editor.ts'
import type { planAudioRun } from './audio-plan.ts'

export interface AudioSettingOptionsProps {
  readonly label: string
  /**
   * A disabled option can still be the selected one, which is how a stored value that is no longer
   * offered stays visible.
   */
  readonly options: readonly (AudioControlOption & { readonly disabled?: boolean })[]
  /**
   * Undefined, or a value outside the options, leaves each button unpressed.
   */
  readonly selected: string | undefined
  readonly onSelect: (value: string) => void
}

/**
 * A group of toggle buttons. The note, where there is one, replaces the label as accessible name
 * and tooltip, while the visible text stays the label.
 */
export function AudioSettingOptions({ label, options, selected, onSelect }: AudioSettingOptionsProps) {
  return (
    <div className="canvas-v3-audio-settings-options" role="group" aria-label={label}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          aria-pressed={option.value === selected}
          aria-label={option.note || option.label}
          title={option.note || option.label}
          disabled={option.disabled}
          onClick={() => onSelect(option.value)}
        >
          <span className="ui-ellipsis" title={option.label}>
            {option.label}
          </span>
        </button>
      ))}
    </div>
  )
}

export interface AudioSettingRangeProps {
  readonly caption: string
  readonly range: AudioControlRange
  readonly suffix?: string
  /**
   * Expected within the range, since the share of the slider that is filled is computed from it.
   */
  readonly value: number
  readonly onChange: (value: number) => void
}

/**
 * The fill is the value's share of the range: 1.25 between 0.5 and 2 gives 0.75 / 1.5, half the
 * track. The number is shown with two decimals, so 1 reads 1.00 plus the suffix.
 */
export function AudioSettingRange({ caption, range, suffix = '', value, onChange }: AudioSettingRangeProps) {
  const { min, max, step = 0.05 } = range
  return (
    <label className="canvas-v3-audio-settings-range">
      <span className="settings-row">
        <span>{caption}</span>
        <output>{value.toFixed(2) + suffix}</output>
      </span>
      <input
        type="range"
        className="settings-slider"
        aria-label={caption}
        style={sliderFill((value - min) / (max - min))}
        min={min}
        max={max}
        step={step}
        value={value}
        onChange={(event) => onChange(Number(event.target.value))}
      />
    </label>
  )
}

/**
 * Pairs the draft field that a slider writes with the control that must be present for the slider
 * to appear. `as const` keeps the field names literal, so that they can index the values and
 * controls.
 */
const RANGES = [
  { field: 'audioSpeed', control: 'speedRange', caption: '语速', suffix: '×' },
  { field: 'audioPitch', control: 'pitchRange', caption: '音调', suffix: '' },
  { field: 'audioVolume', control: 'volumeRange', caption: '音量', suffix: '' },
] as const

export function AudioSettings({
  editor,
  plan: { resolution, formats, patch },
}: {
  readonly editor: NodeEditor<'audio'>
  readonly plan: ReturnType<typeof planAudioRun>
}) {
  // A stored format that blocks the run is shown as it is, so that the one to choose does not look chosen already.
  const values = formats.blockedMessage ? { ...patch, audioFormat: formats.selectedFormat } : patch
  const operation = resolution.capabilityKind
  // Other operations get no controls at all, which drops the voice and format lists and the three
  // sliders below in one go.
  const controls = isSpeechLike(operation) ? formats.controls : {}
  const languages = operation === 'transcribe' ? TRANSCRIPTION_LANGUAGE_OPTIONS : undefined
  // An absent or empty list returns [] and vanishes in flatMap, so a section never appears without
  // options.
  const lists = (
    [
      { field: 'audioVoice', label: '音色', options: controls.voiceOptions },
      { field: 'audioFormat', label: '格式', options: controls.formatOptions },
      { field: 'audioLanguage', label: '语言', options: languages },
    ] as const
  ).flatMap(({ options, ...list }) => (options?.length ? { ...list, options } : []))
  const ranges = RANGES.flatMap((entry) => {
    const range = controls[entry.control]
    return range ? { ...entry, range } : []
  })
  if (lists.length + ranges.length === 0) return null
  // Speed 1 and an unset speed both give false, which keeps the normal speed out of the trigger's
  // text.
  const speed = values.audioSpeed !== undefined && values.audioSpeed !== 1 && `${values.audioSpeed}×`

  // A slider without a value stands at the range's minimum but writes nothing until it is moved.
  // The trigger falls back to the panel's name when the joined text is empty.
  return (
    <Dropdown
      {...editor.dropdown('settings')}
      label="音频设置"
      text={joinParts(...lists.map(({ field, options }) => labelOf(options, values[field])), speed) || '音频设置'}
      icon={<SlidersHorizontal aria-hidden />}
      popup="dialog"
    >
      {lists.map(({ field, label, options }) => (
        <SettingsSection key={field} label={label}>
          <AudioSettingOptions
            label={label}
            options={options}
            selected={values[field]}
            onSelect={(value) => editor.choose({ [field]: value })}
          />
        </SettingsSection>
      ))}
      {ranges.map(({ field, caption, suffix, range }) => (
        <AudioSettingRange
          key={field}
          caption={caption}
          suffix={suffix}
          range={range}
          value={values[field] ?? range.min}
          onChange={(value) => editor.edit({ [field]: snapToRangeStep(range, value) })}
        />
      ))}
    </Dropdown>
  )
}
