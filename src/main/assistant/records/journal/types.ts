import type { JsonValue } from '#shared/kit/canonical-json.ts'
import type { HarnessToolCall, HarnessToolOutcome, HarnessToolPreparation } from '../tools/types.ts'

// The journal of one task: every step of the kernel stands here before it takes effect.

export const MAX_JOURNAL_VERSION = 2048

export const TASK_END_STATUSES = ['completed', 'failed', 'needs-review', 'stopped'] as const
export type TaskEndStatus = (typeof TASK_END_STATUSES)[number]

export interface HarnessTurnMessage {
  readonly text: string
  readonly toolCalls: readonly HarnessToolCall[]
}

export interface GoalApplicationPayload {
  readonly revision: number
  readonly sourceMessageId: string
  readonly body: string
  readonly sourceMessageDigest: string
  readonly afterTurnId: string | null
}

/** The payload of each event type, with exactly these keys. */
export interface HarnessEventPayloads {
  readonly 'task-started': { readonly messages: readonly JsonValue[] }
  readonly 'stop-requested': Readonly<Record<string, never>>
  readonly 'turn-started': { readonly id: string; readonly index: number }
  readonly 'model-response-paused': { readonly id: string }
  readonly 'model-response-resumed': { readonly id: string }
  readonly 'turn-result': { readonly id: string; readonly message: HarnessTurnMessage }
  readonly 'model-confirmation-required': { readonly id: string; readonly confirmationId: string }
  readonly 'tool-preparation-started': { readonly callId: string }
  readonly 'tool-prepared': { readonly callId: string; readonly prepared: HarnessToolPreparation }
  readonly 'tool-started': { readonly callId: string; readonly prepared: HarnessToolPreparation }
  readonly 'tool-result': { readonly callId: string; readonly result: HarnessToolOutcome }
  readonly 'task-ended': { readonly status: TaskEndStatus; readonly reason: string | null }
  readonly 'goal-input-applied': GoalApplicationPayload
}

export type HarnessEventType = keyof HarnessEventPayloads

export type HarnessJournalEvent<Type extends HarnessEventType = HarnessEventType> = {
  readonly [Each in Type]: {
    readonly taskId: string
    readonly type: Each
    readonly payload: HarnessEventPayloads[Each]
  }
}[Type]

/** Where the run's journal keeps the event of one version. */
export interface HarnessJournalEntry {
  readonly version: number
  readonly sequence: number
  readonly eventDigest: string
}

export interface HarnessJournalSnapshot {
  /** The number of events. */
  readonly version: number
  readonly events: readonly HarnessJournalEvent[]
  readonly records?: readonly HarnessJournalEntry[]
  /** Added when it is read: the run has a stop intent or is settled. */
  readonly stopRequested?: boolean
}

export type HarnessPhase = 'idle' | 'working' | 'waiting-confirmation' | 'waiting-recovery' | TaskEndStatus

export interface HarnessTurn {
  readonly id: string
  readonly index: number
  /** Absent until the turn has its verified answer. */
  readonly response?: HarnessTurnMessage
  readonly confirmationId?: string
  /** The turn's outcome could not be observed, and nobody observes it now. */
  readonly paused: boolean
}

export interface HarnessToolCallState {
  readonly callId: string
  readonly prepared?: HarnessToolPreparation
  readonly started: boolean
  readonly result?: HarnessToolOutcome
}

/** What the journal's events add up to. */
export interface HarnessJournalState {
  readonly version: number
  readonly phase: HarnessPhase
  readonly terminal: { readonly status: TaskEndStatus; readonly reason: string | null } | null
  readonly stopped: boolean
  readonly turns: readonly HarnessTurn[]
  readonly toolCalls: Readonly<Record<string, HarnessToolCallState>>
  /** Rejections without effect, counted back from the latest result. A goal application starts the count anew. */
  readonly consecutiveRejections: number
  readonly goalApplications: readonly GoalApplicationPayload[]
}

/** What the journal is written through; `duplicate`: another writer stored the very same event there. */
export interface HarnessJournalPort {
  readonly load: (taskId: string) => Promise<HarnessJournalSnapshot>
  readonly append: (
    taskId: string,
    expectedVersion: number,
    event: HarnessJournalEvent,
  ) => Promise<HarnessJournalSnapshot & { readonly duplicate: boolean }>
}
