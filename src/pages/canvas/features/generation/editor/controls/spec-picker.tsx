/*
 * Lays out the choice of specification and aspect ratio as two sections of toggle buttons. The
 * section title doubles as a switch: with the candidate title the ratios come first, a note on the
 * number of images is added and extra parameters may follow. Selection is held by the caller, and
 * each button passes its value back. The section wrapper and ratio mark are exported for use
 * elsewhere.
 */
import type { ReactNode } from 'react'
import { parseAspectRatio } from '#shared/canvas/nodes/aspect-ratio.ts'
import type { SelectionOption } from '#shared/generation/selection/options.ts'
import { classNames } from '#pages/ui/class-names.ts'
import './settings.css'

/**
 * Compared by value in the picker, so passing this title selects the candidate layout.
 */
export const CANDIDATE_SPEC_TITLE = '清晰度'
/**
 * Longer side of a ratio mark, in pixels.
 */
const MARK_SIDE = 14
const MOST_RATIOS_IN_ROW = 6

export interface GenerationSpecPickerProps {
  readonly specOptions: readonly SelectionOption[]
  readonly aspectOptions: readonly SelectionOption[]
  readonly specId: string
  readonly aspectRatio: string
  readonly onSpecSelect: (specId: string) => void
  readonly onAspectSelect: (aspectRatio: string) => void
  /**
   * Rendered in the candidate layout alone; with another title it is ignored.
   */
  readonly parameters?: ReactNode
  readonly specTitle?: string
}

/**
 * Without a label no heading element is rendered, so the children stand alone.
 */
export function SettingsSection({
  label,
  className,
  children,
}: {
  readonly label?: string
  readonly className?: string
  readonly children: ReactNode
}) {
  return (
    <div className={classNames('canvas-v3-generation-spec-section', className)}>
      {label && <span className="canvas-v3-generation-section-label">{label}</span>}
      {children}
    </div>
  )
}

/**
 * Draws a small box in the proportions of the ratio.
 */
export function RatioMark({ ratio }: { readonly ratio: string }) {
  const value = parseAspectRatio(ratio)
  // The longer side keeps 14 px and the other shrinks: a value of 2 gives 14 by 7, a value of 0.5
  // gives 7 by 14. A ratio that does not parse gets no size and is flagged with `data-open` for
  // the styles.
  const size = value ? { width: MARK_SIDE * Math.min(1, value), height: MARK_SIDE / Math.max(1, value) } : undefined
  return (
    <span className="canvas-v3-generation-ratio-mark" data-ratio={ratio} data-open={value ? undefined : ''}>
      <i style={size} />
    </span>
  )
}

export function GenerationSpecPicker({ specTitle = '规格', parameters, ...props }: GenerationSpecPickerProps) {
  const makesCandidates = specTitle === CANDIDATE_SPEC_TITLE
  const ratioCount = props.aspectOptions.length
  // Works out the rows first and then spreads the buttons evenly: 7 ratios need 2 rows and so get
  // 4 columns, rather than 6 with a single button left over. Six still fit in one row.
  const ratioColumns = Math.ceil(ratioCount / Math.ceil(ratioCount / MOST_RATIOS_IN_ROW))
  // The meta text, where present, is added to the accessible name and shown as the tooltip.
  const specs = (
    <SettingsSection label={specTitle}>
      <div className="canvas-v3-generation-resolution-grid">
        {props.specOptions.map(({ value, label, meta, disabled }) => (
          <button
            key={value}
            type="button"
            className="canvas-v3-generation-resolution-option"
            aria-pressed={value === props.specId}
            aria-label={meta ? `${label}，${meta}` : label}
            title={meta || label}
            disabled={disabled}
            onClick={() => props.onSpecSelect(value)}
          >
            {label}
          </button>
        ))}
      </div>
      {makesCandidates && <small className="canvas-v3-image-output-note">每次生成一组，包含 4 张候选</small>}
    </SettingsSection>
  )
  const ratios = (
    <SettingsSection label="比例">
      <div className="canvas-v3-generation-ratio-grid" style={{ gridTemplateColumns: `repeat(${ratioColumns}, 1fr)` }}>
        {props.aspectOptions.map(({ value, label, meta, disabled }) => (
          <button
            key={value}
            type="button"
            className="canvas-v3-generation-ratio-option"
            aria-pressed={value === props.aspectRatio}
            title={meta}
            disabled={disabled}
            onClick={() => props.onAspectSelect(value)}
          >
            <RatioMark ratio={value} />
            {label}
          </button>
        ))}
      </div>
    </SettingsSection>
  )
  // Both sections are built beforehand, so that just their order depends on the layout.
  return (
    <>
      {makesCandidates ? ratios : specs}
      {makesCandidates ? specs : ratios}
      {makesCandidates && parameters && (
        <SettingsSection className="canvas-v3-generation-parameters-section">{parameters}</SettingsSection>
      )}
    </>
  )
}
