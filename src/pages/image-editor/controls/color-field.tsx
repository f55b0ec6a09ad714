/*
 * Offers a colour button with a popup chooser, made of a saturation and value square, a hue strip,
 * a text field and fixed swatches. Colours pass in and out as text, while the chooser works in HSV
 * between. Dragging reports through `onInput` and ends with `onChange`; the text field and the
 * swatches call `onChange` directly. The owner has to hand the new colour back as `value`, also
 * during a drag, or the markers stay at the old one.
 */
import { type PointerEvent, useState } from 'react'
import { clamp } from '#shared/kit/values.ts'
import { TextInput } from '../../ui/field.tsx'
import { Popup } from '../../ui/popup.tsx'
import { fromHsv, type Hsv, toHsv, typedColor } from './colors.ts'
import './controls.css'

export interface ColorFieldProps {
  readonly label: string
  /** #rrggbb */
  readonly value: string
  readonly disabled?: boolean
  /** While a colour is being looked for. */
  readonly onInput?: (color: string) => void
  readonly onChange: (color: string) => void
}

const SWATCHES = [
  '#ffffff',
  '#c9ced6',
  '#8a919c',
  '#4a505a',
  '#1d2126',
  '#000000',
  '#e5484d',
  '#f2994a',
  '#f2c94c',
  '#4cb782',
  '#3e8ef7',
  '#8e5bd9',
]

/** A swatch that opens the colour chooser. */
export function ColorField({ label, value, disabled, onInput, onChange }: ColorFieldProps) {
  /** The button while the chooser is open. */
  const [trigger, setTrigger] = useState<HTMLButtonElement | null>(null)

  // Puts the popup 6 pixels under the button if it fits there, else above, and keeps it 8 pixels
  // from the left and right edges. With the button from 670 to 700, a popup 240 high and a window
  // of 900, the lower edge would be at 946, so the popup goes above, at 670 - 6 - 240 = 424.
  function place(popup: HTMLElement): void {
    const { left, bottom, top } = trigger!.getBoundingClientRect()
    const below = bottom + 6 + popup.offsetHeight < innerHeight
    popup.style.left = `${clamp(left, 8, innerWidth - popup.offsetWidth - 8)}px`
    popup.style.top = `${below ? bottom + 6 : Math.max(8, top - 6 - popup.offsetHeight)}px`
  }

  return (
    <>
      <button
        type="button"
        className="editor-color"
        disabled={disabled}
        aria-label={`${label} ${value}`}
        title={`${label} ${value}`}
        aria-expanded={trigger !== null}
        onClick={(event) => setTrigger(trigger ? null : event.currentTarget)}
      >
        <i style={{ background: value }} />
        <span>{label}</span>
      </button>
      {trigger && (
        <Popup
          className="editor-color-popup"
          aria-label={label}
          place={place}
          trigger={trigger}
          dismissOn={['pointerdown', 'resize', 'blur']}
          returnsFocus
          onClose={() => setTrigger(null)}
        >
          <ColorChooser value={value} onInput={onInput} onChange={onChange} />
        </Popup>
      )}
    </>
  )
}

type ChooserProps = Pick<ColorFieldProps, 'value' | 'onInput' | 'onChange'>

export function ColorChooser({ value, onInput, onChange }: ChooserProps) {
  // Grey has no hue and black no saturation: what was chosen for them is remembered here.
  const [chosen, setChosen] = useState<Hsv>(() => toHsv(value))
  // The remembered HSV counts only while it still gives the current `value`. With saturation 0 and
  // value 1 each hue gives white, so the hue marker stays where it was put; once `value` is
  // changed from elsewhere, the HSV is worked out from that instead.
  const hsv = fromHsv(chosen) === value ? chosen : toHsv(value)

  const choose = (next: Hsv, isDone: boolean) => {
    setChosen(next)
    const color = fromHsv(next)
    if (isDone) onChange(color)
    else onInput?.(color)
  }

  /** Follows the pointer over an area, from 0 to 1 in both directions. */
  const area = (hsvAt: (x: number, y: number) => Hsv) => {
    // Clamping keeps a pointer outside the area at its edge. For an area 200 wide from 100, a
    // pointer at 150 gives 0.25 and one at 350 gives 1.
    const at = ({ clientX, clientY, currentTarget }: PointerEvent<HTMLElement>) => {
      const { left, top, width, height } = currentTarget.getBoundingClientRect()
      return hsvAt(clamp((clientX - left) / width, 0, 1), clamp((clientY - top) / height, 0, 1))
    }
    return {
      onPointerDown(event: PointerEvent<HTMLElement>) {
        // Capture keeps move and release events coming to this element when the pointer leaves it,
        // so a drag still ends with `onChange`.
        event.currentTarget.setPointerCapture(event.pointerId)
        choose(at(event), false)
      },
      // Only a drag with just the primary button held counts; plain hovering has `buttons` 0.
      onPointerMove: (event: PointerEvent<HTMLElement>) => event.buttons === 1 && choose(at(event), false),
      onPointerUp: (event: PointerEvent<HTMLElement>) => choose(at(event), true),
    }
  }

  return (
    <>
      <div
        className="editor-color-square"
        style={{ backgroundColor: fromHsv({ hue: hsv.hue, saturation: 1, value: 1 }) }}
        {...area((x, y) => ({ ...hsv, saturation: x, value: 1 - y }))}
      >
        <i style={{ left: `${hsv.saturation * 100}%`, top: `${(1 - hsv.value) * 100}%` }} />
      </div>
      <div className="editor-color-hues" {...area((x) => ({ ...hsv, hue: Math.min(359.9, x * 360) }))}>
        <i style={{ left: `${(hsv.hue / 360) * 100}%` }} />
      </div>
      <TextInput
        key={value}
        aria-label="颜色值"
        defaultValue={value}
        onFocus={(event) => event.currentTarget.select()}
        onBlur={(event) => {
          // Enter only blurs the field, so typed text is taken in this one place. Text that is no
          // colour, or the same colour, puts the old value back by hand, because the field is
          // uncontrolled and its `key` renews it only when `value` changes.
          const color = typedColor(event.currentTarget.value)
          if (color && color !== value) onChange(color)
          else event.currentTarget.value = value
        }}
        onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
      />
      <div className="editor-color-swatches">
        {SWATCHES.map((color) => (
          <button
            key={color}
            type="button"
            aria-label={color}
            title={color}
            style={{ background: color }}
            onClick={() => onChange(color)}
          />
        ))}
      </div>
    </>
  )
}
