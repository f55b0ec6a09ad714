/*
 * Checks that a published input budget is accepted only for the model it belongs to, and how the
 * accepted limit is shared out. One valid budget, its digest and its assembly fields serve as the
 * base, and each case changes a single thing. The last test covers when two models count as the
 * same for a context.
 */
import { expect, it, vi } from 'vitest'
import { createCloudInputTokenBudgetDigest } from '#shared/models/cloud/assistant-context.ts'
import { providerContextBudgetV2 } from './context-budget.ts'
import {
  providerInputPolicyAssemblyFields,
  resolveAssistantProviderInputPolicyV2,
  sameAssistantContextModelCapability,
} from './input-policy.ts'

/**
 * The counts add up to 128,000, exactly the context size. The resolver demands this equality.
 */
const BUDGET = {
  protocol: 'runtime-input-tokens-v1',
  maxInputTokens: 100_000,
  outputReasoningReserveTokens: 20_000,
  toolContinuationReserveTokens: 5_000,
  runtimeReserveTokens: 3_000,
} as const
const DIGEST = createCloudInputTokenBudgetDigest('model', 128_000, BUDGET)!
const MODEL = {
  status: 'reported',
  modelId: 'model',
  contextTokens: 128_000,
  inputTokenBudget: BUDGET,
  budgetDigest: DIGEST,
} as const
const FIELDS = { ...providerInputPolicyAssemblyFields(MODEL), contextCapacity: 128_000 }

// The cases follow the order of the resolver's checks. 2,999 is a valid count, but it makes the
// sum 127,999 and so fails on capacity. The two last ones pass all the counts and fail only on the
// digest.
it.each([
  [{ inputTokenBudget: { ...BUDGET, more: 1 } }, 'is malformed'],
  [{ inputTokenBudget: { ...BUDGET, runtimeReserveTokens: -1 } }, 'contains an invalid count'],
  [{ inputTokenBudget: { ...BUDGET, runtimeReserveTokens: 1.5 } }, 'contains an invalid count'],
  [{ inputTokenBudget: { ...BUDGET, runtimeReserveTokens: 2_999 } }, 'does not match the selected model capacity'],
  [{ contextModelId: 'other' }, 'digest does not match the selected model binding'],
  [{ inputTokenBudgetDigest: undefined }, 'digest does not match the selected model binding'],
])('a budget that is not the model’s own is refused: %j', (changed, text) => {
  const onInvalid = vi.fn()
  expect(() => resolveAssistantProviderInputPolicyV2({ ...FIELDS, ...changed }, onInvalid)).toThrow(text)
  // Exactly once: the callback hears of a refusal before the error is thrown, and no second check
  // reports it again.
  expect(onInvalid).toHaveBeenCalledExactlyOnceWith(expect.stringContaining(text))
})

// Shares are listed as system, memory, canvas, history and output. In the first row 3,000 + 1,500
// leaves 95,500, a sixth of which is 15,916, and history gets 63,668. A reserve of 511 is under
// the minimum of 512, so the usual 4,096 applies.
it.each([
  [100_000, { reservedSystemTokens: 3_000, reservedToolTokens: 1_500 }, [4_500, 15_916, 15_916, 63_668, 28_000]],
  [100_000, { reservedSystemTokens: 511 }, [4_096, 15_984, 15_984, 63_936, 28_000]],
  [2_048, { reservedSystemTokens: 3_000 }, [2_047, 0, 0, 1, 125_952]],
])('an input of %i tokens is shared out with %j', (maxInputTokens, reserves, shares) => {
  const policy = resolveAssistantProviderInputPolicyV2(
    { ...FIELDS, inputTokenBudgetDigest: '', budgetDigest: DIGEST },
    vi.fn(),
  )!
  // The limit is replaced after the policy was resolved, since 2,048 would no longer add up to the
  // capacity. There the system share is cut to 2,047 and one token is left for history.
  const budget = providerContextBudgetV2({ ...policy, maxInputTokens }, reserves, 4_096)
  const { canvasTokens, historyTokens, memoryTokens, reserveOutputTokens, systemTokens } = budget
  expect([systemTokens, memoryTokens, canvasTokens, historyTokens, reserveOutputTokens]).toEqual(shares)
})

it('a context is put together again only for a model of another capacity', () => {
  // The budget object itself isn't compared; its digest, which is unchanged here, stands for it.
  expect(sameAssistantContextModelCapability(MODEL, { ...MODEL, inputTokenBudget: undefined })).toBe(true)
  expect(sameAssistantContextModelCapability(MODEL, { ...MODEL, contextTokens: 64_000 })).toBe(false)
  expect(sameAssistantContextModelCapability(undefined, MODEL)).toBe(false)
  expect(providerInputPolicyAssemblyFields({ status: 'unknown', modelId: 'model' })).toEqual({})
})
