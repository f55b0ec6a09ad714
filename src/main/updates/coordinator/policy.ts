/*
 * Decides how failures and transactions look once they leave the coordinator. A failure of unknown
 * kind is given a code, a cleaned message, a retry flag and a next step, the last two taken from
 * the code where nothing else is given. A stored transaction is reduced to a frozen snapshot with
 * absent values left out, over which a request can lay its own result. Nothing here keeps state
 * between calls, so the same input gives the same content.
 */
import {
  CANCELLABLE_UPDATE_PHASES,
  HELPER_OWNED_UPDATE_PHASES,
  type UpdateResult,
  type UpdateSnapshot,
} from '#shared/updates/attempt.ts'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { matches } from '#shared/kit/records.ts'
import { clamp, isFiniteNumber, isOneOf, withoutAbsent } from '#shared/kit/values.ts'
import type { AppUpdateTransaction, UpdateFailure } from '../types.ts'

/**
 * Consulted only when an error brings no retryable flag of its own. UPDATE_DOWNLOAD_SHA_MISMATCH
 * is not listed, so by default it is not retryable.
 */
export const RETRYABLE_ERROR_CODES: ReadonlySet<string> = new Set([
  'UPDATE_CANDIDATE_CHANGED',
  'UPDATE_DISK_SPACE_INSUFFICIENT',
  'UPDATE_DOWNLOAD_CANCELLED',
  'UPDATE_DOWNLOAD_ENTITY_CHANGED',
  'UPDATE_DOWNLOAD_FAILED',
  'UPDATE_DOWNLOAD_NETWORK',
  'UPDATE_DOWNLOAD_RANGE_INVALID',
  'UPDATE_DOWNLOAD_SIZE_MISMATCH',
  'UPDATE_HELPER_NOT_READY',
  'UPDATE_INTERRUPTED',
  'UPDATE_SAVE_FAILED',
  'UPDATE_TRANSACTION_BUSY',
])

const CHECK_AGAIN_OR_INSTALL_BY_HAND = '重新检查更新；仍失败时改用官方完整安装包。'
const NEXT_ACTIONS: ReadonlyMap<string, string> = new Map([
  ['UPDATE_DISK_SPACE_INSUFFICIENT', '清理系统盘空间后重试。'],
  ['UPDATE_NOT_PACKAGED', '请在已安装的正式版本中检查更新。'],
  ['UPDATE_SAVE_FAILED', '确认当前项目已保存，再重新更新。'],
  ['UPDATE_TRANSACTION_BUSY', '等待当前更新结束，或先取消仍可取消的下载。'],
  ['UPDATE_USER_DATA_BOUNDARY', '先把Tessary Hub安装到不与“我的画布”重叠的独立程序目录，再重新更新。'],
  ['UPDATE_URL_UNTRUSTED', CHECK_AGAIN_OR_INSTALL_BY_HAND],
  ['UPDATE_DOWNLOAD_SHA_MISMATCH', CHECK_AGAIN_OR_INSTALL_BY_HAND],
  ['UPDATE_DOWNLOAD_CANCELLED', '需要时可重新开始下载。'],
])

export const nextActionForCode = (code: string): string => NEXT_ACTIONS.get(code) ?? '保持当前版本运行，稍后直接重试。'

export const isCancellablePhase = (phase: unknown) => isOneOf(phase, CANCELLABLE_UPDATE_PHASES)
export const isHelperOwnedPhase = (phase: unknown) => isOneOf(phase, HELPER_OWNED_UPDATE_PHASES)

export interface CoordinatorErrorOptions extends ErrorOptions {
  /** By default the code decides. */
  readonly retryable?: boolean
  readonly nextAction?: string
}

export class AppUpdateCoordinatorError extends Error {
  override readonly name = 'AppUpdateCoordinatorError'
  readonly code: string
  readonly retryable: boolean
  readonly nextAction: string

  constructor(code: string, message: string, options: CoordinatorErrorOptions = {}) {
    super(message, options)
    this.code = code
    // The ?? matters: an explicit false must win over a listed code, which || would turn back into
    // true.
    this.retryable = options.retryable ?? RETRYABLE_ERROR_CODES.has(code)
    this.nextAction = options.nextAction ?? nextActionForCode(code)
  }
}

export const downloadCancelled = () =>
  new AppUpdateCoordinatorError('UPDATE_DOWNLOAD_CANCELLED', '更新下载已取消，当前版本保持不变。')

const FALLBACK_MESSAGE = '更新没有完成，请稍后重试。'
const MAX_MESSAGE_LENGTH = 240
/** A path may hold blanks, so it goes on to whatever is hidden in a way of its own. */
const WINDOWS_PATH = /(?:[a-z]:\\|\\\\).*?(?=\s+(?:https?:\/\/|(?:access|refresh|ack|ready)[-_ ]?token)|$)/gi
/**
 * These patterns carry the g flag at module level, which is harmless with replace; test or exec
 * would carry lastIndex over from one call to the next.
 */
const WEB_ADDRESS = /https?:\/\/\S+/gi
const TOKEN = /\b(?:access|refresh|ack|ready)[-_ ]?token\s*[=:]\s*[^\s,;]+/gi

/** A failure's text without paths, addresses and tokens. */
export function sanitizeErrorMessage(message: string, fallback = FALLBACK_MESSAGE): string {
  // The order counts. Line breaks go first because the dot in WINDOWS_PATH does not cross them.
  // Paths go before addresses and tokens because they stop at those words: "C:\a b access token:
  // abc, then" first becomes "[受保护路径] access token: abc, then", and only then "[受保护路径]
  // token=[已隐藏], then". Were the token replaced first, the path would find no label to stop at and
  // swallow the rest.
  const text = message
    .replace(/[\r\n\t]+/g, ' ')
    .trim()
    .replace(WINDOWS_PATH, '[受保护路径]')
    .replace(WEB_ADDRESS, '[更新服务]')
    .replace(TOKEN, 'token=[已隐藏]')
  // The limit counts the replaced text, and a message of nothing but blanks is empty by now and
  // gives the fallback.
  return text.slice(0, MAX_MESSAGE_LENGTH) || fallback
}

/**
 * An error of the coordinator's own comes back as the same object, so normalizing twice changes
 * nothing. Others keep a code of the UPDATE_ form, while EPERM, for one, becomes the fallback
 * code; the original stays reachable as cause.
 */
export function normalizeCoordinatorError(failure: unknown, fallbackCode = 'UPDATE_FAILED'): AppUpdateCoordinatorError {
  if (failure instanceof AppUpdateCoordinatorError) return failure
  const code = errorCode(failure)
  // Object() turns null and undefined into an empty object, which can be destructured; a thrown
  // string works too.
  const { retryable } = Object(failure) as { readonly retryable?: unknown }
  return new AppUpdateCoordinatorError(
    matches(code, /^UPDATE_[A-Z0-9_]+$/) ? code : fallbackCode,
    sanitizeErrorMessage(errorMessage(failure)),
    { cause: failure, ...(typeof retryable === 'boolean' && { retryable }) },
  )
}

/** The form in which a failure is recorded and told to the page. */
export const failureRecord = ({ code, message, nextAction, retryable }: UpdateFailure): UpdateFailure =>
  Object.freeze({ code, message, nextAction, retryable })

const NO_ATTEMPT: UpdateSnapshot = Object.freeze({
  cancellable: false,
  phase: 'idle',
  retryable: false,
  schemaVersion: 1,
})

/**
 * The bound itself is excluded, so a total of 0 counts as unknown.
 */
const isSizeAbove = (minimum: number, value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) > minimum

export function sanitizeUpdateTransaction(transaction: AppUpdateTransaction | null): UpdateSnapshot {
  if (!transaction) return NO_ATTEMPT
  const { attemptId, download, error, fromVersion, phase, toVersion, updatedAt } = transaction
  const { percent, totalBytes, transferredBytes } = download
  // The percentage below hangs on this value as well: without a usable total it is dropped, even
  // if the download has recorded one.
  const total = isSizeAbove(0, totalBytes) ? totalBytes : undefined
  return Object.freeze(
    withoutAbsent<UpdateSnapshot>({
      attemptId,
      cancellable: isCancellablePhase(phase),
      code: error?.code,
      error: error?.message,
      nextAction: error?.nextAction,
      retryable: error?.retryable === true,
      fromVersion,
      toVersion,
      phase,
      percent: total !== undefined && isFiniteNumber(percent) ? clamp(percent, 0, 100) : undefined,
      totalBytes: total,
      transferredBytes: Number.isSafeInteger(transferredBytes) ? Math.max(0, transferredBytes) : undefined,
      resumed: download.resumed === true,
      schemaVersion: 1,
      updatedAt,
    }),
  )
}

/** The snapshot with what the request itself has to say laid over it. */
export function freezeResult(
  snapshot: UpdateSnapshot,
  extra: Partial<UpdateResult> & Pick<UpdateResult, 'ok'>,
): UpdateResult {
  // Fields of extra win, and one that is present but undefined still hides the snapshot's value.
  return Object.freeze({ ...snapshot, ...extra })
}
