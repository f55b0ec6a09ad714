/*
 * Draws the tone curve of one channel over its histogram and lets its points be added, moved and
 * pulled off. A press takes hold of a near point or makes a new one, and keeps the list of points
 * as it was then. Each move reckons from that kept list and only shows the outcome; the release
 * settles it. Keys settle each step at once. Points run from 0 to 1 with y upwards, and stay
 * sorted by x at least one value of 255 apart, on which finding neighbours and inserting rely.
 */
import { type KeyboardEvent, type PointerEvent, useRef, useState } from 'react'
import { MAX_POINTS } from '#shared/extensions/editor/parameters/tone.ts'
import type { ChannelName, Point } from '#shared/extensions/editor/parameters/types.ts'
import { curveThrough } from '#shared/extensions/editor/pixels/tones/tables.ts'
import { clamp } from '#shared/kit/values.ts'
import { Button } from '../../../ui/button.tsx'
import { ChannelChoice } from './channel-choice.tsx'
import { type FieldsProps, isSame } from './fields.ts'
import { HistogramView } from './histogram-view.tsx'
import { STRAIGHT } from './kinds.ts'

/**
 * In pixels on the screen: a press this near to a point takes it instead of adding one.
 */
const REACH = 10
/** So far outside the square a point is pulled off. */
const PULLED = 24
/** Two points never stand above each other. */
const GAP = 1 / 255
/**
 * Upwards is positive as on the curve, not as on the screen.
 */
const STEPS: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: 1 },
  ArrowDown: { x: 0, y: -1 },
}

/** The first and the last point stay at the edges. */
function withPoint(points: readonly Point[], index: number, { x, y }: Point): readonly Point[] {
  // Before the first and after the last point this gives undefined, which marks the ends.
  const [before, after] = [points[index - 1], points[index + 1]]
  // Keeps the order: between neighbours at 0.2 and 0.4, a pointer at 0.5 leaves the point at 0.4 -
  // 1/255, about 0.396. The ends move up and down only.
  const across = !before ? 0 : !after ? 1 : clamp(x, before.x + GAP, after.x - GAP)
  return points.with(index, { x: across, y: clamp(y, 0, 1) })
}

/** Null when there is no room for another one. */
function withNewPoint(points: readonly Point[], { x }: Point): { points: readonly Point[]; index: number } | null {
  // The first point to the right of x, whose place the new one takes. It is 0 left of the first
  // point and -1 at or beyond the last, and neither has room.
  const index = points.findIndex((point) => point.x > x)
  if (index <= 0 || points.length >= MAX_POINTS) return null
  // Too close to a neighbour, the new point would break the gap that `withPoint` relies on.
  if (x < points[index - 1]!.x + GAP || x > points[index]!.x - GAP) return null
  // Put on the present curve first; `follow` brings it to the pointer's height in the same press.
  return { points: points.toSpliced(index, 0, { x, y: curveThrough(points)(x) }), index }
}

const isInner = (points: readonly Point[], index: number): boolean => index > 0 && index < points.length - 1

/**
 * 128 samples joined by straight lines in a square of 100. The height is turned over because y
 * grows downwards in SVG: an output of 0.25 is drawn at 75.
 */
function lineOf(points: readonly Point[]): string {
  const curve = curveThrough(points)
  const line = Array.from({ length: 128 }, (_, step) => `${(step / 127) * 100} ${(1 - curve(step / 127)) * 100}`)
  return `M${line.join('L')}`
}

/**
 * The points at the time of the press, a new one included, and which of them is held. The index
 * fits this list and not necessarily the settled one.
 */
interface Held {
  readonly index: number
  readonly points: readonly Point[]
}

export function CurveFields({ parameters, shown, histogram, show, change }: FieldsProps<'curves'>) {
  const [channel, setChannel] = useState<ChannelName>('rgb')
  // A ref, because the next pointer event has to see it at once and nothing drawn depends on it.
  const held = useRef<Held | null>(null)
  const [settled, points] = [parameters[channel], shown[channel]]

  // Replaces the points of the chosen channel and keeps the settled ones of the others.
  const set = (next: readonly Point[], isDone: boolean) => (isDone ? change : show)({ ...parameters, [channel]: next })

  function placeOf({ clientX, clientY, currentTarget }: PointerEvent<HTMLElement>): Point & { isOutside: boolean } {
    const { left, top, width, height, right, bottom } = currentTarget.getBoundingClientRect()
    // Judged by the bare position, as the place returned below is already held within the square.
    const isOutside =
      clientX < left - PULLED || clientX > right + PULLED || clientY < top - PULLED || clientY > bottom + PULLED
    return { x: clamp((clientX - left) / width, 0, 1), y: clamp(1 - (clientY - top) / height, 0, 1), isOutside }
  }

  function press(event: PointerEvent<HTMLElement>): void {
    if (event.button !== 0) return
    const place = placeOf(event)
    const { width, height } = event.currentTarget.getBoundingClientRect()
    // In pixels and not in shares, so the reach is a circle on the screen even if the box is not
    // square.
    const distances = settled.map(({ x, y }) => Math.hypot((x - place.x) * width, (y - place.y) * height))
    const nearest = distances.indexOf(Math.min(...distances))
    const grip = distances[nearest]! <= REACH ? { points: settled, index: nearest } : withNewPoint(settled, place)
    if (!grip) return
    // Moves outside the box keep arriving, without which a point could not be pulled off.
    event.currentTarget.setPointerCapture(event.pointerId)
    held.current = grip
    follow(event)
  }

  /** What the held point makes of the curve; away from the square it is gone. */
  function follow(event: PointerEvent<HTMLElement>, isDone = false): void {
    if (!held.current) return
    const { index, points: own } = held.current
    const { isOutside, ...place } = placeOf(event)
    // Reckons from the kept list each time, so a point that was pulled off comes back when the
    // pointer returns. The first and last are not removed but held at the edge.
    set(isOutside && isInner(own, index) ? own.toSpliced(index, 1) : withPoint(own, index, place), isDone)
  }

  function pressKey(event: KeyboardEvent, index: number): void {
    const step = STEPS[event.key]
    const { x, y } = settled[index]!
    // One value of 255, or ten with Shift.
    const size = (event.shiftKey ? 10 : 1) / 255
    if (step) set(withPoint(settled, index, { x: x + step.x * size, y: y + step.y * size }), true)
    else if (isInner(settled, index) && (event.key === 'Delete' || event.key === 'Backspace')) {
      set(settled.toSpliced(index, 1), true)
    } else return
    // Reached only by keys that did something here; others go on to the page and the editor's
    // shortcuts.
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <>
      <ChannelChoice value={channel} onChange={setChannel} />
      <div
        role="group"
        aria-label="曲线"
        className="editor-curve"
        data-channel={channel}
        onPointerDown={press}
        onPointerMove={(event) => follow(event)}
        onPointerUp={(event) => {
          // Must come before the hold is released, since `follow` does nothing without one.
          follow(event, true)
          held.current = null
        }}
        onPointerCancel={() => {
          // The move was broken off, so the settled points are shown again and nothing is changed.
          if (held.current) set(settled, false)
          held.current = null
        }}
      >
        <HistogramView histogram={histogram} channel={channel} />
        <svg viewBox="0 0 100 100" preserveAspectRatio="none">
          <path d="M25 0V100M50 0V100M75 0V100M0 25H100M0 50H100M0 75H100M0 100L100 0" />
          <path className="editor-curve-line" d={lineOf(points)} />
        </svg>
        {points.map(({ x, y }, index) => (
          <button
            key={index}
            type="button"
            aria-label={`第${index + 1}点：输入${Math.round(x * 255)}，输出${Math.round(y * 255)}`}
            style={{ left: `${x * 100}%`, top: `${(1 - y) * 100}%` }}
            onKeyDown={(event) => pressKey(event, index)}
          />
        ))}
      </div>
      <div className="editor-row">
        <Button size="small" disabled={isSame(settled, STRAIGHT)} onClick={() => set(STRAIGHT, true)}>
          复原此通道
        </Button>
        <p className="editor-hint">点击添加点，拖出方框删除。</p>
      </div>
    </>
  )
}
