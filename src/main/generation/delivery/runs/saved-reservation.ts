/*
 * Reads a node from the canvas file on disk and judges whether a run may go ahead on it.
 * `readTarget` proves that the grant, the opened file and the node belong together, and gives the
 * node's data with a key for its live run. `assertReservation` then compares that data with the
 * request. Both are synchronous and refuse by throwing, which lets a caller read, check and act
 * with nothing in between.
 */
import { NODE_TYPES, RESULT_POLICIES } from '#shared/canvas/constants.ts'
import { HEX64_PATTERN, ID_PATTERN, matches } from '#shared/kit/records.ts'
import { asList, asRecord, isOneOf, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import type { CanvasStorageAuthority } from '#main/storage/grants/grants/authority.ts'
import { storageIdentityOf } from '#main/storage/grants/identity/snapshot.ts'
import type { CanvasStorageContext, StorageGrantContext } from '#main/storage/grants/types.ts'
import { sameIdentity } from '#main/platform/files/owned-paths.ts'
import { openStrictWorkflowFile } from '#main/storage/projects/canvases/canvas-file.ts'
import { readTexts } from '../../records/results/lease-checks.ts'
import { findCanvas, recordsOf } from '../results/saved-canvas.ts'
import {
  CANVAS_TOO_LARGE,
  RECOVERY_REQUIRED,
  refusal,
  RESERVATION_MISMATCH,
  STORAGE_UNAVAILABLE,
} from './public-failures.ts'
import { commitBindingOf, contentKindOf, identityTextsOf, type RunRequest } from './run-request.ts'

// What the saved canvas file says about a node's run. A page's word for it is never taken.

export const MAX_GENERATING_CANVAS_BYTES = 8_388_608

/**
 * From 1 to 512 UTF-16 units, without control characters. An id of 512 passes and one of 513 does
 * not.
 */
const NODE_ID_PATTERN = /^[^\u0000-\u001f\u007f]{1,512}$/
/**
 * Compared one by one with `===`, so a grant that differs in a single fact, its epoch for example,
 * no longer serves the request.
 */
const GRANT_FACTS = ['epoch', 'locatorKey', 'canvasId', 'workflowFileName', 'storageKind', 'rootPath'] as const

export interface SavedTarget {
  /** Names the physical root, the canvas and the node; a save does not change it. */
  readonly liveKey: string
  readonly data: UnknownRecord
}

type Authority = Pick<CanvasStorageAuthority, 'resolve'>

/**
 * Called twice for each read. The root is compared apart from the other facts, because the grant
 * holds its identity in a form that must first be turned into text.
 */
function resolveGrant(authority: Authority, context: CanvasStorageContext): StorageGrantContext {
  const grant = authority.resolve({ id: context.ownerId }, context.grantId, { touch: false })
  const isSameRoot = storageIdentityOf(grant.rootIdentity) === context.storageIdentity
  if (!isSameRoot || GRANT_FACTS.some((key) => grant[key] !== context[key])) throw refusal(STORAGE_UNAVAILABLE)
  return grant
}

function unlockedNodeData(payload: unknown, nodeId: string, type: string): UnknownRecord {
  const canvas = findCanvas(payload)
  const [node, namesake] = recordsOf(canvas.nodes).filter(({ id }) => id === nodeId)
  // Two nodes with the same id are refused like a missing one, since nothing tells which of them
  // the run would belong to.
  if (!node || namesake || node.type !== type) throw refusal(STORAGE_UNAVAILABLE)
  const data = asRecord(node.data)
  const groups = recordsOf(canvas.groups).filter(({ nodeIds }) => asList(nodeIds).includes(nodeId))
  // A lock on the node, on its data or on any group that lists it is enough.
  if ([node, data, ...groups].some(({ locked }) => locked === true)) throw refusal(RESERVATION_MISMATCH)
  return data
}

export function readTarget(authority: Authority, request: RunRequest): SavedTarget {
  const context = request.generationStorageContext
  const nodeId = asRecord(request.node).id
  const kind = contentKindOf(request)
  const isNamed = matches(nodeId, NODE_ID_PATTERN) && ID_PATTERN.test(identityTextsOf(request).executionRequestId)
  if (!context || !kind || !isNamed) throw refusal(STORAGE_UNAVAILABLE)

  const { primaryPath, primaryDigest, primaryIdentity, rootIdentity } = resolveGrant(authority, context)
  // Uses the size known to the grant, so an oversized file is refused before it is opened. Exactly
  // 8388608 bytes still passes.
  if (Number(primaryIdentity.size) > MAX_GENERATING_CANVAS_BYTES) throw refusal(CANVAS_TOO_LARGE)
  const file = openStrictWorkflowFile(primaryPath, primaryDigest)
  try {
    const { id, fileName } = file.payload.workflow
    // A personal canvas is recognised by its file name, any other by the id inside the file.
    const isItsCanvas =
      context.storageKind === 'personal' ? fileName === context.workflowFileName : id === context.canvasId
    if (!isItsCanvas || !sameIdentity(file.identity, primaryIdentity)) throw refusal(STORAGE_UNAVAILABLE)
    const data = unlockedNodeData(file.payload, nodeId, NODE_TYPES[kind])
    file.verify()
    // The grant may have moved on while the file was read. It is resolved afresh and must still
    // point to the very file and digest that were opened; the file is verified on both sides of
    // this step.
    const again = resolveGrant(authority, context)
    if (again.primaryDigest !== file.digest || !sameIdentity(again.primaryIdentity, file.identity)) {
      throw refusal(STORAGE_UNAVAILABLE)
    }
    file.verify()
    const { dev, ino } = rootIdentity
    // The JSON list keeps the parts apart, so no two sets of parts can run together into one key.
    // The file name is lowered, so spellings that differ only in case share one live run.
    return {
      liveKey: JSON.stringify([dev, ino, context.canvasId, context.workflowFileName.toLowerCase(), nodeId]),
      data,
    }
  } finally {
    // Also reached when a check above throws, so a refusal does not leave the file open.
    file.close()
  }
}

/** A node that was submitted before can only be resumed: recover-only, with the same attempt and the same task. */
export function assertReservation(request: RunRequest, data: UnknownRecord, recoveredTaskId = ''): void {
  const { executionRequestId, generationAttemptId, expectedTaskId } = identityTextsOf(request)
  const { inputSignature, resultPolicy } = commitBindingOf(request)
  const saved = readTexts(data, [
    'runExecutionRequestId',
    'runExecutionKey',
    'runPlanDigest',
    'runAsyncTaskId',
    'runInputSignature',
  ])
  const isRecovery = request.recoverOnly === true
  const isAssistants = data.runOwner === 'assistant'
  // An empty attempt never counts as the same, otherwise a request without one would match a node
  // that has none saved.
  const isSameAttempt = generationAttemptId !== '' && saved.runExecutionKey === generationAttemptId
  const isAssistantsOwn =
    isSameAttempt && saved.runExecutionRequestId === executionRequestId && HEX64_PATTERN.test(saved.runPlanDigest)
  // The task saved on the node goes before the one found by recovery.
  const originalTaskId = saved.runAsyncTaskId || recoveredTaskId
  // The original task must be named by the request or by the recovery, and by no one differently.
  // With t1 saved, an expected t1 passes; with neither named, the first entry is empty and fails.
  // With nothing saved and t1 recovered, an expected t2 fails.
  const resumesOriginalTask =
    isRecovery &&
    isSameAttempt &&
    ID_PATTERN.test(originalTaskId) &&
    [expectedTaskId || recoveredTaskId, recoveredTaskId || originalTaskId].every((id) => id === originalTaskId)
  // A request without a signature is not held to differ.
  const hasOtherInput = trimmedText(inputSignature) !== '' && saved.runInputSignature !== trimmedText(inputSignature)

  // Comes first, so an artifact that is still pending blocks even a proper recovery.
  if (data.pendingGeneratedArtifact) throw refusal(RECOVERY_REQUIRED)
  if (isAssistants && !isAssistantsOwn) throw refusal(RESERVATION_MISMATCH)
  if (saved.runExecutionKey !== '' && !isSameAttempt) throw refusal(RECOVERY_REQUIRED)
  // Holds in both directions: a recovery needs an original task, and a node with an original task
  // admits nothing but its recovery.
  if ((isRecovery || originalTaskId !== '') && !resumesOriginalTask) throw refusal(RECOVERY_REQUIRED)
  if (isAssistants && hasOtherInput) throw refusal(RESERVATION_MISMATCH)
  // A policy that is absent or unknown is not compared at all.
  if (isOneOf(resultPolicy, RESULT_POLICIES) && data.runResultPolicy !== resultPolicy)
    throw refusal(RESERVATION_MISMATCH)
}
