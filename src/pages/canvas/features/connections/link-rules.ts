/*
 * Decides whether two nodes may be linked and builds the draft that holds the link. edgeBetween
 * turns the ends into an edge, and judgePlainLink applies the rules that need no model; its null
 * hands the decision to the reference rules for the target's media kind. judgeLink answers with a
 * verdict alone, while connectDraftNodes follows the same path and returns a new draft, leaving
 * the given one as it was. Both build the scene from the draft when the caller brings no snapshot.
 */
import type { ReferenceModel } from '#shared/canvas/connections/model-needs.ts'
import { buildLinkEdge } from '#shared/canvas/connections/reference-graph.ts'
import type { ReferenceConnection } from '#shared/canvas/connections/reference-rules.ts'
import {
  checkConnectionPair,
  checkDirectNodeConnection,
  checkTableRowConnection,
} from '#shared/canvas/connections/scene-checks.ts'
import { rejected, type ConnectionVerdict } from '#shared/canvas/connections/verdict.ts'
import { V2_INPUT_HANDLE_ID, V2_OUTPUT_HANDLE_ID } from '#shared/canvas/constants.ts'
import { isTableNode, productionNodeKind } from '#shared/canvas/nodes/node-types.ts'
import { sceneFromDraft } from '#shared/canvas/scene/adapter/from-draft.ts'
import { canonicalPortId } from '#shared/canvas/scene/definitions/edge-endpoint.ts'
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { CanvasDraft, CanvasDraftEdge, MediaKind } from '#shared/canvas/types.ts'
import { referenceRules } from '#shared/generation/selection/reference-rules.ts'
import type { ModelCatalog } from '../../core/model-catalog.ts'

export type LinkCatalog = ModelCatalog<ReferenceModel>

export interface LinkEnds {
  readonly sourceNodeId: string
  readonly targetNodeId: string
  readonly sourcePortId?: string
  readonly targetPortId?: string
}

export interface LinkRequest extends LinkEnds {
  readonly draft: CanvasDraft
  readonly catalog: LinkCatalog
  /** The draft's scene, when the caller has it already. */
  readonly snapshot?: SceneSnapshot
}

export const edgeBetween = ({ sourceNodeId, sourcePortId, targetNodeId, targetPortId }: LinkEnds): CanvasDraftEdge =>
  buildLinkEdge({
    source: sourceNodeId,
    sourceHandle: canonicalPortId('source', sourcePortId),
    target: targetNodeId,
    targetHandle: canonicalPortId('target', targetPortId),
  })

/** The rules that need no model. Null for a reference link into a generation node, which its model decides. */
export function judgePlainLink(snapshot: SceneSnapshot, edge: CanvasDraftEdge): ConnectionVerdict | null {
  const { source, sourceHandle, target, targetHandle } = edge
  if (!snapshot.nodesById.has(source)) return rejected('missing-source')
  const pair = checkConnectionPair(snapshot, source, target)
  if (pair.status === 'rejected') return pair
  const tableRow = checkTableRowConnection(snapshot, source, target, sourceHandle, targetHandle)
  const fromOddPort = !isTableNode(snapshot.nodesById.get(source)) && sourceHandle !== V2_OUTPUT_HANDLE_ID
  // A refusal by the table row check keeps its own reason, so it must come before the general
  // "invalid-ports". Tables are exempt from the output port test because their rows have ports of
  // their own, but the target port must be the standard input in either case.
  if (tableRow?.status !== 'rejected' && (fromOddPort || targetHandle !== V2_INPUT_HANDLE_ID))
    return rejected('invalid-ports')
  return tableRow ?? checkDirectNodeConnection(snapshot, source, target)
}

export function judgeLink({
  draft,
  catalog,
  snapshot = sceneFromDraft(draft),
  ...ends
}: LinkRequest): ConnectionVerdict {
  const edge = edgeBetween(ends)
  const plain = judgePlainLink(snapshot, edge)
  if (plain) return plain
  const kind = productionNodeKind(snapshot.nodesById.get(edge.target))
  if (kind === 'image') return referenceRules.createImageReferenceResolver({ ...draft, ...catalog }).resolve(edge)
  if (kind === 'video') return referenceRules.createVideoReferenceResolver({ ...draft, ...catalog }).resolve(edge)
  // Reached for a kind other than image or video, so a new media kind would need its own branch
  // above.
  return referenceRules.checkAudioReferenceConnection({ draft, ...catalog, ...ends })
}

/**
 * The satisfies clause makes the compiler demand an entry for a media kind added later, which
 * connectReference relies on when it looks up by kind.
 */
const CONNECT_REFERENCE = {
  image: referenceRules.connectImageReference,
  video: referenceRules.connectVideoReference,
  audio: referenceRules.connectAudioReference,
} satisfies Record<MediaKind, unknown>

export function connectReference(
  request: LinkRequest & { readonly snapshot: SceneSnapshot },
): ReferenceConnection | null {
  const kind = productionNodeKind(request.snapshot.nodesById.get(request.targetNodeId))
  return kind ? CONNECT_REFERENCE[kind]({ ...request, ...request.catalog }) : null
}

/** The draft with the link and all that its rules change on other nodes; null when a rule refuses it. */
export function connectDraftNodes(
  request: LinkRequest & { readonly originalEdge?: CanvasDraftEdge },
): CanvasDraft | null {
  const { draft, snapshot = sceneFromDraft(draft), originalEdge } = request
  const edge = edgeBetween(request)
  // The rules judge the edge built from the requested ends, but originalEdge, when given, is what
  // goes into the draft, with its own id and fields.
  const link = originalEdge ?? edge
  const plain = judgePlainLink(snapshot, edge)
  if (plain) {
    // An edge id already in the draft refuses the link, so a plain link cannot be added twice
    // under one id.
    const allowed = plain.status === 'allowed' && !draft.edges.some(({ id }) => id === link.id)
    return allowed ? { ...draft, edges: [...draft.edges, link] } : null
  }
  const connection = connectReference({ ...request, snapshot })
  // The last edge is replaced by the link, which relies on the connect functions putting the new
  // edge at the end. With an empty list, with(-1) would throw.
  return connection && { ...draft, nodes: connection.nodes, edges: connection.edges.with(-1, link) }
}
