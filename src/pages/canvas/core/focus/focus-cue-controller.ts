/*
 * Judges each cue and turns an accepted one into a single camera move, using only the functions it
 * was given. A cue passes first through judge, for its form, scope and novelty, and then through
 * execute, for the user's state, the free region, the plan and the navigation. The handled cue ids
 * and the disposed flag are the only state kept between calls. Whoever plans a cue takes the
 * interaction revision first and sends it along, so that execute can tell whether the user has
 * acted since.
 */
import { isUsableFrame } from '#shared/canvas/layout/frames.ts'
import type { SceneViewport } from '#shared/canvas/scene/types.ts'
import { screenToWorld } from '#shared/canvas/scene/viewport.ts'
import type { Frame, Point } from '#shared/canvas/types.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { NAVIGATION_DURATION_MS } from '../../engine/constants.ts'
import type { FocusAttachments } from './attachments.ts'
import { isFocusCue, MAX_FOCUS_REQUEST_TARGETS, type CuePresentation, type FocusCue } from './focus-cue.ts'
import { planTargetsFocusViewport } from './focus-plans.ts'
import { SMALLEST_USABLE_SIDE } from './placement.ts'
import { measureCanvasFreeRegion, type VisibleRegion } from './visible-region.ts'

export type CueRejection =
  | 'disposed'
  | 'invalid-cue'
  | 'scope-mismatch'
  | 'duplicate'
  | 'user-interaction-active'
  | 'user-interaction-superseded'
  | 'presentation-pending'
  | 'viewport-unavailable'
  | 'target-missing'
  | 'navigation-rejected'

/**
 * What judge answers; focusVerifiedTargets passes the first two on as a status and turns the
 * others into the reason of a rejection.
 */
type Verdict = 'started' | 'already-visible' | CueRejection

export type FocusOutcome = { readonly cueId: string } & (
  | { readonly status: 'started' | 'already-visible' }
  | { readonly status: 'rejected'; readonly reason: CueRejection }
)

export interface FocusCueNeeds {
  readonly workflowScopeKey: string
  readonly getCanvasRoot: () => HTMLElement | null
  readonly getViewport: () => SceneViewport
  readonly getNodeFrame: (nodeId: string) => Frame | null
  readonly getNodeFocusAttachments?: (nodeId: string) => FocusAttachments
  readonly prepareTargetPresentation?: (nodeId: string, presentation: CuePresentation) => boolean
  readonly getOverlayElements: () => readonly Element[]
  readonly getReducedMotion?: () => boolean
  readonly getUserInteractionRevision: () => number
  readonly isUserInteractionActive: () => boolean
  readonly navigateViewportTo: (viewport: SceneViewport, durationMs: number, onInterrupted: () => void) => boolean
  readonly interruptViewportNavigation?: (commit: boolean) => void
  readonly settleAssistantViewportNavigation?: () => void
  /**
   * Hears 'issued' for each call, then 'executed' for a started move or 'skipped' for any other
   * verdict, 'already-visible' included. 'canceled' comes when the navigation reports an
   * interruption.
   */
  readonly onFocusCue?: (event: 'issued' | 'skipped' | 'executed' | 'canceled') => void
}

/** Moves the camera for the assistant, at most once for each cue and never against the user. */
export interface AssistantFocusCueController {
  readonly workflowScopeKey: string
  readonly focusVerifiedTargets: (cue: unknown) => FocusOutcome
  readonly areTargetsReady: (nodeIds: readonly string[]) => boolean
  readonly settleBeforeOperation: () => void
  /** Null while the user is busy. */
  readonly getUserInteractionRevision: () => number | null
  readonly getVisibleInsertionPoint: () => Point | null
  /** What the shell's panels take from the canvas, in screen pixels. */
  readonly getFocusInsets: () => VisibleRegion['insets'] | null
  readonly dispose: () => void
}

/** After these a cue may come again. */
const LEAVE_CUE_OPEN: readonly Verdict[] = ['presentation-pending', 'viewport-unavailable', 'target-missing']

export function createAssistantFocusCueController(needs: FocusCueNeeds): AssistantFocusCueController {
  const { workflowScopeKey, getViewport, getNodeFrame, onFocusCue } = needs
  const handledCueIds = new Set<string>()
  let disposed = false

  function measureRegion(): VisibleRegion | null {
    const [canvasRoot, viewport] = [needs.getCanvasRoot(), getViewport()]
    // A viewport without an area cannot be planned for, so it counts as no region, like a missing
    // root.
    if (!canvasRoot || viewport.width <= 0 || viewport.height <= 0) return null
    return measureCanvasFreeRegion({ canvasRoot, viewport, overlayElements: needs.getOverlayElements() })
  }

  function execute({
    targetNodeIds,
    behavior,
    centerTargets,
    presentation = 'inspect',
    userInteractionRevision,
  }: FocusCue): Verdict {
    // The first id exists because isFocusCue has refused an empty list.
    const [firstId, single] = [targetNodeIds[0]!, targetNodeIds.length === 1]
    if (needs.isUserInteractionActive()) return 'user-interaction-active'
    // The numbers must be equal: a cue planned at 7 is refused when the revision is 8.
    if (userInteractionRevision !== needs.getUserInteractionRevision()) return 'user-interaction-superseded'
    // Only an explicit false holds the cue back; a missing function gives undefined and passes.
    // With several targets the first is prepared for 'inspect', whatever the cue names.
    if (needs.prepareTargetPresentation?.(firstId, single ? presentation : 'inspect') === false)
      return 'presentation-pending'
    // Must come before the viewport is read, so that the plan starts from where the camera stands
    // after the interruption.
    needs.interruptViewportNavigation?.(true)
    const region = measureRegion()
    if (!region) return 'viewport-unavailable'
    const targetFrames = targetNodeIds.map((id) => getNodeFrame(id))
    // One target without a usable frame refuses the whole cue; the camera does not go to the rest
    // alone.
    if (!targetFrames.every(isUsableFrame)) return 'target-missing'
    // Toolbar and editor room is asked for only when there is one target.
    const attachments = single ? needs.getNodeFocusAttachments?.(firstId) : undefined
    const plan = planTargetsFocusViewport({
      viewport: getViewport(),
      insets: region.insets,
      targetFrames,
      behavior,
      centerTargets,
      attachments,
    })
    if (plan.status !== 'target') return plan.status
    const duration = needs.getReducedMotion?.() ? 0 : NAVIGATION_DURATION_MS
    return needs.navigateViewportTo(plan.viewport, duration, () => onFocusCue?.('canceled'))
      ? 'started'
      : 'navigation-rejected'
  }

  function judge(cue: unknown): Verdict {
    if (disposed) return 'disposed'
    if (!isFocusCue(cue)) return 'invalid-cue'
    if (cue.scope.workflowScopeKey !== workflowScopeKey) return 'scope-mismatch'
    if (handledCueIds.has(cue.cueId)) return 'duplicate'
    // Entered before execute, so the same cue coming back in during that call is a duplicate.
    handledCueIds.add(cue.cueId)
    const verdict = execute(cue)
    // Other refusals keep the id: a cue turned down because the user was busy needs a new id to be
    // tried again.
    if (LEAVE_CUE_OPEN.includes(verdict)) handledCueIds.delete(cue.cueId)
    return verdict
  }

  return Object.freeze<AssistantFocusCueController>({
    workflowScopeKey,
    focusVerifiedTargets(cue) {
      onFocusCue?.('issued')
      // The cue may be anything at this point, so its id is read through asRecord and asText and
      // not from a checked cue.
      const [cueId, verdict] = [asText(asRecord(cue).cueId), judge(cue)]
      onFocusCue?.(verdict === 'started' ? 'executed' : 'skipped')
      return verdict === 'started' || verdict === 'already-visible'
        ? { cueId, status: verdict }
        : { cueId, status: 'rejected', reason: verdict }
    },
    // An empty list needs its own test, since every() is true for it.
    areTargetsReady: (nodeIds) =>
      !disposed &&
      nodeIds.length >= 1 &&
      nodeIds.length <= MAX_FOCUS_REQUEST_TARGETS &&
      nodeIds.every((id) => isUsableFrame(getNodeFrame(id))),
    settleBeforeOperation() {
      if (!disposed) needs.settleAssistantViewportNavigation?.()
    },
    getUserInteractionRevision: () =>
      disposed || needs.isUserInteractionActive() ? null : needs.getUserInteractionRevision(),
    getVisibleInsertionPoint() {
      const rect = disposed ? undefined : measureRegion()?.visibleRect
      if (!rect || Math.min(rect.width, rect.height) < SMALLEST_USABLE_SIDE) return null
      // The middle of the free part: x 100 and width 600 give 400 on the screen, which is then
      // turned into a world point.
      return screenToWorld({ x: rect.x + rect.width / 2, y: rect.y + rect.height / 2 }, getViewport())
    },
    getFocusInsets: () => (disposed ? null : (measureRegion()?.insets ?? null)),
    // The flag is set first, so a call that comes back in during the interruption finds the
    // controller disposed. A second dispose does nothing.
    dispose() {
      if (disposed) return
      disposed = true
      handledCueIds.clear()
      needs.interruptViewportNavigation?.(false)
    },
  })
}
