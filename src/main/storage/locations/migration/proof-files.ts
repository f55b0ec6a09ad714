/*
 * Stores and reads the two files of a move's proof. Writing goes from the inventories to the
 * manifest in the new location, and from the manifest's digest and size to the receipt in the
 * cleanup folder. Reading goes the other way: the receipt is checked by itself, then used to check
 * the manifest. Single reads throw on a bad proof, while the listing drops a bad receipt and marks
 * a receipt whose manifest fails.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { sha256, utf8Length } from '#primitives'
import { orNull } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { replaceFileDurable } from '#main/platform/files/atomic-publish.ts'
import { isSingleLinkFile, linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import { bytesOf, type Inventory, inventoryDigest, safeInventory } from './inventory.ts'
import {
  businessDigestOf,
  cleanCleanupManifest,
  cleanCleanupSummary,
  type CleanupProof,
  type CleanupReceipt,
  MANIFEST_SCHEMA,
  manifestRelativePathOf,
  type MoveFacts,
  type ProofDetail,
  proofFileName,
  proves,
  RECEIPT_SCHEMA,
  TRANSACTION_ID_PATTERN,
  withoutDetail,
} from './proof-format.ts'
import { exists, type MigrationContext, ordinaryDirectory, pathHash, rootIdentity } from './roots.ts'

/**
 * The bound is exclusive: 16,383 bytes pass and 16,384 do not.
 */
const MAX_RECEIPT_BYTES = 16_384
const OWNER_ONLY = 0o600

/** A proof that reads back whole has its detail; one whose manifest does not is `invalid`. */
export type ListedProof = CleanupReceipt & Partial<ProofDetail> & { readonly invalid?: true }

/**
 * sourceInventory is empty for a cache, as nothing is copied there.
 */
export interface NewProof extends Pick<MoveFacts, 'kind' | 'transactionId' | 'sourceRoot' | 'targetRoot'> {
  readonly sourceInventory: Inventory
  readonly businessSnapshot: unknown
  /** A folder that is going to become the target, which may then still be absent. */
  readonly manifestRoot?: string
}

export function replaceRecordFile(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true })
  // The temporary file sits in the same folder, and its random part keeps two writers of one
  // record from sharing it. Its `.tmp` ending also keeps a leftover out of transactionIdsIn.
  replaceFileDurable(path, text, { tempPath: `${path}.${randomUUID()}.tmp`, mode: OWNER_ONLY })
}

/**
 * A folder that does not exist yet counts as empty. Files whose names are not transaction ids are
 * passed over, so proofFileName accepts each id returned.
 */
export function transactionIdsIn(folder: string): string[] {
  return (exists(folder) ? readdirSync(folder, { withFileTypes: true }) : [])
    .filter((entry) => entry.isFile() && entry.name.endsWith('.json'))
    .map(({ name }) => basename(name, '.json'))
    .filter((name) => TRANSACTION_ID_PATTERN.test(name))
}

/** Writes the receipt alone. */
export function writeCleanupRecord<Proof extends CleanupReceipt>(cleanupRoot: string, proof: Proof): Proof {
  // The detail is taken off first, because the check refuses a receipt that contains it. The same
  // check runs on reading, so a record that could not be read back is not written.
  const receipt = cleanCleanupSummary(withoutDetail(proof), proof.transactionId)
  const text = prettyJson(receipt)
  proves(utf8Length(text) < MAX_RECEIPT_BYTES, 'global cleanup receipt is not bounded')
  replaceRecordFile(join(cleanupRoot, proofFileName(proof.transactionId)), text)
  // The caller gets its detail back, with the checked receipt's values on top.
  return { ...proof, ...receipt }
}

/** The manifest first, then the receipt that pins it. */
export function writeDetailedCleanupRecord(
  cleanupRoot: string,
  proof: MoveFacts & ProofDetail,
  writeRoot = proof.targetRoot,
): CleanupProof {
  const { transactionId, businessSnapshot = null } = proof
  // Both inventories are brought to the reader's form before they are digested, so that the
  // digests agree when cleanCleanupManifest computes them from the stored text.
  const sourceInventory = safeInventory(proof.sourceInventory)
  const targetInventory = safeInventory(proof.targetInventory)
  const businessDigest = businessDigestOf(businessSnapshot)
  const manifestRelativePath = manifestRelativePathOf(transactionId)
  const text = prettyJson({
    schema: MANIFEST_SCHEMA,
    transactionId,
    sourceInventory,
    targetInventory,
    businessSnapshot,
  })
  // writeRoot differs from the target while a copy is still staged. The receipt names the target
  // as host all the same, so the manifest can be read through it only after the rename.
  replaceRecordFile(join(ordinaryDirectory(writeRoot), manifestRelativePath), text)
  return writeCleanupRecord(cleanupRoot, {
    ...proof,
    sourceInventoryDigest: inventoryDigest(sourceInventory),
    targetInventoryDigest: inventoryDigest(targetInventory),
    businessDigest,
    manifestHostRoot: resolve(proof.targetRoot),
    manifestHostRootHash: pathHash(proof.targetRoot),
    manifestRelativePath,
    manifestDigest: sha256(text),
    manifestBytes: utf8Length(text),
  })
}

export function recordCleanupProof(context: MigrationContext, move: NewProof): CleanupProof {
  const { transactionId, kind, sourceInventory, businessSnapshot, manifestRoot } = move
  // A cache may be moved away from a folder that is gone; a personal source must exist.
  const sourceRoot = ordinaryDirectory(move.sourceRoot, { allowAbsent: kind === 'cache' })
  // The target may be absent only when manifestRoot names the folder that will become it.
  const targetRoot = ordinaryDirectory(move.targetRoot, { allowAbsent: manifestRoot !== undefined })
  // Read once, so that createdAt and updatedAt start out equal.
  const createdAt = context.now()
  const facts: MoveFacts = {
    schema: RECEIPT_SCHEMA,
    transactionId,
    kind,
    sourceRoot,
    targetRoot,
    sourcePathHash: pathHash(sourceRoot),
    targetPathHash: pathHash(targetRoot),
    sourceRootIdentity: rootIdentity(sourceRoot),
    targetRootIdentity: rootIdentity(targetRoot),
    totalBytes: bytesOf(sourceInventory),
    createdProcessId: context.processId,
    state: 'switch-pending',
    createdAt,
    updatedAt: createdAt,
  }
  // The target is not inventoried at this point. The empty list is digested like any other, and
  // recordPublishedTarget replaces it for a personal move.
  const proof = { ...facts, sourceInventory, targetInventory: [], businessSnapshot }
  return writeDetailedCleanupRecord(context.cleanupRoot, proof, manifestRoot)
}

/**
 * Does not touch the manifest, so it also works while the manifest is still in a staging folder.
 * It throws when the file is absent, is not JSON or fails its check.
 */
export function readCleanupReceipt(cleanupRoot: string, transactionId: string): CleanupReceipt {
  const text = readFileSync(join(cleanupRoot, proofFileName(transactionId)), 'utf8')
  return cleanCleanupSummary(JSON.parse(text), transactionId)
}

function withManifest(receipt: CleanupReceipt): CleanupProof {
  const path = join(receipt.manifestHostRoot, receipt.manifestRelativePath)
  const stat = linkStatusIfPresent(path)
  // The size is compared before the file is read, so one of another length is refused without
  // loading it.
  const isProved = stat && isSingleLinkFile(stat) && Number(stat.size) === receipt.manifestBytes
  proves(isProved, 'cleanup manifest is not an ordinary proved file')
  const text = readFileSync(path, 'utf8')
  // The digest is taken over the stored text, before parsing, so even a change of white space is
  // noticed.
  proves(sha256(text) === receipt.manifestDigest, 'cleanup manifest digest differs from receipt')
  return { ...receipt, ...cleanCleanupManifest(JSON.parse(text), receipt) }
}

export const readCleanupRecord = (cleanupRoot: string, transactionId: string): CleanupProof =>
  withManifest(readCleanupReceipt(cleanupRoot, transactionId))

function listed(receipt: CleanupReceipt): ListedProof {
  // These moves are over, and their manifests go with folders that the user, or a later release, may remove.
  if (isOneOf(receipt.state, ['retained-before-restart', 'rolled-back', 'cleaned'])) return receipt
  // An unreadable manifest does not hide the move: its receipt is still listed, without detail.
  return orNull(() => withManifest(receipt)) ?? { ...receipt, invalid: true }
}

/** The newest first. A receipt that fails its own check is left out. */
export function listCleanupRecords(cleanupRoot: string): ListedProof[] {
  // The inner list lets flatMap drop a failed receipt: a throw becomes null, and null becomes no
  // element. One bad file therefore does not stop the listing.
  return transactionIdsIn(cleanupRoot)
    .flatMap((transactionId) => orNull(() => [listed(readCleanupReceipt(cleanupRoot, transactionId))]) ?? [])
    .sort((a, b) => b.updatedAt - a.updatedAt)
}
