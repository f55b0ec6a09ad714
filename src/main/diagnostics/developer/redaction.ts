import { asText, isRecord } from '#shared/kit/values.ts'

// Developer files leave the machine when their user sends them, so no credential stands in them.

const SENSITIVE_KEY_PATTERN = /authorization|cookie|credential|password|refreshToken|secret|token/i
const BEARER = /Bearer\s+[A-Za-z0-9._~+/=-]+/gi
/** The last separator may be escaped: a request's body is often a text within a text. */
const NAMED_SECRET = /(accessToken|refreshToken|token|secret|password)((?:\\?["'\s:=])+)[^"',\s}]+/gi
/** What follows the path of a signed address opens it, and so does a name before its host. */
const WEB_ADDRESS = /(https?:\/\/)(?:[\w.~%!$&*+,;=:-]*@)?([^\s?#"'<>\\]*)(?:[?#][\w.~%!$&*+,;=:@/?#-]*)?/gi
export const REDACTED = '[redacted]'
const MAX_DEPTH = 5

/** What stands under such a key is nobody's to read. */
export const isSensitiveKey = (key: string): boolean => SENSITIVE_KEY_PATTERN.test(key)

export const redactText = (value: unknown): string =>
  asText(value)
    .replace(WEB_ADDRESS, '$1$2')
    .replace(BEARER, `Bearer ${REDACTED}`)
    .replace(NAMED_SECRET, `$1$2${REDACTED}`)

const mapMembers = (record: object, change: (value: unknown, key: string) => unknown) =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value, key)]))

/** For what a page says of itself: bounded in depth, and nothing at all of a sensitive member. */
export function sanitizeDiagnosticValue(value: unknown, depth = 0): unknown {
  if (value === null || typeof value === 'boolean' || typeof value === 'number') return value
  if (typeof value === 'string') return redactText(value)
  if (value instanceof Error) {
    return { message: redactText(value.message), name: value.name, stack: redactText(value.stack) }
  }
  if (Array.isArray(value)) {
    if (depth >= MAX_DEPTH) return `[array:${value.length}]`
    return value.map((element) => sanitizeDiagnosticValue(element, depth + 1))
  }
  if (!isRecord(value)) return ''
  if (depth >= MAX_DEPTH) return '[object]'
  return mapMembers(value, (member, key) =>
    isSensitiveKey(key) ? REDACTED : sanitizeDiagnosticValue(member, depth + 1),
  )
}

/** For records of runs and chats: only texts change, so that counts such as `maxTokens` stay to be read. */
export function redactTexts(value: unknown, isSensitive = false): unknown {
  if (typeof value === 'string') return isSensitive ? REDACTED : redactText(value)
  if (Array.isArray(value)) return value.map((element) => redactTexts(element, isSensitive))
  if (!isRecord(value)) return value
  return mapMembers(value, (member, key) => redactTexts(member, isSensitive || isSensitiveKey(key)))
}
