/*
 * Builds one frozen object out of ledger operations, canvas read and change tables, and a few
 * functions for a single turn. The ledger operations are created once, and that same instance is
 * spread into the result, handed to the reply runner and used for plan continuation, so they all
 * write through one commit path. The draft is fetched from the host at call time, not kept here.
 * Where two spread tables share a key, the later one wins.
 */
import {
  buildTurnActionContract,
  formatTurnActionContract,
  type TurnActionTerms,
} from '#shared/assistant/runtime/turn-action-contract.ts'
import { resolveActiveProposal } from '#shared/canvas/assistant/proposals.ts'
import { uniqueStrings } from '#shared/canvas/assistant/post-state.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import type { ActionNeeds } from '../engine/runner/candidate.ts'
import {
  type PreparedActionResult,
  type PreparedCanvasAction,
  runPreparedCanvasAction,
} from '../engine/runner/prepared-action.ts'
import { createWorkflowPlanContinuation } from '../engine/turns/plan-continuation.ts'
import {
  type CanvasAccessNeeds,
  createAssistantCanvasChangeTable,
  createAssistantCanvasReadTable,
} from './canvas-access.ts'
import { createLedgerOperations, type LedgerNeeds } from './ledger-operations.ts'
import { createReplyRunner } from './reply-runner.ts'

export type AssistantCanvasFacadeNeeds = ActionNeeds & LedgerNeeds & CanvasAccessNeeds
export type AssistantCanvasFacade = ReturnType<typeof createAssistantCanvasFacade>

/** All by which an assistant reaches the shown canvas. Holds no state of its own. */
export function createAssistantCanvasFacade(needs: AssistantCanvasFacadeNeeds) {
  const { host } = needs
  const ledger = createLedgerOperations(needs)

  return Object.freeze({
    ...ledger,
    ...createAssistantCanvasReadTable(needs),
    ...createAssistantCanvasChangeTable(needs),
    /** What the model of the next turn is told that it may do. */
    buildActionInstructions(terms: Partial<TurnActionTerms> = {}): string {
      const { phase = 'plan', proposalId } = terms
      const proposal = phase === 'execute' ? resolveActiveProposal(host.getDraft().assistantTaskLedger) : undefined
      const isOfProposal = proposal !== undefined && proposal.proposalId === proposalId
      // Types named by the caller win. Otherwise the stored proposal supplies them, but only in
      // the execute phase and when its id equals the one asked for: with "p1" active, asking for
      // "p2" leaves the types undefined, and withoutAbsent then drops the field.
      const requiredActionTypes = terms.requiredActionTypes ?? (isOfProposal ? proposal.requiredActionTypes : undefined)
      return formatTurnActionContract(buildTurnActionContract(withoutAbsent({ ...terms, phase, requiredActionTypes })))
    },
    runActionsFromResponse: createReplyRunner({ ...needs, ledger }),
    consumeWorkflowPlanContinuation: createWorkflowPlanContinuation({ ...ledger, getDraft: host.getDraft }),
    getCurrentCanvasTargetIds: (): readonly string[] => uniqueStrings(host.getCurrentCanvasTargetIds?.() ?? []),
    prepareCurrentCanvasDraft: (): void => void host.prepareDraft?.(),
    runPreparedAssistantCanvasAction: (action: PreparedCanvasAction): PreparedActionResult =>
      runPreparedCanvasAction(needs, action),
  })
}
