/*
 * Selects and deletes on behalf of the keyboard and the context menu by dispatching intents. Each
 * command checks the current scene first and returns false when its node, link or selection is not
 * there. Deleting a single link is built from the other two steps: the link is selected, then the
 * selection is deleted.
 */
import type { SelectionMode } from '#shared/canvas/scene/selection.ts'
import { selectionSize } from '#shared/canvas/scene/selection.ts'
import type { SceneStore, SelectionTarget } from '#shared/canvas/scene/types.ts'
import type { DispatchIntent } from '../interaction/intents.ts'

export interface KeyboardSelectionNeeds {
  readonly sceneStore: Pick<SceneStore, 'getSnapshot'>
  readonly dispatchIntent: DispatchIntent
  readonly nextTransactionId: (label: string) => string
  /** Removing a link also changes the references of its target, which is the workspace's rule. */
  readonly onRemoveReferenceEdges?: (edgeIds: readonly string[]) => boolean
  readonly onHistoryAvailabilityChange?: () => void
}

export interface KeyboardSelectionCommands {
  readonly activateNode: (nodeId: string, toggle: boolean) => boolean
  readonly deleteSelection: () => boolean
  readonly deleteEdge: (edgeId: string) => boolean
}

export function createKeyboardSelectionCommands(needs: KeyboardSelectionNeeds): KeyboardSelectionCommands {
  const { dispatchIntent, nextTransactionId, onRemoveReferenceEdges } = needs
  const scene = needs.sceneStore.getSnapshot

  function select(target: SelectionTarget, mode: SelectionMode, label: string): void {
    dispatchIntent({ type: 'selection.single', target, mode, transactionId: nextTransactionId(label) })
  }

  function deleteSelection(): boolean {
    const { selection } = scene()
    if (selectionSize(selection) === 0) return false
    // A selection made up of links alone goes to the workspace when it has a handler. Two links
    // give 2 === 2 and take that way; with a node added it is 3 against 2, and the whole selection
    // is deleted by an intent.
    const deleted =
      onRemoveReferenceEdges && selectionSize(selection) === selection.edgeIds.size
        ? onRemoveReferenceEdges([...selection.edgeIds])
        : dispatchIntent({ type: 'selection.delete', transactionId: nextTransactionId('keyboard-delete') }).status ===
          'committed'
    if (deleted) needs.onHistoryAvailabilityChange?.()
    return deleted
  }

  return Object.freeze<KeyboardSelectionCommands>({
    // True means that the node exists and the intent was sent; the result of the dispatch is not
    // looked at.
    activateNode(id, toggle) {
      if (!scene().nodesById.has(id)) return false
      select({ kind: 'node', id }, toggle ? 'toggle' : 'replace', 'keyboard-select')
      return true
    },
    deleteSelection,
    deleteEdge(id) {
      if (!scene().edgesById.has(id)) return false
      // The link replaces the selection, so nothing selected earlier is deleted with it. This
      // relies on the dispatch having changed the scene by the time deleteSelection reads it.
      select({ kind: 'edge', id }, 'replace', 'context-select-edge')
      return deleteSelection()
    },
  })
}
