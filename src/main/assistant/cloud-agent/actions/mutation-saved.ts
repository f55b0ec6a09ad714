/*
 * Checks a mutation report against the saved file before it is accepted. The envelope must first
 * belong to the claimed action; then the persisted result is read back, a proof is computed from
 * it, and the report's fields are compared with that proof. Failure of the comparison surfaces as
 * a recovery error, since the canvas may already differ.
 */
import type { MutationReadback } from '#shared/assistant/plans/types.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { mutationProof } from '../../records/canvas-plans/retained-change.ts'
import { cleanAssistantProviderCanvasMutationReportV2 } from '../evidence/mutation-report.ts'
import { recoveryError } from '../evidence/recovery-error.ts'
import { REPORT_PROTOCOL_V2 } from '../evidence/stored-reports.ts'
import { MUTATION_PLAN_SCHEMA } from '../plans/mutation-plan.ts'
import { exact, sameCanonical } from '../schema/fields.ts'
import type { AssertSaved } from './action-families.ts'

const notProven = (cause?: unknown) =>
  recoveryError('ASSISTANT_PROVIDER_CANVAS_MUTATION_SAVED_V2_RECOVERY_REQUIRED', undefined, cause)

/** The page's own digests prove nothing: the main process works them out again from the file that was saved. */
export const assertAssistantProviderCanvasMutationSavedV2: AssertSaved = async (
  reference,
  envelope,
  { canonicalPlan: plan, claim, status },
  readers,
) => {
  // Other plan kinds and actions already reported pass through unchecked.
  if (plan.schema !== MUTATION_PLAN_SCHEMA || status === 'reported') return
  const keys = ['protocol', 'actionGrantDigest', 'claimId', 'report'] as const
  const given = exact(envelope, keys, [], 'canvas tool report envelope')
  const isOfClaim =
    given.protocol === REPORT_PROTOCOL_V2 &&
    given.actionGrantDigest === reference.actionGrantDigest &&
    given.claimId === claim?.claimId
  if (!isOfClaim) throw notProven()
  const report: UnknownRecord = cleanAssistantProviderCanvasMutationReportV2(given.report, { plan })
  // Just a report of success needs the readback below.
  if (report.status !== 'verified') return
  let isSaved = false
  try {
    const saved = (await readers.readPersistedMutationResult?.(reference, plan, report)) as MutationReadback | null
    const proof = saved && mutationProof.verifyReadback(saved, plan.primitiveIntent)
    // A missing reader or an empty readback leaves proof without a receiptId and so counts as
    // unsaved. A field absent from the report is compared as null, and the receipt must carry this
    // action's own executionKey.
    isSaved =
      proof?.receiptId !== undefined &&
      Object.entries(proof).every(([name, fact]) => sameCanonical(fact, report[name] ?? null)) &&
      asRecord(saved?.receipt).executionKey === reference.executionKey
  } catch (error) {
    throw notProven(error)
  }
  if (!isSaved) throw notProven()
}
