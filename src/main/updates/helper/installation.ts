import { codedError, errorCode } from '#shared/kit/errors.ts'
import { matches } from '#shared/kit/records.ts'
import { pause, within } from '#shared/kit/waiting.ts'
import { INSTALLER_STATUS } from '#shared/updates/install-entries.ts'
import { digestFile } from '#main/platform/files/file-digest.ts'
import { availableBytesOf } from '#main/platform/files/free-space.ts'
import type { UpdateAttempt } from './attempt.ts'
import { commit, giveUp, isDiskFull, rollBack } from './endings.ts'
import { flushProgram, measureProgram, mirrorProgram, waitUntilUnused } from './program-files.ts'
import {
  flushAtNextSignIn,
  isRunning,
  OWN_COMMAND,
  runAtNextSignIn,
  startDetached,
  startInstaller,
  type StartedProgram,
} from './system.ts'
import { createUpdateWindow, type UpdateWindow } from './update-window.ts'
import { startNewVersion } from './versions.ts'

const POLL_MS = 50
const RECOVERY_READY_LIMIT_MS = 15_000
const UNUSED_LIMIT_MS = 10_000
/** A little longer than the application takes to save and end. */
const END_PATIENCE_MS = 16_000

/** True once `probe` is; false when the time is up first. */
async function waitUntil(limitMs: number, probe: () => boolean | Promise<boolean>): Promise<boolean> {
  const deadline = performance.now() + limitMs
  while (!(await probe())) {
    if (performance.now() >= deadline) return false
    await pause(POLL_MS)
  }
  return true
}

function reasonOf(error: unknown): string {
  if (isDiskFull(error)) return 'UPDATE_DISK_SPACE_INSUFFICIENT'
  const code = errorCode(error)
  return matches(code, /^UPDATE_/) ? code : 'UPDATE_INSTALLATION_FAILED'
}

/** The whole way of one update, from the start of this program to the outcome. */
export async function installUpdate(attempt: UpdateAttempt): Promise<void> {
  const window = createUpdateWindow(attempt)
  const giveUpFor = (error: unknown, isMissed: boolean) =>
    giveUp({ attempt, window, reasonCode: reasonOf(error) }, isMissed)

  attempt.noteReady()
  try {
    await waitForHandoff(attempt)
    await takeOver(attempt)
    if (!(await hasApplicationEnded(attempt))) throw codedError('UPDATE_APPLICATION_STILL_RUNNING')
  } catch (error) {
    return giveUpFor(error, false)
  }
  try {
    await backUp(attempt)
  } catch (error) {
    return giveUpFor(error, true)
  }
  window.start()
  const reasonCode = await tryNewVersion(attempt, window).catch(reasonOf)
  return reasonCode === null ? commit({ attempt, window }) : rollBack({ attempt, window, reasonCode })
}

/** The application may still be saving, or change its mind: then it ends this process. */
async function waitForHandoff(attempt: UpdateAttempt): Promise<void> {
  const { handoff, parent } = attempt.manifest
  let isHandedOver = false
  let hasEnded = false
  await waitUntil(handoff.timeoutMs, async () => {
    // Looked at first: an application that is killed may have handed over just before.
    hasEnded = !isRunning(parent.pid)
    isHandedOver = await attempt.isHandedOver()
    return isHandedOver || hasEnded
  })
  if (!isHandedOver) throw codedError(hasEnded ? 'UPDATE_APPLICATION_ENDED' : 'UPDATE_HANDOFF_TIMEOUT')
}

/** The application ends itself only after this, so whatever happens from here on has somebody who finishes it. */
async function takeOver(attempt: UpdateAttempt): Promise<void> {
  const { manifestPath, manifestSha256 } = attempt
  attempt.notePhase('exiting')
  await registerRecovery(attempt)
  const args = ['--manifest', manifestPath, '--manifest-sha256', manifestSha256, '--watch']
  // The pipe closes when this process ends, however it does.
  const [program = '', ...script] = OWN_COMMAND
  const watch = startDetached(program, [...script, ...args], { stdio: ['pipe', 'ignore', 'ignore'] })
  const isReady = await waitUntil(
    RECOVERY_READY_LIMIT_MS,
    () => watch.pid !== undefined && attempt.isRecoveryReady(watch.pid),
  )
  if (!isReady) throw codedError('UPDATE_RECOVERY_NOT_READY')
  attempt.accept(watch.pid!)
}

/** The system takes only a short command, so the program finds the manifest beside itself. */
export async function registerRecovery({ manifest: { recovery } }: UpdateAttempt): Promise<void> {
  if (recovery.runOnceEnabled) await runAtNextSignIn(recovery.runOnceName, `"${OWN_COMMAND.join('" "')}" --recover`)
}

export const hasApplicationEnded = ({ manifest: { parent } }: UpdateAttempt): Promise<boolean> =>
  waitUntil(parent.exitTimeoutMs, () => !isRunning(parent.pid))

async function assertInstallerUnchanged({ manifest: { installer } }: UpdateAttempt): Promise<void> {
  const { byteLength, digest } = await digestFile(installer.path)
  if (byteLength !== installer.sizeBytes || digest !== installer.sha256) throw codedError('UPDATE_INSTALLER_INVALID')
}

/** Nothing of the installed program is touched before its copy is whole and on the disk. */
async function backUp(attempt: UpdateAttempt): Promise<void> {
  const { backup, installRoot, recovery } = attempt.manifest
  attempt.notePhase('backing_up')
  await assertInstallerUnchanged(attempt)
  const { bytes } = await measureProgram(installRoot)
  function assertRoomIn(folder: string): void {
    if (availableBytesOf(folder) < bytes + backup.minimumFreeBytes) throw codedError('UPDATE_DISK_SPACE_INSUFFICIENT')
  }
  assertRoomIn(attempt.folder)
  await Promise.all([mirrorProgram(installRoot, backup.path), flushAtNextSignIn(recovery.runOnceName)])
  // The installer unpacks the new version beside the old one.
  assertRoomIn(installRoot)
  await waitUntilUnused(installRoot, UNUSED_LIMIT_MS)
  attempt.notePhase('installing', await measureProgram(backup.path))
}

/** Null once the new version has proven itself, otherwise why it has not. By then nothing of it runs any more. */
async function tryNewVersion(attempt: UpdateAttempt, window: UpdateWindow): Promise<string | null> {
  const { installer, installRoot } = attempt.manifest
  window.tell('installing')
  // The backup has taken its time, and what is run now is what has been checked.
  await assertInstallerUnchanged(attempt)
  const setup = startInstaller(installer.path, installRoot)
  const status = await within(installer.timeoutMs, setup.ended)
  if (status === undefined) {
    await setup.end()
    return 'UPDATE_INSTALLER_TIMEOUT'
  }
  if (status !== INSTALLER_STATUS.installed) return 'UPDATE_INSTALLER_FAILED'
  await flushProgram(installRoot)

  window.tell('starting')
  const version = startNewVersion(attempt)
  const failure = await waitForAcknowledgement(attempt, version)
  if (failure !== null) await version.end(END_PATIENCE_MS)
  return failure
}

/** A version that ends well has handed its switches to one that the user has started, and that one may answer. */
async function waitForAcknowledgement(attempt: UpdateAttempt, version: StartedProgram): Promise<string | null> {
  let hasFailed = false
  void version.ended.then((status) => (hasFailed = status !== 0))
  let isAcknowledged = false
  await waitUntil(attempt.manifest.ack.timeoutMs, async () => {
    isAcknowledged = await attempt.isAcknowledged()
    return isAcknowledged || hasFailed
  })
  if (isAcknowledged) return null
  return hasFailed ? 'UPDATE_NEW_VERSION_FAILED' : 'UPDATE_ACK_TIMEOUT'
}
