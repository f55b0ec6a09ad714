/*
 * Reads and writes the transport state of one picture call in its run's journal. A write reads the
 * current state, refuses a second dispatch, drops news that is already held, and otherwise appends
 * against the version it has just read. What it returns after an append is taken from the append's
 * answer, so the caller goes on from the stored state. Reads and writes share one check that the
 * operation still carries this plan's digest.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { asRecord } from '#shared/kit/values.ts'
import { fail } from '#shared/models/protocols/image-run/core.ts'
import type { ImageEvent, ImageTransportState } from '../../../records/generation/images/run.ts'
import { NO_TRANSPORT } from '../../../records/generation/images/transport.ts'
import type { MainGenerationPlan } from '../../../records/generation/plan.ts'
import { storeDrafts } from '../../../records/generation/stored-drafts.ts'
import type { MainGenerationState } from '../../../records/generation/types.ts'
import type { GenerationMethods } from '../../../records/harness/run-methods.ts'
import { withRunCursor } from '../../kernel/journal-port.ts'

/** What the service says again and again; only news is written. */
const REPEATED = { status: 'status', 'task-ack': 'ack', result: 'result' } as const

/**
 * Undefined is folded into null, so a missing field and an explicit null compare as equal.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)

export type ImageOperation = ReturnType<typeof createImageOperation>

/** The durable record of one call's picture. */
export function createImageOperation({
  runStore,
  plan,
  clock,
}: {
  readonly runStore: GenerationMethods
  readonly plan: MainGenerationPlan
  readonly clock: () => number
}) {
  const { scope, toolCallId: callId } = plan.source

  function transportIn({ operations }: MainGenerationState): ImageTransportState {
    const operation = operations[callId]
    // The call id alone is not enough: a missing operation, or one that now holds another plan,
    // has no matching digest and ends in JOURNAL_OWNER.
    return operation?.plan.planDigest === plan.planDigest
      ? (operation.imageTransport ?? NO_TRANSPORT)
      : fail('JOURNAL_OWNER')
  }

  function isKnown(held: ImageTransportState, event: ImageEvent): boolean {
    if (event.type === 'stop-ack') return same(held.stop?.ack, event.ack)
    const key = REPEATED[event.type as keyof typeof REPEATED]
    // A null slot has nothing to repeat, so the first status, ack or result counts as news. Event
    // types outside REPEATED, the dispatch among them, are not known here.
    return key !== undefined && held[key] !== null && same(held[key], asRecord(event)[key])
  }

  return Object.freeze({
    read: async () => transportIn((await runStore.readHarnessGenerations({ scope })).state),

    /** Whoever writes the dispatch sends the create; nobody writes it twice. */
    write: (event: ImageEvent): Promise<ImageTransportState> =>
      withRunCursor(async () => {
        const { state } = await runStore.readHarnessGenerations({ scope })
        const held = transportIn(state)
        const isClaim = event.type === 'dispatch-requested'
        if (isClaim && held.dispatched) fail('DISPATCH_DUPLICATE')
        if (isKnown(held, event)) return held
        const stored = storeDrafts({ type: 'image', callId, event })
        const answer = await runStore.appendHarnessGeneration({
          scope,
          expectedVersion: state.version,
          now: clock(),
          ...stored,
        })
        // The look at held.dispatched covers only what was stored before the read. This second
        // guard keeps a caller whose claim came back as a duplicate from sending the create; for
        // other events a duplicate is accepted.
        if (isClaim && answer.duplicate) fail('DISPATCH_DUPLICATE')
        return transportIn(answer.state)
      }),
  })
}
