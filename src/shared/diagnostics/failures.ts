import { errorCode } from '../kit/errors.ts'
import type { Fail } from '../kit/records.ts'

/** The message is the code: no text of a failure leaves the main process here. */
export const diagnosticsFailure = (code: string): Error & { readonly code: string } =>
  Object.assign(new Error(code), { code })

export const refusing =
  (code: string): Fail =>
  () => {
    throw diagnosticsFailure(code)
  }

export interface SafeFailure {
  readonly ok: false
  readonly errorCode: string
}

/** What a page learns of a failed export. */
export function safeFailure(failure: unknown): SafeFailure {
  const code = errorCode(failure) ?? ''
  const isOwn = code.startsWith('SAFE_DIAGNOSTICS_')
  return Object.freeze({ errorCode: isOwn ? code : 'SAFE_DIAGNOSTICS_EXPORT_FAILED', ok: false })
}
