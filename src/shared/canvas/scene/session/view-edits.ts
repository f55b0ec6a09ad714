/*
 * Changes what the user sees without touching nodes, links or groups: the selection, the viewport
 * and the measures of the canvas. Each method first compares the wish with the current snapshot
 * and returns false if nothing would differ, so no empty transaction is sent. Otherwise it commits
 * one delta, and a null receipt becomes false too.
 */
import { createDeltaCommand } from '../commands.ts'
import { equalValues } from '../freeze.ts'
import { selectionSize, selectOnly } from '../selection.ts'
import type { SceneViewport, ViewportMetrics } from '../types.ts'
import { commitCommand, commitEdit, type SessionServices } from './committer.ts'

/** Each answers false when there was nothing to change. */
export interface ViewEdits {
  /** Selects that node alone; without an id it clears the selection. */
  readonly selectNode: (nodeId?: string | null) => boolean
  readonly setViewport: (viewport: SceneViewport) => boolean
  readonly setViewportMetrics: (metrics: ViewportMetrics) => boolean
}

/**
 * Spread first in each edit, so that a method can override a field, as selectNode does with
 * changedIds.
 */
const VIEW_EDIT = { family: 'interaction', changedIds: [], geometryChanged: false } as const

export function createViewEdits(services: SessionServices): ViewEdits {
  const { sceneStore, nextTransactionId } = services
  return Object.freeze<ViewEdits>({
    selectNode(nodeId) {
      const { nodesById, selection } = sceneStore.getSnapshot()
      // An empty id counts as no id and clears the selection.
      const pointless = nodeId
        ? !nodesById.has(nodeId) || (selection.nodeIds.size === 1 && selection.nodeIds.has(nodeId))
        : selectionSize(selection) === 0
      if (pointless) return false
      const receipt = commitEdit(services, 'select-node', {
        ...VIEW_EDIT,
        persistence: 'transient',
        changedIds: nodeId ? [nodeId] : selection.nodeIds,
        selectionChanged: true,
        delta: { selection: selectOnly(selection, { nodeIds: nodeId ? [nodeId] : [] }) },
      })
      return receipt !== null
    },
    setViewport(viewport) {
      if (equalValues(viewport, sceneStore.getSnapshot().viewport)) return false
      // Persistent, so the draft gets the new position, but a system edit, so undo skips it.
      return (
        commitEdit(services, 'viewport', { ...VIEW_EDIT, persistence: 'persistent-system', delta: { viewport } }) !==
        null
      )
    },
    setViewportMetrics({ width, height, deviceScaleFactor }) {
      const current = sceneStore.getSnapshot().viewport
      // Position and zoom are kept from the current viewport; only the measures are replaced.
      const viewport = { ...current, width, height, deviceScaleFactor }
      if (equalValues(viewport, current)) return false
      const id = nextTransactionId('viewport-metrics')
      const command = createDeltaCommand({ ...VIEW_EDIT, id, persistence: 'transient', delta: { viewport } })
      return (
        commitCommand(services, nextTransactionId('viewport-metrics-transaction'), command, { source: 'system' }) !==
        null
      )
    },
  })
}
