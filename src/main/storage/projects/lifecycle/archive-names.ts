/*
 * Chooses a title, a file name and an id for a canvas that returns to its project. Each function
 * gathers what is taken in its own way, then lets firstFree try the preferred names and, if none
 * is free, numbered ones. Nothing is reserved, so the caller must use a name before it asks for
 * the next.
 */
import { existsSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { trimmedText } from '#shared/kit/values.ts'
import { UNTITLED_CANVAS, WORKFLOW_FILE_SUFFIX } from '#shared/bridge/workflow-payload.ts'
import { readJsonOrNull } from '#main/platform/files/text-files.ts'
import { getWorkflowFilePath, workflowBackupFilePath, workflowIdFromPayload } from '../canvases/canvas-file.ts'
import { getProjectMemoryLayout } from '../layout.ts'
import { pathEntryExists } from '../managed-paths.ts'
import { MAX_MEMORY_ID_LENGTH, MEMORY_FILE_SUFFIX, safeMemoryId } from '../memory-files.ts'
import { workflowFileNames } from '../metadata-folder.ts'

// The title, file name and id under which an archived canvas collides with nothing in its project.

/** The first free one of `preferred`, then of the names numbered from 2. */
function firstFree(preferred: string[], numbered: (count: number) => string, isTaken: (name: string) => boolean) {
  let name = preferred.find((candidate) => !isTaken(candidate))
  // Skipped when a preferred name was free. Otherwise it ends at the first gap: with 2 and 3
  // taken, the result is number 4.
  for (let count = 2; name === undefined; count += 1) if (!isTaken(numbered(count))) name = numbered(count)
  return name
}

function among(names: readonly unknown[]): (name: string) => boolean {
  // Compares without regard to case, so `Plan` and `plan` collide, also on file systems that would
  // keep them apart.
  const taken = new Set(names.map((name) => trimmedText(name).toLowerCase()))
  return (name) => taken.has(name.toLowerCase())
}

export function restoredTitle(presentTitles: readonly unknown[], archivedTitle: unknown): string {
  const base = trimmedText(archivedTitle) || UNTITLED_CANVAS
  // With `Plan` and `Plan（恢复）` both present, the result is `Plan（恢复 2）`.
  return firstFree([base, `${base}（恢复）`], (count) => `${base}（恢复 ${count}）`, among(presentTitles))
}

export function restoredFileName(root: string, archivedName: string): string {
  const name = basename(archivedName)
  // The suffix is taken off so that the number can go before it and the result still ends as a
  // canvas file.
  const stem = name.endsWith(WORKFLOW_FILE_SUFFIX) ? name.slice(0, -WORKFLOW_FILE_SUFFIX.length) : safeMemoryId(name)
  // A leftover backup also blocks the name; otherwise the restored canvas would share it with a
  // different canvas.
  const isTaken = (fileName: string) =>
    pathEntryExists(getWorkflowFilePath(root, fileName)) ||
    pathEntryExists(workflowBackupFilePath(getProjectMemoryLayout(root), fileName, '工作流备份'))
  return firstFree(
    [stem + WORKFLOW_FILE_SUFFIX],
    (count) => `${stem}-restored-${count}${WORKFLOW_FILE_SUFFIX}`,
    isTaken,
  )
}

export function restoredMemoryId(root: string, archivedId: unknown, fileName: string): string {
  const { workflowsPath } = getProjectMemoryLayout(root)
  // Ids come from the canvases as well as from the memory files, since either may exist without
  // the other.
  const canvasIds = workflowFileNames(root).map((name) => workflowIdFromPayload(readJsonOrNull(join(root, name)), name))
  const memoryIds = (existsSync(workflowsPath) ? readdirSync(workflowsPath) : [])
    .filter((name) => name.endsWith(MEMORY_FILE_SUFFIX))
    .map((name) => basename(name, MEMORY_FILE_SUFFIX))
  const stem = safeMemoryId(basename(fileName, WORKFLOW_FILE_SUFFIX))
  // An ending that the length limit cut off would leave the id taken.
  const ending = (suffix: string) => stem.slice(0, MAX_MEMORY_ID_LENGTH - suffix.length) + suffix
  // The archived id is preferred because it keeps the canvas's identity. `-restored` has 9
  // characters, so the stem is cut to the limit less 9, and for `-restored-2` to the limit less
  // 11.
  const preferred = [safeMemoryId(archivedId, stem), stem, ending('-restored')]
  return firstFree(preferred, (count) => ending(`-restored-${count}`), among([...canvasIds, ...memoryIds]))
}
