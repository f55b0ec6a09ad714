/*
 * Turns a batch of node updates into a sealed plan with the draft before and after, or into a
 * rejection with a reason. buildPlan ties each target to a node of the before-draft, checks that
 * it is unchanged and unlocked, and passes its operation to the planner for that type. Results are
 * normalised and gathered as changed nodes, cut links and lost cell references, from which the
 * after-draft is made. Every update starts from the same before-draft, so no update sees the
 * result of another.
 */
import { utf8Length } from '#primitives'
import { normalizeDraftNode } from '#shared/canvas/draft/draft-nodes.ts'
import { equalValues, freezeDeep } from '#shared/canvas/scene/freeze.ts'
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { planTextTableModeSwitch } from '#shared/canvas/table/mode-switch-plan.ts'
import type { CanvasDraft, CanvasDraftNode, Frame } from '#shared/canvas/types.ts'
import { exactRecord, hex64, list, oneOf, plainRecord } from '#shared/kit/records.ts'
import { asRecord, asText, compareTexts, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import type { MediaConfigurationBundle } from '../catalogue/types.ts'
import { applyMediaUpdate, applyMjActionConfigure } from './media-operation.ts'
import { applyTextOperation, changedNode, type NodeOperationResult } from './node-operation.ts'
import { sealPlanRecord } from './plan-record.ts'
import { applyTableOperation } from './table-operation.ts'
import { because, invalid, NodeUpdateRejection, rejectUpdate } from './update-rejection.ts'

export const NODE_UPDATE_PLAN_SCHEMA = 'canvas-private-node-update-plan-v1'
/** Takes the frame that the canvas shows, not the stored one, for the side of a node that is put away. */
export const RUNTIME_FRAMES = 'runtime-v1'

const MAX_UPDATES = 32
/**
 * Covers the operations of a request together, as UTF-8 bytes of their JSON. With 32 updates that
 * leaves about 2,048 bytes for each.
 */
export const MAX_OPERATION_BYTES = 65_536

/** One moment of a canvas, as the planners read it. */
export interface PlannerSource {
  readonly draft: CanvasDraft
  readonly snapshot: SceneSnapshot
  readonly projection: { readonly interactionKind: string; readonly sceneRevision: number }
  readonly runtimeKey: string
  readonly workflowScopeKey: string
}

/** A node with what the assistant saw of it, and what is to happen to it. */
export interface NodeUpdateTarget {
  readonly nodeId: string
  /**
   * The whole node is compared by value with the one in the draft, so a change to any field since
   * it was read refuses the update.
   */
  readonly expectedNode: CanvasDraftNode
  readonly queryNodeRef: string
  readonly queryNodeDigest: string
  readonly operation: object
}

export interface CellPlace {
  readonly nodeId: string
  readonly rowId: string
  readonly columnId: string
}

export interface NodeUpdatePlan {
  readonly status: 'ready'
  readonly beforeDraft: CanvasDraft
  readonly afterDraft: CanvasDraft
  readonly actionTypes: readonly ('v2_update_node' | 'v2_disconnect_nodes')[]
  readonly requiresConfirmation: boolean
  readonly affectedEdgeIds: readonly string[]
  readonly affectedCellReferenceTargets: readonly CellPlace[]
  readonly changedCellCount: number
  readonly targets: readonly NodeUpdateTarget[]
  readonly changedNodeIds: readonly string[]
  readonly expectedSceneRevision: number
  readonly runtimeKey: string
  readonly workflowScopeKey: string
  readonly planDigest: string
}

export interface RejectedNodeUpdatePlan {
  readonly status: 'rejected'
  /**
   * The message of a NodeUpdateRejection, or invalid-private-source for any other error.
   */
  readonly reason: string
  readonly affectedEdgeIds: readonly string[]
}

export interface NodeUpdateRequest {
  readonly updates: readonly NodeUpdateTarget[]
  readonly source: PlannerSource
  readonly configurationBundle?: MediaConfigurationBundle
  readonly textTableFramePolicy?: typeof RUNTIME_FRAMES
}

function switchMode(
  node: CanvasDraftNode,
  operation: UnknownRecord,
  { edges }: CanvasDraft,
  activeFrame: Frame | undefined,
): NodeOperationResult {
  const mode = oneOf(exactRecord(operation, ['type', 'mode'], invalid).mode, ['text', 'table'], invalid)
  const plan = planTextTableModeSwitch({ node, edges, mode, ...(activeFrame && { activeFrame }) })
  if (plan.status === 'unavailable') return rejectUpdate(plan.reason, plan.blockingEdgeIds)
  // A node that is in the wanted mode already comes back as it is. If nothing else in the batch
  // changes, the plan is then refused as no-change.
  return changedNode(plan.status === 'ready' ? plan.nextNode : node)
}

function applyOperation(node: CanvasDraftNode, value: object, request: NodeUpdateRequest): NodeOperationResult {
  const { configurationBundle, source, textTableFramePolicy } = request
  const { draft, snapshot } = source
  const operation = plainRecord(value, invalid)
  const type = asText(operation.type)
  if (type === 'switch-mode') {
    // Without the policy no frame is passed on, and the switch is planned from the node and its
    // links.
    const frame = textTableFramePolicy === RUNTIME_FRAMES ? snapshot.nodesById.get(node.id)?.frame : undefined
    return switchMode(node, operation, draft, frame)
  }
  if (type === 'mj-action-configure') return applyMjActionConfigure(node, operation, draft.nodes, draft.edges)
  if (type.startsWith('text-')) return applyTextOperation(node, operation)
  if (type.startsWith('table-')) return applyTableOperation(node, operation, draft.edges)
  // Every type left over lands here, and applyMediaUpdate refuses all but media-update, so an
  // unknown type cannot pass unnoticed.
  return applyMediaUpdate(node, operation, configurationBundle)
}

/**
 * A lock on the node itself or on a group that contains it is enough. The check runs before the
 * operation is read, so a locked node reports target-locked even for a malformed operation.
 */
function assertUnlocked({ groups }: CanvasDraft, { data, id }: CanvasDraftNode): void {
  const isLocked =
    asRecord(data).locked === true || groups.some(({ locked, nodeIds }) => locked && nodeIds.includes(id))
  if (isLocked) rejectUpdate('target-locked')
}

/**
 * Finds the cells that had a reference before and have none after. A reference replaced by another
 * in the same cell is not lost. If a whole row goes, its record reads as empty and all its
 * references are listed.
 */
function lostReferences(before: CanvasDraftNode, after: CanvasDraftNode): CellPlace[] {
  const [old, kept] = [before, after].map(({ data }) => asRecord(asRecord(data).cellRefs))
  return Object.entries(old!).flatMap(([rowId, cells]) =>
    Object.keys(asRecord(cells))
      .filter((columnId) => asRecord(kept![rowId])[columnId] === undefined)
      .map((columnId) => ({ nodeId: before.id, rowId, columnId })),
  )
}

function buildPlan(request: NodeUpdateRequest): NodeUpdatePlan {
  const { projection, runtimeKey, workflowScopeKey } = request.source
  const targets = list(
    freezeDeep(request.updates),
    { min: 1, max: MAX_UPDATES },
    (update) => update as NodeUpdateTarget,
    because('target-limit'),
  )
  // The targets have not been checked yet, so each is read through asRecord and a missing
  // operation counts as null. Size is judged before any operation is worked out.
  const operations = JSON.stringify(targets.map((target) => asRecord(target).operation ?? null))
  if (utf8Length(operations) > MAX_OPERATION_BYTES) rejectUpdate('operation-content-limit')
  const beforeDraft = freezeDeep(request.source.draft)
  if (projection.interactionKind !== 'idle') rejectUpdate('active-gesture')

  const badTarget = because('target-binding-invalid')
  const seen = new Set<string>()
  const changed = new Map<string, CanvasDraftNode>()
  const affected = new Set<string>()
  const lost: CellPlace[] = []
  // More than one target asks for confirmation whatever the operations are. Later steps can turn
  // this on but not off.
  let requiresConfirmation = targets.length > 1
  let changedCellCount = 0
  for (const target of targets) {
    const keys = ['nodeId', 'expectedNode', 'queryNodeRef', 'queryNodeDigest', 'operation'] as const
    const { expectedNode, nodeId, operation, queryNodeDigest, queryNodeRef } = exactRecord(target, keys, badTarget)
    // A node may appear once in a batch. Both updates would start from the same before-draft, and
    // the later entry in changed would replace the earlier one.
    if (typeof nodeId !== 'string' || seen.has(nodeId) || !trimmedText(queryNodeRef)) return badTarget()
    hex64(queryNodeDigest, badTarget)
    seen.add(nodeId)
    const node = beforeDraft.nodes.find(({ id }) => id === nodeId)
    if (!node || !equalValues(node, expectedNode)) return rejectUpdate('before-facts-changed')
    assertUnlocked(beforeDraft, node)
    const result = applyOperation(node, operation as object, request)
    // What saving would change is settled here: the saved file is compared with the plan.
    const next = normalizeDraftNode(result.node) ?? node
    // The comparison comes after normalising, so a difference that normalising removes does not
    // count as a change.
    if (!equalValues(next, node)) {
      changed.set(nodeId, next)
      lost.push(...lostReferences(node, next))
    }
    requiresConfirmation ||= result.requiresConfirmation
    changedCellCount += result.changedCellCount
    for (const id of result.affectedEdgeIds) affected.add(id)
  }
  // Single updates without effect are tolerated as long as another one changes a node or cuts a
  // link.
  if (changed.size + affected.size === 0) rejectUpdate('no-change')

  // Sorting makes the list independent of the order in which the updates named the links.
  const affectedEdgeIds = [...affected].sort((a, b) => compareTexts(a, b))
  const afterDraft = {
    ...beforeDraft,
    nodes: beforeDraft.nodes.map((node) => changed.get(node.id) ?? node),
    edges: beforeDraft.edges.filter(({ id }) => !affected.has(id)),
  }
  return sealPlanRecord(NODE_UPDATE_PLAN_SCHEMA, {
    beforeDraft,
    afterDraft,
    actionTypes: affected.size > 0 ? ['v2_update_node', 'v2_disconnect_nodes'] : ['v2_update_node'],
    requiresConfirmation: requiresConfirmation || affected.size + lost.length > 0,
    affectedEdgeIds,
    affectedCellReferenceTargets: lost,
    changedCellCount,
    targets,
    changedNodeIds: [...changed.keys()],
    expectedSceneRevision: projection.sceneRevision,
    runtimeKey,
    workflowScopeKey,
  })
}

/** Works out what updates of single nodes would make of a canvas. The canvas itself stays as it is. */
export function planPrivateNodeUpdate(request: NodeUpdateRequest): NodeUpdatePlan | RejectedNodeUpdatePlan {
  // Checks deep in the planners throw to leave at once. Here that becomes a returned value, so
  // callers look at status and need no catch of their own. Blocking links survive in
  // affectedEdgeIds.
  try {
    return buildPlan(request)
  } catch (error) {
    const isRejection = error instanceof NodeUpdateRejection
    return {
      status: 'rejected',
      reason: isRejection ? error.message : 'invalid-private-source',
      affectedEdgeIds: isRejection ? error.affectedEdgeIds : [],
    }
  }
}
