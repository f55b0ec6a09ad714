/*
 * Converts canvas nodes and links into the flat graph that a run reads. Each canvas node becomes
 * an execution node with a title, an input text, an output text and at most one asset. Links that
 * start at a group are spread over its members. The canvas can first be cut down to the part that
 * feeds one node, and the full graph is then built around the node that is run.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { mediaNodeDisplayTitle } from '#shared/canvas/nodes/display-names.ts'
import { presetAppliedPrompt } from '#shared/canvas/nodes/generation-presets.ts'
import { isGenerationNode } from '#shared/canvas/nodes/node-types.ts'
import { nodeReferenceAnnotation } from '#shared/canvas/resources/reference-items.ts'
import { linkedTableText } from '#shared/canvas/table/linked-rows.ts'
import { tableAsText, tableDisplayTitle } from '#shared/canvas/table/table-text.ts'
import type { CanvasDraft, CanvasDraftNode, ContentKind, MediaAsset } from '#shared/canvas/types.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import type { AgentRoleId } from '#shared/models/agent-roles.ts'
import type { ExecutionEdge, ExecutionGraph, ExecutionNode } from './types.ts'

export type CanvasGraph = Pick<CanvasDraft, 'nodes' | 'edges'> & Partial<Pick<CanvasDraft, 'groups'>>

export const ROLE_OF_KIND: Readonly<Record<ContentKind, AgentRoleId>> = Object.freeze({
  image: 'art',
  video: 'camera',
  audio: 'audio',
  text: 'writer',
  table: 'writer',
  document: 'writer',
})

export function primaryNodeAsset(node: CanvasDraftNode): MediaAsset | null {
  if (isGenerationNode(node)) {
    const { generatedAsset, generatedAssets, kind } = node.data
    // The chosen asset wins; otherwise the first generated one of the node's own kind is taken, so
    // an image node skips a video in its list.
    return generatedAsset ?? generatedAssets?.find((asset) => asset.type === kind) ?? null
  }
  if (node.type !== NODE_TYPES.material) return null
  const { data } = node
  // A material node stores no asset, so one is derived from its file. The id depends on the node
  // id alone and stays the same between calls. A file path is preferred to the object URL.
  return {
    id: `${node.id}-asset`,
    type: data.kind,
    title: data.fileName || '参考素材',
    path: data.filePath || (data.objectUrl ?? ''),
    mimeType: data.mimeType,
    width: data.previewWidth,
    height: data.previewHeight,
  }
}

export function executionNodeTitle(node: CanvasDraftNode): string {
  switch (node.type) {
    case NODE_TYPES.material:
      return node.data.fileName || '素材源'
    case NODE_TYPES.document:
      return node.data.fileName || '资料'
    case NODE_TYPES.text:
      return '文本'
    case NODE_TYPES.table:
      return tableDisplayTitle(node.data)
    default:
      return mediaNodeDisplayTitle(node.data)
  }
}

export function executionNodeInputText(node: CanvasDraftNode): string {
  switch (node.type) {
    case NODE_TYPES.material:
      return `素材源：${node.data.fileName || '未命名素材'}`
    case NODE_TYPES.document:
      return node.data.text || node.data.preview
    case NODE_TYPES.text:
      return node.data.text
    case NODE_TYPES.table:
      return tableAsText(node.data)
    case NODE_TYPES.image:
      // Image nodes are the only ones here whose preset is worked into the prompt; the default
      // branch returns the prompt as typed.
      return presetAppliedPrompt(node.data.prompt, node.data.generationPreset)
    default:
      return node.data.prompt
  }
}

/**
 * Text, tables and documents put out what they take in. A generation node gives its stored output,
 * then its run message, then a line that names the asset, and an empty string when it has none of
 * these.
 */
export function executionNodeOutputText(node: CanvasDraftNode, asset: MediaAsset | null): string {
  if (node.type === NODE_TYPES.material) return asset ? `素材源：${asset.title}` : ''
  if (!isGenerationNode(node)) return executionNodeInputText(node)
  const product = asset ? `${executionNodeTitle(node)}产物：${asset.title}` : ''
  return node.data.artifactOutput || node.data.runMessage || product
}

export function toExecutionNode(node: CanvasDraftNode): ExecutionNode {
  const asset = primaryNodeAsset(node)
  const annotation = nodeReferenceAnnotation(node)
  const isFile = node.type === NODE_TYPES.material || node.type === NODE_TYPES.document
  // The node's text travels in input, and prompt stays empty. Status follows from content:
  // materials and documents are done, a generation node is done once it has an asset, and text and
  // table nodes stay idle.
  return withoutAbsent<ExecutionNode>({
    id: node.id,
    kind: node.data.kind,
    agentId: ROLE_OF_KIND[node.data.kind],
    skillId: null,
    modelMode: 'preset',
    modelId: '',
    customModelProvider: '',
    customModelName: '',
    customModelEndpoint: '',
    nodeView: 'content',
    contentRole: isFile ? 'source' : 'generator',
    title: executionNodeTitle(node),
    status: asset || node.type === NODE_TYPES.document ? 'done' : 'idle',
    x: Math.round(node.position.x),
    y: Math.round(node.position.y),
    prompt: '',
    input: executionNodeInputText(node),
    output: executionNodeOutputText(node, asset),
    note: '',
    assets: asset ? [asset] : undefined,
    referenceAnnotationAssetId: annotation.assetId,
    referenceName: annotation.name,
    referenceNote: annotation.note,
    artifactVersions: isGenerationNode(node) ? node.data.artifactVersions : undefined,
    sourcePath: (isFile && node.data.filePath) || undefined,
  })
}

/** A link from a group counts once for each member; links into groups are left out. */
function executionEdges({ edges, groups = [] }: CanvasGraph, nodeIds: ReadonlySet<string>): ExecutionEdge[] {
  // Groups are expanded one level deep: a member that is itself a group is not opened again.
  const membersOfGroup = new Map(groups.map((group) => [group.id, group.nodeIds]))
  const edgeByEnds = new Map<string, ExecutionEdge>()
  for (const { id, source, target } of edges) {
    if (!source || source === target || !nodeIds.has(target)) continue
    const members = membersOfGroup.get(source)
    // An empty group falls back to its own id, which the node check below then drops unless a node
    // has that id.
    for (const from of members?.length ? members : [source]) {
      // The separator keeps pairs apart: "a" with "bc" and "ab" with "c" would otherwise share one
      // key.
      const ends = `${from}\0${target}`
      // The first link between two ends wins, so a direct link and a later one through a group
      // yield one edge.
      if (from === target || !nodeIds.has(from) || edgeByEnds.has(ends)) continue
      // Expanded links need ids of their own. Link e from group g with members a and b into b
      // gives only "e:a", because b to b was skipped.
      edgeByEnds.set(ends, { id: from === source ? id : `${id}:${from}`, from, to: target })
    }
  }
  return [...edgeByEnds.values()]
}

/** A table tells the node that is run only the rows that are linked into it. */
function toSourceOf(runNode: ExecutionNode, { edges }: CanvasGraph) {
  const links = edges.filter(({ target }) => target === runNode.id)
  return (node: CanvasDraftNode): ExecutionNode => {
    const source = toExecutionNode(node)
    if (node.type !== NODE_TYPES.table) return source
    // Input and output are both replaced, so the full table does not reach the run through either
    // one.
    const text = linkedTableText(links, node.id, node.data)
    return { ...source, input: text, output: text }
  }
}

export function buildExecutionGraph(runNode: ExecutionNode, graph: CanvasGraph): ExecutionGraph {
  // The canvas copy of the run node is removed, since the prepared one takes its place at the
  // front. Its id therefore occurs once, and edges into it survive even when the graph passed in
  // does not hold that node.
  const sources = graph.nodes.filter(({ id }) => id !== runNode.id).map(toSourceOf(runNode, graph))
  const allNodes = [runNode, ...sources]
  return { allNodes, allEdges: executionEdges(graph, new Set(allNodes.map(({ id }) => id))) }
}

/** The links into one node with their sources: all that its run reads, however large the canvas. */
export function graphIntoNode(nodeId: string, { nodes, edges, groups = [] }: CanvasGraph): CanvasGraph {
  const links = edges.filter(({ target }) => target === nodeId)
  if (links.length === 0) return { nodes: [], edges: [] }
  const sourceIds = new Set(links.map(({ source }) => source))
  // Groups are picked before their members join the set, which keeps the expansion at one level,
  // as in executionEdges.
  const sourceGroups = groups.filter(({ id }) => sourceIds.has(id))
  for (const memberId of sourceGroups.flatMap((group) => group.nodeIds)) sourceIds.add(memberId)
  // The groups must go along with the links; without them a link from a group could not be spread
  // over its members later.
  return { nodes: nodes.filter(({ id }) => sourceIds.has(id)), edges: links, groups: sourceGroups }
}
