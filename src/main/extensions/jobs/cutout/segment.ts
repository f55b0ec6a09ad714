// Tells a picture's subject from its surroundings, guided by a box and by strokes that keep or remove.

import type { Box, Size } from '#shared/extensions/editor/jobs.ts'
import type { MaskPixels, Pixels } from '#shared/extensions/editor/pixels/loop.ts'
import { codedError } from '#shared/kit/errors.ts'
import { softEdge } from './edge.ts'
import type { OpenCv } from './opencv.ts'
import { CERTAIN_BACKGROUND, CERTAIN_SUBJECT, isSubject, LIKELY_BACKGROUND, LIKELY_SUBJECT } from './marks.ts'
import { dropSpecks } from './specks.ts'

/** What a small copy may measure: the graph cut takes far longer on a larger one. */
const MAX_SIDE = 512
const ROUNDS = 4
const CORRECTING_ROUNDS = 2
/** How much of the surroundings is looked at besides the box, as a part of its sides. */
const MARGIN = 0.3
/** Cells that are more transparent hold no subject. */
const LEAST_ALPHA = 8

/** Of a user's stroke. */
const KEEP = 1
const REMOVE = 2

const failed = (cause?: unknown) =>
  codedError('EDITOR_JOB_SEGMENTATION_FAILED', 'the picture has no subject that could be told apart', { cause })

/** A copy of a part of the picture, `factor` pixels of it to a cell. */
export interface SmallCopy extends Size {
  readonly region: Box
  readonly factor: number
  /** Three bytes a cell. */
  readonly colors: Uint8Array
  readonly alpha: Uint8Array
}

/** How much of each pixel belongs to the subject, 0 to 255. */
export function segment(cv: OpenCv, pixels: Pixels, box: Box, strokes: MaskPixels | null): Uint8Array {
  const open = strokes ? unite(box, boundsOf(strokes, KEEP)) : box
  const copy = copyOf(pixels, widen(open, pixels))
  const cutter = createCutter(cv, copy)
  try {
    const given = marksOf(copy, box)
    let marks = cutter.cut(given, ROUNDS)
    if (strokes) {
      // They correct what the box has given, and the rest stays as the user knows it.
      reopen(marks, marksOf(copy, open))
      markStrokes(marks, copy, strokes)
      marks = cutter.correct(marks, CORRECTING_ROUNDS)
    } else if (marks.every((mark, cell) => isSubject(mark) === (given[cell] !== CERTAIN_BACKGROUND))) throw failed()
    const subject = dropSpecks({ ...copy, data: marks.map((mark) => Number(isSubject(mark))) }, marks)
    if (!subject.includes(1) || !subject.includes(0)) throw failed()
    const coverage = softEdge(pixels, copy, subject)
    if (strokes) coverStrokes(coverage, strokes)
    return coverage
  } catch (cause) {
    throw failed(cause)
  } finally {
    cutter.end()
  }
}

/** What the user has said holds for the very pixel, however thin his stroke is. */
function coverStrokes(coverage: Uint8Array, { data }: MaskPixels): void {
  for (const [pixel, stroke] of data.entries()) {
    if (stroke === KEEP) coverage[pixel] = 255
    else if (stroke === REMOVE) coverage[pixel] = 0
  }
}

/** Tells the marks of the cells that are not certain yet, by their colours and by where these change. */
function createCutter(cv: OpenCv, { width, height, colors }: SmallCopy) {
  const image = new cv.Mat(height, width, cv.CV_8UC3)
  const mask = new cv.Mat(height, width, cv.CV_8UC1)
  /** What the library has learned about the colours of either side. */
  const [background, subject] = [new cv.Mat(), new cv.Mat()]
  image.data.set(colors)
  const run = (mode: number) => (marks: Uint8Array, rounds: number) => {
    mask.data.set(marks)
    cv.grabCut(image, mask, new cv.Rect(0, 0, 1, 1), background, subject, rounds, mode)
    return mask.data.slice()
  }
  return {
    cut: run(cv.GC_INIT_WITH_MASK),
    correct: run(cv.GC_EVAL),
    end() {
      for (const matrix of [image, mask, background, subject]) matrix.delete()
    },
  }
}

/** Where a stroke has widened the box, the subject may go on. */
function reopen(marks: Uint8Array, wider: Uint8Array): void {
  for (const [cell, mark] of wider.entries()) {
    if (mark !== CERTAIN_BACKGROUND && marks[cell] === CERTAIN_BACKGROUND) marks[cell] = LIKELY_BACKGROUND
  }
}

/** By cell, what the box says about it. */
function marksOf(copy: SmallCopy, box: Box): Uint8Array {
  const { width, height, region, factor, alpha } = copy
  const marks = new Uint8Array(width * height)
  const pixelOf = (cell: number) => Math.floor((cell + 0.5) * factor)
  for (let y = 0; y < height; y++) {
    const top = region.y + pixelOf(y)
    const isBeside = top < box.y || top >= box.y + box.height
    for (let x = 0; x < width; x++) {
      const left = region.x + pixelOf(x)
      const isOutside = isBeside || left < box.x || left >= box.x + box.width
      const cell = y * width + x
      marks[cell] = isOutside || alpha[cell]! < LEAST_ALPHA ? CERTAIN_BACKGROUND : LIKELY_SUBJECT
    }
  }
  // A box around everything shows no surroundings: the picture's rim stands in for them.
  if (!marks.includes(CERTAIN_BACKGROUND)) markRim(marks, copy)
  return marks
}

function markRim(marks: Uint8Array, { width, height }: Size): void {
  const rim = Math.ceil(Math.min(width, height) / 50)
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const distance = Math.min(x, y, width - 1 - x, height - 1 - y)
      if (distance < rim) marks[y * width + x] = LIKELY_BACKGROUND
    }
  }
}

/** A stroke may be thinner than a cell: it marks each that it touches. */
function markStrokes(marks: Uint8Array, { width, height, region, factor }: SmallCopy, strokes: MaskPixels): void {
  const columns = Int32Array.from({ length: region.width }, (_, x) => Math.min(width - 1, Math.floor(x / factor)))
  for (let y = 0; y < region.height; y++) {
    const from = (region.y + y) * strokes.width + region.x
    const row = Math.min(height - 1, Math.floor(y / factor)) * width
    for (let x = 0; x < region.width; x++) {
      const stroke = strokes.data[from + x]
      if (stroke === KEEP) marks[row + columns[x]!] = CERTAIN_SUBJECT
      else if (stroke === REMOVE) marks[row + columns[x]!] = CERTAIN_BACKGROUND
    }
  }
}

function copyOf({ data, width }: Pixels, region: Box): SmallCopy {
  const factor = Math.max(1, Math.max(region.width, region.height) / MAX_SIDE)
  const size = { width: Math.ceil(region.width / factor), height: Math.ceil(region.height / factor) }
  const colors = new Uint8Array(size.width * size.height * 3)
  const alpha = new Uint8Array(size.width * size.height)
  const span = (cell: number, side: number) => {
    const from = Math.min(side - 1, Math.floor(cell * factor))
    return [from, Math.max(from + 1, Math.min(side, Math.floor((cell + 1) * factor)))] as const
  }
  for (let row = 0; row < size.height; row++) {
    const [top, bottom] = span(row, region.height)
    for (let column = 0; column < size.width; column++) {
      const [left, right] = span(column, region.width)
      let [red, green, blue, weight] = [0, 0, 0, 0]
      for (let y = top; y < bottom; y++) {
        const start = (region.y + y) * width + region.x
        for (let at = (start + left) * 4; at < (start + right) * 4; at += 4) {
          const opacity = data[at + 3]!
          red += data[at]! * opacity
          green += data[at + 1]! * opacity
          blue += data[at + 2]! * opacity
          weight += opacity
        }
      }
      const cell = row * size.width + column
      alpha[cell] = weight / ((bottom - top) * (right - left))
      if (weight > 0) colors.set([red / weight + 0.5, green / weight + 0.5, blue / weight + 0.5], cell * 3)
    }
  }
  return { ...size, region, factor, colors, alpha }
}

function widen({ x, y, width, height }: Box, limits: Size): Box {
  const [across, down] = [Math.max(16, Math.round(width * MARGIN)), Math.max(16, Math.round(height * MARGIN))]
  const [left, top] = [Math.max(0, x - across), Math.max(0, y - down)]
  return {
    x: left,
    y: top,
    width: Math.min(limits.width, x + width + across) - left,
    height: Math.min(limits.height, y + height + down) - top,
  }
}

function boundsOf({ data, width, height }: MaskPixels, value: number): Box | null {
  let [left, top, right, bottom] = [width, height, 0, 0]
  for (let y = 0; y < height; y++) {
    const row = data.subarray(y * width, (y + 1) * width)
    const first = row.indexOf(value)
    if (first < 0) continue
    left = Math.min(left, first)
    right = Math.max(right, row.lastIndexOf(value) + 1)
    top = Math.min(top, y)
    bottom = y + 1
  }
  return right > 0 ? { x: left, y: top, width: right - left, height: bottom - top } : null
}

function unite(a: Box, b: Box | null): Box {
  if (!b) return a
  const [x, y] = [Math.min(a.x, b.x), Math.min(a.y, b.y)]
  return {
    x,
    y,
    width: Math.max(a.x + a.width, b.x + b.width) - x,
    height: Math.max(a.y + a.height, b.y + b.height) - y,
  }
}
