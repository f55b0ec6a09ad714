/*
 * Makes the HTTP calls for video tasks: submitting, asking for the status and downloading the
 * file. Submissions and status calls share one JSON path with the same wording for web pages and
 * unreadable answers, and differ in body and time limit. The OpenAI-style submission first gathers
 * its multipart form and then takes that path too, while downloads return raw bytes with their
 * media type.
 */
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { MediaBytes } from '#main/media/types/mime-types.ts'
import { type DirectConfig, type DirectRunRequest, promptOf, settingsOf } from '../direct-run.ts'
import { exchange, isJsonAnswer, type JsonWording, refusalOf, requestJson } from '../http.ts'
import { appendImage, imageReferences, readReferenceImage, type ReferenceWording } from '../reference-images.ts'
import { FIRST_FRAME_MISSING, normalizeDurationSeconds, promptWithModelParams } from './video-payloads.ts'

const SUBMISSION_TIMEOUT_MS = 45_000
/**
 * Kept short because one look at a task asks several addresses in turn: ten of them timing out
 * already take 100 seconds.
 */
const STATUS_TIMEOUT_MS = 10_000
const DOWNLOAD_TIMEOUT_MS = 600_000
const VIDEO_ACCEPT = 'video/mp4,video/*,application/octet-stream,application/json'

const JSON_WORDING: JsonWording = {
  webPage: (status) =>
    `接口返回的是网页，不是视频生成结果（HTTP ${status}）。请确认中转站支持视频生成接口，或接口地址是否需要带 /v1。`,
  notJson: '接口没有返回 JSON：',
}

const REFERENCE_WORDING: ReferenceWording = {
  downloadFailed: '参考图下载失败',
  fileMissing: FIRST_FRAME_MISSING,
  fallbackFileName: 'reference.png',
}

export const postJson = (url: string, apiKey: string, body: UnknownRecord | FormData): Promise<unknown> =>
  requestJson({ url, apiKey, body, timeoutMs: SUBMISSION_TIMEOUT_MS }, JSON_WORDING)

export const getJson = (url: string, apiKey: string): Promise<unknown> =>
  requestJson({ url, apiKey, timeoutMs: STATUS_TIMEOUT_MS }, JSON_WORDING)

export async function postOpenAiVideo(
  url: string,
  { model, apiKey }: DirectConfig,
  request: DirectRunRequest,
): Promise<unknown> {
  const settings = settingsOf(request)
  const form = new FormData()
  form.append('model', model)
  form.append('prompt', promptWithModelParams(model, promptOf(request), settings))
  // Uses the same normalised duration as the JSON bodies, written as text because form fields
  // carry text.
  form.append('seconds', String(normalizeDurationSeconds(settings.durationSeconds, model)))
  const [firstFrame] = imageReferences(request)
  if (firstFrame) appendImage(form, 'input_reference', await readReferenceImage(firstFrame, REFERENCE_WORDING))
  return postJson(url, apiKey, form)
}

export async function getBinary(url: string, apiKey?: string): Promise<MediaBytes> {
  const answer = await exchange({ url, apiKey, accept: VIDEO_ACCEPT, timeoutMs: DOWNLOAD_TIMEOUT_MS })
  if (!answer.ok) throw refusalOf(answer)
  // This check must come before the bytes are used. A successful status can still carry a JSON
  // message, which would otherwise be saved as a video.
  if (isJsonAnswer(answer)) throw refusalOf(answer, '视频内容接口还没有返回视频文件。')
  return { bytes: answer.bytes, mimeType: answer.contentType || 'video/mp4' }
}
