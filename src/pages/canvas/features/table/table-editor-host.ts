/*
 * Keeps at most one table editor open and publishes it as a frozen snapshot, together with its
 * node, fullscreen request and visible rows. Opening flushes pending drafts, closes the previous
 * editor and selects the node; from then on a scene subscription closes the editor once its node
 * is deselected or may no longer be edited. While a row window is reported, it also decides where
 * the links of that table's rows leave the card.
 */
import { getTablePortAnchors, type TableBodyMetrics } from '#shared/canvas/connections/table-ports.ts'
import { TABLE_ROW_OUTPUT_PREFIX } from '#shared/canvas/constants.ts'
import { isTableNode } from '#shared/canvas/nodes/node-types.ts'
import { equalValues } from '#shared/canvas/scene/freeze.ts'
import { isNodeSelected } from '#shared/canvas/scene/selection.ts'
import type { TableTemplateId } from '#shared/canvas/table/types.ts'
import type { Point } from '#shared/canvas/types.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { releaseAll } from '#pages/ui/listeners.ts'
import type { PortAnchorOverride } from '../../engine/ports.ts'
import type { WorkspaceSlots } from '../../core/slots.ts'
import type { WorkspaceCore } from '../../core/workspace-core.ts'
import { cellOfCard } from './editor/virtual-window.ts'
import { registerPassiveTableCommandOwner, registerTableEditorCommandOwner } from './model/table-command-owners.ts'
import { createTableEditorCommandStore, type TableEditorCommandStore } from './model/table-command-store.ts'
import { createTableEditor, type TableEditor } from './model/table-editor.ts'
import { createTableNodeController, type TableNodeController } from './model/table-node-controller.ts'

/** The rows that the editor shows; the row ports follow them. */
export type VisibleRowWindow = TableBodyMetrics

export interface TableHostState {
  readonly activeTableNodeId: string
  readonly editor: TableEditor | null
  readonly fullscreenRequest: { readonly id: number; readonly nodeId: string } | null
  readonly activeTableVisibleRowWindow: VisibleRowWindow | null
}

export interface TableEditorHost extends ReadableStore<TableHostState> {
  readonly controller: TableNodeController
  readonly commandStore: TableEditorCommandStore
  readonly openTableEditor: WorkspaceSlots['openTableEditor']
  /** However the editor closes, its edits are written. */
  readonly closeTableEditor: (nodeId?: string) => void
  readonly createTableAt: (point: Point, template?: TableTemplateId) => string | null
  readonly consumeFullscreenRequest: (nodeId: string, requestId: number) => void
  readonly reportVisibleRowWindow: (window: VisibleRowWindow | null) => void
  readonly getPortAnchorOverride: PortAnchorOverride
}

const CLOSED: TableHostState = Object.freeze({
  activeTableNodeId: '',
  editor: null,
  fullscreenRequest: null,
  activeTableVisibleRowWindow: null,
})
const SCROLL_TOLERANCE = 0.25

/**
 * Both scroll offsets are set to 0 for equalValues, so it judges only the other fields. With those
 * equal, offsets of 10 and 10.2 count as the same window, 10 and 10.25 do not.
 */
const sameRowWindow = (a: VisibleRowWindow, b: VisibleRowWindow) =>
  Math.abs(a.scrollTop - b.scrollTop) < SCROLL_TOLERANCE && equalValues({ ...a, scrollTop: 0 }, { ...b, scrollTop: 0 })

export function createTableEditorHost(core: WorkspaceCore): TableEditorHost {
  const { session, sceneStore, canEditNode, draftFlush, owned } = core
  const controller = createTableNodeController({ session })
  const commandStore = createTableEditorCommandStore()
  const state = createStore(CLOSED)
  let releaseEditor = () => {}
  let fullscreenRequests = 0

  const change = (changes: Partial<TableHostState>) => state.set(Object.freeze({ ...state.getSnapshot(), ...changes }))
  const findNode = (nodeId: string) => sceneStore.getSnapshot().nodesById.get(nodeId)
  const mayEdit = (nodeId: string) => canEditNode(nodeId) && isTableNode(findNode(nodeId))
  const isSelected = (nodeId: string) => isNodeSelected(sceneStore.getSnapshot().selection, nodeId)

  // Does nothing when no editor is open. The watcher is released before the flush, because a flush
  // that changes the scene would otherwise run the watcher, and through it this function, in the
  // middle of closing.
  function close(): void {
    const { editor } = state.getSnapshot()
    if (!editor) return
    releaseEditor()
    editor.getSession().endComposition()
    editor.flush()
    // This drops the row window too, so getPortAnchorOverride already answers null when the node
    // is marked dirty below.
    state.set(CLOSED)
    core.setOpenEditor('table', '')
    // The links of its rows go back to where the card shows them.
    core.markDirty('drag', [editor.nodeId])
  }

  // Content is compared by identity: a scene change that keeps the node's content object does not
  // reach the editor.
  function watchNode(editor: TableEditor) {
    let content = findNode(editor.nodeId)?.content
    return sceneStore.subscribe(() => {
      if (!mayEdit(editor.nodeId) || !isSelected(editor.nodeId)) return close()
      if (content === findNode(editor.nodeId)?.content) return
      content = findNode(editor.nodeId)?.content
      editor.followNode()
    })
  }

  // The canvas point is made relative to the card: (150, 90) on a card at (100, 40) becomes (50,
  // 50).
  function editCellAt(editor: TableEditor, point: Point): void {
    const { x, y } = findNode(editor.nodeId)!.frame
    const cell = cellOfCard(editor.getSnapshot().data, { x: point.x - x, y: point.y - y })
    if (cell) editor.moveTo(cell, true)
  }

  function open(nodeId: string, at?: Point): boolean {
    draftFlush.flush()
    close()
    // Selection comes before the watcher subscribes, since the watcher closes the editor of an
    // unselected node.
    if (!isSelected(nodeId)) session.selectNode(nodeId)
    const editor = createTableEditor(
      nodeId,
      (step) => controller.createEditSession(nodeId, step),
      draftFlush.noteTyping,
    )
    // By now the previous editor is closed and the node selected; a failed creation undoes
    // neither.
    if (!editor) return false
    if (at) editCellAt(editor, at)
    change({ activeTableNodeId: nodeId, editor })
    core.setOpenEditor('table', nodeId)
    releaseEditor = releaseAll(
      draftFlush.register('table', editor.flush),
      watchNode(editor),
      registerTableEditorCommandOwner({ commandStore, sceneStore }, editor),
    )
    return true
  }

  // For the node already open, `at` is ignored and only the fullscreen request changes: a call
  // without `fullscreen` withdraws a waiting one.
  const openTableEditor: TableEditorHost['openTableEditor'] = (nodeId, { fullscreen, at } = {}) => {
    if (!mayEdit(nodeId) || (nodeId !== state.getSnapshot().activeTableNodeId && !open(nodeId, at))) return false
    change({ fullscreenRequest: fullscreen ? { id: (fullscreenRequests += 1), nodeId } : null })
    return true
  }

  owned.add(close)
  owned.add(registerPassiveTableCommandOwner({ ...core, commandStore, controller, host: state, openTableEditor }))

  return Object.freeze<TableEditorHost>({
    getSnapshot: state.getSnapshot,
    subscribe: state.subscribe,
    controller,
    commandStore,
    openTableEditor,
    // Without an id it closes whichever table is open; the id of another table is ignored. Only
    // this way of closing moves the focus to the canvas, the watcher's does not.
    closeTableEditor(nodeId) {
      const { activeTableNodeId } = state.getSnapshot()
      if (!activeTableNodeId || (nodeId && nodeId !== activeTableNodeId)) return
      close()
      core.focusCanvas()
    },
    createTableAt(point, template) {
      draftFlush.flush()
      const nodeId = controller.createTableAt(point, template)
      if (nodeId) openTableEditor(nodeId)
      return nodeId
    },
    // The id must match as well as the node, so consuming request 1 late leaves request 2 for the
    // same node waiting.
    consumeFullscreenRequest(nodeId, requestId) {
      const request = state.getSnapshot().fullscreenRequest
      if (request?.nodeId === nodeId && request.id === requestId) change({ fullscreenRequest: null })
    },
    // A report for a table that is not the active one is dropped. Each report is compared with the
    // stored window, not the last reported one, so small scrolls add up: from 0, a report of 0.2
    // is skipped and one of 0.4 is stored.
    reportVisibleRowWindow(window) {
      const { activeTableNodeId, activeTableVisibleRowWindow: last } = state.getSnapshot()
      const known = window && last ? sameRowWindow(window, last) : window === last
      if (known || (window && window.nodeId !== activeTableNodeId)) return
      change({ activeTableVisibleRowWindow: window })
    },
    // Answers null when the window belongs to another node, and undefined for a port that is
    // neither shown nor a known row.
    getPortAnchorOverride(nodeId, portId) {
      const window = state.getSnapshot().activeTableVisibleRowWindow
      if (window?.nodeId !== nodeId) return null
      const node = findNode(nodeId)
      const shown = getTablePortAnchors(node, window).find((port) => port.portId === portId)
      const rowIndex = window.rowIds?.findIndex((rowId) => TABLE_ROW_OUTPUT_PREFIX + rowId === portId) ?? -1
      if (shown || !node || rowIndex < 0) return shown?.centerWorld
      // The link of a row that is scrolled out of sight leaves from the edge behind which it lies.
      const y = rowIndex <= window.rowStart ? window.bodyTop : window.frameHeight
      // With rowStart 5, bodyTop 30, frameHeight 400 and a node at y 100, a hidden row 2 gets y
      // 130 and a hidden row 40 gets y 500.
      return { x: node.frame.x + window.frameWidth, y: node.frame.y + y }
    },
  })
}
