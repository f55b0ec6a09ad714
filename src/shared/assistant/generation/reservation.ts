/*
 * Checks the reservation that holds a node for one run, and maps it to the fields that mark the
 * node as held. `cleanAssistantGenerationReservation` gives a frozen record or throws.
 * `ownerFieldsOf` is the single list of marks, and `isReservedForAssistantRun` compares a node
 * with that same list, so a mark added there is also checked.
 */
import { NODE_TYPES, RESULT_POLICIES } from '#shared/canvas/constants.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { MEDIA_KINDS } from '#shared/media/media-kinds.ts'
import { exactRecord, hex64, id, literal, oneOf, optional, refuseBare, safeInteger, text } from '#shared/kit/records.ts'
import { asRecord, withoutAbsent } from '#shared/kit/values.ts'
import { copyBoundedPlainData } from '../formats/bounded-copy.ts'
import { RESERVATION_SCHEMA, type AssistantGenerationReservation, type AssistantRunIdentity } from './types.ts'
import { cleanWorkflowPlacement } from './workflow-placement.ts'

const KEYS = [
  'schema',
  'planDigest',
  'nodeId',
  'kind',
  'workflowScopeKey',
  'inputSignature',
  'executionIdentity',
  'startedAt',
] as const
/**
 * The saved expectation applies this bound and the next to the same two values, so a change here
 * moves both checks together.
 */
export const NODE_ID_BOUNDS = { maxLength: 180 }
export const SCOPE_KEY_BOUNDS = { maxLength: 4096 }
const SIGNATURE_BOUNDS = { maxLength: 128 * 1024 }

const fail = refuseBare('ASSISTANT_GENERATION_RESERVATION_INVALID')

function cleanIdentity(value: unknown): AssistantRunIdentity {
  const identity = exactRecord(value, ['executionRequestId', 'generationAttemptId'], fail)
  return Object.freeze({
    executionRequestId: id(identity.executionRequestId, fail),
    generationAttemptId: id(identity.generationAttemptId, fail),
  })
}

export function cleanAssistantGenerationReservation(value: unknown): AssistantGenerationReservation {
  // The value is copied before it is read, so the checks and the returned record rest on the same
  // data.
  const stored = exactRecord(copyBoundedPlainData(value, fail), KEYS, fail, ['resultPolicy', 'workflowPlacement'])
  const kind = oneOf(stored.kind, MEDIA_KINDS, fail)
  const resultPolicy = optional(stored.resultPolicy, (policy) => oneOf(policy, RESULT_POLICIES, fail))
  // An image with any policy fails, and so does a video with 'text-result-v1'; audio passes with
  // either kind of policy or with none.
  if (resultPolicy && (kind === 'image' || (resultPolicy === 'text-result-v1' && kind !== 'audio'))) return fail()
  // Absent optional members are left out rather than kept as undefined, so a reservation without a
  // policy has no such key.
  return Object.freeze(
    withoutAbsent<AssistantGenerationReservation>({
      schema: literal(stored.schema, RESERVATION_SCHEMA, fail),
      planDigest: hex64(stored.planDigest, fail),
      nodeId: text(stored.nodeId, NODE_ID_BOUNDS, fail),
      kind,
      workflowScopeKey: text(stored.workflowScopeKey, SCOPE_KEY_BOUNDS, fail),
      inputSignature: text(stored.inputSignature, SIGNATURE_BOUNDS, fail),
      executionIdentity: cleanIdentity(stored.executionIdentity),
      startedAt: safeInteger(stored.startedAt, { min: 1 }, fail),
      resultPolicy,
      workflowPlacement: optional(stored.workflowPlacement, cleanWorkflowPlacement),
    }),
  )
}

/** The fields by which a node is held for a run of the assistant. */
export const ownerFieldsOf = (reservation: AssistantGenerationReservation) => ({
  runOwner: 'assistant' as const,
  runPlanDigest: reservation.planDigest,
  runExecutionRequestId: reservation.executionIdentity.executionRequestId,
  runExecutionKey: reservation.executionIdentity.generationAttemptId,
  runInputSignature: reservation.inputSignature,
  runResultPolicy: reservation.resultPolicy,
})

/**
 * Id, node type and each owner field must match exactly. When the reservation has no policy, the
 * node's `runResultPolicy` must be undefined too, so a policy left from another run makes this
 * false. A missing node gives false.
 */
export function isReservedForAssistantRun(
  node: CanvasDraftNode | undefined,
  reservation: AssistantGenerationReservation,
): boolean {
  const data = asRecord(node?.data)
  return (
    node?.id === reservation.nodeId &&
    node.type === NODE_TYPES[reservation.kind] &&
    Object.entries(ownerFieldsOf(reservation)).every(([field, value]) => data[field] === value)
  )
}
