/*
 * Finds the project resource that an action names, and applies two such actions: marking a
 * favorite and changing metadata. onResource turns the selector into one resource before the
 * wrapped applier runs; a selector that fits none or several ends in a question to the user. The
 * two appliers return no nodes or edges: the change itself is made by optional effects of the
 * context, and the result reports it.
 */
import { normalizeQuickAction } from '#shared/canvas/assistant/quick-actions.ts'
import { resourceCategoryLabel } from '#shared/canvas/resources/classifiers.ts'
import type { CanvasResourceItem } from '#shared/canvas/resources/resource-item.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { blockedActionResult } from '../targets/action-results.ts'
import { resolveResourceSelector } from '../targets/resource-target.ts'
import type { ActionApplier, ActionApplyResult, ActionContext, ActionDraftState } from '../types.ts'
import { type ActionOf, applied, askForTarget } from './applied.ts'

type ResourceActionType = 'v2_import_resource' | 'v2_set_resource_favorite' | 'v2_update_resource_metadata'

/** An applier that runs only when the file that the action names is clear. */
export const onResource =
  <Type extends ResourceActionType>(
    apply: (
      action: ActionOf<Type>,
      state: ActionDraftState,
      context: ActionContext,
      item: CanvasResourceItem,
    ) => ActionApplyResult,
  ): ActionApplier<ActionOf<Type>> =>
  (action, state, context) => {
    const { resource: selector } = action as ActionOf<ResourceActionType>
    const target = resolveResourceSelector(context.resources, selector)
    // The match was made against this same list, so the lookup by id finds the resource and the
    // assertion holds.
    if (target.status === 'resolved') {
      return apply(
        action,
        state,
        context,
        context.resources.find(({ id }) => id === target.item.id)!,
      )
    }
    if (target.status === 'missing') {
      return askForTarget(
        action,
        state,
        `没有找到“${selector}”对应的项目资源。请用 资源1 这类名称再说一次。`,
        selector,
        [],
      )
    }
    // Each candidate becomes a quick answer whose message is its alias, so that picking it names
    // one resource. Those that normalizeQuickAction gives nothing for are dropped here, and
    // thereby from the text below, so that the text and the choices agree.
    const choices = target.matches.flatMap(({ alias, item }, index) => {
      const summary = `${alias}（${item.title ?? item.id}）`
      return normalizeQuickAction({ id: `resource-${index + 1}`, label: alias, message: alias, summary }) ?? []
    })
    const list = choices.map(({ summary }) => summary).join('，')
    const text = `我不确定你说的“${selector}”是哪份资源。可选：${list}。请直接回复其中一个名称。`
    return askForTarget(action, state, text, selector, choices)
  }

const UNREACHABLE = '现在不能修改项目资源，本次没有改动。'

export const setResourceFavorite = onResource<'v2_set_resource_favorite'>(
  (action, state, { effects }, { id, title }) => {
    const { favorite } = action
    // The effect is called within the test itself; a missing effect and a falsy answer both end as
    // blocked.
    if (!effects.setResourceFavorite?.(id, favorite)) return blockedActionResult(state, UNREACHABLE, action)
    const summary = `${favorite ? '已收藏' : '已取消收藏'}资源「${title}」。`
    // The target ids stay empty because no node is concerned; the resource is named by its title
    // in targets.
    return applied(action, state, { summary, targetIds: [], targets: [title] })
  },
)

export const updateResourceMetadata = onResource<'v2_update_resource_metadata'>(
  (action, state, { effects }, { id, title }) => {
    const { contentCategory, note, tags } = action
    // Only the fields that the action gave are sent on, so that a missing one is not taken for a
    // request to clear it.
    const change = withoutAbsent({ contentCategory, note, tags })
    if (!effects.updateResourceMetadata?.(id, change)) return blockedActionResult(state, UNREACHABLE, action)
    // The same three fields in words; an empty note or category is left out of the sentence.
    const details = [
      contentCategory && `分类 ${resourceCategoryLabel(contentCategory)}`,
      tags && `标签 ${tags.join('、')}`,
      note && `备注“${note}”`,
    ].filter(Boolean)
    return applied(action, state, {
      summary: `已整理资源「${title}」：${details.join('，')}。`,
      targetIds: [],
      targets: [title],
    })
  },
)
