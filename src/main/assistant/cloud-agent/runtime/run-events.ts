/*
 * Takes provider events through journal, run record and projection, and holds the run's latest
 * known state while doing so. A network batch is checked, accepted by the journal, taken into the
 * mirrored state and then projected. Someone resuming a run can read or reconcile the journal
 * first, which moves the same mirror, and then project what is pending. All methods share that
 * mirror and the last content type, so one instance has to serve the whole run.
 */
import {
  createProviderStreamV1Event,
  providerProcessEventMatchesCapabilityV1,
} from '#shared/assistant/provider/stream-events.ts'
import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import type { CloudProcessStreamCapability } from '#shared/models/cloud/assistant-context.ts'
import type { DurableEvent, ProcessState } from '../../store/provider-events.ts'
import { createAssistantProviderProcessEventProjectorV1, type ProjectionContext } from '../items/event-projector.ts'
import {
  commitAssistantProviderProjectionBatchV1,
  type ContentType,
  recordAssistantProviderProjectionEntriesV1,
  replayAssistantProviderProjectedContentV1,
} from '../items/projection-commit.ts'
import {
  eventFromDurableEntryV1,
  nowFromRuntimeClockV1,
  providerProcessRuntimeFailV1,
} from '../items/runtime-checks.ts'
import type { ProviderProcessRunState } from '../types.ts'
import type { ProcessRunStorePort, ProviderEventsPort } from './ports.ts'

// The way of an event into a run: first it is in the stream's journal, then the run has counted it, then the user reads
// it. After a cut the next step makes up for what is missing of the one before.

export interface RunEventsOptions {
  /** As it was prepared. */
  readonly state: ProviderProcessRunState
  readonly processRunStore: Pick<ProcessRunStorePort, 'recordProjected' | 'recordProjectedBatch'>
  readonly providerEvents: ProviderEventsPort
  readonly clock: () => number
  readonly consumer: Omit<ProjectionContext, 'identity'>
}

const invalid = (text: string): never => providerProcessRuntimeFailV1('JOURNAL_INVALID', text)

/**
 * The capability is the one in the run's identity, so an event is measured by what the run was
 * prepared with, not by present settings.
 */
function assertWithin(capability: CloudProcessStreamCapability, event: ProviderStreamV1Event): void {
  if (providerProcessEventMatchesCapabilityV1(event, capability)) return
  providerProcessRuntimeFailV1('CAPABILITY_MISMATCH', 'provider event exceeds catalog capability')
}

export function createRunEvents({ clock, consumer, processRunStore, providerEvents, ...options }: RunEventsOptions) {
  const { identity } = options.state
  const { capability, requestId, scope } = identity
  const projector = createAssistantProviderProcessEventProjectorV1({ identity, ...consumer })
  const now = () => nowFromRuntimeClockV1(clock)
  // The newest state known here. Both cursors below are read from it, and it changes only through
  // `take`.
  let mirror = options.state
  // Kept from one projection to the next, so a batch that begins in the middle of some content
  // knows what kind came before it.
  let lastContentType: ContentType = ''

  /** Tool calls write to the run at the same time: an answer that was overtaken brings no cursor back. */
  function take(state: ProcessState | ProviderProcessRunState): ProviderProcessRunState {
    const next = state as ProviderProcessRunState
    // One cursor behind is enough to leave the whole answer out. With the mirror at 8 accepted and
    // 6 projected, an answer of 9 and 5 is not mirrored, while 8 and 6 again is, since equal
    // cursors may bring other changed fields.
    const isOvertaken = next.afterSequence < mirror.afterSequence || next.projectedSequence < mirror.projectedSequence
    if (!isOvertaken) mirror = next
    // The caller gets its own answer back even when the mirror kept a newer one, so `state()` is
    // the place to ask for the current cursors.
    return next
  }

  // Null until the provider's run id is known. Each method decides what that means: reading and
  // reconciling find nothing, accepting events fails.
  const bound = () => (mirror.providerRunId ? { scope, requestId, providerRunId: mirror.providerRunId } : null)

  async function projectPending(records: readonly DurableEvent[]): Promise<void> {
    // The cursors are copied before the first await, so a tool call that moves the mirror
    // meanwhile does not shift the range being projected.
    const { afterSequence, projectedSequence, providerRunId } = mirror
    // Nothing can be shown before it is counted, so a projected cursor ahead of the accepted one
    // means that the two records disagree.
    if (projectedSequence > afterSequence) invalid('provider projection cursor passed the durable event cursor')
    // The cursors serve as positions in the list: with 3 projected and 5 accepted, the entries at
    // index 3 and 4 are handed on. Records must therefore start at the first event of the journal.
    // A list with just the newest events would be cut at the wrong place.
    lastContentType = await commitAssistantProviderProjectionBatchV1({
      entries: records.slice(projectedSequence, afterSequence),
      eventFromEntry: eventFromDurableEntryV1,
      project: projector.project,
      drain: projector.drain,
      lastContentType,
      // Moves the stored projection cursor for entries of this batch. Its answer goes through
      // `take`, or the next call would start from the old cursor and project the same entries
      // again.
      async record(entries) {
        const recording = { processRunStore, scope, requestId, providerRunId, entries, now }
        const state = await recordAssistantProviderProjectionEntriesV1({
          ...recording,
          eventFromEntry: eventFromDurableEntryV1,
        })
        if (state) take(state)
      },
    })
  }

  return Object.freeze({
    state: () => mirror,
    take,
    projectPending,

    async readJournal() {
      const run = bound()
      // Without a provider run id there is no key to read by, so the answer is an empty journal
      // with the mirrored state.
      if (!run) return { events: [], state: mirror, status: 'missing', terminal: false } as const
      const { events, state, status, terminal } = await providerEvents.read(run)
      // A missing journal is accepted only while the run has counted no event. If the cursor
      // stands at 4, those four events must exist somewhere, and going on without them would lose
      // content.
      const isReadable = status === 'missing' ? mirror.afterSequence === 0 : status === 'ok' && Array.isArray(events)
      if (!isReadable) invalid('provider event journal is unavailable')
      return { events, state: take(state), status, terminal }
    },

    async reconcileDurableCursor(): Promise<readonly DurableEvent[]> {
      const run = bound()
      if (!run) return []
      // Lets the journal and the run's count agree again after a cut between the two. This
      // projects nothing: the returned entries are for the caller to pass to `projectPending`.
      const { events, state } = await providerEvents.reconcile({ ...run, now: now() })
      if (!Array.isArray(events) || !state) invalid('provider event reconciliation is unavailable')
      take(state)
      // Stored entries are held to the capability as well, so resuming a run is no way around the
      // check made on network events.
      for (const entry of events) assertWithin(capability, eventFromDurableEntryV1(entry))
      return events
    },

    /** Shows a new consumer what the last one had been shown. */
    replayProjected: (records: readonly DurableEvent[]): Promise<void> =>
      replayAssistantProviderProjectedContentV1(
        records,
        mirror.projectedSequence,
        eventFromDurableEntryV1,
        // The boundaries are passed by the replay itself.
        projector.project,
        projector.drain,
        consumer.advanceProviderContinuation,
      ),

    /** One batch after the other: the next waits until this one can be read by the user. */
    async acceptNetworkEvents(candidates: readonly unknown[]): Promise<readonly DurableEvent[]> {
      // An empty batch is refused, so a caller with nothing to deliver must not call.
      if (!Array.isArray(candidates) || candidates.length === 0) {
        providerProcessRuntimeFailV1('INVALID', 'provider event batch is empty')
      }
      // The whole batch is built and checked before the first write. If the third of five events
      // is not allowed, none of the five reaches the journal.
      const batch = candidates.map(createProviderStreamV1Event)
      for (const event of batch) assertWithin(capability, event)
      const run =
        bound() ??
        providerProcessRuntimeFailV1('STATE_PERSIST_FAILED', 'provider run id was not bound before its event')
      // From here the entries as the journal returns them are used, not the candidates, so what is
      // projected is what was stored.
      const { events, state } = await providerEvents.acceptBatch({ ...run, events: batch, now: now() })
      if (!state || !Array.isArray(events)) invalid('provider event batch failed durable readback')
      take(state)
      // The mirror has to be moved by `take` first, since `projectPending` finds the end of its
      // range in it.
      await projectPending(events)
      return events
    },
  })
}

export type RunEvents = ReturnType<typeof createRunEvents>
