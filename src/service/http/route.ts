import type { IncomingHttpHeaders } from 'node:http'
import type { Fail } from '#shared/kit/records.ts'

/** What a fault on request wants of the task that this request creates. */
export type TaskFault = 'fail-task' | 'hold-task'

export interface ServiceRequest {
  /** The decoded path segment that the route names `:name`. */
  readonly parameter: (name: string) => string
  readonly query: URLSearchParams
  readonly headers: IncomingHttpHeaders
  readonly body: Buffer
  /** The address under which the client reached the service. */
  readonly origin: string
  readonly taskFault?: TaskFault
}

export interface Answer {
  readonly status: number
  readonly headers: Readonly<Record<string, string>>
  readonly body: Uint8Array | AsyncIterable<string>
}

export type Method = 'GET' | 'POST' | 'DELETE'

export interface Route {
  readonly method: Method
  readonly path: string
  readonly maxBodyBytes?: number
  readonly answer: (request: ServiceRequest) => Answer | Promise<Answer>
}

export function json(value: unknown, status = 200, headers: Answer['headers'] = {}): Answer {
  return {
    status,
    headers: { 'content-type': 'application/json; charset=utf-8', 'cache-control': 'no-store', ...headers },
    body: Buffer.from(JSON.stringify(value)),
  }
}

export function eventStream(chunks: AsyncIterable<string>): Answer {
  return { status: 200, headers: { 'content-type': 'text/event-stream', 'cache-control': 'no-store' }, body: chunks }
}

/** Thrown anywhere below a route to end the request with this answer. */
export class Refusal extends Error {
  readonly answer: Answer

  constructor(answer: Answer) {
    super(`refused with status ${answer.status}`)
    this.answer = answer
  }
}

/** The common form of a refusal. `hint` is a sentence that clients show to the user. */
export function refusal(status: number, code: string, hint: string, details: object = {}): Refusal {
  return new Refusal(json({ ok: false, code, message: hint, failureHint: hint, ...details }, status))
}

export const invalidRequest: Fail = (reason) => {
  throw refusal(400, 'INVALID_REQUEST', '请求格式不正确。', { reason })
}

export function jsonBody({ headers, body }: Pick<ServiceRequest, 'headers' | 'body'>): unknown {
  if (!headers['content-type']?.startsWith('application/json')) return invalidRequest('not declared as JSON')
  try {
    return JSON.parse(body.toString('utf8'))
  } catch {
    return invalidRequest('not JSON')
  }
}
