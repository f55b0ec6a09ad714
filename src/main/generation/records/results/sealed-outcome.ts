/*
 * Checks the outcome claimed for a run, computes the digest that seals it, and builds the receipts
 * and answers given back. normalizeOutcome compares the claim with the lease and replaces each
 * file reference by the record already bound under that receipt, so a claim cannot bring in file
 * details of its own. The digest, the sealed form and the run's answer are all made from that
 * normalized outcome.
 */
import type { CommitStatus, GenerationCommitReceipt } from '#shared/bridge/generation.ts'
import type { NodeExecutionSuccess } from '#shared/generation/requests/answers.ts'
import type { ExecutionIdentity } from '#shared/generation/requests/types.ts'
import { HEX64_PATTERN } from '#shared/kit/records.ts'
import { asText, finiteOr, isFiniteNumber, trimmedText } from '#shared/kit/values.ts'
import type { GenerationLeaseContext } from '#main/storage/grants/types.ts'
import { readTexts, sameTexts } from './lease-checks.ts'
import { assertOnlyKeys, contentDigest, pick } from './plain-data.ts'
import { assertTextOutput, isMediaResult, isTextResult } from './result-policy.ts'
import type { FailedOutcome, MaterializedAssetRecord, NormalizedGenerationOutcome, SucceededOutcome } from './types.ts'

/**
 * Any other member makes the outcome fail. The error message is accepted here but is not carried
 * into the normalized outcome.
 */
const OUTCOME_KEYS = [
  'assets',
  'completedAt',
  'errorCode',
  'errorMessage',
  'generationAttemptId',
  'inputSignature',
  'modelTitle',
  'output',
  'status',
  'taskId',
]
const OUTCOME_ASSET_KEYS = ['contentSha256', 'materializedAssetReceiptId'] as const

/** "same-attempt": the broker tries again by itself. "none": the lease ends. Otherwise the page decides. */
export const RECEIPT_RETRY = Object.freeze<Record<CommitStatus, GenerationCommitReceipt['retryMode']>>({
  'disk-committed': 'none',
  duplicate: 'none',
  stale: 'none',
  'identity-conflict': 'none',
  'target-missing': 'none',
  busy: 'same-attempt',
  'recovery-required': 'same-attempt',
  'live-owner-required': 'same-attempt',
  failed: 'new-user-attempt',
})

/**
 * Keyed by the receipt id of each materialized file.
 */
export type BoundRecords = ReadonlyMap<string, MaterializedAssetRecord>

function boundRecordsOf(entries: readonly unknown[], bound: BoundRecords): MaterializedAssetRecord[] {
  const seen = new Set<string>()
  return entries.map((entry) => {
    const named = readTexts(assertOnlyKeys(entry, OUTCOME_ASSET_KEYS, 'outcome asset'), OUTCOME_ASSET_KEYS)
    const { contentSha256, materializedAssetReceiptId: receiptId } = named
    if (!receiptId || !HEX64_PATTERN.test(contentSha256)) throw new Error('outcome asset contentSha256 is invalid.')
    const record = bound.get(receiptId)
    // An unknown receipt gives undefined, which never equals a digest, so this one test covers
    // both a missing record and a wrong hash.
    if (record?.contentSha256 !== contentSha256) throw new Error('outcome asset is not bound to this lease.')
    // Only the receipt must be unique: two receipts for files with the same content may stand side
    // by side.
    if (seen.has(receiptId)) throw new Error('outcome asset receipt is duplicated.')
    seen.add(receiptId)
    return record
  })
}

export function normalizeOutcome(
  value: unknown,
  lease: GenerationLeaseContext,
  bound: BoundRecords,
): NormalizedGenerationOutcome {
  const outcome = assertOnlyKeys(value, OUTCOME_KEYS, 'outcome')
  const { status, completedAt, assets: entries } = outcome
  const { taskId } = lease
  if (status !== 'succeeded' && status !== 'failed') throw new Error('outcome status is invalid.')
  if (!isFiniteNumber(completedAt) || !sameTexts(outcome, lease, ['generationAttemptId', 'inputSignature', 'taskId'])) {
    throw new Error('outcome identity does not match the lease.')
  }
  if (status === 'failed') {
    // The mere presence of the member counts, so even an empty list is refused.
    if ('assets' in outcome) throw new Error('failed outcome cannot contain image assets.')
    return { completedAt, errorCode: trimmedText(outcome.errorCode), status, taskId }
  }

  const isText = isTextResult(lease)
  // A transcript must come with an empty list and every other result with at least one file. One
  // file for a transcript compares false with true and throws.
  if (!Array.isArray(entries) || (entries.length === 0) !== isText) {
    throw new Error('outcome assets do not match the result policy.')
  }
  const output = isText ? assertTextOutput(outcome.output) : asText(outcome.output)
  const assets = boundRecordsOf(entries, bound)
  // A video or audio result may include pictures, but pictures alone are not enough: at least one
  // file must be of the lease's own type.
  if (!isText && !assets.some(({ mediaType }) => mediaType === lease.nodeType)) {
    throw new Error('outcome is missing its primary media type.')
  }
  return { assets, completedAt, modelTitle: trimmedText(outcome.modelTitle), output, status, taskId }
}

/** A succeeded outcome in the form that a seal takes: its files named by receipt and digest only. */
export function outcomeRecordOf(
  run: Pick<GenerationLeaseContext, 'generationAttemptId' | 'inputSignature'>,
  outcome: SucceededOutcome,
) {
  // Reverses the lookup of normalizeOutcome, which can read this form again as long as the same
  // records are bound.
  const assets = outcome.assets.map((record) => pick(record, OUTCOME_ASSET_KEYS))
  return { ...outcome, ...pick(run, ['generationAttemptId', 'inputSignature']), assets }
}

/**
 * The order of the files counts, and so does each member name: renaming one, even "receiptId",
 * gives a different digest for the same outcome.
 */
export function sealedOutcomeDigest(lease: GenerationLeaseContext, outcome: NormalizedGenerationOutcome): string {
  // Lets the fields of both outcome forms be read without a branch. Those that are undefined
  // vanish before hashing, so a failed outcome adds no empty file list.
  const fields: Partial<Omit<SucceededOutcome, 'status'> & Omit<FailedOutcome, 'status'>> = outcome
  return contentDigest({
    assets: fields.assets?.map(({ asset, contentSha256, materializedAssetReceiptId }) => ({
      contentSha256,
      receiptId: materializedAssetReceiptId,
      cloudMediaOriginJson: asset.cloudMediaOriginJson,
    })),
    binding: {
      ...pick(lease, ['generationAttemptId', 'inputSignature', 'nodeId', 'taskId', 'workflowScopeKey']),
      ...(isMediaResult(lease) && pick(lease, ['nodeType', 'resultPolicy'])),
    },
    ...pick(fields, ['completedAt', 'errorCode', 'modelTitle', 'output']),
    status: outcome.status,
  })
}

export function baseReceipt(
  lease: GenerationLeaseContext,
  status: CommitStatus,
  outcomeDigest = '',
  { completedAt, resultingPrimaryDigest }: { completedAt?: number; resultingPrimaryDigest?: string } = {},
): GenerationCommitReceipt {
  // A receipt without a completion time says 0. An empty outcome digest stays in as empty text,
  // while an empty primary digest is left out altogether.
  return Object.freeze({
    completedAt: finiteOr(completedAt, 0),
    ...pick(lease, ['generationAttemptId', 'nodeId', 'taskId', 'workflowScopeKey']),
    outcomeDigest,
    retryMode: RECEIPT_RETRY[status],
    status,
    ...(resultingPrimaryDigest && { resultingPrimaryDigest }),
  })
}

/** The outcome as a run answers it. */
export function succeededResult(
  { resultPolicy }: Pick<GenerationLeaseContext, 'resultPolicy'>,
  { assets, completedAt, modelTitle, output, taskId }: SucceededOutcome,
  executionIdentity: ExecutionIdentity | undefined,
): NodeExecutionSuccess {
  // The policy member appears only when the lease has one, so a picture's answer goes without it.
  return {
    ok: true,
    assets: assets.map(({ asset }) => asset),
    completedAt,
    model: modelTitle,
    output,
    taskId,
    executionIdentity,
    ...(resultPolicy && { generationResultPolicy: resultPolicy }),
  }
}
