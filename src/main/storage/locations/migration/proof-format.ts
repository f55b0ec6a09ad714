/*
 * Defines what a proof of a storage move contains and checks it whenever it is written or read.
 * The receipt carries paths, state and digests; the bulky inventories and the business snapshot
 * belong to the manifest. The receipt check ties each path to its hash and the manifest to one
 * fixed place. The manifest check then recomputes the digests of its contents and compares them
 * with the receipt, so a manifest counts only together with its own receipt.
 */
import { isAbsolute, join, normalize, resolve } from 'node:path'
import { sha256, utf8Length } from '#primitives'
import { CLEANUP_STATES, type CleanupState, type LocationKind } from '#shared/bridge/storage-locations.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { asRecord, asText, isOneOf, isRecord } from '#shared/kit/values.ts'
import { type Inventory, inventoryDigest, isByteCount, safeInventory } from './inventory.ts'
import { ensure, pathHash, rootsOverlap } from './roots.ts'

// A proof is two files: a small receipt outside every location, which pins a manifest inside the new location.

export const RECEIPT_SCHEMA = 'tessary-storage-cleanup-proof-v1'
export const MANIFEST_SCHEMA = 'tessary-storage-cleanup-manifest-v1'
/**
 * Lies inside the new location, so it moves along when that folder is renamed.
 */
const MANIFEST_FOLDER = '.tessary-storage-proofs'
/**
 * Admits 36 hex digits or dashes in any arrangement. With no dots or separators, an id cannot lead
 * out of the folder when it is used as a file name.
 */
export const TRANSACTION_ID_PATTERN = /^[0-9a-f-]{36}$/i

const MAX_BUSINESS_BYTES = 1_000_000
/**
 * Has to name the same members as ProofDetail and withoutDetail; a key left in a receipt makes
 * cleanCleanupSummary refuse it.
 */
const DETAIL_KEYS = ['sourceInventory', 'targetInventory', 'businessSnapshot']

/** What is known of a move before its manifest is written. The optional members appear with their step. */
export interface MoveFacts {
  readonly schema: typeof RECEIPT_SCHEMA
  readonly transactionId: string
  readonly kind: LocationKind
  readonly sourceRoot: string
  readonly targetRoot: string
  /**
   * Must fit sourceRoot whenever the receipt is checked, so a path cannot be changed without its
   * hash.
   */
  readonly sourcePathHash: string
  readonly targetPathHash: string
  /**
   * Compared again at the restart, to notice that another folder has taken the same path.
   */
  readonly sourceRootIdentity: string
  readonly targetRootIdentity: string
  /**
   * Counts the files of the source inventory, and so is 0 for a cache.
   */
  readonly totalBytes: number
  readonly createdProcessId: number
  /**
   * Starts as `switch-pending`; confirmCutoverSwitch and rollbackPendingSwitch move it on from
   * there.
   */
  readonly state: CleanupState
  readonly createdAt: number
  readonly updatedAt: number
  /**
   * Set by recordPublishedTarget, when the target inventory is real and no longer the empty first
   * one.
   */
  readonly publishedVerifiedAt?: number
  readonly switchedAt?: number
  readonly reopenVerifiedAt?: number
  /**
   * provedMigrationRehydrate accepts the proof only for the process with this id.
   */
  readonly verifiedProcessId?: number
  readonly targetBytes?: number
  readonly rolledBackAt?: number
  /**
   * Hash of the path to which a rollback moved the copy, not of the target's own path.
   */
  readonly failedTargetPathHash?: string
  readonly cleanupBundlePathHash?: string
  readonly releasedBytes?: number
  readonly preservedCount?: number
  readonly cleanedAt?: number
}

export interface CleanupReceipt extends MoveFacts {
  readonly sourceInventoryDigest: string
  readonly targetInventoryDigest: string
  readonly businessDigest: string
  /**
   * The target at first; after a rollback that set the copy aside, the folder it was moved to.
   */
  readonly manifestHostRoot: string
  readonly manifestHostRootHash: string
  readonly manifestRelativePath: string
  readonly manifestDigest: string
  readonly manifestBytes: number
}

export interface ProofDetail {
  readonly sourceInventory: Inventory
  /** Without the manifest itself. */
  readonly targetInventory: Inventory
  /**
   * Opaque to the proof, which only digests it as JSON. An absent one counts as null.
   */
  readonly businessSnapshot: unknown
}

export type CleanupProof = CleanupReceipt & ProofDetail

export function proves(condition: unknown, text: string): asserts condition {
  ensure(condition, 'CLEANUP_PROOF_INVALID', text)
}

export function proofFileName(transactionId: string): string {
  // Checked before the id becomes part of a path, on reading as well as on writing.
  proves(TRANSACTION_ID_PATTERN.test(transactionId), 'cleanup transaction identity is invalid')
  return `${transactionId}.json`
}

export const manifestRelativePathOf = (transactionId: string): string =>
  join(MANIFEST_FOLDER, proofFileName(transactionId))

export function businessDigestOf(snapshot: unknown, whenTooLarge = 'cleanup business proof is too large'): string {
  // JSON.stringify gives no text for undefined, so undefined is turned into null and both have the
  // same digest.
  const text = JSON.stringify(snapshot ?? null)
  // Measured in bytes of the JSON text, and inclusive: exactly 1,000,000 still passes.
  proves(utf8Length(text) <= MAX_BUSINESS_BYTES, whenTooLarge)
  return sha256(text)
}

export function withoutDetail(proof: CleanupReceipt & Partial<ProofDetail>): CleanupReceipt {
  const { sourceInventory, targetInventory, businessSnapshot, ...receipt } = proof
  return receipt
}

/**
 * The manifest path is not taken from the receipt on trust: it must equal the one derived from the
 * transaction id. At least one byte is required, since an empty file cannot be a manifest.
 */
function pinsManifest(receipt: ReturnType<typeof asRecord>, relativePath: string): boolean {
  const hostRoot = asText(receipt.manifestHostRoot)
  const digests = [receipt.manifestDigest, receipt.sourceInventoryDigest, receipt.businessDigest]
  return (
    isAbsolute(hostRoot) &&
    receipt.manifestHostRootHash === pathHash(hostRoot) &&
    normalize(asText(receipt.manifestRelativePath)) === relativePath &&
    digests.every((digest) => matches(digest, HEX64_PATTERN)) &&
    (receipt.targetInventoryDigest === '' || matches(receipt.targetInventoryDigest, HEX64_PATTERN)) &&
    isByteCount(receipt.manifestBytes) &&
    receipt.manifestBytes >= 1
  )
}

export function cleanCleanupSummary(value: unknown, transactionId: string): CleanupReceipt {
  proves(isRecord(value) && value.schema === RECEIPT_SCHEMA, 'cleanup proof schema is invalid')
  // The id comes from the file name or the caller, so a receipt stored under another move's name
  // is refused.
  const isExpected = value.transactionId === transactionId && TRANSACTION_ID_PATTERN.test(transactionId)
  proves(isExpected, 'cleanup proof transaction is invalid')
  const [source, target] = [asText(value.sourceRoot), asText(value.targetRoot)]
  proves(isAbsolute(source) && isAbsolute(target) && !rootsOverlap(source, target), 'cleanup proof paths are invalid')
  // The hashes are compared with the paths as stored, before resolve rewrites them below.
  const hashesHold = value.sourcePathHash === pathHash(source) && value.targetPathHash === pathHash(target)
  proves(hashesHold, 'cleanup proof path identity is invalid')
  proves(!DETAIL_KEYS.some((key) => key in value), 'global cleanup receipt contains target-owned detail')
  const manifestRelativePath = manifestRelativePathOf(transactionId)
  proves(pinsManifest(value, manifestRelativePath), 'cleanup manifest identity is invalid')
  proves(isByteCount(value.totalBytes), 'cleanup byte count is invalid')
  proves(isOneOf(value.state, CLEANUP_STATES), 'cleanup state is invalid')
  // The derived manifest path replaces the stored spelling, and optional members such as
  // switchedAt are carried over.
  const checked = { ...value, sourceRoot: resolve(source), targetRoot: resolve(target), manifestRelativePath }
  return Object.freeze(checked) as CleanupReceipt
}

export function cleanCleanupManifest(value: unknown, receipt: CleanupReceipt): ProofDetail {
  const { schema, transactionId, businessSnapshot = null, ...stored } = asRecord(value)
  proves(schema === MANIFEST_SCHEMA && transactionId === receipt.transactionId, 'cleanup manifest schema is invalid')
  // Rebuilding the entries fixes the order of their keys, so the digests depend on the values and
  // not on how the JSON arranged them.
  const sourceInventory = safeInventory(stored.sourceInventory)
  const targetInventory = safeInventory(stored.targetInventory)
  proves(
    inventoryDigest(sourceInventory) === receipt.sourceInventoryDigest &&
      inventoryDigest(targetInventory) === receipt.targetInventoryDigest,
    'cleanup manifest inventory differs from receipt',
  )
  const businessDiffers = 'cleanup manifest business proof differs from receipt'
  // A snapshot over the size limit gives the same message as one that differs, because no receipt
  // could have been made for it.
  proves(businessDigestOf(businessSnapshot, businessDiffers) === receipt.businessDigest, businessDiffers)
  return { sourceInventory, targetInventory, businessSnapshot }
}
