/*
 * Shows one picture in a dialog over the page, with zooming, dragging and stepping through
 * candidates. Which candidate is shown and how it is moved are local state; the target passed in
 * is never changed. Wheel, drag, double click and the fit button all write the same view, which
 * becomes the CSS transform of the image. A loading error goes to the owner with the source that
 * was on display.
 */
import { X } from 'lucide-react'
import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { Button, IconButton } from '#pages/ui/button.tsx'
import { IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { keepInside } from '#pages/ui/events.ts'
import { keepTabInside, useFocusWhileOpen } from '#pages/ui/focus.ts'
import { listen } from '#pages/ui/listeners.ts'
import { zoomViewAtPointer, type ViewTransform } from '../../generation/editor/frame/wheel-zoom.ts'
import type { ImagePreviewTarget } from '../commands/node-media.ts'
import './image-viewer.css'

export interface ImageViewerProps {
  readonly target: ImagePreviewTarget
  readonly onClose: () => void
  /** With the source that could not be read. */
  readonly onError: (target: ImagePreviewTarget) => void
}

const FITTED: ViewTransform = { scale: 1, x: 0, y: 0 }
const CANDIDATE_STEPS: Readonly<Record<string, number>> = { ArrowRight: 1, ArrowLeft: -1 }

/** A picture over the whole window: the wheel zooms, a drag moves it. Looking at a candidate does not choose it. */
export function ImageViewer({ target, onClose, onError }: ImageViewerProps) {
  const [dialog, stage] = [useRef<HTMLDivElement>(null), useRef<HTMLDivElement>(null)]
  const [view, setView] = useState(FITTED)
  const [pixels, setPixels] = useState('')
  const [shownId, setShownId] = useState(target.selectedMjCandidateId)
  const candidates = target.mjCandidates ?? []
  const index = candidates.findIndex(({ id }) => id === shownId)
  // The selected candidate is shown from the target's own source, others from the list, and an
  // unknown id falls back to the target. The same pair goes to onError, so a broken candidate is
  // reported under its own identity.
  const { src, sourceIdentity } = shownId === target.selectedMjCandidateId ? target : (candidates[index] ?? target)
  useFocusWhileOpen(dialog)
  // Registered by hand because React attaches wheel listeners as passive, and those cannot prevent
  // the page from scrolling. The handler reads the current view, so it is registered again after
  // each change of it.
  useEffect(
    () => listen(stage.current!, { wheel: (event) => setView(zoomViewAtPointer(event, view)) }, { passive: false }),
    [stage, view],
  )

  function show(candidateId: string | undefined): void {
    setShownId(candidateId)
    // Zoom and offset belong to the picture just left, so the next one starts fitted.
    setView(FITTED)
  }

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    // React events bubble from a portal to its React parents, so without this the keys would also
    // reach handlers around the viewer.
    event.stopPropagation()
    keepTabInside(event)
    // Steps wrap at both ends. With four candidates, right from index 3 gives 4 % 4 = 0; left from
    // index 0 gives -1, which at() reads as the last one. Other keys have no step.
    const step = CANDIDATE_STEPS[event.key]
    if (event.key === 'Escape') onClose()
    else if (step && candidates.length > 1) show(candidates.at((index + step) % candidates.length)?.id)
  }

  function onPointerMove({ currentTarget, pointerId, movementX, movementY }: PointerEvent): void {
    // The pointer is captured on pressing, so a mere hover moves nothing. The movement is added
    // without dividing by the scale because translate stands before scale in the transform, and
    // the picture keeps pace with the pointer at any zoom.
    if (currentTarget.hasPointerCapture(pointerId))
      setView(({ scale, x, y }) => ({ scale, x: x + movementX, y: y + movementY }))
  }

  // A click closes the viewer only if it hits the stage itself, not the picture on it. A double
  // click doubles a picture at scale 1 and returns any other scale to the fitted view.
  return createPortal(
    <div
      ref={dialog}
      className="canvas-v3-image-viewer"
      role="dialog"
      aria-modal
      aria-label="全屏预览"
      tabIndex={-1}
      {...IGNORE_CANVAS_GESTURE}
      onKeyDown={onKeyDown}
      onClick={keepInside}
      onDoubleClick={keepInside}
    >
      <header>
        <h2 className="ui-ellipsis">{target.title}</h2>
        <span>{pixels}</span>
        <Button variant="quiet" size="small" onClick={() => setView(FITTED)}>
          适应窗口
        </Button>
        <IconButton icon={X} label="关闭预览" onClick={onClose} />
      </header>
      <div ref={stage} onClick={(event) => event.target === event.currentTarget && onClose()}>
        <img
          src={src}
          alt={target.title}
          draggable={false}
          style={{ transform: `translate(${view.x}px, ${view.y}px) scale(${view.scale})` }}
          onLoad={({ currentTarget }) => setPixels(`${currentTarget.naturalWidth} × ${currentTarget.naturalHeight}`)}
          onError={() => onError({ ...target, src, sourceIdentity })}
          onPointerDown={({ currentTarget, pointerId }) => currentTarget.setPointerCapture(pointerId)}
          onPointerMove={onPointerMove}
          onDoubleClick={() => setView(view.scale === 1 ? { ...FITTED, scale: 2 } : FITTED)}
        />
      </div>
      {candidates.length > 1 && (
        <footer>
          {candidates.map(({ id, src: thumbnail, title }) => (
            <button key={id} type="button" aria-label={title} aria-pressed={id === shownId} onClick={() => show(id)}>
              <img src={thumbnail} alt="" draggable={false} />
            </button>
          ))}
        </footer>
      )}
    </div>,
    document.body,
  )
}
