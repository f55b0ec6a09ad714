import { sha256 } from '#primitives'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { failClient } from './client-error.ts'

export const MAX_REQUEST_BODY_BYTES = 16_777_216

export interface ProviderTaskInput {
  readonly prompt: string
  /** Absent when there are none. */
  readonly tools?: readonly UnknownRecord[]
}

export interface StartRequestInput {
  readonly appId: string
  readonly taskType: string
  readonly modelId: string
  readonly taskInput: ProviderTaskInput
  readonly streamProtocol: string
  readonly clientRunId: string
}

/** The start of a run to the last byte. What was counted and recorded is what is sent. */
export interface FrozenProviderStartRequest {
  readonly schema: 'provider-start-request-v1'
  readonly clientRunId: string
  readonly publicBodyText: string
  readonly publicBodyDigest: string
  readonly promptDigest: string
  readonly toolGrantDigest: string
}

export function createFrozenProviderStartRequestV1(input: StartRequestInput): FrozenProviderStartRequest {
  const { appId, taskType, modelId, taskInput, streamProtocol, clientRunId } = input
  const { prompt, tools = [] } = taskInput
  const publicBodyText = JSON.stringify({
    appId,
    capability: 'assistant',
    taskType,
    modelId,
    input: { prompt, ...(tools.length > 0 && { tools }) },
    stream: true,
    streamProtocol,
    clientRunId,
  })
  if (Buffer.byteLength(publicBodyText) > MAX_REQUEST_BODY_BYTES) failClient('PROVIDER_STREAM_REQUEST_INVALID')
  return Object.freeze({
    schema: 'provider-start-request-v1',
    clientRunId,
    publicBodyText,
    publicBodyDigest: sha256(publicBodyText),
    promptDigest: sha256(prompt),
    toolGrantDigest: sha256(JSON.stringify(tools)),
  })
}
