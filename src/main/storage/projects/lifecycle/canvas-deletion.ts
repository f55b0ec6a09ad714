/*
 * Moves one canvas of a project to the recycle bin together with the data kept about it, and
 * reports which kinds of data were moved. The work has two phases: planDeletion checks the layout,
 * running work and the memory id, then settles an ordered list of targets; trashTargets moves them
 * one at a time. Once the canvas file itself is in the bin, finishDeletion has the worker list the
 * canvases again. Errors in either phase come back as a CanvasDeletion with status 'failed', not
 * as an exception. deleteProjectCanvas enters the project's gate first and then calls
 * deleteProjectWorkflow inside it.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { CanvasDeletion } from '#shared/bridge/projects.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { asRecord, compareTexts } from '#shared/kit/values.ts'
import { readJsonOrNull } from '#main/platform/files/text-files.ts'
import { assertWorkflowFileName, getWorkflowFilePath, workflowBackupFilePath } from '../canvases/canvas-file.ts'
import type { CanvasJobs } from '../canvases/canvas-jobs.ts'
import type { CanvasWorker, RunJob } from '../canvases/canvas-worker.ts'
import { getProjectMemoryLayout, METADATA_FOLDER } from '../layout.ts'
import {
  assertLifecycleManagedLayout,
  assertManagedProjectPath,
  entryStatus,
  pathEntryExists,
} from '../managed-paths.ts'
import { getWorkflowMemoryFilePath } from '../memory-files.ts'
import { workflowFileNames } from '../metadata-folder.ts'
import { PROJECT_BUSY, sentenceOf } from '../sentences.ts'
import { type ProjectScopeNeeds, runInProjectScope } from './project-scope.ts'

// Nothing is deleted outright, and the canvas file goes last: a failure part-way leaves the canvas itself in place.

const ALREADY_GONE = '画布已经不存在，未触碰其他项目文件。'

/** Each folder below `directory` is one record; `field` of its owner file names the canvas's memory id. */
export const DIAGNOSTICS_OWNERS = [
  { directory: 'runs', ownerFile: 'run.json', field: ['workflow', 'id'] },
  { directory: 'agent-chat', ownerFile: 'chat.json', field: ['contextPackage', 'workflowId'] },
  { directory: 'generation-traces', ownerFile: 'trace.json', field: ['workflowId'] },
  { directory: 'renderer', ownerFile: 'event.json', field: ['context', 'workflowId'] },
  { directory: 'canvas-snapshots', ownerFile: 'snapshot.json', field: ['workflowId'] },
]

/** Moves a file or folder to the recycle bin. */
export type TrashItem = (path: string) => Promise<void>

/** A task leaves its mark in the canvas file only now and then, so its owner is asked. */
export type IsAssistantAtWork = (rootPath: string, workflowFileName: string) => boolean

/** What others keep about a canvas in files of the project's metadata folder. */
export interface CanvasRecords {
  /**
   * The paths answered here join the deletion targets and pass the same managed-path check, so a
   * single path outside the project stops the deletion before anything is moved.
   */
  readonly find: (canvas: { readonly rootPath: string; readonly workflowId: string }) => readonly string[]
  /** The canvas is gone: nothing more is to be written about it. */
  readonly end: (canvas: { readonly rootPath: string; readonly workflowId: string }) => void
}

/**
 * Without canvasRecords no 'record' targets are collected, and without isAssistantAtWork the task
 * check passes.
 */
export interface DeletionNeeds {
  readonly worker: Pick<CanvasWorker, 'jobsFor'>
  readonly trashItem: TrashItem
  readonly canvasRecords?: CanvasRecords
  readonly isAssistantAtWork?: IsAssistantAtWork
}

/**
 * The kind is more than a label: the trashed flags of the result are derived from it, and it
 * appears in the error text when the path check fails.
 */
interface Target {
  readonly kind: 'diagnostic' | 'record' | 'memory' | 'backup' | 'workflow'
  readonly path: string
}

/**
 * The job runner is the one sized for the canvas file; it is kept because the file is gone by the
 * time the canvases are listed again.
 */
interface DeletionPlan {
  readonly run: RunJob
  readonly workflowId: string
  readonly targets: readonly Target[]
}

const failed = (error: string): CanvasDeletion => ({ ok: false, status: 'failed', error })
const notFound = (): CanvasDeletion => ({ ok: false, status: 'not-found', error: ALREADY_GONE })
const assertManagedTarget = (root: string, { kind, path }: Target) =>
  assertManagedProjectPath(root, path, `画布${kind}`)

/**
 * Finds the diagnostics records whose owner file names this canvas. Each path is checked before it
 * is read or listed, so a link inside the diagnostics tree raises an error instead of being
 * followed.
 */
function ownedDiagnostics(root: string, workflowId: string): string[] {
  const records = DIAGNOSTICS_OWNERS.flatMap(({ directory, ownerFile, field }) => {
    const folder = assertManagedProjectPath(root, join(root, METADATA_FOLDER, 'diagnostics', directory), '画布诊断目录')
    function isOwned(recordPath: string): boolean {
      const owner = readJsonOrNull(assertManagedProjectPath(root, join(recordPath, ownerFile), '画布诊断归属记录'))
      // Follows the field path one key at a time: ['workflow', 'id'] on { workflow: { id: 7 } }
      // gives 7, which the next line turns into '7' so that it can equal a text id. The comparison
      // is exact, case included.
      const id = field.reduce((value, key) => asRecord(value)[key], owner)
      return (typeof id === 'number' ? String(id) : id) === workflowId
    }
    // A folder that is absent, or a plain file in its place, counts as holding no records. A
    // directory entry that is a symbolic link does not report itself as a directory, so the filter
    // drops it.
    return (entryStatus(folder)?.isDirectory() ? readdirSync(folder, { withFileTypes: true }) : [])
      .filter((entry) => entry.isDirectory())
      .map(({ name }) => assertManagedProjectPath(root, join(folder, name), '画布诊断记录'))
      .filter(isOwned)
  })
  // Sorting keeps the order of trashing independent of the order in which readdirSync happens to
  // list the entries.
  return records.sort(compareTexts)
}

type IdentifiedCanvas = ReturnType<CanvasJobs['identifyCanvas']>

/**
 * The size comes as a bigint and is converted for the worker; an absent file counts as 0.
 */
const jobsOf = ({ jobsFor }: DeletionNeeds['worker'], filePath: string): RunJob =>
  jobsFor(Number(entryStatus(filePath)?.size ?? 0))

/** Side data is found by the memory id, so it must be this canvas's alone. */
async function assertOwnMemoryId(
  worker: DeletionNeeds['worker'],
  root: string,
  fileName: string,
  workflowId: string,
): Promise<void> {
  // Reads the other canvases one after another. If one of them cannot be identified, the error
  // ends the planning, because a clash could not be ruled out.
  for (const other of workflowFileNames(root).filter((name) => name !== fileName)) {
    const path = join(root, other)
    const { workflowId: otherId } = await jobsOf(worker, path)('identifyCanvas', path, '另一张画布')
    // Case is ignored because memory files are named after the id: on a file system that ignores
    // case, 'Shot-1' and 'shot-1' would lead to the same file.
    if (otherId.toLowerCase() === workflowId.toLowerCase()) {
      throw new Error('检测到画布标识冲突，为避免误删关联数据，未执行删除。')
    }
  }
}

function collectTargets(
  root: string,
  fileName: string,
  { id, workflowId }: IdentifiedCanvas,
  records?: CanvasRecords,
): readonly Target[] {
  const layout = getProjectMemoryLayout(root)
  assertLifecycleManagedLayout(root)
  // The memory and backup paths are listed whether or not the files exist; trashTargets skips the
  // absent ones. The array order is the order of trashing, so the workflow entry has to stay last.
  const targets: Target[] = [
    ...ownedDiagnostics(root, workflowId).map((path) => ({ kind: 'diagnostic' as const, path })),
    ...(records?.find({ rootPath: root, workflowId }) ?? []).map((path) => ({ kind: 'record' as const, path })),
    { kind: 'memory', path: getWorkflowMemoryFilePath(layout, { id }, fileName) },
    { kind: 'backup', path: workflowBackupFilePath(layout, fileName) },
    { kind: 'workflow', path: getWorkflowFilePath(root, fileName) },
  ]
  // Checks the whole list before the first move, so one bad path leaves everything where it was.
  for (const target of targets) assertManagedTarget(root, target)
  return targets
}

/** Null when there is no such canvas. */
async function planDeletion(
  root: string,
  requestedName: unknown,
  { worker, isAssistantAtWork, canvasRecords }: Omit<DeletionNeeds, 'trashItem'>,
): Promise<DeletionPlan | null> {
  const fileName = assertWorkflowFileName(requestedName)
  assertLifecycleManagedLayout(root)
  const filePath = assertManagedProjectPath(root, getWorkflowFilePath(root, fileName), '目标画布')
  if (!pathEntryExists(filePath)) return null
  // Called again after each wait below, since a task may start while the worker is busy. After the
  // last call the targets are collected without another wait.
  function assertNoTask(): void {
    if (!isAssistantAtWork?.(root, fileName)) return
    throw new Error('助手正在这张画布上执行任务，请等待任务结束或停止任务后再删除。')
  }
  const run = jobsOf(worker, filePath)
  const canvas = await run('identifyCanvas', filePath, '画布')
  if (canvas.hasActivity) throw new Error('这张画布仍有未完成的生成或助手任务，请等待任务完成后再删除。')
  assertNoTask()
  await assertOwnMemoryId(worker, root, fileName, canvas.workflowId)
  assertNoTask()
  await run('prepareRoot', root, 'project')
  assertNoTask()
  const { workflowId } = canvas
  return { run, workflowId, targets: collectTargets(root, fileName, canvas, canvasRecords) }
}

/**
 * The canvas is already in the bin here, so a failure still answers ok: true and only adds a
 * sentence. Answering false would also make deleteProjectWorkflow skip ending the canvas's
 * records.
 */
async function finishDeletion(root: string, run: RunJob): Promise<CanvasDeletion> {
  try {
    assertLifecycleManagedLayout(root)
    await run('listCanvases', root)
    return { ok: true, status: 'deleted' }
  } catch {
    return {
      ok: true,
      status: 'deleted',
      error: '画布已进入 Windows 回收站，但项目清单刷新失败；重新打开项目即可同步。',
    }
  }
}

/**
 * The list of moved kinds decides the outcome. If two diagnostics records are moved and the memory
 * file then fails, the result has trashedDiagnostics 2, the other flags false, and the sentence
 * about partly moved data. Moved 'record' targets have no counter, but they do make the result
 * count as partly moved.
 */
async function trashTargets(root: string, { run, workflowId, targets }: DeletionPlan, trashItem: TrashItem) {
  const moved: Target['kind'][] = []
  const withCounters = (outcome: CanvasDeletion): CanvasDeletion => ({
    ...outcome,
    workflowId,
    trashedBackup: moved.includes('backup'),
    trashedDiagnostics: moved.filter((kind) => kind === 'diagnostic').length,
    trashedMemory: moved.includes('memory'),
    trashedWorkflow: moved.includes('workflow'),
  })
  try {
    for (const target of targets) {
      // A target that is absent is skipped, not treated as a failure. If that happens to the
      // canvas file, the loop ends without 'workflow' in the list and the last lines of this
      // function decide the answer.
      if (!pathEntryExists(target.path)) continue
      // The path is checked again right before its move, because the moves before it were waits in
      // which a folder could have been replaced by a link.
      await trashItem(assertManagedTarget(root, target))
      moved.push(target.kind)
    }
  } catch (error) {
    const untouched = `Windows 回收站操作失败，画布未删除。 ${errorMessage(error)}`.trimEnd()
    const partly = '部分附属数据已进入 Windows 回收站，但主画布仍保留。请检查回收站后重试。'
    return withCounters(failed(moved.length > 0 ? partly : untouched))
  }
  if (moved.includes('workflow')) return withCounters(await finishDeletion(root, run))
  const changed = failed('画布在删除过程中发生外部变化，部分附属数据已进入 Windows 回收站；请检查回收站。')
  return withCounters(moved.length > 0 ? changed : notFound())
}

/** For a caller that holds the file gate. */
export async function deleteProjectWorkflow(
  root: string,
  fileName: unknown,
  needs: Omit<DeletionNeeds, 'trashItem'> & Partial<Pick<DeletionNeeds, 'trashItem'>>,
): Promise<CanvasDeletion> {
  const { trashItem, canvasRecords } = needs
  // Asked before any planning, so no worker job is started when nothing could be moved anyway.
  if (!trashItem) return failed('Windows 回收站当前不可用，画布未删除。')
  let plan: DeletionPlan | null
  try {
    plan = await planDeletion(root, fileName, needs)
  } catch (error) {
    return failed(sentenceOf(error, '无法安全确认画布归属，未执行删除。'))
  }
  if (!plan) return notFound()
  const outcome = await trashTargets(root, plan, trashItem)
  // This also runs when only the refreshed listing failed. After a partial failure the canvas
  // still exists, so its records must not be ended.
  if (outcome.ok) canvasRecords?.end({ rootPath: root, workflowId: plan.workflowId })
  return outcome
}

export function deleteProjectCanvas(
  needs: ProjectScopeNeeds & DeletionNeeds,
  folderPath: unknown,
  fileName: unknown,
): Promise<CanvasDeletion> {
  // An error thrown inside the scope is answered through whenOutOfScope, so deleteProjectWorkflow
  // has to turn its own failures into results or they would be reported as a wrong project.
  return runInProjectScope<CanvasDeletion>(needs, folderPath, {
    run: (root) => deleteProjectWorkflow(root, fileName, needs),
    whenBusy: () => failed(PROJECT_BUSY),
    whenOutOfScope: (error) => ({ ok: false, status: 'not-project-scope', error }),
  })
}
