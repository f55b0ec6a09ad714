/*
 * Replays the prepared, claimed, reported and receipt records of canvas owners onto the run's fold
 * state. A record is looked up by kind, and its function derives again what the record should say,
 * refuses it on a mismatch and then changes the tool's entry. The order is fixed by `ownerState`,
 * from none through prepared and claimed to reported; the receipt leaves that state alone and ends
 * the execution instead. In each function the checks come before the first change, so a refused
 * record leaves the entry as it was.
 */
import { asRecord } from '#shared/kit/values.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { matchPersistedCanvasReportV2 } from '../../evidence/stored-reports.ts'
import { cleanAssistantProviderCanvasToolReportV2 } from '../../evidence/tool-report.ts'
import { reportKindOf } from '../../evidence/report-kinds.ts'
import { exact, sameCanonical } from '../../schema/fields.ts'
import { assertFits, isOpen, misfit } from '../../schema/run-records.ts'
import type { FoldRecord, FoldState, ProviderStartDescriptor } from '../../types.ts'
import { toolNameDigest } from '../tool-families.ts'
import type { OwnerSchema } from './owner-schema.ts'
import { CLAIMED_KIND, ownerOf, PREPARED_KIND, RECEIPT_KIND, REPORTED_KIND } from './owner-types.ts'
import { receiptFromOwner, resultFromOwner } from './tool-result.ts'

interface FoldContext {
  readonly state: FoldState
  readonly record: JournalRecord
  readonly scope: RunScope
  readonly schema: OwnerSchema
  readonly prior: () => readonly JournalRecord[]
  /**
   * Undefined when the journal has no start for this run; the source check takes it as it is.
   */
  readonly start: ProviderStartDescriptor | undefined
}

function foldPrepared({ prior, record, schema, scope, start, state }: FoldContext): void {
  const { preparation: value } = exact(record.payload, ['preparation'], [], 'prepared canvas tool owner')
  const preparation = schema.cleanPreparation(value)
  const { canonicalPlan: plan, grant } = preparation
  // Without a start the journal holds no query, and so no plan that rests on one.
  schema.assertPlanEvidence({ plan, state, start: start!, occurredAt: record.occurredAt })
  schema.assertSource(plan, state, start, prior)
  const tool = schema.requireRunTool(state, scope, schema.identityFromGrant(grant))
  // Judged at the record's time and not by the present clock, so replaying an old journal gives
  // the same result as when it was written.
  schema.assertWritable(state, grant, record.occurredAt)
  assertFits(tool.ownerState === 'none' && /^(?:requested|executing)$/.test(tool.executionState))
  // The grant must have been given for this very request and tool. The entry holds the tool's name
  // as a digest, so the grant's name is digested for the comparison.
  assertFits(tool.requestSequence === grant.requestSequence && tool.nameDigest === toolNameDigest(grant.toolName))
  tool.ownerVersion = 2
  tool.ownerState = 'prepared'
  tool.ownerPreparationV2 = preparation
  // Kept because the later claim is checked against it as well.
  tool.ownerPreparedAt = record.occurredAt
}

/** The entry of a prepared owner, for a record that names its identity. */
function ownedBy({ schema, scope, state }: FoldContext, value: unknown) {
  const identity = schema.cleanIdentity(value)
  const tool = schema.requireRunTool(state, scope, identity)
  const owner = ownerOf(tool)
  // A record that names an owner which was never prepared ends here.
  const preparation = owner.ownerPreparationV2 ?? misfit()
  assertFits(owner.ownerVersion === 2 && sameCanonical(identity, schema.identityFromGrant(preparation.grant)))
  return { identity, tool, owner, preparation }
}

function foldClaimed(context: FoldContext): void {
  const { record, schema, state } = context
  const payload = exact(record.payload, ['identity', 'claimId'], [], 'claimed canvas tool owner')
  const { owner, preparation, tool } = ownedBy(context, payload.identity)
  assertFits(tool.ownerState === 'prepared' && tool.executionState === 'executing')
  schema.assertWritable(state, preparation.grant, record.occurredAt, owner.ownerPreparedAt)
  // The payload carries just the claim's id. The claim itself is derived from the grant and the
  // record's time, so a forged or altered id does not fit.
  const claim = schema.claimFor(preparation.grant, record.occurredAt)
  assertFits(payload.claimId === claim.claimId)
  tool.ownerState = 'claimed'
  tool.ownerClaimedAt = record.occurredAt
  tool.ownerClaimV2 = claim
}

/** Neither a stop nor a deadline matters: the page has already done what it reports. */
function foldReported(context: FoldContext): void {
  const { record, schema } = context
  const payload = exact(record.payload, ['identity', 'report'], [], 'reported canvas tool owner')
  const { owner, preparation, tool } = ownedBy(context, payload.identity)
  const claim = owner.ownerClaimV2 ?? misfit()
  // A report may share the moment of its claim but not precede it: claimed at 100, a report at 100
  // fits and one at 99 does not.
  assertFits(tool.ownerState === 'claimed' && record.occurredAt >= owner.ownerClaimedAt!)
  const keys = ['protocol', 'actionGrantDigest', 'claimId', 'planDigest', 'primitiveIntentDigest', 'report'] as const
  const stored = exact(payload.report, [...keys, 'reportDigest'], [], 'stored canvas tool report')
  const { protocol, actionGrantDigest, claimId } = stored
  // The digest is left out because the report is cleaned again from its bare content; the stored
  // form, digest included, is compared afterwards.
  const { resultDigest: _digest, ...report } = asRecord(stored.report)
  const { canonicalPlan: plan, grant } = preparation
  const again = { protocol, actionGrantDigest, claimId, report }
  const current = cleanAssistantProviderCanvasToolReportV2(again, { grant, plan, claim }, schema.kinds)
  // The freshly cleaned report is matched with the stored one, and the matched form is what goes
  // into the state. No match means that the record is refused.
  const matched = matchPersistedCanvasReportV2({ current, stored }) ?? misfit()
  // Kinds of report without a stage check pass here unexamined.
  reportKindOf(schema.kinds, plan)?.assertStage?.(preparation, owner.ownerGenerationStageV2, matched.report)
  tool.ownerState = 'reported'
  tool.ownerReportV2 = matched
  tool.ownerReportedAt = record.occurredAt
}

function foldReceipt(context: FoldContext): void {
  const { record, schema, state } = context
  const { receipt: stored } = exact(record.payload, ['receipt'], [], 'canvas tool receipt')
  const { identity, owner, preparation, tool } = ownedBy(context, asRecord(stored).identity)
  const { ownerClaimV2: claim, ownerReportV2: report, ownerReportedAt } = owner
  // A missing report time becomes Infinity, which no record's time reaches, so a receipt without a
  // report cannot be due.
  const isDue =
    tool.ownerState === 'reported' &&
    tool.executionState === 'executing' &&
    tool.submissionState === 'not-ready' &&
    isOpen(state) &&
    record.occurredAt >= (ownerReportedAt ?? Infinity)
  if (!isDue || !claim || !report) return misfit()
  const reported = { preparation, claim, report }
  // The receipt is computed from preparation, claim and report, and the stored one just has to
  // equal it. The computed one is kept.
  const receipt = receiptFromOwner(identity, reported, resultFromOwner(identity, reported, schema.kinds))
  assertFits(sameCanonical(stored, receipt))
  tool.ownerReceiptV2 = receipt
  // The call's execution ends with the receipt and not with the report, so until now it still
  // counted as executing.
  tool.executionState = receipt.status
  tool.receiptId = receipt.receiptId
  tool.resultItemId = receipt.resultItemId
  tool.resultDigest = receipt.resultDigest
  // With this the call can be submitted. It also makes a second receipt record misfit, because a
  // receipt is due just while the submission is `not-ready`.
  tool.submissionState = 'ready'
  state.phase = 'waiting-tool'
}

/**
 * A new kind of owner record needs an entry here; without one the fold reports it as not its own.
 */
const FOLDS: ReadonlyMap<string, (context: FoldContext) => void> = new Map([
  [PREPARED_KIND, foldPrepared],
  [CLAIMED_KIND, foldClaimed],
  [REPORTED_KIND, foldReported],
  [RECEIPT_KIND, foldReceipt],
])

export const createOwnerFold =
  (schema: OwnerSchema): FoldRecord =>
  (state, record, scope, prior, start) => {
    const apply = FOLDS.get(record.kind)
    apply?.({ state, record, scope, schema, prior, start })
    // Says whether the kind is known here, not whether anything changed, since a known record that
    // does not fit throws.
    return apply !== undefined
  }
