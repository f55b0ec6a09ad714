/*
 * Holds claims about a generation run and its storage against the lease that the main process
 * issued. assertTrustedContext builds that lease as a deeply frozen object with trimmed texts, and
 * the other checks measure bindings, execution identities, storage authorities and finished files
 * by it. The assert functions throw on a mismatch, while exactBinding and authorityMatches return
 * false, although exactBinding still throws when the payload has the wrong shape.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import {
  asRecord,
  asText,
  isFiniteNumber,
  isOneOf,
  isRecord,
  trimmedText,
  type UnknownRecord,
} from '#shared/kit/values.ts'
import type { GenerationLeaseContext, LeaseStorageFacts } from '#main/storage/grants/types.ts'
import { assertMediaOrigin } from './asset-origin.ts'
import { assertOnlyKeys, plainCopy } from './plain-data.ts'
import { allowedAssetKinds, assertResultPolicy, isMediaResult, resultPolicyFields } from './result-policy.ts'
import type { MaterializedAssetRecord } from './types.ts'

// What a page, the storage or the journal claims, held against what the main process issued.

const BINDING_KEYS = [
  'generationAttemptId',
  'inputSignature',
  'nodeId',
  'nodeType',
  'taskId',
  'workflowId',
  'workflowScopeKey',
]
/**
 * Required in a lease and compared in every binding and materialized record.
 */
const RUN_TEXTS = ['generationAttemptId', 'inputSignature', 'nodeId', 'workflowScopeKey'] as const
const STORAGE_TEXTS = ['locatorKey', 'ownerId', 'rootPath', 'storageIdentity'] as const
/**
 * May be empty in a lease. Which of the two identities must be set depends on the storage kind,
 * and a task id may still be lacking.
 */
const OPTIONAL_TEXTS = ['canvasIdentity', 'rootIdentity', 'taskId'] as const

export function readTexts<const Key extends string>(record: UnknownRecord, keys: readonly Key[]): Record<Key, string> {
  return Object.fromEntries(keys.map((key) => [key, trimmedText(record[key])])) as Record<Key, string>
}

/**
 * Only the claimed side is trimmed, so the issued texts must be trimmed already: " n1 " matches an
 * issued "n1", but nothing matches an issued " n1 ". The untrimmed root path must therefore not be
 * compared this way.
 */
export function sameTexts<const Key extends string>(
  claimed: UnknownRecord,
  issued: Readonly<Record<NoInfer<Key>, string>>,
  keys: readonly Key[],
): boolean {
  return keys.every((key) => trimmedText(claimed[key]) === issued[key])
}

/** The loose task form lets either side lack a task id. */
export function exactBinding(value: unknown, lease: GenerationLeaseContext, strictTask = true): boolean {
  // A picture's binding may not even carry the policy key: it throws here and is not merely
  // reported as different.
  const binding = assertOnlyKeys(
    value,
    isMediaResult(lease) ? [...BINDING_KEYS, 'resultPolicy'] : BINDING_KEYS,
    'binding',
  )
  const { taskId, workflowId } = readTexts(binding, ['taskId', 'workflowId'])
  // With the lease at "t1" and no task in the binding, the strict form answers false and the loose
  // form true. Two different ids fail in both forms, and two empty ones fail in the strict form.
  const bothNameTask = taskId !== '' && lease.taskId !== ''
  return (
    sameTexts(binding, lease, RUN_TEXTS) &&
    (workflowId === '' || workflowId === lease.workflowIdentity.workflowId) &&
    binding.nodeType === lease.nodeType &&
    binding.resultPolicy === lease.resultPolicy &&
    (bothNameTask ? taskId === lease.taskId : !strictTask)
  )
}

export function assertExecutionIdentity(value: unknown, context: GenerationLeaseContext) {
  const keys = ['executionRequestId', 'expectedTaskId', 'generationAttemptId'] as const
  const identity = readTexts(assertOnlyKeys(value, keys, 'execution identity'), keys)
  const { executionRequestId, expectedTaskId, generationAttemptId } = identity
  // A conflict needs an id on both sides, since a run may be identified before its task exists.
  const namesOtherTask = expectedTaskId !== '' && context.taskId !== '' && expectedTaskId !== context.taskId
  if (executionRequestId === '' || generationAttemptId !== context.generationAttemptId || namesOtherTask) {
    throw new Error('execution identity does not match the Main-issued binding.')
  }
  return { executionRequestId, expectedTaskId }
}

export function assertTrustedContext(value: unknown): GenerationLeaseContext {
  if (!isRecord(value)) throw new Error('Main storage context is unavailable.')
  const kind = trimmedText(value.kind)
  if (kind !== 'project' && kind !== 'personal') throw new Error('Main storage kind is invalid.')

  const { authorityEpochAtIssue } = value
  const basePrimaryDigest = trimmedText(value.basePrimaryDigest)
  const required = readTexts(value, [...RUN_TEXTS, ...STORAGE_TEXTS])
  const workflowIdentity = readTexts(asRecord(value.workflowIdentity), ['fileName', 'workflowId'])
  // The optional texts are left out on purpose, so a lease without a task id is still complete.
  const lacksText = [...Object.values(required), ...Object.values(workflowIdentity)].includes('')
  if (!isFiniteNumber(authorityEpochAtIssue) || !HEX64_PATTERN.test(basePrimaryDigest) || lacksText) {
    throw new Error('Main storage context identity is incomplete.')
  }
  const policy = { nodeType: assertResultPolicy(value), ...resultPolicyFields(value) }
  const optional = readTexts(value, OPTIONAL_TEXTS)
  const isProject = kind === 'project'
  // A project must have a root identity and no canvas identity; personal storage must have exactly
  // the reverse.
  if ((optional.rootIdentity !== '') !== isProject || (optional.canvasIdentity !== '') === isProject) {
    throw new Error('Main storage context mixes project and personal identities.')
  }
  const context = { authorityEpochAtIssue, basePrimaryDigest, kind, workflowIdentity, ...policy }
  // A folder's name may end in a blank.
  const rootPath = asText(value.rootPath)
  // The untrimmed root path has to come last, or the trimmed one among the required texts would
  // replace it.
  return deepFreeze({ ...context, ...required, ...optional, rootPath }) as GenerationLeaseContext
}

export function sameWorkflowIdentity(left: unknown, right: unknown): boolean {
  if (!isRecord(left) || !isRecord(right)) return false
  return sameTexts(left, readTexts(right, ['fileName', 'workflowId']), ['fileName', 'workflowId'])
}

/** Neither epoch nor owner is compared: a new grant on the same storage still matches. */
export function authorityMatches(lease: LeaseStorageFacts, authority: unknown): boolean {
  return (
    isRecord(authority) &&
    authority.current !== false &&
    sameTexts(authority, lease, ['kind', 'locatorKey', 'storageIdentity', 'rootIdentity', 'canvasIdentity']) &&
    sameWorkflowIdentity(authority.workflowIdentity, lease.workflowIdentity)
  )
}

export function assertMaterializedRecord(value: unknown, lease: GenerationLeaseContext): MaterializedAssetRecord {
  const source = asRecord(value)
  const leaseKeys = [...RUN_TEXTS, 'nodeType', 'taskId'] as const
  const texts = readTexts(source, [...leaseKeys, 'contentSha256', 'materializedAssetReceiptId', 'mediaType'])
  // Copied first, so that the deep freeze below does not reach the caller's object.
  const asset = plainCopy(asRecord(source.asset))
  const { sizeBytes } = source
  // The file must repeat what its record says, under its own names: the media type as "type" and
  // the lease's task as "parentTaskId".
  const expectedOfAsset = { ...texts, type: texts.mediaType, parentTaskId: lease.taskId }
  // A transcript lease allows no asset kinds, so no record can pass for it.
  const isOfLease =
    sameTexts(source, lease, leaseKeys) &&
    matches(texts.contentSha256, HEX64_PATTERN) &&
    isOneOf(texts.mediaType, allowedAssetKinds(lease)) &&
    isFiniteNumber(sizeBytes) &&
    sizeBytes >= 0 &&
    [texts.materializedAssetReceiptId, asset.id, asset.path].every(trimmedText) &&
    sameTexts(asset, expectedOfAsset, ['type', 'contentSha256', 'generationAttemptId', 'parentTaskId'])
  if (!isOfLease) throw new Error('materialized image identity does not match the Main-issued lease.')
  const record = deepFreeze({ asset, ...texts, sizeBytes }) as unknown as MaterializedAssetRecord
  assertMediaOrigin(record.asset)
  return record
}
