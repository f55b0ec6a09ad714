// Camera moves that show nodes. The deferred ones give way to a user who acts in between.

import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import type { SceneSnapshot, SceneStore, SceneViewport } from '#shared/canvas/scene/types.ts'
import type { Frame } from '#shared/canvas/types.ts'
import { NAVIGATION_DURATION_MS } from '../../engine/constants.ts'
import type { CanvasInputController } from '../../engine/input/canvas-input-controller.ts'
import { measureFocusOverlayInsets, type FocusAttachments } from './attachments.ts'
import { planNodeFocusViewport, planTargetsFocusViewport, type FocusPlacement, type FocusPlan } from './focus-plans.ts'
import { measureCanvasFreeRegion } from './visible-region.ts'

export type FocusController = Pick<
  CanvasInputController,
  'navigateViewportTo' | 'getUserInteractionRevision' | 'isCanvasGestureActive'
>

/**
 * Root and controller may be null, as before the canvas is mounted; the functions here then do
 * nothing and those with a result return false.
 */
export interface FocusStage {
  readonly sceneStore: Pick<SceneStore, 'getSnapshot'>
  readonly root: HTMLElement | null
  readonly controller: FocusController | null
}

type Owner = 'user' | 'assistant'
type ScheduleFrame = (callback: () => void) => unknown

/**
 * Where matchMedia does not exist the answer is false. It is asked anew for each move, so a
 * changed system setting counts from the next one.
 */
export const prefersReducedMotion = (): boolean =>
  globalThis.matchMedia?.('(prefers-reduced-motion: reduce)').matches ?? false
export const navigationDuration = (): number => (prefersReducedMotion() ? 0 : NAVIGATION_DURATION_MS)
const nextFrame: ScheduleFrame = (callback) => requestAnimationFrame(callback)

/** A picture's card follows its aspect ratio, so it is not the stored frame. */
export function restingFrameOf({ nodesById }: SceneSnapshot, nodeId: string): Frame | null {
  const node = nodesById.get(nodeId)
  return node ? visibleNodeFrame(node) : null
}

/**
 * Turns a plan into the answer callers get: true without a move when the target is in view, false
 * when no viewport could be found, and otherwise whatever the controller says to the move.
 */
function follow(plan: FocusPlan, controller: FocusController, owner: Owner): boolean {
  if (plan.status !== 'target') return plan.status === 'already-visible'
  return controller.navigateViewportTo(plan.viewport, navigationDuration(), { owner })
}

/** True when the target is in view or a move towards it has begun. */
export function navigateToNodeFocus(
  request: Omit<FocusStage, 'sceneStore'> & {
    readonly viewport: SceneViewport
    readonly targetFrame: Frame | null | undefined
    readonly placement?: FocusPlacement
    readonly attachments?: FocusAttachments
  },
): boolean {
  const { root, controller, viewport, targetFrame, placement, attachments } = request
  if (!root || !controller || !targetFrame) return false
  // Panels are measured at the time of the move, since they may have opened or closed since the
  // last one.
  const { insets } = measureCanvasFreeRegion({ canvasRoot: root, viewport })
  return follow(planNodeFocusViewport({ viewport, insets, targetFrame, placement, attachments }), controller, 'user')
}

interface NodeRequest extends FocusStage {
  readonly nodeId: string
  readonly placement?: FocusPlacement
}

/**
 * Reads viewport, attachments and frame at the moment of the call, so it belongs after layout. A
 * presented frame takes precedence over the resting one, and the move counts as the user's.
 */
export function focusNodeAfterLayout(request: NodeRequest & { readonly presentedFrame?: Frame | null }): boolean {
  const scene = request.sceneStore.getSnapshot()
  return navigateToNodeFocus({
    ...request,
    viewport: scene.viewport,
    attachments: measureFocusOverlayInsets(request.root, request.nodeId),
    targetFrame: request.presentedFrame ?? restingFrameOf(scene, request.nodeId),
  })
}

export interface DeferredFocus extends NodeRequest {
  readonly isCurrent: () => boolean
  readonly readPresentedFrame?: () => Frame | null
  readonly shouldFocusAfterLayout?: () => boolean
  readonly scheduleFrame?: ScheduleFrame
}

/** Waits two frames, in which the node's toolbar and editor get their size. */
export function scheduleNodeFocusAfterLayout(request: DeferredFocus): boolean {
  const { root, controller, isCurrent, scheduleFrame = nextFrame, shouldFocusAfterLayout = () => true } = request
  if (!root || !controller) return false
  // Taken when the focus is requested; any later user action changes the number and cancels the
  // focus.
  const revision = controller.getUserInteractionRevision()
  // Asked in both frames, because the root can be removed, the request replaced or a gesture begun
  // in either gap.
  const undisturbed = () =>
    root.isConnected &&
    isCurrent() &&
    controller.getUserInteractionRevision() === revision &&
    !controller.isCanvasGestureActive()
  // The presented frame and the caller's last word are read only here, so they reflect the
  // finished layout.
  const focus = () => {
    if (undisturbed() && shouldFocusAfterLayout())
      focusNodeAfterLayout({ ...request, presentedFrame: request.readPresentedFrame?.() })
  }
  scheduleFrame(() => undisturbed() && scheduleFrame(focus))
  // True means that the focus was scheduled; it can still be dropped in either frame.
  return true
}

export interface OperationFocus extends FocusStage {
  readonly nodeIds: readonly string[]
  /** The user's interaction revision when the operation began. */
  readonly interactionRevision: number
  readonly prepareInspection?: () => void
  readonly owner?: Owner
}

/**
 * Shows the nodes an operation has touched, unless the user has acted since it began. It is all or
 * nothing: one missing node prevents the move.
 */
export function focusNodesAfterOperation(request: OperationFocus): boolean {
  const { sceneStore, root, controller, nodeIds, owner = 'assistant' } = request
  if (!root || !controller || controller.getUserInteractionRevision() !== request.interactionRevision) return false
  const scene = sceneStore.getSnapshot()
  const { viewport } = scene
  // A node that no longer exists adds no frame, so the list comes out shorter than the ids. Three
  // ids with one node deleted give two frames, and the next check returns false.
  const targetFrames = nodeIds.flatMap((id) => restingFrameOf(scene, id) ?? [])
  if (nodeIds.length === 0 || targetFrames.length < nodeIds.length) return false
  // Runs only once the move is known to have targets, and before panels and attachments are
  // measured, so layout changes it makes at once are counted. Viewport and frames were read before
  // it.
  request.prepareInspection?.()
  const single = nodeIds.length === 1
  // Only a lone node has its attachments measured; a group is fitted by its frames alone. Centring
  // is requested, so a group already in view is moved to the middle too.
  const plan = planTargetsFocusViewport({
    viewport,
    insets: measureCanvasFreeRegion({ canvasRoot: root, viewport }).insets,
    targetFrames,
    behavior: single ? 'center-single' : 'fit-affected',
    attachments: single ? measureFocusOverlayInsets(root, nodeIds[0]!) : undefined,
    centerTargets: true,
  })
  return follow(plan, controller, owner)
}

/** For a tool window that closes over the nodes it has edited. */
export function focusSelectedNodesAfterFrames(request: FocusStage & { readonly nodeIds: readonly string[] }): void {
  const { sceneStore, root, controller, nodeIds } = request
  if (!root || !controller || nodeIds.length === 0) return
  // Gives the keyboard back to the canvas without letting the browser scroll the page to it.
  root.focus({ preventScroll: true })
  // Read now and compared two frames later by focusNodesAfterOperation, so a user action in
  // between cancels the move.
  const interactionRevision = controller.getUserInteractionRevision()
  const focus = () => {
    const { selection } = sceneStore.getSnapshot()
    // The nodes must all still be selected, though others may be as well. A changed selection
    // means the user has turned to something else.
    if (root.isConnected && !controller.isCanvasGestureActive() && nodeIds.every((id) => selection.nodeIds.has(id)))
      focusNodesAfterOperation({ ...request, interactionRevision, owner: 'user' })
  }
  nextFrame(() => nextFrame(focus))
}
