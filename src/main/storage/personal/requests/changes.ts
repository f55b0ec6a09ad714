/*
 * Joins the storage, which knows what a page may touch, with the lifecycle, which writes the
 * canvases. A save is checked against the page's grant before it is queued, and carries callbacks
 * for checking again and for publishing the outcome. A rename is marked as the program's own write
 * and then reported to the storage. A run report is resolved to a context before the broker sees
 * it.
 */
import { join } from 'node:path'
import { errorMessage } from '#shared/kit/errors.ts'
import { asList, asRecord, asText } from '#shared/kit/values.ts'
import type { CanvasStorageRuntime } from '../../grants/runtime.ts'
import { type WithoutHiddenPage, writeAtOnce } from '../../projects/storage-needs.ts'
import { behindStoreCalls } from '#main/platform/files/file-gate.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import { busy, demand } from '../answers.ts'
import type { EvidenceContext, ReportAnswer, RunEvidenceBroker } from '../evidence/broker.ts'
import type { ManagedCanvasLifecycle } from '../lifecycle/lifecycle.ts'
import type { SaveAnswer } from '../lifecycle/save-admission.ts'

// The requests that go by the page's storage grant.

export interface ChangeNeeds {
  readonly lifecycle: ManagedCanvasLifecycle
  readonly storage: Pick<
    CanvasStorageRuntime,
    | 'assertCanvasSaveContext'
    | 'assertCanvasSavePermission'
    | 'duringOwnWrite'
    | 'noteSentVersion'
    | 'observeSave'
    | 'onManagedCanvasSaved'
    | 'onManagedCanvasSaveFailed'
    | 'resolveEvidenceContext'
  >
  readonly withoutHiddenPage?: WithoutHiddenPage
}

/** Fails, instead of answering, when the page does not hold this canvas. */
export async function savePersonalCanvas({ lifecycle, storage }: ChangeNeeds, event: PageEvent, sent: unknown) {
  const request = asRecord(sent)
  const canvasId = asText(request.canvasId)
  const pieces = asList(request.payloadPieces).map((piece) => asText(piece))
  // Throws before anything is queued. The root path is taken from this check and not from what the
  // page sent.
  const { rootPath } = storage.assertCanvasSaveContext(event, canvasId, request)
  // The exclamation mark tells the compiler that the callback fills this in. That holds only if
  // observeSave has run the callback to its end before it resolves.
  let answer!: SaveAnswer
  await storage.observeSave(event.sender, rootPath, async () => {
    answer = await lifecycle.saveCanvasQueued(canvasId, pieces, {
      // A queued save may have to wait, and the page can change canvas meanwhile, so the lifecycle
      // gets the check to run again.
      assertCurrent: () => storage.assertCanvasSaveContext(event, canvasId, request, { holdsGate: true }),
      assertPermission: () => storage.assertCanvasSavePermission(event, canvasId, request),
      noteSentVersion: (digest) => storage.noteSentVersion(event.sender, digest),
      publishSaved: (canvas) =>
        demand(storage.onManagedCanvasSaved(event, canvas), '画布内容已保存，但当前存储授权无法确认，请重新打开画布。'),
      onUnsafeFailure: () => storage.onManagedCanvasSaveFailed(event, request),
    })
    // observeSave learns only whether the save succeeded; the page gets the whole answer.
    return answer.ok
  })
  return answer
}

/** A rename rewrites the canvas file, so the grant of a page that shows it moves along. */
export function renamePersonalCanvas(
  { lifecycle, storage, withoutHiddenPage = writeAtOnce }: ChangeNeeds,
  event: PageEvent,
  canvasId: string,
  title: unknown,
) {
  const rootPath = join(lifecycle.personalParentPath, canvasId)
  // Kept as a function so that withoutHiddenPage can decide when the rename runs.
  const rename = () =>
    behindStoreCalls([rootPath], () =>
      storage.duringOwnWrite(rootPath, () =>
        lifecycle.renameCanvas(canvasId, title, (canvas) => void storage.onManagedCanvasSaved(event, canvas)),
      ),
    )
  return withoutHiddenPage<Awaited<ReturnType<typeof rename>>>(
    { storageKind: 'personal', canvasId, rootPath },
    rename,
    busy,
  )
}

export function reportRunEvidence(
  { storage }: ChangeNeeds,
  broker: RunEvidenceBroker,
  event: PageEvent,
  sent: unknown,
): ReportAnswer {
  const report = asRecord(sent)
  let context: EvidenceContext
  // Only the context lookup is caught: a report whose context cannot be resolved is answered as
  // stale, while an error from the broker itself still reaches the caller.
  try {
    context = storage.resolveEvidenceContext(event, report)
  } catch (error) {
    return { ok: false, status: 'stale-identity', error: errorMessage(error, '画布运行状态上下文无效。') }
  }
  return broker.report(report, context)
}
