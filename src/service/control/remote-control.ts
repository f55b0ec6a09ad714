/*
 * Gives another process the functions of `ServiceControl` by turning each call into an HTTP
 * request below `CONTROL_PATH`. `ask` sends the secret, throws when the answer is not a success
 * and returns the parsed JSON; `tell` does the same and drops the result. Methods, names and body
 * shapes have to match those in `controlRoutes`.
 */
import type { TurnQuestion } from '../model-turns/driver.ts'
import type { SeenTurn } from '../model-turns/model-turns.ts'
import type { LoggedRequest } from './request-log.ts'
import type { ServiceAnnouncement } from '../service.ts'
import { CONTROL_PATH, CONTROL_SECRET_HEADER, type ServiceControl } from './routes.ts'

/**
 * Mapped from `ServiceControl`, so a member added there does not compile here until it has a
 * counterpart. `Awaited` keeps functions that already return a promise from nesting a second one.
 */
export type RemoteControl = {
  readonly [Name in keyof ServiceControl]: (
    ...args: Parameters<ServiceControl[Name]>
  ) => Promise<Awaited<ReturnType<ServiceControl[Name]>>>
}

/** The control of a service that runs in another process. */
export function remoteControl(service: Pick<ServiceAnnouncement, 'baseUrl' | 'controlSecret'>): RemoteControl {
  async function ask(method: string, name: string, body?: unknown): Promise<unknown> {
    const headers = {
      'content-type': 'application/json',
      connection: 'close',
      [CONTROL_SECRET_HEADER]: service.controlSecret,
    }
    // `JSON.stringify(undefined)` is undefined, so calls without a body send none; `fetch` would
    // reject a GET that has one.
    const response = await fetch(service.baseUrl + CONTROL_PATH + name, { method, headers, body: JSON.stringify(body) })
    if (!response.ok) throw new Error(`The local service refused ${method} ${name}: ${await response.text()}`)
    return response.json()
  }

  async function tell(method: string, name: string, body?: unknown): Promise<void> {
    await ask(method, name, body)
  }

  return Object.freeze<RemoteControl>({
    addFault: (fault) => tell('POST', 'faults', fault),
    clearFaults: () => tell('DELETE', 'faults'),
    release: () => tell('POST', 'release'),
    requests: async (filter = {}) =>
      (await ask('GET', `requests?${new URLSearchParams(Object.entries(filter)).toString()}`)) as LoggedRequest[],
    clearRequests: () => tell('DELETE', 'requests'),
    expireAccessTokens: () => tell('POST', 'expire-access-tokens'),
    // Wrapped in an object because the route reads a record with the single member `points`.
    setBalance: (points) => tell('POST', 'balance', { points }),
    offerUpdate: (folder) => tell('POST', 'update', { folder }),
    script: (turns) => tell('POST', 'model-script', { turns }),
    clearScript: () => tell('DELETE', 'model-script'),
    setModelTerms: (terms) => tell('POST', 'model-terms', terms),
    runTurns: async () => (await ask('GET', 'run-turns')) as readonly TurnQuestion[],
    turns: async () => (await ask('GET', 'model-turns')) as readonly SeenTurn[],
  })
}
