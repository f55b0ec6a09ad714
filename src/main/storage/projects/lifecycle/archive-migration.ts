/*
 * Moves archived canvases and their memory files back into the project under names that are free
 * there. For each canvas planRestoration reads the sources and works out the new texts, carryOut
 * writes the copies and then deletes the sources, and a shared trail records each finished step so
 * that rollBackMigration can undo exactly those. The results are gathered into one answer, and
 * archive folders left empty are removed. restoreArchivedCanvases is the entry that runs this
 * within a project's scope; the synchronous function expects the gate to be held already.
 */
import { readdirSync, readFileSync, rmdirSync, unlinkSync } from 'node:fs'
import { join } from 'node:path'
import type { ArchiveMigration } from '#shared/bridge/projects.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { WorkflowSummary } from '#shared/bridge/workflow-payload.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import { readJsonOrNull, writeTextExclusive } from '#main/platform/files/text-files.ts'
import {
  assertWorkflowShape,
  getWorkflowFilePath,
  readJsonObjectOrThrow,
  workflowIdFromPayload,
} from '../canvases/canvas-file.ts'
import { METADATA_FOLDER } from '../layout.ts'
import {
  assertLifecycleManagedLayout,
  assertManagedProjectPath,
  entryStatus,
  pathEntryExists,
} from '../managed-paths.ts'
import { createWorkflowMemoryDefaults, getWorkflowMemoryFilePath, MEMORY_FILE_SUFFIX } from '../memory-files.ts'
import { ensureProjectMemory, updateProjectFile, workflowFileNames } from '../metadata-folder.ts'
import { PROJECT_BUSY, sentenceOf } from '../sentences.ts'
import { restoredFileName, restoredMemoryId, restoredTitle } from './archive-names.ts'
import { type MigrationTrail, type RecordedFile, rollBackMigration, stillMatches } from './archive-rollback.ts'
import { type ProjectScopeNeeds, runInProjectScope } from './project-scope.ts'

// Earlier versions removed a canvas by moving it into an archive in the metadata folder. This brings such canvases
// back, each by itself: one that fails is rolled back and does not keep the others in the archive.

interface Restoration {
  readonly summary: WorkflowSummary
  /**
   * Holds the exact text read while planning, against which the file is compared before it is
   * deleted and from which a rollback rewrites it.
   */
  readonly sources: readonly RecordedFile[]
  /**
   * The canvas comes first, then its memory file, which is also the order of writing.
   */
  readonly targets: readonly RecordedFile[]
}

function archiveOf(root: string) {
  const top = join(root, METADATA_FOLDER, 'archive')
  return { top, canvases: join(top, 'workflows'), memories: join(top, 'workflow-memory') }
}

export const hasArchivedCanvases = (root: string): boolean => pathEntryExists(archiveOf(root).canvases)

/**
 * `fields` is spread last and so overrides the defaults, such as `remaining`.
 */
function refusal(error: string, fields: Partial<ArchiveMigration>): ArchiveMigration {
  return { ok: false, failures: [{ error, fileName: '' }], remaining: 0, restored: [], ...fields }
}

/**
 * Keeps the raw text beside the parsed value: formatting the value again could give other bytes,
 * and then neither the comparison nor a rollback would be exact.
 */
function readSource(root: string, path: string, label: string) {
  const value = readJsonObjectOrThrow(assertManagedProjectPath(root, path, label), label)
  return { path, label, value, text: readFileSync(path, 'utf8') }
}

function presentTitles(root: string): unknown[] {
  return workflowFileNames(root).map((name) => asRecord(asRecord(readJsonOrNull(join(root, name))).workflow).title)
}

/**
 * The names chosen here are free only at this moment; carryOut writes exclusively and fails if one
 * is taken in between.
 */
function planRestoration(root: string, archivedName: string): Restoration {
  const archive = archiveOf(root)
  const canvas = readSource(root, join(archive.canvases, archivedName), '归档画布')
  const archived = assertWorkflowShape(canvas.value)
  // Looks the memory up under the archived id, since the id chosen below may be a different one.
  const memoryPath = join(archive.memories, workflowIdFromPayload(archived, archivedName) + MEMORY_FILE_SUFFIX)
  const memory = pathEntryExists(memoryPath) ? readSource(root, memoryPath, '归档画布记忆') : undefined

  const layout = ensureProjectMemory(root)
  // Comes before the id, which falls back on the stem of this file name.
  const fileName = restoredFileName(root, archivedName)
  const id = restoredMemoryId(root, archived.workflow.id, fileName)
  const title = restoredTitle(presentTitles(root), archived.workflow.title)
  const summary = { id, title, fileName, updatedAt: Date.now() }
  // The summary is spread last so that its id, title, file name and time replace the archived
  // ones.
  const workflow = { ...archived.workflow, ...summary }
  // The archived draft may name a different root, so the present one is written over it.
  const canvasText = prettyJson({ ...archived, workflow, draft: { ...archived.draft, projectRoot: root } })
  const ownMemory = memory?.value ?? createWorkflowMemoryDefaults(id, title)
  const memoryText = prettyJson({ ...ownMemory, workflowId: id, workflowTitle: title })
  return {
    summary,
    sources: memory ? [canvas, memory] : [canvas],
    targets: [
      { path: getWorkflowFilePath(root, fileName), text: canvasText, label: '恢复画布' },
      { path: getWorkflowMemoryFilePath(layout, summary), text: memoryText, label: '恢复画布记忆' },
    ],
  }
}

/** The copies are on disk before any archive file goes. */
function carryOut(root: string, { sources, targets }: Restoration, trail: MigrationTrail): void {
  for (const target of targets) {
    writeTextExclusive(assertManagedProjectPath(root, target.path, target.label), target.text)
    // Recorded only after the write succeeded. If the path was already taken, the write throws and
    // the rollback never regards that other file as its own.
    trail.writtenTargets.push(target)
  }
  for (const source of sources) {
    // The copy was made from the text read earlier, so deleting a source that has changed since
    // would lose the newer content.
    if (!stillMatches(source)) throw new Error(`${source.label}在恢复期间发生变化。`)
    unlinkSync(assertManagedProjectPath(root, source.path, source.label))
    trail.removedSources.push(source)
  }
  // Part of the restoration: if this throws, the copies and deletions above are rolled back too.
  updateProjectFile(root)
}

function restoreCanvas(root: string, fileName: string): WorkflowSummary | ArchiveMigration['failures'][number] {
  // Declared outside the try so that the catch sees how far the work got.
  const trail: MigrationTrail = { removedSources: [], writtenTargets: [] }
  try {
    const restoration = planRestoration(root, fileName)
    carryOut(root, restoration, trail)
    return restoration.summary
  } catch (error) {
    const problems = rollBackMigration(root, trail)
    // The project file may already have been updated for copies that are now gone. A failure here
    // is ignored so that the first error is the one reported.
    if (trail.writtenTargets.length > 0) ignoringFailure(() => updateProjectFile(root))
    return { fileName, error: [sentenceOf(error, '旧归档画布未能恢复。'), ...problems].join('；') }
  }
}

function removeIfEmpty(folder: string): void {
  // A folder that still holds anything stays, which keeps canvases that failed and files this code
  // does not know.
  if (entryStatus(folder)?.isDirectory() && readdirSync(folder).length === 0) rmdirSync(folder)
}

/** For a caller that holds the file gate. Every failure is answered, never thrown. */
export function migrateLegacyArchivedProjectWorkflows(root: string): ArchiveMigration {
  const archive = archiveOf(root)
  let archivedNames: string[]
  try {
    assertLifecycleManagedLayout(root)
    archivedNames = workflowFileNames(archive.canvases)
  } catch (error) {
    // The archive could not be listed, so 1 is not a count; it only keeps the answer from saying
    // that nothing is left.
    return refusal(sentenceOf(error, '旧归档路径无法安全确认。'), { remaining: 1 })
  }
  // Runs one after the other, so each canvas sees the names its predecessors took: two archived
  // canvases titled `Plan` end up with different titles.
  const outcomes = archivedNames.map((name) => restoreCanvas(root, name))
  // The inner folders go first, because the top one can be removed only once they are gone.
  for (const folder of [archive.memories, archive.canvases, archive.top]) ignoringFailure(() => removeIfEmpty(folder))
  // Failures carry `error` and summaries carry `id`, never both, so the key alone sorts them.
  const failures = outcomes.filter((outcome) => 'error' in outcome)
  const restored = outcomes.filter((outcome) => 'id' in outcome)
  // Counted on disk and not taken from the failures, since a rollback may itself have been unable
  // to put a source back.
  const remaining = archivedNames.filter((name) => pathEntryExists(join(archive.canvases, name))).length
  return { ok: failures.length === 0, failures, remaining, restored }
}

export function restoreArchivedCanvases(needs: ProjectScopeNeeds, folderPath: unknown): Promise<ArchiveMigration> {
  return runInProjectScope<ArchiveMigration>(needs, folderPath, {
    wait: true,
    // `inspected` means only that the migration ran; `ok` may still be false.
    run: (root) => ({ status: 'inspected', ...migrateLegacyArchivedProjectWorkflows(root) }),
    whenBusy: () => refusal(PROJECT_BUSY, { status: 'busy' }),
    whenOutOfScope: (error) => refusal(error, { status: 'not-project-scope' }),
  })
}
