/*
 * Reads and appends the stored events of one tool call's generation, and turns the stored
 * operation into the transport state its callers work with. A write reads the current state first,
 * refuses a second dispatch, drops an event that says nothing new, and appends the rest against
 * the version it read. Both paths check that the stored plan is still the one this object was made
 * for.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { MainGenerationPlan } from '#main/assistant/records/generation/plan.ts'
import { storeDrafts } from '#main/assistant/records/generation/stored-drafts.ts'
import type {
  GenerationEvent,
  GenerationOperation,
  MainGenerationState,
} from '#main/assistant/records/generation/types.ts'
import type { GenerationMethods } from '#main/assistant/records/harness/run-methods.ts'
import { withRunCursor } from '../../kernel/journal-port.ts'

/** What the service says again and again; only news is written. */
const REPEATED = { status: 'status', 'task-ack': 'ack', result: 'result' } as const

/**
 * Undefined counts as null, and canonical JSON makes the order of keys irrelevant.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)

interface Transport {
  readonly dispatched: boolean
  readonly ack: unknown
  readonly status: unknown
  readonly result: unknown
  readonly stop: { readonly ack: unknown } | null
}

export interface OperationNeeds<State> {
  readonly runStore: GenerationMethods
  readonly plan: MainGenerationPlan
  readonly clock: () => number
  readonly type: 'image' | 'media'
  readonly stateOf: (operation: GenerationOperation) => State
  readonly fail: (reason: 'JOURNAL_OWNER' | 'DISPATCH_DUPLICATE' | 'CLAIM_DUPLICATE') => never
}

export interface RunOperation<State, Event> {
  readonly read: () => Promise<State>
  /** Whoever writes the dispatch sends the create; nobody writes it twice. */
  readonly write: (event: Event) => Promise<State>
}

/** The durable record of one call's run with the service. */
export function createRunOperation<State extends Transport, Event extends { readonly type: string }>({
  runStore,
  plan,
  clock,
  type,
  stateOf,
  fail,
}: OperationNeeds<State>): RunOperation<State, Event> {
  const { scope, toolCallId: callId } = plan.source

  function transportIn({ operations }: MainGenerationState): State {
    const operation = operations[callId]
    // A missing operation and one with another plan digest fail alike, so an old plan cannot read
    // or extend its successor's record.
    return operation?.plan.planDigest === plan.planDigest ? stateOf(operation) : fail('JOURNAL_OWNER')
  }

  function isKnown(held: State, event: Event): boolean {
    // With no stop held, the left side counts as null, so a real ack is news.
    if (event.type === 'stop-ack') return same(held.stop?.ack, asRecord(event).ack)
    const key = REPEATED[event.type as keyof typeof REPEATED]
    // Event types outside the table are appended each time. A held null is never taken as a
    // repeat.
    return key !== undefined && held[key] !== null && same(held[key], asRecord(event)[key])
  }

  return Object.freeze<RunOperation<State, Event>>({
    read: async () => transportIn((await runStore.readHarnessGenerations({ scope })).state),

    write: (event) =>
      withRunCursor(async () => {
        const { state } = await runStore.readHarnessGenerations({ scope })
        const held = transportIn(state)
        const isClaim = event.type === 'dispatch-requested'
        // Tested before the check for repeats, so a second claim throws and does not pass as
        // known.
        if (isClaim && held.dispatched) fail('DISPATCH_DUPLICATE')
        if (isKnown(held, event)) return held
        const stored = storeDrafts({ type, callId, event } as unknown as GenerationEvent)
        // The version ties the append to the state that was just checked.
        const input = { scope, expectedVersion: state.version, now: clock(), ...stored }
        const answer = await runStore.appendHarnessGeneration(input)
        // A duplicate append must not count as winning the claim, or two callers could each send a
        // create.
        if (isClaim && answer.duplicate) fail('CLAIM_DUPLICATE')
        return transportIn(answer.state)
      }),
  })
}
