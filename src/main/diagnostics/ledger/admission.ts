/*
 * Works out the ledger that results from one more event, without touching storage or changing the
 * ledger it is given. The event is first added to its attempt, then ended attempts are evicted,
 * oldest first, until both the count and the byte size fit. If that cannot be reached, the event
 * is refused: the loaded ledger is taken up again with raised drop counts, and only if that does
 * not fit either does the call throw. `admitEvent` does not call `assertSameAttempt`; the caller
 * runs it beforehand for a known attempt.
 */
import { diagnosticsFailure } from '#shared/diagnostics/failures.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { isTerminal, ledgerBytes, MAX_DROPPED_COUNT, type NormalizedInput, OPTIONAL_REFS } from './ledger-format.ts'
import type { SafeGenerationLedger, SafeGenerationLedgerAttempt, SafeGenerationLedgerEvent } from './types.ts'

// What one more event makes of a ledger. Ended attempts make room; those that still run are never dropped.

/** Held back, so that a refusal can still be noted in a full ledger. */
const TRUNCATION_RESERVE_BYTES = 512

export interface LedgerLimits {
  readonly maxAttempts: number
  readonly maxBytes: number
}

type Attempts = readonly SafeGenerationLedgerAttempt[]

/** Nothing, when no attempt has ended. */
function withoutOldestEnded(attempts: Attempts, kept?: string): Attempts | undefined {
  const ended = attempts.filter(({ terminal, attemptRef }) => terminal && attemptRef !== kept)
  if (ended.length === 0) return undefined
  // The comparison is strict, so of several attempts with the same time the first in the list
  // goes.
  const oldest = ended.reduce((first, attempt) => (attempt.lastEventAt < first.lastEventAt ? attempt : first))
  return attempts.filter((attempt) => attempt !== oldest)
}

/** Nothing, when what must stay does not fit. */
function evictUntil(attempts: Attempts, fits: (left: Attempts) => boolean, kept?: string): Attempts | undefined {
  let left: Attempts | undefined = attempts
  while (left && !fits(left)) left = withoutOldestEnded(left, kept)
  return left
}

/**
 * Measures the whole ledger and not the attempts alone, so `ledger` must already carry the date
 * and the counts that will be written.
 */
const fitsIn = (ledger: SafeGenerationLedger, maxBytes: number) => (attempts: Attempts) =>
  ledgerBytes({ ...ledger, attempts }) <= maxBytes

function extended(
  known: SafeGenerationLedgerAttempt | undefined,
  { refs, storageKind }: NormalizedInput,
  event: SafeGenerationLedgerEvent,
): SafeGenerationLedgerAttempt {
  const events = [...(known?.events ?? []), event]
  // A reference once known stays, and a later event can only fill in one that was missing.
  // `terminal` looks at all events, so an ended attempt stays ended whatever stage follows.
  return withoutAbsent({
    attemptRef: refs.attemptRef,
    workflowRef: refs.workflowRef,
    nodeRef: refs.nodeRef,
    requestRef: known?.requestRef ?? refs.requestRef,
    taskRef: known?.taskRef ?? refs.taskRef,
    leaseRef: known?.leaseRef ?? refs.leaseRef,
    outcomeRef: known?.outcomeRef ?? refs.outcomeRef,
    storageKind,
    mediaKind: 'image',
    acceptedAt: events[0]!.at,
    lastEventAt: event.at,
    terminal: isTerminal(events),
    events,
  })
}

export function assertSameAttempt(known: SafeGenerationLedgerAttempt, { refs, storageKind }: NormalizedInput): void {
  // An optional reference that is absent on either side is no contradiction: a later event need
  // not repeat the task that an earlier one named.
  const isSame =
    known.nodeRef === refs.nodeRef &&
    known.storageKind === storageKind &&
    OPTIONAL_REFS.every((key) => !known[key] || !refs[key] || known[key] === refs[key])
  if (!isSame) throw diagnosticsFailure('SAFE_DIAGNOSTICS_EVENT_CONFLICT')
}

/** Without an attempt the event was refused, and the ledger only counts it. */
export function admitEvent(
  loaded: SafeGenerationLedger,
  input: NormalizedInput,
  event: SafeGenerationLedgerEvent,
  { maxAttempts, maxBytes }: LedgerLimits,
): { readonly ledger: SafeGenerationLedger; readonly attempt?: SafeGenerationLedgerAttempt } {
  const { attemptRef } = input.refs
  const known = loaded.attempts.find((attempt) => attempt.attemptRef === attemptRef)
  const attempt = extended(known, input, event)
  const candidate = { ...loaded, updatedAt: event.at }
  // A known attempt keeps its place and needs no room. For a new one, a place is freed first: with
  // a limit of 2 and 2 attempts, one must go before the new one is appended.
  const widened = known
    ? loaded.attempts.map((other) => (other === known ? attempt : other))
    : evictUntil(loaded.attempts, ({ length }) => length < maxAttempts)?.concat(attempt)
  // `attemptRef` is kept, or an event that ends its attempt could evict that same attempt to make
  // itself fit.
  const admitted = widened && evictUntil(widened, fitsIn(candidate, maxBytes - TRUNCATION_RESERVE_BYTES), attemptRef)
  if (admitted) return { ledger: { ...candidate, attempts: admitted }, attempt }

  const refused = {
    ...candidate,
    evidenceTruncated: true,
    droppedAttemptCount: Math.min(MAX_DROPPED_COUNT, loaded.droppedAttemptCount + (known ? 0 : 1)),
    droppedEventCount: Math.min(MAX_DROPPED_COUNT, loaded.droppedEventCount + 1),
  }
  // Starts again from the loaded attempts, so evictions tried for the refused event do not count.
  // The reserve may now be used, and no attempt is kept by name.
  const attempts = evictUntil(loaded.attempts, fitsIn(refused, maxBytes))
  if (!attempts) throw diagnosticsFailure('SAFE_DIAGNOSTICS_LEDGER_LIMIT_EXCEEDED')
  return { ledger: { ...refused, attempts } }
}
