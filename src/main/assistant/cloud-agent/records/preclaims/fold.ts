/*
 * Applies the journal records of unclaimed calls to the folded state of a run and shows the result
 * on the tool entry. The record kind selects the fold: outcomes are handled here, receipts and
 * acknowledgements by receiptSchema. An outcome must fit an unanswered call and prove its source
 * before the entry changes. The projection later reads the three fields that these folds leave on
 * the entry.
 */
import { exact } from '../../schema/fields.ts'
import { assertFits, misfit } from '../../schema/run-records.ts'
import type { FoldedTool, FoldRecord, ProviderProcessToolRecord } from '../../types.ts'
import { callEntryOf, isUnanswered } from '../call-entry.ts'
import { ownerOf } from '../owners/owner-types.ts'
import type { PreclaimEvidence } from './evidence.ts'
import { assertSource, cleanOutcome, OUTCOME_KIND, type PreclaimOutcome, receiptSchema } from './outcome.ts'

export const PRECLAIM_REFERENCE_SCHEMA = 'assistant-provider-canvas-preclaim-reference-v2'

interface PreparedAction {
  readonly intentDigest: string
  readonly actionId: string
  readonly executionKey: string
}

/** An action that was prepared can still end by the user's refusal of that very action. */
export function isRefusalOf({ confirmation }: PreclaimEvidence, action: PreparedAction): boolean {
  // Evidence without a confirmation leaves all three undefined, which equals no prepared action.
  const { actionId, executionKey, intentDigest } = confirmation?.reference ?? {}
  return intentDigest === action.intentDigest && actionId === action.actionId && executionKey === action.executionKey
}

function assertUnclaimed(tool: FoldedTool, evidence: PreclaimEvidence): void {
  // With no owner there is no prepared action that the evidence would have to match.
  if (tool.ownerState === 'none') return
  const { ownerClaimV2, ownerPreparationV2, ownerVersion } = ownerOf(tool)
  const grant = ownerPreparationV2?.grant ?? misfit()
  // A claim means that a page may already have acted, so an outcome fits a preparation that is
  // still unclaimed.
  const isPrepared = tool.ownerState === 'prepared' && ownerVersion === 2 && !ownerClaimV2
  assertFits(isPrepared && isRefusalOf(evidence, grant))
  assertFits(evidence.startDescriptorDigest === grant.startDescriptorDigest)
}

const foldOutcome: FoldRecord = (state, record, scope, priorRecords, start) => {
  const payload = exact(record.payload, ['outcome'], [], 'canvas preclaim record')
  const outcome = cleanOutcome(payload.outcome)
  const tool = callEntryOf(state, outcome.evidence.identity, scope)
  // A second outcome for the same call is a misfit, even when it is identical to the first.
  assertFits(isUnanswered(state, tool) && !tool.preclaimOutcomeV2)
  assertUnclaimed(tool, outcome.evidence)
  assertSource(outcome, tool, { state, records: priorRecords(), start })
  // The entry changes after the last check, so a record that fails leaves it as it was.
  tool.preclaimOutcomeV2 = outcome
  tool.executionState = outcome.status
  return true
}

const FOLDS = new Map([[OUTCOME_KIND, foldOutcome], ...Object.entries(receiptSchema.records)])

/**
 * A kind that is not in the map gives false and leaves the state alone.
 */
export const foldAssistantProviderProcessToolPreclaimV2: FoldRecord = (state, record, ...context) =>
  FOLDS.get(record.kind)?.(state, record, ...context) ?? false

/** Adds the outcome to the entry as whoever prepared the call shows it. */
export function projectPreclaimToolV2(
  shown: ProviderProcessToolRecord,
  tool: FoldedTool,
  includePrivate: boolean,
): ProviderProcessToolRecord {
  const { preclaimAcknowledgementV2: acknowledgement, preclaimReceiptV2: receipt } = tool
  const outcome = tool.preclaimOutcomeV2 as PreclaimOutcome | undefined
  if (!outcome) return shown
  const { evidence, mutationCount, outcomeDigest, status } = outcome
  const { reasonCode } = evidence
  // The public part holds the digest and a short verdict. The evidence, which can include the
  // accepted arguments, is added for private readers alone.
  return Object.freeze({
    ...shown,
    preclaim: Object.freeze({ schema: PRECLAIM_REFERENCE_SCHEMA, outcomeDigest, status, reasonCode, mutationCount }),
    ...(includePrivate && {
      preclaimExecutionV2: Object.freeze({
        outcome,
        ...(receipt !== undefined && { receipt }),
        ...(acknowledgement !== undefined && { acknowledgement }),
      }),
    }),
  })
}
