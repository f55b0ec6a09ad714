/*
 * Cuts the answers of a generation run down to bounded, frozen data and decides whether they
 * belong to a given plan. Results and progress are first read through property descriptors and
 * lists of known keys, then copied under a size limit. A cleaned result can be held against the
 * plan and a task id, to see whether it is the finished work of that run. The proof of a saved
 * outcome is checked apart from this, against the values that the plan itself gives. Input that
 * breaks a rule of the cleaners throws with a reason, while the two questions about a run answer
 * true or false.
 */
import { isProxy } from '#primitives'
import { RESULT_POLICIES } from '#shared/canvas/constants.ts'
import type { GeneratedAsset } from '#shared/generation/requests/answers.ts'
import type { ExecutionIdentity } from '#shared/generation/requests/types.ts'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { exactRecord, HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { asRecord, asText, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { copyAssistantCanvasQueryDataV2 } from '../../context/cloud-captures/capture-rules.ts'
import { failGeneration, GENERATION_ID, type GenerationPlan, generationPlanOutputKindV2 } from './generation-plan.ts'

// What a paid run gives back, cut down to what may be written and shown: nothing of the account, the route or the
// diagnostics gets past here.

const RESULT_KEYS = [
  'ok',
  'taskId',
  'executionIdentity',
  'assets',
  'output',
  'completedAt',
  'model',
  'generationCommitToken',
  'generationPresentationToken',
  'generationResultPolicy',
  'taskDisposition',
  'terminalTaskStatus',
  'upstreamCalled',
] as const
/**
 * A member that is not listed is dropped without an error, so a new asset member stays invisible
 * until its key is added here.
 */
const ASSET_KEYS = [
  'id',
  'type',
  'title',
  'path',
  'url',
  'cloudUrl',
  'thumbnailPath',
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
  'semanticGroupId',
  'candidateIndex',
  'parentAssetId',
  'stagingFileName',
  'cloudMediaOriginJson',
] as const
const IDENTITY_KEYS = ['executionRequestId', 'generationAttemptId', 'expectedTaskId'] as const
const MAX_RESULT_BYTES = 2_097_152
const MAX_PROGRESS_BYTES = 4096
const MAX_PROOF_BYTES = 8192
/**
 * Tested before the list is walked, so a longer one is refused as a whole and not cut short.
 */
const MAX_ASSETS = 64

export interface GenerationOwnerResult {
  readonly ok: boolean
  readonly taskId?: string
  readonly executionIdentity?: ExecutionIdentity
  readonly assets?: readonly GeneratedAsset[]
  readonly output?: string
  readonly completedAt?: number
  readonly model?: string
  readonly generationCommitToken?: string
  readonly generationPresentationToken?: string
  readonly generationResultPolicy?: (typeof RESULT_POLICIES)[number]
  readonly taskDisposition?: string
  readonly terminalTaskStatus?: string
  readonly upstreamCalled?: boolean
}

export interface GenerationProgress {
  readonly nodeId?: string
  readonly kind?: string
  readonly taskId?: string
}

/** The saved canvas holds the result of the plan's own run. */
export interface GenerationOutcomeProof {
  readonly status: 'verified'
  readonly planDigest: string
  readonly executionRequestId: string
  readonly generationAttemptId: string
  readonly settlementIdentity: string
  readonly taskId: string
  readonly outcomeDigest: string
  readonly savedDigest: string
}

/** Reads no getter: whatever the runtime gives is only looked at. */
function project(value: unknown, keys: readonly string[]): UnknownRecord {
  // The proxy test has to come before the prototype and the descriptors are read, since either
  // reading could run a trap of the proxy.
  if (typeof value !== 'object' || value === null || Array.isArray(value) || isProxy(value)) {
    return failGeneration('owner-result-not-data')
  }
  // Takes plain objects and objects without a prototype. An instance of a class is refused even if
  // its members are plain values.
  if (![Object.prototype, null].includes(Object.getPrototypeOf(value))) failGeneration('owner-result-prototype')
  // A missing member and one that is undefined are both left out, while a getter or a hidden
  // member under a listed key is an error. From { ok: true, taskId: undefined, extra: 1 } only {
  // ok: true } remains.
  const members = keys.flatMap((key): [string, unknown][] => {
    const member = Object.getOwnPropertyDescriptor(value, key)
    if (!member) return []
    if (!member.enumerable || !('value' in member)) return failGeneration('owner-result-accessor')
    return member.value === undefined ? [] : [[key, member.value]]
  })
  return Object.fromEntries(members)
}

function projectAssets(value: unknown): readonly UnknownRecord[] {
  if (!Array.isArray(value) || isProxy(value) || value.length > MAX_ASSETS) {
    return failGeneration('invalid-owner-assets')
  }
  // Walks by index and not with map, which would skip holes: an empty place has no descriptor and
  // is refused like a getter.
  return Array.from({ length: value.length }, (_, index) => {
    const entry = Object.getOwnPropertyDescriptor(value, index)
    if (!entry?.enumerable || !('value' in entry)) return failGeneration('owner-asset-accessor')
    return project(entry.value, ASSET_KEYS)
  })
}

/**
 * Takes the outer members first, then the identity and the assets, each by its own list of keys.
 * The copy under the size limit comes last, when only listed members are left to count.
 */
export function cleanGenerationOwnerResultV2(value: unknown): GenerationOwnerResult {
  const result = project(value, RESULT_KEYS)
  const { assets, executionIdentity, generationResultPolicy: policy } = result
  if (policy !== undefined && !isOneOf(policy, RESULT_POLICIES)) failGeneration('owner-result-policy')
  // The nested parts were taken over as they came. They are replaced here by their own
  // projections, which is why these two spreads must follow the first.
  const projected = {
    ...result,
    ...(executionIdentity !== undefined && { executionIdentity: project(executionIdentity, IDENTITY_KEYS) }),
    ...(assets !== undefined && { assets: projectAssets(assets) }),
  }
  return deepFreeze(copyAssistantCanvasQueryDataV2(projected, MAX_RESULT_BYTES)) as unknown as GenerationOwnerResult
}

/**
 * Members other than these three fall away, and the small limit fits what is left.
 */
export const cleanGenerationProgressV2 = (value: unknown): GenerationProgress =>
  deepFreeze(copyAssistantCanvasQueryDataV2(project(value, ['nodeId', 'kind', 'taskId']), MAX_PROGRESS_BYTES))

/** Whether an identity, as far as it goes, is that of the plan's run and of this task. */
export function isRunOfPlan(identity: ExecutionIdentity, plan: GenerationPlan, taskId: string | undefined): boolean {
  const { executionRequestId, generationAttemptId } = plan.executionIdentity
  // The request and attempt ids must be equal. The expected task may be absent, but if it is there
  // it must be this task: with taskId "t1", an identity that expects "t2" fails. If no task is
  // known yet, an identity that already expects one fails too.
  return (
    identity.executionRequestId === executionRequestId &&
    identity.generationAttemptId === generationAttemptId &&
    isOneOf(identity.expectedTaskId, [undefined, taskId])
  )
}

/** Whether a finished run has given what the plan has asked for, and nothing of another run. */
export function isMaterializedFor(result: GenerationOwnerResult, plan: GenerationPlan, taskId: string): boolean {
  const { assets, executionIdentity, output } = result
  // A result without an identity or without a list of assets does not count as finished, even if
  // it says ok. For a transcription the list may be empty, but it has to be there.
  if (!result.ok || result.taskId !== taskId || !executionIdentity || !Array.isArray(assets)) return false
  // Assets of another type are neither counted nor checked; a picture beside a video does not make
  // the video's result fail.
  const own = (assets as readonly GeneratedAsset[]).filter(({ type }) => type === plan.kind)
  // A transcription is there once its text is more than blanks. Any other kind needs at least one
  // asset of the plan's kind.
  const isThere =
    generationPlanOutputKindV2(plan) === 'audio-transcription' ? asText(output).trim() !== '' : own.length > 0
  const { generationAttemptId } = plan.executionIdentity
  // An asset needs an id and a path or url. The ids of attempt and task may be missing, but one
  // that is present must be that of this run. With no own assets this holds by itself, which a
  // transcription relies on.
  const areOwn = own.every(
    (asset) =>
      asText(asset.id) !== '' &&
      (asText(asset.path) !== '' || asText(asset.url) !== '') &&
      isOneOf(asset.generationAttemptId, [undefined, generationAttemptId]) &&
      isOneOf(asset.parentTaskId, [undefined, taskId]) &&
      isOneOf(asset.asyncTaskId, [undefined, taskId]),
  )
  return isThere && areOwn && isRunOfPlan(executionIdentity, plan, taskId)
}

/**
 * Takes the task id from the caller and the other expected values from the plan, so that a proof
 * of another run or another plan cannot stand in for this one.
 */
export function cleanGenerationOutcomeProof(
  value: unknown,
  plan: GenerationPlan,
  taskId: unknown,
): GenerationOutcomeProof {
  const invalid = () => failGeneration('invalid-outcome-proof')
  const { executionRequestId, generationAttemptId } = plan.executionIdentity
  const { planDigest, settlementIdentity } = plan
  const expected = {
    status: 'verified',
    planDigest,
    executionRequestId,
    generationAttemptId,
    settlementIdentity,
    taskId,
  } as const
  // The keys are built from the expected values, so a value that is added there becomes a required
  // member of the proof as well.
  const keys = [...Object.keys(expected), 'outcomeDigest', 'savedDigest']
  const proof = exactRecord(copyAssistantCanvasQueryDataV2(asRecord(value), MAX_PROOF_BYTES), keys, invalid)
  // The task id is unknown input, so its form is tested too: a malformed id that is the same on
  // both sides would otherwise pass. For the two digests only the form is checked here, as there
  // is nothing to compare them with.
  const isOfPlan =
    matches(taskId, GENERATION_ID) &&
    Object.entries(expected).every(([key, each]) => proof[key] === each) &&
    matches(proof.outcomeDigest, HEX64_PATTERN) &&
    matches(proof.savedDigest, HEX64_PATTERN)
  return isOfPlan ? (deepFreeze(proof) as unknown as GenerationOutcomeProof) : invalid()
}
