/*
 * Connects background canvas work to the desktop application: hidden windows, their manager, the
 * navigation owner, the spending notice and two page requests. A change of canvas begins with
 * `navigation.prepare`, whose span is later confirmed through `prepared` or given up through
 * `cancel`. `beforeLoad` hands both choices to its caller, while a page that leaves its canvas has
 * the span cancelled at once. Shutdown stops the idle timer and disposes of the parts in turn.
 */
import { readFileSync } from 'node:fs'
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import { type CanvasScope, runScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { DesktopHost, HostWindow, MessageEvent } from '#desktop/host.ts'
import { builtPageUrl, type Installation, standalonePath } from '#main/platform/installation.ts'
import { pushEvent, type Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { CanvasStorageLocator } from '#main/storage/grants/types.ts'
import { scopeOfPlace } from '#main/storage/grants/work/assistant-scope.ts'
import type { WithoutHiddenPage } from '#main/storage/projects/storage-needs.ts'
import type { OwnedRuntimeRouter } from '../../store/router-types.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'
import type { MainCanvasApp } from '../canvas-tools/types.ts'
import { createBackgroundCanvasManager } from './canvas-manager.ts'
import { createBackgroundCanvasSurfaces } from './canvas-windows.ts'
import { isLiveMainFrame } from './execution-surface.ts'
import { createCanvasNavigationOwner } from './navigation-owner.ts'
import { createSpendingNotice } from './spending-notice.ts'
import type { LoadHandoff } from './types.ts'

/**
 * How often idle backgrounds are looked for, not how long one may stay idle.
 */
const IDLE_CHECK_MS = 15_000
const EXECUTOR_PAGE = 'canvas-executor/canvas-executor.html'

export interface BackgroundAppNeeds {
  readonly host: Pick<DesktopHost, 'application' | 'windows'>
  readonly installation: Installation
  readonly registrar: Registrar
  readonly canvasApp: MainCanvasApp
  readonly runtimeStore: Pick<OwnedRuntimeRouter, 'bind'>
  readonly storage: Pick<
    CanvasStorageRuntime,
    'authority' | 'bindCanvasNavigationOwner' | 'currentCanvasScope' | 'inspectCanvasScope'
  >
  /**
   * A function, because the window is looked up again at each use and may be gone by then.
   */
  readonly getMainWindow: () => HostWindow | null
  readonly allowsResource: (url: string) => boolean
}

export interface BackgroundCanvasApp {
  /** Called before a canvas is handed to the page that will show it. Undefined: nothing is going on there. */
  readonly beforeLoad: (event: MessageEvent, locator: CanvasStorageLocator) => Promise<LoadHandoff | undefined>
  readonly withoutHiddenPage: WithoutHiddenPage
  /** Hears of each step of each task. */
  readonly noteStep: (canvas: CanvasScope) => void
}

/** Tasks go on when the user turns to another canvas, and their canvas is handed over when he comes back. */
export function bindBackgroundCanvasApp(needs: BackgroundAppNeeds): BackgroundCanvasApp {
  const { host, installation, registrar, canvasApp, runtimeStore, storage, getMainWindow, allowsResource } = needs
  let bridgeScript: string | undefined
  let isDisposed = false

  // Makes an event as if the visible page had sent it, for checks and pushes that no page request
  // began. Null when the window is missing or destroyed, or has no main frame.
  function visibleEvent(): MessageEvent | null {
    const window = getMainWindow()
    const sender = window && !window.isDestroyed() ? window.page : null
    const frame = sender?.mainFrame()
    return sender && frame ? { sender, frame } : null
  }
  const surfaces = createBackgroundCanvasSurfaces({
    registrar,
    openHidden: host.windows.openHidden,
    url: builtPageUrl(installation, EXECUTOR_PAGE),
    // Read from disk at first need and then kept. A failed read leaves the variable undefined, so
    // the next call tries again.
    readBridgeScript: () => (bridgeScript ??= readFileSync(standalonePath(installation, 'bridge.js'), 'utf8')),
    allowsResource,
  })
  const backgrounds = createBackgroundCanvasManager({ canvasApp, runtimeStore, storage, surfaces, visibleEvent })
  const navigation = createCanvasNavigationOwner({ canvasApp, storage, backgrounds })
  // Comes last in the chain: the manager needs the surfaces, and the navigation owner needs the
  // manager.
  storage.bindCanvasNavigationOwner(navigation)

  // Needs both a live main frame and the same canvas. Scopes are compared by digest, since two
  // objects for one canvas are not equal under `===`.
  const shows = (event: MessageEvent, canvas: CanvasScope): boolean => {
    const shown = storage.currentCanvasScope(event)
    return isLiveMainFrame(event) && shown !== undefined && scopeDigest(shown) === scopeDigest(canvas)
  }
  const spending = createSpendingNotice(
    (canvas) => {
      const event = visibleEvent()
      return event !== null && shows(event, canvas)
    },
    () => {
      // Looked up afresh, since the window may have closed after the check above; the notice is
      // then dropped.
      const event = visibleEvent()
      if (event) pushEvent(event.sender, ASSISTANT_CHANNELS.onHiddenTaskSpending, undefined)
    },
  )

  // A failed release is swallowed so that it does not surface as an unhandled rejection; the next
  // tick tries again.
  const timer = setInterval(() => void backgrounds.releaseIdle().catch(() => {}), IDLE_CHECK_MS)
  // Keeps this timer alone from holding the process open.
  timer.unref()
  // Not at the first word of quitting: the user may still call it off.
  host.application.onShutdown(async () => {
    // Set before anything is torn down, so a page that asks from now on is told that work cannot
    // continue.
    isDisposed = true
    clearInterval(timer)
    spending.dispose()
    navigation.dispose()
    // Comes after the timer and the navigation owner have stopped, because both make use of the
    // manager.
    await backgrounds.dispose()
  })

  registrar.handle(ASSISTANT_CHANNELS.canContinueInBackground, async (event, value) => {
    try {
      const run = runScope(value)
      const canvas = canvasScopeOf(run)
      if (isDisposed || !shows(event, canvas)) return { allowed: false }
      const runs = await canvasApp.readBackgroundRuns(canvas)
      const isLive = runs.some(({ scope }) => scopeDigest(scope) === scopeDigest(run))
      // The page may have turned to another canvas while the runs were read, so what it shows is
      // checked a second time.
      return { allowed: isLive && shows(event, canvas) }
    } catch {
      // A malformed scope or a failed read is answered with a plain no, so the page gets no error
      // to handle.
      return { allowed: false }
    }
  })

  /** The page shows no canvas any more: work on the last one goes on behind it. */
  registrar.handle(ASSISTANT_CHANNELS.leaveCanvas, async (event) => {
    // `null` stands for no next canvas.
    const span = await navigation.prepare(event, null)
    // Its page has nobody left who could answer a command.
    canvasApp.revokeSenderId(event.sender.id)
    // Without a span there is nothing to settle. The sender's commands are already revoked by
    // then, but its storage authority is left as it was.
    if (!span) return
    storage.authority.revokeSender(event.sender)
    // No next canvas will load to confirm the span, so it is cancelled, after the sender has lost
    // its storage authority.
    await navigation.cancel(event, span)
  })

  return Object.freeze<BackgroundCanvasApp>({
    noteStep: spending.noteStep,
    withoutHiddenPage: (place, write, whenBusy) => backgrounds.withoutWindow(scopeOfPlace(place), write, whenBusy),
    async beforeLoad(event, locator) {
      // The manager is asked first because it answers at once; the awaited look for runs is needed
      // only when it holds nothing.
      if (!backgrounds.hasAny() && !(await canvasApp.hasBackgroundRuns())) return undefined
      const span = await navigation.prepare(event, storage.inspectCanvasScope(locator))
      return Object.freeze<LoadHandoff>({
        // The locator is inspected again at this moment, so the scope passed on is the current one
        // and not the one from before the load.
        prepared: (activationId) => navigation.prepared(event, span, activationId, storage.inspectCanvasScope(locator)),
        cancel: () => navigation.cancel(event, span),
      })
    },
  })
}
