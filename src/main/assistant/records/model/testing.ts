/*
 * Builds matching wire records for one model task, so that tests can feed the real checks with a
 * request and its answer. createWire settles protocol, run digest and admission once, and the
 * functions it returns close over them. A request has to be made first, because admissionOf,
 * turnAck and completed take it as their argument and copy its ids or digest. Request and
 * completion digests are computed by the codec, so they follow whatever content a test chooses.
 */
import { modelCodec } from '#shared/assistant/model/model-codec.ts'
import { CAPABILITIES, NOW, sampleInput, SOON } from '#shared/assistant/model/testing.ts'
import {
  type AdmissionFunding,
  type AssistantMessage,
  type CompletedTurn,
  type CreateTask,
  type ModelToolCall,
  type TaskAck,
  type TaskState,
  type TaskStatus,
  type TerminalEvent,
  type TurnAck,
  type TurnAdmission,
  type TurnInput,
  type TurnStatus,
  WALLET_FUNDING,
} from '#shared/assistant/model/wire-records.ts'
import { harnessClientTaskId, harnessClientTurnId } from './call-identity.ts'
import type { HarnessModelTurnRequest } from './types.ts'

// What the service says of one task, made for tests. Every record fits every other.

export const RUN_DIGEST = '1'.repeat(64)

type TestedProtocol = 'model-task-v2' | 'model-task-v4'

export interface WireOptions {
  readonly taskProtocol?: TestedProtocol
  readonly runDigest?: string
  readonly fundingObservation?: 'terminal-snapshot-v1' | 'status-get-v1'
}

export interface Answer {
  readonly text?: string
  readonly toolCalls?: readonly ModelToolCall[]
}

/** The three forms in which a turn's end is told. */
export interface Completed {
  readonly status: TurnStatus
  readonly event: TerminalEvent
  readonly result: CompletedTurn
}

const MAX_TURNS = 16
const TERMINAL_SEQUENCE = 4
const TERMS = { maxAttempts: 2, coverage: 'contract-ceiling-v1', billingBasis: 'logical-turn-v1' } as const
const SETTLEMENT = { state: 'settled', chargedPoints: '0.1' } as const

export function createWire(options: WireOptions = {}) {
  const { taskProtocol = 'model-task-v4', runDigest = RUN_DIGEST, fundingObservation } = options
  // The v4 protocol is funded by the wallet and v2 by a budget of the task's own. Each later
  // branch on isWallet keeps the records to one of these two shapes.
  const isWallet = taskProtocol === 'model-task-v4'
  const base = CAPABILITIES[taskProtocol]
  // The spread adds fundingObservation only when the option is given; otherwise the base
  // capability keeps its own value. The codec is made after this, from the changed capability.
  const admission = { ...base.admission!, ...(fundingObservation && { fundingObservation }) }
  const capability = { ...base, admission }
  const codec = modelCodec(capability)
  // clientTaskId follows the run digest while taskId is fixed. Two wires with different digests
  // therefore share task-1 but differ in clientTaskId.
  const identity = { taskId: 'task-1', clientTaskId: harnessClientTaskId(runDigest), modelId: 'model' }

  const create: CreateTask = {
    protocol: taskProtocol,
    appId: 'app',
    clientTaskId: identity.clientTaskId,
    modelId: identity.modelId,
    budget: isWallet
      ? { currency: 'points', funding: WALLET_FUNDING, maxTurns: MAX_TURNS }
      : { currency: 'points', maxChargePoints: '10', maxTurns: MAX_TURNS },
  }

  const ackOf = (state: TaskState): TaskAck => ({
    ok: true,
    protocol: taskProtocol,
    ...identity,
    state,
    closeReason: state === 'closed' ? 'completed' : state === 'stopping' ? 'cancelled' : null,
    expiresAt: SOON,
  })

  // The revision is also added to NOW as milliseconds, so a higher revision always bears a later
  // time: revision 2 is stamped 2 ms after NOW.
  const fundingOf = (fundingRevision: number, continuation: TaskStatus['continuation'] = 'allowed') => {
    const at = new Date(NOW + fundingRevision).toISOString()
    return { continuation: continuation!, fundingRevision, fundingUpdatedAt: at, observedAt: at }
  }

  // The point amounts do not follow createdTurns: after three turns the spent and reserved points
  // still read 0. Any state but open turns the continuation into task_closed.
  function taskStatus(fundingRevision = 1, createdTurns = 0, state: TaskState = 'open'): TaskStatus {
    const counts = { reservedPoints: '0', unresolvedPoints: '0', maxTurns: MAX_TURNS, createdTurns }
    return {
      ...ackOf(state),
      ...fundingOf(fundingRevision, state === 'open' ? 'allowed' : 'task_closed'),
      budget: isWallet
        ? { currency: 'points', funding: WALLET_FUNDING, spentPoints: '0', ...counts }
        : {
            currency: 'points',
            authorizedPoints: '10',
            spentPoints: '0',
            availablePoints: '10',
            releasedPoints: '0',
            ...counts,
          },
    }
  }

  // body is spread last, so a test can replace any input field, clientTurnId included. The digest
  // is taken from the finished input and stays right after such a change; for a wrong digest a
  // test has to alter the returned object.
  function request(localTurnId = 'turn-1', body: Partial<TurnInput> = {}): HarnessModelTurnRequest {
    const clientTurnId = harnessClientTurnId(runDigest, localTurnId)
    const input: TurnInput = { ...sampleInput(), clientTurnId, ...body }
    return {
      localTurnId,
      runDigest,
      goalRevision: 1,
      registryRevision: 'main-canvas-tools-v60',
      taskBinding: ackOf('open'),
      capability,
      input,
      requestDigest: codec.requestDigest(input),
    }
  }

  // charge sets the reserve, the quoted maximum and the admission id together. The default gives
  // adm-0.5, so admissions with different charges can be told apart by id.
  function admissionOf({ requestDigest }: HarnessModelTurnRequest, charge = '0.5', expiresAt = SOON): TurnAdmission {
    const funding: Partial<AdmissionFunding> = isWallet
      ? { funding: WALLET_FUNDING, walletAvailablePoints: '9', walletChargeExempt: false, walletUnlimited: false }
      : { taskAuthorizedPoints: '10', taskAvailablePoints: '10' }
    const ceiling = isWallet ? ({ funding: WALLET_FUNDING } as const) : { taskMaxChargePoints: '10' }
    // The capacity figures add up: 900 input and 100 reserve tokens fill the context of 1000, and
    // 10 text tokens with 0 media tokens make the total of 10.
    return {
      ok: true,
      protocol: admission.protocol,
      decision: 'admissible',
      capacity: {
        kind: 'exact',
        contextTokens: 1000,
        inputTargetTokens: 900,
        outputReserveTokens: 100,
        textTokens: 10,
        mediaTokens: 0,
        totalInputTokens: 10,
        assessment: 'within',
        guaranteedFit: true,
        contextComplete: true,
      },
      funding: { currency: 'points', billingBasis: 'logical-turn-v1', requiredTurnReservePoints: charge, ...funding },
      turnAdmission: {
        id: `adm-${charge}`,
        requestDigest,
        capabilityRevision: capability.revision,
        expiresAt,
        media: [],
        quote: { currency: 'points', maxTurnChargePoints: charge, ...ceiling, ...TERMS },
      },
    }
  }

  // The service's turn id is built from the turn index, so index 1 gives service-1. It is a
  // different id from both the local and the client turn id.
  const turnAck = ({ input }: HarnessModelTurnRequest, state: TurnAck['state'] = 'queued'): TurnAck => ({
    ok: true,
    protocol: 'model-turn-v2',
    taskId: identity.taskId,
    turnId: `service-${input.turnIndex}`,
    clientTurnId: input.clientTurnId,
    turnIndex: input.turnIndex,
    state,
  })

  // All three forms take their ids from one acknowledgement and their sequence and digest from one
  // object, so they agree without a test having to line them up.
  function completed(sent: HarnessModelTurnRequest, { text = 'Done', toolCalls = [] }: Answer = {}): Completed {
    const ack = turnAck(sent, 'completed')
    const { taskId, turnId, turnIndex } = ack
    // The finish reason follows the calls: an empty list gives stop, one call or more gives
    // tool_calls.
    const finishReason = toolCalls.length > 0 ? ('tool_calls' as const) : ('stop' as const)
    const message: AssistantMessage = { role: 'assistant', content: text, reasoning: null, toolCalls }
    const completion = { message, finishReason }
    const completionDigest = codec.completionDigest({ taskId, turnId, completion })
    const end = { terminalSequence: TERMINAL_SEQUENCE, completionDigest }
    // Turn 1 gets funding revision 2, one above the default of taskStatus, so a turn's end counts
    // as newer than the task status read before it.
    const funding = fundingOf(1 + turnIndex)
    const status: TurnStatus = {
      ...ack,
      ...funding,
      ...end,
      revision: 3,
      phase: 'terminal',
      cancelRequested: false,
      code: null,
      completedAt: SOON,
      usage: { inputTokens: 1, outputTokens: 1, authoritative: true },
      settlement: SETTLEMENT,
      resultExpiresAt: SOON,
      eventsExpiresAt: SOON,
      statusExpiresAt: SOON,
    }
    const observation = {
      protocol: 'model-turn-funding-observation-v1',
      taskId,
      turnId,
      ...end,
      ...funding,
      turnRevision: 3,
      taskExpiresAt: SOON,
      settlement: SETTLEMENT,
    } as const
    // The event carries the funding observation only when the capability names
    // terminal-snapshot-v1. With status-get-v1 the same turn ends in an event without it.
    const isObserved = admission.fundingObservation === 'terminal-snapshot-v1'
    const event: TerminalEvent = {
      version: 'model-turn-v2',
      turnId,
      sequence: TERMINAL_SEQUENCE,
      type: 'turn_terminal',
      payload: {
        state: 'completed',
        finishReason,
        completionDigest,
        code: null,
        ...(isObserved && { fundingObservation: observation }),
      },
    }
    // expiresAt equals the status's resultExpiresAt, which cleanResult demands when a status is
    // the proof.
    const result: CompletedTurn = {
      ok: true,
      protocol: 'model-turn-v2',
      taskId,
      turnId,
      state: 'completed',
      ...end,
      completion,
      expiresAt: SOON,
    }
    return { status, event, result }
  }

  return { capability, codec, create, ackOf, taskStatus, request, admissionOf, turnAck, completed }
}

export type Wire = ReturnType<typeof createWire>
