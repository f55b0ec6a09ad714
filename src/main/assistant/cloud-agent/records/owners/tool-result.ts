/*
 * Derives the model's answer and its receipt from a stored owner. reportedOwner first narrows the
 * execution to one with preparation, claim and report; resultFromOwner makes text, status and ids;
 * receiptFromOwner then binds these to claim and report. Neither clock nor random input goes in
 * here, so a receipt worked out again can be compared with the stored one.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import { safeResultTextOf } from '../../evidence/tool-report.ts'
import type { ReportKinds } from '../../evidence/report-kinds.ts'
import { fail, type ToolResult } from '../../schema/fields.ts'
import { outcomeOf } from '../../schema/tool-records.ts'
import type { ToolOwnerIdentity } from '../../types.ts'
import type { ToolOutcome } from '../result-items.ts'
import { type OwnerExecutionV2, RECEIPT_SCHEMA, type ToolReceiptV2 } from './owner-types.ts'

// The model's answer follows from the stored owner alone: neither the model nor the page adds a word.

type Reported = Required<Pick<OwnerExecutionV2, 'preparation' | 'claim' | 'report'>>

export function reportedOwner(execution: OwnerExecutionV2 | undefined): Reported {
  const { claim, preparation, report } = execution ?? {}
  return preparation && claim && report
    ? { preparation, claim, report }
    : fail('TRANSITION_INVALID', 'provider canvas tool owner is not reported')
}

export function resultFromOwner(
  identity: ToolOwnerIdentity,
  { preparation, report: { report } }: Reported,
  kinds: ReportKinds,
): ToolOutcome {
  const resultText = safeResultTextOf(preparation.canonicalPlan, report, kinds)
  // A status for which outcomeOf has no counterpart stops here, before an id or a receipt is made.
  const status: ToolResult = outcomeOf(report.status) ?? fail('TRANSITION_INVALID', 'an uncertain action has no result')
  // The domain keeps the ids of one identity apart, and the cut is fixed: 40 characters of digest
  // for a receipt, 36 for an item. A receiptId in the report goes before the derived one.
  const idOf = (prefix: string, domain: string, length: number) =>
    `${prefix}${digest(domain, identity).slice(0, length)}`
  return Object.freeze({
    status,
    receiptId: report.receiptId ?? idOf('tool-receipt-', RECEIPT_SCHEMA, 40),
    resultItemId: idOf('provider-tool-result-v2-', 'assistant-provider-tool-result-item-v2', 36),
    resultText,
    resultDigest: digest('assistant-realtime-item-content-v1', { content: resultText }),
  })
}

export function receiptFromOwner(identity: ToolOwnerIdentity, owner: Reported, result: ToolOutcome): ToolReceiptV2 {
  const { receiptId, resultDigest, resultItemId, status } = result
  return Object.freeze({
    schema: RECEIPT_SCHEMA,
    identity,
    claimId: owner.claim.claimId,
    reportDigest: owner.report.reportDigest,
    status,
    receiptId,
    resultItemId,
    resultDigest,
  })
}
