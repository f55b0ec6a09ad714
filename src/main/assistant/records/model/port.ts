import type { CancelAck, TaskCloseAck, TaskCreationFenceAck } from '#shared/assistant/model/wire-records.ts'
import type { HarnessToolCall, HarnessToolDeclaration } from '../tools/types.ts'

// What the kernel asks of the model port and gets back. In every record but the completed one `taskId` is the run id
// and `turnId` the kernel's own turn id, never the service's.

export const NOT_STARTED_REASONS = [
  'context-limit',
  'preflight-rejected',
  'funding-review-required',
  'funding-insufficient',
  'wallet-insufficient',
  'wallet-unavailable',
  'billing-protocol-required',
  /** The service made no task for the run. */
  'unavailable',
] as const

export type NotStartedReason = (typeof NOT_STARTED_REASONS)[number]

interface TurnRef {
  readonly taskId: string
  readonly turnId: string
}

export type HarnessModelResponse =
  | { readonly status: 'completed'; readonly text: string; readonly toolCalls: readonly HarnessToolCall[] }
  /** Proven never to have started. */
  | ({ readonly status: 'not-started'; readonly reason: NotStartedReason } & TurnRef)
  | ({ readonly status: 'confirmation-required'; readonly confirmationId: string } & TurnRef)
  /** Ended without a usable answer. */
  | ({ readonly status: 'failed' | 'incomplete' | 'cancelled' } & TurnRef)
  /** The turn may have been sent, and its outcome cannot be observed now. */
  | ({ readonly status: 'waiting-recovery' } & TurnRef)
  /** The service refused a request that already exists there. */
  | ({ readonly status: 'unknown'; readonly reason: 'billing-protocol-required' } & TurnRef)

/** What a read-back after a stop proves of a turn; "completed" carries no answer here. */
export interface StopReadback extends TurnRef {
  readonly status: 'completed' | 'failed' | 'incomplete' | 'cancelled' | 'unknown'
  readonly reason?: 'billing-protocol-required'
}

export interface ModelRequest extends TurnRef {
  readonly tools: readonly HarnessToolDeclaration[]
  readonly signal: AbortSignal
}

export interface ModelRecovery extends TurnRef {
  readonly signal: AbortSignal
  /**
   * Absent, it continues the turn where that is proven safe. "observe-readback" is one bounded read, which neither
   * streams nor posts; "stop-readback" proves what became of the last turn of a stopped run.
   */
  readonly purpose?: 'observe-readback' | 'stop-readback'
}

/** `dispatched` false: the service never heard of the task. */
export type ModelControlAnswer =
  | CancelAck
  | TaskCreationFenceAck
  | { readonly accepted: true; readonly dispatched: false }

/** The kernel's view of the model port. */
export interface KernelModel {
  readonly request: (input: ModelRequest) => Promise<HarnessModelResponse>
  readonly recover: (input: ModelRecovery) => Promise<HarnessModelResponse | StopReadback>
  readonly cancel: (input: TurnRef) => Promise<ModelControlAnswer>
}

export interface TurnDecisionInput {
  readonly confirmationId: string
  readonly decision: 'approve' | 'reject'
  readonly source: 'user'
}

/** `handled` false: no turn of this run has an offer of that id. */
export type TurnDecisionAnswer =
  | { readonly handled: false }
  | { readonly handled: true; readonly stopTask?: boolean; readonly refresh?: boolean }

export interface HarnessModelPort extends KernelModel {
  readonly confirmTurn: (input: TurnDecisionInput) => Promise<TurnDecisionAnswer>
  readonly close: (input?: {
    readonly taskId: string
  }) => Promise<TaskCloseAck | { readonly closed: true; readonly dispatched: false }>
}
