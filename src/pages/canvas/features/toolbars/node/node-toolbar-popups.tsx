import { useState } from 'react'
import { DEFAULT_TEXT_LAYOUT } from '#shared/canvas/draft/text-layout.ts'
import { CANCELED } from '#pages/canvas/core/action-result.ts'
import type { EditResult } from '../../editing/edit-result.ts'
import { TableToolbarMenu, type TableMenuSection } from '../../editing/popups/table-toolbar-menu.tsx'
import { TextTableMenu, type TextMenuSection } from '../../editing/popups/text-table-menu.tsx'
import type { ToolbarAnchor } from '../../menus/popup-anchor.ts'
import { useVideoFrameCapture } from '../../tools/frames/use-video-frame-capture.ts'
import { useWorkspace } from '../../use-workspace.ts'
import { CandidatePopup } from '../candidates/candidate-popup.tsx'
import type { NodeToolbarModel } from './node-toolbar-model.ts'
import type { NodeToolbarActionId } from './toolbar-actions.ts'
import { VideoFrameMenu } from './video-frame-menu.tsx'

interface PopupProps {
  readonly model: NodeToolbarModel
  readonly anchor: ToolbarAnchor
  /** When the popup opened: the table session's for a table popup, else the scene's. */
  readonly revision: number
}

const TEXT_SECTIONS: Partial<Record<NodeToolbarActionId, TextMenuSection>> = {
  'text-table-mode': 'mode',
  'text-size': 'fontSize',
  'text-line-spacing': 'lineSpacing',
  'text-align': 'textAlign',
  'text-layout': 'layout',
}

export const TABLE_SECTIONS: Partial<Record<NodeToolbarActionId, TableMenuSection>> = {
  'table-template': 'template',
  'table-structure': 'structure',
  'table-display': 'display',
  'table-more': 'more',
  'table-settings': 'settings',
  'table-actions': 'settings',
}

export function NodeToolbarPopup({ actionId, ...props }: PopupProps & { readonly actionId: NodeToolbarActionId }) {
  const frameCapture = useVideoFrameCapture().forNode(props.model.nodeId)
  const [text, table] = [TEXT_SECTIONS[actionId], TABLE_SECTIONS[actionId]]
  if (text) return <TextPopup {...props} section={text} />
  if (table) return <TablePopup {...props} section={table} />
  if (actionId === 'mj-candidates') return <CandidatePopup model={props.model} anchor={props.anchor} />
  return frameCapture && <VideoFrameMenu {...frameCapture} anchor={props.anchor} />
}

/** Each request of a popup starts from the revision that the one before it left. */
function useEditingRevision(atOpening: number) {
  const [revision, setRevision] = useState(atOpening)
  function follow(result: EditResult): EditResult {
    if (result.status === 'success' && result.revision !== undefined) setRevision(result.revision)
    return result
  }
  return { revision, follow }
}

function TextPopup(props: PopupProps & { readonly section: TextMenuSection }) {
  const { editing, toolbars } = useWorkspace()
  const { nodeId, textTableMode, textLayout, textTableModeSwitchDisabledReason } = props.model
  const { revision, follow } = useEditingRevision(props.revision)
  return (
    <TextTableMenu
      {...props.anchor}
      nodeId={nodeId}
      section={props.section}
      mode={textTableMode ?? 'text'}
      modeDisabledReason={textTableModeSwitchDisabledReason}
      textLayout={textLayout ?? DEFAULT_TEXT_LAYOUT}
      onModeSelect={async (mode) => {
        const result = await toolbars.node.runAction(nodeId, `${mode}-mode`, revision)
        return result.status === 'image-preview' ? CANCELED : result
      }}
      onTextLayoutPatch={(patch) => follow(editing.text.applyLayout(nodeId, revision, patch))}
    />
  )
}

function TablePopup(props: PopupProps & { readonly section: TableMenuSection }) {
  const { commandStore } = useWorkspace().editing.table
  const { nodeId, tableEditorSession: session } = props.model
  const { revision, follow } = useEditingRevision(props.revision)
  if (!session) return null
  const { generation } = session
  return (
    <TableToolbarMenu
      {...props.anchor}
      nodeId={nodeId}
      section={props.section}
      state={session.state}
      onCommand={(command) => commandStore.dispatch({ nodeId, generation, revision, command }).then(follow)}
    />
  )
}
