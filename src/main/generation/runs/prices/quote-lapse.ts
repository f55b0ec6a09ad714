/** Until its quote has lapsed at the service, a create that was sent may still arrive there. */
export interface SentQuote {
  readonly clientRunId: string
  readonly expiresAt: string
  /** How long the service keeps to a quote. */
  readonly quoteSeconds: number
}

/**
 * What was never sent may be paid for again, so a computer whose clock is ahead must not think so too early. Of a run
 * that this process sent, the time since then counts, on a clock that nobody sets.
 */
export function createQuoteLapse(clock: () => number) {
  const sentAt = new Map<string, number>()
  return Object.freeze({
    /** Before the run's create; a later call changes nothing. */
    noteCreate(clientRunId: string): void {
      if (!sentAt.has(clientRunId)) sentAt.set(clientRunId, performance.now())
    },
    hasLapsed({ clientRunId, expiresAt, quoteSeconds }: SentQuote): boolean {
      const since = sentAt.get(clientRunId)
      if (since === undefined) return clock() >= Date.parse(expiresAt)
      return performance.now() - since >= quoteSeconds * 1000
    },
  })
}
