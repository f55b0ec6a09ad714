/*
 * Runs sweeps and single exchanges against relays on loopback, and checks both the final error and
 * the number of requests that went out. Four requests mean that both payloads were sent to both
 * endpoints. One means that the first failure ended the sweep, because the work may already have
 * been paid for.
 */
import { expect, it } from 'vitest'
import { exchange, requestJson } from './http.ts'
import { sweep } from './sweep.ts'
import { API_KEY, type Replier, startRelay } from './testing.ts'

const wording = { webPage: (status: number) => `page ${status}`, notJson: 'text ' }

function sweepOver(endpoints: readonly string[], timeoutMs = 60_000) {
  return sweep({
    endpoints,
    payloadsFor: () => [{ form: 1 }, { form: 2 }],
    send: (url, body) => requestJson({ url, body, timeoutMs, apiKey: API_KEY }, wording),
    // Cuts away scheme, host and port, which change from run to run, up to the first "a" of the
    // path.
    allNotFound: (tried) => `missing ${tried.replace(/http:[^a]+/g, '')}`,
    nothingTried: 'nothing',
  })
}

it.each<[string, ReturnType<Replier>, string, number]>([
  ['only 404s', undefined, 'missing a、again', 4],
  ['a refusal before 404s', { status: 401, body: { error: { message: 'no' }, message: 'other' } }, 'no', 4],
  ['a bare status', { status: 502 }, 'HTTP 502', 4],
  ['a web page', { status: 500, body: ' <p>' }, 'page 500', 4],
  ['blanks', { body: ' \n' }, 'text 空内容', 4],
  ['the key across the cut', { body: `${'x'.repeat(110)}${API_KEY}` }, `text ${'x'.repeat(110)}[已隐藏]`, 4],
  ['a gateway that stopped waiting', { status: 504, body: '<html>' }, 'page 504', 1],
  ['a broken connection', 'hang up', '没有再次发送', 1],
])('ends after %s', async (_name, reply, text, requests) => {
  // The second endpoint answers 404 throughout, so another failure of the first must outrank it in
  // the final error.
  const { origin, seen } = await startRelay(({ path }) => (path === '/a' ? reply : undefined))
  await expect(sweepOver([`${origin}/a`, `${origin}/again`])).rejects.toThrow(text)
  expect(seen).toHaveLength(requests)
})

it('stops after a time-out, but goes on when nothing was sent', async () => {
  const silent = await startRelay(() => 'stay silent')
  const { origin, seen } = await startRelay(() => ({ body: {} }))
  // The silent relay may have begun paid work before the 20 ms ran out, so the second one must see
  // nothing.
  await expect(sweepOver([silent.origin, origin], 20)).rejects.toThrow('aborted')
  expect(seen).toEqual([])
  // A refused connection carried no request, so going on cannot pay twice.
  expect(await sweepOver(['http://127.0.0.1:1', origin])).toMatchObject({ endpoint: origin, payload: { form: 1 } })
})

it('follows redirects, and keeps the key on its own origin', async () => {
  const other = await startRelay(() => ({ body: 'here' }))
  // A 307 keeps method and body, while a 302 turns the POST into a GET. The other relay has
  // another port and is therefore another origin.
  const own = await startRelay(({ path }) =>
    path === '/'
      ? { status: 307, headers: { location: '/moved' } }
      : { status: 302, headers: { location: other.origin } },
  )
  const answer = await exchange({ url: own.origin, apiKey: API_KEY, body: {}, timeoutMs: 60_000 })
  expect(answer.preview(9)).toBe('here')
  expect([...own.seen, ...other.seen].map(({ method, headers }) => [method, headers.authorization])).toEqual([
    ['POST', `Bearer ${API_KEY}`],
    ['POST', `Bearer ${API_KEY}`],
    ['GET', undefined],
  ])
})
