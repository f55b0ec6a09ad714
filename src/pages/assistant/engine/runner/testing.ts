/*
 * Small appliers for four action types: move, run, select and create. Each one finds or makes its
 * node and then returns either a blocked result, which keeps the state as it was, or one built by
 * `done`, which marks the action as handled. The named target is looked up in `draft.nodes`, but a
 * changed list is built from `state.nodes`, so that what the state has already gathered is kept.
 */
import { testNode } from '#shared/canvas/testing.ts'
import { buildActionVerification, blockedActionResult } from '../targets/action-results.ts'
import { resolveNodeTarget } from '../targets/node-target.ts'
import type { ActionAppliers, ActionApplyResult, ActionDraftState } from '../types.ts'

// Appliers of a few types, for tests of what stands around them.

const done = (state: ActionDraftState, change: Partial<ActionApplyResult>): ActionApplyResult => ({
  ...state,
  handled: true,
  updated: true,
  summaries: (change.verifications ?? []).map(({ summary }) => summary),
  verifications: [],
  ...change,
})

const appliers: Partial<ActionAppliers> = {
  v2_move_node(action, state, { draft }) {
    const target = resolveNodeTarget(draft.nodes, action.node)
    // A move by nothing is blocked, but one axis is enough: 0 and 5 still moves the node.
    const isMove = action.deltaX !== 0 || action.deltaY !== 0
    if (target.status !== 'resolved' || !isMove) return blockedActionResult(state, '没有移动节点。', action)
    const { id } = target.node
    const nodes = state.nodes.map((node) =>
      node.id === id
        ? { ...node, position: { x: node.position.x + action.deltaX, y: node.position.y + action.deltaY } }
        : node,
    )
    return done(state, {
      nodes,
      verifications: [buildActionVerification(action, 'verified', '已移动节点。', nodes, [id])],
    })
  },
  v2_run_node(action, state, { draft, effects }) {
    const target = resolveNodeTarget(draft.nodes, action.node)
    // Without a `startGeneration` effect the optional call gives undefined, and the action is
    // blocked just as when the effect refuses.
    const isStarted = target.status === 'resolved' && effects.startGeneration?.(target.node.id)
    if (!isStarted) return blockedActionResult(state, '没有启动生成。', action)
    const verifications = [buildActionVerification(action, 'verified', '已启动生成。', draft.nodes, [target.node.id])]
    // Overrides the default of `done`: the effect was carried out, but the canvas itself has not
    // changed.
    return done(state, { updated: false, verifications })
  },
  v2_select_node(action, state, { draft, effects }) {
    const target = resolveNodeTarget(draft.nodes, action.node)
    const isSelected = target.status === 'resolved' && effects.selectNode?.(target.node.id, action.focus)
    if (!isSelected) return blockedActionResult(state, '没有选中节点。', action)
    const verifications = [buildActionVerification(action, 'verified', '已选中节点。', draft.nodes, [target.node.id])]
    return done(state, { updated: false, verifications })
  },
  v2_create_node(action, state, { createId }) {
    const node = testNode('text', createId('text'), { data: { text: action.text ?? '' } })
    const nodes = [...state.nodes, node]
    const verifications = [buildActionVerification(action, 'verified', '已新建文本节点。', nodes, [node.id])]
    return done(state, { nodes, createdNodes: [...state.createdNodes, node], verifications })
  },
}

/**
 * The cast hides that the table is partial. Looking up a type other than these four gives
 * undefined.
 */
export const testAppliers = appliers as ActionAppliers
