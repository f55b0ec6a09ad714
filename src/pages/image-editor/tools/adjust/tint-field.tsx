/*
 * Edits a colour in two parts, its six hex digits and its opacity, and joins them into one string
 * for each report. Changing one part keeps the other.
 */
import { Slider } from '../../controls/slider.tsx'
import { ColorField } from '../../controls/color-field.tsx'

interface TintFieldProps {
  readonly label: string
  /** #rrggbb or #rrggbbaa */
  readonly value: string
  readonly onInput: (color: string) => void
  readonly onChange: (color: string) => void
}

/**
 * Seven characters are # and six digits, which means fully opaque. Anything longer carries the
 * alpha byte from the eighth character on.
 */
const alphaOf = (color: string): number => (color.length > 7 ? Number.parseInt(color.slice(7), 16) / 255 : 1)

/**
 * Half opacity gives byte 128 and the ending 80, while 1 % gives 3, padded to 03. Full opacity is
 * written without an ending.
 */
function withAlpha(color: string, alpha: number): string {
  const byte = Math.round(alpha * 255)
  return color.slice(0, 7) + (byte === 255 ? '' : byte.toString(16).padStart(2, '0'))
}

/** A colour that may let through what lies under it. */
export function TintField({ label, value, onInput, onChange }: TintFieldProps) {
  const alpha = alphaOf(value)
  return (
    <div className="editor-tint">
      <ColorField
        label={label}
        value={value.slice(0, 7).toLowerCase()}
        onInput={(color) => onInput(withAlpha(color, alpha))}
        onChange={(color) => onChange(withAlpha(color, alpha))}
      />
      <Slider
        label="不透明度"
        value={Math.round(alpha * 100)}
        min={0}
        max={100}
        unit="%"
        onInput={(part) => onInput(withAlpha(value, part / 100))}
        onChange={(part) => onChange(withAlpha(value, part / 100))}
      />
    </div>
  )
}
