// One attempt to install a new version, as the main process and its page speak of it.

export const CANCELLABLE_UPDATE_PHASES = Object.freeze(['discovered', 'downloading', 'verifying', 'paused'] as const)

/** From here on the updater's helper decides how the attempt ends. */
export const HELPER_OWNED_UPDATE_PHASES = Object.freeze([
  'helper_ready',
  'saving',
  'exiting',
  'backing_up',
  'installing',
  'verifying_install',
  'waiting_for_ack',
  'rolling_back',
] as const)

export const TERMINAL_UPDATE_PHASES = Object.freeze([
  'cancelled',
  'committed',
  'failed',
  'recovery_failed',
  'rolled_back',
] as const)

export type TerminalUpdatePhase = (typeof TERMINAL_UPDATE_PHASES)[number]
export type UpdatePhase =
  | (typeof CANCELLABLE_UPDATE_PHASES)[number]
  | 'helper_preparing'
  | (typeof HELPER_OWNED_UPDATE_PHASES)[number]
  | TerminalUpdatePhase

/** All that a page sees of an attempt: no address, digest, token or path. */
export interface UpdateSnapshot {
  readonly schemaVersion: 1
  /** "idle" without an attempt; then only the first three fields of the others are there. */
  readonly phase: 'idle' | UpdatePhase
  readonly cancellable: boolean
  readonly retryable: boolean
  readonly attemptId?: string
  readonly code?: string
  readonly error?: string
  readonly nextAction?: string
  readonly fromVersion?: string
  readonly toVersion?: string
  /** 0 to 100, only while the total is known. */
  readonly percent?: number
  readonly totalBytes?: number
  readonly transferredBytes?: number
  readonly resumed?: boolean
  readonly updatedAt?: string
}

export type UpdateProgress = UpdateSnapshot & { readonly stage: UpdateSnapshot['phase'] }

/** What became of an install or a cancel. */
export type UpdateResult = UpdateSnapshot & {
  readonly ok: boolean
  /** A second click joined the first install. */
  readonly reused?: boolean
}

export interface RefusedUpdateRequest {
  readonly ok: false
  readonly code: string
  readonly error: string
  readonly retryable: boolean
}
