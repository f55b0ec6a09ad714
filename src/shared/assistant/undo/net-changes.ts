/*
 * Folds the recoveries of several steps into one net change per node. Steps arrive newest first,
 * so each older move must end where the chain so far begins. Two maps collect created and moved
 * nodes, and the result is a removal or a single move for each. Mutation steps cannot be folded
 * this way, so `undoTargetIds` falls back to listing every touched node when one is present.
 */
import { compareTexts, unique } from '#shared/kit/values.ts'
import type { MovedNode, MoveRecovery, SelectedLayoutRecovery, StepRecovery } from './types.ts'

/** What the undo of several steps does to one node. */
export type NetUndoChange =
  | { readonly id: string; readonly type: string; readonly remove: true }
  | {
      /**
       * The initial position is the one before the oldest step and the final one that after the
       * newest, so undoing leads from final to initial.
       */
      readonly id: string
      readonly type: string
      readonly remove: false
      readonly initialX: number
      readonly initialY: number
      readonly finalX: number
      readonly finalY: number
    }

/**
 * A single move carries no schema and is itself the moved node; a layout has a schema and a list.
 */
export const movedNodesOf = (recovery: MoveRecovery | SelectedLayoutRecovery): readonly MovedNode[] =>
  recovery.schema ? recovery.nodes : [recovery]

/** Newest step first. Null when the steps do not fit together, or take each other back. */
export function netUndoChanges(recoveries: readonly StepRecovery[]): readonly NetUndoChange[] | null {
  const created = new Map<string, string>()
  const moved = new Map<string, { readonly newest: MovedNode; readonly oldest: MovedNode }>()
  for (const recovery of recoveries) {
    if (recovery.schema === 'assistant-mutation-undo-recovery-v1') return null
    if (recovery.schema === 'assistant-create-node-recovery-v1') {
      const { targetNodeId, targetNodeType } = recovery
      // Going backwards, a node's later moves are met before its creation, so their type must
      // agree with the created one.
      const type = moved.get(targetNodeId)?.newest.targetNodeType ?? targetNodeType
      if (created.has(targetNodeId) || type !== targetNodeType) return null
      created.set(targetNodeId, targetNodeType)
      continue
    }
    for (const node of movedNodesOf(recovery)) {
      // On the first meeting `newest` defaults to this node and `oldest` stays undefined, which
      // skips the continuity test.
      const { newest = node, oldest } = moved.get(node.targetNodeId) ?? {}
      // If the newer step went from 40 to 80, the older one must end at 40. With 0 to 40 as the
      // older step, the net move runs from 0 to 80.
      const continues =
        !oldest ||
        (node.afterX === oldest.beforeX &&
          node.afterY === oldest.beforeY &&
          node.targetNodeType === oldest.targetNodeType)
      if (!continues) return null
      moved.set(node.targetNodeId, { newest, oldest: node })
    }
  }
  const changes = [
    ...[...created].map(([id, type]): NetUndoChange => ({ id, type, remove: true })),
    ...[...moved].flatMap(([id, { newest, oldest }]): NetUndoChange[] => {
      const isBack = newest.afterX === oldest.beforeX && newest.afterY === oldest.beforeY
      // Removing a created node makes its moves irrelevant, and a node that went from 0 to 40 and
      // back to 0 needs no change.
      if (created.has(id) || isBack) return []
      const [initial, final] = [
        { initialX: oldest.beforeX, initialY: oldest.beforeY },
        { finalX: newest.afterX, finalY: newest.afterY },
      ]
      return [{ id, type: newest.targetNodeType, remove: false, ...initial, ...final }]
    }),
  ]
  // Having nothing left to change gives null as well, also for an empty list of steps.
  return changes.length > 0 ? changes.sort((a, b) => compareTexts(a.id, b.id)) : null
}

/** Everything that an undo changes, sorted. A verified undo reports exactly this many changes. */
export function undoTargetIds(recoveries: readonly StepRecovery[]): readonly string[] {
  const isMutation = ({ schema }: StepRecovery) => schema === 'assistant-mutation-undo-recovery-v1'
  // Steps that do not fit together yield an empty list here, not an error.
  if (!recoveries.some(isMutation)) return (netUndoChanges(recoveries) ?? []).map(({ id }) => id)
  // With a mutation present nothing is netted: a node moved there and back still counts, though
  // only once however many steps touched it.
  return unique(recoveries.flatMap(touchedIds)).sort(compareTexts)
}

function touchedIds(recovery: StepRecovery): readonly string[] {
  switch (recovery.schema) {
    case 'assistant-mutation-undo-recovery-v1':
      return recovery.changes.map(({ id }) => id)
    case 'assistant-create-node-recovery-v1':
      return [recovery.targetNodeId]
    default:
      return movedNodesOf(recovery).map(({ targetNodeId }) => targetNodeId)
  }
}
