import { realpathSync } from 'node:fs'
import { join } from 'node:path'
import { defaultUserDataFolder, USER_DATA_SWITCH } from '#desktop/folders.ts'
import { orNull } from '#shared/kit/records.ts'
import type { UpdateAttempt } from './attempt.ts'
import { type StartedProgram, startDetached } from './system.ts'

export const attemptSwitch = (attemptId: string): string => `--tessary-update-attempt=${attemptId}`

/** Starts what is installed, so that it finds the data, and with it the attempt, of the version before it. */
function startInstalled({ manifest, userDataFolder }: UpdateAttempt, args: readonly string[]): StartedProgram {
  const usual = orNull(() => realpathSync.native(defaultUserDataFolder()))
  const isUsual = usual === orNull(() => realpathSync.native(userDataFolder))
  const { installRoot, targetExeName } = manifest
  return startDetached(
    join(installRoot, targetExeName),
    isUsual ? args : [`${USER_DATA_SWITCH}${userDataFolder}`, ...args],
    { cwd: installRoot },
  )
}

/** The new version, which has to prove itself. */
export const startNewVersion = (attempt: UpdateAttempt): StartedProgram =>
  startInstalled(attempt, [
    attemptSwitch(attempt.manifest.attemptId),
    `--tessary-update-transaction=${attempt.manifest.transactionPath}`,
  ])

/** The version that has turned out to work. One that runs already just comes forward. */
export const startWorkingVersion = (attempt: UpdateAttempt): StartedProgram => startInstalled(attempt, [])
