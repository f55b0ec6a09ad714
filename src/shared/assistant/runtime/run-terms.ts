// The words in which both sides speak of a run and its items.

export const RUN_KINDS = Object.freeze([
  'discussion',
  'readonly',
  'deterministic-action',
  'model-task',
  'run-control',
] as const)

export const TERMINAL_STATUSES = Object.freeze(['succeeded', 'failed', 'canceled', 'recovery-required'] as const)

export const RUN_STATUSES = Object.freeze([
  'created',
  'preparing-context',
  'waiting-model',
  'waiting-recovery',
  'waiting-clarification',
  'planning',
  'waiting-confirmation',
  'executing',
  'verifying',
  ...TERMINAL_STATUSES,
] as const)

export const ITEM_KINDS = Object.freeze(['reasoning', 'plan', 'tool', 'result', 'final-answer'] as const)

export const ITEM_SOURCES = Object.freeze([
  'provider-reasoning-content',
  'provider-reasoning-summary',
  'provider-answer',
  'provider-tool-request',
  'harness-understanding',
  'harness-plan',
  'tool-owner',
  'canvas-execution-owner',
] as const)

export const FINISH_REASONS = Object.freeze([
  'stop',
  'length',
  'tool-complete',
  'failed',
  'canceled',
  'atomic',
] as const)

/** Runs of the agent loop inside the main process; any other run names no protocol. */
export const MAIN_HARNESS_PROTOCOL = 'main-harness-v1'

export type RunKind = (typeof RUN_KINDS)[number]
export type TerminalStatus = (typeof TERMINAL_STATUSES)[number]
export type RunStatus = (typeof RUN_STATUSES)[number]
export type ItemKind = (typeof ITEM_KINDS)[number]
export type ItemSource = (typeof ITEM_SOURCES)[number]
export type FinishReason = (typeof FINISH_REASONS)[number]

/** Counts are there only as far as they were reported. */
export interface TokenUsage {
  readonly status: 'reported' | 'unknown'
  readonly inputTokens?: number
  readonly outputTokens?: number
  readonly cachedInputTokens?: number
  readonly totalTokens?: number
}

export interface ItemCompletion {
  readonly finishReason: FinishReason
  readonly usage: TokenUsage
  readonly completedAt: number
}
