/*
 * Brings personal canvases onto a page: one that exists, one that was just made, or a draft copied
 * out of a page that cannot save. Requests are checked first, then the lifecycle decides about the
 * canvas and the storage runtime prepares the activation whose id the page receives. Around this,
 * an optional navigation handle is obtained before the activation is prepared and is settled by
 * the outcome. Failures during an opening become refusals instead of reaching the caller as
 * exceptions.
 */
import { join } from 'node:path'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { exactRecord, hex64, orNull, refuse, text } from '#shared/kit/records.ts'
import { asList, asRecord, asText } from '#shared/kit/values.ts'
import { readManagedCanvasMarkerMetadata } from '../../grants/identity/personal-marker.ts'
import type { CanvasStorageRuntime } from '../../grants/runtime.ts'
import { assertWorkflowShape } from '../../projects/canvases/canvas-file.ts'
import type { CanvasWorker } from '../../projects/canvases/canvas-worker.ts'
import { findCanvas } from '../../projects/canvases/found-canvas.ts'
import { sentenceOf } from '../../projects/sentences.ts'
import type { FoundCanvas } from '../../projects/storage-needs.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import { type Answer, demand, refusal } from '../answers.ts'
import { type ActivationAnswer, type ActivationRequest, CANDIDATE_NOT_ISSUED } from '../lifecycle/activation-guard.ts'
import type { LocatedCanvas } from '../lifecycle/canvas-record.ts'
import type { ManagedCanvasLifecycle } from '../lifecycle/lifecycle.ts'
import { expectedDeleteRoot } from '../store.ts'

/** Whoever showed the canvas in the background is told how the opening ended: always one of the two. */
export interface NavigationHandle {
  readonly prepared: (storageActivationId: string) => void
  readonly cancel: () => Promise<void>
}

export interface OpeningNeeds {
  readonly lifecycle: ManagedCanvasLifecycle
  readonly storage: Pick<CanvasStorageRuntime, 'preparePersonalActivation'>
  readonly worker: Pick<CanvasWorker, 'jobsFor'>
  readonly beforeCanvasOpen?: (event: PageEvent, canvasId: string) => Promise<NavigationHandle | undefined>
  /** Brings home the generation results that a crash left in this root. It may save the canvas. */
  readonly reconcilePendingResults?: (canvas: ManagedCanvasRecord) => Promise<unknown>
  /** Null for a project that is gone or was never added. */
  readonly findProjectRoot: (path: string) => string | null
  /** Whether a move of personal storage turned the file with this digest into the present one. */
  readonly verifyPersonalMigrationRehydrate?: (canvas: ManagedCanvasRecord, digest: string) => boolean
}

/**
 * True only for a live page whose frame is still its main frame. A check that cannot be carried
 * out counts as not current, which is why the result is compared with `true`.
 */
export function isPageCurrent({ sender, frame }: PageEvent): boolean {
  return orNull(() => !sender.isDestroyed() && !frame.isDetached() && sender.mainFrame() === frame) === true
}

/**
 * An empty canvas id passes here and is left to the lookup that follows. The digest has to be
 * well-formed hex in any case.
 */
function readCanvasVersion(request: unknown) {
  const fail = refuse('CANVAS_VERSION_INVALID')
  const { canvasId, primaryDigest } = exactRecord(request, ['canvasId', 'primaryDigest'], fail)
  return { canvasId: text(canvasId, { allowEmpty: true }, fail), primaryDigest: hex64(primaryDigest, fail) }
}

/** With `transactionToRegister`, a create that a crash left is registered under the activation's lease. */
export async function activateManagedCanvas(
  { lifecycle, storage, worker, beforeCanvasOpen }: OpeningNeeds,
  event: PageEvent,
  request: ActivationRequest,
  transactionToRegister?: string,
): Promise<ActivationAnswer> {
  // Both live outside the `try`: the catch block needs the handle, and `found` carries a result
  // from one callback to another.
  let handle: NavigationHandle | undefined
  let found: FoundCanvas | undefined
  try {
    // Called before the lifecycle is asked, so a failure here ends in the catch block with no
    // handle to cancel. A request without an id is announced as an empty string.
    handle = await beforeCanvasOpen?.(event, request.canvasId ?? '')
    const answer = await lifecycle.activateCanvasWhenAvailable(request, {
      // Passed as a function so that the lifecycle can ask again later; the page may have gone
      // while the activation waited.
      isCurrent: () => isPageCurrent(event),
      beforeActivation: transactionToRegister
        ? (canvas) => lifecycle.registerTransaction(transactionToRegister, canvas.canvasId, canvas.primaryDigest)
        : undefined,
      // Finds the canvas file asynchronously and leaves it in `found`, which `prepareActivation`
      // hands to the storage runtime. If this has not run by then, `found` is still undefined and
      // the runtime gets no canvas in advance.
      async readAhead(rootPath) {
        const { workflowFileName } = readManagedCanvasMarkerMetadata(rootPath).marker
        found = await findCanvas(worker, join(rootPath, workflowFileName), { root: rootPath, earlierRoots: [] })
      },
      prepareActivation: (canvas) =>
        storage.preparePersonalActivation(event, canvas.canvasId, canvas.primaryDigest, found),
    })
    // A refusal is an ordinary answer and does not throw, so the handle has to be cancelled here
    // as well as in the catch block.
    if (answer.ok) handle?.prepared(answer.storageActivationId)
    else await handle?.cancel()
    return answer
  } catch {
    // A failing cancel is swallowed, because the caller must still get the refusal below.
    await handle?.cancel().catch(() => {})
    return refusal('blocked', '当前画布状态尚未确认，暂未切换，请稍后重试。')
  }
}

/** Hands a canvas that was just made to the page, registering its transaction on the way. */
export async function withRenderablePayload(
  { lifecycle, storage, beforeCanvasOpen }: OpeningNeeds,
  event: PageEvent,
  answer: Answer<string, LocatedCanvas & { readonly recoveryId?: string }>,
) {
  if (!answer.ok) return answer
  const { recoveryId } = answer
  const { canvasId, primaryDigest } = answer.canvas
  // Registration comes before the page is given anything. If it is refused, no navigation has
  // begun and there is no handle to cancel; the recovery id goes along so that the page can still
  // refer to the transaction.
  const registered = recoveryId ? lifecycle.registerTransaction(recoveryId, canvasId, primaryDigest) : undefined
  if (registered && !registered.ok) return { ...registered, recoveryId }
  let handle: NavigationHandle | undefined
  try {
    handle = await beforeCanvasOpen?.(event, canvasId)
    // No canvas found in advance is passed here, unlike in `activateManagedCanvas`.
    const prepared = storage.preparePersonalActivation(event, canvasId, primaryDigest)
    handle?.prepared(prepared.storageActivationId)
    return { ...answer, ...prepared }
  } catch (error) {
    await handle?.cancel().catch(() => {})
    // With a recovery id the canvas exists and its transaction is still open, so the page is
    // pointed to recovery. Without one there is nothing to resume and the opening is merely
    // blocked.
    const status = recoveryId ? 'recovery-required' : 'blocked'
    return { ...refusal(status, sentenceOf(error, CANDIDATE_NOT_ISSUED), recoveryId), canvasId }
  }
}

/** For a page whose canvas can take no save: what it holds becomes a canvas of its own. */
export async function keepPersonalDraft(needs: OpeningNeeds, event: PageEvent, request: unknown) {
  const { source, payloadPieces } = asRecord(request)
  const { canvasId, projectRoot } = asRecord(source)
  try {
    // The pieces are joined before parsing, since a single piece need not be valid JSON. Text that
    // does not parse ends in the catch block like any other failure.
    const payload: unknown = JSON.parse(
      asList(payloadPieces)
        .map((piece) => asText(piece))
        .join(''),
    )
    // A source without `projectRoot` is a personal canvas. Its root is derived from the id alone,
    // so the canvas need not be readable, but an id that is no UUID is refused. For a project the
    // root may be null, and `copyDraft` receives it as it is.
    const isPersonal = projectRoot === undefined
    const personalRoot = expectedDeleteRoot(needs.lifecycle, canvasId)
    demand(!isPersonal || personalRoot, '画布不存在。')
    const sourceRoot = isPersonal ? personalRoot : needs.findProjectRoot(asText(projectRoot))
    return await withRenderablePayload(
      needs,
      event,
      await needs.lifecycle.copyDraft(sourceRoot, assertWorkflowShape(payload)),
    )
  } catch (error) {
    return refusal('blocked', sentenceOf(error, '画布没有另存，请重试。'))
  }
}

/**
 * `ok` says only that the request was well-formed, `allowed` that the migration check accepted the
 * digest. A valid request for an unknown canvas therefore gives `ok: true, allowed: false`.
 */
export function canReopenMigratedCanvas(needs: OpeningNeeds, request: unknown) {
  const version = orNull(() => readCanvasVersion(request))
  const canvas = version && needs.lifecycle.getCanvas(version.canvasId)
  const allowed = !!canvas && needs.verifyPersonalMigrationRehydrate?.(canvas, version.primaryDigest) === true
  return { ok: version !== null, allowed }
}

export async function openPersonalCanvas(needs: OpeningNeeds, event: PageEvent, request: unknown) {
  const { lifecycle, reconcilePendingResults } = needs
  const version = orNull(() => readCanvasVersion(request))
  if (!version) return refusal('blocked', '画布重水合请求格式无效。')
  const { canvasId, primaryDigest } = version
  const canvas = lifecycle.getCanvas(canvasId)
  // The page means the present file if its digest matches, or if a move of personal storage
  // accounts for the difference.
  const isMeant =
    canvas?.primaryDigest === primaryDigest ||
    (canvas && needs.verifyPersonalMigrationRehydrate?.(canvas, primaryDigest))
  // The digest stays in the request here, so the lifecycle judges the mismatch or the unknown id.
  // Pending results are not touched for a version that the page did not mean.
  if (!canvas || !isMeant) return activateManagedCanvas(needs, event, version)
  // A result that cannot be brought home yet stays in its journal, and must not keep the canvas closed.
  await reconcilePendingResults?.(canvas).catch(() => {})
  // The digest is left out on purpose: bringing results home may have saved the canvas, and the
  // digest that the page sent would then no longer match.
  return activateManagedCanvas(needs, event, { canvasId })
}
