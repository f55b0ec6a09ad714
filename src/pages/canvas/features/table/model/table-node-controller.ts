/*
 * Connects table nodes on the canvas scene with edit sessions. A session starts from the node's
 * data and writes back through commitTableEdit, which looks the node up again, normalizes the
 * content, and applies the table, its frame size and its remaining links together. Creation builds
 * an insert command first and dispatches it separately, so the command can also be used alone.
 * Listeners hear of a change only after the scene has taken it.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { createDefaultTableNode } from '#shared/canvas/nodes/default-nodes.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { SceneCommand } from '#shared/canvas/scene/types.ts'
import { tableFrameSize } from '#shared/canvas/table/metrics.ts'
import { normalizeTableContent } from '#shared/canvas/table/table-data.ts'
import { findOrphanedRowOutputEdges } from '#shared/canvas/table/table-editing.ts'
import type { TableNodeData, TableTemplateId } from '#shared/canvas/table/types.ts'
import type { DraftNodeOf, Point } from '#shared/canvas/types.ts'
import { createTableEditSession, type TableEditSession } from './table-edit-session.ts'

export interface TableNodeController {
  readonly getTableNode: (nodeId: string) => DraftNodeOf<'table'> | null
  readonly isTableNode: (nodeId: string) => boolean
  /** What sessions with the same `step` write is undone as one. */
  readonly createEditSession: (nodeId: string, step?: string) => TableEditSession | null
  /** One undo step, with the node's new size and without the links of removed rows. */
  readonly commitTableEdit: (nodeId: string, data: TableNodeData, step?: string) => boolean
  readonly buildCreateCommand: (
    point: Point,
    template?: TableTemplateId,
    fields?: Partial<TableNodeData>,
  ) => { readonly command: SceneCommand; readonly nodeId: string } | null
  readonly createTableAt: (point: Point, template?: TableTemplateId) => string | null
}

export interface NodeControllerNeeds {
  readonly session: CanvasSceneSession
  readonly onSceneChange?: (changedIds: readonly string[]) => void
}

export function createTableNodeController({ session, onSceneChange }: NodeControllerNeeds): TableNodeController {
  function getTableNode(nodeId: string): DraftNodeOf<'table'> | null {
    // The draft is flushed before the search, so the node is looked up in the draft that the scene
    // session returns now.
    const node = session.flushDraft().nodes.find(({ id }) => id === nodeId)
    return node?.type === NODE_TYPES.table ? node : null
  }

  function commitTableEdit(nodeId: string, content: TableNodeData, step?: string): boolean {
    const node = getTableNode(nodeId)
    // The node may have gone since the session was opened; answering false keeps that session
    // open.
    if (!node) return false
    const draft = session.flushDraft()
    const data = normalizeTableContent(content)
    const rowIds = data.rows.map(({ id }) => id)
    // Links that start at a row's output lose their source when the row is missing from the new
    // data, so they are dropped with the same edit.
    const { edges, removedEdgeIds } = findOrphanedRowOutputEdges(draft.edges, nodeId, rowIds)
    // Built on the node as it is now, not as it was when editing began, so its other fields keep
    // their present values. Only the size in its style follows the new table.
    const edited = { ...node, data, style: { ...node.style, ...tableFrameSize(data) } }
    const nodes = draft.nodes.map((each) => (each.id === nodeId ? edited : each))
    // Nodes and links go in with one call, so undo brings back a deleted row together with its
    // link.
    if (!session.applyReferenceGraph(nodes, edges, undefined, step)) return false
    // The removed links are named as well, because they changed along with the node.
    onSceneChange?.([nodeId, ...removedEdgeIds])
    return true
  }

  const buildCreateCommand: TableNodeController['buildCreateCommand'] = (point, template, fields) => {
    // Each call draws a new id, so two commands built for the same point insert two different
    // tables.
    const node = createDefaultTableNode(`table-${crypto.randomUUID()}`, point, template, fields)
    return session.buildInsertDraftNodeCommand(node, node.id)
  }

  return Object.freeze<TableNodeController>({
    getTableNode,
    isTableNode: (nodeId) => getTableNode(nodeId) !== null,
    createEditSession(nodeId, step) {
      const node = getTableNode(nodeId)
      return (
        node &&
        createTableEditSession({ initialData: node.data, onCommit: (data) => commitTableEdit(nodeId, data, step) })
      )
    },
    commitTableEdit,
    buildCreateCommand,
    createTableAt(point, template) {
      const insertion = buildCreateCommand(point, template)
      // Null covers both a command that could not be built and one the scene refused; neither is
      // reported as a change.
      if (!insertion || !session.dispatchSingleCommand(insertion.command, 'insert')) return null
      onSceneChange?.([insertion.nodeId])
      return insertion.nodeId
    },
  })
}
