import { pause } from '#shared/kit/waiting.ts'

const LOOK_MS = 50

/** Answers the first value that `read` finds, or throws the sentence. */
export async function until<Value>(
  failure: string,
  read: () => Value | null | undefined | false,
  limitMs = 60_000,
): Promise<Value> {
  const deadline = performance.now() + limitMs
  for (;;) {
    const value = read()
    if (value) return value
    if (performance.now() > deadline) throw new Error(failure)
    await pause(LOOK_MS)
  }
}
