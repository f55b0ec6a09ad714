/*
 * Describes the assistant's canvas actions as frozen data and normalizes a given action. The types
 * tie the table to the action union: an entry must name a type for every field of its action, and
 * its example must fit that action. At load, entry splits the fields into required and optional
 * and adds the risk level. Normalizing is delegated to the shared canvas code and does not consult
 * the table.
 */
import { riskOfActionType } from '#shared/canvas/assistant/action-risk.ts'
import { normalizeAssistantCanvasAction } from '#shared/canvas/assistant/canvas-actions.ts'
import type { AssistantCanvasAction, CanvasActionType } from '#shared/canvas/assistant/types.ts'
import { GROUP_CATEGORIES } from '#shared/canvas/constants.ts'
import { RESOURCE_CONTENT_CATEGORIES } from '#shared/canvas/resources/classifiers.ts'
import { TABLE_TEMPLATE_IDS } from '#shared/canvas/table/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { ActionCatalogEntry, ActionFieldType, PortableFacade } from './types.ts'

// The assistant's actions as data: what each may hold, for whoever has to judge one without carrying it out.

type ActionOf<Type, Action = AssistantCanvasAction> = Action extends { readonly type: infer Types }
  ? Type extends Types
    ? Omit<Action, 'type'>
    : never
  : never

/** A question mark marks a field that may be missing. */
type FieldTypes<Fields> = {
  /**
   * Optional keys are made mandatory here, so a field cannot be left out of the table; it must be
   * listed with the mark instead. A title that may be undefined takes "string?", for example, and
   * a kind that may not takes "node-kind".
   */
  readonly [Key in keyof Fields]-?: undefined extends Fields[Key] ? `${ActionFieldType}?` : ActionFieldType
}

/**
 * The terms hang on Type: fields, enums and example are keyed by that action's own fields, without
 * its type, which entry adds.
 */
interface ActionTerms<Type extends CanvasActionType> {
  readonly fields: FieldTypes<ActionOf<Type>>
  readonly enums?: { readonly [Key in keyof ActionOf<Type>]?: readonly string[] }
  readonly example: ActionOf<Type>
  readonly verification: string
}

/**
 * Type is inferred from actionId, so the terms are checked against that one action. The risk level
 * is looked up by the id and is therefore not written in the table.
 */
function entry<const Type extends CanvasActionType>(
  actionId: Type,
  description: string,
  { fields, enums = {}, example, verification }: ActionTerms<Type>,
): ActionCatalogEntry {
  // "string?" becomes type string with isOptional true; "selector" stays as it is with isOptional
  // false.
  const listed = Object.entries<string>(fields).map(([name, type]) => ({
    name,
    type: type.replace('?', '') as ActionFieldType,
    isOptional: type.endsWith('?'),
  }))
  // Both lists keep the order in which the fields are written and drop isOptional, which the list
  // itself now tells.
  const those = (isOptional: boolean) =>
    listed.filter((field) => field.isOptional === isOptional).map(({ name, type }) => Object.freeze({ name, type }))
  // Freezing is shallow, so the containers are frozen one by one. The lists inside enums are the
  // very ones passed in, so an id added to TABLE_TEMPLATE_IDS shows up in its entry without a
  // change here.
  return Object.freeze({
    actionId,
    description,
    riskLevel: riskOfActionType(actionId),
    requiredFields: Object.freeze(those(false)),
    optionalFields: Object.freeze(those(true)),
    enums: Object.freeze({ ...enums }) as ActionCatalogEntry['enums'],
    compactExample: Object.freeze({ type: actionId, ...example }),
    verification: Object.freeze([verification]),
  })
}

/**
 * as const keeps the literal "selector"; widened to string it would not fit FieldTypes. Only an
 * action that requires both ends can use this, so the text transfer spells out its optional to.
 */
const ends = { from: 'selector', to: 'selector' } as const
const onNode = { node: 'selector' } as const

/**
 * For v2_create_node, kind lands in requiredFields, and connectFrom, prompt, text and title land
 * in optionalFields; enums lists four values for kind, and compactExample holds the type, the kind
 * image and the prompt. The array type does not ask for an entry per action type, so a new action
 * needs one added by hand.
 */
export const AGENT_V2_CANVAS_ACTION_CATALOG: readonly ActionCatalogEntry[] = Object.freeze([
  entry('v2_arrange_canvas', '整理画布布局。', { fields: {}, example: {}, verification: '节点位置已经更新。' }),
  entry('v2_connect_nodes', '连接两个节点。', {
    fields: ends,
    example: { from: '图片1', to: '视频1' },
    verification: '连线已经存在。',
  }),
  entry('v2_disconnect_nodes', '断开两个节点的连线。', {
    fields: ends,
    example: { from: '图片1', to: '视频1' },
    verification: '连线已经移除。',
  }),
  entry('v2_move_node', '移动一个节点。', {
    fields: { ...onNode, deltaX: 'finite-number', deltaY: 'finite-number' },
    example: { node: '图片1', deltaX: 40, deltaY: 0 },
    verification: '节点位置已经更新。',
  }),
  entry('v2_select_node', '选中一个节点。', {
    fields: { ...onNode, focus: 'boolean' },
    example: { node: '图片1', focus: true },
    verification: '节点已经选中。',
  }),
  entry('v2_create_node', '新建一个节点。', {
    fields: { kind: 'node-kind', connectFrom: 'selector?', prompt: 'string?', text: 'string?', title: 'string?' },
    enums: { kind: ['text', 'image', 'video', 'audio'] },
    example: { kind: 'image', prompt: '雨夜的街道' },
    verification: '新节点已经存在。',
  }),
  entry('v2_duplicate_node', '复制一个节点。', {
    fields: onNode,
    example: { node: '图片1' },
    verification: '副本已经存在。',
  }),
  entry('v2_update_node', '修改一个节点的内容或生成设置。', {
    fields: {
      ...onNode,
      presetId: 'string?',
      aspectRatio: 'string?',
      durationId: 'string?',
      generateAudio: 'boolean?',
      modelId: 'string?',
      prompt: 'string?',
      qualityId: 'string?',
      resolution: 'string?',
      specId: 'string?',
      text: 'string?',
      title: 'string?',
    },
    enums: { presetId: ['character-four-view'] },
    example: { node: '图片1', prompt: '雨夜的街道' },
    verification: '节点内容已经更新。',
  }),
  entry('v2_run_node', '运行一个生成节点。', {
    fields: onNode,
    example: { node: '图片1' },
    verification: '节点已经提交运行。',
  }),
  entry('v2_transfer_node_text', '把一个节点的文字写入另一个节点。', {
    fields: { from: 'selector', to: 'selector?', mode: 'string?' },
    enums: { mode: ['append_text', 'overwrite_text', 'create_text'] },
    example: { from: '文本1', to: '文本2', mode: 'append_text' },
    verification: '目标节点包含这段文字。',
  }),
  entry('v2_create_table_node', '新建一个表格节点。', {
    fields: { templateId: 'string', title: 'string?', rows: 'table-rows?' },
    enums: { templateId: TABLE_TEMPLATE_IDS },
    example: { templateId: 'shot-list', title: '分镜表' },
    verification: '表格节点已经存在。',
  }),
  entry('v2_update_table_rows', '写入表格的行。', {
    fields: { table: 'selector', rows: 'table-rows', mode: 'string' },
    enums: { mode: ['replace-confirmed', 'update', 'append'] },
    example: { table: '表格1', rows: [{ 镜号: '1', 画面: '雨夜的街道' }], mode: 'append' },
    verification: '表格包含这些行。',
  }),
  entry('v2_create_asset_group_from_table_row', '用表格的一行建立素材编组。', {
    fields: { table: 'selector', row: 'string' },
    example: { table: '表格1', row: '1' },
    verification: '编组已经存在。',
  }),
  entry('v2_update_group_category', '修改编组的分类。', {
    fields: { group: 'selector', category: 'string' },
    enums: { category: GROUP_CATEGORIES },
    example: { group: '编组 1', category: 'character' },
    verification: '编组分类已经更新。',
  }),
  entry('v2_import_resource', '把一项资源放入画布。', {
    fields: { resource: 'selector' },
    example: { resource: '主角定妆照' },
    verification: '资源节点已经存在。',
  }),
  entry('v2_set_resource_favorite', '收藏或取消收藏一项资源。', {
    fields: { resource: 'selector', favorite: 'boolean' },
    example: { resource: '主角定妆照', favorite: true },
    verification: '收藏状态已经更新。',
  }),
  entry('v2_update_resource_metadata', '修改一项资源的分类、标签或备注。', {
    fields: { resource: 'selector', contentCategory: 'string?', tags: 'string-array?', note: 'string?' },
    enums: { contentCategory: RESOURCE_CONTENT_CATEGORIES },
    example: { resource: '主角定妆照', tags: ['主角'] },
    verification: '资源信息已经更新。',
  }),
])

/**
 * A falsy result from the shared normalizer becomes a coded error, so the caller gets an action or
 * an exception, never null.
 */
export const normalizeAgentV2CanvasAction: PortableFacade['normalizeAgentV2CanvasAction'] = (action) => {
  const normalized = normalizeAssistantCanvasAction(action)
  if (!normalized) throw codedError('ASSISTANT_CANVAS_ACTION_INVALID')
  return normalized
}

export const portableFacade: PortableFacade = Object.freeze({
  AGENT_V2_CANVAS_ACTION_CATALOG,
  normalizeAgentV2CanvasAction,
})
