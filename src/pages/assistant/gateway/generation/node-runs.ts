/*
 * Patches the run fields of a canvas node as an assistant's paid run moves on: reserve, accept,
 * pause and release. Every step cleans the reservation it is given and looks the node up afresh,
 * so all state lives in the node and none in this module. Reserve puts the owner fields on a free
 * node, and the other three work only on a node that still carries them. Repeating a reserve,
 * accept or pause that already took effect succeeds without another write, as long as its checks
 * still hold.
 */
import {
  cleanAssistantGenerationReservation,
  isReservedForAssistantRun,
  ownerFieldsOf,
} from '#shared/assistant/generation/reservation.ts'
import { currentInputSignature } from '#shared/assistant/generation/saved-expectation.ts'
import type { AssistantGenerationReservation } from '#shared/assistant/generation/types.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { isGenerationNode } from '#shared/canvas/nodes/node-types.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { CanvasDraft, GenerationDraftNode } from '#shared/canvas/types.ts'
import { ID_PATTERN, matches } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { knownGenerationFailureCopy } from '#shared/models/failure-copy.ts'
import type { RuntimeApplied } from '#pages/canvas/document/presentation-confirmation.ts'
import { isBusy, NO_IDENTITY, NO_PROGRESS, type RunPatch } from '#pages/canvas/features/generation/runs/run-patches.ts'

// How a node is held for a paid run of the assistant, and let go again. The main process drives every step.

export interface RunnerContext {
  readonly workflowScopeKey: string
  readonly bridge: CanvasSceneSession
  readonly onImageAttempt?: (nodeId: string, generationAttemptId: string) => void
  readonly onImageRuntimeApplied?: (applied: RuntimeApplied) => void
}

export type ReservationOutcome = 'reserved' | 'busy' | 'rejected'

/**
 * The only endings that let a node go. With any other value release answers false and the node
 * stays held.
 */
const RELEASING = ['cancelled-before-submit', 'failed-terminal', 'rejected-before-submit'] as const

/** A lost node or a second one of its id gives null. */
export function findRunNode(
  draft: CanvasDraft,
  { kind, nodeId }: AssistantGenerationReservation,
): GenerationDraftNode | null {
  // Two nodes with the id 'n1' leave one namesake, which gives null: the result could otherwise
  // land on the wrong one. The node's type must also fit the reserved kind.
  const [node, ...namesakes] = draft.nodes.filter(({ id }) => id === nodeId)
  return node && isGenerationNode(node) && node.type === NODE_TYPES[kind] && namesakes.length === 0 ? node : null
}

/**
 * A node counts as locked through its own flag or through any locked group that lists it.
 */
export const isLocked = (draft: CanvasDraft, { data, id }: GenerationDraftNode): boolean =>
  data.locked === true || draft.groups.some(({ locked, nodeIds }) => locked && nodeIds.includes(id))

function writePatch({ bridge }: RunnerContext, nodeId: string, patch: RunPatch): boolean {
  return bridge.patchNodeContent(nodeId, patch, { persistence: 'persistent-system' })
}

/** The node that the reservation holds, while the page shows its canvas. */
function findReserved({ bridge, workflowScopeKey }: RunnerContext, reservation: AssistantGenerationReservation) {
  const draft = bridge.readDraft()
  // A reservation for another canvas is not searched for, even if a node here has the same id.
  const node = reservation.workflowScopeKey === workflowScopeKey ? findRunNode(draft, reservation) : null
  return node && isReservedForAssistantRun(node, reservation) ? { draft, node } : null
}

export function reserveAssistantGenerationNode(context: RunnerContext, given: unknown): ReservationOutcome {
  const reservation = cleanAssistantGenerationReservation(given)
  const { inputSignature, nodeId, startedAt, workflowScopeKey } = reservation
  if (workflowScopeKey !== context.workflowScopeKey) return 'rejected'
  const draft = context.bridge.readDraft()
  const node = findRunNode(draft, reservation)
  // These checks come before the test for a repeat, so a node that was locked or changed after its
  // reservation is refused even to the run that holds it.
  if (!node || isLocked(draft, node) || currentInputSignature(node, draft) !== inputSignature) return 'rejected'
  // Must precede the busy test: this run's own reservation set the node to 'running', and a
  // repeated request should not be turned away because of it.
  if (isReservedForAssistantRun(node, reservation)) return 'reserved'
  if (isBusy(node.data)) return 'busy'
  // Both times come from the reservation and not from the clock, so the artifact run recorded at
  // install carries the same start.
  const committed = writePatch(context, nodeId, {
    ...ownerFieldsOf(reservation),
    runStatus: 'running',
    runStage: 'submitting',
    runStartedAt: startedAt,
    runRequestedAt: startedAt,
    runMessage: '助手正在提交生成任务…',
  })
  return committed ? 'reserved' : 'rejected'
}

export function acceptAssistantGenerationTask(
  context: RunnerContext,
  { reservation: given, taskId }: { readonly reservation: unknown; readonly taskId: unknown },
): boolean {
  const reservation = cleanAssistantGenerationReservation(given)
  const found = findReserved(context, reservation)
  if (!found || !matches(taskId, ID_PATTERN)) return false
  const { data } = found.node
  if (currentInputSignature(found.node, found.draft) !== reservation.inputSignature) return false
  // A reservation is tied to the first task id it receives; a different one is refused and the
  // stored id stays.
  if (data.runAsyncTaskId && data.runAsyncTaskId !== taskId) return false
  // Nothing is written if this task is already running. After a pause the id is the same but the
  // status is 'error', so the write below sets the node running again and clears the outcome code.
  if (data.runAsyncTaskId === taskId && data.runStatus === 'running') return true
  return writePatch(context, reservation.nodeId, {
    runAsyncTaskId: taskId,
    runStatus: 'running',
    runOutcomeCode: undefined,
    runStage: 'processing',
    runMessage: '正在获取生成结果…',
  })
}

/** The result cannot be confirmed yet. The node stays held, so that a later result or release finds it. */
export function pauseAssistantGeneration(context: RunnerContext, given: unknown): boolean {
  const reservation = cleanAssistantGenerationReservation(given)
  const found = findReserved(context, reservation)
  if (!found) return false
  // A node already in error keeps its message and outcome code.
  if (found.node.data.runStatus === 'error') return true
  // The task id and owner fields are left out of the patch and so stay on the node, which lets
  // accept resume the same task later.
  return writePatch(context, reservation.nodeId, {
    runStatus: 'error',
    runProgress: undefined,
    ...(reservation.kind === 'image' && { runOutcomeCode: 'recoverable-sync' }),
    runMessage: '生成结果待同步，已保留原任务。',
  })
}

export function releaseAssistantGeneration(
  context: RunnerContext,
  given: unknown,
  terminal: unknown,
  failureMessage?: string,
): boolean {
  // A message must be word for word one of the known failure texts, so no free text reaches the
  // node. Without a message both sides of the comparison below are undefined and it passes.
  const copy = failureMessage === undefined ? undefined : knownGenerationFailureCopy(failureMessage)
  if (!isOneOf(terminal, RELEASING) || copy?.message !== failureMessage) return false
  const reservation = cleanAssistantGenerationReservation(given)
  if (!findReserved(context, reservation)) return false
  // The node ends in error rather than idle, with the given message or a general one saying that
  // the generation was stopped.
  return writePatch(context, reservation.nodeId, {
    ...NO_IDENTITY,
    ...NO_PROGRESS,
    runStatus: 'error',
    // Whoever has it run once more is told that the first time may have been paid for.
    runOutcomeCode: copy?.code === 'GENERATION_OUTCOME_UNKNOWN' ? 'submission-uncertain' : undefined,
    runMessage: failureMessage ?? '本次生成已停止。',
  })
}
