import { readdirSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { asRecord, asText } from '#shared/kit/values.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { readJsonOrNull, writeJsonExclusive } from '#main/platform/files/text-files.ts'
import { ensureScopedDirectory } from '#main/platform/files/scoped-directories.ts'
import { isPresent } from '../../personal/journal/durable-json.ts'
import { readLedgerRecords } from '../../personal/journal/ledger.ts'

// What an operation makes outside the user-data folder is written down first, so that a crash leaves nothing behind.

const NOTE = 'temporary.json'
const folderOf = (userDataPath: string) => join(userDataPath, 'portable-packages-v1')

/** A folder of the operation's own. `temporaryPath` must carry the transaction's id in its name. */
export function openWorkFolder(userDataPath: string, transactionId: string, temporaryPath: string): string {
  const folder = join(folderOf(userDataPath), transactionId)
  ensureScopedDirectory(userDataPath, folder)
  writeJsonExclusive(join(folder, NOTE), { version: 1, temporaryPath })
  return folder
}

const temporaryPathOf = (folder: string) => asText(asRecord(readJsonOrNull(join(folder, NOTE))).temporaryPath)

/** While the drive of the temporary files is away, their note stays: the first start with the drive removes them. */
export function removeWorkFolder(folder: string): void {
  ignoringFailure(() => {
    const isAway = !isPresent(dirname(temporaryPathOf(folder)))
    const removed = isAway ? readdirSync(folder).filter((name) => name !== NOTE) : ['']
    for (const name of removed) rmSync(join(folder, name), { recursive: true, force: true })
  })
}

/** Runs before any operation of this start. What a ledger record covers is left to its recovery. */
export function removeLeftWork(userDataPath: string): void {
  const parent = folderOf(userDataPath)
  if (!isPresent(parent)) return
  const covered = new Set(readLedgerRecords(userDataPath).map(({ transactionId }) => transactionId))
  for (const transactionId of readdirSync(parent)) {
    const folder = join(parent, transactionId)
    const temporaryPath = temporaryPathOf(folder)
    const isOwn = basename(temporaryPath).includes(transactionId)
    if (isOwn && !covered.has(transactionId)) {
      ignoringFailure(() => rmSync(temporaryPath, { recursive: true, force: true }))
    }
    removeWorkFolder(folder)
  }
}
