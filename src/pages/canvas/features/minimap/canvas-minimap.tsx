/*
 * Lays out the panel, the drawing surface and the view frame of the minimap, and leaves their
 * contents and behaviour to mountMinimap.
 */
import { useEffect, useRef } from 'react'
import { useWorkspace } from '../use-workspace.ts'
import { MINIMAP_SIZE, mountMinimap } from './minimap-panel.ts'
import './minimap.css'

export function CanvasMinimap({ disabled }: { readonly disabled: boolean }) {
  const workspace = useWorkspace()
  const panel = useRef<HTMLDivElement>(null)
  const canvas = useRef<HTMLCanvasElement>(null)
  const viewport = useRef<HTMLDivElement>(null)
  // React fills the refs before effects run, so current! holds here. What mountMinimap returns is
  // handed to React as the effect's cleanup.
  useEffect(
    () =>
      mountMinimap(workspace, { panel: panel.current!, canvas: canvas.current!, viewportElement: viewport.current! }),
    [workspace],
  )
  return (
    <div
      ref={panel}
      className="canvas-v3-minimap"
      style={MINIMAP_SIZE}
      role="group"
      aria-label="小地图：方向键移动视图，Home 显示全部"
      aria-disabled={disabled || undefined}
      tabIndex={0}
    >
      <canvas ref={canvas} aria-hidden />
      <div ref={viewport} data-canvas-v3-map-viewport="true" />
    </div>
  )
}
