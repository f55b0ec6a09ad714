/*
 * Seals one paid run as a plan, reads such a plan back, and makes the request that is sent for it.
 * Creation copies the input, checks target, scope, query, request and summary, then derives the
 * run's identity and takes a digest over the whole. Reading sends the stored input members through
 * creation again and compares the two plans, so the rules for a stored plan are those for a new
 * one. The request is then the plan's own with the identity added, or a recovery of a task that is
 * already known. Failures share one error code and differ by their reason.
 */
import type { UnquotedSummary } from '#shared/assistant/facades/types.ts'
import { isTranscription } from '#shared/assistant/facades/generation.ts'
import type { AssistantRunIdentity } from '#shared/assistant/generation/types.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import type { NodeExecutionRequest } from '#shared/generation/requests/types.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { runScope, type RunScope } from '#shared/kit/runtime-scopes.ts'
import { asList, asRecord, isOneOf, isRecord, pickMembers, type UnknownRecord } from '#shared/kit/values.ts'
import { copyAssistantCanvasQueryDataV2 } from '../../context/cloud-captures/capture-rules.ts'
import { RUN_GENERATION_TOOL_NAME } from '../catalogue/tool-names.ts'
import { sameCanonical } from '../schema/fields.ts'
import type { GenerationCost } from './generation-cost.ts'

// One paid run of one node, down to the request that is sent. Its identity follows from the tool call: however often the
// call is taken up again, it can pay for no second run.

export const GENERATION_PLAN_SCHEMA = 'assistant-provider-canvas-generation-plan-v2'
export const GENERATION_TOOL = RUN_GENERATION_TOOL_NAME
export const GENERATION_CAPABILITY = 'canvas-run-generation-v2'
/**
 * Serves for action, node and task ids alike: 1 to 180 characters, so an empty text, a blank or a
 * slash does not pass.
 */
export const GENERATION_ID = /^[A-Za-z0-9_.:-]{1,180}$/
const NODE_REF = /^node-[0-9a-f]{48}$/
const MAX_BYTES = 262_144
/**
 * Unlike the limit above, which is for the copy of the whole plan, this and the next two count the
 * characters of single texts.
 */
const MAX_SOURCE = 32_768
const MAX_SIGNATURE = 131_072
const MAX_WORKFLOW_KEY = 4096

type Reason =
  | 'invalid-plan'
  | 'invalid-fields'
  | 'invalid-arguments'
  | 'invalid-target'
  | 'invalid-query'
  | 'request-target-mismatch'
  | 'new-plan-has-recovery-task'
  | 'invalid-text'
  | 'transcription-reference-missing'
  | 'invalid-run-index'
  | 'too-many-references'
  | 'image-commit-binding-mismatch'
  | 'unsupported-media-commit-binding'
  | 'invalid-confirmation-summary'
  | 'plan-digest-mismatch'
  | 'invalid-task-id'
  | 'owner-result-not-data'
  | 'owner-result-prototype'
  | 'owner-result-accessor'
  | 'owner-result-policy'
  | 'owner-asset-accessor'
  | 'invalid-owner-assets'
  | 'invalid-progress'
  | 'invalid-state'
  | 'invalid-outcome-proof'
  | 'invalid-execution-options'
  | 'active-plan-identity-changed'
  | 'claim-not-durable'
  | 'durable-stage-readback-mismatch'
  | 'formal-production-port-missing'
  | 'generation-storage-grant-unavailable'

/**
 * Returns never, so a caller can end a branch with it. The reason is also put on the error as a
 * member, which lets code tell failures apart without reading the message.
 */
export function failGeneration(reason: Reason = 'invalid-plan'): never {
  throw Object.assign(codedError('ASSISTANT_CANVAS_GENERATION_V2_INVALID', reason), { reason })
}

const fields = <const Key extends string, const Optional extends string = never>(
  value: unknown,
  keys: readonly Key[],
  optional: readonly Optional[] = [],
) => exactRecord(value, keys, () => failGeneration('invalid-fields'), optional)

/**
 * Blanks alone are no text, yet they do count towards the length, which is taken before trimming.
 */
const isText = (value: unknown, maxLength: number) =>
  typeof value === 'string' && value.trim() !== '' && value.length <= maxLength

export interface GenerationArguments {
  readonly nodeRef: string
  readonly snapshotDigest: string
  readonly nodeDigest: string
  /** Helps to find the card; it permits nothing. */
  readonly confirmationId?: string
}

export function cleanGenerationArgumentsV2(value: unknown): GenerationArguments {
  const invalid = () => failGeneration('invalid-arguments')
  const args = exactRecord(value, ['nodeRef', 'snapshotDigest', 'nodeDigest'], invalid, ['confirmationId'])
  // The confirmation id may be absent, but a wrong one still spoils the arguments.
  const areSound =
    matches(args.nodeRef, NODE_REF) &&
    matches(args.snapshotDigest, HEX64_PATTERN) &&
    matches(args.nodeDigest, HEX64_PATTERN) &&
    (args.confirmationId === undefined || matches(args.confirmationId, /^confirm-[0-9a-f]{48}$/))
  return areSound ? (Object.freeze({ ...args }) as unknown as GenerationArguments) : invalid()
}

export interface GenerationQuery {
  readonly nodeRef: string
  readonly nodeDigest: string
  readonly snapshotDigest: string
  readonly catalogDigest: string
}

export interface GenerationPlanInput {
  readonly actionId: string
  readonly scope: RunScope
  readonly query: GenerationQuery
  readonly nodeId: string
  readonly kind: MediaKind
  readonly request: Omit<NodeExecutionRequest, 'executionIdentity'>
  readonly confirmationSummary: Omit<UnquotedSummary, 'cost'> & { readonly cost: GenerationCost }
}

export interface GenerationPlan extends GenerationPlanInput {
  readonly schema: typeof GENERATION_PLAN_SCHEMA
  readonly toolName: string
  readonly permission: string
  readonly riskClass: 'paid-external'
  readonly executionIdentity: AssistantRunIdentity
  readonly settlementIdentity: string
  readonly planDigest: string
}

/**
 * What creation takes in, and at the same time what reading picks out of a stored plan. The
 * further keys below are derived, so they are compared and not used as input.
 */
const INPUT_KEYS = ['actionId', 'scope', 'query', 'nodeId', 'kind', 'request', 'confirmationSummary'] as const
const PLAN_KEYS = [
  ...INPUT_KEYS,
  'schema',
  'toolName',
  'permission',
  'riskClass',
  'executionIdentity',
  'settlementIdentity',
  'planDigest',
] as const
/**
 * The order matters: assertRequest requires the first three and takes the rest as optional. An
 * optional key belongs after "runIndex".
 */
export const REQUEST_KEYS = [
  'node',
  'source',
  'runIndex',
  'agentTitle',
  'incomingNodeTitles',
  'modelTitle',
  'referenceAssets',
  'skillTitle',
  'generationCommitBinding',
] as const
/**
 * Split in the same way, after the fourth key.
 */
export const REQUEST_NODE_KEYS = [
  'id',
  'kind',
  'nodeView',
  'generationSettings',
  'agentId',
  'assets',
  'input',
  'modelId',
  'modelMode',
  'note',
  'output',
  'prompt',
  'skillId',
  'title',
] as const

/**
 * Makes sure that the request is a fresh run of the very node and kind that the plan names, since
 * this request is what later gets sent.
 */
function assertRequest(value: unknown, nodeId: unknown, kind: unknown): void {
  const request = fields(value, REQUEST_KEYS.slice(0, 3), REQUEST_KEYS.slice(3)) as UnknownRecord
  const node = fields(request.node, REQUEST_NODE_KEYS.slice(0, 4), REQUEST_NODE_KEYS.slice(4)) as UnknownRecord
  const settings = node.generationSettings
  // The node inside the request repeats the id and kind of the plan, and both must agree. A node
  // in another view, with a custom model mode or without a settings record is refused too.
  const isOfTarget =
    node.id === nodeId &&
    node.kind === kind &&
    node.nodeView === 'content' &&
    node.modelMode !== 'custom' &&
    isRecord(settings) &&
    !Array.isArray(settings)
  if (!isOfTarget) failGeneration('request-target-mismatch')
  // Asks for the key and not for its value, so even an undefined one fails. A plan stands for a
  // new run; the task id comes in only when the request is made for a recovery.
  if (['recoverTaskId', 'runAsyncTaskId'].some((key) => Object.hasOwn(settings as object, key))) {
    failGeneration('new-plan-has-recovery-task')
  }
  const { generationCommitBinding: binding, referenceAssets, runIndex, source } = request
  const transcribes = kind === 'audio' && isTranscription(settings as UnknownRecord)
  // A transcription works from its audio, so its source may be empty and only has to be a text
  // within the limit. For the other runs a blank source is an error.
  const isSource = transcribes ? typeof source === 'string' && source.length <= MAX_SOURCE : isText(source, MAX_SOURCE)
  if (!isSource) failGeneration('invalid-text')
  const assets = asList(referenceAssets).map(asRecord)
  // The counterpart of the empty source: at least one reference must be audio and have a path or a
  // url.
  if (transcribes && !assets.some(({ path, type, url }) => type === 'audio' && Boolean(path || url))) {
    failGeneration('transcription-reference-missing')
  }
  // Whole numbers from 0 to 1000000 pass, both ends included; -1 and 1.5 do not.
  if (!Number.isInteger(runIndex) || (runIndex as number) < 0 || (runIndex as number) > 1_000_000) {
    failGeneration('invalid-run-index')
  }
  // Looks at the raw value as well, because the assets above have already been through asList. A
  // missing list is fine, anything else must be an array of at most 64.
  if (assets.length > 64 || (referenceAssets !== undefined && !Array.isArray(referenceAssets))) {
    failGeneration('too-many-references')
  }
  assertCommitBinding(binding, nodeId, kind)
}

/** Only a picture is installed by the main process alone. */
function assertCommitBinding(value: unknown, nodeId: unknown, kind: unknown): void {
  // For video and audio the binding must be absent, for an image it is required with exactly the
  // four members below.
  if (kind !== 'image') {
    if (value !== undefined) failGeneration('unsupported-media-commit-binding')
    return
  }
  const binding = fields(value, ['nodeId', 'nodeType', 'inputSignature', 'workflowScopeKey'])
  // Ties the binding to the node of the plan, so that the picture cannot be meant for another one.
  if (binding.nodeId !== nodeId || binding.nodeType !== 'image') failGeneration('image-commit-binding-mismatch')
  const areTexts = isText(binding.inputSignature, MAX_SIGNATURE) && isText(binding.workflowScopeKey, MAX_WORKFLOW_KEY)
  if (!areTexts) failGeneration('invalid-text')
}

function assertConfirmationSummary(value: unknown): void {
  const summary = fields(
    value,
    ['nodeTitle', 'modelTitle', 'specLabel', 'inputSummary', 'cost'],
    ['replacesExistingOutput'],
  )
  const cost = fields(summary.cost, ['quoteKind'], ['costPoints'])
  const { inputSummary, modelTitle, nodeTitle, replacesExistingOutput, specLabel } = summary
  if (![nodeTitle, modelTitle, specLabel].every((title) => isText(title, 160)) || !isText(inputSummary, 1000)) {
    failGeneration('invalid-text')
  }
  const { costPoints, quoteKind } = cost
  // Without a quote there must be no figure at all, not even 0. With one, the figure must be
  // finite and not negative: "exact" with 12 passes, "unavailable" with 12 fails.
  const isCost =
    quoteKind === 'unavailable'
      ? costPoints === undefined
      : isOneOf(quoteKind, ['exact', 'minimum', 'estimated']) &&
        Number.isFinite(costPoints) &&
        (costPoints as number) >= 0
  if (!isCost || !isOneOf(replacesExistingOutput, [undefined, true, false])) {
    failGeneration('invalid-confirmation-summary')
  }
}

/**
 * Used for new and for stored plans, so a stricter rule here also refuses plans that were stored
 * before it.
 */
export function createAssistantProviderCanvasGenerationPlanV2(value: GenerationPlanInput): GenerationPlan {
  // The copy comes first, so that the checks, the digest and the returned plan all work on the
  // same data, whatever the caller does with its own object later.
  const input = fields(copyAssistantCanvasQueryDataV2(value, MAX_BYTES), INPUT_KEYS)
  const { actionId, confirmationSummary, kind, nodeId, request } = input
  const isTarget =
    matches(actionId, GENERATION_ID) && matches(nodeId, GENERATION_ID) && isOneOf(kind, ['image', 'video', 'audio'])
  if (!isTarget) failGeneration('invalid-target')
  const scope = runScope(input.scope)
  const query = fields(input.query, ['nodeRef', 'nodeDigest', 'snapshotDigest', 'catalogDigest'])
  const digests = [query.nodeDigest, query.snapshotDigest, query.catalogDigest]
  if (!matches(query.nodeRef, NODE_REF) || !digests.every((each) => matches(each, HEX64_PATTERN))) {
    failGeneration('invalid-query')
  }
  assertRequest(request, nodeId, kind)
  assertConfirmationSummary(confirmationSummary)
  // Only the action id and the scope go in. Another price or another prompt under the same action
  // id changes the plan digest but not this identity, so it still counts as the same run.
  const identity = digest('assistant-canvas-generation-identity-v2', { actionId, scope }).slice(0, 40)
  const generationAttemptId = `assistant-attempt-${identity}`
  // The cleaned scope has to follow the input, or the raw one would stay in the plan. The
  // settlement identity is the attempt id itself, not a second derived value.
  const plan = {
    schema: GENERATION_PLAN_SCHEMA,
    toolName: GENERATION_TOOL,
    permission: GENERATION_CAPABILITY,
    riskClass: 'paid-external',
    ...input,
    scope,
    executionIdentity: { executionRequestId: `assistant-generation-${identity}`, generationAttemptId },
    settlementIdentity: generationAttemptId,
  }
  // The digest is taken before it is added, so it covers every member but itself.
  return deepFreeze({ ...plan, planDigest: digest(GENERATION_PLAN_SCHEMA, plan) }) as unknown as GenerationPlan
}

/** Builds a stored plan again; whatever was changed in it shows. */
export function readGenerationPlanV2(value: unknown): GenerationPlan {
  const stored = fields(copyAssistantCanvasQueryDataV2(value, MAX_BYTES), PLAN_KEYS)
  // Identity and digest are left behind here and worked out anew. If a stored cost was changed
  // from 12 to 10, the new plan gets another digest than the stored one, and the comparison below
  // fails.
  const plan = createAssistantProviderCanvasGenerationPlanV2(
    pickMembers(stored, INPUT_KEYS) as unknown as GenerationPlanInput,
  )
  // Hands out the plan that was built again, which is deeply frozen, and not the stored copy.
  return sameCanonical(stored, plan) ? plan : failGeneration('plan-digest-mismatch')
}

/** With the id of a task the request only asks what became of it: nothing is paid again. */
export function generationExecutionRequestV2(plan: GenerationPlan, taskId = ''): NodeExecutionRequest {
  // An empty task id asks for the first run, any other must be well formed and asks for a
  // recovery. The plan itself is left as it is in both cases.
  const { executionIdentity, request } = plan
  if (taskId === '') return deepFreeze({ ...request, executionIdentity }) as NodeExecutionRequest
  if (!matches(taskId, GENERATION_ID)) failGeneration('invalid-task-id')
  // Adds the key that assertRequest refuses in a plan. The settings are copied first, because
  // those of the plan are frozen.
  const generationSettings = { ...request.node.generationSettings, recoverTaskId: taskId }
  // The task is named in the settings and again as the expected task of the identity, which
  // isRunOfPlan can later compare with the task of the result. The spread of the node must come
  // before the new settings, or the old ones would win.
  return deepFreeze({
    ...request,
    node: { ...request.node, generationSettings },
    executionIdentity: { ...executionIdentity, expectedTaskId: taskId },
    recoverOnly: true,
  }) as NodeExecutionRequest
}

/**
 * A transcription has the kind "audio" but gives text, so whoever judges a result needs this finer
 * answer and not the kind of the node.
 */
export const generationPlanOutputKindV2 = ({ kind, request }: GenerationPlan): MediaKind | 'audio-transcription' =>
  kind === 'audio' && isTranscription(request.node.generationSettings) ? 'audio-transcription' : kind
