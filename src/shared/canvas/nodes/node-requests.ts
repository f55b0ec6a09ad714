/*
 * Builds frozen request objects: one asks for a node's content to be patched, the other describes
 * a media session for a video or audio node. Both are plain descriptions, and nothing here touches
 * a media element or a store. The patch builder reports unusable input as an `ok: false` value,
 * while the session builder reports a node without a source through its `status`.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { asRecord, finiteOr, trimmedText } from '#shared/kit/values.ts'
import { MEDIA_SESSION_GRACE_MS, NODE_DEFINITION_IDS } from '../constants.ts'
import { clonePlainData } from '../draft/fields.ts'
import { resultAssetOf } from './aspect-ratio.ts'

// What node definitions hand to the engine.

const MAX_NODE_ID_LENGTH = 160

export interface ControlledPatchRequest {
  readonly nodeId?: unknown
  readonly patch?: unknown
}

export function createControlledContentPatch(
  definitionId: string,
  request: ControlledPatchRequest,
  refusal = 'invalid-controlled-content-patch',
) {
  const nodeId = trimmedText(request.nodeId)
  const patch = asRecord(clonePlainData(request.patch))
  // The length is checked after trimming, so an id of 160 characters passes and one of 161 is
  // refused. A patch without keys is refused too, since it would change nothing.
  if (!nodeId || nodeId.length > MAX_NODE_ID_LENGTH || Object.keys(patch).length === 0) {
    return Object.freeze({ definitionId, ok: false, reason: refusal } as const)
  }
  return deepFreeze({
    definitionId,
    kind: 'patch-node-content',
    nodeId,
    ok: true,
    patch,
    persistence: 'persistent-user',
    requiresControlledAdapter: true,
  } as const)
}

interface PlayableNode {
  readonly id: string
  readonly content: unknown
}

export function createMediaSessionRequest<Kind extends 'video' | 'audio'>(kind: Kind, { id, content }: PlayableNode) {
  const data = asRecord(content)
  const asset = resultAssetOf(data)
  // The path wins over the web address. When both are empty the identity is empty, which is what
  // turns `status` below into 'missing'.
  const sourceIdentity = (trimmedText(asset?.path) || trimmedText(asset?.url)).slice(0, 1024)
  // `generation` is a whole number from zero up: a `generatedAt` of 12.7 gives 12, and -5 gives 0.
  return Object.freeze({
    attachPolicy: 'reuse-single-real-element',
    definitionId: NODE_DEFINITION_IDS[kind],
    elementKind: kind,
    generation: Math.max(0, Math.trunc(finiteOr(data.generatedAt, 0))),
    graceMs: MEDIA_SESSION_GRACE_MS,
    kind: 'media-session',
    mediaKind: kind,
    nodeId: id,
    owner: 'top-level-media-host',
    resourceId: `${id}:generated-${kind}`,
    sourceIdentity,
    status: sourceIdentity ? 'available' : 'missing',
  } as const)
}

export const createVideoMediaSessionRequest = (node: PlayableNode) => createMediaSessionRequest('video', node)
