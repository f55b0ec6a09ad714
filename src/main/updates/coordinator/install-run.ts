/*
 * Carries one installation through its steps: recover, query, check the offer, create or resume
 * the attempt, prepare the helper, save the page, launch and exit. Failures up to the save go to
 * giveUp, which stops a prepared helper and records how the attempt ends. Once the helper has
 * taken the hand-over, this process no longer decides the outcome and watches for the helper's
 * report instead. The caller receives a result in either case, and its abort signal is checked
 * between the steps until the save is done.
 */
import { lstat } from 'node:fs/promises'
import type { HostPage, HostWindow } from '#desktop/host.ts'
import type { UpdatePhase, UpdateResult } from '#shared/updates/attempt.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { untilAborted } from '#shared/kit/waiting.ts'
import { requireTrustedAppUpdateCandidate } from '../candidate/candidate.ts'
import { queryTrustedAppUpdate, trustedQueryContext, type UpdateQueryNeeds } from '../candidate/query.ts'
import { isTerminalUpdatePhase } from '../files/compaction.ts'
import { resolveInside } from '../files/file-kit.ts'
import { UPDATE_FILES } from '../protocol.ts'
import type { AppUpdateHandoff, AppUpdateJournal, PreparedAppUpdate } from '../types.ts'
import type { CurrentAttempt } from './attempts.ts'
import {
  AppUpdateCoordinatorError,
  downloadCancelled,
  failureRecord,
  freezeResult,
  isCancellablePhase,
  isHelperOwnedPhase,
  normalizeCoordinatorError,
} from './policy.ts'

/** The page that asked for the installation. */
export interface InstallContext {
  readonly sender: HostPage
  readonly window: HostWindow
}

export interface SaveResult {
  readonly ok: boolean
}

/** What became of the page's save. */
export interface SavedPage extends SaveResult {
  /** False when the save no longer proves that nothing is unsaved: the application stays. */
  readonly scheduleExit: () => Promise<boolean>
}

export interface InstallNeeds extends UpdateQueryNeeds, AppUpdateHandoff {
  readonly updateDownloadHosts: readonly string[]
  readonly requestSaveBeforeInstall: (context: InstallContext) => Promise<SavedPage>
}

export interface InstallRunNeeds extends InstallNeeds {
  readonly attempt: CurrentAttempt
  readonly journal: AppUpdateJournal
  readonly recover: () => Promise<unknown>
  readonly startOutcomeWatch: () => void
  readonly isDisposed: () => boolean
}

const unsaved = () =>
  new AppUpdateCoordinatorError('UPDATE_SAVE_FAILED', '没有确认当前画布已保存，更新已停止，当前版本继续运行。')
const refusedHandoff = () =>
  new AppUpdateCoordinatorError('UPDATE_HELPER_NOT_READY', '更新接管程序没有完成接管，当前版本继续运行。')

/**
 * Not retryable, because the helper may still be at work and a second try would collide with it.
 */
const OUTCOME_FOLLOWS = { retryable: false, nextAction: '可以继续工作，更新结果确定后会显示在这里。' }
const unconfirmedHandoff = () =>
  new AppUpdateCoordinatorError(
    'UPDATE_HELPER_NOT_READY',
    '更新接管程序没有及时确认，当前版本继续运行。',
    OUTCOME_FOLLOWS,
  )
const refusedExit = () =>
  new AppUpdateCoordinatorError('UPDATE_INTERRUPTED', '应用没有退出，当前版本继续运行。', OUTCOME_FOLLOWS)

export type RunInstall = (version: string, context: InstallContext, signal: AbortSignal) => Promise<UpdateResult>

/** One installation, from the service's fresh offer to the end of this process. It answers every failure. */
export function createInstallRun(needs: InstallRunNeeds): RunInstall {
  const { attempt, journal, isDisposed } = needs

  function answerFailure({ code, message, nextAction, retryable }: AppUpdateCoordinatorError): UpdateResult {
    return freezeResult(attempt.getSnapshot(), { code, error: message, nextAction, ok: false, retryable })
  }

  /** The helper has the say now, whatever it has answered: only its outcome ends the attempt. */
  function awaitOutcome(reason: AppUpdateCoordinatorError): UpdateResult {
    needs.startOutcomeWatch()
    return answerFailure(reason)
  }

  // Looks for the hand-over file in the attempt's directory. Any error other than a missing file
  // counts as committed: when in doubt the helper may own the update, and failing the attempt
  // would contradict it.
  async function isHandoffCommitted(attemptId: string): Promise<boolean> {
    const path = resolveInside(journal.transactionDirectory(attemptId), UPDATE_FILES.handoff)
    return lstat(path).then(
      () => true,
      (error: unknown) => errorCode(error) !== 'ENOENT',
    )
  }

  /** Null: the attempt stays as it is. */
  function phaseAfter({ code }: AppUpdateCoordinatorError, isOwn: boolean, isCancelled: boolean): UpdatePhase | null {
    const phase = attempt.read()?.phase
    // Nothing to end: there is no attempt, or it has ended already.
    if (phase === undefined || isTerminalUpdatePhase(phase)) return null
    // Cancelling also ends a paused attempt that this run had not yet resumed, but not one that a
    // helper owns.
    if (isCancelled) return isOwn || !isHelperOwnedPhase(phase) ? 'cancelled' : null
    // If this run failed before it had an attempt, for example because the service did not answer,
    // an older paused one stays resumable.
    if (!isOwn) return null
    // The partial download stays for the next try. Later on there is a helper's copy, which is made only once.
    return code === 'UPDATE_DOWNLOAD_NETWORK' && isCancellablePhase(phase) ? 'paused' : 'failed'
  }

  return async function runInstall(version, context, signal) {
    let attemptId: string | undefined
    let prepared: PreparedAppUpdate | undefined
    let saved: SavedPage

    // Called after the awaited steps, since a step may finish normally although the user cancelled
    // or the application began to quit meanwhile.
    function assertWanted(): void {
      if (signal.aborted || isDisposed()) throw downloadCancelled()
    }

    async function giveUp(failure: unknown): Promise<UpdateResult> {
      // After an abort whatever error the step threw counts as the cancellation, so cancel can
      // recognise it by its code.
      const error = signal.aborted ? downloadCancelled() : normalizeCoordinatorError(failure)
      // The next start finds the attempt as it is, and a helper without its application ends by itself.
      if (isDisposed()) return answerFailure(error)
      // The helper is stopped before the phase is recorded, so an ended attempt has no helper
      // waiting. If preparing itself failed, prepared is unset and there is none to stop.
      if (prepared && attemptId) await needs.cancelPreparedAppUpdateInstall(prepared, { attemptId }).catch(() => {})
      const phase = phaseAfter(error, attemptId !== undefined, signal.aborted)
      // A record that cannot be written does not hide the real cause, which is still answered.
      if (phase) await attempt.transition(phase, { error: failureRecord(error) }).catch(() => {})
      return answerFailure(error)
    }

    try {
      // Recovery and the query are given no signal, so an abort stops the waiting for them rather
      // than the work itself.
      await untilAborted(signal, needs.recover(), downloadCancelled)
      const offer = await untilAborted(signal, queryTrustedAppUpdate(needs), downloadCancelled)
      assertWanted()
      // The offer is checked against the same context the query was built from, and the current
      // version goes on into the attempt.
      const queried = trustedQueryContext(needs)
      const candidate = requireTrustedAppUpdateCandidate(offer, version, {
        ...queried,
        isPackaged: needs.installation.isPackaged,
        downloadHosts: needs.updateDownloadHosts,
      })
      ;({ attemptId } = await attempt.createOrResumeTransaction(candidate, queried))
      // The write of the first record may have taken a while; a cancellation during it must not
      // start a download.
      assertWanted()
      const transactionDirectory = journal.transactionDirectory(attemptId)
      prepared = await needs.prepareAppUpdateInstall(candidate, attempt.recordProgress, {
        attemptId,
        transactionDirectory,
        allowedRoot: transactionDirectory,
        journal,
        signal,
      })
      assertWanted()
      await attempt.transition('helper_ready', { helper: prepared.helper })
      await attempt.transition('saving')
      // Saving comes after the download and the helper, so the saved state is as fresh as possible
      // and the page is not disturbed by a download that fails.
      saved = await needs.requestSaveBeforeInstall(context)
      assertWanted()
      if (!saved.ok) throw unsaved()
    } catch (failure) {
      return giveUp(failure)
    }

    // A separate block, because a failure from here on no longer proves that the helper has
    // nothing in hand.
    try {
      const isAccepted = await needs.launchPreparedAppUpdateInstall(prepared.helperPath, { attemptId, prepared })
      if (!isAccepted) throw refusedHandoff()
    } catch (failure) {
      // Both a refusal and an exception arrive here, and the file on the disk decides between
      // waiting for the helper and giving up.
      return (await isHandoffCommitted(attemptId)) ? awaitOutcome(unconfirmedHandoff()) : giveUp(failure)
    }

    // From here on a record that cannot be written must not keep the helper waiting.
    await attempt.transition('exiting').catch(() => {})
    await attempt.flushWrites().catch(() => {})
    // An exit that throws is treated like a refused one: the application stays and the watch
    // reports the helper's result.
    const isLeaving = await saved.scheduleExit().catch(() => false)
    return isLeaving ? freezeResult(attempt.getSnapshot(), { ok: true }) : awaitOutcome(refusedExit())
  }
}
