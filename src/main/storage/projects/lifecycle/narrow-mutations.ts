import type { CanvasMutation } from '#shared/bridge/projects.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, asText, trimmedText } from '#shared/kit/values.ts'
import { isSingleName, samePath } from '#main/platform/files/paths.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import { getWorkflowFilePath, strictReadWorkflowFile } from '../canvases/canvas-file.ts'
import { saveProjectWorkflowPayload } from '../canvases/canvas-save.ts'
import { runLockedProjectFileOperation } from '#main/platform/files/file-gate.ts'
import { assertLifecycleManagedLayout, pathEntryExists } from '../managed-paths.ts'
import type { SafePathGuard } from '../roots/safe-path-guard.ts'
import { type CanvasStorageNeeds, type WithoutHiddenPage, writeAtOnce } from '../storage-needs.ts'
import type { PayloadMutation } from './payload-mutations.ts'

export interface NarrowMutationNeeds {
  readonly guard: Pick<SafePathGuard, 'assertVerifiedProjectRoot'>
  readonly storage: Pick<
    CanvasStorageNeeds,
    'storageKindForRoot' | 'currentContextForSender' | 'refreshAfterSave' | 'duringOwnWrite'
  >
  readonly withoutHiddenPage?: WithoutHiddenPage
  readonly isPerformanceMode: boolean
}

const refused = (status: CanvasMutation['status']): CanvasMutation => ({ ok: false, status })

/** Without this, the next save of the page that shows the canvas would be refused as stale. */
function refreshShownCanvas({ storage }: NarrowMutationNeeds, event: PageEvent, root: string, fileName: string): void {
  const context = storage.currentContextForSender(event.sender, { touch: false })
  if (context?.storageKind === 'project' && samePath(context.rootPath, root) && context.workflowFileName === fileName) {
    storage.refreshAfterSave(event, root)
  }
}

/** Applies one change to the canvas file as it is on disk, so an older copy can never replace a newer one. */
export async function commitNarrowMutation(
  needs: NarrowMutationNeeds,
  event: PageEvent,
  mutate: PayloadMutation,
  sent: unknown,
): Promise<CanvasMutation> {
  const { isPerformanceMode, withoutHiddenPage = writeAtOnce } = needs
  if (isPerformanceMode) return refused('unavailable')
  const request = asRecord(sent)
  const fileName = asText(request.workflowFileName)
  const root = orNull(() => {
    const verified = needs.guard.assertVerifiedProjectRoot(request.folderPath)
    return needs.storage.storageKindForRoot(verified, { verifiedProjectRoot: true }) === 'project' ? verified : null
  })
  if (!root || !isSingleName(fileName)) return refused('identity-conflict')

  const commit = (): CanvasMutation => {
    assertLifecycleManagedLayout(root)
    const filePath = getWorkflowFilePath(root, fileName)
    if (!pathEntryExists(filePath)) return refused('target-missing')
    saveProjectWorkflowPayload(root, fileName, mutate(strictReadWorkflowFile(filePath).payload, request))
    const { id, updatedAt } = strictReadWorkflowFile(filePath).payload.workflow
    if (trimmedText(id) !== trimmedText(request.workflowId)) return refused('identity-conflict')
    refreshShownCanvas(needs, event, root, fileName)
    return { ok: true, status: 'committed', updatedAt: Number(updatedAt) || Date.now() }
  }
  const whenBusy = () => refused('busy')
  const write = () => needs.storage.duringOwnWrite(root, () => runLockedProjectFileOperation(root, commit, whenBusy))
  const place = { storageKind: 'project', canvasId: trimmedText(request.workflowId), rootPath: root } as const
  return withoutHiddenPage(place, write, whenBusy)
}
