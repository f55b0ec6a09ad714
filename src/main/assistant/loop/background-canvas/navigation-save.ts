/*
 * Asks a page to save its canvas and turns the reply into a promise of true or false. `request`
 * records one pending entry for the page and pushes the question; the channel handler matches the
 * reply to that entry by request id, sender and frame. The entry outlives the answer: only
 * `settle` removes it, stops the listeners and the timer, and lets the page be asked again.
 */
import { randomUUID } from 'node:crypto'
import {
  cleanCanvasNavigationSaveRequest,
  cleanCanvasNavigationSaveResponse,
} from '#shared/assistant/formats/navigation-save.ts'
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import { createDisposalStore } from '#shared/kit/disposal.ts'
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import { defer } from '#shared/kit/waiting.ts'
import type { MessageEvent } from '#desktop/host.ts'
import { type PageEvent, pushEvent, type Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { NavigationSave } from '../canvas-tools/types.ts'
import { isLiveMainFrame } from './execution-surface.ts'

const USUAL_LIMIT_MS = 12_000
const REFUSED = Object.freeze({ ok: false } as const)

export interface NavigationSaveNeeds {
  readonly registrar: Pick<Registrar, 'handle'>
  /** Throws unless the page shows that canvas now. */
  readonly validateCurrent: (page: MessageEvent, canvas: CanvasScope) => void
}

type Handle = Omit<NavigationSave, 'readOriginal'>

interface Pending {
  readonly requestId: string
  readonly scope: CanvasScope
  readonly isCurrent: (event: MessageEvent) => boolean
  readonly answer: (saved: boolean) => void
  readonly settle: () => void
}

function fail(): never {
  throw new Error('CANVAS_NAVIGATION_SAVE_UNAVAILABLE')
}

/** Asks a page to save the canvas that its user is about to leave. */
export function createCanvasNavigationSave({ registrar, validateCurrent }: NavigationSaveNeeds) {
  const pending = new Map<number, Pending>()
  let isDisposed = false

  const removeChannel = registrar.handle(ASSISTANT_CHANNELS.answerCanvasNavigationSave, (event, value) => {
    try {
      const { requestId, saved } = cleanCanvasNavigationSaveResponse(value)
      const asked = pending.get(event.sender.id)
      if (asked?.requestId !== requestId || !asked.isCurrent(event)) return REFUSED
      // Only a claimed save needs the page to show that canvas still. If the check throws, the
      // reply is refused and the promise stays open.
      if (saved) validateCurrent(event, asked.scope)
      asked.answer(saved)
      return { ok: true }
    } catch {
      return REFUSED
    }
  })

  return Object.freeze({
    request(page: MessageEvent, canvas: CanvasScope, timeoutMs = USUAL_LIMIT_MS): Handle {
      const { sender, frame } = page
      if (isDisposed || !isLiveMainFrame(page) || pending.has(sender.id)) fail()
      // This and the cleaning below may throw, so they run before anything is registered that
      // would have to be undone.
      validateCurrent(page, canvas)
      const requestId = `canvas-save-${randomUUID()}`
      const request = cleanCanvasNavigationSaveRequest({ requestId, scope: canvas, timeoutMs })
      const { promise: saved, resolve: answer } = defer<boolean>()
      const cleanup = createDisposalStore()
      const isPending = () => !isDisposed && pending.get(sender.id) === asked
      function settle(): void {
        if (pending.get(sender.id) !== asked) return
        // Worked out before the entry is deleted, as `isPending` looks it up in the map. A page
        // that is no longer live gets no notice.
        const isKnown = isPending() && isLiveMainFrame(page)
        pending.delete(sender.id)
        cleanup.dispose()
        // Has no effect if an answer came first, since a promise settles once; otherwise it frees
        // whoever awaits `saved`.
        answer(false)
        if (isKnown) pushEvent(sender, ASSISTANT_CHANNELS.onCanvasNavigationSaveSettled, { requestId })
      }
      const asked: Pending = {
        requestId,
        scope: canvas,
        isCurrent: (event: PageEvent) =>
          isPending() && event.sender === sender && event.frame === frame && isLiveMainFrame(event),
        answer,
        settle,
      }
      // Entered before the push, so that a reply finds its request.
      pending.set(sender.id, asked)
      cleanup.add(sender.on('destroyed', settle))
      cleanup.add(sender.on('crashed', settle))
      const timer = setTimeout(() => answer(false), timeoutMs)
      cleanup.add(() => clearTimeout(timer))
      if (!pushEvent(sender, ASSISTANT_CHANNELS.onCanvasNavigationSave, request)) settle()
      return Object.freeze<Handle>({ requestId, saved, settle })
    },
    dispose() {
      // Settled while the flag is still false: `isPending` reads it, and pages would otherwise not
      // hear that their request is over.
      for (const { settle } of pending.values()) settle()
      isDisposed = true
      removeChannel()
    },
  })
}
