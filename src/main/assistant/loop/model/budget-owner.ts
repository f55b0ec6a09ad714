/*
 * Keeps the budget offer of a run in its model session and gives out an authorization once that
 * offer is approved. offer() must come first: it writes the offer or finds the stored one, and
 * asks the user while no decision is recorded. decide() records the user's answer and
 * readAuthorization() reads the result. The three share no memory of their own: each checks that
 * the run is active, reads the session anew and passes the stored offer through matchingOffer
 * before relying on it.
 */
import type { ModelBudgetConfirmation } from '#shared/assistant/formats/model-budget-confirmation.ts'
import type { ModelTurnCapability, ProcessMediaCapability, TaskBudget } from '#shared/assistant/model/wire-records.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { GoalInputs } from '../../records/goals/types.ts'
import type { Snapshot } from '../../records/harness/snapshot.ts'
import { harnessClientTaskId } from '../../records/model/call-identity.ts'
import { codecOf } from '../../records/model/codecs.ts'
import { harnessInitialContext } from '../../records/model/initial-context.ts'
import type { HarnessModelSession } from '../../records/model/types.ts'
import {
  OFFER_LIFETIME_MS,
  offerDigest,
  offerIdentity,
  publicOffer,
  revisionOf,
} from '../../records/policy/budget-offer.ts'
import { createExecutionPolicy, type PolicyFacts } from '../../records/policy/execution-policy.ts'
import { inheritedGoalRevision } from '../../records/policy/goal-authorization.ts'
import type { BudgetDecision, ExecutionMode, ModelBudgetOffer } from '../../records/policy/types.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import { createModelPortState, type PortRunStore, type PortStateOptions } from './port-state.ts'

// Makes the one offer of a run's costs, shows it, and takes the user's decision. Nobody else decides what a task costs.

export interface BudgetRunStore extends PortRunStore {
  readonly readHarnessGoalInputs: (input: { readonly scope: RunScope }) => Promise<Snapshot<GoalInputs>>
}

/** The model that the task will use, and the account that pays. */
export interface OfferedModel {
  readonly status: 'eligible'
  readonly appId: string
  readonly modelId: string
  readonly accountDigest: string
  readonly capability: ModelTurnCapability
  readonly processInput?: ProcessMediaCapability
}

export interface BudgetOwnerOptions extends PortStateOptions<BudgetRunStore> {
  readonly selection: OfferedModel
  readonly budget: TaskBudget
  readonly registryRevision: string
  /**
   * When this is set, generationBudget must be set too, or making the offer fails.
   */
  readonly executionMode?: ExecutionMode
  readonly generationBudget?: PolicyFacts['generationBudget']
  /** The safe canvas summary that came with the task. */
  readonly initialContext?: unknown
}

export interface HarnessModelBudgetOwner {
  /** Makes the offer once; a later call finds it, however old. */
  readonly offer: () => Promise<{
    /** Null when nothing is to be confirmed. */
    readonly confirmation: ModelBudgetConfirmation | null
    readonly decision: BudgetDecision['decision'] | null
  }>
  /**
   * Takes the id of the offer that the user saw; the session write receives it together with the
   * decision.
   */
  readonly decide: (input: {
    readonly confirmationId: string
    readonly decision: BudgetDecision['decision']
    readonly source: string
  }) => Promise<BudgetDecision>
  readonly readAuthorization: () => Promise<{ readonly authorizationRef: string; readonly budget: TaskBudget }>
}

/**
 * Returns never, so that it can stand after ?? and leave the value before it non-null for the
 * compiler.
 */
function fail(): never {
  throw codedError('HARNESS_MODEL_BUDGET_UNCONFIRMED')
}
/**
 * Compares by content, whatever the order of keys. Undefined counts as null, so an offer without
 * processInput matches a selection without one.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)

export function createHarnessModelBudgetOwner(options: BudgetOwnerOptions): HarnessModelBudgetOwner {
  const { selection, budget, registryRevision, executionMode, generationBudget, initialContext } = options
  if (selection?.status !== 'eligible' || typeof options.clock !== 'function') fail()
  const state = createModelPortState(options)
  const { scope, clock } = state
  const { accountDigest, appId, modelId, processInput } = selection
  const codec = codecOf(selection.capability)

  // Builds the offer without storing it. Account, model and capability come from the options,
  // while the digest and goal revision come from the run as it was just read.
  function makeOffer(run: AssistantRun): ModelBudgetOffer {
    // The clock is read once, so that expiresAt lies exactly OFFER_LIFETIME_MS after createdAt.
    const createdAt = clock()
    // The task request is fixed inside the offer, and readAuthorization() later returns the budget
    // from this copy, not from the options.
    const create = codec.cleanCreateTask({
      protocol: codec.taskProtocol,
      ...(codec.contextPolicy && { contextPolicy: codec.contextPolicy }),
      appId,
      modelId,
      clientTaskId: harnessClientTaskId(run.runDigest),
      budget,
    })
    // The type leaves out confirmationId because the id is computed from this body, which must be
    // complete first.
    const body: Omit<ModelBudgetOffer, 'confirmationId'> = {
      runDigest: run.runDigest,
      goalRevision: run.goal.revision,
      accountDigest,
      capability: codec.capability,
      ...(processInput && { processInput }),
      initialContext: harnessInitialContext(initialContext ?? { summary: '' }, registryRevision),
      registryRevision,
      create,
      createdAt,
      expiresAt: createdAt + OFFER_LIFETIME_MS,
      ...(executionMode && {
        executionPolicy: createExecutionPolicy({
          record: run,
          registryRevision,
          mode: executionMode,
          accountDigest,
          modelBudget: create.budget,
          generationBudget: generationBudget ?? fail(),
        }),
      }),
    }
    return { ...body, confirmationId: offerIdentity(body) }
  }

  /** A run whose account, model or tools changed can use its offer no more. */
  async function matchingOffer(run: AssistantRun, session: HarnessModelSession): Promise<ModelBudgetOffer> {
    // Fails when no offer was made, which is why decide() and readAuthorization() cannot come
    // before offer().
    const offer = session.budgetOffer ?? fail()
    const isOwn =
      offer.runDigest === run.runDigest &&
      offer.accountDigest === accountDigest &&
      offer.create.appId === appId &&
      offer.create.modelId === modelId &&
      revisionOf(offer) === registryRevision &&
      same(offer.capability, codec.capability) &&
      same(offer.processInput, processInput)
    if (!isOwn) return fail()
    // Steering moves the goal to a new revision while the offer keeps its old one. If the offer
    // names revision 1 and the run is at 2, the goal inputs are read to see whether revision 2
    // inherits from 1; if not, the offer is refused. With equal revisions this read is spared.
    if (offer.goalRevision !== run.goal.revision) {
      const { state: inputs } = await state.owned(() => options.runtimeStore.runStore.readHarnessGoalInputs({ scope }))
      if (!inheritedGoalRevision(run, session, inputs, offer.goalRevision)) fail()
    }
    return offer
  }

  return Object.freeze<HarnessModelBudgetOwner>({
    async offer() {
      const run = await state.active()
      const found = await state.session()
      // A stored offer is used as it is, so a later call can neither renew its expiry nor change
      // its price. The write returns the session after the event, which may already hold a
      // decision when an execution mode is set.
      const { session } = found.budgetOffer
        ? { session: found }
        : await state.write({ type: 'budget-offered', offer: makeOffer(run) })
      const offer = await matchingOffer(run, session)
      const confirmation = publicOffer(offer)
      const decision = session.budgetDecision?.decision ?? null
      // Also runs for an offer found undecided, so a notice lost after the write is asked for
      // again. Its time is that of the offer and not of the call, which keeps a repeated notice
      // equal to the first. An undecided offer with nothing to confirm fails here.
      if (!decision) {
        await state.publish({
          kind: 'confirmation-required',
          confirmationId: offer.confirmationId,
          at: offer.createdAt,
          actionIntent: confirmation ?? fail(),
          evidenceDigest: offerDigest(offer),
          refuse: fail,
        })
      }
      return Object.freeze({ confirmation, decision })
    },
    async decide({ confirmationId, decision, source }) {
      const run = await state.active()
      // Comes before the write, so that a decision is not recorded for an offer that no longer
      // fits this account, model or set of tools.
      await matchingOffer(run, await state.session())
      if (source !== 'user') return fail()
      const { session } = await state.write({ type: 'budget-decided', confirmationId, decision, source })
      // The notice and the return value come from the recorded decision, not from the arguments.
      const decided = session.budgetDecision ?? fail()
      const kind = decided.decision === 'approve' ? 'confirmation-approved' : 'confirmation-rejected'
      // Published after the write: a decision that the session refuses is not announced.
      await state.publish({ kind, confirmationId, at: decided.decidedAt, refuse: fail })
      return decided
    },
    async readAuthorization() {
      const run = await state.active()
      const session = await state.session()
      const { confirmationId, create } = await matchingOffer(run, session)
      // Fails for a rejected offer and an undecided one alike.
      if (session.budgetDecision?.decision !== 'approve') return fail()
      return Object.freeze({ authorizationRef: confirmationId, budget: create.budget })
    },
  })
}
