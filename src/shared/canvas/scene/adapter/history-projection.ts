/*
 * Keeps the draft records of items that one transaction created or removed, so that undo or redo
 * can bring an item back with its own record and at its old position. Capturing builds an undo
 * side and a redo side for each collection. `prepare` then works the chosen side into an envelope
 * and a snapshot without storing either; the current envelope changes when the caller runs the
 * returned `commit` or `rollback`.
 */
import type { UnknownRecord } from '#shared/kit/values.ts'
import { FrozenMap } from '../frozen-map.ts'
import type { HistoryProjection } from '../history.ts'
import { recordsOf, SCENE_COLLECTIONS, withRecords, type SceneCollection, type SceneRecord } from '../snapshot.ts'
import type { RecordedChange } from '../store.ts'
import type { SceneSnapshot } from '../types.ts'
import { withSourceRecords, type DraftList, type Envelope } from './envelope.ts'
import { projectRecord } from './to-draft.ts'

export interface HistoryProjectionNeeds {
  readonly envelopeOf: (snapshot: SceneSnapshot) => Envelope
  readonly currentEnvelope: () => Envelope | null
  readonly setCurrentEnvelope: (envelope: Envelope | null) => void
  readonly findRestorationRecord: (list: DraftList, id: string) => UnknownRecord | undefined
}

/** One collection on one side of a transaction. */
interface Side {
  /** For the positions; scenes share their maps, so keeping one costs nothing. */
  readonly items: FrozenMap<string, SceneRecord>
  /** The draft records of the items that only this side has. */
  readonly records: ReadonlyMap<string, UnknownRecord>
}

/** Moves the side's own items to the positions that they had there. */
function restoreOrder(items: FrozenMap<string, SceneRecord>, side: Side): FrozenMap<string, SceneRecord> {
  // An own item that is missing from the live map is left out of the order, not brought back here.
  const isRestored = (id: string) => side.records.has(id) && items.has(id)
  const current = [...items.keys()]
  const others = current.filter((id) => !side.records.has(id))
  const order: string[] = []
  let taken = 0
  // With a, b, c on the side, b its own item and a, c, d, b live, the others are a, c, d. Position
  // 1 first takes a, then b; c and d follow, giving a, b, c, d.
  for (const [position, id] of [...side.items.keys()].entries()) {
    if (!isRestored(id)) continue
    while (order.length < position && taken < others.length) order.push(others[taken++]!)
    order.push(id)
  }
  const restored = order.concat(others.slice(taken))
  // The same map comes back when the order already fits, because the list projector compares maps
  // by identity to reuse its last result.
  if (restored.every((id, position) => id === current[position])) return items
  return new FrozenMap(restored.map((id) => [id, items.get(id)!]))
}

/** Nothing unless the transaction created or removed something. */
export function captureProjection(needs: HistoryProjectionNeeds, change: RecordedChange): HistoryProjection | null {
  function captureSide(collection: SceneCollection, scene: SceneSnapshot, otherScene: SceneSnapshot): Side {
    const { list } = collection
    const items = recordsOf(scene, collection)
    // An item that merely changed exists in both scenes and so gets no record here.
    const ownIds = change.changedIds.filter((id) => items.has(id) && !recordsOf(otherScene, collection).has(id))
    // Three places are tried in turn; if none has the id, `projectRecord` builds the record from
    // the item alone.
    const sourceOf = (id: string) =>
      needs.envelopeOf(change.before).records[list].get(id) ??
      needs.findRestorationRecord(list, id) ??
      needs.currentEnvelope()?.records[list].get(id)
    return { items, records: new Map(ownIds.map((id) => [id, projectRecord(sourceOf(id), items.get(id)!, scene)])) }
  }

  const entries = SCENE_COLLECTIONS.map((collection) => ({
    collection,
    undo: captureSide(collection, change.before, change.after),
    redo: captureSide(collection, change.after, change.before),
  }))
  if (entries.every(({ undo, redo }) => undo.records.size + redo.records.size === 0)) return null

  return Object.freeze<HistoryProjection>({
    prepare(direction, source, target) {
      // Read at preparation, so `rollback` puts back the envelope that was current then, even if
      // another has been set since.
      const previous = needs.currentEnvelope()
      let envelope = needs.envelopeOf(source)
      let snapshot = target
      for (const { collection, [direction]: side } of entries) {
        if (side.records.size === 0) continue
        // These are only source records: projection patches them up to the live items, results included.
        envelope = withSourceRecords(envelope, { [collection.list]: [...side.records.values()] })
        snapshot = withRecords(snapshot, collection, restoreOrder(recordsOf(snapshot, collection), side))
      }
      return {
        snapshot,
        commit: () => needs.setCurrentEnvelope(envelope),
        rollback: () => needs.setCurrentEnvelope(previous),
      }
    },
  })
}
