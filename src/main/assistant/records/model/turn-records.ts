/*
 * Applies one recorded payload to a run's model turns: a request appends a turn, and a result
 * completes the turn with the same localTurnId. The reducer checks the envelope, readText insists
 * on canonical JSON, and cleanRequest or cleanResult rebuilds the record from checked parts. A
 * result is judged against the stored request, so the request has to be recorded first. Lists and
 * turns are replaced, not changed in place, and every refusal is thrown before the draft is
 * touched.
 */
import { modelCodec } from '#shared/assistant/model/model-codec.ts'
import { sourceLimits } from '#shared/assistant/model/wallet/task-v5-input.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { freeze } from '#shared/kit/plain-json.ts'
import { exactRecord, type Fail, hex64, literal, oneOf, safeInteger } from '#shared/kit/records.ts'
import { isHarnessRun } from '../harness/owned-run.ts'
import type { RunReducer } from '../runs/types.ts'
import { harnessIdentifier } from '../tools/clean.ts'
import { harnessClientTaskId, harnessClientTurnId } from './call-identity.ts'
import { cleanTerminalEvidence, isTerminalSnapshot } from './terminal-evidence.ts'
import {
  type HarnessModelTurnRequest,
  type HarnessModelTurnResult,
  MODEL_TURN_PROTOCOL,
  type ModelTurnRecord,
  type ModelTurnRecords,
} from './types.ts'

// What a turn sends is kept before it is sent, and its answer only once it is proved to be the answer to that.

const MAX_TEXT_BYTES = 20_971_520
/**
 * A ceiling above the capability's own limit: turnsPerTask of 16 allows 16 turns, while 40 would
 * still allow only 32.
 */
const MAX_TURNS = 32

export const NO_MODEL_TURNS: ModelTurnRecords = Object.freeze({ version: 0, turns: Object.freeze([]) })

function refuseRecord(reason: string): never {
  throw codedError(`HARNESS_MODEL_RECORD_${reason}`, 'Private model turn record is invalid')
}
const invalid: Fail = () => refuseRecord('INVALID')
/**
 * Any truthy value passes, so a condition may end in a timestamp string. The compiler learns
 * nothing from a call to this, which is why later lines still need casts.
 */
const demand = (holds: unknown, reason: string): void => (holds ? undefined : refuseRecord(reason))

function readText(text: unknown): unknown {
  if (typeof text !== 'string') return invalid()
  // The size is counted in UTF-8 bytes and checked before parsing, so an oversized text is never
  // parsed.
  demand(Buffer.byteLength(text) <= MAX_TEXT_BYTES, 'LIMIT')
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    return invalid()
  }
  // Only one spelling of a value is accepted. A text with a repeated key parses, but it comes back
  // with that key once and no longer matches.
  return canonicalJson(value) === text ? value : invalid()
}

export function cleanRequest(value: unknown): HarnessModelTurnRequest {
  const record = exactRecord(
    value,
    [
      'localTurnId',
      'runDigest',
      'goalRevision',
      'registryRevision',
      'taskBinding',
      'capability',
      'input',
      'requestDigest',
    ],
    invalid,
  )
  const badIdentity: Fail = () => refuseRecord('IDENTITY')
  const localTurnId = harnessIdentifier(record.localTurnId)
  const registryRevision = harnessIdentifier(record.registryRevision)
  const runDigest = hex64(record.runDigest, badIdentity)
  const goalRevision = safeInteger(record.goalRevision, { min: 1 }, badIdentity)

  // The codec is chosen by the record's own capability, and everything the service defines is then
  // cleaned by that codec: input, task acknowledgement and digest.
  const codec = modelCodec(record.capability)
  const { capability } = codec
  const input = codec.cleanTurnInput(record.input)
  const taskBinding = codec.cleanTaskAck(record.taskBinding)
  // Both client ids are derived again from the run digest and local turn id, so a request cannot
  // be moved to another run or turn by changing those fields alone.
  const isBound =
    taskBinding.clientTaskId === harnessClientTaskId(runDigest) &&
    taskBinding.taskId === input.taskId &&
    taskBinding.modelId === input.modelId &&
    taskBinding.state === 'open' &&
    input.clientTurnId === harnessClientTurnId(runDigest, localTurnId)
  demand(isBound, 'TASK_BINDING')

  const { limits } = capability
  const { messages, tools } = input.input
  // The digest is computed from the cleaned input and must equal the recorded one. A capability
  // without toolRequests permits no tools at all, whatever toolsPerTurn says.
  const isWithinBounds =
    record.requestDigest === codec.requestDigest(input) &&
    input.turnIndex <= Math.min(MAX_TURNS, limits.turnsPerTask) &&
    (capability.toolRequests || tools.length === 0) &&
    messages.length <= sourceLimits(capability).sourceMessages &&
    tools.length <= limits.toolsPerTurn &&
    Buffer.byteLength(canonicalJson(input)) <= limits.requestJsonBytes
  demand(isWithinBounds, 'INPUT')
  // The cast holds because the value has just been found equal to the codec's digest.
  const requestDigest = record.requestDigest as string
  return Object.freeze({
    localTurnId,
    runDigest,
    goalRevision,
    registryRevision,
    taskBinding,
    capability,
    input,
    requestDigest,
  })
}

/** Proves protocol, identity and digest. What the calls ask for is judged by whoever carries them out. */
export function cleanResult(value: unknown, request: HarnessModelTurnRequest): HarnessModelTurnResult {
  const { localTurnId, status: evidence, result } = exactRecord(value, ['localTurnId', 'status', 'result'], invalid)
  const { capability, input } = request
  const status = cleanTerminalEvidence(evidence, request)
  // A turn that failed or was cancelled has no answer to keep, so only a completed end without a
  // code passes. A status must also bear completedAt, a field that a snapshot does not have.
  const isSameTurn =
    localTurnId === request.localTurnId &&
    status.taskId === input.taskId &&
    status.clientTurnId === input.clientTurnId &&
    status.turnIndex === input.turnIndex &&
    status.state === 'completed' &&
    status.phase === 'terminal' &&
    status.code === null &&
    (isTerminalSnapshot(status) || status.completedAt)
  demand(isSameTurn, 'RESULT_IDENTITY')
  // The evidence supplies the turn id, sequence and digest that the result is held to, while the
  // limits and declared tools come from the stored request.
  const accepted = modelCodec(capability).acceptCompletedTurn(result, {
    taskId: input.taskId,
    turnId: status.turnId,
    terminalSequence: status.terminalSequence!,
    expectedDigest: status.completionDigest!,
    declarations: input.input.tools,
    reasoningMode: capability.reasoning,
    maxResultBytes: capability.limits.resultJsonBytes,
    maxToolCalls: capability.limits.toolCallsPerTurn,
    maxArgumentsBytes: capability.limits.toolArgumentsBytes,
    validateArguments: () => true,
  })
  // A snapshot has no retention time to compare. For a status both times are parsed, so 01:00:00Z
  // equals 01:00:00.000Z; a date that cannot be parsed gives NaN, which equals nothing, and is
  // refused.
  const isRetained =
    isTerminalSnapshot(status) ||
    (status.resultExpiresAt && Date.parse(status.resultExpiresAt) === Date.parse(accepted.result.expiresAt))
  demand(isRetained, 'RESULT_RETENTION')
  return Object.freeze({
    localTurnId: request.localTurnId,
    status,
    result: accepted.result,
    calls: freeze(accepted.toolCalls),
  })
}

function withRequest(turns: readonly ModelTurnRecord[], requestJson: string, runDigest: string): ModelTurnRecord[] {
  const request = cleanRequest(readText(requestJson))
  const isKnown = turns.some(({ request: { localTurnId } }) => localTurnId === request.localTurnId)
  // cleanRequest has shown only that the request agrees with itself; here it is tied to this run.
  // A known local turn id is refused even when the text is the same, so a kept request is never
  // overwritten.
  demand(!isKnown && request.runDigest === runDigest, 'IDENTITY')
  return [...turns, Object.freeze({ request, requestJson })]
}

function withResult(
  turns: readonly ModelTurnRecord[],
  resultJson: string,
  resultEventDigest: string,
): ModelTurnRecord[] {
  const value = readText(resultJson)
  // Only the local turn id is needed at this point, to find the request by which cleanResult then
  // judges the whole value.
  const { localTurnId } = exactRecord(value, ['localTurnId', 'status', 'result'], invalid)
  const index = turns.findIndex(({ request }) => request.localTurnId === localTurnId)
  const turn = turns[index]
  // With no match findIndex gives -1 and turn is undefined, so an unknown turn and an already
  // answered one are refused alike.
  if (!turn || turn.completed) return refuseRecord('RESULT_IDENTITY')
  const completed = cleanResult(value, turn.request)
  // with copies the list and replaces one entry, so the turn keeps its place and earlier holders
  // of the list see no change.
  return turns.with(index, Object.freeze({ ...turn, completed, resultJson, resultEventDigest }))
}

/** The reducer of `harness-model-turn-recorded`. */
export const applyModelTurnRecord: RunReducer = (draft, payload, cursor) => {
  const { protocol, phase, dataJson, now } = exactRecord(payload, ['protocol', 'phase', 'dataJson', 'now'], invalid)
  literal(protocol, MODEL_TURN_PROTOCOL, invalid)
  safeInteger(now, { min: 0 }, invalid)
  demand(isHarnessRun(draft), 'OWNER')
  const { version, turns } = draft.modelTurns ?? NO_MODEL_TURNS
  // The cast is for the compiler only; readText tests at run time that this is a string.
  const text = dataJson as string
  const next =
    oneOf(phase, ['request', 'result'], invalid) === 'request'
      ? withRequest(turns, text, draft.record.runDigest)
      : withResult(turns, text, cursor.lastDigest)
  // This is the only write to the draft. The first record of a run takes version 0 to 1, and each
  // accepted record adds one more.
  draft.modelTurns = Object.freeze({ version: version + 1, turns: Object.freeze(next) })
}
