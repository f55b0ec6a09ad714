/*
 * Asks a user-configured endpoint which models it offers. The base URL becomes one or two
 * candidate addresses, and each is fetched with the key as a bearer token until one answers with a
 * usable body; an empty list counts as success too. The helpers throw, and the loop in
 * detectModelCatalog catches, keeping only the last error for the caller.
 */
import type { DetectedModels } from '#shared/bridge/settings.ts'
import type { ModelEndpoint } from '#shared/models/cloud/model-pool-types.ts'
import { normalizeModelConfig } from '#shared/models/cloud/model-pool.ts'
import { errorMessage, hideSecret } from '#shared/kit/errors.ts'
import { asList, asRecord, asText, compareCodeUnits, unique } from '#shared/kit/values.ts'

const TIMEOUT_MS = 12_000
const QUOTED_BODY_LENGTH = 90

const failure = (error: string): DetectedModels => ({ ok: false, error, models: [] })

/**
 * A base ending in /v1 yields one address, ending in /v1/models. Without either ending two are
 * tried: for anthropic /v1/models first, for other protocols /models first.
 */
function modelEndpointCandidates({ baseUrl, protocol }: ModelEndpoint): string[] {
  if (baseUrl === '') return []
  if (/\/models$/i.test(baseUrl)) return [baseUrl]
  if (/\/v1$/i.test(baseUrl)) return [`${baseUrl}/models`]
  const paths = protocol === 'anthropic' ? ['/v1/models', '/models'] : ['/models', '/v1/models']
  return paths.map((path) => baseUrl + path)
}

function parseBody(text: string, contentType: string, apiKey: string): unknown {
  try {
    return text === '' ? {} : JSON.parse(text)
  } catch {
    if (text.trim().startsWith('<') || contentType.includes('html')) {
      throw new Error('接口返回的是网页，不是模型列表。请检查 Base URL，常见格式是 https://服务地址/v1。')
    }
    // Hidden before the cut, which could leave the start of the key standing.
    const quoted = hideSecret(text, apiKey).replace(/\s+/g, ' ').trim().slice(0, QUOTED_BODY_LENGTH)
    throw new Error(`接口没有返回 JSON：${quoted || '空内容'}`)
  }
}

function extractModelIds(body: unknown): string[] {
  // The list may be the body itself or sit under data or models. The first that is an array is
  // taken, even when it is empty.
  const entries = asList([body, asRecord(body).data, asRecord(body).models].find(Array.isArray))
  const ids = entries.map((entry) => asText(entry) || asText(asRecord(entry).id))
  return unique(ids.filter(Boolean)).sort(compareCodeUnits)
}

async function fetchModelEndpoint(endpoint: string, apiKey: string): Promise<string[]> {
  const response = await fetch(endpoint, {
    headers: { Accept: 'application/json', Authorization: `Bearer ${apiKey}` },
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
  // Parsed before the status is looked at, so a failing answer that is not JSON is reported by its
  // text and not by its HTTP status.
  const body = parseBody(await response.text(), response.headers.get('content-type') ?? '', apiKey)
  if (response.ok) return extractModelIds(body)
  const { error, message } = asRecord(body)
  throw new Error(asText(asRecord(error).message) || asText(message) || `HTTP ${response.status}`)
}

/** Lists the models of an endpoint that the user configured. Never rejects. */
export async function detectModelCatalog(block: unknown): Promise<DetectedModels> {
  const config = normalizeModelConfig(block)
  if (!config.apiKey) return failure('请先填写 API Key。')
  const candidates = modelEndpointCandidates(config)
  if (candidates.length === 0) return failure('请先填写 Base URL。')
  let lastError = ''
  for (const endpoint of candidates) {
    try {
      return { ok: true, endpoint, models: await fetchModelEndpoint(endpoint, config.apiKey) }
    } catch (error) {
      lastError = hideSecret(errorMessage(error, '模型检测失败。'), config.apiKey)
    }
  }
  return failure(lastError.trim() || '接口未返回模型列表。')
}
