/*
 * Records that a canvas read ended without an answer, and finds that record again later. The call
 * is inspected once in the run's turn, the source of the failure is worked out between the turns,
 * and under the lease the call is inspected again before the failure is appended and read back.
 * Repeating the same failure returns the stored one as a replay, while a different reason is a
 * conflict. Receipts and acknowledgements of the outcome go to the shared receipt store, which is
 * given the same inspect function.
 */
import { pickMembers } from '#shared/kit/values.ts'
import {
  type AcceptedToolIdentity,
  cleanAssistantProviderAcceptedToolIdentityV2,
} from '../../../records/tools/accepted-identity.ts'
import { CATALOG_V2 } from '../../schema/catalog-binding.ts'
import { exact, fail, safeTime, sameCanonical } from '../../schema/fields.ts'
import type { ProcessStorePorts, RoutedRun } from '../../types.ts'
import { type AcceptedSourceStore, createAssistantProviderAcceptedSourceReaderV2 } from '../accepted-source.ts'
import { createAssistantProviderProcessOutcomeReceiptStoreV2 } from '../outcome-receipts.ts'
import { toolNameDigest } from '../tool-families.ts'
import {
  assertFailureSource,
  assertInvalidArguments,
  createFailure,
  FAILED_KIND,
  failureReferenceFor,
  isReadFailureReason,
  ownerStateBefore,
  type ReadFailure,
  type ReadFailureReason,
} from './failures.ts'
import { IDENTITY_FIELDS } from './openings.ts'
import { proveAcceptedRead, READ_TOOLS } from './preparation.ts'
import {
  assertActive,
  type InspectedRead,
  portsOf,
  type ReadRuntimeStore,
  type ReadTurns,
  refuseStep,
} from './read-turns.ts'
import { failureReceiptSchema } from './receipts.ts'

/**
 * A failure is set here after bindFailure has proved it against the run; its absence means the
 * call has no failure record yet.
 */
interface FailedRead extends InspectedRead {
  readonly failure?: ReadFailure
}

const conflict = (reason: string): never => fail('IDENTITY_CONFLICT', reason)

/** Takes the call from the run's own events: whoever reports a refusal is not asked what was called. */
async function readRejectedSource(
  { tool }: InspectedRead,
  identity: AcceptedToolIdentity,
  runtimeStore: ReadRuntimeStore,
): Promise<ReadFailure['source']> {
  // The run's state holds a digest of the tool name, so the name is found by hashing the known
  // read tools until one matches.
  const called =
    READ_TOOLS.find(({ toolName }) => toolNameDigest(toolName) === tool.nameDigest) ??
    conflict('provider tool reads no canvas')
  const { permission, toolName } = called
  const expected = { toolName, permission, catalogVersion: CATALOG_V2 } as const
  const store = runtimeStore as ReadRuntimeStore & AcceptedSourceStore
  const source = await createAssistantProviderAcceptedSourceReaderV2({ runtimeStore: store, expected }).read(identity)
  // Throws when the tool would accept the arguments, so a sound call cannot be recorded as refused
  // and the lease is not even taken.
  assertInvalidArguments(toolName, source.argumentsText)
  const { previousDigest, readyEvent } = source
  // The rejected source carries the ready event and the digest before it, from which
  // assertRejectedCall can later rebuild the call without asking the runtime store.
  return { kind: 'rejected', ...proveAcceptedRead(called, source), readyEvent, previousDigest }
}

export function createAssistantProviderProcessQueryFailureStoreV2(ports: ProcessStorePorts, turns: ReadTurns) {
  const { appendCurrent, readRoutedDescriptorCurrent, readRoutedRecordsCurrent, withCurrent } = ports
  const { inLease, inspect, timeAfter } = turns

  async function assertProved(routed: RoutedRun, { current }: InspectedRead, failure: ReadFailure): Promise<void> {
    // Start and records are read for each proof, so a stored failure is held against the run as it
    // stands in this turn.
    const start = await readRoutedDescriptorCurrent(routed)
    assertFailureSource(current, failure, await readRoutedRecordsCurrent(routed), start)
  }

  async function bindFailure(routed: RoutedRun, identity: AcceptedToolIdentity): Promise<FailedRead> {
    const read = await inspect(routed, identity)
    const failure = read.records.failure as ReadFailure | undefined
    if (!failure) return read
    await assertProved(routed, read, failure)
    // Folding a failure sets the owner state in the same step, so a failure beside any other state
    // means that the call moved on after it had ended.
    if (read.tool.owner.state !== 'query-failed') conflict('provider query failed and went on')
    return { ...read, failure }
  }

  const facts = (failure: ReadFailure) => ({
    status: 'failed' as const,
    reference: failureReferenceFor(failure),
    failure,
  })
  const answer = (failure: ReadFailure, disposition: 'replay' | 'transitioned') =>
    Object.freeze({ ...facts(failure), disposition })

  async function record(
    identity: AcceptedToolIdentity,
    reasonCode: ReadFailureReason,
    now: number,
    hooks: object | undefined,
  ) {
    // The reason alone decides the rest: ARGUMENTS_INVALID gives 'rejected' and expects owner
    // state 'none', while CANVAS_QUERY_TIMEOUT, for one, gives 'opened' and expects
    // 'query-opened'.
    const kind = reasonCode === 'ARGUMENTS_INVALID' ? 'rejected' : 'opened'
    const ownerState = ownerStateBefore({ kind })
    const inTurn = <Result>(work: (routed: RoutedRun) => Promise<Result>) =>
      withCurrent(identity.scope, identity.requestId, work)
    const before = await inTurn((routed) => bindFailure(routed, identity))
    // A replay is answered before the hooks are looked at, so repeating a recorded failure needs
    // no runtime store. If CANVAS_QUERY_TIMEOUT is stored and CANVAS_QUERY_LIMIT arrives, the call
    // ends in a conflict and the first reason stays.
    if (before.failure) {
      const isSame = before.failure.reasonCode === reasonCode && before.failure.source.kind === kind
      return isSame ? answer(before.failure, 'replay') : conflict('provider query failed for another reason')
    }
    if (before.tool.owner.state !== ownerState) refuseStep('provider query cannot fail this way any more')
    const { runtimeStore } = portsOf<{ readonly runtimeStore: ReadRuntimeStore }>(hooks, {})
    // An opened read is named by two members of its opening. A refused call has no opening to
    // point at, so its proof is read from the accepted events.
    const source: ReadFailure['source'] = before.opened
      ? { kind: 'opened', ...pickMembers(before.opened, ['captureId', 'openedDigest']) }
      : await readRejectedSource(before, identity, runtimeStore)

    return inLease(runtimeStore, identity, async (routed) => {
      // Another caller may have recorded a failure between the first look and the lease, so the
      // call is bound again. By now the source is known, and it is compared in full and not just
      // by kind.
      const read = await bindFailure(routed, identity)
      if (read.failure) {
        const isSame = read.failure.reasonCode === reasonCode && sameCanonical(read.failure.source, source)
        return isSame ? answer(read.failure, 'replay') : conflict('provider query failed for another reason')
      }
      assertActive(read, ownerState)
      // Also a clock that was set back ends in an answer.
      const failedAt = Math.max(timeAfter(now), read.opened?.openedAt ?? read.current.identity.createdAt)
      // With an opening at 5000 and a clock that gives 4000, failedAt is 5000; an earlier time
      // would be refused by assertOpenedSource.
      const failure = createFailure({ identity, source, reasonCode, failedAt })
      // The fold makes the same proof, so a failure that does not fit the run is stopped before it
      // is appended.
      await assertProved(routed, read, failure)
      // The record takes failedAt as its own time, because foldFailure wants the two to be equal.
      await appendCurrent(routed, FAILED_KIND, { failure }, failure.failedAt)
      // The answer is built from what the journal now yields, and a difference from what was meant
      // to be written ends in TAIL_INVALID.
      const written = (await bindFailure(routed, identity)).failure
      return written && sameCanonical(written, failure)
        ? answer(written, 'transitioned')
        : fail('TAIL_INVALID', 'provider query failure failed readback')
    })
  }

  // Adds the method's own keys to the identity fields and the time, so that both recording methods
  // clean their input in one way.
  const readInput = <const Key extends string>(input: unknown, keys: readonly Key[]) => {
    const given = exact<string>(input, [...IDENTITY_FIELDS, ...keys, 'now'], [], 'provider query failure')
    const identity = cleanAssistantProviderAcceptedToolIdentityV2(pickMembers(given, IDENTITY_FIELDS))
    return { given, identity, now: safeTime(given.now) }
  }
  const receipts = createAssistantProviderProcessOutcomeReceiptStoreV2(
    { ...ports, inspect },
    failureReceiptSchema.contract,
  )

  return Object.freeze({
    async recordToolQueryFailureV2(input: unknown, hooks?: object) {
      const { given, identity, now } = readInput(input, ['reasonCode'])
      const { reasonCode } = given
      // ARGUMENTS_INVALID has an entrance of its own below, where the caller gives no reason at
      // all.
      if (!isReadFailureReason(reasonCode) || reasonCode === 'ARGUMENTS_INVALID') {
        return fail('INVALID', 'provider query failure has no such reason')
      }
      return record(identity, reasonCode, now, hooks)
    },
    /** For arguments that the tool refuses. They are read again here, and have to be wrong. */
    async recordToolQueryRejectedV2(input: unknown, hooks?: object) {
      const { identity, now } = readInput(input, [])
      return record(identity, 'ARGUMENTS_INVALID', now, hooks)
    },
    async readToolQueryFailureV2(input: unknown) {
      const identity = cleanAssistantProviderAcceptedToolIdentityV2(input)
      // Takes the run's turn but no lease, as nothing is written; the stored failure is still
      // proved before it is handed out.
      return withCurrent(identity.scope, identity.requestId, async (routed) => {
        const { failure } = await bindFailure(routed, identity)
        return failure ? Object.freeze(facts(failure)) : refuseStep('provider query has not failed')
      })
    },
    recordToolQueryFailureReceiptV2: receipts.recordReceipt,
    readToolQueryFailureResultV2: receipts.readResult,
    recordToolQueryFailureAcknowledgementV2: receipts.recordAcknowledgement,
    readToolQueryFailureAcknowledgementV2: receipts.readAcknowledgement,
  })
}
