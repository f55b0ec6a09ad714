import type { UpdatePhase } from '#shared/updates/attempt.ts'

/** A build that the service offers, with every field checked. */
export interface AppUpdateCandidate {
  readonly appId: 'tessary_corvelune'
  readonly buildCommit: string
  readonly channel: 'unified'
  readonly differential: { readonly enabled: false; readonly reason: string; readonly strategy: string }
  readonly downloadUrl: string
  readonly etag?: string
  readonly latestVersion: string
  readonly platform: 'win32'
  readonly sha256: string
  readonly signatureStatus: 'trusted' | 'unsigned'
  readonly sizeBytes?: number
}

export interface UpdateFailure {
  readonly code: string
  readonly message: string
  readonly nextAction: string
  readonly retryable: boolean
}

export interface UpdateAckDemand {
  readonly path: string
  readonly timeoutMs: number
  readonly token: string
}

export interface ExpectedBuild {
  readonly buildCommit: string
  readonly channel: string
}

export interface UpdateHelperIdentity {
  readonly buildSha256: string
  readonly manifestSha256: string
  readonly outcomePath: string
  readonly pid: number
  readonly readyPath: string
}

/** The attempt that the helper started this version for, by the switches of that start. */
export interface UpdateAckOptions {
  readonly attemptId: string
  readonly transactionPath: string
}

/** One attempt: the file `transaction.json` in a folder of its own. */
export interface AppUpdateTransaction {
  readonly schemaVersion: 1
  readonly attemptId: string
  readonly appId: string
  readonly channel: string
  readonly platform: string
  readonly fromVersion: string
  readonly toVersion: string
  readonly installRoot: string
  readonly targetExeName: string
  readonly candidate: Pick<
    AppUpdateCandidate,
    'buildCommit' | 'downloadUrl' | 'etag' | 'latestVersion' | 'sha256' | 'signatureStatus' | 'sizeBytes'
  >
  readonly expected: ExpectedBuild
  readonly ack: UpdateAckDemand
  readonly download: {
    readonly transferredBytes: number
    readonly totalBytes?: number
    readonly percent?: number
    readonly resumed: boolean
    readonly retryCount: number
  }
  readonly phase: UpdatePhase
  readonly error: UpdateFailure | null
  readonly helper?: UpdateHelperIdentity & { readonly outcomeStatus?: string; readonly outcomeReasonCode?: string }
  readonly createdAt: string
  readonly updatedAt: string
}

/** The journal of attempts, `createAppUpdateJournal`. */
export interface AppUpdateJournal {
  transactionDirectory(attemptId: string): string
  read(attemptId: string): Promise<AppUpdateTransaction>
  write(transaction: AppUpdateTransaction): Promise<void>
  /** The most recently updated first. */
  list(): Promise<AppUpdateTransaction[]>
  /** Gives an attempt the installer that a finished one for the same build has kept, so that it need not come again. */
  takeKeptInstaller(transaction: AppUpdateTransaction): Promise<void>
  prune(): Promise<void>
}

export interface UpdateDownloadProgress {
  readonly phase: 'downloading' | 'verifying' | 'helper_preparing'
  readonly percent?: number
  readonly resumed: boolean
  readonly totalBytes?: number
  readonly transferredBytes: number
}

/** The installer is verified and the helper waits; the running version is unchanged. */
export interface PreparedAppUpdate {
  readonly ok: true
  readonly ack: UpdateAckDemand
  readonly expected: ExpectedBuild
  readonly helper: UpdateHelperIdentity
  readonly helperPath: string
  readonly helperReady: true
  readonly installerPath: string
  readonly latestVersion: string
  readonly sha256Verified: true
  readonly size: number
}

export interface PrepareAppUpdateContext {
  readonly attemptId: string
  readonly transactionDirectory: string
  readonly journal: Pick<AppUpdateJournal, 'read'>
  readonly documentsPath?: string
  readonly allowedRoot?: string
  readonly signal?: AbortSignal
  readonly helperSourcePath?: string
  readonly helperBuildIdentityPath?: string
}

/** The three steps that hand an installation to the helper; `createAppUpdateHandoff` makes them. */
export interface AppUpdateHandoff {
  prepareAppUpdateInstall(
    request: Pick<AppUpdateCandidate, 'latestVersion' | 'sha256' | 'downloadUrl' | 'etag' | 'sizeBytes'>,
    onProgress: ((progress: UpdateDownloadProgress) => void) | undefined,
    context: PrepareAppUpdateContext,
  ): Promise<PreparedAppUpdate>
  /**
   * True once the helper has taken over, so that the application may exit. False does not say that nothing happens:
   * when `helper-handoff.json` lies in the attempt's folder, the helper may install all the same.
   */
  launchPreparedAppUpdateInstall(
    helperPath: string,
    context: { readonly attemptId: string; readonly prepared: PreparedAppUpdate },
  ): Promise<boolean>
  /** True when no prepared helper of the attempt runs any more. */
  cancelPreparedAppUpdateInstall(prepared: PreparedAppUpdate, context: { readonly attemptId: string }): Promise<boolean>
}
