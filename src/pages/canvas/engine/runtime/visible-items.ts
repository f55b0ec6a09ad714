import { equalCameras } from '#shared/canvas/scene/viewport.ts'
import { VIEW_MARGIN_PX } from '../constants.ts'
import { inflate, overlaps, type SpatialBounds, type View } from '../frame/boxes.ts'
import type { SpatialIndex } from '../frame/spatial-index.ts'
import { boundsAhead, followView, shownBoundsOf, type ViewWindow } from '../frame/view-window.ts'

/** The nodes and groups in and around the view. The record stays the same object until its content changes. */
export interface VisibleItems {
  readonly ids: ReadonlySet<string>
  /** Topmost first. */
  readonly nodeIds: readonly string[]
  readonly groupIds: readonly string[]
}

export interface VisibleItemTracker {
  /** Asks the index only when the view has left its margin, or one of the changed ids has come or gone. */
  readonly follow: (view: View, changedIds?: readonly string[]) => VisibleItems
  readonly get: () => VisibleItems
  /** The nodes that a pan will bring next if it goes on as it began; none once they were told. */
  readonly takeApproaching: () => readonly string[]
}

/** By then a pan shows where it goes, and most of the margin is still to come. */
const PAN_SHOWS_AFTER_PX = 24

export function createVisibleItemTracker(spatialIndex: Pick<SpatialIndex, 'get' | 'query'>): VisibleItemTracker {
  let window: ViewWindow | null = null
  let lastView: View | null = null
  /** Where the window began; null once the nodes ahead of it were told. */
  let panStart: View | null = null
  /** An item that came into the margin is not listed yet. Nobody misses it before the view moves. */
  let isMarginStale = false
  let items: VisibleItems = { ids: new Set(), nodeIds: [], groupIds: [] }

  /**
   * An item comes when it begins to show, and goes well beyond the margin. When thousands move together, some of them
   * cross any one border in every frame, and each time the whole world would be put together anew.
   */
  function createCrossingTest(view: View, { bounds }: ViewWindow): (id: string) => boolean {
    const [shown, near] = [shownBoundsOf(view), inflate(bounds, VIEW_MARGIN_PX / view.zoom)]
    return (id) => {
      const entry = spatialIndex.get(id)
      if (items.ids.has(id)) return entry === null || !overlaps(entry, near)
      if (entry === null || !overlaps(entry, bounds)) return false
      isMarginStale = true
      return overlaps(entry, shown)
    }
  }

  function lookUp(bounds: SpatialBounds): VisibleItems {
    const entries = spatialIndex.query(bounds)
    if (entries.length === items.ids.size && entries.every(({ id }) => items.ids.has(id))) return items
    const idsOf = (kind: string) => entries.filter((entry) => entry.kind === kind).map(({ id }) => id)
    return { ids: new Set(entries.map(({ id }) => id)), nodeIds: idsOf('node'), groupIds: idsOf('group') }
  }

  function takeApproaching(): readonly string[] {
    if (!panStart || !lastView || lastView.zoom !== panStart.zoom) return []
    const way = Math.max(Math.abs(lastView.x - panStart.x), Math.abs(lastView.y - panStart.y))
    if (way < PAN_SHOWS_AFTER_PX) return []
    const ahead = spatialIndex.query(boundsAhead(panStart, lastView))
    panStart = null
    return ahead.filter(({ id, kind }) => kind === 'node' && !items.ids.has(id)).map(({ id }) => id)
  }

  return Object.freeze<VisibleItemTracker>({
    follow(view, changedIds = []) {
      const next = followView(window, view)
      const hasPanned = lastView !== null && !equalCameras(view, lastView)
      if (next !== window || changedIds.some(createCrossingTest(view, next)) || (isMarginStale && hasPanned)) {
        items = lookUp(next.bounds)
        isMarginStale = false
      }
      if (next !== window) panStart = view
      window = next
      lastView = view
      return items
    },
    get: () => items,
    takeApproaching,
  })
}
