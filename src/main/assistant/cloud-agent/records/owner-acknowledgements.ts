/*
 * Records the service's verdict on a reported canvas call, and applies that record when the
 * journal is folded into state. The store method fetches the verdict by its sequence, then in one
 * turn proves the owner, builds the acknowledgement from identity, receipt and journal, appends it
 * and reads it back. The fold cleans the same payload with the same schema and puts it on the
 * call's entry, which is where the readback finds it. Both halves need an owner that has reported.
 */
import { asRecord } from '#shared/kit/values.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { exact, fail, safeTime, sameCanonical } from '../schema/fields.ts'
import { assertFits } from '../schema/run-records.ts'
import type { FoldState, ProcessStorePorts, ProviderProcessToolRecord, RoutedRun, ToolOwnerIdentity } from '../types.ts'
import {
  type AcknowledgementSchema,
  assertSubmitted,
  cleanAcknowledgement,
  cleanVerdictSequence,
  createAcknowledgement,
  foldAcknowledgement,
  readAcknowledgingEvent,
} from './acknowledgements.ts'
import { callEntryOf } from './call-entry.ts'

// The service's verdict on a change of the canvas.

const KIND = 'provider-process-tool-acknowledged-v2'
/**
 * Together these name one action of one call. `exact` is given the whole list, so a caller cannot
 * leave a member out and have it filled in from the stored owner.
 */
const IDENTITY_FIELDS = [
  'scope',
  'requestId',
  'providerRunId',
  'modelCallRef',
  'toolCallId',
  'actionId',
  'executionKey',
  'intentDigest',
  'actionGrantDigest',
] as const

type OwnerSchema = AcknowledgementSchema<ToolOwnerIdentity>

export interface OwnerAcknowledgementPorts extends Pick<
  ProcessStorePorts,
  'withCurrent' | 'readRoutedRecordsCurrent' | 'appendCurrent' | 'clock'
> {
  /**
   * Must prove that the identity belongs to the stored owner, because the code below takes the
   * returned tool as that owner without comparing again.
   */
  readonly readBoundOwner: (
    routed: RoutedRun,
    identity: ToolOwnerIdentity,
  ) => Promise<{ readonly tool: ProviderProcessToolRecord }>
}

export function createAssistantProviderProcessToolAcknowledgementV2(
  ports: OwnerAcknowledgementPorts,
  schema: OwnerSchema,
) {
  const { appendCurrent, clock = Date.now, readBoundOwner, readRoutedRecordsCurrent, withCurrent } = ports

  return Object.freeze({
    /** Also after the run's end: it says what has happened at the service, and starts nothing. */
    async recordToolAcknowledgementV2(input: unknown, hooks?: object) {
      const label = 'record provider tool acknowledgement'
      // What remains in `fields` after `now` and `sequence` are taken out is just the identity,
      // which is the shape the schema cleans.
      const { now: given, sequence: at, ...fields } = exact(input, [...IDENTITY_FIELDS, 'sequence', 'now'], [], label)
      const identity = schema.cleanIdentity(fields)
      const now = safeTime(given)
      const verdict = await readAcknowledgingEvent(hooks, identity, cleanVerdictSequence(at))
      return withCurrent(identity.scope, identity.requestId, async (routed) => {
        const { tool } = await readBoundOwner(routed, identity)
        const { acknowledgement: stored, receipt } = asRecord(tool.ownerExecutionV2)
        // The state alone does not suffice: an owner is `reported` from its report onwards, while
        // its receipt is a later record.
        if (tool.owner.state !== 'reported' || !receipt) fail('TRANSITION_INVALID', 'provider tool has no receipt')
        const records = await readRoutedRecordsCurrent(routed)
        const acknowledgement = createAcknowledgement(schema, { identity, receipt, ...verdict }, records)
        const answer = (disposition: 'replay' | 'transitioned') =>
          Object.freeze({ status: 'acknowledged' as const, disposition, acknowledgement })
        // A second call with the same verdict writes nothing. A different acknowledgement for the
        // same call is a conflict and leaves the stored one in place.
        if (stored) {
          if (!sameCanonical(stored, acknowledgement))
            fail('IDENTITY_CONFLICT', 'provider tool acknowledgement changed')
          return answer('replay')
        }
        assertSubmitted(tool)
        await appendCurrent(routed, KIND, { acknowledgement }, Math.max(now, safeTime(clock())))
        // The owner is read anew, since `tool` still shows the state before the append.
        const written = asRecord((await readBoundOwner(routed, identity)).tool.ownerExecutionV2).acknowledgement
        if (!written || !sameCanonical(written, acknowledgement)) {
          fail('TAIL_INVALID', 'provider tool acknowledgement failed readback')
        }
        return answer('transitioned')
      })
    },
  })
}

/** Changes nothing but the submission: a late verdict never makes a run active again. */
export function foldAssistantProviderProcessToolAcknowledgementV2(
  state: FoldState,
  { kind, payload }: JournalRecord,
  scope: RunScope,
  schema: OwnerSchema,
  priorRecords: () => readonly JournalRecord[],
): boolean {
  // False tells the caller that the record is of another kind, so that the next fold can try it. A
  // record of this kind that does not fit throws instead.
  if (kind !== KIND) return false
  const { acknowledgement: value } = exact(payload, ['acknowledgement'], [], 'provider tool acknowledgement record')
  const acknowledgement = cleanAcknowledgement(value, schema)
  const tool = callEntryOf(state, acknowledgement.identity, scope)
  assertFits(tool.ownerVersion === 2 && tool.ownerState === 'reported')
  // Taken before the entry changes, so that the shared fold sees the receipt and any
  // acknowledgement that earlier records left there.
  const stored = { receipt: tool.ownerReceiptV2, acknowledgement: tool.ownerAcknowledgementV2 }
  foldAcknowledgement(tool, acknowledgement, stored, priorRecords)
  tool.ownerAcknowledgementV2 = acknowledgement
  return true
}
