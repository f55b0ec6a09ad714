export const PROVIDER_PROCESS_CLIENT_TIMING = Object.freeze({
  sessionTimeoutMs: 1_830_000,
  controlRequestTimeoutMs: 30_000,
})

/** An operation that succeeds in time keeps its signal alive, so that a body it opened can still be read. */
export async function withProviderControlDeadlineV1<Value>(
  parentSignal: AbortSignal | undefined,
  operation: (signal: AbortSignal) => Value | Promise<Value>,
): Promise<Value> {
  const deadline = new AbortController()
  const signal = parentSignal ? AbortSignal.any([parentSignal, deadline.signal]) : deadline.signal
  signal.throwIfAborted()
  let abort = () => {}
  const aborted = new Promise<never>((_resolve, reject) => {
    abort = () => reject(new Error('PROVIDER_STREAM_CONTROL_REQUEST_ABORTED'))
  })
  signal.addEventListener('abort', abort, { once: true })
  const timer = setTimeout(() => deadline.abort(), PROVIDER_PROCESS_CLIENT_TIMING.controlRequestTimeoutMs)
  const outcome = Promise.resolve().then(() => {
    signal.throwIfAborted()
    return operation(signal)
  })
  try {
    return await Promise.race([aborted, outcome])
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', abort)
  }
}
