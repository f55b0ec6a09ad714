/*
 * Lets markers be dragged along a line, by pointer or by arrow keys, and reports the new positions
 * without storing them. A press picks a marker, or asks the owner for a new one, and remembers its
 * index in a ref; moves report that index as unfinished, and letting go reports it as done or
 * removes it. The owner must pass the changed markers back in for them to be seen moving.
 */
import { type KeyboardEvent, type PointerEvent, type ReactNode, useRef } from 'react'
import { clamp } from '#shared/kit/values.ts'

export interface Marker {
  readonly label: string
  /** From 0 to 1. */
  readonly at: number
  readonly color: string
}

export interface MarkerTrackProps {
  readonly label: string
  readonly markers: readonly Marker[]
  readonly chosen?: number
  readonly onChoose?: (index: number) => void
  /** `isDone` once the marker is let go. */
  readonly onMove: (index: number, to: number, isDone: boolean) => void
  /** A press beside the markers. Answers the number of the new one, or null. */
  readonly onAdd?: (at: number) => number | null
  readonly onRemove?: (index: number) => void
  readonly children?: ReactNode
}

const REACH = 9
/** So far below the track a marker is pulled off. */
const PULLED = 34
/**
 * The direction of each arrow key. Any other key finds nothing here and goes on to the test for
 * removal.
 */
const STEPS: Readonly<Record<string, number>> = { ArrowLeft: -1, ArrowDown: -1, ArrowRight: 1, ArrowUp: 1 }

/** Markers that are moved along a line. */
export function MarkerTrack(props: MarkerTrackProps) {
  const { label, markers, chosen, onChoose, onMove, onAdd, onRemove, children } = props
  const held = useRef<number | null>(null)

  // The listeners sit on the track, so currentTarget is the track itself even when the press lands
  // on a marker button.
  const placeOf = ({ clientX, currentTarget }: PointerEvent<HTMLElement>): number => {
    const { left, width } = currentTarget.getBoundingClientRect()
    return clamp((clientX - left) / width, 0, 1)
  }
  const isPulledOff = ({ clientY, currentTarget }: PointerEvent<HTMLElement>): boolean =>
    onRemove !== undefined && clientY > currentTarget.getBoundingClientRect().bottom + PULLED

  function press(event: PointerEvent<HTMLElement>): void {
    if (event.button !== 0) return
    const place = placeOf(event)
    const { width } = event.currentTarget.getBoundingClientRect()
    // Distances are turned into screen pixels so that REACH means the same on a narrow and on a
    // wide track. Of markers at an equal distance the first in the list is taken.
    const distances = markers.map(({ at }) => Math.abs(at - place) * width)
    const nearest = distances.indexOf(Math.min(...distances))
    // Without onAdd, a press anywhere takes the nearest marker. With it, a press more than 9
    // pixels from the nearest one asks for a new marker, and null ends the press.
    const index = !onAdd || distances[nearest]! <= REACH ? nearest : onAdd(place)
    if (index === null) return
    // With the pointer captured, moves still arrive here after it has left the track, which
    // pulling a marker off depends on.
    event.currentTarget.setPointerCapture(event.pointerId)
    held.current = index
    onChoose?.(index)
  }

  function release(event: PointerEvent<HTMLElement>): void {
    const index = held.current
    held.current = null
    if (index === null) return
    if (isPulledOff(event)) onRemove!(index)
    else onMove(index, placeOf(event), true)
  }

  function pressKey(event: KeyboardEvent, index: number): void {
    const step = STEPS[event.key]
    // One step is 1/255, or ten with Shift: from 0.5, Shift and the right arrow lead to about
    // 0.539. Each key press counts as a finished move.
    if (step) onMove(index, clamp(markers[index]!.at + (step * (event.shiftKey ? 10 : 1)) / 255, 0, 1), true)
    else if (onRemove && (event.key === 'Delete' || event.key === 'Backspace')) onRemove(index)
    else return
    // Only keys that were used get this far, so Tab and the rest keep their normal effect. A used
    // key does not reach handlers further out.
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div
      role="group"
      aria-label={label}
      className="editor-markers"
      onPointerDown={press}
      onPointerMove={(event) => held.current !== null && onMove(held.current, placeOf(event), false)}
      onPointerUp={release}
      onPointerCancel={release}
    >
      {children}
      {markers.map(({ label: name, at, color }, index) => (
        <button
          key={index}
          type="button"
          role="slider"
          aria-label={name}
          aria-valuenow={Math.round(at * 255)}
          aria-valuemin={0}
          aria-valuemax={255}
          data-current={index === chosen || undefined}
          style={{ left: `${at * 100}%`, '--marker': color } as object}
          onFocus={() => onChoose?.(index)}
          onKeyDown={(event) => pressKey(event, index)}
        />
      ))}
    </div>
  )
}
