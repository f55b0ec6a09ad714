/*
 * Edits the colours that a gradient map lays over the tones, from dark on the left to light on the
 * right. The track reports which stop is chosen, moved, added or removed, and the colour field
 * below it works on the chosen one. Moves and colour input are first shown and then settled, both
 * reckoned from the settled stops, while the track and the band draw the shown ones. Stops stay
 * sorted by position with a small gap, and the first and last are neither moved nor removed, so
 * every place between them has a neighbour on both sides.
 */
import { useState } from 'react'
import { MAX_POINTS } from '#shared/extensions/editor/parameters/tone.ts'
import type { GradientStop } from '#shared/extensions/editor/parameters/types.ts'
import { rgbaOf } from '#shared/extensions/editor/pixels/colors.ts'
import { clamp } from '#shared/kit/values.ts'
import { Button } from '../../../ui/button.tsx'
import { hexColor } from '../../controls/colors.ts'
import type { FieldsProps } from './fields.ts'
import { MarkerTrack } from './marker-track.tsx'
import { TintField } from './tint-field.tsx'

/**
 * The least distance of two stops; it also keeps `colorAt` from dividing by zero.
 */
const GAP = 1 / 255

/** The first and the last stop stay at the ends. */
function withPlace(stops: readonly GradientStop[], index: number, to: number): readonly GradientStop[] {
  // An end lacks one neighbour, and the stops come back unchanged.
  const [before, after] = [stops[index - 1], stops[index + 1]]
  if (!before || !after) return stops
  return stops.with(index, { ...stops[index]!, position: clamp(to, before.position + GAP, after.position - GAP) })
}

/**
 * Mixes the neighbours by distance: at 0.3 between stops at 0.2 and 0.6 the part is 0.25, so red
 * going from 0 to 200 gives 50. `at` must lie between the first and last stop, which `add` checks
 * before calling.
 */
function colorAt(stops: readonly GradientStop[], at: number): string {
  const next = stops.findIndex(({ position }) => position > at)
  const [from, to] = [stops[next - 1]!, stops[next]!]
  const part = (at - from.position) / (to.position - from.position)
  const [left, right] = [rgbaOf(from.color), rgbaOf(to.color)]
  const mixed = left.map((value, channel) => value + (right[channel]! - value) * part)
  return hexColor(mixed[0]!, mixed[1]!, mixed[2]!)
}

export function GradientFields({ parameters, shown, show, change }: FieldsProps<'gradientMap'>) {
  const [choice, setChoice] = useState(0)
  const { stops } = parameters
  // The choice may point past the end once stops are gone: with 2 chosen and two stops left, this
  // gives 1.
  const chosen = Math.min(choice, stops.length - 1)
  const stop = stops[chosen]!
  const colors = shown.stops.map(({ position, color }) => `${color} ${position * 100}%`)

  const set = (next: readonly GradientStop[], isDone: boolean) => (isDone ? change : show)({ stops: next })
  // An end cannot go. Showing the settled values instead takes back what a move had left on the
  // stage.
  const remove = (index: number) => {
    if (index > 0 && index < stops.length - 1) change({ stops: stops.toSpliced(index, 1) })
    else show(parameters)
  }

  // Answers the place of the new stop, or null when the ends, the limit or the gap leave no room.
  // The stop gets the colour already seen there and is settled at once.
  function add(at: number): number | null {
    const index = stops.findIndex(({ position }) => position > at)
    if (index <= 0 || stops.length >= MAX_POINTS) return null
    if (at < stops[index - 1]!.position + GAP || at > stops[index]!.position - GAP) return null
    change({ stops: stops.toSpliced(index, 0, { position: at, color: colorAt(stops, at) }) })
    return index
  }

  // Turning round swaps the colours and leaves the positions: red, green, blue at 0, 0.3, 1 become
  // blue, green, red at the same places.
  return (
    <>
      <MarkerTrack
        label="渐变"
        markers={shown.stops.map(({ position, color }, index) => ({
          label: `第${index + 1}个颜色`,
          at: position,
          color: color.slice(0, 7),
        }))}
        chosen={chosen}
        onChoose={setChoice}
        onMove={(index, to, isDone) => set(withPlace(stops, index, to), isDone)}
        onAdd={add}
        onRemove={remove}
      >
        <i className="editor-gradient" style={{ backgroundImage: `linear-gradient(to right, ${colors.join()})` }} />
      </MarkerTrack>
      <TintField
        label="颜色"
        value={stop.color}
        onInput={(color) => set(stops.with(chosen, { ...stop, color }), false)}
        onChange={(color) => set(stops.with(chosen, { ...stop, color }), true)}
      />
      <div className="editor-row">
        <Button
          size="small"
          onClick={() =>
            change({
              stops: stops.map(({ position }, index) => ({ position, color: stops[stops.length - 1 - index]!.color })),
            })
          }
        >
          颠倒颜色
        </Button>
        <Button size="small" disabled={chosen === 0 || chosen === stops.length - 1} onClick={() => remove(chosen)}>
          删除颜色
        </Button>
      </div>
      <p className="editor-hint">左边是暗部的颜色，右边是亮部的。点击色带添加颜色。</p>
    </>
  )
}
