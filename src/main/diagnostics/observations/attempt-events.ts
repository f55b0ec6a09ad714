/*
 * Computes what an attempt's observation becomes when one more event arrives, leaving the given
 * observation unchanged. An event is first folded into the last one where the two say the same,
 * then the list is cut to its newest entries. Facts and last-known fields are kept beside the
 * list, so they outlive the events they came from.
 */
import { isDeepStrictEqual } from 'node:util'
import { withoutAbsent } from '#shared/kit/values.ts'
import {
  type FactFlag,
  type GenerationAttemptObservation,
  type GenerationObservationEvent as ObservedEvent,
  isPriceFailure,
  MAX_COUNT,
  MAX_EVENTS,
} from './schema.ts'

const FACT_OF_SUCCESS: Partial<Record<ObservedEvent['operation'], FactFlag>> = {
  approval: 'approvalObserved',
  'task-ack': 'taskAckObserved',
  result: 'resultReadObserved',
  download: 'downloadObserved',
  materialized: 'materializationObserved',
  sealed: 'sealObserved',
  saved: 'saveObserved',
  presentation: 'presentationObserved',
  'resource-read': 'resourceReadObserved',
}

function factsOf({ operation, phase, assetIndex, remoteState, presentationEvidence }: ObservedEvent) {
  // A download with an index speaks for a single file, so it must not mark the whole download as
  // observed. Index 0 counts as one too, hence the test against undefined.
  const isOneFile = operation === 'download' && assetIndex !== undefined
  const found: (FactFlag | undefined | false)[] = [
    phase === 'succeeded' && !isOneFile && FACT_OF_SUCCESS[operation],
    operation === 'create' && phase === 'dispatched' && 'createAttemptObserved',
    remoteState === 'succeeded' && 'remoteSuccessObserved',
    presentationEvidence === 'media-source-ready' && phase === 'pending' && 'mediaSourceReadyObserved',
  ]
  // Holds only facts that are true, so spreading it over the earlier ones can add a fact but not
  // take one back.
  return Object.fromEntries(found.flatMap((fact) => (fact ? [[fact, true] as const] : [])))
}

function lastKnown(before: GenerationAttemptObservation, event: ObservedEvent): Partial<GenerationAttemptObservation> {
  const { at, intent, blockedBy, executionOutcome, failureReason, failureSubject, remoteRevision, remoteState } = event
  // An equal revision still counts: after 5, another 5 may update the state, while a 4 changes
  // neither field.
  const isNewer = remoteRevision !== undefined && remoteRevision >= (before.lastRemoteRevision ?? 0)
  // The order matters. A new intent clears the old blocker, but a blocker in the same event is
  // spread later and stays. An outcome without a failure reason clears the earlier reason.
  return {
    lastObservedAt: at,
    ...(intent && { lastIntent: intent, lastIntentAt: at, lastBlockedBy: undefined }),
    ...(blockedBy && { lastBlockedBy: blockedBy }),
    ...(executionOutcome && {
      lastExecutionOutcome: executionOutcome,
      lastFailureReason: failureReason,
      lastFailureSubject: failureSubject,
    }),
    ...(isNewer && { lastRemoteRevision: remoteRevision, ...(remoteState && { lastRemoteState: remoteState }) }),
    ...(event.phase === 'succeeded' && { lastSuccessfulOperation: event.operation }),
  }
}

const countOf = ({ occurrences = 1 }: ObservedEvent): number => occurrences

export const countEvents = (events: readonly ObservedEvent[]): number =>
  events.reduce((sum, event) => sum + countOf(event), 0)

const withoutCount = ({ at: _at, occurrences: _count, ...same }: ObservedEvent) => same

/** Nothing when the event has to stand beside the last one. */
function folded(last: ObservedEvent | undefined, event: ObservedEvent): ObservedEvent | undefined {
  if (!last) return undefined
  if (isPriceFailure(event) && isDeepStrictEqual(withoutCount(last), withoutCount(event))) {
    return { ...event, occurrences: Math.min(MAX_COUNT, countOf(last) + 1) }
  }
  // Repeated polls with one phase and state take one place; the newer event replaces the older
  // whole.
  const isSameStatus =
    event.operation === 'status' &&
    last.operation === 'status' &&
    last.phase === event.phase &&
    last.remoteState === event.remoteState
  return isSameStatus ? event : undefined
}

/** The attempt after an event, and how many events it lost to the bound. */
export function withEvent(
  before: GenerationAttemptObservation,
  event: ObservedEvent,
): { readonly observation: GenerationAttemptObservation; readonly dropped: number } {
  const last = before.events.at(-1)
  const merged = folded(last, event)
  const events = merged ? [...before.events.slice(0, -1), merged] : [...before.events, event]
  // Empty up to 64 events; with 65 it holds the oldest. One folded from 5 price failures counts as
  // 5 lost.
  const pushedOut = events.slice(0, -MAX_EVENTS)
  // At MAX_COUNT the merged count cannot rise, so this occurrence is reported as dropped.
  const isCountFull = merged?.occurrences !== undefined && last !== undefined && countOf(last) >= MAX_COUNT
  const dropped = countEvents(pushedOut) + (isCountFull ? 1 : 0)
  const observation = withoutAbsent({
    ...before,
    ...lastKnown(before, event),
    facts: { ...before.facts, ...factsOf(event) },
    evidenceTruncated: before.evidenceTruncated || dropped > 0,
    events: events.slice(-MAX_EVENTS),
  })
  return { observation, dropped }
}
