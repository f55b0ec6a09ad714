/*
 * Checks the records of a task protocol that adds a context projection and a context policy to
 * protocol 4. What is new is checked here; a copy without it, under the older names, then goes to
 * the existing cleaners, and the caller gets the newer record back. A capability of this kind is
 * merged from a turn capability and the context terms, and is checked as a whole after the merge.
 * Before a start, the cleaned answer, input and capability are judged together by the shared
 * admission check.
 */
import { freeze } from '#shared/kit/plain-json.ts'
import { asRecord } from '#shared/kit/values.ts'
import { checkProjectionTerms, cleanProjection, INPUT, POLICY, projectionShape } from '../context/contract.ts'
import { assertConsumable } from '../v2/admission.ts'
import { v2Digests } from '../digests.ts'
import { cleanTurnInput as cleanSourceInput } from '../v2/input.ts'
import { olderForm } from '../v2/shape.ts'
import type {
  CreateTask,
  ModelContextCapability,
  ModelTurnCapability,
  TurnAdmissionV2,
  TurnInput,
} from '../wire-records.ts'
import { taskV4 } from './task-v4.ts'

// Task protocol 5 is protocol 4 with a plan for long conversations. Its records are checked as those of protocol 4.

export const TASK = 'model-task-v5'
export const ADMISSION = 'model-turn-admission-v5'

const { is } = projectionShape

/** What the task's capability was merged from. */
export function v4ValidationCapability(capability: ModelTurnCapability): ModelTurnCapability {
  const { contextProjection: _, ...rest } = capability
  return freeze({
    ...rest,
    inputProtocol: 'model-turn-input-v2',
    taskProtocol: taskV4.TASK,
    admission: { ...capability.admission!, protocol: taskV4.ADMISSION },
  })
}

export function cleanModelTurnCapability(value: unknown): ModelTurnCapability {
  const capability = freeze(value) as ModelTurnCapability
  const { taskProtocol, inputProtocol, admission, contextProjection } = asRecord(capability)
  // These checks come before the translation, which overwrites the three names and drops the
  // projection, so a wrong value would be lost there.
  is(TASK)(taskProtocol)
  is(INPUT)(inputProtocol)
  is(ADMISSION)(asRecord(admission).protocol)
  checkProjectionTerms(contextProjection)
  // From here the check goes down version by version: protocol 4 translates the capability for
  // protocol 2, and that for version 1.
  taskV4.cleanModelTurnCapability(v4ValidationCapability(capability))
  return capability
}

/** Only once the two capacities are known to agree. */
export function mergeContextCapability(
  capability: ModelTurnCapability,
  { appId, modelId, limits, capacity, inputProtocol, admissionProtocol }: ModelContextCapability,
): ModelTurnCapability {
  // The merged result goes through the full cleaner, so context terms that name another input or
  // admission protocol are refused. Of the rest, only the four listed fields enter the projection.
  return cleanModelTurnCapability({
    ...capability,
    taskProtocol: TASK,
    inputProtocol,
    admission: { ...capability.admission!, protocol: admissionProtocol },
    contextProjection: { appId, modelId, limits, capacity },
  })
}

/** The whole conversation, as the model port built it. */
export function sourceInput(projected: TurnInput): TurnInput {
  const { contextProjection: _, ...input } = freeze(projected)
  // The name is set whatever it was before, so a caller that cares about the protocol must check
  // it first, as cleanTurnInput does.
  return freeze({ ...input, protocol: 'model-turn-input-v2' })
}

export function cleanTurnInput(value: unknown): TurnInput {
  const input = freeze(value) as TurnInput
  is(INPUT)(asRecord(input).protocol)
  cleanProjection(input.contextProjection)
  // Without its projection, the input must still hold as a complete protocol 2 input.
  cleanSourceInput(sourceInput(input))
  return input
}

export function cleanCreateTask(value: unknown): CreateTask {
  const difference = { names: { protocol: [TASK, taskV4.TASK] }, added: ['contextPolicy'] } as const
  const { record, older } = olderForm(value, difference, projectionShape)
  // olderForm has only asked for the field and removed it from the copy, so its value is checked
  // on the record itself.
  is(POLICY)(record.contextPolicy)
  taskV4.cleanCreateTask(older)
  return record as unknown as CreateTask
}

export function cleanTurnAdmissionResponse(value: unknown): TurnAdmissionV2 {
  const difference = { names: { protocol: [ADMISSION, taskV4.ADMISSION] } } as const
  // Only the name differs, so the decision, funding and quote are held to the wallet rules of
  // protocol 4.
  const { record, older } = olderForm(value, difference, projectionShape)
  taskV4.cleanTurnAdmissionResponse(older)
  return record as unknown as TurnAdmissionV2
}

export function assertAdmissionConsumable(response: unknown, body: unknown, now: number, terms: unknown): true {
  const input = cleanTurnInput(body)
  // The digest is taken from the input with its projection still in place, not from what
  // sourceInput gives.
  const consumption = {
    answer: cleanTurnAdmissionResponse(response),
    input,
    requestDigest: v2Digests.requestDigest(input),
    capability: cleanModelTurnCapability(terms),
    now,
  }
  return assertConsumable(consumption, projectionShape)
}

export interface SourceLimits {
  readonly sourceMessages: number
  readonly sourceBytes: number
}

/** How much history a turn may carry, under every protocol. */
export function sourceLimits({ limits, contextProjection }: ModelTurnCapability): SourceLimits {
  const { messageCount, requestJsonBytes } = limits
  // Without a projection the history travels as the request's own messages, so the limits of the
  // request apply to it.
  if (!contextProjection) return { sourceMessages: messageCount, sourceBytes: requestJsonBytes }
  const { sourceMessages, sourceBytes } = contextProjection.limits
  // The smaller byte limit wins: with 8 MB for the source and 2 MB for the request, 2 MB remain.
  // The number of messages is not lowered to messageCount in the same way.
  return { sourceMessages, sourceBytes: Math.min(sourceBytes, requestJsonBytes) }
}
