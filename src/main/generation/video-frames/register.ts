/*
 * Answers the page's requests about video frames on one IPC channel. `answer` reads the request
 * and either cancels, starts or joins an extraction, or passes the action to the runtime, and a
 * failure becomes an answer instead of a rejection. The map `extractions` holds the starts in
 * progress, so that equal starts share one piece of work and a cancel or a pause can reach it. The
 * runtime is also returned, for callers inside the main process.
 */
import { type FrameAnswer, type LocalFrameOperation, VIDEO_FRAME_CHANNELS } from '#shared/bridge/video-frames.ts'
import { isFrameMode } from '#shared/media/decoding/jobs.ts'
import { asText } from '#shared/kit/values.ts'
import { generationWorkflowScopeKey } from '#main/storage/grants/identity/workflow-identity.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { isFromMainFrame } from '#main/storage/grants/shown-canvas.ts'
import { createFrameCanvasOwner, type FrameOwnerNeeds } from './canvas-owner.ts'
import { fail } from '../records/video-frames/failures.ts'
import { createLocalFrameRuntime, type FrameRuntimeNeeds, type LocalFrameRuntime } from './frame-runtime.ts'
import { failureAnswer, type FrameRequest, PAGE_OPERATION_ID, readFrameRequest } from './requests.ts'

export interface VideoFrameNeeds extends FrameRuntimeNeeds, FrameOwnerNeeds {
  readonly registrar: Registrar
}

interface RunningExtraction {
  readonly cancellation: AbortController
  /**
   * Node, mode and root grant as text. A second start may join when its fingerprint is the same.
   */
  readonly fingerprint: string
  readonly workflowScopeKey: string
  readonly work: Promise<LocalFrameOperation>
}

export function registerVideoFrames(needs: VideoFrameNeeds): { readonly runtime: LocalFrameRuntime } {
  const { registrar, storage } = needs
  const runtime = createLocalFrameRuntime(needs)
  const extractions = new Map<string, RunningExtraction>()
  // The sender's id is part of the key, so a page reaches the extractions it started itself.
  const keyOf = ({ sender }: PageEvent, { operationId }: FrameRequest) => `${sender.id}:${operationId}`

  function ownerInScope(event: PageEvent, { rootGrantId, workflowScopeKey }: FrameRequest) {
    const granted = storage.resolveGrantedCanvasContext({ rootGrantId }, event)
    // The scope is worked out again from the grant and compared with the one the page names, so a
    // request made for another canvas is refused.
    if (generationWorkflowScopeKey(granted) !== workflowScopeKey) fail('SCOPE_CHANGED')
    return createFrameCanvasOwner(needs, event, rootGrantId)
  }

  function cancelRunning(event: PageEvent, request: FrameRequest): void {
    // Nothing running is no error: a cancel may arrive after the work has ended.
    const running = extractions.get(keyOf(event, request))
    if (running && running.workflowScopeKey !== request.workflowScopeKey) fail('SCOPE_CHANGED')
    running?.cancellation.abort()
  }

  function startOrJoin(event: PageEvent, request: FrameRequest): Promise<LocalFrameOperation> {
    const { operationId, nodeId, mode, rootGrantId, workflowScopeKey } = request
    const owner = ownerInScope(event, request)
    const key = keyOf(event, request)
    const fingerprint = JSON.stringify([nodeId, mode, rootGrantId])
    const running = extractions.get(key)
    // While `first-last` runs, a start of `last` under the same operation id fails with
    // `IDENTITY_CHANGED`; an equal one gets the same promise.
    if (running) return running.fingerprint === fingerprint ? running.work : fail('IDENTITY_CHANGED')
    if (!isFrameMode(mode)) return fail('MODE')

    const cancellation = new AbortController()
    // A page that goes away cannot cancel its work any more, so its end does it. The listener is
    // removed when the work ends.
    const stopWatching = event.sender.on('destroyed', () => cancellation.abort())
    const work = runtime
      .start(owner, { operationId, nodeId: asText(nodeId), mode }, cancellation.signal)
      .finally(() => {
        extractions.delete(key)
        stopWatching()
      })
    // Runs in the same turn as the start. The `finally` above comes later, even for work that
    // fails at once, so the entry is there before it is deleted.
    extractions.set(key, { cancellation, fingerprint, workflowScopeKey, work })
    return work
  }

  async function answer(event: PageEvent, value: unknown): Promise<FrameAnswer> {
    // Throws inside this async function, so the refusal reaches `failureAnswer` like any other
    // failure.
    if (!isFromMainFrame(event)) fail('REQUEST')
    const request = readFrameRequest(value)
    const { action } = request
    // A pause aborts a running extraction first and then still goes to the runtime, which settles
    // the stored record.
    if (action === 'cancel' || action === 'pause') cancelRunning(event, request)
    // Answered without waiting for the aborted work; the pending start gives its own answer.
    if (action === 'cancel') return { ok: true, operation: null }
    if (action === 'start') return { ok: true, operation: await startOrJoin(event, request) }
    const owner = ownerInScope(event, request)
    // The actions left here, `recover`, `resume`, `pause` and `commit`, are also the names of the
    // runtime's methods.
    if (action !== 'list') return { ok: true, operation: await runtime[action](owner, request.operationId) }
    const operations = await runtime.list(owner)
    // Operations whose id is not of the page's form are kept from the page, which could not name
    // them in a request either.
    return { ok: true, operations: operations.filter(({ operationId }) => PAGE_OPERATION_ID.test(operationId)) }
  }

  registrar.handle(VIDEO_FRAME_CHANNELS.localVideoFrames, (event, value) => answer(event, value).catch(failureAnswer))
  return Object.freeze({ runtime })
}
