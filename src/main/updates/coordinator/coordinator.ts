/*
 * Joins checking, installing, cancelling and recovery into one object around a single current
 * attempt. At most one installation runs at a time; activeRun holds its version, its abort
 * controller and its result, and later requests either join it or are refused. Cancelling aborts
 * the controller and waits for the run to record its own end. Checking, cancelling and installing
 * wait for recovery first, so that an attempt left by an earlier process is known before anything
 * is decided. Disposing marks the coordinator before it aborts, which makes the run leave its
 * record untouched.
 */
import type { UpdateOffer } from '#shared/bridge/updates.ts'
import type { UpdateResult, UpdateSnapshot } from '#shared/updates/attempt.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { asRecord, trimmedText } from '#shared/kit/values.ts'
import { queryTrustedAppUpdate } from '../candidate/query.ts'
import { isTerminalUpdatePhase } from '../files/compaction.ts'
import type { AppUpdateJournal } from '../types.ts'
import { createCurrentAttempt, type CurrentAttemptNeeds } from './attempts.ts'
import { createInstallRun, type InstallContext, type InstallNeeds } from './install-run.ts'
import {
  downloadCancelled,
  failureRecord,
  freezeResult,
  isCancellablePhase,
  nextActionForCode,
  normalizeCoordinatorError,
} from './policy.ts'
import { createRecovery, type RecoveryNeeds } from './recovery.ts'

export interface CoordinatorNeeds
  extends InstallNeeds, CurrentAttemptNeeds, Pick<RecoveryNeeds, 'launchAttemptId' | 'helperOutcomeWatchTimeoutMs'> {
  readonly journal: AppUpdateJournal
}

/** The one owner of updates in the main process. */
export interface AppUpdateCoordinator {
  readonly subscribe: (listener: (snapshot: UpdateSnapshot) => void) => Release
  readonly getSnapshot: () => UpdateSnapshot
  /** Runs once; a failed one is tried again by the next call. */
  readonly recover: () => Promise<void>
  readonly checkForUpdate: () => Promise<UpdateOffer>
  /** A second request for the same version joins the first. */
  readonly install: (request: unknown, context: InstallContext) => Promise<UpdateResult>
  /** Answers once the installation has stopped. */
  readonly cancel: (request?: unknown) => Promise<UpdateResult>
  /** Resolves when a download has put its partial file away, so that the next start can go on with it. */
  readonly dispose: () => Promise<void>
}

/**
 * Exists from the click until the result is known, so also during the time when no attempt has
 * been created yet.
 */
interface ActiveRun {
  readonly version: string
  readonly controller: AbortController
  readonly result: Promise<UpdateResult>
}

export function createAppUpdateCoordinator(needs: CoordinatorNeeds): AppUpdateCoordinator {
  const attempt = createCurrentAttempt(needs)
  const { getSnapshot } = attempt
  let disposed = false
  let activeRun: ActiveRun | null = null
  let recovery: Promise<void> | null = null
  const isDisposed = () => disposed
  const { recoverCoordinator, startHelperOutcomeWatch, stopHelperOutcomeWatch } = createRecovery({
    ...needs,
    attempt,
    isDisposed,
  })

  function recover(): Promise<void> {
    // Later callers share the first recovery, whether it is still running or done.
    if (recovery) return recovery
    const started = recoverCoordinator()
    recovery = started
    // Forgets a failed recovery so that the next call starts another. This handler does not
    // swallow the error, since callers get the original promise.
    started.catch(() => {
      if (recovery === started) recovery = null
    })
    return started
  }

  const runInstall = createInstallRun({
    ...needs,
    attempt,
    recover,
    startOutcomeWatch: startHelperOutcomeWatch,
    isDisposed,
  })

  async function checkForUpdate(): Promise<UpdateOffer> {
    // Outside the try, so a failed recovery rejects here, whereas a failed query becomes an answer
    // with an error text.
    await recover()
    try {
      return await queryTrustedAppUpdate(needs)
    } catch (failure) {
      const { message } = normalizeCoordinatorError(failure, 'UPDATE_CHECK_FAILED')
      return { ok: false, updateAvailable: false, error: message }
    }
  }

  /** Not a failure of the attempt, which goes on as it is. */
  const refuse = (code: string, error: string, extra: Partial<UpdateResult> = {}) =>
    freezeResult(getSnapshot(), { code, error, retryable: false, ...extra, ok: false })

  async function install(request: unknown, context: InstallContext): Promise<UpdateResult> {
    const version = trimmedText(asRecord(request).latestVersion)
    if (!version) return refuse('UPDATE_CANDIDATE_CHANGED', '更新目标版本缺失，请重新检查更新。', { retryable: true })
    // Compares the texts as they are; the version is not parsed here.
    if (activeRun && activeRun.version !== version) {
      const code = 'UPDATE_TRANSACTION_BUSY'
      return refuse(code, '另一笔更新正在进行中。', { nextAction: nextActionForCode(code), retryable: true })
    }
    if (activeRun) {
      // The joined caller gets the first run's result marked as reused. Its own page context is
      // not used, so the save is asked of the page that clicked first.
      const result = await activeRun.result
      return freezeResult(result, { ok: result.ok, reused: true })
    }

    const controller = new AbortController()
    const run = { version, controller, result: runInstall(version, context, controller.signal) }
    // Nothing is awaited between the checks above and this line, so two clicks in a row cannot
    // both start a run.
    activeRun = run
    try {
      return await run.result
    } finally {
      if (activeRun === run) activeRun = null
    }
  }

  /** While the service is asked, an installation has no attempt of its own yet. */
  function isLookingUp(): boolean {
    // A finished attempt from before counts as none, because the new run replaces it only after
    // the service has answered.
    const phase = attempt.read()?.phase
    return activeRun !== null && (phase === undefined || isTerminalUpdatePhase(phase))
  }

  async function cancel(request?: unknown): Promise<UpdateResult> {
    await recover()
    const current = attempt.read()
    const named = trimmedText(asRecord(request).attemptId)
    // A named id must match the current attempt, so a stale page cannot cancel a newer one.
    // Without a name the current attempt is meant, or the run that has none yet.
    if ((named && named !== current?.attemptId) || (!current && !activeRun)) {
      return refuse('UPDATE_TRANSACTION_MISSING', '没有找到可取消的更新事务。')
    }
    if (!isLookingUp() && !isCancellablePhase(current?.phase)) {
      return refuse('UPDATE_CANCEL_NOT_ALLOWED', '更新已进入安装接管阶段，不能从应用内取消。')
    }
    if (activeRun) {
      const { controller, result } = activeRun
      // The run's own failure path records the cancellation. Waiting for its result keeps this
      // method from writing a second, competing end.
      controller.abort()
      const { code } = await result
      // The download may have been interrupted a moment before.
      const isPaused = attempt.read()?.phase === 'paused'
      // Success depends on how the run ended: if it stopped for another reason before the abort
      // took effect, the answer is not ok. A paused attempt falls through and is cancelled below.
      if (!isPaused) return freezeResult(getSnapshot(), { ok: code === 'UPDATE_DOWNLOAD_CANCELLED' })
    } else if (current?.phase !== 'discovered' && current?.phase !== 'paused') {
      return refuse('UPDATE_CANCEL_NOT_ALLOWED', '当前更新事务不在可取消阶段。')
    }
    // Reached for an attempt that rests without a run, or whose run has just ended as paused.
    await attempt.transition('cancelled', { error: failureRecord(downloadCancelled()) })
    return freezeResult(getSnapshot(), { ok: true })
  }

  async function dispose(): Promise<void> {
    // Must come before the abort, because the run checks this flag to decide whether to leave the
    // record alone for the next start.
    disposed = true
    stopHelperOutcomeWatch()
    attempt.removeListeners()
    // A run beyond the cancellable phases is neither aborted nor waited for, since the helper may
    // be taking over and this process may be on its way out.
    if (activeRun && (isLookingUp() || isCancellablePhase(attempt.read()?.phase))) {
      activeRun.controller.abort()
      await activeRun.result
    }
    // Lets the last queued progress reach the disk, so that the next start knows how far the
    // download came.
    await attempt.flushWrites().catch(() => {})
  }

  return Object.freeze<AppUpdateCoordinator>({
    subscribe: attempt.subscribe,
    getSnapshot,
    recover,
    checkForUpdate,
    install,
    cancel,
    dispose,
  })
}
