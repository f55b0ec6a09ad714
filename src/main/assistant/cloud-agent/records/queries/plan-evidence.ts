/*
 * Decides whether a plan that names a canvas read as its source may stand. The read is looked up
 * in the folded run by its tool call id and checked against the records it left; then its captured
 * chunks are put together again and the source is derived afresh for comparison. The comparisons
 * of identity, digests, order and time come first and the rebuild last. A plan without a source
 * passes at once.
 */
import { asRecord } from '#shared/kit/values.ts'
import { assertFocusPlanSourceV2, FOCUS_PLAN_SCHEMA } from '../../plans/focus-plan.ts'
import { createAssistantProviderQueryCreationSourceV2, type QueryCreationSource } from '../../plans/query-source.ts'
import { sameCanonical } from '../../schema/fields.ts'
import { misfit } from '../../schema/run-records.ts'
import type { ProviderStartDescriptor } from '../../types.ts'
import { reconstruct } from './captures.ts'
import { isCaptureSeal, readRecordsOf, type RunView, type ToolView, toolsOf } from './read-records.ts'

export interface PlanEvidence {
  readonly plan: {
    readonly schema: string
    readonly requestSequence: number
    readonly querySource?: QueryCreationSource | undefined
  }
  readonly state: RunView
  readonly start: ProviderStartDescriptor
  /** When the plan was recorded; only while a journal is folded. */
  readonly occurredAt?: number
}

function assertAnswered(source: QueryCreationSource, tool: ToolView, { occurredAt, plan }: PlanEvidence) {
  const { acknowledgement, chunks, opened, receipt, sealed } = readRecordsOf(tool)
  // The window includes readAt and excludes expiresAt: for a read at 1000 that expires at 301000,
  // a plan at 300999 is in time and one at 301000 is not. Without occurredAt, time is not judged.
  const isInTime = occurredAt === undefined || (source.readAt <= occurredAt && occurredAt < source.expiresAt)
  const isBound =
    opened &&
    isCaptureSeal(sealed) &&
    receipt &&
    acknowledgement &&
    tool.executionState === 'succeeded' &&
    tool.submissionState === 'submitted' &&
    sameCanonical(opened.preparation.identity, source.identity) &&
    opened.captureId === source.captureId &&
    opened.openedDigest === source.openedDigest &&
    sealed.sealedDigest === source.sealedDigest &&
    tool.requestSequence < plan.requestSequence &&
    isInTime
  return isBound
    ? { chunks, opened, sealed }
    : misfit('query creation plan is not bound to an acknowledged current original capture')
}

/** What came of a call that changes the canvas, in either shape of its entry. */
function reportOf(tool: ToolView): Readonly<{ status?: unknown; mutationCount?: unknown }> {
  const { ownerExecutionV2, ownerReportV2 } = asRecord(tool)
  // The report lies one level inside either entry; the one in ownerExecutionV2 wins if both are
  // there.
  return asRecord(asRecord(asRecord(ownerExecutionV2).report ?? ownerReportV2).report)
}

/** A plan may rest on what a query saw, if the run's own records say so, and nothing has changed the canvas since. */
export function assertAssistantProviderQueryPlanEvidenceV2(evidence: PlanEvidence): void {
  const { plan, start, state } = evidence
  const source = plan.querySource
  if (!source) return
  const tools = toolsOf(state)
  // Exactly one call may carry the id, as a repeated one would leave open which read the plan
  // means.
  const [tool, ...others] = tools.filter(({ toolCallId }) => toolCallId === source.identity.toolCallId)
  if (!tool || others.length > 0) return misfit('query creation plan lost its original read')
  const { chunks, opened, sealed } = assertAnswered(source, tool, evidence)
  const hasChanged = tools.some((other) => {
    // Both bounds are strict: with the read at request 3 and the plan at 7, only calls 4 to 6
    // count.
    const isBetween = other.requestSequence > tool.requestSequence && other.requestSequence < plan.requestSequence
    const { mutationCount, status } = isBetween ? reportOf(other) : {}
    return status === 'verified' && (mutationCount as number) > 0
  })
  if (hasChanged) misfit('query creation source predates a completed mutation')
  const bundle = reconstruct(chunks, opened, start)
  // Catches members that assertAnswered does not compare, such as canvasFactsDigest.
  if (!sameCanonical(createAssistantProviderQueryCreationSourceV2({ bundle, sealed }), source)) {
    misfit('query creation source differs from original captured bytes')
  }
  if (plan.schema === FOCUS_PLAN_SCHEMA) assertFocusPlanSourceV2(plan, start, bundle as never)
}
