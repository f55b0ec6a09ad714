/*
 * Works out which part of the grid can be seen and keeps it as state for the component that draws
 * the cells. Camera changes run `follow` alone, which combines the camera with the last scroll
 * offset held in a ref. Scrolling, resizing and new metrics run `followShell`, which first
 * refreshes that ref, then calls `follow`, and finally reports the visible rows to the workspace
 * and marks the node dirty.
 */
import { type RefObject, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { measureTableBody } from '#shared/canvas/connections/table-ports.ts'
import { TABLE_BODY_TOP, TABLE_INSET, TABLE_ROW_NUMBER_WIDTH } from '#shared/canvas/constants.ts'
import type { Size } from '#shared/canvas/types.ts'
import { listen, releaseAll } from '#pages/ui/listeners.ts'
import { useWorkspace } from '../../use-workspace.ts'
import type { TableEditor } from '../model/table-editor.ts'
import { showsSameCells, viewportOverCanvas, type GridMetrics, type TableViewport } from './virtual-window.ts'

export interface TableViewportNeeds {
  readonly editor: TableEditor
  readonly shellRef: RefObject<HTMLElement | null>
  readonly metrics: GridMetrics
  /** The editor's size over the canvas; null in full screen. */
  readonly frame: Size | null
}

/**
 * Stands in for the first render, which thus mounts just a few cells at the top left; the layout
 * effect measures the shell before the browser paints.
 */
const UNMEASURED: TableViewport = { detailMix: 1, width: 1, height: 1, scrollLeft: 0, scrollTop: 0, zoom: 1 }

/** Follows the camera and the grid's own scrolling, and renders again only when other cells must be mounted. */
export function useTableEditorViewport({ editor, shellRef, metrics, frame }: TableViewportNeeds): TableViewport {
  const { nodeElements, sceneStore, editing, markDirty } = useWorkspace()
  const [viewport, setViewport] = useState(UNMEASURED)
  const { nodeId } = editor

  // No camera is involved, so zoom and detail stay at 1. Sizes are held at 1 or more because a
  // zero size would make the window empty.
  function inFullscreen({ clientWidth, clientHeight, scrollLeft, scrollTop }: HTMLElement): TableViewport {
    return { ...UNMEASURED, width: Math.max(1, clientWidth), height: Math.max(1, clientHeight), scrollLeft, scrollTop }
  }

  const scroll = useRef({ scrollLeft: 0, scrollTop: 0 })
  const follow = useEffectEvent(() => {
    const { nodesById, viewport: camera } = sceneStore.getSnapshot()
    const [shell, node] = [shellRef.current, nodesById.get(nodeId)]
    // With the shell unmounted or the node gone from the scene, the last viewport is kept.
    if (!shell || !node) return
    // The world position of the first column's left edge and the header's top edge: the window's
    // pixels leave out the row numbers but include the header.
    const origin = { x: node.frame.x + TABLE_INSET + TABLE_ROW_NUMBER_WIDTH, y: node.frame.y + TABLE_INSET }
    const next = frame ? viewportOverCanvas(camera, { ...frame, ...origin }, scroll.current) : inFullscreen(shell)
    // The state may lag behind the real offset by design: it is replaced when the mounted range or
    // the detail would change, so a short pan renders nothing.
    if (!showsSameCells(metrics, viewport, next)) setViewport(next)
  })

  /** The scroll offset is read only here: reading it in the frames of a pan would force a layout. */
  const followShell = useEffectEvent(() => {
    const { scrollLeft = 0, scrollTop = 0 } = shellRef.current ?? {}
    // Must come before `follow`, which takes the offset from this ref.
    scroll.current = { scrollLeft, scrollTop }
    follow()
    const { rows, rowOutputHandlesEnabled } = editor.getSnapshot().data
    // In full screen `null` is reported in place of a row window.
    editing.table.reportVisibleRowWindow(
      frame &&
        measureTableBody({
          ...metrics,
          nodeId,
          frameWidth: frame.width,
          frameHeight: frame.height,
          rowIds: rows.map(({ id }) => id),
          rowOutputHandlesEnabled,
          viewportOffset: scrollTop,
          viewportHeight: frame.height - TABLE_BODY_TOP - TABLE_INSET,
          visualScrollTop: scrollTop,
        }),
    )
    markDirty('drag', [nodeId])
  })

  useLayoutEffect(() => followShell(), [metrics])
  useLayoutEffect(() => {
    // Subscribes once for each shell; the callbacks are effect events, so they still see the
    // current metrics, frame and viewport.
    const shell = shellRef.current!
    const observer = new ResizeObserver(() => followShell())
    observer.observe(shell)
    return releaseAll(
      nodeElements.subscribeViewport(() => follow()),
      // The page sends at most one scroll event for each frame.
      listen(shell, { scroll: () => followShell() }, { passive: true }),
      () => observer.disconnect(),
    )
  }, [nodeElements, shellRef])

  return viewport
}
