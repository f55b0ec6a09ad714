/*
 * Two helpers keep derived state in step with the scene. One builds the index entry for a node or
 * group, preferring the frame in which it is presented. The other compares each new snapshot with
 * the last one and turns the differences into index refreshes and dirty marks.
 */
import type { SceneSnapshot, SceneStore } from '#shared/canvas/scene/types.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { encloses } from '../frame/boxes.ts'
import type { MarkDirty } from '../frame/frame-scheduler.ts'
import { spatialEntryOf, type SpatialEntryResolver } from '../frame/scene-entries.ts'
import type { SpatialIndex } from '../frame/spatial-index.ts'
import type { PresentedFrames } from '../ports.ts'

/** Members of a collapsed group are hit, aligned and culled where they are drawn, not where the scene keeps them. */
export function presentedEntryResolver(
  spatialIndex: Pick<SpatialIndex, 'get'>,
  presented: PresentedFrames,
): SpatialEntryResolver {
  return (request) => {
    const { kind, source } = request
    const override =
      kind === 'node'
        ? presented.getPresentedSlice(source.id)?.visibleFrame
        : presented.getPresentedGroupFrame(source.id)
    const entry = spatialEntryOf(request, override)
    const stored = spatialIndex.get(source.id)
    // Each box enclosing the other means that both are equal. The stored object is then handed
    // back, so callers can tell by identity that nothing moved.
    const unchanged = stored?.zIndex === entry.zIndex && encloses(stored, entry) && encloses(entry, stored)
    return unchanged ? stored : entry
  }
}

export interface SceneFollowerNeeds {
  readonly sceneStore: Pick<SceneStore, 'getSnapshot' | 'subscribe'>
  readonly refreshEntries: (snapshot: SceneSnapshot, ids: readonly string[]) => void
  readonly markDirty: MarkDirty
}

/** Whoever edits the scene (gesture, command, assistant, undo), index and drawing follow: nobody has to mark an edit. */
export function followScene({ sceneStore, refreshEntries, markDirty }: SceneFollowerNeeds): Release {
  let last = sceneStore.getSnapshot()
  return sceneStore.subscribe(() => {
    const [before, after] = [last, sceneStore.getSnapshot()]
    // Moved on before the callbacks run, so an edit made inside one of them is compared with this
    // snapshot and not with the older one.
    last = after
    const ids = [...after.groupsById.changedKeys(before.groupsById), ...after.nodesById.changedKeys(before.nodesById)]
    if (ids.length > 0) {
      // The index comes first, so whoever reacts to the mark finds the new positions.
      refreshEntries(after, ids)
      // A drag that also changes content counts as a surface change.
      const dragged = after.interaction.kind === 'dragging' && after.contentRevision === before.contentRevision
      markDirty(dragged ? 'drag' : 'surface', ids)
    }
    if (after.edgesById !== before.edgesById) markDirty('edge')
    if (after.viewport !== before.viewport) markDirty('viewport')
    if (after.selection !== before.selection) markDirty('selection')
    if (after.interaction.kind !== before.interaction.kind) markDirty('interaction')
  })
}
