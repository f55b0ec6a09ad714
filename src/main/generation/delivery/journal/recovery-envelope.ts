/*
 * Translates a recovery seal between its flat stored form and the nested outcome used in memory,
 * checking the stored form against its journal entry on the way in. The lease is proved first,
 * because each asset record is then checked against that lease and its root path. The remaining
 * outcome fields follow once the whole asset group has matched. The way back only flattens the
 * outcome again, after checking its keys and status.
 */
import { join } from 'node:path'
import { HEX64_PATTERN, orNull } from '#shared/kit/records.ts'
import { asText, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { assertMaterializedRecord, assertTrustedContext, sameTexts } from '../../records/results/lease-checks.ts'
import { assertTextOutput, isMediaResult, isTextResult } from '../../records/results/result-policy.ts'
import {
  GENERATED_ASSET_KEYS,
  type MaterializedAssetRecord,
  type RecoveryLease,
  type SealedGenerationOutcome,
} from '../../records/results/types.ts'
import { areDistinct, assertJournalNumber, assertOnlyJournalKeys, invalidJournal } from './fields.ts'
import type { GenerationPendingAsset, GenerationPendingEntry } from '../../records/results/journal-types.ts'

/**
 * Neither `status` nor `taskId` is stored: reading puts back 'succeeded' and the task id of the
 * entry.
 */
const SEAL_KEYS = ['completedAt', 'lease', 'materializedAssets', 'modelTitle', 'outcomeDigest', 'output']
const OUTCOME_KEYS = ['assets', 'completedAt', 'modelTitle', 'output', 'status', 'taskId']
const RUN_KEYS = ['generationAttemptId', 'inputSignature', 'nodeId', 'nodeType', 'taskId', 'workflowScopeKey']
const RECORD_KEYS = [...RUN_KEYS, 'asset', 'contentSha256', 'materializedAssetReceiptId', 'mediaType', 'sizeBytes']
/**
 * `resultPolicy` is missing on purpose: it is allowed only for media entries, where the lease
 * check adds it.
 */
const LEASE_KEYS = [
  ...RUN_KEYS,
  'authorityEpochAtIssue',
  'basePrimaryDigest',
  'canvasIdentity',
  'commitLeaseId',
  'kind',
  'locatorKey',
  'ownerId',
  'rootIdentity',
  'rootPath',
  'storageIdentity',
  'workflowIdentity',
]

/**
 * The file name and workflow id sit nested in the lease but flat in the entry, so they are lifted
 * out under the entry's names before the texts are compared.
 */
export function isLeaseOfEntry(lease: RecoveryLease, entry: GenerationPendingEntry): boolean {
  const { fileName: workflowFileName, workflowId } = lease.workflowIdentity
  const keys = ['commitLeaseId', 'generationAttemptId', 'nodeId', 'taskId', 'workflowFileName', 'workflowId'] as const
  return sameTexts({ ...lease, workflowFileName, workflowId }, entry, keys)
}

/**
 * The stored path is absolute while the pending one is relative: with root `/p` and `a/b.png`, the
 * record has to point at `/p/a/b.png`. Content hash and size must match as well.
 */
export function isRecordOfAsset(record: MaterializedAssetRecord, pending: GenerationPendingAsset, rootPath: string) {
  return (
    record.contentSha256 === pending.contentSha256 &&
    record.sizeBytes === pending.sizeBytes &&
    samePath(record.asset.path, join(rootPath, pending.promotedRelativePath))
  )
}

function normalizeRecoveryLease(value: unknown, entry: GenerationPendingEntry, rootPath?: string): RecoveryLease {
  // Unknown keys are refused before any value is used, here and in the nested workflow identity.
  const stored = assertOnlyJournalKeys(value, isMediaResult(entry) ? [...LEASE_KEYS, 'resultPolicy'] : LEASE_KEYS)
  assertOnlyJournalKeys(stored.workflowIdentity, ['fileName', 'workflowId'])
  // A lease that comes out as null is refused below with the same error as one that belongs to
  // another entry.
  const lease = orNull(() => ({ ...assertTrustedContext(stored), commitLeaseId: trimmedText(stored.commitLeaseId) }))
  // Without a `rootPath` the lease's own path is compared with itself, so that test passes for a
  // stored seal. An entry without a node type counts as 'image', and the result policy must be
  // equal even when both are undefined.
  const matchesEntry =
    lease &&
    isLeaseOfEntry(lease, entry) &&
    samePath(lease.rootPath, rootPath ?? lease.rootPath) &&
    lease.resultPolicy === entry.resultPolicy &&
    lease.nodeType === (entry.nodeType ?? 'image')
  if (!matchesEntry) throw invalidJournal('生成 pending 恢复 lease 身份不一致。')
  return lease
}

function normalizeRecoveryAsset(value: unknown, pending: GenerationPendingAsset, lease: RecoveryLease) {
  // The inner call checks the record's own keys and hands it back, so that the outer one can check
  // the keys of its asset.
  assertOnlyJournalKeys(assertOnlyJournalKeys(value, RECORD_KEYS).asset, GENERATED_ASSET_KEYS)
  const record = orNull(() => assertMaterializedRecord(value, lease))
  if (!record || !isRecordOfAsset(record, pending, lease.rootPath)) {
    throw invalidJournal('生成 pending 恢复素材身份不一致。')
  }
  return record
}

/**
 * A new seal must name the present root, `rootPath`. A stored one is held against the root of its own lease only:
 * one entry from before the folder was renamed must not make the whole journal unreadable.
 */
export function normalizeRecoverySealEnvelope(
  value: unknown,
  entry: GenerationPendingEntry,
  rootPath?: string,
): SealedGenerationOutcome {
  const seal = assertOnlyJournalKeys(value, SEAL_KEYS)
  const lease = normalizeRecoveryLease(seal.lease, entry, rootPath)
  if (isTextResult(entry) && !orNull(() => assertTextOutput(seal.output))) throw invalidJournal('转写正文无效。')
  const records = seal.materializedAssets
  // Records are paired with the entry's assets by position, so the counts must agree first: three
  // records for two assets would otherwise leave the third unnoticed.
  if (!Array.isArray(records) || records.length !== entry.assets.length) {
    throw invalidJournal('生成 pending 恢复素材组不完整。')
  }
  const assets = entry.assets.map((pending, ordinal) => normalizeRecoveryAsset(records[ordinal], pending, lease))
  // Each asset needs its own receipt; one receipt listed for two assets would make both claim the
  // same owner.
  if (!areDistinct(assets.map((record) => record.materializedAssetReceiptId))) {
    throw invalidJournal('生成 pending 恢复素材 owner 冲突。')
  }
  const completedAt = assertJournalNumber(seal, 'completedAt')
  const outcomeDigest = trimmedText(seal.outcomeDigest)
  if (!HEX64_PATTERN.test(outcomeDigest)) throw invalidJournal('生成 pending 恢复 outcomeDigest 无效。')
  const texts = { modelTitle: trimmedText(seal.modelTitle), output: asText(seal.output) }
  return {
    lease,
    normalizedOutcome: { assets, completedAt, ...texts, status: 'succeeded', taskId: entry.taskId },
    outcomeDigest,
  }
}

/**
 * The inverse of the normalizing function for the fields that are stored. `taskId` is accepted as
 * a key but dropped, since reading takes it from the entry.
 */
export function denormalizeRecoverySealEnvelope(value: unknown): UnknownRecord {
  const { lease, normalizedOutcome, outcomeDigest } = assertOnlyJournalKeys(value, [
    'lease',
    'normalizedOutcome',
    'outcomeDigest',
  ])
  const { assets, completedAt, modelTitle, output, status } = assertOnlyJournalKeys(normalizedOutcome, OUTCOME_KEYS)
  // The status is not written, and reading always gives 'succeeded', so any other status would be
  // silently turned into a success.
  if (status !== 'succeeded') throw invalidJournal('生成 pending 恢复 outcome 状态无效。')
  return { completedAt, lease, materializedAssets: assets, modelTitle, outcomeDigest, output }
}
