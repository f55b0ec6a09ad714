/*
 * Sets up the production editors of a workspace: it opens and closes the user's editor, prepares
 * one ahead of use and builds a reference composer for each kind of media. Canvas actions arrive
 * through the slots filled here and end in open(), which selects the node, sets the focus request
 * and names the node in openEditors. Scene changes run closeWhenLeft, which clears that name
 * again. Subscriptions, composers and the prepared editor are handed to the core's owned, which
 * ends them with the workspace.
 */
import { productionNodeKind } from '#shared/canvas/nodes/node-types.ts'
import { selectionSize } from '#shared/canvas/scene/selection.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import type { WorkspaceCore } from '#pages/canvas/core/workspace-core.ts'
import type { GenerationNodes } from '../generation-nodes.ts'
import {
  createAudioReferenceComposer,
  createImageReferenceComposer,
  createVideoReferenceComposer,
} from '../references/composer/reference-composer.ts'
import type { ComposerOptions, ReferenceComposer } from '../references/composer/types.ts'
import { claimEditorInteraction, type EditorClaim } from './frame/editor-claim.ts'
import { createPreparedProductionEditor, type PreparedProductionEditor } from './frame/prepared-editor.ts'

/** The user's editor is open on `openEditors.production` of the core, for as long as that node alone is selected. */
export interface ProductionEditors {
  readonly composers: Readonly<Record<MediaKind, ReferenceComposer>>
  readonly prepared: PreparedProductionEditor
  /** A new record each time the caret is to go into the prompt. */
  readonly focusRequest: ReadableStore<{ readonly nodeId: string } | null>
}

function claimOpenedEditors({ openEditors, getController }: WorkspaceCore, onClaimed: EditorClaim['onClaimed']) {
  // Carried from one change to the next, so that claimEditorInteraction can compare the new state
  // with the one it saw last.
  let previousKey = ''
  return openEditors.subscribe(() => {
    const { production, table, text, rename } = openEditors.getSnapshot()
    const surfaces = { productionNodeId: production, tableNodeId: table, textNodeId: text, renaming: rename !== '' }
    previousKey = claimEditorInteraction({ ...surfaces, controller: getController(), previousKey, onClaimed })
  })
}

export function createProductionEditors(
  core: WorkspaceCore,
  { models }: GenerationNodes,
  onClaimed?: EditorClaim['onClaimed'],
  getFavorites: () => ComposerOptions['v2ArtifactItems'] = () => [],
): ProductionEditors {
  const { session, sceneStore, owned, canEditNode } = core
  const focusRequest = createStore<{ readonly nodeId: string } | null>(null)
  // The getters look up favorites and models at each access, so the composers see later changes.
  // Spreading this object would freeze the lists at their current values.
  const options: ComposerOptions = {
    bridge: session,
    projectFolderPath: core.host.canvas.rootPath,
    isUnreadable: (nodeId) => core.engine.getSnapshot()?.materialNodeLayer.hasFailedTexture(nodeId) ?? false,
    get v2ArtifactItems() {
      return getFavorites()
    },
    get imageModelOptions() {
      return models.getSnapshot().image
    },
    get videoModelOptions() {
      return models.getSnapshot().video
    },
    get audioModelOptions() {
      return models.getSnapshot().audio
    },
  }

  const hasEditor = (nodeId: string) =>
    productionNodeKind(sceneStore.getSnapshot().nodesById.get(nodeId)) !== undefined && canEditNode(nodeId)

  // Returns false and changes nothing when the node has no production kind or may not be edited.
  function open(nodeId: string, { takesFocus }: { readonly takesFocus: boolean }): boolean {
    if (!hasEditor(nodeId)) return false
    // Selection comes before the editor is opened, because closeWhenLeft closes an editor whose
    // node is not the only one selected.
    session.selectNode(nodeId)
    // Null clears an older request, so an opening without focus does not inherit the caret of the
    // last one.
    focusRequest.set(takesFocus ? { nodeId } : null)
    core.setOpenEditor('production', nodeId)
    return true
  }

  // Runs on every scene change, so it also covers a node that was deleted or can no longer be
  // edited. An empty id means that nothing is open.
  function closeWhenLeft(): void {
    const nodeId = core.openEditors.getSnapshot().production
    const { selection } = sceneStore.getSnapshot()
    if (nodeId && !(selectionSize(selection) === 1 && selection.nodeIds.has(nodeId) && hasEditor(nodeId)))
      core.setOpenEditor('production', '')
  }

  const prepared = owned.own(
    createPreparedProductionEditor({
      session,
      canEditNode,
      getRoot: () => core.rootRef.current,
      setUserEditor: (nodeId) => open(nodeId, { takesFocus: false }),
    }),
  )
  owned.add(sceneStore.subscribe(closeWhenLeft))
  owned.add(claimOpenedEditors(core, onClaimed))
  owned.add(
    core.fillSlots({
      activateProductionEditor: (nodeId) => open(nodeId, { takesFocus: true }),
      prepareTargetPresentation: prepared.prepare,
      // A click leaves the keys with the canvas, so that Delete and the shortcuts still act on the node.
      onNodePrimaryAction(nodeId) {
        const wasOpen = core.openEditors.getSnapshot().production === nodeId
        // The camera moves only when this click opened the editor; a click on a node whose editor
        // is already open leaves the view where it is.
        if (!wasOpen && open(nodeId, { takesFocus: false })) core.camera.revealSelectedNode(nodeId)
      },
    }),
  )

  return Object.freeze({
    prepared,
    focusRequest,
    composers: {
      image: owned.own(createImageReferenceComposer(options)),
      video: owned.own(createVideoReferenceComposer(options)),
      audio: owned.own(createAudioReferenceComposer(options)),
    },
  })
}
