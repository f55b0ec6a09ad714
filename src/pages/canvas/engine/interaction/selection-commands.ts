// The scene commands that change or delete the selection.

import { planNodeRemoval, type RemovalPlan } from '#shared/canvas/layout/removal-plan.ts'
import { deltaIds } from '#shared/canvas/scene/commands.ts'
import { applySelectionCommand, type SelectionCommand } from '#shared/canvas/scene/selection.ts'
import { IDLE_INTERACTION } from '#shared/canvas/scene/snapshot.ts'
import type { RuntimeNode, SceneSelection, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { SpatialIndex } from '../frame/spatial-index.ts'
import type { CommandPlan } from './gesture-commands.ts'
import type { SelectionIntent } from './intents.ts'

/** Answers the nodes that the delete must change as well, such as those whose prompt names a removed node. */
export type PrepareSelectionDelete = (removal: RemovalPlan) => ReadonlyMap<string, RuntimeNode> | null | undefined

/**
 * Turns an intent into the command that the selection rules understand. A `selection.single`
 * without a target and a `selection.box` without bounds are both treated as `selection.multi` with
 * the given targets.
 */
function selectionCommandOf(
  intent: SelectionIntent,
  snapshot: SceneSnapshot,
  index: Pick<SpatialIndex, 'query'>,
): SelectionCommand {
  const { type, target, targets = [], bounds, mode = 'replace', includeKinds = ['node', 'group'] } = intent
  // A single target knows two modes: `add` is treated as `replace`.
  if (type === 'selection.single' && target) return { type, target, mode: mode === 'toggle' ? mode : 'replace' }
  if (type !== 'selection.box' || !bounds) return { type: 'selection.multi', targets, mode }
  // Of the targets given with a box, only edges still in the scene are kept. Nodes and groups come
  // from the index query instead, so the two sources do not overlap.
  const edges = targets.filter(({ kind, id }) => kind === 'edge' && snapshot.edgesById.has(id))
  const boxed = index.query(bounds).flatMap(({ id, kind }) => (isOneOf(kind, includeKinds) ? [{ id, kind }] : []))
  return { type, targets: [...edges, ...boxed], mode }
}

const idsOf = ({ nodeIds, edgeIds, groupIds }: SceneSelection) => [...nodeIds, ...edgeIds, ...groupIds]

export function planSelection(
  intent: SelectionIntent,
  snapshot: SceneSnapshot,
  index: Pick<SpatialIndex, 'query'>,
): CommandPlan {
  // Computes the whole new selection, which the delta carries in place of a list of changes.
  const selection = applySelectionCommand(snapshot.selection, selectionCommandOf(intent, snapshot, index))
  return {
    family: 'interaction',
    persistence: 'transient',
    changedIds: new Set([...idsOf(snapshot.selection), ...idsOf(selection)]),
    geometryChanged: false,
    selectionChanged: true,
    delta: { selection },
  }
}

/**
 * Null means that the preparation threw and the delete must not go ahead; an empty map means that
 * no other node needs a change.
 */
function survivingUpserts(removal: RemovalPlan, prepare?: PrepareSelectionDelete): Map<string, RuntimeNode> | null {
  const removed = new Set(removal.nodeRemovals)
  try {
    const upserts = [...(prepare?.(removal) ?? [])]
    return new Map(
      upserts.filter(([id, node]) => id === node.id && removal.snapshot.nodesById.has(id) && !removed.has(id)),
    )
  } catch {
    return null
  }
}

/** A selected group goes without its members. Null when the preparation fails. */
export function planSelectionDelete(snapshot: SceneSnapshot, prepare?: PrepareSelectionDelete): CommandPlan | null {
  const { nodeIds, groupIds, edgeIds } = snapshot.selection
  // Widens the selection to all that goes with it, including groups that must be updated because
  // they lose a member.
  const removal = planNodeRemoval({ snapshot, nodeIds, groupIds, edgeIds })
  const nodeUpserts = survivingUpserts(removal, prepare)
  if (!nodeUpserts) return null
  const delta = {
    ...(nodeUpserts.size > 0 && { nodeUpserts }),
    nodeRemovals: removal.nodeRemovals,
    groupRemovals: removal.groupRemovals,
    edgeRemovals: removal.edgeRemovals,
    groupUpserts: removal.groupUpserts,
    selection: applySelectionCommand(snapshot.selection, { type: 'selection.clear' }),
    interaction: IDLE_INTERACTION,
  }
  const changes = { geometryChanged: true, contentChanged: true, selectionChanged: true }
  // The ids are taken from the finished delta, so nodes changed by the preparation are reported
  // along with the removed ones. Unlike a plain selection change, this plan is persistent.
  return { family: 'scene', persistence: 'persistent-user', changedIds: new Set(deltaIds(delta)), ...changes, delta }
}
