// Drawings on photographed paper: straightened, freed from shadows and stains, or taken off the paper.

import type { Projection } from '../jobs.ts'
import type { SketchParameters } from '../parameters/types.ts'
import { lightOf, rgbaOf } from './colors.ts'
import type { PixelLoop, Pixels } from './loop.ts'
import { smooth, toByte } from './numbers.ts'
import { blurPasses, emptyPlane, extremePasses, magnifierOf, type Plane, reducedSize } from './planes.ts'
import { unitSquareOnto } from './projections.ts'
import { blankPixels, eachRow, oneStep } from './rows.ts'
import { projectedFrom } from './warp.ts'

type Cleaning = Exclude<SketchParameters, { readonly kind: 'rectify' }>
type LineArt = Extract<SketchParameters, { readonly kind: 'lineart' }>

/** Beside the usual paper, what is at most this bright was painted black, and what is at least that bright lies in shade. */
const SHADE = [0.18, 0.3] as const
/** How little paper around a painted surface is enough to tell the brightness under it. */
const FAINT = 0.001
/** Between these parts of the paper's brightness lies its grain, which turns white. */
const GRAIN = [0.78, 0.94] as const

export function sketchLoop(pixels: Pixels, parameters: SketchParameters): PixelLoop {
  if (parameters.kind !== 'rectify') return cleaningLoop(pixels, parameters)
  const { width, height, quad } = parameters
  const [a, b, c, d, e, f, g, h, i] = unitSquareOnto(quad)
  const toSource: Projection = [a / width, b / height, c, d / width, e / height, f, g / width, h / height, i]
  return projectedFrom(pixels, parameters, toSource)
}

function cleaningLoop(pixels: Pixels, parameters: Cleaning): PixelLoop {
  const { data, width, height } = pixels
  const output = blankPixels(pixels)
  const factor = Math.max(4, Math.round(parameters.radius / 4))
  const paper = [0, 1, 2].map(() => emptyPlane(reducedSize(pixels, factor)))
  const magnifier = magnifierOf(pixels, paper[0]!, factor)
  const paperRows = paper.map(() => new Float32Array(width))
  const [paperRed, paperGreen, paperBlue] = paperRows as [Float32Array, Float32Array, Float32Array]
  const write = parameters.kind === 'clean' ? writeClean(parameters.strength) : writeLine(parameters)

  const finish = eachRow(height, (y) => {
    for (const [channel, plane] of paper.entries()) magnifier.row(plane, y, paperRows[channel]!)
    for (let x = 0, at = y * width * 4; x < width; x++, at += 4) {
      write(data, at, paperRed[x]!, paperGreen[x]!, paperBlue[x]!, output.data)
    }
  })
  return { output, passes: [...paperPasses(pixels, paper, factor, parameters.radius), finish] }
}

/** How bright the bare paper is everywhere: the brightest of the surroundings, made even. */
function paperPasses({ data, width, height }: Pixels, paper: readonly Plane[], factor: number, radius: number) {
  const cells = Math.max(1, Math.round(radius / factor))
  const collect = eachRow(paper[0]!.height, (row) => {
    for (const [channel, plane] of paper.entries()) {
      for (let cell = 0; cell < plane.width; cell++) {
        let [sum, weight] = [0, 0]
        for (let y = row * factor; y < Math.min(height, (row + 1) * factor); y++) {
          const end = (y * width + Math.min(width, (cell + 1) * factor)) * 4
          for (let at = (y * width + cell * factor) * 4; at < end; at += 4) {
            sum += data[at + channel]! * data[at + 3]!
            weight += data[at + 3]!
          }
        }
        plane.data[row * plane.width + cell] = weight === 0 ? 0 : sum / weight
      }
    }
  })
  const passes = [collect]
  for (const plane of paper) {
    const weights = emptyPlane(plane)
    const usual = { value: 0 }
    const weigh = oneStep(() => {
      usual.value = usualPaper(plane)
      for (let cell = 0; cell < plane.data.length; cell++) {
        const weight = smooth(...SHADE, plane.data[cell]! / usual.value)
        weights.data[cell] = weight
        plane.data[cell]! *= weight
      }
    })
    const fill = oneStep(() => {
      for (let cell = 0; cell < plane.data.length; cell++) {
        plane.data[cell] = (plane.data[cell]! + FAINT * usual.value) / (weights.data[cell]! + FAINT)
      }
    })
    passes.push(
      ...extremePasses(plane, cells, Math.max),
      ...extremePasses(plane, cells, Math.min),
      weigh,
      ...blurPasses([plane, weights], [cells, cells], 'same'),
      fill,
    )
  }
  return passes
}

/** The value that only a tenth of the cells exceed, not counting empty ones. */
function usualPaper({ data }: Plane): number {
  const counts = new Uint32Array(256)
  for (const value of data) counts[Math.floor(value)]!++
  const enough = (data.length - counts[0]!) / 10
  let value = 255
  for (let above = counts[255]!; above < enough && value > 0; above += counts[value]!) value--
  return Math.max(1, value)
}

/** Writes a pixel from the source's, given the brightness of the bare paper there. */
type Write = (data: Uint8Array, at: number, red: number, green: number, blue: number, out: Uint8Array) => void

function writeClean(strength: number): Write {
  return (data, at, paperRed, paperGreen, paperBlue, out) => {
    const [red, green, blue] = [data[at]! / paperRed, data[at + 1]! / paperGreen, data[at + 2]! / paperBlue]
    const white = smooth(...GRAIN, Math.min(red, green, blue))
    out[at] = toByte(data[at]! + ((red + (1 - red) * white) * 255 - data[at]!) * strength)
    out[at + 1] = toByte(data[at + 1]! + ((green + (1 - green) * white) * 255 - data[at + 1]!) * strength)
    out[at + 2] = toByte(data[at + 2]! + ((blue + (1 - blue) * white) * 255 - data[at + 2]!) * strength)
    out[at + 3] = data[at + 3]!
  }
}

/** `strength` says how far the paper counts as what it is rather than as white. */
function writeLine(parameters: LineArt): Write {
  const { strength, threshold, gain } = parameters
  const isOriginal = parameters.colorMode === 'original'
  const [inkRed, inkGreen, inkBlue] = rgbaOf(parameters.colorMode === 'custom' ? parameters.color : '#000000')
  const brightness = (paper: number) => 255 + (paper - 255) * strength
  return (data, at, paperRed, paperGreen, paperBlue, out) => {
    const red = Math.min(1, data[at]! / brightness(paperRed))
    const green = Math.min(1, data[at + 1]! / brightness(paperGreen))
    const blue = Math.min(1, data[at + 2]! / brightness(paperBlue))
    // A yellow line is nearly as light as the paper, but far less blue.
    const darkness = 1 - (lightOf(red, green, blue) + Math.min(red, green, blue)) / 2
    const ink = Math.min(1, (darkness - threshold) * gain)
    if (ink <= 0) return
    // The line's own colour is what, thinned with white paper, gives the colour that was seen.
    out[at] = isOriginal ? toByte(255 * (1 - (1 - red) / ink)) : inkRed
    out[at + 1] = isOriginal ? toByte(255 * (1 - (1 - green) / ink)) : inkGreen
    out[at + 2] = isOriginal ? toByte(255 * (1 - (1 - blue) / ink)) : inkBlue
    out[at + 3] = ink * data[at + 3]! + 0.5
  }
}
