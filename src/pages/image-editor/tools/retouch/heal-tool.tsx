/*
 * Fills the spots a user paints over in a pixel layer with picture content from around them.
 * Releasing a stroke puts a job into a queue; when its turn comes, the job looks the layer up
 * again, turns the stroke into a mask limited by the selection, has the fill computed and puts a
 * new raster into the layer. Painted marks stay on the picture until as many jobs have ended as
 * there are marks, so the marks, the queue and the count of ended jobs have to stay in step.
 */
import { Bandage } from 'lucide-react'
import { createStore, type Store } from '#shared/kit/store.ts'
import { clamp } from '#shared/kit/values.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { createQueue } from '#shared/kit/waiting.ts'
import { useStore } from '../../../ui/use-store.ts'
import { Slider } from '../../controls/slider.tsx'
import type { Point } from '../../document/geometry.ts'
import { findLayer } from '../../document/layers.ts'
import { readingRaster, writingRaster } from '../../document/raster.ts'
import { inTurns } from '../../document/turns.ts'
import type { Box, Mask, PixelLayer, Raster } from '../../document/types.ts'
import type { Editor, EditorTool, ToolProps } from '../../editor/types.ts'
import { replaceIfSame } from '../../layers/commands.ts'
import { coverageOf, createMarks, type Mark, MarksOverlay } from '../../stage/marks.tsx'
import { createFirstSize } from '../first-size.ts'
import { TipOutline } from '../paint/tip-outline.tsx'
import { coveredOf, markableLayer, partAround, partUnder, valuesOf } from './marked-part.ts'

const COLORS = { heal: '#e5484d' }
const LEAST_MARGIN = 128

/** The layer's pixels with a part of them filled from the picture around it. */
async function healed(editor: Editor, layer: PixelLayer, mask: Mask, signal: AbortSignal): Promise<Raster | null> {
  const { raster } = layer
  const part = partUnder(layer, mask)
  if (!part) return null

  // Pixels and mask are read over the same area, so they match pixel for pixel. The seed comes
  // from the marked part and not from the area, so a second attempt over a larger area keeps the
  // same seed.
  async function fillWithin(area: Box): Promise<Raster> {
    const pixels = (await inTurns(readingRaster(raster, area), signal)).data.buffer
    const marked = await valuesOf(mask, area, signal)
    const result = await editor.compute('heal', area, { seed: seedOf(part!) }, { pixels, mask: marked }, signal)
    return inTurns(writingRaster(raster, { left: area.x, top: area.y }, result), signal)
  }

  // The margin is one and a half times the longer side of the spot, but at least 128 pixels: a
  // spot of 40 by 20 gets 128, one of 200 by 100 gets 300. Near an edge the area is cut off at the
  // raster.
  const near = partAround(layer, part, Math.max(LEAST_MARGIN, Math.round(Math.max(part.width, part.height) * 1.5)))
  try {
    return await fillWithin(near)
  } catch (failure) {
    // Only a lack of donor pixels is worth another attempt, this time over the whole raster. If
    // the first area was already the whole raster, the same request would be repeated, so the
    // error goes on to the caller.
    const isWhole = near.width === raster.width && near.height === raster.height
    if (errorCode(failure) !== 'EDITOR_JOB_NO_DONOR' || isWhole) throw failure
    return fillWithin({ x: 0, y: 0, width: raster.width, height: raster.height })
  }
}

/** The same spot is always filled in the same way. */
const seedOf = ({ x, y, width, height }: Box): number => (x * 7919 + y * 104_729 + width * 31 + height) >>> 0

export function createHealTool(): EditorTool {
  const size = createStore(40)
  const pointer = createStore<Point | null>(null)
  const marks = createMarks<'heal'>()
  /** A stroke that is drawn while another one is filled waits for its result. */
  const inTurn = createQueue()
  // Counts the strokes whose job has ended, including those that found no layer or no pixels to
  // fill.
  let taken = 0
  const enter = createFirstSize(1 / 40, size.set)

  async function heal(editor: Editor, id: string, mark: Mark<'heal'>): Promise<void> {
    await editor.run('正在修复', async (signal) => {
      // State is read when the job starts and not when the stroke ends, so a stroke that had to
      // wait works on the pixels the one before it left behind. By then the layer may be gone, and
      // the job ends without a change.
      const { document, selection } = editor.state.getSnapshot()
      const layer = findLayer(document.layers, id)
      if (layer?.kind !== 'pixels') return
      const raster = await healed(editor, layer, coveredOf(layer, coverageOf([mark], 'heal')!, selection), signal)
      // The filled pixels no longer match any settings the layer was drawn from, so drawnFrom is
      // cleared together with the change of raster.
      if (raster) replaceIfSame(editor, '修复', [layer], () => ({ ...layer, raster, drawnFrom: null }))
      else editor.say('标记的地方没有这个图层的内容。')
    })
    taken += 1
    tidy()
  }

  /** Marks stay until the last of them is filled. */
  function tidy(): void {
    // With two strokes waiting, the first job leaves taken at 1 against 2 marks and nothing is
    // cleared; the second makes it 2, and marks and count start over together.
    if (marks.getSnapshot().length > taken) return
    marks.clear()
    taken = 0
  }

  return {
    id: 'heal',
    label: '修复',
    icon: Bandage,
    key: 'j',
    section: 'retouch',
    cursor: 'none',
    enter,
    hover: (_editor, at) => pointer.set(at),
    press(editor, start) {
      const layer = markableLayer(editor)
      if (!layer) return null
      const stroke = marks.begin('heal', size.getSnapshot(), start)
      return {
        ...stroke,
        end(at) {
          stroke.end(at)
          // The mark is picked at release, because by the time the job runs a later stroke may be
          // the last in the list.
          const mark = marks.getSnapshot().at(-1)!
          void inTurn(() => heal(editor, layer.id, mark))
        },
        cancel() {
          stroke.cancel()
          // A job can end while this stroke is still open, so cancelling has to check as well
          // whether the remaining marks are all filled.
          tidy()
        },
      }
    },
    keyDown(_editor, { key, ctrlKey, metaKey, altKey }) {
      if (ctrlKey || metaKey || altKey || (key !== '[' && key !== ']')) return false
      const now = size.getSnapshot()
      // Steps are about 15 percent and at least one pixel, held between 4 and 400: from 40 the
      // size goes up to 46 or down to 35, from 4 up to 5.
      size.set(Math.round(clamp(key === ']' ? Math.max(now + 1, now * 1.15) : Math.min(now - 1, now / 1.15), 4, 400)))
      return true
    },
    Panel: () => <HealPanel size={size} />,
    Overlay: ({ editor }) => (
      <>
        <MarksOverlay editor={editor} marks={marks} colors={COLORS} />
        <SpotOutline editor={editor} size={size} pointer={pointer} />
      </>
    ),
  }
}

function HealPanel({ size }: { readonly size: Store<number> }) {
  return (
    <>
      <Slider label="大小" value={useStore(size)} min={4} max={400} onInput={size.set} onChange={size.set} />
      <p className="editor-hint">涂抹要去掉的东西，松开后会用周围的画面填补。</p>
    </>
  )
}

interface OutlineProps extends ToolProps {
  readonly size: Store<number>
  readonly pointer: Store<Point | null>
}

function SpotOutline({ editor, size, pointer }: OutlineProps) {
  const diameter = useStore(size)
  return <TipOutline editor={editor} size={diameter} pointer={pointer} />
}
