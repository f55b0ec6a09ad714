import type { HostApplication, HostDialogs, HostPage, HostWindow } from '#desktop/host.ts'
import { CLOSE_SAVE_CHANNELS, type CloseAction } from '#shared/bridge/close-save.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { confirmCloseAfterSaveFailure, runInteractiveCloseSave } from './interactive-close.ts'
import { openExchange } from './page-exchange.ts'
import { closeSaveResult, runRendererSaveRequest, type CloseSaveReason, type CloseSaveResult } from './save-request.ts'
import { createSavedExits, type SavedExits } from './saved-exit.ts'

export interface CloseSaveNeeds {
  readonly registrar: Pick<Registrar, 'on'>
  readonly dialogs: Pick<HostDialogs, 'showMessage'>
  readonly application: Pick<HostApplication, 'relaunch' | 'exit'>
  /** An attempt to close or hide is over and the window still exists. */
  readonly onWindowKept: () => void
}

export interface CloseOptions {
  readonly timeoutMs?: number
  /** False: never go on after a failed save on which the page cannot decide. */
  readonly confirm?: boolean
  /** Decides in place of the native dialog. */
  readonly onEmergencySaveFailure?: (
    window: HostWindow,
    reason: CloseSaveReason,
    action: CloseAction,
  ) => Promise<boolean>
}

export interface CloseSave extends SavedExits {
  /** A plain save, which asks the user nothing and closes nothing. */
  readonly requestRendererSaveBeforeClose: (window: HostWindow | null, timeoutMs?: number) => Promise<CloseSaveResult>
  readonly requestRendererSaveBeforeUpdate: (
    window: HostWindow | null,
    askingPage: HostPage | null,
    timeoutMs?: number,
  ) => Promise<CloseSaveResult>
  /** Answers whether the restart was started. `beforeRestart` can still call it off. */
  readonly restartAppAfterRendererSave: (
    window: HostWindow | null,
    beforeRestart?: () => boolean | Promise<boolean>,
  ) => Promise<boolean>
  /** Hides or destroys the window once its page has saved or the user has said to go on. False: it stays. */
  readonly runWindowCloseSaveTransaction: (
    window: HostWindow | null,
    action: CloseAction,
    options?: CloseOptions,
  ) => Promise<boolean>
  /** Turns every attempt to close the window into a transaction. */
  readonly attachAppCloseSaveGuard: (window: HostWindow, resolveAction: () => CloseAction) => void
}

const isLive = (window: HostWindow | null): window is HostWindow => window !== null && !window.isDestroyed()

export function createCloseSave({ registrar, dialogs, application, onWindowKept }: CloseSaveNeeds): CloseSave {
  const { keepProof, ...exits } = createSavedExits()
  // A window has one transaction at a time: a second of the same kind joins it, one of the other kind is refused.
  const saves = new WeakMap<HostWindow, Promise<CloseSaveResult>>()
  const closes = new WeakMap<HostWindow, Promise<boolean>>()

  function joinOrStart<Answer>(
    running: WeakMap<HostWindow, Promise<Answer>>,
    window: HostWindow,
    work: () => Promise<Answer>,
  ): Promise<Answer> {
    const joined = running.get(window)
    if (joined) return joined
    exits.invalidateRendererSavedExit(window)
    const started = work().finally(() => running.delete(window))
    running.set(window, started)
    return started
  }

  async function save(window: HostWindow, timeoutMs?: number): Promise<CloseSaveResult> {
    const exchange = openExchange(registrar, window)
    if (!exchange) return closeSaveResult('renderer-unavailable')
    const result = await runRendererSaveRequest(exchange, timeoutMs)
    if (result.ok) keepProof(window, exchange, result)
    // A confirmed save does not decide to exit: a step after it may still fail.
    exchange.tell(CLOSE_SAVE_CHANNELS.onCloseSaveSettled, { action: 'exit', outcome: 'stay' })
    return result
  }

  async function close(window: HostWindow, action: CloseAction, options: CloseOptions): Promise<boolean> {
    const exchange = openExchange(registrar, window)
    const ask = options.onEmergencySaveFailure ?? confirmCloseAfterSaveFailure.bind(null, dialogs)
    const onEmergency = async (reason: CloseSaveReason) =>
      options.confirm !== false && ask(window, reason, action).catch(() => false)
    const goesAhead = await runInteractiveCloseSave({
      window,
      exchange,
      action,
      timeoutMs: options.timeoutMs,
      onEmergency,
    })
    exchange?.tell(CLOSE_SAVE_CHANNELS.onCloseSaveSettled, { action, outcome: goesAhead ? 'continue' : 'stay' })
    if (!goesAhead) return false
    if (action === 'hide') window.hide()
    else window.destroy()
    return true
  }

  const requestRendererSaveBeforeClose: CloseSave['requestRendererSaveBeforeClose'] = async (window, timeoutMs) => {
    if (!isLive(window)) return closeSaveResult('window-missing')
    if (closes.has(window)) return closeSaveResult('close-in-progress')
    return joinOrStart(saves, window, () => save(window, timeoutMs))
  }

  const runWindowCloseSaveTransaction: CloseSave['runWindowCloseSaveTransaction'] = async (
    window,
    action,
    options = {},
  ) => {
    if (!isLive(window)) return true
    const wentAhead = !saves.has(window) && (await joinOrStart(closes, window, () => close(window, action, options)))
    if (!window.isDestroyed()) onWindowKept()
    return wentAhead
  }

  const restartAppAfterRendererSave: CloseSave['restartAppAfterRendererSave'] = async (window, beforeRestart) => {
    const result = await requestRendererSaveBeforeClose(window)
    if (!result.ok || !(await allows(beforeRestart))) return false
    if (!window || !exits.finalizeRendererSavedExit(window, result)) return false
    try {
      application.relaunch()
      application.exit(0)
      return true
    } catch {
      exits.cancelRendererSavedExit(window, result)
      return false
    }
  }

  return Object.freeze<CloseSave>({
    ...exits,
    requestRendererSaveBeforeClose,
    runWindowCloseSaveTransaction,
    restartAppAfterRendererSave,
    async requestRendererSaveBeforeUpdate(window, askingPage, timeoutMs) {
      const isItsPage = isLive(window) && window.page === askingPage && !askingPage.isDestroyed()
      return isItsPage ? requestRendererSaveBeforeClose(window, timeoutMs) : closeSaveResult('update-window-missing')
    },
    attachAppCloseSaveGuard(window, resolveAction) {
      window.setCloseGuard(() => void runWindowCloseSaveTransaction(window, resolveAction()))
    },
  })
}

async function allows(step: (() => boolean | Promise<boolean>) | undefined): Promise<boolean> {
  try {
    return step ? await step() : true
  } catch {
    return false
  }
}
