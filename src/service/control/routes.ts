import { exactRecord, finiteNumber, text } from '#shared/kit/records.ts'
import { invalidRequest, json, jsonBody, type Method, refusal, type Route, type ServiceRequest } from '../http/route.ts'
import { isSameSecret } from '../ids.ts'
import { type Fault, readFault, type RequestFilter } from './faults.ts'
import type { ModelTurnControl } from '../model-turns/model-turns.ts'
import { readScriptedTurns } from '../model-turns/scripted-driver.ts'
import { readModelTerms } from '../model-turns/terms.ts'
import type { ProcessStreamControl } from '../process-streams/process-streams.ts'
import type { LoggedRequest } from './request-log.ts'

/** Requests below this path are neither logged nor struck by faults. */
export const CONTROL_PATH = '/local/'
/** Any program of any user on this machine can reach the service, but only its starter is told the secret. */
export const CONTROL_SECRET_HEADER = 'x-control-secret'

/** What tests and developers can ask of the service beyond the cloud's own interface. */
export interface ServiceControl extends ModelTurnControl, ProcessStreamControl {
  readonly addFault: (fault: Fault) => void
  readonly clearFaults: () => void
  /** Lets go of the answers and tasks that the faults `hold` and `hold-task` are holding. */
  readonly release: () => void
  readonly requests: (filter?: RequestFilter) => LoggedRequest[]
  readonly clearRequests: () => void
  /** As if minutes had passed: every access token is refused, every refresh token still works. */
  readonly expireAccessTokens: () => void
  /** What every account has from now on. */
  readonly setBalance: (points: number) => void
  /** From now on the package in this folder is offered. */
  readonly offerUpdate: (folder: string) => Promise<void>
}

function command(method: Method, name: string, run: (request: ServiceRequest) => Promise<void> | void): Route {
  return {
    method,
    path: CONTROL_PATH + name,
    async answer(request) {
      await run(request)
      return json({ ok: true })
    },
  }
}

function guarded(secret: string, route: Route): Route {
  return {
    ...route,
    answer(request) {
      const given = request.headers[CONTROL_SECRET_HEADER]
      if (typeof given === 'string' && isSameSecret(given, secret)) return route.answer(request)
      throw refusal(403, 'CONTROL_FORBIDDEN', '只有启动本地服务的程序可以控制它。')
    },
  }
}

export function controlRoutes(control: ServiceControl, secret: string): Route[] {
  const routes: Route[] = [
    command('POST', 'faults', (request) => control.addFault(readFault(jsonBody(request)))),
    command('DELETE', 'faults', control.clearFaults),
    command('POST', 'release', control.release),
    command('DELETE', 'requests', control.clearRequests),
    command('POST', 'expire-access-tokens', control.expireAccessTokens),
    command('POST', 'balance', (request) => {
      const { points } = exactRecord(jsonBody(request), ['points'], invalidRequest)
      control.setBalance(finiteNumber(points, { min: 0 }, invalidRequest))
    }),
    command('POST', 'update', (request) => {
      const { folder } = exactRecord(jsonBody(request), ['folder'], invalidRequest)
      return control.offerUpdate(text(folder, {}, invalidRequest))
    }),
    command('POST', 'model-script', (request) => control.script(readScriptedTurns(jsonBody(request)))),
    command('DELETE', 'model-script', control.clearScript),
    command('POST', 'model-terms', (request) => control.setModelTerms(readModelTerms(jsonBody(request)))),
    { method: 'GET', path: `${CONTROL_PATH}model-turns`, answer: () => json(control.turns()) },
    { method: 'GET', path: `${CONTROL_PATH}run-turns`, answer: () => json(control.runTurns()) },
    {
      method: 'GET',
      path: `${CONTROL_PATH}requests`,
      answer: ({ query }) =>
        json(control.requests({ method: query.get('method') ?? undefined, path: query.get('path') ?? undefined })),
    },
  ]
  return routes.map((route) => guarded(secret, route))
}
