/*
 * Shows a message with a retry button in the part of the canvas that the surrounding panels leave
 * free. A hook measures that region after mounting and again when sizes change, and the component
 * places itself by the result. The failure phase only chooses the wording.
 */
import { MonitorX } from 'lucide-react'
import { type RefObject, useEffect, useState } from 'react'
import { equalFrames } from '#shared/canvas/layout/frames.ts'
import type { Frame } from '#shared/canvas/types.ts'
import { Button } from '#pages/ui/button.tsx'
import { IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { listen, releaseAll } from '#pages/ui/listeners.ts'
import { shellOf, shellPanelsAround } from '#pages/ui/shell-panels.ts'
import type { RenderFailureRecord } from '../../engine/renderer/render-failure-report.ts'
import { measureCanvasFreeRegion } from '../focus/visible-region.ts'
import './renderer-failure-overlay.css'

export interface RendererFailureOverlayProps {
  readonly rootRef: RefObject<HTMLElement | null>
  readonly failure: Pick<RenderFailureRecord, 'phase'>
  readonly onRetry: () => void
}

/**
 * Returns null until the first measurement, which needs the root element to be mounted.
 */
function useFreeRect(rootRef: RendererFailureOverlayProps['rootRef']): Frame | null {
  const [rect, setRect] = useState<Frame | null>(null)
  useEffect(() => {
    const root = rootRef.current
    if (!root) return undefined
    const measure = () => {
      const { visibleRect } = measureCanvasFreeRegion({ canvasRoot: root, viewport: root.getBoundingClientRect() })
      // Keeping the old object for an equal frame lets React skip the render, since several
      // observers can report the same change.
      setRect((last) => (last && equalFrames(last, visibleRect) ? last : visibleRect))
    }
    const shell = shellOf(root)
    const observer = new ResizeObserver(measure)
    // The panels are collected once, when the effect runs.
    for (const element of [root, ...shellPanelsAround(root)]) observer.observe(element)
    measure()
    const stopObserving = () => observer.disconnect()
    // A panel that slides without changing size does not wake the observer, so the end of its
    // transition, which bubbles up to the shell, triggers a measurement too.
    return releaseAll(stopObserving, listen(shell, { transitionend: measure }), listen(window, { resize: measure }))
  }, [rootRef])
  return rect
}

export function RendererFailureOverlay({ rootRef, failure, onRetry }: RendererFailureOverlayProps) {
  const rect = useFreeRect(rootRef)
  // Covers both the time before measuring and panels that leave no room at all.
  if (!rect || rect.width < 1 || rect.height < 1) return null
  const { x: left, y: top, width, height } = rect
  return (
    <div className="canvas-v3-renderer-failure-region" style={{ left, top, width, height }} {...IGNORE_CANVAS_GESTURE}>
      <div className="canvas-v3-renderer-failure" role="alert" data-failure-phase={failure.phase}>
        <MonitorX aria-hidden />
        <strong>{failure.phase === 'initialize' ? '画布显示未能启动' : '画布显示暂时中断'}</strong>
        <p>可以重试显示，不会清空画布内容。</p>
        <Button variant="primary" onClick={onRetry}>
          重试显示
        </Button>
      </div>
    </div>
  )
}
