/*
 * Gathers what a canvas can offer in a fixed order of precedence: run artifacts, placed nodes,
 * current results with their versions, remembered media and finally project files. The first item
 * under a key stays, and paths already listed hold back later materials, media and project files,
 * so the order of the passes decides which item describes a file. After that, items are linked to
 * a node that still shows their file and sorted by time. The maps that track this live for one
 * call only.
 */
import { withoutAbsent } from '#shared/kit/values.ts'
import { NODE_TYPES } from '../constants.ts'
import { normalizeArtifactRuns } from '../draft/artifact-runs.ts'
import { normalizeArtifactVersions } from '../draft/artifact-versions.ts'
import { indexDraftNodes, type DraftNodesById } from '../draft/draft-groups.ts'
import { pathKey } from '../draft/media-paths.ts'
import { isGenerationNode } from '../nodes/node-types.ts'
import type { CanvasDraft, CanvasDraftEdge, CanvasDraftNode, DraftNodeOf, MediaResource } from '../types.ts'
import {
  buildCurrentResultResourceItem,
  buildRunArtifactResourceItem,
  buildVersionResourceItem,
  generatedItemKey,
} from './generated-items.ts'
import { normalizeMediaResources } from './media-resources.ts'
import {
  buildCanvasDocumentResourceItem,
  buildCanvasMaterialResourceItem,
  buildCanvasTextResourceItem,
  buildMediaResourceItem,
  buildProjectFileResourceItem,
  createTableResourceItem,
} from './placed-items.ts'
import { createReferenceItem, referenceKindOfNode, type ReferenceItem } from './reference-items.ts'
import type { CanvasResourceItem, ProjectResourceRecord } from './resource-item.ts'

export interface ResourceListSource
  extends Pick<CanvasDraft, 'nodes'>, Partial<Pick<CanvasDraft, 'artifactRuns' | 'edges' | 'mediaResources'>> {
  readonly projectResources?: readonly ProjectResourceRecord[]
}

/** Everything a canvas can offer as a resource, each thing once, newest first. */
export function buildCanvasResourceList(source: ResourceListSource): CanvasResourceItem[] {
  const { nodes, edges = [], projectResources = [] } = source
  const nodesById = indexDraftNodes(nodes)
  const references = referencesByTarget(edges, nodesById)
  const resources = normalizeMediaResources(source.mediaResources)
  // Lets a material find the remembered record of its file, and with it the time, prompt and
  // model.
  const resourcesByPath = new Map(resources.map((resource) => [pathKey(resource.asset.path), resource]))
  const kept = new Map<string, CanvasResourceItem>()
  const keptPaths = new Set<string>()
  const keep = (item: CanvasResourceItem | undefined) => {
    if (!item) return
    // Generated items share a key of their own kind across runs, results and versions; the others
    // are told apart by their id.
    const key = item.resourceSource === 'generated' ? generatedItemKey(item) : item.id
    if (!kept.has(key)) kept.set(key, item)
    // Paths are noted even when the item itself lost to an earlier one, so its files still count
    // as listed.
    for (const { path } of item.assets) keptPaths.add(pathKey(path))
  }

  for (const run of normalizeArtifactRuns(source.artifactRuns)) {
    for (const artifact of run.artifacts) {
      const nodeId = artifact.sourcePrimaryNodeId ?? ''
      keep(buildRunArtifactResourceItem(run, artifact, nodesById.get(nodeId), references.get(nodeId)))
    }
  }
  // Runs must be done by now: a material is left out if a run artifact has already listed its
  // file.
  for (const node of nodes) {
    keep(node.type === NODE_TYPES.material ? materialItem(node, resourcesByPath, keptPaths) : writtenItem(node))
  }
  for (const node of nodes.filter(isGenerationNode)) {
    keep(buildCurrentResultResourceItem(node, references.get(node.id)))
    for (const version of normalizeArtifactVersions(node.data.artifactVersions)) {
      keep(buildVersionResourceItem(node, version, references.get(node.id)))
    }
  }

  const items = [...kept.values()]
  appendMediaResourceItems(items, resources, nodesById)
  // Comes after the remembered media, whose paths now count as covered too, so a project file
  // yields to any other item for the same file.
  appendUncovered(items, projectResources.map(buildProjectFileResourceItem))
  // The array is new at each step, so sorting in place touches nothing shared. The sort is stable:
  // items of the same time, such as those with the unknown time 0, keep the order of the passes.
  return relinkResourceItemSources(items, nodes, nodesById)
    .map(withoutAbsent)
    .sort((a, b) => b.completedAt - a.completedAt)
}

function referencesByTarget(edges: readonly CanvasDraftEdge[], nodesById: DraftNodesById) {
  const references = new Map<string, ReferenceItem[]>()
  for (const { source, target } of edges) {
    const node = nodesById.get(source)
    // An edge may start at something other than a known node, such as a group; it adds no
    // reference. The others keep the order of the edges.
    if (!node) continue
    references.set(target, [...(references.get(target) ?? []), createReferenceItem(node, referenceKindOfNode(node))])
  }
  return references
}

/**
 * Generation nodes give undefined here, since their results are listed in a pass of their own.
 */
function writtenItem(node: CanvasDraftNode): CanvasResourceItem | undefined {
  if (node.type === NODE_TYPES.document) return buildCanvasDocumentResourceItem(node)
  if (node.type === NODE_TYPES.text) return buildCanvasTextResourceItem(node)
  return node.type === NODE_TYPES.table ? createTableResourceItem(node) : undefined
}

/** A file is listed once; a generated one that now stands as a material keeps its time, prompt and model. */
function materialItem(
  node: DraftNodeOf<'material'>,
  resourcesByPath: ReadonlyMap<string, MediaResource>,
  listedPaths: ReadonlySet<string>,
): CanvasResourceItem | undefined {
  const item = buildCanvasMaterialResourceItem(node)
  const key = pathKey(item?.sourcePath)
  if (!item || listedPaths.has(key)) return undefined
  const resource = resourcesByPath.get(key)
  // An imported file, or one without a record, stays a plain project item. For a generated one
  // with the time 1700, the item gets completedAt 1700 and is then keyed as a generated item.
  if (resource?.source !== 'generated') return item
  const { createdAt = 0, modelTitle, prompt } = resource
  return { ...item, completedAt: createdAt, modelTitle, prompt, resourceSource: 'generated' }
}

function appendUncovered(items: CanvasResourceItem[], candidates: readonly (CanvasResourceItem | undefined)[]): void {
  // Both the source path and all assets count, so an item with several files covers each of them.
  const paths = items.flatMap((item) => [item.sourcePath, ...item.assets.map(({ path }) => path)])
  const covered = new Set(paths.map(pathKey))
  for (const candidate of candidates) {
    const key = pathKey(candidate?.sourcePath)
    if (candidate && !covered.has(key)) items.push(candidate)
    // Added for skipped and listed candidates alike, so two candidates for the same file yield one
    // item.
    covered.add(key)
  }
}

/** Appends, in place, an item for every resource whose file is not listed yet. */
export function appendMediaResourceItems(
  items: CanvasResourceItem[],
  resources: readonly MediaResource[],
  nodeIds: Pick<ReadonlySet<string>, 'has'>,
): void {
  // Only `has` is needed of the node ids, so a Map keyed by id serves as well as a Set.
  const candidates = resources.map((resource) => buildMediaResourceItem(resource, !nodeIds.has(resource.sourceNodeId)))
  appendUncovered(items, candidates)
}

function shownPaths(node: CanvasDraftNode): (string | undefined)[] {
  if (node.type === NODE_TYPES.material) return [node.data.filePath]
  if (!isGenerationNode(node)) return []
  return [node.data.generatedAsset, ...(node.data.generatedAssets ?? [])].map((asset) => asset?.path)
}

/** An item whose node is gone points at the node that now shows its file, if there is one. */
export function relinkResourceItemSources(
  items: readonly CanvasResourceItem[],
  nodes: readonly CanvasDraftNode[],
  nodesById: DraftNodesById,
): CanvasResourceItem[] {
  // If several nodes show the same file, the last one in the list wins, as later Map entries
  // replace earlier ones.
  const nodesByPath = new Map(nodes.flatMap((node) => shownPaths(node).map((path) => [pathKey(path), node] as const)))
  // Nodes without a path all fall under the empty key. Without this line, an item that has no path
  // would be linked to one of them.
  nodesByPath.delete('')
  return items.map((item) => {
    // Items that never had a source node, such as project files, go on to the lookup as well and
    // can gain one.
    if (item.sourceNodeId !== undefined && nodesById.has(item.sourceNodeId)) return item
    const node = nodesByPath.get(pathKey(item.primaryAsset?.path ?? item.sourcePath))
    if (!node) return item
    // Set to undefined for a material, so that a kind left from the vanished node does not survive
    // the spread.
    const sourceNodeKind = isGenerationNode(node) ? node.data.kind : undefined
    return { ...item, sourceNodeId: node.id, sourceNodeKind, sourceNodeMissing: false }
  })
}
