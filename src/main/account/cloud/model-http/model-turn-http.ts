/*
 * Sends JSON requests, event streams and media uploads to the model service for one fixed account.
 * The three public calls check their input, describe themselves as an exchange and hand it to
 * perform, which reads the connection, compares it with the expected account digest, sends,
 * screens the status and lets the exchange read the body. Nothing but the options is kept between
 * calls, so a switched account is noticed at the next request. Time limits and the response body
 * are released in perform whatever happens.
 */
import { codedError, errorCode, errorMessage } from '#shared/kit/errors.ts'
import { argumentsObject } from '#shared/kit/plain-json.ts'
import { HEX64_PATTERN, matches, orNull, safeInteger } from '#shared/kit/records.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { startTimeLimit } from '#shared/kit/waiting.ts'
import { fitsAnnouncedLength, readBounded } from '#main/platform/http/exchange.ts'
import { bareOrigin } from '#main/platform/http/guarded-request.ts'
import { createEventReader, type EventReader, type EventStreamTerms } from './event-stream.ts'
import { buildMediaUpload, type MediaUploadInput, type UploadReceipt, uploadReceipt } from './media-upload.ts'
import {
  type AccountAccess,
  isFilledText,
  modelAccountDigest,
  type ModelConnection,
  sendOnce,
} from './model-account.ts'
import { createProviderNodeFetchV1, type FetchResponse, type ProviderFetch } from '#main/platform/http/node-fetch.ts'

// Every failure is a code: no text of the service, no address and no credential leaves this client in an error.

const CONTROL_TIMEOUT_MS = 30_000
const MAX_TIMEOUT_MS = 360_000
const UPLOAD_TIMEOUT_MS = 180_000
/**
 * 20 MiB, the highest maxBytes a request may ask for. For an event stream it bounds the whole
 * stream, not one event.
 */
const MAX_ANSWER_BYTES = 20_971_520
const UPLOAD_ANSWER_BYTES = 16_384
const TEMPORARY_STATUSES = [502, 503, 504]
const ADMISSION_HEADER = 'X-Tessary-Turn-Admission'
const ADMISSION_HEADER_V2 = 'X-Tessary-Turn-Admission-V2'
/**
 * Exactly one slash at the start, no '..' anywhere, and only the listed characters: '//x',
 * '/a/../b' and '/a b' all fail.
 */
const PATH_PATTERN = /^\/(?!\/)(?!.*\.\.)[A-Za-z0-9/_?=&.%:-]+$/
/**
 * Failures with such a code may leave perform unchanged; all others are replaced there.
 */
const OWN_CODE = /^(?:MODEL_TURN|HARNESS_MODEL)_[A-Z0-9_]+$/

export interface ModelTurnHttpOptions extends AccountAccess {
  readonly fetchImpl?: ProviderFetch
  readonly timeoutMs?: number
}

interface Bounded {
  readonly signal?: AbortSignal
  readonly timeoutMs?: number
}

export interface JsonRequest extends Bounded {
  readonly path: string
  readonly method?: 'GET' | 'POST'
  readonly bodyJson?: string
  readonly admissionId?: string
  readonly admissionHeader?: typeof ADMISSION_HEADER | typeof ADMISSION_HEADER_V2
  readonly maxBytes: number
  readonly allowNotModified?: boolean
  /** A gateway's 502, 503 or 504 is returned unread. */
  readonly allowTemporaryReadStatus?: boolean
}

export interface EventsRequest extends Omit<JsonRequest, 'allowTemporaryReadStatus'>, EventStreamTerms {}

export interface JsonAnswer {
  readonly status: number
  readonly body: UnknownRecord | null
}

export interface ModelTurnHttp {
  readonly accountDigest: string
  readonly controlTimeoutMs: number
  readonly assertAccount: () => Promise<void>
  /** Returns every status but a redirect, 401 and 403: the caller judges it. */
  readonly json: (request: JsonRequest) => Promise<JsonAnswer>
  /** Ends once the stream has ended cleanly and every event was taken. It is never opened a second time. */
  readonly events: (request: EventsRequest) => Promise<void>
  readonly uploadMedia: (input: MediaUploadInput & Bounded) => Promise<UploadReceipt>
}

interface Exchange<Value> extends Bounded, Pick<JsonRequest, 'path' | 'allowNotModified'> {
  readonly method: string
  readonly headers: Readonly<Record<string, string | undefined>>
  readonly body?: string | Uint8Array
  readonly uploadAppId?: string
  readonly isStream?: true
  /**
   * Runs under the whole time limit. The body is destroyed once it settles, so it must take all it
   * needs before it resolves.
   */
  readonly read: (response: FetchResponse) => Promise<Value>
}

function fail(reason: string): never {
  throw codedError(`MODEL_TURN_HTTP_${reason}`)
}

/**
 * A value outside 1 to 360,000 ms fails instead of being moved into the range.
 */
const checkTimeout = (value: unknown) => safeInteger(value, { min: 1, max: MAX_TIMEOUT_MS }, () => fail('OPTIONS'))

/**
 * Runs before the connection is read, so a malformed request fails without asking for a token.
 */
function checkRequest(request: JsonRequest): void {
  const { path, method = 'GET', bodyJson, admissionId, admissionHeader = ADMISSION_HEADER } = request
  const { allowTemporaryReadStatus: allowsTemporary = false } = request
  if (typeof allowsTemporary !== 'boolean' || (allowsTemporary && method !== 'GET')) fail('OPTIONS')
  if (!matches(path, PATH_PATTERN) || !isOneOf(method, ['GET', 'POST'])) fail('PATH')
  if (method === 'GET' && bodyJson !== undefined) fail('PATH')
  if (!isOneOf(admissionHeader, [ADMISSION_HEADER, ADMISSION_HEADER_V2])) fail('HEADER')
  // The V2 header belongs to exactly this path and the other header to the remaining ones. It
  // matters only when an admission id is given.
  const fitsPath = (admissionHeader === ADMISSION_HEADER_V2) === (path === '/runtime/v2/model-turns')
  if (admissionId !== undefined && !(matches(admissionId, /^[A-Za-z0-9._:-]{1,128}$/) && fitsPath)) fail('HEADER')
  if (bodyJson !== undefined && typeof bodyJson !== 'string') fail('BODY')
}

function screenStatus(status: number, { method, allowNotModified }: Exchange<unknown>): void {
  // A 304 passes only for a GET whose caller asked for it; otherwise it fails like a redirect.
  const isUnchanged = status === 304 && method === 'GET' && allowNotModified
  if (status >= 300 && status < 400 && !isUnchanged) fail('REDIRECT')
  if (status === 401) fail('AUTH')
  if (status === 403) fail('PERMISSION')
}

async function readBytes({ headers, body }: FetchResponse, maxBytes: number, consume?: EventReader['take']) {
  safeInteger(maxBytes, { min: 1, max: MAX_ANSWER_BYTES }, () => fail('LIMIT'))
  // Refuses by the announced length before reading. The bytes are still bounded below, because the
  // header may be absent.
  if (!fitsAnnouncedLength(headers.get('content-length'), maxBytes)) fail('LIMIT')
  return readBounded(body ?? fail('EMPTY'), { maxBytes, tooLong: () => fail('LIMIT'), consume })
}

async function readObject(response: FetchResponse, maxBytes: number): Promise<UnknownRecord> {
  const { bytes } = await readBytes(response, maxBytes)
  const text = orNull(() => new TextDecoder('utf-8', { fatal: true }).decode(bytes)) ?? fail('UTF8')
  return orNull(() => argumentsObject(text, maxBytes)) ?? fail('UNCONFIRMED')
}

export function createModelTurnHttp(options: ModelTurnHttpOptions): ModelTurnHttp {
  const { readConnection, expectedAccountDigest, allowLoopback = false, readHttpQuery = sendOnce } = options
  const { fetchImpl = createProviderNodeFetchV1({ keepAlive: true }) } = options
  // A long stream takes no connection from the pool.
  const fetchStream = options.fetchImpl ?? createProviderNodeFetchV1()
  const hasFunctions = typeof readConnection === 'function' && typeof fetchImpl === 'function'
  if (!hasFunctions || !matches(expectedAccountDigest, HEX64_PATTERN) || typeof allowLoopback !== 'boolean')
    fail('OPTIONS')
  const defaultTimeoutMs = checkTimeout(options.timeoutMs ?? CONTROL_TIMEOUT_MS)

  // An account matches only if its address, app and account id give the expected digest and it has
  // a token. A renewed token passes, since the digest leaves it out.
  function originOf(connection: ModelConnection): string {
    const origin = bareOrigin(connection.baseUrl, allowLoopback) ?? fail('ORIGIN')
    const isOwn = modelAccountDigest(connection) === expectedAccountDigest && isFilledText(connection.accessToken)
    return isOwn ? origin : fail('ACCOUNT')
  }

  async function checkedConnection(): Promise<ModelConnection> {
    const connection = await readConnection()
    originOf(connection)
    return connection
  }

  // Carries an exchange from the connection check to the finished reading. Two nested limits run:
  // the head limit ends when the response arrives, the whole limit covers reading as well. With a
  // timeout of 120,000 ms the service has 30,000 ms to begin its answer, and the body may use what
  // is left of the 120,000.
  async function perform<Value>(exchange: Exchange<Value>): Promise<Value> {
    const { path, method, body, uploadAppId } = exchange
    const connection = await checkedConnection()
    // The upload's path already names an app, which must be that of the connection in force now.
    if (uploadAppId !== undefined && uploadAppId !== connection.appId) fail('ACCOUNT')
    // Looked at after the wait for the connection, during which the caller may have cancelled.
    if (exchange.signal?.aborted) fail('ABORTED')
    const timeoutMs = checkTimeout(exchange.timeoutMs ?? defaultTimeoutMs)
    const wholeLimit = startTimeLimit(timeoutMs, exchange.signal)
    // An upload gets its full time for the head, because sending the file comes before the answer
    // and falls into the same span.
    const headLimitMs = uploadAppId ? timeoutMs : Math.min(CONTROL_TIMEOUT_MS, timeoutMs)
    // Chained to the whole limit, so this one signal still aborts the reading after the head limit
    // is lifted.
    const headLimit = startTimeLimit(headLimitMs, wholeLimit.signal)
    const { signal } = headLimit
    let response: FetchResponse | undefined

    async function send(current: ModelConnection): Promise<FetchResponse> {
      // The exchange's headers come last, which lets a stream replace Accept with its own type.
      const headers = {
        Accept: 'application/json',
        Authorization: `Bearer ${current.accessToken}`,
        ...exchange.headers,
      }
      const fetch = exchange.isStream ? fetchStream : fetchImpl
      // Checks the account again, as readHttpQuery may call send with a renewed connection instead
      // of the one checked above.
      const answer = await fetch(originOf(current) + path, { method, headers, body, signal })
      // Discarded here because a retry may follow, and then this answer would never reach the
      // cleanup in finally.
      if (answer.status === 401) answer.body?.destroy()
      return answer
    }

    try {
      // A stream is sent once even if a reader with renewal is at hand, since a second opening
      // could deliver events again.
      const ask = exchange.isStream ? sendOnce : readHttpQuery
      response = await ask(connection, path, method, send, signal)
      // The head has arrived, so from here only the whole limit counts; otherwise a long stream
      // would be cut after 30 seconds.
      headLimit.lift()
      screenStatus(response.status, exchange)
      return await exchange.read(response)
    } catch (failure) {
      // Codes of this client, of the codec and of an event's taker pass through. A foreign failure
      // such as ECONNRESET becomes UNCONFIRMED, or ABORTED if the signal had fired, and its text
      // is dropped.
      if (OWN_CODE.test(errorCode(failure) ?? errorMessage(failure))) throw failure
      return fail(signal.aborted ? 'ABORTED' : 'UNCONFIRMED')
    } finally {
      // Repeated for the case that sending failed before the first lift.
      headLimit.lift()
      wholeLimit.lift()
      // Frees the connection when the body was left unread, as after a redirect or a 503 that the
      // caller allowed.
      response?.body?.destroy()
    }
  }

  function headersOf({ bodyJson, admissionId, admissionHeader = ADMISSION_HEADER }: JsonRequest) {
    return {
      ...(bodyJson !== undefined && { 'Content-Type': 'application/json' }),
      [admissionHeader]: admissionId,
    }
  }

  async function json(request: JsonRequest): Promise<JsonAnswer> {
    checkRequest(request)
    const { method = 'GET', bodyJson } = request
    async function read(response: FetchResponse): Promise<JsonAnswer> {
      const { status } = response
      // These answers need not hold JSON, so the caller gets the status with a null body.
      const staysUnread = status === 304 || (request.allowTemporaryReadStatus && TEMPORARY_STATUSES.includes(status))
      return Object.freeze({ status, body: staysUnread ? null : await readObject(response, request.maxBytes) })
    }
    return perform({ ...request, method, headers: headersOf(request), body: bodyJson, read })
  }

  async function events(request: EventsRequest): Promise<void> {
    checkRequest(request)
    const { path, method = 'GET', bodyJson, maxBytes, eventBytes, onEvent } = request
    if (typeof onEvent !== 'function') fail('OPTIONS')
    // Only the lower bound is checked here; maxBytes is checked in readBytes, once the response
    // has come.
    safeInteger(eventBytes, { min: 1 }, () => fail('OPTIONS'))
    // Made before sending, so a path and capability of different versions fail without a request.
    const reader = createEventReader(path, request, fail)
    async function read(response: FetchResponse): Promise<void> {
      const type = response.headers.get('content-type') ?? ''
      if (response.status !== 200 || !/^text\/event-stream(?:;|$)/i.test(type)) fail('STREAM')
      await readBytes(response, maxBytes, reader.take)
      // Reached only when the bytes ended without an error; it then fails if an event was left
      // half finished.
      reader.end()
    }
    const headers = { ...headersOf(request), Accept: 'text/event-stream' }
    await perform({ ...request, method, headers, body: bodyJson, isStream: true, read })
  }

  async function uploadMedia(input: MediaUploadInput & Bounded): Promise<UploadReceipt> {
    // Input is checked and the body built before the connection is read, so an unsuitable file
    // costs no request.
    const { appId, path, contentType, body } = buildMediaUpload(input)
    return perform({
      path,
      method: 'POST',
      headers: { 'Content-Type': contentType },
      body,
      uploadAppId: appId,
      signal: input.signal,
      timeoutMs: input.timeoutMs ?? UPLOAD_TIMEOUT_MS,
      // The body is read before the status is judged: a 500 with a JSON object is REJECTED, but a
      // 500 with a web page is already UNCONFIRMED.
      read: async (response) =>
        uploadReceipt({ status: response.status, body: await readObject(response, UPLOAD_ANSWER_BYTES) }),
    })
  }

  return Object.freeze<ModelTurnHttp>({
    accountDigest: expectedAccountDigest,
    controlTimeoutMs: Math.min(CONTROL_TIMEOUT_MS, defaultTimeoutMs),
    // Reads and checks the connection without sending anything, and drops it so that the token is
    // not handed out.
    assertAccount: () => checkedConnection().then(() => undefined),
    json,
    events,
    uploadMedia,
  })
}
