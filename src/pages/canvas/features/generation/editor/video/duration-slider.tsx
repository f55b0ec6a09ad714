/*
 * Shows duration options as a range input whose value is an index into the list, and reports the
 * chosen option's value. While the pointer is down, the position lives in draggedIndex and only
 * the display follows it. Without a drag the position is derived from the selected prop, so after
 * a key press the thumb moves only once the parent passes the new value back.
 */
import { useState, type CSSProperties } from 'react'
import type { SelectionOption } from '#shared/generation/selection/options.ts'
import { clamp } from '#shared/kit/values.ts'
import './video-editor.css'

export interface VideoDurationSliderProps {
  readonly options: readonly SelectionOption[]
  readonly selected: string
  readonly onSelect: (durationId: string) => void
}

/** A drag selects once, at its end; a key selects at every step. */
export function VideoDurationSlider({ options, selected, onSelect }: VideoDurationSliderProps) {
  const [draggedIndex, setDraggedIndex] = useState<number | null>(null)
  const lastIndex = Math.max(0, options.length - 1)
  // A value that is not in the list gives -1, which is raised to the first option. The comparison
  // in commit uses the value itself, so releasing there still selects the first option.
  const selectedIndex = Math.max(
    0,
    options.findIndex(({ value }) => value === selected),
  )
  const index = draggedIndex ?? selectedIndex
  // With five options, index 1 gives 25%. A single option would divide zero by zero, hence the
  // fixed 0.
  const progress = `${lastIndex === 0 ? 0 : (index / lastIndex) * 100}%`

  function commit(at: number) {
    const value = options[at]?.value
    // An empty list has no value at index 0, and the option that is already selected is not
    // reported again.
    if (value !== undefined && value !== selected) onSelect(value)
  }

  function endDrag() {
    if (draggedIndex !== null) commit(draggedIndex)
    // Cleared so that a blur after the release finds no drag and commits nothing a second time.
    setDraggedIndex(null)
  }

  return (
    <div
      className="canvas-v3-video-duration-slider"
      style={{ '--canvas-v3-video-duration-progress': progress } as CSSProperties}
    >
      <div className="canvas-v3-video-duration-readout settings-row">
        <span className="canvas-v3-video-duration-name">时长</span>
        <span className="canvas-v3-video-duration-current" aria-hidden>
          {options[index]?.label}
        </span>
      </div>
      <input
        type="range"
        className="canvas-v3-video-duration-range settings-slider"
        min={0}
        max={lastIndex}
        step={1}
        value={index}
        disabled={lastIndex === 0}
        aria-label="视频时长"
        aria-valuemin={0}
        aria-valuemax={lastIndex}
        aria-valuenow={index}
        aria-valuetext={options[index]?.label}
        onChange={({ target }) => {
          // An unreadable number becomes 0, and the result stays within the list.
          const moved = clamp(Math.round(Number(target.value)) || 0, 0, lastIndex)
          if (draggedIndex === null) commit(moved)
          else setDraggedIndex(moved)
        }}
        onPointerDown={() => setDraggedIndex(selectedIndex)}
        onPointerUp={endDrag}
        onPointerCancel={endDrag}
        onBlur={endDrag}
      />
      <div className="canvas-v3-video-duration-scale" aria-hidden>
        <span>{options[0]?.label}</span>
        <span>{options.at(-1)?.label}</span>
      </div>
    </div>
  )
}
