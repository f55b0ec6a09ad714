import { codedError } from '#shared/kit/errors.ts'
import { decimal, exactRecord, literal, oneOf, orNull, text, type Fail } from '#shared/kit/records.ts'

export const SCHEMA = 'assistant-material-limits-v1'
export const KINDS = Object.freeze(['image', 'video', 'audio'] as const)

export type MaterialKind = (typeof KINDS)[number]

/** The amounts that are offered for each kind. */
export const PRESETS: Readonly<Record<MaterialKind, readonly string[]>> = Object.freeze({
  image: Object.freeze(['20', '50', '100']),
  video: Object.freeze(['100', '200', '300']),
  audio: Object.freeze(['50', '100', '200']),
})

/** The points that one assistant task may spend on each kind of material; "0" is unlimited. */
export interface MaterialLimits {
  readonly schema: typeof SCHEMA
  readonly image: string
  readonly video: string
  readonly audio: string
}

const INVALID_LIMITS = Object.freeze({ schema: 'assistant-material-limits-invalid' } as const)

export type StoredMaterialLimits = MaterialLimits | typeof INVALID_LIMITS

export const DEFAULT_LIMITS: MaterialLimits = Object.freeze({ schema: SCHEMA, image: '0', video: '0', audio: '0' })

const fail: Fail = () => {
  throw codedError('ASSISTANT_MATERIAL_LIMIT_INVALID')
}

const amount = (value: unknown) => decimal(text(value, { maxLength: 24 }, fail), fail)

/** The canonical form of an amount as a user types it. */
export function parseAmount(value: unknown): string {
  const typed = text(value, { maxLength: 24 }, fail).trim()
  const [, whole, fraction = ''] = /^(\d+)(?:\.(\d{1,6}))?$/.exec(typed) ?? fail()
  const significant = fraction.replace(/0+$/, '')
  return whole!.replace(/^0+(?=\d)/, '') + (significant && `.${significant}`)
}

export function cleanLimits(value: unknown): MaterialLimits {
  const record = exactRecord(value, ['schema', 'image', 'video', 'audio'], fail)
  return Object.freeze({
    schema: literal(record.schema, SCHEMA, fail),
    image: amount(record.image),
    video: amount(record.video),
    audio: amount(record.audio),
  })
}

/** A broken preference stays visibly broken; it must never read as unlimited. */
export function normalizeLimits(value: unknown): StoredMaterialLimits {
  return value === undefined ? DEFAULT_LIMITS : (orNull(() => cleanLimits(value)) ?? INVALID_LIMITS)
}

export function withLimit(limits: unknown, kind: MaterialKind, typedAmount: unknown): MaterialLimits {
  const changed = oneOf(kind, KINDS, fail)
  return cleanLimits({ ...cleanLimits(limits), [changed]: parseAmount(typedAmount) })
}
