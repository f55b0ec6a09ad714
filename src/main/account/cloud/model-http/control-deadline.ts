import { startTimeLimit, untilAborted } from '#shared/kit/waiting.ts'

export const PROVIDER_PROCESS_CLIENT_TIMING = Object.freeze({
  sessionTimeoutMs: 1_830_000,
  controlRequestTimeoutMs: 30_000,
})

/** An operation that succeeds in time keeps its signal alive, so that a body it opened can still be read. */
export async function withProviderControlDeadlineV1<Value>(
  parentSignal: AbortSignal | undefined,
  operation: (signal: AbortSignal) => Value | Promise<Value>,
): Promise<Value> {
  parentSignal?.throwIfAborted()
  const { signal, lift } = startTimeLimit(PROVIDER_PROCESS_CLIENT_TIMING.controlRequestTimeoutMs, parentSignal)
  const outcome = Promise.resolve().then(() => {
    signal.throwIfAborted()
    return operation(signal)
  })
  return untilAborted(signal, outcome, () => new Error('PROVIDER_STREAM_CONTROL_REQUEST_ABORTED')).finally(lift)
}
