/*
 * Turns carried-out actions and their summaries into the message the user reads.
 * composeResultSummary first tries summarizeCreatedNodes, which gives a sentence for a batch of
 * new nodes or for a single result. If that returns "", the cleaned summaries become a numbered
 * Markdown table, or a short closing phrase when there are none.
 */
import type { AssistantCanvasAction } from '#shared/canvas/assistant/types.ts'
import { summarizeText } from '#shared/canvas/draft/fields.ts'
import { escapeMarkdownCell } from '#shared/canvas/table/table-text.ts'
import { unique } from '#shared/kit/values.ts'
import { MEDIA_KIND_LABELS } from '#shared/media/media-kinds.ts'
import { cleanSummaries } from './turn-outcome.ts'

// What the user reads after actions were carried out.

type CreateNodeAction = Extract<AssistantCanvasAction, { readonly type: 'v2_create_node' }>

const MAX_LABELS = 5
const MAX_LABEL_LENGTH = 18
const MAX_ROWS = 6

export const isNodeCreation = (action: AssistantCanvasAction): action is CreateNodeAction =>
  action.type === 'v2_create_node'

/** "图片", "视频", "音频" or "文字". */
export const createdKindLabel = ({ kind }: Pick<CreateNodeAction, 'kind'>): string =>
  kind === 'text' ? '文字' : MEDIA_KIND_LABELS[kind]

export const createdContent = ({ kind, prompt, text }: CreateNodeAction): string =>
  (kind === 'text' ? text : prompt) ?? ''

/** "图片节点" when all are of one kind, else "节点". */
export function createdNodesNoun(nodes: readonly CreateNodeAction[]): string {
  const kinds = unique(nodes.map(createdKindLabel))
  // An empty list has no kind and gets the general noun too.
  return kinds.length === 1 ? `${kinds[0]}节点` : '节点'
}

/**
 * The patterns depend on the exact wording of the summaries, so a change there must be repeated
 * here. The s flag lets the text run over several lines.
 */
const REPHRASED = [
  { pattern: /^已把(.*?)的提示词改成：(.*)$/s, as: (name: string) => `改好了，${name}的提示词现在是：` },
  { pattern: /^已把(.*?)的文本改成：(.*)$/s, as: (name: string) => `改好了，${name}的文本现在是：` },
  { pattern: /^已新建(.*?)。内容：(.*)$/s, as: (name: string) => `已新建${name}。`, before: '内容是：' },
]

/** The same as a heading with the text below it; "" for any other summary. */
export function rephraseSingleSummary(summary: string): string {
  for (const { as, before = '', pattern } of REPHRASED) {
    const [, name, text] = pattern.exec(summary) ?? []
    // "已新建图片1。内容：雨夜" becomes "已新建图片1。", a blank line and "内容是：雨夜".
    if (name !== undefined && text !== undefined) return `${as(name)}\n\n${before}${text.trim()}`
  }
  return ''
}

function summarizeCreations(nodes: readonly CreateNodeAction[]): string {
  const contents = nodes.map((node) => summarizeText(createdContent(node), '', MAX_LABEL_LENGTH))
  // Nodes without content give no label but still count in the total. Two empty picture nodes read
  // "已新建 2 个图片节点。已按从左到右排好，暂未启动生成。"
  const labels = contents.filter(Boolean).slice(0, MAX_LABELS)
  const isOneKind = unique(nodes.map(({ kind }) => kind)).length === 1
  const list = isOneKind && labels.length > 0 ? `：${labels.join('、')}` : ''
  const isTextOnly = nodes.every(({ kind }) => kind === 'text')
  return `已新建 ${nodes.length} 个${createdNodesNoun(nodes)}${list}。已按从左到右排好${isTextOnly ? '' : '，暂未启动生成'}。`
}

/** A sentence for a batch of new nodes or a single result, else "". */
export function summarizeCreatedNodes(actions: readonly AssistantCanvasAction[], summaries: readonly string[]): string {
  // A single creation is left to the lines below, which use its summary.
  if (actions.length > 1 && actions.every(isNodeCreation)) return summarizeCreations(actions)
  const [summary, ...others] = cleanSummaries(summaries)
  return summary && others.length === 0 ? rephraseSingleSummary(summary) || summary : ''
}

export function composeResultSummary(actions: readonly AssistantCanvasAction[], summaries: readonly string[]): string {
  const sentence = summarizeCreatedNodes(actions, summaries)
  if (sentence) return sentence
  const results = cleanSummaries(summaries)
  if (results.length === 0) return '处理好了。'
  const isMixed = unique(actions.map(({ type }) => type)).length > 1
  // Results are escaped because a raw pipe would end the table cell early.
  const rows = results.slice(0, MAX_ROWS).map((result, index) => `| ${index + 1} | ${escapeMarkdownCell(result)} |`)
  // Counts the results beyond the table: eight results give six rows and a closing line that
  // mentions 2 more.
  const left = results.length - rows.length
  return [
    isMixed ? '我已经按顺序处理好了：' : '处理好了：',
    '',
    '| # | 结果 |',
    '|---|---|',
    ...rows,
    ...(left > 0 ? ['', `还有 ${left} 条结果没有展开。`] : []),
  ].join('\n')
}
