/*
 * Turns a batch of canvas actions into the Chinese text that the user reads before they run.
 * buildActionConfirmationText asks describeCanvasAction for one phrase per action, which either
 * words it on the spot or hands it to a describer for that type. The phrases carry no closing full
 * stop, because the builder sets them into a sentence or a numbered list. Selectors and free text
 * are shortened on the way, and a selector that comes out blank is mostly replaced by a general
 * noun. Nothing here changes an action or keeps state.
 */
import type { AssistantCanvasAction } from '#shared/canvas/assistant/types.ts'
import { groupCategoryLabels } from '#shared/canvas/draft/draft-groups.ts'
import { summarizeText } from '#shared/canvas/draft/fields.ts'
import { resourceCategoryLabel } from '#shared/canvas/resources/classifiers.ts'
import { TABLE_TEMPLATES } from '#shared/canvas/table/templates.ts'
import { isDoNotGenerateRequest } from './request-intents.ts'
import { createdContent, createdKindLabel, createdNodesNoun, isNodeCreation } from './result-summary.ts'

// What the user reads before actions that need a confirmation.

type ActionOf<Type extends AssistantCanvasAction['type']> = Extract<AssistantCanvasAction, { readonly type: Type }>

/**
 * Has no punctuation of its own, since it stands both as a last line and behind a "；" in a single
 * sentence.
 */
const NO_GENERATION = '不会启动生成'
/**
 * Applies to a whole description, after its single fields have been cut to their own smaller
 * limits.
 */
const MAX_DESCRIPTION_LENGTH = 120
const MAX_PARTS = 4
const MAX_DETAILS = 3

/**
 * A blank result must stay falsy: nameOr and the title and content checks below rely on that to
 * choose their other wording.
 */
const clip = (text: string | undefined, limit: number): string => summarizeText(text, '', limit)
const nameOr = (selector: string | undefined, otherwise = '目标节点') => clip(selector, 18) || otherwise
/**
 * Callers write each part as a condition followed by text, so a part that does not apply arrives
 * as false or undefined. These are dropped before the cut, so the limit counts only what can be
 * shown. With nothing left, the text stands without its colon.
 */
const withParts = (text: string, parts: readonly (string | false | undefined)[], limit: number): string => {
  const shown = parts.filter((part) => typeof part === 'string').slice(0, limit)
  return shown.length > 0 ? `${text}：${shown.join('，')}` : text
}

/**
 * With title "海报", source "图片1" and some content, the phrase ends in 节点「海报」，并连接自 图片1：, followed by
 * the content. Each of the three pieces disappears together with its brackets or punctuation when
 * it is missing.
 */
function describeCreation(action: ActionOf<'v2_create_node'>): string {
  const content = clip(createdContent(action), 40)
  const title = clip(action.title, 24)
  const source = action.connectFrom ? `，并连接自 ${clip(action.connectFrom, 18)}` : ''
  const name = `创建${createdKindLabel(action)}节点${title && `「${title}」`}${source}`
  return content ? `${name}：${content}` : name
}

/**
 * The four-view preset has a fixed sentence and returns before the list of changed fields is
 * built.
 */
export function describeNodeUpdateAction(action: ActionOf<'v2_update_node'>): string {
  const { aspectRatio, durationId, generateAudio, node, presetId, prompt, resolution, text, title } = action
  if (presetId === 'character-four-view') {
    const target = node === 'selected' ? '当前图片节点' : nameOr(node, '目标图片节点')
    return `为${target}应用人物角色四视图，保留补充描述，不启动生成`
  }
  // Compared with undefined and not by truth, so that emptying a text or switching audio off still
  // counts as a change. The order is a priority: when more than MAX_PARTS fields change, the later
  // ones are left out.
  const parts = [
    title !== undefined && `标题为“${clip(title, 24)}”`,
    prompt !== undefined && `提示词为“${clip(prompt, 30)}”`,
    text !== undefined && `文字为“${clip(text, 30)}”`,
    aspectRatio !== undefined && `比例 ${clip(aspectRatio, 12)}`,
    durationId !== undefined && `时长 ${clip(durationId, 12)} 秒`,
    resolution !== undefined && `清晰度 ${clip(resolution, 12)}`,
    generateAudio !== undefined && (generateAudio ? '开启音频' : '关闭音频'),
  ]
  return withParts(`修改 ${nameOr(node)}`, parts, MAX_PARTS)
}

/**
 * Positive values point right and down. A delta of 40 and -20 reads "向右 40、向上 20 像素", and an axis
 * with 0 is not mentioned.
 */
function describeMove({ deltaX, deltaY, node }: ActionOf<'v2_move_node'>): string {
  const across = deltaX === 0 ? [] : [`${deltaX > 0 ? '向右' : '向左'} ${Math.abs(deltaX)}`]
  const down = deltaY === 0 ? [] : [`${deltaY > 0 ? '向下' : '向上'} ${Math.abs(deltaY)}`]
  return `移动 ${nameOr(node)}：${[...across, ...down].join('、')} 像素`
}

/**
 * The template's label serves twice, as the kind of table and as its name when the title is blank.
 * A template without an entry is simply called 表格.
 */
function describeTable({ rows, templateId, title }: ActionOf<'v2_create_table_node'>): string {
  const label = TABLE_TEMPLATES[templateId]?.label ?? '表格'
  return `创建${label}「${clip(title, 28) || label}」${rows ? `，写入 ${rows.length} 行` : ''}`
}

/**
 * MAX_DETAILS limits the tags that are named and also the parts. As there are just three parts,
 * that second limit cuts none of them.
 */
function describeResourceDetails(action: ActionOf<'v2_update_resource_metadata'>): string {
  const { contentCategory, note, resource, tags = [] } = action
  const shownTags = tags.slice(0, MAX_DETAILS).map((tag) => clip(tag, 12))
  const parts = [
    contentCategory && `分类 ${resourceCategoryLabel(contentCategory)}`,
    shownTags.length > 0 && `标签 ${shownTags.join('、')}`,
    note && `备注“${clip(note, 24)}”`,
  ]
  return withParts(`整理资源 ${clip(resource, 24)}`, parts, MAX_DETAILS)
}

/**
 * Looked up directly by the mode of a row update, so a new mode needs its verb here.
 */
const ROW_VERBS = { 'replace-confirmed': '替换', update: '更新', append: '追加' }

/**
 * The phrase must read on after "确认后将" and also stand alone in a list. A type without a case
 * yields "", which the builder filters out, so such an action goes unmentioned.
 */
export function describeCanvasAction(action: AssistantCanvasAction): string {
  switch (action.type) {
    case 'v2_create_node':
      return describeCreation(action)
    case 'v2_create_table_node':
      return describeTable(action)
    case 'v2_update_table_rows':
      return `${ROW_VERBS[action.mode]} ${nameOr(action.table, '目标表格')} 的 ${action.rows.length} 行内容`
    case 'v2_create_asset_group_from_table_row':
      return `从 ${nameOr(action.table, '目标表格')} 第 ${clip(action.row, 12)} 行创建资产组草稿`
    case 'v2_update_node':
      return describeNodeUpdateAction(action)
    case 'v2_connect_nodes':
      return `连接 ${clip(action.from, 18)} 到 ${clip(action.to, 18)}`
    case 'v2_disconnect_nodes':
      return `断开 ${clip(action.from, 18)} 到 ${clip(action.to, 18)} 的连线`
    case 'v2_duplicate_node':
      return `复制 ${nameOr(action.node)}`
    case 'v2_import_resource':
      return `把资源 ${clip(action.resource, 24)} 导入画布`
    case 'v2_move_node':
      return describeMove(action)
    case 'v2_run_node':
      return `启动 ${nameOr(action.node)} 生成`
    case 'v2_select_node':
      return `定位 ${nameOr(action.node)}`
    case 'v2_set_resource_favorite':
      return `${action.favorite ? '收藏' : '取消收藏'}资源 ${clip(action.resource, 24)}`
    case 'v2_update_resource_metadata':
      return describeResourceDetails(action)
    case 'v2_transfer_node_text': {
      const target = action.to ? `到 ${clip(action.to, 18)}` : '为新的文字节点'
      return `把 ${nameOr(action.from, '来源节点')} 的文字${target}`
    }
    case 'v2_update_group_category':
      return `把编组 ${clip(action.group, 24)} 分类为 ${groupCategoryLabels[action.category]}`
    case 'v2_arrange_canvas':
      return '整理当前画布布局'
    default:
      return ''
  }
}

const listOf = (lines: readonly string[]): string[] => lines.map((line, index) => `${index + 1}. ${line}`)

/** "" when no action can be described. */
export function buildActionConfirmationText(
  actions: readonly AssistantCanvasAction[],
  { userMessage = '' }: { readonly userMessage?: string } = {},
): string {
  // The promise of no generation appears only if the user asked for that and the batch runs no
  // node; otherwise the text would contradict its own list.
  const staysIdle = isDoNotGenerateRequest(userMessage) && !actions.some(({ type }) => type === 'v2_run_node')
  const lastLine = staysIdle ? [`${NO_GENERATION}。`] : []
  // Creations are listed first, whatever their place in the batch. Only the text is reordered; the
  // actions array stays as it was.
  const created = actions.filter(isNodeCreation)
  const others = actions.filter((action) => !isNodeCreation(action))
  const descriptions = [...created, ...others]
    .map((action) => clip(describeCanvasAction(action), MAX_DESCRIPTION_LENGTH))
    .filter(Boolean)

  // A batch of creations alone gets a heading with their number, taken from the actions and not
  // from the lines.
  if (created.length > 1 && others.length === 0) {
    const summary = `创建 ${created.length} 个${createdNodesNoun(created)}`
    return [`确认后将${summary}：`, ...listOf(descriptions), ...lastLine].join('\n')
  }
  // Counts descriptions, so two actions of which one has no description fall through to the single
  // sentence.
  if (descriptions.length > 1) {
    return ['确认后将执行这些画布操作：', ...listOf(descriptions), ...lastLine].join('\n')
  }
  // Moving one node by 40 with generation refused gives "确认后将移动 图片1：向右 40 像素；不会启动生成。"
  return descriptions.length === 0 ? '' : `确认后将${descriptions[0]}${staysIdle ? `；${NO_GENERATION}` : ''}。`
}
