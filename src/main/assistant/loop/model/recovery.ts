/*
 * Decides from the recorded session how far an interrupted turn had come, and takes the one path
 * that fits. The order matters: a turn that could not be prepared is reported first, a preparation
 * cut short is finished next, and then come stop readback, observation and recorded refusals. Only
 * what is left goes on to obtain the task in recovery mode and resume. There, a dispatched turn is
 * followed, and one that was not dispatched advances only with an admission or proof that its
 * request never left.
 */
import type { HarnessModelResponse, ModelRecovery, NotStartedReason, StopReadback } from '../../records/model/port.ts'
import { hasUndispatchedModelRequest } from '../../records/model/call-identity.ts'
import type { HarnessModelSession } from '../../records/model/types.ts'
import { refusalResponse } from '../../records/policy/billing-refusal.ts'
import { enabled } from '../../records/policy/turn-approval.ts'
import { harnessUsesModelWaitRecovery } from '../../records/registry/revisions.ts'
import { finishSavedContext } from './context-owner.ts'
import type { FollowTurn } from './follow.ts'
import type { PortContext } from './port-context.ts'
import type { PortTask } from './port-task.ts'
import { failPort } from './port-state.ts'
import type { ModelPortReadback } from './readback.ts'
import { type AdvanceTurn, refusedTurn } from './turn-dispatch.ts'

// Goes on with a turn after an interruption. What may have been sent is only read back.

export type RecoverTurn = (input: ModelRecovery) => Promise<HarnessModelResponse | StopReadback>

export interface RecoveryNeeds {
  readonly context: PortContext
  readonly task: PortTask
  readonly readback: ModelPortReadback
  readonly advance: AdvanceTurn
  readonly follow: FollowTurn
}

export function createRecoverTurn({ context, task, readback, advance, follow }: RecoveryNeeds): RecoverTurn {
  const { options, state, codec, notify } = context
  const { revision } = options.registry
  const taskId = state.scope.runId

  /** Proves what became of the last turn of a stopped run. */
  async function readStopped(turnId: string, session: HarnessModelSession, signal: AbortSignal): Promise<StopReadback> {
    const cancelled = Object.freeze({ status: 'cancelled', taskId, turnId } as const)
    // The refusal says that a request already exists, so neither cancelled nor completed can be
    // claimed for it.
    if (session.turns[turnId]?.billingPolicyRejection?.error.requestState === 'existing') {
      return Object.freeze({ status: 'unknown', taskId, turnId })
    }
    // Strictly null: without a fence or its ack the value is undefined, which proves nothing about
    // the task.
    const neverExisted = session.fence?.ack?.taskId === null
    if (!session.dispatched || neverExisted) {
      // With no task to ask about, the run's own stop intent is the only evidence for a cancelled
      // turn.
      return (await state.run())?.stopIntent ? cancelled : failPort('STOP_MISSING')
    }
    // The snapshot below needs the task id from the ack, so a dispatched task without one is
    // looked up first.
    task.verify(session.ack ? session : await task.obtain(signal, { isRecovery: true }))
    const { taskStatus, turns } = await readback.taskStatusSnapshot(signal)
    // Only a closed task settles what became of its turns; before that the readback fails instead
    // of naming an ending.
    if (taskStatus?.state !== 'closed') return failPort('STOP_UNCONFIRMED')

    const turn = turns[turnId]
    if (!turn?.dispatched || turn.rejection?.startRejected) return cancelled
    const saved = await state.turn(turnId)
    // The turns before this one account for all that were created. With turnIndex 3 and
    // createdTurns 2, the third turn never came into being, so a lost start can count as
    // cancelled.
    const wasNeverCreated = saved && taskStatus.budget.createdTurns === saved.request.input.turnIndex - 1
    if (!turn.ack && codec.isV2 && wasNeverCreated) return cancelled
    // A terminal status that the session already holds spares another request.
    const ended = turn.status?.phase === 'terminal' ? turn.status : await readback.status(turnId, signal)
    if (ended.phase !== 'terminal') return failPort('STOP_UNCONFIRMED')
    return Object.freeze({ status: ended.state as StopReadback['status'], taskId, turnId })
  }

  /** Whether the conversation could not be brought into a turn; null for every turn that went on. */
  async function preparationEnding(
    turnId: string,
    { turns, funding, contextPreparations }: HarnessModelSession,
  ): Promise<HarnessModelResponse | null> {
    const notStartedFor = (reason: NotStartedReason) => Object.freeze({ status: 'not-started', taskId, turnId, reason })
    // Held back for funding only if the turn has neither a session entry nor a saved request; with
    // either of them it goes on to the later checks.
    if (codec.isTaskV5 && funding?.continuation === 'review_required' && !turns[turnId]) {
      if (!(await state.turn(turnId))) return notStartedFor('funding-review-required')
    }
    return contextPreparations?.[turnId]?.reason === 'protected-limit' ? notStartedFor('context-limit') : null
  }

  async function resume(turnId: string, signal: AbortSignal): Promise<HarnessModelResponse> {
    const session = await state.session()
    const turn = session.turns[turnId]
    // The service may already be at work on a dispatched turn, so it is followed and not advanced.
    if (turn?.dispatched) return follow(turnId, signal, { isRecovery: true })
    const saved = (await state.turn(turnId)) ?? failPort('NO_DISPATCH')
    if (turn?.admission && !enabled(session)) return failPort('NO_DISPATCH')
    if (turn?.approval?.decision?.decision === 'reject') return Object.freeze({ status: 'cancelled', taskId, turnId })
    const run = await state.run()
    const isProven = run && hasUndispatchedModelRequest(run, session, saved.request, turnId)
    // An admission is enough to advance. Without one, the run, the session and the saved request
    // together must show that the request was never dispatched; a missing run proves nothing and
    // fails.
    return turn?.admission || isProven ? advance({ turnId, signal }, saved) : failPort('NO_DISPATCH')
  }

  return async function recover({ turnId, signal, purpose }) {
    const session = await state.session()
    const isStopped = purpose === 'stop-readback'
    // A stop readback skips this question, as it has to tell how the turn ended and not why it
    // could not start.
    const unstarted = isStopped ? null : await preparationEnding(turnId, session)
    if (unstarted) {
      task.verify(session)
      return unstarted
    }
    const isPreparing = session.contextPreparations?.[turnId]?.phase === 'preparing'
    const saved = isPreparing ? await state.turn(turnId) : null
    if (saved) await finishSavedContext(state, saved.request, notify)
    if (isStopped) return readStopped(turnId, session, signal)

    if (purpose === 'observe-readback') {
      if (!harnessUsesModelWaitRecovery(revision)) failPort('RECOVERY_POLICY')
      task.verify(session)
      await state.active(signal)
      // Observation needs a turn that was dispatched, since it only reads and could not start one.
      if (!session.turns[turnId]?.dispatched) failPort('NO_DISPATCH')
      return follow(turnId, signal, { isReadOnly: true, isRecovery: true })
    }
    const { billingPolicyRejection } = session
    // A refusal recorded for the whole session goes before one recorded for this turn.
    const refusal = billingPolicyRejection
      ? refusalResponse(billingPolicyRejection, taskId, turnId)
      : refusedTurn(session.turns[turnId], taskId, turnId)
    if (refusal) {
      task.verify(session)
      return refusal
    }
    // In recovery mode this creates no task: one that was authorized but never dispatched fails
    // here, before resume can send a turn.
    task.verify(await task.obtain(signal, { isRecovery: true }))
    return resume(turnId, signal)
  }
}
