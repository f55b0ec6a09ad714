/*
 * Holds the current update attempt in memory and mirrors it to the journal. Each change replaces a
 * frozen record, tells the listeners at once and then queues a write, so memory may be ahead of
 * the disk but the writes keep the order of the changes. Progress reports share one waiting write,
 * while phase transitions each get their own and are awaited. Starting an installation either
 * resumes a matching attempt or creates a new one, which counts only once its first record is
 * written.
 */
import { randomBytes } from 'node:crypto'
import { basename, dirname } from 'node:path'
import type { UpdatePhase, UpdateSnapshot } from '#shared/updates/attempt.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { clamp, isFiniteNumber, isOneOf, pickMembers, withoutAbsent } from '#shared/kit/values.ts'
import { createQueue } from '#shared/kit/waiting.ts'
import type { UpdateQueryContext } from '../candidate/query.ts'
import { isTerminalUpdatePhase } from '../files/compaction.ts'
import { resolveInside } from '../files/file-kit.ts'
import { createAttemptId } from '../files/journal.ts'
import { ACK_TIMEOUT_MS, OFFICIAL_UPDATE_APP_ID, OFFICIAL_UPDATE_CHANNEL, UPDATE_FILES } from '../protocol.ts'
import type {
  AppUpdateCandidate,
  AppUpdateJournal,
  AppUpdateTransaction,
  UpdateDownloadProgress,
  UpdateFailure,
} from '../types.ts'
import { AppUpdateCoordinatorError, isHelperOwnedPhase, sanitizeUpdateTransaction } from './policy.ts'

/**
 * These fields are copied into the record and also compared on resuming. Adding one here therefore
 * makes stored attempts without it differ from an offer that has it.
 */
const CANDIDATE_FIELDS = [
  'buildCommit',
  'downloadUrl',
  'etag',
  'latestVersion',
  'sha256',
  'signatureStatus',
  'sizeBytes',
] as const

const CANDIDATE_CHANGED: UpdateFailure = Object.freeze({
  code: 'UPDATE_CANDIDATE_CHANGED',
  message: '更新候选已变化，旧缓存不会继续使用。',
  nextAction: '重新检查更新后再试。',
  retryable: true,
})

/**
 * The phase is its own argument of transition and updatedAt is stamped by makeCurrent, so neither
 * can be passed among the changes.
 */
type Changes = Partial<Omit<AppUpdateTransaction, 'phase' | 'updatedAt'>>

/** The one attempt that is shown, in memory and in the journal. */
export interface CurrentAttempt {
  readonly read: () => AppUpdateTransaction | null
  readonly getSnapshot: () => UpdateSnapshot
  /** Hears every change at once, before it is on the disk. */
  readonly subscribe: (listener: (snapshot: UpdateSnapshot) => void) => Release
  /**
   * Sends the present snapshot again without changing the record.
   */
  readonly notify: () => void
  readonly removeListeners: () => void
  /** Takes a record over as it was read. */
  readonly adopt: (transaction: AppUpdateTransaction) => void
  readonly transition: (phase: UpdatePhase, changes?: Changes) => Promise<AppUpdateTransaction>
  readonly recordProgress: (progress: UpdateDownloadProgress) => void
  readonly createOrResumeTransaction: (
    candidate: AppUpdateCandidate,
    context: Pick<UpdateQueryContext, 'currentVersion'>,
  ) => Promise<AppUpdateTransaction>
  /** Fails when the last write has failed. */
  readonly flushWrites: () => Promise<void>
}

export interface CurrentAttemptNeeds {
  readonly journal: AppUpdateJournal
  /** The running program: what the installer replaces. */
  readonly executablePath: string
}

export function createCurrentAttempt({ journal, executablePath }: CurrentAttemptNeeds): CurrentAttempt {
  const listeners = new Set<(snapshot: UpdateSnapshot) => void>()
  const inTurn = createQueue()
  let current: AppUpdateTransaction | null = null
  let lastWrite = Promise.resolve()
  /** A write of progress that has not begun: it takes the latest record with it. */
  let waitingProgress: { transaction: AppUpdateTransaction } | null = null

  /** What is replaced. It may have been installed anew, or elsewhere, since a download was interrupted. */
  const program = (fromVersion: string) => ({
    fromVersion,
    installRoot: dirname(executablePath),
    targetExeName: basename(executablePath),
  })

  const getSnapshot = () => sanitizeUpdateTransaction(current)

  // One snapshot serves all listeners, and it has been through sanitizeUpdateTransaction, so they
  // do not receive the raw record.
  function notify(): void {
    const snapshot = getSnapshot()
    for (const listener of listeners) {
      try {
        listener(snapshot)
      } catch {
        // The others still hear of it.
      }
    }
  }

  /** In the order in which the versions became current, whatever became of the writes before. */
  function queueWrite(write: () => Promise<void>): Promise<void> {
    // Kept even when it will fail, so that flushWrites reports the outcome of the newest write.
    lastWrite = inTurn(write)
    return lastWrite
  }

  // Changes memory and informs the listeners but writes nothing; the caller has to queue the
  // write.
  function makeCurrent(next: AppUpdateTransaction, updatedAt = new Date().toISOString()): AppUpdateTransaction {
    current = Object.freeze({ ...next, updatedAt })
    notify()
    return current
  }

  function persist(transaction: AppUpdateTransaction): Promise<void> {
    // Closes the waiting progress write to newer records. Otherwise progress arriving after this
    // call would slip into that earlier place in the queue, and this older record would be written
    // last and win on the disk.
    waitingProgress = null
    return queueWrite(() => journal.write(transaction))
  }

  const transition: CurrentAttempt['transition'] = async (phase, changes = {}) => {
    if (!current) {
      throw new AppUpdateCoordinatorError('UPDATE_TRANSACTION_MISSING', '更新事务不存在。', { retryable: false })
    }
    // The new phase is current and announced before the write. If the write fails the promise
    // rejects, but the phase in memory stays.
    const next = makeCurrent({ ...current, ...changes, phase })
    await persist(next)
    // Old records are cleared out after an attempt has ended. A failure there does not spoil the
    // transition, whose record is already written.
    if (isTerminalUpdatePhase(phase)) await journal.prune().catch(() => {})
    return next
  }

  function recordProgress(progress: UpdateDownloadProgress): void {
    // A late report must not bring an attempt back to life that was cancelled or has failed.
    if (!current || isTerminalUpdatePhase(current.phase)) return
    const { download } = current
    const { percent } = progress
    // Progress may set no phase beyond these three; any other value counts as downloading.
    const phase = isOneOf(progress.phase, ['downloading', 'helper_preparing', 'verifying'])
      ? progress.phase
      : 'downloading'
    // A missing, zero or fractional total leaves the known size in place, which at first is the
    // size from the offer. Without a total there is no percentage, and one that is out of range is
    // clamped: 150 becomes 100.
    const totalBytes = isPositive(progress.totalBytes) ? progress.totalBytes : download.totalBytes
    const transaction = makeCurrent({
      ...current,
      phase,
      download: withoutAbsent({
        ...download,
        percent: totalBytes !== undefined && isFiniteNumber(percent) ? clamp(percent, 0, 100) : undefined,
        resumed: download.resumed || progress.resumed === true,
        totalBytes,
        transferredBytes: Number.isSafeInteger(progress.transferredBytes)
          ? Math.max(0, progress.transferredBytes)
          : download.transferredBytes,
      }),
    })
    // A write that has not begun simply takes the newer record, so a burst of reports does not
    // fill the queue with outdated ones.
    if (waitingProgress) {
      waitingProgress.transaction = transaction
      return
    }
    const waiting = { transaction }
    waitingProgress = waiting
    queueWrite(() => {
      // Once the write begins its record is fixed, so the next report must queue a write of its
      // own. The comparison leaves a newer waiting write alone.
      if (waitingProgress === waiting) waitingProgress = null
      return journal.write(waiting.transaction)
    }).catch(() => {})
  }

  function describeAttempt(candidate: AppUpdateCandidate, fromVersion: string): AppUpdateTransaction {
    // The id comes first because the acknowledgement path lies in the directory named after it.
    const attemptId = createAttemptId()
    const createdAt = new Date().toISOString()
    return {
      schemaVersion: 1,
      attemptId,
      appId: OFFICIAL_UPDATE_APP_ID,
      channel: OFFICIAL_UPDATE_CHANNEL,
      platform: candidate.platform,
      ...program(fromVersion),
      toVersion: candidate.latestVersion,
      candidate: withoutAbsent(pickMembers(candidate, CANDIDATE_FIELDS)),
      expected: { buildCommit: candidate.buildCommit, channel: OFFICIAL_UPDATE_CHANNEL },
      ack: {
        path: resolveInside(journal.transactionDirectory(attemptId), UPDATE_FILES.acknowledgement),
        timeoutMs: ACK_TIMEOUT_MS,
        token: randomBytes(32).toString('base64url'),
      },
      download: withoutAbsent({
        transferredBytes: 0,
        totalBytes: candidate.sizeBytes,
        resumed: false,
        retryCount: 0,
      }),
      phase: 'discovered',
      error: null,
      createdAt,
      updatedAt: createdAt,
    }
  }

  const createOrResumeTransaction: CurrentAttempt['createOrResumeTransaction'] = async (candidate, context) => {
    // A function rather than a value, because the transition to failed below changes the answer.
    const isActive = () => current !== null && !isTerminalUpdatePhase(current.phase)
    if (current && isActive() && !isHelperOwnedPhase(current.phase) && current.toVersion === candidate.latestVersion) {
      if (isSameCandidate(current.candidate, candidate)) {
        // Keeps the id, the token and the download counters, but takes the program's present
        // version and location.
        return transition('discovered', { error: null, ...program(context.currentVersion) })
      }
      // Same version but other contents: the old attempt ends as failed, which frees the place for
      // a new one below.
      await transition('failed', { error: CANDIDATE_CHANGED })
    }
    // Reached by an attempt for another version, or by one the helper already owns even if the
    // version is the same.
    if (isActive()) throw new AppUpdateCoordinatorError('UPDATE_TRANSACTION_BUSY', '另一笔更新尚未完成。')
    const previous = current
    const attempt = describeAttempt(candidate, context.currentVersion)
    // Passing createdAt keeps both time stamps of a new record equal.
    const transaction = makeCurrent(attempt, attempt.createdAt)
    try {
      await persist(transaction)
    } catch (error) {
      // An attempt without a record on the disk has never begun.
      current = previous
      notify()
      throw error
    }
    // Whatever it is, it is checked like a download. Without it there is one.
    await journal.takeKeptInstaller(transaction).catch(() => {})
    return transaction
  }

  return Object.freeze<CurrentAttempt>({
    read: () => current,
    getSnapshot,
    subscribe(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    notify,
    removeListeners: () => listeners.clear(),
    // Does not notify and keeps the stored updatedAt. Call notify afterwards if the listeners
    // should hear of it.
    adopt: (transaction) => void (current = Object.freeze({ ...transaction })),
    transition,
    recordProgress,
    createOrResumeTransaction,
    // Writes run in turn, so once the newest has settled the earlier ones have too.
    flushWrites: () => lastWrite,
  })
}

const isPositive = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0

/** Without a tag or a size on one side, the other must lack it too. */
const isSameCandidate = (stored: AppUpdateTransaction['candidate'], offered: AppUpdateCandidate): boolean =>
  CANDIDATE_FIELDS.every((field) => (stored[field] || '') === (offered[field] || ''))
