import type { ChildProcess } from 'node:child_process'
import { errorCode } from '#shared/kit/errors.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import { pause } from '#shared/kit/waiting.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { readJsonFile } from '../files/file-kit.ts'
import {
  HELPER_ACCEPTED_TIMEOUT_MS,
  HELPER_READY_TIMEOUT_MS,
  type HelperAccepted,
  type HelperReady,
  type UpdateHelperManifest,
} from '../protocol.ts'
import { AppUpdateInstallerError } from './failures.ts'

const ANSWER_INTERVAL_MS = 50
const MAX_ANSWER_BYTES = 16_384
const END_INTERVAL_MS = 25
const TERMINATION_WAIT_MS = 2_000
const JUST_ENDED_WAIT_MS = 250

/** A helper that waits for the hand-off. */
export interface ActiveHelper {
  readonly child: ChildProcess
  readonly helperPath: string
  readonly manifest: UpdateHelperManifest
  readonly manifestSha256: string
}

/** A virus scanner holds a new file for a moment: it is as good as not there yet. */
export const isNotThereYet = (error: unknown): boolean =>
  isOneOf(errorCode(error), ['ENOENT', 'EBUSY', 'EPERM', 'EACCES'])

/** A killed process has a signal and no exit code, on Windows too. */
export const hasEnded = (child: ChildProcess): boolean => child.exitCode !== null || child.signalCode !== null

/** Undefined when the time is up without an answer. */
async function lookUntil<Answer>(
  limitMs: number,
  intervalMs: number,
  look: () => Promise<Answer | undefined> | Answer | undefined,
): Promise<Answer | undefined> {
  for (const end = performance.now() + limitMs; performance.now() < end; await pause(intervalMs)) {
    const answer = await look()
    if (answer !== undefined) return answer
  }
  return undefined
}

/** Undefined while there is none; a file that is there is whole, so anything wrong with it is final. */
async function readAnswer(path: string): Promise<unknown> {
  try {
    return await readJsonFile(path, { maxBytes: MAX_ANSWER_BYTES })
  } catch (error) {
    if (isNotThereYet(error)) return undefined
    throw error
  }
}

const agrees = (answer: unknown, expected: object): boolean =>
  Object.entries(expected).every(([name, value]) => asRecord(answer)[name] === value)

export const notReady = (message: string, cause?: unknown): AppUpdateInstallerError =>
  new AppUpdateInstallerError('UPDATE_HELPER_NOT_READY', message, { cause })

export async function waitForHelperReady(
  child: ChildProcess,
  manifest: Pick<UpdateHelperManifest, 'attemptId' | 'ready'>,
  manifestSha256: string,
  limitMs = HELPER_READY_TIMEOUT_MS,
): Promise<HelperReady> {
  let startFailure: unknown
  // It stays: a later kill that the system refuses is reported here too, and unheard it would end the application.
  child.on('error', (error) => (startFailure ??= error))

  const ready = await lookUntil(limitMs, ANSWER_INTERVAL_MS, async () => {
    if (startFailure !== undefined) throw notReady('更新接管程序启动失败，当前版本不会退出。', startFailure)
    if (hasEnded(child)) throw notReady('更新接管程序未完成接管，当前版本不会退出。')
    const answer = await readAnswer(manifest.ready.path).catch((error: unknown) => {
      throw notReady('更新接管程序回执无法读取，当前版本不会退出。', error)
    })
    if (answer === undefined) return undefined
    const expected = { schemaVersion: 1, attemptId: manifest.attemptId, manifestSha256, helperPid: child.pid }
    if (!agrees(answer, { ...expected, status: 'ready' })) throw notReady('更新接管程序回执无效，当前版本不会退出。')
    return Object.freeze(answer as HelperReady)
  })
  if (!ready) throw notReady('更新接管程序响应超时，当前版本不会退出。')
  return ready
}

/** Whether it has ended by then. */
export async function terminateUnreadyHelper(
  child: ChildProcess | undefined,
  limitMs = TERMINATION_WAIT_MS,
): Promise<boolean> {
  if (!child || hasEnded(child)) return true
  let isKilled = false
  ignoringFailure(() => (isKilled = child.kill('SIGKILL')))
  // One that has just ended by itself cannot be killed any more, and its end is about to be reported.
  const waitMs = isKilled ? limitMs : Math.min(limitMs, JUST_ENDED_WAIT_MS)
  await lookUntil(waitMs, END_INTERVAL_MS, () => hasEnded(child) || undefined)
  return hasEnded(child)
}

export async function waitForHelperReadyOrStop(...wait: Parameters<typeof waitForHelperReady>): Promise<HelperReady> {
  try {
    return await waitForHelperReady(...wait)
  } catch (error) {
    await terminateUnreadyHelper(wait[0])
    throw error
  }
}

export async function waitForHelperAccepted(
  { child, manifest, manifestSha256 }: Omit<ActiveHelper, 'helperPath'>,
  limitMs = HELPER_ACCEPTED_TIMEOUT_MS,
): Promise<boolean> {
  const { attemptId, accepted, handoff } = manifest
  const isAccepted = await lookUntil(limitMs, ANSWER_INTERVAL_MS, async () => {
    if (hasEnded(child)) return false
    const answer = await readAnswer(accepted.path).catch(() => null)
    if (answer === undefined) return undefined
    const expected = { schemaVersion: 1, attemptId, manifestSha256, helperPid: child.pid, token: handoff.token }
    const { recoveryPid } = asRecord(answer) as Partial<HelperAccepted>
    return agrees(answer, { ...expected, status: 'accepted' }) && Number.isSafeInteger(recoveryPid) && recoveryPid! > 0
  })
  return isAccepted ?? false
}
