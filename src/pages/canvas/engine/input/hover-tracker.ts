/*
 * Holds the hovered node, the hovered link and the keyboard's node in a single record that is
 * replaced on change. Pointer samples are hit-tested through a per-frame queue, scene changes
 * check the held ids again, and focus events set the keyboard's node. These paths meet in one
 * function that compares the old and new record, then tells node listeners and the link callback
 * separately.
 */
import type { SceneInteraction, SceneStore } from '#shared/canvas/scene/types.ts'
import { boundsOfFrame } from '#shared/canvas/scene/viewport.ts'
import type { Point } from '#shared/canvas/types.ts'
import { createStore } from '#shared/kit/store.ts'
import { CANVAS_ATTRIBUTES, screenToWorldDistance } from '../constants.ts'
import { containsPoint, inflate } from '../frame/boxes.ts'
import { listen, releaseAll } from '#pages/ui/listeners.ts'
import {
  closestValue,
  isExcludedOverlay,
  latestPerFrame,
  worldPointOver,
  type FrameTurnNeeds,
  type PointerSample,
} from '../interaction/pointer.ts'
import type { PointerTargets } from './pointer-targets.ts'

/** A node stays hovered this far beyond its border, so that the pointer can reach its ports. */
const HOVER_MARGIN_PX = 32
/**
 * While one of these runs, followScene clears the whole record, the keyboard's node included.
 */
const MOVING_KINDS: readonly SceneInteraction['kind'][] = ['panning', 'dragging', 'zooming']

export interface HoverTrackerNeeds extends FrameTurnNeeds {
  readonly root: HTMLElement
  readonly sceneStore: Pick<SceneStore, 'getSnapshot' | 'subscribe'>
  readonly targets: PointerTargets
  readonly onEdgeHoverChange?: (edgeId: string) => void
}

/** Which node or link the pointer is over, and which node the keyboard is on. An empty id means none. */
export interface HoverTracker {
  readonly record: (event: PointerSample) => void
  readonly clear: () => void
  readonly getHoveredNodeId: () => string
  readonly getHoveredEdgeId: () => string
  readonly getKeyboardNodeId: () => string
  readonly setKeyboardNode: (nodeId: string) => void
  /** Listeners hear of the hovered node and the keyboard node. */
  readonly subscribe: (listener: () => void) => () => void
  readonly dispose: () => void
}

interface Hover {
  readonly node: string
  readonly keyboardNode: string
  readonly edge: string
}

const NO_HOVER: Hover = { node: '', keyboardNode: '', edge: '' }

export function createHoverTracker({ root, sceneStore, targets, ...needs }: HoverTrackerNeeds): HoverTracker {
  // A bare counter that serves as a signal. Listeners learn that something changed and read the
  // ids through the getters.
  const nodeChanges = createStore(0)
  const moves = latestPerFrame(needs, (event: PointerSample) => change(hoverAt(event)))
  const presentedOrNone = (nodeId: string) => (targets.isPresented(nodeId) ? nodeId : '')
  let hover = NO_HOVER
  let lastViewport = sceneStore.getSnapshot().viewport

  // Fields left out of the changes keep their value. The new record is in place before anyone is
  // told, so a listener that calls a getter sees the new ids.
  function change(changes: Partial<Hover>): void {
    const before = hover
    hover = { ...hover, ...changes }
    if (hover.edge !== before.edge) needs.onEdgeHoverChange?.(hover.edge)
    if (hover.node !== before.node || hover.keyboardNode !== before.keyboardNode)
      nodeChanges.set(nodeChanges.getSnapshot() + 1)
  }

  function clear(): void {
    // A sample still waiting for its frame would otherwise bring the hover back after it was
    // cleared.
    moves.drop()
    change(NO_HOVER)
  }

  function staysHovered(point: Point, zoom: number): boolean {
    const frame = targets.isPresented(hover.node) ? targets.frameOf(hover.node) : null
    return (
      frame !== null &&
      containsPoint(inflate(boundsOfFrame(frame), screenToWorldDistance(HOVER_MARGIN_PX, zoom)), point)
    )
  }

  // What it leaves out matters: a result without keyboardNode keeps the keyboard's node, while
  // NO_HOVER clears that too.
  function hoverAt(event: PointerSample): Partial<Hover> {
    const { interaction, viewport } = sceneStore.getSnapshot()
    if (interaction.kind !== 'idle' || root.getAttribute(CANVAS_ATTRIBUTES.spacePan) === 'armed') return NO_HOVER
    const point = worldPointOver(root, event, viewport)
    if (!point) return { node: '', edge: '' }
    // A port is looked up before the overlay check and before the hit test, so it hovers its node
    // even where it lies outside the frame or inside an excluded overlay.
    const portNode = presentedOrNone(closestValue(event.target, CANVAS_ATTRIBUTES.connectionNodeId))
    if (!portNode && isExcludedOverlay(event.target)) return NO_HOVER
    const node = portNode || targets.nodeAt(point)
    if (node) return { ...NO_HOVER, node }
    // Within the margin of the hovered node the links are not tested, so a link that runs there
    // does not take the hover away on the pointer's way to a port.
    return staysHovered(point, viewport.zoom) ? { edge: '' } : { node: '', edge: targets.edgeAt(point) ?? '' }
  }

  function followScene(): void {
    const { interaction, viewport, edgesById } = sceneStore.getSnapshot()
    // Compared by identity with the viewport of the last scene change. Once the view has moved,
    // another part of the world lies under a resting pointer, so the link is dropped, while a node
    // stays as long as it is presented.
    const keepsEdge = viewport === lastViewport && edgesById.has(hover.edge)
    lastViewport = viewport
    if (MOVING_KINDS.includes(interaction.kind)) return clear()
    change({
      node: presentedOrNone(hover.node),
      keyboardNode: presentedOrNone(hover.keyboardNode),
      edge: keepsEdge ? hover.edge : '',
    })
  }

  function focusin({ target }: FocusEvent): void {
    // Focus that the browser does not show, as after most mouse clicks, does not make a keyboard
    // node.
    if (!(target instanceof Element) || !target.matches(':focus-visible')) return
    const named =
      closestValue(target, CANVAS_ATTRIBUTES.nodeId) || closestValue(target, CANVAS_ATTRIBUTES.connectionNodeId)
    // Focus on a presented node takes the hover over from the pointer. Focus on something else in
    // the canvas clears the keyboard's node and leaves the pointer's hover alone.
    change(targets.isPresented(named) ? { keyboardNode: named, node: '' } : { keyboardNode: '' })
  }

  function focusout({ relatedTarget }: FocusEvent): void {
    // Focus that moves within the root is left to focusin. A null relatedTarget means that it went
    // to no element of the page, and the keyboard's node is cleared.
    if (!(relatedTarget instanceof Node && root.contains(relatedTarget))) change({ keyboardNode: '' })
  }

  const unbind = releaseAll(sceneStore.subscribe(followScene), listen(root, { focusin, focusout, pointerleave: clear }))
  return Object.freeze<HoverTracker>({
    record: moves.push,
    clear,
    getHoveredNodeId: () => hover.node,
    getHoveredEdgeId: () => hover.edge,
    getKeyboardNodeId: () => hover.keyboardNode,
    setKeyboardNode: (nodeId) => change({ keyboardNode: presentedOrNone(nodeId), node: '' }),
    subscribe: nodeChanges.subscribe,
    dispose: releaseAll(clear, unbind),
  })
}
