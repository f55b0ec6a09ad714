/*
 * Shows the floating toolbar of the selected node, runs its buttons and keeps track of the open
 * popup and the image preview. NodeToolbar reads the model from the store and holds the preview
 * itself, so the viewer stays open even if the toolbar below it goes away. In ShownToolbar a click
 * first closes any popup and then either starts a request or opens another popup. Messages from
 * requests and from frame capture share one status line.
 */
import { useState } from 'react'
import { useStore } from '#pages/ui/use-store.ts'
import { CANCELED, SUCCESS } from '#pages/canvas/core/action-result.ts'
import { ownedByEditorOf } from '../../editing/editor-exit.ts'
import { anchorAt } from '../../menus/popup-anchor.ts'
import { useVideoFrameCapture, type NodeFrameCapture } from '../../tools/frames/use-video-frame-capture.ts'
import { useWorkspace } from '../../use-workspace.ts'
import { useScene, useSelected } from '#pages/canvas/core/workspace-context.ts'
import { imagePreviewKey, type ImagePreviewTarget } from '../commands/node-media.ts'
import { FloatingToolbar, useToolbarsSuppressed } from '../frame/floating-toolbar.tsx'
import { useToolbarRequests, type ToolbarMessage } from '../frame/use-toolbar-requests.ts'
import { ImageViewer } from './image-viewer.tsx'
import type { NodeToolbarModel } from './node-toolbar-model.ts'
import { NodeToolbarPopup, TABLE_SECTIONS } from './node-toolbar-popups.tsx'
import type { NodeToolbarAction, NodeToolbarActionId } from './toolbar-actions.ts'

/** Of the canvas, in pixels. */
const COMPACT_BELOW_WIDTH = 520

interface OpenPopup {
  readonly actionId: NodeToolbarActionId
  readonly trigger: HTMLElement
  /** Of the table's session: a popup does not outlive the session that it opened on. */
  readonly generation?: number
}

/**
 * A running capture hides the error of an earlier one.
 */
function frameCaptureMessage(capture: NodeFrameCapture | undefined): ToolbarMessage | null {
  if (capture?.busy) return { text: '正在抽帧…', tone: 'neutral' }
  return capture?.error ? { text: capture.error, tone: 'error' } : null
}

export function NodeToolbar() {
  const { toolbars, host } = useWorkspace()
  const model = useStore(toolbars.node)
  const suppressed = useToolbarsSuppressed()
  const [preview, setPreview] = useState<ImagePreviewTarget | null>(null)

  // Reports the key of the image that failed, tells the user and closes the viewer.
  function giveUpPreview(target: ImagePreviewTarget): void {
    toolbars.node.reportImagePreviewError(imagePreviewKey(target))
    host.toasts.show({ text: '图片无法读取，请检查源文件', tone: 'failure' })
    setPreview(null)
  }

  return (
    <>
      {model && !suppressed && <ShownToolbar key={model.nodeId} model={model} onPreview={setPreview} />}
      {preview && <ImageViewer target={preview} onClose={() => setPreview(null)} onError={giveUpPreview} />}
    </>
  )
}

/**
 * Mounted with the node id as its key, so the popup and the other local state start afresh when
 * another node is selected.
 */
function ShownToolbar(props: {
  readonly model: NodeToolbarModel
  readonly onPreview: (target: ImagePreviewTarget) => void
}) {
  const { model, onPreview } = props
  const { nodeId, nodeTypeSwitch } = model
  const { toolbars, toolbarRefs, editing, openEditors, getController } = useWorkspace()
  const { commandStore } = editing.table
  // A canvas 519 pixels wide gets the compact actions, one of 520 the full ones.
  const isNarrow = useScene(({ viewport }) => viewport.width < COMPACT_BELOW_WIDTH)
  const editorOpen = useSelected(openEditors, ({ production }) => production === nodeId)
  const requests = useToolbarRequests(nodeId)
  const frameCapture = useVideoFrameCapture().forNode(nodeId)
  // What a request has to say comes before the state of the frame capture.
  const message = requests.message ?? frameCaptureMessage(frameCapture)
  const [popup, setPopup] = useState<OpenPopup | null>(null)
  const actions = isNarrow ? model.compactActions : model.actions
  // A popup without a generation is never outlived in this sense. One opened at generation 3 is,
  // as soon as the model's session has generation 4 or is gone.
  const outlivedSession = popup?.generation !== undefined && popup.generation !== model.tableEditorSession?.generation
  // Setting state while rendering makes React render again at once, and the null popup then fails
  // this test, so it does not loop. It also closes a popup whose button has left the list, such as
  // 'text-size' when the canvas becomes narrow.
  if (popup && (outlivedSession || !actions.some(({ id }) => id === popup.actionId))) setPopup(null)

  function openPopup(actionId: NodeToolbarActionId, trigger: HTMLElement): void {
    if (!TABLE_SECTIONS[actionId]) return setPopup({ actionId, trigger })
    // Refreshed first, so that the popup records the generation of the session as it is now.
    // Without a session no popup opens.
    const session = commandStore.refresh()
    if (session) setPopup({ actionId, trigger, generation: session.generation })
  }

  async function openImageExtensions() {
    await toolbars.node.openImageExtensions?.(nodeId)
    return SUCCESS
  }

  async function toggleTableFullscreen() {
    const session = commandStore.refresh()
    // The refreshed session supplies the generation and revision; nodeId and command come after
    // the spread so that they win.
    return session ? commandStore.dispatch({ ...session, nodeId, command: { kind: 'toggle-fullscreen' } }) : CANCELED
  }

  async function runAction(actionId: NodeToolbarActionId, isLatest: () => boolean) {
    // The revision is read at the time of the click, not taken from the model.
    const result = await toolbars.node.runAction(nodeId, actionId, toolbars.node.getCurrentSceneRevision())
    if (result.status !== 'image-preview') return result
    // Asked after the wait, since a newer request may have started meanwhile. A preview that has
    // been overtaken is not opened, yet its request still ends as a success.
    if (isLatest()) onPreview(result.target)
    return SUCCESS
  }

  function onAction({ id, hasPopup }: NodeToolbarAction, trigger: HTMLElement): void {
    getController()?.markUserInteractionStarted()
    // The popup variable keeps the value of this render, so the last branch can still tell which
    // popup was open. Clicking its button again therefore just closes it, while another button's
    // popup replaces the null set here.
    setPopup(null)
    // Image extensions must be caught before the test of hasPopup, because their catalog entry is
    // marked 'dialog' although no popup of this toolbar shows them. Table fullscreen comes early
    // too, as it goes to the table's command store and not to the general runAction.
    if (id === 'image-extensions') requests.run(id, openImageExtensions, '图片扩展没有打开。')
    else if (id === 'table-fullscreen') requests.run(id, toggleTableFullscreen, '全屏没有打开，请重试')
    else if (!hasPopup) requests.run(id, (isLatest) => runAction(id, isLatest))
    else if (popup?.actionId !== id) openPopup(id, trigger)
  }

  return (
    <FloatingToolbar
      ref={toolbarRefs.node}
      label="节点快捷操作"
      actions={actions}
      anchorKey={`${nodeId}:${editorOpen}`}
      busyId={requests.busyId}
      openPopupId={popup?.actionId}
      showsLabels={nodeTypeSwitch}
      data-canvas-v3-focus-node={nodeId}
      data-type-labels={nodeTypeSwitch}
      data-visible-label-count={actions.filter(({ visibleLabel }) => visibleLabel).length}
      data-media-actions={model.mediaKind !== null && !nodeTypeSwitch}
      data-production-editor-open={editorOpen}
      {...ownedByEditorOf(nodeId)}
      onAction={onAction}
    >
      <p role="status" data-tone={message?.tone}>
        {message?.text}
      </p>
      {popup && (
        <NodeToolbarPopup
          key={popup.actionId}
          actionId={popup.actionId}
          model={model}
          anchor={anchorAt(popup.trigger, () => setPopup(null))}
        />
      )}
    </FloatingToolbar>
  )
}
