/*
 * Reads a user message as a reply to the workflow plan stored in the ledger. A confirmation passes
 * the source check, moves the plan, resolves the proposal and gets an authorized receipt, then
 * returns the step with instructions and sources for the next turn. Cancelling or deferring makes
 * the ledger idle, closes off late receipts and returns a text for the user. The answer "none"
 * means that the message was not taken as a reply to the plan, or that no step could be resolved.
 * Each path commits the ledger at most once, after its new state is complete.
 */
import { buildReferenceAttachments, type ReferenceAttachment } from '#shared/assistant/nodes/reference-attachments.ts'
import { findExecutionReceipt } from '#shared/canvas/assistant/execution-receipt.ts'
import { resolveActiveProposal } from '#shared/canvas/assistant/proposals.ts'
import { upsertExecutionReceipt } from '#shared/canvas/assistant/receipt-writer.ts'
import type { AssistantTaskLedger, ExecutionReceipt, WorkflowPlan } from '#shared/canvas/assistant/types.ts'
import { filled } from '#shared/canvas/draft/fields.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import type { AssistantCanvasHost } from '../../gateway/types.ts'
import { applyWorkflowPlanOutcome, continueWorkflowPlan, storeWorkflowPlan } from '../ledger/plan-progression.ts'
import { planReplyIntent } from '../ledger/plan-states.ts'
import { checkPlanSourceBindings } from '../ledger/source-reads.ts'
import { blockLateReceipts } from '../ledger/turn-route.ts'
import { buildObservation } from '../runner/observations.ts'
import type { AssistantActionInput, ExpectedCanvasAction, LedgerWrites } from '../types.ts'
import { expectedActionOf } from './expected-action.ts'
import { buildPendingConfirmationRef } from './pending-confirmation.ts'
import { collectPlanSourceNodeIds } from './plan-sources.ts'

/** A source of the plan, as the message to the model carries it. */
export interface SourceAttachment extends Omit<ReferenceAttachment, 'id'> {
  readonly id: string
  readonly source: 'v2'
  readonly nodeId: string
  readonly createdAt: number
}

/**
 * "none" carries a body only when the sources failed their check and no proposal was there to mark
 * as blocked.
 */
export type WorkflowPlanAnswer =
  | { readonly kind: 'none'; readonly body?: string }
  | { readonly kind: 'cancelled' | 'deferred'; readonly body: string }
  /** The step that the next turn carries out, unless its receipt says that it has ended. */
  | ({
      readonly kind: 'confirmed'
      readonly existingExecutionReceipt?: ExecutionReceipt
      readonly modelInstruction?: string
      readonly userMessageForModel?: string
      readonly sourceAttachments?: readonly SourceAttachment[]
      readonly sourceNodeIds?: readonly string[]
    } & ExpectedCanvasAction)

export type PlanReplyInput = Pick<AssistantActionInput, 'hostRoleId' | 'reportObservation' | 'userMessage'>
export type ConsumeWorkflowPlanContinuation = (input: PlanReplyInput) => WorkflowPlanAnswer

/** A plan without a role belongs to the one that takes it up. */
const withRole = (plan: WorkflowPlan, role: string | undefined): WorkflowPlan =>
  role ? { ...plan, hostRoleId: plan.hostRoleId || role, sourceRoleId: plan.sourceRoleId || role } : plan

/**
 * The id joins the time in base 36 with the position, so entries of one call stay distinct: a
 * createdAt of 36 gives "plan-source-10-0", then "plan-source-10-1".
 */
function attachSources(
  draft: Parameters<typeof buildReferenceAttachments>[0],
  ids: readonly string[],
  createdAt: number,
): readonly SourceAttachment[] {
  return buildReferenceAttachments(draft, ids).map((item, index) => ({
    ...item,
    id: `plan-source-${createdAt.toString(36)}-${index}`,
    source: 'v2',
    nodeId: item.targetId,
    createdAt,
  }))
}

/** Reads a message of the user as the answer to the stored plan. */
export function createWorkflowPlanContinuation({
  commitLedger,
  getDraft,
}: Pick<AssistantCanvasHost, 'getDraft'> & Pick<LedgerWrites, 'commitLedger'>): ConsumeWorkflowPlanContinuation {
  return ({ hostRoleId, reportObservation, userMessage }) => {
    // Read anew on each call, because the ledger may have been committed since the function was
    // created.
    const draft = getDraft()
    const stored = draft.assistantTaskLedger
    if (!stored?.workflowPlan) return { kind: 'none' }
    // A plan that was only offered is older than any other question: a short answer is meant for what was asked last.
    if (stored.workflowPlan.status !== 'running' && buildPendingConfirmationRef(draft)) return { kind: 'none' }
    const now = Date.now()
    // The roles are filled in on a copy. They reach the stored ledger only if one of the paths
    // below commits.
    const plan = withRole(stored.workflowPlan, hostRoleId)
    const ledger: AssistantTaskLedger = { ...stored, workflowPlan: plan }
    const report = (status: string, summary: string, title: string) =>
      reportObservation?.(buildObservation({ status, summary, title }))

    // The sources are checked before continueWorkflowPlan runs, so a plan with outdated sources is
    // not moved forward.
    if (planReplyIntent(userMessage, plan) === 'confirm') {
      const { sourceBindings: bindings, sourceNodeIds } = plan
      const { ok, summary } = checkPlanSourceBindings({ draft, bindings, sourceNodeIds })
      // Resolved only after a failed check, so below a proposal also means that the sources have
      // changed.
      const proposal = ok ? undefined : resolveActiveProposal(ledger, now, hostRoleId)
      if (!ok && !proposal) return { kind: 'none', body: summary }
      if (proposal) {
        const current = upsertExecutionReceipt(ledger, { now, proposal, status: 'blocked', summaries: [summary] })
        const blocked = applyWorkflowPlanOutcome({ current, outcome: 'blocked', summary, now })
        commitLedger(draft, blocked)
        report('blocked', summary, '来源已更新')
        const existingExecutionReceipt = findExecutionReceipt(blocked, proposal.executionKey)
        // The kind is "confirmed" even though the step is blocked. The caller has to look at the
        // receipt before carrying anything out.
        return withoutAbsent({ kind: 'confirmed', ...expectedActionOf(proposal), existingExecutionReceipt })
      }
    }

    const reply = continueWorkflowPlan({ ledger, userMessage, now })
    if (!reply.plan) return { kind: 'none' }
    // A message that is no answer keeps the ledger's status; a confirmation sets it to waiting,
    // and calling the plan off or putting it aside makes it idle.
    const status = { confirm: 'waiting', none: stored.status, cancel: 'idle', defer: 'idle' } as const
    const moved = storeWorkflowPlan({ current: ledger, plan: reply.plan, status: status[reply.kind], now })
    // The reply may bring a plan even when the message was no answer, so the ledger is stored
    // before the message is passed on.
    if (reply.kind === 'none') {
      commitLedger(draft, moved)
      return { kind: 'none' }
    }
    if (reply.kind !== 'confirm') {
      const route = reply.kind === 'cancel' ? 'cancel-workflow-plan' : 'defer-workflow-plan'
      // Neither a reply that is still on its way nor a later answer may carry out what has just been called off.
      const executionReceipts = filled(blockLateReceipts(moved.executionReceipts, route, now))
      // The pending entry goes as well; otherwise a later yes could still confirm actions that
      // belong to the plan just stopped.
      commitLedger(draft, withoutAbsent({ ...moved, executionReceipts, pending: undefined }))
      const { visibleBody: body } = reply
      if (reply.kind === 'cancel') report('cancelled', body, '已取消计划')
      else report('waiting', body, '计划已暂缓')
      return { kind: reply.kind === 'cancel' ? 'cancelled' : 'deferred', body }
    }

    // Uses the moved ledger, so the proposal reflects the plan after this answer. Without a
    // proposal nothing is committed, and the stored plan stays as it was.
    const proposal = resolveActiveProposal(moved, now, hostRoleId)
    // Two open questions at once: a short answer says yes to neither.
    if (!proposal) return { kind: 'none' }
    // An existing receipt is kept and not reset to authorized. Confirming the same step twice thus
    // returns its recorded outcome and does not open it again.
    const existingExecutionReceipt = findExecutionReceipt(moved, proposal.executionKey)
    commitLedger(
      draft,
      existingExecutionReceipt ? moved : upsertExecutionReceipt(moved, { now, proposal, status: 'authorized' }),
    )
    report('running', '用户已确认上一轮工作计划，准备推进当前步骤。', '计划已确认')
    // Takes the plan from the reply, not the one read at the start, so the attachments fit the
    // step that is about to run.
    const sourceNodeIds = collectPlanSourceNodeIds({ assistantTaskLedger: moved }, reply.plan)
    return withoutAbsent({
      kind: 'confirmed',
      ...expectedActionOf(proposal),
      existingExecutionReceipt,
      modelInstruction: reply.modelInstruction,
      userMessageForModel: reply.userMessage,
      sourceAttachments: filled(attachSources(draft, sourceNodeIds, now)),
      sourceNodeIds: filled(sourceNodeIds),
    })
  }
}
