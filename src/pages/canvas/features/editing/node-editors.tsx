/*
 * Draws the open text editor and the open table editor in the world layer. The text editor is
 * found by the id in openEditors, the table editor is an object held by the table host.
 */
import { WorldLayer } from '../../core/overlay/world-layer.tsx'
import { TableEditorSurface } from '../table/editor/table-editor-surface.tsx'
import { TextNodeEditorSurface } from '../text/text-editor-surface.tsx'
import { useWorkspace } from '../use-workspace.ts'
import { useScene, useSelected } from '../../core/workspace-context.ts'
import './node-editors.css'

/**
 * The keys give each text node and each table editor a fresh surface, so local state does not
 * carry over.
 */
export function NodeEditors() {
  const { creation, draftFlush, editing, openEditors } = useWorkspace()
  const textNodeId = useSelected(openEditors, ({ text }) => text)
  // The lookup gives undefined once the node has left the scene, which also removes its editor.
  const textNode = useScene(({ nodesById }) => nodesById.get(textNodeId))
  const tableEditor = useSelected(editing.table, ({ editor }) => editor)
  return (
    <WorldLayer className="canvas-v3-editor-world">
      {textNode && (
        <TextNodeEditorSurface
          key={textNode.id}
          node={textNode}
          onCommit={editing.text.controller.commitTextEdit}
          onExit={editing.text.onEditorExit}
          onRegisterDraftFlush={editing.text.registerTextDraftFlush}
          onTyping={draftFlush.noteTyping}
          onDraftContentPresence={creation.reportDraftContent}
        />
      )}
      {tableEditor && <TableEditorSurface key={tableEditor.key} editor={tableEditor} />}
    </WorldLayer>
  )
}
