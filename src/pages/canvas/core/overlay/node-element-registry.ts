/*
 * Keeps page elements aligned with canvas nodes by writing position, size, stacking order, slice
 * marks and clip paths into their styles. Registering an element places it at once; after that the
 * sync methods go over the registered elements with the snapshot they are given. Placing does not
 * renew clips, so a frame that moves nodes needs both `syncNodeFrames` and `syncOcclusion`. Camera
 * and interaction values sit in stores, which lets a late subscriber start from the current value
 * and hear only of changes.
 */
import { CARD_CORNER_RADIUS } from '#shared/canvas/constants.ts'
import { framesIntersect } from '#shared/canvas/layout/frames.ts'
import { equalValues } from '#shared/canvas/scene/freeze.ts'
import type { RuntimeNode, SceneInteraction, SceneSnapshot, SceneViewport } from '#shared/canvas/scene/types.ts'
import type { Frame } from '#shared/canvas/types.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { SLICE_RADIUS, viewportRasterFactor } from '../../engine/constants.ts'
import type { NodeElementSync, PresentedFrames, PresentedSlice } from '../../engine/ports.ts'
import { FULLY_CLIPPED, occlusionClipPath, type Occluder } from './occlusion.ts'

export interface NodeElementOptions {
  /** Gives the element the node's size; true unless given. */
  readonly syncSize?: boolean
  /** Clips the element where a higher node covers its node. */
  readonly occlusion?: boolean
}

export type ViewportQuality = Pick<SceneViewport, 'zoom' | 'deviceScaleFactor'>
/** The listener is called at once when there is a value already. */
type Follow<Value> = (listener: (value: Value) => void) => Release

/** Keeps page elements over their nodes. The frame loop drives it; it never reads the page's layout. */
export interface NodeElementRegistry extends NodeElementSync {
  readonly registerNodeElement: (nodeId: string, element: HTMLElement, options?: NodeElementOptions) => Release
  /** A container that carries the camera's transform. */
  readonly registerWorldElement: (element: HTMLElement) => Release
  /**
   * Tells of pans as well as zooms, so listeners should be cheap.
   */
  readonly subscribeViewport: Follow<SceneViewport>
  readonly subscribeInteraction: Follow<SceneInteraction['kind']>
  /**
   * Tells only when the zoom itself has changed, and stays quiet during a pan.
   */
  readonly subscribeViewportLod: Follow<number>
  /**
   * Tells when the raster factor or the device scale changes. The zoom it carries can lag behind
   * the camera, since a zoom within the same factor is not told.
   */
  readonly subscribeViewportQuality: Follow<ViewportQuality>
}

export interface NodeElementRegistryNeeds extends Omit<PresentedFrames, 'getPresentedGroupFrame'> {
  readonly getSnapshot: () => SceneSnapshot
  /**
   * Narrows the search for covering nodes. It may return too many, because each one is tested
   * again, but a node it leaves out will not clip anything.
   */
  readonly queryNodeIds?: (frame: Frame) => Iterable<string>
}

const TOLERANCE = 0.0001
const px = (length: number) => `${length}px`
const differs = (a: number, b: number) => Math.abs(a - b) > TOLERANCE

const SLICE_ATTRIBUTES = Object.entries<(slice: PresentedSlice) => unknown>({
  'data-canvas-v3-accordion-role': ({ role }) => role,
  'data-canvas-v3-accordion-target-collapsed': ({ targetCollapsed }) => targetCollapsed,
  'data-canvas-v3-accordion-transitioning': ({ transitioning }) => transitioning,
})

/**
 * Places the content relative to the visible part: content at x 0 in a slice visible from x 30
 * gives -30px. Sizes are kept at 1 or more.
 */
const SLICE_LENGTHS = Object.entries<(slice: PresentedSlice) => number>({
  '--canvas-v3-accordion-content-x': ({ contentFrame, visibleFrame }) => contentFrame.x - visibleFrame.x,
  '--canvas-v3-accordion-content-y': ({ contentFrame, visibleFrame }) => contentFrame.y - visibleFrame.y,
  '--canvas-v3-accordion-content-width': ({ contentFrame }) => Math.max(1, contentFrame.width),
  '--canvas-v3-accordion-content-height': ({ contentFrame }) => Math.max(1, contentFrame.height),
})

/**
 * Without a slice all marks are removed, so an element whose node has left its group keeps nothing
 * of its old role.
 */
function markSlice(element: HTMLElement, slice: PresentedSlice | null): void {
  for (const [name, read] of SLICE_ATTRIBUTES) {
    if (slice) element.setAttribute(name, String(read(slice)))
    else element.removeAttribute(name)
  }
  for (const [name, read] of SLICE_LENGTHS) {
    if (slice) element.style.setProperty(name, px(read(slice)))
    else element.style.removeProperty(name)
  }
  // A slice, or a member still in transition, cannot be reached with Tab; `tabIndex` on other
  // kinds of element is left alone.
  if (element.classList.contains('canvas-v3-node-hit'))
    element.tabIndex = slice?.role === 'slice' || slice?.transitioning ? -1 : 0
}

/**
 * Clipping alone would still let the keyboard reach a covered element, so a full clip also makes
 * it inert. A partly covered one stays usable.
 */
function setClip(element: HTMLElement, clipPath: string): void {
  element.style.clipPath = clipPath
  element.inert = clipPath === FULLY_CLIPPED
}

function moveWorld(element: HTMLElement, { x, y, zoom }: SceneViewport): void {
  element.style.transform = `translate3d(${x}px, ${y}px, 0) scale(${zoom})`
}

/**
 * Null means that no value has come yet, so the first call is put off until one is set.
 */
function following<Value>(store: ReadableStore<Value | null>): Follow<Value> {
  return (listener) => {
    const tell = () => {
      const value = store.getSnapshot()
      if (value !== null) listener(value)
    }
    const release = store.subscribe(tell)
    tell()
    return release
  }
}

/**
 * Decides what covers an element and writes its clip path, remembering for each element the
 * geometry last used. Both caches are weak, so they keep neither removed elements nor old node
 * maps alive.
 */
function createClipper(needs: NodeElementRegistryNeeds) {
  const clipKeys = new WeakMap<HTMLElement, string>()
  /** Built only when two overlapping nodes have the same `zIndex`: a drag makes a new node map in every frame. */
  const stackingOrders = new WeakMap<object, ReadonlyMap<string, number>>()

  function liesAbove({ nodesById }: SceneSnapshot, other: RuntimeNode, node: RuntimeNode): boolean {
    if (other.zIndex !== node.zIndex) return other.zIndex > node.zIndex
    // On equal `zIndex` the node that comes later in the map lies on top. The order is cached by
    // the map object, so a snapshot with a new map gets a fresh one.
    const order = stackingOrders.get(nodesById) ?? new Map([...nodesById.keys()].map((id, index) => [id, index]))
    stackingOrders.set(nodesById, order)
    return order.get(other.id)! > order.get(node.id)!
  }

  // The visible part of a slice goes before the presented frame, and that before the frame in the
  // scene. Null means that the node is not presented, so it neither shows nor covers anything.
  function visibleFrameOf({ id, frame }: RuntimeNode): Frame | null {
    if (!needs.isNodePresented(id)) return null
    return needs.getPresentedSlice(id)?.visibleFrame ?? needs.getPresentedFrame(id) ?? frame
  }

  function occludersOf(snapshot: SceneSnapshot, node: RuntimeNode, frame: Frame): Occluder[] {
    return [...(needs.queryNodeIds?.(frame) ?? snapshot.nodesById.keys())].flatMap((id) => {
      // Skips the node itself, and ids from the query that this snapshot does not hold.
      const other = id === node.id ? undefined : snapshot.nodesById.get(id)
      const cover = other && visibleFrameOf(other)
      if (!cover || !framesIntersect(cover, frame) || !liesAbove(snapshot, other, node)) return []
      return { ...cover, radius: needs.getPresentedSlice(id)?.role === 'slice' ? SLICE_RADIUS : CARD_CORNER_RADIUS }
    })
  }

  // Forgetting the key makes the next `clip` write its path again, even if the geometry is the
  // same as before.
  function reset(element: HTMLElement, clipPath: string): void {
    clipKeys.delete(element)
    setClip(element, clipPath)
  }

  function clip(snapshot: SceneSnapshot, nodeId: string, element: HTMLElement): void {
    const node = snapshot.nodesById.get(nodeId)
    const frame = node && visibleFrameOf(node)
    // A node that is gone or not presented hides its element completely.
    if (!frame) return reset(element, FULLY_CLIPPED)
    const occluders = occludersOf(snapshot, node, frame)
    const figures = occluders.flatMap(({ x, y, width, height, radius }) => [x, y, width, height, radius])
    // The path depends on nothing but these numbers, so an equal key means the style is already
    // right. Camera movement does not alter them, so panning costs no polygon work.
    const key = [frame.x, frame.y, frame.width, frame.height, ...figures].join(':')
    if (clipKeys.get(element) === key) return
    clipKeys.set(element, key)
    setClip(element, occlusionClipPath(frame, occluders))
  }

  return { clip, reset }
}

export function createNodeElementRegistry(needs: NodeElementRegistryNeeds): NodeElementRegistry {
  // One node can have several elements, each with its own options.
  const registered = new Map<string, Map<HTMLElement, Required<NodeElementOptions>>>()
  const worldElements = new Set<HTMLElement>()
  const clipper = createClipper(needs)
  const viewports = createStore<SceneViewport | null>(null)
  const lodZooms = createStore<number | null>(null)
  // Starts with a value instead of null, so subscribers are called at once; the qualities store
  // does the same.
  const interactions = createStore<SceneInteraction['kind']>('idle')
  const qualities = createStore<ViewportQuality>({ deviceScaleFactor: 1, zoom: 1 })

  // Leaves the element as it was if the snapshot has no such node. The presented frame wins over
  // the scene's, so the element follows what is drawn, and a negative `zIndex` is raised to 0.
  function place(snapshot: SceneSnapshot, nodeId: string, element: HTMLElement, syncSize: boolean): void {
    const node = snapshot.nodesById.get(nodeId)
    if (!node) return
    const { x, y, width, height } = needs.getPresentedFrame(nodeId) ?? node.frame
    Object.assign(element.style, { left: px(x), top: px(y), zIndex: String(Math.max(0, node.zIndex)) })
    if (syncSize) Object.assign(element.style, { width: px(Math.max(1, width)), height: px(Math.max(1, height)) })
    markSlice(element, needs.getPresentedSlice(nodeId))
  }

  function unregister(nodeId: string, element: HTMLElement): void {
    const elements = registered.get(nodeId)
    // The options must be read before the element is deleted, since they tell whether there is a
    // clip to clear. Position and size stay on the element.
    if (elements?.get(element)?.occlusion) clipper.reset(element, '')
    elements?.delete(element)
    if (elements?.size === 0) registered.delete(nodeId)
  }

  return Object.freeze<NodeElementRegistry>({
    registerNodeElement(nodeId, element, { syncSize = true, occlusion = false } = {}) {
      registered.set(nodeId, (registered.get(nodeId) ?? new Map()).set(element, { syncSize, occlusion }))
      place(needs.getSnapshot(), nodeId, element, syncSize)
      // Clips at once, so the element does not lie over a covering node until the next
      // `syncOcclusion`.
      if (occlusion) clipper.clip(needs.getSnapshot(), nodeId, element)
      return () => unregister(nodeId, element)
    },
    registerWorldElement(element) {
      worldElements.add(element)
      // Before the first camera sync there is no stored viewport, so the one in the scene is used.
      moveWorld(element, viewports.getSnapshot() ?? needs.getSnapshot().viewport)
      return () => void worldElements.delete(element)
    },
    subscribeViewport: following(viewports),
    subscribeInteraction: following(interactions),
    subscribeViewportLod: following(lodZooms),
    subscribeViewportQuality: following(qualities),
    syncInteraction: interactions.set,
    syncNodeFrames(snapshot, nodeIds) {
      // The set drops repeated ids, and ids without registered elements are passed over.
      for (const nodeId of new Set(nodeIds ?? registered.keys())) {
        for (const [element, { syncSize }] of registered.get(nodeId) ?? []) place(snapshot, nodeId, element, syncSize)
      }
    },
    // Goes through every clipped element and not just those of moved nodes, because moving one
    // node changes what it covers. Unchanged elements stop at the key comparison.
    syncOcclusion(snapshot) {
      for (const [nodeId, elements] of registered) {
        for (const [element, { occlusion }] of elements) if (occlusion) clipper.clip(snapshot, nodeId, element)
      }
    },
    syncWorldTransform(viewport) {
      for (const element of worldElements) moveWorld(element, viewport)
      // Infinity makes the first zoom count as a change. The comparison is with the zoom last
      // told, so tiny steps add up: from 1, a step to 1.00006 is silent and 1.00012 is told.
      if (differs(viewport.zoom, lodZooms.getSnapshot() ?? Infinity)) lodZooms.set(viewport.zoom)
      // Stores a frozen copy, so later comparisons do not depend on the caller's object staying
      // unchanged.
      if (!equalValues(viewport, viewports.getSnapshot())) viewports.set(Object.freeze({ ...viewport }))
    },
    syncViewportQuality(viewport) {
      const last = qualities.getSnapshot()
      const sameFactor = viewportRasterFactor(viewport) === viewportRasterFactor(last)
      if (!sameFactor || differs(viewport.deviceScaleFactor, last.deviceScaleFactor))
        qualities.set(Object.freeze({ ...viewport }))
    },
  })
}
