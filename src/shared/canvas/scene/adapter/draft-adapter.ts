/*
 * Translates between saved drafts and scene snapshots without losing fields that the scene does
 * not model. An envelope keeps the source draft, and the projector combines it with a snapshot to
 * write a draft. `fromDraft` or `adoptDraftEnvelope` has to supply an envelope before a draft can
 * be read or written. Each adapter holds its own current envelope, last read draft and open
 * restoration, so snapshots cannot simply be passed from one adapter to another.
 */
import { asList, asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { CanvasDraft } from '../../types.ts'
import { equalValues, isPlainRecord } from '../freeze.ts'
import type { HistoryProjection } from '../history.ts'
import { recordsOf, SCENE_COLLECTIONS, type SceneRecord } from '../snapshot.ts'
import type { RecordedChange } from '../store.ts'
import type { SceneItemKind, SceneSnapshot } from '../types.ts'
import { equalCameras } from '../viewport.ts'
import { createEnvelope, withSourceRecords, type DraftList, type DraftRecords, type Envelope } from './envelope.ts'
import { sceneFromDraft } from './from-draft.ts'
import { captureProjection } from './history-projection.ts'
import { createDraftProjector } from './to-draft.ts'

/** Names a draft record that an undo restores. */
export interface DraftFact {
  readonly kind: SceneItemKind
  readonly id: string
}

/** The bridge between a draft and its scene. Every draft that it answers is deep-frozen. */
export interface DraftAdapter {
  /** The draft also becomes the current envelope. To only look at a draft's scene, use `sceneFromDraft`. */
  readonly fromDraft: (draft: CanvasDraft) => SceneSnapshot
  /**
   * Projects afresh on each call and throws if no envelope is known; `readDraft` adds the cache.
   */
  readonly toDraft: (snapshot: SceneSnapshot) => CanvasDraft
  /** The same object for as long as nothing that is saved has changed. */
  readonly readDraft: (snapshot: SceneSnapshot) => CanvasDraft
  /** Takes everything outside the scene from `draft`, and the scene from `snapshot`. */
  readonly adoptDraftEnvelope: (
    draft: CanvasDraft,
    snapshot: SceneSnapshot,
    restoredFacts?: readonly DraftFact[],
  ) => CanvasDraft
  /** Keeps the draft records of items about to be inserted, with the fields that the scene does not model. */
  readonly keepSourceRecords: (records: DraftRecords) => void
  readonly captureHistoryProjection: (change: RecordedChange) => HistoryProjection | null
  /**
   * Makes the named records of `draft` available to the history while `callback` runs, and answers
   * what it returns.
   */
  readonly withDraftRestoration: <Result>(
    draft: CanvasDraft,
    facts: readonly DraftFact[],
    callback: () => Result,
  ) => Result
  readonly validateDraftRestoration: (draft: CanvasDraft, committed: SceneSnapshot, facts: readonly DraftFact[]) => void
}

/**
 * The draft fields that the scene decides. On adoption, other fields come from the adopted draft.
 */
const SCENE_KEYS: readonly string[] = ['nodes', 'edges', 'groups', 'viewport', 'activeEditor']

const collectionOf = (fact: DraftFact) => SCENE_COLLECTIONS.find(({ kind }) => kind === fact.kind)!

function findRecord(draft: CanvasDraft, list: DraftList, id: string): UnknownRecord | undefined {
  return asList(draft[list])
    .map(asRecord)
    .find((record) => record.id === id)
}

/** `draft` with the records that the facts name taken from `source`, each list in the scene's order. */
function restoreDraftRecords(
  draft: CanvasDraft,
  source: CanvasDraft,
  scene: SceneSnapshot,
  facts: readonly DraftFact[],
) {
  const lists = SCENE_COLLECTIONS.flatMap((collection) => {
    const { kind, list } = collection
    const restored = facts
      .filter((fact) => fact.kind === kind)
      .flatMap<UnknownRecord>(({ id }) => findRecord(source, list, id) ?? [])
    // Lists without a restored record are left out, so the spread below keeps the draft's own list
    // object.
    if (restored.length === 0) return []
    // Restored records come last and so replace those with the same id. With a and b in the draft
    // and a fuller b restored, the map holds a and the fuller b, and the scene's keys then set the
    // order.
    const byId = new Map([...asList(draft[list]).map(asRecord), ...restored].map((record) => [record.id, record]))
    return [[list, [...recordsOf(scene, collection).keys()].flatMap((id) => byId.get(id) ?? [])]]
  })
  return { ...draft, ...Object.fromEntries(lists) } as CanvasDraft
}

/** Where an item lies in its list shifts with every removal before it, and is no part of the fact. */
function withoutPlace(item: SceneRecord | undefined): unknown {
  const { persistenceRef } = asRecord(item)
  // Both indexes are set to 0 on either side of a comparison, so an item that slid from place 1 to
  // 0 still equals itself. Any other difference in the runtime item counts.
  return item && { ...item, zIndex: 0, persistenceRef: { ...asRecord(persistenceRef), sourceIndex: 0 } }
}

export const equalApartFromPlace = (a: SceneRecord | undefined, b: SceneRecord | undefined): boolean =>
  a === b || equalValues(withoutPlace(a), withoutPlace(b))

/**
 * Compares runtime items, not raw records, so fields outside the scene may differ. Each fact must
 * exist in the draft and agree with the committed scene; without facts nothing is checked beyond
 * reading the draft.
 */
function assertRestoredDraftFacts(draft: CanvasDraft, committed: SceneSnapshot, facts: readonly DraftFact[]): void {
  const scene = sceneFromDraft(draft)
  for (const fact of facts) {
    const [restored, expected] = [scene, committed].map((each) => recordsOf(each, collectionOf(fact)).get(fact.id))
    if (!restored) throw new Error('restored draft fact is missing')
    if (!equalApartFromPlace(restored, expected)) {
      throw new Error('restored draft fact does not match the committed Canvas fact')
    }
  }
}

function withSceneKeysOf(draft: CanvasDraft, projection: CanvasDraft): CanvasDraft {
  // A scene field that the projection lacks is dropped, not kept from the draft. If the scene has
  // no active editor and the projection omits it, an editor stored in the adopted draft must not
  // come back.
  const kept = Object.entries(draft).filter(([key]) => !SCENE_KEYS.includes(key) || key in projection)
  const taken = Object.entries(projection).filter(([key]) => SCENE_KEYS.includes(key))
  return Object.fromEntries([...kept, ...taken]) as CanvasDraft
}

/**
 * Maps are compared by identity, which is cheap but relies on edits replacing a map instead of
 * changing it. Selection, interaction and revisions are not compared, so a change to these alone
 * keeps the cached draft.
 */
const holdSameDraft = (a: SceneSnapshot, b: SceneSnapshot) =>
  SCENE_COLLECTIONS.every(({ map }) => a[map] === b[map]) &&
  a.activeEditor === b.activeEditor &&
  equalCameras(a.viewport, b.viewport)

export function createDraftAdapter(): DraftAdapter {
  const project = createDraftProjector()
  // Weak keys let an envelope go together with its snapshot.
  const boundEnvelopes = new WeakMap<SceneSnapshot, Envelope>()
  let current: Envelope | null = null
  let restoration: { draft: CanvasDraft; facts: readonly DraftFact[] } | null = null
  let lastRead: { snapshot: SceneSnapshot; envelope: Envelope; draft: CanvasDraft } | undefined

  function envelopeOf(snapshot: SceneSnapshot): Envelope {
    // Scenes made by later edits are not bound and use the current envelope. A bound snapshot
    // keeps its own, even after another draft was read.
    const envelope = boundEnvelopes.get(snapshot) ?? current
    if (!envelope) throw new Error('V2 draft adapter has no source envelope for this runtime snapshot')
    return envelope
  }

  function bind(snapshot: SceneSnapshot, envelope: Envelope): SceneSnapshot {
    current = envelope
    boundEnvelopes.set(snapshot, envelope)
    return snapshot
  }

  const toDraft = (snapshot: SceneSnapshot) => project(envelopeOf(snapshot), snapshot)

  function findRestorationRecord(list: DraftList, id: string): UnknownRecord | undefined {
    // Id and list must both match, since a node and a group could share an id. Outside a
    // restoration nothing is found.
    const isRestored = restoration?.facts.some((fact) => fact.id === id && collectionOf(fact).list === list)
    return restoration && isRestored ? findRecord(restoration.draft, list, id) : undefined
  }

  return Object.freeze<DraftAdapter>({
    fromDraft(draft) {
      if (!isPlainRecord(draft)) throw new Error('V2 draft must be an object')
      const envelope = createEnvelope(draft)
      // The scene is read from the frozen source, not from the argument, because `sceneFromDraft`
      // caches only frozen lists.
      return bind(sceneFromDraft(envelope.source), envelope)
    },
    toDraft,
    readDraft(snapshot) {
      const envelope = envelopeOf(snapshot)
      // The envelope is compared too: fields outside the scene may have changed while the snapshot
      // stayed the same.
      if (lastRead?.envelope !== envelope || !holdSameDraft(lastRead.snapshot, snapshot)) {
        lastRead = { snapshot, envelope, draft: project(envelope, snapshot) }
      }
      return lastRead.draft
    },
    adoptDraftEnvelope(draft, snapshot, facts = []) {
      if (!isPlainRecord(draft)) throw new Error('V2 draft envelope must be an object')
      // The projection has to be made before `bind`, while the old envelope still supplies the
      // records of the current items. The check also comes first, so a mismatch throws with the
      // adapter unchanged.
      const projection = restoreDraftRecords(toDraft(snapshot), draft, snapshot, facts)
      if (facts.length > 0) assertRestoredDraftFacts(projection, snapshot, facts)
      return toDraft(bind(snapshot, createEnvelope(withSceneKeysOf(draft, projection))))
    },
    keepSourceRecords(records) {
      // Does nothing before a first draft was read. This replaces the current envelope alone;
      // snapshots already bound keep theirs.
      current &&= withSourceRecords(current, records)
    },
    captureHistoryProjection: (change) =>
      captureProjection(
        {
          envelopeOf,
          currentEnvelope: () => current,
          setCurrentEnvelope: (envelope) => void (current = envelope),
          findRestorationRecord,
        },
        change,
      ),
    withDraftRestoration(draft, facts, callback) {
      if (restoration) throw new Error('nested draft restoration')
      // Tested before the restoration opens, so a missing record leaves nothing to undo.
      if (!facts.every((fact) => findRecord(draft, collectionOf(fact).list, fact.id))) {
        throw new Error('restoration source missing')
      }
      restoration = { draft, facts }
      // Closes the restoration even when the callback throws, or each later one would be refused
      // as nested. The callback has to finish its work synchronously: a promise would be returned
      // with the restoration already closed.
      try {
        return callback()
      } finally {
        restoration = null
      }
    },
    validateDraftRestoration: assertRestoredDraftFacts,
  })
}
