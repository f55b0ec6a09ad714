/*
 * Runs both HTTP clients against a local server to show that an abort reaches a body already being
 * read, and closes the connection that the server sees.
 */
import { expect, it } from 'vitest'
import { serve } from '#main/account/cloud/testing.ts'
import { createProviderNodeFetchV1 } from './node-fetch.ts'
import { sendHttp } from './transport.ts'

type Open = (url: string, signal: AbortSignal) => Promise<{ readonly text: () => Promise<string> }>

it.each<[string, Open]>([
  ['response', (url, signal) => sendHttp(url, { method: 'GET', headers: {}, signal })],
  ['provider answer', (url, signal) => createProviderNodeFetchV1({ keepAlive: true })(url, { signal })],
])('an abort ends the reading of a %s, and its connection', async (_name, open) => {
  let isClosed = false
  const { baseUrl } = await serve((_request, response) => {
    // Never ended, so the reading can finish only through the abort.
    response.on('close', () => (isClosed = true)).write('the beginning')
  })
  const stop = new AbortController()
  const reading = (await open(baseUrl, stop.signal)).text()
  stop.abort()
  await expect(reading).rejects.toMatchObject({ name: 'AbortError' })
  await expect.poll(() => isClosed, { timeout: 30_000 }).toBe(true)
  // The signal is still aborted, so a new request must be refused at opening.
  await expect(open(baseUrl, stop.signal)).rejects.toMatchObject({ name: 'AbortError' })
})
