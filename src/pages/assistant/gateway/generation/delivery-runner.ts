/*
 * Takes a run through reserving, installing and releasing its node, and lets callers wait until no
 * gesture is active. A delivery is cleaned and matched to the workflow scope, open editors are
 * flushed, and then the node functions make the change. An install that awaits its preview keeps
 * its promise open until the result is in place, the wait fails or times out, or the runner is
 * disposed. Those waits and the idle waits share one set, which `dispose` uses to end them.
 */
import { cleanAssistantGenerationDelivery } from '#shared/assistant/generation/delivery.ts'
import { isAssistantGenerationInstalled } from '#shared/assistant/generation/saved-expectation.ts'
import type { AssistantGenerationSavedExpectation, DeliveryOutcome } from '#shared/assistant/generation/types.ts'
import { isGenerationNode } from '#shared/canvas/nodes/node-types.ts'
import { pendingVideoOf } from '#pages/canvas/features/generation/runs/run-patches.ts'
import type { GenerationDeliveryRunner } from '../types.ts'
import { installAssistantGenerationResult } from './install-result.ts'
import {
  acceptAssistantGenerationTask,
  pauseAssistantGeneration,
  releaseAssistantGeneration,
  reserveAssistantGenerationNode,
  type RunnerContext,
} from './node-runs.ts'

/**
 * Counts preview waits and idle waits together.
 */
const MAX_WAITERS = 16
const IDLE_CHECK_MS = 25
const LONGEST_IDLE_WAIT_MS = 8000
const LONGEST_INSTALL_WAIT_MS = 20_000

export interface DeliveryRunnerNeeds extends RunnerContext {
  /** Writes what open editors hold, and leaves them open. */
  readonly flushCurrentDraft: () => unknown
}

/** Carries out the steps of the assistant's paid runs on the shown canvas. */
export function createGenerationDeliveryRunner(needs: DeliveryRunnerNeeds): GenerationDeliveryRunner {
  const { bridge, flushCurrentDraft, workflowScopeKey } = needs
  const { sceneStore } = bridge
  const waiters = new Set<() => void>()
  let disposed = false

  /** Asks `check` at once and whenever `watch` calls; undefined means: go on waiting. */
  function waitUntil<Answer>(
    check: () => Answer | undefined,
    { limitMs, tooLate, watch }: { limitMs: number; tooLate: Answer; watch: (look: () => void) => () => void },
  ): Promise<Answer> {
    return new Promise((resolve) => {
      const end = (answer: Answer) => {
        waiters.delete(look)
        clearTimeout(timer)
        unwatch()
        resolve(answer)
      }
      function look(): void {
        // Once `end` has removed `look` from the set, a late call does nothing, so a wait is
        // answered once.
        const answer = waiters.has(look) ? check() : undefined
        if (answer !== undefined) end(answer)
      }
      waiters.add(look)
      const timer = setTimeout(() => end(tooLate), limitMs)
      // `watch` must not call `look` before it returns: an answer at that point would make `end`
      // read `unwatch` before it has a value. The first look comes below for the same reason.
      const unwatch = watch(look)
      look()
    })
  }

  function waitForPreview(nodeId: string, expected: AssistantGenerationSavedExpectation): Promise<DeliveryOutcome> {
    function check(): DeliveryOutcome | undefined {
      if (disposed) return 'recovery-required'
      const draft = bridge.readDraft()
      // Asked before the pending state, so an installed result wins whatever else the node holds.
      if (isAssistantGenerationInstalled({ draft, expected })) return 'installed'
      const node = draft.nodes.find(({ id }) => id === nodeId)
      const isWaiting = node && isGenerationNode(node) && pendingVideoOf(node.data) && node.data.runStatus !== 'error'
      return isWaiting ? undefined : 'recovery-required'
    }
    return waitUntil(check, {
      limitMs: LONGEST_INSTALL_WAIT_MS,
      tooLate: 'recovery-required',
      watch: sceneStore.subscribe,
    })
  }

  return Object.freeze<GenerationDeliveryRunner>({
    async run(given) {
      if (disposed) return 'recovery-required'
      // A delivery that fails the cleaning rejects the promise instead of giving an outcome, and
      // no editor has been flushed by then.
      const delivery = cleanAssistantGenerationDelivery(given)
      const { phase, reservation } = delivery
      if (reservation.workflowScopeKey !== workflowScopeKey) return 'rejected'
      flushCurrentDraft()
      switch (phase) {
        case 'reserve':
          if (reserveAssistantGenerationNode(needs, reservation) !== 'reserved') return 'rejected'
          if (reservation.kind === 'image')
            needs.onImageAttempt?.(reservation.nodeId, reservation.executionIdentity.generationAttemptId)
          return 'reserved'
        case 'reconcile':
          return 'recovery-required'
        case 'release': {
          const node = bridge.readDraft().nodes.find(({ id }) => id === reservation.nodeId)
          // A node that is gone or has no owner counts as released, so a repeated release
          // succeeds.
          if (!node || !isGenerationNode(node) || !node.data.runOwner) return 'released'
          const { failureMessage, terminal } = delivery
          return releaseAssistantGeneration(needs, reservation, terminal, failureMessage)
            ? 'released'
            : 'recovery-required'
        }
        case 'install': {
          const outcome = installAssistantGenerationResult(needs, delivery)
          if (outcome !== 'awaiting-preview') return outcome
          // With 16 waits open the result has been handed to the node, but nobody watches its
          // preview, so the caller is told to recover.
          return waiters.size < MAX_WAITERS
            ? waitForPreview(reservation.nodeId, delivery.expected)
            : 'recovery-required'
        }
      }
    },
    async waitForIdle() {
      if (disposed) return { ready: false, waited: false }
      // Comes before the limit, so an idle canvas answers `ready` even when the set is full.
      if (!sceneStore.hasActiveGesture()) return { ready: true, waited: false }
      const notReady = { ready: false, waited: true }
      if (waiters.size >= MAX_WAITERS) return notReady
      const check = () =>
        disposed ? notReady : sceneStore.hasActiveGesture() ? undefined : { ready: true, waited: true }
      return waitUntil(check, {
        limitMs: LONGEST_IDLE_WAIT_MS,
        tooLate: notReady,
        watch(look) {
          // The gesture is polled, so its end is noticed up to about 25 ms late.
          const timer = setInterval(look, IDLE_CHECK_MS)
          return () => clearInterval(timer)
        },
      })
    },
    acceptTask(accepted) {
      if (disposed) return false
      flushCurrentDraft()
      return acceptAssistantGenerationTask(needs, accepted)
    },
    pauseTask(reservation) {
      if (disposed) return false
      flushCurrentDraft()
      return pauseAssistantGeneration(needs, reservation)
    },
    dispose() {
      // The flag must be set before the looks: each check then sees it and ends its wait. Deleting
      // the current entry while looping over a Set is allowed.
      disposed = true
      for (const look of waiters) look()
    },
  })
}
