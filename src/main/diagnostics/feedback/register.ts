/*
 * Connects the feedback export to its channel and allows each page one export at a time. A request
 * must pass the frame check and the cleaning of its report before it can occupy the page's slot.
 */
import { DIAGNOSTICS_CHANNELS } from '#shared/bridge/diagnostics.ts'
import { diagnosticsFailure, safeFailure } from '#shared/diagnostics/failures.ts'
import { cleanFeedbackReport } from '#shared/diagnostics/feedback.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { exportLocalFeedback, type FeedbackAnswer, type FeedbackOptions } from './local-feedback.ts'

export interface FeedbackNeeds extends FeedbackOptions {
  readonly assertTrustedFeedbackFrame: (event: PageEvent) => void
}

export function registerFeedback(registrar: Registrar, needs: FeedbackNeeds): void {
  const busyPages = new Set<number>()

  async function exportFrom(event: PageEvent, request: unknown): Promise<FeedbackAnswer> {
    needs.assertTrustedFeedbackFrame(event)
    const report = cleanFeedbackReport(request)
    const { id } = event.sender
    if (busyPages.has(id)) throw diagnosticsFailure('SAFE_DIAGNOSTICS_BUSY')
    // Nothing is awaited between the test and this line, so two requests cannot both get through.
    busyPages.add(id)
    try {
      return await exportLocalFeedback(needs, report)
    } finally {
      // Frees the slot after failure too; a request refused as busy never gets here, so it cannot
      // release another's slot.
      busyPages.delete(id)
    }
  }

  registrar.handle(DIAGNOSTICS_CHANNELS.exportFeedback, (event, request) =>
    exportFrom(event, request).catch(safeFailure),
  )
}
