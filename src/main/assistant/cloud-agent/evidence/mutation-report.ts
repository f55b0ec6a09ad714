/*
 * Turns a page's claim about a canvas change into a frozen report that can be stored, or throws.
 * The plan is cleaned first, and its intent supplies the values that the claim must match. A
 * common check then covers identity, status and count, after which the status picks the stricter
 * rules for a verified, uncertain or failed outcome. The result is built anew from checked values,
 * with a fixed summary and a digest over all of it.
 */
import { assertBoundedTablePlanData } from '#shared/assistant/formats/bounded-plan-data.ts'
import { ASSISTANT_CANVAS_MUTATION_REPORT_V2_MAX_BYTES } from '#shared/assistant/plans/mutation-proof.ts'
import { PROJECT_UNDO_POLICY } from '#shared/assistant/plans/types.ts'
import { cleanAssistantRuntimeUndoRecoveryProofV1 } from '#shared/assistant/undo/recovery-proofs.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { refuseBare } from '#shared/kit/records.ts'
import { asRecord, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import {
  cleanAssistantProviderCanvasMutationPlanV2,
  type ProviderCanvasMutationIntent,
} from '../plans/mutation-plan.ts'
import { isPublicFailureCode, PUBLIC_FAILURE_MESSAGES } from '../plans/tool-arguments.ts'
import { DIGEST, exact, LOCAL_ID, safeId } from '../schema/fields.ts'
import { RECOVERY_SUMMARY, REPORT_KEYS, STATUSES } from './creation-report.ts'
import type { PrimitiveReport } from './report-kinds.ts'

// What the page says of a change that it was to make. It counts transactions, not objects, and keeps no word of the page.

export const MUTATION_REPORT_PROTOCOL = 'assistant-provider-canvas-mutation-report-v2'

const PROOF_KEYS = [
  'receiptId',
  'canvasTransactionId',
  'undoTransactionId',
  'changedFactsDigest',
  'readbackDigest',
  'continuationState',
] as const
/**
 * The widest set of extra members, before the status is looked at. Each status narrows it again,
 * so a name added here is still refused until its branch allows it too.
 */
export const OPTIONAL_MUTATION_KEYS = ['summary', 'code', 'undoRecovery', ...PROOF_KEYS] as const
/**
 * Covers the whole expectation, plan included: 2 MiB, as 2 × 1024 × 1024 bytes.
 */
const MAX_EXPECTATION_BYTES = 2_097_152
const MAX_SUMMARY_LENGTH = 240

const fail = refuseBare('ASSISTANT_PROVIDER_CANVAS_MUTATION_REPORT_V2_INVALID')

/** Whether an undo would take back exactly this change. */
function undoRecoveryOf({ undoRecovery }: UnknownRecord, intent: ProviderCanvasMutationIntent, receiptId: string) {
  // Without the project policy the member has to be absent. The empty object keeps the key out of
  // the proof, and so out of the digest over it.
  if (intent.undoPolicy !== PROJECT_UNDO_POLICY) return undoRecovery === undefined ? {} : fail()
  const recovery = cleanAssistantRuntimeUndoRecoveryProofV1(undoRecovery, fail)
  const { actionId, intentDigest, receiptId: ownReceipt, schema } = recovery as unknown as UnknownRecord
  // A well-formed recovery isn't enough: it could belong to another change, so action, intent and
  // receipt are all compared.
  const isOfChange =
    schema === 'assistant-mutation-undo-recovery-v1' &&
    actionId === intent.actionId &&
    intentDigest === intent.intentDigest &&
    ownReceipt === receiptId
  return isOfChange ? { undoRecovery: recovery } : fail()
}

function proofOf(report: UnknownRecord, intent: ProviderCanvasMutationIntent) {
  // All proof members are required here and a code is refused. The undo recovery stays optional at
  // this point because the intent's policy decides on it later.
  const given = exact(report, [...REPORT_KEYS, ...PROOF_KEYS], ['summary', 'undoRecovery'], 'verified mutation report')
  const receiptId = safeId(given.receiptId, LOCAL_ID, 'receipt id')
  const changedFactsDigest = safeId(given.changedFactsDigest, DIGEST, 'changed facts digest')
  const readbackDigest = safeId(given.readbackDigest, DIGEST, 'readback digest')
  const { canvasTransactionId, intentDigest, undoTransactionId } = intent
  // The one state accepted after a change; a page that reports its canvas knowledge as current is
  // refused.
  const continuationState = 'reread-required'
  // Both transaction ids were fixed in the intent before the page acted, so the page can only
  // repeat them.
  const isOfChange =
    given.mutationCount === 1 &&
    given.canvasTransactionId === canvasTransactionId &&
    given.undoTransactionId === undoTransactionId &&
    given.continuationState === continuationState
  if (!isOfChange) fail()
  const ids = { receiptId, canvasTransactionId, undoTransactionId }
  const proof = { ...ids, changedFactsDigest, continuationState, ...undoRecoveryOf(given, intent, receiptId) }
  // The digest is computed again from the checked values. The intent's digest goes into it, so a
  // readback digest made for one intent doesn't fit another, even where the other members agree.
  // readbackDigest itself stays outside, as it can't cover itself.
  const expected = digest('assistant-provider-canvas-mutation-readback-v2', { intentDigest, ...proof })
  return readbackDigest === expected ? { ...proof, readbackDigest } : fail()
}

function outcomeOf(report: UnknownRecord, intent: ProviderCanvasMutationIntent) {
  const { code, mutationCount, status } = report
  if (status === 'verified') return { ...proofOf(report, intent), summary: '已完成画布操作并核对保存结果。' }
  if (status === 'recovery-required') {
    // Called only to refuse a code or any proof member. The count may be 0 or 1 here, since nobody
    // knows whether the change took place.
    exact(report, REPORT_KEYS, ['summary'], 'uncertain mutation report')
    return { summary: RECOVERY_SUMMARY }
  }
  // Every status other than the two above ends here and must name a public code and a count of 0.
  // A report of failure with mutationCount 1 would contradict itself and is refused.
  exact(report, [...REPORT_KEYS, 'code'], ['summary'], 'failed mutation report')
  return mutationCount === 0 && isPublicFailureCode(code) ? { code, summary: PUBLIC_FAILURE_MESSAGES[code] } : fail()
}

export function cleanAssistantProviderCanvasMutationReportV2(
  value: unknown,
  expectation: { readonly plan: unknown },
): PrimitiveReport {
  // The size is bounded before anything looks at single members.
  const bounded = assertBoundedTablePlanData(value, ASSISTANT_CANVAS_MUTATION_REPORT_V2_MAX_BYTES)
  const expected = assertBoundedTablePlanData(expectation, MAX_EXPECTATION_BYTES)
  const { plan } = exact(expected, ['plan'], [], 'mutation report expectation')
  const { primitiveIntent: intent } = cleanAssistantProviderCanvasMutationPlanV2(plan)
  const given = exact(bounded, REPORT_KEYS, OPTIONAL_MUTATION_KEYS, 'mutation report')
  const { mutationCount, status, summary } = given
  // Holds for every status. The summary is checked for type and length although its text is
  // dropped afterwards.
  const isOfPlan =
    given.protocol === MUTATION_REPORT_PROTOCOL &&
    given.tool === intent.toolName &&
    given.executionKey === intent.executionKey &&
    given.intentDigest === intent.intentDigest &&
    isOneOf(status, STATUSES) &&
    isOneOf(mutationCount, [0, 1]) &&
    (summary === undefined || (typeof summary === 'string' && summary.length <= MAX_SUMMARY_LENGTH))
  if (!isOfPlan) fail()
  const { executionKey, intentDigest, toolName: tool } = intent
  const facts = { protocol: MUTATION_REPORT_PROTOCOL, tool, executionKey, intentDigest, status, mutationCount }
  const report = { ...facts, ...outcomeOf(asRecord(given), intent) }
  // The digest is taken before resultDigest is added. To clean a stored report again, take
  // resultDigest off first; the same plan then yields the same digest.
  return deepFreeze({ ...report, resultDigest: digest(MUTATION_REPORT_PROTOCOL, report) }) as unknown as PrimitiveReport
}
