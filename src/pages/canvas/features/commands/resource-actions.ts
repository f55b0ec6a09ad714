/*
 * Carries out what the resource panel asks for on the canvas: inserting an item as a new node,
 * finding an item's source node, and restoring an earlier picture into its image node. Inserting
 * picks a node type from the item's content, snaps its position, hands it to the session and then
 * focuses it. The source actions first reveal the node within its group, then select and focus it.
 * Each action answers with a boolean, and false means that a step refused.
 */
import { GRID_SIZE } from '#shared/canvas/constants.ts'
import { createDefaultTextNode, createTableNode } from '#shared/canvas/nodes/default-nodes.ts'
import { buildVersionSelectionPatch } from '#shared/canvas/nodes/generation-result.ts'
import { isMediaKind, isTableNode, productionNodeKind } from '#shared/canvas/nodes/node-types.ts'
import { mergeMediaResources } from '#shared/canvas/resources/media-resources.ts'
import type { CanvasResourceItem } from '#shared/canvas/resources/resource-item.ts'
import { materialNodeOf } from '#shared/canvas/resources/resource-nodes.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import { screenToWorld } from '#shared/canvas/scene/viewport.ts'
import type { CanvasDraftNode, MediaResource, Point } from '#shared/canvas/types.ts'

export interface ResourceActionNeeds {
  readonly session: CanvasSceneSession
  readonly isGridSnapEnabled: () => boolean
  readonly onFocusNode: (nodeId: string) => boolean
  readonly onOpenTableEditor: (nodeId: string) => boolean
}

/** What the resource panel does on the canvas. */
export interface ResourcePanelActions {
  readonly insertArtifact: (item: CanvasResourceItem) => boolean
  readonly selectSourceNode: (nodeId: string) => boolean
  readonly openSourceTableEditor: (nodeId: string) => boolean
  readonly canOpenSourceTableEditor: (nodeId: string) => boolean
  readonly canRestoreNodeArtifact: (kind: string, nodeId: string) => boolean
  readonly restoreNodeArtifact: (kind: string, nodeId: string, item: CanvasResourceItem) => boolean
}

/**
 * Shares of the viewport's width and height: a view of 1000 by 600 gives the screen point (420,
 * 300).
 */
const INSERTION_POINT = { x: 0.42, y: 0.5 }

/** A table, a material for a medium's file, or a text for anything else that has words, a document among them. */
function nodeOfItem(item: CanvasResourceItem, position: Point, idSuffix: string): CanvasDraftNode | null {
  if (item.contentType === 'table' && item.tableData)
    return createTableNode(`v2-artifact-table-${idSuffix}`, position, item.tableData)
  // A primary asset wins even when it is not a medium; in that case the check below fails and the
  // item may still become a text.
  const asset = item.primaryAsset ?? item.assets.find(({ type }) => isMediaKind(type))
  if (asset?.path && isMediaKind(asset.type))
    return materialNodeOf(asset, asset.type, `v2-artifact-material-${idSuffix}`, position)
  // A medium without a usable file is refused here, so its output is not inserted as text in its
  // place. Output of nothing but white space is refused too.
  if (isMediaKind(item.contentType) || !item.output.trim()) return null
  const blank = createDefaultTextNode(`v2-artifact-text-${idSuffix}`, position)
  // The position is set again so that it holds exactly, whatever the default node made of it.
  return { ...blank, position, data: { ...blank.data, text: item.output, title: item.title } }
}

function generatedResourceOf(node: CanvasDraftNode, item: CanvasResourceItem): MediaResource | undefined {
  // The resource is derived from the new node and then relabelled with the item's id, prompt and
  // model. An item that was not generated, or a node that yields no resource, gives undefined.
  const [own] = item.resourceSource === 'generated' ? mergeMediaResources([node]) : []
  const { id, completedAt: createdAt, prompt, modelTitle } = item
  return own && { ...own, id, source: 'generated', createdAt, prompt, modelTitle }
}

export function createResourcePanelActions(needs: ResourceActionNeeds): ResourcePanelActions {
  const { session } = needs
  // This is the getter itself, so each call reads the current scene; an insertion is visible to
  // the focus that follows it.
  const scene = session.sceneStore.getSnapshot
  const reveal = (nodeId: string) => session.revealBasicGroupMember(nodeId) !== null
  const canOpenSourceTableEditor = (nodeId: string) => isTableNode(scene().nodesById.get(nodeId))

  function focus(nodeId: string): boolean {
    // A node that has left the scene is neither selected nor focused.
    if (!scene().nodesById.has(nodeId)) return false
    session.selectNode(nodeId)
    return needs.onFocusNode(nodeId)
  }

  function insertArtifact(item: CanvasResourceItem): boolean {
    const { viewport, nodesById } = scene()
    const { x, y } = screenToWorld(
      { x: viewport.width * INSERTION_POINT.x, y: viewport.height * INSERTION_POINT.y },
      viewport,
    )
    // Without grid snapping the step is 1, which still rounds to whole world units.
    const step = needs.isGridSnapEnabled() ? GRID_SIZE : 1
    const position = { x: Math.round(x / step) * step, y: Math.round(y / step) * step }
    // The node count tells apart two insertions within the same millisecond, since the first one
    // has raised it.
    const node = nodeOfItem(item, position, `${Date.now()}-${nodesById.size}`)
    if (!node || !session.insertDraftNode(node, true, generatedResourceOf(node, item))) return false
    // The result is ignored: the node is in the draft, so the insertion counts even if focusing
    // fails.
    focus(node.id)
    return true
  }

  function canRestoreNodeArtifact(kind: string, nodeId: string): boolean {
    const node = scene().nodesById.get(nodeId)
    // Both the item's kind and the node must be image, and a running node is refused so that its
    // run and the restored version do not compete.
    return kind === 'image' && productionNodeKind(node) === 'image' && node?.content.runStatus !== 'running'
  }

  return Object.freeze<ResourcePanelActions>({
    insertArtifact,
    selectSourceNode: (nodeId) => reveal(nodeId) && focus(nodeId),
    // The order matters, as each step runs only if the one before succeeded: the node is revealed
    // and known to be a table before it is focused and its editor opens.
    openSourceTableEditor: (nodeId) =>
      reveal(nodeId) && canOpenSourceTableEditor(nodeId) && focus(nodeId) && needs.onOpenTableEditor(nodeId),
    canOpenSourceTableEditor,
    canRestoreNodeArtifact,
    restoreNodeArtifact(kind, nodeId, item) {
      // Building the patch changes nothing yet. It is applied only if the node may be restored and
      // the item really yields an image asset.
      const patch = buildVersionSelectionPatch('image', { ...item, createdAt: item.completedAt })
      return (
        canRestoreNodeArtifact(kind, nodeId) &&
        patch.generatedAsset?.type === 'image' &&
        session.patchNodeContent(nodeId, patch)
      )
    },
  })
}
