/*
 * Checks the messages that carry a paid run to its node, and tells whether a canvas draft already
 * reflects one. `cleanAssistantGenerationDelivery` copies the value, picks the permitted members
 * by phase, then checks the reservation before anything that is compared with it. An install is
 * checked furthest: result, outcome digest and saved expectation must all name the same plan, task
 * and attempt. `isAssistantGenerationDeliverySaved` takes a delivery as given and compares it with
 * the draft, leaving installs to the saved expectation.
 */
import { isGenerationNode } from '#shared/canvas/nodes/node-types.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import {
  exactRecord,
  hex64,
  id,
  list,
  literal,
  oneOf,
  optional,
  refuseBare,
  safeInteger,
  text,
} from '#shared/kit/records.ts'
import { asText, type UnknownRecord } from '#shared/kit/values.ts'
import { MEDIA_KINDS } from '#shared/media/media-kinds.ts'
import { knownGenerationFailureCopy } from '#shared/models/failure-copy.ts'
import { MAX_BYTES as MAX_MEDIA_ORIGIN_BYTES } from '#shared/models/media-origin-wire.ts'
import { copyBoundedPlainData } from '../formats/bounded-copy.ts'
import { cleanAssistantGenerationReservation, isReservedForAssistantRun } from './reservation.ts'
import {
  cleanAssistantGenerationSavedExpectation,
  currentInputSignature,
  isAssistantGenerationInstalled,
} from './saved-expectation.ts'
import type {
  AssistantGenerationDelivery,
  AssistantGenerationReservation,
  AssistantGenerationSavedExpectation,
  AssistantRunResult,
} from './types.ts'

const MAX_ASSETS = 64
const MAX_OUTPUT_LENGTH = 100_000
const OUTCOME_DOMAIN = 'assistant-generation-materialized-outcome-v2'
const RESULT_KEYS = ['ok', 'taskId', 'executionIdentity', 'assets', 'output', 'completedAt'] as const
const OPTIONAL_RESULT_KEYS = [
  'model',
  'generationCommitToken',
  'generationPresentationToken',
  'generationResultPolicy',
  'taskDisposition',
  'terminalTaskStatus',
  'upstreamCalled',
] as const
const OPTIONAL_ASSET_KEYS = [
  'path',
  'url',
  'cloudUrl',
  'mimeType',
  'sizeBytes',
  'contentSha256',
  'generationAttemptId',
  'parentTaskId',
  'asyncTaskId',
  'width',
  'height',
  'durationMs',
  'aspectRatioCorrected',
  'semanticRole',
  'candidateIndex',
  'parentAssetId',
  'stagingFileName',
  'thumbnailPath',
  'semanticGroupId',
  'cloudMediaOriginJson',
] as const
const HEAD = ['phase', 'reservation', 'generationPlanDigest'] as const

const fail = refuseBare('ASSISTANT_GENERATION_DELIVERY_INVALID')

/** Names a finished result: plan, task and everything that came back. */
export const materializedOutcomeDigest = (generationPlanDigest: string, taskId: string, result: AssistantRunResult) =>
  digest(OUTCOME_DOMAIN, { generationPlanDigest, taskId, result })

/**
 * Ties an asset to the run: attempt and task ids may be missing, but those given must be the run's
 * own.
 */
function checkAsset(value: unknown, taskId: string, attemptId: string): void {
  const asset = exactRecord(value, ['id', 'type', 'title'], fail, OPTIONAL_ASSET_KEYS)
  id(asset.id, fail)
  oneOf(asset.type, MEDIA_KINDS, fail)
  text(asset.title, { maxLength: 1000, allowEmpty: true }, fail)
  // An asset needs a place to be loaded from, so a path or a url must be there; either one is
  // enough.
  if (!asText(asset.path) && !asText(asset.url)) fail()
  optional(asset.generationAttemptId, (given) => literal(given, attemptId, fail))
  for (const given of [asset.parentTaskId, asset.asyncTaskId]) optional(given, () => literal(given, taskId, fail))
  optional(asset.cloudMediaOriginJson, (origin) => text(origin, { maxBytes: MAX_MEDIA_ORIGIN_BYTES }, fail))
}

/**
 * Compares the result with the ids and policy of the reservation, so that the answer to another
 * attempt cannot be put on this node.
 */
function checkResult(value: unknown, taskId: string, reservation: AssistantGenerationReservation): void {
  const result = exactRecord(value, RESULT_KEYS, fail, OPTIONAL_RESULT_KEYS)
  const { executionRequestId, generationAttemptId } = reservation.executionIdentity
  const identity = exactRecord(result.executionIdentity, ['executionRequestId', 'generationAttemptId'], fail, [
    'expectedTaskId',
  ])
  literal(result.ok, true, fail)
  literal(result.taskId, taskId, fail)
  literal(identity.executionRequestId, executionRequestId, fail)
  literal(identity.generationAttemptId, generationAttemptId, fail)
  optional(identity.expectedTaskId, (expected) => literal(expected, taskId, fail))
  // Compared even when absent: a reservation without a policy calls for a result without one.
  literal(result.generationResultPolicy, reservation.resultPolicy, fail)
  text(result.output, { maxLength: MAX_OUTPUT_LENGTH, allowEmpty: true }, fail)
  safeInteger(result.completedAt, { min: 1 }, fail)
  list(result.assets, { max: MAX_ASSETS }, (asset) => checkAsset(asset, taskId, generationAttemptId), fail)
}

function checkInstall(delivery: UnknownRecord, reservation: AssistantGenerationReservation): void {
  const { expected: given, generationPlanDigest, outcomeDigest, result } = delivery
  const taskId = id(delivery.taskId, fail)
  checkResult(result, taskId, reservation)
  const planDigest = reservation.planDigest
  // The digest is worked out again from the plan, task and result at hand, so a change to any of
  // them after the digest was made is refused.
  literal(hex64(outcomeDigest, fail), materializedOutcomeDigest(planDigest, taskId, result as AssistantRunResult), fail)
  // The expectation is cleaned before its identity is read. It must then agree with both the
  // delivery and the reservation, which links the fields to be installed to this very result.
  const expected = cleanAssistantGenerationSavedExpectation(given)
  const { identity } = expected
  literal(identity.planDigest, generationPlanDigest, fail)
  literal(identity.outcomeDigest, outcomeDigest, fail)
  literal(identity.taskId, taskId, fail)
  if (!isExpectationOf(expected, reservation)) fail()
}

/** Whether an expectation belongs to the run that the reservation holds the node for. */
export function isExpectationOf(
  { identity, kind, nodeId, workflowScopeKey }: AssistantGenerationSavedExpectation,
  reservation: AssistantGenerationReservation,
): boolean {
  const { executionRequestId, generationAttemptId } = reservation.executionIdentity
  return (
    nodeId === reservation.nodeId &&
    kind === reservation.kind &&
    workflowScopeKey === reservation.workflowScopeKey &&
    identity.planDigest === reservation.planDigest &&
    identity.inputSignature === reservation.inputSignature &&
    identity.executionRequestId === executionRequestId &&
    identity.generationAttemptId === generationAttemptId
  )
}

/** A frozen copy of the delivery. */
export function cleanAssistantGenerationDelivery(value: unknown): AssistantGenerationDelivery {
  // Everything below reads this copy, and the same copy is returned, so what was checked is what
  // the caller gets.
  const copy = copyBoundedPlainData(value, fail)
  const phase = oneOf(
    (copy as UnknownRecord | null)?.phase,
    ['reserve', 'reconcile', 'install', 'release'] as const,
    fail,
  )
  // The phase decides the shape: an install must bring its task, result, digest and expectation, a
  // release its terminal reason, while reserve and reconcile take at most a task id besides the
  // head.
  const delivery: UnknownRecord =
    phase === 'install'
      ? exactRecord(copy, [...HEAD, 'taskId', 'result', 'outcomeDigest', 'expected'], fail)
      : phase === 'release'
        ? exactRecord(copy, [...HEAD, 'terminal'], fail, ['taskId', 'failureMessage'])
        : exactRecord(copy, HEAD, fail, ['taskId'])
  const reservation = cleanAssistantGenerationReservation(delivery.reservation)
  // Must come before `checkInstall`, which computes the outcome digest from the reservation's plan
  // digest and relies on the two being equal.
  literal(delivery.generationPlanDigest, reservation.planDigest, fail)
  optional(delivery.taskId, (taskId) => id(taskId, fail))
  if (phase === 'install') checkInstall(delivery, reservation)
  if (phase === 'release') {
    oneOf(delivery.terminal, ['failed-terminal', 'rejected-before-submit'], fail)
    // A failure message has to be one that the lookup gives back word for word, so free text from
    // elsewhere does not reach the node this way.
    optional(delivery.failureMessage, (message) => literal(knownGenerationFailureCopy(message)?.message, message, fail))
  }
  return copy as AssistantGenerationDelivery
}

/**
 * Answers from the draft alone and changes nothing. A missing draft counts as not saved.
 */
export function isAssistantGenerationDeliverySaved(
  draft: CanvasDraft | null | undefined,
  delivery: AssistantGenerationDelivery,
): boolean {
  if (!draft) return false
  const { phase, reservation } = delivery
  if (phase === 'install') return isAssistantGenerationInstalled({ draft, expected: delivery.expected })
  // Two nodes with the same id make the answer false, since it would be unclear which of them
  // holds the run.
  const [node, ...namesakes] = draft.nodes.filter(({ id: nodeId }) => nodeId === reservation.nodeId)
  if (!node || namesakes.length > 0 || !isGenerationNode(node)) return false
  const { runAsyncTaskId, runExecutionKey, runOwner, runStatus } = node.data
  // A release is saved once owner, execution key and async task id are all empty; the run status
  // plays no part.
  if (phase === 'release') return !runOwner && !runExecutionKey && !runAsyncTaskId
  // A reconcile ends here as false, because only a reserve can be confirmed this way. For a
  // reserve, the signature is computed afresh from the draft, so an input edited since the
  // reservation also gives false.
  return (
    phase === 'reserve' &&
    runStatus === 'running' &&
    isReservedForAssistantRun(node, reservation) &&
    (delivery.taskId === undefined || runAsyncTaskId === delivery.taskId) &&
    currentInputSignature(node, draft) === reservation.inputSignature
  )
}
