import type { PollLimits } from '#shared/models/run-terms.ts'

const SECOND_MS = 1_000
const LONGEST_WATCH_MS = 3_600_000
const FIRST_DELAY_MS = 1_000
const DELAY_STEP_MS = 500
const LONGEST_DELAY_MS = 5_000

/** How long a task is watched, counted from its creation: going on with a watch never starts it anew. */
export function watchPolicy({ queueSeconds, pollDeadlineSeconds }: PollLimits, createdAt: number, now: number) {
  const deadline = createdAt + Math.min(LONGEST_WATCH_MS, (queueSeconds + pollDeadlineSeconds) * SECOND_MS)
  return Object.freeze({ deadline, remainingMs: Math.max(0, deadline - now), maxReads: 3_600 })
}

export const pollDelay = (attempt: number): number =>
  Math.min(LONGEST_DELAY_MS, FIRST_DELAY_MS + DELAY_STEP_MS * attempt)
