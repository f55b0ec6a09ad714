/*
 * Holds a promise back until a frame that counts was drawn with nothing left to load and, if a GPU
 * wait is supplied, the GPU has finished it. Frames come in through markFirstFrameDone; the first
 * starts a poll, which goes on until the gate closes. The poll, later frames and a finished GPU
 * wait all lead to check, the one place that decides to resolve.
 */
import { finiteOr } from '#shared/kit/values.ts'
import { createTimer } from '../frame/timer.ts'
import type { FrameResult } from './frame-results.ts'

export interface FirstFrameGateNeeds {
  readonly getPendingTextureCount: () => number
  readonly getPendingMediaCount?: () => number
  /** Whether something had to load before the first frame already. */
  readonly hadPendingWork?: () => boolean
  readonly requestPresentation?: () => void
  readonly waitForGpuCompletion?: () => Promise<void>
  readonly isDisposed: () => boolean
  readonly rendererReady?: Promise<unknown>
  readonly onRendererReady?: () => void
  readonly onRendererFailure?: (error: unknown) => void
  /** Which results count as seen by the user; verified WebGL presentations unless another backend was chosen. */
  readonly counts?: (result: FrameResult) => boolean
  readonly pollMs?: number
  readonly graceMs?: number
}

export interface FirstFrameGate {
  /** True for every result that counts, not only the first. */
  readonly markFirstFrameDone: (result: FrameResult | null) => boolean
  /** Resolves when the canvas is really on screen, or at disposal; rejects when the GPU wait fails. */
  readonly promise: Promise<void>
  readonly dispose: () => void
}

function isVerifiedPresentation(result: FrameResult): boolean {
  const { status, backend, queued, edgeOnly, backendCapability } = result
  return (
    status === 'presented' && backend === 'scene-webgl' && !queued && !edgeOnly && backendCapability?.verified === true
  )
}

export function createFirstFrameGate(needs: FirstFrameGateNeeds): FirstFrameGate {
  const { requestPresentation, waitForGpuCompletion, counts = isVerifiedPresentation } = needs
  const pollMs = Math.max(16, finiteOr(needs.pollMs, 100))
  const graceMs = Math.max(0, finiteOr(needs.graceMs, 700))
  const pollTimer = createTimer()
  // Filled while the promise is being constructed, and null again once the gate has closed.
  let outcome: { resolve: () => void; reject: (error: unknown) => void } | null = null
  const promise = new Promise<void>((resolve, reject) => (outcome = { resolve, reject }))
  let frameCount = 0
  // Matches no frame count, so the first GPU wait cannot be skipped.
  let confirmedFrameCount = -1
  let firstFrameAt = 0
  let sawPendingWork = false
  let lastFrameSettled = false
  let presentationRequested = false
  let waitingForGpu = false
  let disposed = false

  const isGone = () => disposed || needs.isDisposed()
  const isOpen = () => outcome !== null && !isGone()
  const hasPendingWork = () => needs.getPendingTextureCount() > 0 || (needs.getPendingMediaCount?.() ?? 0) > 0

  // Clears the outcome before handing it over, so only one caller can settle the promise.
  function close(): typeof outcome {
    const pending = outcome
    outcome = null
    pollTimer.stop()
    return pending
  }

  async function confirmOnGpu(wait: () => Promise<void>): Promise<void> {
    // Noted before the wait: if frame 4 arrives while frame 3 is awaited, the counts differ
    // afterwards and check starts another wait.
    const awaitedFrameCount = frameCount
    waitingForGpu = true
    try {
      await Promise.resolve().then(() => (isOpen() ? wait() : undefined))
    } catch (error) {
      if (isOpen()) close()?.reject(error)
      return
    }
    waitingForGpu = false
    confirmedFrameCount = awaitedFrameCount
    check()
  }

  function check(): void {
    if (!isOpen()) return
    if (hasPendingWork()) {
      sawPendingWork = true
      // The last frame was drawn without what is still loading, so another one is needed once that
      // is done.
      lastFrameSettled = false
      presentationRequested = false
    } else if (!lastFrameSettled) {
      // Asked for once, not at each poll; a counted frame or new pending work allows the next
      // request.
      if (!presentationRequested) requestPresentation?.()
      presentationRequested = true
    } else if (sawPendingWork || needs.hadPendingWork?.() || performance.now() - firstFrameAt >= graceMs) {
      // Reached at once if something has had to load; otherwise only after the grace period from
      // the first frame, which gives late loads time to show up.
      if (!waitForGpuCompletion || confirmedFrameCount === frameCount) close()?.resolve()
      else if (!waitingForGpu) void confirmOnGpu(waitForGpuCompletion)
    }
  }

  function poll(): void {
    check()
    if (isOpen()) pollTimer.start(poll, pollMs)
  }

  function markFirstFrameDone(result: FrameResult | null): boolean {
    if (isGone() || !result || !counts(result)) return false
    if (!isOpen()) return true
    frameCount += 1
    // Judged as the frame arrives: work that ends afterwards does not make this frame complete.
    lastFrameSettled = !hasPendingWork()
    presentationRequested = false
    if (frameCount > 1) check()
    else {
      firstFrameAt = performance.now()
      poll()
    }
    return true
  }

  function onStarted(): void {
    if (isGone()) return
    needs.onRendererReady?.()
    requestPresentation?.()
  }

  needs.rendererReady?.then(onStarted, (error: unknown) => isGone() || needs.onRendererFailure?.(error))

  function dispose(): void {
    disposed = true
    // Disposal resolves the promise, so nobody is left waiting for a frame that will not come.
    close()?.resolve()
  }

  return Object.freeze({ markFirstFrameDone, promise, dispose })
}
