/*
 * Moves, scales, rotates, flips and bends the chosen layer by dragging on the stage, with the
 * arrow keys or from a panel. A press fixes the document, the layer's quad and the grip for the
 * whole drag. Moves then turn the way from the press to the pointer into one projection and
 * preview it, and the release hands the last projection to `editor.changeLayer`. The `mode` store
 * belongs to the tool and is shared by the panel, which sets it, and the drag, which reads it to
 * choose between scaling and bending at a corner. The overlay and the hit test take their points
 * from the same functions.
 */
import { FlipHorizontal2, FlipVertical2, Move, RotateCw } from 'lucide-react'
import { createStore, type Store } from '#shared/kit/store.ts'
import { Button, IconButton } from '../../../ui/button.tsx'
import { Segmented } from '../../../ui/field.tsx'
import { useStore } from '../../../ui/use-store.ts'
import { type Point, translation } from '../../document/geometry.ts'
import { findLayer, isLocked, updateLayer } from '../../document/layers.ts'
import { canOnlyMove, type Quad, quadOfLayer, transformedLayer } from '../../document/transforms.ts'
import type { Layer, Projection } from '../../document/types.ts'
import { type EditorView, stagePoint } from '../../drawing/view.ts'
import type { Editor, EditorTool, ToolPointer, ToolProps } from '../../editor/types.ts'
import { bending, CORNERS, flipping, type HandleName, handlePoints, quarterTurn, resizing, turning } from './handles.ts'

type Mode = 'free' | 'perspective'
type Grip = HandleName | 'rotate' | 'inside'

/**
 * Both lengths are applied to points from `stagePoint`, so they are measured on the stage and not
 * in the document.
 */
const REACH = 10
const STALK = 26
const ARROWS: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
}

/** The handle that turns the layer stands off the middle of its upper side, on the stage. */
function rotationHandle(view: EditorView, quad: Quad): Point {
  const [a, b, c, d] = quad.map((corner) => stagePoint(view, corner)) as [Point, Point, Point, Point]
  const top = { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 }
  // From the middle of the lower side to that of the upper one, so the handle points away from the
  // layer however it is turned. With middles at (100, 150) and (100, 50) this is (0, -100), and
  // the handle stands at (100, 24).
  const [dx, dy] = [top.x - (c.x + d.x) / 2, top.y - (c.y + d.y) / 2]
  // If the two middles coincide, a length of 1 avoids dividing by zero and the handle lies on the
  // upper side itself.
  const length = Math.hypot(dx, dy) || 1
  return { x: top.x + (dx / length) * STALK, y: top.y + (dy / length) * STALK }
}

function gripAt(view: EditorView, quad: Quad, at: Point): Grip {
  const point = stagePoint(view, at)
  const isNear = ({ x, y }: Point) => Math.hypot(x - point.x, y - point.y) <= REACH
  // Tested first, so that turning wins where the rotation handle overlaps another one.
  if (isNear(rotationHandle(view, quad))) return 'rotate'
  const handles = Object.entries(handlePoints(quad) ?? {}) as [HandleName, Point][]
  // The first handle within reach wins, not the nearest. Whatever misses them all counts as
  // inside, even a point beside the layer, so a drag from there moves it.
  return handles.find(([, each]) => isNear(stagePoint(view, each)))?.[0] ?? 'inside'
}

function changeFor(mode: Mode, quad: Quad, grip: Grip, from: ToolPointer, to: ToolPointer): Projection | null {
  if (grip === 'inside') {
    // Layers move by whole steps: a drag of (12.4, -3.6) becomes (12, -4), and with Shift (12, 0).
    // If both ways are equally long, Shift keeps the vertical one.
    let [x, y] = [Math.round(to.x - from.x), Math.round(to.y - from.y)]
    if (to.shift) [x, y] = Math.abs(x) > Math.abs(y) ? [x, 0] : [0, y]
    return translation(x, y)
  }
  if (grip === 'rotate') return turning(quad, from, to, to.shift)
  // Control bends a corner without leaving the free mode. It is read from the current pointer, so
  // it can be pressed or let go during the drag. Handles on the sides go on to resizing in either
  // mode.
  if (CORNERS.includes(grip) && (mode === 'perspective' || to.control)) return bending(quad, grip, to)
  return resizing(quad, grip, to, { isFree: to.shift, fromMiddle: to.alt })
}

const LABELS: Partial<Record<Grip, string>> = { inside: '移动图层', rotate: '旋转图层' }

export function createTransformTool(): EditorTool {
  const mode = createStore<Mode>('free')

  function press(editor: Editor, start: ToolPointer) {
    const { document, layerId } = editor.state.getSnapshot()
    const layer = findLayer(document.layers, layerId)
    const quad = layer && quadOfLayer(layer)
    if (!quad) return null
    if (isLocked(document, layer.id)) {
      editor.say('图层已锁定，请先解锁。')
      return null
    }
    const grip = gripAt(editor.view.getSnapshot(), quad, start)
    // Moving is let through, as it is the one change that such a layer can take.
    if (grip !== 'inside' && canOnlyMove(layer)) {
      editor.say('带蒙版的组只能移动；请先应用或删除组的蒙版。')
      return null
    }
    // Stays null until a move gives a projection, which is how `end` tells a mere click from a
    // drag.
    let change: Projection | null = null
    const move = (to: ToolPointer) => {
      // When no projection can be made for this pointer, the last good one stays in force.
      change = changeFor(mode.getSnapshot(), quad, grip, start, to) ?? change
      // Starts from the document of the press, because `change` already covers the whole way;
      // starting from the previous preview would add the moves up.
      if (change) editor.preview(updateLayer(document, layer.id, (now) => transformedLayer(now, change!)))
    }
    return {
      move,
      end(to: ToolPointer) {
        // Brings the projection up to the point of release, which may differ from the last move.
        if (change) move(to)
        // A constant keeps its non-null type inside the callback below, which the reassigned
        // `change` would not.
        const final = change
        if (final) editor.changeLayer(LABELS[grip] ?? '变换图层', layer.id, (now) => transformedLayer(now, final))
      },
      cancel: () => editor.preview(null),
    }
  }

  function keyDown(editor: Editor, event: KeyboardEvent): boolean {
    const arrow = ARROWS[event.key]
    const { layerId } = editor.state.getSnapshot()
    // Combinations with Control or Meta are not taken as nudges.
    if (!arrow || !layerId || event.ctrlKey || event.metaKey) return false
    const step = event.shiftKey ? 10 : 1
    const change = translation(arrow.x * step, arrow.y * step)
    // The key holds the layer's id, so nudges of different layers do not share one.
    editor.changeLayer('移动图层', layerId, (layer) => transformedLayer(layer, change), { joins: `nudge ${layerId}` })
    return true
  }

  return {
    id: 'move',
    label: '移动与变换',
    icon: Move,
    key: 'v',
    section: 'move',
    cursor: 'move',
    press,
    keyDown,
    Panel: ({ editor }) => <TransformPanel editor={editor} mode={mode} />,
    Overlay: TransformOverlay,
  }
}

function TransformPanel({ editor, mode }: ToolProps & { readonly mode: Store<Mode> }) {
  const { document, layerId } = useStore(editor.state)
  const layer = findLayer(document.layers, layerId)

  function change(label: string, make: (quad: Quad) => Projection): void {
    const quad = layer && quadOfLayer(layer)
    if (!quad) return
    // The same rule as at a press: flips and turns are more than a move, so they are refused here.
    if (canOnlyMove(layer)) editor.say('带蒙版的组只能移动；请先应用或删除组的蒙版。')
    else editor.changeLayer(label, layer.id, (now) => transformedLayer(now, make(quad)))
  }
  // Only layers of pixels have their projection cleared; another kind comes back unchanged.
  const reset = (now: Layer): Layer => (now.kind === 'pixels' ? { ...now, projection: null } : now)

  return (
    <>
      <Segmented
        label="四角"
        value={useStore(mode)}
        options={[
          { value: 'free', label: '缩放' },
          { value: 'perspective', label: '透视' },
        ]}
        onChange={mode.set}
      />
      <div className="editor-row">
        <IconButton
          icon={FlipHorizontal2}
          label="水平翻转"
          disabled={!layer}
          onClick={() => change('水平翻转', (quad) => flipping(quad, 'x'))}
        />
        <IconButton
          icon={FlipVertical2}
          label="垂直翻转"
          disabled={!layer}
          onClick={() => change('垂直翻转', (quad) => flipping(quad, 'y'))}
        />
        <IconButton icon={RotateCw} label="旋转90°" disabled={!layer} onClick={() => change('旋转90°', quarterTurn)} />
        <Button
          size="small"
          disabled={layer?.kind !== 'pixels' || !layer.projection}
          onClick={() => editor.changeLayer('复原变换', layer!.id, reset)}
        >
          复原变换
        </Button>
      </div>
      <p className="editor-hint">拖动四角保持比例，按住 Shift 自由缩放。</p>
    </>
  )
}

function TransformOverlay({ editor }: ToolProps) {
  const view = useStore(editor.view)
  const { layers } = useStore(editor.shown)
  const { layerId } = useStore(editor.state)
  const layer = findLayer(layers, layerId)
  // A hidden layer gets no handles.
  const quad = layer?.visible ? quadOfLayer(layer) : null
  const handles = quad && handlePoints(quad)
  if (!quad || !handles) return null
  const corners = quad.map((corner) => stagePoint(view, corner))
  const turn = rotationHandle(view, quad)
  const top = stagePoint(view, handles.north)
  return (
    <svg className="editor-overlay editor-handles">
      <polygon points={corners.map(({ x, y }) => `${x},${y}`).join(' ')} />
      <line x1={top.x} y1={top.y} x2={turn.x} y2={turn.y} />
      <circle cx={turn.x} cy={turn.y} r={5} />
      {Object.entries(handles).map(([name, handle]) => {
        const { x, y } = stagePoint(view, handle)
        // Half the size is taken off so that the square is centred on its handle.
        return <rect key={name} x={x - 4} y={y - 4} width={8} height={8} rx={2} />
      })}
    </svg>
  )
}
