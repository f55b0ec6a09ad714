/*
 * Places derived nodes beside their source and commits them to the scene in one transaction.
 * Placement builds a temporary scene to learn the frames, then moves each node right until it
 * clears what is there. The commit expects nodes that already have positions, checks them against
 * the current draft and snapshot, and dispatches one delta. Only after that succeeds does it put
 * the new run list into the draft envelope and sync the draft.
 */
import { codedError } from '#shared/kit/errors.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { normalizeCanvasDraft } from '../draft/canvas-draft.ts'
import { bottomOf, rightOf } from '../layout/frames.ts'
import { visibleNodeFrame } from '../layout/node-frames.ts'
import { sceneFromDraft } from '../scene/adapter/from-draft.ts'
import { createDeltaCommand } from '../scene/commands.ts'
import type { SceneSnapshot, SceneStore } from '../scene/types.ts'
import type { ArtifactRun, CanvasDraft, CanvasDraftEdge, CanvasDraftNode, Frame } from '../types.ts'

// A result that lands in new nodes beside its source: where they go, and the one transaction that adds them.

/** The members of the scene session that an install uses. */
export interface DerivedArtifactSession {
  readonly sceneStore: Pick<SceneStore, 'getSnapshot' | 'dispatchImmediate'>
  readonly flushDraft: () => CanvasDraft
  readonly syncDraft: () => unknown
  readonly adoptDraftEnvelope: (draft: CanvasDraft) => unknown
  readonly nextTransactionId: (label: string) => string
}

export interface DerivedArtifactCommit {
  readonly sourceNodeId: string
  /**
   * Merged over the top level of the source's data. An empty patch keeps the source out of the
   * delta.
   */
  readonly sourcePatch: UnknownRecord
  /** Already placed. */
  readonly nodes: readonly CanvasDraftNode[]
  readonly edges: readonly CanvasDraftEdge[]
  /** The draft's whole new list. */
  readonly artifactRuns: readonly ArtifactRun[]
}

const HORIZONTAL_GAP = 80
const VERTICAL_MARGIN = 24

/**
 * Tests for overlap with the gaps added on each side. If a frame ends at x 100, a candidate in the
 * same row at 170 crowds it, while one at 180 does not, because an exact gap is enough.
 */
function crowds(occupied: Frame, candidate: Frame): boolean {
  return (
    candidate.x < rightOf(occupied) + HORIZONTAL_GAP &&
    occupied.x < rightOf(candidate) + HORIZONTAL_GAP &&
    candidate.y < bottomOf(occupied) + VERTICAL_MARGIN &&
    occupied.y < bottomOf(candidate) + VERTICAL_MARGIN
  )
}

/**
 * Each pass tests the same candidate against all frames and takes the furthest push. A push can
 * run into a frame that was clear before, so passes repeat until x stands still. This ends because
 * x only grows and a frame once cleared on its right cannot crowd again.
 */
function pushedClear(frame: Frame, occupied: readonly Frame[]): Frame {
  let candidate = frame
  for (;;) {
    let x = candidate.x
    for (const other of occupied) if (crowds(other, candidate)) x = Math.max(x, rightOf(other) + HORIZONTAL_GAP)
    if (x === candidate.x) return candidate
    candidate = { ...candidate, x }
  }
}

/** Puts new nodes in one row to the right of their source, past everything in the way. */
export function placeDerivedNodes<Node extends CanvasDraftNode>(
  draft: CanvasDraft,
  sourceNodeId: string,
  nodes: readonly Node[],
  edges: readonly CanvasDraftEdge[],
): Node[] {
  // The new nodes and edges join a temporary scene so that their visible frames can be measured;
  // the draft itself is not changed.
  const scene = sceneFromDraft({ ...draft, nodes: [...draft.nodes, ...nodes], edges: [...draft.edges, ...edges] })
  const source = scene.nodesById.get(sourceNodeId)
  if (!source) throw codedError('CANVAS_DERIVED_LAYOUT_SOURCE_MISSING')
  // Group frames count as obstacles, including that of a group around the source. If the source
  // ends at 400 and its group at 432, the first node starts at 480 but is pushed to 512. The new
  // nodes are not listed, as the cursor keeps them apart.
  const occupied = [
    ...draft.nodes.flatMap(({ id }) => scene.nodesById.get(id) ?? []).map((node) => visibleNodeFrame(node)),
    ...Array.from(scene.groupsById.values(), (group) => group.frame),
  ]
  const sourceFrame = visibleNodeFrame(source)
  const { y } = sourceFrame
  let cursor = rightOf(sourceFrame) + HORIZONTAL_GAP
  return nodes.map((node) => {
    const derived = scene.nodesById.get(node.id)
    if (!derived) throw codedError('CANVAS_DERIVED_LAYOUT_OUTPUT_MISSING')
    const frame = pushedClear({ ...visibleNodeFrame(derived), x: cursor, y }, occupied)
    // Rounding up gives whole coordinates without eating into the gap on the left.
    const x = Math.ceil(frame.x)
    cursor = x + frame.width + HORIZONTAL_GAP
    return { ...node, position: { x, y } }
  })
}

function isAdmissible(draft: CanvasDraft, scene: SceneSnapshot, commit: DerivedArtifactCommit): boolean {
  const { sourceNodeId, nodes, edges } = commit
  const source = draft.nodes.find(({ id }) => id === sourceNodeId)
  const isInLockedGroup = draft.groups.some((group) => group.locked && group.nodeIds.includes(sourceNodeId))
  if (!source || source.data.locked || isInLockedGroup || nodes.length === 0) return false
  const nodeIds = new Set(nodes.map(({ id }) => id))
  // Comparing set sizes with list lengths finds repeated ids within the commit, and the scene
  // lookups find ids already in use. Edges may start at the source or at a new node but must end
  // at a new one, so no existing node gains an input.
  return (
    nodeIds.size === nodes.length &&
    new Set(edges.map(({ id }) => id)).size === edges.length &&
    !nodes.some(({ id }) => scene.nodesById.has(id)) &&
    !edges.some(({ id }) => scene.edgesById.has(id)) &&
    edges.every((edge) => (edge.source === sourceNodeId || nodeIds.has(edge.source)) && nodeIds.has(edge.target))
  )
}

/**
 * One missing record voids the whole lookup, so the caller refuses the commit instead of adding
 * part of it.
 */
function recordsById<Item>(ids: readonly string[], all: { get: (id: string) => Item | undefined }) {
  const records = new Map<string, Item>()
  for (const id of ids) {
    const record = all.get(id)
    if (!record) return undefined
    records.set(id, record)
  }
  return records
}

/** False, with nothing changed, when the commit is refused or the user is in the middle of a gesture. */
export function commitDerivedArtifactNodes(session: DerivedArtifactSession, commit: DerivedArtifactCommit): boolean {
  const { sourceNodeId, sourcePatch, nodes, edges } = commit
  const draft = session.flushDraft()
  // This snapshot serves both the id checks and the base revision of the transaction, so the
  // dispatch refers to the same state that was checked.
  const snapshot = session.sceneStore.getSnapshot()
  if (!isAdmissible(draft, snapshot, commit)) return false

  const patched = draft.nodes.map((node) =>
    node.id === sourceNodeId ? { ...node, data: { ...node.data, ...sourcePatch } } : node,
  )
  const grown = { ...draft, nodes: [...patched, ...nodes], edges: [...draft.edges, ...edges] }
  // The whole grown draft is normalised and turned into a scene, but only the records named below
  // go into the delta. Differences that this makes to other nodes therefore stay out.
  const scene = sceneFromDraft(normalizeCanvasDraft(grown, draft.viewport))
  const nodeIds = [...(Object.keys(sourcePatch).length ? [sourceNodeId] : []), ...nodes.map(({ id }) => id)]
  const edgeIds = edges.map(({ id }) => id)
  const nodeUpserts = recordsById(nodeIds, scene.nodesById)
  const edgeUpserts = recordsById(edgeIds, scene.edgesById)
  if (!nodeUpserts || !edgeUpserts) return false

  const transactionId = session.nextTransactionId('derived-artifact')
  const command = createDeltaCommand({
    id: `${transactionId}:command`,
    family: 'scene',
    persistence: 'persistent-system',
    changedIds: [...nodeIds, ...edgeIds],
    geometryChanged: true,
    contentChanged: true,
    delta: { nodeUpserts, edgeUpserts },
  })
  const outcome = session.sceneStore.dispatchImmediate({
    transactionId,
    baseRevision: snapshot.sceneRevision,
    source: 'system',
    commands: [command],
  })
  if (outcome.status !== 'committed') return false
  // The draft is flushed again because the one read at the start predates the commit. The run list
  // is no part of the delta, so it is set here, and a refused dispatch leaves it as it was.
  session.adoptDraftEnvelope({ ...session.flushDraft(), artifactRuns: commit.artifactRuns })
  session.syncDraft()
  return true
}
