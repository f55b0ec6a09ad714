/*
 * Turns edited pictures into material nodes and commits them to the canvas. Both installers flush
 * the draft first, accept results that are already there, and refuse ids that are taken. Results
 * with a source then go through `installBeside`, which links them to it by edges; artboards
 * without one go through `installUnlinked`, which builds its own scene command. The boolean they
 * return is what the session turns into a sentence for the user.
 */
import type { ArtboardBatch, EditedResult } from '#shared/bridge/extensions.ts'
import { NODE_GAP, NODE_TYPES } from '#shared/canvas/constants.ts'
import {
  commitDerivedArtifactNodes,
  placeDerivedNodes,
  type DerivedArtifactSession,
} from '#shared/canvas/derived/derived-commit.ts'
import { imageEditResultIds, verifyEditedImageInstalled } from '#shared/canvas/derived/image-edit.ts'
import { derivedLink } from '#shared/canvas/derived/proofs.ts'
import { normalizeCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import { cutText, nonEmpty } from '#shared/canvas/draft/fields.ts'
import { localFileUrl } from '#shared/canvas/draft/media-paths.ts'
import { fitMaterialPreview } from '#shared/canvas/nodes/size-policies.ts'
import { sceneFromDraft } from '#shared/canvas/scene/adapter/from-draft.ts'
import { createDeltaCommand } from '#shared/canvas/scene/commands.ts'
import type { CanvasDraft, DraftNodeOf, Point } from '#shared/canvas/types.ts'
import { asRecord } from '#shared/kit/values.ts'

type MaterialNode = DraftNodeOf<'material'>

const MAX_ARTBOARDS = 16
const MAX_SOURCE_NAME_LENGTH = 80

/**
 * The node id follows from the result id alone, so a repeated attempt meets the same id again and
 * does not produce a second node.
 */
function resultNode(
  result: EditedResult,
  displayName: string,
  fallbackFileName: string,
  position: Point,
): MaterialNode {
  // The file name is cut at either kind of slash: "/out/a.png" gives "a.png", and a path ending in
  // a slash gives empty text and so the fallback name.
  const { filePath, width, height, contentSha256, extensionSource } = result
  // The same preview goes into the style and the data, so the drawn size and the recorded one
  // agree.
  const preview = fitMaterialPreview(width, height)
  return {
    id: imageEditResultIds(result.resultId).nodeId,
    type: NODE_TYPES.material,
    selected: false,
    position,
    style: { width: preview.previewWidth, height: preview.previewHeight },
    data: {
      kind: 'image',
      fileName: filePath.split(/[\\/]/).at(-1) || fallbackFileName,
      displayName,
      filePath,
      fileSize: `${(result.sizeBytes / 1024).toFixed(1)} KB`,
      mimeType: 'image/png',
      objectUrl: localFileUrl(filePath),
      ...preview,
      imageWidth: width,
      imageHeight: height,
      contentSha256,
      extensionSource,
    },
  }
}

function idsAreFree({ nodes, edges }: CanvasDraft, results: readonly EditedResult[]): boolean {
  const wanted = results.flatMap(({ resultId }) => Object.values(imageEditResultIds(resultId)))
  // The set is smaller than the list when two results share an id, so a result given twice is
  // refused even on an empty canvas. Nodes and edges are both searched.
  return new Set(wanted).size === wanted.length && ![...nodes, ...edges].some(({ id }) => wanted.includes(id))
}

function installBeside(
  session: DerivedArtifactSession,
  sourceNodeId: string,
  results: readonly EditedResult[],
  unplaced: readonly MaterialNode[],
): boolean {
  const draft = session.flushDraft()
  if (!draft.nodes.some(({ id }) => id === sourceNodeId)) return false
  const edges = results.map(({ resultId }) => derivedLink({ ...imageEditResultIds(resultId), sourceNodeId }))
  const nodes = placeDerivedNodes(draft, sourceNodeId, unplaced, edges)
  const { artifactRuns } = draft
  // The patch is empty and the runs are handed over as they were: only nodes and edges are added.
  return commitDerivedArtifactNodes(session, { sourceNodeId, sourcePatch: {}, nodes, edges, artifactRuns })
}

function installUnlinked(session: DerivedArtifactSession, nodes: readonly MaterialNode[]): boolean {
  const draft = session.flushDraft()
  // The new nodes are converted along with the whole draft, so that they pass through the same
  // normalising as the rest; only they are then picked out for the command.
  const { nodesById } = sceneFromDraft(normalizeCanvasDraft({ ...draft, nodes: [...draft.nodes, ...nodes] }))
  const nodeUpserts = new Map(nodes.flatMap(({ id }) => nodesById.get(id) ?? []).map((node) => [node.id, node]))
  // A node lost in the conversion leaves the map short, say 2 for 3, and the batch is refused
  // before anything is dispatched.
  if (nodeUpserts.size < nodes.length) return false
  const transactionId = session.nextTransactionId('editor-artboards')
  const command = createDeltaCommand({
    id: `${transactionId}:command`,
    family: 'scene',
    persistence: 'persistent-system',
    changedIds: [...nodeUpserts.keys()],
    geometryChanged: true,
    contentChanged: true,
    delta: { nodeUpserts },
  })
  // Read just before the dispatch, so that the transaction names the revision it builds on.
  const baseRevision = session.sceneStore.getSnapshot().sceneRevision
  const { status } = session.sceneStore.dispatchImmediate({
    transactionId,
    baseRevision,
    source: 'system',
    commands: [command],
  })
  // The draft follows the scene only after a commit; any other status leaves it as it was and
  // reports false.
  if (status === 'committed') session.syncDraft()
  return status === 'committed'
}

/** True when the result is on the canvas afterwards, also when it was there before. */
export function installEditedImageResult(
  session: DerivedArtifactSession,
  result: EditedResult,
  sessionTitle: string,
): boolean {
  const draft = session.flushDraft()
  // Must come before the test for free ids: an installed result occupies its own ids and would
  // otherwise be refused on recovery.
  if (verifyEditedImageInstalled(draft, result)) return true
  const source = draft.nodes.find(({ id }) => id === result.sourceNodeId)
  if (!source || !idsAreFree(draft, [result])) return false
  const { displayName, fileName } = asRecord(source.data)
  // The limit covers the source's name alone, and the session title is added after it: "photo.png"
  // with the title "修图" becomes "photo.png · 修图".
  const sourceName = cutText(nonEmpty(displayName) ?? nonEmpty(fileName) ?? '图片', MAX_SOURCE_NAME_LENGTH)
  const node = resultNode(result, `${sourceName} · ${sessionTitle}`, '编辑结果.png', source.position)
  return installBeside(session, source.id, [result], [node])
}

/** Artboards of an image lie beside it; those of a blank design in a row from the anchor. */
export function installEditorArtboards(
  session: DerivedArtifactSession,
  { outputs }: ArtboardBatch,
  anchor: Point,
): boolean {
  if (outputs.length === 0 || outputs.length > MAX_ARTBOARDS) return false
  const draft = session.flushDraft()
  const { sourceNodeId } = outputs[0]!
  if (outputs.some((output) => output.sourceNodeId !== sourceNodeId)) return false
  // Only a batch that is there in full passes. One that is there in part goes on to the next test,
  // where the ids already taken refuse it, so no half batch is filled up.
  if (outputs.every((output) => verifyEditedImageInstalled(draft, output))) return true
  if (!idsAreFree(draft, outputs)) return false
  let { x } = anchor
  const nodes = outputs.map((output) => {
    const node = resultNode(output, output.name, '画板.png', { x, y: anchor.y })
    // The next artboard starts one gap after this one: from x 1000, with a preview 300 wide and a
    // gap of 48, it starts at 1348. All keep the anchor's y.
    x += node.data.previewWidth + NODE_GAP
    return node
  })
  // Beside a source image the row is only a starting point, since `placeDerivedNodes` is given the
  // nodes to place; without a source the positions go into the scene as computed.
  return sourceNodeId === null ? installUnlinked(session, nodes) : installBeside(session, sourceNodeId, outputs, nodes)
}
