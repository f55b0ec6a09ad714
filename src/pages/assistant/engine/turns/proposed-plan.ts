/*
 * Takes a model reply, splits off its plan block and stores the plan as waiting in the draft's
 * assistant task ledger. The parsed plan must first pass the filter on action types; then source
 * nodes and read receipts are added to it. The new ledger is committed only when it holds this
 * very plan with a current step. The visible text comes back in every case, and the ids of the
 * waiting step only after a commit.
 */
import { buildWorkflowStepIdentity } from '#shared/canvas/assistant/proposal-identity.ts'
import { uniqueStrings } from '#shared/canvas/assistant/post-state.ts'
import { MAX_SOURCES } from '#shared/canvas/assistant/quick-actions.ts'
import type { QuickAction, WorkflowPlan } from '#shared/canvas/assistant/types.ts'
import { currentStepOf } from '#shared/canvas/assistant/workflow-plan.ts'
import { filled } from '#shared/canvas/draft/fields.ts'
import { firstText, withoutAbsent } from '#shared/kit/values.ts'
import type { AssistantCanvasHost } from '../../gateway/types.ts'
import { storeWorkflowPlan } from '../ledger/plan-progression.ts'
import { bindSourceReadReceipts } from '../ledger/source-reads.ts'
import { parsePlanBlock } from '../replies/plan-block.ts'
import type { ExpectedCanvasAction, LedgerWrites } from '../types.ts'
import { collectPlanSourceNodeIds } from './plan-sources.ts'

export interface ProposedPlan {
  readonly context: Pick<AssistantCanvasHost, 'getDraft'> & Pick<LedgerWrites, 'commitLedger'>
  readonly responseBody: string
  readonly userMessage: string
  readonly canonicalGoal?: string | undefined
  readonly hostRoleId?: string | undefined
  readonly sourceRoleId?: string | undefined
  /** When given, the only action types that the plan may name, and it has to name one. */
  readonly allowedActionTypes?: readonly string[] | undefined
  readonly sourceNodeIds?: readonly string[]
}

/** The first step, which waits for the user's word. All but the text is absent when no plan was stored. */
export interface StoredProposal extends Partial<
  Pick<ExpectedCanvasAction, 'canonicalGoal' | 'executionKey' | 'hostRoleId' | 'proposalId' | 'sourceRoleId' | 'stepId'>
> {
  readonly quickActions?: readonly QuickAction[]
  readonly responseBodyWithoutPlan: string
}

/**
 * The length test matters because every() is true for an empty list. With ['a'] allowed, steps
 * naming 'a' twice pass, 'a' and 'b' fail, and steps that name nothing fail as well.
 */
function isAllowed({ steps }: WorkflowPlan, allowed: readonly string[] | undefined): boolean {
  if (!allowed) return true
  const types = steps.flatMap(({ actionTypes = [] }) => actionTypes)
  return types.length > 0 && types.every((type) => allowed.includes(type))
}

export function storeProposedPlan(proposed: ProposedPlan): StoredProposal {
  const { context, hostRoleId, responseBody, sourceRoleId, userMessage } = proposed
  const goal = firstText(proposed.canonicalGoal, userMessage)
  const { plan, visibleBody: responseBodyWithoutPlan } = parsePlanBlock(
    responseBody,
    withoutAbsent({ canonicalGoal: goal, hostRoleId, sourceRoleId, sourceUserMessage: userMessage }),
  )
  if (!plan || !isAllowed(plan, proposed.allowedActionTypes)) return { responseBodyWithoutPlan }

  const draft = context.getDraft()
  // Repeats are dropped before the cut, so they use up no places under MAX_SOURCES. The plan's own
  // nodes are looked up only when the caller names none.
  const given = uniqueStrings(proposed.sourceNodeIds ?? []).slice(0, MAX_SOURCES)
  const sourceNodeIds = given.length > 0 ? given : collectPlanSourceNodeIds(draft, plan)
  const sourceBindings = bindSourceReadReceipts(draft.assistantTaskLedger, sourceNodeIds)
  const ledger = storeWorkflowPlan({
    current: draft.assistantTaskLedger,
    plan: withoutAbsent({ ...plan, sourceNodeIds: filled(sourceNodeIds), sourceBindings: filled(sourceBindings) }),
    status: 'waiting',
    goal,
    userMessage,
  })
  const stored = ledger.workflowPlan
  const step = stored && currentStepOf(stored)
  // The ledger built above is still uncommitted here. If it holds another plan, or no step is
  // current, it is dropped and the caller gets the same result as for a reply without a plan.
  if (stored?.id !== plan.id || !step) return { responseBodyWithoutPlan }
  // Commits against the same draft object that the ledger was built from, not a fresh read.
  context.commitLedger(draft, ledger)
  return withoutAbsent({
    canonicalGoal: stored.canonicalGoal,
    executionKey: step.executionKey ?? buildWorkflowStepIdentity(stored, step).executionKey,
    hostRoleId: stored.hostRoleId,
    proposalId: stored.id,
    quickActions: stored.quickActions,
    sourceRoleId: stored.sourceRoleId,
    stepId: step.id,
    responseBodyWithoutPlan,
  })
}
