import { readdirSync, unlinkSync } from 'node:fs'
import { join } from 'node:path'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { isSingleLinkFile, linkStatus } from '#main/platform/files/paths.ts'
import { stagingFolderPath } from '#main/storage/grants/work/staging-paths.ts'
import { readPendingEntries } from '../staging/pending-entries.ts'

/** Downloads on their way, and results that were staged but never journaled. */
const PASSING_FILE = /^(?:(?:image|media)-run-[0-9a-f-]{36}\.tmp|generation-staging-[0-9a-f-]{36}\.[a-z0-9]{1,12})$/
/** Far longer than any result needs from its download to its journal entry. */
const MIN_AGE_MS = 86_400_000

/**
 * Removes what a process that died in between has left in the hidden folder. Their tasks can be fetched again, and
 * nobody else would ever free the space. The caller holds the gate.
 */
export function removeLeftoverFiles(rootPath: string): void {
  const folder = stagingFolderPath(rootPath)
  const journaled = readPendingEntries({ projectFolderPath: rootPath }).flatMap(({ assets }) =>
    assets.map(({ stagingFileName }) => stagingFileName),
  )
  const passing = readdirSync(folder).filter((name) => PASSING_FILE.test(name) && !journaled.includes(name))
  for (const path of passing.map((name) => join(folder, name))) {
    ignoringFailure(() => {
      const status = linkStatus(path)
      if (isSingleLinkFile(status) && Date.now() - Number(status.mtimeMs) > MIN_AGE_MS) unlinkSync(path)
    })
  }
}
