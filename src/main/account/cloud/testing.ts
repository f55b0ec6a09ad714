/*
 * Gives a test a real HTTP server and matching account access; the server ends with the test that
 * started it.
 */
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished } from 'vitest'
import { type AccountAccess, modelAccountDigest } from './model-http/model-account.ts'

/** A server on loopback that answers as the test says, and the access of an account on it. */
export async function serve(answer: RequestListener) {
  const paths: string[] = []
  // The path is noted before the answer runs, so a request counts even if its answer fails.
  const server = createServer((request, response) => {
    paths.push(request.url ?? '')
    answer(request, response)
  })
  // Port 0 lets the system pick a free one, which is known only after listening.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => server.close().closeAllConnections())
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const connection = { baseUrl, appId: 'app', accountId: 'account', accessToken: 'token' }
  const access: AccountAccess = {
    readConnection: () => connection,
    expectedAccountDigest: modelAccountDigest(connection),
    allowLoopback: true,
  }
  return { baseUrl, paths, connection, access }
}
