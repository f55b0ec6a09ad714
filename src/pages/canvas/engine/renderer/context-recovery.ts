/**
 * Follows a lost WebGL context until a frame has been presented again, or gives up once the
 * deadline is reached. A loss sets the deadline, a restore only moves on to waiting for a frame,
 * and that frame clears it. No timer runs here: the caller must keep calling advance, with times
 * from one clock. Fallback is final, as no method leaves it.
 */
export type RecoveryStatus = 'stable' | 'recovering' | 'awaiting-presented-frame' | 'recovered' | 'fallback'

export interface RecoveryResult {
  readonly status: Exclude<RecoveryStatus, 'fallback'> | 'fallback-activated'
  readonly at: number
  readonly recoveryDeadline?: number | null
  readonly reason?: string
  readonly fallbackReason?: 'webgl-recovery-timeout'
  readonly sameKernel?: true
}

/** A lost context must be back and have presented a frame by the deadline; otherwise Canvas2D takes over for good. */
export interface ContextRecovery {
  readonly lost: (at: number, reason?: string) => RecoveryResult
  readonly restored: (at: number) => RecoveryResult
  readonly advance: (at: number) => RecoveryResult
  readonly presented: (frameId: number) => void
  readonly getStatus: () => RecoveryStatus
  readonly getRecoveredFrameId: () => number | null
}

export function createContextRecovery(timeoutMs: number, initialStatus: 'stable' | 'fallback'): ContextRecovery {
  let status: RecoveryStatus = initialStatus
  let deadline: number | null = null
  let recoveredFrameId: number | null = null

  // With a timeout of 5000, a loss at 1000 still reports recovering at 5999 and falls back at
  // 6000. Only the call that makes the switch carries the timeout reason.
  function advance(at: number): RecoveryResult {
    if (status === 'fallback') return { at, status: 'fallback-activated' }
    if (deadline === null || at < deadline) return { at, recoveryDeadline: deadline, status }
    status = 'fallback'
    return { at, fallbackReason: 'webgl-recovery-timeout', sameKernel: true, status: 'fallback-activated' }
  }

  return Object.freeze<ContextRecovery>({
    lost(at, reason = 'webgl-context-lost') {
      if (status === 'fallback') return advance(at)
      // A frame and the event tell of the same loss: the first of them sets the deadline.
      if (status !== 'recovering') deadline = at + timeoutMs
      status = 'recovering'
      recoveredFrameId = null
      return { at, reason, recoveryDeadline: deadline, status }
    },
    restored(at) {
      // The deadline stays in force, so a restore that comes too late ends in fallback at once.
      if (status !== 'fallback') status = 'awaiting-presented-frame'
      return advance(at)
    },
    advance,
    presented(frameId) {
      // Frames presented in another state, such as before the restore, prove nothing about the
      // recovery.
      if (status !== 'awaiting-presented-frame') return
      status = 'recovered'
      deadline = null
      recoveredFrameId = frameId
    },
    getStatus: () => status,
    getRecoveredFrameId: () => recoveredFrameId,
  })
}
