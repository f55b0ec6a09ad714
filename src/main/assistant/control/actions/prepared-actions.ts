/*
 * Turns a request into a prepared canvas change that the page may carry out, and records it in the
 * run's journal. A plain move is recognised from the user's text and gets a new run, while a
 * layout plan from a model joins the open run that produced it. Both paths build an intent with
 * fresh ids and end in `authorize`, where the assistant mode decides between refusing, waiting for
 * the user and executing. The message, run and plan are written before the authorization events,
 * since each later record refers to the earlier ones.
 */
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { isPlainObject } from '#shared/kit/records.ts'
import { runScope, type RunScope, threadScope } from '#shared/kit/runtime-scopes.ts'
import { goalSummaryOf } from '#shared/assistant/runtime/goal-summary.ts'
import {
  type AssistantRuntimeMode,
  decideAssistantRuntimeRiskV1,
  normalizeAssistantRuntimeModeV1,
} from '#shared/assistant/runtime/risk-policy.ts'
import { isCount, plainArray } from '#shared/assistant/undo/contract-rules.ts'
import { cleanAssistantSelectedLayoutPlanV1, selectedLayoutPlanDigest } from '#shared/assistant/undo/selected-layout.ts'
import type { DeterministicMoveIntent, SelectedLayoutIntent } from '#shared/assistant/undo/types.ts'
import type { NumericEvidence } from '../../records/runs/types.ts'
import { cleanAssistantTaskStartLifecycleV1, findCommittedUserMessageV1 } from '../../tasks/start/task-run-lifecycle.ts'
import type { ProductCoordinator, TaskStart, TaskStartAnswer } from '../../tasks/start/task-starter.ts'
import { type ActionContext, actionId, actionText, failAction } from './action-context.ts'
import { isExactMove, type MoveTarget } from './exact-move.ts'

/**
 * Used both as the schema of the intent and as the first argument of its digest, so a change here
 * alters the evidence digest of moves too.
 */
const MOVE_SCHEMA = 'assistant-deterministic-move-intent-v1'
const MOVE_PLAN = '向右移动当前选中的节点 40 像素，其他画布内容保持不变。'
/**
 * Bounds the search for a model's evidence. A matching event outside the events returned under
 * this limit is not found, and the layout is then refused.
 */
const EVIDENCE_EVENTS = 200
const MAX_BODY = 100_000
/**
 * Each of these must be present; `assistantModeId` is the one further field that `readLayout` lets
 * pass.
 */
const LAYOUT_KEYS = ['scope', 'plan', 'modelCallRef', 'selectedNodeIds', 'sceneRevision'] as const

const layoutPlanText = (moves: number) =>
  `按模型计划调整 ${moves} 个已选节点的位置；节点内容、尺寸、连线和其他节点保持不变。`

export type PreparedIntent = DeterministicMoveIntent | SelectedLayoutIntent

/**
 * Only the `execute` form carries an authorization id. A caller that gets the waiting form must
 * first obtain the decision, using the confirmation id inside the intent.
 */
export type Authorization<Intent> =
  | { readonly status: 'execute'; readonly actionIntent: Intent; readonly authorizationId: string }
  | { readonly status: 'waiting-confirmation'; readonly actionIntent: Intent }

export interface LayoutPreparation {
  readonly scope: RunScope
  readonly plan: unknown
  readonly modelCallRef: string
  readonly selectedNodeIds: readonly string[]
  readonly sceneRevision: number
  readonly assistantModeId?: AssistantRuntimeMode
}

/**
 * The return type `never` lets callers write `return refuseLayout(...)` in functions of any result
 * type and have the compiler narrow the values after it.
 */
const refuseLayout = (text: string): never => failAction('LAYOUT_INVALID', text)
const refuseThread = (text: string): never => failAction('THREAD_UNAVAILABLE', text)

export function createPreparedActions(context: ActionContext) {
  const { runtimeStore, runStore, threadStore, now, newId, appendEvent, addItem } = context

  async function authorize<Intent extends PreparedIntent>(
    scope: RunScope,
    actionIntent: Intent,
    mode: unknown,
    evidence: { readonly evidenceDigest: string; readonly numericEvidence: NumericEvidence },
  ): Promise<Authorization<Intent>> {
    // The mode is the only input that varies here; both kinds of intent are judged as reversible
    // canvas changes.
    const { decision } = decideAssistantRuntimeRiskV1(mode, 'reversible-canvas')
    if (decision === 'blocked') return failAction('RISK_BLOCKED', 'prepared Canvas action is blocked by risk policy')
    // The whole intent goes into the event, so the journal keeps the exact ids and targets against
    // which a result can later be compared.
    const facts = { ...evidence, actionIntent }
    if (decision === 'confirmation-required') {
      const reasonCode = 'reversible-canvas-confirmation-required'
      await appendEvent(scope, 'confirmation-required', { reasonCode, ...facts })
      return deepFreeze({ status: 'waiting-confirmation', actionIntent })
    }
    // The authorization is recorded before the start of execution, and only the first of the two
    // events holds the intent and its evidence.
    await appendEvent(scope, 'authorization-recorded', { reasonCode: 'reversible-canvas-auto-authorized', ...facts })
    await appendEvent(scope, 'execution-started', { reasonCode: 'canvas-owner-auto-dispatch' })
    // The confirmation id doubles as the authorization id, so no further id has to be stored or
    // matched.
    return deepFreeze({ status: 'execute', actionIntent, authorizationId: actionIntent.confirmationId })
  }

  async function startMove(task: TaskStart, body: string, target: MoveTarget): Promise<TaskStartAnswer> {
    const scope = threadScope(task.scope)
    const { attachmentRefs, assistantModeId, lifecycle } = task
    const thread = await threadStore.getThread({ scope })
    // A thread works on one run at a time; this check comes before the first write, so a refusal
    // here leaves no message or run behind.
    if (thread?.state !== 'active' || thread.activeRunId) return refuseThread('thread is not idle')
    const messageId = task.sourceMessageId ? actionId(task.sourceMessageId, 'source message id') : newId('user-message')
    const createdAt = now()
    // The message of a queued task is already in the thread. It is looked up by its id, text and
    // attachments instead of being appended, which would make it appear twice.
    if (lifecycle?.mode === 'queued') {
      const message = { sourceMessageId: messageId, body: task.body, attachmentRefs }
      await findCommittedUserMessageV1(threadStore, scope, message, refuseThread)
    } else {
      const said = { role: 'user', body, source: 'user-input', attachmentRefs, createdAt } as const
      const message = { schema: 'assistant-thread-message-v1', scope, messageId, ...said } as const
      // The cursor comes from the thread read above, so the append states which version of the
      // thread it builds on.
      await threadStore.appendMessage({ expected: thread.cursor, message })
    }
    // A run id fixed by the lifecycle is kept, so whoever queued the task can go on using it.
    const run = { ...scope, runId: lifecycle?.runId ?? newId('run') }
    const goal = { revision: 1, summary: goalSummaryOf(body), sourceMessageId: messageId }
    // The run must exist and be bound before the events and the plan item below can be added to
    // it.
    await runtimeStore.createAndBindRun({
      run: { scope: run, kind: 'deterministic-action', goal, createdAt },
      now: createdAt,
    })
    await appendEvent(run, 'route-frozen', { reasonCode: 'exact-deterministic-move' })
    await addItem(run, 'plan', 'harness-plan', MOVE_PLAN)
    const { nodeId: targetNodeId, sceneRevision } = target
    // Four separate ids are fixed before anything happens: for the confirmation, the action, its
    // execution and a later undo. A result must bring back the matching ones to be accepted.
    const intent = {
      schema: MOVE_SCHEMA,
      confirmationId: newId('confirmation'),
      actionId: newId('action'),
      executionKey: newId('execution'),
      undoTransactionId: newId('undo-transaction'),
      targetNodeId,
      sceneRevision,
      deltaX: 40,
      deltaY: 0,
    } as const
    // The digest covers the complete intent, including its new ids, so two equal requests still
    // give different evidence.
    const { status } = await authorize(run, intent, assistantModeId, {
      evidenceDigest: digest(MOVE_SCHEMA, intent),
      numericEvidence: { sceneRevision, deltaX: 40, deltaY: 0 },
    })
    return Object.freeze({ handled: true, runId: run.runId, status })
  }

  const tryStartDeterministicMove: ProductCoordinator['tryStartDeterministicMove'] = async (task) => {
    const body = actionText(task.body, 'submission body', MAX_BODY)
    const attachmentRefs = Array.isArray(task.attachmentRefs) ? task.attachmentRefs : []
    const target = isExactMove(body, attachmentRefs, task.safeCanvasSummary)
    // Nothing has been written at this point, so the caller can hand an unrecognised request on as
    // if it had not been tried here.
    if (!target) return Object.freeze({ handled: false })
    const lifecycle = cleanAssistantTaskStartLifecycleV1(task.lifecycle, (text) => failAction('INVALID', text))
    // A task that continues an earlier one is left to the caller even when its text asks for the
    // exact move, because this path would open a new run.
    if (lifecycle.mode === 'continue') return Object.freeze({ handled: false })
    return startMove({ ...task, attachmentRefs, lifecycle }, body, target)
  }

  function readLayout(input: unknown) {
    const fields = isPlainObject(input) ? input : {}
    const keys = Object.keys(fields)
    // Checked in both directions: no required field may be missing, and no unknown field may be
    // present. The typed signature alone cannot ensure this for data that arrives at run time.
    const isExact =
      LAYOUT_KEYS.every((key) => keys.includes(key)) &&
      keys.every((key) => key === 'assistantModeId' || LAYOUT_KEYS.some((known) => known === key))
    if (!isExact) refuseLayout('selected layout preparation contains unknown or missing fields')
    const scope = runScope(fields.scope)
    const plan = cleanAssistantSelectedLayoutPlanV1(fields.plan, refuseLayout)
    const modelCallRef = actionId(fields.modelCallRef, 'layout model call reference')
    const mode = normalizeAssistantRuntimeModeV1(fields.assistantModeId)
    const refuseTargets = () => refuseLayout('selected layout target set is invalid')
    const selectedNodeIds = plainArray(fields.selectedNodeIds, refuseTargets, '', 2, 6).map((id) =>
      typeof id === 'string' && id.trim() !== '' ? id : refuseTargets(),
    )
    const targets = new Set(selectedNodeIds)
    const { sceneRevision } = fields
    // The ids must be distinct and as many as the moves. `['n1', 'n1']` gives a set of one against
    // a list of two and is refused, as are three selected nodes with only two moves.
    const isWhole = targets.size === selectedNodeIds.length && targets.size === plan.moves.length
    if (!isCount(sceneRevision) || !isWhole || !plan.moves.every(({ node }) => targets.has(node))) {
      return refuseTargets()
    }
    return { scope, plan, modelCallRef, mode, selectedNodeIds, sceneRevision }
  }

  /** A model's plan counts only when the run's journal vouches for exactly this plan. */
  async function prepareSelectedLayout(input: LayoutPreparation): Promise<Authorization<SelectedLayoutIntent>> {
    const { scope, plan, modelCallRef, mode, selectedNodeIds, sceneRevision } = readLayout(input)
    const run = await runStore.getRun({ scope })
    // The run must be an unfinished model task, still at the goal revision the plan was made for.
    // A plan for revision 1 is refused once the goal has reached revision 2.
    const isOpen = run?.kind === 'model-task' && !run.terminal && run.goal.revision === plan.goalRevision
    if (!isOpen) return refuseLayout('selected layout run is unavailable')
    // Computed from the plan as read here, not taken from the caller, so a plan altered after the
    // model's answer no longer matches the journal.
    const planDigest = selectedLayoutPlanDigest(plan)
    const { items: events } = await runStore.readEvents({ scope, limit: EVIDENCE_EVENTS })
    // One event has to meet all four conditions. A completed call with the right reference but
    // another purpose or digest proves nothing about this plan.
    const isProven = events.some(
      (event) =>
        event.kind === 'model-request-completed' &&
        event.modelCallRef === modelCallRef &&
        event.modelPurpose === 'task' &&
        event.evidenceDigest === planDigest,
    )
    if (!isProven) return refuseLayout('selected layout plan has no matching model evidence')
    const { moves, contextDigest, goalRevision, planRevision } = plan
    // Added only after the proof, so a refused plan leaves no item in the run.
    await addItem(scope, 'plan', 'harness-plan', layoutPlanText(moves.length))
    // Keeps the plan's revisions and digest next to the ids, which ties the change to the plan and
    // the scene it was made for. Unlike the move, a layout also gets its canvas transaction id in
    // advance.
    const intent = deepFreeze<SelectedLayoutIntent>({
      schema: 'assistant-selected-layout-intent-v1',
      confirmationId: newId('confirmation'),
      actionId: newId('action'),
      executionKey: newId('execution'),
      canvasTransactionId: newId('canvas-transaction'),
      undoTransactionId: newId('undo-transaction'),
      contextDigest,
      goalRevision,
      planRevision,
      sceneRevision,
      modelCallRef,
      planDigest,
      selectedNodeIds,
      moves,
    })
    const numericEvidence = { sceneRevision, actionCount: moves.length }
    return authorize(scope, intent, mode, { evidenceDigest: planDigest, numericEvidence })
  }

  return { tryStartDeterministicMove, prepareSelectedLayout }
}
