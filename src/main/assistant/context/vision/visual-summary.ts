/*
 * Asks the assistant's model to describe one picture and returns either a summary record or a
 * worded refusal. summarizeVisualAsset first resolves the model and checks what can be known
 * without a call: name, image capability, cover of a video, key and address. It then takes one of
 * two ways, through the cloud runtime with the picture as a reference, or straight to the user's
 * own model with the bytes loaded here. Both return plain text that readVisualSummary parses, and
 * errors thrown on either way end as a failed answer.
 */
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { modelSettingsForCloudRuntime, resolveModelConfigForCapability } from '#shared/models/cloud/model-choice.ts'
import type { ResolvedModelConfig } from '#shared/models/cloud/model-pool-types.ts'
import { asList, asRecord, asText, trimmedText, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import type { CloudRuntime } from '#main/generation/runs/task/register.ts'
import { originalMediaBytes } from '#main/media/inputs/original-media-bytes.ts'
import type { RemoteMediaReader } from '#main/media/inputs/remote-media-bytes.ts'
import { detectImageMimeType } from '#main/media/types/generated-media-validation.ts'
import { withoutCharges } from '../chat/answer-delivery.ts'
import { askDirectModel, type Picture } from './direct-vision.ts'
import {
  readableVisionError,
  readVisualSummary,
  type FailedVisualSummary,
  type VisualSummary,
} from './summary-record.ts'

const MAX_PICTURE_BYTES = 20 * 1024 * 1024

export interface VisionNeeds extends Pick<CloudRuntime, 'runCloudRuntime'> {
  readonly readRemote: RemoteMediaReader
}

export type VisualSummaryAnswer =
  | { readonly ok: true; readonly model: string; readonly summary: VisualSummary }
  | { readonly ok: false; readonly error: string; readonly summary?: FailedVisualSummary }

/** `asset` as the page's grant resolved it: owned bytes, a public address or embedded data. */
interface VisionRequest {
  readonly asset: UnknownRecord
  readonly nodeId: string
  readonly nodeTitle: string
  readonly sourceAssetIds: readonly unknown[]
}

/**
 * Owned bytes, an address or embedded data each suffice. For a video these stand for its cover, so
 * their absence means that there is no frame to look at.
 */
const hasPicture = ({ __mainOwnedBytes: bytes, dataUrl, url }: UnknownRecord) => Boolean(bytes || url || dataUrl)

function promptFor({ asset, nodeTitle }: VisionRequest): string {
  const { height, type, width } = asset
  return [
    '请用中文概括这张视觉素材，返回严格 JSON，不要 Markdown。',
    '字段：summary, subjects, scene, style, composition, lighting, color, motion。',
    'summary 控制在 80 字以内，subjects 是短词数组。看不确定的地方不要编造。',
    `节点标题：${nodeTitle || '未命名'}`,
    `素材类型：${asText(type) || 'image'}`,
    ...(width && height ? [`尺寸：${Number(width)}x${Number(height)}`] : []),
  ].join('\n')
}

/**
 * Takes the first text that is not blank, so the order of the arguments is the order of
 * preference: a title of spaces falls through to the next one.
 */
const label = (...texts: unknown[]) => (texts.map(trimmedText).find(Boolean) ?? '视觉参考').slice(0, 80)

async function askCloudModel(
  { runCloudRuntime }: VisionNeeds,
  cloud: CloudSettings,
  model: ResolvedModelConfig,
  request: VisionRequest,
): Promise<string> {
  if (!cloud.accessToken) throw new Error('请先登录Nimbrel后再使用图片理解。')
  const { asset, nodeId, nodeTitle } = request
  const { __mainOwnedBytes, dataUrl, id, mimeType, title, url } = asset
  // The type is fixed to image even when the asset is a video, because what is sent then is the
  // cover. Absent fields are left out of the reference.
  const reference = withoutAbsent({
    __mainOwnedBytes,
    dataUrl,
    url,
    mimeType,
    id: (trimmedText(id) || `visual-reference-${Date.now()}`).slice(0, 80),
    referenceLabel: label(nodeTitle, title),
    title: label(title, nodeTitle),
    type: 'image',
  })
  // One prompt serves as the node's input and as the source of the run, so the two cannot differ.
  const input = promptFor(request)
  const generationSettings = withoutAbsent({ sizePreset: model.cloud?.defaultSpecId })
  const node = { id: `visual-summary-${nodeId || Date.now()}`, input, generationSettings }
  const item = withoutAbsent({ ...model, id: model.poolItemId })
  const answer = await runCloudRuntime(cloud, item, { node, referenceAssets: [reference], source: input })
  if (!answer.ok) throw new Error(answer.error || '视觉识别失败。')
  // The cloud's output may carry a line about charges, which is no part of the description and is
  // taken off before parsing.
  return withoutCharges(asText(answer.output))
}

async function readPicture({ readRemote }: VisionNeeds, asset: UnknownRecord): Promise<Picture> {
  const address = trimmedText(asset.url)
  const download = () =>
    readRemote(address, { maxBytes: MAX_PICTURE_BYTES }).catch((cause: unknown) => {
      // A cause without a status counts as 200, and 200 adds nothing to the message: a broken
      // connection gives the plain sentence, a refusal with 403 ends in "HTTP 403". The cause
      // stays attached to the new error.
      const { httpStatus = 200 } = asRecord(cause)
      throw new Error(`视觉识别图片下载失败${httpStatus === 200 ? '。' : `：HTTP ${Number(httpStatus)}`}`, { cause })
    })
  // An address takes precedence over owned bytes and embedded data. The same limit of 20 MiB is
  // passed on both ways.
  const bytes = address ? await download() : originalMediaBytes(asset, MAX_PICTURE_BYTES)
  // What the bytes show goes before the type that the asset claims; PNG is the last resort.
  return { bytes, mimeType: detectImageMimeType(bytes) || trimmedText(asset.mimeType) || 'image/png' }
}

/** Has the assistant's model describe one picture, so that the assistant can later read what it shows. */
export async function summarizeVisualAsset(
  needs: VisionNeeds,
  modelSettings: unknown,
  given: UnknownRecord,
  cloud: CloudSettings,
): Promise<VisualSummaryAnswer> {
  const model = resolveModelConfigForCapability(modelSettingsForCloudRuntime(modelSettings, cloud), 'assistant')
  const request: VisionRequest = {
    asset: asRecord(given.asset),
    nodeId: asText(given.nodeId),
    nodeTitle: trimmedText(given.nodeTitle),
    sourceAssetIds: asList(given.sourceAssetIds).filter(Boolean),
  }
  const { asset, sourceAssetIds } = request
  // A function, so that updatedAt is the moment at which the summary or the failure is made and
  // not the start of a model call that may take long.
  const head = () => ({ model: model.model, sourceAssetIds, updatedAt: Date.now() })
  // The user sees error and the node keeps kept; they differ where the advice to the user is
  // longer than what is worth recording.
  const failed = (error: string, kept = error): VisualSummaryAnswer => ({
    ok: false,
    error,
    summary: { status: 'failed', error: kept, ...head() },
  })

  // Without a model name there is nothing to put into the record's head, so this refusal carries
  // no summary.
  if (!model.model) return { ok: false, error: '助手模型缺少模型名。' }
  const isCloud = model.accessType === 'cloud'
  // The capability must be exactly true; a value such as 'yes' is refused like a missing one.
  if (isCloud && model.cloud?.inputCapabilities?.image !== true)
    return failed('当前语言模型不支持图片理解。请在模型广场选择带「图片」标签的语言模型后再试。')
  if (asset.type === 'video' && !hasPicture(asset))
    return failed('视频节点暂时需要封面或关键帧才能识别画面，当前只会记录路径、尺寸和时长。', '视频缺少封面或关键帧。')
  if (!isCloud && !model.apiKey) return { ok: false, error: '请先配置助手模型 API Key。' }
  if (!isCloud && !model.baseUrl) return { ok: false, error: '助手模型缺少接口地址。' }

  try {
    // Thrown inside the try, so that it leaves through the same catch as a failed call and yields
    // a failed record.
    if (!hasPicture(asset)) throw new Error('视觉识别缺少图片路径。')
    const answer = isCloud
      ? await askCloudModel(needs, cloud, model, request)
      : await askDirectModel(model, promptFor(request), await readPicture(needs, asset))
    // Parsing belongs inside the try as well: an answer that is no JSON or lacks a summary becomes
    // a failed record too.
    return { ok: true, model: model.model, summary: readVisualSummary(answer, head()) }
  } catch (error) {
    return failed(readableVisionError(error))
  }
}
