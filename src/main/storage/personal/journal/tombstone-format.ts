/*
 * Defines the JSON record that tracks the delete of one canvas, and checks such a record before it
 * is believed. `persistedDeleteTombstone` shapes a record for writing, and
 * `assertDeleteTombstoneFormat` judges parsed content of unknown type. Both the root path and the
 * tombstone's own path are worked out from the parent and the ids, then compared with what the
 * content and the caller say, so a record cannot point at a folder other than its canvas's.
 */
import { join, resolve } from 'node:path'
import { DECIMAL_INTEGER_PATTERN, HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { asRecord, isOneOf, isRecord } from '#shared/kit/values.ts'
import { demand } from '../answers.ts'
import { isUuidV4 } from '../store.ts'
import { namesPath } from './ledger.ts'
import {
  type CanonicalStatIdentity,
  LIFECYCLE_FOLDER,
  type StatIdentity,
  TOMBSTONE_FOLDER,
} from './verified-folders.ts'

/** Each phase with the ones that may follow it. */
export const TOMBSTONE_TRANSITIONS = {
  prepared: ['cancel-pending', 'recycled-awaiting-index-repair'],
  'cancel-pending': ['recycled-awaiting-index-repair'],
  'recycled-awaiting-index-repair': ['recycled-index-repaired-awaiting-ack'],
  'recycled-index-repaired-awaiting-ack': [],
} as const

export type TombstonePhase = keyof typeof TOMBSTONE_TRANSITIONS

/** Exactly which folder, marker and canvas file a delete is about. */
export interface DeleteTarget {
  readonly canvasId: string
  readonly rootPath: string
  readonly rootIdentity: CanonicalStatIdentity
  readonly workflowFileName: string
  readonly primaryDigest: string
  readonly markerIdentity: StatIdentity
  readonly primaryIdentity: StatIdentity
}

export interface DeleteTombstone extends DeleteTarget {
  readonly version: 1
  readonly transactionId: string
  readonly phase: TombstonePhase
  readonly createdAt: number
  /**
   * Never below `createdAt`; the two may be equal.
   */
  readonly updatedAt: number
}

/** In the order of the file. */
const TOMBSTONE_KEYS = [
  'version',
  'transactionId',
  'canvasId',
  'rootPath',
  'rootIdentity',
  'workflowFileName',
  'primaryDigest',
  'markerIdentity',
  'primaryIdentity',
  'phase',
  'createdAt',
  'updatedAt',
] as const

/**
 * Lower case only. The fixed 4 and the [89ab] are the version and variant digits of a version 4
 * UUID.
 */
const PRIMARY_NAME = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}\.kelpflow\.json$/

export const getDeleteTombstoneDirectory = (parent: string): string =>
  resolve(parent, LIFECYCLE_FOLDER, TOMBSTONE_FOLDER)
export const getDeleteTombstonePath = (parent: string, transactionId: string): string =>
  join(getDeleteTombstoneDirectory(parent), `${transactionId}.json`)

/**
 * Equal counts plus every wanted key leave no room for an extra one. For {a, b} against [a, c] the
 * counts agree, but c is missing, so the answer is false.
 */
const hasExactKeys = (record: object, keys: readonly string[]) =>
  Object.keys(record).length === keys.length && keys.every((key) => Object.hasOwn(record, key))

/**
 * The fixed key order makes the text repeatable, which the digest comparison after a write depends
 * on. Picking by key also drops surplus fields, such as those of a receipt that is passed in for
 * its next phase.
 */
export function persistedDeleteTombstone(record: Omit<DeleteTombstone, 'version'>): DeleteTombstone {
  const whole: DeleteTombstone = { ...record, version: 1, rootPath: resolve(record.rootPath) }
  return Object.fromEntries(TOMBSTONE_KEYS.map((key) => [key, whole[key]])) as unknown as DeleteTombstone
}

/**
 * `canonical` decides whether `canonicalPath` is required or refused, since the key set must match
 * exactly. An `identityKey` of "16:42" passes, while "16:-1" does not.
 */
export function validStatIdentity(value: unknown, { canonical = false } = {}): boolean {
  const identity = asRecord(value)
  return (
    hasExactKeys(identity, ['identityKey', 'mtimeNs', 'size', ...(canonical ? ['canonicalPath'] : [])]) &&
    matches(identity.identityKey, /^\d+:\d+$/) &&
    matches(identity.mtimeNs, DECIMAL_INTEGER_PATTERN) &&
    matches(identity.size, DECIMAL_INTEGER_PATTERN) &&
    (!canonical || typeof identity.canonicalPath === 'string')
  )
}

/** Checks the content of the file at `tombstonePath`, and answers it with the root path as this system spells it. */
export function assertDeleteTombstoneFormat(parent: string, content: unknown, tombstonePath: string): DeleteTombstone {
  demand(isRecord(content), '删除墓碑内容无效。')
  demand(hasExactKeys(content, TOMBSTONE_KEYS), '删除墓碑字段集合无效。')
  const { version, transactionId, canvasId, rootIdentity, createdAt, updatedAt } = content
  demand(version === 1 && isUuidV4(transactionId) && isUuidV4(canvasId), '删除墓碑身份或版本无效。')
  // Resolved only after the id is known to be a UUID, so the result is a direct child of `parent`
  // and no `..` can lead out of it.
  const rootPath = resolve(parent, canvasId)
  // The file name must carry the record's own transaction id, so a tombstone copied under another
  // name is refused.
  demand(
    namesPath(content.rootPath, rootPath) && resolve(tombstonePath) === getDeleteTombstonePath(parent, transactionId),
    '删除墓碑路径身份不匹配。',
  )
  demand(isOneOf(content.phase, Object.keys(TOMBSTONE_TRANSITIONS)), '删除墓碑阶段无效。')
  demand(
    validStatIdentity(rootIdentity, { canonical: true }) && namesPath(asRecord(rootIdentity).canonicalPath, rootPath),
    '删除墓碑目录身份无效。',
  )
  demand(
    matches(content.workflowFileName, PRIMARY_NAME) &&
      matches(content.primaryDigest, HEX64_PATTERN) &&
      validStatIdentity(content.markerIdentity) &&
      validStatIdentity(content.primaryIdentity),
    '删除墓碑作品文件身份无效。',
  )
  // Times of 5 and 5 pass, 5 and 4 do not. `Number()` changes nothing here, as both are known to
  // be integers by then; it satisfies the type checker.
  const areTimes = Number.isSafeInteger(createdAt) && Number.isSafeInteger(updatedAt)
  demand(areTimes && Number(createdAt) >= 0 && Number(updatedAt) >= Number(createdAt), '删除墓碑时间身份无效。')
  return { ...(content as unknown as DeleteTombstone), rootPath }
}
