/*
 * Validates a stored agent run and rebuilds it as a bounded record. The main reader first settles
 * what the run cannot do without: versions, matching scope keys, identity, goal, context, budget
 * and usage. It then reads the steps and the end state, which can still refuse the run, and
 * finally the optional parts, which are dropped on their own when unreadable. Order matters, since
 * the budget limits steps and recovery, and confirmations are checked against the goal and plan
 * revision read earlier.
 */
import { asList, asRecord, isOneOf, isRecord, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { choice, clonePlainData, positive } from '../draft/fields.ts'
import { identifier, shortText, shortTexts, wholeNumber } from './readers.ts'
import type { ActionRiskClass } from './types.ts'

// The page's bounded copy of one run of the agent loop.

const KINDS = ['bounded-assistant-task', 'model-task', 'canvas-task', 'run-control'] as const
/**
 * Kept apart from STATUSES, which includes it, because a run in one of these states must also say
 * when it settled.
 */
const ENDED = ['succeeded', 'failed', 'canceled'] as const
const STATUSES = [
  'created',
  'planning',
  'running',
  'verifying',
  'waiting-confirmation',
  'waiting-clarification',
  'recovering',
  'recovery-required',
  ...ENDED,
] as const
const STEP_STATUSES = ['pending', 'active', 'waiting-confirmation', 'done', 'blocked', 'canceled'] as const
const RISKS: readonly ActionRiskClass[] = [
  'read-only',
  'low-risk-organize',
  'low-risk-draft',
  'cost-bearing-generation',
  'destructive-edit',
  'external-or-file-risk',
  'batch-operation',
]
const EVIDENCE_TYPES = ['receipt', 'readback', 'source-read', 'model-output'] as const
/**
 * `maxPlanSteps` has no counterpart in the usage table below; it limits how many steps are kept.
 * The deadline is read separately because it is a moment and not a count.
 */
const BUDGET_KEYS = [
  'maxActionBatches',
  'maxCostBearingActions',
  'maxModelTurns',
  'maxPlanSteps',
  'maxRecoveryAttempts',
] as const
/** What has been used, with the member of the budget that bounds it. */
const USAGE_BOUNDS = {
  actionBatches: 'maxActionBatches',
  costBearingActions: 'maxCostBearingActions',
  modelTurns: 'maxModelTurns',
  recoveryAttempts: 'maxRecoveryAttempts',
} as const

/**
 * One step of the plan. The three lists may be empty, but they are present after reading; the
 * execution key may be missing.
 */
export interface HarnessRunStep {
  readonly stepId: string
  readonly purpose: string
  readonly status: (typeof STEP_STATUSES)[number]
  readonly riskClass: ActionRiskClass
  readonly updatedAt: number
  readonly allowedActionTypes: readonly string[]
  readonly preconditionCodes: readonly string[]
  readonly expectedEvidenceTypes: readonly string[]
  readonly executionKey?: string
}

/**
 * A decision tied to one goal and one plan revision. The reader drops it when either differs from
 * the run's own.
 */
export interface ConfirmationBinding {
  readonly bindingId: string
  readonly executionKey: string
  readonly stepId: string
  readonly decidedAt: number
  readonly decision: 'approved' | 'denied' | 'expired' | 'canceled'
  readonly goalId: string
  readonly goalVersion: 1
  readonly planRevision: number
}

/**
 * All six members are required together; a stop request that lacks one is left out of the record.
 */
export interface HarnessStopIntent {
  readonly stopId: string
  readonly requestId: string
  readonly requestedAt: number
  readonly rootAbortObserved: boolean
  readonly externalState: 'none' | 'unknown' | 'in-flight' | 'settled'
  readonly reasonClass: 'user-stop' | 'goal-replaced' | 'deadline' | 'owner-lost' | 'migration-paused'
}

/**
 * The scope key stands here and again in goal and context, and the reader accepts a run only when
 * the three agree.
 */
export interface HarnessRunRecord {
  readonly version: 1
  readonly runId: string
  readonly workflowScopeKey: string
  readonly kind: (typeof KINDS)[number]
  readonly status: (typeof STATUSES)[number]
  readonly goal: {
    readonly goalId: string
    readonly goalVersion: 1
    readonly sourceRequestId: string
    readonly summary: string
    readonly createdAt: number
    readonly workflowScopeKey: string
    readonly supersedesRunId?: string
  }
  readonly context: {
    readonly contextRevision: number
    readonly capturedAt: number
    readonly projectUpdatedAt: number
    readonly workflowScopeKey: string
    readonly activeEditorKind?: 'canvas' | 'model-editor' | 'project'
    readonly capabilityIds: readonly string[]
    readonly referenceIds: readonly string[]
    readonly selectedTargetIds: readonly string[]
  }
  readonly budget: { readonly deadlineAt: number } & Readonly<Record<(typeof BUDGET_KEYS)[number], number>>
  /**
   * No counter may exceed the budget member that USAGE_BOUNDS names for it.
   */
  readonly usage: Readonly<Record<keyof typeof USAGE_BOUNDS, number>>
  readonly planRevision: number
  readonly steps: readonly HarnessRunStep[]
  readonly currentStepId?: string
  readonly evidenceRefs: readonly (UnknownRecord & { readonly evidenceId: string })[]
  readonly confirmationBindings: readonly ConfirmationBinding[]
  readonly recovery?: UnknownRecord & { readonly attempts: number }
  readonly stopIntent?: HarnessStopIntent
  /**
   * Present exactly when the run's status is one of the ended ones, and its status then equals the
   * run's.
   */
  readonly terminal?: {
    readonly status: (typeof ENDED)[number]
    readonly reasonCode?: string
    readonly settledAt: number
  }
  /**
   * Points to a workflow plan with a revision of its own, unrelated to the run's `planRevision`.
   */
  readonly workflowPlanRef?: {
    readonly planId: string
    readonly planRevision: number
    readonly currentStepId?: string
  }
  readonly createdAt: number
  readonly updatedAt: number
}

/** The record when every member but the optional ones has a value. */
function complete<Fields extends object>(needed: { [Key in keyof Fields]: Fields[Key] | undefined }):
  | Fields
  | undefined {
  // Undefined is the sole sign of a missing value. False and 0 pass, which lets a flag or an
  // unused counter be a required member. The cast holds because the parameter type obliges callers
  // to list the required members of the result.
  return Object.values(needed).includes(undefined) ? undefined : (needed as Fields)
}

const time = (value: unknown) => wholeNumber(value, 1)

/**
 * One unreadable counter makes the whole result undefined, and keys that were not asked for are
 * left behind.
 */
function counts<Key extends string>(record: UnknownRecord, keys: readonly Key[]): Record<Key, number> | undefined {
  const entries = keys.map((key) => [key, wholeNumber(record[key])] as const)
  return complete(Object.fromEntries(entries) as Record<Key, number | undefined>)
}

function readStep(value: unknown): HarnessRunStep | undefined {
  const step = asRecord(value)
  // These five members decide whether the step exists. Without one of them the step is dropped,
  // while the lists and the key below cannot reject it.
  const head = complete({
    stepId: identifier(step.stepId),
    purpose: shortText(step.purpose, 360),
    status: choice(step.status, STEP_STATUSES),
    riskClass: choice(step.riskClass, RISKS),
    updatedAt: time(step.updatedAt),
  })
  return (
    head &&
    withoutAbsent({
      ...head,
      allowedActionTypes: shortTexts(step.allowedActionTypes, 100, 16),
      preconditionCodes: shortTexts(step.preconditionCodes, 100, 16),
      expectedEvidenceTypes: shortTexts(step.expectedEvidenceTypes, 40, 4).filter((type) =>
        isOneOf(type, EVIDENCE_TYPES),
      ),
      executionKey: identifier(step.executionKey),
    })
  )
}

function readStopIntent(value: unknown): HarnessStopIntent | undefined {
  const stop = asRecord(value)
  // A flag that is not boolean is turned into undefined so that `complete` refuses it, while a
  // real false is kept as an answer.
  return complete({
    stopId: identifier(stop.stopId),
    requestId: identifier(stop.requestId),
    requestedAt: time(stop.requestedAt),
    rootAbortObserved: typeof stop.rootAbortObserved === 'boolean' ? stop.rootAbortObserved : undefined,
    externalState: choice(stop.externalState, ['none', 'unknown', 'in-flight', 'settled']),
    reasonClass: choice(stop.reasonClass, ['user-stop', 'goal-replaced', 'deadline', 'owner-lost', 'migration-paused']),
  })
}

function readConfirmation(value: unknown, goalId: string, runPlanRevision: number): ConfirmationBinding | undefined {
  const binding = asRecord(value)
  // An approval does not outlive the plan it was given for: a binding for revision 2 is dropped
  // once the run stands at revision 3.
  const isOfRun = binding.goalId === goalId && binding.goalVersion === 1 && binding.planRevision === runPlanRevision
  if (!isOfRun) return undefined
  const head = complete({
    bindingId: identifier(binding.bindingId),
    executionKey: identifier(binding.executionKey),
    stepId: identifier(binding.stepId),
    decidedAt: time(binding.decidedAt),
    decision: choice(binding.decision, ['approved', 'denied', 'expired', 'canceled']),
  })
  return head && { ...head, goalId, goalVersion: 1, planRevision: runPlanRevision }
}

/**
 * Keeps an item when its position is the first one at which its id occurs, then applies the limit.
 * Ids a, b, a, c with a limit of 3 give a, b, c, so repeats use up no places.
 */
function firstOfEach<Item>(items: readonly Item[], idOf: (item: Item) => string, limit: number): Item[] {
  const ids = items.map(idOf)
  return items.filter((item, index) => ids.indexOf(idOf(item)) === index).slice(0, limit)
}

function readEvidence(value: unknown): (UnknownRecord & { readonly evidenceId: string }) | undefined {
  const evidence = clonePlainData(value)
  const evidenceId = isRecord(evidence) ? identifier(evidence.evidenceId) : undefined
  // The cleaned id is spread last to replace the stored one; the other members of the evidence are
  // carried along unchecked.
  return evidenceId && isRecord(evidence) ? { ...evidence, evidenceId } : undefined
}

/** Undefined as soon as anything that the run depends on cannot be read. */
export function normalizeHarnessRun(value: unknown): HarnessRunRecord | undefined {
  const run = asRecord(value)
  const [storedGoal, storedContext] = [asRecord(run.goal), asRecord(run.context)]
  const [storedBudget, storedTerminal] = [asRecord(run.budget), asRecord(run.terminal)]
  const workflowScopeKey = shortText(run.workflowScopeKey, 240)
  if (run.version !== 1 || storedGoal.goalVersion !== 1) return undefined
  // The stored keys are compared raw with the cleaned key of the run, so a key that cleaning
  // alters no longer matches. If the three are missing they count as equal here, and the missing
  // scope key then fails in `head`.
  if ([storedGoal, storedContext].some((each) => each.workflowScopeKey !== workflowScopeKey)) return undefined

  const head = complete({
    runId: identifier(run.runId),
    workflowScopeKey,
    kind: choice(run.kind, KINDS),
    status: choice(run.status, STATUSES),
    planRevision: wholeNumber(run.planRevision, 1),
    createdAt: time(run.createdAt),
    updatedAt: time(run.updatedAt),
  })
  const goal = complete({
    goalId: identifier(storedGoal.goalId),
    sourceRequestId: identifier(storedGoal.sourceRequestId),
    summary: shortText(storedGoal.summary, 360),
    createdAt: time(storedGoal.createdAt),
  })
  const context = complete({
    contextRevision: wholeNumber(storedContext.contextRevision, 1),
    capturedAt: time(storedContext.capturedAt),
    projectUpdatedAt: wholeNumber(storedContext.projectUpdatedAt),
  })
  const deadlineAt = time(storedBudget.deadlineAt)
  const budget = counts(storedBudget, BUDGET_KEYS)
  const usageKeys = Object.keys(USAGE_BOUNDS) as (keyof typeof USAGE_BOUNDS)[]
  const usage = counts(asRecord(run.usage), usageKeys)
  // From here on these parts are known to exist, which the budget comparison, the step limit and
  // the confirmation reader below rely on.
  if (!head || !goal || !context || !deadlineAt || !budget || !usage) return undefined
  // Using up a budget is allowed, passing it is not: 3 of 3 is fine, while 4 of 3 refuses the
  // whole run.
  if (usageKeys.some((key) => usage[key] > budget[USAGE_BOUNDS[key]])) return undefined

  // Unreadable steps go first, then the list is cut to the smaller of 8 and the budget. A budget
  // of 12 leaves at most 8 steps, a budget of 3 at most 3.
  const steps = asList(run.steps)
    .flatMap((step) => readStep(step) ?? [])
    .slice(0, Math.min(8, budget.maxPlanSteps))
  // A repeated step id refuses the run instead of being removed, unlike repeated evidence or
  // confirmations, because `currentStepId` would no longer point to one step. Repeats beyond the
  // cut are not seen.
  if (new Set(steps.map(({ stepId }) => stepId)).size !== steps.length) return undefined

  const hasEnded = isOneOf(head.status, ENDED)
  const settledAt = positive(storedTerminal.settledAt)
  // A stored end must agree with the run's status. The test is against undefined, so a null
  // `terminal` is also treated as present and refused for having no matching status.
  if (run.terminal !== undefined && storedTerminal.status !== head.status) return undefined
  // An ended run without a settling time is refused, which guarantees that the record built below
  // has its `terminal` part.
  if (hasEnded && !settledAt) return undefined

  // Recovery is optional: without a readable attempt count, or with more attempts than the budget
  // allows, it is dropped and the run survives. The usage counter for attempts is stricter and
  // refuses the run.
  const recovery = clonePlainData(run.recovery)
  const attempts = isRecord(recovery) ? wholeNumber(recovery.attempts) : undefined
  const planRef = asRecord(run.workflowPlanRef)
  const planId = shortText(planRef.planId, 120)
  const planRevision = wholeNumber(planRef.planRevision, 1)
  // Goal and context receive the scope key from `head`, so the three copies in the result are
  // identical. Confirmations use the goal id and plan revision already checked, and evidence and
  // confirmations have repeats removed before they are limited to 16 and 8.
  return withoutAbsent<HarnessRunRecord>({
    ...head,
    version: 1,
    goal: withoutAbsent({
      ...goal,
      goalVersion: 1,
      workflowScopeKey: head.workflowScopeKey,
      supersedesRunId: identifier(storedGoal.supersedesRunId),
    }),
    context: withoutAbsent({
      ...context,
      workflowScopeKey: head.workflowScopeKey,
      activeEditorKind: choice(storedContext.activeEditorKind, ['canvas', 'model-editor', 'project']),
      capabilityIds: shortTexts(storedContext.capabilityIds, 120, 16),
      referenceIds: shortTexts(storedContext.referenceIds, 160, 16),
      selectedTargetIds: shortTexts(storedContext.selectedTargetIds, 160, 16),
    }),
    budget: { deadlineAt, ...budget },
    usage,
    steps,
    currentStepId: identifier(run.currentStepId),
    evidenceRefs: firstOfEach(
      asList(run.evidenceRefs).flatMap((evidence) => readEvidence(evidence) ?? []),
      ({ evidenceId }) => evidenceId,
      16,
    ),
    confirmationBindings: firstOfEach(
      asList(run.confirmationBindings).flatMap(
        (binding) => readConfirmation(binding, goal.goalId, head.planRevision) ?? [],
      ),
      ({ bindingId }) => bindingId,
      8,
    ),
    recovery:
      isRecord(recovery) && attempts !== undefined && attempts <= budget.maxRecoveryAttempts
        ? { ...recovery, attempts }
        : undefined,
    stopIntent: readStopIntent(run.stopIntent),
    terminal:
      isOneOf(head.status, ENDED) && settledAt
        ? withoutAbsent({ status: head.status, reasonCode: identifier(storedTerminal.reasonCode), settledAt })
        : undefined,
    workflowPlanRef:
      planId && planRevision
        ? withoutAbsent({ planId, planRevision, currentStepId: identifier(planRef.currentStepId) })
        : undefined,
  })
}
