/*
 * Chooses how a prepared turn is run. A task on a model with a usable process stream goes to the
 * agent coordinator; other turns go to the ordinary text run. Once a turn is meant for the
 * coordinator it does not fall back on the text run: what stands in the way comes back as a
 * refusal.
 */
import { normalizeCloudProcessStreamCapability } from '#shared/models/cloud/assistant-context.ts'
import { asList } from '#shared/kit/values.ts'
import {
  runAssistantCloudRuntimeDelivery,
  type ChatDelivery,
  type ChatResult,
  type ChatRuns,
} from './answer-delivery.ts'

/**
 * With `never` parameters a function of any signature fits, which is enough because these are
 * passed on and not called here.
 */
type Continue = (...values: never[]) => unknown

/** Handed through to the run of a cloud agent. */
export interface AgentRunOptions {
  readonly advanceProviderContinuation?: Continue
  readonly drainProviderEnvelopes?: Continue
  readonly onProviderProgress?: Continue
}

export interface AgentRun extends ChatDelivery {
  readonly advanceProviderContinuation?: Continue
  readonly drainEnvelopes?: Continue
  readonly onProgress?: Continue
}

/** Runs a task's turn as a run of the cloud agent. */
export interface AgentRunCoordinator {
  readonly run: (run: AgentRun) => Promise<{ readonly handled: boolean; readonly result?: ChatResult }>
}

export interface ChatRouteNeeds {
  readonly runs: ChatRuns
  readonly providerProcessStream?: AgentRunCoordinator
}

/**
 * Frozen because the same two objects are returned to every refused caller.
 */
const refusal = (error: string): ChatResult =>
  Object.freeze({ ok: false, code: 'PROVIDER_STREAM_CAPABILITY_UNAVAILABLE', error })
const NOT_CONNECTED = refusal('当前模型的实时过程能力没有安全连接，本次没有发起请求。')
const NO_MEDIA = refusal('当前助手通道尚未开放图片、视频和音频输入，本次没有向模型发送素材。')

export async function runAssistantModelDeliveryV1(
  { providerProcessStream, runs }: ChatRouteNeeds,
  delivery: ChatDelivery,
  { advanceProviderContinuation, drainProviderEnvelopes, onProviderProgress }: AgentRunOptions = {},
): Promise<ChatResult> {
  const { config, request } = delivery
  const capability = normalizeCloudProcessStreamCapability(config.cloud?.processStream)
  if (request.modelPurpose !== 'task' || !capability) return runAssistantCloudRuntimeDelivery(runs, delivery)
  if (!providerProcessStream) return NOT_CONNECTED
  // Any attachment is refused on this route, even of a kind that the model itself can read.
  if (asList(request.referenceAssets).length > 0) return NO_MEDIA
  // Two callbacks change their names on the way: `drainProviderEnvelopes` becomes `drainEnvelopes`
  // and `onProviderProgress` becomes `onProgress`.
  const { handled, result } = await providerProcessStream.run({
    ...delivery,
    ...(advanceProviderContinuation && { advanceProviderContinuation }),
    ...(drainProviderEnvelopes && { drainEnvelopes: drainProviderEnvelopes }),
    ...(onProviderProgress && { onProgress: onProviderProgress }),
  })
  return handled && result ? result : NOT_CONNECTED
}
