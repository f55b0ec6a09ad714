/*
 * Applies one named change to a project's canvas file and saves the result. commitNarrowMutation
 * verifies the folder and file name, then runs the commit inside the folder's gate, as an own
 * write, through withoutHiddenPage. Within the commit a worker job produces the changed text, its
 * id is compared with the requested one, and only then do the save steps run. When the sending
 * page shows this very canvas, a publication goes along with the save so that its context is
 * refreshed. Expected refusals come back as a status, while errors thrown by the commit are not
 * caught here.
 */
import type { CanvasMutation } from '#shared/bridge/projects.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, asText, trimmedText } from '#shared/kit/values.ts'
import { isSingleName, samePath } from '#main/platform/files/paths.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import { getWorkflowFilePath } from '../canvases/canvas-file.ts'
import { projectWorkflowSaveSteps, type SavePublication } from '../canvases/canvas-save.ts'
import type { CanvasWorker } from '../canvases/canvas-worker.ts'
import type { PayloadMutationName } from '../canvases/payload-mutations.ts'
import { runWaiting } from '../canvases/steps.ts'
import { runLockedProjectFileOperation } from '#main/platform/files/file-gate.ts'
import { assertLifecycleManagedLayout, entryStatus } from '../managed-paths.ts'
import type { SafePathGuard } from '../roots/safe-path-guard.ts'
import { type CanvasStorageNeeds, type SnapshotLender, type WithoutHiddenPage, writeAtOnce } from '../storage-needs.ts'

/**
 * While isPerformanceMode is true, each change is refused as 'unavailable'. Without
 * withoutHiddenPage, writeAtOnce takes its place.
 */
export interface NarrowMutationNeeds {
  readonly guard: Pick<SafePathGuard, 'assertVerifiedProjectRoot'>
  readonly storage: Pick<
    CanvasStorageNeeds,
    'storageKindForRoot' | 'currentContextForSender' | 'refreshAfterSave' | 'duringOwnWrite'
  > &
    SnapshotLender
  readonly worker: Pick<CanvasWorker, 'jobsFor'>
  readonly withoutHiddenPage?: WithoutHiddenPage
  readonly isPerformanceMode: boolean
}

const refused = (status: CanvasMutation['status']): CanvasMutation => ({ ok: false, status })

/** Without this, the next save of the page that shows the canvas would be refused as stale. */
function publicationToShownCanvas(
  { storage, guard }: NarrowMutationNeeds,
  event: PageEvent,
  root: string,
  fileName: string,
): SavePublication | undefined {
  const context = storage.currentContextForSender(event.sender, { touch: false })
  // Storage kind, root and file name must all match: the same file name in another project is a
  // different canvas, and its page must not be refreshed.
  const isShown =
    context?.storageKind === 'project' && samePath(context.rootPath, root) && context.workflowFileName === fileName
  if (!isShown) return undefined
  return {
    verifyRoot: guard.assertVerifiedProjectRoot,
    snapshots: storage,
    publishSaved(saved) {
      storage.refreshAfterSave(event, root, saved)
      return true
    },
  }
}

/** Applies one change to the canvas file as it is on disk, so an older copy can never replace a newer one. */
export async function commitNarrowMutation(
  needs: NarrowMutationNeeds,
  event: PageEvent,
  change: PayloadMutationName,
  sent: unknown,
): Promise<CanvasMutation> {
  const { isPerformanceMode, withoutHiddenPage = writeAtOnce } = needs
  if (isPerformanceMode) return refused('unavailable')
  const request = asRecord(sent)
  const fileName = asText(request.workflowFileName)
  // A verified folder whose storage kind is not 'project' gives null, which leads to
  // 'identity-conflict' before the gate is entered.
  const root = orNull(() => {
    const verified = needs.guard.assertVerifiedProjectRoot(request.folderPath)
    return needs.storage.storageKindForRoot(verified, { verifiedProjectRoot: true }) === 'project' ? verified : null
  })
  if (!root || !isSingleName(fileName)) return refused('identity-conflict')

  const commit = async (): Promise<CanvasMutation> => {
    // Checked inside the gate, since the folder may have changed while this request waited for its
    // turn.
    assertLifecycleManagedLayout(root)
    const filePath = getWorkflowFilePath(root, fileName)
    const status = entryStatus(filePath)
    if (!status) return refused('target-missing')
    const runJob = needs.worker.jobsFor(Number(status.size))
    const text = await runJob('changeCanvas', filePath, change, request)
    const { id, updatedAt } = text.header
    // Another canvas may by now lie under the same file name. The comparison comes before the save
    // steps, so a mismatch is refused without saving the change.
    if (trimmedText(id) !== trimmedText(request.workflowId)) return refused('identity-conflict')
    const publication = publicationToShownCanvas(needs, event, root, fileName)
    await runWaiting(projectWorkflowSaveSteps(root, fileName, text, { runJob, publication }))
    // A missing, zero or non-numeric updatedAt falls back to the current time.
    return { ok: true, status: 'committed', updatedAt: Number(updatedAt) || Date.now() }
  }
  const whenBusy = () => refused('busy')
  // A result that arrives, or another canvas that is being saved, has the folder for a moment only.
  const write = () =>
    needs.storage.duringOwnWrite(root, () => runLockedProjectFileOperation(root, commit, whenBusy, { wait: true }))
  // Describes the canvas by the id the page sent, trimmed the same way as in the comparison inside
  // the commit.
  const place = { storageKind: 'project', canvasId: trimmedText(request.workflowId), rootPath: root } as const
  return withoutHiddenPage(place, write, whenBusy)
}
