/*
 * Keeps the strokes of a marker as lists of tip positions in document pixels, apart from the
 * layers. A gesture adds its unfinished stroke to the store on every move, and the overlay redraws
 * from that store. For use in a tool, the strokes of one kind are replayed into coverages and
 * merged into one.
 */
import { useEffect, useRef } from 'react'
import type { BrushSettings } from '#shared/extensions/editor/parameters/types.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { useStore } from '../../ui/use-store.ts'
import type { Point } from '../document/geometry.ts'
import { stagePoint } from '../drawing/view.ts'
import type { Editor, ToolGesture } from '../editor/types.ts'
import { createCoverage, createSpacing, type Coverage } from '../painting/coverage.ts'
import { tipPicture } from '../painting/strokes.ts'

/** One stroke of a marker over the picture. It changes no layer. */
export interface Mark<Kind extends string> {
  readonly kind: Kind
  readonly brush: BrushSettings
  /**
   * Centres of the tip in the document's pixels, already spaced out, so drawing and coverage use
   * the same positions.
   */
  readonly presses: readonly Point[]
}

export interface Marks<Kind extends string> extends ReadableStore<readonly Mark<Kind>[]> {
  readonly begin: (kind: Kind, size: number, start: Point) => ToolGesture
  readonly clear: () => void
  /** The last stroke goes first. False when there is none. */
  readonly undo: () => boolean
}

const MARKER = { hardness: 1, opacity: 1, flow: 1, spacing: 0.2, angle: 0, tip: { kind: 'round' } } as const

/** What a user marks for a tool: a spot to heal, a part to keep. */
export function createMarks<Kind extends string>(): Marks<Kind> {
  const marks = createStore<readonly Mark<Kind>[]>([])
  return Object.freeze<Marks<Kind>>({
    getSnapshot: marks.getSnapshot,
    subscribe: marks.subscribe,
    begin(kind, size, start) {
      // Fixed for the whole gesture: each move puts the growing stroke after this list instead of
      // adding one more, and cancelling returns to it.
      const before = marks.getSnapshot()
      const brush = { ...MARKER, size }
      const presses: Point[] = []
      const draw = createSpacing(brush, (at) => presses.push(at))
      const to = (at: Point) => {
        draw(at)
        // The array is copied because it goes on growing, and a snapshot already handed out must
        // not change.
        marks.set([...before, { kind, brush, presses: [...presses] }])
      }
      // A click without any movement thus leaves a mark too.
      to(start)
      return { move: to, end: to, cancel: () => marks.set(before) }
    },
    clear: () => marks.set([]),
    undo() {
      const before = marks.getSnapshot()
      // On an empty list this stays empty, and the result below is false.
      marks.set(before.slice(0, -1))
      return before.length > 0
    },
  })
}

/** Where strokes of one kind lie, in the document's pixels. Null when there are none. */
export function coverageOf<Kind extends string>(marks: readonly Mark<Kind>[], kind: Kind): Coverage | null {
  const own = marks.filter((mark) => mark.kind === kind)
  if (own.length === 0) return null
  // Every stroke gets a coverage of its own, since brush sizes may differ between strokes.
  const coverages = own.map(({ brush, presses }) => {
    const coverage = createCoverage(brush)
    presses.forEach(coverage.press)
    return coverage
  })
  return coverages.length === 1 ? coverages[0]! : joined(coverages)
}

/**
 * A view for reading over several strokes: pressing it does nothing.
 */
function joined(coverages: readonly Coverage[]): Coverage {
  const boxes = coverages.flatMap((coverage) => coverage.bounds() ?? [])
  return {
    press: () => {},
    bounds() {
      // The box around all boxes: x 10 with width 20 and x 50 with width 10 give x 10 and width
      // 50.
      const [x, y] = [Math.min(...boxes.map((box) => box.x)), Math.min(...boxes.map((box) => box.y))]
      const right = Math.max(...boxes.map((box) => box.x + box.width))
      const bottom = Math.max(...boxes.map((box) => box.y + box.height))
      return { x, y, width: right - x, height: bottom - y }
    },
    tile(column, row) {
      const tiles = coverages.flatMap((coverage) => coverage.tile(column, row) ?? [])
      if (tiles.length < 2) return tiles[0] ?? null
      // Copied, because the maximum is written into it and the first stroke's own tile must stay
      // as it is.
      const most = tiles[0]!.slice()
      // The larger value wins, so crossing strokes do not add up: 200 over 120 stays 200.
      for (const tile of tiles.slice(1))
        for (let at = 0; at < most.length; at++) most[at] = Math.max(most[at]!, tile[at]!)
      return most
    },
  }
}

interface OverlayProps<Kind extends string> {
  readonly editor: Editor
  readonly marks: Marks<Kind>
  readonly colors: Readonly<Record<Kind, string>>
}

/** Shows the marks over the stage, half transparent. */
export function MarksOverlay<Kind extends string>({ editor, marks, colors }: OverlayProps<Kind>) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const view = useStore(editor.view)
  const shown = useStore(marks)

  // Runs again when any dependency is a new object, so colors should keep its identity between
  // renders.
  useEffect(() => {
    const element = canvas.current!
    // Setting the size also empties the canvas, so each run starts without old marks. The minimum
    // of 1 covers a view that has not been measured yet.
    element.width = Math.max(1, Math.round(view.width * devicePixelRatio))
    element.height = Math.max(1, Math.round(view.height * devicePixelRatio))
    const context = element.getContext('2d')!
    for (const { kind, brush, presses } of shown) {
      // The tip is made in device pixels: size 40 at scale 0.5 on a display with ratio 2 is 40
      // wide.
      const tip = tipPicture(brush, brush.size * view.scale * devicePixelRatio, colors[kind])
      for (const press of presses) {
        const { x, y } = stagePoint(view, press)
        context.drawImage(tip, x * devicePixelRatio - tip.width / 2, y * devicePixelRatio - tip.height / 2)
      }
    }
  }, [view, shown, colors])

  return <canvas ref={canvas} className="editor-overlay editor-marks" />
}
