/*
 * Turns unknown values into frozen context checkpoint records, or throws. `cleanCheckpoint`
 * handles the prepared record: it cleans the budget, policy, sources and compaction one by one,
 * then compares the cleaned parts with each other. `cleanFinalize` handles the later outcome of
 * the compaction, with one rule for each mode. The functions keep no state between calls, and
 * cross-checks run only on values whose own form has already been checked.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { runScope } from '#shared/kit/runtime-scopes.ts'
import { codePointLength } from '#shared/kit/values.ts'
import { whenGiven } from '../runs/fields.ts'
import { threadRulesFor } from './fields.ts'
import type {
  CheckpointFinalization,
  CheckpointSummary,
  CompactionMode,
  CompactionStatus,
  ContextBudget,
  ContextSource,
  PreparedCheckpoint,
  ProviderInputPolicyV2,
} from './types.ts'

/**
 * `fail` throws, but TypeScript does not narrow types after a bare call to a destructured
 * function. Where later lines need the narrowed type, it has to be written as `return fail(...)`.
 */
const { exact, text, count, hex64, oneOf, fail } = threadRulesFor('RECORD_INVALID')

const SCHEMA = 'assistant-context-checkpoint-v1'
/**
 * Lower bound for the cap, the effective size, a negotiated size and the input maximum of a
 * version 2 policy.
 */
const MIN_CONTEXT = 2_048
const MAX_CONTEXT = 1_000_000
/**
 * The effective size that version 1 demands when the capacity is unknown.
 */
const PUBLIC_FALLBACK = 8_192
/**
 * Version 1 accepts exactly this cap; other budgets may have any cap within the bounds.
 */
const CLIENT_CAP = 128_000
const MAX_SOURCES = 10_000

const MODES = ['none', 'model-summary', 'local-excerpt', 'carried-summary', 'protected-recent-only'] as const
const SOURCE_TYPES = [
  'thread-message',
  'thread-summary',
  'project-memory',
  'canvas-summary',
  'execution-truth',
] as const
const PRIORITIES = ['protected', 'high', 'normal', 'low'] as const
const OMISSIONS = ['budget', 'stale', 'superseded', 'scope'] as const
/**
 * The required token fields of a budget. `negotiatedContextTokens` is left out because it is
 * optional and its presence has a meaning of its own.
 */
const TOKENS = [
  'clientSafetyCapTokens',
  'effectiveContextTokens',
  'totalTokens',
  'systemTokens',
  'memoryTokens',
  'historyTokens',
  'canvasTokens',
  'reserveOutputTokens',
] as const

type PolicyVersion = PreparedCheckpoint['policyVersion']

/**
 * Version 1 reserves a fifth of the effective size for output, rounded up. For 8,192 tokens that
 * is 1,638.4, so 1,639. A reported capacity must reserve exactly that; an unknown one may reserve
 * from 256 up to it.
 */
function assertVersionOne(budget: ContextBudget): void {
  const { clientSafetyCapTokens, effectiveContextTokens, reserveOutputTokens, capabilityStatus } = budget
  const defaultReserve = Math.max(256, Math.ceil(effectiveContextTokens / 5))
  const isInRange = reserveOutputTokens >= 256 && reserveOutputTokens <= defaultReserve
  const fits = capabilityStatus === 'reported' ? reserveOutputTokens === defaultReserve : isInRange
  if (clientSafetyCapTokens !== CLIENT_CAP || !fits) fail('context checkpoint budget does not match policy version 1')
}

/**
 * A reported capacity must come with its negotiated size, and the effective size is the smaller of
 * that and the cap: with a cap of 128,000, a negotiated 200,000 gives 128,000 and a negotiated
 * 32,000 gives 32,000. A size outside the bounds is refused, not clamped. An unknown capacity must
 * not carry a negotiated size at all.
 */
function assertCapability(budget: ContextBudget, policyVersion: PolicyVersion): void {
  const { negotiatedContextTokens: negotiated, clientSafetyCapTokens, effectiveContextTokens } = budget
  if (budget.capabilityStatus === 'reported') {
    const isCapacity = negotiated !== undefined && negotiated >= MIN_CONTEXT && negotiated <= MAX_CONTEXT
    if (!isCapacity || effectiveContextTokens !== Math.min(clientSafetyCapTokens, negotiated)) {
      fail('context checkpoint negotiated capacity is invalid')
    }
  } else if (negotiated !== undefined || (policyVersion === 1 && effectiveContextTokens !== PUBLIC_FALLBACK)) {
    fail('unknown context capacity must use the public fallback')
  }
}

/**
 * Without a `policyVersion` the rules special to version 1 are skipped, but the bounds and sums
 * still hold.
 */
export function cleanContextBudget(value: unknown, policyVersion?: PolicyVersion): ContextBudget {
  const label = 'context checkpoint budget'
  const given = exact(value, ['capabilityStatus', ...TOKENS], label, ['negotiatedContextTokens'])
  const tokens = (key: (typeof TOKENS)[number]) => count(given[key], `${label} ${key}`)
  const budget: ContextBudget = {
    capabilityStatus: oneOf(given.capabilityStatus, ['reported', 'unknown'], 'context checkpoint capability status'),
    clientSafetyCapTokens: tokens('clientSafetyCapTokens'),
    effectiveContextTokens: tokens('effectiveContextTokens'),
    totalTokens: tokens('totalTokens'),
    systemTokens: tokens('systemTokens'),
    memoryTokens: tokens('memoryTokens'),
    historyTokens: tokens('historyTokens'),
    canvasTokens: tokens('canvasTokens'),
    reserveOutputTokens: tokens('reserveOutputTokens'),
    ...whenGiven(given, 'negotiatedContextTokens', (size) => count(size, `${label} negotiatedContextTokens`)),
  }
  const { clientSafetyCapTokens: cap, effectiveContextTokens: effective, totalTokens, reserveOutputTokens } = budget
  // The effective size divides into input and reserve, and the input into its four parts. With
  // 8,192 effective and 1,639 reserved, the total must be 6,553, and system, memory, history and
  // canvas must add up to that same 6,553.
  const parts = budget.systemTokens + budget.memoryTokens + budget.historyTokens + budget.canvasTokens
  const isBounded = cap >= MIN_CONTEXT && cap <= MAX_CONTEXT && effective >= MIN_CONTEXT && effective <= cap
  const addsUp = totalTokens + reserveOutputTokens === effective && parts === totalTokens
  // Only version 2 may reserve nothing, which happens when the input maximum equals the whole
  // context.
  if (!isBounded || !addsUp || reserveOutputTokens < (policyVersion === 2 ? 0 : 1)) {
    fail('context checkpoint budget arithmetic is invalid')
  }
  // Comes after the bounds check, so the fifth is worked out from an effective size of at least
  // 2,048.
  if (policyVersion === 1) assertVersionOne(budget)
  assertCapability(budget, policyVersion)
  return deepFreeze(budget)
}

/**
 * Checks the policy on its own; whether the checkpoint's budget agrees with it is left to
 * `assertProviderInput`.
 */
export function cleanProviderInputPolicyV2(value: unknown): ProviderInputPolicyV2 {
  const keys = ['policyVersion', 'mode', 'contextTokens', 'maxInputTokens', 'budgetDigest', 'inputTokenBudget'] as const
  const policy = exact(value, keys, 'provider input context policy')
  if (policy.policyVersion !== 2 || policy.mode !== 'provider-input-admission') {
    return fail('provider input context policy is invalid')
  }
  const contextTokens = count(policy.contextTokens, 'provider input context tokens')
  const maxInputTokens = count(policy.maxInputTokens, 'provider input maximum')
  // `maxInputTokens` gets only a lower bound here, as the sum further down ties it to
  // `contextTokens`.
  if (contextTokens < MIN_CONTEXT || contextTokens > MAX_CONTEXT || maxInputTokens < MIN_CONTEXT) {
    fail('provider input context limits are invalid')
  }
  const { budgetDigest } = policy
  const isDigest = typeof budgetDigest === 'string' && budgetDigest.startsWith('catalog-input-budget-v1:')
  // The limit of 512 counts code points and includes the prefix. The digest is checked for its
  // form only, not recomputed.
  if (!isDigest || codePointLength(budgetDigest) > 512 || budgetDigest.includes('\0')) {
    return fail('provider input budget digest is invalid')
  }
  // One list serves both as the required keys and as the terms of the sum, so the two cannot drift
  // apart.
  const reserves = ['outputReasoningReserveTokens', 'toolContinuationReserveTokens', 'runtimeReserveTokens'] as const
  const label = 'provider input token budget'
  const budget = exact(policy.inputTokenBudget, ['protocol', 'maxInputTokens', ...reserves], label)
  if (budget.protocol !== 'runtime-input-tokens-v1') return fail('provider input token budget protocol is invalid')
  const inputTokenBudget = {
    protocol: 'runtime-input-tokens-v1' as const,
    maxInputTokens: count(budget.maxInputTokens, label),
    outputReasoningReserveTokens: count(budget.outputReasoningReserveTokens, label),
    toolContinuationReserveTokens: count(budget.toolContinuationReserveTokens, label),
    runtimeReserveTokens: count(budget.runtimeReserveTokens, label),
  }
  // Starts from the input maximum and adds the three reserves. For example, 100,000 + 20,000 +
  // 6,000 + 2,000 must equal a `contextTokens` of 128,000. The maximum is also stated twice,
  // outside and inside the token budget, and both must agree.
  const sum = reserves.reduce((total, key) => total + inputTokenBudget[key], maxInputTokens)
  if (inputTokenBudget.maxInputTokens !== maxInputTokens || sum !== contextTokens) {
    fail('provider input token budget arithmetic is invalid')
  }
  const mode = 'provider-input-admission'
  return deepFreeze({ policyVersion: 2, mode, contextTokens, maxInputTokens, budgetDigest, inputTokenBudget })
}

/**
 * An omitted source always has a reason and an included one never has, so readers can tell the two
 * shapes apart by `included`.
 */
function cleanSource(value: unknown): ContextSource {
  const keys = ['sourceType', 'sourceId', 'sourceDigest', 'priority', 'included'] as const
  const source = exact(value, keys, 'context checkpoint source', ['omissionReason'])
  const { included, omissionReason } = source
  const kind = 'context checkpoint source kind'
  const cleaned = {
    sourceType: oneOf(source.sourceType, SOURCE_TYPES, kind),
    sourceId: text(source.sourceId, 160, 'context checkpoint source id'),
    sourceDigest: hex64(source.sourceDigest, 'context checkpoint source digest'),
    priority: oneOf(source.priority, PRIORITIES, kind),
  }
  // Only a real boolean counts; a truthy value such as 1 is refused.
  if (typeof included !== 'boolean') return fail('context checkpoint source decision is invalid')
  if (!included) {
    // `find` gives back the listed literal with its narrow type, or undefined for a missing or
    // unknown reason, which then fails.
    const reason = OMISSIONS.find((each) => each === omissionReason)
    return reason
      ? { ...cleaned, included, omissionReason: reason }
      : fail('omitted context source needs a bounded reason')
  }
  if (omissionReason !== undefined) return fail('included context source cannot carry an omission reason')
  return { ...cleaned, included }
}

/** The cloud counts the tokens itself: the budget is its answer, and every source goes to it whole. */
function assertProviderInput(checkpoint: PreparedCheckpoint): void {
  // Call it only for version 2, where `cleanCheckpoint` has set `inputPolicy`; the `!` relies on
  // that.
  const { inputPolicy, budget, sources, compaction } = checkpoint
  const { contextTokens, maxInputTokens } = inputPolicy!
  // With a context of 128,000 and an input maximum of 100,000, the negotiated, cap and effective
  // sizes must all be 128,000, the total 100,000 and the reserve 28,000. An unknown capacity can
  // therefore never pass under version 2.
  const mirrors =
    budget.capabilityStatus === 'reported' &&
    budget.negotiatedContextTokens === contextTokens &&
    budget.clientSafetyCapTokens === contextTokens &&
    budget.effectiveContextTokens === contextTokens &&
    budget.totalTokens === maxInputTokens &&
    budget.reserveOutputTokens === contextTokens - maxInputTokens
  if (!mirrors) fail('provider input checkpoint budget does not match its policy')
  // One omitted source or one thread summary is enough to refuse the checkpoint.
  const isRaw = sources.every(({ included, sourceType }) => included && sourceType !== 'thread-summary')
  if (!isRaw || compaction.mode !== 'none') {
    fail('provider input checkpoint must preserve every raw source without a summary')
  }
}

/**
 * Accepts only the prepared state. Single fields are read first, then the parts that depend on
 * them: the budget needs the policy version, and the compaction needs the cleaned sources.
 */
export function cleanCheckpoint(value: unknown): PreparedCheckpoint {
  const keys = ['schema', 'scope', 'checkpointId', 'state', 'goalRevision', 'budget', 'sources', 'compaction'] as const
  const optionalKeys = ['policyVersion', 'inputPolicy', 'previousCheckpointId', 'summary', 'finalizedAt'] as const
  const given = exact(value, [...keys, 'createdAt'], 'context checkpoint', optionalKeys)
  if (given.schema !== SCHEMA || given.state !== 'prepared') {
    return fail('only a prepared context checkpoint may be inserted')
  }
  const scope = runScope(given.scope)
  const checkpointId = text(given.checkpointId, 128, 'checkpoint id')
  // A missing version is valid and stays missing in the result, so such a record does not turn
  // into version 1.
  const policyVersion = oneOf(given.policyVersion, [undefined, 1, 2], 'context checkpoint policy version')
  const previous = whenGiven(given, 'previousCheckpointId', (id) => text(id, 128, 'previous checkpoint id'))
  if (previous.previousCheckpointId === checkpointId) fail('context checkpoint cannot reference itself')
  const goalRevision = count(given.goalRevision, 'checkpoint goal revision')
  const createdAt = count(given.createdAt, 'checkpoint createdAt')
  const { sources } = given
  // At least one source is required, and the length is checked before each source is cleaned.
  if (!Array.isArray(sources) || sources.length < 1 || sources.length > MAX_SOURCES) {
    return fail('checkpoint sources are invalid')
  }
  // Both keys are listed as optional, so `exact` lets them by and they are refused here. `in`
  // tests for presence, so even a key holding undefined fails.
  if ('summary' in given || 'finalizedAt' in given) fail('prepared checkpoint cannot carry finalized output')
  const budget = cleanContextBudget(given.budget, policyVersion)
  if (policyVersion !== 2 && 'inputPolicy' in given) {
    fail('legacy context checkpoint cannot carry provider admission policy')
  }
  // Version 2 cannot do without a policy, so the cleaner is called even when the key is absent.
  const inputPolicy = policyVersion === 2 ? { inputPolicy: cleanProviderInputPolicyV2(given.inputPolicy) } : {}
  const cleanedSources = sources.map(cleanSource)
  // Ids must differ across all source types: the ids a, a and b make a set of 2 for 3 sources,
  // which fails.
  if (new Set(cleanedSources.map(({ sourceId }) => sourceId)).size < sources.length) {
    fail('context checkpoint source ids must be unique')
  }
  const checkpoint: PreparedCheckpoint = {
    schema: SCHEMA,
    ...(policyVersion && { policyVersion }),
    ...inputPolicy,
    scope,
    checkpointId,
    state: 'prepared',
    ...previous,
    goalRevision,
    budget,
    sources: cleanedSources,
    compaction: cleanCompaction(given.compaction, cleanedSources.filter(({ included }) => !included).length),
    createdAt,
  }
  // Has to wait until the checkpoint is assembled, because it compares policy, budget, sources and
  // compaction with each other.
  if (policyVersion === 2) assertProviderInput(checkpoint)
  return deepFreeze(checkpoint)
}

/**
 * `omitted` is counted from the cleaned sources. If one of three sources was left out, the record
 * must say exactly 1, so the stated count cannot contradict the list.
 */
function cleanCompaction(value: unknown, omitted: number): PreparedCheckpoint['compaction'] {
  const { mode, status, omissionCount } = exact(
    value,
    ['mode', 'status', 'omissionCount'],
    'context checkpoint compaction',
  )
  const label = 'context checkpoint compaction state'
  if (status !== 'prepared') return fail(`${label} is invalid`)
  if (omissionCount !== omitted) return fail('context checkpoint omission evidence does not reconcile')
  return { mode: oneOf(mode, MODES, label), status, omissionCount: omitted }
}

/**
 * A summary tells where it came from in one of two ways, as a range of messages or as a list of
 * source ids. Both together are ambiguous and refused; with neither, the missing list fails the
 * check on ids.
 */
function cleanSummary(value: unknown): CheckpointSummary {
  const given = exact(value, ['text', 'sourceDigest'], 'checkpoint summary', ['sourceRange', 'sourceIds'])
  const summaryText = text(given.text, 4_000, 'checkpoint summary text')
  const sourceDigest = hex64(given.sourceDigest, 'checkpoint summary source digest')
  if ('sourceRange' in given && 'sourceIds' in given) return fail('checkpoint summary provenance is ambiguous')
  if ('sourceRange' in given) {
    const keys = ['firstMessageId', 'lastMessageId', 'messageCount'] as const
    const range = exact(given.sourceRange, keys, 'checkpoint summary range')
    const messageCount = range.messageCount
    // A range covers at least one message, so zero, fractions and unsafe integers are refused.
    if (!Number.isSafeInteger(messageCount) || (messageCount as number) < 1) {
      return fail('checkpoint summary message count is invalid')
    }
    const sourceRange = {
      firstMessageId: text(range.firstMessageId, 128, 'first summarized message id'),
      lastMessageId: text(range.lastMessageId, 128, 'last summarized message id'),
      messageCount: messageCount as number,
    }
    return { text: summaryText, sourceRange, sourceDigest }
  }
  const ids = given.sourceIds
  // Up to 256 ids, none of them blank. `every` is true for an empty list, so an empty list passes.
  const areIds =
    Array.isArray(ids) && ids.length <= 256 && ids.every((id) => typeof id === 'string' && id.trim() !== '')
  // The set is built only once `ids` is known to be an array; a repeated id makes it smaller than
  // the list.
  if (!areIds || new Set(ids).size < ids.length) return fail('checkpoint summary source ids are invalid')
  return { text: summaryText, sourceIds: ids as readonly string[], sourceDigest }
}

interface FinalizationRule {
  /**
   * The statuses that may go with the mode; any other pair is refused before `assert` runs.
   */
  readonly statuses: readonly CompactionStatus[]
  /** Throws when the result carries what its mode cannot have. */
  readonly assert: (result: CheckpointFinalization) => unknown
}

/**
 * Typed by `CompactionMode`, so a new mode does not compile until it has a rule here.
 */
const FINALIZATIONS: Readonly<Record<CompactionMode, FinalizationRule>> = {
  none: {
    statuses: ['not-needed'],
    assert: ({ modelCallRef, usageEventId, summary }) =>
      (modelCallRef ?? usageEventId ?? summary) && fail('not-needed compaction cannot carry model output'),
  },
  'model-summary': {
    statuses: ['completed'],
    // All three are needed: the call, its usage event and the text it produced.
    assert: ({ modelCallRef, usageEventId, summary }) =>
      (modelCallRef && usageEventId && summary) || fail('completed model summary is required'),
  },
  'local-excerpt': {
    statuses: ['completed'],
    // The reverse of a model summary: the text must be there, but no model call may be named.
    assert({ modelCallRef, usageEventId, summary }) {
      if (modelCallRef ?? usageEventId) fail('local context excerpt cannot claim a model call')
      if (!summary) fail('local context excerpt is required')
    },
  },
  'carried-summary': {
    statuses: ['completed', 'model-unavailable', 'summary-rejected'],
    assert({ modelCallRef, usageEventId, summary }) {
      if (!summary) fail('carried context summary is required')
      // The two ids come together or not at all. A carried summary with status `model-unavailable`
      // may have neither, but a call without its usage event is refused.
      if ((modelCallRef === undefined) !== (usageEventId === undefined)) {
        fail('carried context summary usage proof is incomplete')
      }
    },
  },
  'protected-recent-only': {
    statuses: ['model-unavailable', 'summary-rejected'],
    // Only the summary is refused here. The call and usage ids may stay, so a rejected summary can
    // still point to the call that produced it.
    assert: ({ summary }) => summary && fail('checkpoint finalization mode/status is invalid'),
  },
}

/**
 * Sees the finalization alone, not the prepared checkpoint, so `omissionCount` is checked as a
 * count and not against any sources.
 */
export function cleanFinalize(value: unknown): CheckpointFinalization {
  const keys = ['mode', 'status', 'omissionCount', 'finalizedAt'] as const
  const optionalKeys = ['modelCallRef', 'usageEventId', 'summary'] as const
  const given = exact(value, keys, 'checkpoint finalization', optionalKeys)
  const pair = 'checkpoint finalization mode/status'
  const omissionCount = count(given.omissionCount, 'checkpoint omission count')
  const finalizedAt = count(given.finalizedAt, 'checkpoint finalizedAt')
  const summary = whenGiven(given, 'summary', cleanSummary)
  // Must be cleaned before it is used as a key of FINALIZATIONS, as an unknown mode would have no
  // rule to read statuses from. For example, `model-summary` allows only `completed`, so
  // `model-unavailable` fails with it.
  const mode = oneOf(given.mode, MODES, pair)
  const result: CheckpointFinalization = {
    mode,
    status: oneOf(given.status, FINALIZATIONS[mode].statuses, pair),
    omissionCount,
    finalizedAt,
    ...whenGiven(given, 'modelCallRef', (id) => text(id, 256, 'compaction model call ref')),
    ...whenGiven(given, 'usageEventId', (id) => text(id, 128, 'compaction usage event id')),
    ...summary,
  }
  // Runs on the cleaned result, so the rules need to look only at which values are present
  // together.
  FINALIZATIONS[mode].assert(result)
  return deepFreeze(result)
}
