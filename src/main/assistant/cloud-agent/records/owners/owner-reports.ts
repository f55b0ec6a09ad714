import { isOneOf } from '#shared/kit/values.ts'
import type { ExecutionReference } from '../../../records/runs/types.ts'
import { assistantProviderCanvasExecutionReferenceV1, reportedActionOf } from '../../evidence/execution-reference.ts'
import { reportKindOf } from '../../evidence/report-kinds.ts'
import { matchPersistedCanvasReportV2 } from '../../evidence/stored-reports.ts'
import { cleanAssistantProviderCanvasToolReportV2 } from '../../evidence/tool-report.ts'
import { FOCUS_PLAN_SCHEMA } from '../../plans/focus-plan.ts'
import { exact, fail, safeTime, sameCanonical } from '../../schema/fields.ts'
import { isOpen } from '../../schema/run-records.ts'
import type { ProcessStorePorts, RoutedRun, ToolOwnerIdentity } from '../../types.ts'
import { finishReasonOf, resultItemStoreOf, type ToolOutcome, writeResultItem } from '../result-items.ts'
import { type BoundOwner, type OwnerReader, responseOf } from './bound-owner.ts'
import { IDENTITY_FIELDS, type OwnerSchema } from './owner-schema.ts'
import { executionOf, RECEIPT_KIND, REPORTED_KIND, type ToolOwnerResponseV2 } from './owner-types.ts'
import { receiptFromOwner, reportedOwner, resultFromOwner } from './tool-result.ts'

type Ports = Pick<ProcessStorePorts, 'withCurrent' | 'appendCurrent' | 'clock'>

export interface ReceiptedResult {
  readonly status: 'receipted'
  readonly disposition: 'transitioned' | 'replay'
  readonly result: ToolOutcome
}

const refuseStep = (reason: string): never => fail('TRANSITION_INVALID', reason)

/** Whether two references speak of the same action. */
const isSameAction = (left: ExecutionReference, right: ExecutionReference): boolean =>
  left.owner === right.owner && left.actionId === right.actionId && left.executionKey === right.executionKey

/** The last steps of a canvas action: what the page did of it, and what the model is told. */
export function createOwnerReports(ports: Ports, schema: OwnerSchema, { readBoundOwner }: OwnerReader) {
  const { appendCurrent, clock = Date.now, withCurrent } = ports
  const { kinds } = schema

  function outcomeFor(identity: ToolOwnerIdentity, { current, tool }: BoundOwner) {
    if (tool.owner.state !== 'reported') refuseStep('provider canvas tool owner is not reported')
    const owner = reportedOwner(executionOf(tool))
    const result = resultFromOwner(identity, owner, kinds)
    const stored = executionOf(tool)!.receipt
    return { current, tool, owner, result, receipt: receiptFromOwner(identity, owner, result), stored }
  }
  type Outcome = ReturnType<typeof outcomeFor>

  const receipted = ({ result }: Outcome, disposition: ReceiptedResult['disposition']): ReceiptedResult =>
    Object.freeze({ status: 'receipted', disposition, result })

  function replayOf(outcome: Outcome): ReceiptedResult | null {
    const { receipt, stored } = outcome
    if (!stored) return null
    if (!sameCanonical(stored, receipt)) fail('IDENTITY_CONFLICT', 'canvas tool receipt changed')
    return receipted(outcome, 'replay')
  }

  function assertActive({ current, tool }: Outcome, time: number): void {
    const isActive =
      isOpen(current) &&
      tool.executionState === 'executing' &&
      tool.submissionState === 'not-ready' &&
      time >= (tool.owner.reportedAt as number)
    if (!isActive) refuseStep('canvas tool call takes no receipt')
  }

  /** The run itself has to know of a change before the model hears of it. */
  function assertTruth({ owner: { preparation, report } }: Outcome, held: readonly ExecutionReference[]): void {
    const { canonicalPlan, grant } = preparation
    if (report.report.status !== 'verified' || canonicalPlan.schema === FOCUS_PLAN_SCHEMA) return
    const expected = assistantProviderCanvasExecutionReferenceV1(reportedActionOf(grant, report.report))
    const [reference, ...others] = held.filter((each) => isSameAction(each, expected))
    if (!reference || others.length > 0 || !sameCanonical(reference, expected)) {
      fail('EXECUTION_EVIDENCE_MISSING', 'run does not hold the verified canvas change')
    }
  }

  return {
    /** Also after a stop or a deadline: it says what was already done. */
    async reportToolOwnerV2(input: unknown): Promise<ToolOwnerResponseV2> {
      const keys = [...IDENTITY_FIELDS, 'report', 'now'] as const
      const { now: given, report: value, ...fields } = exact(input, keys, [], 'report canvas tool owner')
      const identity = schema.cleanIdentity(fields)
      const now = safeTime(given)
      return withCurrent(identity.scope, identity.requestId, async (routed) => {
        const { preparation, tool } = await readBoundOwner(routed, identity)
        const { claim, generationStage, report: stored } = executionOf(tool)!
        if (!isOneOf(tool.owner.state, ['claimed', 'reported']) || !claim || now < claim.claimedAt) {
          return refuseStep('canvas tool report has no claim before it')
        }
        const { canonicalPlan: plan, grant } = preparation
        const report = cleanAssistantProviderCanvasToolReportV2(value, { grant, plan, claim }, kinds)
        reportKindOf(kinds, plan)?.assertStage?.(preparation, generationStage, report.report)
        if (stored) {
          const isSame = matchPersistedCanvasReportV2({ current: report, stored }) !== null
          return isSame ? responseOf(tool, 'replay') : fail('IDENTITY_CONFLICT', 'canvas tool report is immutable')
        }
        await appendCurrent(routed, REPORTED_KIND, { identity, report }, now)
        const { tool: written } = await readBoundOwner(routed, identity)
        return written.owner.state === 'reported' && sameCanonical(executionOf(written)?.report ?? null, report)
          ? responseOf(written, 'transitioned')
          : fail('TAIL_INVALID', 'canvas tool report failed readback')
      })
    },

    async readToolResultV2(value: unknown): Promise<ToolOutcome> {
      const identity = schema.cleanIdentity(value)
      return withCurrent(
        identity.scope,
        identity.requestId,
        async (routed) => outcomeFor(identity, await readBoundOwner(routed, identity)).result,
      )
    },

    async recordToolReceiptV2(input: unknown, hooks?: object): Promise<ReceiptedResult> {
      const { now: given, ...fields } = exact(input, [...IDENTITY_FIELDS, 'now'], [], 'record canvas tool receipt')
      const identity = schema.cleanIdentity(fields)
      const now = safeTime(given)
      const { requestId, scope } = identity
      const timeNow = () => Math.max(now, safeTime(clock()))
      const inTurn = <Result>(work: (outcome: Outcome, routed: RoutedRun) => Result | Promise<Result>) =>
        withCurrent(scope, requestId, async (routed) =>
          work(outcomeFor(identity, await readBoundOwner(routed, identity)), routed),
        )
      const before = await inTurn((outcome) => {
        const replay = replayOf(outcome)
        if (!replay) assertActive(outcome, now)
        return { outcome, replay }
      })
      if (before.replay) return before.replay
      const { outcome } = before
      const { runStore, withProviderToolSubmissionLease } = resultItemStoreOf(hooks)
      const answer = await withProviderToolSubmissionLease({ scope }, async () => {
        const run = await runStore.getRun({ scope })
        if (!run || run.terminal || run.stopIntent) return refuseStep('the run takes no tool results')
        assertTruth(outcome, run.executionTruthRefs)
        const { result } = outcome
        await writeResultItem(runStore, timeNow, { identity, result, finishReason: finishReasonOf(result.status) })
        return inTurn(async (current, routed) => {
          if (!sameCanonical(current.receipt, outcome.receipt)) {
            fail('IDENTITY_CONFLICT', 'canvas tool receipt changed meanwhile')
          }
          const replay = replayOf(current)
          if (replay) return replay
          const time = timeNow()
          assertActive(current, time)
          await appendCurrent(routed, RECEIPT_KIND, { receipt: current.receipt }, time)
          const written = outcomeFor(identity, await readBoundOwner(routed, identity))
          return written.stored && sameCanonical(written.stored, outcome.receipt)
            ? receipted(written, 'transitioned')
            : fail('TAIL_INVALID', 'canvas tool receipt failed readback')
        })
      })
      return answer.status === 'receipted' ? answer : refuseStep('the run takes no tool results')
    },
  }
}
