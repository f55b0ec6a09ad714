/*
 * Runs detectModelCatalog against a local HTTP server that answers by path. The first test follows
 * the search for a working address and the tidying of the list; the others check that error texts
 * do not show the key.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, it, onTestFinished } from 'vitest'
import { detectModelCatalog } from './endpoint-models.ts'

const apiKey = 'sk-0123456789'

async function serve(answers: Record<string, readonly [status: number, body: string]>): Promise<string> {
  const server = createServer((request, response) => {
    const [status, body] = answers[request.url!] ?? [404, '{}']
    // Without the right key the status is 401, so a test that gets its 200 also shows that the key
    // was sent.
    response.writeHead(request.headers.authorization === `Bearer ${apiKey}` ? status : 401).end(body)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  return `127.0.0.1:${(server.address() as AddressInfo).port}`
}

it('goes on to the next address and lists each model once, in order', async () => {
  // Paths not named here give 404, which makes the search go on.
  const baseUrl = await serve({ '/v1/models': [200, '{"data":[{"id":"b"},"a",{"id":"b"},{}]}'] })
  expect(await detectModelCatalog({ baseUrl, apiKey })).toEqual({
    ok: true,
    endpoint: `http://${baseUrl}/v1/models`,
    models: ['a', 'b'],
  })
})

it.each([
  [200, '<html>', '接口返回的是网页'],
  [500, '{}', 'HTTP 500'],
  [403, `{"error":{"message":"bad key ${apiKey}"}}`, 'bad key [已隐藏]'],
  [200, `${'x'.repeat(82)} ${apiKey}`, 'x [已隐藏]'],
])('words the answer %i %s without the key', async (status, body, text) => {
  // The base already ends in /v1/, and the answer at /v1/models must still be reached.
  const answer = await detectModelCatalog({ baseUrl: `${await serve({ '/v1/models': [status, body] })}/v1/`, apiKey })
  expect(answer).toEqual({ ok: false, error: expect.stringContaining(text), models: [] })
})
