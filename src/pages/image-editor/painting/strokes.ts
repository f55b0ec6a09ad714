// A stroke is drawn on the screen at once, at the screen's size; its exact pixels are worked into the layer right after
// it ends, in short slices.

import type { BrushSettings } from '#shared/extensions/editor/parameters/types.ts'
import { startSlices } from '#shared/kit/slices.ts'
import type { ReadableStore } from '#shared/kit/store.ts'
import type { Box, Point } from '../document/geometry.ts'
import type { Layer } from '../document/types.ts'
import type { LiveStroke } from '../drawing/painter.ts'
import { type EditorView, stagePoint } from '../drawing/view.ts'
import type { StrokeInk } from './apply-stroke.ts'
import { type Coverage, createCoverage, createSpacing } from './coverage.ts'
import { stampOf } from './tips.ts'

export interface StrokeStart extends StrokeInk {
  readonly layerId: string
  readonly brush: BrushSettings
}

export interface Stroke {
  readonly to: (at: Point) => void
  readonly end: () => void
  readonly cancel: () => void
}

export interface StrokesNeeds {
  readonly view: ReadableStore<EditorView>
  readonly invalidate: (box?: Box) => void
  /** The steps that work a finished stroke into its layer as it is then; null when it is gone or locked. */
  readonly apply: (start: StrokeStart, coverage: Coverage) => Generator<void, Layer> | null
  readonly commit: (start: StrokeStart, layer: Layer) => void
}

export interface Strokes {
  readonly begin: (start: StrokeStart) => Stroke
  readonly live: () => readonly LiveStroke[]
  /** Works in at once what is still waiting: whatever else changes the document builds on it. */
  readonly settle: () => void
  readonly dispose: () => void
}

interface Drawn {
  readonly start: StrokeStart
  readonly live: LiveStroke
  readonly presses: Point[]
  /** Draws one press as the view was when the stroke was last drawn whole. */
  press: (at: Point) => void
  steps: Generator<void, void> | null
}

const SLICE_MS = 8

export function createStrokes({ view, invalidate, apply, commit }: StrokesNeeds): Strokes {
  let drawn: readonly Drawn[] = []
  let live: readonly LiveStroke[] = []
  /** Ended, but not yet worked in. */
  const waiting: Drawn[] = []
  let isWorking = false
  let isDisposed = false

  function setDrawn(next: readonly Drawn[]): void {
    drawn = next
    live = next.map((each) => each.live)
  }

  function* working(stroke: Drawn): Generator<void, void> {
    const coverage = createCoverage(stroke.start.brush)
    for (const press of stroke.presses) {
      coverage.press(press)
      yield
    }
    const steps = apply(stroke.start, coverage)
    const layer = steps && (yield* steps)
    // Both in one task: the picture on the screen must not change between them.
    setDrawn(drawn.filter((each) => each !== stroke))
    if (layer) commit(stroke.start, layer)
    else invalidate()
  }

  /** False when nothing is left to do. */
  function step(): boolean {
    const [first] = waiting
    if (!first) return false
    first.steps ??= working(first)
    if (first.steps.next().done) waiting.shift()
    return true
  }

  async function work(): Promise<void> {
    if (isWorking) return
    isWorking = true
    const slices = startSlices(SLICE_MS)
    while (!isDisposed && step()) if (slices.isOver()) await slices.next()
    isWorking = false
  }

  /** Makes the stroke's canvas fit the stage, empty. */
  function presserOf({ brush, color, acts }: StrokeStart, canvas: OffscreenCanvas): (at: Point) => void {
    const density = devicePixelRatio
    const shown = view.getSnapshot()
    canvas.width = Math.max(1, Math.ceil(shown.width * density))
    canvas.height = Math.max(1, Math.ceil(shown.height * density))
    const context = canvas.getContext('2d')!
    context.globalAlpha = brush.flow
    const tip = tipPicture(brush, brush.size * shown.scale * density, acts === 'paint' ? color : '#000000')
    return (at) => {
      const { x, y } = stagePoint(shown, at)
      const [left, top] = [x * density - tip.width / 2, y * density - tip.height / 2]
      context.drawImage(tip, left, top)
      invalidate({ x: Math.floor(left), y: Math.floor(top), width: tip.width + 1, height: tip.height + 1 })
    }
  }

  const release = view.subscribe(() => {
    for (const stroke of drawn) {
      stroke.press = presserOf(stroke.start, stroke.live.canvas)
      stroke.presses.forEach(stroke.press)
    }
  })

  function begin(start: StrokeStart): Stroke {
    const canvas = new OffscreenCanvas(1, 1)
    const shown: LiveStroke = { layerId: start.layerId, acts: start.acts, opacity: start.opacity, canvas }
    const stroke: Drawn = { start, live: shown, presses: [], press: presserOf(start, canvas), steps: null }
    setDrawn([...drawn, stroke])
    const to = createSpacing(start.brush, (at) => {
      stroke.presses.push(at)
      stroke.press(at)
    })
    return {
      to,
      end() {
        waiting.push(stroke)
        void work()
      },
      cancel() {
        setDrawn(drawn.filter((each) => each !== stroke))
        invalidate()
      },
    }
  }

  return Object.freeze<Strokes>({
    begin,
    live: () => live,
    settle() {
      while (step());
    },
    dispose() {
      isDisposed = true
      release()
    },
  })
}

/** The tip in its colour, as large as it is on the screen. */
export function tipPicture(brush: BrushSettings, size: number, color: string): OffscreenCanvas {
  const { side, alpha } = stampOf(brush, size)
  const picture = new OffscreenCanvas(side, side)
  const context = picture.getContext('2d')!
  const pixels = new ImageData(side, side)
  for (let index = 0; index < alpha.length; index++) pixels.data[index * 4 + 3] = alpha[index]!
  context.putImageData(pixels, 0, 0)
  context.globalCompositeOperation = 'source-in'
  context.fillStyle = color
  context.fillRect(0, 0, side, side)
  return picture
}
