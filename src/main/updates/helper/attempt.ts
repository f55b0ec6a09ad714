import { createHash } from 'node:crypto'
import { existsSync, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { withRetries } from '#shared/kit/waiting.ts'
import { replaceJsonDurable } from '#main/platform/files/text-files.ts'
import { unlessMissing } from '../files/compaction.ts'
import { readJsonFile } from '../files/file-kit.ts'
import type { HelperAccepted, HelperHandoff, HelperOutcome, HelperReady, UpdateHelperManifest } from '../protocol.ts'
import type { ProgramSize } from './program-files.ts'

/** How far an attempt has come, for whoever finishes it when the helper is gone. */
export type InstallationPhase = 'exiting' | 'backing_up' | 'installing' | 'rolling_back'

/** The installed program may differ from the backup, which is whole. */
const CHANGED_PHASES = ['installing', 'rolling_back'] as const

interface RecoveryState {
  readonly schemaVersion: 1
  readonly attemptId: string
  readonly manifestSha256: string
  readonly phase: InstallationPhase
  readonly backup?: ProgramSize
}

const MAX_NOTICE_BYTES = 32_768
const LOCKED_CODES = ['EACCES', 'EBUSY', 'EPERM']
const LOCK_ATTEMPTS = 100
const LOCK_PAUSE_MS = 50

/** The files of one attempt, as the helper writes and reads them. */
export interface UpdateAttempt {
  readonly folder: string
  readonly manifest: UpdateHelperManifest
  readonly manifestPath: string
  readonly manifestSha256: string
  /** Of the application that handed over. */
  readonly userDataFolder: string
  readonly noteReady: () => void
  readonly isHandedOver: () => Promise<boolean>
  readonly noteRecoveryReady: () => void
  readonly isRecoveryReady: (recoveryPid: number) => Promise<boolean>
  readonly accept: (recoveryPid: number) => void
  readonly isAccepted: () => boolean
  readonly notePhase: (phase: InstallationPhase, backup?: ProgramSize) => void
  readonly readState: () => Promise<{
    readonly isChanged: boolean
    readonly isRollingBack: boolean
    readonly backup: ProgramSize | undefined
  }>
  /** Only the expected build of the new version can say so, and only of this attempt. */
  readonly isAcknowledged: () => Promise<boolean>
  readonly writeOutcome: (status: HelperOutcome['status'], reasonCode: string) => void
  /**
   * A failed recovery is tried again, unless somebody has installed the program since. Without an outcome it is over when
   * the application has waited for one in vain, and told the user to keep the version that runs.
   */
  readonly isSettled: () => Promise<boolean>
}

/** A virus scanner may hold a file that has just been written. */
function readUnlocked(path: string): Promise<unknown> {
  return withRetries({
    attempt: () => readJsonFile(path, { maxBytes: MAX_NOTICE_BYTES }),
    pauseAfter(outcome, count) {
      const isLocked = outcome.status === 'rejected' && isOneOf(errorCode(outcome.reason), LOCKED_CODES)
      return isLocked && count < LOCK_ATTEMPTS ? LOCK_PAUSE_MS : undefined
    },
  })
}

export async function openAttempt(manifestPath: string, expectedSha256?: string): Promise<UpdateAttempt> {
  const bytes = await readFile(manifestPath)
  const manifestSha256 = createHash('sha256').update(bytes).digest('hex')
  // The digest says that this is the very record which the application wrote.
  const manifest = JSON.parse(bytes.toString('utf8')) as UpdateHelperManifest
  if (manifest.schemaVersion !== 1 || manifestSha256 !== (expectedSha256 ?? manifestSha256)) {
    throw codedError('UPDATE_MANIFEST_INVALID')
  }
  const { attemptId, appId, fromVersion, toVersion, recovery } = manifest
  const folder = dirname(resolve(manifestPath))
  const notice = { schemaVersion: 1, attemptId, manifestSha256 } as const

  /** A file that is missing or not for this attempt says nothing. */
  async function holds(path: string, expected: UnknownRecord): Promise<boolean> {
    const record = asRecord(await readUnlocked(path).catch(() => null))
    return Object.entries(expected).every(([key, value]) => record[key] === value)
  }

  return Object.freeze<UpdateAttempt>({
    folder,
    manifest,
    manifestPath,
    manifestSha256,
    userDataFolder: resolve(folder, '../../..'),
    noteReady() {
      replaceJsonDurable(manifest.ready.path, {
        ...notice,
        helperPid: process.pid,
        status: 'ready',
      } satisfies HelperReady)
    },
    isHandedOver: () =>
      holds(manifest.handoff.path, {
        ...notice,
        helperPid: process.pid,
        status: 'committed',
        token: manifest.handoff.token,
      } satisfies Omit<HelperHandoff, 'committedAt'>),
    noteRecoveryReady: () => replaceJsonDurable(recovery.readyPath, { ...notice, recoveryPid: process.pid }),
    isRecoveryReady: (recoveryPid) => holds(recovery.readyPath, { ...notice, recoveryPid }),
    accept(recoveryPid) {
      replaceJsonDurable(manifest.accepted.path, {
        ...notice,
        helperPid: process.pid,
        status: 'accepted',
        token: manifest.handoff.token,
        recoveryPid,
      } satisfies HelperAccepted)
    },
    isAccepted: () => existsSync(manifest.accepted.path),
    notePhase: (phase, backup) =>
      replaceJsonDurable(recovery.statePath, { ...notice, phase, backup } satisfies RecoveryState),
    async readState() {
      // Without a state nothing has been changed: it is on the disk before the installer starts.
      const found = await unlessMissing(readUnlocked(recovery.statePath), notice)
      const state = asRecord(found) as Partial<RecoveryState>
      if (state.manifestSha256 !== manifestSha256) throw codedError('UPDATE_MANIFEST_INVALID')
      return {
        isChanged: isOneOf(state.phase, CHANGED_PHASES),
        isRollingBack: state.phase === 'rolling_back',
        backup: state.backup,
      }
    },
    isAcknowledged: () =>
      holds(manifest.ack.path, {
        schemaVersion: 1,
        attemptId,
        token: manifest.ack.token,
        appId,
        version: toVersion,
        buildCommit: manifest.expected.buildCommit,
        rendererReady: true,
      }),
    writeOutcome(status, reasonCode) {
      const outcome: HelperOutcome = { ...notice, fromVersion, toVersion, status, reasonCode }
      replaceJsonDurable(manifest.outcome.path, outcome)
    },
    async isSettled() {
      if (!existsSync(manifest.outcome.path)) {
        const transaction = await readUnlocked(manifest.transactionPath).catch(() => null)
        return asRecord(transaction).phase === 'recovery_failed'
      }
      if (!(await holds(manifest.outcome.path, { status: 'recovery_failed' }))) return true
      const changedAt = (path: string) => orNull(() => statSync(path).ctimeMs) ?? 0
      return changedAt(join(manifest.installRoot, manifest.targetExeName)) > changedAt(manifest.outcome.path)
    },
  })
}
