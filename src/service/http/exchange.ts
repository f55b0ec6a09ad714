/*
 * Takes one HTTP request to its answer and plays in a fault where one was ordered. The fault is
 * taken on arrival; then the caller is checked, the route matched, the body read and the route
 * asked, and an error on that way becomes an answer too. Depending on its kind, a fault acts
 * before this work, in place of the route, inside the task, or while the answer is sent. Requests
 * under the control path take no fault and leave no log entry.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { setTimeout as delay } from 'node:timers/promises'
import { type Fault, type Faults, replacementAnswer, statusAnswer } from '../control/faults.ts'
import type { RequestLog } from '../control/request-log.ts'
import { CONTROL_PATH } from '../control/routes.ts'
import { type Answer, Refusal, refusal, type Route } from './route.ts'
import { matchRoute } from './router.ts'

const DEFAULT_MAX_BODY_BYTES = 4 * 1024 * 1024

export interface ExchangeNeeds {
  readonly routes: readonly Route[]
  readonly faults: Pick<Faults, 'take' | 'released'>
  readonly log: Pick<RequestLog, 'open'>
  readonly stopped: AbortSignal
}

async function readBody(incoming: IncomingMessage, maxBytes: number): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  // An oversized body is read to its end and dropped, or the client would never get to see the refusal.
  for await (const chunk of incoming as AsyncIterable<Buffer>) {
    size += chunk.length
    // Chunks past the limit are counted but not kept, so memory stays bounded. With a limit of 10,
    // two chunks of 6 bytes keep the first and end in a 413; exactly 10 bytes pass.
    if (size <= maxBytes) chunks.push(chunk)
  }
  if (size > maxBytes) throw refusal(413, 'REQUEST_TOO_LARGE', '请求内容过大。')
  return Buffer.concat(chunks)
}

/** Web pages can reach loopback too; no client of this service is one. */
function assertLocalCaller({ headers }: IncomingMessage, url: URL): void {
  if (headers.host !== url.host || headers.origin !== undefined) {
    throw refusal(403, 'CALLER_FORBIDDEN', '本地服务只接受本机程序的请求。')
  }
}

function failureAnswer(error: unknown): Answer {
  if (error instanceof Refusal) return error.answer
  console.error(error)
  return refusal(500, 'INTERNAL_ERROR', '本地服务出现内部错误。').answer
}

async function send(outgoing: ServerResponse, { status, headers, body }: Answer): Promise<void> {
  if (body instanceof Uint8Array) {
    outgoing.writeHead(status, { ...headers, 'content-length': body.length }).end(body)
    return
  }
  // Headers go out before the first chunk, so a client sees the status while the stream is still
  // being produced.
  outgoing.writeHead(status, headers).flushHeaders()
  await pipeline(body, outgoing)
}

async function sendCutOff(outgoing: ServerResponse, { status, headers, body }: Answer): Promise<void> {
  const whole = body instanceof Uint8Array
  outgoing.writeHead(status, whole ? { ...headers, 'content-length': body.length } : headers)
  // Announces the full length but sends half, so the client can tell that the body broke off: of
  // 101 bytes, 50 are sent. Of a stream just the first chunk is sent.
  const start = whole ? body.subarray(0, body.length >> 1) : (await body[Symbol.asyncIterator]().next()).value
  outgoing.write(start ?? '', () => outgoing.destroy())
}

/** One request from its arrival to its answer, with the fault that was asked for it. */
export function createExchange({ routes, faults, log, stopped }: ExchangeNeeds) {
  async function answerTo(
    incoming: IncomingMessage,
    url: URL,
    fault: Fault | undefined,
    onBody: (body: Buffer) => void,
  ) {
    assertLocalCaller(incoming, url)
    const { route, parameter } = matchRoute(routes, incoming.method ?? '', url.pathname)
    // Read after the route is matched, because the route may set its own size limit.
    const body = await readBody(incoming, route.maxBodyBytes ?? DEFAULT_MAX_BODY_BYTES)
    onBody(body)
    // The body is already logged at this point, so the log shows it even when the fault answers
    // and the route is not called.
    const replacement = fault && replacementAnswer(fault)
    if (replacement) return replacement
    const taskFault = fault?.kind === 'fail-task' || fault?.kind === 'hold-task' ? fault.kind : undefined
    const { headers } = incoming
    return route.answer({ parameter, query: url.searchParams, headers, body, origin: url.origin, taskFault })
  }

  async function exchange(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const url = new URL(`http://127.0.0.1:${incoming.socket.localPort}${incoming.url}`)
    const method = incoming.method ?? ''
    const isControl = url.pathname.startsWith(CONTROL_PATH)
    const fault = isControl ? undefined : faults.take(method, url.pathname)
    // Asked for on arrival and not at the hold itself, so that a release given while the route is
    // working still counts.
    const released = faults.released()
    const entry = isControl ? undefined : log.open(method, url, fault?.kind)
    if (fault?.kind === 'close-before') return void outgoing.destroy()

    const taken = await answerTo(incoming, url, fault, (body) => entry?.setBody(body)).catch(failureAnswer)
    // The route has run with all its effects; the client merely sees another status. The same
    // holds for close-after below, where it sees no answer at all.
    const answer = fault?.kind === 'status-after' ? statusAnswer(fault) : taken
    entry?.setStatus(answer.status)
    if (fault?.kind === 'delay') await delay(fault.milliseconds, undefined, { signal: stopped })
    if (fault?.kind === 'hold') await released
    if (fault?.kind === 'close-after') return void outgoing.destroy()
    await (fault?.kind === 'cut-off' ? sendCutOff : send)(outgoing, answer)
  }

  return (incoming: IncomingMessage, outgoing: ServerResponse): void => {
    // Ends up here when a delay is aborted by the service stopping or when sending breaks off.
    // Headers may be out by then, so the connection is dropped instead of answered.
    exchange(incoming, outgoing).catch(() => outgoing.destroy())
  }
}
