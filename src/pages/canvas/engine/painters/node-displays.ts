import { Container } from 'pixi.js'
import { equalFrames } from '#shared/canvas/layout/frames.ts'
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import { productionNodeKind } from '#shared/canvas/nodes/node-types.ts'
import type { Frame } from '#shared/canvas/types.ts'
import { startSlices, type Slices } from '#shared/kit/slices.ts'
import type { MeasuringHooks } from '#shared/measuring/hooks.ts'
import type { MaterialLayerNeeds, PresentedFrames } from '../ports.ts'
import type { NodeInput } from '../renderer/node-layer-input.ts'
import { fitCardToZoom } from './cards/card-painting.ts'
import { advanceNodeFrameMotion } from './cards/frame-motion.ts'
import { hideTitle, sharpenIdentityLabel, updateIdentityLabel } from './cards/identity-label.ts'
import {
  createNodeDisplayState,
  destroyNodeDisplayState,
  tryMoveNodeDisplay,
  type CardInput,
  type NodeDisplayState,
} from './cards/node-display-state.ts'
import { applyPresentedSlice } from './cards/slice-painting.ts'
import { drawnZoomOf } from './detail-steps.ts'
import { createDraggedNodes } from './dragged-nodes.ts'
import { FAR_ZOOM } from './look.ts'
import type { createNodePainter } from './node-painter.ts'
import { createNodeResidency } from './node-residency.ts'
import { textureBytes } from './pictures/picture-sizes.ts'
import type { SurfaceView } from './surfaces/surface-layer.ts'

/** Every node has one of these; only those in or lately in view have a state. */
interface NodeDisplay {
  readonly container: Container
  input: CardInput
  state: NodeDisplayState | null
  /** Something that the input does not show has changed, or the last paint was a slice's. */
  stale: boolean
  /** A generation node that changed on this canvas: its result is loaded and confirmed wherever the user looks. */
  watched: boolean
}

export interface NodeDisplayNeeds extends MaterialLayerNeeds, Pick<PresentedFrames, 'getPresentedSlice'> {
  readonly getView: () => SurfaceView
  readonly getEditedIds: () => { readonly title: string; readonly table: string }
  readonly paintNode: ReturnType<typeof createNodePainter>
  /** Lets go of what others hold for a state that is about to be destroyed. */
  readonly releaseState: (state: NodeDisplayState) => void
  readonly onFramesChanged: (isInView?: boolean) => void
  readonly performanceInstrumentation?: Pick<MeasuringHooks, 'onNodeDisplay'>
}

/** An opened canvas can show hundreds, which come over several frames. */
const CARDS_BUILT_PER_FRAME = 40
/** As many as a pan brings are built at once: every frame that adds cards puts the draw list together anew. */
const CARDS_BUILT_AT_ONCE = 72

/** Less than a third of a frame's time. */
const AHEAD_SLICE_MS = 4

export type NodeDisplays = ReturnType<typeof createNodeDisplays>

const cardInputOf = ({ source, selected }: NodeInput): CardInput => ({
  source,
  selected,
  frame: visibleNodeFrame(source),
})

/** Decides when a node is painted: not before it comes into view, and not again when it has only moved. */
export function createNodeDisplays(needs: NodeDisplayNeeds) {
  const { getView, getPresentedSlice, isCompatibility, performanceInstrumentation: measure } = needs
  const displays = new Map<string, NodeDisplay>()
  const dragged = createDraggedNodes()
  const residency = createNodeResidency({ evict })
  /** In view and still to be built. */
  const waiting = new Set<NodeDisplay>()
  let buildsLeft = CARDS_BUILT_PER_FRAME
  /** Told by the next frame, so that one card that cannot be drawn leaves the others whole. */
  const failures: unknown[] = []
  /** Out of view, but a pan was about to reach them. */
  let ahead: ReadonlySet<string> = new Set()
  const isVisible = (nodeId: string) => getView().visibleNodeIds.has(nodeId)
  const resolveState = (nodeId: string) => displays.get(nodeId)?.state ?? null

  function evict(nodeId: string): void {
    const display = displays.get(nodeId)
    if (!display?.state) return
    needs.releaseState(display.state)
    destroyNodeDisplayState(display.state)
    display.state = null
    measure?.onNodeDisplay?.('evict', nodeId)
  }

  function rest({ nodeId, sprite }: NodeDisplayState): void {
    residency.rest(nodeId, textureBytes(sprite.getTexture()))
  }

  function advanceFrame(state: NodeDisplayState, { source, frame }: CardInput): Frame {
    const animated = productionNodeKind(source) && isVisible(source.id) && !needs.getReducedMotion()
    const suppress = !animated || getPresentedSlice(source.id) !== null
    const motion = advanceNodeFrameMotion(state, frame, performance.now(), suppress)
    if (motion.changed) needs.onFramesChanged()
    // As a change of surface, so that the page elements over the node follow its shape.
    if (motion.needsFrame) needs.markDirty('surface', [source.id])
    return motion.frame
  }

  function paint(display: NodeDisplay): void {
    waiting.delete(display)
    const { source, selected } = display.input
    const { deviceScaleFactor } = getView()
    const zoom = drawnZoomOf(getView(), source.id)
    const edited = needs.getEditedIds()
    const isNew = display.state === null
    const state = (display.state ??= createNodeDisplayState(source.id, display.container, zoom <= FAR_ZOOM))
    const frame = advanceFrame(state, display.input)
    const slice = getPresentedSlice(source.id)
    const { kind, title } = needs.paintNode(state, { source, selected, frame }, edited.table === source.id)
    updateIdentityLabel(state.identity, { kind, title, nodeWidth: frame.width, selected, zoom })
    if (isNew) sharpenIdentityLabel(state.identity, deviceScaleFactor)
    hideTitle(state.identity, edited.title === source.id)
    fitCardToZoom(state, zoom, isCompatibility())
    applyPresentedSlice(state, frame, slice, kind)
    display.container.zIndex = source.zIndex
    display.stale = slice !== null
    if (!isVisible(source.id)) rest(state)
    if (isNew) measure?.onNodeDisplay?.('build', source.id)
    measure?.onNodeDisplay?.('paint', source.id)
  }

  function attempt(step: (display: NodeDisplay) => void, display: NodeDisplay): void {
    try {
      step(display)
    } catch (error) {
      failures.push(error)
    }
  }

  function build(display: NodeDisplay): void {
    if (buildsLeft > 0) {
      buildsLeft -= 1
      return paint(display)
    }
    if (waiting.size === 0) needs.markDirty('surface')
    waiting.add(display)
  }

  /** Builds at once what waits for the next frames. */
  async function buildWaiting(slices: Slices): Promise<void> {
    for (const display of waiting) {
      attempt(paint, display)
      if (slices.isOver()) await slices.next()
    }
  }

  /** Between the frames, so that the one in which they come into view only has to draw them. */
  async function buildAhead(nodeIds: readonly string[]): Promise<void> {
    forgetAhead()
    const wanted = (ahead = new Set(nodeIds.filter((nodeId) => displays.get(nodeId)?.state === null)))
    const slices = startSlices(AHEAD_SLICE_MS)
    await slices.next()
    for (const nodeId of wanted) {
      if (ahead !== wanted) return
      const display = displays.get(nodeId)
      if (display?.state === null) attempt(paint, display)
      if (slices.isOver()) await slices.next()
    }
  }

  /** Those that the pan never reached. */
  function forgetAhead(): void {
    const unreached = [...ahead].filter((nodeId) => !isVisible(nodeId))
    ahead = new Set()
    for (const nodeId of unreached) {
      const display = displays.get(nodeId)
      if (display) leaveView(display)
    }
  }

  function create(item: NodeInput): Container {
    const container = new Container()
    const display: NodeDisplay = { container, input: cardInputOf(item), state: null, stale: false, watched: false }
    displays.set(item.id, display)
    const isInView = isVisible(item.id)
    needs.onFramesChanged(isInView)
    if (isInView) build(display)
    return container
  }

  function update(item: NodeInput): void {
    const display = displays.get(item.id)
    if (!display) return
    const { input: previous, state } = display
    const input = (display.input = cardInputOf(item))
    const moved = !equalFrames(previous.frame, input.frame)
    if (moved) needs.onFramesChanged()
    if (needs.getSnapshot().interaction.kind !== 'dragging') dragged.putBack()
    else if (moved && isVisible(item.id) && !isCompatibility()) dragged.lift(display.container)
    const mayMove = state && !display.stale && !isCompatibility() && !getPresentedSlice(item.id)
    if (mayMove && tryMoveNodeDisplay(state, previous, input)) return
    const runChanged = previous.source.content !== input.source.content && productionNodeKind(input.source)
    if (runChanged) display.watched = true
    if (state || runChanged || isVisible(item.id)) paint(display)
  }

  function destroy(nodeId: string): void {
    evict(nodeId)
    residency.forget(nodeId)
    const display = displays.get(nodeId)
    if (display) waiting.delete(display)
    display?.container.destroy()
    displays.delete(nodeId)
    needs.onFramesChanged()
  }

  /** A picture that has not come yet is given up, or those in view would queue behind it. */
  function leaveView(display: NodeDisplay): void {
    const { state, watched } = display
    waiting.delete(display)
    if (!state) return
    const isLoading = state.pictureSide > 0 && !state.sprite.getTexture() && !state.textureLoadFailed
    if (isLoading && !watched && !state.productionRunChrome) evict(state.nodeId)
    else rest(state)
  }

  function countMissing(last: SurfaceView): number {
    const { visibleNodeIds } = getView()
    if (visibleNodeIds === last.visibleNodeIds) return 0
    return [...visibleNodeIds].filter((nodeId) => displays.get(nodeId)?.state === null).length
  }

  function show(display: NodeDisplay): void {
    if (!display.state) return build(display)
    const { identity, nodeId } = display.state
    const hadTitle = identity.root.renderable
    fitCardToZoom(display.state, drawnZoomOf(getView(), nodeId), isCompatibility())
    if (!hadTitle) sharpenIdentityLabel(identity, getView().deviceScaleFactor)
  }

  function showView(last: SurfaceView): void {
    const { visibleNodeIds, zoom, heldBack } = getView()
    const due = [...waiting]
    waiting.clear()
    buildsLeft =
      due.length === 0 && countMissing(last) <= CARDS_BUILT_AT_ONCE ? CARDS_BUILT_AT_ONCE : CARDS_BUILT_PER_FRAME
    for (const display of due) if (isVisible(display.input.source.id)) attempt(show, display)
    const zoomed = zoom !== last.zoom && (Math.max(zoom, last.zoom) > FAR_ZOOM || isCompatibility())
    const looksChange = zoomed || heldBack !== last.heldBack
    if (visibleNodeIds === last.visibleNodeIds && !looksChange) return
    for (const nodeId of visibleNodeIds) {
      const entered = !last.visibleNodeIds.has(nodeId)
      const display = entered || looksChange ? displays.get(nodeId) : undefined
      if (entered) residency.forget(nodeId)
      if (display) attempt(show, display)
    }
    for (const nodeId of last.visibleNodeIds) {
      const display = visibleNodeIds.has(nodeId) ? undefined : displays.get(nodeId)
      if (display) leaveView(display)
    }
  }

  function followView(last: SurfaceView): void {
    showView(last)
    const failed = failures.splice(0)
    if (failed.length > 0) throw failed[0]
  }

  /** The next update of these nodes paints them whole. */
  function invalidate(nodeIds: readonly string[]): void {
    for (const nodeId of nodeIds) {
      const display = displays.get(nodeId)
      if (display) display.stale = true
    }
  }

  /** Outside a frame too: what is painted shows in whichever frame comes next. */
  function paintNow(nodeId: string): void {
    const display = displays.get(nodeId)
    if (display?.state) paint(display)
  }

  function getPaintedFrame(nodeId: string): Frame | null {
    const display = displays.get(nodeId)
    return display ? (display.state?.productionPaintedFrame ?? display.input.frame) : null
  }

  const has = (nodeId: string) => displays.has(nodeId)
  return Object.freeze({
    create,
    update,
    destroy,
    followView,
    getWaitingCount: () => waiting.size,
    buildWaiting,
    buildAhead,
    forgetAhead,
    isAhead: (nodeId: string) => ahead.has(nodeId) && !isVisible(nodeId),
    invalidate,
    paintNow,
    getPaintedFrame,
    resolveState,
    has,
  })
}
