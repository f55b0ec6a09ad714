import { createImageContract } from '#shared/models/protocols/image-run/contract.ts'
import type { ImageRunCapability } from '#shared/models/protocols/image-run/request.ts'

const SECOND_MS = 1_000
const LONGEST_WATCH_MS = 3_600_000
const FIRST_DELAY_MS = 1_000
const DELAY_STEP_MS = 500
const LONGEST_DELAY_MS = 5_000

/** How long a task is watched, counted from its creation: going on with a watch never starts it anew. */
export function imageWatchPolicy(given: ImageRunCapability, createdAt: string, now: number) {
  const contract = createImageContract(given.protocol)
  const { queueSeconds, pollDeadlineSeconds } = contract.cleanCapability(given).limits
  const watchMs = Math.min(LONGEST_WATCH_MS, (queueSeconds + pollDeadlineSeconds) * SECOND_MS)
  const deadline = contract.utc(createdAt) + watchMs
  return Object.freeze({ deadline, remainingMs: Math.max(0, deadline - contract.integer(now)), maxReads: 3_600 })
}

export const imagePollDelay = (attempt: number): number =>
  Math.min(LONGEST_DELAY_MS, FIRST_DELAY_MS + DELAY_STEP_MS * attempt)
