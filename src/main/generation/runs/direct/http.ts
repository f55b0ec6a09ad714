import { hideSecret } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { asList, asRecord, asText, isOneOf } from '#shared/kit/values.ts'
import { type BoundedEnd, withTimeLimit } from '#shared/kit/waiting.ts'
import { sendHttp, type HttpRequest } from '#main/platform/http/transport.ts'

// The one way in which the three clients reach an endpoint that the user configured.

const MAX_REDIRECTS = 20
const PREVIEW_LENGTH = 120
/** A gateway has given up waiting, but the model behind it may still be at work. */
const GATEWAY_TIMEOUTS = [504, 524]
/** A certificate that is not trusted, or an address or key that cannot be put into a request. */
const REFUSED_BEFORE_SENDING = /CERT|^UNABLE_TO_VERIFY|^ERR_INVALID_/

export interface DirectRequest {
  readonly url: string
  readonly timeoutMs: number
  readonly accept?: string
  /** Empty or absent: no credential is sent. */
  readonly apiKey?: string
  readonly headers?: Readonly<Record<string, string>>
  /** Makes the request a POST: a form as multipart, anything else as JSON. */
  readonly body?: FormData | object
}

export interface DirectAnswer {
  readonly status: number
  readonly contentType: string
  readonly bytes: Buffer
  readonly ok: boolean
  /** The beginning of the answer on one line. The key is hidden before the cut, which could otherwise split it. */
  readonly preview: (length: number) => string
}

export class EndpointNotFound extends Error {}

/** The work may be paid for: its request got no answer, or its result could not be fetched. */
export class PossiblyPaid extends Error {}

export function answerFailure({ status }: DirectAnswer, text: string): Error {
  if (status === 404) return new EndpointNotFound(text)
  return GATEWAY_TIMEOUTS.includes(status) ? new PossiblyPaid(text) : new Error(text)
}

export const isHttpAddress = (value: string): boolean => /^https?:\/\//i.test(value)

async function encodeBody(body: DirectRequest['body']): Promise<{ type: string; bytes: Uint8Array } | undefined> {
  if (body === undefined) return undefined
  if (!(body instanceof FormData)) return { type: 'application/json', bytes: Buffer.from(JSON.stringify(body)) }
  const encoded = new Response(body)
  return { type: encoded.headers.get('content-type')!, bytes: new Uint8Array(await encoded.arrayBuffer()) }
}

/** As a browser does: only 307 and 308 repeat a POST, and the key never leaves the origin it was meant for. */
async function followRedirects(
  { accept = '*/*', apiKey, headers: own, ...request }: DirectRequest,
  signal: HttpRequest['signal'],
) {
  let url = new URL(request.url)
  let body = await encodeBody(request.body)
  let key = apiKey
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
    const headers = {
      ...own,
      Accept: accept,
      ...(key && { Authorization: `Bearer ${key}` }),
      ...(body && { 'Content-Type': body.type }),
    }
    const response = await sendHttp(url.href, { method: body ? 'POST' : 'GET', headers, body: body?.bytes, signal })
    const location = response.headers.get('location')
    if (location === null || !isOneOf(response.status, [301, 302, 303, 307, 308])) return response
    await response.body?.cancel()
    const target = new URL(location, url)
    if (target.origin !== url.origin) key = undefined
    if (response.status < 307) body = undefined
    url = target
  }
  throw new Error('接口重定向次数过多。')
}

function neverConnected(cause: unknown): boolean {
  const { syscall, code, errors } = asRecord(cause)
  return (
    REFUSED_BEFORE_SENDING.test(asText(code)) ||
    isOneOf(syscall, ['connect', 'getaddrinfo']) ||
    asList(errors).some(neverConnected)
  )
}

function transportFailure(failure: unknown, { isTimeUp }: BoundedEnd): unknown {
  if (isTimeUp) return new PossiblyPaid('This operation was aborted')
  const { cause } = asRecord(failure)
  if (cause === undefined) return failure
  return neverConnected(cause)
    ? new Error('无法连接到模型接口，请检查接口地址和网络。', { cause })
    : new PossiblyPaid('与模型接口的连接中断了。请求可能已经送达，为避免重复计费没有再次发送。', { cause })
}

async function readAnswer(request: DirectRequest, signal: AbortSignal): Promise<DirectAnswer> {
  const response = await followRedirects(request, signal)
  const bytes = Buffer.from(await response.arrayBuffer())
  const preview = (length: number) =>
    hideSecret(bytes.toString(), request.apiKey ?? '')
      .replace(/\s+/g, ' ')
      .trim()
      .slice(0, length)
  const { status, ok, headers } = response
  return { status, ok, contentType: headers.get('content-type') ?? '', bytes, preview }
}

export function exchange(request: DirectRequest): Promise<DirectAnswer> {
  return withTimeLimit(request.timeoutMs, undefined, (signal) => readAnswer(request, signal), transportFailure)
}

export const isJsonAnswer = ({ contentType }: DirectAnswer): boolean => /json/i.test(contentType)

export function serviceMessage(data: unknown, fallback: string): string {
  const { error, message } = asRecord(data)
  return asText(asRecord(error).message) || asText(message) || fallback
}

/** For answers that should be files: a body that is no JSON counts as empty. */
export function refusalOf(answer: DirectAnswer, fallback = `HTTP ${answer.status}`): Error {
  const data = orNull((): unknown => JSON.parse(answer.bytes.toString()))
  return answerFailure(answer, serviceMessage(data, fallback))
}

export interface JsonWording {
  readonly webPage: (status: number) => string
  /** Stands before the preview of an answer that is neither JSON nor a web page. */
  readonly notJson: string
}

export function parseJsonResponse(answer: DirectAnswer, wording: JsonWording): unknown {
  if (answer.bytes.length === 0) return {}
  try {
    return JSON.parse(new TextDecoder().decode(answer.bytes))
  } catch {
    const preview = answer.preview(PREVIEW_LENGTH)
    const isWebPage = /html/i.test(answer.contentType) || preview.startsWith('<')
    throw answerFailure(answer, isWebPage ? wording.webPage(answer.status) : wording.notJson + (preview || '空内容'))
  }
}

export async function requestJson(request: DirectRequest, wording: JsonWording): Promise<unknown> {
  const answer = await exchange({ ...request, accept: 'application/json' })
  const data = parseJsonResponse(answer, wording)
  if (!answer.ok) throw answerFailure(answer, serviceMessage(data, `HTTP ${answer.status}`))
  return data
}
