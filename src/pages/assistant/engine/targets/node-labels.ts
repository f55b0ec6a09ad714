import { canvasNodeAliases } from '#shared/assistant/nodes/node-outline.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { summarizeText } from '#shared/canvas/draft/fields.ts'
import { draftNodeTitle } from '#shared/canvas/nodes/display-names.ts'
import { isGenerationNode, isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { asRecord, trimmedText } from '#shared/kit/values.ts'
import { MEDIA_KIND_LABELS } from '#shared/media/media-kinds.ts'

const OTHER_LABEL = '节点'
const MAX_TITLE_LENGTH = 60

function named(label: string, name: unknown): string {
  const title = summarizeText(name, '', MAX_TITLE_LENGTH)
  return title && title !== label ? `${label}「${title}」` : label
}

function labelOf(node: CanvasDraftNode, titleOf: (node: CanvasDraftNode) => unknown): string {
  if (node.type === NODE_TYPES.material) {
    const kind: unknown = asRecord(node.data).kind
    return isMediaKind(kind) ? named(`${MEDIA_KIND_LABELS[kind]}素材`, titleOf(node)) : '素材节点'
  }
  if (isGenerationNode(node)) return named(`${MEDIA_KIND_LABELS[node.data.kind]}节点`, titleOf(node))
  return node.type === NODE_TYPES.text ? '文本节点' : OTHER_LABEL
}

/** By the file or the result that a node holds. */
export const shortNodeLabel = (node: CanvasDraftNode): string =>
  labelOf(node, ({ data }) => trimmedText(asRecord(data).fileName) || asRecord(asRecord(data).generatedAsset).title)

/** By the name that the user sees on the node. */
export const nodeLabelWithTitle = (node: CanvasDraftNode): string =>
  node.type === NODE_TYPES.table ? named('表格节点', draftNodeTitle(node)) : labelOf(node, draftNodeTitle)

/** A text node has no title to tell it from others: there its name is "文本1". */
export const nodeNameIn = (nodes: readonly CanvasDraftNode[], node: CanvasDraftNode): string =>
  (node.type === NODE_TYPES.text && canvasNodeAliases(nodes).get(node.id)) || nodeLabelWithTitle(node)

/** "图片1（图片节点「开场」）": the name to answer with, and what it is. */
export function nodeChoiceLabels(
  nodes: readonly CanvasDraftNode[],
  choices: readonly CanvasDraftNode[],
): { readonly alias: string; readonly label: string }[] {
  const aliases = canvasNodeAliases(nodes)
  return choices.map((node) => {
    const alias = aliases.get(node.id) ?? OTHER_LABEL
    return { alias, label: `${alias}（${nodeLabelWithTitle(node)}）` }
  })
}
