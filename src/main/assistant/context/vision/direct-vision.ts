/*
 * Asks a model at a configured address about one picture and returns its answer as plain text.
 * `askDirectModel` sends the picture as base64 in one of two request shapes, one for `anthropic`
 * and the chat completions shape for every other protocol; `visionEndpoint` makes the same choice
 * for the address. `textOf` flattens the reply, which is not parsed here even though the system
 * text asks for JSON.
 */
import { asList, asRecord, asText } from '#shared/kit/values.ts'
import type { ResolvedModelConfig } from '#shared/models/cloud/model-pool-types.ts'
import { type JsonWording, requestJson } from '#main/generation/runs/direct/http.ts'

// A model that the user has set up with an address and a key of his own.

const SYSTEM_TEXT = '你是TessaryCorvelune的视觉素材读图器，只输出可被 JSON.parse 解析的 JSON。'
const TIMEOUT_MS = 90_000
const MAX_TOKENS = 700
const WORDING: JsonWording = {
  webPage: (status) => `接口返回的是网页，不是图片理解结果（HTTP ${status}）。`,
  notJson: '接口没有返回 JSON：',
}

export interface Picture {
  readonly mimeType: string
  readonly bytes: Buffer
}

type Endpoint = Pick<ResolvedModelConfig, 'apiKey' | 'baseUrl' | 'model' | 'protocol'>

export function visionEndpoint({ baseUrl, protocol }: Pick<Endpoint, 'baseUrl' | 'protocol'>): string {
  // Adds only what the address lacks. For `anthropic`, a base ending in `/v1/` loses the slash and
  // ends in `/v1/messages`, and one without `/v1` gets both parts. Other protocols get no `/v1`:
  // `/api` becomes `/api/chat/completions`.
  const base = baseUrl.trim().replace(/\/+$/, '')
  if (protocol !== 'anthropic') return /\/chat\/completions$/i.test(base) ? base : `${base}/chat/completions`
  if (/\/messages$/i.test(base)) return base
  return /\/v1$/i.test(base) ? `${base}/messages` : `${base}/v1/messages`
}

function textOf(content: unknown): string {
  if (!Array.isArray(content)) return asText(content).trim()
  // A part may be a bare string or a record with its text under `text` or `content`; the first
  // that is not empty wins. Parts without text are dropped before joining, so they leave no blank
  // lines.
  const parts = content.map((part) => asText(part) || asText(asRecord(part).text) || asText(asRecord(part).content))
  return parts.filter(Boolean).join('\n').trim()
}

export async function askDirectModel(
  endpoint: Endpoint,
  prompt: string,
  { bytes, mimeType }: Picture,
): Promise<string> {
  const { apiKey, model, protocol } = endpoint
  const data = bytes.toString('base64')
  const request = { url: visionEndpoint(endpoint), apiKey, timeoutMs: TIMEOUT_MS }
  const question = { type: 'text', text: prompt }
  if (protocol === 'anthropic') {
    const image = { type: 'image', source: { type: 'base64', media_type: mimeType, data } }
    const messages = [{ role: 'user', content: [question, image] }]
    // This protocol takes the system text as a field of its own; the other shape sends it as the
    // first message.
    const body = { model, max_tokens: MAX_TOKENS, system: SYSTEM_TEXT, messages }
    const headers = { 'anthropic-version': '2023-06-01' }
    return textOf(asRecord(await requestJson({ ...request, headers, body }, WORDING)).content)
  }
  const image = { type: 'image_url', image_url: { url: `data:${mimeType};base64,${data}`, detail: 'low' } }
  const messages = [
    { role: 'system', content: SYSTEM_TEXT },
    { role: 'user', content: [question, image] },
  ]
  const body = { model, messages, max_tokens: MAX_TOKENS, temperature: 0.15 }
  const [choice] = asList(asRecord(await requestJson({ ...request, body }, WORDING)).choices).map(asRecord)
  // The plain `text` of a choice is used only when its message yields nothing. With no choices at
  // all, `choice` is undefined, hence the `?.`.
  return textOf(asRecord(choice?.message).content) || textOf(choice?.text)
}
