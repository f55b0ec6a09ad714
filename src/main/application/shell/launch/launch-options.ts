/*
 * Turns the raw argument list into the options of a self-test, an update window or an update
 * acknowledgement. Each reader works alone and answers null when its arguments are absent or fail
 * its check.
 */
import { isAbsolute, resolve } from 'node:path'
import { isOneOf } from '#shared/kit/values.ts'
import { UPDATE_WINDOW_SWITCHES } from '#shared/updates/window-status.ts'
import { readArgValue } from '#main/platform/launch-arguments.ts'
import type { UpdateAckOptions } from '#main/updates/types.ts'
import type { UpdateWindowOptions } from '#main/updates/window/update-window.ts'

export interface SelfTestOptions {
  readonly mode: 'local' | 'model'
  /** Empty: the report goes to its default place. */
  readonly outputPath: string
}

export function readSelfTestOptions(args: readonly string[]): SelfTestOptions | null {
  // An empty first switch falls through to the second, but a wrong value does not:
  // '--self-test=LOCAL' gives null even beside a valid '--assistant-self-test'.
  const mode = readArgValue(args, '--self-test') || readArgValue(args, '--assistant-self-test')
  return isOneOf(mode, ['local', 'model']) ? { mode, outputPath: readArgValue(args, '--self-test-output') } : null
}

export function readUpdateWindowOptions(args: readonly string[]): UpdateWindowOptions | null {
  const windowPath = readArgValue(args, UPDATE_WINDOW_SWITCHES.page)
  if (windowPath === '') return null
  return {
    preview: readArgValue(args, UPDATE_WINDOW_SWITCHES.preview) === '1',
    statusPath: readArgValue(args, UPDATE_WINDOW_SWITCHES.status),
    windowPath,
  }
}

export function readUpdateAckOptions(args: readonly string[]): UpdateAckOptions | null {
  const attemptId = readArgValue(args, '--tessary-update-attempt').trim()
  const transactionPath = readArgValue(args, '--tessary-update-transaction').trim()
  // The id needs 8 to 80 characters and starts with a letter or digit, so 'abcd123' with its seven
  // is refused. A relative path is refused too, because resolve would tie it to the working
  // directory.
  if (!/^[A-Za-z0-9][A-Za-z0-9-]{7,79}$/.test(attemptId) || !isAbsolute(transactionPath)) return null
  return Object.freeze({ attemptId, transactionPath: resolve(transactionPath) })
}
