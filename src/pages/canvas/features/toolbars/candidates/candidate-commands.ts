/*
 * Makes new image nodes from the candidates of an image node, either by splitting them off or by
 * preparing a follow-up action. Both ways flush pending drafts, build their nodes from the draft
 * that the flush returns, and share `insert`. Focus, camera and editor are touched only after the
 * insertion has succeeded.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import type { ImageAction } from '#shared/models/midjourney/image-actions.ts'
import { buildMjActionNodeDraft } from '../../generation/controllers/mj-action-node.ts'
import type { WorkspaceCore } from '#pages/canvas/core/workspace-core.ts'
import type { ReadActions } from './midjourney-offer.ts'
import { splitImageCandidates, splittableCandidates } from './split-candidates.ts'

const newImageId = () => `image-${crypto.randomUUID()}`

/** The commands that make new nodes of an image node's candidates. */
export function createCandidateCommands(core: WorkspaceCore) {
  const { session, draftFlush, canEditNode, host } = core

  function insert(nodes: readonly CanvasDraftNode[]): boolean {
    // An empty list is what a refused split returns, so it is reported as a failure before the
    // session is asked.
    if (nodes.length === 0 || !session.insertDraftGraph(nodes, [])) return false
    core.focusCanvas()
    core.camera.revealSelectedNodes(nodes.map(({ id }) => id))
    return true
  }

  function createFollowUp(nodeId: string, sourceAssetId: string, action: ImageAction, readback: ReadActions): boolean {
    const draft = draftFlush.flush()
    const source = draft.nodes.find(({ id }) => id === nodeId)
    // Checked after the flush and against its draft, so a source that is gone or no longer an
    // image stops here.
    if (source?.type !== NODE_TYPES.image || !core.isCurrent() || !canEditNode(nodeId)) return false
    const models = core.modelCatalog.getSnapshot().imageModelOptions
    const node = buildMjActionNodeDraft({
      readback,
      action,
      source,
      sourceAssetId,
      models,
      draft,
      nodeId: newImageId(),
    })
    if (!insert([node])) return false
    core.slots.activateProductionEditor(node.id)
    // An editor that opens counts as the user's act, which drops a move that was still waiting.
    core.camera.revealSelectedNode(node.id)
    return true
  }

  return Object.freeze({
    // Reads the draft without flushing it, because the popup asks this on each render. `split`
    // flushes and has the candidates worked out again.
    canSplit: (nodeId: string) => canEditNode(nodeId) && splittableCandidates(session.readDraft(), nodeId) !== null,
    split: (nodeId: string, all: boolean) =>
      canEditNode(nodeId) && insert(splitImageCandidates(draftFlush.flush(), nodeId, all, newImageId)),
    createFollowUp,
    /** The main process reads a node's open actions from the saved canvas. */
    saveCanvas: () => host.runtime.persistCanvasArtifacts(host.runtime.activeWorkflowScopeKey),
  })
}
