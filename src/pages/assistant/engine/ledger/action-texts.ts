/*
 * Puts canvas actions into short Chinese phrases and gathers them into a preflight plan.
 * buildPreflightPlan names each action in the summary and pairs a title with an expected result
 * for the first few. preflightTitles later recovers the titles from the summary text alone, so the
 * two functions must agree on the separator.
 */
import type { AssistantCanvasAction, CanvasActionType } from '#shared/canvas/assistant/types.ts'
import { unique } from '#shared/kit/values.ts'
import { createdKindLabel } from '../words/result-summary.ts'

// What a step of a plan does, and what must be seen afterwards.

const LABELS: Partial<Record<CanvasActionType, string>> = {
  v2_arrange_canvas: '整理画布',
  v2_connect_nodes: '连接节点',
  v2_disconnect_nodes: '断开连线',
  v2_duplicate_node: '复制节点',
  v2_import_resource: '导入资源',
  v2_move_node: '移动节点',
  v2_run_node: '运行节点',
  v2_select_node: '定位节点',
  v2_update_group_category: '整理编组',
  v2_update_resource_metadata: '整理资源',
  v2_update_node: '修改节点',
}

/**
 * Three action types are worded by their own fields; the others are looked up in LABELS, with a
 * general phrase for a type that has no entry.
 */
export function actionShortLabel(action: AssistantCanvasAction): string {
  switch (action.type) {
    case 'v2_create_node':
      return `新建${createdKindLabel(action)}节点`
    case 'v2_set_resource_favorite':
      return action.favorite ? '收藏资源' : '取消收藏'
    case 'v2_transfer_node_text':
      return action.mode === 'append_text' ? '追加文字' : action.mode === 'overwrite_text' ? '写入文字' : '新建文字'
    default:
      return LABELS[action.type] ?? '处理画布'
  }
}

const EXPECTATIONS: Partial<Record<CanvasActionType, string>> = {
  v2_update_node: '目标节点字段必须从草稿读回并匹配本次修改参数。',
  v2_move_node: '目标节点坐标必须按批准的像素增量变化，其他节点和内容保持不变。',
  v2_run_node: '目标节点必须变为 running，并登记后台生成请求。',
  v2_connect_nodes: '草稿连线列表必须出现指定上游到下游的连线。',
  v2_disconnect_nodes: '草稿连线列表必须不再包含指定连接。',
  v2_select_node: '草稿选中态和当前编辑器必须指向目标节点。',
  v2_transfer_node_text: '文字目标节点必须包含来源正文。',
  v2_import_resource: '画布必须新增绑定该资源的素材节点。',
  v2_update_group_category: '目标编组分类必须从草稿读回并匹配本次分类。',
}

export function actionVerificationExpectation(action: AssistantCanvasAction): string {
  if (action.type === 'v2_create_node') {
    return action.kind === 'text'
      ? '草稿里新增文字节点，文本字段必须等于计划内容。'
      : '草稿里新增对应媒体节点，提示词字段必须等于计划内容。'
  }
  // A type may have a label but no expectation: v2_duplicate_node is such a case and gets this
  // general sentence.
  return EXPECTATIONS[action.type] ?? '本地执行器必须返回真实执行摘要，最终回复以摘要为准。'
}

/**
 * Limits the steps and the recovered titles, but not the summary or the action types.
 */
const MAX_TITLES = 8

/** The plan of an action set before it runs, as the ledger keeps it. A type, so that it is a plain record too. */
export type PreflightPlan = {
  readonly actionTypes: readonly CanvasActionType[]
  readonly summary: string
  readonly steps: readonly { readonly title: string; readonly expectation: string }[]
}

export function buildPreflightPlan(actions: readonly AssistantCanvasAction[]): PreflightPlan {
  // Two moves and a run give two action types, but three steps and the summary "移动节点、移动节点、运行节点".
  return {
    actionTypes: unique(actions.map(({ type }) => type)),
    summary: actions.map(actionShortLabel).join('、'),
    steps: actions
      .slice(0, MAX_TITLES)
      .map((action) => ({ title: actionShortLabel(action), expectation: actionVerificationExpectation(action) })),
  }
}

/**
 * A label must not contain 、 itself, or it would come back as two titles. The filter turns an
 * empty summary into an empty list.
 */
export const preflightTitles = ({ summary }: PreflightPlan): readonly string[] =>
  summary.split('、').filter(Boolean).slice(0, MAX_TITLES)
