/*
 * Exercises the guarded request against a local server: which base URLs yield an origin, what the
 * size cap lets through, and which error code and request state a failure carries. An abort and
 * the account digest are checked as well.
 */
import type { ServerResponse } from 'node:http'
import { expect, it } from 'vitest'
import { serve } from '#main/account/cloud/testing.ts'
import { accountDigest, bareOrigin, guard, type GuardedRequest, requestBytes } from './guarded-request.ts'

/**
 * The cap of 4 bytes is what the bodies in the cases below are measured against.
 */
async function ask(answer: (response: ServerResponse) => unknown, changes: Partial<GuardedRequest> = {}) {
  const { baseUrl } = await serve((_request, response) => void answer(response))
  return requestBytes({
    url: baseUrl,
    method: 'GET',
    headers: {},
    maxBytes: 4,
    signal: new AbortController().signal,
    ...changes,
  })
}

// A lone slash is dropped, and host and default port are normalised. Loopback needs the flag and
// counts by its address, not as `localhost`.
it.each<[string, boolean, string | null]>([
  ['HTTPS://Api.example:443', false, 'https://api.example'],
  ['https://api.example/api', false, null],
  ['https://api.example/?', false, null],
  ['https://user@api.example', false, null],
  ['http://127.0.0.1:81', false, null],
  ['http://127.0.0.1:81/', true, 'http://127.0.0.1:81'],
  ['http://localhost:81', true, null],
])('the origin of %s (loopback %s) is %s', (baseUrl, allowLoopback, origin) => {
  expect(bareOrigin(baseUrl, allowLoopback)).toBe(origin)
})

it('returns any status with a body up to the cap', async () => {
  // Four bytes, exactly the cap, and the status 500 is no failure by itself.
  expect(await ask((response) => response.writeHead(500).end('full'))).toMatchObject({
    status: 500,
    buffer: Buffer.from('full'),
  })
})

// Five announced bytes fail on the head alone, five unannounced ones while they arrive. Two bytes
// of a promised four leave the answer unconfirmed, as does a consumer that fails.
it.each<[string, (response: ServerResponse) => unknown, Partial<GuardedRequest>?]>([
  ['REDIRECT', (response) => response.writeHead(302, { location: '/' }).end()],
  ['LIMIT', (response) => response.writeHead(200, { 'content-length': 5 }).flushHeaders()],
  ['LIMIT', (response) => response.write('12345')],
  ['LIMIT', (response) => response.writeHead(200, { 'content-encoding': 'gzip' }).end()],
  ['UNCONFIRMED', (response) => response.writeHead(200, { 'content-length': 4 }).write('12', () => response.destroy())],
  ['UNCONFIRMED', (response) => response.end('12'), { consume: () => Promise.reject(new Error('disk')) }],
])('fails as %s, never as unsent (%#)', async (reason, answer, changes = {}) => {
  await expect(ask(answer, changes)).rejects.toMatchObject({
    code: `IMAGE_RUN_HTTP_${reason}`,
    requestState: 'unknown',
  })
})

it('ends a silent exchange and its connection at an abort, and starts nothing after one', async () => {
  const stop = new AbortController()
  let isClosed = false
  function stayMute(response: ServerResponse): void {
    response.on('close', () => (isClosed = true))
    // Aborts once the request has arrived, so the exchange is surely under way.
    stop.abort()
  }
  await expect(ask(stayMute, { signal: stop.signal })).rejects.toThrow('IMAGE_RUN_HTTP_ABORTED')
  await expect.poll(() => isClosed, { timeout: 30_000 }).toBe(true)
  // The signal is already aborted, so the callback must never run.
  await expect(guard(stop.signal, () => expect.unreachable())).rejects.toThrow('IMAGE_RUN_HTTP_ABORTED')
})

it('names an account by a fixed digest', () => {
  // Pins the digest: a change in how it is built would give the same account another name.
  expect(accountDigest({ baseUrl: 'https://api.example/', appId: 'app', accountId: 'account' })).toBe(
    '5fc4300365d6163c6eeb18ef52e3a588f4cd68571e46465568b06bdbcca6b74c',
  )
})
