/*
 * Draws a range input and a text input for one number. While the range moves, the value is held in
 * local state and goes to onInput; letting go clears that state and calls onChange if the value
 * differs. Typed numbers and the arrow keys of a bent slider go straight to onChange. A bent
 * slider runs over places from 0 to PLACES, which placeOf and valueAt translate to and from
 * values.
 */
import { type CSSProperties, type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import { clamp } from '#shared/kit/values.ts'
import './controls.css'

export interface SliderProps {
  readonly label: string
  readonly value: number
  readonly min: number
  readonly max: number
  readonly step?: number
  readonly unit?: string
  /** Above 1, the low values have more room than the high ones. */
  readonly bend?: number
  readonly disabled?: boolean
  /** While it moves: show what it would do. */
  readonly onInput?: (value: number) => void
  /** Once it is let go, or a number was typed. */
  readonly onChange: (value: number) => void
}

/** Of a bent slider, whose places are not its values. */
const PLACES = 1000
const KEY_STEPS: Readonly<Record<string, number>> = { ArrowLeft: -1, ArrowDown: -1, ArrowRight: 1, ArrowUp: 1 }

/**
 * Decimals needed to write a step: 0.05 gives 2, while 1 and above give 0.
 */
const digitsOf = (step: number): number => Math.max(0, Math.ceil(-Math.log10(step)))

export function Slider(props: SliderProps) {
  const { label, value, min, max, step = 1, unit = '', bend = 1, disabled, onInput, onChange } = props
  // Null unless a move is under way; the value from the props is shown then.
  const [moving, setMoving] = useState<number | null>(null)
  const range = useRef<HTMLInputElement>(null)
  const shown = moving ?? value
  const text = String(Number(shown.toFixed(digitsOf(step))))

  const isBent = bend !== 1
  // The last rounding removes what floating point leaves behind: 3 * 0.1 is 0.30000000000000004
  // and becomes 0.3.
  const rounded = (next: number): number =>
    Number(clamp(Math.round(next / step) * step, min, max).toFixed(digitsOf(step)))
  // With a bend of 2 from 0 to 100, the value 25 lies at 0.5, halfway along. valueAt must stay the
  // exact inverse: 0.5 squared is 0.25, which gives 25 again.
  const placeOf = (one: number): number => ((one - min) / (max - min)) ** (1 / bend)
  const valueAt = ({ value: place }: HTMLInputElement): number =>
    isBent ? rounded(min + (max - min) * (Number(place) / PLACES) ** bend) : Number(place)

  // An effect event sees the props of the latest render, although the listener is attached only
  // once. A move that ends where it began reports the old value to onInput, so that a preview goes
  // back.
  const release = useEffectEvent(() => {
    const next = valueAt(range.current!)
    setMoving(null)
    if (next !== value) onChange(next)
    else onInput?.(value)
  })
  useEffect(() => {
    // React has no event of its own for the end of a slider's move.
    const input = range.current!
    const listener = () => release()
    input.addEventListener('change', listener)
    return () => input.removeEventListener('change', listener)
  }, [])

  function type(input: HTMLInputElement): void {
    const typed = Number.parseFloat(input.value)
    const next = Number.isFinite(typed) ? rounded(typed) : value
    input.value = String(next)
    if (next !== value) onChange(next)
  }

  function onKeyDown(event: KeyboardEvent<HTMLInputElement>): void {
    if (event.key === 'Enter') type(event.currentTarget)
    if (event.key !== 'Escape') return
    // Must come before the blur, whose handler would otherwise take over the typed number.
    event.currentTarget.value = text
    event.currentTarget.blur()
  }

  return (
    <div className="editor-slider" data-disabled={disabled || undefined}>
      <span className="ui-ellipsis">{label}</span>
      <input
        ref={range}
        type="range"
        aria-label={label}
        aria-valuetext={isBent ? text + unit : undefined}
        min={isBent ? 0 : min}
        max={isBent ? PLACES : max}
        step={isBent ? 'any' : step}
        value={isBent ? placeOf(shown) * PLACES : shown}
        disabled={disabled}
        style={{ '--part': `${placeOf(shown) * 100}%` } as CSSProperties}
        onChange={(event) => {
          const next = valueAt(event.currentTarget)
          setMoving(next)
          onInput?.(next)
        }}
        onKeyDown={(event) => {
          const keyStep = KEY_STEPS[event.key]
          // An unbent slider leaves its keys to the browser. On a bent one the browser would step
          // through places, so the value itself is stepped here.
          if (!isBent || !keyStep) return
          event.preventDefault()
          const next = rounded(value + keyStep * step)
          if (next !== value) onChange(next)
        }}
      />
      <input
        key={text}
        type="text"
        inputMode="decimal"
        aria-label={`${label}数值`}
        defaultValue={text}
        disabled={disabled}
        onFocus={(event) => event.currentTarget.select()}
        onBlur={(event) => type(event.currentTarget)}
        onKeyDown={onKeyDown}
      />
      <i>{unit}</i>
    </div>
  )
}
