/*
 * Serves the older run protocols by laying one set of handlers over each dialect. A handler reads
 * the request, lets the shared runs do the work and has the dialect reword the answer. The route
 * wrapper adds the sign-in, the protocol name and the dialect's form of refusal.
 */
import { IMAGE_RUN_PROTOCOLS } from '#shared/models/protocols/image-run/core.ts'
import { id } from '#shared/models/protocols/run-v2/core.ts'
import { HTTP } from '#shared/models/protocols/run-v2/error-replies.ts'
import type { Account } from '../accounts/accounts.ts'
import { assertKnownApp } from '../accounts/sessions.ts'
import { checked, errorFields, type RefusalForm, refusingAs, strictBody } from '../generation-runs/refusals.ts'
import { type GenerationRunNeeds, pathId, readCancelId, readQuery } from '../generation-runs/routes.ts'
import { acknowledgement, resultOf, stableAssetsOf, statusOf } from '../generation-runs/run-answers.ts'
import { createRunsOf, type Run } from '../generation-runs/runs.ts'
import { json, type Method, type Route, type ServiceRequest } from '../http/route.ts'
import type { Dialect, OlderBody } from './dialect.ts'
import { imageRuns } from './image-runs.ts'
import { MEDIA_RUNS } from './media-runs.ts'

type Reply = (request: ServiceRequest, account: Account) => object

/**
 * Checks just the client run id and the app. The other fields are still unchecked after the cast;
 * the dialect's plan looks at them through findOffer and prepareRequest.
 */
function runBody(request: ServiceRequest): OlderBody {
  const body = strictBody(request)
  checked(() => id(body.clientRunId))
  assertKnownApp(body.appId)
  return body as OlderBody
}

function dialectRoutes(dialect: Dialect, needs: GenerationRunNeeds): Route[] {
  const runs = createRunsOf(dialect, needs)
  // Setting outputKind to undefined drops it from the JSON, and the dialect's own fields take its
  // place: a video run says mediaKind, an image run says nothing.
  const ofKind = (answer: object) => ({ ...answer, outputKind: undefined, ...dialect.kindFields })
  // Null until the run has succeeded. Status and result share this function, so both derive the
  // digest from the run's assets in the same way.
  const digestOf = (run: Run) =>
    run.status === 'succeeded' ? dialect.resultDigest(run.id, stableAssetsOf(needs, run)) : null

  function askedRun(request: ServiceRequest, account: Account): Run {
    readQuery(request)
    return runs.byTaskId(account.id, pathId(request))
  }

  const quote: Reply = (request, account) => {
    const answer = runs.quote(account.id, runBody(request))
    return { ...answer, quote: dialect.quoteOf(answer) }
  }

  const create: Reply = (request, account) => {
    // The name is lowered because Node keeps incoming header names in lower case.
    const quoteId = String(request.headers[dialect.quoteHeader.toLowerCase()] ?? '')
    return ofKind(acknowledgement(runs.create(account.id, runBody(request), quoteId, request.taskFault)))
  }

  const lookup: Reply = (request, account) => {
    readQuery(request)
    return ofKind(acknowledgement(runs.byClientId(account.id, pathId(request))))
  }

  const cancel: Reply = (request, account) => runs.stop(account.id, pathId(request), readCancelId(request))

  const status: Reply = (request, account) => {
    const run = askedRun(request, account)
    const answer = statusOf(needs, run)
    // Later members win, so the dialect's changes must follow the common answer that they replace.
    return ofKind({ ...answer, ...dialect.statusChanges(answer), resultDigest: digestOf(run) })
  }

  const result: Reply = (request, account) => {
    const run = askedRun(request, account)
    // Outputs are taken out of the answer and only their assets go back in, so the other members
    // of an output are not sent.
    const { outputs, ...answer } = resultOf(needs, run, request.origin)
    return ofKind({ ...answer, assets: outputs.map(({ asset }) => asset), resultDigest: digestOf(run) })
  }

  // The client sees the reworded code, but the HTTP status is looked up by the original one, which
  // is the key of the table.
  const refusalForm: RefusalForm = (refusal) =>
    json({ ...errorFields(refusal), protocol: dialect.name, code: dialect.codeOf(refusal.code) }, HTTP[refusal.code])

  function route(method: Method, path: string, reply: Reply, httpStatus = 200): Route {
    // The protocol name follows the spread, so it replaces one that the shared answer may carry.
    const answer = needs.sessions.signedIn((request, account) =>
      json({ ...reply(request, account), protocol: dialect.name }, httpStatus),
    )
    // The sign-in lies inside the refusal wrapper, so a refusal raised there is also worded in the
    // dialect's form.
    return { method, path: dialect.root + path, answer: refusingAs(refusalForm, answer) }
  }

  return [
    route('POST', '/quote', quote),
    route('POST', '', create, 201),
    route('GET', '/by-client-id/:id', lookup),
    route('POST', '/by-client-id/:id/cancel', cancel),
    route('GET', '/tasks/:id', status),
    route('GET', '/tasks/:id/result', result),
  ]
}

export function olderRunRoutes(needs: GenerationRunNeeds): Route[] {
  return [MEDIA_RUNS, ...IMAGE_RUN_PROTOCOLS.map(imageRuns)].flatMap((dialect) => dialectRoutes(dialect, needs))
}
