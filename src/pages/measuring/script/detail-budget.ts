import type { RuntimeNode } from '#shared/canvas/scene/types.ts'
import { isTableNode } from '#shared/canvas/nodes/node-types.ts'
import type { SpatialDetailBudget, SpatialDetailBudgetPeak } from '#shared/measuring/spatial-evidence.ts'
import { FAR_ZOOM, showsTextAt } from '#pages/canvas/engine/painters/look.ts'
import {
  layoutTableSurface,
  projectTablePresentation,
} from '#pages/canvas/engine/painters/surfaces/table-presentation.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'

const TABLE_CONTROLS = '[data-canvas-v3-table-editor] :is(button, input, textarea, select)'

type CellCounts = Record<'full' | 'summary', number | undefined>
const cellCounts = new WeakMap<RuntimeNode, CellCounts>()

/** The cells that the card of a table draws. */
function countCells(node: RuntimeNode, lod: keyof CellCounts): number {
  const known = cellCounts.get(node) ?? { full: undefined, summary: undefined }
  cellCounts.set(node, known)
  if (known[lod] === undefined) {
    const table = projectTablePresentation(node)
    const layout = table && layoutTableSurface(table, { height: node.frame.height, lod })
    known[lod] = layout ? layout.columns.length * layout.rows.length : 0
  }
  return known[lod]
}

/** How much the canvas shows now. */
export function readDetailBudget({ workspace, mountedNodeIds }: MeasuredCanvas): SpatialDetailBudget {
  const { viewport, interaction, nodesById } = workspace.sceneStore.getSnapshot()
  const visible = (workspace.engine.getSnapshot()?.getVisibleNodeIds() ?? []).filter((id) => mountedNodeIds.has(id))
  const tables = visible.flatMap((id) => {
    const node = nodesById.get(id)
    return node && isTableNode(node) ? node : []
  })
  const isDetailed = showsTextAt(viewport.zoom)
  const lod = isDetailed ? 'full' : 'summary'
  return {
    zoom: viewport.zoom,
    isLowZoom: viewport.zoom <= FAR_ZOOM,
    isInteracting: interaction.kind !== 'idle',
    playbackDomGuard: workspace.media.idleLease.isHeldBack(),
    mountedNodes: mountedNodeIds.size,
    effectiveVisibleNodes: visible.length,
    tableControls: workspace.openEditors.getSnapshot().table ? document.querySelectorAll(TABLE_CONTROLS).length : 0,
    tableStaticCells: tables.reduce((sum, table) => sum + countCells(table, lod), 0),
    lowZoomTables: isDetailed ? 0 : tables.length,
    fullDetailTables: isDetailed ? tables.length : 0,
    activeMediaNodes: workspace.media.sessionStore.getResidencyState().playingSessionKeys.size,
  }
}

export function peakOf(budgets: readonly SpatialDetailBudget[]): SpatialDetailBudgetPeak {
  type Flag = 'isInteracting' | 'isLowZoom' | 'playbackDomGuard'
  const seen = (name: Flag) => budgets.some((budget) => budget[name])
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
