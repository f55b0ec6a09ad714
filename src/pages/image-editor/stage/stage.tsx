/*
 * Shows the document and turns pointer, wheel and size changes into view changes or tool gestures.
 * The view store is the shared link: input handlers set it, while the canvas, the papers and the
 * overlays follow it. A press starts at most one gesture, either a pan or the tool's own, which
 * then receives the moves until it ends or is cancelled. The drawing machinery lives in an effect
 * outside React's rendering and is released with it.
 */
import { type PointerEvent, useEffect, useMemo, useRef, useSyncExternalStore } from 'react'
import { createDisposalStore } from '#shared/kit/disposal.ts'
import { useStore } from '../../ui/use-store.ts'
import { type Box, type Point, intersection, union } from '../document/geometry.ts'
import type { Mask } from '../document/types.ts'
import { createGroupLooks } from '../drawing/group-looks.ts'
import { createLooks } from '../drawing/looks.ts'
import { createPainter } from '../drawing/painter.ts'
import { createScratchPool } from '../drawing/scratch.ts'
import { createShapes } from '../drawing/shapes.ts'
import { createScreen } from '../drawing/screen.ts'
import { createTilePictures } from '../drawing/tile-pictures.ts'
import { documentPoint, type EditorView, fittedTo, stagePoint, zoomedAt } from '../drawing/view.ts'
import type { EditorCore } from '../editor/create-editor.ts'
import type { EditorTool, ToolGesture, ToolPointer } from '../editor/types.ts'
import { paperOfDocument } from '../layers/commands.ts'
import { selectionOutline } from './outline.ts'
import './stage.css'

/**
 * The zoom factor is exponential: a wheel delta of 100 gives exp(0.18), about 1.2, and the
 * opposite turn divides by the same amount.
 */
const ZOOM_PER_PIXEL = 0.0018
/** A pinch arrives as wheel events with tiny deltas, a mouse notch as about 100. */
const PINCH_BOOST = 5
/**
 * Deltas up to here are boosted in full, so the boost reaches at most 20 * 5 = 100, the strength
 * of a mouse notch.
 */
const LARGEST_PINCH_DELTA = 20
const PIXELS_PER_LINE = 16

const paperOf = (editor: EditorCore): Box => paperOfDocument(editor.state.getSnapshot().document)

export interface StageProps {
  readonly editor: EditorCore
  readonly tool: EditorTool
  /** Held down: the pointer moves the view, whatever the tool. */
  readonly isPanning: boolean
}

export function Stage({ editor, tool, isPanning }: StageProps) {
  const root = useRef<HTMLDivElement>(null)
  const canvas = useRef<HTMLCanvasElement>(null)
  // The running gesture, null in between. A ref, since handlers need the current value at once and
  // nothing rendered depends on it.
  const gesture = useRef<ToolGesture | null>(null)

  useEffect(() => drawOn(canvas.current!, editor), [editor])
  useEffect(() => followSize(root.current!, editor), [editor])
  useEffect(() => zoomWithWheel(root.current!, editor), [editor])
  // A tool may return its own cleanup, which then runs when the tool or editor changes. React
  // expects undefined rather than null when there is none.
  useEffect(() => tool.enter?.(editor) ?? undefined, [tool, editor])
  useEffect(() => {
    function cancel(event: KeyboardEvent): void {
      // Without a running gesture, Escape is left to the other listeners.
      if (event.key !== 'Escape' || !gesture.current) return
      event.stopImmediatePropagation()
      gesture.current.cancel()
      gesture.current = null
    }
    // Listens in the capture phase on the window, so that Escape ends the gesture before handlers
    // further down see the key.
    window.addEventListener('keydown', cancel, true)
    return () => window.removeEventListener('keydown', cancel, true)
  }, [])

  // Goes from client coordinates to the stage by its upper left corner, then to the document
  // through the current view.
  function pointerAt(event: globalThis.PointerEvent | PointerEvent): ToolPointer {
    const { left, top } = root.current!.getBoundingClientRect()
    const at = documentPoint(editor.view.getSnapshot(), { x: event.clientX - left, y: event.clientY - top })
    return { ...at, shift: event.shiftKey, alt: event.altKey, control: event.ctrlKey || event.metaKey }
  }

  function onPointerDown(event: PointerEvent<HTMLDivElement>): void {
    const element = event.target as Element
    // A second button during a gesture starts nothing, and controls that a tool's overlay puts on
    // the stage keep their own clicks.
    if (gesture.current || element.closest('button, input, select, textarea')) return
    // A field being edited loses the focus first, so whatever it does on blur happens before the
    // gesture begins.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
    // The middle button pans with any tool, the left one only while panning is held.
    if (event.button === 1 || (event.button === 0 && isPanning)) gesture.current = panning(editor, event)
    else if (event.button === 0) gesture.current = tool.press?.(editor, pointerAt(event)) ?? null
    if (!gesture.current) return
    event.preventDefault()
    // Moves and the release keep arriving here even when the pointer leaves the stage.
    root.current!.setPointerCapture(event.pointerId)
  }

  function onPointerMove(event: PointerEvent<HTMLDivElement>): void {
    tool.hover?.(editor, pointerAt(event))
    const running = gesture.current
    if (!running) return
    // A pan needs client coordinates: it moves the view itself, so document coordinates would
    // shift under the pointer.
    if (isPan(running)) return running.follow(event)
    // Browsers merge quick moves into one event. Taking the merged ones singly keeps fast strokes
    // round; the event itself serves when there is no such list.
    const events = event.nativeEvent.getCoalescedEvents?.() ?? []
    for (const each of events.length > 0 ? events : [event]) running.move(pointerAt(each))
  }

  function onPointerUp(event: PointerEvent<HTMLDivElement>): void {
    const ended = gesture.current
    // Cleared before end is called, so that anything it sets off already finds the stage free.
    gesture.current = null
    ended?.end(pointerAt(event))
  }

  function onPointerCancel(): void {
    gesture.current?.cancel()
    gesture.current = null
  }

  return (
    <div
      ref={root}
      className="editor-stage"
      style={{ cursor: isPanning ? 'grab' : tool.cursor }}
      onPointerEnter={leaveControls}
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onPointerUp={onPointerUp}
      onPointerCancel={onPointerCancel}
      onPointerLeave={() => tool.hover?.(editor, null)}
      onContextMenu={(event) => event.preventDefault()}
    >
      <Papers editor={editor} />
      <canvas ref={canvas} />
      <Surroundings editor={editor} />
      {tool.Overlay && <tool.Overlay editor={editor} />}
    </div>
  )
}

/** Over the stage the keys are the tools' own: the space bar must not press the button that was clicked last. */
function leaveControls(): void {
  const { activeElement } = document
  // Text fields are not listed, so typing goes on when the pointer merely crosses the stage.
  const isControl = activeElement?.matches('button, input[type="range"], input[type="radio"], [role="treeitem"]')
  if (isControl && activeElement instanceof HTMLElement) activeElement.blur()
}

interface Pan extends ToolGesture {
  readonly follow: (event: PointerEvent) => void
}

const isPan = (gesture: ToolGesture): gesture is Pan => 'follow' in gesture

function panning(editor: EditorCore, start: PointerEvent): Pan {
  // Offsets are measured from the press, not summed up move by move: from x 100, a pointer 30
  // further right gives x 130.
  const before = editor.view.getSnapshot()
  const nothing = () => {}
  return {
    follow({ clientX, clientY }) {
      const x = before.x + clientX - start.clientX
      const y = before.y + clientY - start.clientY
      // Scale and size are read afresh, so a zoom or resize during the pan is kept.
      editor.view.set({ ...editor.view.getSnapshot(), x, y })
    },
    move: nothing,
    end: nothing,
    cancel: nothing,
  }
}

function drawOn(canvas: HTMLCanvasElement, editor: EditorCore): () => void {
  const releases = createDisposalStore()
  const pictures = releases.own(createTilePictures())
  // The callback names screen before it is declared. That works as long as it is not called until
  // the lines below have run; the painter in the group looks relies on the same.
  const looks = releases.own(createLooks(() => screen.invalidate()))
  const shapes = releases.own(createShapes(() => screen.invalidate()))
  const { lookOf } = looks
  const { shapeOf } = shapes
  const groups = releases.own(
    createGroupLooks({
      lookOf,
      shapeOf,
      paint: (...given) => painter.paint(...given),
      invalidate: () => screen.invalidate(),
    }),
  )
  const scratches = createScratchPool()
  const painter = createPainter({ pictures, scratches, lookOf, shapeOf, groupLookOf: groups.lookOf })
  const { shown, view, strokes } = editor
  const screen = releases.own(createScreen({ canvas, painter, shown, view, strokes: strokes.live }))
  // What attach returns is released together with the rest when the effect is cleaned up.
  releases.add(editor.attach(screen))
  return releases.dispose
}

function followSize(stage: HTMLElement, editor: EditorCore): () => void {
  function resize(): void {
    const { clientWidth: width, clientHeight: height } = stage
    // A hidden stage measures 0; the view then stays as it was.
    if (width === 0 || height === 0) return
    const before = editor.view.getSnapshot()
    const next: EditorView = { ...before, width, height }
    // True before the first measurement, or while the scale is exactly the fitted one. Such a view
    // is fitted again; any other moves by half the growth, so 800 to 1000 wide shifts x by 100.
    const wasFitted = before.width === 0 || fittedTo(before, paperOf(editor)).scale === before.scale
    // Otherwise the middle stays in the middle.
    const [x, y] = [before.x + (width - before.width) / 2, before.y + (height - before.height) / 2]
    editor.view.set(wasFitted ? fittedTo(next, paperOf(editor)) : { ...next, x, y })
  }
  // The observer also reports once when observing starts, which gives the view its first size.
  const observer = new ResizeObserver(resize)
  observer.observe(stage)
  return () => observer.disconnect()
}

function zoomWithWheel(stage: HTMLElement, editor: EditorCore): () => void {
  function turn(event: WheelEvent): void {
    event.preventDefault()
    const view = editor.view.getSnapshot()
    // Deltas come in pixels, lines or pages, by deltaMode 0, 1 or 2; a page counts as the height
    // of the view.
    const unit = [1, PIXELS_PER_LINE, view.height][event.deltaMode] ?? 1
    const [x, y] = [event.deltaX * unit, event.deltaY * unit]
    if (!event.ctrlKey && !event.metaKey) {
      // Shift turns a vertical wheel sideways, unless the event already has a horizontal delta.
      const [across, down] = event.shiftKey && x === 0 ? [y, 0] : [x, y]
      editor.view.set({ ...view, x: view.x - across, y: view.y - down })
      return
    }
    // A delta of 4 becomes 20, one of 60 becomes 100, and one of 150 stays 150, so the strength
    // never falls as the delta grows.
    const strength = Math.max(Math.abs(y), Math.min(Math.abs(y), LARGEST_PINCH_DELTA) * PINCH_BOOST)
    const { left, top } = stage.getBoundingClientRect()
    const at = { x: event.clientX - left, y: event.clientY - top }
    editor.view.set(zoomedAt(view, view.scale * Math.exp(-Math.sign(y) * strength * ZOOM_PER_PIXEL), at))
  }
  // Must not be passive, otherwise preventDefault is ignored and the browser zooms or scrolls the
  // page as well.
  stage.addEventListener('wheel', turn, { passive: false })
  return () => stage.removeEventListener('wheel', turn)
}

const onStage = (view: EditorView, { x, y, width, height }: Box): Box => {
  const at = stagePoint(view, { x, y })
  // Only the corner is rounded to whole pixels; the size keeps its fraction.
  return { x: Math.round(at.x), y: Math.round(at.y), width: width * view.scale, height: height * view.scale }
}

/** Hears only of artboards, not of every preview of a layer. */
const useArtboards = ({ shown }: EditorCore) =>
  useSyncExternalStore(shown.subscribe, () => shown.getSnapshot().artboards)

/** The ground of each artboard, under the drawing. */
function Papers({ editor }: { readonly editor: EditorCore }) {
  const view = useStore(editor.view)
  const artboards = useArtboards(editor)
  return artboards.map((artboard) => {
    const { x, y, width, height } = onStage(view, artboard)
    return <i key={artboard.id} className="editor-paper" style={{ translate: `${x}px ${y}px`, width, height }} />
  })
}

const frame = ({ x, y, width, height }: Box): string => `M${x} ${y}h${width}v${height}h${-width}Z`

/** What lies beyond the artboards is dimmed; the selection has its outline. */
function Surroundings({ editor }: { readonly editor: EditorCore }) {
  const view = useStore(editor.view)
  const artboards = useArtboards(editor)
  const { selection, artboardId } = useStore(editor.state)
  const whole = { x: 0, y: 0, width: view.width, height: view.height }
  // Drawn in one path with the whole view under the even-odd rule, each frame becomes a hole in
  // the dimming.
  const frames = artboards.map((artboard) => onStage(view, artboard))
  return (
    <>
      <svg className="editor-overlay">
        <path className="editor-beyond" fillRule="evenodd" d={[whole, ...frames].map(frame).join('')} />
        {selection && <SelectionOutline selection={selection} view={view} paper={paperOf(editor)} />}
      </svg>
      {artboards.length > 1 &&
        artboards.map(({ id, name }, index) => (
          <span
            key={id}
            className="editor-artboard-name ui-ellipsis"
            data-current={id === artboardId || undefined}
            style={{ translate: `${frames[index]!.x}px ${frames[index]!.y - 22}px`, maxWidth: frames[index]!.width }}
          >
            {name}
          </span>
        ))}
    </>
  )
}

function SelectionOutline({ selection, view, paper }: { selection: Mask; view: EditorView; paper: Box }) {
  const { x, y, width, height } = paper
  // The path is in document pixels, so panning and zooming change only the transform below. The
  // box goes in as four numbers, because a new object with equal numbers would trace the outline
  // again.
  const path = useMemo(() => {
    const { raster, left, top, outside, inverted } = selection
    const own = { x: left, y: top, width: raster.width, height: raster.height }
    // Tells whether the area outside the mask's raster is selected: outside 0 with inverted gives
    // 255, so it is. The outline then has to reach around the paper too, not just the raster.
    const isOpen = (inverted ? 255 - outside : outside) > 127
    const box = isOpen ? union(own, { x, y, width, height }) : intersection(own, own)
    return box ? selectionOutline(selection, box) : ''
  }, [selection, x, y, width, height])
  const origin: Point = stagePoint(view, { x: 0, y: 0 })
  const transform = `translate(${origin.x} ${origin.y}) scale(${view.scale})`
  return (
    <g transform={transform}>
      <path className="editor-selection" data-under d={path} />
      <path className="editor-selection" d={path} />
    </g>
  )
}
