/*
 * Undoes a partly finished restoration from its trail. Removed sources are written back first, and
 * only when each of them is on disk with its recorded text are the written copies deleted.
 * Problems are collected as sentences and not thrown, so one file that fails does not stop the
 * others from being handled.
 */
import { readFileSync, unlinkSync } from 'node:fs'
import { errorMessage } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { writeTextExclusive } from '#main/platform/files/text-files.ts'
import { assertManagedProjectPath, pathEntryExists } from '../managed-paths.ts'

export interface RecordedFile {
  readonly path: string
  /**
   * The content this file should have; any other content on disk counts as someone else's change.
   */
  readonly text: string
  readonly label: string
}

/** What one restoration has done so far, in order. */
export interface MigrationTrail {
  readonly removedSources: RecordedFile[]
  readonly writtenTargets: RecordedFile[]
}

/**
 * A file that is missing or unreadable gives null, which equals no text and so counts as changed.
 */
export const stillMatches = ({ path, text }: RecordedFile): boolean => orNull(() => readFileSync(path, 'utf8')) === text

function restoreSource(root: string, source: RecordedFile): string[] {
  const { path, text, label } = source
  try {
    // A source that is already back with the same text needs no work and is not a problem, so a
    // repeated rollback does no harm.
    if (pathEntryExists(path)) return stillMatches(source) ? [] : [`${label}已被外部修改，未覆盖现有文件`]
    writeTextExclusive(assertManagedProjectPath(root, path, label), text)
    return []
  } catch (error) {
    return [`${label}恢复失败：${errorMessage(error)}`]
  }
}

function removeTarget(root: string, target: RecordedFile): string[] {
  const { path, label } = target
  try {
    // A copy that is already gone is what the rollback wants, so it reports nothing.
    if (!pathEntryExists(path)) return []
    if (!stillMatches(target)) return [`${label}已被外部修改，未删除该文件`]
    unlinkSync(assertManagedProjectPath(root, path, label))
    return []
  } catch (error) {
    return [`${label}清理失败：${errorMessage(error)}`]
  }
}

/** Never overwrites or deletes bytes that changed meanwhile. Answers a sentence for whatever it could not undo. */
export function rollBackMigration(root: string, { removedSources, writtenTargets }: MigrationTrail): string[] {
  const problems = removedSources.flatMap((source) => restoreSource(root, source))
  // Checks the disk again and does not rely on the absence of problems. If one source is missing
  // or different, all copies stay, because they may hold the only remaining content.
  if (!removedSources.every(stillMatches)) return [...problems, '源文件未能完整复原，恢复副本已保留以避免内容丢失']
  // The copies go in the reverse order of writing, so the memory file is removed before its
  // canvas.
  return [...problems, ...writtenTargets.toReversed().flatMap((target) => removeTarget(root, target))]
}
