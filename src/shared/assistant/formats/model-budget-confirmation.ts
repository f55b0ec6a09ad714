/*
 * Turns an unknown value into a frozen confirmation of the charge limit for a whole task. Reading
 * starts with the charge and the creation time, because the expected summary is rebuilt from the
 * first and the expiry is bounded by the second. The checks share one refusal, which throws a
 * single coded error.
 */
import { codedError } from '#shared/kit/errors.ts'
import { decimal, exactRecord, literal, matching, safeInteger, type Fail } from '#shared/kit/records.ts'

export const SCHEMA = 'assistant-model-budget-confirmation-v1'

const LIFETIME_MS = 300_000

/** The most that the model may charge for a whole task. */
export interface ModelBudgetConfirmation {
  readonly schema: typeof SCHEMA
  readonly confirmationId: string
  readonly goalRevision: number
  readonly maxChargePoints: string
  readonly maxTurns: number
  readonly createdAt: number
  readonly expiresAt: number
  readonly summary: string
}

const fail: Fail = () => {
  throw codedError('MODEL_BUDGET_CONFIRMATION_INVALID')
}

/**
 * The stored summary must equal this sentence, so a change of wording makes confirmations with the
 * old text fail.
 */
export function summary({ maxChargePoints }: Pick<ModelBudgetConfirmation, 'maxChargePoints'>): string {
  return `本次助手任务最多使用 ${maxChargePoints} 积分。图片、视频和音频生成另行确认。`
}

export function clean(value: unknown): ModelBudgetConfirmation {
  const record = exactRecord(
    value,
    ['schema', 'confirmationId', 'goalRevision', 'maxChargePoints', 'maxTurns', 'createdAt', 'expiresAt', 'summary'],
    fail,
  )
  const maxChargePoints = decimal(record.maxChargePoints, fail)
  // With createdAt 1000, expiresAt must lie from 1001 to 301000.
  const createdAt = safeInteger(record.createdAt, { min: 0 }, fail)
  return Object.freeze({
    schema: literal(record.schema, SCHEMA, fail),
    confirmationId: matching(record.confirmationId, /^model-budget-[0-9a-f]{48}$/, fail),
    goalRevision: safeInteger(record.goalRevision, { min: 1 }, fail),
    maxChargePoints,
    maxTurns: safeInteger(record.maxTurns, { min: 1, max: 32 }, fail),
    createdAt,
    expiresAt: safeInteger(record.expiresAt, { min: createdAt + 1, max: createdAt + LIFETIME_MS }, fail),
    summary: literal(record.summary, summary({ maxChargePoints }), fail),
  })
}
