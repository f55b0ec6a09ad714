/*
 * Reads how much detail the canvas has on show at one moment, and reduces a series of such
 * readings to their extremes. A reading combines the scene, the engine, the open editors and the
 * media sessions without changing them. `peakOf` works on finished readings alone, so a peak
 * between two readings goes unseen.
 */
import type { SpatialDetailBudget, SpatialDetailBudgetPeak } from '#shared/measuring/spatial-evidence.ts'
import { FAR_ZOOM } from '#pages/canvas/engine/painters/look.ts'
import { projectTablePresentation, type TableLevel } from '#pages/canvas/engine/painters/surfaces/table-presentation.ts'
import { countTableCells } from '#pages/canvas/engine/painters/surfaces/table-surface.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { hasGesture } from './stage.ts'

const TABLE_CONTROLS = '[data-canvas-v3-table-editor] :is(button, input, textarea, select)'

/** How much the canvas shows now. */
export function readDetailBudget(canvas: MeasuredCanvas): SpatialDetailBudget {
  const { workspace, mountedNodeIds } = canvas
  const { viewport, nodesById } = workspace.sceneStore.getSnapshot()
  const engine = workspace.engine.getSnapshot()
  // A node counts only if the engine calls it visible and it is mounted. Without an engine the
  // list is empty, and the node and table counts that rest on it are 0.
  const visible = (engine?.getVisibleNodeIds() ?? []).filter((id) => mountedNodeIds.has(id))
  // Filters and maps in one step: a node that is gone, has no table level or is not presented as a
  // table adds nothing.
  const tables = visible.flatMap((id) => {
    const [node, level] = [nodesById.get(id), engine?.materialNodeLayer.getTableLevel(id)]
    const table = node && level && projectTablePresentation(node)
    return table ? { level, cells: countTableCells(table, node.frame, level) } : []
  })
  // Tables at a level other than the two reported below still add their cells to
  // `tableStaticCells`.
  const countTables = (wanted: TableLevel) => tables.filter(({ level }) => level === wanted).length
  // A zoom of exactly `FAR_ZOOM` is low already. The document is searched for table controls only
  // while a table editor is open, which spares the query in other readings.
  return {
    zoom: viewport.zoom,
    isLowZoom: viewport.zoom <= FAR_ZOOM,
    isInteracting: hasGesture(canvas),
    playbackDomGuard: workspace.media.idleLease.isHeldBack(),
    mountedNodes: mountedNodeIds.size,
    effectiveVisibleNodes: visible.length,
    tableControls: workspace.openEditors.getSnapshot().table ? document.querySelectorAll(TABLE_CONTROLS).length : 0,
    tableStaticCells: tables.reduce((sum, { cells }) => sum + cells, 0),
    lowZoomTables: countTables('summary'),
    fullDetailTables: countTables('full'),
    activeMediaNodes: workspace.media.sessionStore.getResidencyState().playingSessionKeys.size,
  }
}

/**
 * Each extreme is found by itself, so the results can come from different readings. Zooms of 0.5,
 * 1 and 0.2 give a `minZoom` of 0.2 and a `maxZoom` of 1. Without readings the flags are false,
 * the maxima 0 and `minZoom` is Infinity.
 */
export function peakOf(budgets: readonly SpatialDetailBudget[]): SpatialDetailBudgetPeak {
  type Flag = 'isInteracting' | 'isLowZoom' | 'playbackDomGuard'
  const seen = (name: Flag) => budgets.some((budget) => budget[name])
  // The flags are excluded by type, which leaves numbers for `Math.max`. Starting from 0 suits
  // counts and zooms, which do not go below it.
  const largest = (name: Exclude<keyof SpatialDetailBudget, Flag>) =>
    budgets.reduce((most, budget) => Math.max(most, budget[name]), 0)
  return {
    interactingSeen: seen('isInteracting'),
    lowZoomSeen: seen('isLowZoom'),
    playbackDomGuardSeen: seen('playbackDomGuard'),
    maxActiveMediaNodes: largest('activeMediaNodes'),
    maxEffectiveVisibleNodes: largest('effectiveVisibleNodes'),
    maxFullDetailTables: largest('fullDetailTables'),
    maxLowZoomTables: largest('lowZoomTables'),
    maxMountedNodes: largest('mountedNodes'),
    maxTableControls: largest('tableControls'),
    maxTableStaticCells: largest('tableStaticCells'),
    minZoom: budgets.reduce((least, { zoom }) => Math.min(least, zoom), Infinity),
    maxZoom: largest('zoom'),
  }
}
