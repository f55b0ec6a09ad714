import type { UnknownRecord } from '#shared/kit/values.ts'
import type { Continuation, TaskGrant, TaskStatus } from './wire-records.ts'

/** What one turn showed of itself at its newest revision. */
export interface WatermarkTurn {
  readonly revision: number
  /** Null until the turn was seen ended. */
  readonly terminal: UnknownRecord | null
  readonly view: UnknownRecord
}

/** The newest funding decision that the service has shown for a task. */
export interface FundingWatermark {
  readonly schema: `main-funding-watermark-v${1 | 2 | 3}`
  readonly taskId: string
  readonly authorization: TaskGrant
  readonly expiresAt: string
  readonly fundingRevision: number
  readonly fundingUpdatedAt: string | null
  readonly continuation: Continuation | null
  /** The task was seen closed. It never opens again. */
  readonly sealed: boolean
  readonly task: TaskStatus | null
  /** By the service's turn id. */
  readonly turns: Readonly<Record<string, WatermarkTurn>>
}
