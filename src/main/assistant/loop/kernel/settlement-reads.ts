import { isOneOf } from '#shared/kit/values.ts'
import type { StopReadback } from '../../records/model/port.ts'

export type BoundedRead<Value> =
  | { readonly ok: true; readonly value: Value }
  | { readonly ok: false; readonly timedOut?: true }

/** When the time is up the operation may still be at work, or have taken effect. */
export async function readWithin<Value>(
  operation: (signal: AbortSignal) => Promise<Value>,
  timeoutMs: number,
): Promise<BoundedRead<Value>> {
  const stop = new AbortController()
  let timer: NodeJS.Timeout | undefined
  const timeUp = new Promise<BoundedRead<Value>>((resolve) => {
    timer = setTimeout(() => {
      resolve({ ok: false, timedOut: true })
      stop.abort()
    }, timeoutMs)
  })
  const read = (async () => operation(stop.signal))().then(
    (value): BoundedRead<Value> => ({ ok: true, value }),
    (): BoundedRead<Value> => ({ ok: false }),
  )
  try {
    return await Promise.race([read, timeUp])
  } finally {
    clearTimeout(timer)
  }
}

export function confirmedStop(value: Partial<StopReadback> | undefined, taskId: string, turnId: string): boolean {
  const hasEnded = isOneOf(value?.status, ['cancelled', 'completed', 'failed', 'incomplete'])
  return hasEnded && value?.taskId === taskId && value.turnId === turnId
}
