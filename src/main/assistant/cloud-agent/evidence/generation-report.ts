/*
 * Checks and tells how a paid generation ended. `cleanGenerationActionReportV2` ties a report to
 * its plan, demands the proof that fits its status, and adds the fixed sentence and a digest.
 * `generationSafeResultV2` cleans a stored report again before it makes the model's text, so a
 * changed one is refused. `assertGenerationFinalReportV2` compares a report with the last written
 * stage, so that a run cannot end otherwise than its journal says.
 */
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { matches, refuseBare } from '#shared/kit/records.ts'
import { isOneOf, type UnknownRecord, withoutAbsent } from '#shared/kit/values.ts'
import type { GenerationActionPlan } from '../plans/generation-action-plan.ts'
import { GENERATION_ID, GENERATION_TOOL } from '../plans/generation-plan.ts'
import { DIGEST, exact, fail as failStore, sameCanonical } from '../schema/fields.ts'
import { REPORT_KEYS, STATUSES } from './creation-report.ts'
import type { PrimitiveReport } from './report-kinds.ts'

// How a paid generation has ended. The main process makes the report itself, from the stages that it has written.

export const GENERATION_REPORT_PROTOCOL = 'assistant-provider-canvas-generation-action-report-v2'

/**
 * Whether one of these is required or forbidden depends on the status, which is decided further
 * down. This list merely keeps unknown members out.
 */
const OPTIONAL_KEYS = ['receiptId', 'readbackDigest', 'outcomeDigest', 'taskId', 'summary', 'code'] as const
const CODES = [
  'GENERATION_REJECTED',
  'GENERATION_FAILED',
  'GENERATION_CANCELLED',
  'GENERATION_RECONCILE_REQUIRED',
] as const
/** Part of stored digests: none may change. */
const SUMMARIES = {
  verified: '生成结果已保存并核对',
  'recovery-required': '生成任务需要接回，未重复提交',
  failed: '生成任务未完成',
  rejected: '未提交新的生成任务',
  cancelled: '未提交新的生成任务',
} as const satisfies Record<(typeof STATUSES)[number], string>

const fail = refuseBare('ASSISTANT_PROVIDER_CANVAS_GENERATION_ACTION_REPORT_V2_INVALID')

/**
 * The receipt is derived and not drawn at random: it is the first 40 characters of the outcome
 * digest behind a prefix. Both checks below can therefore work it out again and compare.
 */
export const generationReceiptId = (outcomeDigest: string): string => `generation-receipt-${outcomeDigest.slice(0, 40)}`

const isAbsent = (value: unknown): boolean => value === undefined

export function cleanGenerationActionReportV2(value: unknown, plan: GenerationActionPlan): PrimitiveReport {
  const report = exact(value, REPORT_KEYS, OPTIONAL_KEYS, 'generation action report')
  const { code, mutationCount, outcomeDigest, readbackDigest, receiptId, status, taskId } = report
  if (!isOneOf(status, STATUSES)) return fail()
  const { executionKey, intentDigest } = plan.primitiveIntent
  const isOfPlan =
    report.protocol === GENERATION_REPORT_PROTOCOL &&
    report.tool === GENERATION_TOOL &&
    report.executionKey === executionKey &&
    report.intentDigest === intentDigest
  // Two shapes are allowed. A verified report counts one change and proves it without a code; any
  // other status, `recovery-required` included, counts 0, gives a known code and carries no proof.
  // The task id is optional there, since a generation may end before it has a task.
  const isProven =
    status === 'verified'
      ? mutationCount === 1 &&
        isAbsent(code) &&
        matches(taskId, GENERATION_ID) &&
        matches(readbackDigest, DIGEST) &&
        matches(outcomeDigest, DIGEST) &&
        receiptId === generationReceiptId(outcomeDigest)
      : mutationCount === 0 &&
        [receiptId, readbackDigest, outcomeDigest].every(isAbsent) &&
        isOneOf(code, CODES) &&
        (isAbsent(taskId) || matches(taskId, GENERATION_ID))
  if (!isOfPlan || !isProven) return fail()
  // A given summary is overwritten, so the caller's words do not reach the digest. Absent members
  // are taken out first, so that the digest covers the facts that are there.
  const facts = withoutAbsent({ ...report, summary: SUMMARIES[status] })
  return deepFreeze({ ...facts, resultDigest: digest(GENERATION_REPORT_PROTOCOL, facts) }) as unknown as PrimitiveReport
}

/** What the model is told. Stored runs are compared with it byte by byte. */
export function generationSafeResultV2(stored: PrimitiveReport, plan: GenerationActionPlan): string {
  // The cleaner does not know the digest as a member and would refuse it. It adds its own, so the
  // comparison below covers the facts and the digest together.
  const { resultDigest: _digest, ...facts } = stored
  const report = cleanGenerationActionReportV2(facts, plan)
  if (!sameCanonical(report, stored)) fail()
  const { mutationCount, outcomeDigest, status, summary, taskId } = report
  const isVerified = status === 'verified'
  // The order of the members is part of the text and must stay. `JSON.stringify` leaves out
  // undefined ones, so a failed generation shows no `outcomeDigest`. What is stored as `verified`
  // is told as `succeeded`.
  return JSON.stringify({
    status: isVerified ? 'succeeded' : status,
    action: 'generation',
    summary,
    nodeRef: plan.arguments.nodeRef,
    kind: plan.primitiveIntent.generationPlan.kind,
    mutationCount,
    outcomeDigest,
    taskId,
    requiresFreshCanvasRead: isVerified,
  })
}

/** Throws unless the report repeats what the last stage of the generation has proven. */
export function assertGenerationFinalReportV2(
  _preparation: object,
  stage: UnknownRecord | undefined,
  report: PrimitiveReport,
): void {
  const { code, mutationCount, outcomeDigest, readbackDigest, receiptId, status, taskId } = report
  // Only these stages end a generation. A report that says `cancelled` or `recovery-required` has
  // no equal among them and is refused here as a transition.
  const isTerminal = isOneOf(stage?.stage, ['verified', 'failed', 'rejected'])
  // An absent task id has to be absent on both sides, because undefined equals undefined here.
  if (!stage || !isTerminal || status !== stage.stage || taskId !== stage.taskId) {
    return failStore('TRANSITION_INVALID', 'generation has no such end')
  }
  const proof = stage.proof as { readonly savedDigest: string; readonly outcomeDigest: string } | undefined
  // A verified report must repeat the stage's proof digest by digest, with the receipt derived
  // from the stage and not from the report. `Boolean(stage.result && proof)` stands first, as the
  // lines after it read `proof` without asking. For the other ends the stage must hold a formal
  // failure, and the code follows from the status: `failed` needs GENERATION_FAILED, `rejected`
  // GENERATION_REJECTED.
  const isRepeated =
    status === 'verified'
      ? Boolean(stage.result && proof) &&
        mutationCount === 1 &&
        readbackDigest === proof!.savedDigest &&
        outcomeDigest === proof!.outcomeDigest &&
        receiptId === generationReceiptId(proof!.outcomeDigest)
      : mutationCount === 0 &&
        Boolean(stage.formalFailure) &&
        code === (status === 'failed' ? 'GENERATION_FAILED' : 'GENERATION_REJECTED')
  if (!isRepeated) failStore('IDENTITY_CONFLICT', 'generation report differs from its last stage')
}
