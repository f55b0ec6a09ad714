/** Runs `work` under the caller's signal joined with a time limit, which is cleared on every path. */
export async function withTimeLimit<Value>(
  milliseconds: number,
  signal: AbortSignal | undefined,
  work: (bounded: AbortSignal) => Promise<Value>,
): Promise<Value> {
  const limit = new AbortController()
  const timer = setTimeout(() => limit.abort(), milliseconds)
  try {
    return await work(signal ? AbortSignal.any([signal, limit.signal]) : limit.signal)
  } finally {
    clearTimeout(timer)
    // A request that `work` started and then gave up on has no other end.
    limit.abort()
  }
}
