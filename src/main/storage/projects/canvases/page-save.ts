/*
 * Saves a canvas that a page sends as pieces of JSON text. The root, the storage kind and the
 * grant are checked first; then, within `observeSave` and the project's file gate, a worker
 * encodes the text, its header is compared with the grant's context, and the save steps run with
 * waits between them. The context is asked for again after the encoding and after each wait, as it
 * may have changed in the meantime.
 */
import type { HostPage } from '#desktop/host.ts'
import { asList, asRecord, asText, trimmedText } from '#shared/kit/values.ts'
import { LONG_GATE_WAIT_MS, runLockedProjectFileOperation } from '#main/platform/files/file-gate.ts'
import { assertLifecycleManagedLayout, entryStatus } from '../managed-paths.ts'
import type { SafePathGuard } from '../roots/safe-path-guard.ts'
import { explainSaveFailure } from '../sentences.ts'
import type { CanvasStorageNeeds, SavedCanvas, SnapshotLender } from '../storage-needs.ts'
import { getWorkflowFilePath } from './canvas-file.ts'
import { projectWorkflowSaveSteps, SAVE_IDENTITY_MISMATCH } from './canvas-save.ts'
import type { CanvasWorker } from './canvas-worker.ts'
import { runResponsively } from './steps.ts'

export interface PageSaveNeeds {
  readonly guard: Pick<SafePathGuard, 'assertVerifiedProjectRoot'>
  readonly storage: SnapshotLender &
    Pick<
      CanvasStorageNeeds,
      'storageKindForRoot' | 'assertProjectSaveContext' | 'observeSave' | 'noteSentVersion' | 'onProjectCanvasSaved'
    >
  readonly worker: CanvasWorker
  /**
   * When true, page saves answer false before the request is looked at.
   */
  readonly isPerformanceMode: boolean
}

interface PageSave {
  readonly sender: HostPage
  readonly root: string
  readonly fileName: string
  readonly grantId: string
  readonly json: readonly string[]
}

async function saveInsideGate(needs: PageSaveNeeds, { sender, root, fileName, grantId, json }: PageSave) {
  const { storage, worker, guard } = needs
  // Asks storage afresh on each call, because a context kept across an await could be out of date.
  const currentContext = (holdsGate = false) =>
    storage.assertProjectSaveContext(sender, root, fileName, grantId, { holdsGate })

  // The name and id compared below come from the encoded text, which is what will be written, and
  // not from separate fields of the request.
  const text = await worker.encodeCanvas(json)
  // Another canvas's content sent under this name must cost neither the file nor its backup.
  if (text.header.fileName !== fileName || trimmedText(text.header.id) !== currentContext().canvasId.trim()) {
    throw new Error(SAVE_IDENTITY_MISMATCH)
  }
  // Comes after the identity check, so a text that was refused is not noted as sent by this page.
  storage.noteSentVersion(sender, text.digest)
  // A missing file counts as 0. The larger size chooses the job runner: 2 MB of new text over a
  // file of 30 MB asks `jobsFor` for 30 MB.
  const incumbentSize = Number(entryStatus(getWorkflowFilePath(root, fileName))?.size ?? 0)
  const publishSaved = (saved: SavedCanvas) => storage.onProjectCanvasSaved(sender, saved, grantId)
  const steps = projectWorkflowSaveSteps(root, fileName, text, {
    runJob: worker.jobsFor(Math.max(text.content.length, incumbentSize)),
    publication: { verifyRoot: guard.assertVerifiedProjectRoot, snapshots: storage, publishSaved },
  })
  // The check also runs before the first step, since `runResponsively` begins with a pause. If it
  // throws, the next step is not taken.
  return runResponsively(steps, (afterPause) => {
    // Every pause comes before the canvas file is replaced: from then on it differs from the grant until publication.
    currentContext(afterPause)
    assertLifecycleManagedLayout(root)
  })
}

/** True when saved and published, false when refused or the project stayed busy; a failed check or write throws. */
export async function saveProjectCanvas(needs: PageSaveNeeds, sender: HostPage, request: unknown): Promise<boolean> {
  const { storage } = needs
  if (needs.isPerformanceMode) return false
  const { folderPath, workflowFileName, payloadPieces, rootGrantId } = asRecord(request)
  const root = needs.guard.assertVerifiedProjectRoot(folderPath)
  if (storage.storageKindForRoot(root, { verifiedProjectRoot: true }) !== 'project') return false
  const save = {
    sender,
    root,
    fileName: asText(workflowFileName),
    grantId: asText(rootGrantId),
    json: asList(payloadPieces).map((piece) => asText(piece)),
  }
  // Refuses a bad grant before any wait for the gate. `saveInsideGate` checks again, because the
  // wait can be long.
  storage.assertProjectSaveContext(sender, root, save.fileName, save.grantId)
  return storage.observeSave(sender, root, () =>
    runLockedProjectFileOperation<boolean>(
      root,
      () =>
        saveInsideGate(needs, save).catch((error: unknown) => {
          // Only failures inside the gate are explained; those of the checks above reach the
          // caller unchanged.
          throw explainSaveFailure(error)
        }),
      () => false,
      { wait: true, waitTimeoutMs: LONG_GATE_WAIT_MS },
    ),
  )
}
