/*
 * Decides at startup what becomes of attempts that were not finished, and waits for the helper's
 * verdict where one is due. One attempt is selected and the others are closed as superseded; the
 * selected one is then failed, paused, settled from its outcome file or watched. The watch is a
 * chain of timers that calls the same reconciling step as the startup until there is an answer,
 * the time is up or the coordinator is disposed. Timer and deadline are shared by the functions
 * inside createRecovery, so each instance runs at most one watch.
 */
import { errorCode } from '#shared/kit/errors.ts'
import { atLeast } from '#shared/kit/values.ts'
import { isTerminalUpdatePhase } from '../files/compaction.ts'
import { HELPER_OUTCOME_WATCH_INTERVAL_MS, HELPER_OUTCOME_WATCH_TIMEOUT_MS } from '../protocol.ts'
import type { AppUpdateJournal, AppUpdateTransaction, UpdateFailure } from '../types.ts'
import type { CurrentAttempt } from './attempts.ts'
import { helperOutcomeTransition, readHelperOutcome } from './outcome.ts'
import { isHelperOwnedPhase } from './policy.ts'

const INSTALL_BY_HAND = '请停止重复更新，改用官方完整安装包或联系管理员。'

const interrupted = (message: string, nextAction: string): UpdateFailure =>
  Object.freeze({ code: 'UPDATE_INTERRUPTED', message, nextAction, retryable: true })
/**
 * Not retryable, unlike interrupted(): it is unclear how the installation ended, so another try is
 * not offered.
 */
const undecided = (code: string, message: string, nextAction = INSTALL_BY_HAND): UpdateFailure =>
  Object.freeze({ code, message, nextAction, retryable: false })

const SUPERSEDED = interrupted('上一次更新事务已被较新的事务取代。', '保持当前版本运行，重新检查更新。')
const PREPARATION_INTERRUPTED = interrupted(
  '上一次更新在接管准备期间中断，旧事务不会继续复用。',
  '重新点击更新以创建一笔干净事务。',
)
const DOWNLOAD_INTERRUPTED = interrupted('上一次更新下载已暂停，可以继续重试。', '重新点击更新以继续下载。')
const WITHOUT_OUTCOME_PATH = undecided('UPDATE_HELPER_OUTCOME_INVALID', '更新接管事务缺少可验证的结果路径。')
const OUTCOME_TIMEOUT = undecided(
  'UPDATE_HELPER_OUTCOME_TIMEOUT',
  '没有收到更新接管程序的最终结果。',
  '保持当前版本，不要重复更新；请改用官方完整安装包或联系管理员。',
)

export interface RecoveryNeeds {
  readonly attempt: CurrentAttempt
  readonly journal: AppUpdateJournal
  /** The attempt that the helper named when it started this version. */
  readonly launchAttemptId: string
  readonly helperOutcomeWatchTimeoutMs?: number
  readonly isDisposed: () => boolean
}

export interface Recovery {
  /** Finds what the last run of the application, or the helper, has left unfinished. */
  readonly recoverCoordinator: () => Promise<void>
  /** True when the current attempt is settled, or there is none. */
  readonly reconcileHelperOutcome: () => Promise<boolean>
  readonly startHelperOutcomeWatch: () => void
  readonly stopHelperOutcomeWatch: () => void
}

const hasOutcomePath = (transaction: AppUpdateTransaction | null) => Boolean(transaction?.helper?.outcomePath)

export function createRecovery(needs: RecoveryNeeds): Recovery {
  const { attempt, journal, launchAttemptId, isDisposed } = needs
  // A timeout that comes out as 0 also gives way to the default, so 0 cannot be used to switch
  // waiting off.
  const watchTimeoutMs = atLeast(0, needs.helperOutcomeWatchTimeoutMs) || HELPER_OUTCOME_WATCH_TIMEOUT_MS
  let timer: NodeJS.Timeout | undefined
  /** 0 while nothing is watched. */
  let deadline = 0

  async function reconcileHelperOutcome(): Promise<boolean> {
    const current = attempt.read()
    if (!current || isTerminalUpdatePhase(current.phase)) return true
    // Only the reading is caught here. If recording the result fails, the rejection goes on to the
    // caller and the attempt is not reported as settled.
    const reading = await readHelperOutcome(current, journal).catch((error: unknown) => ({ error }))
    if (reading === null) return false
    // A settled outcome holds just reasonCode and status, so the key tells a failed reading from a
    // good one.
    if ('error' in reading) {
      const code = errorCode(reading.error) ?? 'UPDATE_HELPER_OUTCOME_INVALID'
      await attempt.transition('recovery_failed', { error: undecided(code, '更新恢复记录无法验证。') })
      return true
    }
    const { phase, error } = helperOutcomeTransition(reading)
    const { reasonCode: outcomeReasonCode, status: outcomeStatus } = reading
    // The helper's other fields are carried over, because the new value stands for the whole
    // helper entry.
    const helper = current.helper && { ...current.helper, outcomeReasonCode, outcomeStatus }
    await attempt.transition(phase, { error, helper })
    return true
  }

  function stopHelperOutcomeWatch(): void {
    clearTimeout(timer)
    timer = undefined
    deadline = 0
  }

  // The outcome is looked for before the clock is read, so one that arrives at the last moment
  // still beats the timeout. A stop during that look sets deadline to 0; the time comparison then
  // fails and the watch ends without recording a timeout.
  async function isWatchOver(): Promise<boolean> {
    if (isDisposed() || (await reconcileHelperOutcome())) return true
    if (Date.now() < deadline) return false
    // Disposed while the outcome was looked for.
    if (deadline !== 0) await attempt.transition('recovery_failed', { error: OUTCOME_TIMEOUT })
    return true
  }

  // The next look is scheduled only after this one has finished, so slow reads do not overlap. The
  // catch also keeps the unawaited call from ending in an unhandled rejection.
  async function look(): Promise<void> {
    // A result that cannot be recorded ends the watch; the next start finds it again.
    if (await isWatchOver().catch(() => true)) stopHelperOutcomeWatch()
    else timer = setTimeout(() => void look(), HELPER_OUTCOME_WATCH_INTERVAL_MS)
  }

  function startHelperOutcomeWatch(): void {
    // A second start leaves the running watch and its deadline alone, so repeated calls cannot
    // extend the waiting time.
    if (deadline !== 0 || isDisposed() || !hasOutcomePath(attempt.read())) return
    deadline = Date.now() + watchTimeoutMs
    timer = setTimeout(() => void look(), 0)
  }

  // Writes straight to the journal and not through attempt, which holds the selected transaction
  // and would announce the change.
  async function supersede(transaction: AppUpdateTransaction): Promise<void> {
    await journal.write({ ...transaction, phase: 'failed', error: SUPERSEDED, updatedAt: new Date().toISOString() })
  }

  async function recoverCoordinator(): Promise<void> {
    // Finished attempts are left as they are. Among the rest the launched one wins; otherwise the
    // first is taken, which relies on the journal listing the newest first.
    const active = (await journal.list()).filter(({ phase }) => !isTerminalUpdatePhase(phase))
    const launched = active.find(({ attemptId }) => attemptId === launchAttemptId)
    const selected = launched ?? active[0]
    for (const transaction of active) if (transaction !== selected) await supersede(transaction)
    if (!selected) {
      // Cleaning up is optional, so its failure must not make the start fail.
      await journal.prune().catch(() => {})
      return
    }
    // Must come before the branches below, since transition, notify and reconcileHelperOutcome
    // work on the current attempt.
    attempt.adopt(selected)
    const isHelperOwned = isHelperOwnedPhase(selected.phase)
    // The order of these branches matters. The missing path is dealt with before reconciling,
    // which would otherwise answer null and leave the attempt waiting. Reconciling has already
    // recorded the result when it returns true; when it returns false, the next branch starts the
    // watch.
    if (selected.phase === 'helper_preparing') {
      await attempt.transition('failed', { error: PREPARATION_INTERRUPTED })
    } else if (isHelperOwned && !hasOutcomePath(selected)) {
      await attempt.transition('recovery_failed', { error: WITHOUT_OUTCOME_PATH })
    } else if (isHelperOwned && (await reconcileHelperOutcome())) {
      return
    } else if (isHelperOwned || selected === launched) {
      // The phase stays as it is, so the page is told without a transition. A launched attempt
      // without an outcome path also comes here, and the watch then does not start.
      attempt.notify()
      startHelperOutcomeWatch()
    } else {
      await attempt.transition('paused', { error: DOWNLOAD_INTERRUPTED })
    }
  }

  return Object.freeze<Recovery>({
    recoverCoordinator,
    reconcileHelperOutcome,
    startHelperOutcomeWatch,
    stopHelperOutcomeWatch,
  })
}
