/*
 * Lets the user pick a page of a file, optionally drag out a part of it, and set the size in
 * pixels at which it is placed. PageDialog owns page, region and typed width, and works out both
 * sides from them on each render. PagePreview draws the whole page through renderPage and reports
 * a dragged region back as fractions of the page. Placing passes all of it to placePage, and the
 * dialog closes only if that succeeds.
 */
import { type PointerEvent, useEffect, useRef, useState } from 'react'
import type { PageRegion } from '#shared/extensions/editor/formats.ts'
import { MAX_PIXELS, MAX_SIDE } from '#shared/extensions/editor/parameters/rules.ts'
import { clamp } from '#shared/kit/values.ts'
import { Button } from '../../../ui/button.tsx'
import { Dialog } from '../../../ui/dialog.tsx'
import { Spinner } from '../../../ui/progress.tsx'
import { NumberField } from '../../controls/number-field.tsx'
import type { Size } from '../../document/types.ts'
import type { Editor } from '../../editor/types.ts'
import { isCanceled, sentenceOf } from '../../frame/sentences.ts'
import { type PageFile, placePage, renderPage } from './pages.ts'
import './import.css'

const PREVIEW_WIDTH = 480
/** The sizes below the page stay in sight in a small window, too. */
const previewHeight = (): number => clamp(window.innerHeight - 310, 200, 420)
/**
 * A point is 1/72 inch and an inch is 25.4 millimetres, so a page of 595 × 842 points reads as 210
 * × 297.
 */
const MM_PER_POINT = 25.4 / 72
/**
 * The least share of the page, on each side, that a drag must cover to count as a region.
 */
const LEAST_PART = 0.01

interface DialogProps {
  readonly editor: Editor
  readonly file: PageFile
  readonly close: () => void
}

const inMillimetres = ({ width, height }: Size): string =>
  `${Math.round(width * MM_PER_POINT)} × ${Math.round(height * MM_PER_POINT)} 毫米`

/** As large as it can be inside a frame. */
function fitted({ width, height }: Size, frame: Size): Size {
  // The tighter side decides: 595 × 842 in a frame of 480 × 420 has the factors 0.807 and 0.499,
  // which gives 297 × 420. Neither side falls below 1.
  const factor = Math.min(frame.width / width, frame.height / height)
  return { width: Math.max(1, Math.round(width * factor)), height: Math.max(1, Math.round(height * factor)) }
}

/**
 * A region holds fractions of the page, so half the width and a quarter of the height of 595 × 842
 * are 297.5 × 210.5 points. Without a region the whole page counts.
 */
const partOf = ({ width, height }: Size, region: PageRegion | null): Size => ({
  width: width * (region?.width ?? 1),
  height: height * (region?.height ?? 1),
})

export function PageDialog({ editor, file, close }: DialogProps) {
  const [page, setPage] = useState(1)
  const [region, setRegion] = useState<PageRegion | null>(null)
  // Only a width is stored, and null means that the size follows the artboard. A typed height is
  // turned into a width first, so it can shift by rounding: at a ratio of 2, a height of 301 gives
  // the width 151 and so the height 302.
  const [typedWidth, setTypedWidth] = useState<number | null>(null)
  const [isPlacing, setPlacing] = useState(false)
  const { document, artboardId } = editor.state.getSnapshot()
  const artboard = document.artboards.find(({ id }) => id === artboardId)!
  const shape = partOf(file.pages[page - 1]!, region)
  const ratio = shape.height / shape.width
  // Both sides and the area stay within what a picture may have.
  const widest = Math.max(1, Math.floor(Math.min(MAX_SIDE, MAX_SIDE / ratio, Math.sqrt(MAX_PIXELS / ratio))))
  // A width typed earlier is limited again on each render, since a new region changes the ratio
  // and with it the widest size.
  const width = clamp(typedWidth ?? fitted(shape, artboard).width, 1, widest)
  // Rounding the height up could push the area over the limit, so it is capped by what the final
  // width leaves.
  const height = clamp(Math.round(width * ratio), 1, Math.min(MAX_SIDE, Math.floor(MAX_PIXELS / width)))

  // The region and the typed width belonged to the page before, so both start afresh.
  function choose(next: number): void {
    setPage(next)
    setRegion(null)
    setTypedWidth(null)
  }

  async function place(): Promise<void> {
    setPlacing(true)
    // The dialog stays open after a failure or a cancel, with all choices kept for another try.
    if (await placePage(editor, file, { page, region, width, height })) close()
    else setPlacing(false)
  }

  return (
    <Dialog
      title="放入页面"
      description="拖动可以只选页面的一部分。页面会留在设计里，放大后能重新绘制。"
      width={file.pages.length > 1 ? 720 : 540}
      busy={isPlacing}
      onClose={close}
      actions={
        <>
          {isPlacing && <Button onClick={() => editor.running.getSnapshot()?.cancel()}>取消</Button>}
          <Button variant="primary" data-autofocus busy={isPlacing} onClick={() => void place()}>
            放入
          </Button>
        </>
      }
    >
      <div className="editor-pages">
        {file.pages.length > 1 && (
          <ol aria-label="页面">
            {file.pages.map((size, index) => (
              <li key={index}>
                <button type="button" aria-pressed={page === index + 1} onClick={() => choose(index + 1)}>
                  <span>第{index + 1}页</span>
                  <small>{inMillimetres(size)}</small>
                </button>
              </li>
            ))}
          </ol>
        )}
        <div>
          <PagePreview key={page} editor={editor} file={file} page={page} region={region} onRegion={setRegion} />
          <div className="editor-row">
            <NumberField label="宽" value={width} min={1} max={widest} onChange={setTypedWidth} />
            <NumberField
              label="高"
              value={height}
              min={1}
              max={Math.floor(widest * ratio) || 1}
              onChange={(next) => setTypedWidth(Math.round(next / ratio))}
            />
            <Button size="small" disabled={!region} onClick={() => setRegion(null)}>
              整页
            </Button>
          </div>
        </div>
      </div>
    </Dialog>
  )
}

interface PreviewProps extends Omit<DialogProps, 'close'> {
  readonly page: number
  readonly region: PageRegion | null
  readonly onRegion: (region: PageRegion | null) => void
}

function PagePreview({ editor, file, page, region, onRegion }: PreviewProps) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const start = useRef<{ readonly x: number; readonly y: number } | null>(null)
  // The dialog keys this component by page, so failure and readiness begin anew with each page.
  const [failure, setFailure] = useState<string | null>(null)
  const [isReady, setReady] = useState(false)
  // Measured once, when the preview appears; a later change of the window neither resizes it nor
  // draws the page again.
  const [room] = useState(() => ({ width: PREVIEW_WIDTH, height: previewHeight() }))
  const size = fitted(file.pages[page - 1]!, room)
  // The effect depends on these two numbers because size is a new object on each render, and each
  // step of a drag renders. Depending on the object would draw the page again every time.
  const { width, height } = size

  useEffect(() => {
    const controller = new AbortController()
    // Drawn in device pixels and shown in CSS pixels: at a ratio of 2, a preview of 297 × 420 is
    // drawn as 594 × 840.
    const dense = { width: Math.round(width * devicePixelRatio), height: Math.round(height * devicePixelRatio) }
    renderPage(editor, file.bytes, { ...dense, page, region: null }, controller.signal).then(
      (drawn) => {
        // After the cleanup the canvas may be gone, or the result may belong to an earlier size.
        if (controller.signal.aborted) return
        const picture = new ImageData(new Uint8ClampedArray(drawn.bytes), drawn.width, drawn.height)
        // Setting the size of a canvas clears it, so this has to come before the picture is put
        // in.
        canvas.current!.width = drawn.width
        canvas.current!.height = drawn.height
        canvas.current!.getContext('2d')!.putImageData(picture, 0, 0)
        setReady(true)
      },
      (error: unknown) => {
        if (!controller.signal.aborted && !isCanceled(error)) setFailure(sentenceOf(error, '这一页不能显示。'))
      },
    )
    return () => controller.abort()
  }, [editor, file, page, width, height])

  // Gives the pointer's place as fractions of the preview. Capture keeps sending events from
  // outside the box, which are held to its edge.
  function pointOf({ clientX, clientY, currentTarget }: PointerEvent<HTMLElement>) {
    const box = currentTarget.getBoundingClientRect()
    return {
      x: clamp((clientX - box.left) / box.width, 0, 1),
      y: clamp((clientY - box.top) / box.height, 0, 1),
    }
  }

  function drag(event: PointerEvent<HTMLElement>): void {
    if (!start.current) return
    const [from, to] = [start.current, pointOf(event)]
    const [x, y] = [Math.min(from.x, to.x), Math.min(from.y, to.y)]
    // Works for a drag in any direction: from 0.7, 0.2 to 0.3, 0.6 gives a corner at 0.3, 0.2 with
    // both sides 0.4. The limits keep rounding from pushing the region past the page's edge.
    const part = {
      x,
      y,
      width: Math.min(1 - x, Math.abs(to.x - from.x)),
      height: Math.min(1 - y, Math.abs(to.y - from.y)),
    }
    // A click or a very thin drag clears the region, so the whole page is chosen again.
    onRegion(part.width > LEAST_PART && part.height > LEAST_PART ? part : null)
  }

  const percent = (part: number) => `${part * 100}%`
  return (
    <div className="editor-page-room" style={{ height: room.height }}>
      <div
        className="editor-page-preview"
        style={size}
        onPointerDown={(event) => {
          event.currentTarget.setPointerCapture(event.pointerId)
          start.current = pointOf(event)
        }}
        onPointerMove={drag}
        onPointerUp={(event) => {
          // Takes in the last point before the start is cleared; from then on, moves without a
          // press do nothing.
          drag(event)
          start.current = null
        }}
      >
        <canvas ref={canvas} aria-label={`第${page}页`} />
        {failure ? <p role="alert">{failure}</p> : !isReady && <Spinner />}
        {region && (
          <i
            className="editor-page-region"
            style={{
              left: percent(region.x),
              top: percent(region.y),
              width: percent(region.width),
              height: percent(region.height),
            }}
          />
        )}
      </div>
    </div>
  )
}
