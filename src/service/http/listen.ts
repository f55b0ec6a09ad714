import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type RequestListener, type Server } from 'node:http'
import type { Server as SecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import type { Store } from '../store.ts'

export interface Listener {
  readonly port: number
  readonly close: () => Promise<void>
}

export async function listenOn(server: Server | SecureServer, port = 0): Promise<Listener> {
  await once(server.listen(port, '127.0.0.1'), 'listening').catch((error: unknown) => {
    if (errorCode(error) !== 'EADDRINUSE') throw error
    throw codedError('LOCAL_SERVICE_PORT_TAKEN', `port ${port} is in use; is the service running already?`)
  })
  return {
    port: (server.address() as AddressInfo).port,
    close: () =>
      new Promise<void>((resolve) => {
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
}

/** From these no system gives ports to whoever asks for any, so the kept one is free again at the next start. */
const KEPT_PORTS = { from: 20_000, count: 12_000 }
const ATTEMPTS = 20

async function pickPort(server: Server): Promise<Listener> {
  for (let attempt = 1; attempt < ATTEMPTS; attempt += 1) {
    const picked = await listenOn(server, KEPT_PORTS.from + randomInt(KEPT_PORTS.count)).catch(() => null)
    if (picked) return picked
  }
  return listenOn(server)
}

/** The port is picked once and kept: stored sessions and the recovery of paid runs are bound to the address. */
export async function listenOnKeptPort(store: Store, onRequest: RequestListener) {
  const network = store.table<number>('network')
  // No idle connection is closed from this side: a client could be sending a paid request into it.
  const server = createServer({ keepAliveTimeout: 0 }, onRequest)
  const kept = network.get('port')
  const { port, close } = await (kept === undefined ? pickPort(server) : listenOn(server, kept))
  network.put('port', port)
  return Object.freeze({ baseUrl: `http://127.0.0.1:${port}`, close })
}
