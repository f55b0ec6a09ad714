/*
 * Copies the selected nodes and the links among them, and inserts them again under new ids.
 * Capturing cleans the data but keeps the original ids; pasting then gives each node a free id,
 * moves it, and rewrites links and mentions to match. The held record is replaced by a copy and
 * not used up by a paste. Duplicating takes the same path with a record of its own, so it leaves
 * the held one as it was.
 */
import { buildLinkEdge } from '#shared/canvas/connections/reference-graph.ts'
import { NODE_GAP, NODE_TYPES } from '#shared/canvas/constants.ts'
import { unionFrames } from '#shared/canvas/layout/frames.ts'
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import { isGenerationNode } from '#shared/canvas/nodes/node-types.ts'
import { canonicalPortId } from '#shared/canvas/scene/definitions/edge-endpoint.ts'
import { clonePlain } from '#shared/canvas/scene/freeze.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { CanvasDraft, CanvasDraftNode, NodeData, Point, RunFields } from '#shared/canvas/types.ts'
import { fieldList } from '#shared/kit/field-list.ts'
import { withoutAbsent } from '#shared/kit/values.ts'

export type ClipboardRecord = Pick<CanvasDraft, 'nodes' | 'edges'>
type IdMap = ReadonlyMap<string, string>

/** A copy starts idle: it keeps its results, but nothing of a run. */
const RUN_FIELDS = [
  ...fieldList<keyof RunFields>()([
    'runAsyncTaskId',
    'runExecutionKey',
    'runExecutionRequestId',
    'runInputSignature',
    // A copy that seems to be run by the assistant could never be run by anybody.
    'runOwner',
    'runPlanDigest',
    'runProgress',
    'runRequestedAt',
    'runResultPolicy',
    'runStage',
    'runStartedAt',
    'runStatus',
  ]),
  'pendingGeneratedArtifact',
  'runMessage',
  'runOutcomeCode',
]

/** Mentions of copied nodes point at their copies; any other mention is left as it is. */
export function sanitizeCopiedNodeData(node: CanvasDraftNode, newIds: IdMap): NodeData {
  // Other nodes are cloned whole, since run fields and mentions are handled for generation nodes
  // only.
  if (!isGenerationNode(node)) return clonePlain(node.data)
  const { referenceMentionHints: hints, referencePromptSeededText: seeds, ...data } = clonePlain(node.data)
  const renamed = (id: string) => newIds.get(id) ?? id
  // The undefined run fields come after the data in order to override it, and withoutAbsent then
  // removes their keys. The two maps are renamed differently: hints hold the node id as the value,
  // seeds as the key.
  return withoutAbsent({
    ...data,
    ...Object.fromEntries(RUN_FIELDS.map((field) => [field, undefined])),
    ...(node.type === NODE_TYPES.audio && { authorizedVoiceClone: false }),
    referenceMentionHints:
      hints && Object.fromEntries(Object.entries(hints).map(([label, id]) => [label, renamed(id)])),
    referencePromptSeededText:
      seeds && Object.fromEntries(Object.entries(seeds).map(([id, text]) => [renamed(id), text])),
  })
}

/**
 * The data is set last, so no change passed in can bypass the cleaning.
 */
const copyOf = (node: CanvasDraftNode, newIds: IdMap, changes: Partial<CanvasDraftNode>) =>
  withoutAbsent({ ...node, ...changes, data: sanitizeCopiedNodeData(node, newIds) }) as CanvasDraftNode

export function captureSelectionForClipboard(
  draft: ClipboardRecord,
  selectedIds: ReadonlySet<string>,
): ClipboardRecord | null {
  // The empty map leaves mentions at their original ids. They can be renamed only at paste time,
  // when the new ids are known, and differently for each paste.
  const nodes = draft.nodes
    .filter(({ id }) => selectedIds.has(id))
    .map((node) => copyOf(node, new Map(), { selected: undefined }))
  const copiedIds = new Set(nodes.map(({ id }) => id))
  // A link is kept only if both of its ends are copied, so a paste does not connect to nodes
  // outside the selection.
  const edges = draft.edges
    .filter(({ source, target }) => copiedIds.has(source) && copiedIds.has(target))
    .map(({ selected: _selected, ...edge }) => edge)
  return nodes.length > 0 ? Object.freeze({ nodes, edges }) : null
}

/**
 * An empty list gives Infinity for both coordinates, so callers need at least one node before they
 * use the result.
 */
const topLeftOf = (nodes: readonly CanvasDraftNode[]): Point =>
  nodes.reduce(({ x, y }, { position }) => ({ x: Math.min(x, position.x), y: Math.min(y, position.y) }), {
    x: Infinity,
    y: Infinity,
  })

export interface PasteRequest {
  readonly createdAt: number
  readonly existingDraft: ClipboardRecord
  readonly snapshot: ClipboardRecord
  readonly targetPosition: Point
}

export function buildPastedGraph({
  createdAt,
  existingDraft,
  snapshot,
  targetPosition,
}: PasteRequest): ClipboardRecord {
  // Nodes and edges share one set of taken ids, so a new node id cannot equal the id of an
  // existing edge either.
  const takenIds = new Set([...existingDraft.nodes, ...existingDraft.edges].map(({ id }) => id))
  function freeId(wanted: string): string {
    let id = wanted
    // If v3-copy-5-0 exists, the next paste with the same time gets v3-copy-5-0-2, then
    // v3-copy-5-0-3. Within one paste the index already keeps the ids apart.
    for (let attempt = 2; takenIds.has(id); attempt += 1) id = `${wanted}-${attempt}`
    return id
  }
  const newIds = new Map(snapshot.nodes.map(({ id }, index) => [id, freeId(`v3-copy-${createdAt}-${index}`)]))
  const corner = topLeftOf(snapshot.nodes)
  const nodes = snapshot.nodes.map((node) => {
    // The top left corner of the whole group lands on the target, and the distances between nodes
    // stay the same. With the corner at (100, 0) and the target at (0, 2000), a node at (700, 0)
    // goes to (600, 2000).
    const position = {
      x: node.position.x - corner.x + targetPosition.x,
      y: node.position.y - corner.y + targetPosition.y,
    }
    return copyOf(node, newIds, { id: newIds.get(node.id), position, selected: true })
  })
  const edges = snapshot.edges.flatMap((edge) => {
    const [source, target] = [newIds.get(edge.source), newIds.get(edge.target)]
    if (!source || !target) return []
    const [sourceHandle, targetHandle] = [
      canonicalPortId('source', edge.sourceHandle),
      canonicalPortId('target', edge.targetHandle),
    ]
    const link = buildLinkEdge({ source, sourceHandle, target, targetHandle })
    // The link is built anew from its ends and ports, so its id is known only here. A second edge
    // that comes to the same id is dropped.
    if (takenIds.has(link.id)) return []
    takenIds.add(link.id)
    return { ...link, selected: true }
  })
  return Object.freeze({ nodes, edges })
}

export interface ClipboardNeeds {
  readonly session: Pick<CanvasSceneSession, 'sceneStore' | 'insertDraftGraph'>
  readonly flushDraft: () => CanvasDraft
  readonly now?: () => number
  readonly onPaste?: (pasted: ClipboardRecord) => void
}

/** Lives in the page's memory, for one canvas; the system's clipboard is not touched. */
export interface WorkspaceClipboard {
  readonly copySelection: () => boolean
  readonly pasteAt: (point: Point) => boolean
  readonly duplicateSelectionBelow: () => boolean
  readonly hasClipboard: () => boolean
}

export function createWorkspaceClipboard({
  session,
  flushDraft,
  now = Date.now,
  onPaste,
}: ClipboardNeeds): WorkspaceClipboard {
  // The method is called detached from its store, so it must not depend on this.
  const scene = session.sceneStore.getSnapshot
  // The scene's selection decides what is copied, not the selected flags on the draft's nodes.
  const capture = () => captureSelectionForClipboard(flushDraft(), scene().selection.nodeIds)
  let held: ClipboardRecord | null = null

  function paste(snapshot: ClipboardRecord, targetPosition: Point): boolean {
    // One check covers both coordinates: NaN or an infinity in either makes the sum non-finite.
    if (!Number.isFinite(targetPosition.x + targetPosition.y)) return false
    // The draft is flushed again for each paste, so that ids from earlier pastes count as taken.
    const pasted = buildPastedGraph({ createdAt: now(), existingDraft: flushDraft(), snapshot, targetPosition })
    if (!session.insertDraftGraph(pasted.nodes, pasted.edges)) return false
    onPaste?.(pasted)
    return true
  }

  return Object.freeze<WorkspaceClipboard>({
    copySelection() {
      const record = capture()
      // Copying with nothing selected returns false and keeps what was held before.
      held = record ?? held
      return record !== null
    },
    pasteAt: (point) => held !== null && paste(held, point),
    duplicateSelectionBelow() {
      const record = capture()
      const { nodesById, selection } = scene()
      const selected = [...selection.nodeIds].flatMap((id) => nodesById.get(id) ?? [])
      const bounds = unionFrames(selected.map((node) => visibleNodeFrame(node)))
      // It is all or nothing: if the draft lacks any of the selected nodes, nothing is duplicated.
      // A null record fails the same comparison.
      if (!bounds || record?.nodes.length !== selection.nodeIds.size) return false
      const { x, y } = topLeftOf(record.nodes)
      // The copy keeps its x and starts one gap below the selection's height: a node at y 50 that
      // is 270 high gets a copy at 320 + NODE_GAP.
      return paste(record, { x, y: y + bounds.height + NODE_GAP })
    },
    hasClipboard: () => held !== null,
  })
}
