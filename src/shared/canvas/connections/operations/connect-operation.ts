/*
 * Plans linking two nodes, unlinking them, or swapping one link for another, and returns the draft
 * as it would be afterwards without changing the one it was given. A new link passes the checks of
 * its ends and ports, then those for the pair, then the table or direct check; if neither of these
 * has a verdict, it is handled as a media reference, which can also rewrite nodes. A refusal
 * throws, so no partial draft comes back. Steps that remove a link ask for confirmation, while a
 * plain connect does not.
 */
import { unique } from '#shared/kit/values.ts'
import { MAX_HANDLE_LENGTH, TABLE_ROW_OUTPUT_PREFIX, V2_INPUT_HANDLE_ID, V2_OUTPUT_HANDLE_ID } from '../../constants.ts'
import { isTableNode, productionNodeKind, resolveNodeKind } from '../../nodes/node-types.ts'
import { sceneFromDraft } from '../../scene/adapter/from-draft.ts'
import { equalValues } from '../../scene/freeze.ts'
import type { RuntimeNode, SceneSnapshot } from '../../scene/types.ts'
import type { CanvasDraft } from '../../types.ts'
import { buildLinkEdge } from '../reference-graph.ts'
import { rawModelsOf } from '../reference-rules.ts'
import { applyAdaptiveAspectRatios } from '../reference-sync.ts'
import type { SceneSource } from '../removal-delta.ts'
import {
  checkConnectionPair,
  checkDirectNodeConnection,
  checkTableRowConnection,
  connectionNodeKind,
} from '../scene-checks.ts'
import {
  checkKeys,
  draftAfterRemoval,
  refusePlan,
  type ConnectOperation,
  type PlanningInput,
  type PlanStep,
} from './operation.ts'

/**
 * A table sends from its rows, so its port needs the row prefix and the plain output is refused.
 * Whether the row exists is left to the table check later on.
 */
function isSourcePortOf(node: RuntimeNode, port: unknown): boolean {
  if (typeof port !== 'string' || port.length > MAX_HANDLE_LENGTH) return false
  return isTableNode(node) ? port.startsWith(TABLE_ROW_OUTPUT_PREFIX) : port === V2_OUTPUT_HANDLE_ID
}

/**
 * The first failing check gives the reason, so a missing node is reported before anything is asked
 * about its kind or port.
 */
function checkEnds(
  { nodesById }: SceneSnapshot,
  { sourceNodeId, targetNodeId, sourcePort, targetPort }: ConnectOperation,
): void {
  const [source, target] = [nodesById.get(sourceNodeId), nodesById.get(targetNodeId)]
  if (!source || !target) refusePlan('missing-target')
  if (sourceNodeId === targetNodeId) refusePlan('self-connection')
  if (!connectionNodeKind(target)) refusePlan('unsupported-target')
  if (!resolveNodeKind(source)) refusePlan('unsupported-source')
  if (!isSourcePortOf(source, sourcePort) || targetPort !== V2_INPUT_HANDLE_ID) refusePlan('unsupported-port')
}

function connectReference<Model>(
  input: PlanningInput<Model>,
  { draft, snapshot }: SceneSource,
  operation: ConnectOperation,
): CanvasDraft {
  // The default runs only when the bundle is undefined, so the refusal comes just for links that
  // need models; text and table row links get by without them.
  const { referenceRules: rules, configurationBundle: bundle = refusePlan('node-capability-required') } = input
  const connectByKind = {
    image: rules.connectImageReference,
    video: rules.connectVideoReference,
    audio: rules.connectAudioReference,
  }
  const kind = productionNodeKind(snapshot.nodesById.get(operation.targetNodeId)) ?? refusePlan('unsupported-target')
  // Connecting returns nodes as well as edges because the target's prompt and ratio may follow the
  // new reference; both must go into the draft together. A null result gives the general
  // 'connection-rejected', without the rule's own reason.
  const { nodes, edges } =
    connectByKind[kind]({
      draft,
      sourceNodeId: operation.sourceNodeId,
      targetNodeId: operation.targetNodeId,
      imageModelOptions: rawModelsOf(bundle.imageModels),
      videoModelOptions: rawModelsOf(bundle.videoModels),
      audioModelOptions: rawModelsOf(bundle.audioModels),
    }) ?? refusePlan('connection-rejected')
  // Runs on the linked draft, since the adaptive ratio is derived from the links.
  return applyAdaptiveAspectRatios({ ...draft, nodes, edges })
}

function draftWithLink<Model>(
  input: PlanningInput<Model>,
  source: SceneSource,
  operation: ConnectOperation,
): CanvasDraft {
  const { draft, snapshot } = source
  const { sourceNodeId, targetNodeId, sourcePort, targetPort, replaceEdgeId } = operation
  checkEnds(snapshot, operation)
  const edge = buildLinkEdge({
    source: sourceNodeId,
    sourceHandle: sourcePort,
    target: targetNodeId,
    targetHandle: targetPort,
  })
  const namesake = draft.edges.find(({ id }) => id === edge.id)
  // Equal in every field that the new edge sets; further fields of the existing edge are ignored.
  // This stands before the other checks so that repeating p3>image on a full node reports
  // 'duplicate' and not a rejected connection.
  if (replaceEdgeId === undefined && namesake && equalValues(namesake, { ...namesake, ...edge }))
    refusePlan('duplicate')
  const gate = checkConnectionPair(snapshot, sourceNodeId, targetNodeId)
  if (gate.status === 'rejected') refusePlan(gate.reason)
  // The table check gives no verdict for links it does not cover, which passes them on to the
  // direct check; if that has none either, the link is a reference.
  const verdict =
    checkTableRowConnection(snapshot, sourceNodeId, targetNodeId, sourcePort, targetPort) ??
    checkDirectNodeConnection(snapshot, sourceNodeId, targetNodeId)
  if (!verdict) return connectReference(input, source, operation)
  if (verdict.status === 'rejected') refusePlan(verdict.reason)
  // An edge with this id but other values is refused too, so edge ids stay unique in the draft.
  return namesake ? refusePlan('duplicate') : { ...draft, edges: [...draft.edges, edge] }
}

export function planConnectOperation<Model>(input: PlanningInput<Model>): PlanStep {
  const { operation, source } = input
  const findEdge = (edgeId: string) => source.draft.edges.find(({ id }) => id === edgeId)
  if (operation.type === 'disconnect') {
    // An operation with keys other than those listed is refused, so a misspelt field is not
    // silently ignored.
    checkKeys(operation, ['edgeId'])
    const edge = findEdge(operation.edgeId) ?? refusePlan('missing-edge')
    const afterDraft = draftAfterRemoval(source, { edgeIds: [edge.id] })
    return {
      afterDraft,
      actionTypes: ['v2_disconnect_nodes'],
      requiresConfirmation: true,
      participantNodeIds: [edge.source, edge.target],
    }
  }

  if (operation.type !== 'connect') refusePlan('invalid-operation')
  checkKeys(operation, ['sourceNodeId', 'targetNodeId', 'sourcePort', 'targetPort', 'replaceEdgeId'])
  const endIds = [operation.sourceNodeId, operation.targetNodeId]
  if (operation.replaceEdgeId === undefined) {
    const afterDraft = draftWithLink(input, source, operation)
    return { afterDraft, actionTypes: ['v2_connect_nodes'], requiresConfirmation: false, participantNodeIds: endIds }
  }

  const replaced = findEdge(operation.replaceEdgeId)
  // The old link must end at the same target, since a swap is meant to free a place there.
  if (!replaced || replaced.target !== operation.targetNodeId) refusePlan('invalid-replacement')
  // The old link goes first and the scene is rebuilt from that draft. Checked against the old
  // scene, an image with three of three pictures would still look full.
  const draft = draftAfterRemoval(source, { edgeIds: [replaced.id] })
  // The source of the old link takes part as well; unique covers the case where it is also the new
  // source, for instance through another row.
  return {
    afterDraft: draftWithLink(input, { draft, snapshot: sceneFromDraft(draft) }, operation),
    actionTypes: ['v2_connect_nodes', 'v2_disconnect_nodes'],
    requiresConfirmation: true,
    participantNodeIds: unique([...endIds, replaced.source]),
  }
}
