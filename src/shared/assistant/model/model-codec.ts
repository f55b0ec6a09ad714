/*
 * Picks the wire contract that a capability names and returns it as one frozen object of protocol
 * names, paths and checking functions. `modelCodec` looks at the task protocol first and at the
 * turn protocol only when no task protocol is present. Versions 1 and 2 are put together here from
 * their own modules, while the wallet codecs are made elsewhere and receive `modelCodec` itself. A
 * capability is cleaned before its codec exists, so callers never hold a codec for a capability
 * that was refused. The budget gate of version 2 checks its own rules and then runs the gate of
 * version 1.
 */
import { codedError } from '#shared/kit/errors.ts'
import { argumentsObject, canonical, freeze } from '#shared/kit/plain-json.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { ModelCodec } from './codec-types.ts'
import { v1Completion } from './completion.ts'
import { v1Digests, v2Digests } from './digests.ts'
import { isMediaErrorCode } from './error-codes.ts'
import { cleanTaskCreationFenceAck } from './v1/creation-fence.ts'
import { cleanModelInputError } from './v1/input-errors.ts'
import * as budgetV1 from './v1/task-budget.ts'
import * as transportV1 from './v1/transport.ts'
import * as inputV1 from './v1/turn-input.ts'
import * as completionV2 from './v2/completion.ts'
import * as fundingV2 from './v2/funding.ts'
import * as inputV2 from './v2/input.ts'
import * as transportV2 from './v2/transport.ts'
import { createModelTaskV3Codec } from './wallet/task-v3.ts'
import { createModelTaskV4Codec } from './wallet/task-v4.ts'
import { createModelTaskV5Codec } from './wallet/task-v5.ts'
import type { ModelTurnCapability } from './wire-records.ts'

const UNCONFIRMED = 'HARNESS_MODEL_PROTOCOL_UNCONFIRMED'
const JSON_SUPPORT = { canonical, freeze, argumentsObject }

/**
 * Returns nothing and is no type predicate, so the compiler narrows no value after a call.
 */
const assertConfirmed = (holds: boolean): void => {
  if (!holds) throw codedError(UNCONFIRMED)
}

/**
 * `v1Completion` is spread last, so a key that it shared with an entry above would win.
 */
function createV1Codec(value: unknown): ModelCodec {
  return Object.freeze<ModelCodec>({
    capability: inputV1.cleanModelTurnCapability(value),
    isV2: false,
    protocol: 'model-turn-v1',
    inputProtocol: 'model-turn-input-v1',
    taskProtocol: 'model-task-v1',
    tasksPath: '/runtime/model-tasks',
    turnsPath: '/runtime/model-turns',
    admissionHeader: 'X-Tessary-Turn-Admission',
    ...JSON_SUPPORT,
    ...v1Digests,
    cleanModelTurnCapability: inputV1.cleanModelTurnCapability,
    cleanCreateTask: inputV1.cleanCreateTask,
    cleanTurnInput: inputV1.cleanTurnInput,
    cleanMediaReference: inputV1.cleanMediaReference,
    cleanTurnAdmissionResponse: inputV1.cleanTurnAdmissionResponse,
    // Both records are cleaned before they are compared, so callers may pass them raw. Version 2
    // passes them on raw as well, together with its capability.
    assertAdmissionConsumable: (answer, input, now) =>
      inputV1.assertAdmissionConsumable(inputV1.cleanTurnAdmissionResponse(answer), inputV1.cleanTurnInput(input), now),
    cleanTaskAck: transportV1.cleanTaskAck,
    cleanTaskStatus: budgetV1.cleanTaskStatus,
    cleanTaskCloseAck: budgetV1.cleanTaskCloseAck,
    cleanTaskCreationFenceAck,
    assertTurnBudget: budgetV1.assertTurnBudget,
    cleanTurnAck: transportV1.cleanTurnAck,
    assertSameTurnIdentity: transportV1.assertSameTurnIdentity,
    // The wrapper drops the task id that callers may pass, because only version 2 compares it.
    cleanTurnEvent: (event) => transportV1.cleanTurnEvent(event),
    cleanTurnStatus: transportV1.cleanTurnStatus,
    terminalFacts: transportV1.terminalFacts,
    cleanCancelAck: transportV1.cleanCancelAck,
    cleanResultPending: transportV1.cleanResultPending,
    cleanTurnMediaSnapshot: transportV1.cleanTurnMediaSnapshot,
    cleanErrorEnvelope: transportV1.cleanErrorEnvelope,
    cleanModelInputError,
    ...v1Completion,
  })
}

/** The task's own rules, and then the gate of version 1 on what both versions have. */
const assertTurnBudgetV2: ModelCodec['assertTurnBudget'] = (value, grant, turnQuote, now, watermark) => {
  // Cleaning comes first because it ties the status to the grant; the lines below read its fields
  // without checking them again.
  const status = fundingV2.cleanTaskStatus(value, grant)
  // The terms that only version 2 knows are split off, so that the older gate gets a quote of its
  // own shape.
  const { maxAttempts, coverage, billingBasis, ...quote } = turnQuote
  const { continuation, fundingRevision: _, fundingUpdatedAt: __, observedAt: ___, ...older } = status
  // Either source can stop the turn: a status that says `allowed` does not outweigh a watermark
  // that says otherwise. A missing watermark is no objection.
  assertConfirmed(continuation === 'allowed' && (!watermark || watermark.continuation === 'allowed'))
  assertConfirmed(maxAttempts === 2 && coverage === 'contract-ceiling-v1' && billingBasis === 'logical-turn-v1')
  // The status is relabelled because the older gate works on version 1 records. Its result is
  // dropped, and the caller gets the full status with its funding fields.
  budgetV1.assertTurnBudget({ ...older, protocol: 'model-task-v1' }, grant, quote, now)
  return status
}

/**
 * The cleaned capability is kept in a constant because the admission and event checks below need
 * it at each call.
 */
function createV2Codec(value: unknown): ModelCodec {
  const capability = inputV2.cleanModelTurnCapability(value)
  return Object.freeze<ModelCodec>({
    capability,
    isV2: true,
    protocol: 'model-turn-v2',
    inputProtocol: 'model-turn-input-v2',
    taskProtocol: 'model-task-v2',
    tasksPath: '/runtime/v2/model-tasks',
    turnsPath: '/runtime/v2/model-turns',
    admissionHeader: 'X-Tessary-Turn-Admission-V2',
    ...JSON_SUPPORT,
    ...v2Digests,
    cleanModelTurnCapability: inputV2.cleanModelTurnCapability,
    cleanCreateTask: inputV2.cleanCreateTask,
    cleanTurnInput: inputV2.cleanTurnInput,
    cleanTurnAdmissionResponse: inputV2.cleanTurnAdmissionResponse,
    assertAdmissionConsumable: (answer, input, now) =>
      inputV2.assertAdmissionConsumable(answer, input, now, capability),
    cleanTaskAck: transportV2.cleanTaskAck,
    cleanTaskStatus: fundingV2.cleanTaskStatus,
    cleanTaskCloseAck: transportV2.cleanTaskCloseAck,
    cleanTaskCreationFenceAck: transportV2.cleanTaskCreationFenceAck,
    assertTurnBudget: assertTurnBudgetV2,
    cleanTurnAck: transportV2.cleanTurnAck,
    assertSameTurnIdentity: transportV2.assertSameTurnIdentity,
    // What an event may contain depends on the capability, for example whether it may carry a
    // funding observation.
    cleanTurnEvent: (event, taskId) => transportV2.cleanTurnEvent(event, capability, taskId),
    cleanTurnStatus: transportV2.cleanTurnStatus,
    terminalFacts: transportV2.terminalFacts,
    cleanCancelAck: transportV2.cleanCancelAck,
    cleanResultPending: transportV2.cleanResultPending,
    cleanTurnMediaSnapshot: transportV2.cleanTurnMediaSnapshot,
    cleanErrorEnvelope: transportV2.cleanErrorEnvelope,
    // Media faults share one check across the versions, and it is the one that cares whether media
    // was negotiated. Other codes ignore that flag and go through the error envelope of version 2.
    cleanModelInputError: (error, status, mediaNegotiated) =>
      isMediaErrorCode(asRecord(error).code)
        ? cleanModelInputError(error, status, mediaNegotiated)
        : transportV2.cleanErrorEnvelope(error, status),
    acceptCompletedTurn: completionV2.acceptCompletedTurn,
    assertAppendOnlyHistory: completionV2.assertAppendOnlyHistory,
  })
}

/** The one contract that this capability speaks. There is no way from one contract to another. */
export function modelCodec(capability: unknown): ModelCodec {
  const { protocol, taskProtocol } = asRecord(capability)
  // Tests for the key and not for its value. A capability with `taskProtocol: undefined` thus
  // fails below instead of passing quietly as version 1 or 2.
  if (Object.hasOwn(asRecord(capability), 'taskProtocol')) {
    if (taskProtocol === 'model-task-v5') return createModelTaskV5Codec(capability, modelCodec)
    if (taskProtocol === 'model-task-v4') return createModelTaskV4Codec(capability, modelCodec)
    assertConfirmed(taskProtocol === 'model-task-v3')
    return createModelTaskV3Codec(capability, modelCodec)
  }
  if (protocol === 'model-turn-v2') return createV2Codec(capability)
  assertConfirmed(protocol === 'model-turn-v1')
  return createV1Codec(capability)
}

/**
 * Makes a whole codec just to read its capability, so the same choice of contract and the same
 * refusals apply.
 */
export const cleanModelTurnCapability = (capability: unknown): ModelTurnCapability => modelCodec(capability).capability
