/*
 * Asks the service about a task, a turn or a result and records what it learns in the session,
 * whose recorded form is what callers get back. A turn's status goes through bindOriginal first,
 * because the service knows the turn by an id that only its ack supplies. The terminal evidence
 * from status is then what result needs to fetch and check the answer. Once a completed result is
 * saved, it is served from the record without another request.
 */
import type { ModelCodec } from '#shared/assistant/model/codec-types.ts'
import { hasRefusedCalls } from '#shared/assistant/model/completion.ts'
import type { AcceptedTurn, CompletedTurn, TaskStatus, TurnAck } from '#shared/assistant/model/wire-records.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { projectHarnessModelCalls } from '../../records/model/call-identity.ts'
import type { HarnessModelResponse } from '../../records/model/port.ts'
import type {
  HarnessModelSession,
  HarnessModelTurnRequest,
  ModelTurnRecord,
  SessionTurn,
  TerminalEvidence,
} from '../../records/model/types.ts'
import type { ToolSourceRegistry } from '../kernel/tool-source.ts'
import type { ModelService } from './model-service.ts'
import { failPort, type ModelPortState } from './port-state.ts'

// Learns what became of a task and its turns, by the identities under which they were asked for. Nothing here creates,
// starts or admits anything.

export interface ReadbackNeeds {
  readonly state: ModelPortState
  readonly service: ModelService
  readonly codec: ModelCodec
  readonly registry: ToolSourceRegistry
}

/**
 * A dispatched turn whose ack is known, with the saved request it was started from and the session
 * that holds both dispatch and ack.
 */
export interface BoundTurn {
  readonly record: ModelTurnRecord
  readonly turn: SessionTurn & { readonly ack: TurnAck }
  readonly session: HarnessModelSession
}

export interface ModelPortReadback {
  readonly taskStatusSnapshot: (signal?: AbortSignal) => Promise<HarnessModelSession>
  readonly taskStatus: (signal?: AbortSignal) => Promise<TaskStatus>
  /** Finds the service's turn behind a start whose answer was lost. */
  readonly bindOriginal: (localTurnId: string, signal?: AbortSignal) => Promise<BoundTurn>
  readonly status: (localTurnId: string, signal?: AbortSignal) => Promise<TerminalEvidence>
  /** Null while the answer is not ready. */
  readonly result: (
    localTurnId: string,
    status: TerminalEvidence,
    signal?: AbortSignal,
  ) => Promise<HarnessModelResponse | null>
  readonly accepted: (record: ModelTurnRecord) => HarnessModelResponse
}

export function createModelPortReadback({ state, service, codec, registry }: ReadbackNeeds): ModelPortReadback {
  async function taskStatusSnapshot(signal?: AbortSignal): Promise<HarnessModelSession> {
    const { ack } = await state.session()
    // The service is asked by the task id from the ack, so a task without one fails with
    // TASK_UNKNOWN before any request is made.
    const found = await service.taskStatus((ack ?? failPort('TASK_UNKNOWN')).taskId, signal)
    return (await state.write({ type: 'task-status', status: found as unknown as TaskStatus })).session
  }

  async function bindOriginal(localTurnId: string, signal?: AbortSignal): Promise<BoundTurn> {
    const record = (await state.turn(localTurnId)) ?? failPort('NO_DISPATCH')
    const session = await state.session()
    const turn = session.turns[localTurnId]
    // A saved request alone is not enough: without the dispatch mark no start was claimed, and
    // there is no answer to look for.
    if (!turn?.dispatched) return failPort('NO_DISPATCH')
    if (turn.ack) return { record, turn: { ...turn, ack: turn.ack }, session }
    const { input } = record.request
    const ack = codec.cleanTurnAck(await service.turnByClientId(input.taskId, input.clientTurnId, signal))
    // Compared with the saved request before the write, since the ack binds a service turn id to
    // this local turn and later status requests rely on it.
    codec.assertSameTurnIdentity(ack, input)
    const bound = await state.write({ type: 'turn-ack', localTurnId, ack })
    return { record, turn: { ...bound.session.turns[localTurnId]!, ack }, session: bound.session }
  }

  async function status(localTurnId: string, signal?: AbortSignal): Promise<TerminalEvidence> {
    const { turn } = await bindOriginal(localTurnId, signal)
    const found = codec.cleanTurnStatus(await service.turnStatus(turn.ack.turnId, signal))
    const { session } = await state.write({ type: 'turn-status', localTurnId, status: found })
    // Taken from the session after the write and not from the answer, because an older answer does
    // not replace what was recorded before.
    return session.turns[localTurnId]!.status!
  }

  /** Checks a result against the tools that the run has now. */
  function accept(
    result: unknown,
    { turnId, terminalSequence, completionDigest }: TerminalEvidence,
    { input, capability }: HarnessModelTurnRequest,
  ): AcceptedTurn {
    const { limits, reasoning } = capability
    // The limits come from the capability saved with the request, so they are those under which
    // the turn was asked for. The declarations and the argument check are the registry's present
    // ones.
    return codec.acceptCompletedTurn(result, {
      taskId: input.taskId,
      turnId,
      terminalSequence: terminalSequence!,
      expectedDigest: completionDigest!,
      declarations: registry.declarations,
      reasoningMode: reasoning,
      maxResultBytes: limits.resultJsonBytes,
      maxToolCalls: limits.toolCallsPerTurn,
      maxArgumentsBytes: limits.toolArgumentsBytes,
      validateArguments: registry.validate,
    })
  }

  // Builds the response from a saved result and runs the full acceptance on it again at each call.
  // A record without a completed result fails with RESULT_MISSING.
  function accepted({ request, completed }: ModelTurnRecord): HarnessModelResponse {
    if (!completed) return failPort('RESULT_MISSING')
    // The tools sent with the request are compared as well as the revision; a difference in either
    // one refuses the result, since its calls would meet other tools than the model was shown.
    const hasSameTools = canonicalJson(request.input.input.tools) === canonicalJson(registry.declarations)
    if (request.registryRevision !== registry.revision || !hasSameTools) failPort('REGISTRY')
    const { result, toolCalls } = accept(completed.result, completed.status, request)
    return Object.freeze({
      status: 'completed',
      text: result.completion.message.content,
      toolCalls: projectHarnessModelCalls(request.localTurnId, toolCalls),
    })
  }

  async function result(
    localTurnId: string,
    ended: TerminalEvidence,
    signal?: AbortSignal,
  ): Promise<HarnessModelResponse | null> {
    const record = (await state.turn(localTurnId)) ?? failPort('REQUEST_MISSING')
    if (record.completed) return accepted(record)
    // These are the run's id and the local turn id, which responses carry. The ids in the evidence
    // are the service's own and serve for the request and the comparison below.
    const turn = { taskId: state.scope.runId, turnId: localTurnId }
    // For these endings no result is requested; the state itself is the response.
    if (isOneOf(ended.state, ['failed', 'incomplete', 'cancelled'])) {
      return Object.freeze({ status: ended.state, ...turn })
    }

    const answer = await service.turnResult(ended.turnId, signal)
    // A 202 gives null, so the caller can ask again later. It must name the same task and turn as
    // the evidence: a pending answer for another turn fails instead of keeping the caller waiting.
    if (answer.status === 202) {
      const pending = codec.cleanResultPending(answer.body)
      return pending.taskId === ended.taskId && pending.turnId === ended.turnId ? null : failPort('RESULT_IDENTITY')
    }
    if (answer.status !== 200) throw codedError(codec.cleanErrorEnvelope(answer.body, answer.status).code)
    try {
      // Accepted once before saving, so that a result which does not pass is not stored as the
      // completed one. The return value is not needed, because accepted derives it again from the
      // saved record.
      accept(answer.body, ended, record.request)
    } catch (failure) {
      // The answer is this turn's own. A model that calls tools wrongly has failed its task; nothing is uncertain.
      if (hasRefusedCalls(failure)) return Object.freeze({ status: 'incomplete', ...turn })
      throw failure
    }
    return accepted(await state.saveResult(localTurnId, ended, answer.body as unknown as CompletedTurn))
  }

  return Object.freeze<ModelPortReadback>({
    taskStatusSnapshot,
    taskStatus: async (signal) => (await taskStatusSnapshot(signal)).taskStatus!,
    bindOriginal,
    status,
    result,
    accepted,
  })
}
