/*
 * Checks that an earlier retained call is finished before a later one builds on it. The tool
 * record must look settled first; then the sealed outcome is read and tied to this call, and its
 * reference leads to the stored result and the acknowledgement. Last, the run's items must contain
 * that result. The checks go from one record to the next, so the first mismatch ends the
 * verification through the caller's fail, and success is always true.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { isOneOf, pickMembers } from '#shared/kit/values.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import type { CoreRunStore } from '../../store/types.ts'
import { frozenStartDigest } from '../records/frozen-start.ts'
import { finishReasonOf, isResultItem } from '../records/result-items.ts'
import { NAMES, permissionFor } from '../records/retained/contract.ts'
import { IDENTITY_FIELDS, OWNER_SCHEMA } from '../records/retained/outcome.ts'
import type { RetainedStore } from '../records/retained/store.ts'
import { toolNameDigest } from '../records/tool-families.ts'
import { sameCanonical } from '../schema/fields.ts'
import type { ProviderProcessToolRecord, ProviderStartDescriptor } from '../types.ts'

export interface RetainedContinuationNeeds {
  readonly process: Pick<
    RetainedStore,
    'readToolRetainedOutcomeV2' | 'readToolRetainedResultV2' | 'readToolRetainedAcknowledgementV2'
  >
  readonly items: Pick<CoreRunStore, 'readItems'>
  /**
   * Must throw. The code after a failed check goes on as if the check had held.
   */
  readonly fail: (reason: string) => never
}

export interface RetainedPredecessor {
  /**
   * The call id is missing here because it is taken from the tool record, so the two cannot
   * disagree.
   */
  readonly input: Omit<AcceptedToolIdentity, 'toolCallId'>
  readonly tool: ProviderProcessToolRecord
  readonly start: ProviderStartDescriptor
}

/**
 * A later change of the canvas accepts an earlier call of the main process only when that is settled in every way: sealed,
 * told to the user and taken by the service.
 */
export function createAssistantProviderRetainedContinuationV2({ fail, items, process }: RetainedContinuationNeeds) {
  return Object.freeze({
    async verify({ input, start, tool }: RetainedPredecessor): Promise<true> {
      const { executionState, owner, submissionState, toolCallId } = tool
      // A failed or rejected call is settled too; what counts is that it ended, was sealed and was
      // submitted. A submissionState of 'submitting' is not enough.
      const isSettled =
        sameCanonical(owner, { schema: OWNER_SCHEMA, state: 'retained-sealed' }) &&
        isOneOf(executionState, ['succeeded', 'failed', 'rejected']) &&
        submissionState === 'submitted'
      if (!isSettled) fail('an earlier call of the main process is not settled')
      const identity: AcceptedToolIdentity = pickMembers({ ...input, toolCallId }, IDENTITY_FIELDS)
      const answer = await process.readToolRetainedOutcomeV2(identity)
      if (answer.status !== 'sealed') return fail('an earlier call of the main process has no sealed answer')
      const { outcome, reference } = answer
      // The named members are taken out for the comparisons below; of the remainder only the
      // identity is used.
      const { permission, requestSequence, startDescriptorDigest, toolName, ...preparation } = outcome.preparation
      // Binds the outcome to this call by identity, sequence and start descriptor, and to its tool
      // by name, permission and digest. An outcome sealed under another start descriptor is
      // refused even if the ids agree.
      const isOwn =
        sameCanonical(preparation.identity, identity) &&
        requestSequence === tool.requestSequence &&
        startDescriptorDigest === frozenStartDigest(start) &&
        isOneOf(toolName, NAMES) &&
        permission === permissionFor(toolName) &&
        tool.nameDigest === toolNameDigest(toolName)
      if (!isOwn) fail('an earlier answer of the main process belongs to another call')

      const result = await process.readToolRetainedResultV2(reference)
      const { acknowledgement } = await process.readToolRetainedAcknowledgementV2(reference)
      // The outcome, the stored result and the tool record must tell the same. The status has to
      // agree in all three, the text has to be the canonical JSON of the outcome's result, and the
      // receipt, item and digest of the tool record have to be those of the result.
      const isTaken =
        sameCanonical(acknowledgement.identity, reference) &&
        result.status === outcome.result.status &&
        result.status === executionState &&
        result.resultText === canonicalJson(outcome.result) &&
        (['receiptId', 'resultItemId', 'resultDigest'] as const).every((name) => tool[name] === result[name])
      if (!isTaken) fail('an earlier answer of the main process differs from its receipt')
      const finishReason = finishReasonOf(result.status)
      // The records of the process agree by now; this asks whether the run itself holds the result
      // as an item.
      const isTold = await isResultItem(items, { identity, result, finishReason })
      return isTold || fail('an earlier answer of the main process is missing from its run')
    },
  })
}
