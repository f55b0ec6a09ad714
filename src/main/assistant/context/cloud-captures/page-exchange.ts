import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import type { CaptureEvent, CapturePhase } from '#shared/assistant/formats/capture-events.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { pushEvent } from '#main/platform/requests/trusted-ipc.ts'
import { captureError, refuseCapture, type CaptureFailure } from './capture-rules.ts'
import type { PageLease } from './page-leases.ts'

/** One question to the page, and the one answer to it. */
export interface PageExchange {
  readonly phase: CapturePhase
  readonly succeed: (payload: UnknownRecord) => void
  readonly fail: (reason: CaptureFailure) => void
}

/** A capture asks its page one thing at a time. */
export interface AskingCapture {
  readonly captureId: string
  readonly expiresAt: number
  readonly lease: PageLease
  exchange: PageExchange | null
}

export const sendToPage = ({ lease }: Pick<AskingCapture, 'lease'>, event: CaptureEvent): boolean =>
  pushEvent(lease.page, ASSISTANT_CHANNELS.onAssistantCanvasQueryCaptureV2, event)

/** For whoever looks for the reason why tasks cannot read a canvas. It holds nothing of the canvas. */
function reportFailure(phase: CapturePhase, reason: CaptureFailure, elapsedMs: number, captureId: string): void {
  const event = 'assistant_canvas_query_capture_failure'
  const line = JSON.stringify({ event, schemaVersion: 1, phase, reason, elapsedMs: Math.max(0, elapsedMs), captureId })
  try {
    process.stderr.write(`${line}\n`)
  } catch {
    // A closed stream must not change what the caller hears.
  }
}

export function askPage(
  capture: AskingCapture,
  phase: CapturePhase,
  payload: object,
  { clock, timeoutMs }: { readonly clock: () => number; readonly timeoutMs: number },
): Promise<UnknownRecord> {
  if (capture.exchange) return refuseCapture('CONFLICT')
  const { captureId, expiresAt } = capture
  const startedAt = clock()
  return new Promise((resolve, reject) => {
    function end(settle: () => void): void {
      if (capture.exchange !== exchange) return
      clearTimeout(timer)
      capture.exchange = null
      settle()
    }
    const exchange: PageExchange = {
      phase,
      succeed: (answer) => end(() => resolve(answer)),
      fail: (reason) =>
        end(() => {
          reportFailure(phase, reason, clock() - startedAt, captureId)
          reject(captureError(reason))
        }),
    }
    capture.exchange = exchange
    const timer = setTimeout(() => exchange.fail('TIMEOUT'), Math.max(0, Math.min(timeoutMs, expiresAt - startedAt)))
    if (!sendToPage(capture, { phase, captureId, payload: payload as UnknownRecord })) exchange.fail('SEND_FAILED')
  })
}
