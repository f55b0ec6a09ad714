import {
  type ErrorCode,
  ERROR_STATUSES,
  MEDIA_ERRORS,
  type MediaErrorCode,
} from '#shared/assistant/model/error-codes.ts'
import { json, Refusal } from '../http/route.ts'

/** This wire takes a refusal of exactly these members, with the one status of its code. */
const refuse = (code: string, status: number, members: object = {}): never => {
  throw new Refusal(json({ ok: false, code, retryable: false, ...members }, status))
}

export const refuseTurn = (code: ErrorCode): never => refuse(code, ERROR_STATUSES[code])

export const refuseWallet = (): never => refuse('MODEL_WALLET_INSUFFICIENT', 409)

export const refuseMedia = (code: MediaErrorCode, assetId: string): never =>
  refuse(code, MEDIA_ERRORS[code].status, { action: MEDIA_ERRORS[code].action, assetIds: [assetId] })

/** Runs a check that the client runs too. */
export function checked<Value>(check: () => Value): Value {
  try {
    return check()
  } catch {
    return refuseTurn('MODEL_TURN_INPUT_INVALID')
  }
}
