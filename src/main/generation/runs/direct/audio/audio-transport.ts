/*
 * Posts one audio payload and returns audio bytes, whether the service answers with a file or with
 * JSON. requestAudio takes a body that is not JSON as the file itself, after a check for web pages
 * and text; from JSON it takes either encoded audio or an address, and calls itself to fetch the
 * latter. The count of followed addresses travels along as a parameter and ends a chain of JSON
 * answers that keep naming further addresses.
 */
import { errorMessage } from '#shared/kit/errors.ts'
import type { MediaBytes } from '#main/media/types/mime-types.ts'
import type { DirectConfig } from '../direct-run.ts'
import {
  type DirectAnswer,
  type DirectRequest,
  exchange,
  isHttpAddress,
  isJsonAnswer,
  type JsonWording,
  parseJsonResponse,
  PossiblyPaid,
  refusalOf,
  serviceMessage,
} from '../http.ts'
import { type AudioPayload, decodeAudioPayload, FALLBACK_AUDIO_TYPE, firstAudioPayload } from './audio-protocol.ts'

const ACCEPT = 'audio/mpeg,audio/wav,audio/mp4,audio/*,application/octet-stream,application/json'
const POST_TIMEOUT_MS = 120_000
const DOWNLOAD_TIMEOUT_MS = 600_000
const MAX_ADDRESSES_FOLLOWED = 3
const SAMPLE_BYTES = 256
const SMALL_ANSWER_BYTES = 2048
const TEXT_SHARE = 0.94
const PREVIEW_LENGTH = 140
const NO_FILE_YET = '音频接口还没有返回音频文件。'

const JSON_WORDING: JsonWording = {
  webPage: (status) =>
    `接口返回的是网页，不是音频生成结果（HTTP ${status}）。请确认中转站支持音频生成接口，或接口地址是否需要带 /v1。`,
  notJson: '接口没有返回 JSON 或音频文件：',
}

function looksLikePlainText(sample: Buffer): boolean {
  // Latin-1 gives one character per byte, so the share is counted in bytes, and UTF-8 text outside
  // ASCII counts as text. A full 256-byte sample needs 241 such bytes, as 256 × 0.94 is 240.64.
  return sample.toString('latin1').replace(/[^\t\n\r\x20-\x7e\x80-\xff]/g, '').length > sample.length * TEXT_SHARE
}

function assertAudioBuffer({ bytes, contentType, preview }: DirectAnswer, endpoint: string): void {
  const sample = bytes.subarray(0, SAMPLE_BYTES)
  const refuse = (what: string) => {
    throw new Error(`音频接口返回的是${what}，不是音频文件。接口：${endpoint}。返回内容：${preview(PREVIEW_LENGTH)}`)
  }
  if (/html/i.test(contentType) || /^\s*(?:<!doctype\s+html|<html[\s>])/i.test(sample.toString())) refuse('网页')
  if (/^text\//i.test(contentType) || (bytes.length < SMALL_ANSWER_BYTES && looksLikePlainText(sample))) refuse('文本')
}

/** An answer may name any host; only the configured one gets the key. */
function keyFor(address: string, { baseUrl, apiKey }: DirectConfig): string | undefined {
  return URL.parse(address)?.origin === URL.parse(baseUrl)?.origin ? apiKey : undefined
}

async function requestAudio(
  config: DirectConfig,
  request: DirectRequest,
  addressesFollowed: number,
): Promise<MediaBytes> {
  const answer = await exchange({ ...request, accept: ACCEPT })
  if (!answer.ok) throw refusalOf(answer)
  if (!isJsonAnswer(answer)) {
    assertAudioBuffer(answer, request.url)
    return { bytes: answer.bytes, mimeType: answer.contentType || FALLBACK_AUDIO_TYPE }
  }
  const data = parseJsonResponse(answer, JSON_WORDING)
  const value = firstAudioPayload(data)
  // Only the first request has a body, so its presence tells the model's own answer from that of a
  // followed address.
  if (!value) throw new Error(serviceMessage(data, request.body ? '音频模型没有返回音频数据。' : NO_FILE_YET))
  if (!isHttpAddress(value)) return decodeAudioPayload(value)
  if (addressesFollowed === MAX_ADDRESSES_FOLLOWED) throw new Error(NO_FILE_YET)
  const download = { url: value, apiKey: keyFor(value, config), timeoutMs: DOWNLOAD_TIMEOUT_MS }
  // The POST has succeeded by now, so a failed download must not look like a refused request. A
  // 404 here would otherwise leave as EndpointNotFound, as if the audio endpoint did not exist.
  return requestAudio(config, download, addressesFollowed + 1).catch((cause: unknown) => {
    throw new PossiblyPaid(errorMessage(cause), { cause })
  })
}

export function postAudio(config: DirectConfig, url: string, body: AudioPayload): Promise<MediaBytes> {
  return requestAudio(config, { url, apiKey: config.apiKey, body, timeoutMs: POST_TIMEOUT_MS }, 0)
}
