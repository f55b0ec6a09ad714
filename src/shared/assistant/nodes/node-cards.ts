/*
 * Condenses each node of a canvas draft into a frozen card of short Chinese lines.
 * `buildNodeSummaries` first derives aliases, links and group names from the whole draft, then
 * runs the line builders on one node at a time. A builder returns an empty string when it has
 * nothing to say, and joining drops it. The list and the map in the result hold the same card
 * objects.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { cutText, summarizeText } from '#shared/canvas/draft/fields.ts'
import { draftNodeTitle } from '#shared/canvas/nodes/display-names.ts'
import { summarizeGenerationPreset } from '#shared/canvas/nodes/generation-presets.ts'
import { isGenerationNode } from '#shared/canvas/nodes/node-types.ts'
import { tableAsText, tableDisplayTitle, tableTemplateLabel } from '#shared/canvas/table/table-text.ts'
import type { CanvasDraft, CanvasDraftNode, TableNodeData, VisualSummary } from '#shared/canvas/types.ts'
import { asList, asRecord, firstText, isFiniteNumber, trimmedText } from '#shared/kit/values.ts'
import {
  canvasNodeAliases,
  KIND_LABELS,
  linksOf,
  resultAssetsOf,
  statusLabelOf,
  summaryKindOf,
  typeLabelOf,
  type SummaryKind,
} from './node-outline.ts'

// One short card for each node: what the model reads before it asks for more.

export interface NodeSummaryCard {
  readonly accessPolicy: string
  readonly alias: string
  readonly assetLine: string
  readonly contentSignal: string
  readonly dataAccessLine: string
  readonly detailLine: string
  readonly displayName: string
  readonly downlinkAliases: readonly string[]
  readonly id: string
  readonly kind: SummaryKind
  readonly kindLabel: string
  /**
   * The draft's own node, not a copy, so the card still leads to the full data.
   */
  readonly node: CanvasDraftNode
  readonly operationId: string
  readonly positionLine: string
  readonly presetLine: string
  readonly promptLine: string
  readonly selected: boolean
  readonly specLine: string
  readonly statusLabel: string
  readonly typeLabel: string
  readonly uplinkAliases: readonly string[]
  readonly visualLine: string
}

export interface NodeSummarySet {
  /** In the order of the draft's nodes. */
  readonly summaries: readonly NodeSummaryCard[]
  readonly summaryById: ReadonlyMap<string, NodeSummaryCard>
}

const ACCESS_POLICY = '默认只读节点摘要卡；只有选中、点名、引用或全局盘点时才展开详情。'
const MAX_PRESET_PART = 120
/**
 * The parts can exceed this even within their own limits: 64 for the id, 72 for the name and three
 * times 120 make 496 before labels. The variable lists come last and are the first to be lost.
 */
const MAX_PRESET_LINE = 480

const cut = (value: unknown, limit: number) => summarizeText(value, '', limit)
/**
 * Dropping falsy parts lets callers write `condition && text` without leaving a stray separator.
 */
const joined = (separator: string, ...parts: readonly (string | false | undefined)[]) =>
  parts.filter(Boolean).join(separator)
/**
 * Returns an empty string for an empty value, so a label never stands alone. The number 0 counts
 * as a value: `大小=` with 0 gives `大小=0`.
 */
const item = (label: string, value: unknown) => {
  const text = isFiniteNumber(value) ? String(value) : trimmedText(value)
  return text && label + text
}

type GroupLabels = ReadonlyMap<string, string>

/** A cell that stands for a group shows the group's name. */
function withGroupLabels(table: TableNodeData, labels: GroupLabels): TableNodeData {
  const refs = asRecord(table.cellRefs)
  if (Object.keys(refs).length === 0) return table
  const rows = table.rows.map((row) => {
    // References are keyed by row id and then by column id. Entries that are not groups, or whose
    // group is unknown, add nothing.
    const named = Object.entries(asRecord(refs[row.id])).flatMap(([columnId, ref]) => {
      const { groupId, kind } = asRecord(ref)
      const label = kind === 'group' ? labels.get(trimmedText(groupId)) : undefined
      // The cell's own text wins; the group name only fills a blank cell.
      return label && !trimmedText(row.cells[columnId]) ? [[columnId, label]] : []
    })
    // Builds a new row, so the names appear in the preview without being written into the draft.
    return { ...row, cells: { ...row.cells, ...Object.fromEntries(named) } }
  })
  return { ...table, rows }
}

function displayNameOf(node: CanvasDraftNode): string {
  switch (node.type) {
    case NODE_TYPES.document:
      return trimmedText(node.data.fileName) || node.id
    case NODE_TYPES.text:
      // Takes the first candidate that still has text after cutting to 48. The id comes last, so
      // an empty text node can still be named.
      return (
        [node.data.title, node.data.text, node.data.placeholder, node.id].map((text) => cut(text, 48)).find(Boolean) ??
        ''
      )
    case NODE_TYPES.table:
      return tableDisplayTitle(node.data)
    default:
      return draftNodeTitle(node) || node.id
  }
}

function promptLineOf(node: CanvasDraftNode, labels: GroupLabels): string {
  if (node.type === NODE_TYPES.text) return `文本：${cut(node.data.text, 220) || '空'}`
  if (node.type === NODE_TYPES.document) {
    return `资料预览：${cut(firstText(node.data.preview, node.data.text), 260) || '空'}`
  }
  if (node.type === NODE_TYPES.table) return `表格预览：${tableAsText(withGroupLabels(node.data, labels)) || '空'}`
  // Nodes that are neither of the kinds above nor generated, such as uploaded material, get no
  // prompt line.
  return isGenerationNode(node) ? `提示词：${cut(node.data.prompt, 240) || '空'}` : ''
}

function specLineOf({ data }: CanvasDraftNode): string {
  if (data.kind === 'text') return ''
  if (data.kind === 'table') {
    return `模板=${tableTemplateLabel(data)}，${data.rows.length}行，${data.columns.length}列`
  }
  if (data.kind === 'document') {
    const { characterCount, extension, fileName, fileSize, textTruncated } = data
    const facts = [item('文件=', fileName), item('格式=', extension), item('大小=', fileSize)]
    return joined('，', ...facts, characterCount > 0 && `字数=${characterCount}`, textTruncated && '正文已截取')
  }
  // The order of the tests matters: documents also have a `fileName` and must be handled before
  // this branch. What is left after it is generated media, with video as the final case.
  if ('fileName' in data) {
    const { fileName, fileSize, mimeType, previewHeight, previewWidth } = data
    // Needs both sides above zero, so a half-known size such as 800x0 is left out.
    const size = previewWidth > 0 && previewHeight > 0 && `尺寸=${previewWidth}x${previewHeight}`
    return joined('，', item('文件=', fileName), item('mime=', mimeType), item('大小=', fileSize), size)
  }
  const model = item('模型=', data.modelId)
  if (data.kind === 'audio') return model
  const ratio = item('比例=', data.aspectRatio)
  if (data.kind === 'image') return joined('，', model, ratio, item('分辨率=', data.resolution))
  // An unset value is left out, while an explicit false is shown as `音频=关`.
  const sound = typeof data.generateAudio === 'boolean' && `音频=${data.generateAudio ? '开' : '关'}`
  return joined('，', model, ratio, item('清晰度=', data.qualityId), item('时长=', data.durationId), sound)
}

function presetLineOf({ data }: CanvasDraftNode): string {
  const presetId = data.kind === 'image' && trimmedText(asRecord(asRecord(data).generationPreset).presetId)
  const preset = presetId ? summarizeGenerationPreset(presetId) : undefined
  // Covers nodes that are not images, nodes without a preset, ids that give no preset, and presets
  // meant for another kind of node.
  if (preset?.targetNodeKind !== 'image') return ''
  const variables = (required: boolean) =>
    preset.variables
      .filter((variable) => variable.required === required)
      .map(({ label }) => label)
      .join('、')
  const parts = [
    `预设ID=${cut(preset.id, 64)}`,
    `名称=${cut(preset.label, 72)}`,
    '目标=图片',
    `用途=${cut(preset.purpose, MAX_PRESET_PART)}`,
    `版式=${cut(preset.layoutSummary, MAX_PRESET_PART)}`,
    `提示摘要=${cut(preset.promptSummary, MAX_PRESET_PART)}`,
    item('必填变量=', variables(true)),
    item('可选变量=', variables(false)),
  ]
  return cutText(`生成预设：${joined('；', ...parts)}`, MAX_PRESET_LINE)
}

function assetLineOf(node: CanvasDraftNode): string {
  const assets = resultAssetsOf(node)
  const [first] = assets
  if (!first) return ''
  // Only the first asset is named; with three assets the line ends in `，共 3 项`.
  const more = assets.length > 1 ? `，共 ${assets.length} 项` : ''
  return `产物：${cut(first.title, 72) || KIND_LABELS[summaryKindOf(node)]}${more}`
}

function dataAccessLineOf({ data, type }: CanvasDraftNode): string {
  switch (type) {
    case NODE_TYPES.document: {
      const count = asRecord(data).characterCount
      const length = isFiniteNumber(count) && count > 0 ? `，约 ${count} 字` : ''
      return `可展开：已解析文档正文${length}；默认只给预览，点名/选中/引用时再读更多。`
    }
    case NODE_TYPES.text:
      return '可展开：文本正文在节点内；默认只给短预览，点名/选中/引用时再展开。'
    case NODE_TYPES.table:
      return '可展开：表格行列内容在节点内；默认只给行列数量和有限预览，点名/选中/引用时再展开有界表格片段。'
    case NODE_TYPES.image:
    case NODE_TYPES.video:
    case NODE_TYPES.material:
      return '可展开：素材文件和画面内容按需读取；默认只使用提示词、文件信息、尺寸和连接关系。'
    case NODE_TYPES.audio:
      return '可展开：音频文件元信息按需读取；默认只使用提示词、时长和连接关系。'
    default:
      return '可展开：按需读取。'
  }
}

function readyVisual(visual: Partial<VisualSummary>): string {
  // Subjects may be a list or a single text. A list is trimmed, freed of blanks and joined; other
  // values go to `item` unchanged.
  const subjects = Array.isArray(visual.subjects)
    ? asList(visual.subjects).map(trimmedText).filter(Boolean).join('、')
    : visual.subjects
  return joined(
    '；',
    trimmedText(visual.summary),
    item('场景=', visual.scene),
    item('主体=', subjects),
    item('风格=', visual.style),
    item('构图=', visual.composition),
    item('运动=', visual.motion),
  )
}

function visualLineOf(node: CanvasDraftNode, kind: SummaryKind): string {
  if (kind !== 'image' && kind !== 'video') return ''
  const data = asRecord(node.data)
  const visual = asRecord(data.visualSummary) as Partial<VisualSummary>
  const status = trimmedText(visual.status)
  const ready = status === 'ready' && readyVisual(visual)
  // A `ready` status without any descriptive text fails this test and falls through to the wording
  // for an unread picture. The limit of 220 includes the prefix.
  if (ready) return cut(`画面状态：已有画面摘要：${ready}`, 220)
  if (status === 'pending') {
    return '画面状态：正在读取；本轮应等待画面读取结果，或只依据提示词、文件信息和连接关系判断。'
  }
  if (status === 'failed') {
    const why = cut(trimmedText(visual.error) || '未知原因', 100)
    return `画面状态：读取失败（${why}）；这只表示本轮还没拿到可用画面内容，不代表素材损坏；不能猜画面内容。`
  }
  // Material counts as having a picture by its file name alone, even when it has no result assets.
  const hasPicture =
    resultAssetsOf(node).length > 0 || (node.type === NODE_TYPES.material && trimmedText(data.fileName) !== '')
  return hasPicture
    ? '画面状态：尚未读取原图/原视频；没有画面摘要时只能说提示词、文件信息和连接关系，不能猜画面；回复用户时说“我还没读取到画面内容”，不要使用内部技术故障口径。'
    : '画面状态：暂无可读产物；不能判断画面内容。'
}

/**
 * Picks one signal in order of strength: the content of text, documents and tables, then a
 * result's title, then file facts, then the prompt, and last the preset line. A finished result
 * therefore hides the prompt that made it.
 */
function contentSignalOf(node: CanvasDraftNode, presetLine: string, labels: GroupLabels): string {
  const { data } = node
  if (node.type === NODE_TYPES.text) return cut(firstText(node.data.text, '空文本'), 90)
  if (node.type === NODE_TYPES.document) return cut(firstText(node.data.preview, node.data.text, '空资料'), 100)
  if (node.type === NODE_TYPES.table) {
    const preview = tableAsText(withGroupLabels(node.data, labels), 2, 4) || '空表'
    return cut(
      `${tableTemplateLabel(node.data)}，${node.data.rows.length}行${node.data.columns.length}列，${preview}`,
      110,
    )
  }
  const [result] = resultAssetsOf(node)
  if (result) return cut(result.title, 90) || '已有产物'
  if (node.type === NODE_TYPES.material) {
    const { fileName, fileSize, mimeType } = node.data
    return cut(joined(' / ', ...[fileName, fileSize, mimeType].map(trimmedText)), 90) || '素材源'
  }
  return cut(trimmedText(asRecord(data).prompt) || presetLine || '暂无内容摘要', 90)
}

export function buildNodeSummaries(draft: Pick<CanvasDraft, 'nodes' | 'edges' | 'groups'>): NodeSummarySet {
  const aliases = canvasNodeAliases(draft.nodes)
  const links = linksOf(draft)
  // A group with a blank title gets a placeholder name, so a cell that refers to it is still
  // filled.
  const labels: GroupLabels = new Map(draft.groups.map(({ id, title }) => [id, title.trim() || '未命名编组']))
  // A missing list of links gives an empty array, and ids without an alias are skipped.
  const aliasesOf = (ids: readonly string[] = []) => ids.flatMap((id) => aliases.get(id) ?? [])
  const summaries = draft.nodes.map((node): NodeSummaryCard => {
    const { id, position } = node
    const kind = summaryKindOf(node)
    const presetLine = presetLineOf(node)
    // The order of these keys is the order of the text in `detailLine`, which joins the values of
    // this object. A line added here appears there too.
    const lines = {
      specLine: specLineOf(node),
      presetLine,
      promptLine: promptLineOf(node, labels),
      assetLine: assetLineOf(node),
      visualLine: visualLineOf(node, kind),
      dataAccessLine: dataAccessLineOf(node),
    }
    return Object.freeze({
      accessPolicy: ACCESS_POLICY,
      alias: aliases.get(id) ?? KIND_LABELS.node,
      ...lines,
      contentSignal: contentSignalOf(node, presetLine, labels),
      detailLine: joined('；', ...Object.values(lines)),
      displayName: displayNameOf(node),
      downlinkAliases: aliasesOf(links.down.get(id)),
      id,
      kind,
      kindLabel: KIND_LABELS[kind],
      node,
      operationId: id,
      positionLine: `位置=(${Math.round(position.x)},${Math.round(position.y)})`,
      selected: node.selected === true,
      statusLabel: statusLabelOf(node),
      typeLabel: typeLabelOf(node),
      uplinkAliases: aliasesOf(links.up.get(id)),
    })
  })
  // If two nodes share an id, the list keeps both cards while the map keeps the later one.
  return Object.freeze({ summaries, summaryById: new Map(summaries.map((card) => [card.id, card])) })
}
