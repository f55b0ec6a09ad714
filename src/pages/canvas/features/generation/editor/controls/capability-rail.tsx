/*
 * Shows a row of toggle buttons with a marker under the selected one. React renders the buttons;
 * the marker is then placed by writing CSS variables straight to its element after layout, and
 * again whenever sizes change. The caller owns the selection, and the marker follows what
 * `aria-pressed` says in the DOM.
 */
import { useLayoutEffect, useRef } from 'react'
import { IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import './controls.css'

export interface CapabilityOption {
  readonly value: string
  readonly label: string
  readonly selected: boolean
  readonly disabledReason?: string
  readonly summary?: string
}

export interface CapabilityRailProps {
  readonly active: boolean
  readonly label: string
  readonly options: readonly CapabilityOption[]
  readonly onSelect: (option: CapabilityOption) => void
}

const INDICATOR = '--canvas-v3-production-capability-indicator'

/**
 * Returns the cleanup that stops observing, or undefined when no option is selected and the marker
 * is hidden.
 */
function followSelected(rail: HTMLElement, indicator: HTMLElement) {
  const selected = rail.querySelector<HTMLElement>('[aria-pressed="true"]')
  if (!selected) {
    indicator.removeAttribute('data-visible')
    return undefined
  }
  const place = () => {
    // The marker is inset by 11 px on each side but never narrower than 18 px: an option 60 px
    // wide gets 38, one 30 px wide gets 18 rather than 8.
    indicator.style.setProperty(`${INDICATOR}-x`, `${selected.offsetLeft + 11}px`)
    indicator.style.setProperty(`${INDICATOR}-width`, `${Math.max(18, selected.offsetWidth - 22)}px`)
    indicator.dataset.visible = 'true'
  }
  const sizes = new ResizeObserver(place)
  // The rail is observed as well as the option, because a change of its width can shift an option
  // that keeps its own size.
  sizes.observe(rail)
  sizes.observe(selected)
  place()
  return () => sizes.disconnect()
}

export function ProductionCapabilityRail({ active, label, options, onSelect }: CapabilityRailProps) {
  const indicator = useRef<HTMLElement>(null)
  // Stands in for the options array as the effect's dependency, since a caller may build a new
  // array on each render. A changed label or selection alters the string and makes the effect look
  // up the selected button afresh.
  const layout = options.map((option) => `${option.label}:${option.selected}`).join()
  useLayoutEffect(
    () => (indicator.current ? followSelected(indicator.current.parentElement!, indicator.current) : undefined),
    [layout],
  )
  if (options.length === 0) return null
  return (
    <div className="canvas-v3-production-capability-rail" role="toolbar" aria-label={label} {...IGNORE_CANVAS_GESTURE}>
      {options.map((option) => {
        // The reason for being disabled takes precedence over the summary, in the tooltip and in
        // the accessible name.
        const note = option.disabledReason || option.summary
        return (
          <button
            key={option.value}
            type="button"
            className="canvas-v3-production-capability-option"
            aria-pressed={option.selected}
            aria-label={note ? `${option.label}：${note}` : option.label}
            title={note || option.label}
            disabled={!active || Boolean(option.disabledReason)}
            onClick={() => onSelect(option)}
          >
            {option.label}
          </button>
        )
      })}
      <i ref={indicator} className="canvas-v3-production-capability-indicator" />
    </div>
  )
}
