/*
 * Runs an optional media observation around a model turn. The work is wrapped by during, which
 * registers the turn's signal, while notice uses that signal to start a look at the first delta.
 * Failed looks are swallowed and never change the outcome of the work.
 */
import { isOneOf } from '#shared/kit/values.ts'
import type { PortContext } from './port-context.ts'
import type { TurnEventNotice } from './turn-stream.ts'

const FIRST_SIGNS = ['answer_delta', 'reasoning_delta', 'tool_delta'] as const

export interface MediaWatch {
  /** Passes every notice on. */
  readonly notice: (notice: TurnEventNotice) => void
  readonly during: <Result>(localTurnId: string, signal: AbortSignal, work: () => Promise<Result>) => Promise<Result>
}

/** Looks at the media again when a turn gives its first sign of life, and when it has ended. */
export function createMediaWatch({
  options: { observeMedia },
  notify,
}: Pick<PortContext, 'options' | 'notify'>): MediaWatch {
  const followed = new Map<string, AbortSignal>()
  const seen = new Set<string>()
  const observations = new Map<string, Promise<unknown>>()

  async function observe(signal: AbortSignal | undefined): Promise<void> {
    // A notice for a turn that is not being followed has no signal and therefore causes no look.
    if (!observeMedia || !signal || signal.aborted) return
    await observeMedia(signal).catch(() => undefined)
  }

  return Object.freeze<MediaWatch>({
    notice(notice) {
      const { localTurnId, event } = notice
      if (isOneOf(event.type, FIRST_SIGNS) && !seen.has(localTurnId)) {
        // Ids stay in this set after the turn, so later deltas of the same turn start no further
        // early look.
        seen.add(localTurnId)
        observations.set(localTurnId, observe(followed.get(localTurnId)))
      }
      notify(notice)
    },
    async during(localTurnId, signal, work) {
      followed.set(localTurnId, signal)
      try {
        return await work()
      } finally {
        // Waits for the early look before starting the final one, so the two do not overlap. Both
        // happen even when the work throws.
        await observations.get(localTurnId)
        await observe(signal)
        followed.delete(localTurnId)
        observations.delete(localTurnId)
      }
    },
  })
}
