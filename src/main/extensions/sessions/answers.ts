import type { Failure } from '#shared/bridge/channel.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { matches } from '#shared/kit/records.ts'

const EDITOR_CODE = /^EDITOR_(?:JOB|FILE|CLIPBOARD|BRUSH|FORMAT|EXPORT|PSD|PDF)_[A-Z_]+$/

const editorCode = (failure: unknown): string | undefined => {
  const code = errorCode(failure)
  return matches(code, EDITOR_CODE) ? code : undefined
}

/**
 * Whether a failure's message was written for the user. Those of the file layer, of the system and of the language can
 * name a path or a code.
 */
export function isSentence(failure: unknown): failure is Error {
  const isPlain = failure instanceof Error && Object.getPrototypeOf(failure) === Error.prototype
  return isPlain && failure.message !== '' && (errorCode(failure) === undefined || editorCode(failure) !== undefined)
}

export function failureAnswer(failure: unknown, fallback: string): Failure {
  const code = editorCode(failure)
  const error = isSentence(failure) ? failure.message : fallback
  return code === undefined ? { ok: false, error } : { ok: false, error, errorCode: code }
}
