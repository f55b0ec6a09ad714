/*
 * Builds the policy that fixes what a run may spend and in which mode, then answers from it who
 * authorizes a step and whether a generation still fits. Creating and reading share one path: a
 * stored policy is rebuilt through createExecutionPolicy from facts held elsewhere, so a check
 * added there also applies to policies already stored. The registry revision picks between a
 * capped V1 and a limited V2 body. The allowance functions at the end take only V1 and sum the
 * task's approved operations afresh at every call, with no state kept between calls.
 */
import { points } from '#shared/assistant/model/v1/task-budget.ts'
import { type TaskBudget, WALLET_FUNDING } from '#shared/assistant/model/wire-records.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { type MicroPoints, pointsText } from '#shared/kit/points.ts'
import { exactRecord, type Fail, hex64, literal, matching, oneOf, safeInteger, text } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import { cleanLimits } from '#shared/settings/task-spending.ts'
import type { MainGenerationPlan } from '../generation/plan.ts'
import type { GenerationOperation } from '../generation/types.ts'
import { harnessRegistryPolicy, UNNAMED_REVISION } from '../registry/revisions.ts'
import type { AssistantRun, DerivedRunState } from '../runs/types.ts'
import { inheritedGoalRevision } from './goal-authorization.ts'
import {
  type CappedGenerationBudget,
  EXECUTION_MODES,
  type ExecutionMode,
  type ExecutionPolicy,
  type ExecutionPolicyV1,
  type ExecutionPolicyV2,
  type LimitedGenerationBudget,
} from './types.ts'

/**
 * Besides naming the shape, the schema text is the domain passed to digest, so changing it changes
 * the policyDigest of every policy and stored ones no longer match their rebuild.
 */
const SCHEMA_V1 = 'assistant-main-execution-policy-v1'
const SCHEMA_V2 = 'assistant-main-execution-policy-v2'

/**
 * From 1 to 160 characters without slash, backslash or control characters: "m1" passes, "a/b" does
 * not.
 */
const SOURCE_MESSAGE_ID = /^[^/\\\u0000-\u001f\u007f]{1,160}$/
const MAX_COUNT = 32
const MAX_AMOUNT_LENGTH = 24

const fail: Fail = () => {
  throw codedError('HARNESS_EXECUTION_POLICY_INVALID')
}

type PolicyRun = Pick<AssistantRun, 'runtimeProtocol' | 'runDigest' | 'goal'>

export interface PolicyFacts {
  readonly record: PolicyRun
  readonly registryRevision: string
  readonly mode: ExecutionMode
  readonly accountDigest: string
  readonly modelBudget: TaskBudget
  readonly generationBudget: CappedGenerationBudget | LimitedGenerationBudget
}

const count = (value: unknown): number => safeInteger(value, { min: 1, max: MAX_COUNT }, fail)

/**
 * Gives back the text as it was written and calls points only for its check. The spelling matters
 * because the policy is digested and compared as text.
 */
function amount(value: unknown): string {
  const written = text(value, { maxLength: MAX_AMOUNT_LENGTH }, fail)
  points(written)
  return written
}

/**
 * The V1 pair of budgets. exactRecord holds each budget to its exact keys, so a model budget with
 * funding in place of maxChargePoints fails here and does not slip into the wrong version.
 */
function cappedBudgets(
  model: unknown,
  generation: unknown,
): Pick<ExecutionPolicyV1, 'modelBudget' | 'generationBudget'> {
  const { currency, maxChargePoints, maxTurns } = exactRecord(model, ['currency', 'maxChargePoints', 'maxTurns'], fail)
  const cap = exactRecord(generation, ['currency', 'maxChargePoints', 'maxRequests'], fail)
  return {
    modelBudget: {
      currency: literal(currency, 'points', fail),
      maxChargePoints: amount(maxChargePoints),
      maxTurns: count(maxTurns),
    },
    generationBudget: {
      currency: literal(cap.currency, 'points', fail),
      maxChargePoints: amount(cap.maxChargePoints),
      maxRequests: count(cap.maxRequests),
    },
  }
}

/**
 * The V2 pair: the model budget names its funding and carries no ceiling of its own, and the
 * generation budget holds limits where V1 holds one total. Only maxTurns and maxRequests are
 * bounded as in V1, from 1 to 32.
 */
function limitedBudgets(
  model: unknown,
  generation: unknown,
): Pick<ExecutionPolicyV2, 'modelBudget' | 'generationBudget'> {
  const { currency, funding, maxTurns } = exactRecord(model, ['currency', 'funding', 'maxTurns'], fail)
  const limited = exactRecord(generation, ['currency', 'limits', 'maxRequests'], fail)
  return {
    modelBudget: {
      currency: literal(currency, 'points', fail),
      funding: literal(funding, WALLET_FUNDING, fail),
      maxTurns: count(maxTurns),
    },
    generationBudget: {
      currency: literal(limited.currency, 'points', fail),
      limits: cleanLimits(limited.limits),
      maxRequests: count(limited.maxRequests),
    },
  }
}

/** The revision with which the run was born decides the version. */
export function createExecutionPolicy(facts: PolicyFacts): ExecutionPolicy {
  const { record, registryRevision, mode, accountDigest, modelBudget, generationBudget } = facts
  // taskSpending alone picks the version. A revision with executionModes but no taskSpending gets
  // V1, and one with neither can have no policy.
  const { taskSpending, executionModes } = harnessRegistryPolicy(registryRevision)
  if (!taskSpending && !executionModes) fail()
  literal(record.runtimeProtocol, MAIN_HARNESS_PROTOCOL, fail)
  const body = {
    schema: taskSpending ? SCHEMA_V2 : SCHEMA_V1,
    source: 'user-task-mode',
    mode: oneOf(mode, EXECUTION_MODES, fail),
    runDigest: hex64(record.runDigest, fail),
    goalRevision: safeInteger(record.goal.revision, { min: 1 }, fail),
    sourceMessageId: matching(record.goal.sourceMessageId, SOURCE_MESSAGE_ID, fail),
    registryRevision,
    accountDigest: hex64(accountDigest, fail),
    ...(taskSpending ? limitedBudgets(modelBudget, generationBudget) : cappedBudgets(modelBudget, generationBudget)),
  } as const
  // The digest covers the body without policyDigest itself. Adding a field to the body therefore
  // changes the digest of every new policy.
  return Object.freeze({ ...body, policyDigest: digest(body.schema, body) }) as ExecutionPolicy
}

/**
 * These must stay equal to the keys of the body plus policyDigest. A field added to only one of
 * the two lists makes cleanExecutionPolicy refuse what createExecutionPolicy has just made.
 */
const POLICY_KEYS = [
  'schema',
  'source',
  'mode',
  'runDigest',
  'goalRevision',
  'sourceMessageId',
  'registryRevision',
  'accountDigest',
  'modelBudget',
  'generationBudget',
  'policyDigest',
] as const

/**
 * Without modelBudget in the binding, the stored model budget is checked for its shape but
 * compared with no outside fact.
 */
export type PolicyBinding = Pick<PolicyFacts, 'record' | 'registryRevision' | 'accountDigest'> &
  Partial<Pick<PolicyFacts, 'modelBudget'>>

/** A stored policy is made anew from the facts to which it is bound, and must come out the same. */
export function cleanExecutionPolicy(value: unknown, binding: PolicyBinding): ExecutionPolicy {
  const stored = exactRecord(value, POLICY_KEYS, fail) as unknown as ExecutionPolicy
  const { mode, modelBudget, generationBudget } = stored
  // The order of the spread counts: the binding's modelBudget replaces the stored one, while mode
  // and generationBudget come from the stored policy. A stored maxTurns of 15 against a bound 16
  // is rebuilt with 16, and the comparison below fails.
  const expected = createExecutionPolicy({ modelBudget, ...binding, mode, generationBudget })
  return canonicalJson(expected) === canonicalJson(stored) ? expected : fail()
}

/** The policy of a run, which a steered run keeps from its first goal. */
export function policyFromDerived({
  record,
  modelSession,
  mainGoalInputs,
}: Pick<DerivedRunState, 'record' | 'modelSession' | 'mainGoalInputs'>): ExecutionPolicy | null {
  const offer = modelSession?.budgetOffer
  const policy = offer?.executionPolicy
  if (!policy) return null
  // Offers without a revision are read under UNNAMED_REVISION, so the registry lookup still has a
  // name to work with.
  const { goalRevision, registryRevision = UNNAMED_REVISION, accountDigest, create } = offer
  const isSteered = policy.goalRevision !== record.goal.revision
  if (isSteered && !inheritedGoalRevision(record, modelSession, mainGoalInputs, goalRevision)) fail()
  // After steering, record.goal already describes a later message, so the first goal's revision
  // and message are put back before the rebuild. Without this a policy made at revision 1 would
  // fail as soon as the run reached revision 2.
  const goal = { ...record.goal, revision: goalRevision, sourceMessageId: policy.sourceMessageId }
  const boundRecord = isSteered ? { ...record, goal } : record
  return cleanExecutionPolicy(policy, {
    record: boundRecord,
    registryRevision,
    accountDigest,
    modelBudget: create.budget,
  })
}

export type StepKind = 'model' | 'mutation' | 'generation'

/** Who allows a step that costs or changes something: the user himself, or the mode that he chose for the task. */
export function planAuthorization(policy: ExecutionPolicy | null, kind: StepKind, charge = '0'): 'user' | 'task-mode' {
  if (!policy) return 'user'
  oneOf(kind, ['model', 'mutation', 'generation'], fail)
  const { confirmAllGenerations, confirmModelCharges } = harnessRegistryPolicy(policy.registryRevision)
  // Automatic mode settles the matter before any price is looked at, so the charge is not even
  // parsed.
  if (policy.mode === 'automatic') return 'task-mode'
  const costs = points(charge) > 0n
  const isGeneration = kind === 'generation'
  // A generation asks when it costs something, or at any price where the revision confirms all
  // generations. Model turns and mutations ask only when they cost something and the revision
  // confirms model charges: there a model step at "0.000001" goes to the user and one at "0" does
  // not.
  const asks = isGeneration ? costs || confirmAllGenerations : costs && confirmModelCharges
  return asks ? 'user' : 'task-mode'
}

/**
 * Takes the first charge present: the quoted limit of the generation run, then the image run's
 * quoted charge, then the cost in the confirmation summary. The limit comes first, so a run that
 * has one is counted at the most it may charge.
 */
export function generationCharge({ generationRun, imageRun, confirmationSummary }: MainGenerationPlan): string {
  const { userChargeLimitPoints } = asRecord(generationRun && 'quote' in generationRun && generationRun.quote.quote)
  const charge =
    userChargeLimitPoints ??
    imageRun?.quote.quote.userChargePoints ??
    ('costPoints' in confirmationSummary.cost ? String(confirmationSummary.cost.costPoints) : undefined)
  points(charge)
  return charge as string
}

/** The task's operations by call; only approved ones count. */
export type SpentOperations = Readonly<Record<string, Pick<GenerationOperation, 'plan' | 'decision'>>>

/**
 * Operations that are undecided or rejected add neither to the count nor to the sum. Approved
 * charges of 12.5 and 7.5 give accepted 2 and used 20, summed as bigint so that fractions stay
 * exact.
 */
function spentBy(operations: SpentOperations): { readonly accepted: number; readonly used: MicroPoints } {
  const accepted = Object.values(operations).filter(({ decision }) => decision?.decision === 'approve')
  const used = accepted.reduce((sum, { plan }) => sum + points(generationCharge(plan)), 0n)
  return { accepted: accepted.length, used }
}

function failExhausted(): never {
  throw codedError('HARNESS_GENERATION_TASK_ALLOWANCE_EXHAUSTED')
}

/** What the task's generations may still cost. */
export function generationQuoteAllowance(policy: ExecutionPolicyV1 | null, operations: SpentOperations): string {
  if (!policy) return fail()
  const { accepted, used } = spentBy(operations)
  const { maxRequests, maxChargePoints } = policy.generationBudget
  const remaining = points(maxChargePoints) - used
  // A remainder of exactly zero is still an answer, "0", which leaves room for a free generation.
  // With a cap of 20, approved charges of 12.5 leave "7.5", while 12.5 and 7.6 go below zero and
  // throw.
  return accepted >= maxRequests || remaining < 0n ? failExhausted() : pointsText(remaining)
}

/** In mode "generation-confirm" the user looks at each charge himself, so the task's cap does not bind. */
export function assertGenerationAllowance(
  policy: ExecutionPolicyV1 | null,
  operations: SpentOperations,
  charge: string,
): void {
  if (!policy) return
  const { accepted, used } = spentBy(operations)
  const { maxRequests, maxChargePoints } = policy.generationBudget
  const isOverCap = policy.mode === 'automatic' && used + points(charge) > points(maxChargePoints)
  // The count of requests binds in both modes: with maxRequests 8 and eight approved, a ninth
  // fails even if it is free.
  if (accepted >= maxRequests || isOverCap) failExhausted()
}

/**
 * Stricter than assertGenerationAllowance: the cap binds in either mode, and a null policy throws
 * where the other returns. With 12.5 of 20 used, a charge of 7.5 passes and 8 throws.
 */
export function assertQuotedGenerationAllowance(
  policy: ExecutionPolicyV1 | null,
  operations: SpentOperations,
  charge: string,
): void {
  if (points(charge) > points(generationQuoteAllowance(policy, operations))) failExhausted()
}
