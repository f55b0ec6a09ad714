/*
 * Builds the route table for generation runs and translates between HTTP and the object from
 * createRuns. Handlers check their query, path or body, pass the signed-in account's id on to the
 * runs and wrap the outcome as JSON; the capability answer alone needs no run. The route helper
 * puts the sign-in and the form of refusals around each of them.
 */
import { exact, id, oneOf } from '#shared/models/protocols/run-v2/core.ts'
import { HTTP } from '#shared/models/protocols/run-v2/error-replies.ts'
import { QUOTE_HEADER, RUN_ROOT } from '#shared/models/protocols/run-v2/replies.ts'
import { input, type RequestBody } from '#shared/models/protocols/run-v2/request-body.ts'
import type { Account } from '../accounts/accounts.ts'
import { assertKnownApp, type Sessions, type SignedInAnswer } from '../accounts/sessions.ts'
import { json, type Method, type Route, type ServiceRequest } from '../http/route.ts'
import { actionRefusal, answerActions } from './action-route.ts'
import { findAction } from './actions.ts'
import { checked, errorReply, type RefusalForm, refusingAs, strictBody } from './refusals.ts'
import { acknowledgement, overviewOf, resultOf, statusOf } from './run-answers.ts'
import { findProfile } from './run-plan.ts'
import { createRuns, type RunsNeeds } from './runs.ts'

const CAPABILITY_PROTOCOL = 'generation-observation-capability-v3'
const OVERVIEW_PROTOCOLS = ['generation-overview-v2', 'generation-overview-v3', 'generation-overview-v4'] as const

export interface GenerationRunNeeds extends RunsNeeds {
  readonly sessions: Sessions
}

const capabilityRefusal: RefusalForm = ({ code }) =>
  json({ ok: false, protocol: CAPABILITY_PROTOCOL, code }, HTTP[code])

/**
 * Repeats the protocol as the client sent it, even when that value is the reason for the refusal.
 * Without one, the oldest in the list stands in.
 */
const overviewRefusal: RefusalForm = ({ code }, { query }) =>
  json({ ok: false, protocol: query.get('observationProtocol') ?? OVERVIEW_PROTOCOLS[0], code }, HTTP[code])

/** A read names its application, and nothing but the given names besides. */
export function readQuery<const Name extends string>({ query }: ServiceRequest, ...names: Name[]) {
  // Of a repeated name only the last value survives fromEntries, so appId=a&appId=b reads as b.
  return checked(() => exact(Object.fromEntries(query), ['appId', ...names]))
}

function askedOverview(request: ServiceRequest) {
  return checked(() => oneOf(readQuery(request, 'observationProtocol').observationProtocol, OVERVIEW_PROTOCOLS))
}

function runBody(request: ServiceRequest): RequestBody {
  // The shape is checked before the application. No run identity is passed, so a refusal here
  // reports the request state as unknown.
  const body = checked(() => input(strictBody(request)))
  assertKnownApp(body.appId)
  return body
}

export function readCancelId(request: ServiceRequest): string {
  // A refusal from strictBody goes through the outer check and keeps its code, because the message
  // of a RunRefusal is its code.
  const body = checked(() => exact(strictBody(request), ['appId', 'clientCancelId']))
  const clientCancelId = checked(() => id(body.clientCancelId))
  assertKnownApp(body.appId)
  return clientCancelId
}

export const pathId = (request: ServiceRequest) => checked(() => id(request.parameter('id')))

function capability(request: ServiceRequest) {
  // Called only for its refusal: the query must name one of the overview protocols.
  askedOverview(request)
  return json({ ok: true, protocol: CAPABILITY_PROTOCOL, overviewProtocols: OVERVIEW_PROTOCOLS })
}

export function generationRunRoutes(needs: GenerationRunNeeds): Route[] {
  // A body with an actionContext gets its offer from the discovery of its source run, any other
  // from the profile it names.
  const runs = createRuns(needs, (accountId, body) =>
    'actionContext' in body ? findAction(needs, accountId, body) : findProfile(body, body),
  )

  const quote: SignedInAnswer = (request, account) => json(runs.quote(account.id, runBody(request)))

  const create: SignedInAnswer = (request, account) => {
    // Header names are looked up in lower case. A missing quote id becomes an empty string and is
    // left for create to judge.
    const quoteId = String(request.headers[QUOTE_HEADER.toLowerCase()] ?? '')
    return json(acknowledgement(runs.create(account.id, runBody(request), quoteId, request.taskFault)), 201)
  }

  const lookup: SignedInAnswer = (request, account) => {
    readQuery(request)
    return json(acknowledgement(runs.byClientId(account.id, pathId(request))))
  }

  // Arguments are evaluated from left to right, so a malformed path id is refused before the body
  // is read.
  const cancel: SignedInAnswer = (request, account) =>
    json(runs.stop(account.id, pathId(request), readCancelId(request)))

  function askedRun(request: ServiceRequest, account: Account, ...queryNames: string[]) {
    // Comes first so that a query with missing or extra names is refused before any run is looked
    // up.
    readQuery(request, ...queryNames)
    return runs.byTaskId(account.id, pathId(request))
  }

  const status: SignedInAnswer = (request, account) => json(statusOf(needs, askedRun(request, account)))
  const result: SignedInAnswer = (request, account) => json(resultOf(needs, askedRun(request, account), request.origin))
  // The extra name must be passed to askedRun, or its exact query check would refuse it. The value
  // is checked afterwards by askedOverview.
  const overview: SignedInAnswer = (request, account) =>
    json(overviewOf(needs, askedRun(request, account, 'observationProtocol'), askedOverview(request)))

  // The lookup is passed as a function, so that answerActions can check the protocol, query and
  // application before it runs.
  const actions: SignedInAnswer = (request, account) =>
    answerActions(needs, request, () => runs.byTaskId(account.id, pathId(request)))

  function route(method: Method, path: string, answer: SignedInAnswer, form: RefusalForm = errorReply): Route {
    return { method, path, answer: refusingAs(form, needs.sessions.signedIn(answer)) }
  }

  // Under by-client-id the id is the one the client chose for its run; under tasks it is the task
  // id.
  return [
    route('GET', '/runtime/v2/generation-observation-capability', capability, capabilityRefusal),
    route('POST', `${RUN_ROOT}/quote`, quote),
    route('POST', RUN_ROOT, create),
    route('GET', `${RUN_ROOT}/by-client-id/:id`, lookup),
    route('POST', `${RUN_ROOT}/by-client-id/:id/cancel`, cancel),
    route('GET', `${RUN_ROOT}/tasks/:id`, status),
    route('GET', `${RUN_ROOT}/tasks/:id/overview`, overview, overviewRefusal),
    route('GET', `${RUN_ROOT}/tasks/:id/result`, result),
    route('GET', `${RUN_ROOT}/tasks/:id/mj-actions`, actions, actionRefusal),
  ]
}
