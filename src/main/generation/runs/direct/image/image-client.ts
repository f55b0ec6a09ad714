/*
 * Generates or edits a picture, crops it to the requested aspect ratio if needed, and stages it as
 * a file. generateImage chooses the path by whether the request has image references:
 * callImageModel posts JSON, callImageEditModel reads the sources and posts forms, and both sweep
 * endpoints and payloads and return the same shape. saveGeneratedImage then turns the accepted
 * answer into bytes, and its size and crop data feed the output text, the asset and the
 * diagnostic. Errors are thrown and then worded by runDirectModel with the rows of IMAGE_CLIENT.
 */
import { basename } from 'node:path'
import type { ReferenceAsset } from '#shared/generation/requests/types.ts'
import { asText, withoutAbsent } from '#shared/kit/values.ts'
import type { ImageCodec } from '../../task/references/image-compaction.ts'
import { imageAspectRatioFromSettings, normalizeGeneratedImageAspect } from '../../task/results/image-aspect.ts'
import { readImageSize } from '#main/media/decoding/images/image-header.ts'
import { extensionFromMimeType } from '#main/media/types/file-extension.ts'
import { normalizeGeneratedImageBuffer } from '#main/media/types/generated-media-validation.ts'
import { stageGeneratedImage } from '#main/generation/delivery/staging/staged-files.ts'
import {
  type DirectClient,
  type DirectConfig,
  type DirectModelResult,
  type DirectOutcome,
  type DirectRunRequest,
  joinLines,
  NO_CHANNEL,
  requiredPrompt,
  runDirectModel,
  settingsOf,
} from '../direct-run.ts'
import { isHttpAddress, type JsonWording, requestJson } from '../http.ts'
import {
  decodeDataUrl,
  downloadImage,
  imageReferences,
  isImageDataUrl,
  readReferenceImage,
  type ReferenceWording,
  type SourceImage,
} from '../reference-images.ts'
import { type Accepted, sweep } from '../sweep.ts'
import {
  buildImageEditForm,
  firstImagePayload,
  imageEndpointCandidates,
  type ImagePayload,
  imagePayloadCandidates,
} from './image-protocol.ts'

const SIZED_TYPES = ['image/png', 'image/jpeg'] as const
const GENERATION_TIMEOUT_MS = 120_000
const EDIT_TIMEOUT_MS = 180_000

/**
 * The first matching row wins. The third one also catches 源图, which begins the failure messages of
 * SOURCE_WORDING, so a source that cannot be read is reported as an edit problem although no edit
 * request was sent.
 */
const IMAGE_CLIENT: DirectClient = {
  capability: 'image',
  noun: '图片',
  errorRows: [
    [
      NO_CHANNEL,
      (_text, model, group) =>
        `中转站没有找到 ${model} 的可用图片通道。当前分组：${group}。请在模型池里换一个已开通的图片模型，或检查中转站后台模型线路。`,
    ],
    [
      /Invalid value for 'size'|unsupported size/i,
      (text) =>
        `图片尺寸参数不被当前模型支持。请把规格切到“自动”，或在模型池里确认这个模型支持的 1K / 2K / 4K 规格。原始错误：${text}`,
    ],
    [
      /image edit|images\/edits|edit endpoint|源图/i,
      (text) =>
        `图生图接口没有打通。请确认中转站支持 OpenAI 图片编辑接口（/images/edits），或先用空图片节点走文生图。原始错误：${text}`,
    ],
    [/API key/i, (text) => `图片模型 API Key 无效或没有权限。请检查模型广场里的本地 Key 是否正确。原始错误：${text}`],
    [/Rate limit/i, (text) => `图片模型触发了速率限制，请稍后再试，或更换模型池里的其他通道。原始错误：${text}`],
  ],
}

const JSON_WORDING: JsonWording = {
  webPage: (status) =>
    `接口返回的是网页，不是图片生成结果（HTTP ${status}）。请确认中转站支持 OpenAI 图片生成接口，或接口地址是否需要带 /v1。`,
  notJson: '接口没有返回 JSON：',
}

const SOURCE_WORDING: ReferenceWording = {
  downloadFailed: '源图下载失败',
  fileMissing: '源图文件不存在，无法执行图生图。请重新拖入图片，或检查文件路径。',
  fallbackFileName: 'source.png',
}

const GENERATION = { mode: 'remote-image-model', title: '生成图', done: '图片生成完成' }
const EDIT = { mode: 'remote-image-edit-model', title: '图生图', done: '图生图完成' }

type AcceptedImage = Accepted<ImagePayload, unknown> & { readonly sourceTitle?: string }

function callImageModel({ baseUrl, model, apiKey }: DirectConfig, request: DirectRunRequest): Promise<AcceptedImage> {
  // Built before the sweep, so an empty prompt throws before a request goes out.
  const payloads = imagePayloadCandidates(model, requiredPrompt(request, '请先输入图片提示词。'), settingsOf(request))
  return sweep({
    endpoints: imageEndpointCandidates(baseUrl, 'generations'),
    payloadsFor: () => payloads,
    send: (url, body) => requestJson({ url, apiKey, body, timeoutMs: GENERATION_TIMEOUT_MS }, JSON_WORDING),
    allNotFound: (endpoints) =>
      `图片生成接口没有打通：当前地址返回 404。已尝试 ${endpoints}。请确认这个中转站是否支持 OpenAI 图片生成接口，或把接口地址填成正确的版本路径，例如 https://服务地址/v1。`,
    nothingTried: '图片生成接口没有返回结果。',
  })
}

async function readSourceImageAsset(asset: ReferenceAsset): Promise<SourceImage> {
  const image = await readReferenceImage(asset, SOURCE_WORDING)
  // A data URL has no file name of its own, so the title serves instead. basename drops any
  // folders in it, and an empty title leaves the name from readReferenceImage.
  return isImageDataUrl(asset.path.trim())
    ? { ...image, fileName: basename(asText(asset.title)) || image.fileName }
    : image
}

async function callImageEditModel(
  { baseUrl, model, apiKey }: DirectConfig,
  request: DirectRunRequest,
  assets: readonly ReferenceAsset[],
): Promise<AcceptedImage> {
  const payloads = imagePayloadCandidates(model, requiredPrompt(request, '请先输入图生图提示词。'), settingsOf(request))
  const sources: SourceImage[] = []
  // sources[i] must stay the image of assets[i], because the titles below look up the file name by
  // index. All are read before the sweep, so an unreadable one stops the run before anything is
  // posted.
  for (const asset of assets) sources.push(await readSourceImageAsset(asset))
  const accepted = await sweep({
    endpoints: imageEndpointCandidates(baseUrl, 'edits'),
    payloadsFor: () => payloads,
    // A fresh form is built for each attempt, while the source images are read once and reused.
    send: (url, payload) =>
      requestJson(
        { url, apiKey, body: buildImageEditForm(payload, sources), timeoutMs: EDIT_TIMEOUT_MS },
        JSON_WORDING,
      ),
    allNotFound: (endpoints) =>
      `图生图接口没有打通：当前地址返回 404。已尝试 ${endpoints}。请确认这个中转站是否支持 OpenAI 图片编辑接口，或把接口地址填成正确的版本路径。`,
    nothingTried: '图生图接口没有返回结果。',
  })
  const titles = assets.map(({ referenceLabel, title }, index) => referenceLabel || title || sources[index]!.fileName)
  return { ...accepted, sourceTitle: titles.join('、') }
}

async function saveGeneratedImage(images: ImageCodec, request: DirectRunRequest, answer: unknown) {
  const value = firstImagePayload(answer)
  if (!value) throw new Error('图片模型没有返回图片数据。')
  // The address comes from the answer and may lie on any host, so downloadImage is given no key.
  const received = isHttpAddress(value) ? await downloadImage(value, '图片下载失败') : decodeDataUrl(value, 'image/png')
  // Throws for data that is no picture, before anything is staged: the text AAAA decodes to three
  // bytes and fails here.
  const original = normalizeGeneratedImageBuffer(received.bytes, received.mimeType, '图片模型产物')
  const { bytes, mimeType, size, corrected } = await normalizeGeneratedImageAspect(
    images,
    original,
    settingsOf(request),
  )
  const extension = mimeType === 'image/gif' ? 'gif' : extensionFromMimeType(mimeType, 'image')
  const { stagingPath: path, contentSha256, sizeBytes } = stageGeneratedImage(request, bytes, extension)
  // `size` describes the picture after the aspect step. A 64 × 64 answer cropped to 16:9 gives the
  // file 64 × 36, while originalSize is read again from the uncropped bytes and stays 64 × 64.
  return {
    file: { path, contentSha256, mimeType, ...(size ?? readImageSize(bytes, SIZED_TYPES)), sizeBytes },
    crop: {
      aspectRatioCorrected: corrected,
      originalSize: corrected ? readImageSize(original.bytes, SIZED_TYPES) : size,
    },
  }
}

async function generateImage(
  images: ImageCodec,
  config: DirectConfig,
  request: DirectRunRequest,
): Promise<DirectOutcome> {
  const { model } = config
  const sources = imageReferences(request)
  // EDIT and GENERATION are compared by identity further down, so a copy of either object would
  // choose the wrong branch.
  const kind = sources.length > 0 ? EDIT : GENERATION
  const { endpoint, payload, answer, sourceTitle } = await (kind === EDIT
    ? callImageEditModel(config, request, sources)
    : callImageModel(config, request))
  const { file, crop } = await saveGeneratedImage(images, request, answer)
  const title = `${model} ${kind.title}`
  const settings = settingsOf(request)
  // The output names the measured size and falls back to the requested `payload.size` when width
  // or height is unknown. The source line is `false` for a generation, and joinLines drops it.
  return {
    mode: kind.mode,
    output: joinLines(
      `${kind.done}：${title}`,
      `模型：${model}`,
      kind === EDIT && `源图：${sourceTitle}`,
      `尺寸：${file.width && file.height ? `${file.width} × ${file.height}` : payload.size}`,
      `文件：${file.path}`,
    ),
    assets: [{ id: `asset-generated-image-${Date.now()}`, type: 'image', title, ...file }],
    diagnostic: withoutAbsent({
      endpoint,
      model,
      prompt: payload.prompt,
      size: payload.size,
      quality: payload.quality,
      sizePreset: settings.sizePreset || 'auto',
      sourceImages: sources.map(({ path }) => path),
      aspectRatio: imageAspectRatioFromSettings(settings),
      ...crop,
    }),
  }
}

export function runImageGeneration(
  images: ImageCodec,
  modelSettings: unknown,
  request: DirectRunRequest,
): Promise<DirectModelResult> {
  return runDirectModel(IMAGE_CLIENT, modelSettings, request, (config) => generateImage(images, config, request))
}
