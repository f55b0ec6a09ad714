/*
 * Builds and checks an offer of execution modes under material limits, and the user's choice that
 * answers it. Both readers take an unknown value, demand exactly the listed keys, read each field
 * and return a new frozen record. createOffer derives the id from the limits and the account, then
 * passes the result through cleanOffer, so an offer built here obeys the same rules as one that is
 * read.
 */
import { exactRecord, literal, oneOf } from '#shared/kit/records.ts'
import { cleanLimits, type MaterialLimits } from '#shared/settings/task-spending.ts'
import {
  type Digest,
  type ExecutionMode,
  fail,
  MODES,
  offerIdOf,
  readOfferId,
  readRequests,
} from './execution-mode-fields.ts'

export const SCHEMA = 'assistant-execution-modes-v2'

export interface ExecutionModeOfferV2 {
  readonly schema: typeof SCHEMA
  readonly offerId: string
  readonly materialLimits: MaterialLimits
  readonly maxGenerationRequests: number
}

/**
 * Names no schema: the reader in execution-modes.ts knows it from a first-version choice by the
 * presence of `materialLimits`.
 */
export interface ExecutionModeChoiceV2 {
  readonly mode: ExecutionMode
  readonly offerId: string
  /** What the user accepted for this task. */
  readonly materialLimits: MaterialLimits
}

export function cleanOffer(value: unknown): ExecutionModeOfferV2 {
  const record = exactRecord(value, ['schema', 'offerId', 'materialLimits', 'maxGenerationRequests'], fail)
  return Object.freeze({
    schema: literal(record.schema, SCHEMA, fail),
    offerId: readOfferId(record.offerId),
    materialLimits: cleanLimits(record.materialLimits),
    maxGenerationRequests: readRequests(record.maxGenerationRequests),
  })
}

export function cleanChoice(value: unknown): ExecutionModeChoiceV2 {
  const record = exactRecord(value, ['mode', 'offerId', 'materialLimits'], fail)
  return Object.freeze({
    mode: oneOf(record.mode, MODES, fail),
    offerId: readOfferId(record.offerId),
    materialLimits: cleanLimits(record.materialLimits),
  })
}

export interface OfferLimits {
  readonly accountDigest: string
  readonly materialLimits: MaterialLimits
  readonly maxGenerationRequests: number
}

export function createOffer(limits: OfferLimits, digest: Digest): ExecutionModeOfferV2 {
  const { accountDigest, maxGenerationRequests } = limits
  // The limits are cleaned before the digest is taken, so the id does not rest on the caller's raw
  // object. The request count enters the digest as given and is checked afterwards in cleanOffer,
  // which refuses 0 or 33.
  const body = { schema: SCHEMA, materialLimits: cleanLimits(limits.materialLimits), maxGenerationRequests }
  return cleanOffer({ ...body, offerId: offerIdOf(body, accountDigest, digest) })
}
