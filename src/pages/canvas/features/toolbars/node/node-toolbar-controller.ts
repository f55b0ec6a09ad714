/*
 * Supplies the toolbar of a sole selected, editable node with its model and carries out the
 * actions chosen there. Changes in the scene, the media and several smaller stores notify the
 * listeners, who then read the snapshot; it is rebuilt only if one of its inputs differs. Type and
 * mode switches pass the caller's scene revision on. Downloads, addresses and previews are instead
 * checked against the model of the moment. A picture preview is returned as a target for the
 * caller to show, and its loading failure comes back through a key that removes the offer.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { planTextTableModeSwitch, type TextTableModeName } from '#shared/canvas/table/mode-switch-plan.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { releaseAll } from '#pages/ui/listeners.ts'
import type { NodeCreation } from '../../commands/node-creation.ts'
import { actionError, CANCELED, SUCCESS, type ActionResult } from '#pages/canvas/core/action-result.ts'
import type { WorkspaceCore } from '#pages/canvas/core/workspace-core.ts'
import type { createEditing } from '../../editing/editing.ts'
import type { WorkspaceMedia } from '../../media/media.ts'
import { shallowEqual } from '#pages/canvas/core/workspace-context.ts'
import { saveArtifact } from '../commands/downloads.ts'
import { isReadyForFullscreen, openVideoFullscreenPreview, type ImagePreviewTarget } from '../commands/node-media.ts'
import { buildNodeToolbarModel, soleSelectedNode, type NodeToolbarModel } from './node-toolbar-model.ts'
import type { NodeToolbarActionId } from './toolbar-actions.ts'

export type NodeToolbarResult = ActionResult | { readonly status: 'image-preview'; readonly target: ImagePreviewTarget }

export interface NodeToolbarNeeds {
  readonly creation: Pick<NodeCreation, 'typeChoices' | 'switchType' | 'nodesWithDraftContent'>
  readonly editing: ReturnType<typeof createEditing>
  readonly media: Pick<WorkspaceMedia, 'presentations' | 'sessionStore'>
  readonly frameCapture: { readonly isAvailable: () => boolean }
  /** Rejects with a sentence for the user. Without it pictures have no editing button. */
  readonly openImageExtensions?: (nodeId: string) => Promise<void>
  /** Whether there is anything to open. */
  readonly canOpenImageExtensions?: ReadableStore<boolean>
  /**
   * Without saveArtifactAs the model is built with canSaveArtifact false.
   */
  readonly files: Partial<Pick<DesktopBridge, 'saveArtifactAs'>>
}

/** Its snapshot is the model, built anew only when something that the toolbar shows may have changed. */
export interface NodeToolbarController
  extends ReadableStore<NodeToolbarModel | null>, Pick<NodeToolbarNeeds, 'openImageExtensions'> {
  readonly runAction: (
    nodeId: string,
    actionId: NodeToolbarActionId,
    sceneRevision: number,
  ) => Promise<NodeToolbarResult>
  /**
   * Expects a key as imagePreviewKey builds it, since the model looks failures up in that form.
   */
  readonly reportImagePreviewError: (key: string) => void
  /** After what an open editor holds has been written: a request against it would else be stale at once. */
  readonly getCurrentSceneRevision: () => number
}

const MAX_FAILED_PREVIEWS = 64
/**
 * Maps an action id to the node kind it switches to: 'node-kind-text' gives 'text'. Ids not in
 * here are no type switches.
 */
const KIND_OF_ACTION = new Map(
  (['text', 'image', 'video', 'audio'] as const).map((kind) => [`node-kind-${kind}`, kind]),
)

export function createNodeToolbarController(core: WorkspaceCore, needs: NodeToolbarNeeds): NodeToolbarController {
  const { creation, editing, media, frameCapture, openImageExtensions, files } = needs
  // Without a store of its own the answer is fixed for the controller's life: true if
  // openImageExtensions was given, else false.
  const { canOpenImageExtensions = createStore(!!openImageExtensions) } = needs
  const { sceneStore, session, host } = core
  const scene = sceneStore.getSnapshot
  const failedPreviews = createStore<ReadonlySet<string>>(new Set())
  const { commandStore } = editing.table
  // These stores serve twice: their snapshots are inputs of the model and their changes notify
  // listeners. A store that the model reads but that is absent from both this list and the inputs
  // below would leave the toolbar outdated.
  const followed = [
    failedPreviews,
    commandStore,
    creation.nodesWithDraftContent,
    core.blocked,
    host.settings,
    canOpenImageExtensions,
  ]
  // Remembers just the last model, which is enough because one node is served at a time.
  let built: { readonly inputs: readonly unknown[]; readonly model: NodeToolbarModel | null } | undefined

  function getModeRefusal(nodeId: string, mode: TextTableModeName): string {
    // Plans against the session's draft and its edges rather than the scene snapshot. Only an
    // unavailable plan gives its message; a node that is not in the draft gives no refusal.
    const { nodes, edges } = session.readDraft()
    const node = nodes.find(({ id }) => id === nodeId)
    const plan = node && planTextTableModeSwitch({ node, edges, mode })
    return plan?.status === 'unavailable' ? plan.message : ''
  }

  const buildModel = (nodeId: string) =>
    buildNodeToolbarModel({
      snapshot: scene(),
      nodeTypeChoices: creation.typeChoices(nodeId),
      canCaptureFrames: frameCapture.isAvailable(),
      canUseImageExtensions: canOpenImageExtensions.getSnapshot(),
      canSaveArtifact: !!files.saveArtifactAs,
      failedImagePreviewKeys: failedPreviews.getSnapshot(),
      mediaPresentation: media.presentations.get(nodeId),
      mediaSessionStore: media.sessionStore,
      tableEditorSession: commandStore.getSnapshot(),
      workflowScopeKey: host.runtime.activeWorkflowScopeKey,
      getModeRefusal,
    })

  /** Asked in every frame of a gesture and of a playing video. */
  function getSnapshot(): NodeToolbarModel | null {
    // A null here leaves the cached model in place, so selecting the same unchanged node again can
    // reuse it.
    const node = soleSelectedNode(scene())
    if (!node || !core.canEditNode(node.id)) return null
    const presentation = media.presentations.get(node.id)
    // The session store's snapshot is not among the inputs; only this flag is. A playing video may
    // thus notify often, yet the model is rebuilt only when the video becomes ready or stops being
    // so.
    const isPlayable =
      presentation?.kind === 'video' && isReadyForFullscreen(presentation.sessionKey, media.sessionStore)
    const states = followed.map((store) => store.getSnapshot())
    const inputs = [node.id, node.content, scene().sceneRevision, presentation, isPlayable, ...states]
    // Inputs are compared one by one, not in depth. While they are equal the same model object is
    // returned, so readers that compare snapshots by identity do not render again.
    if (!built || !shallowEqual(built.inputs, inputs)) built = { inputs, model: buildModel(node.id) }
    return built.model
  }

  function runOffered(nodeId: string, actionId: string): NodeToolbarResult | Promise<NodeToolbarResult> {
    const model = getSnapshot()
    // The model is read afresh, so a click on a button that is no longer offered, or that belongs
    // to a node no longer selected, ends as canceled.
    if (model?.nodeId !== nodeId || !model.actions.some(({ id }) => id === actionId)) return CANCELED
    if (actionId === 'download') return saveArtifact(model.downloadDescriptor, files.saveArtifactAs)
    if (actionId === 'open-address') {
      window.open(model.webAddress)
      return SUCCESS
    }
    // The target comes from the model, which already left out failed pictures and videos that were
    // not ready. An action without a branch here has no target and is canceled.
    const target = actionId === 'fullscreen-preview' ? model.fullscreenTarget : null
    if (target?.kind === 'video') return openVideoFullscreenPreview(target.sessionKey, media.sessionStore)
    return target ? { status: 'image-preview', target } : CANCELED
  }

  return Object.freeze<NodeToolbarController>({
    getSnapshot,
    // One call to the returned function releases all the subscriptions. Listeners may be told of
    // changes that leave the model as it was; getSnapshot sorts those out.
    subscribe: (listener) =>
      releaseAll(
        ...[sceneStore, media.presentations, media.sessionStore, ...followed].map((store) => store.subscribe(listener)),
      ),
    openImageExtensions,
    async runAction(nodeId, actionId, sceneRevision) {
      // Asked again at the time of the click, because the node may have stopped being editable
      // since the toolbar was drawn.
      if (!core.canEditNode(nodeId)) return CANCELED
      if (actionId === 'text-mode') return editing.switchMode(nodeId, 'text', sceneRevision)
      if (actionId === 'table-mode') return editing.switchMode(nodeId, 'table', sceneRevision)
      const kind = KIND_OF_ACTION.get(actionId)
      // Mode and type switches are taken out first; what remains must be among the actions that
      // the model offers.
      if (!kind) return runOffered(nodeId, actionId)
      const result = creation.switchType(nodeId, kind, sceneRevision)
      // An error gets a sentence of its own to go with it; other results pass through unchanged.
      return result.status === 'error' ? actionError(result, '节点类型切换没有完成。') : result
    },
    reportImagePreviewError(key) {
      const keys = failedPreviews.getSnapshot()
      // A new set is stored because the model's inputs are compared by identity, and changing the
      // old one would go unnoticed. Sets keep insertion order, so with 64 keys held, a 65th pushes
      // out the oldest. A known key writes nothing and causes no rebuild.
      if (!keys.has(key)) failedPreviews.set(new Set([...keys, key].slice(-MAX_FAILED_PREVIEWS)))
    },
    getCurrentSceneRevision() {
      // The flush must come before the read, since writing the draft can move the revision on. Its
      // outcome is not looked at: if it is blocked, the revision as it stands is returned.
      core.draftFlush.tryFlush()
      return scene().sceneRevision
    },
  })
}
