import { pause } from '#shared/kit/waiting.ts'

export interface PacedWriter<Item> {
  /** Throws what an earlier write failed with. */
  readonly add: (item: Item) => void
  /** Everything is written, or a write has failed. */
  readonly flush: () => Promise<void>
}

/**
 * Writes the first item at once. Then one write runs at a time, each takes all that has arrived, and `restMs` lie
 * between them, so that a fast stream costs no more writes than a slow one.
 */
export function createPacedWriter<Item>(
  write: (items: readonly Item[]) => Promise<unknown>,
  restMs: number,
): PacedWriter<Item> {
  let waiting: Item[] = []
  let writing: Promise<void> | undefined
  let hurry = new AbortController()
  let failure: { readonly reason: unknown } | undefined

  async function writeAll(): Promise<void> {
    while (waiting.length > 0 && !failure) {
      const items = waiting
      waiting = []
      try {
        await write(items)
      } catch (reason) {
        failure = { reason }
      }
      await pause(restMs, hurry.signal).catch(() => undefined)
    }
    writing = undefined
  }

  function check(): void {
    if (failure) throw failure.reason
  }

  return Object.freeze<PacedWriter<Item>>({
    add(item) {
      check()
      waiting.push(item)
      writing ??= writeAll()
    },
    async flush() {
      hurry.abort()
      await writing
      hurry = new AbortController()
      check()
    },
  })
}
