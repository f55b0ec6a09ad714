/*
 * Turns a reported canvas action into the answer the model gets, and records in the journal that
 * the answer was handed over. Both public methods go through outcomeFor, which works out result
 * and receipt afresh from the stored owner. Recording takes three steps: a first look in the
 * journal's turn, the result item written under the submission lease, then a second turn that
 * appends the receipt. A new receipt therefore follows a writeResultItem that has returned;
 * swapped, it could stand for text that was not written.
 */
import type { ExecutionReference } from '../../../records/runs/types.ts'
import {
  assistantProviderCanvasExecutionReferenceV1,
  matchingReferences,
  reportedActionOf,
} from '../../evidence/execution-reference.ts'
import { FOCUS_PLAN_SCHEMA } from '../../plans/focus-plan.ts'
import { exact, fail, safeTime, sameCanonical } from '../../schema/fields.ts'
import { isOpen } from '../../schema/run-records.ts'
import type { ProcessStorePorts, RoutedRun, ToolOwnerIdentity } from '../../types.ts'
import { finishReasonOf, resultItemStoreOf, type ToolOutcome, writeResultItem } from '../result-items.ts'
import { type BoundOwner, type OwnerReader } from './bound-owner.ts'
import { IDENTITY_FIELDS, type OwnerSchema } from './owner-schema.ts'
import { executionOf, RECEIPT_KIND } from './owner-types.ts'
import { receiptFromOwner, reportedOwner, resultFromOwner } from './tool-result.ts'

type Ports = Pick<ProcessStorePorts, 'withCurrent' | 'appendCurrent' | 'clock'>

export interface ReceiptedResult {
  readonly status: 'receipted'
  readonly disposition: 'transitioned' | 'replay'
  readonly result: ToolOutcome
}

const refuseStep = (reason: string): never => fail('TRANSITION_INVALID', reason)

/** What the model is told of a reported action. Its text stands in the conversation first. */
export function createAssistantProviderProcessToolReceiptV2(
  ports: Ports,
  schema: OwnerSchema,
  { readBoundOwner }: OwnerReader,
) {
  const { appendCurrent, clock = Date.now, withCurrent } = ports
  const { kinds } = schema

  // A prepared or merely claimed owner ends here in TRANSITION_INVALID, before any text is made.
  // `stored` is the receipt the journal already holds, and is undefined until the first one is
  // appended.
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

  // Null tells the caller that no receipt exists yet and work is left to do. A stored receipt has
  // to equal the one just worked out; a difference is a conflict and is not overwritten.
  function replayOf(outcome: Outcome): ReceiptedResult | null {
    const { receipt, stored } = outcome
    if (!stored) return null
    if (!sameCanonical(stored, receipt)) fail('IDENTITY_CONFLICT', 'canvas tool receipt changed')
    return receipted(outcome, 'replay')
  }

  // Asked after replayOf has found nothing, so a repeat still gets its answer when the run is
  // closed or the tool has moved on.
  function assertActive({ current, tool }: Outcome): void {
    const isActive = isOpen(current) && tool.executionState === 'executing' && tool.submissionState === 'not-ready'
    if (!isActive) refuseStep('canvas tool call takes no receipt')
  }

  /** The run itself has to know of a change before the model hears of it. */
  function assertTruth({ owner: { preparation, report } }: Outcome, held: readonly ExecutionReference[]): void {
    const { canonicalPlan, grant } = preparation
    if (report.report.status !== 'verified' || canonicalPlan.schema === FOCUS_PLAN_SCHEMA) return
    const expected = assistantProviderCanvasExecutionReferenceV1(reportedActionOf(grant, report.report))
    const [reference, ...others] = matchingReferences(held, expected)
    // No match, a second match and a single match that differs in some field fail alike: one exact
    // reference is needed.
    if (!reference || others.length > 0 || !sameCanonical(reference, expected)) {
      fail('EXECUTION_EVIDENCE_MISSING', 'run does not hold the verified canvas change')
    }
  }

  return {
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
      // Times do not fall behind the caller's: with now at 1000, a clock at 900 gives 1000 and one
      // at 1200 gives 1200.
      const timeNow = () => Math.max(now, safeTime(clock()))
      const inTurn = <Result>(work: (outcome: Outcome, routed: RoutedRun) => Result | Promise<Result>) =>
        withCurrent(scope, requestId, async (routed) =>
          work(outcomeFor(identity, await readBoundOwner(routed, identity)), routed),
        )
      const before = await inTurn((outcome) => {
        const replay = replayOf(outcome)
        if (!replay) assertActive(outcome)
        return { outcome, replay }
      })
      if (before.replay) return before.replay
      const { outcome } = before
      const { runStore, withProviderToolSubmissionLease } = resultItemStoreOf(hooks)
      // The first turn is over before the lease is asked for, and the second opens inside it. The
      // state may have moved in between, which is why the checks are repeated below.
      const answer = await withProviderToolSubmissionLease({ scope }, async () => {
        const run = await runStore.getRun({ scope })
        if (!run || run.terminal || run.stopIntent) return refuseStep('the run takes no tool results')
        assertTruth(outcome, run.executionTruthRefs)
        const { result } = outcome
        await writeResultItem(runStore, timeNow, { identity, result, finishReason: finishReasonOf(result.status) })
        return inTurn(async (current, routed) => {
          // The result item has been written for the first outcome, so a receipt that differs from
          // it would point at another item or text.
          if (!sameCanonical(current.receipt, outcome.receipt)) {
            fail('IDENTITY_CONFLICT', 'canvas tool receipt changed meanwhile')
          }
          const replay = replayOf(current)
          if (replay) return replay
          assertActive(current)
          // A clock that was set back loses no work that is done.
          const time = Math.max(timeNow(), current.tool.owner.reportedAt as number)
          // If the report is dated 5000 and the clock says 4000, the receipt is dated 5000 and
          // does not precede what it answers.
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
