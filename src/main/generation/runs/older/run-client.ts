/*
 * Carries out the quote, create, lookup, stop, status and result calls of a run over guarded HTTP,
 * for whichever protocol is passed in. A call first checks what its caller hands over, then reads
 * the connection, sends one request and has the protocol check the answer. Failures in that
 * exchange pass through `uncertain`, which gives them a code of the protocol and marks the request
 * state as unknown. Failures in the checks before it are thrown unchanged. Create differs from the
 * others in that its quote is checked twice and a hook may take over the send.
 */
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { canonical } from '#shared/kit/plain-json.ts'
import type { ExpectedStop, ProtocolCore } from '#shared/models/protocols/run-checks.ts'
import type { ExpectedReply } from '#shared/models/protocols/run-errors.ts'
import { MAX_BODY_BYTES } from '#shared/models/protocols/value-rules.ts'
import { matches } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { withTimeLimit } from '#shared/kit/waiting.ts'
import type { AccountAccess, ModelConnection } from '#main/account/cloud/model-http/model-account.ts'
import { checkOrigin, guard, requestBytes } from '#main/platform/http/guarded-request.ts'
import { isJsonContentType, jsonRequestHeaders } from '../v2/run/json-exchange.ts'
import type { SubmitHook } from '../v2/run/run-request.ts'

// The six requests that media runs and image runs have in common. Each call is one attempt, and keeps no state.

const DEFAULT_TIMEOUT_MS = 30_000
const MAX_TIMEOUT_MS = 360_000

export interface RunClientOptions extends Omit<AccountAccess, 'readHttpQuery'> {
  /** The limit of one call, from its start to the end of the answer. */
  readonly timeoutMs?: number
  /**
   * Milliseconds, `Date.now` by default. Read anew for each check of a quote or result, so time
   * spent waiting counts.
   */
  readonly now?: () => number
}

/** What a result with addresses is held against. */
export interface LiveOptions {
  /**
   * The origin that the answer itself was fetched from.
   */
  readonly apiOrigin: string
  readonly now: number
  readonly allowLoopback?: boolean
}

/** The record types of one protocol, with what the client itself reads of them. */
export interface RunRecords {
  readonly prepared: {
    readonly body: { readonly appId: string; readonly clientRunId: string }
    /**
     * Sent as it stands, so the service receives the exact text that was prepared.
     */
    readonly bodyJson: string
  }
  readonly quote: { readonly quote: { readonly id: string } }
  readonly handle: { readonly taskId: string }
  readonly ack: unknown
  readonly stop: unknown
  readonly status: unknown
  readonly result: unknown
  readonly error: unknown
}

/**
 * The order matters: the three are spread into `cleanStatus` behind the value to be checked.
 */
type Task<Records extends RunRecords> = [
  prepared: Records['prepared'],
  quote: Records['quote'],
  handle: Records['handle'],
]
type Answer<Records extends RunRecords, Name extends keyof RunRecords> = Promise<Records[Name] | Records['error']>

export interface RunProtocol<Records extends RunRecords> extends Pick<ProtocolCore, 'fail' | 'id' | 'sha' | 'integer'> {
  /**
   * Starts the protocol's codes, such as `GENERATION_RUN_`. It is put into a regular expression as
   * it is.
   */
  readonly codePrefix: string
  readonly path: string
  readonly quoteHeader: string
  readonly accountDigest: (connection: ModelConnection) => string
  readonly parse: (text: string) => UnknownRecord
  readonly assertPrepared: (value: unknown) => Records['prepared']
  /** Also refuses the handle of another run. */
  readonly ownHandle: (value: unknown, prepared: Records['prepared']) => Records['handle']
  readonly cleanQuote: (value: unknown, prepared: Records['prepared'], now: number) => Records['quote']
  readonly cleanAck: (value: unknown, prepared: Records['prepared']) => Records['ack']
  readonly cleanStop: (value: unknown, expected: ExpectedStop) => Records['stop']
  readonly cleanError: (value: unknown, expected: ExpectedReply) => Records['error']
  readonly cleanStatus: (value: unknown, ...task: Task<Records>) => Records['status']
  readonly cleanResult: (
    value: unknown,
    status: Records['status'],
    prepared: Records['prepared'],
    options: LiveOptions,
  ) => Records['result']
}

/** A refusal of the service is returned. A failure once a request is under way is thrown with `requestState` "unknown". */
export interface RunClient<Records extends RunRecords> {
  readonly accountDigest: string
  readonly quote: (prepared: Records['prepared'], signal?: AbortSignal) => Answer<Records, 'quote'>
  /** At most once for each client run id: an uncertain create is recovered by `lookup`. */
  readonly create: (
    prepared: Records['prepared'],
    approved: Records['quote'],
    signal?: AbortSignal,
    /** Has the last word: it sends the request itself, or refuses. */
    submit?: SubmitHook,
  ) => Answer<Records, 'ack'>
  /**
   * Needs no quote or task id, so it works even when the answer to the create was lost.
   */
  readonly lookup: (prepared: Records['prepared'], signal?: AbortSignal) => Answer<Records, 'ack'>
  /**
   * The run is addressed by its client run id, so it can be stopped before a handle is known.
   */
  readonly stop: (
    prepared: Records['prepared'],
    clientCancelId: string,
    handle?: Records['handle'] | null,
    signal?: AbortSignal,
  ) => Answer<Records, 'stop'>
  readonly status: (...given: [...Task<Records>, signal?: AbortSignal]) => Answer<Records, 'status'>
  readonly result: (
    ...given: [...Task<Records>, status: Records['status'], signal?: AbortSignal]
  ) => Answer<Records, 'result'>
}

interface Call<Value> {
  readonly prepared: RunRecords['prepared']
  readonly path: string
  readonly signal?: AbortSignal
  /** Makes the call a POST. */
  readonly body?: string
  /**
   * Handed to `cleanError`, so that a refusal can be held against the task that was asked about.
   */
  readonly taskId?: string
  /** Asked for at the last moment before the send. */
  readonly headers?: () => Readonly<Record<string, string>>
  readonly submit?: SubmitHook | undefined
  readonly successStatuses?: readonly number[]
  /**
   * Reached only with an accepted status and a reply whose `ok` is not `false`.
   */
  readonly decode: (reply: UnknownRecord, apiOrigin: string) => Value
}

/** The guarded request fails with image run codes whoever calls it; they must not pass for the protocol's own. */
function unconfirmed(): never {
  // Has no code on purpose, which makes `uncertain` report it as HTTP_UNCONFIRMED.
  throw new Error('the exchange did not complete')
}

/**
 * Checks the digest and the time limit once, when the client is created, and returns the function
 * that the six calls share.
 */
function createPerform<Records extends RunRecords>(protocol: RunProtocol<Records>, options: RunClientOptions) {
  const { readConnection, expectedAccountDigest, allowLoopback = false, timeoutMs = DEFAULT_TIMEOUT_MS } = options
  const { fail, codePrefix } = protocol
  const ownCode = new RegExp(`^${codePrefix}[A-Z_]+$`)
  protocol.sha(expectedAccountDigest)
  protocol.integer(timeoutMs, 1, MAX_TIMEOUT_MS)

  // Reads the connection anew for each call, since the account may have changed since the client
  // was made. A different app or account stops the call before anything is sent. A token with a
  // line break is refused as well, as it cannot stand in a header.
  async function connect(appId: string, signal: AbortSignal) {
    const connection = await guard(signal, readConnection)
    const origin = checkOrigin(connection.baseUrl, allowLoopback)
    const isOwn = connection.appId === appId && protocol.accountDigest(connection) === expectedAccountDigest
    if (!isOwn || !matches(connection.accessToken, /^[^\r\n]+$/)) fail('ACCOUNT')
    return { origin, accessToken: connection.accessToken }
  }

  async function attempt<Value>(call: Call<Value>, signal: AbortSignal): Promise<Value | Records['error']> {
    // Without a hook the request is sent at once.
    const { body, taskId, submit = (post) => post(), successStatuses = [200] } = call
    const { appId, clientRunId } = call.prepared.body
    const { origin, accessToken } = await connect(appId, signal)
    let sent: ReturnType<typeof requestBytes> | undefined
    // Keeps the promise in `sent`, so the answer is read from there whatever the hook returns. The
    // headers are built inside, which puts the second check of the quote directly before the send.
    const send = () =>
      (sent = requestBytes({
        url: origin + protocol.path + call.path,
        method: body === undefined ? 'GET' : 'POST',
        headers: { ...jsonRequestHeaders(accessToken, body), ...call.headers?.() },
        body,
        signal,
        maxBytes: MAX_BODY_BYTES,
      }).catch(unconfirmed))
    await submit(send)
    // `sent` is still empty if the hook returned without sending, and the call then ends as
    // refused by the hook.
    const { status, contentType, buffer } = await (sent ?? fail('SUBMIT_OWNER_REJECTED'))
    // An abort during the transfer counts even though an answer has arrived.
    signal.throwIfAborted()
    if (!isJsonContentType(contentType)) fail('HTTP_RESPONSE')
    // `fatal` makes broken UTF-8 throw. Otherwise replacement characters could slip into the text
    // that is parsed.
    const reply = protocol.parse(new TextDecoder('utf-8', { fatal: true }).decode(buffer!))
    // Looked at before the status, so a well-formed refusal is returned under whatever HTTP status
    // it came with. `cleanError` gets that status to compare.
    if (reply.ok === false) return protocol.cleanError(reply, { httpStatus: status, clientRunId, taskId })
    return successStatuses.includes(status) ? call.decode(reply, origin) : fail('HTTP_RESPONSE')
  }

  // An aborted signal outranks the failure it caused. Otherwise a code of this protocol is kept
  // and a foreign one replaced. The mark `unknown` is also set on failures before the send, such
  // as ACCOUNT, so it does not prove that something was sent.
  function uncertain(failure: unknown, signal: AbortSignal): Error {
    const code = errorCode(failure)
    const reported = matches(code, ownCode) ? code : `${codePrefix}HTTP_UNCONFIRMED`
    return Object.assign(codedError(signal.aborted ? `${codePrefix}HTTP_ABORTED` : reported), {
      requestState: 'unknown',
    })
  }

  return <Value>(call: Call<Value>) =>
    withTimeLimit(timeoutMs, call.signal, (signal) =>
      attempt(call, signal).catch((failure: unknown) => {
        throw uncertain(failure, signal)
      }),
    )
}

export function createRunClient<Records extends RunRecords>(
  protocol: RunProtocol<Records>,
  options: RunClientOptions,
): RunClient<Records> {
  const { assertPrepared, fail, id } = protocol
  const { allowLoopback, now = Date.now } = options
  // Found here, a wrong option fails at creation and not in the middle of a call.
  if (typeof options.readConnection !== 'function' || typeof now !== 'function') fail('OPTIONS')
  const perform = createPerform(protocol, options)
  // `.` and `..` survive encoding and would be resolved as steps in the path, leading to another
  // address. Other ids are checked and encoded: `run:1` becomes `run%3A1`.
  const segment = (value: string) => (/^\.\.?$/.test(value) ? fail('IDENTITY') : encodeURIComponent(id(value)))
  const appQuery = ({ body }: Records['prepared']) => `?appId=${encodeURIComponent(body.appId)}`
  const runPath = ({ body }: Records['prepared']) => `/by-client-id/${segment(body.clientRunId)}`

  // Used by status and result before the exchange starts, so a wrong handle is refused without
  // `requestState` and without a request.
  function aboutTask(request: Records['prepared'], handle: Records['handle'], ending = '') {
    const prepared = assertPrepared(request)
    const { taskId } = protocol.ownHandle(handle, prepared)
    return { prepared, taskId, path: `/tasks/${segment(taskId)}${ending}${appQuery(prepared)}` }
  }

  return Object.freeze<RunClient<Records>>({
    accountDigest: options.expectedAccountDigest,

    async quote(request, signal) {
      const prepared = assertPrepared(request)
      // `now()` runs when the answer is there, so a quote that expired on the way is judged by
      // that moment.
      const decode = (reply: unknown) => protocol.cleanQuote(reply, prepared, now())
      return perform({ prepared, signal, path: '/quote', body: prepared.bodyJson, decode })
    },

    async create(request, approved, signal, submit) {
      const prepared = assertPrepared(request)
      // Refuses an unfit quote before the connection is even read.
      const quote = protocol.cleanQuote(approved, prepared, now())
      // Checked again, so that a quote that expired while the connection was read is never presented.
      const headers = () => ({ [protocol.quoteHeader]: protocol.cleanQuote(quote, prepared, now()).quote.id })
      const decode = (reply: unknown) => protocol.cleanAck(reply, prepared)
      // Create alone also accepts 201. A 202 ends as HTTP_RESPONSE, with the outcome left to
      // `lookup`.
      return perform({
        prepared,
        signal,
        path: '',
        body: prepared.bodyJson,
        headers,
        submit,
        successStatuses: [200, 201],
        decode,
      })
    },

    async lookup(request, signal) {
      const prepared = assertPrepared(request)
      // The same check as after a create, so a recovered acknowledgement is held to the same
      // rules.
      const decode = (reply: unknown) => protocol.cleanAck(reply, prepared)
      return perform({ prepared, signal, path: runPath(prepared) + appQuery(prepared), decode })
    },

    async stop(request, clientCancelId, handle, signal) {
      const prepared = assertPrepared(request)
      const { appId, clientRunId } = prepared.body
      const body = canonical({ appId, clientCancelId: id(clientCancelId) })
      // Does not go into the request. It lets the reply be held against the known task, and is
      // left out when there is no handle.
      const taskId = handle ? protocol.ownHandle(handle, prepared).taskId : undefined
      const decode = (reply: unknown) => protocol.cleanStop(reply, { clientRunId, clientCancelId, taskId })
      return perform({ prepared, signal, taskId, path: `${runPath(prepared)}/cancel`, body, decode })
    },

    async status(prepared, quote, handle, signal) {
      const decode = (reply: unknown) => protocol.cleanStatus(reply, prepared, quote, handle)
      return perform({ ...aboutTask(prepared, handle), signal, decode })
    },

    async result(prepared, quote, handle, givenStatus, signal) {
      const task = aboutTask(prepared, handle, '/result')
      // The caller's status is checked again, because the result is compared with it.
      const status = protocol.cleanStatus(givenStatus, prepared, quote, handle)
      const decode = (reply: unknown, apiOrigin: string) =>
        protocol.cleanResult(reply, status, prepared, { apiOrigin, now: now(), allowLoopback })
      return perform({ ...task, signal, decode })
    },
  })
}
