/*
 * Answers a tool call in the main process at most once per accepted identity and keeps the answer
 * as a sealed outcome in the run's records. Reads and writes reach the call through `inCall`,
 * which has `inspect` prove what is stored before the callback sees it. Recording goes from a
 * lookup without a lease, to preparation under the lease, to execution, append and readback inside
 * one `withCurrent` callback. The lookup is repeated after each wait, so a call sealed in the
 * meantime is replayed and not carried out again.
 */
import { asRecord } from '#shared/kit/values.ts'
import {
  type AcceptedToolIdentity,
  cleanAssistantProviderAcceptedToolIdentityV2 as cleanIdentity,
} from '../../../records/tools/accepted-identity.ts'
import type { RunLease } from '../../../store/types.ts'
import { exact, fail, safeTime, sameCanonical } from '../../schema/fields.ts'
import type { ProcessStorePorts, ProviderProcessToolRecord, RecordFamily, RoutedRun } from '../../types.ts'
import { callEntryOf, isUnanswered } from '../call-entry.ts'
import { createAssistantProviderProcessOutcomeReceiptStoreV2 } from '../outcome-receipts.ts'
import { hookOf } from '../plain-ports.ts'
import { toolNameDigest } from '../tool-families.ts'
import { NAMES } from './contract.ts'
import { foldRecord, projectTool } from './fold.ts'
import {
  assertResult,
  cleanOutcome,
  IDENTITY_FIELDS,
  OUTCOME_KIND,
  OWNER_SCHEMA,
  OWNER_STATE,
  receiptSchema,
  referenceFor,
  type RetainedOutcome,
  sealOutcome,
} from './outcome.ts'
import { createAssistantProviderRetainedToolsOwnerV2, type RetainedToolsStore } from './owner.ts'
import { assertSource, cleanPreparation } from './preparation.ts'

interface RetainedRuntimeStore extends RetainedToolsStore {
  readonly withProviderLocalToolExecutionLease: RunLease
}

const PRIVATE_OWNERS = [
  'ownerExecution',
  'ownerExecutionV2',
  'ownerQueryV2',
  'preclaim',
  'preclaimExecutionV2',
] as const

/**
 * All three parts must hold: state 'none', no owner schema, and none of the private owner fields
 * set. A call whose state says 'none' but which carries, say, a `preclaim` still counts as owned.
 */
const isUnowned = (tool: ProviderProcessToolRecord): boolean =>
  tool.owner.state === 'none' && tool.owner.schema === undefined && !PRIVATE_OWNERS.some((part) => tool[part])

/** What the main process answered in a run, and what became of each answer. */
export function createAssistantProviderProcessRetainedStoreV2(ports: ProcessStorePorts) {
  const { appendCurrent, clock = Date.now, withCurrent } = ports
  const { readRoutedDescriptorCurrent, readRoutedPrivateCurrent, readRoutedRecordsCurrent } = ports

  const proofsOf = async (routed: RoutedRun) =>
    [await readRoutedRecordsCurrent(routed), await readRoutedDescriptorCurrent(routed)] as const

  /** Proves a sealed answer once more. */
  async function inspect(routed: RoutedRun, identity: AcceptedToolIdentity) {
    const current = (await readRoutedPrivateCurrent(routed)) ?? fail('IDENTITY_CONFLICT', 'provider run is missing')
    const tool = callEntryOf(current, identity)
    const stored = asRecord(tool.ownerRetainedV2).outcome
    // With no outcome stored, the call must be free of every other owner. Reading a call that
    // something else owns therefore throws and does not report 'absent'.
    if (!stored) {
      if (!isUnowned(tool)) fail('IDENTITY_CONFLICT', 'provider tool call has another owner')
      return { current, tool, outcome: undefined }
    }
    const { schema, state } = tool.owner
    // A stored outcome counts only while the owner fields still name this store, so the two can't
    // drift apart unnoticed.
    if (schema !== OWNER_SCHEMA || state !== OWNER_STATE) {
      fail('IDENTITY_CONFLICT', 'provider retained owner changed')
    }
    const outcome = cleanOutcome(stored)
    // The order matters: `assertSource` checks the preparation against the run's records and
    // descriptor and yields the `start` that `assertResult` needs for the result.
    const start = assertSource(current, outcome.preparation, ...(await proofsOf(routed)))
    assertResult(outcome.preparation, outcome.result, start)
    return { current, tool, outcome }
  }

  const sealed = (outcome: RetainedOutcome, disposition: 'replay' | 'transitioned') =>
    Object.freeze({
      status: 'sealed' as const,
      disposition,
      reference: referenceFor(outcome),
      outcome,
    })

  // Runs `work` within `withCurrent`, on a fresh inspection of the call. What an earlier `inCall`
  // returned may be out of date by the next one, so a decision to write has to rest on the
  // inspection of its own callback.
  const inCall = <Result>(
    identity: AcceptedToolIdentity,
    work: (call: Awaited<ReturnType<typeof inspect>>, routed: RoutedRun) => Result | Promise<Result>,
  ) => withCurrent(identity.scope, identity.requestId, async (routed) => work(await inspect(routed, identity), routed))

  // The receipt operations get this `inspect`, so they work from the same proof of the outcome as
  // the operations here.
  const receipts = createAssistantProviderProcessOutcomeReceiptStoreV2({ ...ports, inspect }, receiptSchema.contract)

  return Object.freeze({
    /** Carries the call out, unless that was done: a stop of the run comes before all of it, or after. */
    async recordToolRetainedOutcomeV2(input: unknown, hooks?: object) {
      const label = 'record provider retained outcome'
      // Everything except `now` is the identity, and `exact` limits the input to those fields.
      const { now: given, ...fields } = exact(input, [...IDENTITY_FIELDS, 'now'], [], label)
      const identity = cleanIdentity(fields)
      const now = safeTime(given)
      const first = await inCall(identity, ({ outcome, tool }) => ({ outcome, nameDigest: tool.nameDigest }))
      // A replay returns before the hooks are looked at, so a call that is already sealed needs no
      // runtime store.
      if (first.outcome) return sealed(first.outcome, 'replay')
      const lease = ['withProviderLocalToolExecutionLease'] as const
      const runtimeStore = hookOf<RetainedRuntimeStore>(hooks, 'runtimeStore', lease)
      // The record holds only a digest of the tool name. The name is found by digesting each entry
      // of `NAMES` until one matches; with no match, the call belongs to a tool that this store
      // doesn't answer.
      const toolName = NAMES.find((name) => toolNameDigest(name) === first.nameDigest)
      if (!toolName) return fail('IDENTITY_CONFLICT', 'provider tool call is not answered here')
      const owner = createAssistantProviderRetainedToolsOwnerV2(runtimeStore, clock)

      const answer = await runtimeStore.withProviderLocalToolExecutionLease({ scope: identity.scope }, async () => {
        // Another caller may have sealed the call while this one waited for the lease. Looking
        // again saves a needless preparation.
        const meanwhile = await inCall(identity, ({ outcome }) => outcome)
        if (meanwhile) return sealed(meanwhile, 'replay')
        const preparation = cleanPreparation(await owner.prepare(identity, toolName))
        // `prepare` was awaited outside `withCurrent`, so the outcome, the state of the call and
        // the source are all checked again here, before anything is executed.
        return inCall(identity, async ({ current, outcome, tool }, routed) => {
          if (outcome) return sealed(outcome, 'replay')
          if (!isUnanswered(current, tool)) fail('TRANSITION_INVALID', 'provider tool call can no longer be answered')
          const start = assertSource(current, preparation, ...(await proofsOf(routed)))
          const result = await owner.executeVerified(preparation, start)
          assertResult(preparation, result, start)
          // The thread may have taken the call already: a clock that was set back loses no answer.
          const sealedAt = Math.max(now, safeTime(clock()), current.identity.createdAt)
          // The time is the latest of the three: with `now` 1000, a clock at 900 and a run created
          // at 950, the outcome is sealed at 1000.
          const written = sealOutcome(preparation, result, sealedAt)
          await appendCurrent(routed, OUTCOME_KIND, { outcome: written }, written.sealedAt)
          // Success is reported only for what the records give back. `inspect` proves the new
          // outcome like any stored one, and the comparison catches an append that kept something
          // else.
          const readBack = (await inspect(routed, identity)).outcome
          return readBack && sameCanonical(readBack, written)
            ? sealed(readBack, 'transitioned')
            : fail('TAIL_INVALID', 'provider retained outcome failed readback')
        })
      })
      // The lease can come back with something other than the callback's answer. Any status but
      // 'sealed' means that no outcome can be reported, so it becomes an error.
      return answer.status === 'sealed' ? answer : fail('TRANSITION_INVALID', 'the run carries out no tools any more')
    },

    async readToolRetainedOutcomeV2(input: unknown) {
      return inCall(cleanIdentity(input), ({ outcome }) =>
        outcome
          ? Object.freeze({ status: 'sealed' as const, reference: referenceFor(outcome), outcome })
          : Object.freeze({ status: 'absent' as const }),
      )
    },

    recordToolRetainedReceiptV2: receipts.recordReceipt,
    readToolRetainedResultV2: receipts.readResult,
    recordToolRetainedAcknowledgementV2: receipts.recordAcknowledgement,
    readToolRetainedAcknowledgementV2: receipts.readAcknowledgement,
  })
}

export type RetainedStore = ReturnType<typeof createAssistantProviderProcessRetainedStoreV2>

export const retainedFamily: RecordFamily = Object.freeze({
  foldRecord,
  projectTool,
  operations: createAssistantProviderProcessRetainedStoreV2,
})
