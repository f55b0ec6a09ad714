/*
 * Keeps one subscription for each page and a revision counter for each canvas, and pushes small
 * events to the pages whose canvas has changed. An event carries a thread, a reason and a rising
 * number, so a page has to read the content for itself. There are two ways in: emit opens the
 * canvas to learn its stored revision, and invalidate collects notices and sends them in a
 * microtask from the counter alone. Both end in publish, which checks the binding of the page
 * again before it sends.
 */
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import { PROJECTION_PROTOCOL, type RuntimeProjectionEvent } from '#shared/bridge/assistant-runtime.ts'
import { type CanvasScope, scopeDigest, type ThreadScope } from '#shared/kit/runtime-scopes.ts'
import { type PageEvent, pushEvent } from '#main/platform/requests/trusted-ipc.ts'
import type { OwnedRuntimeRouter } from '../../store/router-types.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'
import type { RuntimeStore } from '../../store/types.ts'

export interface Notice {
  readonly scope: ThreadScope
  readonly runId?: string
  readonly reason: string
}

/**
 * The digest is kept so that publish can compare canvases as strings, and the revision records
 * under which binding the page subscribed.
 */
interface Subscription {
  readonly page: PageEvent['sender']
  readonly canvasScope: CanvasScope
  readonly canvasDigest: string
  readonly bindingRevision: number
}

export interface NoticeNeeds {
  readonly router: Pick<OwnedRuntimeRouter, 'hasSenderBinding' | 'inspectBinding'>
  readonly threadStore: Pick<RuntimeStore['threadStore'], 'openCanvas'>
}

/** Tells pages that a thread of the canvas that they show has changed, and nothing of what changed. */
export function createProjectionNotices({ router, threadStore }: NoticeNeeds) {
  const subscriptions = new Map<number, Subscription>()
  // Last number given out for each canvas, by scope digest. It is kept in memory only; emit brings
  // it level with the stored revision.
  const revisions = new Map<string, number>()
  /** What was told several times in one go is sent once. */
  const waiting = new Map<string, Notice>()

  function publish(canvasScope: CanvasScope, storedRevision: number, notices: readonly Notice[]): void {
    const canvasScopeDigest = scopeDigest(canvasScope)
    for (const { scope, runId, reason } of notices) {
      // Takes the stored revision, but at least one more than the last number, so numbers for a
      // canvas always rise. With 7 stored and 4 sent last, the first notice gets 7 and the second
      // 8. From invalidate the stored value is 0, and the next number is simply the last plus one.
      const projectionRevision = Math.max(storedRevision, (revisions.get(canvasScopeDigest) ?? 0) + 1)
      revisions.set(canvasScopeDigest, projectionRevision)
      const notice: RuntimeProjectionEvent = Object.freeze({
        protocol: PROJECTION_PROTOCOL,
        canvasScopeDigest,
        threadId: scope.threadId,
        ...(runId && { runId }),
        projectionRevision,
        reason,
      })
      for (const { page, canvasDigest, bindingRevision, canvasScope: shown } of subscriptions.values()) {
        // The binding is asked for at sending time. A page that has lost it, or is bound under a
        // newer revision, gets nothing, though its subscription stays in the map until it is
        // replaced or removed.
        if (canvasDigest !== canvasScopeDigest || !router.hasSenderBinding(page, shown, bindingRevision)) continue
        pushEvent(page, ASSISTANT_CHANNELS.onAssistantRuntimeProjection, notice)
      }
    }
  }

  function sendWaiting(): void {
    const notices = [...waiting.values()]
    // Emptied before publishing, so a notice that arrives from then on finds the map empty and
    // schedules its own sending.
    waiting.clear()
    for (const notice of notices) publish(canvasScopeOf(notice.scope), 0, [notice])
  }

  return Object.freeze({
    /** Notices of one canvas, which is opened once for all of them. */
    async emit(canvasScope: CanvasScope, notices: readonly Notice[]): Promise<void> {
      if (notices.length === 0) return
      const { projectionRevision } = await threadStore.openCanvas({ canvasScope })
      publish(canvasScope, projectionRevision, notices)
    },
    /** Without opening the canvas: while a run works, its notices must cost nothing. */
    invalidate(notice: Notice): void {
      // An empty map means that no microtask is pending. This test has to come before the entry is
      // set, or none would ever be queued.
      if (waiting.size === 0) queueMicrotask(sendWaiting)
      // Thread, run and reason make up the key. Three notices of the same run for the same reason
      // become one event, while another reason gives a second.
      waiting.set(`${scopeDigest(notice.scope)}:${notice.runId}:${notice.reason}`, notice)
    },
    lastRevision: (canvasScope: CanvasScope): number => revisions.get(scopeDigest(canvasScope)) ?? 0,
    /** False for a page that has not opened the canvas. */
    subscribe({ sender: page }: PageEvent, canvasScope: CanvasScope): boolean {
      const bindingRevision = router.inspectBinding(canvasScope)?.authorityEpoch
      // The page must hold the binding in its present revision, so opening the canvas comes before
      // subscribing.
      if (bindingRevision === undefined || !router.hasSenderBinding(page, canvasScope, bindingRevision)) return false
      // Keyed by page id: a page follows one canvas at a time, and subscribing again replaces the
      // earlier entry.
      subscriptions.set(page.id, { page, canvasScope, canvasDigest: scopeDigest(canvasScope), bindingRevision })
      return true
    },
    unsubscribe: (pageId: number): boolean => subscriptions.delete(pageId),
    // A microtask that is still pending finds the map empty and sends nothing.
    dispose(): void {
      subscriptions.clear()
      revisions.clear()
      waiting.clear()
    },
  })
}

export type ProjectionNotices = ReturnType<typeof createProjectionNotices>
