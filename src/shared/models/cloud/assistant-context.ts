/*
 * Checks unknown catalogue values for an assistant model and keeps only those that match an exact
 * shape. The normalizers share one refusal function, and a refusal ends as undefined, so a bad
 * value drops its field instead of raising an error. A budget counts only if its four token
 * numbers add up to the model's context size. The digest is built from such a matched budget, and
 * the last function hands out budget and digest as a pair, only beside a valid stream.
 */
import { boolean, exactRecord, literal, oneOf, orNull, refuse, safeInteger, text } from '#shared/kit/records.ts'
import { trimmedText } from '#shared/kit/values.ts'

// What the catalogue says about a streaming assistant model: its stream, its context size and how that is divided.

export interface CloudProcessStreamCapability {
  readonly protocol: 'provider-stream-v1'
  readonly reasoning: 'native' | 'summary' | 'none'
  /**
   * Typed as true and not as boolean: a record that says false is refused as a whole.
   */
  readonly answerStreaming: true
  readonly toolEvents: boolean
}

export interface CloudInputTokenBudget {
  readonly protocol: 'runtime-input-tokens-v1'
  readonly maxInputTokens: number
  readonly outputReasoningReserveTokens: number
  readonly toolContinuationReserveTokens: number
  readonly runtimeReserveTokens: number
}

export interface AssistantContextFields {
  readonly processStream?: CloudProcessStreamCapability
  readonly contextTokens?: number
  readonly inputTokenBudget?: CloudInputTokenBudget
  /**
   * Present only together with `inputTokenBudget`.
   */
  readonly inputTokenBudgetDigest?: string
}

/**
 * The order is part of the digest, which joins the fields in this sequence, so moving a key
 * changes the digest of each budget. The list is also the exact set of keys that a budget record
 * may have.
 */
export const CLOUD_INPUT_TOKEN_BUDGET_KEYS = Object.freeze([
  'protocol',
  'maxInputTokens',
  'outputReasoningReserveTokens',
  'toolContinuationReserveTokens',
  'runtimeReserveTokens',
] as const)

/**
 * Both bounds apply to the context size; the lower one is also the least `maxInputTokens` that a
 * budget may state.
 */
const CONTEXT_TOKENS = { min: 2048, max: 1_000_000 }

const fail = refuse('CLOUD_MODEL_BINDING_INVALID')
/**
 * Gives undefined instead of null, so that a refused value reads like a missing optional field.
 */
const orAbsent = <Value>(read: () => Value): Value | undefined => orNull(read) ?? undefined

export function normalizeCloudModelContextTokens(value: unknown): number | undefined {
  return orAbsent(() => safeInteger(value, CONTEXT_TOKENS, fail))
}

function exactPlainRecord<const Key extends string>(value: unknown, keys: readonly Key[]) {
  const record = exactRecord(value, keys, fail)
  // An object without a prototype is refused even when its keys fit.
  return Object.getPrototypeOf(record) === null ? fail() : record
}

export function normalizeCloudProcessStreamCapability(value: unknown): CloudProcessStreamCapability | undefined {
  if (!value) return undefined
  return orAbsent(() => {
    const record = exactPlainRecord(value, ['protocol', 'reasoning', 'answerStreaming', 'toolEvents'])
    return {
      protocol: literal(record.protocol, 'provider-stream-v1', fail),
      reasoning: oneOf(record.reasoning, ['native', 'summary', 'none'], fail),
      answerStreaming: literal(record.answerStreaming, true, fail),
      toolEvents: boolean(record.toolEvents, fail),
    }
  })
}

/**
 * The three reserves lie beside the input tokens and not within them, so the sum is the whole
 * context that the budget describes.
 */
const totalOf = (budget: CloudInputTokenBudget): number =>
  budget.maxInputTokens +
  budget.outputReasoningReserveTokens +
  budget.toolContinuationReserveTokens +
  budget.runtimeReserveTokens

export function normalizeCloudInputTokenBudget(value: unknown): CloudInputTokenBudget | undefined {
  return orAbsent(() => {
    const record = exactPlainRecord(value, CLOUD_INPUT_TOKEN_BUDGET_KEYS)
    const budget = {
      protocol: literal(record.protocol, 'runtime-input-tokens-v1', fail),
      maxInputTokens: safeInteger(record.maxInputTokens, { min: CONTEXT_TOKENS.min }, fail),
      outputReasoningReserveTokens: safeInteger(record.outputReasoningReserveTokens, { min: 0 }, fail),
      toolContinuationReserveTokens: safeInteger(record.toolContinuationReserveTokens, { min: 0 }, fail),
      runtimeReserveTokens: safeInteger(record.runtimeReserveTokens, { min: 0 }, fail),
    }
    // Four safe integers can still add up to more than a safe one; such a sum may be rounded, and
    // comparing it with the context size would prove nothing.
    return Number.isSafeInteger(totalOf(budget)) ? budget : fail()
  })
}

function matchingBudget(contextTokens: unknown, value: unknown): CloudInputTokenBudget | undefined {
  const budget = normalizeCloudInputTokenBudget(value)
  // 2048 + 1024 + 512 + 512 is 4096, so that budget fits a context of 4096 but not one of 4097. An
  // invalid context size normalizes to undefined, which equals no sum.
  return budget && totalOf(budget) === normalizeCloudModelContextTokens(contextTokens) ? budget : undefined
}

export function cloudInputTokenBudgetMatchesContextTokens(contextTokens: unknown, budget: unknown): boolean {
  return matchingBudget(contextTokens, budget) !== undefined
}

/** A canonical key, not a hash: equal texts mean the same model with the same budget. */
export function createCloudInputTokenBudgetDigest(
  modelId: unknown,
  contextTokens: unknown,
  value: unknown,
): string | undefined {
  // The well-formed check has to come before the encoding below, because `encodeURIComponent`
  // throws on a lone surrogate.
  const id = orNull(() => text(trimmedText(modelId), { maxCodePoints: 160, noControls: true, wellFormed: true }, fail))
  const budget = matchingBudget(contextTokens, value)
  // An id with a slash or backslash, such as 'a/b', gets no digest, and so its model gets no
  // budget either.
  if (id === null || /[\\/]/.test(id) || !budget) return undefined
  const fields = CLOUD_INPUT_TOKEN_BUDGET_KEYS.map((key) => budget[key])
  // Encoding turns a colon inside the id into %3A, so the separators stay unambiguous. The id ' m
  // a ' is trimmed and becomes 'm%20a'.
  return ['catalog-input-budget-v1', encodeURIComponent(id), totalOf(budget), ...fields].join(':')
}

/** The stream, the context size and, only when both are there and it fills that size exactly, the budget. */
export function normalizeAssistantContextFields(
  modelId: string,
  input: { readonly [Field in keyof AssistantContextFields]?: unknown },
): AssistantContextFields {
  const processStream = normalizeCloudProcessStreamCapability(input.processStream)
  const contextTokens = input.contextTokens ? normalizeCloudModelContextTokens(input.contextTokens) : undefined
  // Without a valid stream this stays undefined, however good the budget is. A digest also proves
  // that the budget passed its checks, so normalizing it again below yields a budget.
  const digest = processStream && createCloudInputTokenBudgetDigest(modelId, contextTokens, input.inputTokenBudget)
  // Spreading undefined adds nothing, so an absent field has no key at all.
  return {
    ...(processStream && { processStream }),
    ...(contextTokens && { contextTokens }),
    ...(digest && {
      inputTokenBudget: normalizeCloudInputTokenBudget(input.inputTokenBudget),
      inputTokenBudgetDigest: digest,
    }),
  }
}
