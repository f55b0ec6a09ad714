/*
 * Decides whether an earlier canvas query can carry a later call of the same model call. `read`
 * follows the stored chain from the opened record through capture, result and acknowledgement to
 * the run's item, then yields the safe summary and the source for a plan. `verifyFailure` follows
 * the corresponding chain for a query that failed. Each lookup uses an identity or reference
 * gained before it, so the order of the steps matters, and a link that disagrees ends in the
 * injected `fail`.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { orNull } from '#shared/kit/records.ts'
import { pickMembers } from '#shared/kit/values.ts'
import type { SafeCanvasSummary } from '#shared/assistant/formats/safe-canvas-summary.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import type { ItemRunStore } from '../items/item-writer.ts'
import { createAssistantProviderQueryCreationSourceV2, type QueryCreationSource } from '../plans/query-source.ts'
import { frozenStartDigest } from '../records/frozen-start.ts'
import { failureReferenceFor } from '../records/queries/failures.ts'
import { sealedReferenceOf } from '../records/queries/pages.ts'
import type { ToolQueryStore } from '../records/queries/query-family.ts'
import { QUERY_OWNER_SCHEMA } from '../records/queries/read-records.ts'
import { isResultItem, type ToolOutcome } from '../records/result-items.ts'
import { sameCanonical } from '../schema/fields.ts'
import type { ProviderProcessRunState, ProviderProcessToolRecord, ProviderStartDescriptor } from '../types.ts'

// A later call of the same model call may build on what a query saw, once the service has taken the query's answer.

type ModelCall = Omit<AcceptedToolIdentity, 'toolCallId'>

export interface QueryPredecessor {
  /** The call that goes on from here. */
  readonly input: ModelCall
  /**
   * The earlier query itself. Its tool call id completes `input`, which names only the model call.
   */
  readonly tool: ProviderProcessToolRecord
  readonly start: ProviderStartDescriptor
}

export interface QueryContinuationOptions {
  readonly process: Pick<
    ToolQueryStore,
    | 'readToolQueryOpenedV2'
    | 'readToolQueryCaptureV2'
    | 'readToolQueryResultV2'
    | 'readToolQueryAcknowledgementV2'
    | 'readToolQueryFailureV2'
    | 'readToolQueryFailureResultV2'
    | 'readToolQueryFailureAcknowledgementV2'
  >
  readonly items: Pick<ItemRunStore, 'readItems'>
  /**
   * Has to throw: the code after each check goes on as if the check had held.
   */
  readonly fail: (message: string) => never
}

/**
 * The members that two tool calls share when they belong to one model call. They serve both to
 * build an identity and to compare the capturing call with the present one.
 */
const CALL_KEYS = ['scope', 'requestId', 'providerRunId', 'modelCallRef'] as const

const hasReceipt = (tool: ProviderProcessToolRecord, result: ToolOutcome): boolean =>
  (['receiptId', 'resultItemId', 'resultDigest'] as const).every((key) => tool[key] === result[key])

export function createAssistantProviderQueryContinuationV2({ fail, items, process }: QueryContinuationOptions) {
  const identityOf = ({ input, tool }: QueryPredecessor): AcceptedToolIdentity => ({
    ...pickMembers(input, CALL_KEYS),
    toolCallId: tool.toolCallId,
  })

  return Object.freeze({
    /** The canvas as the query saw it, and the source that a plan names when it rests on that. */
    async read(
      predecessor: QueryPredecessor & {
        readonly state: ProviderProcessRunState
        /** The last change before: the query has to be later. */
        readonly afterMutationSequence: number
      },
    ): Promise<{ readonly summary: SafeCanvasSummary; readonly querySource: QueryCreationSource }> {
      const { afterMutationSequence, input, start, state, tool } = predecessor
      const { executionState, owner, submissionState } = tool
      // Judged from the record in hand, before the store is asked. Success alone is not enough:
      // the answer must also have been submitted.
      const isAnswered =
        owner.schema === QUERY_OWNER_SCHEMA &&
        owner.state === 'query-sealed' &&
        executionState === 'succeeded' &&
        submissionState === 'submitted'
      if (!isAnswered) fail('query predecessor lacks its accepted result acknowledgement')
      const identity = identityOf(predecessor)
      const { captureId, openedDigest, preparation } = await process.readToolQueryOpenedV2(identity)
      // Ties the stored preparation to this call, its place in the run and the start descriptor in
      // hand, so a record of another start cannot stand in.
      const isAccepted =
        preparation.requestSequence === tool.requestSequence &&
        preparation.startDescriptorDigest === frozenStartDigest(start) &&
        sameCanonical(preparation.identity, identity)
      if (!isAccepted) fail('query predecessor changed original accepted request')

      const { bundle, sealed } = await process.readToolQueryCaptureV2({ ...identity, captureId, openedDigest })
      const reference = sealedReferenceOf(sealed)
      const result = await process.readToolQueryResultV2(reference)
      const { acknowledgement, status } = await process.readToolQueryAcknowledgementV2(reference)
      // The status alone does not say which answer was acknowledged, so the acknowledgement must
      // also name this very reference.
      if (status !== 'acknowledged' || !sameCanonical(acknowledgement.identity, reference)) {
        fail('query predecessor lacks its exact dedicated acknowledgement')
      }
      // Both pages are compared in canonical form, so key order and spacing in the result text do
      // not count. Text that cannot be parsed gives null, which equals no page and is refused
      // below.
      const page = orNull(() => canonicalJson(JSON.parse(result.resultText)))
      if (result.status !== 'succeeded' || page !== canonicalJson(sealed.page) || !hasReceipt(tool, result)) {
        fail('query predecessor lost its original result receipt')
      }
      if (!(await isResultItem(items, { identity, result, finishReason: 'tool-complete' }))) {
        fail('query predecessor has no exact RunStore item')
      }
      // The call that captured the canvas may be an earlier one than the predecessor, so it is
      // looked up by the bundle's own identity.
      const captured = state.tools.filter(({ toolCallId }) => toolCallId === bundle.identity.toolCallId)
      // The 0 only keeps the destructuring valid when nothing matched; the length check below
      // refuses both a missing and a duplicate record.
      const { requestSequence } = captured[0] ?? { requestSequence: 0 }
      // The age of the snapshot counts, not that of the query that used it. With a capture at
      // sequence 3, a change at 5 and the predecessor at 6, the test 3 > 5 fails and the plan
      // cannot rest on it.
      const isCurrent =
        captured.length === 1 &&
        requestSequence <= tool.requestSequence &&
        requestSequence > afterMutationSequence &&
        sameCanonical(pickMembers(bundle.identity, CALL_KEYS), pickMembers(input, CALL_KEYS))
      if (!isCurrent) fail('query snapshot predates a mutation or belongs to another call')
      const querySource = createAssistantProviderQueryCreationSourceV2({ bundle, sealed })
      return Object.freeze({ summary: bundle.safeSummary, querySource })
    },

    /** A failed query changes nothing, if the model was told that it failed. */
    async verifyFailure(predecessor: QueryPredecessor): Promise<true> {
      const { start, tool } = predecessor
      const identity = identityOf(predecessor)
      const { failure } = await process.readToolQueryFailureV2(identity)
      const reference = failureReferenceFor(failure)
      const result = await process.readToolQueryFailureResultV2(reference)
      const { acknowledgement, status } = await process.readToolQueryFailureAcknowledgementV2(reference)
      const { source } = failure
      // A query that failed after opening takes its accepted facts from the opened record;
      // otherwise the failure's source carries them itself.
      const accepted = source.kind === 'opened' ? (await process.readToolQueryOpenedV2(identity)).preparation : source
      const isAnswered =
        accepted.startDescriptorDigest === frozenStartDigest(start) &&
        accepted.requestSequence === tool.requestSequence &&
        status === 'acknowledged' &&
        sameCanonical(acknowledgement.identity, reference) &&
        result.status === 'failed' &&
        tool.executionState === 'failed' &&
        tool.submissionState === 'submitted' &&
        hasReceipt(tool, result)
      if (!isAnswered) fail('query failure lost its original result or acknowledgement')
      const isStored = await isResultItem(items, { identity, result, finishReason: 'failed' })
      // Resolves to true or ends in `fail`, so there is no false result that a caller could
      // overlook.
      return isStored ? true : fail('query failure has no exact durable RunStore item')
    },
  })
}
