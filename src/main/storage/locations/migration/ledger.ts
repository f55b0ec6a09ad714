import { readFileSync, rmSync } from 'node:fs'
import { basename, dirname, isAbsolute, join } from 'node:path'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import { rollbackPendingSwitch } from './cutover.ts'
import { readCleanupReceipt, replaceRecordFile, transactionIdsIn } from './proof-files.ts'
import { proofFileName } from './proof-format.ts'
import { exists, type MigrationContext } from './roots.ts'

// The copy's own record. It is written before the first folder is made, so that a copy that was cut off before it
// had a readable proof is found again.

const LEDGER_SCHEMA = 'tessary-storage-migration-ledger-v1'

export interface CopyRecord {
  readonly transactionId: string
  readonly sourceRoot: string
  readonly targetRoot: string
}

export const stagingRootOf = ({ targetRoot, transactionId }: CopyRecord): string =>
  join(dirname(targetRoot), `.${basename(targetRoot)}.staging-${transactionId}`)

export function writeLedger(context: MigrationContext, copy: CopyRecord, phase: 'copying' | 'proven' | 'abandoned') {
  const { transactionId, sourceRoot, targetRoot } = copy
  const record = { schema: LEDGER_SCHEMA, transactionId, sourceRoot, targetRoot, phase, updatedAt: context.now() }
  replaceRecordFile(join(context.ledgerRoot, proofFileName(transactionId)), prettyJson(record))
}

function readOpenCopy({ ledgerRoot }: MigrationContext, transactionId: string): CopyRecord[] {
  const stored = asRecord(
    orNull<unknown>(() => JSON.parse(readFileSync(join(ledgerRoot, proofFileName(transactionId)), 'utf8'))),
  )
  const [sourceRoot, targetRoot] = [asText(stored.sourceRoot), asText(stored.targetRoot)]
  const isOpen = stored.schema === LEDGER_SCHEMA && stored.phase === 'copying'
  return isOpen && isAbsolute(sourceRoot) && isAbsolute(targetRoot) ? [{ transactionId, sourceRoot, targetRoot }] : []
}

/** Copies that ended before their target was proven. The settings never named one of them. */
export const listOpenCopies = (context: MigrationContext): CopyRecord[] =>
  transactionIdsIn(context.ledgerRoot).flatMap((transactionId) => readOpenCopy(context, transactionId))

/** Frees the target's name for another try: a partial copy is removed, a complete one is set aside. */
export function abandonCopy(context: MigrationContext, copy: CopyRecord): void {
  const stagingRoot = stagingRootOf(copy)
  const receipt = orNull(() => readCleanupReceipt(context.cleanupRoot, copy.transactionId))
  if (!receipt) rmSync(stagingRoot, { recursive: true, force: true })
  else if (receipt.state === 'switch-pending') {
    rollbackPendingSwitch(context, receipt, exists(stagingRoot) ? stagingRoot : receipt.targetRoot)
  }
  writeLedger(context, copy, 'abandoned')
}
