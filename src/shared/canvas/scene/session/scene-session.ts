import { applyAdaptiveAspectRatios, keepSingleAudioReference } from '../../connections/reference-sync.ts'
import type { CanvasDraft, Frame } from '../../types.ts'
import { createDraftAdapter, type DraftAdapter } from '../adapter/draft-adapter.ts'
import { freezeDeep } from '../freeze.ts'
import { HISTORY_LIMIT } from '../history.ts'
import { createSceneSnapshot } from '../snapshot.ts'
import { createSceneStore } from '../store.ts'
import type { SceneRevisions } from '../types.ts'
import type { SessionServices } from './committer.ts'
import { createContentEdits, type ContentEdits } from './content-edits.ts'
import { createDraftKeeper, type SessionDrafts } from './draft-keeper.ts'
import { createGraphEdits, type GraphEdits } from './graph-edits.ts'
import { arrangeScene, createBasicGroup, createBasicGroupCommands, type BasicGroupCommands } from './group-commands.ts'
import { createViewEdits, type ViewEdits } from './view-edits.ts'

/**
 * The one object through which a page changes the canvas it shows. Each edit is one transaction; a refused one answers
 * false, null or an empty list and changes nothing.
 */
export interface CanvasSceneSession
  extends Omit<SessionServices, 'syncDraft'>, SessionDrafts, GraphEdits, ContentEdits, ViewEdits, BasicGroupCommands {
  readonly adapter: DraftAdapter
  /** Groups exactly the selected nodes and answers the new group's id. */
  readonly createBasicGroup: (nodeIds: readonly string[], frame: Frame) => string | null
  /** Lays out the whole scene and answers what moved. */
  readonly arrangeScene: () => readonly string[]
}

export interface SceneSessionOptions {
  /** A normalised draft. */
  readonly draft: CanvasDraft
  /** Where the scene goes on; a new one begins at 0. */
  readonly revisions?: SceneRevisions | undefined
  readonly onDraftChange?: (draft: CanvasDraft) => void
}

function createTransactionIds(): (purpose: string) => string {
  // Ids reach the assistant's stored records, so they must differ from those of an earlier opening too.
  const sessionId = crypto.randomUUID().slice(0, 8)
  let count = 0
  return (purpose) => `${purpose}:${sessionId}:${(count += 1)}`
}

export function createCanvasSceneSession(options: SceneSessionOptions): CanvasSceneSession {
  const draft = freezeDeep(options.draft)
  const adapter = createDraftAdapter()
  const scene = adapter.fromDraft(applyAdaptiveAspectRatios(keepSingleAudioReference(draft)))
  const { revisions } = options
  const sceneStore = createSceneStore(revisions ? createSceneSnapshot({ ...scene, ...revisions }, scene) : scene, {
    historyLimit: HISTORY_LIMIT,
    captureHistoryProjection: adapter.captureHistoryProjection,
  })
  const { currentDraft, addMediaResource, ...drafts } = createDraftKeeper({
    ...options,
    draft,
    adapter,
    getSnapshot: sceneStore.getSnapshot,
  })
  const { flushDraft, syncDraft, adoptDraftEnvelope } = drafts
  const services = { nextTransactionId: createTransactionIds(), sceneStore, syncDraft }

  return Object.freeze<CanvasSceneSession>({
    adapter,
    ...services,
    ...drafts,
    ...createGraphEdits({ ...services, flushDraft, addMediaResource, keepSourceRecords: adapter.keepSourceRecords }),
    ...createContentEdits(services, (patch) => adoptDraftEnvelope({ ...flushDraft(), ...patch })),
    ...createViewEdits(services),
    ...createBasicGroupCommands(services),
    createBasicGroup: (nodeIds, frame) => createBasicGroup(services, nodeIds, frame),
    arrangeScene: () => arrangeScene(services, currentDraft()),
  })
}
