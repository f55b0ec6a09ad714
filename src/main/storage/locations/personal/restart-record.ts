/*
 * Reads and writes the small JSON records that carry a personal move over a restart. One marker
 * file names the waiting transaction, and retained records beside it, named after the marker, say
 * where set-aside copies lie. A damaged marker throws, whereas a damaged retained record is left
 * out of the list.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { exactRecord, literal, orNull, UUID_V4_PATTERN, uuidV4 } from '#shared/kit/records.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { isSingleLinkFile, linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { readJsonOrNull } from '#main/platform/files/text-files.ts'
import { writeJsonDurable } from '../../personal/journal/durable-json.ts'
import { exists } from '../migration/roots.ts'

const RESTART_SCHEMA = 'tessary-personal-restart-v1'
const RETAINED_SCHEMA = 'tessary-retained-personal-copy-v1'
const MAX_RECORD_BYTES = 4_096

function invalid(): never {
  throw new Error('位置重启记录无效。')
}

/** The move that waits for a restart, or null. */
export function readRestartRecord(markerPath: string): string | null {
  const stat = linkStatusIfPresent(markerPath)
  if (!stat) return null
  if (!isSingleLinkFile(stat) || stat.size > MAX_RECORD_BYTES) throw new Error('位置重启记录无法安全读取。')
  // Broken JSON becomes null here, so it ends in the same error as a record of the wrong shape.
  const stored = orNull<unknown>(() => JSON.parse(readFileSync(markerPath, 'utf8')))
  const record = exactRecord(stored, ['schema', 'transactionId'], invalid)
  literal(record.schema, RESTART_SCHEMA, invalid)
  return uuidV4(record.transactionId, invalid)
}

export function writeRestartRecord(markerPath: string, transactionId: string): void {
  // Refused before writing, since `readRestartRecord` would reject such a marker later.
  if (!UUID_V4_PATTERN.test(transactionId)) throw new Error('位置迁移记录无效。')
  writeJsonDurable(markerPath, { schema: RESTART_SCHEMA, transactionId })
}

/**
 * The transaction in the file name keeps records apart, and `listRetainedCopies` finds them by the
 * part before it.
 */
export function writeRetainedRecord(markerPath: string, transactionId: string, path: string): void {
  writeJsonDurable(`${markerPath}.retained-${transactionId}`, { schema: RETAINED_SCHEMA, transactionId, path })
}

/** The set-aside copies that the user has not removed. */
export function listRetainedCopies(markerPath: string): string[] {
  const folder = dirname(markerPath)
  return (exists(folder) ? readdirSync(folder) : [])
    .filter((name) => name.startsWith(`${basename(markerPath)}.retained-`))
    .map((name) => asText(asRecord(readJsonOrNull(join(folder, name))).path))
    .filter((path) => path !== '' && orNull(() => exists(path)))
}
