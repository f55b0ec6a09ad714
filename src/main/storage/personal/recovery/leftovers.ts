import { readdirSync, rmdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { isOneOf } from '#shared/kit/values.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { isPresent, removeExactFile } from '../journal/durable-json.ts'
import { getRootAnchorDirectory, readLedgerRecords, readRootAnchor } from '../journal/ledger.ts'
import { MUTATION_KINDS } from '../journal/record-shapes.ts'
import { STAGING_NAME } from '../journal/staging.ts'
import { candidateRoots, recordFromRoot } from '../lifecycle/canvas-roots.ts'
import { type PersonalStore, withRootLease } from '../store.ts'

// What a crash leaves before a transaction has its central record. Nothing depends on it, but any entry in a root's
// transactions folder counts as an unsettled save and would keep personal storage from ever being moved.

const TEMPORARY_ANCHOR = /^\.[0-9a-f-]{36}\.json\.\d+\.[0-9a-f-]+\.tmp$/i

/** Without a central record an anchor could only help a canvas whose file and marker disagree. */
function isStrayAnchor(path: string, openIds: ReadonlySet<string>, assertWhole: () => unknown): boolean {
  const { transactionId = '', kind, phase } = readRootAnchor(path)
  if (!isOneOf(kind, MUTATION_KINDS) || phase !== 'prepared' || openIds.has(transactionId)) return false
  assertWhole()
  return true
}

const anchorsOf = (rootPath: string): string[] => {
  const folder = getRootAnchorDirectory(rootPath)
  return isPresent(folder) ? readdirSync(folder).map((name) => join(folder, name)) : []
}

/** The caller holds the root's lease. `assertWhole` throws unless the canvas reads strictly. */
export function sweepAnchors(rootPath: string, openIds: ReadonlySet<string>, assertWhole: () => unknown): void {
  for (const path of anchorsOf(rootPath))
    ignoringFailure(() => {
      if (TEMPORARY_ANCHOR.test(basename(path)) || isStrayAnchor(path, openIds, assertWhole)) removeExactFile(path)
    })
}

function sweepRoot(store: PersonalStore, rootPath: string, openIds: ReadonlySet<string>): void {
  if (anchorsOf(rootPath).length === 0) return
  withRootLease(rootPath, 'managed-canvas-recovery', null, () =>
    sweepAnchors(rootPath, openIds, () => recordFromRoot(store, rootPath)),
  )
}

export function removeLeftovers(store: PersonalStore): void {
  const parent = store.personalParentPath
  const openIds = new Set(readLedgerRecords(store.userDataPath).map(({ transactionId }) => transactionId))
  for (const rootPath of candidateRoots(parent)) ignoringFailure(() => sweepRoot(store, rootPath, openIds))
  for (const name of isPresent(parent) ? readdirSync(parent) : []) {
    const transactionId = STAGING_NAME.exec(name)?.[2]
    // Without a record the folder is still empty, and only an empty one is removed.
    if (transactionId && !openIds.has(transactionId)) ignoringFailure(() => rmdirSync(join(parent, name)))
  }
}
