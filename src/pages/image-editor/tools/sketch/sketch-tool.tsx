/*
 * Lets the user straighten a photographed sheet by dragging its four corners, or clean it and
 * extract its lines with a preview on the stage. Each tool has one store for settings and one for
 * corners, shared by pointer, keys, panel and overlay, so that a change made in one shows in the
 * others. Corners hold for one exact layer object, and `quadFor` supplies a starting rectangle for
 * any other. The commands read the stores when they begin and update them only after their change
 * has been applied.
 */
import { ScanLine } from 'lucide-react'
import { useState } from 'react'
import { MAX_PIXELS, MAX_SIDE } from '#shared/extensions/editor/parameters/rules.ts'
import { isConvex } from '#shared/extensions/editor/parameters/sketch.ts'
import { createStore, type Store } from '#shared/kit/store.ts'
import { clamp } from '#shared/kit/values.ts'
import { Button } from '../../../ui/button.tsx'
import { Segmented, Switch } from '../../../ui/field.tsx'
import { useStore } from '../../../ui/use-store.ts'
import { ColorField } from '../../controls/color-field.tsx'
import { NumberField } from '../../controls/number-field.tsx'
import { Slider } from '../../controls/slider.tsx'
import { type Box, cornersOf, type Point } from '../../document/geometry.ts'
import { boundsOfLayer, isLocked } from '../../document/layers.ts'
import type { Quad } from '../../document/transforms.ts'
import type { PixelLayer, Size } from '../../document/types.ts'
import { fittedTo, stagePoint } from '../../drawing/view.ts'
import type { Editor, EditorTool, Scene, ToolPointer, ToolProps } from '../../editor/types.ts'
import { chosenLayer, paperOfDocument } from '../../layers/commands.ts'
import { sizeOfSheet } from './paper-shape.ts'
import { startPreview } from './preview.ts'
import { cleanLayer, rectifyLayer } from './processing.ts'
import { FIRST_SETTINGS, type SketchMode, type SketchSettings } from './settings.ts'

/** So far inside the picture's edges the corners wait for the user. */
const MARGIN = 0.1
/**
 * Counted on the stage, not in the document, so a corner is equally easy to grab at every zoom.
 */
const REACH = 16

/** Where the user has put the corners of one layer's sheet, in the document's pixels. */
interface PlacedCorners {
  /**
   * Compared by identity: an edit that puts a new object in the layer's place makes the corners
   * lapse.
   */
  readonly layer: PixelLayer
  readonly quad: Quad
}

interface SketchState {
  readonly settings: Store<SketchSettings>
  readonly corners: Store<PlacedCorners | null>
}

const pixelLayerOf = (scene: Scene): PixelLayer | null => {
  const layer = chosenLayer(scene)
  return layer?.kind === 'pixels' ? layer : null
}

/**
 * The corners to show and to use: the placed ones if they belong to this layer, otherwise a
 * rectangle inside its bounds. For bounds of 1000 by 800 at the origin it starts at (100, 80) and
 * measures 800 by 640.
 */
function quadFor(placed: PlacedCorners | null, layer: PixelLayer): Quad {
  if (placed?.layer === layer) return placed.quad
  const { x, y, width, height } = boundsOfLayer(layer)!
  const [left, top] = [width * MARGIN, height * MARGIN]
  return cornersOf({ x: x + left, y: y + top, width: width - left * 2, height: height - top * 2 })
}

const within = ({ x, y, width, height }: Box, at: Point): Point => ({
  x: clamp(at.x, x, x + width),
  y: clamp(at.y, y, y + height),
})

/**
 * `sizeOfSheet` takes the photograph to start at zero and its middle to lie at half its size, so
 * the corners are first measured from the layer's upper left.
 */
const sheetSize = (layer: PixelLayer, quad: Quad): Size => {
  const bounds = boundsOfLayer(layer)!
  const fromCorner = quad.map(({ x, y }) => ({ x: x - bounds.x, y: y - bounds.y })) as unknown as Quad
  return sizeOfSheet(fromCorner, bounds)
}

/**
 * The panel passes the size from its fields. The Enter key passes none, and the size is then
 * estimated from the corners.
 */
async function rectify(editor: Editor, { settings, corners }: SketchState, size?: Size): Promise<void> {
  const scene = editor.state.getSnapshot()
  const layer = pixelLayerOf(scene)
  if (!layer) return
  if (isLocked(scene.document, layer.id)) return editor.say('图层已锁定，请先解锁。')
  const quad = quadFor(corners.getSnapshot(), layer)
  const { crops } = settings.getSnapshot()
  const isDone = await rectifyLayer(editor, layer, quad, size ?? sheetSize(layer, quad), crops)
  if (!isDone) return
  // The sheet has its corners now.
  const sheet = pixelLayerOf(editor.state.getSnapshot())
  // The layer is a new object now, so its old corners no longer apply and `quadFor` would move
  // them inwards. They are set to the edges of the straightened sheet, unless another layer has
  // been chosen in the meantime.
  if (sheet?.id === layer.id) corners.set({ layer: sheet, quad: cornersOf(boundsOfLayer(sheet)!) })
  // The artboard has taken the sheet's size, so the view is fitted to the paper again.
  if (crops) {
    const paper = paperOfDocument(editor.state.getSnapshot().document)
    editor.view.set(fittedTo(editor.view.getSnapshot(), paper))
  }
}

async function clean(editor: Editor, { settings }: SketchState): Promise<void> {
  const layer = pixelLayerOf(editor.state.getSnapshot())
  // The cleaning uses the settings as they are now. They are read again afterwards, so that
  // switching off the preview doesn't undo changes made while it ran.
  const now = settings.getSnapshot()
  if (!layer || !(await cleanLayer(editor, layer, now))) return
  // Otherwise the clean sheet would at once be shown as if it were cleaned again.
  settings.set({ ...settings.getSnapshot(), isShown: false })
}

export function createSketchTool(): EditorTool {
  // Lives outside the components, so settings and corners last when the panel is closed and opened
  // again.
  const state: SketchState = {
    settings: createStore<SketchSettings>(FIRST_SETTINGS),
    corners: createStore<PlacedCorners | null>(null),
  }
  const { settings, corners } = state
  const isRectifying = () => settings.getSnapshot().mode === 'rectify'

  // Starts dragging the nearest corner. Null means that no corner was taken: no pixel layer,
  // another mode, or a press too far away.
  function press(editor: Editor, start: ToolPointer) {
    const layer = pixelLayerOf(editor.state.getSnapshot())
    if (!layer || !isRectifying()) return null
    // Kept as it was, even if null or meant for another layer, so that cancelling restores exactly
    // this.
    const before = corners.getSnapshot()
    const quad = quadFor(before, layer)
    const view = editor.view.getSnapshot()
    const point = stagePoint(view, start)
    const distances = quad.map((corner) => {
      const { x, y } = stagePoint(view, corner)
      return Math.hypot(x - point.x, y - point.y)
    })
    // If two corners are equally near, the first in the quad's order is taken.
    const nearest = distances.indexOf(Math.min(...distances))
    if (distances[nearest]! > REACH) return null
    const bounds = boundsOfLayer(layer)!
    const grip = quad[nearest]!
    // The pointer's movement is added to the corner's own place, so the corner doesn't jump to the
    // pointer: with a corner at 100, a press at 104 and a move to 124 lead to 120. The result is
    // held within the layer's bounds.
    const move = (to: ToolPointer) => {
      const at = within(bounds, { x: grip.x + to.x - start.x, y: grip.y + to.y - start.y })
      const next = quad.with(nearest, at) as unknown as Quad
      // A position that would fold the quad is skipped, and the corner waits at its last valid
      // place. Each step starts from the quad at the press, so skipped ones leave no trace.
      if (isConvex(next)) corners.set({ layer, quad: next })
    }
    // Letting go counts as one more move, so the final position is taken as well.
    return { move, end: move, cancel: () => corners.set(before) }
  }

  return {
    id: 'sketch',
    label: '手绘稿',
    icon: ScanLine,
    section: 'adjust',
    press,
    // Hands on the function that ends the preview and its subscriptions.
    enter: (editor) => startPreview(editor, settings),
    keyDown(editor, { key }) {
      // False leaves the key unhandled. Enter and Escape count only while rectifying, where Escape
      // forgets the placed corners and brings back the starting rectangle.
      if (!isRectifying() || (key !== 'Enter' && key !== 'Escape')) return false
      if (key === 'Enter') void rectify(editor, state)
      else corners.set(null)
      return true
    },
    Panel: ({ editor }) => <SketchPanel editor={editor} state={state} />,
    Overlay: ({ editor }) => <CornersOverlay editor={editor} state={state} />,
  }
}

type PanelProps = ToolProps & { readonly state: SketchState }

const MODES: readonly { readonly value: SketchMode; readonly label: string }[] = [
  { value: 'rectify', label: '矫正' },
  { value: 'clean', label: '清理纸张' },
  { value: 'lineart', label: '线稿' },
]

function SketchPanel({ editor, state }: PanelProps) {
  const scene = useStore(editor.state)
  const settings = useStore(state.settings)
  const layer = pixelLayerOf(scene)
  // Comes after the hooks, which React needs to be called in the same order at every render.
  if (!layer) return <p className="editor-hint">请先选择一个像素图层。</p>
  return (
    <>
      <Segmented
        label="处理"
        value={settings.mode}
        options={MODES}
        onChange={(mode) => state.settings.set({ ...settings, mode, isShown: true })}
      />
      {settings.mode === 'rectify' ? (
        <RectifyFields editor={editor} state={state} layer={layer} />
      ) : (
        <CleaningFields editor={editor} state={state} disabled={isLocked(scene.document, layer.id)} />
      )}
    </>
  )
}

function RectifyFields({ editor, state, layer }: PanelProps & { readonly layer: PixelLayer }) {
  const settings = useStore(state.settings)
  const quad = quadFor(useStore(state.corners), layer)
  // Without placed corners `quadFor` builds a new quad at each render, so the typed size is tied
  // to the coordinates as text and not to the object.
  const place = JSON.stringify(quad)
  const [typed, setTyped] = useState<(Size & { readonly place: string }) | null>(null)
  // A typed size holds until a corner is moved.
  const { width, height } = typed?.place === place ? typed : sheetSize(layer, quad)
  // The fields already limit each side, so only the product is left to check.
  const isTooLarge = width * height > MAX_PIXELS
  // Keeps both numbers now shown, so typing a width also holds the height at its estimate.
  const set = (change: Partial<Size>) => setTyped({ width, height, ...change, place })
  return (
    <>
      <p className="editor-hint">把四个角拖到纸张的角上，再矫正。</p>
      <div className="editor-row">
        <NumberField label="宽" value={width} min={1} max={MAX_SIDE} onChange={(next) => set({ width: next })} />
        <NumberField label="高" value={height} min={1} max={MAX_SIDE} onChange={(next) => set({ height: next })} />
      </div>
      {isTooLarge && <p className="editor-hint">图片最多约2500万像素。</p>}
      <Switch
        label="画板裁剪到纸张"
        value={settings.crops}
        onChange={(crops) => state.settings.set({ ...settings, crops })}
        showLabel
      />
      <Button size="small" disabled={isTooLarge} onClick={() => void rectify(editor, state, { width, height })}>
        矫正纸张
      </Button>
    </>
  )
}

const INKS = [
  { value: 'original', label: '原色' },
  { value: 'black', label: '黑色' },
  { value: 'custom', label: '自选' },
] as const

function CleaningFields({ editor, state, disabled }: PanelProps & { readonly disabled: boolean }) {
  const settings = useStore(state.settings)
  // `change` comes last: any setting turns the preview on, yet the preview switch itself can still
  // turn it off.
  const set = (change: Partial<SketchSettings>) => state.settings.set({ ...settings, isShown: true, ...change })
  // Builds a slider for one number of the settings. `scale` converts between the stored and the
  // shown value: a strength of 0.5 is shown as 50 and divided by 100 on the way back. Rounding to
  // two places removes tails such as 7.000000000000001 from 0.07 * 100.
  const slider = (
    name: 'radius' | 'strength' | 'threshold' | 'gain',
    label: string,
    range: readonly [number, number],
    scale = 1,
    step = 1,
  ) => (
    <Slider
      label={label}
      value={Number((settings[name] * scale).toFixed(2))}
      min={range[0]}
      max={range[1]}
      step={step}
      unit={name === 'radius' ? 'px' : scale === 100 ? '%' : ''}
      disabled={disabled}
      bend={name === 'radius' ? 2 : 1}
      onInput={(value) => set({ [name]: value / scale })}
      onChange={(value) => set({ [name]: value / scale })}
    />
  )
  // Threshold, gain and colour reach the job only for line art, so their controls are hidden while
  // cleaning.
  const isLineArt = settings.mode === 'lineart'
  return (
    <>
      {slider('radius', '范围', [1, 256])}
      {slider('strength', '去除底色', [0, 100], 100)}
      {isLineArt && (
        <>
          {slider('threshold', '忽略浅色', [0, 50], 100)}
          {slider('gain', '线条浓度', [1, 8], 1, 0.1)}
          <div className="editor-row">
            <Segmented
              label="线条颜色"
              value={settings.colorMode}
              options={INKS}
              disabled={disabled}
              onChange={(colorMode) => set({ colorMode })}
            />
            {settings.colorMode === 'custom' && (
              <ColorField
                label="颜色"
                value={settings.color}
                disabled={disabled}
                onInput={(color) => set({ color })}
                onChange={(color) => set({ color })}
              />
            )}
          </div>
        </>
      )}
      <p className="editor-hint">范围应比最粗的线条宽。{isLineArt && '线条以外变为透明。'}</p>
      <div className="editor-row">
        <Button size="small" disabled={disabled} onClick={() => void clean(editor, state)}>
          {isLineArt ? '提取线稿' : '清理纸张'}
        </Button>
        <Switch label="预览" value={settings.isShown} onChange={(isShown) => set({ isShown })} showLabel />
      </div>
    </>
  )
}

function CornersOverlay({ editor, state }: PanelProps) {
  const view = useStore(editor.view)
  const layer = pixelLayerOf(useStore(editor.state))
  const placed = useStore(state.corners)
  const isSeen = useStore(state.settings).mode === 'rectify'
  if (!layer || !isSeen) return null
  // Takes the same quad as `press`, so the circles lie where a corner can be grabbed. Only the
  // positions go through the view; the circles keep their size at every zoom.
  const points = quadFor(placed, layer).map((corner) => stagePoint(view, corner))
  return (
    <svg className="editor-overlay editor-handles">
      <polygon points={points.map(({ x, y }) => `${x},${y}`).join(' ')} />
      {points.map(({ x, y }, index) => (
        <circle key={index} cx={x} cy={y} r={7} fillOpacity={0.35} />
      ))}
    </svg>
  )
}
