/*
 * Runs a text model in the cloud and passes its answer on while it is being written.
 * runCloudRuntimeStream sends one POST through cloudFetchStream, reads the events with
 * readSSEStream, hands each piece to onDelta and gathers the text, which runtimeSuccess then wraps
 * together with the billing data. A reply that is plain JSON instead of an event stream goes
 * through the same wrapping. Failures come back as a value with ok false and a readable message.
 */
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { firstText, asRecord, asText, type UnknownRecord } from '#shared/kit/values.ts'
import { startTimeLimit } from '#shared/kit/waiting.ts'
import { bodyExcerpt, clampTimeout, cloudUrl, type CloudFetchOptions } from '#main/account/cloud/cloud-request.ts'
import { assertNoCredentialRedirect } from '#main/account/cloud/credential-boundary.ts'
import { sendHttp } from '#main/platform/http/transport.ts'
import { friendlyCloudRuntimeError } from '#main/account/cloud/runtime-error-texts.ts'
import { cloudRuntimeErrorFromPayload } from '#main/account/cloud/runtime-errors.ts'
import {
  DEFAULT_RUN_ENDPOINT,
  isBound,
  nodeOf,
  promptOf,
  RUN_CONFIGURATION_MISSING,
  RUN_ORIGIN,
  SIGN_IN_AT_MODEL_SQUARE,
  type BoundItem,
  type Cancellable,
  type RuntimeItem,
  type RuntimeRequest,
} from './runtime-request.ts'
import type { RuntimeServices } from './runtime-services.ts'
import { runtimeSpecId } from './submission/route.ts'

// A text answer that is handed on piece by piece while the model writes it. One request, never repeated.

const STREAM_TIMEOUT_MS = 120_000
const DATA_PREFIX = 'data: '
/**
 * Spread last over the profile in the diagnostic, so the result handed back does not carry the
 * credentials of the settings in use.
 */
const NO_CREDENTIALS = {
  accessToken: '',
  accessTokenExpiresAt: '',
  refreshToken: '',
  refreshTokenExpiresAt: '',
  credentialRef: '',
}

export interface StreamedText {
  readonly ok: true
  readonly mode: string
  readonly provider: string
  readonly model: string
  readonly output: string
  readonly assets: readonly never[]
  readonly diagnostic: {
    readonly billing: unknown
    readonly cloudProfile: CloudSettings
    readonly model: unknown
    readonly runId: unknown
  }
  /** "atomic-only": no piece was handed on, so the caller has still to show the text. */
  readonly deliveryCapability: 'streaming' | 'atomic-only'
}

export type StreamResult = StreamedText | { readonly ok: false; readonly error: string }

type StreamServices = Pick<RuntimeServices, 'normalizeCloudSettings'>

/**
 * The body is read as text first, so that one which is not JSON can still be quoted in the error.
 * An empty body counts as an empty object.
 */
async function readJson(response: Response): Promise<UnknownRecord> {
  const body = await response.text()
  try {
    return asRecord(JSON.parse(body || '{}'))
  } catch {
    throw new Error(bodyExcerpt(body, response.status))
  }
}

/**
 * The caller's headers come last and can replace the defaults. An object body is serialised, while
 * a string is sent as it is.
 */
async function openStream(
  cloud: CloudSettings,
  path: string,
  { method = 'GET', body, headers, signal }: CloudFetchOptions,
): Promise<Response> {
  const response = await sendHttp(cloudUrl(cloud, path), {
    method,
    headers: {
      Accept: 'text/event-stream',
      'Content-Type': 'application/json',
      ...(cloud.accessToken && { Authorization: `Bearer ${cloud.accessToken}` }),
      ...headers,
    },
    body: typeof body === 'object' ? JSON.stringify(body) : body,
    signal,
  })
  assertNoCredentialRedirect(response)
  if (response.ok) return response
  const statusCode = response.status
  // The response's own payload goes into the error; the HTTP values are handed along as its code,
  // message and status.
  throw cloudRuntimeErrorFromPayload(await readJson(response), {
    code: `HTTP_${statusCode}`,
    message: `HTTP ${statusCode}`,
    statusCode,
  })
}

/**
 * Goes by the message and returns other failures unchanged. Its own text does not match the
 * pattern, so a failure may pass through it twice, as it does when the request itself is aborted.
 */
const withPlainAbort = (failure: unknown) =>
  /aborted|aborterror/i.test(errorMessage(failure)) ? new Error('请求被中断，请重试。') : failure

/** The time limit ends with the response's head; the signal also ends the reading of its body. */
export async function cloudFetchStream(
  cloud: CloudSettings,
  path: string,
  options: CloudFetchOptions,
): Promise<Response> {
  const timeoutMs = clampTimeout(options.timeoutMs)
  const limit = startTimeLimit(timeoutMs, options.signal)
  try {
    // The await matters: without it the finally block would lift the limit while the request is
    // still pending, and the catch would miss its failure.
    return await openStream(cloud, path, { ...options, signal: limit.signal })
  } catch (failure) {
    // Both a time-out and a stop by the caller surface as an abort, so the limit is asked which
    // one it was. With 120000 ms the message names 120 seconds.
    if (timeoutMs === undefined || !limit.isTimeUp()) throw withPlainAbort(failure)
    throw new Error(`请求超过 ${Math.round(timeoutMs / 1000)} 秒未完成，请稍后重试或换一个更快的语言模型。`, {
      cause: failure,
    })
  } finally {
    // Lifted on success too, so a long answer may go on streaming after the limit has passed.
    limit.lift()
  }
}

/** Each event is one whole line; a line that does not parse, and an unfinished last one, are skipped. */
export async function* readSSEStream(response: Response): AsyncGenerator<UnknownRecord> {
  // Holds the tail of a chunk until its line is complete, since chunks may break anywhere: 'data:
  // {"delta":"He' followed by 'llo"}' and a newline yields one event with the delta "Hello".
  let unfinished = ''
  for await (const text of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
    const lines = (unfinished + text).split('\n')
    // split gives at least one element, so pop has a value; it is empty when the chunk ended with
    // a newline.
    unfinished = lines.pop()!
    // Trimming removes the carriage return of CRLF line ends. Comment lines, event names and blank
    // lines lack the prefix and drop out.
    for (const line of lines.map((each) => each.trim()).filter((each) => each.startsWith(DATA_PREFIX))) {
      const data = line.slice(DATA_PREFIX.length)
      // Leaving the loop here also cancels the rest of the body.
      if (data === '[DONE]') return
      const event = orNull((): unknown => JSON.parse(data))
      if (event) yield asRecord(event)
    }
  }
}

/**
 * The time in clientRunId tells repeated runs of one node apart. Members that are undefined vanish
 * when the body is serialised, so a node without an id sends no clientRunId.
 */
function streamBody({ capability, cloud: binding }: BoundItem, request: RuntimeRequest) {
  const nodeId = asText(nodeOf(request).id)
  return {
    appId: binding.appId,
    capability,
    clientRunId: nodeId ? `${nodeId}-${Date.now()}` : undefined,
    input: { prompt: promptOf(request) },
    modelId: binding.modelId,
    specId: runtimeSpecId(binding, request) || undefined,
    stream: true,
    taskType: 'content-node.text.generate',
  }
}

function runtimeSuccess(
  services: StreamServices,
  cloud: CloudSettings,
  item: RuntimeItem,
  reply: UnknownRecord,
  streamedText: string,
): StreamedText {
  const { billing, model, runId } = reply
  const { balanceAfter, unlimited } = asRecord(billing)
  const wallet = { balance: balanceAfter, unlimited: unlimited === true }
  // The wallet is replaced when the reply names a balance, including 0; otherwise the profile
  // stays as it was.
  const profile = balanceAfter === undefined ? cloud : services.normalizeCloudSettings({ ...cloud, wallet })
  return {
    ok: true,
    ...RUN_ORIGIN,
    model: firstText(asRecord(model).title, item.title, item.model),
    output: streamedText || asText(reply.output) || 'Nimbrel运行完成。',
    assets: [],
    diagnostic: { billing, cloudProfile: { ...profile, ...NO_CREDENTIALS }, model, runId },
    deliveryCapability: streamedText ? 'streaming' : 'atomic-only',
  }
}

export async function runCloudRuntimeStream(
  services: StreamServices,
  currentCloud: CloudSettings,
  item: RuntimeItem,
  request: RuntimeRequest,
  onDelta?: (delta: string) => void,
  { signal }: Cancellable = {},
): Promise<StreamResult> {
  // Normalised before the sign-in check, so the check and the request use the same settings.
  const cloud = services.normalizeCloudSettings(currentCloud)
  if (!cloud.accessToken) return { ok: false, error: SIGN_IN_AT_MODEL_SQUARE }
  if (!isBound(item)) return { ok: false, error: RUN_CONFIGURATION_MISSING }
  try {
    const options = { method: 'POST', body: streamBody(item, request), timeoutMs: STREAM_TIMEOUT_MS, signal }
    const response = await cloudFetchStream(cloud, item.cloud.endpoint || DEFAULT_RUN_ENDPOINT, options)
    // The body can be read just once, so the content type decides between JSON and events before
    // anything is read.
    if (!response.headers.get('content-type')?.includes('text/event-stream'))
      return runtimeSuccess(services, cloud, item, await readJson(response), '')
    let text = ''
    let metadata: UnknownRecord | undefined
    for await (const event of readSSEStream(response)) {
      // Events of a chunk that has already arrived would otherwise still be handed on after a
      // stop.
      signal?.throwIfAborted()
      // Pieces already given to onDelta are not taken back, so the caller may have shown part of a
      // text whose run then fails.
      if (event.error) return { ok: false, error: friendlyCloudRuntimeError(event) }
      const delta = asText(event.delta)
      text += delta
      if (delta) onDelta?.(delta)
      // The last event with billing or a run id replaces an earlier one whole; the two are not
      // merged.
      if (event.billing || event.runId) metadata = event
    }
    // Metadata without text still counts as a finished run, and its output member may supply the
    // text.
    return text || metadata
      ? runtimeSuccess(services, cloud, item, metadata ?? {}, text)
      : { ok: false, error: '上游未返回内容。' }
  } catch (failure) {
    // Reading the body can be aborted after cloudFetchStream has returned, so the abort is put
    // into plain words here as well.
    return { ok: false, error: friendlyCloudRuntimeError(withPlainAbort(failure)) }
  }
}
