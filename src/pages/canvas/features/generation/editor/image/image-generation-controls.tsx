/*
 * Shows one control for each parameter that the model's schema knows, in the order of
 * CONTROL_LABELS. Values live with the parent and change through onChange patches; the only state
 * here is which number fields are invalid. That list is reduced to one boolean and reported
 * upwards whenever it flips.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { ProfileInputs } from '#shared/models/inputs/input-profile.ts'
import type { ControlField, ControlValues } from '#shared/models/midjourney/image-controls.ts'
import { Segmented, Switch } from '#pages/ui/field.tsx'
import { NumericParameterInput } from '../controls/numeric-parameter-input.tsx'
import { CONTROL_LABELS } from './image-draft.ts'

export interface ImageGenerationControlsProps {
  readonly profile: Pick<ProfileInputs, 'parameterSchema'>
  readonly values: ControlValues
  readonly disabled?: boolean
  readonly onChange: (patch: ControlValues) => void
  readonly onValidityChange: (isValid: boolean) => void
}

const TICKS: Partial<Record<ControlField, readonly number[]>> = {
  stylize: [0, 100, 250, 500, 750, 1000],
  chaos: [0, 10, 30, 50, 75, 100],
  imageWeight: [0, 1, 2, 3],
  weird: [0, 250, 500, 1000, 2000, 3000],
}
/**
 * The seed value that stands for the random mode; fixed seeds start at 0, so the two cannot meet.
 */
const RANDOM_SEED = -1
const SEED_MODES = [
  { value: 'random', label: '随机' },
  { value: 'fixed', label: '固定' },
]

export function ImageGenerationControls(props: ImageGenerationControlsProps) {
  const { profile, values, disabled = false, onChange } = props
  const schema = profile.parameterSchema
  // Holds keys instead of a flag, so that correcting one field does not hide that another is still
  // wrong.
  const [invalidKeys, setInvalidKeys] = useState<readonly string[]>([])
  const isValid = invalidKeys.length === 0
  // Lets the effects call the latest callback without depending on it; a parent passing a new
  // function at each render does not trigger another report.
  const report = useEffectEvent(props.onValidityChange)
  useEffect(() => report(isValid), [isValid])
  // Runs on unmounting. Without it the parent would stay blocked by an invalid field that is no
  // longer shown.
  useEffect(() => () => report(true), [])

  // The key is taken out before it may be added, so repeated reports leave no duplicates, and the
  // updater form keeps two reports in one batch from overwriting each other.
  const mark = (key: string, isKeyValid: boolean) =>
    setInvalidKeys((keys) => [...keys.filter((other) => other !== key), ...(isKeyValid ? [] : [key])])

  function control(key: ControlField) {
    // The assertion holds because control is called just for keys that the filter below found in
    // the schema.
    const rule = schema[key]!
    const label = CONTROL_LABELS[key]
    // A default is only displayed; it is not saved until the user changes the control.
    const value = values[key] ?? rule.default
    if (key === 'raw') {
      return (
        <div className="settings-row">
          <span>{label}</span>
          <small>{value === true ? '开启' : '关闭'}</small>
          <Switch label={label} value={value === true} disabled={disabled} onChange={(raw) => onChange({ raw })} />
        </div>
      )
    }
    if (rule.type !== 'number') return <span>{label}</span>
    const input = (
      <NumericParameterInput
        name={label}
        value={Number(value)}
        rule={key === 'seed' ? { ...rule, min: 0 } : rule}
        ticks={TICKS[key]}
        showRange={key !== 'seed'}
        disabled={disabled}
        onChange={(number) => onChange({ [key]: number })}
        onValidity={(isKeyValid) => mark(key, isKeyValid)}
      />
    )
    // The seed's number field exists only in the fixed mode, and its minimum is raised to 0 so
    // that -1 can be reached through the random option alone.
    if (key !== 'seed') return input
    return (
      <div className="settings-row">
        <span>{label}</span>
        <Segmented
          label="种子方式"
          value={value === RANDOM_SEED ? 'random' : 'fixed'}
          options={SEED_MODES}
          disabled={disabled}
          onChange={(mode) => {
            // Switching to random removes the number field, which then cannot withdraw its own
            // complaint. Clearing the key here keeps an invalid old seed from blocking the run.
            mark(key, true)
            onChange({ seed: mode === 'random' ? RANDOM_SEED : 0 })
          }}
        />
        {value !== RANDOM_SEED && input}
      </div>
    )
  }

  const keys = (Object.keys(CONTROL_LABELS) as ControlField[]).filter((key) => schema[key])
  // A missing seed counts as random: weird 250 with seed 0 shows the note, weird 250 without a
  // seed does not.
  const mayVary = schema.weird && (values.weird ?? 0) > 0 && (values.seed ?? RANDOM_SEED) >= 0
  return (
    <>
      {keys.map((key) => (
        <div key={key}>{control(key)}</div>
      ))}
      {mayVary && <small>怪异化与固定种子同时使用时，结果不保证完全复现。</small>}
    </>
  )
}
