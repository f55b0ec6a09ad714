/*
 * Reports source handoffs that take too long. arm notes a deadline under its session key, setTimer
 * keeps the one timer aimed at the earliest of them, and fire reports those that are due before
 * aiming at the next. Whatever changes the deadlines has to call setTimer afterwards.
 */
import { isFiniteNumber } from '#shared/kit/values.ts'

export const SOURCE_HANDOFF_TIMEOUT_MS = 15_000

export interface SourceHandoffTimerNeeds {
  readonly timeoutMs?: number
  readonly onTimeout: (sessionKey: string, token: string) => void
  readonly now?: () => number
  readonly scheduleTimer?: (callback: () => void, delayMs: number) => number
  readonly clearTimer?: (handle: number) => void
}

export interface SourceHandoffTimers {
  /** The same token again does not move the deadline. */
  readonly arm: (sessionKey: string, token: string) => void
  /** With a token, only the deadline that this token armed. */
  readonly disarm: (sessionKey: string, token?: string) => void
  readonly dispose: () => void
}

/** One deadline for each session key, served by a single timer. */
export function createSourceHandoffTimers({
  timeoutMs,
  onTimeout,
  now = () => performance.now(),
  scheduleTimer = (callback, delayMs) => window.setTimeout(callback, delayMs),
  clearTimer = (handle) => window.clearTimeout(handle),
}: SourceHandoffTimerNeeds): SourceHandoffTimers {
  // Zero, negative and non-finite timeouts fall back to 15 000.
  const patience = isFiniteNumber(timeoutMs) && timeoutMs > 0 ? timeoutMs : SOURCE_HANDOFF_TIMEOUT_MS
  const deadlines = new Map<string, { readonly at: number; readonly token: string }>()
  let timer: { readonly at: number; readonly handle: number } | null = null
  let disposed = false

  function setTimer(): void {
    // Without deadlines this is Infinity, which matches no running timer, so the old one is
    // cleared below.
    const at = Math.min(...Array.from(deadlines.values(), (deadline) => deadline.at))
    if (timer?.at === at) return
    if (timer) clearTimer(timer.handle)
    timer = deadlines.size > 0 ? { at, handle: scheduleTimer(fire, Math.max(0, at - now())) } : null
  }

  function fire(): void {
    // This timer is spent; left in place, setTimer could take it for one still running.
    timer = null
    const time = now()
    const due = [...deadlines].filter(([, { at }]) => at <= time)
    // Removed before any callback runs, so that a callback can arm the same key again.
    for (const [key] of due) deadlines.delete(key)
    // Checked each time round, since a callback may dispose the timers.
    for (const [key, { token }] of due) if (!disposed) onTimeout(key, token)
    setTimer()
  }

  return Object.freeze<SourceHandoffTimers>({
    arm(sessionKey, givenToken) {
      const [key, token] = [sessionKey.trim(), givenToken.trim()]
      if (disposed || !key || !token || deadlines.get(key)?.token === token) return
      deadlines.set(key, { at: now() + patience, token })
      setTimer()
    },
    disarm(sessionKey, givenToken = '') {
      const [key, token] = [sessionKey.trim(), givenToken.trim()]
      // A late disarm for an earlier token must leave the newer deadline alone.
      if (token && deadlines.get(key)?.token !== token) return
      if (deadlines.delete(key)) setTimer()
    },
    dispose() {
      disposed = true
      deadlines.clear()
      setTimer()
    },
  })
}
