/*
 * Moves the view to nodes that the assistant works on. Each cue waits for a paint and is tried a
 * few times while the view is not ready, and a guard remembers settled cue ids so that repeats do
 * nothing. For paid runs, before() notes the user's interaction revision when a node is reserved,
 * and after() sends it along with the cue for the reservation and for the result. A run without a
 * noted revision gets no cue.
 */
import type { AssistantGenerationDelivery } from '#shared/assistant/generation/types.ts'
import { cleanTranscriptRecord } from '#shared/canvas/derived/transcript-identity.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { AssistantFocusCueController, FocusOutcome } from '#pages/canvas/core/focus/focus-cue-controller.ts'
import type { FocusCue } from '#pages/canvas/core/focus/focus-cue.ts'
import { waitForPaint } from './frame-waits.ts'

/**
 * 'delivered' means that the cue is settled, not that the view moved: a discarded cue and one
 * rejected for a lasting reason are answered the same way.
 */
export type CueDelivery = 'delivered' | 'duplicate' | 'unavailable'

/** After these the same cue may come again. */
const PASSING_REASONS: readonly string[] = [
  'disposed',
  'target-missing',
  'viewport-unavailable',
  'presentation-pending',
]

/** Sees to it that a cue moves the view once, also when its request is repeated. */
export class FocusCueGuard {
  readonly deliveredCueIds = new Set<string>()

  deliver(cue: FocusCue, focus?: (cue: FocusCue) => FocusOutcome | 'discarded' | 'unavailable'): CueDelivery {
    if (this.deliveredCueIds.has(cue.cueId)) return 'duplicate'
    const outcome = focus?.(cue) ?? 'unavailable'
    // Of the plain string outcomes only 'unavailable' may be tried again. 'discarded' is
    // remembered, so a cue whose scope is no longer current does not come back later.
    const isPassing =
      typeof outcome === 'string'
        ? outcome === 'unavailable'
        : outcome.status === 'rejected' && PASSING_REASONS.includes(outcome.reason)
    if (isPassing) return 'unavailable'
    this.deliveredCueIds.add(cue.cueId)
    return 'delivered'
  }
}

export interface FocusCueHost {
  /** Null while no workspace shows the canvas. */
  readonly getController: () => AssistantFocusCueController | null
  readonly isCurrent: (scope: RunScope) => boolean
}

export type CuePlan = Omit<FocusCue, 'scope'>

const MAX_ATTEMPTS = 3

/** Shows the user what the assistant did, after it has been drawn, and never against what the user does. */
export function createFocusCues({ getController, isCurrent }: FocusCueHost) {
  // One guard serves every call of the returned function; a second createFocusCues would know
  // nothing of the ids settled here.
  const guard = new FocusCueGuard()
  return async function deliver({ runId: _run, ...scope }: RunScope, plan: CuePlan): Promise<CueDelivery> {
    for (let attempt = 1; ; attempt += 1) {
      await waitForPaint()
      // Fetched anew after each paint, since a workspace may have appeared between two attempts.
      const controller = getController()
      // The view compares the page's own key of the canvas.
      const cue: FocusCue = { ...plan, scope: { ...scope, workflowScopeKey: controller?.workflowScopeKey ?? '' } }
      const result = guard.deliver(cue, () =>
        isCurrent({ ...scope, runId: _run }) ? (controller?.focusVerifiedTargets(cue) ?? 'unavailable') : 'discarded',
      )
      // Two attempts with 'unavailable' followed by a success take three paints. After a third
      // 'unavailable' the id is still not remembered, so a later request can try it again.
      if (result !== 'unavailable' || attempt === MAX_ATTEMPTS) return result
    }
  }
}

/**
 * When 128 runs are noted, a further one is not recorded and gets no cue; older entries are not
 * pushed out.
 */
const MAX_WATCHED_RUNS = 128

/** Brings a node into view when its paid run starts, and its result when that arrives. */
export function createGenerationFocusCues(host: FocusCueHost, deliver = createFocusCues(host)) {
  /** The user's interaction revision at the start of each run. */
  const revisions = new Map<string, number>()

  const keyOf = (scope: RunScope, { reservation }: AssistantGenerationDelivery) =>
    JSON.stringify([scope, reservation.executionIdentity.generationAttemptId])
  // Runs of other kinds than images are shown only if they carry a result policy.
  const isShown = ({ reservation: { kind, resultPolicy } }: AssistantGenerationDelivery) =>
    kind === 'image' || resultPolicy !== undefined

  return Object.freeze({
    before(scope: RunScope, delivery: AssistantGenerationDelivery): void {
      const key = keyOf(scope, delivery)
      // A repeated reserve keeps the first revision, so what the user did in between still counts
      // as happening after the start.
      if (delivery.phase !== 'reserve' || !isShown(delivery) || revisions.has(key)) return
      const revision = host.getController()?.getUserInteractionRevision()
      if (typeof revision === 'number' && revisions.size < MAX_WATCHED_RUNS) revisions.set(key, revision)
    },
    async after(scope: RunScope, delivery: AssistantGenerationDelivery, succeeded: boolean): Promise<void> {
      const key = keyOf(scope, delivery)
      const userInteractionRevision = revisions.get(key)
      const { phase, reservation } = delivery
      // The revision was read above, so the entry can go before the cue is sent. A successful
      // reserve keeps it for the install; a failure, a release or an install ends the watch.
      if (!succeeded || phase === 'release' || phase === 'install') revisions.delete(key)
      const isResult = phase === 'install'
      if (!succeeded || userInteractionRevision === undefined || !(isResult || phase === 'reserve')) return
      if (!host.isCurrent(scope)) return
      const isText = reservation.resultPolicy === 'text-result-v1'
      // A transcript lives in a node of its own, so the view goes there and not to the reserved
      // source node.
      const transcript = isResult && isText ? delivery.expected.fields['transcriptionResult'] : undefined
      // The phase is part of the cue id: 'main-transcript-r1:a1:reserve' and
      // 'main-transcript-r1:a1:install' are two cues, while a repeated install gives the same id
      // and is ignored once settled.
      await deliver(scope, {
        cueId: `main-${isText ? 'transcript' : 'media'}-${scope.runId}:${reservation.executionIdentity.generationAttemptId}:${phase}`,
        actionKind: 'create-one',
        behavior: 'center-single',
        presentation: 'inspect',
        targetNodeIds: [transcript ? cleanTranscriptRecord(transcript).nodeId : reservation.nodeId],
        userInteractionRevision,
      })
    },
    dispose: () => revisions.clear(),
  })
}
