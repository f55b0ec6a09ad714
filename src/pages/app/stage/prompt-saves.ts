import type { Autosave } from './autosave.ts'

/** So much rest a large canvas gets between two saves while the user types. */
const SAVE_AGAIN_AFTER = 500

/**
 * Saves changes at once for as long as somebody plans on the saved canvas, instead of when the user pauses. The answered
 * function ends that.
 */
export function saveWithoutDelay(
  { getSnapshot, save, subscribe }: Pick<Autosave, 'getSnapshot' | 'save' | 'subscribe'>,
  isNeeded: () => boolean,
  settle: () => Promise<unknown>,
) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let savedAt = -Infinity

  async function saveNow(): Promise<void> {
    await settle()
    await save()
    savedAt = performance.now()
    timer = undefined
    check()
  }
  function check(): void {
    if (timer !== undefined || getSnapshot().status !== 'unsaved' || !isNeeded()) return
    timer = setTimeout(() => void saveNow(), Math.max(0, savedAt + SAVE_AGAIN_AFTER - performance.now()))
  }
  const stopListening = subscribe(check)
  return Object.freeze({
    check,
    stop(): void {
      stopListening()
      clearTimeout(timer)
    },
  })
}
