/*
 * Turns an unknown value into a frozen confirmation of the charge limit for one model turn. The
 * record must hold the listed keys, and its summary must be the sentence that its own charge
 * produces, so the text shown cannot name another amount. The charge and the creation time are
 * read ahead of the fields that depend on them.
 */
import { codedError } from '#shared/kit/errors.ts'
import { decimal, exactRecord, literal, matching, safeInteger, text, type Fail } from '#shared/kit/records.ts'

export const SCHEMA = 'assistant-model-turn-confirmation-v1'

const LIFETIME_MS = 600_000

/** The most that one turn of the model may charge. */
export interface ModelTurnConfirmation {
  readonly schema: typeof SCHEMA
  readonly confirmationId: string
  readonly goalRevision: number
  readonly maxChargePoints: string
  readonly turnIndex: number
  readonly createdAt: number
  readonly expiresAt: number
  readonly summary: string
}

const fail: Fail = () => {
  throw codedError('MODEL_TURN_CONFIRMATION_INVALID')
}

export function summary({ maxChargePoints }: Pick<ModelTurnConfirmation, 'maxChargePoints'>): string {
  return `本轮助手调用最多使用 ${maxChargePoints} 积分，实际按用量结算。`
}

export function clean(value: unknown): ModelTurnConfirmation {
  const record = exactRecord(
    value,
    ['schema', 'confirmationId', 'goalRevision', 'maxChargePoints', 'turnIndex', 'createdAt', 'expiresAt', 'summary'],
    fail,
  )
  // The text is held to 24 characters before it is read as a decimal.
  const maxChargePoints = decimal(text(record.maxChargePoints, { maxLength: 24 }, fail), fail)
  // This bounds the expiry below: with createdAt 5000, expiresAt may run from 5001 to 605000.
  const createdAt = safeInteger(record.createdAt, { min: 0 }, fail)
  return Object.freeze({
    schema: literal(record.schema, SCHEMA, fail),
    confirmationId: matching(record.confirmationId, /^model-turn-[0-9a-f]{48}$/, fail),
    goalRevision: safeInteger(record.goalRevision, { min: 1 }, fail),
    maxChargePoints,
    turnIndex: safeInteger(record.turnIndex, { min: 1, max: 32 }, fail),
    createdAt,
    expiresAt: safeInteger(record.expiresAt, { min: createdAt + 1, max: createdAt + LIFETIME_MS }, fail),
    summary: literal(record.summary, summary({ maxChargePoints }), fail),
  })
}
