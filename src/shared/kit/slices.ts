// Long work of a page, in parts between which input and frames get their turn.

/** Unlike a timer, it is neither held back to four milliseconds nor slowed down in a hidden page. */
export function nextTask(): Promise<void> {
  const { port1, port2 } = new MessageChannel()
  return new Promise((resolve) => {
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(null)
  })
}

export interface Slices {
  readonly isOver: () => boolean
  /** Begins the next slice, in a task of its own. */
  readonly next: () => Promise<void>
}

const SLICE_MS = 6

export function startSlices(milliseconds = SLICE_MS): Slices {
  let startedAt = performance.now()
  return Object.freeze<Slices>({
    isOver: () => performance.now() - startedAt >= milliseconds,
    async next() {
      await nextTask()
      startedAt = performance.now()
    },
  })
}
