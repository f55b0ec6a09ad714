/*
 * Leaves the typed text to the input until it loses focus, then rounds it, clamps it and reports
 * it if it differs. Enter only blurs, so both ways of finishing share one handler. The key mounts
 * a new input when the value changes, since a default value is read just once.
 */
import { clamp } from '#shared/kit/values.ts'
import { TextInput } from '../../ui/field.tsx'
import './controls.css'

export interface NumberFieldProps {
  readonly label: string
  readonly value: number
  readonly min: number
  readonly max: number
  readonly onChange: (value: number) => void
  readonly disabled?: boolean
}

/** A whole number that is typed; what does not fit is brought into its range. */
export function NumberField({ label, value, min, max, onChange, disabled }: NumberFieldProps) {
  return (
    <label className="editor-number">
      <span>{label}</span>
      <TextInput
        key={value}
        inputMode="numeric"
        defaultValue={value}
        disabled={disabled}
        onFocus={(event) => event.currentTarget.select()}
        onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
        onBlur={(event) => {
          // Text without a leading number gives NaN, and the old value returns.
          const typed = Math.round(Number.parseFloat(event.currentTarget.value))
          const next = Number.isFinite(typed) ? clamp(typed, min, max) : value
          // Needed when the result equals the old value: the key then stays, and nothing else
          // would replace the typed text.
          event.currentTarget.value = String(next)
          if (next !== value) onChange(next)
        }}
      />
    </label>
  )
}
