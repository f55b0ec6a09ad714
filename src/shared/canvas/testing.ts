/*
 * Builds canvas fixtures with the canvas's own functions, so that nodes are normalised, edges are
 * built as links and group bounds come from their members. The pieces go into a draft, which
 * becomes either a scene snapshot or a live session with undo and redo. Where a builder takes
 * extra fields they are spread last, so a value from the test wins over a default or a computed
 * one.
 */
import { buildLinkEdge } from './connections/reference-graph.ts'
import { DEFAULT_DRAFT_VIEWPORT, NODE_TYPES } from './constants.ts'
import { computeDraftGroupBounds, indexDraftNodes } from './draft/draft-groups.ts'
import { normalizeDraftNode } from './draft/draft-nodes.ts'
import { sceneFromDraft } from './scene/adapter/from-draft.ts'
import { createCanvasSceneSession } from './scene/session/scene-session.ts'
import type { SceneSnapshot } from './scene/types.ts'
import { createBlankTableData } from './table/templates.ts'
import type {
  CanvasDraft,
  CanvasDraftEdge,
  CanvasDraftGroup,
  CanvasDraftNode,
  DraftNodeOf,
  MediaAsset,
  MediaKind,
  NodeDataByKind,
  NodeKind,
} from './types.ts'

// Fixtures for tests and benchmarks.

const STARTING_DATA: Partial<Record<NodeKind, (id: string) => object>> = {
  // Takes the id so that the file name and path differ from node to node. Kinds without an entry
  // here start from empty data and rely on normalisation.
  material: (id) => ({
    kind: 'image',
    fileName: `${id}.png`,
    filePath: `/media/${id}.png`,
    previewWidth: 480,
    previewHeight: 270,
  }),
  document: (id) => ({ fileName: `${id}.txt`, text: id }),
  // The blank table takes updatedAt from the clock, so a test that needs a fixed time has to give
  // one in its data.
  table: () => createBlankTableData(),
}

/** A normalised node of a kind. A material is an image file unless `data` says otherwise. */
export function testNode<Kind extends NodeKind>(
  kind: Kind,
  id: string,
  {
    x = 0,
    y = 0,
    data,
  }: { readonly x?: number; readonly y?: number; readonly data?: Partial<NodeDataByKind[Kind]> } = {},
): DraftNodeOf<Kind> {
  // The merge is shallow: a nested value in data replaces the starting one whole. For a kind
  // without starting data the call yields undefined, and spreading that adds nothing.
  const stored = { id, type: NODE_TYPES[kind], position: { x, y }, data: { ...STARTING_DATA[kind]?.(id), ...data } }
  return normalizeDraftNode(stored) as DraftNodeOf<Kind>
}

/**
 * Without a sourceHandle the choice is left to buildLinkEdge, since a stored edge has to name one.
 */
export const testEdge = (source: string, target: string, sourceHandle?: string): CanvasDraftEdge =>
  buildLinkEdge({ source, target, sourceHandle })

/** An unlocked, expanded group around the nodes. */
export function testGroup(
  id: string,
  members: readonly CanvasDraftNode[],
  fields: Partial<CanvasDraftGroup> = {},
): CanvasDraftGroup {
  const nodeIds = members.map((member) => member.id)
  // The assertion holds only if bounds can be computed for these members. This runs even when
  // fields brings its own bounds, which then replace the result.
  const bounds = computeDraftGroupBounds(indexDraftNodes(members), nodeIds)!
  return { bounds, category: 'uncategorized', collapsed: false, id, locked: false, nodeIds, title: id, ...fields }
}

export function testAsset(id: string, type: MediaKind = 'image', fields: Partial<MediaAsset> = {}): MediaAsset {
  // The path follows the type argument: an id of a with 'video' gives /media/a.mp4. A type given
  // through fields comes too late to change the extension.
  return { id, type, title: id, path: `/media/${id}.${{ image: 'png', video: 'mp4', audio: 'mp3' }[type]}`, ...fields }
}

/**
 * Fields replace whole top-level entries; a list given here is not joined to the default one.
 */
export function testDraft(fields: Partial<CanvasDraft> = {}): CanvasDraft {
  return {
    activeEditor: null,
    artifactRuns: [],
    assistantActionLog: [],
    assistantTaskLedger: null,
    edges: [],
    groups: [],
    nodes: [],
    version: 1,
    viewport: DEFAULT_DRAFT_VIEWPORT,
    ...fields,
  }
}

export const testScene = (fields?: Partial<CanvasDraft>): SceneSnapshot => sceneFromDraft(testDraft(fields))

/** A live session, the drafts that it reported, and undo and redo as the page does them. */
export function testSession(fields?: Partial<CanvasDraft>) {
  // The same array is returned to the test and grows as the session reports, so a test can read it
  // after each action.
  const reportedDrafts: CanvasDraft[] = []
  const session = createCanvasSceneSession({
    draft: testDraft(fields),
    onDraftChange: (draft) => reportedDrafts.push(draft),
  })
  // Returns a function for later use, so that undo and redo can be handed out ready to call.
  const step = (direction: 'undo' | 'redo') => () => {
    const result = session.sceneStore[direction]({ transactionId: session.nextTransactionId(direction) })
    // The draft is brought up to date only after a step commits; a step with another status leaves
    // it alone and is simply returned.
    if (result.status === 'committed') session.syncDraft()
    return result
  }
  // scene is the store's getter and not a snapshot, so calling it after a change gives the current
  // state. It is passed on detached from the store and so must not depend on this.
  return { session, reportedDrafts, scene: session.sceneStore.getSnapshot, undo: step('undo'), redo: step('redo') }
}
