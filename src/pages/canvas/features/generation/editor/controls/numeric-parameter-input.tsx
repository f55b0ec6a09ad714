/*
 * Edits a number as free text, optionally with step buttons, a slider and ticks. The text is kept
 * apart from the value, so that it may be incomplete or out of range while the owner keeps the
 * last number that fitted. Typing, buttons and slider all pass through `type`, which stores the
 * text and reports a fitting number. Validity is reported separately, from an effect.
 */
import { Minus, Plus } from 'lucide-react'
import { useEffect, useEffectEvent, useState, type CSSProperties } from 'react'
import type { NumberDescriptor } from '#shared/models/inputs/input-profile.ts'
import { numberFits } from '#shared/models/inputs/parameter-values.ts'
import { clamp } from '#shared/kit/values.ts'
import { IconButton } from '#pages/ui/button.tsx'
import './settings.css'

export interface NumericParameterProps {
  readonly name: string
  readonly value: number
  readonly rule: Pick<NumberDescriptor, 'min' | 'max' | 'precision'>
  readonly disabled?: boolean
  readonly onChange: (value: number) => void
  /**
   * Called after mounting and whenever the text turns from fitting to unfitting or back.
   */
  readonly onValidity: (isValid: boolean) => void
  /** With them the field gets a slider. */
  readonly ticks?: readonly number[]
  readonly showRange?: boolean
}

/**
 * Takes a share from 0 to 1 and yields a percentage, 0.25 giving 25%. The cast is needed because
 * CSSProperties does not list custom properties.
 */
export const sliderFill = (share: number) => ({ '--slider-fill': `${share * 100}%` }) as CSSProperties

export function NumericParameterInput(props: NumericParameterProps) {
  const { name, value, rule, disabled, onChange, onValidity, ticks, showRange = true } = props
  const { min, max, precision } = rule
  // One unit of the last allowed decimal: precision 2 gives 0.01, precision 0 gives 1. The fixed
  // notation trims floating-point residue from the power.
  const step = Number((10 ** -precision).toFixed(precision))
  // Value and rule in one string, to notice a change in any of them by a single comparison.
  const given = [value, min, max, precision].join()
  const [typed, setTyped] = useState({ given, text: String(value) })
  // Adjusts the state during render, so that no outdated text is painted. It ends after one pass,
  // as the stored `given` then equals the current one.
  if (typed.given !== given) {
    // Typing 1.50 reports 1.5, which comes back as the new value; the text is kept because it
    // means the same number. Rewriting it would drop the zero under the user's cursor.
    const isOwnEcho = typed.text.trim() !== '' && Number(typed.text) === value
    setTyped({ given, text: isOwnEcho ? typed.text : String(value) })
  }
  // The blank test comes first because Number('') is 0, which would pass in a range that includes
  // 0.
  const fits = (text: string) => text.trim() !== '' && numberFits(Number(text), rule)
  const isValid = fits(typed.text)
  const report = useEffectEvent(onValidity)
  useEffect(() => report(isValid), [isValid])

  // Text that does not fit stays visible and marked invalid, but is not passed on.
  function type(text: string) {
    setTyped({ given, text })
    if (fits(text)) onChange(Number(text))
  }
  // Rounds before clamping: 0.7 + 0.1 is 0.7999999999999999 and becomes 0.8 at precision 1. The
  // buttons count from the last accepted value, not from unfitting text.
  const commit = (wanted: number) => type(String(clamp(Number(wanted.toFixed(precision)), min, max)))
  // Position within the range, shared by fill and ticks so that they line up: 2 between 1 and 5 is
  // 0.25.
  const shareOf = (number: number) => (number - min) / (max - min)
  const range = { min, max, step, disabled }
  const field = (
    <input
      type="number"
      inputMode="decimal"
      aria-label={name}
      aria-invalid={!isValid}
      {...range}
      value={typed.text}
      onChange={(event) => type(event.target.value)}
    />
  )

  // The error takes the place of the range hint. With ticks the hint is left out, since they
  // already show the scale.
  return (
    <div className="numeric-parameter">
      {ticks ? (
        <>
          <div className="numeric-parameter-heading">
            <span>{name}</span>
            <IconButton
              icon={Minus}
              size="small"
              label={`减小${name}`}
              disabled={disabled || value <= min}
              onClick={() => commit(value - step)}
            />
            {field}
            <IconButton
              icon={Plus}
              size="small"
              label={`增大${name}`}
              disabled={disabled || value >= max}
              onClick={() => commit(value + step)}
            />
          </div>
          <input
            type="range"
            className="settings-slider"
            aria-label={`${name}滑杆`}
            style={sliderFill(shareOf(value))}
            {...range}
            value={value}
            onChange={(event) => commit(Number(event.target.value))}
          />
          <div className="numeric-parameter-ticks" aria-hidden>
            {ticks.map((tick) => (
              <span key={tick} style={{ left: `${shareOf(tick) * 100}%` }}>
                {tick}
              </span>
            ))}
          </div>
        </>
      ) : (
        field
      )}
      {!isValid && <small role="status">{`请输入 ${min}–${max}`}</small>}
      {isValid && !ticks && showRange && <small>{`${min}–${max}`}</small>}
    </div>
  )
}
