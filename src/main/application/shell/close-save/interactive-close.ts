import type { HostDialogs, HostWindow } from '#desktop/host.ts'
import {
  CLOSE_DECISIONS,
  CLOSE_SAVE_CHANNELS,
  type CloseAction,
  type CloseDecision,
} from '#shared/bridge/close-save.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { firstOutcome } from '../first-outcome.ts'
import type { PageExchange } from './page-exchange.ts'
import { runRendererSaveRequest, type CloseSaveReason } from './save-request.ts'

/** How long a page may take to show its question before it counts as hung. */
export const DISPLAY_ACK_TIMEOUT_MS = 2000

export interface InteractiveClose {
  readonly window: HostWindow
  readonly exchange: PageExchange | null
  readonly action: CloseAction
  readonly timeoutMs?: number
  /** Decides when the save failed and the page cannot ask the user. */
  readonly onEmergency: (reason: CloseSaveReason) => Promise<boolean>
}

/** Saves, and has the user decide when that fails. Answers whether the close or hide may go ahead. */
export async function runInteractiveCloseSave(close: InteractiveClose): Promise<boolean> {
  const { window, exchange, action, onEmergency } = close
  if (!exchange) return onEmergency('renderer-unavailable')
  let displayed = false
  const stopHearing = exchange.hear(CLOSE_SAVE_CHANNELS.reportAppCloseSaveDisplayed, () => (displayed = true))
  const { ok, reason, rendererResponsive } = await runRendererSaveRequest(exchange, close.timeoutMs, action)
  stopHearing()
  if (ok) return true
  // A question in a window that nobody sees would never be answered.
  if (window.isMinimized()) window.restore()
  if (!window.isVisible()) window.show()
  const decision = await requestRendererCloseDecision(close, exchange, reason, displayed && rendererResponsive)
  return decision === 'unavailable' ? onEmergency(reason) : decision === 'continue'
}

/** The user may take any time, once the page has proved that it can show the question. */
function requestRendererCloseDecision(
  { window, action }: InteractiveClose,
  exchange: PageExchange,
  failure: CloseSaveReason,
  isShowingAlready: boolean,
): Promise<CloseDecision> {
  return firstOutcome<CloseDecision>(({ finish, keep, after }) => {
    const giveUp = (): void => finish('unavailable')
    keep(
      exchange.hear(CLOSE_SAVE_CHANNELS.completeAppCloseSaveDecision, ({ decision }) => {
        if (isOneOf(decision, CLOSE_DECISIONS)) finish(decision)
      }),
    )
    keep(exchange.onPageLost(giveUp))
    keep(window.page.on('loaded', () => exchange.isCurrent() || giveUp()))
    if (!isShowingAlready) {
      keep(exchange.hear(CLOSE_SAVE_CHANNELS.reportAppCloseSaveDisplayed, after(DISPLAY_ACK_TIMEOUT_MS, giveUp)))
    }
    const reason = failure === 'save-failed' ? failure : 'renderer-unavailable'
    if (!exchange.tell(CLOSE_SAVE_CHANNELS.onCloseSaveDecision, { action, reason })) giveUp()
  })
}

const QUESTIONS = {
  exit: {
    message: '关闭前没有确认保存完成',
    detail: '当前画布没有确认保存完成。建议先留在应用稍等几秒，确认内容保存后再退出。',
    buttons: ['留在应用', '仍然退出'],
  },
  hide: {
    message: '隐藏到托盘前没有确认保存完成',
    detail: '当前画布没有确认保存完成。建议先留在应用稍等几秒，确认内容保存后再隐藏到系统托盘。',
    buttons: ['留在应用', '仍然隐藏'],
  },
} as const
const EXIT_AFTER_TIMEOUT = '当前画布保存响应超时。建议先留在应用稍等几秒，确认内容保存后再退出。'

/** True only when the user chose to go on; a dialog that cannot be shown means staying. */
export async function confirmCloseAfterSaveFailure(
  dialogs: Pick<HostDialogs, 'showMessage'>,
  window: HostWindow,
  reason: CloseSaveReason,
  action: CloseAction,
): Promise<boolean> {
  if (window.isDestroyed()) return true
  const question = {
    ...QUESTIONS[action],
    ...(action === 'exit' && reason === 'timeout' && { detail: EXIT_AFTER_TIMEOUT }),
  }
  try {
    return (await dialogs.showMessage({ parent: window, kind: 'warning', title: '保存没有完成', ...question })) === 1
  } catch {
    return false
  }
}
