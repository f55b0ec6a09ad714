/*
 * Opens and closes the text editor through the node id held in the core's open editors, without
 * keeping a copy. A scene subscription clears that id once the node is deselected or may no longer
 * be edited as text.
 */
import { isNodeSelected } from '#shared/canvas/scene/selection.ts'
import type { EditorFlush } from '../../core/draft-flush.ts'
import type { WorkspaceCore } from '../../core/workspace-core.ts'
import { applyTextLayoutCommand, createTextNodeController, type TextLayoutPatch } from './text-node-controller.ts'

/** Decides which text node is open in the editor. */
export function createTextEditorHost(core: WorkspaceCore) {
  const { session, sceneStore, canEditNode, draftFlush } = core
  const controller = createTextNodeController({ session })
  const openNodeId = () => core.openEditors.getSnapshot().text
  const mayEdit = (nodeId: string) => canEditNode(nodeId) && controller.isTextNode(nodeId)
  const isSelected = (nodeId: string) => isNodeSelected(sceneStore.getSnapshot().selection, nodeId)

  /** The surface writes its text as it goes. */
  function closeTextEditor(nodeId = openNodeId()): void {
    if (nodeId === openNodeId()) core.setOpenEditor('text', '')
  }

  core.owned.add(
    sceneStore.subscribe(() => {
      const nodeId = openNodeId()
      if (nodeId && !(mayEdit(nodeId) && isSelected(nodeId))) closeTextEditor()
    }),
  )

  return Object.freeze({
    controller,
    openTextEditor(nodeId: string): boolean {
      if (!mayEdit(nodeId)) return false
      // Writes the draft of the node being left. Reopening the same node skips this, because the
      // surface's flush also ends the editing.
      if (nodeId !== openNodeId()) draftFlush.flush()
      // The subscription above closes an open node that is not selected, so selection comes first.
      if (!isSelected(nodeId)) session.selectNode(nodeId)
      core.setOpenEditor('text', nodeId)
      return true
    },
    closeTextEditor,
    applyLayout: (nodeId: string, revision: number, patch: TextLayoutPatch) =>
      applyTextLayoutCommand({ ...core, controller }, nodeId, revision, patch),
    // A late exit from a node that is no longer open must not close its successor. The canvas
    // takes the focus only if nothing else received it.
    onEditorExit(nodeId: string, nextFocus: EventTarget | null): void {
      if (nodeId !== openNodeId()) return
      closeTextEditor()
      if (!nextFocus) core.focusCanvas()
    },
    registerTextDraftFlush: (flush: EditorFlush, write: EditorFlush) => draftFlush.register('text', flush, write),
  })
}
