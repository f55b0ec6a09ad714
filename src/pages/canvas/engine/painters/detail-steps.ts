import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { distanceBetween } from '../links/bezier.ts'
import { FAR_ZOOM, showsTextAt } from './look.ts'

/** A text takes some milliseconds until it shows for the first time. */
const CARDS_PER_FRAME = 5

/** Cards that are still drawn as from further away, each with the zoom that it is drawn for. */
export type HeldBack = ReadonlyMap<string, number>
export const NONE_HELD_BACK: HeldBack = new Map()

export interface DetailView {
  readonly zoom: number
  readonly visibleNodeIds: ReadonlySet<string>
  readonly heldBack: HeldBack
}

export const drawnZoomOf = ({ zoom, heldBack }: DetailView, nodeId: string): number => heldBack.get(nodeId) ?? zoom

const levelAt = (zoom: number): number => (zoom > FAR_ZOOM ? 1 : 0) + (showsTextAt(zoom) ? 1 : 0)

/**
 * When the user zooms in, hundreds of cards get their details at the same zoom. They come over several frames, the
 * middle of the view first; going back costs nothing and is never held up. The first card comes alone: it also makes
 * shaders and fonts ready for the others, which takes as long as several cards.
 */
export function holdBackDetails(
  last: DetailView,
  { zoom, visibleNodeIds }: Omit<DetailView, 'heldBack'>,
  { nodesById, viewport }: SceneSnapshot,
): HeldBack {
  const wanted = levelAt(zoom)
  const unchanged = visibleNodeIds === last.visibleNodeIds && wanted === levelAt(last.zoom)
  if (wanted === 0 || (unchanged && last.heldBack.size === 0)) return NONE_HELD_BACK
  const zoomBefore = (nodeId: string) => (last.visibleNodeIds.has(nodeId) ? drawnZoomOf(last, nodeId) : FAR_ZOOM)
  const waiting = [...visibleNodeIds].filter((nodeId) => levelAt(zoomBefore(nodeId)) < wanted)
  if (waiting.length <= CARDS_PER_FRAME) return NONE_HELD_BACK
  const due = waiting.length === visibleNodeIds.size ? 1 : CARDS_PER_FRAME
  const middle = { x: (viewport.width / 2 - viewport.x) / zoom, y: (viewport.height / 2 - viewport.y) / zoom }
  const byDistance = waiting
    .map((nodeId) => {
      const frame = nodesById.get(nodeId)?.frame
      const centre = frame && { x: frame.x + frame.width / 2, y: frame.y + frame.height / 2 }
      return { nodeId, distance: centre ? distanceBetween(centre, middle) : Infinity }
    })
    .toSorted((a, b) => a.distance - b.distance)
  return new Map(byDistance.slice(due).map(({ nodeId }) => [nodeId, zoomBefore(nodeId)]))
}
