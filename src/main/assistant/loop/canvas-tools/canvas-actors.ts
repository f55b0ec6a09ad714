/*
 * Keeps the register of pages that can carry out canvas commands and picks the one for a run.
 * `attach` enters a page; `available` looks for it by canvas digest and, if there is none, asks
 * the bound acquirer for a hidden window or waits until a later `attach` wakes its waiter. Actors
 * count by identity, so a replaced or revoked entry makes older references stale. `retire` merely
 * takes a page out of the choice, while `revoke` drops it and tells the listeners.
 */
import { codedError } from '#shared/kit/errors.ts'
import { createDisposalStore } from '#shared/kit/disposal.ts'
import { type CanvasScope, type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { defer, untilAborted, within } from '#shared/kit/waiting.ts'
import type { HostPage, MessageEvent } from '#desktop/host.ts'
import { harnessUsesBackgroundCanvas } from '../../records/registry/revisions.ts'
import type { OwnedRuntimeRouter } from '../../store/router-types.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'
import type { CanvasActor } from './broker.ts'
import type { BackgroundAcquirer, Retirement } from './types.ts'

// The pages that carry out commands, at most one for each canvas. Two that could are as good as none.

const MAX_WAITERS = 32
const VISIBLE_WAIT_MS = 10_000

/** Whose canvas is asked for, and whether a hidden window may show it. */
export interface ActorWanted {
  readonly scope: RunScope
  readonly registryRevision: string
}

export interface CanvasActors {
  readonly attach: (page: MessageEvent, canvas: CanvasScope, revision: number, kind?: CanvasActor['kind']) => void
  readonly isCurrent: (actor: CanvasActor) => boolean
  /** Opens a hidden window, or waits a moment for the shown page, when nobody is there. */
  readonly available: (wanted: ActorWanted, signal?: AbortSignal) => Promise<CanvasActor>
  readonly retire: (pageId: number) => Retirement
  readonly revoke: (pageId: number) => void
  readonly onRevoked: (listener: (actor: CanvasActor) => void) => void
  readonly bindBackgroundAcquirer: (acquire: BackgroundAcquirer) => void
  readonly dispose: () => void
}

export interface ActorNeeds {
  readonly hasSenderBinding: OwnedRuntimeRouter['hasSenderBinding']
  /** Whether the page may still save its canvas: a hidden one never hears that somebody else has written the file. */
  readonly holdsCanvas: (page: HostPage, canvas: CanvasScope) => boolean
  /** Resolves when the commands that this page has been sent are over. */
  readonly drain: (pageId: number) => Promise<void>
}

export function failBroker(reason: 'SENDER' | 'CANVAS_NOT_VISIBLE' | 'UNAVAILABLE' | 'UNANSWERED'): never {
  throw codedError(`HARNESS_CANVAS_BROKER_${reason}`)
}

export function createCanvasActors({ hasSenderBinding, holdsCanvas, drain }: ActorNeeds): CanvasActors {
  const registered = new Map<number, CanvasActor & { readonly cleanup: () => void }>()
  const retiring = new Set<number>()
  // Ids are added and not taken out, so a page once attached as background stays background even
  // if a later `attach` leaves the kind at its default.
  const backgroundPages = new Set<number>()
  const waiters = new Set<() => void>()
  const revocationListeners = new Set<(actor: CanvasActor) => void>()
  let acquireBackground: BackgroundAcquirer | undefined
  let isDisposed = false

  // Compares the object itself, not its values: after a new `attach` the old actor fails here even
  // for the same page. Retirement is not looked at, so an actor that is retiring can still be
  // current.
  const isCurrent = (actor: CanvasActor): boolean => {
    const { sender, frame, canvas, revision } = actor
    const isLatest = registered.get(sender.id) === actor && !sender.isDestroyed() && sender.mainFrame() === frame
    return isLatest && hasSenderBinding(sender, canvas, revision)
  }

  // Clears the retirement mark too, so a page that attaches anew can be chosen again. Listeners
  // run last, when the actor is no longer current.
  function revoke(pageId: number): void {
    const actor = registered.get(pageId)
    if (!actor) return
    registered.delete(pageId)
    retiring.delete(pageId)
    actor.cleanup()
    for (const listener of revocationListeners) listener(actor)
  }

  function find({ scope, registryRevision }: ActorWanted): CanvasActor | undefined {
    const digest = scopeDigest(canvasScopeOf(scope))
    const usable = [...registered.values()].filter(
      (actor) => scopeDigest(actor.canvas) === digest && !retiring.has(actor.sender.id) && isCurrent(actor),
    )
    const [actor] = usable
    // With two usable pages for a canvas neither is picked, as nothing tells which of them should
    // write.
    if (!actor || usable.length > 1) return undefined
    const isHidden = actor.kind === 'background'
    // A hidden page needs both a registry revision that uses background canvases and a hold on the
    // canvas; a visible one passes without either.
    const isAllowed = harnessUsesBackgroundCanvas(registryRevision) && holdsCanvas(actor.sender, actor.canvas)
    return isHidden && !isAllowed ? undefined : actor
  }

  async function waitFor(wanted: ActorWanted, signal?: AbortSignal): Promise<CanvasActor> {
    // The 33rd waiter at one time is turned away at once instead of queueing.
    if (waiters.size >= MAX_WAITERS) return failBroker('UNAVAILABLE')
    const found = defer<CanvasActor>()
    const check = () => {
      const actor = find(wanted)
      if (actor) found.resolve(actor)
    }
    waiters.add(check)
    // Looks once right away, for a page that is there already; after that only `attach` calls the
    // check.
    check()
    try {
      const stopped = () => codedError('HARNESS_CANVAS_BROKER_UNAVAILABLE')
      // Running out of time gives CANVAS_NOT_VISIBLE, an abort gives UNAVAILABLE. The waiter is
      // removed in both cases.
      return (
        (await within(VISIBLE_WAIT_MS, untilAborted(signal, found.promise, stopped))) ??
        failBroker('CANVAS_NOT_VISIBLE')
      )
    } finally {
      waiters.delete(check)
    }
  }

  return Object.freeze<CanvasActors>({
    attach({ sender, frame }, canvas, revision, wantedKind = 'visible') {
      const { id } = sender
      const isBound = sender.mainFrame() === frame && hasSenderBinding(sender, canvas, revision)
      if (!isBound || sender.isDestroyed()) failBroker('SENDER')
      if (wantedKind === 'background') backgroundPages.add(id)
      const kind = backgroundPages.has(id) ? 'background' : 'visible'
      const held = registered.get(id)
      const isSame =
        held?.frame === frame &&
        held.revision === revision &&
        held.kind === kind &&
        scopeDigest(held.canvas) === scopeDigest(canvas)
      // Attaching the same page again with nothing changed keeps the actor, so references held
      // elsewhere stay current and no listener is called.
      if (isSame) return
      revoke(id)
      const cleanup = createDisposalStore()
      cleanup.add(sender.on('destroyed', () => revoke(id)))
      cleanup.add(
        sender.on('navigation', ({ isMainFrame, isSameDocument }) => {
          if (isMainFrame && !isSameDocument) revoke(id)
        }),
      )
      registered.set(id, Object.freeze({ sender, frame, canvas, revision, kind, cleanup: cleanup.dispose }))
      // Runs after the entry is set, because each check searches the register.
      for (const check of waiters) check()
    },
    isCurrent,
    async available(wanted, signal) {
      const found = find(wanted)
      if (found) return found
      if (!acquireBackground || !harnessUsesBackgroundCanvas(wanted.registryRevision)) {
        return failBroker('CANVAS_NOT_VISIBLE')
      }
      const assertAsked = () => (signal?.aborted || isDisposed ? failBroker('UNAVAILABLE') : undefined)
      // Asked before the acquirer, so that no window is opened for a caller who has given up, and
      // again after it, since the wait may have outlasted the call.
      assertAsked()
      const acquired = await acquireBackground(wanted.scope)
      assertAsked()
      const opened = find(wanted)
      if (opened) return opened
      // Only a report that a page shows the canvas is worth waiting for; null, or a window that
      // did not become a usable actor, fails at once.
      const isShown = acquired && 'kind' in acquired && acquired.kind === 'visible'
      return isShown ? waitFor(wanted, signal) : failBroker('CANVAS_NOT_VISIBLE')
    },
    retire(pageId) {
      if (registered.has(pageId)) retiring.add(pageId)
      return Object.freeze<Retirement>({ drain: () => drain(pageId) })
    },
    revoke,
    onRevoked: (listener) => void revocationListeners.add(listener),
    bindBackgroundAcquirer: (acquire) => void (acquireBackground = acquire),
    dispose() {
      isDisposed = true
      for (const pageId of registered.keys()) revoke(pageId)
    },
  })
}
