import { decimal, exactRecord, literal, oneOf, text } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import {
  type Digest,
  type ExecutionMode,
  fail,
  MODES,
  offerIdOf,
  readOfferId,
  readRequests,
} from './execution-mode-fields.ts'
import * as withMaterialLimits from './execution-modes-v2.ts'

// How far a new task may spend on its own. The main process offers the modes to the account that is signed in; the
// user's choice names that offer, so one made for another account or under other limits is not accepted.

export { MODES }
export const SCHEMA = 'assistant-execution-modes-v1'

/** The limits of tasks that were accepted under the first version, queued ones too. */
export const DEFAULT_TASK_LIMITS = Object.freeze({
  model: Object.freeze({ currency: 'points', maxChargePoints: '6', maxTurns: 16 }),
  generation: Object.freeze({ currency: 'points', maxChargePoints: '20', maxRequests: 8 }),
} as const)

export interface ExecutionModeOfferV1 {
  readonly schema: typeof SCHEMA
  readonly offerId: string
  readonly modelMaxChargePoints: string
  readonly generationMaxChargePoints: string
  readonly maxGenerationRequests: number
}

export interface ExecutionModeChoiceV1 {
  readonly mode: ExecutionMode
  readonly offerId: string
  readonly materialLimits?: undefined
}

export type ExecutionModeOffer = ExecutionModeOfferV1 | withMaterialLimits.ExecutionModeOfferV2
/** A choice names no schema: its material limits mark the second version. */
export type ExecutionModeChoice = ExecutionModeChoiceV1 | withMaterialLimits.ExecutionModeChoiceV2

const readPoints = (value: unknown) => decimal(text(value, { maxLength: 24 }, fail), fail)

export function cleanOffer(value: unknown): ExecutionModeOffer {
  const schema: unknown = Object.getOwnPropertyDescriptor(asRecord(value), 'schema')?.value
  if (schema === withMaterialLimits.SCHEMA) return withMaterialLimits.cleanOffer(value)
  const record = exactRecord(
    value,
    ['schema', 'offerId', 'modelMaxChargePoints', 'generationMaxChargePoints', 'maxGenerationRequests'],
    fail,
  )
  return Object.freeze({
    schema: literal(record.schema, SCHEMA, fail),
    offerId: readOfferId(record.offerId),
    modelMaxChargePoints: readPoints(record.modelMaxChargePoints),
    generationMaxChargePoints: readPoints(record.generationMaxChargePoints),
    maxGenerationRequests: readRequests(record.maxGenerationRequests),
  })
}

export function cleanChoice(value: unknown): ExecutionModeChoice {
  if (Object.hasOwn(asRecord(value), 'materialLimits')) return withMaterialLimits.cleanChoice(value)
  const record = exactRecord(value, ['mode', 'offerId'], fail)
  return Object.freeze({ mode: oneOf(record.mode, MODES, fail), offerId: readOfferId(record.offerId) })
}

export interface OfferBudgets {
  readonly accountDigest: string
  readonly modelBudget: { readonly maxChargePoints: string }
  readonly generationBudget: { readonly maxChargePoints: string; readonly maxRequests: number }
}

export function createOffer(budgets: OfferBudgets, digest: Digest): ExecutionModeOffer {
  const body = {
    schema: SCHEMA,
    modelMaxChargePoints: budgets.modelBudget.maxChargePoints,
    generationMaxChargePoints: budgets.generationBudget.maxChargePoints,
    maxGenerationRequests: budgets.generationBudget.maxRequests,
  }
  return cleanOffer({ ...body, offerId: offerIdOf(body, budgets.accountDigest, digest) })
}

export function choiceForOffer(mode: ExecutionMode, value: unknown): ExecutionModeChoice {
  const offer = cleanOffer(value)
  const limits = offer.schema === SCHEMA ? {} : { materialLimits: offer.materialLimits }
  return cleanChoice({ mode, offerId: offer.offerId, ...limits })
}
