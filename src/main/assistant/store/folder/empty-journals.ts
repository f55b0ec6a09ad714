import { lstat, readdir, rm, rmdir } from 'node:fs/promises'
import { join } from 'node:path'
import { HEX64_PATTERN } from '#shared/kit/records.ts'
import { FIRST_JOURNAL_FILE } from './runtime-inventory.ts'

const JOURNAL_FOLDERS = ['threads', 'runs'] as const
const JOURNAL_FILES = [FIRST_JOURNAL_FILE, 'manifest.json']

/** The removal of the folder itself refuses one that holds anything else. */
async function removeIfEmpty(folder: string): Promise<void> {
  const names = await readdir(folder)
  if (!names.every((name) => JOURNAL_FILES.includes(name))) return
  if (names.includes(FIRST_JOURNAL_FILE) && (await lstat(join(folder, FIRST_JOURNAL_FILE))).size > 0) return
  for (const name of names) await rm(join(folder, name))
  await rmdir(folder)
}

/**
 * A crash before the first record leaves a journal that belongs to nobody, and data that belongs to nobody keeps its
 * canvas from ever being moved or deleted.
 */
export async function removeEmptyJournals(runtimeRoot: string): Promise<void> {
  for (const name of JOURNAL_FOLDERS) {
    const folder = join(runtimeRoot, name)
    const members = await readdir(folder).catch(() => [])
    for (const member of members) {
      if (HEX64_PATTERN.test(member)) await removeIfEmpty(join(folder, member)).catch(() => {})
    }
  }
}
