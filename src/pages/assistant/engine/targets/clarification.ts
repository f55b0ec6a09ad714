import { normalizeQuickAction } from '#shared/canvas/assistant/quick-actions.ts'
import type { QuickAction } from '#shared/canvas/assistant/types.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { nodeChoiceLabels } from './node-labels.ts'
import type { UnresolvedTarget } from './node-target.ts'

const MAX_CHOICES = 5
/** Waiting actions name nodes by their ids, which tell the user nothing. */
const NODE_ID = /^v\d-/

/** The question that a user is asked when an action's target is not clear. */
export function targetClarificationText(
  nodes: readonly CanvasDraftNode[],
  target: UnresolvedTarget,
  fallbackName = '目标',
): string {
  const name = NODE_ID.test(target.selector) ? fallbackName : target.selector || fallbackName
  if (target.status === 'missing') {
    return `没有找到“${name}”对应的 Vedore Z3 节点。请用 图片1、视频1 这类名称重新点一下。`
  }
  const choices = nodeChoiceLabels(nodes, target.candidates.slice(0, MAX_CHOICES)).map(({ label }) => label)
  return `我不确定你说的“${name}”是哪一个。可选：${choices.join('，')}。请直接回复其中一个名称。`
}

/** One button for each node that may be meant. Its label takes the place of the selector when it is chosen. */
export function targetQuickActions(nodes: readonly CanvasDraftNode[], target: UnresolvedTarget): QuickAction[] {
  if (target.status === 'missing') return []
  const candidates = target.candidates.slice(0, MAX_CHOICES)
  return nodeChoiceLabels(nodes, candidates).flatMap(({ alias, label: summary }, index) => {
    const { id: nodeId } = candidates[index]!
    const button = { id: `target-${index + 1}`, label: alias, message: alias, summary, kind: 'select-node', nodeId }
    return normalizeQuickAction(button) ?? []
  })
}
