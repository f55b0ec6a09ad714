/*
 * Record shapes for a generation that waits at a limit, the user's answer to it, and the totals
 * checked against that limit.
 */
import type { MediaKind } from '#shared/canvas/types.ts'
import type { MaterialLimitPause } from '#shared/assistant/formats/material-limit-pause.ts'

export interface SpendingAmendment {
  readonly pauseId: string
  readonly kind: MediaKind
  /** "0" lifts the limit. */
  readonly limitPoints: string
  readonly source: 'user'
  readonly at: number
}

export interface SpendingPauseRow {
  readonly callId: string
  readonly planDigest: string
  readonly pause: MaterialLimitPause
  /**
   * Null until the user answers, and filled at most once.
   */
  readonly amendment: SpendingAmendment | null
}

/** All amounts are texts of whole micro-points. */
export interface MaterialLedger {
  readonly spentPoints: string
  readonly heldPoints: string
  readonly unresolvedPoints: string
  readonly requests: number
}
