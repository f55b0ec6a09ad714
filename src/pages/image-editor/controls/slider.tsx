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
  readonly disabled?: boolean
  /** While it moves: show what it would do. */
  readonly onInput?: (value: number) => void
  /** Once it is let go, or a number was typed. */
  readonly onChange: (value: number) => void
}

const digitsOf = (step: number): number => Math.max(0, Math.ceil(-Math.log10(step)))

export function Slider({ label, value, min, max, step = 1, unit = '', disabled, onInput, onChange }: SliderProps) {
  const [moving, setMoving] = useState<number | null>(null)
  const range = useRef<HTMLInputElement>(null)
  const shown = moving ?? value
  const text = String(Number(shown.toFixed(digitsOf(step))))

  const release = useEffectEvent(() => {
    const next = Number(range.current!.value)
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
    const next = Number.isFinite(typed) ? clamp(Math.round(typed / step) * step, min, max) : value
    input.value = String(Number(next.toFixed(digitsOf(step))))
    if (next !== value) onChange(next)
  }

  function onKeyDown(event: KeyboardEvent<HTMLInputElement>): void {
    if (event.key === 'Enter') type(event.currentTarget)
    if (event.key !== 'Escape') return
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
        min={min}
        max={max}
        step={step}
        value={shown}
        disabled={disabled}
        style={{ '--part': `${((shown - min) / (max - min)) * 100}%` } as CSSProperties}
        onChange={(event) => {
          const next = Number(event.currentTarget.value)
          setMoving(next)
          onInput?.(next)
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
