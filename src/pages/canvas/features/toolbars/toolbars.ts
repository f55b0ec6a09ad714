/*
 * Wires the toolbars, the candidate commands, renaming and the context menu together from the
 * workspace core and the features passed in. The menu is not part of the result: it is reached
 * through the core's slots, together with splitting candidates and renaming at a point. The
 * components read the returned object to get their models and run their actions. Commands that
 * depend on the canvas controller look it up at each call, so they can be built before one exists.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { EditCommands } from '../commands/edit-commands.ts'
import type { WorkspaceCore } from '../../core/workspace-core.ts'
import type { NodeResourceReveal } from '../resources/node-resource-reveal.ts'
import type { CanvasUpload } from '../upload/canvas-upload.ts'
import { createCandidateCommands } from './candidates/candidate-commands.ts'
import { createNodeActionMenu, type NodeActionMenuNeeds } from './commands/node-action-menu.ts'
import { createRenaming } from './commands/renaming.ts'
import { createNodeToolbarController, type NodeToolbarNeeds } from './node/node-toolbar-controller.ts'
import { createGroupToolbarActions, createMultiSelectionToolbarActions } from './selection/selection-actions.ts'

/**
 * The node toolbar's own files entry is left out and declared again below, because the menu and
 * the selection toolbars save through the same object.
 */
export interface ToolbarsNeeds
  extends
    Omit<NodeToolbarNeeds, 'files'>,
    Pick<EditCommands, 'clipboard' | 'runHistory'>,
    Pick<NodeActionMenuNeeds, 'canCreateBlankDesign' | 'createBlankDesign'> {
  readonly files: Pick<DesktopBridge, 'saveArtifactAs' | 'saveArtifactsAs' | 'saveTextFileAs'>
  readonly upload: Pick<CanvasUpload, 'canUpload' | 'open'>
  readonly resourceReveal: Pick<NodeResourceReveal, 'canReveal' | 'reveal'>
}

/** The commands on what is selected or pointed at: three floating toolbars and the context menu. */
export function createToolbars(core: WorkspaceCore, needs: ToolbarsNeeds) {
  const { session, sceneStore, slots, camera, focusCanvas, getController } = core
  const { clipboard, editing, files, media, upload, resourceReveal } = needs

  const candidates = createCandidateCommands(core)
  // Renaming is given a way to close the text and table editors, so it needs no knowledge of the
  // editing feature.
  const renaming = createRenaming(core, () => {
    editing.text.closeTextEditor()
    editing.table.closeTableEditor()
  })
  // Without a controller nothing is deleted, and the answer is false.
  const deleteSelection = () => getController()?.deleteSelection() ?? false

  // The scope key is read once, at this point, so the menu keeps the scope it was built with.
  const menu = createNodeActionMenu({
    sceneStore,
    files,
    workflowScopeKey: core.host.runtime.activeWorkflowScopeKey,
    getMediaPresentation: media.presentations.get,
    mediaSessionStore: media.sessionStore,
    canEditNode: core.canEditNode,
    canUploadFiles: upload.canUpload,
    uploadFiles: upload.open,
    hasClipboard: clipboard.hasClipboard,
    pasteSelection: clipboard.pasteAt,
    copySelection: clipboard.copySelection,
    canShowResource: resourceReveal.canReveal,
    showResource: resourceReveal.reveal,
    canSplitImages: candidates.canSplit,
    splitImages: candidates.split,
    canCreateBlankDesign: needs.canCreateBlankDesign,
    createBlankDesign: needs.createBlankDesign,
    runHistory: needs.runHistory,
    // Typed text still held back is flushed first, so the nodes are arranged with their latest
    // content. The camera moves only if the arrangement returned something, which leaves the view
    // alone when there was nothing to arrange.
    arrangeScene() {
      core.draftFlush.flush()
      if (session.arrangeScene().length > 0) camera.fitScene()
    },
    fitScene: camera.fitScene,
    // A getter reads the host at the time of access. A plain property would hold on to whatever
    // the host offered when the menu was built.
    get addNodeToChatReference() {
      return core.host.addNodeToChatReference
    },
    openTableEditor: slots.openTableEditor,
    openTextEditor: slots.openTextEditor,
    renameNode: renaming.begin,
    deleteSelection,
    deleteEdge: (edgeId) => getController()?.deleteEdge(edgeId) ?? false,
  })
  // What fillSlots returns goes to core.owned, which ties the filled slots to the life of the
  // core.
  core.owned.add(
    core.fillSlots({
      getMenuActions: menu.getActions,
      runMenuAction: menu.runAction,
      splitImageCandidates: candidates.split,
      renameAt: renaming.beginAt,
    }),
  )

  // Both selection toolbars share these needs. Deleting is added for the group alone, and
  // duplicating below for several nodes alone.
  const selectionNeeds = { session, focusCanvas, saveArtifactsAs: files.saveArtifactsAs }
  const { duplicateSelectionBelow } = clipboard
  // The freeze covers this object's own entries, so a member cannot be swapped for another later,
  // while the members themselves are not frozen by it.
  return Object.freeze({
    node: createNodeToolbarController(core, needs),
    group: createGroupToolbarActions({ ...selectionNeeds, deleteSelection }),
    multiSelection: createMultiSelectionToolbarActions({ ...selectionNeeds, duplicateSelectionBelow }),
    candidates,
    renaming,
  })
}
