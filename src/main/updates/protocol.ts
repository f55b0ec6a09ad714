// The files through which the application, the helper that installs and the installed version meet. They lie in the
// attempt's folder, are written whole, and count only when every field matches.
import type { ExpectedBuild, UpdateAckDemand } from './types.ts'

export const HELPER_READY_TIMEOUT_MS = 20_000
export const HELPER_ACCEPTED_TIMEOUT_MS = 20_000
export const HELPER_PARENT_EXIT_TIMEOUT_MS = 120_000
export const INSTALLER_TIMEOUT_MS = 900_000
export const ACK_TIMEOUT_MS = 120_000
export const HELPER_OUTCOME_WATCH_MARGIN_MS = 60_000
export const HELPER_OUTCOME_WATCH_TIMEOUT_MS =
  HELPER_PARENT_EXIT_TIMEOUT_MS + INSTALLER_TIMEOUT_MS + ACK_TIMEOUT_MS + HELPER_OUTCOME_WATCH_MARGIN_MS
export const HELPER_OUTCOME_WATCH_INTERVAL_MS = 250

export const OFFICIAL_UPDATE_APP_ID = 'tessary_corvelune'
export const OFFICIAL_UPDATE_CHANNEL = 'unified'

export const HELPER_FILE_NAME = 'tessary-updater-helper.exe'
export const HELPER_BUILD_FILE_NAME = 'tessary-updater-helper.build.json'

export const UPDATE_FILES = Object.freeze({
  transaction: 'transaction.json',
  manifest: 'helper-manifest.json',
  ready: 'helper-ready.json',
  handoff: 'helper-handoff.json',
  accepted: 'helper-accepted.json',
  outcome: 'helper-outcome.json',
  recoveryReady: 'helper-recovery-ready.json',
  recoveryState: 'helper-recovery-state.json',
  acknowledgement: 'ready-ack.json',
  backup: 'backup-program',
} as const)

/** What the helper is told, in the order in which it is written. */
export interface UpdateHelperManifest {
  readonly schemaVersion: 1
  readonly accepted: { readonly path: string }
  readonly ack: UpdateAckDemand
  readonly appId: string
  readonly attemptId: string
  readonly backup: { readonly minimumFreeBytes: number; readonly path: string }
  readonly expected: ExpectedBuild
  readonly fromVersion: string
  readonly handoff: { readonly path: string; readonly timeoutMs: number; readonly token: string }
  readonly installRoot: string
  readonly installer: {
    readonly path: string
    readonly sha256: string
    readonly sizeBytes: number
    readonly timeoutMs: number
  }
  readonly outcome: { readonly path: string }
  readonly parent: { readonly exePath: string; readonly exitTimeoutMs: number; readonly pid: number }
  readonly ready: { readonly path: string }
  readonly recovery: {
    readonly readyPath: string
    readonly runOnceEnabled: boolean
    readonly runOnceName: string
    readonly statePath: string
  }
  readonly targetExeName: string
  readonly toVersion: string
  readonly transactionPath: string
}

interface HelperNotice {
  readonly schemaVersion: 1
  readonly attemptId: string
  readonly manifestSha256: string
  readonly helperPid: number
}

export type HelperReady = HelperNotice & { readonly status: 'ready' }
export type HelperHandoff = HelperNotice & {
  readonly committedAt: string
  readonly status: 'committed'
  readonly token: string
}
export type HelperAccepted = HelperNotice & {
  readonly status: 'accepted'
  readonly token: string
  readonly recoveryPid: number
}

export const HELPER_OUTCOME_STATUSES = Object.freeze([
  'committed',
  'failed_before_backup',
  'recovery_failed',
  'rolled_back',
] as const)

export interface HelperOutcome {
  readonly schemaVersion: 1
  readonly attemptId: string
  readonly fromVersion: string
  readonly toVersion: string
  readonly manifestSha256: string
  readonly status: (typeof HELPER_OUTCOME_STATUSES)[number]
  /** "UPDATE_" and upper-case letters, digits or underscores. */
  readonly reasonCode: string
}

/** Written by the installed version as soon as its interface is up. */
export interface UpdateReadyAck {
  readonly schemaVersion: 1
  readonly attemptId: string
  readonly token: string
  readonly appId: string
  readonly version: string
  readonly exePath: string
  readonly buildCommit: string
  readonly rendererReady: true
  readonly readyAt: string
}
