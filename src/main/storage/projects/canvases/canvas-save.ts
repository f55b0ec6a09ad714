/*
 * Saves a canvas as a sequence of steps that can run at once or be spread over turns of the event
 * loop: prepare the root, secure the backup, replace the canvas file, register a project canvas
 * and read the result back. The storage jobs go through an access object that calls them directly
 * or hands them to a runner, so both ways keep one order. With a publication, the read-back
 * evidence is compared with a storage snapshot before the page's grant is updated. A failure
 * throws, so `true` comes only after the read-back.
 */
import { join } from 'node:path'
import { asText, isOneOf } from '#shared/kit/values.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { sameIdentity } from '#main/platform/files/owned-paths.ts'
import { isSingleName, samePath } from '#main/platform/files/paths.ts'
import { getProjectMemoryLayout } from '../layout.ts'
import type { SavedCanvas, SnapshotLender } from '../storage-needs.ts'
import { CANVAS_JOBS, type CanvasEvidence, type CanvasText, serializeCanvas, type StorageKind } from './canvas-jobs.ts'
import type { RunJob } from './canvas-worker.ts'
import { type Later, outcomeOf, runAtOnce, type Steps } from './steps.ts'
import { blockingAccess, type CanvasAccess, canvasPaths, verifiedBackupSteps, workerAccess } from './verified-write.ts'

export const SAVE_IDENTITY_MISMATCH = '项目保存读回身份不匹配。'

/** How a finished save reaches the storage grant of the page that shows the canvas. */
export interface SavePublication {
  readonly verifyRoot: (root: string) => string
  readonly snapshots: SnapshotLender
  /** Answers exactly true once the grant names the saved file. */
  readonly publishSaved: (saved: SavedCanvas) => unknown
}

export interface SaveOptions {
  readonly storageKind?: StorageKind
  readonly publication?: SavePublication
  /** Takes the heavy work off this thread; the steps then have to be run responsively. */
  readonly runJob?: RunJob
}

interface SaveAccess extends CanvasAccess {
  readonly prepareRoot: (...args: Parameters<typeof CANVAS_JOBS.prepareRoot>) => Later<void>
  readonly registerCanvas: (...args: Parameters<typeof CANVAS_JOBS.registerCanvas>) => Later<void>
}

/**
 * `Later` lets a member answer a plain value or a promise; the steps pass either through
 * `outcomeOf` and need not know which access they have.
 */
function saveAccess(run: RunJob | undefined): SaveAccess {
  if (!run) return { ...blockingAccess(), ...CANVAS_JOBS }
  return {
    ...workerAccess(run),
    prepareRoot: (...args) => run('prepareRoot', ...args),
    registerCanvas: (...args) => run('registerCanvas', ...args),
  }
}

export function publishProjectSave(
  root: string,
  workflowFileName: string,
  readBack: CanvasEvidence & { readonly filePath: string },
  { verifyRoot, snapshots, publishSaved }: SavePublication,
): void {
  if (!readBack.identity || !isSingleName(workflowFileName)) throw new Error('项目保存读回凭据无效。')
  const rootPath = verifyRoot(root)
  const { fileName, id } = readBack.payload.workflow
  // Both comparisons are needed: the verified root must still be the one saved to, and the file
  // read back must be the one named in it.
  const isInPlace = samePath(rootPath, root) && samePath(readBack.filePath, join(root, workflowFileName))
  if (!isInPlace || fileName !== workflowFileName || !asText(id)) throw new Error(SAVE_IDENTITY_MISMATCH)

  const saved = Object.freeze({ rootPath, workflowFileName, canvasId: id, primaryDigest: readBack.digest })
  const snapshot = snapshots.storageSnapshot({
    ...saved,
    storageKind: 'project',
    locatorKey: snapshots.locatorKey({ storageKind: 'project', rootPath, workflowFileName }),
    markerPath: getProjectMemoryLayout(rootPath).projectFilePath,
    primaryPath: readBack.filePath,
  })
  // The snapshot looks at the file on its own, so a file swapped in after the read-back is refused
  // here before the grant can name it.
  if (!sameIdentity(snapshot.primaryIdentity, readBack.identity)) throw new Error('项目主文件在保存读回后发生变化。')
  if (snapshots.withSavedCanvasPublication(saved, snapshot, publishSaved) !== true) {
    throw new Error('画布保存身份更新未完成。')
  }
}

/** The whole save of a canvas, with three pauses. The caller holds the file gate of the root throughout. */
export function* projectWorkflowSaveSteps(
  root: string,
  fileName: string,
  text: CanvasText,
  { storageKind = 'project', publication, runJob }: SaveOptions = {},
): Steps<true> {
  if (!isOneOf(storageKind, ['project', 'personal'])) throw new Error('画布存储归属无效。')
  const access = saveAccess(runJob)
  yield* outcomeOf(access.prepareRoot(root, storageKind))
  yield
  const paths = canvasPaths(root, fileName)
  // The write below has to use the content answered here and not `text.content`: a job in the
  // thread gives its bytes away and leaves the sender's view empty.
  const content = yield* verifiedBackupSteps(paths, text, access)
  yield
  yield* outcomeOf(access.write(paths.filePath, content, 'staged-workflow-primary'))
  // Personal canvases have no project record to refresh, so this step is left out for them.
  if (storageKind === 'project') yield* outcomeOf(access.registerCanvas(root, text.header, fileName))
  const readBack = yield* outcomeOf(access.verify(paths.filePath, text.digest))
  if (publication) publishProjectSave(root, fileName, { ...readBack, ...paths }, publication)
  return true
}

/** The same save for blocking callers. */
export function saveProjectWorkflowPayload(
  root: string,
  fileName: string,
  payload: WorkflowPayload,
  options?: Omit<SaveOptions, 'runJob'>,
): true {
  // Serialising comes first, so a payload of the wrong shape throws before a folder is touched.
  // `runJob` is kept out of the options because its promises cannot be finished in a blocking run.
  return runAtOnce(projectWorkflowSaveSteps(root, fileName, serializeCanvas(payload), options))
}
