/*
 * Wraps native form elements in the shared look and accessibility attributes. The text inputs pass
 * native props through, and the labelled field builds on the plain one, tying label, input and
 * note together by one generated id. The choice controls hold no state: they show the `value` they
 * are given and report the wanted one through `onChange`, so nothing changes until the caller
 * passes it back.
 */
import { type ComponentProps, useId } from 'react'
import { classNames } from './class-names.ts'
import './field.css'

export function TextInput({ className, ...rest }: ComponentProps<'input'>) {
  // The defaults come before the spread, so a caller can turn them back on; `className` comes
  // after it, so the base class is kept.
  return <input spellCheck={false} autoComplete="off" {...rest} className={classNames('ui-input', className)} />
}

export function TextArea({ className, ...rest }: ComponentProps<'textarea'>) {
  return <textarea spellCheck={false} {...rest} className={classNames('ui-input', className)} />
}

export interface TextFieldProps extends ComponentProps<'input'> {
  readonly label: string
  readonly hint?: string
  readonly error?: string
}

/**
 * `className` goes to the wrapper, not the input. The generated id follows the spread and replaces
 * an `id` from the caller, because the label and the note depend on it.
 */
export function TextField({ label, hint, error, className, ...rest }: TextFieldProps) {
  const id = useId()
  // An error takes the hint's place, and an empty error counts as none: with error '' and hint
  // 'Optional' the hint shows, without the alert role or the invalid mark.
  const note = error || hint
  return (
    <div className={classNames('ui-field', className)}>
      <label htmlFor={id}>{label}</label>
      <TextInput
        {...rest}
        id={id}
        aria-invalid={error ? true : undefined}
        aria-describedby={note ? `${id}-note` : undefined}
      />
      {note && (
        <p id={`${id}-note`} role={error ? 'alert' : undefined}>
          {note}
        </p>
      )}
    </div>
  )
}

interface ChoiceProps<Value> {
  /** The name for screen readers. */
  readonly label: string
  readonly value: Value
  readonly onChange: (value: Value) => void
  readonly disabled?: boolean
}

export function Switch({
  label,
  value,
  onChange,
  disabled,
  showLabel = false,
}: ChoiceProps<boolean> & { readonly showLabel?: boolean }) {
  // The label is the accessible name whether or not it is visible. The explicit button type keeps
  // a switch inside a form from submitting it.
  return (
    <button
      type="button"
      role="switch"
      className="ui-switch"
      aria-label={label}
      aria-checked={value}
      disabled={disabled}
      onClick={() => onChange(!value)}
    >
      <i />
      {showLabel && label}
    </button>
  )
}

interface OptionsProps<Value extends string> extends ChoiceProps<Value> {
  /**
   * Values must be unique within one control, since they serve as React keys and identify the
   * checked option.
   */
  readonly options: readonly { readonly value: Value; readonly label: string; readonly disabled?: boolean }[]
}

/** Two to five choices side by side. */
export function Segmented<Value extends string>({ label, value, options, onChange, disabled }: OptionsProps<Value>) {
  // Radio buttons that share a name exclude one another, so each instance needs its own or two
  // groups on a page would uncheck each other.
  const name = useId()
  return (
    <div className="ui-segmented" role="radiogroup" aria-label={label}>
      {options.map((option) => (
        <label key={option.value}>
          <input
            type="radio"
            name={name}
            checked={option.value === value}
            disabled={disabled || option.disabled}
            onChange={() => onChange(option.value)}
          />
          {option.label}
        </label>
      ))}
    </div>
  )
}

interface SelectProps<Value extends string> extends OptionsProps<Value> {
  /** Shown while the value is empty. */
  readonly placeholder?: string
}

export function Select<Value extends string>({
  label,
  value,
  options,
  onChange,
  disabled,
  placeholder,
}: SelectProps<Value>) {
  // The placeholder option exists only while the value is empty, and is hidden from the list.
  // Without it React would find no match and show the first enabled option as if it were chosen.
  // The cast relies on the values that can be picked coming from `options`.
  return (
    <select
      className="ui-input ui-select"
      aria-label={label}
      value={value}
      disabled={disabled}
      onChange={(event) => onChange(event.target.value as Value)}
    >
      {placeholder && value === '' && (
        <option value="" hidden>
          {placeholder}
        </option>
      )}
      {options.map((option) => (
        <option key={option.value} value={option.value} disabled={option.disabled}>
          {option.label}
        </option>
      ))}
    </select>
  )
}
