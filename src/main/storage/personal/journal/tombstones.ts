/*
 * Writes, reads, advances and removes the tombstones that record how far a delete has come. Each
 * read yields a receipt holding the folder's identity, the file's identity and a digest of its
 * text; later steps take that receipt, read the file again and refuse to act if anything differs.
 * A transition replaces the file, so the receipt passed in is stale afterwards and the returned
 * one must be used for the next step. Listing comes in a tolerant form that reports unreadable
 * files and a strict one that throws.
 */
import { readdirSync, unlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { sha256 } from '#primitives'
import { errorMessage } from '#shared/kit/errors.ts'
import { isOneOf, unique } from '#shared/kit/values.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import { demand } from '../answers.ts'
import { isOwnName, isPresent } from './durable-json.ts'
import {
  assertDeleteTombstoneFormat,
  type DeleteTombstone,
  getDeleteTombstonePath,
  persistedDeleteTombstone,
  TOMBSTONE_TRANSITIONS,
  type TombstonePhase,
} from './tombstone-format.ts'
import {
  type DirectoryIdentity,
  ensureSafeDeleteTombstoneDirectory,
  readOrdinaryFileStrict,
  sameDirectory,
  sameStatIdentity,
  type StatIdentity,
  VERIFIED_TEMPORARY_NAME,
  writeJsonDurableInVerifiedDirectory,
} from './verified-folders.ts'

// Every step is compare-and-set: it acts only while the file is still the one, byte for byte, that it last read.

export interface DeleteTombstoneReceipt extends DeleteTombstone {
  readonly tombstonePath: string
  /**
   * The folder as it was at the read; later steps require the same one.
   */
  readonly directoryIdentity: DirectoryIdentity
  readonly fileIdentity: StatIdentity
  /**
   * SHA-256 of the text as read. It catches an edit that keeps both size and modification time.
   */
  readonly contentDigest: string
}

/**
 * Takes the place of a receipt in the list, so one bad file neither hides the others nor goes
 * unnoticed.
 */
export interface UnreadableTombstone {
  readonly tombstonePath: string
  readonly readError: string
}

const FOLDER_CHANGED = '删除墓碑目录身份已变化。'

/**
 * Looks at the disk anew on each call and creates nothing. A missing folder gives undefined, which
 * `sameDirectory` treats as a mismatch.
 */
const folderIdentity = (parent: string) => ensureSafeDeleteTombstoneDirectory(parent)?.identity

/**
 * The folder is proven before and after the file is read, so the text and the file identity belong
 * to that folder. Parsing and the format check come last, and their errors reach the caller.
 */
export function readDeleteTombstoneReceipt(
  parent: string,
  tombstonePath: string,
  expectedFolder?: DirectoryIdentity,
): DeleteTombstoneReceipt {
  const folder = ensureSafeDeleteTombstoneDirectory(parent)
  demand(folder && samePath(folder.directoryPath, dirname(tombstonePath)), '删除墓碑目录不存在或路径不匹配。')
  demand(!expectedFolder || sameDirectory(folder.identity, expectedFolder), FOLDER_CHANGED)
  const { raw, identity } = readOrdinaryFileStrict(tombstonePath, '删除墓碑')
  demand(sameDirectory(folderIdentity(parent), folder.identity), '删除墓碑目录在严格复读期间发生变化。')
  return {
    ...assertDeleteTombstoneFormat(parent, JSON.parse(raw), tombstonePath),
    tombstonePath,
    directoryIdentity: folder.identity,
    fileIdentity: identity,
    contentDigest: sha256(raw),
  }
}

/**
 * Answers with a fresh receipt, not the one passed in. Without `expectedPhase` any phase is
 * accepted, as long as the file is unchanged.
 */
export function verifyDeleteTombstoneReceipt(
  parent: string,
  receipt: DeleteTombstoneReceipt,
  expectedPhase?: TombstonePhase,
): DeleteTombstoneReceipt {
  const current = readDeleteTombstoneReceipt(parent, receipt.tombstonePath, receipt.directoryIdentity)
  demand(
    sameStatIdentity(current.fileIdentity, receipt.fileIdentity) && current.contentDigest === receipt.contentDigest,
    '删除墓碑文件身份或完整内容已变化。',
  )
  demand(!expectedPhase || current.phase === expectedPhase, '删除墓碑阶段已变化。')
  return current
}

/** Never replaces a tombstone of the same transaction. */
export function writeDeleteTombstone(parent: string, record: Omit<DeleteTombstone, 'version'>): DeleteTombstoneReceipt {
  const persisted = persistedDeleteTombstone(record)
  const path = getDeleteTombstonePath(parent, record.transactionId)
  const folder = ensureSafeDeleteTombstoneDirectory(parent, { create: true })
  // Checked before the write, so a record that later reads would refuse never reaches the disk.
  assertDeleteTombstoneFormat(parent, persisted, path)
  writeJsonDurableInVerifiedDirectory(path, persisted, () => folderIdentity(parent), { createOnly: true })
  const receipt = readDeleteTombstoneReceipt(parent, path, folder?.identity)
  // Reading back and comparing the digest covers the whole text, where the format check alone
  // would accept other valid values.
  demand(receipt.contentDigest === sha256(prettyJson(persisted)), '删除墓碑写入内容不匹配。')
  return receipt
}

/** Writes never wait, so a temporary file seen from anywhere else was left by a crash, and decided nothing. */
function removeInterruptedWrites(folder: string): void {
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    // Folders and links with such a name are not regular files and stay.
    const isLeftover = entry.isFile() && VERIFIED_TEMPORARY_NAME.test(entry.name)
    if (isLeftover) ignoringFailure(() => unlinkSync(join(folder, entry.name)))
  }
}

export function readDeleteTombstones(parent: string): (DeleteTombstoneReceipt | UnreadableTombstone)[] {
  const folder = ensureSafeDeleteTombstoneDirectory(parent)
  // No folder means that no delete has been recorded, which is not an error.
  if (!folder) return []
  removeInterruptedWrites(folder.directoryPath)
  const names = readdirSync(folder.directoryPath).filter(isOwnName)
  const entries = names.map((name) => {
    const tombstonePath = join(folder.directoryPath, name)
    try {
      // A stray file name becomes an unreadable entry instead of being skipped, so the strict
      // listing stops on it.
      demand(/\.json$/i.test(name), '删除墓碑目录包含未知未决证据。')
      return readDeleteTombstoneReceipt(parent, tombstonePath, folder.identity)
    } catch (error) {
      return { tombstonePath, readError: errorMessage(error, '删除墓碑无法读取。') }
    }
  })
  // This one throws for the whole listing: if the folder was exchanged, none of the entries can be
  // relied on.
  demand(sameDirectory(folderIdentity(parent), folder.identity), '删除墓碑目录在枚举期间发生变化。')
  return entries
}

/**
 * A single unreadable entry fails the whole call, because it might concern any canvas.
 */
export function readUniqueDeleteTombstones(parent: string): DeleteTombstoneReceipt[] {
  const receipts = readDeleteTombstones(parent).map((entry) => {
    if ('readError' in entry) throw new Error(entry.readError)
    return entry
  })
  // The root path follows from the id, and on Windows two spellings of an id name one folder.
  const canvasIds = unique(receipts.map(({ canvasId }) => canvasId.toLowerCase()))
  // Ids "A1", "a1" and "b2" give three receipts but two distinct ids, so the listing is refused.
  demand(canvasIds.length === receipts.length, '同一画布或根目录存在多个删除墓碑。')
  return receipts
}

/** As `verifyDeleteTombstoneReceipt`, and no other tombstone claims the same canvas. */
export function verifyCurrentTombstone(
  parent: string,
  receipt: DeleteTombstoneReceipt,
  phase?: TombstonePhase,
): DeleteTombstoneReceipt {
  verifyDeleteTombstoneReceipt(parent, receipt, phase)
  // Listing reads every tombstone and takes time, hence the second verification after it. The
  // comparison below then ties the listed entry to the file as it is now.
  const listed = readUniqueDeleteTombstones(parent).find((each) => each.transactionId === receipt.transactionId)
  demand(listed, '删除墓碑在操作期间消失。')
  const current = verifyDeleteTombstoneReceipt(parent, receipt, phase)
  demand(
    listed.contentDigest === current.contentDigest &&
      listed.fileIdentity.identityKey === current.fileIdentity.identityKey,
    '删除墓碑清单身份不匹配。',
  )
  return current
}

export function transitionDeleteTombstone(
  parent: string,
  receipt: DeleteTombstoneReceipt,
  phase: TombstonePhase,
  now: () => number = Date.now,
): DeleteTombstoneReceipt {
  const current = verifyDeleteTombstoneReceipt(parent, receipt)
  // Asking for the phase already reached writes nothing and keeps `updatedAt`, so a step can be
  // repeated after an interruption.
  if (current.phase === phase) return current
  // From 'prepared' to 'cancel-pending' is allowed; from 'prepared' straight to
  // 'recycled-index-repaired-awaiting-ack' is not.
  demand(isOneOf(phase, TOMBSTONE_TRANSITIONS[current.phase]), '删除墓碑阶段不得回退或跳转。')
  // A clock that was set back cannot lower the time: with 1000 stored and 900 on the clock, 1000
  // stays.
  const next = persistedDeleteTombstone({ ...current, phase, updatedAt: Math.max(current.updatedAt, now()) })
  writeJsonDurableInVerifiedDirectory(current.tombstonePath, next, () => folderIdentity(parent), {
    // Runs right before the rename, so a file changed since the check above is not overwritten.
    verifyTarget: () => verifyDeleteTombstoneReceipt(parent, current),
  })
  const written = readDeleteTombstoneReceipt(parent, current.tombstonePath, current.directoryIdentity)
  demand(written.contentDigest === sha256(prettyJson(next)), '删除墓碑阶段写入内容不匹配。')
  return written
}

/**
 * The caller names the phase in which removal is due, and any other phase stops it. File and
 * folder are both checked before the unlink, and the folder again after it.
 */
export function removeDeleteTombstone(parent: string, receipt: DeleteTombstoneReceipt, phase: TombstonePhase): void {
  const verifyFolder = () => demand(sameDirectory(folderIdentity(parent), receipt.directoryIdentity), FOLDER_CHANGED)
  verifyDeleteTombstoneReceipt(parent, receipt, phase)
  verifyFolder()
  const { tombstonePath } = verifyDeleteTombstoneReceipt(parent, receipt, phase)
  unlinkSync(tombstonePath)
  verifyFolder()
  // Syncing the folder makes the removal last through a crash; otherwise the tombstone could come
  // back.
  fsyncDirectory(dirname(tombstonePath))
  verifyFolder()
  demand(!isPresent(tombstonePath), '删除墓碑未能持久移除。')
}
