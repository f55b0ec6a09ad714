/*
 * Gives the tests a real HTTP server on loopback and ready-made requests, so that client code runs
 * through its actual network path. A request is logged in `seen` before its reply is chosen, and
 * tests read that live array afterwards or empty it between steps. A relay closes when its test
 * finishes, so it has to be started inside a running test.
 */
import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import type { DirectRunRequest } from './direct-run.ts'

export const API_KEY = 'sk-test-0123456789'

export interface Seen {
  readonly method: string
  readonly path: string
  readonly headers: IncomingHttpHeaders
  readonly body: Buffer
}

export interface Reply {
  readonly status?: number
  readonly headers?: Record<string, string>
  /** Bytes and texts are sent as they are, anything else as JSON. */
  readonly body?: unknown
}

export type Replier = (seen: Seen) => Reply | 'hang up' | 'stay silent' | undefined

/** A relay service on loopback. What `reply` does not answer is a 404. */
export async function startRelay(reply: Replier) {
  const seen: Seen[] = []
  const server = createServer((incoming, outgoing) => {
    void buffer(incoming).then((received) => {
      const request = { method: incoming.method!, path: incoming.url!, headers: incoming.headers, body: received }
      seen.push(request)
      const answer = reply(request) ?? { status: 404, body: '<html>Not Found</html>' }
      if (answer === 'hang up') outgoing.destroy()
      // "stay silent" leaves the connection open, so the wait lasts until the caller gives up or
      // the test finishes.
      if (typeof answer === 'string') return
      const { status = 200, headers, body = '' } = answer
      const isRaw = typeof body === 'string' || body instanceof Uint8Array
      // Given headers come last and can replace the JSON type; raw bodies get no type unless the
      // reply names one.
      outgoing.writeHead(status, { ...(!isRaw && { 'content-type': 'application/json' }), ...headers })
      outgoing.end(isRaw ? body : JSON.stringify(body))
    })
  })
  // Port 0 lets the system pick a free port.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  // Closing alone would wait for connections that were deliberately left unanswered.
  onTestFinished(() => server.close().closeAllConnections())
  return { seen, origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}` }
}

export function poolWith(capability: string, baseUrl: string, item: object = {}) {
  return {
    pool: { items: [{ id: 'own', accessType: 'relay', capability, baseUrl, apiKey: API_KEY, model: 'm1', ...item }] },
  }
}

export function requestWith(generationSettings: object = {}, more: Partial<DirectRunRequest> = {}): DirectRunRequest {
  // `more.node` is merged over the default node, so a test can add an output and still keep the
  // default input.
  return { projectFolderPath: temporaryFolder(), ...more, node: { input: ' 山 ', generationSettings, ...more.node } }
}

export const imageAt = (path: string, title = '') => ({ id: 'a', type: 'image', title, path }) as const

/**
 * The content type carries the boundary, without which the parts cannot be told apart.
 */
export const formOf = ({ body, headers }: Seen): Promise<FormData> =>
  new Response(new Uint8Array(body), { headers: { 'content-type': headers['content-type']! } }).formData()
