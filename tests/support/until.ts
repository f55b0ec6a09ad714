import { setTimeout as delay } from 'node:timers/promises'
import { noteProgress } from './progress.ts'

/** On a busy machine a step may be ten calls of tools with ten seconds for each. */
export const PATIENCE_MS = 150_000

/** Asks again until `probe` gives something; a probe that throws counts as "not yet". */
export async function until<Found>(
  what: string,
  probe: () => Found | Promise<Found>,
  limitMs = PATIENCE_MS,
): Promise<Exclude<NonNullable<Found>, false>> {
  const deadline = performance.now() + limitMs
  let cause: unknown
  while (performance.now() < deadline) {
    try {
      const found = await probe()
      if (found) {
        noteProgress()
        return found as Exclude<NonNullable<Found>, false>
      }
    } catch (error) {
      cause = error
    }
    await delay(50)
  }
  throw new Error(`Waited in vain for ${what}.`, { cause })
}
