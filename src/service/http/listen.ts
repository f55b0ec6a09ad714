import { once } from 'node:events'
import { createServer, type RequestListener, type Server } from 'node:http'
import type { Server as SecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import type { Store } from '../store.ts'

/** Clients take this port for a former development service and replace it by their default address. */
const FORMER_SERVICE_PORT = 3737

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

/** The port is picked once and kept: stored sessions and the recovery of paid runs are bound to the address. */
export async function listenOnKeptPort(store: Store, onRequest: RequestListener) {
  const network = store.table<number>('network')
  // No idle connection is closed from this side: a client could be sending a paid request into it.
  const { port, close } = await listenOn(createServer({ keepAliveTimeout: 0 }, onRequest), network.get('port'))
  if (port === FORMER_SERVICE_PORT) {
    await close()
    return listenOnKeptPort(store, onRequest)
  }
  network.put('port', port)
  return Object.freeze({ baseUrl: `http://127.0.0.1:${port}`, close })
}
