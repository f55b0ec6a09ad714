import { assertBoundedTablePlanData } from '#shared/assistant/formats/bounded-plan-data.ts'
import {
  ASSISTANT_CANVAS_MUTATION_REPORT_V2_MAX_BYTES,
  buildAssistantCanvasMutationVerifiedReportV2,
} from '#shared/assistant/plans/mutation-proof.ts'
import { UNDO_REFERENCE_SCHEMA } from '#shared/assistant/plans/mutation-undo.ts'
import { type MutationIntent, PROJECT_UNDO_POLICY } from '#shared/assistant/plans/types.ts'
import { refuseBare } from '#shared/kit/records.ts'

const fail = refuseBare('ASSISTANT_PROVIDER_CANVAS_MUTATION_REPORT_BUDGET_V2_INVALID')

/** Each character takes six bytes once it is written as JSON. */
const LONGEST_ID = '\ud800'.repeat(180)
/**
 * As long as a SHA-256 digest in hex, so the trial report has the length of a real one.
 */
const DIGEST = 'f'.repeat(64)

/** A change whose report would be too long to be taken is refused before it is made. */
export function assertAssistantMutationReportBudgetV2(intent: MutationIntent): void {
  // Intents with another undo policy pass without being measured.
  if (intent.undoPolicy !== PROJECT_UNDO_POLICY) return
  const { actionId, binding, canvasTransactionId, changes, intentDigest, undoTransactionId } = intent
  // The long receipt id stands in the report input twice, at 180 times 6, or 1080 bytes, each time
  // it is written.
  const report = buildAssistantCanvasMutationVerifiedReportV2(intent, {
    receiptId: LONGEST_ID,
    canvasTransactionId,
    undoTransactionId,
    changedFactsDigest: DIGEST,
    continuationState: 'reread-required',
    undoRecovery: {
      schema: UNDO_REFERENCE_SCHEMA,
      actionId,
      receiptId: LONGEST_ID,
      sourceReceiptDigest: DIGEST,
      recordDigest: DIGEST,
      intentDigest,
      baseRevision: binding.sceneRevision,
      nextRevision: binding.sceneRevision + 1,
      changes,
    },
    readbackDigest: DIGEST,
  })
  // The limit's own error is replaced, so the caller sees one refusal code for a report that is
  // too long.
  try {
    assertBoundedTablePlanData(report, ASSISTANT_CANVAS_MUTATION_REPORT_V2_MAX_BYTES)
  } catch {
    fail()
  }
}
