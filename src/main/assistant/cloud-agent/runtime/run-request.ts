/*
 * Translates between the loosely typed input of the chat and the checked values a run needs, in
 * both directions. Reading takes each value from its untyped record and gives one complete request
 * or null, with no partial result. The way back builds such input from a stored identity and start
 * descriptor, so that a resumed run passes through the same reading and computing as a new one.
 */
import { orNull } from '#shared/kit/records.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { asText, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import {
  type CloudProcessStreamCapability,
  normalizeCloudProcessStreamCapability,
} from '#shared/models/cloud/assistant-context.ts'
import type { ProjectionContext } from '../items/event-projector.ts'
import { localRuntimeIdV1, plainRuntimeRecordV1 } from '../items/runtime-checks.ts'
import type { ProviderProcessRunState, ProviderStartDescriptor } from '../types.ts'

/** As the chat hands it on. */
export interface RunInput extends Pick<ProjectionContext, 'onEnvelope' | 'advanceProviderContinuation'> {
  readonly request: unknown
  /** The same request with its whole prompt. */
  readonly runtimeRequest: unknown
  readonly config: unknown
  readonly cloudSettings: unknown
  readonly drainEnvelopes: () => Promise<void>
  readonly onProgress?: (reason: string) => unknown
  readonly signal?: AbortSignal
}

export interface RunRequest {
  readonly scope: RunScope
  readonly requestId: string
  readonly request: UnknownRecord
  readonly cloud: UnknownRecord
  readonly appId: string
  readonly modelId: string
  readonly capability: CloudProcessStreamCapability
  readonly prompt: string
  readonly account: { readonly baseUrl: string; readonly accessToken: string }
}

/**
 * Whatever is no plain record counts as an empty one, so the reads below find undefined and do not
 * throw.
 */
const recordOr = (value: unknown): UnknownRecord => plainRuntimeRecordV1(value) ?? {}

/** Null for what is no task of a run on the service. */
export function readRunRequest(input: RunInput): RunRequest | null {
  const request = recordOr(input.request)
  const cloud = recordOr(recordOr(input.config).cloud)
  const { accessToken, baseUrl } = recordOr(input.cloudSettings)
  const scope = orNull(() => runScope(request.streamScope))
  const requestId = orNull(() => localRuntimeIdV1(request.requestId, 'request id'))
  const capability = normalizeCloudProcessStreamCapability(cloud.processStream)
  const [appId, modelId] = [trimmedText(cloud.appId), trimmedText(cloud.modelId)]
  // The prompt comes from the runtime request, not from `request`. It is not trimmed, so its
  // spaces stay part of what is sent and digested.
  const prompt = asText(recordOr(input.runtimeRequest).source)
  const account = { baseUrl: trimmedText(baseUrl), accessToken: trimmedText(accessToken) }
  // This is a chain of texts and not a boolean: when all are present its value is the access
  // token. Use it as a condition and do not log or return it.
  const isTask = request.modelPurpose === 'task' && appId && modelId && prompt && account.baseUrl && account.accessToken
  // One absent part is enough for null, be it the scope, the id, the capability or a blank model
  // id, and the caller is not told which.
  return scope && requestId && capability && isTask
    ? { scope, requestId, request, cloud, appId, modelId, capability, prompt, account }
    : null
}

/** The request of a stored run again, for whoever goes on with it: it comes to the same identity. */
export function requestOfStoredRun(
  { identity }: Pick<ProviderProcessRunState, 'identity'>,
  start: ProviderStartDescriptor,
): Pick<RunInput, 'request' | 'runtimeRequest' | 'config'> {
  // What has its own place in the result is taken out here, and the rest goes back into the
  // request as it was granted. The body digest is dropped because it is computed again from the
  // request body.
  const {
    appId,
    contextTokens,
    inputTokenBudget,
    modelId,
    prompt,
    requestBodyDigest: _body,
    taskType,
    ...granted
  } = start
  const { capability, requestId, scope } = identity
  // Scope and id are written after the spread, so the identity's values win over any of the same
  // name. The purpose is set because `readRunRequest` turns down everything but 'task'.
  const request = { ...granted, streamScope: scope, requestId, modelPurpose: 'task' }
  const model = { appId, modelId, contextTokens, inputTokenBudget }
  // The account is not part of the result: whoever resumes the run has to add current
  // `cloudSettings`.
  return {
    request,
    runtimeRequest: { ...request, source: prompt },
    config: { cloud: { ...model, processStream: capability, allowedTaskTypes: [taskType] } },
  }
}
