/*
 * Builds valid drafts, either from stored data or from the state of an open editor. Stored data
 * goes through one generator that reads nodes, then groups, then edges, because the later parts
 * are checked against the ids of the earlier ones; its callers differ in what they do with a
 * refused node and in whether they pause. An editor's state is normalized against the previous
 * draft, which supplies what the editor lacks and decides whether the time of change moves on.
 */
import { codedError, errorMessage } from '#shared/kit/errors.ts'
import type { Slices } from '#shared/kit/slices.ts'
import { asList, asRecord, asText, finiteOr, withoutAbsent } from '#shared/kit/values.ts'
import { normalizeAssistantActionLog } from '../assistant/action-log.ts'
import { normalizeTaskLedger } from '../assistant/task-ledger.ts'
import { DEFAULT_DRAFT_VIEWPORT } from '../constants.ts'
import { mergeMediaResources, normalizeMediaResources } from '../resources/media-resources.ts'
import type {
  ActiveEditor,
  CanvasDraft,
  CanvasDraftEdge,
  CanvasDraftGroup,
  CanvasDraftNode,
  DraftViewport,
} from '../types.ts'
import { normalizeArtifactRuns } from './artifact-runs.ts'
import { indexDraftNodes, normalizeDraftGroups, restoreDraftGroup, type DraftNodesById } from './draft-groups.ts'
import { normalizeDraftEdge, normalizeDraftNode } from './draft-nodes.ts'
import { filled, nonZero, positive } from './fields.ts'

export interface EditorState {
  readonly nodes: readonly CanvasDraftNode[]
  readonly edges: readonly CanvasDraftEdge[]
  readonly groups?: readonly CanvasDraftGroup[]
  readonly viewport: DraftViewport
  readonly activeEditor?: ActiveEditor | null
  /**
   * Left unknown, like the two below, because composeCanvasDraft normalizes them itself.
   */
  readonly artifactRuns?: unknown
  readonly assistantActionLog?: unknown
  readonly assistantTaskLedger?: unknown
}

/** A stored node of a known kind that could not be read. */
export interface RefusedNode {
  /** Its place in the stored list. */
  readonly index: number
  readonly nodeId: string
  readonly type: string
  /** For diagnostics, never for the user. */
  readonly reason: string
}

export interface StoredDraftReading {
  readonly draft: CanvasDraft
  readonly refusedNodes: readonly RefusedNode[]
}

/** Throws when a node of a known kind is refused, so that no caller drops one without knowing. */
export function normalizeCanvasDraft(stored: unknown, fallbackViewport?: DraftViewport): CanvasDraft {
  // The listener is called from inside a catch block, so the error it throws leaves the generator
  // and ends the reading at the first refusal.
  return readDraft(stored, fallbackViewport, (_, error) => {
    throw error
  })
}

/**
 * Reads a draft without the nodes that are refused and names them. They are gone at the next save: a caller that
 * saves must keep the file's bytes first.
 */
export function readStoredCanvasDraft(stored: unknown, fallbackViewport?: DraftViewport): StoredDraftReading {
  const refusedNodes: RefusedNode[] = []
  // This listener only collects, so the reading goes on with the next node.
  const draft = readDraft(stored, fallbackViewport, (refused) => refusedNodes.push(refused))
  return { draft, refusedNodes }
}

/** The same for a page, which a large draft would hold. `stored` must not change meanwhile. */
export async function readStoredCanvasDraftInSlices(stored: unknown, slices: Slices): Promise<StoredDraftReading> {
  const refusedNodes: RefusedNode[] = []
  // The generator still reads from `stored` after each pause, so a change in between would mix two
  // states in one draft.
  const reading = readInSteps(stored, undefined, (refused) => refusedNodes.push(refused))
  for (;;) {
    const step = reading.next()
    if (step.done) return { draft: step.value, refusedNodes }
    // Pauses only between steps, when the current slice is used up; a single node is never split.
    if (slices.isOver()) await slices.next()
  }
}

export function describeRefusedNodes(count: number): string {
  return `有 ${count} 个节点的数据无法读取，画布已在不含这些节点的情况下打开，原文件已保留在备份旁。`
}

type RefusalListener = (refused: RefusedNode, error: unknown) => void

/**
 * Runs the same generator to its end without a pause, so that both ways of reading share every
 * rule.
 */
function readDraft(value: unknown, fallbackViewport: DraftViewport | undefined, refuse: RefusalListener): CanvasDraft {
  const reading = readInSteps(value, fallbackViewport, refuse)
  for (;;) {
    const step = reading.next()
    if (step.done) return step.value
  }
}

/** Each step reads one node or link. */
function* readInSteps(
  value: unknown,
  fallbackViewport: DraftViewport | undefined,
  refuse: RefusalListener,
): Generator<void, CanvasDraft> {
  const stored = asRecord(value)
  const nodesById = yield* readNodes(stored.nodes, refuse)
  const nodes = [...nodesById.values()]
  // A group that cannot be restored is left out without a report; only nodes are reported as
  // refused.
  const groups = asList(stored.groups).flatMap((group, position) => restoreDraftGroup(group, position, nodesById) ?? [])
  const edges: CanvasDraftEdge[] = []
  for (const entry of asList(stored.edges)) {
    const edge = normalizeDraftEdge(entry)
    if (edge) edges.push(edge)
    yield
  }
  // The rest is done in one last step without a pause. Dangling edges are filtered here, against
  // the nodes and groups that were kept.
  return withoutAbsent<CanvasDraft>({
    activeEditor: normalizeActiveEditor(stored.activeEditor, nodesById),
    artifactRuns: normalizeArtifactRuns(stored.artifactRuns),
    mediaResources: filled(mergeMediaResources(nodes, stored.mediaResources)),
    assistantActionLog: normalizeAssistantActionLog(stored.assistantActionLog),
    assistantTaskLedger: normalizeTaskLedger(stored.assistantTaskLedger),
    edges: connectedEdges(edges, nodesById, groups),
    groups,
    nodes,
    updatedAt: nonZero(stored.updatedAt),
    version: 1,
    viewport: normalizeDraftViewport(stored.viewport, fallbackViewport),
  })
}

function* readNodes(stored: unknown, refuse: RefusalListener): Generator<void, DraftNodesById> {
  // A Map keeps the order of insertion, so the nodes stay in the order of the file.
  const nodesById = new Map<string, CanvasDraftNode>()
  for (const [index, entry] of asList(stored).entries()) {
    // Stands before the reading so that skipped and refused entries count as steps too.
    yield
    try {
      const node = normalizeDraftNode(entry)
      // An entry that yields no node is dropped silently; only what throws is reported.
      if (!node) continue
      // The first node with an id keeps it. With ids `a`, `b`, `a` the third is refused at index
      // 2, and edges that name `a` belong to the first.
      if (node.id.trim() === '' || nodesById.has(node.id)) throw codedError('CANVAS_NODE_ID_INVALID')
      nodesById.set(node.id, node)
    } catch (error) {
      // Taken from the raw entry, since a refused node has no normalized form.
      const { id, type } = asRecord(entry)
      refuse({ index, nodeId: asText(id), type: asText(type), reason: errorMessage(error) }, error)
    }
  }
  return nodesById
}

function connectedEdges(
  edges: readonly CanvasDraftEdge[],
  nodesById: DraftNodesById,
  groups: readonly CanvasDraftGroup[],
): CanvasDraftEdge[] {
  const groupIds = new Set(groups.map((group) => group.id))
  // A group can be the source of an edge, but only a node can be its target.
  return edges.filter(({ source, target }) => (nodesById.has(source) || groupIds.has(source)) && nodesById.has(target))
}

function normalizeActiveEditor(value: unknown, nodesById: DraftNodesById): ActiveEditor | null {
  const { kind, nodeId } = asRecord(value)
  // An editor whose node is gone is closed.
  return typeof nodeId === 'string' && nodesById.has(nodeId) ? { kind: asText(kind), nodeId } : null
}

export function normalizeDraftViewport(
  value: unknown,
  fallback: DraftViewport = DEFAULT_DRAFT_VIEWPORT,
): DraftViewport {
  const { x, y, scale } = asRecord(value)
  // Each value falls back by itself: `{ x: 5, scale: 0 }` keeps x at 5 and takes y and scale from
  // the fallback. A scale must be above zero, while x and y may be any finite number.
  return {
    x: finiteOr(x, finiteOr(fallback.x, 0)),
    y: finiteOr(y, finiteOr(fallback.y, 0)),
    scale: positive(scale) ?? positive(fallback.scale) ?? 1,
  }
}

export function rebuildCanvasDraft(state: EditorState & { readonly previousDraft?: CanvasDraft | null }): CanvasDraft {
  const previous = state.previousDraft
  // A refused node throws out of the rebuild here; there is no listener on this path.
  const nodes = state.nodes.flatMap((node) => normalizeDraftNode(node) ?? [])
  const nodesById = indexDraftNodes(nodes)
  // Groups are checked against the editor's own nodes, limited to those whose id came through
  // normalization.
  const keptEditorNodes = state.nodes.filter((node) => nodesById.has(node.id))
  const groups = normalizeDraftGroups(state.groups, keptEditorNodes)
  // The state is spread first so that the normalized parts replace its raw ones. A null ledger
  // means that the editor has none to offer, so the previous one stays; null cannot clear it.
  const draft = composeCanvasDraft({
    ...state,
    activeEditor: normalizeActiveEditor(state.activeEditor, nodesById),
    assistantTaskLedger: state.assistantTaskLedger ?? previous?.assistantTaskLedger,
    edges: connectedEdges(
      state.edges.flatMap((edge) => normalizeDraftEdge(edge) ?? []),
      nodesById,
      groups,
    ),
    groups,
    mediaResources: previous?.mediaResources,
    nodes,
  })
  // Compared as JSON text, so the order of keys and of nodes counts. A draft that only scrolled
  // keeps its old time, and one without a time stays without it.
  const isUnchanged = previous && contentText(previous) === contentText(draft)
  return withoutAbsent({ ...draft, updatedAt: isUnchanged ? previous.updatedAt : Date.now() })
}

/** Looking around, selecting and opening an editor are no changes of content. */
function contentText({ nodes, edges, groups, artifactRuns, assistantActionLog, assistantTaskLedger }: CanvasDraft) {
  // Undefined values are left out of JSON, so a selected and an unselected node give the same
  // text.
  const unselected = [...nodes, ...edges].map((item) => ({ ...item, selected: undefined }))
  return JSON.stringify([unselected, groups, artifactRuns, assistantActionLog, assistantTaskLedger])
}

/** Wraps an editor's state without checking its nodes and edges. */
export function composeCanvasDraft(state: EditorState & { readonly mediaResources?: unknown }): CanvasDraft {
  // Sets no updatedAt; rebuildCanvasDraft adds it after comparing. Nodes, edges and groups are
  // passed on as they are, so the caller must have checked them.
  return withoutAbsent<CanvasDraft>({
    activeEditor: state.activeEditor ?? null,
    artifactRuns: normalizeArtifactRuns(state.artifactRuns),
    mediaResources: filled(normalizeMediaResources(state.mediaResources)),
    assistantActionLog: normalizeAssistantActionLog(state.assistantActionLog),
    assistantTaskLedger: normalizeTaskLedger(state.assistantTaskLedger),
    edges: state.edges,
    groups: state.groups ?? [],
    nodes: state.nodes,
    version: 1,
    viewport: normalizeDraftViewport(state.viewport),
  })
}
