/*
 * Chooses and renders the popup that belongs to an open toolbar button. NodeToolbarPopup looks the
 * action id up in the two section tables, then tries the candidates, and ends with the video frame
 * menu. The text popup sends its edits straight to the editing and toolbar controllers, while the
 * table popup dispatches commands through the table's command store under the generation of its
 * session.
 */
import { DEFAULT_TEXT_LAYOUT } from '#shared/canvas/draft/text-layout.ts'
import { CANCELED } from '#pages/canvas/core/action-result.ts'
import type { EditResult } from '../../editing/edit-result.ts'
import { TableToolbarMenu, type TableMenuSection } from '../../editing/popups/table-toolbar-menu.tsx'
import { TextTableMenu, type TextMenuSection } from '../../editing/popups/text-table-menu.tsx'
import type { ToolbarAnchor } from '../../menus/popup-anchor.ts'
import type { TableEditorCommand } from '../../table/model/table-commands.ts'
import type { TextLayoutPatch } from '../../text/text-node-controller.ts'
import { useVideoFrameCapture } from '../../tools/frames/use-video-frame-capture.ts'
import { useWorkspace } from '../../use-workspace.ts'
import { CandidatePopup } from '../candidates/candidate-popup.tsx'
import type { NodeToolbarModel } from './node-toolbar-model.ts'
import type { NodeToolbarActionId } from './toolbar-actions.ts'
import { VideoFrameMenu } from './video-frame-menu.tsx'

interface PopupProps {
  readonly model: NodeToolbarModel
  readonly anchor: ToolbarAnchor
}

const TEXT_SECTIONS: Partial<Record<NodeToolbarActionId, TextMenuSection>> = {
  'text-table-mode': 'mode',
  'text-size': 'fontSize',
  'text-line-spacing': 'lineSpacing',
  'text-align': 'textAlign',
  'text-layout': 'layout',
}

/**
 * The toolbar reads this table as well, to tell which popups need a table session before they
 * open. 'table-fullscreen' is absent because it runs at once and has no popup.
 */
export const TABLE_SECTIONS: Partial<Record<NodeToolbarActionId, TableMenuSection>> = {
  'table-template': 'template',
  'table-structure': 'structure',
  'table-display': 'display',
  'table-more': 'more',
  'table-settings': 'settings',
  'table-actions': 'settings',
}

export function NodeToolbarPopup({ actionId, ...props }: PopupProps & { readonly actionId: NodeToolbarActionId }) {
  // Called before the branches, although just the last one uses it, because React needs the same
  // hooks in the same order on every render.
  const frameCapture = useVideoFrameCapture().forNode(props.model.nodeId)
  const [text, table] = [TEXT_SECTIONS[actionId], TABLE_SECTIONS[actionId]]
  if (text) return <TextPopup {...props} section={text} />
  if (table) return <TablePopup {...props} section={table} />
  if (actionId === 'mj-candidates') return <CandidatePopup model={props.model} anchor={props.anchor} />
  // Any id not matched above ends here, and renders nothing when the node has no frame capture.
  return frameCapture && <VideoFrameMenu {...frameCapture} anchor={props.anchor} />
}

// A popup shows its node as it is now, so each request names the revision of now: the scene also moves on when another
// node's generation gets ahead.

function TextPopup(props: PopupProps & { readonly section: TextMenuSection }) {
  const { editing, toolbars } = useWorkspace()
  const { nodeId, textTableMode, textLayout, textTableModeSwitchDisabledReason } = props.model
  const getRevision = toolbars.node.getCurrentSceneRevision

  function applyLayout(patch: TextLayoutPatch): EditResult {
    // Kept so that a cancellation caused by a moved scene can be told from any other.
    const revision = getRevision()
    const result = editing.text.applyLayout(nodeId, revision, patch)
    // The request itself writes what has been typed, and refuses because the scene has moved on.
    if (result.status !== 'canceled' || getRevision() === revision) return result
    // Tried again just once. If revision 7 was sent and the scene now stands at 8, the patch goes
    // out again with 8; a cancellation while the revision is still 7 is returned as it is.
    return editing.text.applyLayout(nodeId, getRevision(), patch)
  }

  return (
    <TextTableMenu
      {...props.anchor}
      nodeId={nodeId}
      section={props.section}
      mode={textTableMode ?? 'text'}
      modeDisabledReason={textTableModeSwitchDisabledReason}
      textLayout={textLayout ?? DEFAULT_TEXT_LAYOUT}
      onModeSelect={async (mode) => {
        // The mode name becomes an action id: 'table' runs 'table-mode' and 'text' runs
        // 'text-mode'.
        const result = await toolbars.node.runAction(nodeId, `${mode}-mode`, getRevision())
        // An image preview means nothing to this menu, so it is reported as canceled.
        return result.status === 'image-preview' ? CANCELED : result
      }}
      onTextLayoutPatch={applyLayout}
    />
  )
}

function TablePopup(props: PopupProps & { readonly section: TableMenuSection }) {
  const { commandStore } = useWorkspace().editing.table
  const { nodeId, tableEditorSession: session } = props.model
  if (!session) return null
  // The generation stays that of the session being shown, while the revision is read anew for each
  // command. A command thus names the session that the user saw, at its latest state.
  const { generation } = session

  async function onCommand(command: TableEditorCommand): Promise<EditResult> {
    // Without a current session there is no revision to name, and the command is canceled before
    // it is dispatched.
    const revision = commandStore.refresh()?.revision
    return revision === undefined ? CANCELED : commandStore.dispatch({ nodeId, generation, revision, command })
  }

  return (
    <TableToolbarMenu
      {...props.anchor}
      nodeId={nodeId}
      section={props.section}
      state={session.state}
      onCommand={onCommand}
    />
  )
}
