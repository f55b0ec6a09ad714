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

export const RUN_STATUSES = ['idle', 'running', 'success', 'error'] as const
export const RUN_OUTCOMES = [
  'content-updated',
  'same-content',
  'completed-unverified',
  'cloud-failed',
  'identity-rejected',
  'recoverable-sync',
  'submission-uncertain',
  'input-changed',
] as const

export interface CapturedImageNode {
  readonly nodeId: string
  readonly runStatus: (typeof RUN_STATUSES)[number]
  /** Since its last run. */
  readonly inputChanged: boolean
  readonly generationAttemptId?: string
  readonly taskId?: string
  readonly assetId?: string
  readonly runOutcomeCode?: (typeof RUN_OUTCOMES)[number]
  readonly contentChanged?: boolean
  readonly presentationExact?: boolean
}

/** What the page shows, taken under the boundary that it was given. */
export interface SafeDiagnosticsCaptureCandidate {
  readonly schemaVersion: 1
  readonly captureBoundary: string
  readonly semanticRevisionBefore: number
  readonly semanticRevision: number
  readonly semanticRevisionAfter: number
  readonly mountKey: string
  readonly scopeKey: string
  readonly nodeCount: number
  readonly edgeCount: number
  readonly imageNodes: readonly CapturedImageNode[]
}

export interface CaptureExport {
  readonly authority: SafeDiagnosticsAuthority
  readonly candidate: SafeDiagnosticsCaptureCandidate
  readonly feedback: LocalFeedbackReport | undefined
  readonly includeServiceCorrelations: boolean
}
