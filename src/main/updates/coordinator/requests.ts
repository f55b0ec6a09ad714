/*
 * Joins the four update channels to one coordinator. A request from anything but the main window's
 * own page gets a fixed refusal and never reaches the coordinator; an accepted page joins the
 * observers, who are sent each later snapshot. The install gets a save step built from closeSave
 * and exit, which leaves the application only if the save still holds after a short wait. Failures
 * of install and cancel become answers with sanitized text, while those of the other two channels
 * pass on to the registrar.
 */
import type { DesktopHost, HostPage, HostWindow } from '#desktop/host.ts'
import { UPDATE_CHANNELS } from '#shared/bridge/updates.ts'
import type { RefusedUpdateRequest, UpdateSnapshot } from '#shared/updates/attempt.ts'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { pause } from '#shared/kit/waiting.ts'
import { type Handler, type PageEvent, pushEvent, type Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { type AppUpdateCoordinator, type CoordinatorNeeds, createAppUpdateCoordinator } from './coordinator.ts'
import type { InstallContext, SavedPage, SaveResult } from './install-run.ts'
import { sanitizeErrorMessage } from './policy.ts'

/** The page shows that it lets go before the window disappears. */
const EXIT_DELAY_MS = 200

/** The shell's saves before closing. `Saved` is a result of its own, which later proves that save. */
export interface UpdateCloseSave<Saved extends SaveResult> {
  readonly requestRendererSaveBeforeUpdate: (window: HostWindow, askingPage: HostPage) => Promise<Saved>
  /**
   * False means that the save no longer holds, and then no exit is made.
   */
  readonly finalizeRendererSavedExit: (window: HostWindow, saved: Saved) => boolean
  readonly cancelRendererSavedExit: (window: HostWindow, saved: Saved) => boolean
}

export interface UpdateSenderNeeds {
  readonly windows: Pick<DesktopHost['windows'], 'ofPage'>
  readonly getMainWindow: () => HostWindow | null
}

export interface UpdateRequestNeeds<Saved extends SaveResult>
  extends UpdateSenderNeeds, Omit<CoordinatorNeeds, 'requestSaveBeforeInstall'> {
  /**
   * Together with exit it replaces the omitted requestSaveBeforeInstall, which is built here.
   */
  readonly closeSave: UpdateCloseSave<Saved>
  readonly exit: (status: number) => void
  readonly createCoordinator?: typeof createAppUpdateCoordinator
}

/** Only the main window's page may update. */
export function resolveTrustedUpdateWindow(
  { sender }: Pick<PageEvent, 'sender'>,
  { windows, getMainWindow }: UpdateSenderNeeds,
): HostWindow | null {
  const window = sender.isDestroyed() ? null : windows.ofPage(sender)
  const isMainWindow = window !== null && window === getMainWindow() && !window.isDestroyed()
  // Belonging to the main window is not enough: the sender must be the very page that window holds
  // now.
  return isMainWindow && window.page === sender ? window : null
}

export const invalidSenderResult = (): RefusedUpdateRequest =>
  Object.freeze({
    code: 'UPDATE_SENDER_INVALID',
    error: '更新请求来源无效，已停止操作。',
    ok: false,
    retryable: false,
  })

export function sendAppUpdateProgress(page: HostPage, snapshot: UpdateSnapshot): void {
  pushEvent(page, UPDATE_CHANNELS.onUpdateProgress, { ...snapshot, stage: snapshot.phase })
}

function saveBeforeInstall<Saved extends SaveResult>(
  closeSave: UpdateCloseSave<Saved>,
  exit: (status: number) => void,
) {
  // scheduleExit is handed back even when the save failed, so the caller must look at ok before
  // using it.
  return async ({ sender, window }: InstallContext): Promise<SavedPage> => {
    const saved = await closeSave.requestRendererSaveBeforeUpdate(window, sender)
    async function scheduleExit(): Promise<boolean> {
      // The wait comes before the confirmation, so a save undone within these 200 ms is still
      // noticed. Confirming first would exit on a save that may be out of date.
      await pause(EXIT_DELAY_MS)
      if (!closeSave.finalizeRendererSavedExit(window, saved)) return false
      try {
        exit(0)
        return true
      } catch (error) {
        // The exit was already confirmed, so a throwing exit has to withdraw that before the error
        // goes on.
        closeSave.cancelRendererSavedExit(window, saved)
        throw error
      }
    }
    return { ok: saved.ok, scheduleExit }
  }
}

const failureAnswer = (failure: unknown, fallbackCode: string, retryable: boolean): RefusedUpdateRequest => ({
  code: errorCode(failure) ?? fallbackCode,
  error: sanitizeErrorMessage(errorMessage(failure)),
  ok: false,
  retryable,
})

/** For a process that is not the user's application. */
export function refuseUpdateRequests(registrar: Pick<Registrar, 'handle'>): void {
  registrar.handle(UPDATE_CHANNELS.getUpdateOffer, () => ({ ...invalidSenderResult(), updateAvailable: false }))
  registrar.handle(UPDATE_CHANNELS.getUpdateState, invalidSenderResult)
  registrar.handle(UPDATE_CHANNELS.installUpdate, invalidSenderResult)
  registrar.handle(UPDATE_CHANNELS.cancelUpdate, invalidSenderResult)
}

export function registerAppUpdateIpc<Saved extends SaveResult>(
  registrar: Pick<Registrar, 'handle'>,
  needs: UpdateRequestNeeds<Saved>,
): AppUpdateCoordinator {
  const { closeSave, exit, createCoordinator = createAppUpdateCoordinator } = needs
  const coordinator = createCoordinator({ ...needs, requestSaveBeforeInstall: saveBeforeInstall(closeSave, exit) })
  /** The pages that have asked about updates. */
  const observers = new Set<HostPage>()
  // Subscribed before recovery starts, so a page that asks meanwhile misses no snapshot. Deleting
  // the current entry while walking a Set is allowed and skips no other page.
  const stopEvents = coordinator.subscribe((snapshot) => {
    for (const page of observers) {
      if (page.isDestroyed()) observers.delete(page)
      else sendAppUpdateProgress(page, snapshot)
    }
  })
  // The next request tries a failed one again.
  coordinator.recover().catch(() => {})

  function answered<Answer, Refusal>(
    refusal: Refusal,
    answer: (context: InstallContext, request: unknown) => Promise<Answer>,
  ): Handler<Answer | Refusal> {
    return (event, request) => {
      // Looked up anew for each request, since the main window may have changed or closed since
      // the last one.
      const window = resolveTrustedUpdateWindow(event, needs)
      if (!window) return refusal
      // Added before the answer runs, so the page also hears the progress that its own request
      // causes. A page that asks twice is still held once.
      observers.add(event.sender)
      return answer({ sender: event.sender, window }, request)
    }
  }

  registrar.handle(
    UPDATE_CHANNELS.getUpdateOffer,
    answered({ ...invalidSenderResult(), updateAvailable: false }, () => coordinator.checkForUpdate()),
  )
  registrar.handle(
    UPDATE_CHANNELS.getUpdateState,
    answered(invalidSenderResult(), async () => {
      // The snapshot is read only after recovery has settled. If recovery fails, this request
      // rejects too.
      await coordinator.recover()
      return { ...coordinator.getSnapshot(), ok: true as const }
    }),
  )
  registrar.handle(
    UPDATE_CHANNELS.installUpdate,
    answered(invalidSenderResult(), (context, request) =>
      coordinator.install(request, context).catch((failure: unknown) => {
        // Object() turns null or undefined into an empty object, so reading the field cannot throw
        // whatever was rejected. Only an exact true makes the answer retryable.
        const { retryable } = Object(failure) as { readonly retryable?: unknown }
        return failureAnswer(failure, 'UPDATE_FAILED', retryable === true)
      }),
    ),
  )
  registrar.handle(
    UPDATE_CHANNELS.cancelUpdate,
    answered(invalidSenderResult(), (_context, request) =>
      coordinator.cancel(request).catch((failure: unknown) => failureAnswer(failure, 'UPDATE_CANCEL_FAILED', false)),
    ),
  )

  return Object.freeze<AppUpdateCoordinator>({
    ...coordinator,
    dispose() {
      // The pages are cut off first, so snapshots published during the disposal no longer reach
      // them.
      stopEvents()
      observers.clear()
      return coordinator.dispose()
    },
  })
}
