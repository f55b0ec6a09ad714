// Pictures of two inks: cut at one brightness, or as the dots, lines and squares of a printer's screen.

import type { ToneParameters } from '../../parameters/types.ts'
import { lightOf, type Rgba, rgbaOf } from '../colors.ts'
import type { PixelPass, Pixels } from '../loop.ts'
import { blurPasses, cellsOf, emptyPlane, magnifierOf, reducedSize } from '../planes.ts'
import { eachRow } from '../rows.ts'

export function threshold(source: Pixels, output: Pixels, parameters: ToneParameters['threshold']): PixelPass[] {
  const { data, width, height } = source
  const out = output.data
  const { level, keepAlpha } = parameters
  const [ink, paper] = [rgbaOf(parameters.ink), rgbaOf(parameters.paper)]
  const pass = eachRow(height, (y) => {
    for (let at = y * width * 4, end = at + width * 4; at < end; at += 4) {
      const alpha = data[at + 3]!
      const light = lightOf(data[at]!, data[at + 1]!, data[at + 2]!)
      // Without its transparency the layer lies on white.
      const seen = keepAlpha ? light : 255 + ((light - 255) * alpha) / 255
      const color = seen + 0.001 >= level ? paper : ink
      out[at] = color[0]
      out[at + 1] = color[1]
      out[at + 2] = color[2]
      out[at + 3] = keepAlpha ? (color[3] * alpha) / 255 + 0.5 : color[3]
    }
  })
  return [pass]
}

type Screen = ToneParameters['halftone']
type Shape = Screen['shape']

/** The share of a cell that a mark of this radius covers, in cells. Large dots run into those of the next cells. */
function shareOf(shape: Shape, radius: number): number {
  if (radius <= 0) return 0
  if (shape === 'line') return Math.min(1, 2 * radius)
  if (shape === 'square') return Math.min(1, 4 * radius * radius)
  const circle = Math.PI * radius * radius
  if (radius <= 0.5) return circle
  if (radius >= Math.SQRT1_2) return 1
  return circle - 4 * (radius * radius * Math.acos(0.5 / radius) - 0.5 * Math.sqrt(radius * radius - 0.25))
}

const TONES = 1024
const SAMPLES = 16

/**
 * By tone, the place (in pixels from the middle of a cell) where its marks are half as dark as ink. They fade over one
 * pixel there, so a mark smaller than that, or a gap, is faint rather than gone.
 */
function edgesOf(shape: Shape, size: number): Float32Array {
  const edges = new Float32Array(TONES + 1)
  const farthest = size * Math.SQRT1_2 + 0.5
  let tone = 1
  let before = 0
  for (let step = 1; step <= TONES; step++) {
    const edge = -0.5 + ((farthest + 0.5) * step) / TONES
    let ink = 0
    for (let sample = 0; sample < SAMPLES; sample++) {
      ink += shareOf(shape, (edge + (sample + 0.5) / SAMPLES - 0.5) / size) / SAMPLES
    }
    for (; tone < TONES && tone / TONES <= ink; tone++) {
      const rest = (ink - tone / TONES) / (ink - before)
      edges[tone] = edge - (rest * (farthest + 0.5)) / TONES
    }
    before = ink
  }
  edges[0] = -0.5
  edges.fill(farthest, tone)
  return edges
}

/** Prints a tone, the share of ink at each pixel, where the source is. Edges of the marks are a pixel soft. */
function printing(
  { data, width, height }: Pixels,
  output: Pixels,
  { size, angle, shape, ink, paper }: Screen,
  toneRow: (y: number, into: Float32Array) => void,
): PixelPass {
  const out = output.data
  const edges = edgesOf(shape, size)
  const colors = mixtures(rgbaOf(ink), rgbaOf(paper))
  const turn = (angle * Math.PI) / 180
  const [along, across] = [Math.cos(turn) / size, Math.sin(turn) / size]
  const tones = new Float32Array(width)
  return eachRow(height, (y) => {
    toneRow(y, tones)
    for (let x = 0, at = y * width * 4; x < width; x++, at += 4) {
      const alpha = data[at + 3]!
      if (alpha === 0) continue
      let u = (x + 0.5) * along + (y + 0.5) * across
      let v = (y + 0.5) * along - (x + 0.5) * across
      u = Math.abs(u - Math.floor(u) - 0.5)
      v = Math.abs(v - Math.floor(v) - 0.5)
      const distance = (shape === 'round' ? Math.sqrt(u * u + v * v) : shape === 'line' || v > u ? v : u) * size
      const inside = edges[(tones[x]! * TONES + 0.5) | 0]! - distance + 0.5
      const share = inside < 0 ? 0 : inside > 1 ? 1 : inside
      const from = ((share * 255 + 0.5) | 0) * 4
      out[at] = colors[from]!
      out[at + 1] = colors[from + 1]!
      out[at + 2] = colors[from + 2]!
      out[at + 3] = (colors[from + 3]! * alpha) / 255 + 0.5
    }
  })
}

/** The colours between paper and ink, for a share of ink from 0 to 255. */
function mixtures(ink: Rgba, paper: Rgba): Uint8Array {
  const colors = new Uint8Array(1024)
  for (let share = 0; share < 256; share++) {
    const [ofInk, ofPaper] = [share * ink[3], (255 - share) * paper[3]]
    const total = ofInk + ofPaper
    for (let channel = 0; channel < 3; channel++) {
      colors[share * 4 + channel] = total === 0 ? 0 : (ink[channel]! * ofInk + paper[channel]! * ofPaper) / total + 0.5
    }
    colors[share * 4 + 3] = total / 255 + 0.5
  }
  return colors
}

/** The tone is taken from a copy as coarse as the screen: that makes the marks whole. */
export function halftone(source: Pixels, output: Pixels, parameters: Screen): PixelPass[] {
  const { data, width, height } = source
  const factor = Math.max(1, Math.round(parameters.size / 4))
  const size = reducedSize(source, factor)
  const [lights, weights] = [emptyPlane(size), emptyPlane(size)]
  const magnifier = magnifierOf(source, size, factor)
  const cells = cellsOf(width, factor)
  const counts = new Float32Array(width)
  const collect = eachRow(size.height, (row) => {
    for (let y = row * factor; y < Math.min(height, (row + 1) * factor); y++) {
      for (let x = 0, at = y * width * 4; x < width; x++, at += 4) {
        const cell = row * size.width + cells[x]!
        lights.data[cell]! += lightOf(data[at]!, data[at + 1]!, data[at + 2]!) * data[at + 3]!
        weights.data[cell]! += data[at + 3]!
      }
    }
  })
  const print = printing(source, output, parameters, (y, tones) => {
    magnifier.row(lights, y, tones)
    magnifier.row(weights, y, counts)
    for (let x = 0; x < width; x++) {
      const light = tones[x]! / Math.max(1, counts[x]!) / 255
      tones[x] = light >= 1 ? 0 : 1 - light
    }
  })
  return [collect, ...blurPasses([lights, weights], [1], 'same'), print]
}

/** A screen that grows from one tone to another across a box of the given size, whatever the picture shows. */
export function toneGradient(source: Pixels, output: Pixels, parameters: ToneParameters['toneGradient']): PixelPass[] {
  const { start, end, direction, width, height } = parameters
  const turn = (direction * Math.PI) / 180
  const [right, down] = [Math.cos(turn), Math.sin(turn)]
  const length = Math.abs(width * right) + Math.abs(height * down)
  const print = printing(source, output, parameters, (y, tones) => {
    for (let x = 0; x < tones.length; x++) {
      const place = ((x + 0.5 - width / 2) * right + (y + 0.5 - height / 2) * down) / length + 0.5
      tones[x] = start + (end - start) * Math.min(1, Math.max(0, place))
    }
  })
  return [print]
}
