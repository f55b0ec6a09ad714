import { codedError } from '#shared/kit/errors.ts'
import { decimal, exactRecord, literal, orNull, text, type Fail } from '#shared/kit/records.ts'

export const SCHEMA = 'assistant-material-limits-v1'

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
