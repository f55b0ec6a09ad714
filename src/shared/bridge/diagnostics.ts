import type { SafeFailure } from '#shared/diagnostics/failures.ts'
import type { LocalFeedbackReport } from '#shared/diagnostics/feedback.ts'
import { request, type Result } from './channel.ts'

// What a page asks of diagnostics. Exports and captures answer a failure with its code alone. The page's reports of
// generated results travel with the channels of generation.

type Answer<Fields> = ({ readonly ok: true } & Fields) | SafeFailure

export interface Archived {
  readonly archiveName: string
  readonly sizeBytes: number
  readonly evidenceTruncated: boolean
  /** The archive is there, but the file manager did not show it. */
  readonly revealFailed: boolean
}

export interface FeedbackArchived extends Archived {
  readonly feedbackId: string
  readonly diagnosticsIncluded: boolean
  readonly assistantAvailability?: string
}

export interface CaptureTicket {
  readonly captureToken: string
  /** What the page's capture has to carry. */
  readonly captureBoundary: string
}

export interface CaptureCompletion {
  readonly captureToken: string
  readonly candidate: object
  readonly feedback?: LocalFeedbackReport
  /** The user's consent that the service's own ids go along. */
  readonly includeServiceCorrelations?: true
}

/** With feedback, the archive is the feedback's. */
export type CaptureReceipt = Archived & Partial<FeedbackArchived>

export interface PresentationObservation {
  readonly nodeId: string
  readonly contentSha256: string
  readonly stage: 'media-source-ready' | 'media-render-frame' | 'image-render-frame' | 'failed'
}

export interface Done {
  readonly ok: boolean
}

/** Without a status, another file operation holds the project: the request may be sent again. */
type ProjectResult<Fields = object> = Result<Fields, { readonly status?: 'not-project-scope' }>
type ProjectRecord = [projectFolderPath: string, record: object, retainCount?: number]

export const DIAGNOSTICS_CHANNELS = Object.freeze({
  exportFeedback: request<[LocalFeedbackReport], Answer<FeedbackArchived>>('desktop:export-feedback'),
  exportGenerationDiagnostics: request<
    [{ readonly includeServiceCorrelations: true }],
    Answer<Archived & { readonly availability: string }>
  >('desktop:export-generation-diagnostics'),
  recordPresentationObservation: request<[PresentationObservation], Done>('desktop:record-presentation-observation', {
    grant: 'rootGrantId',
  }),

  /** Save first: a capture is refused when its canvas was saved since. */
  beginDiagnosticsCapture: request<[object], CaptureTicket | SafeFailure>('desktop:begin-diagnostics-capture', {
    grant: 'rootGrantId',
  }),
  completeDiagnosticsCapture: request<[CaptureCompletion], Answer<CaptureReceipt>>(
    'desktop:complete-diagnostics-capture',
  ),

  beginDiagnosticActivity: request<[object], Done & { readonly activityToken?: string }>(
    'desktop:begin-diagnostic-activity',
    { grant: 'rootGrantId' },
  ),
  recordDiagnosticActivity: request<[{ readonly activityToken: string; readonly events: readonly object[] }], Done>(
    'desktop:record-diagnostic-activity',
  ),

  // The canvas that the page shows. For developer accounts.
  openCanvasDiagnostics: request<[object], Done>('desktop:open-canvas-diagnostics', { grant: 'rootGrantId' }),
  clearCanvasDiagnostics: request<[object], Done>('desktop:clear-canvas-diagnostics', { grant: 'rootGrantId' }),

  // The developer files of a project.
  saveRunDiagnostic: request<
    ProjectRecord,
    ProjectResult<{ readonly runPath: string; readonly removedRuns: readonly string[] }>
  >('desktop:save-run-diagnostic'),
  saveChatDiagnostic: request<
    ProjectRecord,
    ProjectResult<{ readonly chatPath: string; readonly removedChats: readonly string[] }>
  >('desktop:save-chat-diagnostic'),
  saveRendererDiagnostic: request<
    ProjectRecord,
    ProjectResult<{ readonly eventPath: string; readonly removedRendererEvents: readonly string[] }>
  >('desktop:save-renderer-diagnostic'),
  saveCanvasSnapshotDiagnostic: request<
    ProjectRecord,
    ProjectResult<{ readonly snapshotPath: string; readonly removedCanvasSnapshots: readonly string[] }>
  >('desktop:save-canvas-snapshot-diagnostic'),
  clearProjectDiagnostics: request<[projectFolderPath: string], ProjectResult>('desktop:clear-project-diagnostics'),
  exportProjectDiagnostics: request<
    [projectFolderPath: string],
    ProjectResult<{
      readonly diagnosticsPath: string
      readonly exportedAt: string
      readonly canvasSnapshotCount: number
      readonly generationTraceCount: number
      readonly rendererEventCount: number
      readonly sizeBytes: number
      readonly zipPath: string
    }>
  >('desktop:export-project-diagnostics'),
  openProjectDiagnostics: request<[projectFolderPath: string], ProjectResult<{ readonly diagnosticsPath: string }>>(
    'desktop:open-project-diagnostics',
  ),
})
