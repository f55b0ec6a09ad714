/*
 * Turns the nodes and groups of a scene snapshot into boxes for the spatial index. One path lists
 * the whole scene for a first load, the other walks given ids and upserts or removes their entries
 * one by one. Both use the same conversion, so a synced entry has the same form as a loaded one
 * unless a resolver supplies its own.
 */
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import type { RuntimeGroup, RuntimeNode, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { boundsOfFrame } from '#shared/canvas/scene/viewport.ts'
import type { Frame } from '#shared/canvas/types.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { SpatialEntry, SpatialIndex } from './spatial-index.ts'

export interface SceneEntryRequest {
  readonly kind: 'node' | 'group'
  readonly snapshot: SceneSnapshot
  readonly source: RuntimeNode | RuntimeGroup
}

/** Answers the entry to store for a node or group, or nothing for the box of its scene frame. */
export type SpatialEntryResolver = (request: SceneEntryRequest) => SpatialEntry | null | undefined

export function spatialEntryOf(
  { kind, snapshot, source }: SceneEntryRequest,
  presentedFrame?: Frame | null,
): SpatialEntry {
  // A presented frame wins over the scene's. Without one, a source that has `content` is taken for
  // a node and measured by its visible frame, while a group uses its stored frame.
  const frame = presentedFrame ?? ('content' in source ? visibleNodeFrame(source) : source.frame)
  return {
    id: source.id,
    kind,
    ...boundsOfFrame(frame),
    zIndex: source.zIndex,
    geometryRevision: snapshot.geometryRevision,
  }
}

export function sceneEntries(snapshot: SceneSnapshot): SpatialEntry[] {
  // The order of this list becomes the arrival order in the index, which settles ties between
  // equal z-indexes.
  return [
    ...Array.from(snapshot.groupsById.values(), (source) => spatialEntryOf({ kind: 'group', snapshot, source })),
    ...Array.from(snapshot.nodesById.values(), (source) => spatialEntryOf({ kind: 'node', snapshot, source })),
  ]
}

/** Brings the entries of the given ids in line with a snapshot. Entries of other kinds are left alone. */
export function syncSceneEntries(
  index: Pick<SpatialIndex, 'get' | 'upsert' | 'remove'>,
  snapshot: SceneSnapshot,
  ids: Iterable<string>,
  resolve?: SpatialEntryResolver,
): void {
  for (const id of ids) {
    const node = snapshot.nodesById.get(id)
    // An id that is in both maps counts as a node.
    const source = node ?? snapshot.groupsById.get(id)
    if (source) {
      const request: SceneEntryRequest = { kind: node ? 'node' : 'group', snapshot, source }
      index.upsert(resolve?.(request) ?? spatialEntryOf(request))
    } else if (isOneOf(index.get(id)?.kind, ['node', 'group'])) {
      index.remove(id)
    }
  }
}
