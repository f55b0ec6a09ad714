/*
 * Draws the dock for looking at the canvas: minimap, first-link hint, zoom, fit, undo and redo,
 * and the three tool switches. The switches live in the host's settings, while the history state
 * and the zoom come from the scene store, so the dock keeps no state of its own. Buttons call the
 * camera, the history or the settings, and the result comes back through the subscriptions.
 */
import { Grid3x3, Lock, LockOpen, Map as MapIcon, Minus, Plus, Redo2, Scan, Undo2 } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { MAX_ZOOM, MIN_ZOOM } from '#shared/canvas/constants.ts'
import { IconButton } from '#pages/ui/button.tsx'
import { CanvasMinimap } from '../minimap/canvas-minimap.tsx'
import { useWorkspace } from '../use-workspace.ts'
import { useScene } from '../../core/workspace-context.ts'
import { DockBar } from './dock-bar.tsx'
import { FirstLinkHint } from './first-link-hint.tsx'
import { useCanvasTool, type ToolSwitch } from './use-canvas-tool.ts'

/**
 * Must stay in ascending order, because zooming in takes the first step that fits and zooming out
 * the last.
 */
const ZOOM_STEPS = [MIN_ZOOM, 0.1, 0.15, 0.25, 0.35, 0.5, 0.75, 1, 1.25, 1.5, 2, 3, MAX_ZOOM]
/** A step that is nearer than this to the present zoom would not be seen. */
const SMALLEST_STEP = 1.04

/**
 * The lock disables zooming and fitting, but leaves the switches enabled, since the lock button is
 * also the way to unlock.
 */
export function ViewportDock() {
  const { host, sceneStore, camera, runHistory } = useWorkspace()
  const [locked, snaps, mapShown] = [
    useCanvasTool('canvasLocked'),
    useCanvasTool('gridSnapEnabled'),
    useCanvasTool('miniMapVisible'),
  ]
  const hasNodes = useScene(({ nodesById }) => nodesById.size > 0)
  const [canUndo, canRedo] = [useScene(sceneStore.canUndo), useScene(sceneStore.canRedo)]
  // Flips the value that the updater receives, not the one last rendered. The spread keeps the
  // other tools, which would otherwise be missing from the new canvasTools object.
  const toggle = (name: ToolSwitch) => () =>
    void host.settings.update(({ canvasTools }) => ({ canvasTools: { ...canvasTools, [name]: !canvasTools[name] } }))

  return (
    <div className="canvas-v3-viewport-dock" data-canvas-v3-viewport-dock="true">
      {mapShown && hasNodes && <CanvasMinimap disabled={locked} />}
      <FirstLinkHint />
      <DockBar label="画布视图">
        <ZoomControls disabled={locked} />
        <IconButton icon={Scan} label="显示全部" disabled={locked || !hasNodes} onClick={camera.fitScene} />
        <hr />
        <IconButton
          icon={Undo2}
          label="撤销"
          title="撤销 (Ctrl+Z)"
          disabled={!canUndo}
          onClick={() => runHistory('undo')}
        />
        <IconButton
          icon={Redo2}
          label="重做"
          title="重做 (Ctrl+Y)"
          disabled={!canRedo}
          onClick={() => runHistory('redo')}
        />
        <hr />
        <IconButton icon={Grid3x3} label="吸附网格" aria-pressed={snaps} onClick={toggle('gridSnapEnabled')} />
        <IconButton
          className="canvas-v3-minimap-switch"
          icon={MapIcon}
          label="小地图"
          aria-pressed={mapShown}
          onClick={toggle('miniMapVisible')}
        />
        <IconButton
          icon={locked ? Lock : LockOpen}
          label="锁定画布"
          aria-pressed={locked}
          onClick={toggle('canvasLocked')}
        />
      </DockBar>
    </div>
  )
}

function ZoomControls({ disabled }: { readonly disabled: boolean }) {
  const { sceneStore, camera, nodeElements } = useWorkspace()
  const figure = useRef<HTMLButtonElement>(null)
  // Selecting a boolean rather than the zoom means that the value changes only when the zoom
  // reaches or leaves the limit.
  const atSmallest = useScene(({ viewport }) => viewport.zoom <= MIN_ZOOM)
  const atLargest = useScene(({ viewport }) => viewport.zoom >= MAX_ZOOM)
  // Read from the store at the time of the click, because this component does not render for each
  // change of zoom.
  const zoom = () => sceneStore.getSnapshot().viewport.zoom
  // At zoom 1 this gives 0.75, since 0.75 * 1.04 = 0.78 is below 1 while 1 * 1.04 is not. Within
  // four percent of the minimum no step fits, and the fallback goes to the minimum itself.
  const zoomOut = () => camera.zoomTo(ZOOM_STEPS.findLast((step) => step * SMALLEST_STEP < zoom()) ?? MIN_ZOOM)
  // At zoom 0.98 the bound is 1.0192, so the step 1 is passed over and 1.25 is taken.
  const zoomIn = () => camera.zoomTo(ZOOM_STEPS.find((step) => step > zoom() * SMALLEST_STEP) ?? MAX_ZOOM)
  // The percentage is written straight into the button, 0.333 as 33%, without a render. The button
  // therefore has no children in the JSX below; text placed there would compete with this one.
  useEffect(
    () => nodeElements.subscribeViewportLod((shown) => figure.current?.replaceChildren(`${Math.round(shown * 100)}%`)),
    [nodeElements],
  )

  return (
    <>
      <IconButton
        icon={Minus}
        label="缩小"
        title="缩小 (Ctrl+滚轮)"
        disabled={disabled || atSmallest}
        onClick={zoomOut}
      />
      <button
        ref={figure}
        type="button"
        className="ui-button canvas-v3-zoom-figure"
        data-variant="quiet"
        title="恢复到 100%"
        disabled={disabled}
        onClick={() => camera.zoomTo(1)}
      />
      <IconButton icon={Plus} label="放大" title="放大 (Ctrl+滚轮)" disabled={disabled || atLargest} onClick={zoomIn} />
    </>
  )
}
