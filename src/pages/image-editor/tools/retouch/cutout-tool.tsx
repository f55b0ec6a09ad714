/*
 * Cuts a subject out of a pixel layer by giving the layer a mask. The user first drags a box
 * around the subject, then corrects the result with strokes that keep or remove parts. Each
 * finished box or stroke starts a new cut from the box and all strokes so far, and the newest cut
 * ends the one before. Stores held by the tool connect the press handlers, the panel and the
 * overlay, which shows a rough mask, the strokes, the box or the brush outline.
 */
import { Scissors } from 'lucide-react'
import { useEffect, useMemo, useRef } from 'react'
import { createStore, type ReadableStore, type Store } from '#shared/kit/store.ts'
import { Button } from '../../../ui/button.tsx'
import { Segmented, Switch } from '../../../ui/field.tsx'
import { useStore } from '../../../ui/use-store.ts'
import { Slider } from '../../controls/slider.tsx'
import { type Box, boxAround, type Point } from '../../document/geometry.ts'
import { updateLayer } from '../../document/layers.ts'
import type { Mask, PixelLayer } from '../../document/types.ts'
import { stagePoint } from '../../drawing/view.ts'
import type { Editor, EditorTool, ToolPointer, ToolProps } from '../../editor/types.ts'
import { chosenLayer } from '../../layers/commands.ts'
import { onStage } from '../../stage/css-matrix.ts'
import { createMarks, type Marks, MarksOverlay } from '../../stage/marks.tsx'
import { createFirstSize } from '../first-size.ts'
import { TipOutline } from '../paint/tip-outline.tsx'
import { markableLayer } from './marked-part.ts'
import { createCutter, type Guide, shadeOf } from './cutout.ts'

const MODES = [
  { value: 'box', label: '方框' },
  { value: 'keep', label: '保留' },
  { value: 'remove', label: '去除' },
] as const
const COLORS = { keep: '#4cb782', remove: '#e5484d' }

interface Settings {
  /**
   * In 'box' mode a drag draws the box; the other two modes say what a stroke means.
   */
  readonly mode: 'box' | Guide
  readonly size: number
  /** The whole picture is seen, what is cut away in red. */
  readonly compares: boolean
}

/** The layer that the box and the strokes are about. */
interface Session {
  readonly layerId: string
  readonly box: Box
}

export function createCutoutTool(): EditorTool {
  const settings = createStore<Settings>({ mode: 'box', size: 40, compares: false })
  const session = createStore<Session | null>(null)
  const pointer = createStore<Point | null>(null)
  const marks = createMarks<Guide>()
  const cutOut = createCutter()
  const enter = createFirstSize(1 / 40, (size) => settings.set({ ...settings.getSnapshot(), size }))
  // From how many strokes a mask was made. The key is the mask object itself, so when the layer
  // has an earlier mask again, its count is found. Weak keys let masks go that nothing else holds.
  const strokesOf = new WeakMap<Mask, number>()
  /** The strokes are seen until the mask has followed them. */
  const isMarking = createStore(false)
  /** Stands in for the layer's mask until the exact one is there. */
  const rough = createStore<Mask | null>(null)
  // A count and not a flag, because a new cut begins before the one it ends has settled.
  let running = 0

  async function run(editor: Editor): Promise<void> {
    const subject = session.getSnapshot()
    // Kept for the whole run, as more strokes may be drawn before the mask is there.
    const strokes = marks.getSnapshot()
    if (!subject) return
    running += 1
    const mask = await cutOut(editor, { ...subject, marks: strokes }, (next) => {
      rough.set(next)
      // The rough mask already shows what the strokes did, so they can go. The closing null says
      // nothing about that and leaves them.
      if (next) isMarking.set(false)
    })
    running -= 1
    // Counts the strokes that went into this mask, not those present by now.
    if (mask) strokesOf.set(mask, strokes.length)
    // A stroke begun in the meantime has changed the list; it stays visible until its own cut is
    // done.
    if (marks.getSnapshot() === strokes) isMarking.set(false)
  }

  /** A stroke whose result was undone does not guide the next cut. */
  function forgetUndone(editor: Editor): void {
    // After three strokes and one undo the layer has the mask made from two, so the third stroke
    // is dropped here. A mask that did not come from this tool has no count and leaves the strokes
    // alone.
    const mask = chosenLayer(editor.state.getSnapshot())?.mask
    const count = mask && strokesOf.get(mask)
    // During a cut the layer's mask is still behind the strokes, and the newest one would wrongly
    // be taken for undone.
    if (count === undefined || count === null || running > 0) return
    while (marks.getSnapshot().length > count) marks.undo()
  }

  function drawBox(editor: Editor, layerId: string, start: ToolPointer) {
    // Dragging overwrites the session at once so that the outline follows; this brings the old box
    // back after a cancel or a mere click.
    const before = session.getSnapshot()
    const to = (at: Point) => session.set({ layerId, box: boxAround([start, at]) })
    return {
      move: to,
      end(at: Point) {
        to(at)
        const { width, height } = session.getSnapshot()!.box
        // Measured on the stage: a box 6 document pixels wide at scale 0.5 covers 3 there and
        // counts as a click. One side that is too short is enough.
        if (width * editor.view.getSnapshot().scale < 4 || height * editor.view.getSnapshot().scale < 4) {
          session.set(before)
          return
        }
        // The strokes belonged to the old box and must be gone before the run reads them.
        marks.clear()
        void run(editor)
      },
      cancel: () => session.set(before),
    }
  }

  return {
    id: 'cutout',
    label: '抠图',
    icon: Scissors,
    key: 'k',
    section: 'retouch',
    cursor: 'crosshair',
    enter,
    hover: (_editor, at) => pointer.set(at),
    press(editor, start) {
      const layer = markableLayer(editor)
      if (!layer) return null
      const { mode, size } = settings.getSnapshot()
      if (mode === 'box') return drawBox(editor, layer.id, start)
      // A cut needs a box, and one drawn on another layer does not count.
      if (session.getSnapshot()?.layerId !== layer.id) {
        editor.say('请先用方框框住主体。')
        return null
      }
      // Must come before the new stroke begins, which would itself exceed the mask's count and be
      // dropped.
      forgetUndone(editor)
      const stroke = marks.begin(mode, size, start)
      isMarking.set(true)
      return {
        ...stroke,
        end(at) {
          // The stroke has to be complete before the run takes its snapshot of the marks.
          stroke.end(at)
          void run(editor)
        },
      }
    },
    Panel: ({ editor }) => (
      <CutoutPanel
        editor={editor}
        settings={settings}
        session={session}
        takeBack={() => {
          // Strokes already undone go first, so that the one taken back is the last that still has
          // an effect. Without any stroke left to take back, no cut is started.
          forgetUndone(editor)
          if (marks.undo()) void run(editor)
        }}
        marks={marks}
      />
    ),
    Overlay: ({ editor }) => (
      <>
        <Shade editor={editor} settings={settings} session={session} rough={rough} />
        <Strokes editor={editor} settings={settings} isMarking={isMarking} marks={marks} />
        <Guides editor={editor} settings={settings} session={session} pointer={pointer} />
      </>
    ),
  }
}

/**
 * The panel can read the session and the strokes but not change them; taking a stroke back goes
 * through the given function.
 */
interface PanelProps extends ToolProps {
  readonly settings: Store<Settings>
  readonly session: ReadableStore<Session | null>
  readonly marks: ReadableStore<readonly unknown[]>
  readonly takeBack: () => void
}

/**
 * What to do in each mode; in 'box' mode the hint gives way to the next one once the layer is cut.
 */
const HINTS: Readonly<Record<Settings['mode'], string>> = {
  box: '拖出方框，框住要保留的主体。',
  keep: '在少了的地方涂抹，把它找回来。',
  remove: '在多出来的地方涂抹，把它去掉。',
}

const CUT_HINT = '边缘不准的地方，用“保留”和“去除”涂抹修正。'

function CutoutPanel({ editor, settings, session, marks, takeBack }: PanelProps) {
  const { mode, size, compares } = useStore(settings)
  const strokes = useStore(marks)
  const layer = chosenLayer(useStore(editor.state))
  const isCut = useStore(session)?.layerId === layer?.id && layer?.mask !== null
  const set = (change: Partial<Settings>) => settings.set({ ...settings.getSnapshot(), ...change })
  return (
    <>
      <Segmented
        label="标记方式"
        value={mode}
        options={MODES}
        // What is to come back can only be marked where it is seen.
        onChange={(next) => set({ mode: next, compares: next === 'keep' || (next !== 'box' && compares) })}
      />
      {mode !== 'box' && (
        <Slider
          label="大小"
          value={size}
          min={4}
          max={400}
          onInput={(next) => set({ size: next })}
          onChange={(next) => set({ size: next })}
        />
      )}
      <p className="editor-hint">{mode === 'box' && isCut ? CUT_HINT : HINTS[mode]}</p>
      <div className="editor-row">
        <Switch
          label="对照原图"
          value={compares}
          disabled={!layer?.mask}
          onChange={(next) => set({ compares: next })}
          showLabel
        />
        <span className="editor-space" />
        <Button size="small" disabled={strokes.length === 0} onClick={takeBack}>
          撤去上一笔
        </Button>
      </div>
    </>
  )
}

interface ShadeProps extends ToolProps {
  readonly settings: Store<Settings>
  readonly session: Store<Session | null>
  readonly rough: Store<Mask | null>
}

/** Shows the rough mask while there is one; to compare, the whole picture with what is cut away in red. */
function Shade({ editor, settings, session, rough }: ShadeProps) {
  const { compares } = useStore(settings)
  const scene = useStore(editor.state)
  const layer = chosenLayer(scene)
  const isOwn = useStore(session)?.layerId === layer?.id
  const stand = useStore(rough)
  // A rough mask counts for the layer the session is about. With another layer chosen, that
  // layer's own mask is used.
  const mask = (isOwn && stand) || layer?.mask
  const isCompared = compares && layer?.kind === 'pixels' && Boolean(mask)
  // To compare, the layer is previewed without a mask, and the red picture on top marks what the
  // mask hides.
  const shown = isCompared ? null : mask
  // Without a difference from the layer's real mask no preview is needed.
  const isChanged = layer !== null && shown !== layer.mask
  const { document } = scene
  const id = layer?.id
  useEffect(() => {
    if (!isChanged) return
    // The preview is a changed copy of the document; the document in the state keeps its mask. The
    // cleanup takes the preview away when the shown mask changes or the tool is left.
    editor.preview(updateLayer(document, id!, (masked) => ({ ...masked, mask: shown ?? null })))
    return () => editor.preview(null)
  }, [editor, document, id, isChanged, shown])
  return isCompared && <ShadePicture editor={editor} layer={layer} mask={mask!} />
}

function ShadePicture({ editor, layer, mask }: ToolProps & { readonly layer: PixelLayer; readonly mask: Mask }) {
  const element = useRef<HTMLCanvasElement>(null)
  const view = useStore(editor.view)
  const { raster } = layer
  // Depends on the raster and the mask alone, so zooming or moving the layer does not compute the
  // picture again.
  const { picture, density } = useMemo(() => shadeOf({ raster } as PixelLayer, mask), [raster, mask])
  useEffect(() => element.current!.getContext('2d')!.putImageData(picture, 0, 0), [picture])
  return (
    <canvas
      ref={element}
      className="editor-laid"
      width={picture.width}
      height={picture.height}
      style={{ transform: onStage(view, layer, density) }}
    />
  )
}

interface StrokesProps extends ToolProps {
  readonly settings: Store<Settings>
  readonly isMarking: Store<boolean>
  readonly marks: Marks<Guide>
}

function Strokes({ editor, settings, isMarking, marks }: StrokesProps) {
  const { compares } = useStore(settings)
  // While comparing, the strokes stay visible even after their cut is done.
  const isShown = useStore(isMarking) || compares
  return isShown && <MarksOverlay editor={editor} marks={marks} colors={COLORS} />
}

interface GuidesProps extends ToolProps {
  readonly settings: Store<Settings>
  readonly session: Store<Session | null>
  readonly pointer: Store<Point | null>
}

function Guides({ editor, settings, session, pointer }: GuidesProps) {
  const { mode, size } = useStore(settings)
  const view = useStore(editor.view)
  const { layerId } = useStore(editor.state)
  const drawn = useStore(session)
  // In the stroke modes the brush outline takes the place of the box.
  if (mode !== 'box') return <TipOutline editor={editor} size={size} pointer={pointer} />
  // A box drawn for another layer is not shown on this one.
  if (drawn?.layerId !== layerId) return null
  const { x, y } = stagePoint(view, drawn!.box)
  // stagePoint converts the corner; the sides still have to be scaled to the stage here.
  const [width, height] = [drawn!.box.width * view.scale, drawn!.box.height * view.scale]
  return (
    <svg className="editor-overlay">
      <rect className="editor-marching" data-under x={x} y={y} width={width} height={height} />
      <rect className="editor-marching" x={x} y={y} width={width} height={height} />
    </svg>
  )
}
