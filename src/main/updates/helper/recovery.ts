import type { UpdateAttempt } from './attempt.ts'
import { commit, giveUp, rollBack } from './endings.ts'
import { hasApplicationEnded, registerRecovery } from './installation.ts'
import { endMarked } from './system.ts'
import { adoptUpdateWindow } from './update-window.ts'
import { attemptSwitch, startWorkingVersion } from './versions.ts'

// Finishes what a helper has begun that is gone.

/** Waits beside the helper until that ends, in whatever way. */
export async function watchHelper(attempt: UpdateAttempt): Promise<void> {
  attempt.noteRecoveryReady()
  await new Promise((resolve) => process.stdin.on('close', resolve).on('error', resolve).resume())
  if (await attempt.isSettled()) return
  const { isChanged } = await attempt.readState()
  // The application has been told that it may end, and does so in a moment.
  const isMissed = !isChanged && attempt.isAccepted() && (await hasApplicationEnded(attempt))
  await finish(attempt, isMissed)
}

/** What the system runs at the user's next sign-in, when a power cut or a kill has ended helper and watch. */
export async function recoverAfterRestart(attempt: UpdateAttempt): Promise<void> {
  if (await attempt.isSettled()) return
  // The system has forgotten the command by now, and this may be interrupted too.
  await registerRecovery(attempt).catch(() => {})
  await finish(attempt, attempt.isAccepted())
}

/** `isMissed`: no version runs, although the user had one before the update. */
async function finish(attempt: UpdateAttempt, isMissed: boolean): Promise<void> {
  const ending = { attempt, window: adoptUpdateWindow(attempt), reasonCode: 'UPDATE_HELPER_INTERRUPTED' }
  const { isChanged, isRollingBack } = await attempt.readState()
  if (!isChanged) return giveUp(ending, isMissed)
  if (!isRollingBack && (await attempt.isAcknowledged())) {
    if (isMissed) startWorkingVersion(attempt)
    return commit(ending)
  }
  const { attemptId, installer } = attempt.manifest
  await endMarked([installer.path, attemptSwitch(attemptId)])
  return rollBack(ending)
}
