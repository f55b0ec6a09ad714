import type { ModelCatalog } from '#pages/canvas/core/model-catalog.ts'
import { GRID_SIZE, LAYOUT_COLUMN_GAP, NODE_GAP } from '#shared/canvas/constants.ts'
import { normalizeDraftNode } from '#shared/canvas/draft/draft-nodes.ts'
import { findFreeFrame } from '#shared/canvas/layout/free-placement.ts'
import { rightOf, unionFrames } from '#shared/canvas/layout/frames.ts'
import { measureDraftNodeFrame } from '#shared/canvas/nodes/size-policies.ts'
import { equalValues } from '#shared/canvas/scene/freeze.ts'
import type { AssistantCanvasAction, CanvasActionType, QuickAction } from '#shared/canvas/assistant/types.ts'
import type { CanvasDraftNode, Frame, Point } from '#shared/canvas/types.ts'
import { asRecord } from '#shared/kit/values.ts'
import { blockedActionResult, buildActionVerification } from '../targets/action-results.ts'
import { targetClarificationText, targetQuickActions } from '../targets/clarification.ts'
import { nodeSelectorsOf, resolveNodeTarget } from '../targets/node-target.ts'
import type { ActionApplier, ActionApplyResult, ActionContext, ActionDraftState } from '../types.ts'

// What all appliers share: a state in, a state out.

export type ActionOf<Type extends CanvasActionType> = AssistantCanvasAction & { readonly type: Type }

export interface AppliedChange extends Partial<Pick<ActionDraftState, 'nodes' | 'edges' | 'groups' | 'createdNodes'>> {
  readonly summary: string
  /** The ids by which the result is found again. */
  readonly targetIds: readonly string[]
  /** Names of what is no node. */
  readonly targets?: readonly string[]
}

/** The action is done. A part of the state that is still the same object counts as unchanged. */
export function applied(
  action: AssistantCanvasAction,
  state: ActionDraftState,
  { summary, targetIds, targets, ...change }: AppliedChange,
): ActionApplyResult {
  const next = { ...state, ...change }
  const verification = buildActionVerification(action, 'verified', summary, next.nodes, targetIds)
  return {
    ...next,
    handled: true,
    updated: (['nodes', 'edges', 'groups'] as const).some((part) => next[part] !== state[part]),
    summaries: [summary],
    verifications: [targets ? { ...verification, targets } : verification],
  }
}

/** The user is asked which target was meant. Without a choice to offer, the action only ends with the sentence. */
export const askForTarget = (
  action: AssistantCanvasAction,
  state: ActionDraftState,
  text: string,
  selector: string,
  quickActions: readonly QuickAction[],
): ActionApplyResult => ({
  ...blockedActionResult(state, text, action),
  needsClarification: true,
  clarification: { selector, quickActions },
})

export type NodeApplier<Type extends CanvasActionType> = (
  action: ActionOf<Type>,
  state: ActionDraftState,
  context: ActionContext,
  /** In the order of the action's selectors; those that it leaves out are missing at the end. */
  nodes: readonly CanvasDraftNode[],
) => ActionApplyResult

/** An applier that runs only when every node that the action names is clear. */
export const onNodes =
  <Type extends CanvasActionType>(apply: NodeApplier<Type>): ActionApplier<ActionOf<Type>> =>
  (action, state, context) => {
    const { assistantActionLog, nodes } = context.draft
    const found: CanvasDraftNode[] = []
    for (const selector of nodeSelectorsOf(action)) {
      const target = resolveNodeTarget(nodes, selector, context.currentTarget, assistantActionLog)
      if (target.status !== 'resolved') {
        const text = targetClarificationText(nodes, target)
        return askForTarget(action, state, text, selector, targetQuickActions(nodes, target))
      }
      found.push(state.nodes.find(({ id }) => id === target.node.id)!)
    }
    return apply(action, state, context, found)
  }

export const catalogOf = ({ models }: ActionContext): ModelCatalog => ({
  audioModelOptions: models.audio,
  imageModelOptions: models.image,
  videoModelOptions: models.video,
})

export const isLocked = ({ data }: CanvasDraftNode): boolean => asRecord(data).locked === true
export const LOCKED = '已锁定，我没有改动它。请先解除锁定。'

/** The list with a changed node as it will be stored; the same list when nothing about the node changes. */
export function withNode(nodes: readonly CanvasDraftNode[], changed: CanvasDraftNode): readonly CanvasDraftNode[] {
  const stored = normalizeDraftNode(changed) ?? changed
  const current = nodes.find(({ id }) => id === changed.id)
  if (current && equalValues(normalizeDraftNode(current), stored)) return nodes
  return nodes.map((node) => (node.id === changed.id ? stored : node))
}

const onGrid = (coordinate: number) => Math.round(coordinate / GRID_SIZE) * GRID_SIZE + 0

/** New nodes start where the user looks, and those of one batch stand from left to right. */
function wishedPlace(
  state: ActionDraftState,
  { insertionPoint }: ActionContext,
  size: Frame,
  source?: CanvasDraftNode,
) {
  const beside = (frame: Frame, gap: number): Point => ({ x: rightOf(frame) + gap, y: frame.y })
  const last = state.createdNodes.at(-1)
  if (last) return beside(measureDraftNodeFrame(last), NODE_GAP)
  if (insertionPoint) return { x: insertionPoint.x - size.width / 2, y: insertionPoint.y - size.height / 2 }
  if (source) return beside(measureDraftNodeFrame(source), LAYOUT_COLUMN_GAP)
  const all = unionFrames(state.nodes.map((node) => measureDraftNodeFrame(node)))
  return all ? beside(all, LAYOUT_COLUMN_GAP) : { x: 0, y: 0 }
}

export const occupiedFrames = ({ groups, nodes }: ActionDraftState): Frame[] => [
  ...nodes.map((node) => measureDraftNodeFrame(node)),
  ...groups.map(({ bounds }) => bounds),
]

/** Adds a new node where it covers nothing. */
export function withNewNode(
  state: ActionDraftState,
  context: ActionContext,
  node: CanvasDraftNode,
  source?: CanvasDraftNode,
): Pick<ActionDraftState, 'nodes' | 'createdNodes'> & { readonly created: CanvasDraftNode } {
  const size = measureDraftNodeFrame(node)
  const place = wishedPlace(state, context, size, source)
  const { x, y } = findFreeFrame({ ...size, x: onGrid(place.x), y: onGrid(place.y) }, occupiedFrames(state))
  const created = normalizeDraftNode({ ...node, position: { x, y }, selected: undefined })!
  return { created, nodes: [...state.nodes, created], createdNodes: [...state.createdNodes, created] }
}
