/*
 * Checks the JSON side of the model turn client against a test server, along with the account
 * digest, the text limit of the fetch beneath it and the control deadline. Most cases send one
 * small read and compare the exact failure code; others make sure that bad requests or a switched
 * account stop before anything is sent.
 */
import type { ServerResponse } from 'node:http'
import { expect, it, vi } from 'vitest'
import { serve } from '../testing.ts'
import { withProviderControlDeadlineV1 } from './control-deadline.ts'
import { modelAccountDigest } from './model-account.ts'
import { createModelTurnHttp, type JsonRequest } from './model-turn-http.ts'
import { createProviderNodeFetchV1 } from '#main/platform/http/node-fetch.ts'

type Answer = (response: ServerResponse) => unknown

const READ = { path: '/read', maxBytes: 16 }

async function ask(answer: Answer, changes: Partial<JsonRequest> = {}) {
  const { access } = await serve((_request, response) => void answer(response))
  return createModelTurnHttp(access).json({ ...READ, ...changes })
}

it('names an account by a fixed digest, however its address is written', () => {
  // Capitals in the host, the default port 443 and the trailing slash all vanish when the address
  // is reduced to its origin. The fixed value pins the digest's form, since stored digests must
  // still match later.
  expect(modelAccountDigest({ baseUrl: 'https://API.example:443/', appId: 'app', accountId: 'account' })).toBe(
    'b9b92dad8e435f0235a9c4132a509a054d0c722e9d8e6fca16e9a62b21539ccb',
  )
})

// The third column changes what readConnection returns, not the request, as if the user had
// switched accounts in between.
it.each<[string, Partial<JsonRequest>, object?]>([
  ['PATH', { path: '//elsewhere.example' }],
  ['PATH', { path: '/a/../b' }],
  ['PATH', { bodyJson: '{}' }],
  ['HEADER', { path: '/runtime/v2/model-turns', method: 'POST', admissionId: 'a' }],
  ['ABORTED', { signal: AbortSignal.abort() }],
  ['ACCOUNT', {}, { accountId: 'another' }],
  ['ORIGIN', {}, { baseUrl: 'http://localhost:81' }],
])('sends nothing and fails as %s for %j', async (reason, changes, switched = {}) => {
  const { access, connection, paths } = await serve((_request, response) => response.end('{}'))
  const http = createModelTurnHttp({ ...access, readConnection: () => ({ ...connection, ...switched }) })
  await expect(http.json({ ...READ, ...changes })).rejects.toThrow(`MODEL_TURN_HTTP_${reason}`)
  // No path was recorded, so the request was stopped on this side.
  expect(paths).toEqual([])
})

// Several answers are never ended, so the client has to give up by itself: at the 17th byte of 16
// allowed, or after 50 ms. The '{}' before a broken connection would parse, yet must not count as
// an answer.
it.each<[string, Answer, Partial<JsonRequest>?]>([
  ['REDIRECT', (response) => response.writeHead(304).end()],
  ['AUTH', (response) => response.writeHead(401).end('{}')],
  ['LIMIT', (response) => response.write('x'.repeat(17))],
  ['UTF8', (response) => response.end(Buffer.from([0xff]))],
  ['UNCONFIRMED', (response) => response.writeHead(503).end('<html>')],
  ['UNCONFIRMED', (response) => response.write('{}', () => response.destroy())],
  ['ABORTED', (response) => response.write('{'), { timeoutMs: 50 }],
])('fails as %s without a word of the answer (%#)', async (reason, answer, changes = {}) => {
  // Compares the whole message, where toThrow with a string would accept added text.
  await expect(ask(answer, changes)).rejects.toMatchObject({ message: `MODEL_TURN_HTTP_${reason}` })
})

it('leaves other statuses to the caller', async () => {
  expect(await ask((response) => response.writeHead(409).end('{"ok":false}'))).toEqual({
    status: 409,
    body: { ok: false },
  })
  // The body is no JSON, but with the flag it is not read, hence null and no UNCONFIRMED.
  expect(await ask((response) => response.writeHead(503).end('<html>'), { allowTemporaryReadStatus: true })).toEqual({
    status: 503,
    body: null,
  })
})

it('reads a text of one MiB once, and none longer', async () => {
  // The path names the length of the answer: /1048576 returns exactly 1,024 times 1,024 letters,
  // and the next size is one too many.
  const { baseUrl } = await serve(({ url = '' }, response) => response.end('x'.repeat(Number(url.slice(1)))))
  const fetchText = createProviderNodeFetchV1()
  const response = await fetchText(`${baseUrl}/1048576`)
  expect(await response.text()).toHaveLength(1_048_576)
  await expect(response.text()).rejects.toThrow('ERR_BODY_ALREADY_USED')
  await expect((await fetchText(`${baseUrl}/1048577`)).text()).rejects.toThrow('ERR_RESPONSE_TEXT_TOO_LARGE')
})

it('aborts a control request after 30 seconds, but not the body of one that was answered', async ({
  onTestFinished,
}) => {
  // Must come before the calls below, since a fake clock moves only timers that were started under
  // it.
  vi.useFakeTimers()
  // Registered at once, so the real clock returns even if an expectation fails.
  onTestFinished(() => void vi.useRealTimers())
  const answered = await withProviderControlDeadlineV1(undefined, (signal) => signal)
  const silent = withProviderControlDeadlineV1(undefined, () => new Promise(() => {}))
  vi.advanceTimersByTime(30_000)
  await expect(silent).rejects.toThrow('PROVIDER_STREAM_CONTROL_REQUEST_ABORTED')
  expect(answered.aborted).toBe(false)
})
