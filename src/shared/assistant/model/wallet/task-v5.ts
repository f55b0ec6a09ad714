/*
 * Layers context-projection checks over the v4 wallet checks and the v2 turn checks to make one
 * codec. Acknowledgements and statuses are split by `olderForm`: the older form goes to the older
 * check, while the full record, with its `contextProjection`, is what the caller gets back. The
 * codec closes over the context terms of its cleaned capability and holds task creations and turn
 * inputs to that app and model. Context error codes are tried here first, and other errors go on
 * to the base codec.
 */
import { asRecord } from '#shared/kit/values.ts'
import { freeze } from '#shared/kit/plain-json.ts'
import type { ModelCodec } from '../codec-types.ts'
import { INPUT, POLICY, projectionDigest, projectionShape, PROTOCOL } from '../context/contract.ts'
import { projectContextInput } from '../context/project.ts'
import { MAX_TASK_TURNS } from '../v1/turn-input.ts'
import * as completionV2 from '../v2/completion.ts'
import * as fundingV2 from '../v2/funding.ts'
import { cleanTurnInput as cleanSourceTurnInput } from '../v2/input.ts'
import { olderForm, v2Shape } from '../v2/shape.ts'
import * as transportV2 from '../v2/transport.ts'
import type {
  ErrorEnvelope,
  FundingState,
  TaskAck,
  TaskContextMetadata,
  TaskStatus,
  TurnAck,
  TurnContextMetadata,
  TurnInput,
  TurnStatus,
} from '../wire-records.ts'
import { taskV4 } from './task-v4.ts'
import * as input from './task-v5-input.ts'

const { assert, is } = projectionShape
const { hex, id, integer, positive, record } = v2Shape

/**
 * Pairs the protocol name on the wire with the one that the v4 checks are given.
 */
const TASK = { names: { protocol: [input.TASK, taskV4.TASK] } } as const
const WITH_CONTEXT = { ...TASK, added: ['contextProjection'] } as const

// Records of the task and its turns repeat which plan they belong to.

const taskMetadata = record<TaskContextMetadata>({ policy: is(POLICY), fundingRevision: positive })

const turnMetadata = record<TurnContextMetadata>({
  protocol: is(PROTOCOL),
  id,
  revision: integer(1, MAX_TASK_TURNS),
  sourceDigest: hex,
  projectionDigest: hex,
})

export function cleanTaskAck(value: unknown): TaskAck {
  const { record: ack, older } = olderForm(value, WITH_CONTEXT, projectionShape)
  taskMetadata(ack.contextProjection)
  taskV4.cleanTaskAck(older)
  return ack as unknown as TaskAck
}

const withoutMetadata = (status: TaskStatus): Record<string, unknown> =>
  olderForm(status, WITH_CONTEXT, projectionShape).older

export function cleanTaskStatus(value: unknown, grant: unknown): TaskStatus & FundingState {
  const { record: frozen, older } = olderForm(value, WITH_CONTEXT, projectionShape)
  const metadata = taskMetadata(frozen.contextProjection)
  const status = taskV4.cleanTaskStatus(older, grant)
  // The revision arrives twice, in the metadata and in the funding state. Metadata 4 beside
  // `fundingRevision` 5 is refused, so readers may use either.
  assert(metadata.fundingRevision === status.fundingRevision)
  return frozen as unknown as TaskStatus & FundingState
}

/**
 * `check` brings the v2 rules for an acknowledgement or a status. Its return value is dropped, so
 * it can refuse only by throwing.
 */
function turnRecord<Record extends TurnAck>(value: unknown, check: (older: unknown) => unknown): Record {
  const { record: frozen, older } = olderForm(value, { names: {}, added: ['contextProjection'] }, projectionShape)
  const metadata = turnMetadata(frozen.contextProjection)
  check(older)
  // A plan's revision is its turn's index: turn 3 must carry revision 3.
  assert(metadata.revision === frozen.turnIndex)
  return frozen as unknown as Record
}

export const cleanTurnAck = (value: unknown): TurnAck => turnRecord(value, transportV2.cleanTurnAck)
export const cleanTurnStatus = (value: unknown): TurnStatus & FundingState =>
  turnRecord<TurnStatus & FundingState>(value, fundingV2.cleanTurnStatus)

/**
 * Ties an answer to the body that was sent. v2 compares what exists without a plan, then the
 * plan's id, revision and digests are compared, with the projection digest computed afresh from
 * the body.
 */
function assertSameTurnIdentity(value: TurnAck, body: TurnInput): void {
  const projected = input.cleanTurnInput(body)
  const { contextProjection, ...ack } = value
  const metadata = turnMetadata(contextProjection)
  transportV2.assertSameTurnIdentity(ack, input.sourceInput(projected))
  const plan = projected.contextProjection!
  assert(metadata.id === plan.id && metadata.revision === projected.turnIndex)
  assert(metadata.sourceDigest === plan.sourceDigest && metadata.projectionDigest === projectionDigest(projected))
}

/**
 * The keys also feed the codes that `contextError` accepts, so a code and its HTTP status are
 * added in one place.
 */
const CONTEXT_ERROR_STATUSES = Object.freeze({
  MODEL_CONTEXT_PROTOCOL_UNSUPPORTED: 400,
  MODEL_CONTEXT_PROTOCOL_REQUIRED: 409,
  MODEL_CONTEXT_PROJECTION_CONFLICT: 409,
  MODEL_CONTEXT_PROJECTION_STALE: 409,
})

const contextError = record<ErrorEnvelope>({
  ok: is(false),
  code: is(...Object.keys(CONTEXT_ERROR_STATUSES)),
  retryable: is(false),
})

/**
 * Null means that the code is not one of these, and the caller's `??` moves on. A known code with
 * another status throws instead: a stale projection passes with 409 and fails with 400 or
 * undefined.
 */
function contextRefusal(value: unknown, status: number | undefined): ErrorEnvelope | null {
  const { code } = asRecord(value)
  if (typeof code !== 'string' || !Object.hasOwn(CONTEXT_ERROR_STATUSES, code)) return null
  assert(CONTEXT_ERROR_STATUSES[code as keyof typeof CONTEXT_ERROR_STATUSES] === status)
  return contextError(freeze(value))
}

export function createModelTaskV5Codec(value: unknown, modelCodec: (capability: unknown) => ModelCodec): ModelCodec {
  const capability = input.cleanModelTurnCapability(value)
  const terms = capability.contextProjection!
  const base = modelCodec(input.v4ValidationCapability(capability))
  const assertOwn = ({ appId, modelId }: { readonly appId: string; readonly modelId: string }) =>
    assert(appId === terms.appId && modelId === terms.modelId)

  function cleanTurnInput(body: unknown): TurnInput {
    const projected = input.cleanTurnInput(body)
    assertOwn(projected)
    // The projected result is dropped; the call is here for what it refuses under the capability's
    // limits.
    projectContextInput(projected, terms.limits)
    return projected
  }

  // The spread comes first, so the members below replace those of the base codec, and members not
  // named here stay the base's.
  return Object.freeze<ModelCodec>({
    ...base,
    capability,
    isTaskV5: true,
    inputProtocol: INPUT,
    taskProtocol: input.TASK,
    contextPolicy: POLICY,
    cleanModelTurnCapability: input.cleanModelTurnCapability,
    cleanCreateTask(body) {
      const create = input.cleanCreateTask(body)
      assertOwn(create)
      return create
    },
    cleanTurnInput,
    cleanSourceTurnInput,
    sourceInput: input.sourceInput,
    cleanTurnAdmissionResponse: input.cleanTurnAdmissionResponse,
    assertAdmissionConsumable: (answer, body, now) => input.assertAdmissionConsumable(answer, body, now, capability),
    cleanTaskAck,
    cleanTaskStatus,
    assertTurnBudget(status, grant, quote, now, watermark) {
      const cleaned = cleanTaskStatus(status, grant)
      // The v4 check gets the older form, but the caller gets the v5 status with its metadata.
      taskV4.assertTurnBudget(withoutMetadata(cleaned), grant, quote, now, watermark)
      return cleaned
    },
    cleanTurnAck,
    cleanTurnStatus,
    assertSameTurnIdentity,
    terminalFacts(status) {
      const { contextProjection: _, ...older } = cleanTurnStatus(status)
      return fundingV2.terminalFacts(older)
    },
    cleanTaskCloseAck(ack, expected) {
      // These acknowledgements differ from v4 only in the protocol name, so `TASK` is used without
      // the added field.
      const { record: own, older } = olderForm(ack, TASK, projectionShape)
      base.cleanTaskCloseAck(older, expected)
      return own as unknown as ReturnType<ModelCodec['cleanTaskCloseAck']>
    },
    cleanTaskCreationFenceAck(ack, expected) {
      const { record: own, older } = olderForm(ack, TASK, projectionShape)
      base.cleanTaskCreationFenceAck(older, expected)
      return own as unknown as ReturnType<ModelCodec['cleanTaskCreationFenceAck']>
    },
    cleanErrorEnvelope: (error, status) => contextRefusal(error, status) ?? base.cleanErrorEnvelope(error, status),
    cleanModelInputError: (error, status, mediaNegotiated) =>
      contextRefusal(error, status) ?? base.cleanModelInputError(error, status, mediaNegotiated),
    // `nextSource` is passed on as it is, while `previous` is a projected body and must first be
    // reduced to its source input.
    assertSourceAppendOnlyHistory: (previous, result, nextSource) =>
      completionV2.assertAppendOnlyHistory(input.sourceInput(input.cleanTurnInput(previous)), result, nextSource),
    assertAppendOnlyHistory(previous, result, next) {
      const [before, after] = [input.cleanTurnInput(previous), input.cleanTurnInput(next)]
      // Plans form a chain: the next one must name the digest of the input before it, even when
      // the messages themselves were only appended.
      assert(after.contextProjection!.parentDigest === projectionDigest(before))
      return completionV2.assertAppendOnlyHistory(input.sourceInput(before), result, input.sourceInput(after))
    },
  })
}
