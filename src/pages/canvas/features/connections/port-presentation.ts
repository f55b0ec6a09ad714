/*
 * Keeps the port elements of the canvas at their place in screen pixels. Elements are registered
 * by key through setPort, and layOut turns the anchor of a port into a rail, writes it to the
 * element's style and remembers the centre of the dot. Changes of the viewport or of presented
 * frames lay out all registered ports again, but nothing is placed while an interaction has
 * suspended the manager. bind must be called for these updates to arrive, and its release ends
 * them.
 */
import type { PortRole } from '#shared/canvas/scene/definitions/registry.ts'
import type { RuntimeNode, SceneInteraction, SceneStore } from '#shared/canvas/scene/types.ts'
import { worldToScreen } from '#shared/canvas/scene/viewport.ts'
import { tableRowHeight } from '#shared/canvas/table/metrics.ts'
import type { Frame, Point } from '#shared/canvas/types.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { clamp } from '#shared/kit/values.ts'
import { CANVAS_ATTRIBUTES } from '../../engine/constants.ts'
import { releaseAll } from '#pages/ui/listeners.ts'
import type { PortAnchorOverride } from '../../engine/ports.ts'
import type { PresentedFrameSource } from '../../core/presented-frames.ts'
import type { NodeElementRegistry } from '../../core/overlay/node-element-registry.ts'
import { isRowPort, measurePort } from './connection-target.ts'

export type PortState = 'idle' | 'waiting' | 'active' | 'snapped' | 'blocked'

export interface ShownPort {
  readonly nodeId: string
  readonly portId: string
  readonly role: PortRole
  readonly state: PortState
  readonly rowHeightWorld?: number
}

export interface PortRail {
  /** The area that takes the pointer; `homeX` is where the dot lies inside it. */
  readonly rail: Frame & { readonly homeX: number }
  readonly visualSize: number
  readonly handleHeight: number
  readonly dotSize: number
}

/** Screen pixels. The rail reaches a little into the card; the dot floats beside the edge. */
const RAIL = { width: 32, height: 56, overlap: 4, dotOffset: 16 }
const MOVING_KINDS: readonly SceneInteraction['kind'][] = ['dragging', 'panning', 'zooming']

const outwards = (role: PortRole) => (role === 'source' ? 1 : -1)

/**
 * For a source the rail starts 4 pixels left of the centre, so homeX is 16 + 4 = 20. For a target
 * it starts 28 pixels left, so homeX is -16 + 28 = 12. Either way the dot lies outside the card's
 * edge and within the 32 pixels of the rail.
 */
export function measurePortRail(
  request: Pick<ShownPort, 'role' | 'portId' | 'rowHeightWorld'> & {
    readonly center: Point
    readonly node?: RuntimeNode
    readonly zoom: number
  },
): PortRail {
  const { center, role, portId, node } = request
  // A zoom that is zero, negative or not finite counts as 1, which keeps NaN out of the styles and
  // the square roots below.
  const zoom = request.zoom > 0 && Number.isFinite(request.zoom) ? request.zoom : 1
  const rowHeight = () => request.rowHeightWorld ?? (node ? tableRowHeight(node.content) : 0)
  // A row port is as high as its row on screen, from 1 up to 56 pixels, so that it does not grow
  // past the common rail when zoomed in.
  const height = isRowPort(portId) ? clamp(rowHeight() * zoom, 1, RAIL.height) : RAIL.height
  const x = center.x - (role === 'source' ? RAIL.overlap : RAIL.width - RAIL.overlap)
  const room = Math.max(1, height - 3)
  return {
    rail: {
      x,
      y: center.y - height / 2,
      width: RAIL.width,
      height,
      homeX: center.x + outwards(role) * RAIL.dotOffset - x,
    },
    visualSize: Math.min(room, clamp(4 * Math.sqrt(zoom), 2, 5)),
    handleHeight: Math.min(room, clamp(24 * Math.sqrt(zoom), 12, 40)),
    dotSize: Math.min(16, room),
  }
}

export interface PortPresentationNeeds {
  readonly sceneStore: Pick<SceneStore, 'getSnapshot'>
  readonly domRegistry: Pick<NodeElementRegistry, 'subscribeInteraction' | 'subscribeViewport'>
  readonly presentedFrames: Pick<PresentedFrameSource, 'getNodeFrame' | 'subscribe'>
  readonly getPortAnchorOverride?: PortAnchorOverride
}

/** Places port elements in screen pixels. While the view or a node moves it rests, and the ports are hidden. */
export interface PortPresentationManager {
  readonly bind: () => Release
  /** For anchors that moved without a change of the scene. */
  readonly layOutAll: () => void
  readonly setContainer: (element: HTMLElement | null) => void
  /** Without an element the key is forgotten. */
  readonly setPort: (key: string, element?: HTMLElement | null, port?: ShownPort) => void
  readonly getScreenCenter: (key: string) => Point | undefined
}

function writeRail(element: HTMLElement, { rail, visualSize, handleHeight, dotSize }: PortRail): void {
  const lengths = {
    '--canvas-v3-port-visual-size': visualSize,
    '--canvas-v3-port-handle-height': handleHeight,
    '--canvas-v3-port-dot-size': dotSize,
    '--canvas-v3-port-home-x': rail.homeX,
    width: rail.width,
    height: rail.height,
  }
  for (const [name, length] of Object.entries(lengths)) element.style.setProperty(name, `${length}px`)
  element.style.transform = `translate(${rail.x}px, ${rail.y}px)`
}

/**
 * The attributes hold canvas coordinates, not screen pixels. A null anchor removes both, so no old
 * position stays on the element.
 */
function writeAnchor(element: HTMLElement, anchor: Point | null): void {
  const coordinates = {
    [CANVAS_ATTRIBUTES.connectionAnchorX]: anchor?.x,
    [CANVAS_ATTRIBUTES.connectionAnchorY]: anchor?.y,
  }
  for (const [name, value] of Object.entries(coordinates)) {
    if (value === undefined) element.removeAttribute(name)
    else element.setAttribute(name, String(value))
  }
}

export function createPortPresentationManager(needs: PortPresentationNeeds): PortPresentationManager {
  const { sceneStore, domRegistry, presentedFrames } = needs
  const ports = new Map<string, { readonly element: HTMLElement; readonly port: ShownPort }>()
  const screenCentres = new Map<string, Point>()
  let container: HTMLElement | null = null
  let suspended = false

  function layOut(key: string, element: HTMLElement, port: ShownPort): void {
    const { nodesById, viewport } = sceneStore.getSnapshot()
    const { nodeId, portId, role, state } = port
    const node = nodesById.get(nodeId)
    // For a node that has left the scene the stored centre is dropped, but the element and its
    // registration stay until setPort removes them.
    if (!node) return void screenCentres.delete(key)
    const anchor =
      needs.getPortAnchorOverride?.(nodeId, portId) ??
      measurePort(node, role, portId, presentedFrames.getNodeFrame).lineAnchor
    const center = worldToScreen(anchor, viewport)
    writeRail(element, measurePortRail({ ...port, center, node, zoom: viewport.zoom }))
    // Blocked and waiting ports carry no anchor attributes.
    writeAnchor(element, state === 'blocked' || state === 'waiting' ? null : anchor)
    // The stored point is the centre of the dot, 16 pixels outwards from the anchor, and not the
    // anchor itself.
    screenCentres.set(key, { x: center.x + outwards(role) * RAIL.dotOffset, y: center.y })
  }

  function layOutAll(): void {
    if (!suspended) for (const [key, { element, port }] of ports) layOut(key, element, port)
  }

  function markContainer(): void {
    container?.setAttribute('data-canvas-v3-connection-port-presentation', suspended ? 'suspended' : 'ready')
  }

  function onInteraction(kind: SceneInteraction['kind']): void {
    suspended = MOVING_KINDS.includes(kind)
    // By now suspended has its new value, so the ports are placed again when movement ends. The
    // container is marked "ready" after that, once the positions are right.
    layOutAll()
    markContainer()
  }

  return Object.freeze<PortPresentationManager>({
    bind: () =>
      releaseAll(
        domRegistry.subscribeInteraction(onInteraction),
        domRegistry.subscribeViewport(layOutAll),
        presentedFrames.subscribe(() => layOutAll()),
      ),
    layOutAll,
    setContainer(element) {
      container = element
      markContainer()
    },
    setPort(key, element, port) {
      if (!element || !port) {
        ports.delete(key)
        screenCentres.delete(key)
        return
      }
      // The port is registered even while suspended; the next layout after the movement places it.
      ports.set(key, { element, port })
      if (!suspended) layOut(key, element, port)
    },
    getScreenCenter: (key) => screenCentres.get(key),
  })
}
