/*
 * Lets the user crop, move, add, rename and delete artboards, on the canvas and in a panel. A drag
 * works on the document as it was at the press: each move only previews a new box, and the end
 * commits one change. Sizes from drags and from the number fields go through the same check for
 * whole pixels and the largest picture. The overlay draws the frame, its handles and lines at the
 * thirds around the chosen artboard.
 */
import { Crop, Plus, Trash2 } from 'lucide-react'
import { MAX_PIXELS, MAX_SIDE } from '#shared/extensions/editor/parameters/rules.ts'
import { clamp } from '#shared/kit/values.ts'
import { Button, IconButton } from '../../../ui/button.tsx'
import { TextInput } from '../../../ui/field.tsx'
import { useStore } from '../../../ui/use-store.ts'
import { NumberField } from '../../controls/number-field.tsx'
import { type Box, cornersOf, type Point } from '../../document/geometry.ts'
import { newId } from '../../document/layers.ts'
import type { Artboard, EditorDocument } from '../../document/types.ts'
import { type EditorView, stagePoint } from '../../drawing/view.ts'
import type { Editor, EditorTool, ToolPointer, ToolProps } from '../../editor/types.ts'

const MOST_ARTBOARDS = 16
const GAP = 80
const REACH = 10

/** Which sides a handle moves: -1 the left or upper one, 1 the right or lower one. */
type Grip = readonly [-1 | 0 | 1, -1 | 0 | 1]
/**
 * The order decides which handle wins when several lie within reach on a small artboard: gripAt
 * takes the first, beginning at the upper left.
 */
const GRIPS: readonly Grip[] = [
  [-1, -1],
  [0, -1],
  [1, -1],
  [1, 0],
  [1, 1],
  [0, 1],
  [-1, 1],
  [-1, 0],
]

/**
 * Maps -1, 0 and 1 to the start, the middle and the end of a side: for a width of 200 they add 0,
 * 100 and 200 to x.
 */
const pointOf = ({ x, y, width, height }: Box, [across, down]: Grip): Point => ({
  x: x + (width * (across + 1)) / 2,
  y: y + (height * (down + 1)) / 2,
})

/** Whole pixels, and never more than a picture may have. */
function allowed({ x, y, width, height }: Box): Box {
  const columns = clamp(Math.round(width), 1, MAX_SIDE)
  // The width is settled first and the height gets what the pixel limit leaves, so a box that is
  // too large loses rows and not columns.
  const rows = clamp(Math.round(height), 1, Math.min(MAX_SIDE, Math.floor(MAX_PIXELS / columns)))
  return { x: Math.round(x), y: Math.round(y), width: columns, height: rows }
}

/**
 * A side moves only if its part of the grip is not 0, and the sign turns a pull to the left on a
 * left handle into growth.
 */
function resized(box: Box, [across, down]: Grip, dx: number, dy: number): Box {
  const width = Math.max(1, Math.round(box.width + across * dx))
  const height = Math.max(1, Math.round(box.height + down * dy))
  const next = allowed({ ...box, width, height })
  // For a left or upper handle the opposite edge must stay put, so the position is counted back
  // from it using the size after clamping. With x 100 and width 200, a left handle moved by 30
  // gives width 170 and x 300 - 170 = 130.
  return {
    ...next,
    x: across === -1 ? Math.round(box.x + box.width) - next.width : next.x,
    y: down === -1 ? Math.round(box.y + box.height) - next.height : next.y,
  }
}

const withArtboard = (document: EditorDocument, id: string, change: Partial<Artboard>): EditorDocument => ({
  ...document,
  artboards: document.artboards.map((each) => (each.id === id ? { ...each, ...change } : each)),
})

function changeArtboard(editor: Editor, label: string, id: string, change: Partial<Artboard>): void {
  editor.change(label, (scene) => ({ ...scene, document: withArtboard(scene.document, id, change) }))
}

/**
 * Both points are converted by stagePoint before they are compared, so REACH is a distance on the
 * stage and not in the document.
 */
function gripAt(view: EditorView, box: Box, at: Point): Grip | null {
  const point = stagePoint(view, at)
  return (
    GRIPS.find((grip) => {
      const { x, y } = stagePoint(view, pointOf(box, grip))
      return Math.hypot(x - point.x, y - point.y) <= REACH
    }) ?? null
  )
}

/**
 * The right and lower edges are left out, so two artboards that touch never both contain the same
 * point.
 */
const contains = ({ x, y, width, height }: Box, at: Point): boolean =>
  at.x >= x && at.y >= y && at.x < x + width && at.y < y + height

function press(editor: Editor, start: ToolPointer) {
  const { document, artboardId } = editor.state.getSnapshot()
  const chosen = document.artboards.find(({ id }) => id === artboardId)!
  // Handles of the chosen artboard are tried first, since they reach beyond its edge and may lie
  // over another one. Otherwise the last artboard in the list that contains the point is taken,
  // and none at all means no drag.
  const grip = gripAt(editor.view.getSnapshot(), chosen, start)
  const artboard = grip ? chosen : document.artboards.findLast((each) => contains(each, start))
  if (!artboard) return null
  const { id } = artboard
  editor.select({ artboardId: id })
  // Stays null until the pointer moves, so a plain click selects the artboard without making a
  // change.
  let box: Box | null = null
  return {
    move(to: ToolPointer) {
      // Measured from the press and applied to the artboard as it was then, so rounding does not
      // add up over many moves.
      const [dx, dy] = [to.x - start.x, to.y - start.y]
      box = grip ? resized(artboard, grip, dx, dy) : allowed({ ...artboard, x: artboard.x + dx, y: artboard.y + dy })
      editor.preview(withArtboard(document, id, box))
    },
    end() {
      if (box) changeArtboard(editor, grip ? '裁剪' : '移动画板', id, box)
    },
    cancel: () => editor.preview(null),
  }
}

function addArtboard(editor: Editor): void {
  editor.change('新建画板', (scene) => {
    const { artboards } = scene.document
    const { width, height, y } = artboards.find(({ id }) => id === scene.artboardId)!
    // Placed 80 to the right of the furthest right edge of all artboards, level with the chosen
    // one and of the same size. If the furthest edge is at 1000, the new one starts at 1080.
    const x = Math.max(...artboards.map((each) => each.x + each.width)) + GAP
    const names = new Set(artboards.map(({ name }) => name))
    // Counts up past names already taken: with three artboards, one of them already numbered 4,
    // the new one gets 5.
    let number = artboards.length + 1
    while (names.has(`画板 ${number}`)) number++
    const artboard: Artboard = { id: newId(), name: `画板 ${number}`, x, y, width, height }
    const document = { ...scene.document, artboards: [...artboards, artboard] }
    return { ...scene, document, artboardId: artboard.id }
  })
}

function deleteArtboard(editor: Editor, id: string): void {
  editor.change('删除画板', (scene) => {
    const artboards = scene.document.artboards.filter((each) => each.id !== id)
    // The last artboard is never removed; the scene is returned as it was.
    return artboards.length === 0 ? scene : { ...scene, document: { ...scene.document, artboards } }
  })
}

export const createArtboardTool = (): EditorTool => ({
  id: 'artboard',
  label: '裁剪与画板',
  icon: Crop,
  key: 'c',
  section: 'move',
  cursor: 'default',
  press,
  Panel: ArtboardPanel,
  Overlay: ArtboardOverlay,
})

function ArtboardPanel({ editor }: ToolProps) {
  const { document, artboardId } = useStore(editor.state)
  const { artboards } = document
  const chosen = artboards.find(({ id }) => id === artboardId)!
  // The whole box is checked again, not just the changed field, so a larger width can also lower
  // the height to stay within the pixel limit.
  const set = (change: Partial<Box>) => changeArtboard(editor, '裁剪', chosen.id, allowed({ ...chosen, ...change }))
  return (
    <>
      <ul className="editor-artboards">
        {artboards.map((artboard) => (
          <li key={artboard.id} data-current={artboard.id === artboardId || undefined}>
            <TextInput
              key={artboard.name}
              aria-label="画板名称"
              defaultValue={artboard.name}
              maxLength={160}
              onFocus={() => editor.select({ artboardId: artboard.id })}
              onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
              onBlur={(event) => {
                // A name is committed on leaving the field, and Enter merely leaves it. Control
                // characters become spaces before trimming, so a name made only of them counts as
                // empty.
                const name = event.currentTarget.value.replaceAll(/[\u0000-\u001f\u007f]/g, ' ').trim()
                // The field is uncontrolled, so the old name has to be written back by hand.
                if (!name) event.currentTarget.value = artboard.name
                else if (name !== artboard.name) changeArtboard(editor, '重命名画板', artboard.id, { name })
              }}
            />
            <IconButton
              icon={Trash2}
              label={`删除“${artboard.name}”`}
              size="small"
              disabled={artboards.length === 1}
              onClick={() => deleteArtboard(editor, artboard.id)}
            />
          </li>
        ))}
      </ul>
      <div className="editor-row">
        <NumberField label="宽" value={chosen.width} min={1} max={MAX_SIDE} onChange={(width) => set({ width })} />
        <NumberField label="高" value={chosen.height} min={1} max={MAX_SIDE} onChange={(height) => set({ height })} />
      </div>
      <Button
        icon={Plus}
        size="small"
        disabled={artboards.length >= MOST_ARTBOARDS}
        onClick={() => addArtboard(editor)}
      >
        新建画板
      </Button>
      <p className="editor-hint">拖动边框裁剪画面，边框外的内容会保留在图层里。</p>
    </>
  )
}

function ArtboardOverlay({ editor }: ToolProps) {
  const view = useStore(editor.view)
  const { artboards } = useStore(editor.shown)
  const { artboardId } = useStore(editor.state)
  // The box comes from the shown document and the choice from the state, so the chosen artboard is
  // looked up anew and nothing is drawn if it is not there.
  const chosen = artboards.find(({ id }) => id === artboardId)
  if (!chosen) return null
  const corners = cornersOf(chosen).map((corner) => stagePoint(view, corner))
  // Each part gives one vertical and one horizontal line, so 1/3 and 2/3 make four in all.
  const thirds = [1, 2].flatMap((part) => {
    const at = (x: number, y: number) =>
      stagePoint(view, { x: chosen.x + chosen.width * x, y: chosen.y + chosen.height * y })
    return [
      [at(part / 3, 0), at(part / 3, 1)],
      [at(0, part / 3), at(1, part / 3)],
    ] as const
  })
  return (
    <svg className="editor-overlay editor-handles">
      {thirds.map(([from, to], index) => (
        <line key={index} className="editor-third" x1={from.x} y1={from.y} x2={to.x} y2={to.y} />
      ))}
      <polygon points={corners.map(({ x, y }) => `${x},${y}`).join(' ')} />
      {GRIPS.map((grip) => {
        // The square is 8 wide, and moving it back by 4 centres it on the handle point.
        const { x, y } = stagePoint(view, pointOf(chosen, grip))
        return <rect key={grip.join()} x={x - 4} y={y - 4} width={8} height={8} rx={2} />
      })}
    </svg>
  )
}
