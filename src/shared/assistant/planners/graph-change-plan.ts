/*
 * Works out a structural change of the canvas as a sealed plan holding the draft before and after,
 * or as a rejection with a reason. The objects the assistant saw are first checked against the
 * current draft, then the operation is planned and the two drafts are compared. That comparison,
 * not the operation's own account, decides which objects changed and so which ones must have been
 * seen and be unlocked. Checks stop at the first failure by throwing, and the exported function
 * turns the throw into a rejection.
 */
import { utf8Length } from '#primitives'
import {
  type GraphActionType,
  PRESERVE_UNSELECTED,
  type PrivateGraphOperation,
} from '#shared/canvas/connections/operations/operation.ts'
import { planPrivateGraphOperation } from '#shared/canvas/connections/operations/plan-operation.ts'
import { PrivateGraphPlanError } from '#shared/canvas/connections/verdict.ts'
import { equalValues, freezeDeep } from '#shared/canvas/scene/freeze.ts'
import type { CanvasDraft, CanvasDraftEdge, CanvasDraftGroup } from '#shared/canvas/types.ts'
import { referenceRules } from '#shared/generation/selection/reference-rules.ts'
import { exactRecord, hex64, type Fail } from '#shared/kit/records.ts'
import { asRecord, compareCodeUnits, isOneOf, trimmedText, unique } from '#shared/kit/values.ts'
import type { MediaConfigurationBundle } from '../catalogue/types.ts'
import { objectsOf } from '../plans/mutation-undo.ts'
import { draftAsCommitted } from '../plans/object-changes.ts'
import { keyOf, MUTATION_KINDS } from '../plans/plan-checks.ts'
import type { CanvasObject, MutationKind } from '../plans/types.ts'
import { MAX_OPERATION_BYTES, type PlannerSource } from './node-update-plan.ts'
import { sealPlanRecord } from './plan-record.ts'

export const GRAPH_CHANGE_PLAN_SCHEMA = 'canvas-private-graph-plan-v1'

const MAX_BINDINGS = 256

/** An object that the change touches, as the assistant saw it. */
export interface GraphBinding {
  readonly kind: MutationKind
  readonly id: string
  readonly expected: CanvasObject
  readonly queryRef: string
  readonly queryDigest: string
}

export interface GraphChangeRequest {
  readonly source: PlannerSource
  readonly bindings: readonly GraphBinding[]
  readonly operation: PrivateGraphOperation
  readonly layoutPlacementPolicy?: typeof PRESERVE_UNSELECTED
  readonly configurationBundle?: MediaConfigurationBundle
}

export interface GraphChangePlan {
  readonly status: 'ready'
  readonly beforeDraft: CanvasDraft
  readonly afterDraft: CanvasDraft
  readonly operation: PrivateGraphOperation
  readonly bindings: readonly GraphBinding[]
  readonly layoutPlacementPolicy?: typeof PRESERVE_UNSELECTED
  readonly actionTypes: readonly GraphActionType[]
  readonly requiresConfirmation: boolean
  readonly affectedNodeIds: readonly string[]
  readonly affectedGroupIds: readonly string[]
  readonly affectedEdgeIds: readonly string[]
  /**
   * These ids are among the affected edges too; they are listed apart because losing a link calls
   * for confirmation.
   */
  readonly removedEdgeIds: readonly string[]
  readonly requiredBindingKeys: readonly string[]
  readonly expectedSceneRevision: number
  readonly runtimeKey: string
  readonly workflowScopeKey: string
  readonly planDigest: string
}

export interface RejectedGraphChangePlan {
  readonly status: 'rejected'
  readonly reason: string
  /** Of objects, or their keys. */
  readonly affectedIds: readonly string[]
}

type ObjectIndex = ReadonlyMap<string, CanvasObject>

/**
 * The return type never lets this stand in an expression, as after ?? below, and still narrow the
 * type.
 */
const refuse = (reason: string, affectedIds?: readonly string[]): never => {
  throw new PrivateGraphPlanError(reason, affectedIds)
}
const badTarget: Fail = () => refuse('target-binding-invalid')

/**
 * The kind is part of the key, so a node and a group with the same id do not overwrite each other.
 */
const indexOf = (draft: CanvasDraft): ObjectIndex =>
  new Map(MUTATION_KINDS.flatMap((kind) => objectsOf(draft, kind).map((object) => [`${kind}:${object.id}`, object])))

/** The keys of the objects that the assistant saw and that still are as it saw them. */
function boundKeys(bindings: readonly GraphBinding[], before: ObjectIndex): ReadonlySet<string> {
  const keys = new Set<string>()
  const refs = new Set<unknown>()
  for (const item of bindings) {
    const fields = ['kind', 'id', 'expected', 'queryRef', 'queryDigest'] as const
    const { expected, id, kind, queryDigest, queryRef } = exactRecord(item, fields, badTarget)
    const key = keyOf({ kind, id })
    const object = before.get(key)
    // One object may be bound once and a query reference used once; a repeat of either rejects the
    // whole request, as does an object no longer in the draft.
    if (!isOneOf(kind, MUTATION_KINDS) || !object || keys.has(key) || refs.has(queryRef) || !trimmedText(queryRef)) {
      return badTarget()
    }
    hex64(queryDigest, badTarget)
    // The object must still equal what was seen, field for field, or the change would rest on
    // stale facts.
    if (!equalValues(object, expected)) refuse('before-facts-changed')
    keys.add(key)
    refs.add(queryRef)
  }
  return keys
}

/** What the assistant must have seen: all that changes or takes part, and all that hangs on it. */
function requiredKeys(
  changed: readonly string[],
  participants: readonly string[],
  before: ObjectIndex,
  after: ObjectIndex,
): readonly string[] {
  // Ends are stored as bare ids and may name a node or a group; the draft before the change
  // decides which.
  const keyOfEnd = (id: string) => (before.has(`node:${id}`) ? `node:${id}` : `group:${id}`)
  // Both states count. An edge moved from source a to source b requires a and b, and a group that
  // loses a member requires that member as well as those it keeps.
  const involved = changed.flatMap((key) =>
    [before.get(key), after.get(key)].flatMap((object) => {
      if (key.startsWith('edge:') && object) {
        const { source, target } = object as CanvasDraftEdge
        return [keyOfEnd(source), keyOfEnd(target)]
      }
      return key.startsWith('group:') && object ? (object as CanvasDraftGroup).nodeIds.map((id) => `node:${id}`) : []
    }),
  )
  // Objects that the change creates could not have been seen, so they are not asked for.
  const existing = changed.filter((key) => before.has(key))
  return unique([...existing, ...participants.map(keyOfEnd), ...involved]).sort(compareCodeUnits)
}

function assertChangeable(key: string, before: ObjectIndex, lockedMembers: ReadonlySet<string>): void {
  const object = before.get(key) ?? refuse('missing-target', [key])
  const { data, locked } = object as { readonly data?: unknown; readonly locked?: boolean }
  // A lock counts on the object itself, in its data, or through a locked group that holds the
  // node.
  if (locked === true || asRecord(data).locked === true || lockedMembers.has(key)) refuse('target-locked', [key])
}

function buildPlan(request: GraphChangeRequest): GraphChangePlan {
  const { layoutPlacementPolicy, source } = request
  const { projection, runtimeKey, snapshot, workflowScopeKey } = source
  const operation = freezeDeep(request.operation)
  const bindings = freezeDeep(request.bindings)
  const beforeDraft = freezeDeep(source.draft)
  // A placement policy has meaning only for a layout, so it is refused with other operations, not
  // ignored.
  if (
    layoutPlacementPolicy !== undefined &&
    (layoutPlacementPolicy !== PRESERVE_UNSELECTED || operation.type !== 'layout')
  ) {
    refuse('invalid-operation')
  }
  // Both views of the canvas must be at rest and, by the next check, at the same revision, since
  // the plan records that revision as the one it expects.
  if (snapshot.interaction.kind !== 'idle' || projection.interactionKind !== 'idle') refuse('active-gesture')
  if (snapshot.sceneRevision !== projection.sceneRevision) refuse('invalid-private-source')
  if (!Array.isArray(bindings) || bindings.length === 0 || bindings.length > MAX_BINDINGS) refuse('target-limit')
  // The limit is in UTF-8 bytes, so a common Chinese character counts as three.
  if (utf8Length(JSON.stringify(operation)) > MAX_OPERATION_BYTES) refuse('operation-content-limit')

  const before = indexOf(beforeDraft)
  const bound = boundKeys(bindings, before)
  const step = planPrivateGraphOperation({
    operation,
    source: { draft: beforeDraft, snapshot },
    referenceRules,
    ...(layoutPlacementPolicy && { layoutPlacementPolicy }),
    ...(request.configurationBundle && { configurationBundle: request.configurationBundle }),
  })
  // The canvas frames groups anew around what has moved, whatever a layout made of them.
  const afterDraft = draftAsCommitted(beforeDraft, step.afterDraft)
  const after = indexOf(afterDraft)
  // Keys from both drafts are joined so that created and deleted objects show up as well: each is
  // undefined on one side and thus unequal. Sorting makes the result independent of the order in
  // the drafts.
  const changed = unique([...before.keys(), ...after.keys()])
    .filter((key) => !equalValues(before.get(key), after.get(key)))
    .sort(compareCodeUnits)
  if (changed.length === 0) refuse('no-change')
  const requiredBindingKeys = requiredKeys(changed, step.participantNodeIds, before, after)
  // Everything required must be among the bound objects; the keys that are not go back with the
  // rejection, so the caller can tell what is still to be read.
  const unseen = requiredBindingKeys.filter((key) => !bound.has(key))
  if (unseen.length > 0) refuse('scope-incomplete', unseen)
  const lockedMembers = new Set(
    beforeDraft.groups.flatMap(({ locked, nodeIds }) => (locked ? nodeIds.map((id) => `node:${id}`) : [])),
  )
  // This covers all required objects, not just the changed ones: linking to a locked node is
  // refused even though the node itself stays the same.
  for (const key of requiredBindingKeys) assertChangeable(key, before, lockedMembers)

  const changedIds = (kind: MutationKind) =>
    changed.filter((key) => key.startsWith(`${kind}:`)).map((key) => key.slice(kind.length + 1))
  // Found by comparison, so links that vanish as a side effect count too, whatever the operation
  // was called.
  const removedEdgeIds = beforeDraft.edges.map(({ id }) => id).filter((id) => !after.has(`edge:${id}`))
  const cutsLinks = removedEdgeIds.length > 0
  // A lost link forces confirmation and adds the disconnect action even if the planned step named
  // neither; unique keeps that action from being listed twice.
  return sealPlanRecord(GRAPH_CHANGE_PLAN_SCHEMA, {
    beforeDraft,
    afterDraft,
    operation,
    bindings,
    ...(layoutPlacementPolicy && { layoutPlacementPolicy }),
    actionTypes: cutsLinks ? unique([...step.actionTypes, 'v2_disconnect_nodes' as const]) : step.actionTypes,
    requiresConfirmation: step.requiresConfirmation || cutsLinks,
    affectedNodeIds: changedIds('node'),
    affectedGroupIds: changedIds('group'),
    affectedEdgeIds: changedIds('edge'),
    removedEdgeIds,
    requiredBindingKeys,
    expectedSceneRevision: projection.sceneRevision,
    runtimeKey,
    workflowScopeKey,
  })
}

/** Works out what a change of the canvas's structure would make of it. The canvas itself stays as it is. */
export function buildPrivateGraphPlan(request: GraphChangeRequest): GraphChangePlan | RejectedGraphChangePlan {
  try {
    return buildPlan(request)
  } catch (error) {
    // Only planned refusals pass on their reason and ids. Any other error, such as a malformed
    // source, becomes one general reason without ids, so callers get a result rather than an
    // exception.
    const isRejection = error instanceof PrivateGraphPlanError
    return Object.freeze({
      status: 'rejected',
      reason: isRejection ? error.message : 'invalid-private-source',
      affectedIds: isRejection ? error.affectedIds : [],
    })
  }
}
