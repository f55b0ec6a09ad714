/*
 * Computes everything a run starts with from its request: the frozen body, the digests, the
 * identity and the descriptor that is stored for a later resume. The body is frozen first, because
 * its digest goes into the request digest, which in turn goes into the identity. The function
 * reads no clock and makes no random ids, so equal input gives equal output. A field that varies
 * between attempts must therefore stay out of the digested values.
 */
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asText, type UnknownRecord } from '#shared/kit/values.ts'
import {
  type CloudInputTokenBudget,
  cloudInputTokenBudgetMatchesContextTokens,
  type CloudProcessStreamCapability,
  normalizeCloudInputTokenBudget,
  normalizeCloudModelContextTokens,
} from '#shared/models/cloud/assistant-context.ts'
import type { ToolDeclaration } from '../catalogue/types.ts'
import {
  createFrozenProviderStartRequestV1,
  type FrozenProviderStartRequest,
  type ProviderTaskInput,
} from '../client/start-request.ts'
import { cleanAssistantProviderToolCatalogBinding } from '../schema/catalog-binding.ts'
import { generationKeyOf } from '../store/generations.ts'
import type { ProviderProcessRunIdentity, ProviderStartDescriptor } from '../types.ts'

// What a run is started with, computed from the request alone. A later attempt comes to the same values: by them the
// stores know a repeated preparation, and refuse a changed one.

export interface RuntimeToolGrant {
  readonly toolDeclarations: readonly ToolDeclaration[]
  readonly toolNames: readonly string[]
  readonly actionPermissions: readonly string[]
}

export interface RuntimeInputSource extends RuntimeToolGrant {
  readonly request: UnknownRecord
  /** The model's, from the settings. */
  readonly cloud: UnknownRecord
  readonly prompt: string
  readonly appId: string
  readonly modelId: string
  readonly capability: CloudProcessStreamCapability
  readonly clientRunId: string
  readonly scope: RunScope
  readonly requestId: string
  /**
   * Comes from outside and not from a clock here, so a later attempt can give the same
   * `createdAt`. It is in the identity but is not a field of the request digest.
   */
  readonly owningCreatedAt: number
}

export interface ProcessRuntimeInput {
  readonly frozenRequest: FrozenProviderStartRequest
  readonly generationKey: string
  /**
   * Present even when the budget is null, so the two have to be checked separately.
   */
  readonly contextTokens?: number
  readonly inputTokenBudget: CloudInputTokenBudget | null
  readonly modelCallRef: string
  readonly requestDigest: string
  readonly taskInput: ProviderTaskInput
  readonly processIdentity: ProviderProcessRunIdentity
  readonly startDescriptor: ProviderStartDescriptor
}

const TASK_TYPE = 'assistant.chat'

/**
 * Runs before anything is computed. A missing, empty or non-list value passes as no media, and one
 * entry is enough to refuse. Callers can tell the case by the error's `code`.
 */
function refuseMedia({ referenceAssets }: UnknownRecord): void {
  if (!Array.isArray(referenceAssets) || referenceAssets.length === 0) return
  const text = 'Process media input requires the negotiated Spec115 transport'
  throw Object.assign(new Error(text), { code: 'PROVIDER_STREAM_CAPABILITY_UNAVAILABLE' })
}

/** The members of `record` that are texts, empty ones included. */
const textsOf = <const Key extends string>(record: UnknownRecord, keys: readonly Key[]) =>
  Object.fromEntries(keys.flatMap((key) => (typeof record[key] === 'string' ? [[key, record[key]]] : []))) as Partial<
    Record<Key, string>
  >

/** A budget that does not add up counts as none: whether a run may start without one is not decided here. */
function budgetOf(cloud: UnknownRecord) {
  const contextTokens = normalizeCloudModelContextTokens(cloud.contextTokens)
  const budget = normalizeCloudInputTokenBudget(cloud.inputTokenBudget)
  const fits = budget && cloudInputTokenBudgetMatchesContextTokens(contextTokens, budget)
  // Three cases end in null: no budget, one that cannot be normalised, and one made for another
  // context size. A budget for 8192 tokens beside a model with 8193 is such a mismatch.
  return { contextTokens, inputTokenBudget: fits ? budget : null }
}

export function createAssistantProviderProcessRuntimeInputV1(input: RuntimeInputSource): ProcessRuntimeInput {
  const { actionPermissions, appId, capability, clientRunId, modelId, prompt, request, requestId, scope } = input
  const { toolDeclarations, toolNames } = input
  refuseMedia(request)
  const binding = cleanAssistantProviderToolCatalogBinding(request)
  const { contextTokens, inputTokenBudget } = budgetOf(input.cloud)
  // The member is left out for an empty list, so a run without tools has a body with the prompt
  // alone.
  const taskInput = { prompt, ...(toolDeclarations.length > 0 && { tools: toolDeclarations }) }
  const frozenRequest = createFrozenProviderStartRequestV1({
    appId,
    taskType: TASK_TYPE,
    modelId,
    taskInput,
    streamProtocol: capability.protocol,
    clientRunId,
  })
  const modelCallRef = asText(request.modelCallRef)
  // An empty reference gives an empty key, not a key computed from nothing, which calls without a
  // reference would otherwise share within a scope.
  const generationKey = modelCallRef && generationKeyOf(scope, modelCallRef)
  const safeCanvasSummary = (request.safeCanvasSummary ?? {}) as UnknownRecord
  // Used twice, for the digest and for the stored descriptor, so that both speak of the same
  // grant. A field added here changes the request digest of every run, stored ones included. The
  // `toolGrantDigest` inside is the text the request brought, unlike the one computed over the
  // whole grant below.
  const grant = {
    ...binding,
    toolDeclarations,
    toolNames,
    actionPermissions,
    safeCanvasSummary,
    ...textsOf(request, ['assistantModeId', 'toolGrantDigest']),
  }
  const { publicBodyDigest: requestBodyDigest } = frozenRequest
  // Context size and budget travel as a pair. Without a budget this is null, and null is then what
  // gets digested.
  const budget = inputTokenBudget && { contextTokens: contextTokens!, inputTokenBudget }
  // Two preparations count as the same when this agrees. Prompt and grant go in as digests of
  // their own, each under its own label. The model call reference is not listed as a field here:
  // it is kept in the identity beside the generation key.
  const requestDigest = digest('assistant-provider-process-request-v1', {
    scope,
    requestId,
    appId,
    modelId,
    taskType: TASK_TYPE,
    promptDigest: digest('assistant-provider-process-prompt-v1', { prompt }),
    toolGrantDigest: digest('assistant-provider-tool-grant-v1', grant),
    capability,
    requestBodyDigest,
    inputBudget: budget,
  })
  // Key and reference are added together or not at all, so an identity never has an empty
  // generation key.
  const processIdentity = {
    scope,
    requestId,
    clientRunId,
    requestDigest,
    capability,
    createdAt: input.owningCreatedAt,
    ...(generationKey && { generationKey, modelCallRef }),
  }
  // Holds what `requestOfStoredRun` needs to rebuild the request, the full prompt included, since
  // a digest could not be turned back. Absent texts stay absent and empty ones stay empty, or the
  // rebuilt request would differ from the first.
  const startDescriptor: ProviderStartDescriptor = {
    ...grant,
    appId,
    modelId,
    taskType: TASK_TYPE,
    prompt,
    actionContract: asText(request.actionContract),
    toolDeclarations: toolDeclarations as unknown as readonly UnknownRecord[],
    ...(budget && { ...budget, requestBodyDigest }),
    ...textsOf(request, ['modelCallRef', 'finalItemId']),
  }
  // The parts are shared between several results, such as the grant's lists and the capability, so
  // a later change to one would make it disagree with digests already taken.
  return deepFreeze({
    frozenRequest,
    generationKey,
    ...(contextTokens !== undefined && { contextTokens }),
    inputTokenBudget,
    modelCallRef,
    requestDigest,
    taskInput,
    processIdentity,
    startDescriptor,
  })
}
