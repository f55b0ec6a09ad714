import {
  cloudInputTokenBudgetMatchesContextTokens,
  createCloudInputTokenBudgetDigest,
  type CloudInputTokenBudget,
} from '#shared/models/cloud/assistant-context.ts'
import type { AssistantModelContextCapability } from '#shared/models/cloud/model-choice.ts'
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

const countOr = (value: number | undefined, fallback: number, min = 0): number =>
  value !== undefined && Number.isSafeInteger(value) && value >= min ? value : fallback

/** The policy of a model whose service counts the input itself; nothing for any other. */
export function providerInputPolicyOf(model: AssistantModelContextCapability): ProviderInputPolicyV2 | undefined {
  if (model.status !== 'reported') return undefined
  const { budgetDigest, contextTokens, inputTokenBudget, modelId } = model
  const isOffered =
    inputTokenBudget &&
    budgetDigest !== undefined &&
    cloudInputTokenBudgetMatchesContextTokens(contextTokens, inputTokenBudget) &&
    createCloudInputTokenBudgetDigest(modelId, contextTokens, inputTokenBudget) === budgetDigest
  if (!isOffered) return undefined
  const budget: CloudInputTokenBudget = inputTokenBudget
  return Object.freeze({
    policyVersion: 2,
    mode: 'provider-input-admission',
    contextTokens,
    maxInputTokens: budget.maxInputTokens,
    budgetDigest,
    inputTokenBudget: budget,
  })
}

/** System first; of the rest a sixth each for memory and canvas, and the conversation gets what remains. */
function sharesOf(input: number, system: number) {
  const available = input - system
  const part = Math.floor(available / 6)
  return { systemTokens: system, memoryTokens: part, canvasTokens: part, historyTokens: available - 2 * part }
}

const systemTokensOf = (input: number, { reservedSystemTokens }: EnvelopeReserves) =>
  countOr(reservedSystemTokens, Math.min(SYSTEM_RESERVE, Math.max(1024, Math.floor(input * 0.63))), 512)

export function contextBudget(
  capacity: number | undefined,
  reserves: EnvelopeReserves,
  policy?: ProviderInputPolicyV2,
): ContextBudget {
  const fixed = countOr(reserves.reservedToolTokens, 0) + countOr(reserves.reservedMediaTokens, 0)
  if (policy) {
    const { contextTokens, maxInputTokens } = policy
    const system = Math.min(maxInputTokens - 1, systemTokensOf(maxInputTokens, reserves) + fixed)
    return Object.freeze({
      capabilityStatus: 'reported',
      negotiatedContextTokens: contextTokens,
      clientSafetyCapTokens: contextTokens,
      effectiveContextTokens: contextTokens,
      totalTokens: maxInputTokens,
      ...sharesOf(maxInputTokens, system),
      reserveOutputTokens: contextTokens - maxInputTokens,
    })
  }
  const reported =
    capacity !== undefined && Number.isSafeInteger(capacity) && capacity >= MIN_CONTEXT ? capacity : undefined
  const effective = Math.min(CLIENT_SAFETY_CAP, reported ?? UNKNOWN_CONTEXT_FALLBACK)
  const usualReserve = Math.max(256, Math.ceil(effective * HEADROOM))
  const system = systemTokensOf(effective - usualReserve, reserves)
  const source = Math.max(256, countOr(reserves.reservedSourceTokens, 0) + 64)
  // Only a window that is guessed lets its headroom yield to the envelope.
  const reserve = reported ? usualReserve : Math.max(256, Math.min(usualReserve, effective - system - fixed - source))
  const input = effective - reserve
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
