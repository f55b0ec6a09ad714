/*
 * Turns the sealed outcome stored on a tool call into a receipt record, and later into an
 * acknowledgement record. The contract supplies what differs between families, as functions of the
 * outcome, so the store keeps no state of its own. Both writing methods prove the call again
 * inside the run's turn, append one record and read it back. Recording a receipt first writes the
 * result item and then the receipt; an acknowledgement is refused until a receipt is stored. A
 * repeat that leads to the same record is answered as a replay.
 */
import type { FinishReason } from '#shared/assistant/runtime/run-terms.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import { exact, fail, safeTime, sameCanonical } from '../schema/fields.ts'
import type { ProcessStorePorts, ProviderProcessRunState, ProviderProcessToolRecord, RoutedRun } from '../types.ts'
import {
  type AcknowledgementSchema,
  assertAccepted,
  assertReceipt,
  assertSubmitted,
  cleanVerdictSequence,
  createAcknowledgement,
  readAcknowledgingEvent,
  type ToolAcknowledgement,
} from './acknowledgements.ts'
import { isUnanswered } from './call-entry.ts'
import {
  assertResultWanted,
  finishReasonOf,
  resultItemStoreOf,
  type ToolOutcome,
  writeResultItem,
} from './result-items.ts'

// A call that was answered without a change of the canvas ends in a sealed outcome. Its receipt makes the answer ready
// to be posted, and the service's verdict completes it. All families of such calls go this way.

type PrivateOwner = 'ownerQueryV2' | 'ownerRetainedV2' | 'preclaimExecutionV2'

/** How a family's outcomes become the model's answers. All of it follows from the outcome alone. */
export interface OutcomeReceiptContract<Reference extends AcceptedToolIdentity, Outcome> {
  /**
   * Callers must give exactly these members of the reference, beside `now` and, for an
   * acknowledgement, `sequence`.
   */
  readonly fields: readonly (keyof Reference & string)[]
  readonly cleanReference: (value: unknown) => Reference
  readonly referenceFor: (outcome: Outcome) => Reference
  readonly resultFor: (outcome: Outcome) => ToolOutcome
  /**
   * Computed again at every read and compared with the stored receipt, so it must give the same
   * value each time for the same outcome. A receipt that held the current time would fail the
   * replay.
   */
  readonly receiptFor: (outcome: Outcome) => object
  /** Its receipt comes no earlier. */
  readonly outcomeTime: (outcome: Outcome) => number
  /** Of the calls that the family owns. Without one the outcome itself ends the call, whoever has prepared it. */
  readonly ownerState?: string
  /**
   * Names the member of the private tool record under which the family keeps its outcome, receipt
   * and acknowledgement.
   */
  readonly privateOwner: PrivateOwner
  /** Its member with the sealed outcome; `receipt` and `acknowledgement` stand beside it. */
  readonly privateOutcome: string
  readonly receiptKind: string
  readonly ackKind: string
  readonly ackSchema: AcknowledgementSchema<Reference>
  readonly finishReason?: FinishReason
}

export interface OutcomeReceiptPorts extends Pick<
  ProcessStorePorts,
  'withCurrent' | 'readRoutedRecordsCurrent' | 'appendCurrent' | 'clock'
> {
  /** The family's own read of a call, which proves its outcome again. */
  readonly inspect: (
    routed: RoutedRun,
    identity: AcceptedToolIdentity,
  ) => Promise<{ readonly current: ProviderProcessRunState; readonly tool: ProviderProcessToolRecord }>
}

export function createAssistantProviderProcessOutcomeReceiptStoreV2<Reference extends AcceptedToolIdentity, Outcome>(
  ports: OutcomeReceiptPorts,
  contract: OutcomeReceiptContract<Reference, Outcome>,
) {
  const { appendCurrent, clock = Date.now, inspect, readRoutedRecordsCurrent, withCurrent } = ports
  const { ackKind, ackSchema, cleanReference, fields, ownerState, privateOutcome, privateOwner } = contract
  // A record's time is the later of the caller's time and the clock: with now at 100, a clock at
  // 90 gives 100 and a clock at 130 gives 130.
  const timeAfter = (now: number): number => Math.max(now, safeTime(clock()))

  // Reads the call afresh and derives result, receipt and time from its outcome. The stored
  // receipt and acknowledgement are returned apart from these, so that callers can compare what is
  // written with what follows from the outcome.
  async function readBound(routed: RoutedRun, reference: Reference) {
    const { modelCallRef, providerRunId, requestId, scope, toolCallId } = reference
    const { current, tool } = await inspect(routed, { scope, requestId, providerRunId, modelCallRef, toolCallId })
    const owner = asRecord(tool[privateOwner])
    const outcome = owner[privateOutcome] as Outcome | undefined
    // Knowing the call is not enough: the reference must equal, in all its members, the one that
    // the outcome itself yields. The owner's state counts just for families that name one.
    const isBound =
      outcome !== undefined &&
      (ownerState === undefined || tool.owner.state === ownerState) &&
      sameCanonical(reference, contract.referenceFor(outcome))
    if (!isBound) return fail('IDENTITY_CONFLICT', 'provider tool outcome belongs to another reference')
    const stored = { receipt: owner.receipt, acknowledgement: owner.acknowledgement as ToolAcknowledgement | undefined }
    const { outcomeTime, receiptFor, resultFor } = contract
    const answer = { result: resultFor(outcome), receipt: receiptFor(outcome), outcomeAt: outcomeTime(outcome) }
    return { current, tool, stored, ...answer }
  }
  type Bound = Awaited<ReturnType<typeof readBound>>

  const receipted = (result: ToolOutcome, disposition: 'replay' | 'transitioned') =>
    Object.freeze({ status: 'receipted' as const, disposition, result })

  // Null means that no receipt is stored and the caller may go on. A stored receipt that differs
  // from the derived one throws, so it is never overwritten.
  function replayOf({ receipt, result, stored }: Bound) {
    if (!stored.receipt) return null
    if (!sameCanonical(stored.receipt, receipt)) fail('IDENTITY_CONFLICT', 'provider tool receipt changed')
    return receipted(result, 'replay')
  }

  function assertActive({ current, result, tool }: Bound): void {
    // Without an owner state the outcome has already ended the call, so the call is expected to
    // carry the result's own status. With one, the call is expected to be executing still.
    const expected = ownerState === undefined ? result.status : 'executing'
    if (!isUnanswered(current, tool, expected)) fail('TRANSITION_INVALID', 'provider tool call takes no receipt')
  }

  function assertReceipted({ stored }: Bound): void {
    // The same lack is reported under a different code for each sort of family, so a caller that
    // branches on the code has to know both.
    const fault = ownerState === undefined ? 'IDENTITY_CONFLICT' : 'TRANSITION_INVALID'
    if (!stored.receipt) fail(fault, 'provider tool outcome has no receipt')
  }

  const inBound = <Result>(reference: Reference, work: (bound: Bound, routed: RoutedRun) => Result | Promise<Result>) =>
    withCurrent(reference.scope, reference.requestId, async (routed) =>
      work(await readBound(routed, reference), routed),
    )

  function readInput<const Key extends string>(input: unknown, keys: readonly Key[], label: string) {
    const given = exact<string>(input, [...fields, ...keys, 'now'], [], label)
    // The reference is rebuilt from the family's own fields, which keeps `now` and `sequence` out
    // of what is cleaned and compared.
    const reference = cleanReference(Object.fromEntries(fields.map((name) => [name, given[name]])))
    return { given, reference, now: safeTime(given.now) }
  }

  return Object.freeze({
    async recordReceipt(input: unknown, hooks?: object) {
      const { now, reference } = readInput(input, [], 'record provider tool outcome receipt')
      // This first turn writes nothing. It answers a repeat early and refuses a call that takes no
      // receipt before the run store is touched.
      const first = await inBound(reference, (before) => {
        const replay = replayOf(before)
        if (!replay) assertActive(before)
        return { before, replay }
      })
      if (first.replay) return first.replay
      const { receipt, result } = first.before
      // The hooks are resolved after the replay check, so a repeat can be answered without them.
      const { runStore, withProviderToolSubmissionLease } = resultItemStoreOf(hooks)
      // The lease spans both the result item and the receipt, and the second turn on the run is
      // opened inside it.
      const answer = await withProviderToolSubmissionLease({ scope: reference.scope }, async () => {
        await assertResultWanted(runStore, reference.scope)
        const finishReason = contract.finishReason ?? finishReasonOf(result.status)
        // The item goes before the receipt, so a stored receipt implies that this write went
        // through. If the append below fails, a repeated call finds no receipt and comes here
        // again, so the write has to bear repetition.
        await writeResultItem(runStore, () => timeAfter(now), { identity: reference, result, finishReason })
        // The first turn ended before the item was written, so another call may have recorded the
        // receipt or moved the tool on. Everything is therefore read and checked again.
        return inBound(reference, async (bound, routed) => {
          const replay = replayOf(bound)
          if (replay) return replay
          assertActive(bound)
          // The item was made from the outcome of the first turn. A receipt for any other outcome
          // would not match what was written.
          if (!sameCanonical(bound.receipt, receipt)) fail('IDENTITY_CONFLICT', 'provider tool outcome changed')
          // A clock that was set back loses no answer.
          const time = Math.max(timeAfter(now), bound.outcomeAt)
          // With now at 100, a clock at 90 and an outcome at 120, `time` is 120, so the record
          // does not precede its outcome.
          await appendCurrent(routed, contract.receiptKind, { receipt }, time)
          // Null here means that the receipt is missing after the append. One that is present but
          // different already throws inside `replayOf`.
          const isWritten = replayOf(await readBound(routed, reference)) !== null
          return isWritten
            ? receipted(result, 'transitioned')
            : fail('TAIL_INVALID', 'provider tool receipt failed readback')
        })
      })
      // The leased work may be answered with a status other than `receipted`; that becomes an
      // error here, so callers see either a receipt or a throw.
      return answer.status === 'receipted' ? answer : fail('TRANSITION_INVALID', 'the run takes no tool results')
    },

    async readResult(reference: unknown): Promise<ToolOutcome> {
      return inBound(cleanReference(reference), (bound) => {
        assertReceipted(bound)
        return bound.result
      })
    },

    /** Also after the run's end: it says what has happened at the service, and starts nothing. */
    async recordAcknowledgement(input: unknown, hooks?: object) {
      const { given, now, reference } = readInput(input, ['sequence'], 'record provider tool outcome acknowledgement')
      // The verdict is read before the turn is opened; the turn then ties it to the stored receipt
      // and the journal.
      const verdict = await readAcknowledgingEvent(hooks, reference, cleanVerdictSequence(given.sequence))
      return inBound(reference, async (bound, routed) => {
        assertReceipted(bound)
        const { receipt, stored, tool } = bound
        const records = await readRoutedRecordsCurrent(routed)
        // Built even when one is already stored, because the replay check below needs a fresh
        // value to compare with.
        const acknowledgement = createAcknowledgement(ackSchema, { identity: reference, receipt, ...verdict }, records)
        const answer = (disposition: 'replay' | 'transitioned') =>
          Object.freeze({ status: 'acknowledged' as const, disposition, acknowledgement })
        if (stored.acknowledgement) {
          const isSame = sameCanonical(stored.acknowledgement, acknowledgement)
          return isSame ? answer('replay') : fail('IDENTITY_CONFLICT', 'provider tool acknowledgement changed')
        }
        // Just the first acknowledgement reaches this check, since a replay has returned above.
        assertSubmitted(tool)
        await appendCurrent(routed, ackKind, { acknowledgement }, timeAfter(now))
        const written = (await readBound(routed, reference)).stored.acknowledgement
        return written && sameCanonical(written, acknowledgement)
          ? answer('transitioned')
          : fail('TAIL_INVALID', 'provider tool acknowledgement failed readback')
      })
    },

    async readAcknowledgement(reference: unknown) {
      return inBound(cleanReference(reference), async ({ stored, tool }, routed) => {
        const { acknowledgement, receipt } = stored
        // An acknowledgement counts when the receipt is there and the call is marked as submitted
        // too; otherwise the read throws and does not answer with an empty value.
        if (!receipt || !acknowledgement || tool.submissionState !== 'submitted') {
          return fail('TRANSITION_INVALID', 'provider tool outcome is not acknowledged')
        }
        assertReceipt(acknowledgement, receipt)
        // Reading proves the acknowledgement once more, against the stored receipt and against the
        // journal records as they are now.
        assertAccepted(acknowledgement, await readRoutedRecordsCurrent(routed))
        return Object.freeze({ status: 'acknowledged' as const, acknowledgement })
      })
    },
  })
}
