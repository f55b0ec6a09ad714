/*
 * Answers two kinds of page request, for the list of a project's canvases and for one canvas, and
 * does the reading under the project's file gate. A load either reads the file strictly and stops
 * there, or also prepares a storage activation, whose fields are returned beside the payload. In
 * that second case the pending results and the navigation hook come first, outside the gate;
 * inside it follow the project record, the read of the canvas and the activation. A listing turns
 * its failures into an answer with `ok: false`, while a load throws them.
 */
import { existsSync } from 'node:fs'
import type { CanvasList, LoadedCanvas } from '#shared/bridge/projects.ts'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import { runLockedProjectFileOperation } from '#main/platform/files/file-gate.ts'
import { hasArchivedCanvases } from '../lifecycle/archive-migration.ts'
import { getProjectMemoryLayout } from '../layout.ts'
import { assertLifecycleManagedLayout, pathEntryExists } from '../managed-paths.ts'
import { updateProjectFile } from '../metadata-folder.ts'
import { projectRelocatedPayload } from '../roots/relocated-payload.ts'
import type { SafePathGuard } from '../roots/safe-path-guard.ts'
import { PROJECT_BUSY } from '../sentences.ts'
import type { CanvasStorageNeeds } from '../storage-needs.ts'
import { assertWorkflowFileName, getWorkflowFilePath, strictReadWorkflowFile } from './canvas-file.ts'
import { CANVAS_NOT_LISTABLE, listProjectWorkflowSummaries } from './canvas-list.ts'
import { saveProjectWorkflowPayload } from './canvas-save.ts'
import type { CanvasWorker } from './canvas-worker.ts'
import { withOwnName } from './foreign-copies.ts'
import { findCanvas } from './found-canvas.ts'

/** Background work on a canvas that a page is about to show. */
export interface NavigationHandle {
  /**
   * Called inside the gate once the activation exists, before the load answers.
   */
  readonly prepared: (storageActivationId: string) => void
  /**
   * Called when the load ends without a canvas, whether it threw or found no file.
   */
  readonly cancel: () => void
}

export interface PageReadNeeds {
  readonly guard: Pick<SafePathGuard, 'assertSafeFolder' | 'assertVerifiedProjectRoot' | 'projectRootAliases'>
  readonly storage: Pick<CanvasStorageNeeds, 'prepareProjectActivation' | 'prepareFoundActivation' | 'duringOwnWrite'>
  readonly worker: Pick<CanvasWorker, 'jobsFor' | 'knownSummaries'>
  /**
   * Awaited before the load asks for the gate; a rejection ends the load.
   */
  readonly reconcilePendingResults?: (root: string) => Promise<unknown>
  /**
   * Asked only when the file exists. Without a handle the load goes on just the same.
   */
  readonly beforeProjectLoad?: (
    event: PageEvent,
    root: string,
    fileName: string,
  ) => Promise<NavigationHandle | undefined>
}

const noList = (error: string): CanvasList => ({ ok: false, error, workflows: [] })

export async function listProjectCanvases({ guard, worker }: PageReadNeeds, folderPath: unknown): Promise<CanvasList> {
  async function list(root: string): Promise<CanvasList> {
    // Looked up with the gate held, since the folder may vanish during the wait for it.
    if (!existsSync(root)) return noList('项目目录不存在，请重新选择项目文件夹。')
    assertLifecycleManagedLayout(root)
    return {
      ok: true,
      workflows: await listProjectWorkflowSummaries(root, worker),
      hasArchivedCanvases: hasArchivedCanvases(root),
    }
  }
  try {
    const root = guard.assertSafeFolder(folderPath, 'folderPath')
    const whenBusy = () => noList(PROJECT_BUSY)
    return await runLockedProjectFileOperation(root, () => list(root), whenBusy, { wait: true })
  } catch (error) {
    // Only an error with this code brings its own message to the page. Any other, a refused folder
    // path included, becomes one general sentence.
    const isNamed = errorCode(error) === CANVAS_NOT_LISTABLE
    return noList(isNamed ? errorMessage(error) : '无法读取项目画布列表，请检查项目文件后重试。')
  }
}

function readInsideGate(
  root: string,
  filePath: string,
  read: () => LoadedCanvas | Promise<LoadedCanvas>,
): Promise<LoadedCanvas | null> {
  // Both checks run once the gate is held, because the layout and the file may change during the
  // wait. A missing file gives null and is no error.
  function readIfPresent(): ReturnType<typeof read> | null {
    assertLifecycleManagedLayout(root)
    return pathEntryExists(filePath) ? read() : null
  }
  // Throws, because null already means that there is no such file.
  function whenBusy(): never {
    throw new Error(PROJECT_BUSY)
  }
  return runLockedProjectFileOperation(root, readIfPresent, whenBusy, { wait: true })
}

/** Canvas files alone make a folder a project, as after a copy without hidden folders; a grant needs its record. */
function ensureProjectRecord({ guard }: PageReadNeeds, root: string): void {
  // An existing record is left as it is, so repeated loads don't write it again.
  if (pathEntryExists(getProjectMemoryLayout(root).projectFilePath)) return
  updateProjectFile(guard.assertVerifiedProjectRoot(root))
}

/** A page can save a canvas only under the name and the id that the canvas itself holds. */
async function prepareOwnName({ storage, worker }: PageReadNeeds, event: PageEvent, root: string, fileName: string) {
  const found = storage.prepareProjectActivation(event, root, fileName)
  if (found.payload.workflow.fileName === fileName) return found
  // A list that can't be read becomes null, and `withOwnName` then gives a new id and a copy's
  // title instead of keeping an id that another canvas may hold.
  const listed = await listProjectWorkflowSummaries(root, worker).catch(() => null)
  const own = withOwnName(found.payload, fileName, listed)
  await storage.duringOwnWrite(root, () => saveProjectWorkflowPayload(root, fileName, own))
  // The first activation was made from the file before it was rewritten, so the page gets a second
  // one that matches the saved name and id.
  return storage.prepareProjectActivation(event, root, fileName)
}

async function prepareCanvas(needs: PageReadNeeds, event: PageEvent, root: string, fileName: string) {
  const { guard, storage, worker } = needs
  guard.assertVerifiedProjectRoot(root)
  const earlierRoots = guard.projectRootAliases(root)
  const found = await findCanvas(worker, getWorkflowFilePath(root, fileName), { root, earlierRoots })
  const prepared =
    found.header.fileName === fileName
      ? storage.prepareFoundActivation(event, root, fileName, found)
      : await prepareOwnName(needs, event, root, fileName)
  const { payload } = prepared
  // The same object means the payload that `findCanvas` read with the earlier roots at hand. One
  // that storage read for itself, as after a change of name, must still have its references led to
  // the present root.
  if (payload === found.payload) return prepared
  return { ...prepared, payload: projectRelocatedPayload(payload, root, earlierRoots) }
}

export async function loadProjectCanvas(
  needs: PageReadNeeds,
  event: PageEvent,
  [folderPath, name, options]: readonly unknown[],
): Promise<LoadedCanvas | null> {
  const root = needs.guard.assertSafeFolder(folderPath, 'folderPath')
  const fileName = assertWorkflowFileName(name)
  const filePath = getWorkflowFilePath(root, fileName)
  // Only a literal `true` asks for an activation; a value such as 1 gets the plain read.
  if (asRecord(options).prepareActivation !== true) {
    return readInsideGate(root, filePath, () => strictReadWorkflowFile(filePath).payload)
  }

  await needs.reconcilePendingResults?.(root)
  const navigation = pathEntryExists(filePath) ? await needs.beforeProjectLoad?.(event, root, fileName) : undefined
  let loaded: LoadedCanvas | null = null
  try {
    loaded = await readInsideGate(root, filePath, async () => {
      ensureProjectRecord(needs, root)
      // The members of the payload and the activation's fields end up in one object. Where both
      // have a field of the same name, the activation's wins because it is spread last.
      const { payload, ...prepared } = await prepareCanvas(needs, event, root, fileName)
      navigation?.prepared(prepared.storageActivationId)
      return { ...payload, ...prepared }
    })
    return loaded
  } finally {
    // `loaded` is still null after a throw, and also when the file disappeared between the check
    // above and the gate.
    if (!loaded) navigation?.cancel()
  }
}
