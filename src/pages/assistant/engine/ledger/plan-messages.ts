/*
 * Puts a confirmed plan into words for the model: a short message that stands in for the user's
 * answer, and a longer instruction on how to go on. Both take the current step from the plan and
 * leave out labelled lines that have no value, so a plan without a summary or action types yields
 * no empty labels.
 */
import type { WorkflowPlan } from '#shared/canvas/assistant/types.ts'
import { currentStepOf } from '#shared/canvas/assistant/workflow-plan.ts'

// What a model is told when the user has confirmed a step.

const MAX_STEPS = 8

/** Left out without a value. */
const line = (label: string, value: string | undefined): string[] => (value ? [label + value] : [])
const withSummary = ({ summary, title }: { readonly title: string; readonly summary?: string }): string =>
  summary ? `${title}：${summary}` : title
const typesOf = (types: readonly string[] | undefined): string => (types ?? []).join('、')

export function buildPlanConfirmationMessage(plan: WorkflowPlan, userMessage: string): string {
  const step = currentStepOf(plan)
  return [
    '用户已确认按上一轮计划继续。',
    `计划：${plan.title}`,
    ...line('用户原始目标：', plan.canonicalGoal || plan.sourceUserMessage),
    ...line('当前步骤：', step && withSummary(step)),
    ...line('本步骤动作类型：', typesOf(step?.actionTypes)),
    ...line('确认摘要：', plan.confirmationSummary),
    `用户原话：${userMessage}`,
  ].join('\n')
}

export function buildPlanConfirmationInstruction(plan: WorkflowPlan, userMessage: string): string {
  const step = currentStepOf(plan)
  // Only the first eight steps are listed. A current step further down is still named, since its
  // own line above does not depend on this list.
  const steps = plan.steps.slice(0, MAX_STEPS).map((each, index) => {
    const types = typesOf(each.actionTypes)
    // Without action types the last part is an empty text, so the suffix vanishes. A first step A
    // with summary B and types x and y reads "1. A：B；动作=x、y".
    return `${index + 1}. ${withSummary(each)}${types && `；动作=${types}`}`
  })
  return [
    '用户刚刚确认了上一轮你明确提出的工作计划。不要回复“上一轮任务已完成”，也不要要求用户重新给目标。',
    `计划标题：${plan.title}`,
    ...line('当前应推进的步骤：', step && withSummary(step)),
    ...line('当前步骤可用动作类型：', typesOf(step?.actionTypes)),
    ...line('当前步骤必须完整返回并验证的动作类型：', typesOf(step?.requiredActionTypes)),
    '计划步骤：',
    ...steps,
    `用户确认原话：${userMessage}`,
    '请围绕当前步骤继续：如果当前步骤是创建文字/图片/视频/音频节点、创建/更新资产表、或从表格行创建资产组，本轮必须在回复末尾输出 <tessary-actions>，不要只说“我开始执行/我会创建”，也不要再问一次“需要我执行吗”。',
    '外显回复只写当前动作回执，最多 2 行自然语言；不要重新解释整套计划，不要复述剧本，不要展开后台判断清单。',
    '每次确认/自动执行由前端执行模式处理：你只负责输出真实的当前 Vedore Z3 受控动作；如果动作信息还不够，明确问一个具体问题，不要承诺已经动手。',
    '如果需要用户补信息，明确问一个问题；不要自动运行生成、删除、清空、批量高风险或暴露Nimbrel/上游/扣费细节。',
  ].join('\n')
}
