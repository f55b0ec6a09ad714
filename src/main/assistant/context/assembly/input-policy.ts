import {
  CLOUD_INPUT_TOKEN_BUDGET_KEYS,
  type CloudInputTokenBudget,
  createCloudInputTokenBudgetDigest,
} from '#shared/models/cloud/assistant-context.ts'
import type { AssistantModelContextCapability } from '#shared/models/cloud/model-choice.ts'
import { isPlainObject } from '#shared/kit/records.ts'
import { isOneOf, trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import type { ProviderInputPolicyV2 } from '../../records/threads/types.ts'

// Some models count their input themselves. Their published budget then stands in place of an estimate made here.

const MIN_TOKENS = 2048
const MAX_CONTEXT = 1_000_000
const COUNTS = CLOUD_INPUT_TOKEN_BUDGET_KEYS.filter((key) => key !== 'protocol')

/** What an assembly is told of its model. Nothing of it is trusted. */
export interface InputPolicyFields {
  readonly contextCapacity?: unknown
  readonly contextModelId?: unknown
  readonly inputTokenBudget?: unknown
  readonly inputTokenBudgetDigest?: unknown
  /** Read when the other digest is absent. */
  readonly budgetDigest?: unknown
}

const isBudget = (value: unknown): value is Readonly<Record<keyof CloudInputTokenBudget, unknown>> =>
  isPlainObject(value) &&
  Object.getPrototypeOf(value) !== null &&
  Reflect.ownKeys(value).every((key) => isOneOf(key, CLOUD_INPUT_TOKEN_BUDGET_KEYS)) &&
  value.protocol === 'runtime-input-tokens-v1'

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0

/** Nothing for a model without a budget; one that is not the model's own is refused. */
export function resolveAssistantProviderInputPolicyV2(
  input: InputPolicyFields,
  onInvalid: (message: string) => unknown,
): ProviderInputPolicyV2 | undefined {
  const refuse = (message: string): never => {
    onInvalid(message)
    throw new Error(message)
  }
  const { contextCapacity, contextModelId, inputTokenBudget: given } = input
  if (!given) return undefined
  if (!isBudget(given)) return refuse('provider input token budget is malformed')
  if (!COUNTS.every((key) => isCount(given[key]))) refuse('provider input token budget contains an invalid count')
  const inputTokenBudget = Object.freeze({ ...given } as CloudInputTokenBudget)
  const { maxInputTokens } = inputTokenBudget
  const sum = COUNTS.reduce((total, key) => total + Number(inputTokenBudget[key]), 0)
  const isWhole = isCount(contextCapacity) && contextCapacity >= MIN_TOKENS && contextCapacity <= MAX_CONTEXT
  if (!isWhole || maxInputTokens < MIN_TOKENS || sum !== contextCapacity) {
    return refuse('provider input token budget does not match the selected model capacity')
  }
  const budgetDigest = createCloudInputTokenBudgetDigest(contextModelId, contextCapacity, inputTokenBudget)
  if (!budgetDigest || budgetDigest !== (trimmedText(input.inputTokenBudgetDigest) || input.budgetDigest)) {
    return refuse('provider input token budget digest does not match the selected model binding')
  }
  const [policyVersion, mode] = [2, 'provider-input-admission'] as const
  return Object.freeze({
    policyVersion,
    mode,
    contextTokens: contextCapacity,
    maxInputTokens,
    inputTokenBudget,
    budgetDigest,
  })
}

/** What asks an assembly for the model's own budget; empty for a model without one. */
export function providerInputPolicyAssemblyFields(model: AssistantModelContextCapability | undefined) {
  if (model?.status !== 'reported' || !model.inputTokenBudget) return Object.freeze({})
  const { budgetDigest: inputTokenBudgetDigest, inputTokenBudget, modelId: contextModelId } = model
  return Object.freeze(withoutAbsent({ contextModelId, inputTokenBudget, inputTokenBudgetDigest }))
}

export const resolveModelInputPolicy = (
  model: AssistantModelContextCapability,
  onInvalid: (message: string) => unknown,
): ProviderInputPolicyV2 | undefined =>
  resolveAssistantProviderInputPolicyV2(
    {
      ...providerInputPolicyAssemblyFields(model),
      contextCapacity: model.status === 'reported' && model.contextTokens,
    },
    onInvalid,
  )

/** Whether a context that was put together for one still holds for the other. */
export function sameAssistantContextModelCapability(
  left: AssistantModelContextCapability | undefined,
  right: AssistantModelContextCapability | undefined,
): boolean {
  type Fields = Partial<Extract<AssistantModelContextCapability, { status: 'reported' }>>
  const [a, b] = [(left ?? {}) as Fields, (right ?? {}) as Fields]
  return (['status', 'modelId', 'contextTokens', 'budgetDigest'] as const).every((key) => a[key] === b[key])
}
