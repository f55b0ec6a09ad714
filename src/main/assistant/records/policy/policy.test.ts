/*
 * Exercises the policy from its making, through steering and tampering, to the choice of who
 * approves and the task's cap. One V2 policy, built when the module loads, serves as the stored
 * policy of the steered run, and the cap tests use V1 policies from the same facts with an older
 * revision and other budgets. Fixtures hold only the fields that the tested code reads and are
 * cast to the full types, so a newly read field has to be added to them as well.
 */
import { expect, it, test } from 'vitest'
import { changed } from '#shared/assistant/model/testing.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { DEFAULT_LIMITS } from '#shared/settings/task-spending.ts'
import { createWire, RUN_DIGEST } from '../model/testing.ts'
import {
  assertGenerationAllowance,
  createExecutionPolicy,
  generationQuoteAllowance,
  planAuthorization,
  type PolicyFacts,
  policyFromDerived,
  type SpentOperations,
  type StepKind,
} from './execution-policy.ts'
import { inheritedGoalRevision } from './goal-authorization.ts'
import type { ExecutionMode, ExecutionPolicyV1 } from './types.ts'

/**
 * Sixty-four hex digits, the form that hex64 asks of a digest.
 */
const ACCOUNT = 'a'.repeat(64)
const goal = { revision: 1, summary: 'Hello', sourceMessageId: 'm1' }
const record = { runtimeProtocol: 'main-harness-v1', runDigest: RUN_DIGEST, goal } as const
const { create } = createWire()

const facts: PolicyFacts = {
  record,
  registryRevision: 'main-canvas-tools-v60',
  mode: 'generation-confirm',
  accountDigest: ACCOUNT,
  modelBudget: create.budget,
  generationBudget: { currency: 'points', limits: DEFAULT_LIMITS, maxRequests: 8 },
}
const policy = createExecutionPolicy(facts)

/**
 * Laid over the facts, this turns them into V1 facts. Revision and both budgets must change
 * together, because the revision decides which budget keys are accepted.
 */
const capped: Partial<PolicyFacts> = {
  registryRevision: 'main-canvas-tools-v40',
  modelBudget: { currency: 'points', maxChargePoints: '10', maxTurns: 16 },
  generationBudget: { currency: 'points', maxChargePoints: '20', maxRequests: 8 },
}
const cappedPolicy = (mode: ExecutionMode) => createExecutionPolicy({ ...facts, ...capped, mode }) as ExecutionPolicyV1

// Each row spoils one thing in facts that otherwise make a policy. The third gives a capped model
// budget to a revision that expects a funded one.
it.each([
  ['the source message', changed(facts, 'record.goal.sourceMessageId', 'a/b')],
  ['an amount', changed({ ...facts, ...capped }, 'generationBudget.maxChargePoints', '1.50')],
  ['the kind of budget', { ...facts, modelBudget: capped.modelBudget }],
  ['a revision without modes', { ...facts, registryRevision: 'main-canvas-tools-v2' }],
])('no policy is made when %s is wrong', (_, value) => {
  expect(() => createExecutionPolicy(value as PolicyFacts)).toThrow()
})

/** A run whose user steered it once. */
function steered(message: object = {}) {
  // The application, the request and the run's goal must all agree on this goal, or the chain from
  // revision 1 to 2 breaks. The message parameter overrides the request alone and so can break it
  // on purpose.
  const next = { revision: 2, summary: 'More', sourceMessageId: 'm2' }
  const offer = {
    runDigest: RUN_DIGEST,
    goalRevision: 1,
    accountDigest: ACCOUNT,
    registryRevision: facts.registryRevision,
    create,
    executionPolicy: policy,
  }
  const request = {
    runDigest: RUN_DIGEST,
    message: { sourceMessageId: 'm2', body: 'More', ...message },
    sourceMessageDigest: 'd',
  }
  const application = { requestIndex: 0, nextGoal: next, sourceMessageDigest: 'd' }
  return {
    record: { ...record, goal: next },
    modelSession: { budgetOffer: offer, budgetDecision: { decision: 'approve' } },
    mainGoalInputs: { requests: [request], applications: [application] },
  } as never as Parameters<typeof policyFromDerived>[0]
}

test('a steered run keeps the policy of its first goal', () => {
  expect(policyFromDerived(steered())).toEqual(policy)
  const { record: run, modelSession, mainGoalInputs } = steered()
  const inherits = (revision: number, inputs = mainGoalInputs) =>
    inheritedGoalRevision(run, modelSession, inputs, revision)
  // The chain holds revisions 1 and 2, so the numbers on either side of it are not inherited.
  expect([0, 1, 2, 3].map((revision) => inherits(revision))).toEqual([false, true, true, false])
  // With no applications there is no steering to inherit through, even for the first revision.
  expect(inherits(1, { version: 0, requests: [], applications: [] })).toBe(false)
  // The body "Less" no longer equals the summary "More" of the goal it should have led to.
  expect(() => policyFromDerived(steered({ body: 'Less' }))).toThrow('HARNESS_EXECUTION_POLICY_INVALID')
})

it.each([
  ['modelBudget.maxTurns', 15],
  ['accountDigest', 'b'.repeat(64)],
])('a stored policy with another %s is refused, even with a digest to match', (path, value) => {
  // The old digest is dropped and a fitting one computed over the changed body, so the digest
  // alone would not give the change away. The refusal comes from the rebuild, which takes the
  // budget and the account from the offer.
  const { policyDigest: _, ...body } = changed(policy, path, value) as typeof policy
  const forged = { ...body, policyDigest: digest(body.schema, body) }
  const derived = changed(steered(), 'modelSession.budgetOffer.executionPolicy', forged)
  expect(() => policyFromDerived(derived as never)).toThrow('HARNESS_EXECUTION_POLICY_INVALID')
})

// Each step lists its kind, its charge and who must allow it. The free generations that still go
// to the user show that confirming all generations does not depend on price.
it.each<[string, ExecutionMode, readonly [StepKind, string, 'user' | 'task-mode'][]]>([
  ['main-canvas-tools-v60', 'automatic', [['generation', '9', 'task-mode']]],
  [
    'main-canvas-tools-v50',
    'generation-confirm',
    [
      ['model', '0', 'task-mode'],
      ['model', '0.000001', 'user'],
      ['mutation', '0', 'task-mode'],
      ['generation', '0', 'user'],
    ],
  ],
  [
    'main-canvas-tools-v60',
    'generation-confirm',
    [
      ['model', '1', 'task-mode'],
      ['generation', '0', 'user'],
    ],
  ],
])('under %s and "%s" the right one allows a step', (registryRevision, mode, steps) => {
  const own = createExecutionPolicy({ ...facts, registryRevision, mode })
  for (const [kind, charge, allows] of steps) expect(planAuthorization(own, kind, charge)).toBe(allows)
  // A run without a policy leaves even a free mutation to the user.
  expect(planAuthorization(null, 'mutation')).toBe('user')
})

/**
 * Approved operations with neither a generation run nor an image run, so generationCharge falls
 * through to costPoints, the last of its sources.
 */
function spent(...charges: readonly number[]): SpentOperations {
  const operations = charges.map((costPoints, index) => [
    `c${index}`,
    { plan: { confirmationSummary: { cost: { quoteKind: 'exact', costPoints } } }, decision: { decision: 'approve' } },
  ])
  return Object.fromEntries(operations) as never
}

test("a task's cap counts what was approved, to the last fraction", () => {
  // The cap is 20 points and 8 requests: 12.5 leaves 7.5, 20 leaves 0, and 20.1 is too much. Eight
  // free generations use up the count without touching the points.
  const automatic = cappedPolicy('automatic')
  expect(generationQuoteAllowance(automatic, spent(12.5))).toBe('7.5')
  expect(generationQuoteAllowance(automatic, spent(12.5, 7.5))).toBe('0')
  const exhausted = 'HARNESS_GENERATION_TASK_ALLOWANCE_EXHAUSTED'
  expect(() => generationQuoteAllowance(automatic, spent(12.5, 7.6))).toThrow(exhausted)
  expect(() => generationQuoteAllowance(automatic, spent(0, 0, 0, 0, 0, 0, 0, 0))).toThrow(exhausted)
  expect(() => assertGenerationAllowance(automatic, spent(20), '0.000001')).toThrow(exhausted)
  // The same 20 spent and 5 more would break the cap in automatic mode, but here the user confirms
  // each charge and only the count binds.
  expect(() => assertGenerationAllowance(cappedPolicy('generation-confirm'), spent(20), '5')).not.toThrow()
})
