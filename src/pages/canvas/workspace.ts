/*
 * Builds all features of one canvas around a shared core and returns them as one frozen object.
 * Features get their collaborators as arguments, so the order of the statements is the dependency
 * order: moving a line above something it reads fails at once. Most of them take the core, and
 * some also take the desktop bridge or single functions of earlier features. At the end the host
 * may register chat access and receive the finished workspace.
 */
import { desktop } from '#pages/bridge/desktop.ts'
import { createProductionEditors } from './features/generation/editor/production-editors.ts'
import { createGenerationNodes } from './features/generation/generation-nodes.ts'
import { createEditCommands } from './features/commands/edit-commands.ts'
import { createNodeCreation } from './features/commands/node-creation.ts'
import { createResourcePanelActions } from './features/commands/resource-actions.ts'
import { createConnections } from './features/connections/connections.ts'
import { createWorkspaceCore } from './core/workspace-core.ts'
import { registerAssistantAttention } from './core/focus/assistant-attention.ts'
import { createContextMenuPress } from './features/menus/context-menu-press.ts'
import { createCanvasUpload } from './features/upload/canvas-upload.ts'
import { createEditing } from './features/editing/editing.ts'
import { createImageEditing } from './features/image-editor/image-editing.ts'
import { createMedia } from './features/media/media.ts'
import { createSmallPictures } from './features/media/small-pictures.ts'
import { createImageReports, createPresentationReports } from './features/media/presentation-reports.ts'
import { createFrameCapture } from './features/tools/frames/frame-capture.ts'
import { createResources } from './features/resources/resources.ts'
import { createToolbars } from './features/toolbars/toolbars.ts'
import type { WorkspaceHost } from './core/workspace-host.ts'
import type { Workspace } from './features/use-workspace.ts'

/** The core and the features of one shown canvas, in the order in which they need each other. */
export function createWorkspace(host: WorkspaceHost): Workspace {
  const core = createWorkspaceCore(host)
  const connections = createConnections(core)
  const creation = createNodeCreation(core)
  const editCommands = createEditCommands(core)
  const resourceActions = createResourcePanelActions({
    session: core.session,
    // Read from the settings at each call, so switching grid snap takes effect without building
    // the workspace anew.
    isGridSnapEnabled: () => host.settings.getSnapshot().canvasTools.gridSnapEnabled,
    onFocusNode: core.camera.locateNode,
    onOpenTableEditor: core.slots.openTableEditor,
  })
  const upload = createCanvasUpload(core, desktop())
  const contextPress = createContextMenuPress(core)
  // One instance serves both the generation nodes and the presentation reports, so it has to exist
  // before either.
  const imageReports = createImageReports(core, desktop())
  const generation = createGenerationNodes(core, desktop(), imageReports)
  const resources = createResources(core, desktop())
  // Comes after node creation and resources because it takes a callback from one and the favorites
  // getter from the other.
  const productionEditors = createProductionEditors(core, generation, creation.onEditorClaimed, resources.getFavorites)
  const editing = createEditing(core)
  const presentationReports = createPresentationReports(core, imageReports, generation.feedback, desktop())
  // Takes the video part of generation and the status callback of the presentation reports, so
  // both must be built first.
  const media = createMedia(core, generation.video, presentationReports.onMediaStatus)
  // Handed to the core's owner, so that it is released together with the core.
  const smallPictures = core.owned.own(createSmallPictures(desktop()))
  const frameCapture = createFrameCapture(core, desktop())
  const imageEditing = createImageEditing(core, desktop())
  const toolbars = createToolbars(core, {
    ...editCommands,
    ...imageEditing,
    creation,
    editing,
    media,
    upload,
    frameCapture,
    resourceReveal: resources.reveal,
    files: desktop(),
  })
  const attention = registerAssistantAttention(core, productionEditors.prepared.attachments)
  // A host without chat support leaves out this method, and one that has it may return nothing to
  // undo; a returned release is tied to the core's lifetime.
  const leaveChat = host.registerChatCanvas?.({
    revealNode: (nodeId) => void core.camera.locateNode(nodeId),
    importFiles: upload.importInFreeSpace,
  })
  if (leaveChat) core.owned.add(leaveChat)
  // Later entries win, so a feature named like a field of the core or of the edit commands would
  // replace it in the result.
  const workspace: Workspace = Object.freeze({
    ...core,
    ...editCommands,
    attention,
    connections,
    creation,
    resourceActions,
    upload,
    contextPress,
    editing,
    media,
    smallPictures,
    frameCapture,
    imageEditing,
    presentationReports,
    generation,
    productionEditors,
    resources,
    toolbars,
  })
  // Runs last because the host receives the complete object and may use any feature at once.
  host.registerMeasured?.(workspace)
  return workspace
}
