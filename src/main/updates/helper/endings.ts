import { rm } from 'node:fs/promises'
import { errorCode } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { withRetries } from '#shared/kit/waiting.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import type { HelperOutcome } from '../protocol.ts'
import type { UpdateAttempt } from './attempt.ts'
import { measureProgram, mirrorProgram } from './program-files.ts'
import { forgetAtNextSignIn } from './system.ts'
import type { UpdateWindow } from './update-window.ts'
import { startWorkingVersion } from './versions.ts'

// The ways in which an attempt ends, for the helper and for whoever finishes its work. Each can be repeated.

export interface Ending {
  readonly attempt: UpdateAttempt
  readonly window: UpdateWindow
  readonly reasonCode: string
}

const ATTEMPTS = 60
const RETRY_PAUSE_MS = 1000

/** Another program may hold a file for a while. */
const retryEverySecond = ({ status }: PromiseSettledResult<unknown>, count: number) =>
  status === 'rejected' && count < ATTEMPTS ? RETRY_PAUSE_MS : undefined

export const isDiskFull = (error: unknown): boolean => isOneOf(errorCode(error), ['ENOSPC', 'EDQUOT'])

const removeBackup = ({ manifest }: UpdateAttempt): Promise<void> =>
  rm(manifest.backup.path, { recursive: true, force: true }).catch(() => {})

/** The outcome comes last: the application deletes the backup as soon as it has read it. */
async function settle(status: HelperOutcome['status'], { attempt, window, reasonCode }: Ending): Promise<void> {
  await window.end()
  await forgetAtNextSignIn(attempt.manifest.recovery.runOnceName)
  await withRetries({
    async attempt() {
      try {
        attempt.writeOutcome(status, reasonCode)
      } catch (error) {
        // The backup has served, and may be what fills the disk.
        if (isDiskFull(error)) await removeBackup(attempt)
        throw error
      }
    },
    pauseAfter: retryEverySecond,
  })
}

/** Nothing has been installed. `isMissed`: the application has ended for the update, so the user gets it back. */
export async function giveUp(ending: Ending, isMissed: boolean): Promise<void> {
  const { attempt } = ending
  await removeBackup(attempt)
  if (isMissed) startWorkingVersion(attempt)
  await settle('failed_before_backup', ending)
}

export const commit = (ending: Omit<Ending, 'reasonCode'>): Promise<void> =>
  settle('committed', { ...ending, reasonCode: 'UPDATE_COMMITTED' })

/** Brings the previous version back, whatever is left of it, and starts it. */
export async function rollBack(ending: Ending): Promise<void> {
  const { attempt, window } = ending
  const { backup, installRoot } = attempt.manifest
  const state = await attempt.readState()
  // From here on a late acknowledgement counts no more. A full disk does not keep the old version from coming back.
  ignoringFailure(() => attempt.notePhase('rolling_back', state.backup))
  window.tell('rolling_back')
  try {
    const found = await measureProgram(backup.path)
    if (found.files !== state.backup?.files || found.bytes !== state.backup.bytes) {
      throw new Error('The backup is not whole.')
    }
    await withRetries({
      attempt: () => mirrorProgram(backup.path, installRoot),
      pauseAfter: retryEverySecond,
    })
  } catch {
    // The system's command stays registered: after the next sign-in no program holds a file any more.
    await window.end()
    attempt.writeOutcome('recovery_failed', 'UPDATE_RESTORE_FAILED')
    return
  }
  startWorkingVersion(attempt)
  await settle('rolled_back', ending)
}
