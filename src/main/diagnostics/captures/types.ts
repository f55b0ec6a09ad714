import type { SafeDiagnosticsCaptureCandidate } from '#shared/diagnostics/capture.ts'
import type { LocalFeedbackReport } from '#shared/diagnostics/feedback.ts'

/** Under what the page's canvas stood at one moment. Two are the same when all members are. */
export interface SafeDiagnosticsAuthority {
  readonly authorityEpoch: number
  readonly canvasId: string
  readonly grantId: string
  /** Rises with every event of the folder's ledgers. */
  readonly ledgerHighWatermark: number
  readonly locatorKey: string
  readonly primaryDigest: string
  readonly rootIdentity: string
  readonly rootPath: string
  readonly storageKind: 'project' | 'personal'
  readonly workflowFileName: string
  readonly workflowId: string
}

export interface CaptureExport {
  readonly authority: SafeDiagnosticsAuthority
  readonly candidate: SafeDiagnosticsCaptureCandidate
  readonly feedback: LocalFeedbackReport | undefined
  readonly includeServiceCorrelations: boolean
}
