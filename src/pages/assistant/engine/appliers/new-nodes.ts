/*
 * Adds nodes to the draft: a fresh one, a copy, a table or a project resource. Each applier first
 * builds a complete node and then passes it to withNewNode, which returns the enlarged node list
 * together with the node as it was added; the target ids come from that added node. A blocked
 * result carries the state as it came in, without the half-made node.
 */
import { buildPastedGraph, captureSelectionForClipboard } from '#pages/canvas/features/commands/clipboard.ts'
import { summarizeText } from '#shared/canvas/draft/fields.ts'
import { createDefaultTableNode, createDefaultTextNode, createTableNode } from '#shared/canvas/nodes/default-nodes.ts'
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import type { CanvasResourceItem } from '#shared/canvas/resources/resource-item.ts'
import {
  materializeArtifactDocumentNode,
  materializeArtifactMaterialNode,
} from '#shared/canvas/resources/resource-nodes.ts'
import type { CanvasDraft, CanvasDraftNode, Point } from '#shared/canvas/types.ts'
import { trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import { buildCreatedNode } from '../../gateway/changes/created-node.ts'
import { blockedActionResult } from '../targets/action-results.ts'
import { nodeLabelWithTitle, nodeNameIn } from '../targets/node-labels.ts'
import type { ActionApplier, ActionContext } from '../types.ts'
import { type ActionOf, applied, catalogOf, onNodes, withNewNode } from './applied.ts'
import { connectDraftNodes, explainRefusal } from './links.ts'
import { onResource } from './resources.ts'
import { applyTableRows, skippedText } from './table-rows.ts'

/**
 * Frozen because one object is handed to several builders, and a change made through one node
 * would otherwise show in the others.
 */
const ORIGIN: Point = Object.freeze({ x: 0, y: 0 })
const MAX_TITLE = 48
const MAX_QUOTE = 120

export const createNode = onNodes<'v2_create_node'>((action, state, context, [source]) => {
  const { kind, prompt, text } = action
  // A text node looks at text first and the other kinds at prompt first, but each falls back on
  // the other field: a text node with only the prompt "a poem" gets "a poem" as its content. An
  // empty string counts as given, since ?? passes over null and undefined only.
  const content = kind === 'text' ? (text ?? prompt) : (prompt ?? text)
  const title = summarizeText(action.title, '', MAX_TITLE)
  const request = withoutAbsent({
    kind,
    nodeIdentity: context.createId(`v2-${kind}`),
    content,
    title: title || undefined,
  })
  const blank = buildCreatedNode(request, catalogOf(context), state.nodes)
  const { created, createdNodes, nodes } = withNewNode(state, context, blank, source)
  const catalog = catalogOf(context)
  // The draft for the link rules must already hold the new node, as it is one end of the link.
  const draft = { ...context.draft, ...state, nodes } as CanvasDraft
  const linked = source && connectDraftNodes(draft, source, created, catalog)
  // A refused link cancels the creation as well: the result goes back to the state in which the
  // new node does not exist.
  if (linked?.status === 'blocked') {
    return blockedActionResult(state, explainRefusal(draft, source!, created, catalog), action)
  }

  // Linking can change its target, so the node is read again from the linked graph. Without a
  // source there is no such graph and the node stays as it was added.
  const final = linked?.nodes.find(({ id }) => id === created.id) ?? created
  const origin = source ? `，并连接自${nodeNameIn(state.nodes, source)}` : ''
  const quote = summarizeText(content, '', MAX_QUOTE)
  // The last entry of createdNodes must be the node just added, because with(-1) replaces it by
  // the linked version; on an empty list it would throw a RangeError.
  return applied(action, state, {
    nodes: linked?.nodes ?? nodes,
    edges: linked?.edges ?? state.edges,
    createdNodes: createdNodes.with(-1, final),
    summary: `已新建${nodeLabelWithTitle(final)}${origin}。${quote && `内容：${quote}`}`,
    targetIds: [created.id],
  })
})

export const duplicateNode = onNodes<'v2_duplicate_node'>((action, state, context, [node]) => {
  // The snapshot holds this one node, so the first node of the pasted graph is its copy. The
  // pasted graph's edges are not used.
  const snapshot = captureSelectionForClipboard(state, new Set([node!.id]))!
  const request = { createdAt: context.now, existingDraft: state, snapshot, targetPosition: node!.position }
  const [copy] = buildPastedGraph(request).nodes
  // The list with just the original in it serves this call alone. The result appends the copy to
  // the real createdNodes, so that nodes made earlier stay recorded.
  const { created, ...change } = withNewNode({ ...state, createdNodes: [node!] }, context, copy!)
  return applied(action, state, {
    nodes: change.nodes,
    createdNodes: [...state.createdNodes, created],
    summary: `已复制${nodeNameIn(state.nodes, node!)}。`,
    targetIds: [created.id],
  })
})

export const createTable: ActionApplier<ActionOf<'v2_create_table_node'>> = (action, state, context) => {
  const { rows = [], templateId } = action
  const title = summarizeText(action.title, '', MAX_TITLE)
  const blank = createDefaultTableNode(context.createId('v2-table'), ORIGIN, templateId, {
    autoFocus: false,
    ...(title && { title }),
  })
  // The rows are written while the table is still outside the draft, so a table whose rows fit no
  // column is never added.
  const { changedCount, data, skippedCount } = applyTableRows(blank.data, rows, 'create', context.now)
  // Giving no rows at all is fine and makes an empty table. If one of three rows fits, the table
  // is made with that row and the summary mentions the 2 that were skipped.
  if (rows.length > 0 && changedCount === 0) {
    return blockedActionResult(state, '给出的内容和这种表格的列对不上，本次没有创建表格。', action)
  }
  // The node is built again around the filled data, under the id that was already drawn for the
  // blank one.
  const { created, ...change } = withNewNode(state, context, createTableNode(blank.id, ORIGIN, data))
  const written = changedCount > 0 ? `，写入 ${changedCount} 行` : ''
  return applied(action, state, {
    ...change,
    summary: `已创建${nodeLabelWithTitle(created)}${written}。${skippedText(skippedCount)}`,
    targetIds: [created.id],
  })
}

/** A table, a medium or a text; nothing for a file of which the canvas can show nothing. */
function nodeOfResource(
  item: CanvasResourceItem,
  { createId, now }: ActionContext,
  index: number,
): CanvasDraftNode | undefined {
  // A table item without table data falls through to its files and its text.
  if (item.contentType === 'table' && item.tableData)
    return createTableNode(createId('v2-table'), ORIGIN, item.tableData)
  // The primary asset wins, then the first medium, then the first file of whatever type: of a
  // document and an image with no primary one, the image is taken.
  const asset = item.primaryAsset ?? item.assets.find(({ type }) => isMediaKind(type)) ?? item.assets[0]
  const origin = { time: now, index }
  if (asset?.path && isMediaKind(asset.type))
    return materializeArtifactMaterialNode(item, asset, asset.type, ORIGIN, origin)
  // An item that is meant to be a medium but has no media file with a path yields nothing, rather
  // than a document or a text node in its place.
  if (isMediaKind(item.contentType)) return undefined
  if (asset?.path) return materializeArtifactDocumentNode(item, asset, ORIGIN, origin)
  // Trimming serves the test only; the node gets the output with its own whitespace.
  if (!trimmedText(item.output)) return undefined
  const node = createDefaultTextNode(createId('v2-text'), ORIGIN)
  return { ...node, data: { ...node.data, text: item.output, title: item.title } }
}

export const importResource = onResource<'v2_import_resource'>((action, state, context, item) => {
  const node = nodeOfResource(item, context, state.nodes.length)
  if (!node) return blockedActionResult(state, `资源「${item.title}」没有可以放入画布的内容。`, action)
  const { created, ...change } = withNewNode(state, context, node)
  const summary = `已把资源「${item.title}」放入画布：${nodeLabelWithTitle(created)}。`
  return applied(action, state, { ...change, summary, targetIds: [created.id] })
})
