import { overlaps, type SpatialBounds, type View } from '../frame/boxes.ts'
import type { SpatialIndex } from '../frame/spatial-index.ts'
import { followView, type ViewWindow } from '../frame/view-window.ts'

/** The nodes and groups in and around the view. The record stays the same object until its content changes. */
export interface VisibleItems {
  readonly ids: ReadonlySet<string>
  /** Topmost first. */
  readonly nodeIds: readonly string[]
  readonly groupIds: readonly string[]
}

export interface VisibleItemTracker {
  /** Asks the index only when the view has left its margin, or one of the changed ids has crossed it. */
  readonly follow: (view: View, changedIds?: readonly string[]) => VisibleItems
  readonly get: () => VisibleItems
}

export function createVisibleItemTracker(spatialIndex: Pick<SpatialIndex, 'get' | 'query'>): VisibleItemTracker {
  let window: ViewWindow | null = null
  let items: VisibleItems = { ids: new Set(), nodeIds: [], groupIds: [] }

  function hasCrossed(id: string, bounds: SpatialBounds): boolean {
    const entry = spatialIndex.get(id)
    return (entry !== null && overlaps(entry, bounds)) !== items.ids.has(id)
  }

  function lookUp(bounds: SpatialBounds): VisibleItems {
    const entries = spatialIndex.query(bounds)
    if (entries.length === items.ids.size && entries.every(({ id }) => items.ids.has(id))) return items
    const idsOf = (kind: string) => entries.filter((entry) => entry.kind === kind).map(({ id }) => id)
    return { ids: new Set(entries.map(({ id }) => id)), nodeIds: idsOf('node'), groupIds: idsOf('group') }
  }

  return Object.freeze<VisibleItemTracker>({
    follow(view, changedIds = []) {
      const next = followView(window, view)
      if (next !== window || changedIds.some((id) => hasCrossed(id, next.bounds))) items = lookUp(next.bounds)
      window = next
      return items
    },
    get: () => items,
  })
}
