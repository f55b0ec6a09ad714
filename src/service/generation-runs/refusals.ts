import { errorMessage } from '#shared/kit/errors.ts'
import { parse, PROTOCOL } from '#shared/models/protocols/run-v2/core.ts'
import { RETRY_DELAYS } from '#shared/models/protocols/run-errors.ts'
import {
  type ErrorReply,
  HTTP,
  isServiceErrorCode,
  type ServiceErrorCode,
} from '#shared/models/protocols/run-v2/error-replies.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { type Answer, json, Refusal, type Route, type ServiceRequest } from '../http/route.ts'

// The routes of this protocol refuse with one set of codes, and each kind of route has its own form for them.

/** Named only where the service is certain: without a task, the reply promises that none was created. */
export interface RunIdentity {
  readonly clientRunId: string
  readonly taskId?: string
}

export class RunRefusal extends Error {
  readonly code: ServiceErrorCode
  readonly run?: RunIdentity

  constructor(code: ServiceErrorCode, run?: RunIdentity) {
    super(code)
    this.code = code
    this.run = run
  }
}

export type RefusalForm = (refusal: RunRefusal, request: ServiceRequest) => Answer

export function errorFields({ code, run }: RunRefusal): ErrorReply {
  return {
    ok: false,
    protocol: PROTOCOL,
    clientRunId: run?.clientRunId ?? null,
    code,
    requestState: run?.taskId ? 'existing' : run ? 'not_created' : 'unknown',
    taskId: run?.taskId ?? null,
    retryable: code in RETRY_DELAYS,
    retryAfterMs: RETRY_DELAYS[code] ?? null,
  }
}

export const errorReply = (refusal: RunRefusal): Answer => json(errorFields(refusal), HTTP[refusal.code])

/** Runs the checks that the client runs too, whose failures name the service's code where there is a precise one. */
export function checked<Value>(check: () => Value, run?: RunIdentity): Value {
  try {
    return check()
  } catch (failure) {
    const code = errorMessage(failure)
    throw new RunRefusal(isServiceErrorCode(code) ? code : 'GENERATION_RUN_INPUT_INVALID', run)
  }
}

export function strictBody({ headers, body }: ServiceRequest, maxBytes?: number): UnknownRecord {
  if (!headers['content-type']?.startsWith('application/json')) throw new RunRefusal('GENERATION_RUN_INPUT_INVALID')
  return checked(() => parse(body, maxBytes))
}

const CODE_OF_STATUS: Readonly<Record<number, ServiceErrorCode>> = { 401: 'AUTH_REQUIRED', 403: 'ACCESS_DENIED' }

/** Puts every refusal below a route, also that of the token check, into the route's own form. */
export function refusingAs(form: RefusalForm, answer: Route['answer']): Route['answer'] {
  return async (request) => {
    try {
      return await answer(request)
    } catch (failure) {
      if (failure instanceof RunRefusal) return form(failure, request)
      if (!(failure instanceof Refusal)) throw failure
      return form(new RunRefusal(CODE_OF_STATUS[failure.answer.status] ?? 'GENERATION_RUN_INPUT_INVALID'), request)
    }
  }
}
