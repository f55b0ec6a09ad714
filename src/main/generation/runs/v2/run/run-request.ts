/*
 * Carries out one request, from reading the connection to a decoded value, under a single time
 * limit. `perform` checks the account, `dispatch` sends either through the owner's hook or through
 * the account's query function, and the reply is then parsed and decoded. A decoded refusal is
 * returned; everything else that goes wrong inside the limit becomes a coded error with
 * `requestState` "unknown". The observer hears of the start and of the end.
 */
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { fail, parse, sha } from '#shared/models/protocols/run-v2/core.ts'
import { isServiceErrorCode, REASON_CODES } from '#shared/models/protocols/run-v2/error-replies.ts'
import { category } from '#shared/models/protocols/run-v2/failure-texts.ts'
import { MAX_BODY_BYTES } from '#shared/models/protocols/value-rules.ts'
import { asRecord, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { withTimeLimit } from '#shared/kit/waiting.ts'
import { type AccountAccess, type ModelConnection, sendOnce } from '#main/account/cloud/model-http/model-account.ts'
import { checkOrigin, guard } from '#main/platform/http/guarded-request.ts'
import { exchangeJson, isOwnConnection, type JsonReply } from './json-exchange.ts'
import { notify, type ObservationEvent, type Observer } from './read-retry.ts'

// One request of the protocol. A failure never says that nothing was sent: only a decoded refusal can.

const CODE_PREFIX = 'GENERATION_RUN_V2_'
const ABORTED = `${CODE_PREFIX}HTTP_ABORTED`
const UNCONFIRMED = `${CODE_PREFIX}HTTP_UNCONFIRMED`

/** The owner's last word on a create: it calls `send` with nothing awaited since its own check. */
export type SubmitHook = <Reply>(send: () => Promise<Reply>) => unknown

export interface RunHttpOptions extends AccountAccess {
  readonly now?: () => number
  readonly timeoutMs?: number
  readonly onObservation?: Observer
}

export interface RunRequest<Value, Refusal> {
  readonly operation: 'capability' | 'quote' | 'create' | 'lookup' | 'owner' | 'status' | 'result'
  readonly appId: string
  readonly path: string
  /** With a body the request is a POST, and goes out at most once. */
  readonly body?: string
  readonly headers?: Readonly<Record<string, string>>
  readonly signal?: AbortSignal
  /**
   * Runs directly before each exchange; throwing here keeps the request from going out.
   */
  readonly beforeSend?: () => unknown
  readonly submit?: SubmitHook
  /**
   * Applies only to replies that are not refusals, and is 200 alone when absent.
   */
  readonly successStatuses?: readonly number[]
  readonly decode: (reply: UnknownRecord, origin: string) => Value
  readonly decodeRefusal: (reply: UnknownRecord, httpStatus: number) => Refusal
}

/**
 * A status outside 2xx, 4xx and 5xx, such as 304, is "unknown".
 */
function httpClassOf(status: number): ObservationEvent['httpClass'] {
  if (status >= 400) return status >= 500 ? '5xx' : '4xx'
  return status >= 200 && status < 300 ? '2xx' : 'unknown'
}

/**
 * A refusal that was decoded properly still counts as interrupted. Codes are passed on only when
 * they are on the known lists, so arbitrary text from a reply does not reach the observer.
 */
function endOf(value: unknown): Omit<ObservationEvent, 'operation'> {
  const { ok, code, reasonCode } = asRecord(value)
  return {
    ...(ok === false ? { phase: 'interrupted', category: 'unavailable' } : { phase: 'succeeded' }),
    ...(isServiceErrorCode(code) && { serviceCode: code }),
    ...(isOneOf(reasonCode, REASON_CODES) && { failureReason: reasonCode }),
  }
}

function ownCode(failure: unknown, signal: AbortSignal): string {
  const code = errorCode(failure)
  // The abort comes first: once the signal is aborted, whatever error follows is reported as
  // aborted. Errors without the protocol's prefix, such as a broken socket, become unconfirmed.
  if (signal.aborted) return ABORTED
  return code?.startsWith(CODE_PREFIX) ? code : UNCONFIRMED
}

export function createRunRequests(options: RunHttpOptions) {
  const { readConnection, allowLoopback = false, readHttpQuery = sendOnce, timeoutMs = 30_000, onObservation } = options
  const accountDigest = sha(options.expectedAccountDigest)

  // Gives the origin only for a connection that belongs to the expected account and app, so no URL
  // can be built for another.
  function originOf(connection: ModelConnection, appId: string): string {
    const origin = checkOrigin(connection.baseUrl, allowLoopback)
    return isOwnConnection(connection, appId, accountDigest) ? origin : fail('ACCOUNT')
  }

  async function dispatch(
    request: RunRequest<unknown, unknown>,
    connection: ModelConnection,
    signal: AbortSignal,
    onStatus: (status: number) => void,
  ): Promise<JsonReply> {
    const { appId, path, body, headers, submit } = request
    const method = body === undefined ? 'GET' : 'POST'
    // Set before the checks in `send`, so that a failed check keeps its own code. `sent` is set
    // only when an exchange has begun, and after a repeated GET it holds the latest one.
    let hasRun = false
    let sent: Promise<JsonReply> | undefined

    function refuseReply({ status }: { readonly status: number }): never {
      // Noted before throwing, because no reply with a status comes back from a refused exchange.
      onStatus(status)
      return fail('HTTP_RESPONSE')
    }

    function send(current: ModelConnection): Promise<JsonReply> {
      // A GET may run again, perhaps with another connection, which is why the origin and account
      // are checked on each send. A POST that ran once may already have reached the service.
      if (hasRun && method !== 'GET') fail('DISPATCH_DUPLICATE')
      hasRun = true
      const url = originOf(current, appId) + path
      // Nothing is awaited from here to the exchange, so the signal and the `beforeSend` check
      // still hold when the request starts.
      if (signal.aborted) fail('HTTP_ABORTED')
      request.beforeSend?.()
      const { accessToken } = current
      sent = exchangeJson({ url, method, accessToken, body, headers, maxBytes: MAX_BODY_BYTES, signal, refuseReply })
      // A hook may fail after sending and never look at the reply.
      sent.catch(() => {})
      return sent
    }

    try {
      // What the hook or the query function returns is ignored; the reply is taken from `sent`.
      await guard(signal, () =>
        submit ? submit(() => send(connection)) : readHttpQuery(connection, path, method, send, signal),
      )
    } catch (failure) {
      // A failure before any send falls through to SUBMIT_OWNER_REJECTED below. After a send it is
      // thrown, even if a good reply is still on its way.
      if (hasRun) throw failure
    }
    return sent ?? fail('SUBMIT_OWNER_REJECTED')
  }

  return function perform<Value, Refusal>(request: RunRequest<Value, Refusal>): Promise<Value | Refusal> {
    const { operation, successStatuses = [200] } = request
    notify(onObservation, { operation, phase: 'started' })

    // The limit covers reading the connection, the owner's hook, the exchange and the decoding
    // together.
    return withTimeLimit(timeoutMs, request.signal, async (signal) => {
      let httpClass: ObservationEvent['httpClass']
      const noteStatus = (status: number) => void (httpClass = httpClassOf(status))
      try {
        const connection = await guard(signal, readConnection)
        // Checked ahead of `dispatch` as well, so a connection of another account fails before the
        // hook is called.
        const origin = originOf(connection, request.appId)
        const { status, bytes } = await dispatch(request, connection, signal, noteStatus)
        if (signal.aborted) fail('HTTP_ABORTED')
        noteStatus(status)
        const reply = parse(bytes)
        // A refusal is decoded whatever its status, so a 400 with `ok` false is an answer. A reply
        // that is no refusal needs a listed status: a create answered with 202 fails even if its
        // body is valid.
        if (reply.ok !== false && !successStatuses.includes(status)) fail('HTTP_RESPONSE')
        const value = reply.ok === false ? request.decodeRefusal(reply, status) : request.decode(reply, origin)
        notify(onObservation, { operation, httpClass, ...endOf(value) })
        return value
      } catch (cause) {
        const failure = Object.assign(codedError(ownCode(cause, signal)), { requestState: 'unknown' })
        // A status that was noted wins, so a 502 with an unreadable body stays "5xx". Without one,
        // an abort gives "timeout", a lost reply "network", and a local failure such as a wrong
        // account "unknown".
        httpClass ??= signal.aborted ? 'timeout' : failure.code === UNCONFIRMED ? 'network' : 'unknown'
        notify(onObservation, {
          operation,
          phase: 'interrupted',
          httpClass,
          category: category(failure, request.signal),
        })
        throw failure
      }
    })
  }
}
