/*
 * Takes one chat turn from settings and request to a result. The model is resolved first, then
 * attachments are checked against what it can read, then the prompt is composed, and only then is
 * the turn handed to the route that picks a run for it. Each of these steps can end the turn with
 * an `ok: false` result before anything is sent. A successful result goes back with a diagnostic
 * that tells which persona, model and prompt size were used.
 */
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { modelSettingsForCloudRuntime, resolveModelConfigForCapability } from '#shared/models/cloud/model-choice.ts'
import type { ResolvedModelConfig } from '#shared/models/cloud/model-pool-types.ts'
import { resolveModelRouteSelection } from '#shared/models/cloud/model-route-selection.ts'
import type { AssistantId } from '#shared/settings/assistant-profile.ts'
import { asList, asRecord, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import type { AnswerEnvelope, ChatResult } from './answer-delivery.ts'
import { buildCloudPrompt, STYLE_PACK_VERSION, STYLE_PACKS } from './chat-prompt.ts'
import { runAssistantModelDeliveryV1, type AgentRunOptions, type ChatRouteNeeds } from './chat-route.ts'
import type { PromptUsage } from './prompt-usage.ts'

export interface AgentChat {
  /** The `model` block of the settings. */
  readonly modelSettings: unknown
  readonly cloudSettings: CloudSettings
  readonly request: UnknownRecord
  readonly assistantId?: AssistantId
  readonly options?: AgentRunOptions & {
    readonly signal?: AbortSignal
    /** Refuses by rejecting a prompt that is not the one that was recorded. */
    readonly onPromptPrepared?: (prepared: {
      readonly contextUsage?: PromptUsage['projection']
      readonly promptDigest?: string
    }) => Promise<unknown>
  }
  readonly onEnvelope?: (envelope: AnswerEnvelope) => void
}

const refused = (error: string, more: object = {}): ChatResult => ({ ok: false, error, ...more })
const MEDIA_REFUSALS = {
  image: '当前助手模型不能读取图片，请更换模型或移除图片。',
  video: '当前助手模型不能读取视频，请更换模型或移除视频。',
  audio: '当前助手模型不能读取音频，请更换模型或移除音频。',
} as const
const MEDIA_KINDS = ['image', 'video', 'audio'] as const

/**
 * Gives the first kind, in the order of `MEDIA_KINDS`, that is attached but not declared as
 * readable: with an image and a video and neither declared, the refusal speaks of the image. An
 * image needs exactly `true`, the others any truthy value.
 */
function unreadableMedium({ cloud }: ResolvedModelConfig, referenceAssets: unknown) {
  const attached = new Set(asList(referenceAssets).map((asset) => asRecord(asset).type))
  const inputs = asRecord(cloud?.inputCapabilities)
  return MEDIA_KINDS.find((kind) => attached.has(kind) && (kind === 'image' ? inputs.image !== true : !inputs[kind]))
}

/**
 * The line is passed on only if the user picked it. An empty `specId` counts as none, so the
 * model's default size takes its place.
 */
function nodeSettingsOf({ cloud, pool, poolItemId }: ResolvedModelConfig) {
  const choice = poolItemId ? pool.routeSelections?.[poolItemId] : undefined
  const { lineId, routingMode, specId } = resolveModelRouteSelection(cloud, choice)
  return withoutAbsent({
    lineId: routingMode === 'user_select' ? lineId : undefined,
    sizePreset: specId || cloud?.defaultSpecId || undefined,
  })
}

/** One turn with the assistant's model of the cloud service. */
export async function runAgentChat(needs: ChatRouteNeeds, chat: AgentChat): Promise<ChatResult> {
  const { assistantId = 'olvenna', cloudSettings, modelSettings, onEnvelope, options = {}, request } = chat
  const config = resolveModelConfigForCapability(modelSettingsForCloudRuntime(modelSettings, cloudSettings))
  if (config.accessType !== 'cloud') return refused('当前版本只支持Nimbrel托管模型。')
  const medium = unreadableMedium(config, request.referenceAssets)
  if (medium) return refused(MEDIA_REFUSALS[medium])

  const prepared = buildCloudPrompt(request, assistantId)
  // The caller gets one general message whatever the composer objected to; the delivery report in
  // the diagnostic is what is left to tell the cases apart.
  if (!prepared.ok) {
    const diagnostic = { actionContractDelivery: prepared.delivery }
    return refused('当前执行说明没有完整装载，本次没有修改画布。请重新发起当前步骤。', { diagnostic })
  }
  const { delivery, projection: contextUsage, prompt, promptDigest, truncated } = prepared
  if (request.modelPurpose === 'task') {
    // Awaited before delivery, so that a rejection stops the turn with nothing sent. It leaves
    // this function as a rejection, not as an `ok: false` result.
    await options.onPromptPrepared?.(withoutAbsent({ contextUsage, promptDigest }))
  }
  // The prompt travels twice, as the node's `input` and as `source`; both are set after the
  // request is spread, so they win over fields of the same name in it.
  const node = { id: `agent-chat-${Date.now()}`, input: prompt, generationSettings: nodeSettingsOf(config) }
  const result = await runAssistantModelDeliveryV1(
    needs,
    {
      cloudSettings,
      config,
      request,
      runtimeRequest: { ...request, node, source: prompt },
      ...(onEnvelope && { onEnvelope }),
      ...(options.signal && { signal: options.signal }),
    },
    options,
  )
  if (!result.ok) return result
  // The run's own diagnostic is spread first, so the fields set here win where names clash. A
  // failed result has already gone back unchanged.
  return {
    ...result,
    diagnostic: {
      ...asRecord(result.diagnostic),
      assistantId,
      assistantName: STYLE_PACKS[assistantId].name,
      cloudPromptLength: prompt.length,
      cloudPromptTruncated: truncated,
      actionContractDelivery: delivery,
      model: config.model,
      provider: 'tessary-cloud',
      stylePackVersion: STYLE_PACK_VERSION,
    },
  }
}
