import { createDisposalStore } from '#shared/kit/disposal.ts'
import { startSlices } from '#shared/kit/slices.ts'
import type { ReadableStore } from '#shared/kit/store.ts'
import { type Box, intersection, type Point, union } from '../document/geometry.ts'
import type { EditorDocument, Layer } from '../document/types.ts'
import { blendOf, clippingRuns, isDissolved, type LiveStroke, type Painter } from './painter.ts'
import type { FrameTime, Placement } from './tiles.ts'
import { type EditorView, stagePoint } from './view.ts'

export interface ScreenNeeds {
  readonly canvas: HTMLCanvasElement
  readonly painter: Painter
  readonly shown: ReadableStore<EditorDocument>
  readonly view: ReadableStore<EditorView>
  /** Kept as it is while it does not change. */
  readonly strokes: () => readonly LiveStroke[]
}

export interface Screen {
  /** Draws a part of the canvas anew with the next frame; without a box, all of it. */
  readonly invalidate: (box?: Box) => void
  /** What is seen at a point of the document; null where nothing is. */
  readonly colorAt: (at: Point) => readonly [number, number, number] | null
  readonly dispose: () => void
}

const FRAME_MS = 12

/** What stays the same while one layer is worked on. */
interface Surroundings {
  readonly below: readonly Layer[]
  readonly above: readonly Layer[]
  readonly origin: Placement
  /** Drawn once, in turns; null until then. */
  drawn: {
    readonly below: OffscreenCanvas
    /** Null when the layers above mix with what lies below them. */
    readonly above: OffscreenCanvas | null
  } | null
}

const isSameList = (a: readonly Layer[], b: readonly Layer[]): boolean =>
  a.length === b.length && a.every((layer, index) => layer === b[index])

const mixes = (layer: Layer): boolean =>
  layer.visible &&
  (blendOf(layer) !== 'source-over' || (isDissolved(layer) && layer.kind === 'group' && layer.layers.some(mixes)))

/** Keeps the stage's canvas as the document is, in frames that take their time in turns. */
export function createScreen({ canvas, painter, shown, view, strokes }: ScreenNeeds): Screen {
  const releases = createDisposalStore()
  const screen = canvas.getContext('2d')!
  /** Frames are put together here and shown when they are whole. */
  const next = new OffscreenCanvas(1, 1)
  const context = next.getContext('2d')!
  let dirty: Box | null = null
  let frame = 0
  /** An unfinished frame is shown only after the view has moved: anything is better there than the old place. */
  let hasMoved = true
  let last = shown.getSnapshot()
  let changed: string | null = null
  /** The layer that keeps changing. */
  let worked: string | null = null
  let surroundings: Surroundings | null = null

  const whole = (): Box => ({ x: 0, y: 0, width: canvas.width, height: canvas.height })

  function invalidate(box: Box = whole()): void {
    dirty = union(dirty, box)
    frame ||= requestAnimationFrame(draw)
  }

  /** The one layer of the outermost list that differs between two documents. */
  function changedLayer(before: EditorDocument, after: EditorDocument): string | null {
    if (before.layers.length !== after.layers.length) return null
    const different = after.layers.filter((layer, index) => layer !== before.layers[index])
    return different.length === 1 ? different[0]!.id : null
  }

  /** Null while they are being drawn, and when they would save nothing. */
  function surroundingsOf(layers: readonly Layer[], origin: Placement): Surroundings | null {
    const id = strokes()[0]?.layerId ?? worked
    const runs = clippingRuns(layers)
    const at = runs.findIndex(({ base, clipped }) => [base, ...clipped].some((layer) => holds(layer, id)))
    if (id === null || at === -1 || runs.length < 3) return null
    const [below, above] = [runs.slice(0, at), runs.slice(at + 1)].map((part) =>
      part.flatMap(({ base, clipped }) => [base, ...clipped]),
    ) as [Layer[], Layer[]]
    const known = surroundings
    const isKnown =
      known?.origin.x === origin.x &&
      known.origin.y === origin.y &&
      known.origin.scale === origin.scale &&
      isSameList(known.below, below) &&
      isSameList(known.above, above)
    if (isKnown) return known.drawn ? known : null
    surroundings = { below, above, origin, drawn: null }
    void drawSurroundings(surroundings)
    return null
  }

  async function drawSurroundings(wanted: Surroundings): Promise<void> {
    const slices = startSlices()
    async function drawn(layers: readonly Layer[]): Promise<OffscreenCanvas | null> {
      const picture = new OffscreenCanvas(next.width, next.height)
      const target = picture.getContext('2d')!
      for (const { base, clipped } of clippingRuns(layers)) {
        const time: FrameTime = { slices: { isOver: () => false }, missing: [] }
        painter.paint(target, [base, ...clipped], { origin: wanted.origin, clip: whole(), strokes: [], time })
        await slices.next()
        if (surroundings !== wanted || releases.isDisposed()) return null
      }
      return picture
    }
    const below = await drawn(wanted.below)
    const above = below && !wanted.above.some(mixes) ? await drawn(wanted.above) : null
    if (below && surroundings === wanted) wanted.drawn = { below, above }
  }

  /** Right before it is drawn anew: a new size empties the canvas. */
  function fitCanvas(width: number, height: number): void {
    if (canvas.width === width && canvas.height === height) return
    canvas.width = next.width = width
    canvas.height = next.height = height
    surroundings = null
    dirty = whole()
  }

  function draw(): void {
    frame = 0
    const { x, y, scale, width, height } = view.getSnapshot()
    const density = devicePixelRatio
    fitCanvas(Math.round(width * density), Math.round(height * density))
    const clip = dirty && intersection(dirty, whole())
    dirty = null
    if (!clip) return
    const { layers } = shown.getSnapshot()
    const origin = { x: Math.round(x * density), y: Math.round(y * density), scale: scale * density }
    const time: FrameTime = { slices: startSlices(FRAME_MS), missing: [] }
    const painted = { origin, clip, strokes: strokes(), time }
    const around = surroundingsOf(layers, origin)
    context.save()
    context.beginPath()
    context.rect(clip.x, clip.y, clip.width, clip.height)
    context.clip()
    context.clearRect(clip.x, clip.y, clip.width, clip.height)
    const copy = (from: OffscreenCanvas) =>
      context.drawImage(from, clip.x, clip.y, clip.width, clip.height, clip.x, clip.y, clip.width, clip.height)
    if (around?.drawn) {
      copy(around.drawn.below)
      const end = layers.length - around.above.length
      painter.paint(context, layers.slice(around.below.length, end), painted)
      if (around.drawn.above) copy(around.drawn.above)
      else painter.paint(context, around.above, painted)
    } else painter.paint(context, layers, painted)
    context.restore()
    const isWhole = time.missing.length === 0
    if (isWhole || hasMoved) {
      screen.clearRect(clip.x, clip.y, clip.width, clip.height)
      screen.drawImage(next, clip.x, clip.y, clip.width, clip.height, clip.x, clip.y, clip.width, clip.height)
    }
    if (isWhole) hasMoved = false
    else void complete(time.missing, clip)
  }

  /** Makes what a frame had no time for, between the frames. */
  async function complete(missing: readonly (() => void)[], clip: Box): Promise<void> {
    const slices = startSlices(FRAME_MS)
    const seen = view.getSnapshot()
    for (const make of missing) {
      make()
      if (slices.isOver()) await slices.next()
      // Another part has come into sight.
      if (releases.isDisposed() || view.getSnapshot() !== seen) return
    }
    invalidate(clip)
  }

  function colorAt(at: Point): readonly [number, number, number] | null {
    const point = stagePoint(view.getSnapshot(), at)
    const [x, y] = [Math.floor(point.x * devicePixelRatio), Math.floor(point.y * devicePixelRatio)]
    // Read from a copy: a canvas that is read itself is no longer drawn by the graphics processor.
    const pixel = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!
    pixel.drawImage(canvas, x, y, 1, 1, 0, 0, 1, 1)
    const [red, green, blue, alpha] = pixel.getImageData(0, 0, 1, 1).data
    return alpha ? [red!, green!, blue!] : null
  }

  releases.add(
    shown.subscribe(() => {
      const now = shown.getSnapshot()
      if (now.layers === last.layers) return
      const id = changedLayer(last, now)
      worked = id === changed ? id : null
      changed = id
      last = now
      invalidate()
    }),
  )
  releases.add(
    view.subscribe(() => {
      worked = null
      hasMoved = true
      invalidate()
    }),
  )
  releases.add(() => cancelAnimationFrame(frame))

  return Object.freeze<Screen>({ invalidate, colorAt, dispose: releases.dispose })
}

const holds = (layer: Layer, id: string | null): boolean =>
  layer.id === id || (layer.kind === 'group' && layer.layers.some((inner) => holds(inner, id)))
