/*
 * Turns a checked frame result into material nodes, links and an artifact run, and commits them to
 * a canvas session together. Installation first asks whether the frames are already proved, then
 * whether any of their ids is taken, and only then builds and commits. The builders keep nodes,
 * artifacts and frames in one order, because they and the later proof pair them by index.
 */
import { codedError } from '#shared/kit/errors.ts'
import { asRecord } from '#shared/kit/values.ts'
import { NODE_TYPES } from '../constants.ts'
import { artifactRunTitle, insertArtifactRun } from '../draft/artifact-runs.ts'
import { cutText, nonBlank } from '../draft/fields.ts'
import { displayUrl, formatFileSize } from '../draft/media-paths.ts'
import { fitMaterialPreview } from '../nodes/size-policies.ts'
import type { Artifact, ArtifactRun, CanvasDraft, CanvasDraftEdge, DraftNodeOf, FrameKind, Point } from '../types.ts'
import { commitDerivedArtifactNodes, placeDerivedNodes, type DerivedArtifactSession } from './derived-commit.ts'
import {
  cleanFrameResult,
  frameAssetFields,
  frameRecord,
  frameRecords,
  frameRunId,
  verifyFramesInstalled,
  type DerivedFrameResult,
} from './frame-result.ts'
import { originalVideoMatches } from './media-source.ts'
import { derivedLink } from './proofs.ts'

type MaterialNode = DraftNodeOf<'material'>

/** "current" is the frame at the playhead, which only the user captures. */
export const FRAME_KIND_LABELS = Object.freeze({ first: '首帧', last: '尾帧', current: '当前帧' })
const MAX_SOURCE_TITLE_LENGTH = 150

export interface FrameMaterialRequest {
  readonly capture: { readonly width: number; readonly height: number; readonly dataUrl?: string }
  readonly filePath: string
  /** In bytes. */
  readonly fileSize: number
  readonly id: string
  readonly position: Point
  readonly request: {
    readonly kind: FrameKind | 'current'
    readonly sourceNodeId: string
    readonly sourceTitle: string
  }
}

/**
 * Makes an image node for a captured frame and leaves it selected. With the title "v.mp4" and the
 * kind "first", the display name is "v.mp4 · 首帧" and the file name "v-首帧.png", as a short
 * extension is stripped from the file name only.
 */
export function buildFrameMaterialNode(frame: FrameMaterialRequest): MaterialNode {
  const { capture, filePath, id, position, request } = frame
  const sourceTitle = cutText(request.sourceTitle, MAX_SOURCE_TITLE_LENGTH)
  const label = FRAME_KIND_LABELS[request.kind]
  const preview = fitMaterialPreview(capture.width, capture.height)
  return {
    id,
    type: NODE_TYPES.material,
    data: {
      imageWidth: capture.width,
      imageHeight: capture.height,
      displayName: `${sourceTitle} · ${label}`,
      fileName: `${sourceTitle.replace(/\.[A-Za-z0-9]{2,4}$/, '')}-${label}.png`,
      filePath,
      fileSize: formatFileSize(frame.fileSize),
      kind: 'image',
      mimeType: 'image/png',
      objectUrl: displayUrl(filePath || capture.dataUrl),
      ...preview,
    },
    position,
    selected: true,
    style: { width: preview.previewWidth, height: preview.previewHeight },
  }
}

/**
 * Cleans the result itself, so it takes an unchecked value as well as one that is already clean.
 * Throws when the source node is gone or no longer shows the recorded video.
 */
export function buildFrameNodesAndEdges(
  draft: CanvasDraft,
  value: unknown,
): { readonly nodes: MaterialNode[]; readonly edges: CanvasDraftEdge[]; readonly result: DerivedFrameResult } {
  const result = cleanFrameResult(value)
  const { sourceNodeId } = result
  const source = draft.nodes.find(({ id }) => id === sourceNodeId)
  if (!originalVideoMatches(source, result.sourceSelection, result.sourceSha256)) {
    throw codedError('CANVAS_FRAME_SOURCE_CHANGED')
  }
  const { displayName, fileName } = asRecord(source?.data)
  const sourceTitle = nonBlank(displayName) ?? nonBlank(fileName) ?? '视频'
  const nodes = result.frames.map((frame): MaterialNode => {
    const frameSource = frameRecord(result, frame)
    // The position is a placeholder until `placeDerivedNodes` has seen all the nodes of the row.
    const node = buildFrameMaterialNode({
      capture: frame,
      filePath: frame.filePath,
      fileSize: frame.sizeBytes,
      id: frameSource.nodeId,
      position: { x: 0, y: 0 },
      request: { kind: frame.kind, sourceNodeId, sourceTitle },
    })
    // The proof looks for the digest and the frame's identity in the node's data; without them the
    // frames would never count as installed. Derived frames don't take over the user's selection.
    return { ...node, data: { ...node.data, contentSha256: frame.contentSha256, frameSource }, selected: false }
  })
  const edges = frameRecords(result).map(derivedLink)
  return { nodes: placeDerivedNodes(draft, sourceNodeId, nodes, edges), edges, result }
}

/**
 * Expects `nodes` in the order of `result.frames`, since titles are looked up by index.
 */
export function buildFrameArtifactRuns(
  draft: CanvasDraft,
  result: DerivedFrameResult,
  nodes: readonly MaterialNode[],
  startedAt: number,
  workflowTitle?: string,
): ArtifactRun[] {
  const artifacts = result.frames.map((frame, index): Artifact => {
    // The same derivation that named the node gives its id here, so artifact and node can't drift
    // apart.
    const { nodeId } = frameRecord(result, frame)
    const title = nodes[index]?.data.displayName ?? FRAME_KIND_LABELS[frame.kind]
    return {
      id: `${nodeId}:artifact`,
      kind: 'primary-node',
      contentType: 'image',
      sourcePrimaryNodeId: nodeId,
      artifactNodeId: nodeId,
      title,
      sourceTitle: title,
      output: '',
      summary: `${title} · ${frame.capturedAtSeconds.toFixed(2)} 秒`,
      assets: [{ ...frameAssetFields(nodeId, frame), title }],
    }
  })
  // The run's id depends on the operation alone, which lets a later call find it; its status and
  // completion time are compared by the proof.
  return insertArtifactRun(draft.artifactRuns, {
    id: frameRunId(result.operationId),
    title: artifactRunTitle(workflowTitle, '视频抽帧'),
    trigger: 'primary-node',
    runMode: 'manual',
    startedAt,
    completedAt: result.completedAt,
    status: 'completed',
    artifacts,
  })
}

/** Installing twice changes nothing; a partial or foreign state is never overwritten. */
export function installDerivedFrameArtifacts(
  session: DerivedArtifactSession,
  value: unknown,
  startedAt: number,
  workflowTitle?: string,
): boolean {
  const result = cleanFrameResult(value)
  const draft = session.flushDraft()
  // This must come before the search for taken ids: after a complete installation every id is
  // taken, and a repeated call would give false.
  if (verifyFramesInstalled(draft, result)) return true
  // One id in use is enough. If the user has deleted one of two frames, the other still holds its
  // id, so the call returns false and the deleted frame does not come back.
  const isTaken =
    frameRecords(result).some(
      ({ nodeId, edgeId }) =>
        draft.nodes.some(({ id }) => id === nodeId) || draft.edges.some(({ id }) => id === edgeId),
    ) || draft.artifactRuns.some(({ id }) => id === frameRunId(result.operationId))
  if (isTaken) return false
  const { nodes, edges } = buildFrameNodesAndEdges(draft, result)
  // The source node is named with an empty patch, so the frames ask for no change to its data.
  return commitDerivedArtifactNodes(session, {
    sourceNodeId: result.sourceNodeId,
    sourcePatch: {},
    nodes,
    edges,
    artifactRuns: buildFrameArtifactRuns(draft, result, nodes, startedAt, workflowTitle),
  })
}
