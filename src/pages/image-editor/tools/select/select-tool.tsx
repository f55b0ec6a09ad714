/*
 * Lets the user draw a rectangle, an ellipse or a freehand line and combines the enclosed area
 * with the current selection. A press fixes the shape and the way of combining, moves put points
 * into a shared store, and release empties that store and makes a mask from the points. One
 * function builds the path both for the line shown while drawing and for the mask, so the two
 * agree in shape. The panel writes the settings the next press will read, and its other buttons
 * work on the selection directly.
 */
import { Lasso } from 'lucide-react'
import type { Point } from '#shared/extensions/editor/parameters/types.ts'
import { createStore, type Store } from '#shared/kit/store.ts'
import { Button } from '../../../ui/button.tsx'
import { Segmented } from '../../../ui/field.tsx'
import { useStore } from '../../../ui/use-store.ts'
import { boxAround, cornersOf } from '../../document/geometry.ts'
import { type Combination, combineSelections, invertedMask, maskOfPath } from '../../document/masks.ts'
import { stagePoint } from '../../drawing/view.ts'
import type { Editor, EditorTool, ToolPointer, ToolProps } from '../../editor/types.ts'
import { addMask, clearSelection, fillSelection } from '../../layers/commands.ts'

const SHAPES = [
  { value: 'rectangle', label: '矩形' },
  { value: 'ellipse', label: '椭圆' },
  { value: 'lasso', label: '套索' },
] as const
const WAYS = [
  { value: 'replace', label: '新建' },
  { value: 'add', label: '添加' },
  { value: 'subtract', label: '减去' },
  { value: 'intersect', label: '相交' },
] as const

interface Settings {
  readonly shape: (typeof SHAPES)[number]['value']
  readonly how: Combination
}

/**
 * For a rectangle or an ellipse only the box around the points counts, so two opposite corners in
 * any order will do. For a lasso each point is a corner, and the closing Z joins the last to the
 * first.
 */
function outline(shape: Settings['shape'], points: readonly Point[]): string {
  const box = boxAround(points)
  if (shape === 'ellipse') {
    const [rx, ry] = [box.width / 2, box.height / 2]
    // Two half arcs are needed, since an SVG arc that ends where it starts draws nothing. A box at
    // 10, 20 of 40 by 20 starts at its left middle, 10 30, goes 40 to the right and 40 back.
    return `M${box.x} ${box.y + ry}a${rx} ${ry} 0 1 1 ${box.width} 0a${rx} ${ry} 0 1 1 ${-box.width} 0Z`
  }
  const corners = shape === 'rectangle' ? cornersOf(box) : points
  return `M${corners.map(({ x, y }) => `${x} ${y}`).join('L')}Z`
}

/** With Shift the box is a square. */
function farCorner(from: Point, to: ToolPointer): Point {
  if (!to.shift) return to
  // The longer distance sets the side and the signs keep the direction: from 10, 10 to 40, 20 the
  // side is 30 and the corner becomes 40, 40.
  const side = Math.max(Math.abs(to.x - from.x), Math.abs(to.y - from.y))
  return { x: from.x + Math.sign(to.x - from.x) * side, y: from.y + Math.sign(to.y - from.y) * side }
}

/**
 * Keys held at the press win over the panel's choice. Shift with Alt is tested first, otherwise
 * Shift alone would decide. Shift pressed later no longer changes the way of combining, only the
 * form of the box.
 */
const wayOf = ({ shift, alt }: ToolPointer, chosen: Combination): Combination =>
  shift && alt ? 'intersect' : shift ? 'add' : alt ? 'subtract' : chosen

export function createSelectTool(): EditorTool {
  const settings = createStore<Settings>({ shape: 'rectangle', how: 'replace' })
  /** The line that is being drawn, in the document's pixels. */
  const drawn = createStore<readonly Point[]>([])

  function press(editor: Editor, start: ToolPointer) {
    // Read once for the whole stroke, so the way of combining cannot change between press and
    // release.
    const { shape, how } = settings.getSnapshot()
    const way = wayOf(start, how)
    drawn.set([start])
    return {
      move(pointer: ToolPointer) {
        // A lasso keeps every point in a new array, while the box shapes keep just the start and
        // the present opposite corner.
        drawn.set(shape === 'lasso' ? [...drawn.getSnapshot(), pointer] : [start, farCorner(start, pointer)])
      },
      end() {
        const points = drawn.getSnapshot()
        // Emptied before the size is tested, so the drawn line also disappears when no selection
        // comes of it.
        drawn.set([])
        const box = boxAround(points)
        // Less than a pixel in either direction counts as a click, as does a press without a move,
        // whose box has no size. In the replacing way that removes the selection; in the other
        // ways it leaves the selection alone.
        if (box.width < 1 || box.height < 1) {
          if (way === 'replace') editor.change('取消选区', (scene) => ({ ...scene, selection: null }))
          return
        }
        const added = maskOfPath(new Path2D(outline(shape, points)), box)
        editor.change('选区', (scene) => ({ ...scene, selection: combineSelections(scene.selection, added, way) }))
      },
      cancel: () => drawn.set([]),
    }
  }

  return {
    id: 'select',
    label: '选区',
    icon: Lasso,
    key: 'm',
    section: 'select',
    cursor: 'crosshair',
    press,
    Panel: ({ editor }) => <SelectPanel editor={editor} settings={settings} />,
    Overlay: ({ editor }) => <DrawnOutline editor={editor} settings={settings} drawn={drawn} />,
  }
}

function SelectPanel({ editor, settings }: ToolProps & { readonly settings: Store<Settings> }) {
  const { shape, how } = useStore(settings)
  // Buttons that need a selection are disabled without one, and making a mask also needs a chosen
  // layer, which is why its handler can take layerId as given.
  const { selection, layerId } = useStore(editor.state)
  return (
    <>
      <Segmented
        label="形状"
        value={shape}
        options={SHAPES}
        onChange={(next) => settings.set({ ...settings.getSnapshot(), shape: next })}
      />
      <Segmented
        label="与现有选区"
        value={how}
        options={WAYS}
        onChange={(next) => settings.set({ ...settings.getSnapshot(), how: next })}
      />
      <div className="editor-row">
        <Button
          size="small"
          disabled={!selection}
          onClick={() =>
            editor.change('反选', (scene) => ({
              ...scene,
              selection: scene.selection && invertedMask(scene.selection),
            }))
          }
        >
          反选
        </Button>
        <Button
          size="small"
          disabled={!selection}
          onClick={() => editor.change('取消选区', (scene) => ({ ...scene, selection: null }))}
        >
          取消选区
        </Button>
      </div>
      <div className="editor-row">
        <Button size="small" onClick={() => void fillSelection(editor)}>
          填充颜色
        </Button>
        <Button size="small" disabled={!selection} onClick={() => void clearSelection(editor)}>
          清除内容
        </Button>
        <Button size="small" disabled={!selection || !layerId} onClick={() => addMask(editor, layerId!)}>
          变为蒙版
        </Button>
      </div>
    </>
  )
}

interface DrawnProps extends ToolProps {
  readonly settings: Store<Settings>
  readonly drawn: Store<readonly Point[]>
}

function DrawnOutline({ editor, settings, drawn }: DrawnProps) {
  const view = useStore(editor.view)
  const points = useStore(drawn)
  // After the press there is a single point, so the outline first appears with the first move.
  if (points.length < 2) return null
  // Points are turned into stage positions before the path is built, so the svg needs no transform
  // of its own and follows changes of the view.
  const path = outline(
    settings.getSnapshot().shape,
    points.map((point) => stagePoint(view, point)),
  )
  return (
    <svg className="editor-overlay">
      <path className="editor-marching" d={path} />
    </svg>
  )
}
