/*
 * Divides a model's context window into room for output, system, memory, canvas and conversation.
 * contextBudget starts from a reported or assumed capacity and sets its own headroom aside, unless
 * a provider policy is given, in which case the policy's input limit is used as it stands. Both
 * ways end in sharesOf, so the parts add up to the input total. In the result, systemTokens also
 * holds what tools and media reserve.
 */
import { withoutAbsent } from '#shared/kit/values.ts'
import type { ContextBudget, ProviderInputPolicyV2 } from '../../records/threads/types.ts'

export const UNKNOWN_CONTEXT_FALLBACK = 8192
export const CLIENT_SAFETY_CAP = 128_000
const SYSTEM_RESERVE = 4096
const MIN_CONTEXT = 2048
const HEADROOM = 0.2

/** What every prompt of a task takes before any source is chosen. */
export interface EnvelopeReserves {
  readonly reservedSystemTokens?: number
  readonly reservedToolTokens?: number
  readonly reservedMediaTokens?: number
  readonly reservedSourceTokens?: number
}

/**
 * A fraction, an unsafe integer or a value below the minimum counts as not given and yields the
 * fallback.
 */
const countOr = (value: number | undefined, fallback: number, min = 0): number =>
  value !== undefined && Number.isSafeInteger(value) && value >= min ? value : fallback

/** System first; of the rest a sixth each for memory and canvas, and the conversation gets what remains. */
function sharesOf(input: number, system: number) {
  const available = input - system
  const part = Math.floor(available / 6)
  // The conversation also gets what rounding leaves: 2457 tokens give 409, 409 and 1639.
  return { systemTokens: system, memoryTokens: part, canvasTokens: part, historyTokens: available - 2 * part }
}

/**
 * A stated reserve of at least 512 is taken as it is, even above the usual size. Otherwise it is
 * 63 percent of the input, held between 1024 and the usual size: an input of 1638 gives 1031.
 */
const systemTokensOf = (input: number, { reservedSystemTokens }: EnvelopeReserves, usual = SYSTEM_RESERVE) =>
  countOr(reservedSystemTokens, Math.min(usual, Math.max(1024, Math.floor(input * 0.63))), 512)

const fixedTokensOf = ({ reservedMediaTokens, reservedToolTokens }: EnvelopeReserves) =>
  countOr(reservedToolTokens, 0) + countOr(reservedMediaTokens, 0)

/** Shares out what the service itself admits; its own reserves lie outside of that. */
export function providerContextBudgetV2(
  { contextTokens, maxInputTokens }: ProviderInputPolicyV2,
  reserves: EnvelopeReserves,
  systemReserve: number,
): ContextBudget {
  const system = systemTokensOf(maxInputTokens, reserves, systemReserve) + fixedTokensOf(reserves)
  return Object.freeze({
    capabilityStatus: 'reported',
    negotiatedContextTokens: contextTokens,
    clientSafetyCapTokens: contextTokens,
    effectiveContextTokens: contextTokens,
    totalTokens: maxInputTokens,
    ...sharesOf(maxInputTokens, Math.min(maxInputTokens - 1, system)),
    reserveOutputTokens: contextTokens - maxInputTokens,
  })
}

export function contextBudget(
  capacity: number | undefined,
  reserves: EnvelopeReserves,
  policy?: ProviderInputPolicyV2,
): ContextBudget {
  if (policy) return providerContextBudgetV2(policy, reserves, SYSTEM_RESERVE)
  const fixed = fixedTokensOf(reserves)
  // A capacity below 2048 is treated as unknown, so the budget then rests on 8192.
  const reported =
    capacity !== undefined && Number.isSafeInteger(capacity) && capacity >= MIN_CONTEXT ? capacity : undefined
  const effective = Math.min(CLIENT_SAFETY_CAP, reported ?? UNKNOWN_CONTEXT_FALLBACK)
  const usualReserve = Math.max(256, Math.ceil(effective * HEADROOM))
  const system = systemTokensOf(effective - usualReserve, reserves)
  // The least that must stay free for sources when the headroom shrinks.
  const source = Math.max(256, countOr(reserves.reservedSourceTokens, 0) + 64)
  // Only a window that is guessed lets its headroom yield to the envelope.
  const reserve = reported ? usualReserve : Math.max(256, Math.min(usualReserve, effective - system - fixed - source))
  // With a guessed window of 8192, 6000 for the system and 1000 for tools, only 8192 - 7000 - 256
  // = 936 is left as reserve instead of 1639, which makes the input 7256.
  const input = effective - reserve
  // The cap of input - 1 keeps at least one token outside the system share, so no share turns
  // negative however large the envelope is.
  return Object.freeze(
    withoutAbsent<ContextBudget>({
      capabilityStatus: reported ? 'reported' : 'unknown',
      negotiatedContextTokens: reported,
      clientSafetyCapTokens: CLIENT_SAFETY_CAP,
      effectiveContextTokens: effective,
      totalTokens: input,
      ...sharesOf(input, Math.min(input - 1, Math.min(input - 1, system) + fixed)),
      reserveOutputTokens: reserve,
    }),
  )
}
