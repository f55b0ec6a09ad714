/*
 * Copies text and plain data into a form with private parts masked or refused. publicText masks
 * patterns inside a string, while publicData walks a whole value, masks its strings by the same
 * route and refuses it when a field name looks private. The walk goes through copyValue, which
 * sends containers through within, and that keeps the stack of open containers for depth and
 * cycles. The total size is measured last, on the finished copy.
 */
import { utf8Length } from '#primitives'
import { codedError } from '#shared/kit/errors.ts'
import { list, plainRecord } from '#shared/kit/records.ts'
import { codePointLength, type UnknownRecord } from '#shared/kit/values.ts'

// What may reach a model of the user's texts and data: no key, no login, no path of this machine and no field that
// speaks of how the assistant is run or paid.

export const PUBLIC_DATA_INVALID = 'ASSISTANT_MODEL_TASK_RUNTIME_INVALID'

const MAX_DEPTH = 12
const MAX_KEYS = 64
const MAX_ITEMS = 512
const MAX_CHARACTERS = 1_200
const MAX_BYTES = 131_072

/**
 * The order matters, as each mask works on the result of the one before. For "token: Bearer
 * abcdefghijkl" the Bearer mask must run first; the field mask would take only "token: Bearer" and
 * leave the rest readable.
 */
const MASKS: readonly (readonly [RegExp, string])[] = [
  [/\bsk-[\w-]{12,}/g, '[已隐藏密钥]'],
  [/\bBearer\s+[\w.~+/=-]{12,}/gi, 'Bearer [已隐藏令牌]'],
  [/(?:api[_-]?key|token|secret|password)\s*[:=]\s*["']?[^"'\s]+/gi, '[已隐藏敏感字段]'],
  [/\b[A-Za-z]:\\[^\s"'<>]+/g, '[本地路径已隐藏]'],
  [/\/(?:Users|home)\/[^\s"'<>]+/g, '[本地路径已隐藏]'],
]

/**
 * Most words match anywhere in a key, so tokenCount is private too. The line and upstream forms
 * are anchored: lineId is refused, baselineId passes.
 */
const PRIVATE_KEY =
  /provider|route|runtime|token|secret|password|cost|price|account|api.?key|base.?url|(?:file|absolute).?path|^upstream(?:id|name)?$|(?:^|[_-])line(?:id|name)?$/is

export const isPrivateKey = (key: string): boolean => PRIVATE_KEY.test(key)

function fail(text: string, cause?: unknown): never {
  throw codedError(PUBLIC_DATA_INVALID, text, cause === undefined ? undefined : { cause })
}

export function boundedText(value: unknown, label: string, maxCharacters: number, allowEmpty = false): string {
  const isWithin = typeof value === 'string' && !value.includes('\0') && codePointLength(value) <= maxCharacters
  return isWithin && (allowEmpty || value.trim() !== '') ? value : fail(`${label} is invalid or too long`)
}

/** The text with everything private masked. */
export function publicText(value: unknown, maxCharacters: number): string {
  // The length limit applies to the raw text, before a mask can shorten or lengthen it.
  return MASKS.reduce(
    (text, [pattern, mask]) => text.replace(pattern, mask),
    boundedText(value, 'public text', maxCharacters, true),
  )
}

/** A frozen copy with masked texts and sorted keys. `label` names the value in every refusal. */
export function publicData(value: unknown, label: string): UnknownRecord {
  const path: object[] = []

  function within<Copy>(container: object, copy: () => Copy): Copy {
    // path holds only the containers now open, so finding one again means a cycle. The root is
    // entered at length 0, and a container that would be entered at length 13 is refused.
    if (path.length > MAX_DEPTH || path.includes(container)) fail(`${label} contains an unsupported value`)
    path.push(container)
    const copied = copy()
    // Without this step a part used twice side by side would be taken for a cycle.
    path.pop()
    return copied
  }

  function copyList(items: readonly unknown[]): unknown {
    if (Object.getPrototypeOf(items) !== Array.prototype || items.length > MAX_ITEMS) fail(`${label} array is invalid`)
    // Object.keys also lists named properties set on an array, which a copy by index would drop
    // silently.
    if (Object.keys(items).some((key) => !/^\d+$/.test(key))) fail(`${label} array contains metadata`)
    return list(items, {}, copyValue, () => fail(`${label} contains a sparse or accessor array`))
  }

  function copyRecord(value: object): UnknownRecord {
    const record = plainRecord(value, (reason) =>
      fail(
        reason === 'not a plain object'
          ? `${label} must be a plain data object`
          : `${label} contains an unsafe property`,
      ),
    )
    // Sorting makes two records that differ only in key order give the same JSON text.
    const keys = Object.keys(record).sort()
    if (keys.length > MAX_KEYS || keys.some(isPrivateKey)) {
      fail(`${label} contains private or excessive fields`)
    }
    return Object.freeze(Object.fromEntries(keys.map((key) => [key, copyValue(record[key])])))
  }

  function copyValue(part: unknown): unknown {
    // NaN and the infinities fail this test and are refused two lines below, where JSON would have
    // turned them into null.
    if (part === null || typeof part === 'boolean' || Number.isFinite(part)) return part
    if (typeof part === 'string') return publicText(part, MAX_CHARACTERS)
    if (typeof part !== 'object') return fail(`${label} contains an unsupported value`)
    return within(part, () => (Array.isArray(part) ? copyList(part) : copyRecord(part)))
  }

  const copied = copyValue(value)
  // copyValue accepts a bare text or list, so the demand for a record at the root is made here.
  const isRecord = typeof copied === 'object' && copied !== null && !Array.isArray(copied)
  return isRecord && utf8Length(JSON.stringify(copied)) <= MAX_BYTES
    ? (copied as UnknownRecord)
    : fail(`${label} is invalid or too large`)
}
