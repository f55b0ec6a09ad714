/*
 * Sets the category of a group, or asks which group was meant. The selector is resolved first:
 * without a single match, the result carries a question with up to five choices. Otherwise the
 * category is written, read back from the new groups, and reported with a verification. The action
 * wraps either result for the run.
 */
import { normalizeQuickAction } from '#shared/canvas/assistant/quick-actions.ts'
import { groupCategoryLabels, setGroupCategory } from '#shared/canvas/draft/draft-groups.ts'
import type { CanvasDraftGroup } from '#shared/canvas/types.ts'
import { resolveGroupSelector } from '../targets/group-target.ts'
import type { ActionApplier, ActionVerification } from '../types.ts'
import { type ActionOf, applied, askForTarget } from './applied.ts'

const MAX_CHOICES = 5

/**
 * The number is the position in the list, counted from 1, so it shifts when an earlier group is
 * removed. It is not a stored name.
 */
export const groupLabel = (groups: readonly CanvasDraftGroup[], { id, title }: CanvasDraftGroup): string =>
  `编组${groups.findIndex((group) => group.id === id) + 1}「${title}」`

const choicesOf = (groups: readonly CanvasDraftGroup[], matches: readonly CanvasDraftGroup[]) =>
  matches.slice(0, MAX_CHOICES).flatMap((group, index) => {
    // The number comes from the full list and not from the matches; otherwise the reply 编组1 could
    // point to a different group from the one on the button.
    const alias = `编组${groups.indexOf(group) + 1}`
    const button = { id: `group-${index + 1}`, label: alias, message: alias, summary: groupLabel(groups, group) }
    // A button that fails to normalise is dropped, since `flatMap` swallows the empty array.
    return normalizeQuickAction(button) ?? []
  })

export function applyGroupCategoryUpdate(
  groups: readonly CanvasDraftGroup[],
  action: ActionOf<'v2_update_group_category'>,
) {
  const { category, group: selector } = action
  const target = resolveGroupSelector(groups, selector)
  if (target.status !== 'resolved') {
    const quickActions = choicesOf(groups, target.matches)
    const list = quickActions.map(({ summary }) => summary).join('，')
    // An empty list means that nothing matched, so the text asks for a new name instead of
    // offering choices.
    const summary = list
      ? `我不确定你说的“${selector}”是哪个编组。可选：${list}。请直接回复其中一个名称。`
      : `没有找到“${selector}”对应的编组。请用 编组1 这类名称再说一次。`
    return { status: 'clarify', pendingTargetSelector: selector, quickActions, summary } as const
  }
  const { group } = target
  const label = groupLabel(groups, group)
  // A group without a category counts as `uncategorized`, so asking for that value is no change
  // and keeps the same `groups` array.
  const updated = (group.category ?? 'uncategorized') !== category
  const next = updated ? setGroupCategory(groups, group.id, category) : groups
  // Looks at the resulting groups rather than trusting the write. If the category did not arrive,
  // the verification is `blocked`, although the status stays `applied`.
  const isSet = next.some(({ id, category: now = 'uncategorized' }) => id === group.id && now === category)
  const name = groupCategoryLabels[category]
  const summary = updated ? `已把${label}分类为${name}。` : `${label}已经是${name}。`
  const verification: ActionVerification = {
    actionType: action.type,
    status: isSet ? 'verified' : 'blocked',
    summary: isSet ? summary : `已尝试更新${label}，但编组分类校验失败。`,
    targets: [label],
    targetIds: [group.id],
  }
  return { status: 'applied', groups: next, groupLabel: label, summary, updated, verification } as const
}

export const updateGroupCategory: ActionApplier<ActionOf<'v2_update_group_category'>> = (action, state) => {
  const result = applyGroupCategoryUpdate(state.groups, action)
  if (result.status === 'clarify') {
    return askForTarget(action, state, result.summary, result.pendingTargetSelector, result.quickActions)
  }
  const { groups, summary, verification } = result
  const { targetIds = [], targets } = verification
  // The spread comes first, so that the verification made here replaces the one from `applied`.
  return { ...applied(action, state, { groups, summary, targetIds, targets }), verifications: [verification] }
}
