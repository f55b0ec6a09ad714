import type { CaptureCompletion, CaptureReceipt } from '#shared/bridge/diagnostics.ts'
import { type SafeFailure, safeFailure } from '#shared/diagnostics/failures.ts'
import { withRetries } from '#shared/kit/waiting.ts'
import { createSafeDiagnosticsCapture } from '#pages/canvas/features/tools/diagnostics/safe-capture.ts'
import type { App } from '../../app.ts'
import type { ShownCanvas } from '../../stage/shown-canvas.ts'

export type CaptureWishes = Pick<CaptureCompletion, 'feedback' | 'includeServiceCorrelations'>

type Answer = ({ readonly ok: true } & CaptureReceipt) | SafeFailure

const MAX_TRIES = 3
const PAUSE_MS = 600
/** A save or a generation came in between; the next moment may be quieter. */
const PASSING_CODES = ['SAFE_DIAGNOSTICS_AUTHORITY_STALE', 'SAFE_DIAGNOSTICS_AUTHORITY_BUSY']

const scopeOf = ({ identity }: ShownCanvas): string =>
  identity.storageKind === 'personal' ? `personal:${identity.canvasId}` : `project:${identity.workflowId}`

/**
 * Exports what page and main process know of the shown canvas, alone or with the user's feedback. The canvas is saved
 * first, as a save during the capture ends it. One that cannot be saved is captured all the same: that is when it matters.
 */
export async function exportCanvasDiagnostics(
  { bridge, stage }: Pick<App, 'bridge' | 'stage'>,
  wishes: CaptureWishes = {},
): Promise<Answer> {
  const shown = () => stage.getSnapshot().shown
  const canvas = shown()
  if (!canvas) return safeFailure(undefined)
  await canvas.saveAll().catch(() => false)
  await canvas.keepGrant()

  async function exportOnce(): Promise<Answer> {
    const ticket = await bridge.beginDiagnosticsCapture({})
    if (!('captureToken' in ticket)) return ticket
    const capture = createSafeDiagnosticsCapture({
      mountKey: canvas!.mountKey,
      scopeKey: scopeOf(canvas!),
      getMountKey: () => shown()?.mountKey ?? '',
      getScopeKey: () => (shown() ? scopeOf(shown()!) : ''),
      flushDraft: canvas!.session.flushDraft,
      getSnapshot: canvas!.session.sceneStore.getSnapshot,
    })
    const { captureToken, captureBoundary } = ticket
    return bridge.completeDiagnosticsCapture({ captureToken, candidate: capture(captureBoundary), ...wishes })
  }

  return withRetries({
    attempt: () => exportOnce().catch(safeFailure),
    pauseAfter: (outcome, count) => {
      const answer = outcome.status === 'fulfilled' && outcome.value
      return answer && !answer.ok && count < MAX_TRIES && PASSING_CODES.includes(answer.errorCode)
        ? PAUSE_MS
        : undefined
    },
  })
}
