/*
 * Describes a snapshot of the canvas as plain read-only data: two counts, three readings of a
 * semantic revision and one entry per image node. Only the list of statuses exists at run time;
 * the rest is types.
 */
import type { RunOutcomeCode } from '../canvas/types.ts'

/**
 * `as const` keeps the literals, so `runStatus` follows this list without a second union.
 */
export const CAPTURED_RUN_STATUSES = ['idle', 'running', 'success', 'error'] as const

export interface CapturedImageNode {
  readonly nodeId: string
  readonly runStatus: (typeof CAPTURED_RUN_STATUSES)[number]
  /** Since its last run. */
  readonly inputChanged: boolean
  readonly generationAttemptId?: string
  readonly taskId?: string
  readonly assetId?: string
  readonly runOutcomeCode?: RunOutcomeCode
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
