/*
 * Measures the page around the canvas, and tries whether all content fits into the part that the
 * panels leave free. `measureLayout` only reads the document, whereas `showWholeWorld` moves the
 * view and does not put it back, so a caller that needs the earlier view has to keep it. Both
 * report positions for a reader who sees only the figures, not the page.
 */
import { MIN_ZOOM } from '#shared/canvas/constants.ts'
import { boundsOfFrame, fitViewportToBounds, frameToScreen } from '#shared/canvas/scene/viewport.ts'
import type { Frame } from '#shared/canvas/types.ts'
import type { AssistantLengthBucket } from '#shared/measuring/ids.ts'
import type { MeasuredLayout, WholeWorldFit } from '#shared/measuring/spatial-evidence.ts'
import { encloses } from '#pages/canvas/engine/frame/boxes.ts'
import { collectShellOverlayElements, shellOf } from '#pages/ui/shell-panels.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { freeArea, showView } from './stage.ts'

/** In characters. */
const LONGEST = { short: 80, medium: 400 }
/**
 * Matches messages of both sides of the conversation, which are counted and sorted by length
 * alike.
 */
const MESSAGES = '.chat-user, .chat-turn'

/**
 * Copies the four figures into a plain object, without the edges that a DOMRect has besides.
 */
function frameOf(element: Element): Frame {
  const { x, y, width, height } = element.getBoundingClientRect()
  return { x, y, width, height }
}

function bucketOf({ textContent }: Element): AssistantLengthBucket {
  // Whitespace at the ends does not count. The limits are inclusive: 80 characters are `short`, 81
  // and 400 are `medium`, 401 are `long`.
  const { length } = textContent.trim()
  return length <= LONGEST.short ? 'short' : length <= LONGEST.medium ? 'medium' : 'long'
}

/** How the shell lies around the canvas, and how much of a conversation it shows. */
export function measureLayout(canvas: MeasuredCanvas): MeasuredLayout {
  const panels = collectShellOverlayElements(canvas.root)
  // A panel has to match the selector itself, not merely contain a match. A panel that is not
  // there adds 0.
  const widthOf = (selector: string) =>
    panels.reduce((sum, panel) => sum + (panel.matches(selector) ? panel.getBoundingClientRect().width : 0), 0)
  const [assistant, sidebar] = [widthOf('.agent-chat-panel'), widthOf('.sidebar')]
  const messages = panels.flatMap((panel) => [...panel.querySelectorAll(MESSAGES)])
  return {
    id: canvas.context.request.layoutProfile,
    shellRect: frameOf(shellOf(canvas.root)),
    effectiveCanvasRect: freeArea(canvas),
    overlayWidths: { assistant, sidebar, totalReserved: assistant + sidebar },
    assistantShape: {
      attachmentCount: messages.reduce((count, message) => count + message.querySelectorAll('.chat-chip').length, 0),
      messageCount: messages.length,
      lengthBuckets: messages.map(bucketOf),
    },
  }
}

/**
 * Stands in for the bounds of a canvas without content, so the figures below can still be worked
 * out.
 */
const EMPTY_WORLD: Frame = { x: 0, y: 0, width: 1, height: 1 }

/** Shows the whole canvas in the free area, and tells whether it does. */
export function showWholeWorld(canvas: MeasuredCanvas): WholeWorldFit {
  const { root, workspace } = canvas
  const { viewport } = workspace.sceneStore.getSnapshot()
  const { insets, visibleRect } = workspace.camera.measureFreeRegion()
  const content = workspace.camera.measureContent()
  const worldBounds = content ?? EMPTY_WORLD
  // An empty canvas keeps its view. With `maxZoom` 1, small content is not enlarged to fill the
  // area.
  if (content) showView(canvas, fitViewportToBounds(boundsOfFrame(content), viewport, { insets, maxZoom: 1 }))
  // Read again from the store, so the fit is judged by the view in effect and not by the one that
  // was asked for.
  const target = workspace.sceneStore.getSnapshot().viewport
  const shown = boundsOfFrame(frameToScreen(worldBounds, target))
  // An empty canvas does not count as fitting, although its substitute bounds might lie inside the
  // area.
  const fitsWholeWorld = content !== null && encloses(boundsOfFrame(visibleRect), shown)
  // The view is relative to the canvas root, but the report wants it relative to the shell. With
  // the root's left edge at 260, the shell's at 0 and an x of 40, the reported x is 300.
  const [shell, own] = [shellOf(root).getBoundingClientRect(), root.getBoundingClientRect()]
  return {
    fitsWholeWorld,
    minProductZoom: MIN_ZOOM,
    rejectionReason: fitsWholeWorld ? null : content ? 'below-min-zoom' : 'empty-canvas',
    targetViewport: {
      scale: target.zoom,
      x: target.x + own.left - shell.left,
      y: target.y + own.top - shell.top,
    },
    worldBounds,
  }
}
