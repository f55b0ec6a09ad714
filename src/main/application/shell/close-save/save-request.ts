import { CLOSE_SAVE_CHANNELS, type CloseAction } from '#shared/bridge/close-save.ts'
import { finiteOr } from '#shared/kit/values.ts'
import { firstOutcome } from '../first-outcome.ts'
import type { PageExchange } from './page-exchange.ts'

export const DEFAULT_CLOSE_SAVE_TIMEOUT_MS = 12_000

const REASONS = {
  completed: { ok: true, rendererResponsive: true },
  'save-failed': { ok: false, rendererResponsive: true },
  timeout: { ok: false, rendererResponsive: false },
  'renderer-unavailable': { ok: false, rendererResponsive: false },
  'close-in-progress': { ok: false, rendererResponsive: false },
  'window-missing': { ok: true, rendererResponsive: false },
  'update-window-missing': { ok: false, rendererResponsive: false },
} as const

export type CloseSaveReason = keyof typeof REASONS

/** The very object of a confirmed save is what later proves it: an equal copy proves nothing. */
export interface CloseSaveResult {
  readonly ok: boolean
  readonly reason: CloseSaveReason
  readonly rendererResponsive: boolean
  /** Empty when no request was sent. */
  readonly requestId: string
}

export function closeSaveResult(reason: CloseSaveReason, requestId = ''): CloseSaveResult {
  return Object.freeze({ ...REASONS[reason], reason, requestId })
}

/** Asks the page to save and waits for its confirmation. */
export async function runRendererSaveRequest(
  exchange: PageExchange,
  limitMs: number | undefined,
  action?: CloseAction,
): Promise<CloseSaveResult> {
  const timeoutMs = Math.max(1, finiteOr(limitMs, DEFAULT_CLOSE_SAVE_TIMEOUT_MS))
  const reason = await firstOutcome<CloseSaveReason>(({ finish, keep, after }) => {
    keep(
      exchange.hear(CLOSE_SAVE_CHANNELS.completeCloseSave, ({ ok }) =>
        finish(ok === true ? 'completed' : 'save-failed'),
      ),
    )
    keep(exchange.onPageLost(() => finish('renderer-unavailable')))
    after(timeoutMs, () => finish('timeout'))
    const ask = () => exchange.tell(CLOSE_SAVE_CHANNELS.onCloseSaveRequest, { timeoutMs, ...(action && { action }) })
    // A page that is still loading does not hear the first time.
    keep(exchange.onPageLoaded(ask))
    if (!ask()) finish('renderer-unavailable')
  })
  return closeSaveResult(reason, exchange.requestId)
}
