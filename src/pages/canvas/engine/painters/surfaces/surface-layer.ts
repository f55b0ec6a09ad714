import type { Container } from 'pixi.js'
import type { RuntimeNode } from '#shared/canvas/scene/types.ts'
import type { Size } from '#shared/canvas/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { viewportRasterFactor } from '../../constants.ts'
import type { CardInput } from '../cards/node-display-state.ts'
import { drawnZoomOf, NONE_HELD_BACK, type DetailView } from '../detail-steps.ts'
import { cardSize, destroyTree, showsTextAt } from '../look.ts'

const HIGHEST_FACTOR = 8
/** However far the user zooms into a very large table, its texts take no more pixels than this. */
const SURFACE_PIXEL_BUDGET = 32_000_000

/** What lies on the card of a text or a table: a sketch for the far view, and the real thing. */
export interface Surface<Presentation> {
  readonly root: Container
  readonly overview: Container
  readonly detailLayer: Container
  readonly paintOverview: (presentation: Presentation, card: Size) => void
  readonly paintDetail: (presentation: Presentation, card: Size) => void
  readonly setResolution: (factor: number) => void
}

export interface SurfaceKind<Presentation> {
  readonly project: (node: RuntimeNode) => Presentation | null
  readonly createSurface: () => Surface<Presentation>
  /** The code of the failure when a destroyed surface is painted. */
  readonly unavailableCode: string
  /** The raster factor of a visible surface is never lower. */
  readonly lowestFactor: number
  /** How many surfaces of a dense canvas follow the zoom; all when absent. */
  readonly denseLimit?: number
}

export interface SurfaceView extends DetailView {
  readonly deviceScaleFactor: number
  readonly dense: boolean
}

interface Entry<Presentation> {
  readonly nodeId: string
  readonly surface: Surface<Presentation>
  content: unknown
  presentation: Presentation
  card: Size
  selected: boolean
  resolution: number
  overviewPainted: boolean
  detailPainted: boolean
}

export const EMPTY_VIEW: SurfaceView = Object.freeze({
  zoom: 1,
  deviceScaleFactor: 1,
  visibleNodeIds: new Set<string>(),
  heldBack: NONE_HELD_BACK,
  dense: false,
})

export type SurfaceLayer<Presentation> = ReturnType<typeof createSurfaceLayer<Presentation>>

/** Keeps one surface for each node of a kind, and decides how much of it is drawn and how sharply. */
export function createSurfaceLayer<Presentation>(kind: SurfaceKind<Presentation>) {
  const { lowestFactor, denseLimit = Infinity } = kind
  const entries = new Map<string, Entry<Presentation>>()
  let view = EMPTY_VIEW
  let rankingDue = false

  // Doublings: back at zoom 1, factors of 2 and 4 have a mipmap of exactly the screen's size, where 1.5 and 3 would blur.
  const zoomFactor = (of: SurfaceView) =>
    2 ** Math.ceil(Math.log2(viewportRasterFactor(of, { minimum: lowestFactor, maximum: HIGHEST_FACTOR })))
  const isVisible = ({ nodeId }: Entry<Presentation>) => view.visibleNodeIds.has(nodeId)

  /**
   * One or the other: the sketch showing through the text would strike it out. Each is painted only once it shows, so
   * the far view measures and rasterises no text.
   */
  function applyDetailMix(entry: Entry<Presentation>): void {
    const { surface, presentation, card } = entry
    const detailed = isVisible(entry) && showsTextAt(drawnZoomOf(view, entry.nodeId))
    if (!detailed && !entry.overviewPainted) surface.paintOverview(presentation, card)
    if (detailed && !entry.detailPainted) surface.paintDetail(presentation, card)
    entry.overviewPainted ||= !detailed
    entry.detailPainted ||= detailed
    surface.overview.visible = !detailed
    surface.detailLayer.visible = detailed
  }

  function setResolution(entry: Entry<Presentation>, wanted: number): boolean {
    const area = entry.card.width * entry.card.height
    const affordable = 2 ** Math.floor(Math.log2(Math.sqrt(SURFACE_PIXEL_BUDGET / area)))
    const factor = Math.min(wanted, Math.max(lowestFactor, affordable))
    if (factor === entry.resolution) return false
    entry.resolution = factor
    entry.surface.setResolution(factor)
    return true
  }

  /** A sharp surface stays sharp when the user zooms out, until it leaves the view or gives way on a dense canvas. */
  function rankVisible(): Entry<Presentation>[] {
    const visible = [...entries.values()].filter(isVisible)
    const limit = view.dense ? denseLimit : Infinity
    if (visible.length > limit) visible.sort((a, b) => +b.selected - +a.selected || a.nodeId.localeCompare(b.nodeId))
    rankingDue = false
    return visible.filter((entry, rank) =>
      setResolution(entry, rank < limit ? Math.max(entry.resolution, zoomFactor(view)) : lowestFactor),
    )
  }

  function destroy(nodeId: string): void {
    const entry = entries.get(nodeId)
    if (entry) destroyTree(entry.surface.root)
    entries.delete(nodeId)
  }

  /** Answers what was painted; null, leaving no surface, for a node of another kind. */
  function paint(parent: Container, { source, frame, selected }: CardInput): Presentation | null {
    const known = entries.get(source.id)
    const presentation = known?.content === source.content ? known.presentation : kind.project(source)
    if (!presentation) {
      destroy(source.id)
      return null
    }
    if (known?.surface.root.destroyed) throw codedError(kind.unavailableCode)
    const card = cardSize(frame)
    const unchanged =
      known?.presentation === presentation && known.card.width === card.width && known.card.height === card.height
    const entry = {
      ...(known ?? { nodeId: source.id, surface: kind.createSurface(), resolution: 1 }),
      content: source.content,
      presentation,
      card,
      selected,
      overviewPainted: unchanged && known.overviewPainted,
      detailPainted: unchanged && known.detailPainted,
    }
    entries.set(source.id, entry)
    if (!known) parent.addChild(entry.surface.root)
    const followsZoom = selected || !view.dense || denseLimit === Infinity
    if (isVisible(entry))
      setResolution(entry, Math.max(entry.resolution, followsZoom ? zoomFactor(view) : lowestFactor))
    rankingDue ||= known?.selected !== selected
    applyDetailMix(entry)
    return presentation
  }

  /** Within a frame: only work that the new view makes necessary. */
  function syncViewportVisibility(next: SurfaceView): void {
    const last = view
    view = next
    const othersInView = next.visibleNodeIds !== last.visibleNodeIds
    if (rankingDue || othersInView || zoomFactor(next) !== zoomFactor(last)) rankVisible()
    const sameDetail = next.heldBack === last.heldBack && showsTextAt(next.zoom) === showsTextAt(last.zoom)
    if (!othersInView && sameDetail) return
    for (const entry of entries.values()) if (isVisible(entry)) applyDetailMix(entry)
  }

  /** Once input is quiet: surfaces out of view drop to factor 1. Answers the nodes that look different. */
  function syncViewportQuality(next: SurfaceView): string[] {
    view = next
    for (const entry of entries.values()) if (!isVisible(entry)) setResolution(entry, 1)
    return rankVisible()
      .filter(({ surface }) => surface.detailLayer.visible)
      .map(({ nodeId }) => nodeId)
  }

  /** Null for a node without a surface. */
  function getLevel(nodeId: string): 'full' | 'summary' | null {
    const surface = entries.get(nodeId)?.surface
    return surface ? (surface.detailLayer.visible ? 'full' : 'summary') : null
  }

  return Object.freeze({ paint, destroy, getLevel, syncViewportVisibility, syncViewportQuality })
}
