/*
 * Keeps the canvas that a page leaves and the one that it opens inside a single handoff. `prepare`
 * opens a span for the page, runs `hold` in the handoff and returns once the source, if there is
 * one, is saved; the handoff then lasts until `end` resolves the span's `over`. `activated`
 * compares the id that `prepared` stored, and `restored` the one that `activated` stored, so they
 * have to come in that order. Success, cancellation, timeout, crash and disposal all finish
 * through `end`.
 */
import { createDisposalStore, type DisposalStore } from '#shared/kit/disposal.ts'
import { type CanvasScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { defer, type Deferred } from '#shared/kit/waiting.ts'
import type { HostFrame, HostPage, MessageEvent } from '#desktop/host.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { MainCanvasApp } from '../canvas-tools/types.ts'
import { isLiveMainFrame } from './execution-surface.ts'
import type { BackgroundCanvasManager } from './types.ts'

const HELD_MS = 30_000

export interface NavigationSpan {
  readonly sender: HostPage
  readonly frame: HostFrame
  /** Null: the page showed no canvas, or will show none. */
  readonly source: CanvasScope | null
  readonly target: CanvasScope | null
  readonly over: Deferred<void>
  readonly cleanup: DisposalStore
  isOver: boolean
  /**
   * Settles once the handoff is finished. `prepare` and `cancel` await it, so that the canvases
   * have been let go before they continue.
   */
  work: Promise<unknown>
  activationId?: string
  switchId?: string
}

export interface NavigationOwnerNeeds {
  readonly canvasApp: Pick<
    MainCanvasApp,
    'readBackgroundRuns' | 'withHandoff' | 'requestNavigationSave' | 'revokeSenderId'
  >
  readonly storage: Pick<CanvasStorageRuntime, 'currentCanvasScope'>
  readonly backgrounds: Pick<BackgroundCanvasManager, 'has' | 'close'>
}

type Reason = 'FRAME' | 'SOURCE_CHANGED' | 'SAVE_UNCONFIRMED' | 'TARGET_CHANGED'

function fail(reason: Reason): never {
  throw new Error(`CANVAS_NAVIGATION_${reason}`)
}
/**
 * Null and undefined both mean no canvas and match each other; either one against a real scope
 * does not.
 */
const sameCanvas = (a: CanvasScope | null | undefined, b: CanvasScope | null | undefined): boolean =>
  a && b ? scopeDigest(a) === scopeDigest(b) : !a && !b

/** While the user changes canvas, no command touches the one that he leaves or the one that he opens. */
export function createCanvasNavigationOwner({ canvasApp, storage, backgrounds }: NavigationOwnerNeeds) {
  const spans = new Map<number, NavigationSpan>()
  let isDisposed = false

  const isKept = ({ frame, sender }: NavigationSpan) => !sender.isDestroyed() && sender.mainFrame() === frame
  const isOwnedBy = (span: NavigationSpan, { frame, sender }: MessageEvent) =>
    sender === span.sender && frame === span.frame && isKept(span)

  // The flag is set first, so a second call does nothing. The map entry goes only if it is still
  // this span, because a newer one may have taken the page's place.
  function end(span: NavigationSpan): void {
    if (span.isOver) return
    span.isOver = true
    if (spans.get(span.sender.id) === span) spans.delete(span.sender.id)
    span.cleanup.dispose()
    span.over.resolve()
  }

  function openSpan({ frame, sender }: MessageEvent, source: CanvasScope | null, target: CanvasScope | null) {
    const cleanup = createDisposalStore()
    const over = defer<void>()
    const span: NavigationSpan = {
      sender,
      frame,
      source,
      target,
      over,
      cleanup,
      isOver: false,
      work: Promise.resolve(),
    }
    const endSpan = () => end(span)
    cleanup.add(sender.on('destroyed', endSpan))
    cleanup.add(sender.on('crashed', endSpan))
    cleanup.add(
      sender.on('navigation', ({ isMainFrame, isSameDocument }) => {
        // A navigation within the same document leaves the page and its frame alive, so the span
        // survives it; a subframe's navigation does not count either.
        if (isMainFrame && !isSameDocument) endSpan()
      }),
    )
    spans.set(sender.id, span)
    return span
  }

  async function saveSource(span: NavigationSpan, event: MessageEvent): Promise<void> {
    if (!span.source) return
    const save = canvasApp.requestNavigationSave(event, span.source)
    // If the span ends while the answer is awaited, this settles the request instead of leaving
    // the handoff waiting for it.
    span.cleanup.add(save.settle)
    if (!(await save.saved)) fail('SAVE_UNCONFIRMED')
    await save.readOriginal()
  }

  /** Holds both canvases until the page has taken over the new one's storage. */
  async function hold(span: NavigationSpan, event: MessageEvent, ready: () => void): Promise<void> {
    const { source, target } = span
    function assertUnchanged(): void {
      const isSame = !span.isOver && isOwnedBy(span, event) && sameCanvas(storage.currentCanvasScope(event), source)
      if (!isSame) fail('SOURCE_CHANGED')
    }
    // Checked again after the save, since closing the window and saving both take time in which
    // the page may move on or the span may end.
    assertUnchanged()
    if (target) await backgrounds.close(target)
    await saveSource(span, event)
    assertUnchanged()
    // Bounds the wait for the page: without it, a switch that never reports back would keep both
    // canvases locked. The 30 seconds start only after the save.
    const timer = setTimeout(() => end(span), HELD_MS)
    span.cleanup.add(() => clearTimeout(timer))
    ready()
    await span.over.promise
  }

  function restored(sender: Pick<HostPage, 'id'>, switchId: string): void {
    const span = spans.get(sender.id)
    if (span && isKept(span) && span.switchId === switchId) end(span)
  }

  return Object.freeze({
    async prepare(event: MessageEvent, target: CanvasScope | null): Promise<NavigationSpan | null> {
      if (isDisposed || !isLiveMainFrame(event)) return fail('FRAME')
      const earlier = spans.get(event.sender.id)
      if (earlier) {
        end(earlier)
        await earlier.work.catch(() => {})
      }
      // Read after the earlier span's work is over, because the page may show another canvas by
      // then.
      const source = storage.currentCanvasScope(event) ?? null
      const canvases = [source, target].filter((canvas) => canvas !== null)
      const runs = await Promise.all(canvases.map(canvasApp.readBackgroundRuns))
      const hasWindow = target !== null && backgrounds.has(target)
      // With no background run on either canvas and no hidden window for the target there is
      // nothing to hold, and the switch goes on without a span.
      if (runs.every(({ length }) => length === 0) && !hasWindow) return null
      const span = openSpan(event, source, target)
      const ready = defer<unknown>()
      span.work = canvasApp.withHandoff(canvases, () => hold(span, event, () => ready.resolve(null)))
      // A failure before `ready` rejects `prepare`; after it the rejection has no effect, but the
      // span is ended either way.
      span.work.then(ready.resolve, (error: unknown) => {
        end(span)
        ready.reject(error)
      })
      await ready.promise
      return span
    },

    prepared(event: MessageEvent, span: NavigationSpan | null, activationId: string, actual: CanvasScope): void {
      if (!span) return
      const isMeant =
        isOwnedBy(span, event) &&
        !span.isOver &&
        spans.get(span.sender.id) === span &&
        sameCanvas(actual, span.target) &&
        activationId !== ''
      if (!isMeant) fail('TARGET_CHANGED')
      span.activationId = activationId
    },
    activated(sender: Pick<HostPage, 'id'>, activationId: string, switchId: string): void {
      const span = spans.get(sender.id)
      if (!span) return
      // An activation other than the prepared one means that the page went elsewhere, so the
      // canvases are released at once.
      if (!isKept(span) || span.activationId !== activationId) end(span)
      else span.switchId = switchId
    },
    /** From here on the page answers no command about the canvas that it left, and none may be sent to it. */
    settled(sender: Pick<HostPage, 'id'>, switchId: string): void {
      canvasApp.revokeSenderId(sender.id)
      restored(sender, switchId)
    },
    restored,
    async cancel(event: MessageEvent, span: NavigationSpan | null): Promise<void> {
      if (!span || !isOwnedBy(span, event)) return
      end(span)
      await span.work.catch(() => {})
    },
    dispose() {
      isDisposed = true
      for (const span of spans.values()) end(span)
    },
  })
}
