/*
 * Finds video nodes whose source file has no poster, asks for one through the queue and writes the
 * path into the node. A call of `sync` names the full set of nodes wanted now, so requests of
 * nodes left out are cancelled. Requests are tracked by node and source together: two nodes with
 * one file are written separately, while the queue shares the work. The node is read again after
 * the wait, since it may have changed.
 */
import { fileNameOfPath, isAbsolutePath } from '#shared/canvas/draft/media-paths.ts'
import { productionNodeKind } from '#shared/canvas/nodes/node-types.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { RuntimeNode } from '#shared/canvas/scene/types.ts'
import { isExcludedFromMediaPatching, patchResultAssets } from '#shared/canvas/scene/video-dimensions.ts'
import { asRecord, trimmedText, type UnknownRecord, unique } from '#shared/kit/values.ts'
import { createThumbnailQueue, type ThumbnailRequest } from './thumbnail-queue.ts'

export interface PosterCandidate {
  readonly nodeId: string
  readonly sourceFilePath: string
  readonly fileName: string
}

export interface VideoThumbnailSync {
  /** Asks for the missing posters of these nodes, and gives up those of all others. */
  readonly sync: (nodeIds: readonly string[]) => void
  readonly dispose: () => void
}

const isGenerated = (node: RuntimeNode) => productionNodeKind(node) === 'video'

function sourcesWithoutPoster(node: RuntimeNode): string[] {
  const { content } = node
  if (content.kind !== 'video' || isExcludedFromMediaPatching(content)) return []
  // A generated node can hold two assets, the current result and one still pending, and each may
  // lack a poster. Other video nodes carry the path in their content itself.
  const holders = isGenerated(node)
    ? [content.generatedAsset, asRecord(content.pendingGeneratedArtifact).generatedAsset].map(asRecord)
    : [content]
  // `filePath` is used only when `path` is null or undefined. Two holders with the same file give
  // one source, and paths that are not absolute are dropped.
  return unique(
    holders.filter(({ thumbnailPath }) => !thumbnailPath).map(({ path, filePath }) => trimmedText(path ?? filePath)),
  ).filter(isAbsolutePath)
}

export function collectVideoThumbnailCandidates(nodes: readonly RuntimeNode[]): readonly PosterCandidate[] {
  return nodes.flatMap((node) =>
    sourcesWithoutPoster(node).map((sourceFilePath) => ({
      nodeId: node.id,
      sourceFilePath,
      fileName: trimmedText(node.content.fileName) || fileNameOfPath(sourceFilePath),
    })),
  )
}

export function buildThumbnailPatch(
  node: RuntimeNode,
  { sourceFilePath }: PosterCandidate,
  thumbnailPath: string,
): UnknownRecord | null {
  // Null when the source no longer needs a poster, because the node has got one or holds another
  // file by now.
  if (!sourcesWithoutPoster(node).includes(sourceFilePath)) return null
  return isGenerated(node) ? patchResultAssets(node.content, sourceFilePath, { thumbnailPath }) : { thumbnailPath }
}

/** `requestPoster` answers the poster's path, or "" when none can be made. */
export function createVideoThumbnailSync(
  session: CanvasSceneSession,
  requestPoster: (candidate: PosterCandidate) => Promise<string>,
): VideoThumbnailSync {
  const queue = createThumbnailQueue()
  const inFlight = new Map<string, ThumbnailRequest>()
  // Failures last as long as this sync object. As the key contains the source, a node that gets
  // another file is asked about afresh.
  const failed = new Set<string>()
  const findNode = (nodeId: string) => session.sceneStore.getSnapshot().nodesById.get(nodeId)

  async function fetchPoster(key: string, candidate: PosterCandidate): Promise<void> {
    const request = queue.request(candidate.sourceFilePath, () => requestPoster(candidate))
    // Registered before the wait, so a sync in the meantime does not ask a second time.
    inFlight.set(key, request)
    const thumbnailPath = await request.promise
    // A cancelled request is answered with "" too. Without this check it would be marked as failed
    // and never asked again when the node comes back into view.
    if (inFlight.get(key) !== request) return
    inFlight.delete(key)
    if (!thumbnailPath) failed.add(key)
    const node = findNode(candidate.nodeId)
    const patch = thumbnailPath && node && buildThumbnailPatch(node, candidate, thumbnailPath)
    if (patch) session.patchNodeContent(candidate.nodeId, patch, { persistence: 'persistent-system' })
  }

  function sync(nodeIds: readonly string[]): void {
    const candidates = collectVideoThumbnailCandidates(nodeIds.flatMap((nodeId) => findNode(nodeId) ?? []))
    // The NUL character keeps id and path apart, so two different pairs cannot form the same key.
    // An id given twice ends up as one entry.
    const wanted = new Map(
      candidates.map((candidate) => [`${candidate.nodeId}\0${candidate.sourceFilePath}`, candidate]),
    )
    // Cancelling comes first, so abandoned jobs that still wait are out of the queue before new
    // ones join it.
    for (const [key, request] of inFlight) if (!wanted.has(key) && inFlight.delete(key)) request.cancel()
    for (const [key, candidate] of wanted) if (!inFlight.has(key) && !failed.has(key)) void fetchPoster(key, candidate)
  }

  return Object.freeze<VideoThumbnailSync>({
    sync,
    dispose() {
      // With the map emptied, the "" answers from destroying the queue are ignored and not noted
      // as failures.
      inFlight.clear()
      queue.destroy()
    },
  })
}
