/*
 * Decides whether a batch may run at all, before anything is changed. The checks stand in a fixed
 * order and the first that fails supplies the answer: completeness, a wish not to generate, risk
 * and mode, and then whether the user's words ask for such a change. The answer is a pass, a
 * refusal, or a refusal that a confirmation can lift. It covers the batch as a whole, so one
 * action can hold back the others. The functions keep no state.
 */
import {
  assistantModeLabel,
  checkModeAllowsRisk,
  classifyActionRisk,
  proposalRiskOf,
} from '#shared/canvas/assistant/action-risk.ts'
import type { AssistantCanvasAction, CanvasActionType, ProposalRisk } from '#shared/canvas/assistant/types.ts'
import { trimmedText } from '#shared/kit/values.ts'
import type { ActionGateOptions, ActionGateResult } from '../types.ts'
import {
  isCanvasChangeRequest,
  isDisconnectRequest,
  isDoNotGenerateRequest,
  isExplicitGenerationRequest,
  isGroupCategoryRequest,
  isPlanningRequest,
  isResourceFavoriteRequest,
  isResourceImportRequest,
  isResourceMetadataRequest,
  isTableWriteRequest,
  isTextTransferRequest,
} from '../words/request-intents.ts'
import { batchLabel } from './action-labels.ts'

type Actions = readonly AssistantCanvasAction[]

const PASSED: ActionGateResult = { ok: true }
/**
 * `as const` keeps `ok` as the literal false, so that the object still fits the result type after
 * `askFirst` has spread it.
 */
const refusal = (text: string) => ({ ok: false, feedback: text, visibleBody: text }) as const
const refuse = (text: string): ActionGateResult => refusal(text)
const askFirst = (text: string): ActionGateResult => ({ ...refusal(text), requiresConfirmation: true })

/**
 * Held back while the user's message reads as a request for a plan, even if it also asks for
 * changes.
 */
const PLANNED_TYPES: readonly CanvasActionType[] = [
  'v2_create_node',
  'v2_create_table_node',
  'v2_update_table_rows',
  'v2_create_asset_group_from_table_row',
  'v2_run_node',
  'v2_connect_nodes',
]
/**
 * All three are among the planned types as well. They need wording of their own on top, which
 * `isTableWriteRequest` looks for.
 */
const TABLE_TYPES: readonly CanvasActionType[] = [
  'v2_create_table_node',
  'v2_update_table_rows',
  'v2_create_asset_group_from_table_row',
]

/** Changes that are made only when the user's own words ask for them. */
const WORDED_TYPES: readonly (readonly [CanvasActionType, (message: string) => boolean, string])[] = [
  ['v2_run_node', isExplicitGenerationRequest, '这次没有明确要求生成或运行节点，我先不替你开跑。'],
  ['v2_disconnect_nodes', isDisconnectRequest, '断开连线需要你明确说要断开哪条线，这次我先不改画布。'],
  ['v2_transfer_node_text', isTextTransferRequest, '写入文字节点需要你明确说要搬哪份资料，这次我先不改画布。'],
  ['v2_import_resource', isResourceImportRequest, '导入项目资源需要你明确说要把哪份资源放入画布，这次我先不改画布。'],
  [
    'v2_set_resource_favorite',
    isResourceFavoriteRequest,
    '收藏项目资源需要你明确说要收藏或取消收藏哪份资源，这次我先不改资源状态。',
  ],
  [
    'v2_update_resource_metadata',
    isResourceMetadataRequest,
    '整理项目资源需要你明确说要改哪份资源的分类、标签或备注，这次我先不改资源信息。',
  ],
  [
    'v2_update_group_category',
    isGroupCategoryRequest,
    '整理编组分类需要你明确说要把哪个编组改成哪类，这次我先不改编组。',
  ],
]

/**
 * The position is the rank that `exceedsRisk` compares, so the order matters: `confirm` (1)
 * exceeds a confirmed `low` (0), but not a confirmed `high` (2).
 */
const RISK_ORDER: readonly ProposalRisk[] = ['low', 'confirm', 'high']

/** Whoever has seen the very action has agreed to its risk, too. */
function exceedsRisk(action: AssistantCanvasAction, confirmed: ProposalRisk, exactPayloadConfirmed: boolean): boolean {
  const risk = proposalRiskOf([classifyActionRisk(action)])
  return !exactPayloadConfirmed && RISK_ORDER.indexOf(risk) > RISK_ORDER.indexOf(confirmed)
}

/** Whether the risk that was confirmed and the assistant's mode cover the batch. */
export function checkActionRiskAndMode(actions: Actions, options: ActionGateOptions): ActionGateResult {
  const { assistantModeId, confirmationGranted, confirmedProposalRisk: risk, exactPayloadConfirmed = false } = options
  const label = batchLabel(actions)
  // Skipped if no risk was confirmed. One action above the confirmed risk is enough to ask again
  // for the whole batch, and this comes before the mode, which may not be set.
  if (risk && actions.some((action) => exceedsRisk(action, risk, exactPayloadConfirmed))) {
    return askFirst(
      `这次返回的${label}包含比原计划更高风险的目标或写入方式，需要你看清具体内容后再确认；本次还没有修改画布。`,
    )
  }
  if (!assistantModeId) return PASSED
  const decisions = actions.map((action) => checkModeAllowsRisk(assistantModeId, classifyActionRisk(action)))
  const mode = assistantModeLabel(assistantModeId)
  // Tested before the question of confirmation, so `confirmationGranted` cannot lift what a mode
  // rules out.
  if (decisions.some(({ allowed }) => !allowed)) return refuse(`${mode}下不会执行${label}，这次我先不改画布。`)
  const asks = decisions.some(({ requiresConfirmation }) => requiresConfirmation) && !confirmationGranted
  return asks ? askFirst(`${mode}需要你确认后再执行${label}。`) : PASSED
}

/** Refuses a whole batch that the user's words, the confirmed proposal or the mode do not cover. Changes nothing. */
export function checkActionBatchPolicy(actions: Actions, options: ActionGateOptions): ActionGateResult {
  const { userMessage } = options
  const types = actions.map(({ type }) => type)
  const holds = (...wanted: readonly CanvasActionType[]) => wanted.some((type) => types.includes(type))
  // Blank entries are dropped. With nothing left, `every` holds and the batch counts as complete.
  const required = (options.requiredActionTypes ?? []).map(trimmedText).filter(Boolean)
  // Only the presence of a type counts, not how often it occurs; types beyond the required ones do
  // not fail here.
  if (!required.every((type) => types.includes(type as CanvasActionType))) {
    return refuse('这次返回的动作不完整，本次没有修改画布。请重新执行当前步骤，等整组动作准备完整后再一次提交。')
  }
  // Stands ahead of `skipIntentCheck`, so a wish not to generate also holds for batches that are
  // spared the checks of wording.
  if (holds('v2_run_node') && isDoNotGenerateRequest(userMessage)) {
    return refuse('你刚才说先别生成，这次我不会启动生成。')
  }
  const covered = checkActionRiskAndMode(actions, options)
  // Returns for two reasons: a failed check of risk or mode, or a pass for a caller that wants no
  // checks of wording. Everything below judges the message.
  if (!covered.ok || options.skipIntentCheck) return covered

  // Selecting a node changes nothing, so a batch of selections alone may answer a question. With
  // one move added, the whole batch is refused.
  if (types.some((type) => type !== 'v2_select_node') && !isCanvasChangeRequest(userMessage)) {
    return refuse('你这次是在分析或询问，没有明确要求修改画布；即使模型返回了动作，我也不会执行。')
  }
  if (holds(...PLANNED_TYPES) && isPlanningRequest(userMessage)) {
    return refuse(
      '这类请求需要先阅读画布并给出执行计划，我先不直接新建、连接或启动生成。你确认具体方案后，我再按明确步骤执行。',
    )
  }
  if (holds(...TABLE_TYPES) && !isTableWriteRequest(userMessage)) {
    return refuse('资产表和资产组需要你明确确认后我再写入画布。这次我先不改表格或创建资产组。')
  }
  // Counts actions, not nodes: two runs of the same node are refused, too.
  if (types.filter((type) => type === 'v2_run_node').length > 1) {
    return refuse('一次只允许启动一个节点生成。请先指定一个节点，我再帮你跑。')
  }
  // If several types lack their wording, the first in the order of the table gives the text.
  const unasked = WORDED_TYPES.find(([type, isAskedFor]) => holds(type) && !isAskedFor(userMessage))
  return unasked ? refuse(unasked[2]) : PASSED
}
