export type CodedError<Code extends string = string> = Error & { readonly code: Code }

/** A fault inside the system: the message is the code, a colon and the text (the code alone without a text). */
export function codedError<Code extends string>(code: Code, text?: string, options?: ErrorOptions): CodedError<Code> {
  return Object.assign(new Error(text === undefined ? code : `${code}: ${text}`, options), { code })
}

/** The `code` of anything thrown (ours or the system's), or undefined. */
export function errorCode(error: unknown): string | undefined {
  const code = (error as { code?: unknown } | null | undefined)?.code
  return typeof code === 'string' ? code : undefined
}

export function errorMessage(error: unknown, fallback = ''): string {
  const message = typeof error === 'string' ? error : (error as { message?: unknown } | null | undefined)?.message
  return typeof message === 'string' && message !== '' ? message : fallback
}

const DISK_FULL = '磁盘空间不足，请清理空间后重试。'
const DISK_REFUSALS = new Map([
  ['ENOSPC', DISK_FULL],
  ['EDQUOT', DISK_FULL],
  ['EROFS', '磁盘是只读的。'],
])

/** Why a disk refused to write, for the user; empty for any other failure. */
export const diskRefusal = (error: unknown): string => DISK_REFUSALS.get(errorCode(error) ?? '') ?? ''

/** A service may echo the key that it was given. */
export function hideSecret(text: string, secret: string): string {
  return secret === '' ? text : text.replaceAll(secret, '[已隐藏]')
}
