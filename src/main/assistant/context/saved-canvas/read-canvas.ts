import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { orNull, refuseBare } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord } from '#shared/kit/values.ts'
import { sameIdentity } from '#main/platform/files/owned-paths.ts'
import { snapshotsMatch } from '#main/storage/grants/identity/snapshot.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { CanvasStorageSnapshot, SenderEvent } from '#main/storage/grants/types.ts'
import type { AssistantOwnedContext } from '#main/storage/grants/work/assistant-scope.ts'
import { openStrictWorkflowFile } from '#main/storage/projects/canvases/canvas-file.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'

export const MAX_CANVAS_BYTES = 8_388_608

export type CanvasFileStorage = Pick<
  CanvasStorageRuntime,
  'resolveCurrentAssistantOwnedContext' | 'resolveStorageIdentity' | 'storageSnapshot'
>

export interface SavedCanvas {
  readonly payload: WorkflowPayload
  readonly raw: string
  readonly fileDigest: string
  readonly context: AssistantOwnedContext
  readonly snapshot: CanvasStorageSnapshot
}

const fail = refuseBare('ASSISTANT_SAVED_CANVAS_UNAVAILABLE')

export const canvasOf = ({ payload }: SavedCanvas): CanvasDraft => asRecord(payload.draft).v2Canvas as CanvasDraft

/**
 * What `read` finds in the file of the canvas that a page shows now. Null when it throws, when the page shows another
 * canvas, and when the file is too large or changes meanwhile: whoever asks can only take that as not proven.
 */
export function readSavedCanvas<Result>(
  storage: CanvasFileStorage,
  page: SenderEvent,
  scope: RunScope,
  read: (canvas: SavedCanvas) => Result,
): Result | null {
  function locate() {
    const context = storage.resolveCurrentAssistantOwnedContext(page, canvasScopeOf(scope))
    return { context, snapshot: storage.storageSnapshot(storage.resolveStorageIdentity(context)) }
  }

  return orNull(() => {
    const { context, snapshot } = locate()
    if (Number(snapshot.primaryIdentity.size) > MAX_CANVAS_BYTES) return fail()
    const file = openStrictWorkflowFile(snapshot.primaryPath, snapshot.primaryDigest)
    try {
      const { digest: fileDigest, payload, raw } = file
      const { fileName, id } = payload.workflow
      const isOwn = context.storageKind === 'personal' ? fileName === context.workflowFileName : id === context.canvasId
      if (!isOwn || !sameIdentity(file.identity, snapshot.primaryIdentity)) return fail()
      const result = read({ payload, raw, fileDigest, context, snapshot })
      file.verify()
      const now = locate()
      if (canonicalJson(now.context) !== canonicalJson(context) || !snapshotsMatch(now.snapshot, snapshot))
        return fail()
      file.verify()
      return result
    } finally {
      file.close()
    }
  })
}
