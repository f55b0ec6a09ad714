export interface ProgressNotifier {
  readonly notify: (reason: string) => void
  readonly drain: () => Promise<void>
}

/** Tells one thing after the other. What is told is stored already, so a listener that fails disturbs nothing. */
export function createSerializedProgressNotifier(onProgress?: (reason: string) => unknown): ProgressNotifier {
  let last: Promise<unknown> = Promise.resolve()
  return Object.freeze<ProgressNotifier>({
    notify(reason) {
      last = last.then(() => onProgress?.(reason)).catch(() => {})
    },
    drain: () => last.then(() => {}),
  })
}
