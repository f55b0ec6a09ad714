/*
 * Works out which spending choice a new task is offered and checks the choice that comes back.
 * Reading builds an offer from the signed-in account, the configured budgets and, where the
 * registry revision has task spending, the current material limits. Accepting builds the offer
 * again and compares ids, then returns the mode and generation budget for the run. Both share one
 * enabled check, which also guarantees the generation budget that the offers are built from.
 */
import {
  createOffer as createOfferV1,
  DEFAULT_TASK_LIMITS,
  type ExecutionModeOffer,
} from '#shared/assistant/runtime/execution-modes.ts'
import { createOffer as createOfferV2 } from '#shared/assistant/runtime/execution-modes-v2.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { cleanLimits, type MaterialLimits } from '#shared/settings/task-spending.ts'
import type { PolicyFacts } from '../../records/policy/execution-policy.ts'
import { harnessRegistryPolicy, harnessUsesExecutionModes } from '../../records/registry/revisions.ts'
import type { ModelTaskInput } from '../../tasks/model-task-runtime.ts'
import type { CloudModelSelection } from '../model/model-selection.ts'
import { failTask } from './failure.ts'
import type { NewTaskTerms } from './task-start.ts'

type Spending = Pick<PolicyFacts, 'mode' | 'generationBudget'>

export interface ExecutionOffersNeeds {
  readonly terms: NewTaskTerms
  readonly modelSelection: Pick<CloudModelSelection, 'readAccountIdentity'>
  /** Whether the loop takes new tasks at all. */
  readonly isEnabled: boolean
}

export interface ExecutionOffers {
  /** Null when a new task has no choice. */
  readonly read: () => ExecutionModeOffer | null
  /** What the user chose must be an offer of this account, under the same limits. */
  readonly accept: (choice: ModelTaskInput['executionMode']) => Spending | null
}

/** How far a new task may spend on its own, for the account that is signed in. */
export function createExecutionOffers({ terms, modelSelection, isEnabled }: ExecutionOffersNeeds): ExecutionOffers {
  const { registryRevision, generationBudget, taskBudget, readTaskSpending } = terms
  // Three things must hold: new tasks are taken, the revision knows execution modes, and a
  // generation budget is configured. The non-null assertions on generationBudget below rely on
  // this check having passed.
  const areEnabled = isEnabled && harnessUsesExecutionModes(registryRevision) && generationBudget !== null
  const hasLimits = harnessRegistryPolicy(registryRevision).taskSpending === true
  // Read anew on each call, so a changed setting counts for the next offer. Without a reader,
  // cleanLimits receives undefined.
  const currentLimits = (): MaterialLimits => cleanLimits(readTaskSpending?.())

  function offerFor(materialLimits?: MaterialLimits): ExecutionModeOffer {
    const { accountDigest } = modelSelection.readAccountIdentity()
    const { maxRequests, maxChargePoints = DEFAULT_TASK_LIMITS.generation.maxChargePoints } = generationBudget!
    // Material limits select the second offer format. Without them the first format is used, with
    // point budgets for the model and for generation.
    if (materialLimits) {
      return createOfferV2({ accountDigest, materialLimits, maxGenerationRequests: maxRequests }, digest)
    }
    // A task budget with a funding key does not go into the offer; the default model limits stand
    // in for it, as they do when the revision has task spending.
    const modelBudget = hasLimits || 'funding' in taskBudget ? DEFAULT_TASK_LIMITS.model : taskBudget
    const budget = hasLimits ? DEFAULT_TASK_LIMITS.generation : { maxChargePoints, maxRequests }
    return createOfferV1({ accountDigest, modelBudget, generationBudget: budget }, digest)
  }

  return Object.freeze<ExecutionOffers>({
    read: () => (areEnabled ? offerFor(hasLimits ? currentLimits() : undefined) : null),
    accept(choice) {
      // With choices off, a task without a choice goes on with null, but one that brings a choice
      // is refused rather than having it silently dropped.
      if (!areEnabled) return choice ? failTask('EXECUTION_MODE_UNAVAILABLE') : null
      const chosen = choice?.materialLimits
      // The offer is rebuilt with the limits inside the choice, not those in the settings now. If
      // the user chose under limits A and the setting has since become B, the ids are compared
      // under A, and A goes into the budget below.
      if (choice && offerFor(chosen).offerId !== choice.offerId) return failTask('EXECUTION_MODE_CHANGED')
      const { maxRequests, maxChargePoints = DEFAULT_TASK_LIMITS.generation.maxChargePoints } = generationBudget!
      const common = { currency: 'points', maxRequests } as const
      // Without a choice the mode falls back to generation-confirm, and a revision with task
      // spending takes the limits that are current at this moment.
      return {
        mode: choice?.mode ?? 'generation-confirm',
        generationBudget: hasLimits ? { ...common, limits: chosen ?? currentLimits() } : { ...common, maxChargePoints },
      }
    },
  })
}
