/*
 * Validates and builds the figures that show how full a model's context is. There are two forms: a
 * local estimate, and a usage projected from the service's admission of an input. The admission is
 * cleaned first, its budget is checked against the context size and its own digest, and the
 * projection is then run through the same cleaner that reads stored usages. The event check at the
 * end decides which kind of event may carry which form. Token counts reported by a model take a
 * separate path, which answers unknown where the others throw.
 */
import type { TokenUsage } from '#shared/assistant/runtime/run-terms.ts'
import {
  createCloudInputTokenBudgetDigest,
  type CloudInputTokenBudget,
} from '#shared/models/cloud/assistant-context.ts'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { exactRecord, orNull, refuseBare } from '#shared/kit/records.ts'
import { isOneOf, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { rulesFor, whenGiven } from './fields.ts'

// How much of its context a run of the cloud service used: first estimated here, then counted by the service. The run's
// events carry both, and the user's meter shows them.

export const ESTIMATE_SCHEMA = 'assistant-context-usage-v1'
export const USAGE_SCHEMA = 'assistant-context-usage-v2'
export const ADMISSION_SCHEMA = 'assistant-input-admission-v1'
/**
 * Required of an admission and again of the budget inside it.
 */
const BUDGET_PROTOCOL = 'runtime-input-tokens-v1'
/**
 * A lower limit for the capacity and, in admissions and second-form usages, for the largest input
 * as well.
 */
const MIN_CONTEXT = 2048
const MAX_CONTEXT = 1_000_000
/**
 * Limits the budget of the local estimate; admissions are not held to it.
 */
const MAX_CLIENT_BUDGET = 128_000

const { exact, fail, hex64, integer, text } = rulesFor('TRANSITION_INVALID')

export interface UsageCategories {
  readonly system: number
  readonly tools: number
  readonly conversation: number
  readonly project: number
}

/**
 * The capacity and the percentage go together: both are needed when capacityStatus is reported,
 * and neither may appear when it is unknown.
 */
export interface ContextUsageEstimate {
  readonly schema: typeof ESTIMATE_SCHEMA
  readonly snapshotId: string
  readonly modelId: string
  readonly capacityStatus: 'reported' | 'unknown'
  readonly capacityTokens?: number
  /**
   * The share of safetyBudgetTokens in use, not of capacityTokens.
   */
  readonly percent?: number
  readonly safetyBudgetTokens: number
  readonly usedTokens: number
  readonly measurement: 'conservative-estimate' | 'estimated-upper-bound'
  readonly categories: UsageCategories
  /**
   * Either one reserve for continuing or all three parts; readReserves tells them apart by their
   * keys.
   */
  readonly reserves:
    | { readonly continuation: number }
    | { readonly answer: number; readonly toolResults: number; readonly protocol: number }
  readonly compaction: {
    readonly mode: (typeof COMPACTION_MODES)[number]
    readonly status: (typeof COMPACTION_STATUSES)[number]
    readonly omissionCount: number
  }
}

/** What the service says about an input before it runs the model. */
export interface InputAdmission {
  readonly schema: typeof ADMISSION_SCHEMA
  readonly requestDigest: string
  readonly modelId: string
  readonly budgetDigest: string
  readonly protocol: typeof BUDGET_PROTOCOL
  readonly contextTokens: number
  readonly admissionTokens: number
  readonly maxInputTokens: number
  /**
   * Must equal admissionTokens <= maxInputTokens. A record of an input that does not fit is still
   * valid, with false here.
   */
  readonly fits: boolean
  readonly inputTokenBudget: CloudInputTokenBudget
  readonly checkedAt: number
}

export interface ContextUsage {
  readonly schema: typeof USAGE_SCHEMA
  readonly snapshotId: string
  readonly modelId: string
  readonly budgetDigest: string
  readonly measurement: 'provider-admission'
  readonly contextTokens: number
  readonly maxInputTokens: number
  readonly admissionTokens: number
  readonly fits: boolean
  /**
   * The share of maxInputTokens, capped at 100, so an input that is too large also shows 100 and
   * fits has to be read with it.
   */
  readonly percent: number
  readonly inputTokenBudget: CloudInputTokenBudget
  /**
   * Estimated locally, so its sum may differ from admissionTokens.
   */
  readonly categories: UsageCategories
  readonly categoryMeasurement: 'local-composition-estimate'
  /** As the model reported it at the end. */
  readonly terminalInputTokens?: number
}

const COMPACTION_MODES = ['none', 'model-summary', 'local-excerpt', 'carried-summary', 'protected-recent-only'] as const
const COMPACTION_STATUSES = ['not-needed', 'completed', 'model-unavailable', 'summary-rejected'] as const
const CATEGORIES = ['system', 'tools', 'conversation', 'project'] as const
const RESERVES = ['outputReasoningReserveTokens', 'toolContinuationReserveTokens', 'runtimeReserveTokens'] as const

/**
 * Rounds up, so a little use never shows as 0: 1 of 1,000 gives 1, and 995 of 1,000 gives 100.
 * available must be above zero, which the callers ensure with their minimums. The cleaners
 * recompute percentages with this function, so figures rounded in another way are refused.
 */
export const percentOf = (used: number, available: number): number => Math.min(100, Math.ceil((used / available) * 100))

/**
 * Checks the counts in place and returns the record that it read. The cast is sound only after the
 * loop.
 */
function readCategories(value: unknown): UsageCategories {
  const categories = exact(value, CATEGORIES, 'context usage categories')
  for (const key of CATEGORIES) integer(categories[key], `context category ${key}`)
  return categories as unknown as UsageCategories
}

/**
 * Needs values already checked as integers; a string among them would be joined on instead of
 * added.
 */
const sumOf = (counts: object) => Object.values(counts as Record<string, number>).reduce((sum, count) => sum + count, 0)

/**
 * The keys are looked at before validation just to choose the expected shape. Anything other than
 * continuation alone is held to the three-part shape.
 */
function readReserves(value: unknown): void {
  const isSingle = Object.keys((value ?? {}) as object).join() === 'continuation'
  const keys = isSingle ? (['continuation'] as const) : (['answer', 'toolResults', 'protocol'] as const)
  const reserves: UnknownRecord = exact(value, keys, 'context usage reserves')
  for (const key of keys) integer(reserves[key], `context reserve ${key}`)
  // The answer or the tool results may be 0, but the protocol part may not, nor the whole. For the
  // single form reserves.protocol is undefined, so just the sum counts.
  if (sumOf(reserves) < 1 || reserves.protocol === 0) fail('context reserves do not describe the safe boundary')
}

/**
 * With an unknown capacity, the mere presence of either key is an error, whatever its value.
 */
function readCapacity(usage: UnknownRecord, usedTokens: number, safetyBudget: number): void {
  if (usage.capacityStatus === 'unknown') {
    if ('capacityTokens' in usage || 'percent' in usage) fail('unknown context capacity cannot carry a percentage')
    return
  }
  const capacity = integer(usage.capacityTokens, 'context capacity', MIN_CONTEXT)
  // The budget may not pass the smaller of the two limits: with a capacity of 200,000 it may reach
  // 128,000, and with one of 32,000 no more than 32,000.
  if (capacity > MAX_CONTEXT || safetyBudget > Math.min(MAX_CLIENT_BUDGET, capacity)) {
    fail('context capacity exceeds the public client contract')
  }
  // Measured against the budget. With 30,000 used of 120,000 the percentage must be 25, even if
  // the capacity is 200,000.
  if (integer(usage.percent, 'context percentage') !== percentOf(usedTokens, safetyBudget)) {
    fail('context percentage is invalid')
  }
}

/**
 * The helpers here check and throw, and the record itself is returned at the end, which is why
 * most of their results are dropped. Simple members come before the sums, so the arithmetic works
 * on checked integers.
 */
export function cleanAssistantContextUsageV1(value: unknown): ContextUsageEstimate {
  const keys = [
    'schema',
    'snapshotId',
    'modelId',
    'capacityStatus',
    'safetyBudgetTokens',
    'usedTokens',
    'measurement',
    'categories',
    'reserves',
    'compaction',
  ] as const
  const usage = exact(value, keys, 'context usage', ['capacityTokens', 'percent'])
  if (usage.schema !== ESTIMATE_SCHEMA) fail('context usage schema is invalid')
  text(usage.snapshotId, 128, 'context snapshot id')
  text(usage.modelId, 160, 'context model id')
  const isKnown =
    isOneOf(usage.capacityStatus, ['reported', 'unknown']) &&
    isOneOf(usage.measurement, ['conservative-estimate', 'estimated-upper-bound'])
  if (!isKnown) fail('context usage capability is invalid')
  const safetyBudget = integer(usage.safetyBudgetTokens, 'context safety budget', 1)
  const usedTokens = integer(usage.usedTokens, 'context used tokens')
  // Exactly full is allowed. Beyond that the record is refused, so the cap in percentOf does not
  // come into play for this form.
  if (usedTokens > safetyBudget) fail('context usage exceeds its safe budget')
  readCapacity(usage, usedTokens, safetyBudget)
  // The four parts must add up exactly: 500, 300, 1,000 and 200 need usedTokens to be 2,000.
  // readCategories runs first, so the sum is never taken over unchecked values.
  if (sumOf(readCategories(usage.categories)) !== usedTokens) {
    fail('context categories do not reconcile with used tokens')
  }
  readReserves(usage.reserves)
  const compaction = exact(usage.compaction, ['mode', 'status', 'omissionCount'], 'context usage compaction')
  integer(compaction.omissionCount, 'context omission count')
  const isCompaction = isOneOf(compaction.mode, COMPACTION_MODES) && isOneOf(compaction.status, COMPACTION_STATUSES)
  return isCompaction
    ? deepFreeze(usage as unknown as ContextUsageEstimate)
    : fail('context usage compaction projection is invalid')
}

/**
 * The members that an admission and a usage have in common, so that both pass through the same two
 * budget checks.
 */
type Admitted = Pick<
  InputAdmission,
  'modelId' | 'budgetDigest' | 'contextTokens' | 'maxInputTokens' | 'admissionTokens' | 'fits' | 'inputTokenBudget'
>

/** The budget must split exactly the context that it is said to split. */
function assertBudget({ contextTokens, inputTokenBudget, maxInputTokens }: Admitted): void {
  const budget = exact(inputTokenBudget, ['protocol', 'maxInputTokens', ...RESERVES], 'input token budget')
  if (budget.protocol !== BUDGET_PROTOCOL) fail('input token budget protocol is invalid')
  // maxInputTokens is first in this list, and the check below relies on that when it reads
  // counts[0].
  const counts = (['maxInputTokens', ...RESERVES] as const).map((key) =>
    integer(budget[key], `input token budget ${key}`),
  )
  // The largest input and the three reserves must fill the context with nothing left over: 24,000
  // + 4,000 + 3,000 + 1,000 needs contextTokens of 32,000. The budget's own maximum must also
  // repeat the outer one.
  const isWhole = maxInputTokens >= MIN_CONTEXT && counts[0] === maxInputTokens && sumOf(counts) === contextTokens
  if (!isWhole) fail('input token budget arithmetic is invalid')
}

/**
 * Recomputes the digest from the model, the context size and the split, so a digest made for
 * another model or budget is refused. It runs after assertBudget, when the numbers are known to
 * agree. The parameter text hides the rule of that name here.
 */
function assertBudgetDigest({ budgetDigest, contextTokens, inputTokenBudget, modelId }: Admitted, text: string): void {
  const expected = createCloudInputTokenBudgetDigest(modelId, contextTokens, inputTokenBudget)
  if (expected === undefined || expected !== budgetDigest) fail(text)
}

/**
 * Checks the form alone. The prefix has 24 characters and the rest at most 488, so the whole is
 * limited to 512; a null character is refused.
 */
const isBudgetDigest = (value: unknown): value is string =>
  typeof value === 'string' && /^catalog-input-budget-v1:[^\0]{0,488}$/.test(value)

/**
 * Goes from single members to relations between them, and then to the nested budget. The record
 * that was read is itself frozen and returned.
 */
export function cleanAssistantInputAdmissionSnapshotV1(value: unknown): InputAdmission {
  const keys = [
    'schema',
    'requestDigest',
    'modelId',
    'budgetDigest',
    'protocol',
    'contextTokens',
    'admissionTokens',
    'maxInputTokens',
    'fits',
    'inputTokenBudget',
    'checkedAt',
  ] as const
  const record = exact(value, keys, 'input admission snapshot')
  if (record.schema !== ADMISSION_SCHEMA || record.protocol !== BUDGET_PROTOCOL)
    fail('input admission schema is invalid')
  text(record.modelId, 160, 'input admission model id')
  hex64(record.requestDigest, 'input admission requestDigest')
  if (!isBudgetDigest(record.budgetDigest)) fail('input admission budgetDigest is invalid')
  const contextTokens = integer(record.contextTokens, 'input admission context capacity', MIN_CONTEXT)
  const maxInputTokens = integer(record.maxInputTokens, 'input admission maximum', MIN_CONTEXT)
  const admissionTokens = integer(record.admissionTokens, 'input admission tokens')
  integer(record.checkedAt, 'input admission checkedAt')
  // <= binds tighter than !==, so this compares fits with the outcome. For a maximum of 24,000, an
  // input of 20,000 needs true and one of 25,000 needs false. The strict comparison also refuses a
  // fits that is not a boolean.
  if (contextTokens > MAX_CONTEXT || record.fits !== admissionTokens <= maxInputTokens) {
    fail('input admission result is invalid')
  }
  // The nested budget is still unchecked at this cast; assertBudget reads it next.
  const admission = record as unknown as InputAdmission
  assertBudget(admission)
  assertBudgetDigest(admission, 'input admission budgetDigest does not match its public budget')
  return deepFreeze(admission)
}

/**
 * Repeats the arithmetic of the admission, because a stored usage is read without the admission
 * that it came from.
 */
export function cleanAssistantContextUsageV2(value: unknown): ContextUsage {
  const keys = [
    'schema',
    'snapshotId',
    'modelId',
    'budgetDigest',
    'measurement',
    'contextTokens',
    'maxInputTokens',
    'admissionTokens',
    'fits',
    'percent',
    'inputTokenBudget',
    'categories',
    'categoryMeasurement',
  ] as const
  const record = exact(value, keys, 'context usage v2', ['terminalInputTokens'])
  const isKnown =
    record.schema === USAGE_SCHEMA &&
    record.measurement === 'provider-admission' &&
    record.categoryMeasurement === 'local-composition-estimate'
  if (!isKnown) fail('context usage v2 schema is invalid')
  text(record.snapshotId, 128, 'context snapshot id')
  text(record.modelId, 160, 'context model id')
  if (!isBudgetDigest(record.budgetDigest)) fail('context usage budget digest is invalid')
  const contextTokens = integer(record.contextTokens, 'context capacity', MIN_CONTEXT)
  const maxInputTokens = integer(record.maxInputTokens, 'context maximum input', MIN_CONTEXT)
  const admissionTokens = integer(record.admissionTokens, 'context admission tokens')
  // Both fits and percent are derived values and must match what the token counts give: 6,000 of
  // 24,000 needs true and 25.
  const isConsistent =
    contextTokens <= MAX_CONTEXT &&
    record.fits === admissionTokens <= maxInputTokens &&
    record.percent === percentOf(admissionTokens, maxInputTokens)
  if (!isConsistent) fail('context usage v2 admission is invalid')
  // Called for its check alone; the record keeps the value.
  whenGiven(record, 'terminalInputTokens', (tokens) => integer(tokens, 'terminal input tokens'))
  const usage = record as unknown as ContextUsage
  assertBudget(usage)
  assertBudgetDigest(usage, 'context usage budgetDigest does not match its public budget')
  // Checks that the parts are counts and leaves their sum alone, unlike the first form, since the
  // total comes from the service and the parts from a local estimate.
  readCategories(usage.categories)
  return deepFreeze(usage)
}

/**
 * Whatever lacks the second schema goes to the first cleaner, null and unknown schemas included,
 * and is refused there.
 */
export const cleanAssistantContextUsageProjection = (value: unknown): ContextUsageEstimate | ContextUsage =>
  (value as { readonly schema?: unknown } | null)?.schema === USAGE_SCHEMA
    ? cleanAssistantContextUsageV2(value)
    : cleanAssistantContextUsageV1(value)

/**
 * Cleans the admission before reading it and the finished usage before returning it, so a caller
 * cannot get a usage that a later read would refuse.
 */
export function projectAssistantContextUsageV2(
  given: InputAdmission,
  categories: UsageCategories,
  terminalInputTokens?: number,
): ContextUsage {
  const admission = cleanAssistantInputAdmissionSnapshotV1(given)
  const { admissionTokens, budgetDigest, contextTokens, fits, inputTokenBudget, maxInputTokens, modelId } = admission
  // The snapshot id takes the first 24 characters of the request digest, so the same request gives
  // the same id. terminalInputTokens may be undefined, which is why the members pass through
  // withoutAbsent before the exact check.
  return cleanAssistantContextUsageV2(
    withoutAbsent<ContextUsage>({
      schema: USAGE_SCHEMA,
      snapshotId: `context-admission-${admission.requestDigest.slice(0, 24)}`,
      modelId,
      budgetDigest,
      measurement: 'provider-admission',
      contextTokens,
      maxInputTokens,
      admissionTokens,
      fits,
      percent: percentOf(admissionTokens, maxInputTokens),
      inputTokenBudget,
      categories: readCategories(categories),
      categoryMeasurement: 'local-composition-estimate',
      terminalInputTokens,
    }),
  )
}

export interface ContextEvidence {
  readonly contextUsage?: ContextUsageEstimate | ContextUsage
  readonly inputAdmission?: InputAdmission
}

/** Which event of a run may say what about its context. */
export function cleanAssistantContextEventEvidenceV2(
  event: UnknownRecord,
  refuse: (text: string) => unknown,
): ContextEvidence {
  // Malformed evidence throws from its own cleaner; refuse is used below for evidence that is well
  // formed but on the wrong event.
  const evidence: ContextEvidence = {
    ...whenGiven(event, 'contextUsage', cleanAssistantContextUsageProjection),
    ...whenGiven(event, 'inputAdmission', cleanAssistantInputAdmissionSnapshotV1),
  }
  const { contextUsage, inputAdmission } = evidence
  const { contextCheckpointId, evidenceDigest, kind, modelCallRef, modelPurpose } = event
  // Context evidence counts only for a model call of the task itself that names its checkpoint.
  const isOfTask = !!modelCallRef && modelPurpose === 'task' && !!contextCheckpointId
  const isAssembly = kind === 'context-assembly-finalized'
  const isAdmission = kind === 'input-admission-checked'
  // An assembly comes before the service has answered, so it must carry the local estimate. Its
  // evidenceDigest has to be present but is not compared with anything here.
  if (isAssembly && !(isOfTask && contextUsage?.schema === ESTIMATE_SCHEMA && evidenceDigest)) {
    refuse('context assembly event requires one durable safe projection')
  }
  // Ties the event, the usage and the admission to one request, model and budget. With no
  // admission and no evidenceDigest the digest comparison would hold, undefined against undefined,
  // but the model ids then differ and the match fails.
  const matches =
    isOfTask &&
    contextUsage?.schema === USAGE_SCHEMA &&
    evidenceDigest === inputAdmission?.requestDigest &&
    contextUsage.modelId === inputAdmission?.modelId &&
    contextUsage.budgetDigest === inputAdmission.budgetDigest
  if (isAdmission && !matches) refuse('input admission event requires one matching provider projection')
  // An event of another kind may carry neither form. Without them it passes and yields an empty
  // record.
  if (contextUsage && !isAssembly && !isAdmission) refuse('context usage is only valid on context evidence events')
  if (inputAdmission && !isAdmission) refuse('input admission is only valid on its admission event')
  // A shallow freeze is enough, as both cleaners return deeply frozen values.
  return Object.freeze(evidence)
}

const COUNTS = ['inputTokens', 'outputTokens', 'cachedInputTokens', 'totalTokens'] as const
/**
 * One frozen object serves every unknown answer.
 */
const UNKNOWN: TokenUsage = Object.freeze({ status: 'unknown' })

/** What a model says it used, as long as its numbers agree. It never fails. */
export function normalizeAssistantRuntimeTokenUsageV1(value: unknown): TokenUsage {
  // A wrong shape ends as null and so as unknown, where cleanUsage would throw.
  const usage = orNull(() => exactRecord(value, ['status'], refuseBare('TOKEN_USAGE_INVALID'), COUNTS))
  if (usage?.status !== 'reported') return UNKNOWN
  // Leaves out counts that are undefined, so the result has no empty members.
  const counts = Object.fromEntries(COUNTS.flatMap((key) => (usage[key] === undefined ? [] : [[key, usage[key]]])))
  const areCounts = Object.values(counts).every((count) => Number.isSafeInteger(count) && (count as number) >= 0)
  // A usage that says reported but gives no count is treated as unknown.
  if (!areCounts || Object.keys(counts).length === 0) return UNKNOWN
  const {
    cachedInputTokens: cached,
    inputTokens: input,
    outputTokens: output,
    totalTokens: total,
  } = counts as Partial<Record<(typeof COUNTS)[number], number>>
  const sum = (input ?? 0) + (output ?? 0)
  // With input 100 and output 20 the total must be 120. With input 100 alone, a total of 100 or
  // more is accepted, since the output may make up the rest.
  const isTotal = total === undefined || (input !== undefined && output !== undefined ? total === sum : total >= sum)
  // Cached tokens are part of the input and cannot exceed it. Without an input count there is
  // nothing to compare them with. One disagreement discards all counts, not just the one that is
  // off.
  const isCached = cached === undefined || input === undefined || cached <= input
  return isTotal && isCached ? (Object.freeze({ status: 'reported', ...counts }) as TokenUsage) : UNKNOWN
}
