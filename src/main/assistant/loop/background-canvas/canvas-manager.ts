/*
 * Decides whether work on a canvas runs in the main window, in a hidden one or not at all, and
 * keeps one entry for each canvas with a hidden window. ensure answers with the visible marker, a
 * surface or null; it opens a window only for a canvas that is not shown and has live runs.
 * portsFor gives that window its canvas, its binding and, at the end, its revocation.
 * withoutWindow and releaseIdle close the window inside a handoff of the canvas app. Once dispose
 * has begun, no new window is opened.
 */
import { codedError } from '#shared/kit/errors.ts'
import { type CanvasScope, type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { HostPage, MessageEvent } from '#desktop/host.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { OwnedRuntimeRouter } from '../../store/router-types.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'
import type { BackgroundRun, MainCanvasApp } from '../canvas-tools/types.ts'
import type { BackgroundCanvasManager, BackgroundCanvasSurfaces, SurfaceHandle, SurfaceOwnerPorts } from './types.ts'

export interface CanvasManagerNeeds {
  readonly canvasApp: MainCanvasApp
  readonly runtimeStore: Pick<OwnedRuntimeRouter, 'bind'>
  readonly storage: Pick<CanvasStorageRuntime, 'currentCanvasScope'> & {
    readonly authority: Pick<CanvasStorageRuntime['authority'], 'revokeSender'>
  }
  readonly surfaces: BackgroundCanvasSurfaces
  /** The main window's page, while there is one. */
  readonly visibleEvent: () => MessageEvent | null
}

interface Entry {
  readonly canvas: CanvasScope
  readonly opening: Promise<SurfaceHandle>
}

const VISIBLE = Object.freeze({ kind: 'visible' } as const)

/** Opens a hidden window for a canvas on which work goes on while the main window shows something else. */
export function createBackgroundCanvasManager(needs: CanvasManagerNeeds): BackgroundCanvasManager {
  const { canvasApp, runtimeStore, storage, surfaces, visibleEvent } = needs
  const entries = new Map<string, Entry>()
  let isDisposed = false

  function isShown(canvas: CanvasScope): boolean {
    const event = visibleEvent()
    const shown = event && storage.currentCanvasScope(event)
    return shown ? scopeDigest(shown) === scopeDigest(canvas) : false
  }
  function forget(key: string, entry: Entry | undefined): void {
    // An opening that fails late must not delete the entry of a newer window for the same canvas.
    if (entries.get(key) === entry) entries.delete(key)
  }

  function portsFor(canvas: CanvasScope, { scope: run }: BackgroundRun) {
    function assertHidden(): void {
      if (isDisposed || isShown(canvas)) throw codedError('BACKGROUND_CANVAS_BECAME_VISIBLE')
    }
    return async ({
      surfaceId,
      sender,
    }: {
      readonly surfaceId: string
      readonly sender: HostPage
    }): Promise<SurfaceOwnerPorts> => {
      const frame = sender.mainFrame()
      if (!frame) throw codedError('BACKGROUND_CANVAS_CLOSED')
      const prepared = await canvasApp.prepareBackgroundSurface(run, { sender, frame })
      const { activation, payload, rootPath, scope } = prepared
      const { draft, workflow } = payload
      // Nothing to wait for until retirement begins; beginRetirement swaps in the drain that the
      // canvas app returns, and the port below looks it up at call time.
      let drain = () => Promise.resolve()
      return {
        bootstrap: {
          activation,
          payload,
          session: {
            surfaceId,
            scope,
            rootPath,
            title: workflow.title || '画布',
            draft: draft as never,
            artifactItems: [],
          },
        },
        async attach(event) {
          assertHidden()
          const { bindingRevision } = await runtimeStore.bind(event, canvas)
          // The main window can turn to this canvas while bind is awaited, so the check is
          // repeated before the page is attached.
          assertHidden()
          canvasApp.attachBackground(event, canvas, bindingRevision)
        },
        beginRetirement: () => void ({ drain } = canvasApp.retireSender(sender.id)),
        drain: () => drain(),
        release() {
          canvasApp.revokeSenderId(sender.id)
          storage.authority.revokeSender(sender)
        },
      }
    }
  }

  async function close(canvas: CanvasScope): Promise<void> {
    const key = scopeDigest(canvas)
    const entry = entries.get(key)
    // A window that is still opening is waited for and then closed; if its opening failed there is
    // nothing to close.
    const surface = await entry?.opening.catch(() => null)
    await surface?.close()
    forget(key, entry)
  }

  async function ensure(run: RunScope): ReturnType<BackgroundCanvasManager['ensure']> {
    const canvas = canvasScopeOf(run)
    const key = scopeDigest(canvas)
    if (isDisposed) return null
    if (isShown(canvas)) return (await canvasApp.readBackgroundRuns(canvas)).length > 0 ? VISIBLE : null
    const known = entries.get(key)
    const surface = await known?.opening
    if (surface?.isCurrent() && canvasApp.holdsCanvas(surface.sender, canvas)) return surface
    if (surface) {
      await surface.close()
      forget(key, known)
    }

    // Runs, disposal and visibility are looked at again, as each may have changed during the
    // awaits above.
    const runs = await canvasApp.readBackgroundRuns(canvas)
    if (runs.length === 0 || isDisposed) return null
    if (isShown(canvas)) return VISIBLE
    // From here to entries.set nothing is awaited unless a handoff is under way, so two calls at
    // once cannot both open a window: the second shares the first one's opening.
    const other = entries.get(key)
    if (other) return other.opening
    // The canvas may be on its way to the shown page, or be written by somebody else.
    const handoff = canvasApp.handoffOf(canvas)
    if (handoff) {
      await handoff
      return ensure(run)
    }
    // Any live run of the canvas can carry the window: with runs A and B at work, a call for an
    // ended run C opens it through A.
    const chosen = runs.find(({ scope }) => scopeDigest(scope) === scopeDigest(run)) ?? runs[0]!
    const opening = surfaces.open({ canvasKey: chosen.canvasKey, prepare: portsFor(canvas, chosen) })
    const entry = { canvas, opening }
    entries.set(key, entry)
    opening.catch(() => forget(key, entry))
    return opening
  }
  canvasApp.bindBackgroundAcquirer(ensure)

  async function withoutWindow<Result>(
    canvas: CanvasScope,
    work: () => Result | Promise<Result>,
    whenBusy: () => Result,
  ): Promise<Result> {
    const isWanted = async () => !isShown(canvas) && (await canvasApp.readBackgroundRuns(canvas)).length > 0
    if (!entries.has(scopeDigest(canvas)) && !(await isWanted())) return work()
    // Tells a handoff that was refused from a failure of the close or the work: until closeAndWork
    // starts, an error means busy, and after that it is thrown on.
    let isOurs = false
    const closeAndWork = async () => {
      isOurs = true
      await close(canvas)
      return work()
    }
    return canvasApp.withHandoff([canvas], closeAndWork).catch((error: unknown) => {
      if (isOurs) throw error
      return whenBusy()
    })
  }

  return Object.freeze<BackgroundCanvasManager>({
    ensure,
    close,
    withoutWindow,
    hasAny: () => entries.size > 0,
    has: (canvas) => entries.has(scopeDigest(canvas)),
    async releaseIdle() {
      for (const { canvas } of entries.values()) {
        const runs = await canvasApp.readBackgroundRuns(canvas)
        if (runs.length === 0) await canvasApp.withHandoff([canvas], () => close(canvas))
      }
    },
    async dispose() {
      // Set first, so that an ensure that is still awaiting opens nothing behind the loop.
      isDisposed = true
      for (const { canvas } of entries.values()) await close(canvas)
      await surfaces.dispose()
    },
  })
}
