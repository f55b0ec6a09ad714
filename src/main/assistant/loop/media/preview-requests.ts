/*
 * Answers a page's request for a past medium over one IPC channel. A request is first read into a
 * scope and a deferred open, so nothing is opened before the page's right to the canvas has been
 * checked. That right is checked again after each wait, because the page, its frame or its binding
 * can change meanwhile. Whatever goes wrong on the way, the page receives the same refusal. The
 * set of busy senders and the disposed flag are shared by the requests of one registration.
 */
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import type { HistoryMediaAnswer } from '#shared/bridge/assistant-runtime.ts'
import { decodeAssistantAttachmentRef } from '#shared/assistant/formats/attachment-ref.ts'
import { publicText } from '#shared/assistant/formats/public-data.ts'
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { matches } from '#shared/kit/records.ts'
import { type ThreadScope, threadScope } from '#shared/kit/runtime-scopes.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { OwnedRuntimeRouter } from '../../store/router-types.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'
import {
  type ActivityPreview,
  type ActivityPreviewSource,
  createActivityPreviewSource,
  type PreviewStore,
} from '../presentation/activity-preview-source.ts'
import { attachmentRefDigestOf } from './message-proof.ts'
import {
  createHarnessHistoryPreviewSource,
  type HistoryPreviewSource,
  type HistoryPreviewStore,
} from './preview-source.ts'

// A page may see the media of its own canvas's threads. It names them, and gets the bytes or a bare refusal.

export const MAX_BYTES = 67_108_864
const MAX_LABEL = 120
/**
 * One frozen object serves for each refusal, so a page cannot tell a busy sender from a malformed
 * request or a medium that is gone.
 */
const REFUSED = Object.freeze<HistoryMediaAnswer>({ ok: false, reason: 'unavailable' })

export interface HistoryPreviewNeeds {
  readonly registrar: Pick<Registrar, 'handle'>
  readonly runtimeStore: HistoryPreviewStore &
    PreviewStore &
    Pick<OwnedRuntimeRouter, 'inspectBinding' | 'hasSenderBinding'>
  readonly canvasStorageRuntime: Pick<CanvasStorageRuntime, 'resolveAssistantOwnedContext'>
  readonly source?: HistoryPreviewSource
}

function fail(): never {
  throw new Error('HARNESS_HISTORY_PREVIEW_REFUSED')
}

interface Wanted {
  readonly scope: ThreadScope
  readonly source: 'original-message' | 'original-activity'
  readonly open: () => Promise<ActivityPreview>
}

function readRequest(request: unknown, messages: HistoryPreviewSource, activities: ActivityPreviewSource): Wanted {
  // The presence of activityRef picks the form of the request. Object() turns null or undefined
  // into an empty object, so the test itself does not throw on them and they go on to the message
  // form.
  if (Object.hasOwn(Object(request) as object, 'activityRef')) {
    const { scope: given, runId, activityRef } = snapshotExact(request, ['scope', 'runId', 'activityRef'])
    const scope = threadScope(given)
    if (!matches(runId, /^[A-Za-z0-9._:-]{1,128}$/) || !matches(activityRef, /^activity-ref-[a-f0-9]{48}$/))
      return fail()
    return { scope, source: 'original-activity', open: () => activities.open({ scope, runId, activityRef }) }
  }
  const { scope: given, messageId, attachmentRef } = snapshotExact(request, ['scope', 'messageId', 'attachmentRef'])
  const scope = threadScope(given)
  const isNamed = typeof messageId === 'string' && messageId !== '' && messageId.length <= 160
  if (!isNamed || typeof attachmentRef !== 'string' || !decodeAssistantAttachmentRef(attachmentRef)) return fail()
  // The source is asked by digest; the reference text goes no further than this.
  const attachmentRefDigest = attachmentRefDigestOf(attachmentRef)
  return { scope, source: 'original-message', open: () => messages.open({ scope, messageId, attachmentRefDigest }) }
}

export function registerHarnessHistoryPreviewIpc(needs: HistoryPreviewNeeds): { readonly dispose: Release } {
  const { registrar, runtimeStore, canvasStorageRuntime } = needs
  const { source: messages = createHarnessHistoryPreviewSource({ runtimeStore }) } = needs
  const activities = createActivityPreviewSource({ runtimeStore })
  /** A page gets one medium at a time. */
  const atWork = new Set<PageEvent['sender']>()
  let isDisposed = false

  async function answer(event: PageEvent, { scope, source, open }: Wanted): Promise<HistoryMediaAnswer> {
    const { sender, frame } = event
    const canvas = canvasScopeOf(scope)
    // The epoch is taken once, at the start. Later checks ask about this same epoch, so a binding
    // renewed during the work does not count for a request that began under the former one.
    const revision = (runtimeStore.inspectBinding(canvas) ?? fail()).authorityEpoch
    function assertCurrent(): void {
      const isShown = !isDisposed && !sender.isDestroyed() && !frame.isDetached() && sender.mainFrame() === frame
      if (!isShown || !runtimeStore.hasSenderBinding(event, canvas, revision)) fail()
    }

    assertCurrent()
    canvasStorageRuntime.resolveAssistantOwnedContext(event, canvas)
    const preview = await open()
    try {
      assertCurrent()
      const { sizeBytes, type, mimeType, sha256, label } = preview
      // Checked on the declared size, before any bytes are read here. The limit is inclusive:
      // 67,108,864 bytes pass, while one more, zero or a fraction is refused.
      if (!Number.isSafeInteger(sizeBytes) || sizeBytes < 1 || sizeBytes > MAX_BYTES) return fail()
      // Resolved a second time because opening the medium may have taken long enough for the first
      // answer to be outdated.
      canvasStorageRuntime.resolveAssistantOwnedContext(event, canvas)
      const bytes = await preview.readBytes()
      assertCurrent()
      if (bytes.length !== sizeBytes) return fail()
      const shown = { source, type, mimeType, sha256, label: publicText(label, MAX_LABEL) }
      // Builds a new array from the bytes, so the answer does not depend on the preview's own
      // buffer once that is closed.
      return { ok: true, ...shown, bytes: new Uint8Array(bytes) }
    } finally {
      // A failed close is swallowed, since a rejection inside finally would replace an answer that
      // is already complete.
      await preview.close().catch(() => undefined)
    }
  }

  const remove = registrar.handle(ASSISTANT_CHANNELS.readHistoryMedia, async (event, request) => {
    const { sender } = event
    // A second request is refused at once and not queued. It returns before the try, so its exit
    // does not remove the mark of the request still at work.
    if (isDisposed || atWork.has(sender)) return REFUSED
    atWork.add(sender)
    try {
      // The await matters: without it a rejection would pass by the catch, and the sender would be
      // unmarked while its medium is still being read.
      return await answer(event, readRequest(request, messages, activities))
    } catch {
      return REFUSED
    } finally {
      atWork.delete(sender)
    }
  })

  return Object.freeze({
    dispose() {
      // Set first, so that a request already under way fails at its next check instead of
      // answering after disposal.
      isDisposed = true
      atWork.clear()
      remove()
    },
  })
}
