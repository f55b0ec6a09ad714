/*
 * Puts actions into short Chinese phrases at two levels of detail. `actionTypeLabel` names the
 * kind of change, and `labelCanvasAction` refines it for new nodes, runs and text transfers and
 * falls back to it for the rest. The two batch functions differ only in which of these they apply.
 */
import type { AssistantCanvasAction, CanvasActionType } from '#shared/canvas/assistant/types.ts'

type Labels = Readonly<Record<CanvasActionType, string>>

/**
 * For a type that is missing from the table at run time; the compiler already demands a label for
 * every known one.
 */
const OTHER_LABEL = '处理画布'
/**
 * The entry for `v2_set_resource_favorite` covers removal only, since `actionTypeLabel` handles
 * adding before it looks here.
 */
const TYPE_LABELS: Labels = {
  v2_arrange_canvas: '整理画布',
  v2_connect_nodes: '连接节点',
  v2_create_asset_group_from_table_row: '创建资产组',
  v2_create_node: '新建节点',
  v2_create_table_node: '创建表格',
  v2_disconnect_nodes: '断开连线',
  v2_duplicate_node: '复制节点',
  v2_import_resource: '导入资源',
  v2_move_node: '移动节点',
  v2_run_node: '启动生成',
  v2_select_node: '定位节点',
  v2_set_resource_favorite: '取消收藏',
  v2_transfer_node_text: '写入文字',
  v2_update_group_category: '整理编组',
  v2_update_resource_metadata: '整理资源',
  v2_update_node: '修改节点',
  v2_update_table_rows: '写入表格',
}
const CREATED_KINDS = { image: '图片', video: '视频', audio: '音频', text: '文字' }
const TRANSFERS = { append_text: '追加文字', overwrite_text: '写入文字', create_text: '新建文字' }

/** What kind of change an action is, as a refusal names it. */
export const actionTypeLabel = (action: AssistantCanvasAction): string =>
  action.type === 'v2_set_resource_favorite' && action.favorite ? '收藏资源' : (TYPE_LABELS[action.type] ?? OTHER_LABEL)

/** What an action does, as the progress of a turn shows it. */
export function labelCanvasAction(action: AssistantCanvasAction): string {
  switch (action.type) {
    case 'v2_create_node':
      return `新建${CREATED_KINDS[action.kind] ?? CREATED_KINDS.text}节点`
    case 'v2_run_node':
      return '运行节点'
    case 'v2_transfer_node_text':
      // A missing mode reads as `create_text`, and so does an unknown one.
      return TRANSFERS[action.mode ?? 'create_text'] ?? TRANSFERS.create_text
    default:
      return actionTypeLabel(action)
  }
}

/**
 * A set keeps the order of first appearance: move, create, move gives `移动节点、新建节点`.
 */
const distinct = (actions: readonly AssistantCanvasAction[], labelOf: (action: AssistantCanvasAction) => string) =>
  [...new Set(actions.map(labelOf))].join('、')

export const batchLabel = (actions: readonly AssistantCanvasAction[]): string => distinct(actions, actionTypeLabel)
export const describeActions = (actions: readonly AssistantCanvasAction[]): string =>
  distinct(actions, labelCanvasAction)
