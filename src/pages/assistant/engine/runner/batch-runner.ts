import type { AssistantCanvasAction, CanvasActionType, ReceiptActionType } from '#shared/canvas/assistant/types.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { blockedActionResult } from '../targets/action-results.ts'
import type { ActionApplyResult, ActionContext } from '../types.ts'

// A batch is tried on a copy before it runs. Several actions count only together.

type Actions = readonly AssistantCanvasAction[]
export type ApplyActions = (actions: Actions, context: ActionContext) => ActionApplyResult

/** What these do cannot be tried: it reaches a paid run or the project's files. */
export const OUTSIDE_TYPES: readonly ReceiptActionType[] = [
  'v2_run_node',
  'v2_set_resource_favorite',
  'v2_update_resource_metadata',
]
export const leavesCanvas = ({ type }: Pick<AssistantCanvasAction, 'type'>): boolean => OUTSIDE_TYPES.includes(type)

const unchanged = ({ activeEditor, assistantActionLog, edges, groups, nodes, viewport }: CanvasDraft) => ({
  activeEditor,
  assistantActionLog,
  edges,
  groups,
  nodes,
  viewport,
  createdNodes: [],
})

/** Every action of the batch with the same sentence, and nothing changed. */
function refuseBatch(actions: Actions, { draft }: ActionContext, summary: string): ActionApplyResult {
  const state = unchanged(draft)
  const verifications = actions.flatMap((action) => blockedActionResult(state, summary, action).verifications)
  return { ...state, handled: true, updated: false, summaries: [summary], verifications }
}

/** Each action has to be verified by an entry of its own type. */
export function isBatchFullyVerified(actions: Actions, { needsClarification, verifications }: ActionApplyResult) {
  if (needsClarification || verifications.some(({ status }) => status !== 'verified')) return false
  const count = (items: readonly CanvasActionType[], type: CanvasActionType) =>
    items.filter((each) => each === type).length
  const [asked, verified] = [actions.map(({ type }) => type), verifications.map(({ actionType }) => actionType)]
  return asked.every((type) => count(verified, type) >= count(asked, type))
}

/** The result of a run, or what stands in its place when not all of it was verified. */
function settle(actions: Actions, context: ActionContext, result: ActionApplyResult): ActionApplyResult {
  if (result.needsClarification || isBatchFullyVerified(actions, result)) return result
  const incomplete = result.verifications.filter(({ status }) => status !== 'verified')
  const reasons = [...new Set(incomplete.map(({ summary }) => summary).filter(Boolean))]
  if (actions.length === 1) {
    const verifications = incomplete.length > 0 ? incomplete : refuseBatch(actions, context, UNPROVEN).verifications
    return {
      ...unchanged(context.draft),
      handled: true,
      updated: false,
      summaries: verifications.map(({ summary }) => summary),
      verifications,
    }
  }
  const why = reasons.length > 0 ? reasons.join('；') : UNPROVEN
  return refuseBatch(actions, context, `这组动作没有全部准备好，本次没有修改画布：${why}`)
}

const UNPROVEN = '这一步的结果没有得到确认。'

export function runActionBatchWithDryRun(
  actions: Actions,
  context: ActionContext,
  apply: ApplyActions,
): ActionApplyResult {
  if (actions.length === 0) return apply(actions, context)
  if (actions.length > 1 && actions.some(leavesCanvas)) {
    return refuseBatch(actions, context, '生成或资源写入需要作为单独一步执行。')
  }
  const run = (runContext: ActionContext, failure: string) => {
    try {
      return settle(actions, context, apply(actions, runContext))
    } catch {
      return refuseBatch(actions, context, failure)
    }
  }
  if (!actions.some(leavesCanvas)) {
    const trial = run({ ...context, isDryRun: true }, '执行前检查没有完成。')
    if (!isBatchFullyVerified(actions, trial)) return trial
  }
  return run(context, '执行时出现问题，整组动作已停止。')
}
