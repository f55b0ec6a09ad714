/*
 * Runs the HTTP client against answers that each test writes itself, and the read retry against a
 * stubbed read. The recorded request paths show what was really sent, which matters most for a
 * create: it may leave once, and an unclear answer has to stay uncertain. The observer's events
 * and the recorded pauses show the parts of the behaviour that a return value cannot.
 */
import type { ServerResponse } from 'node:http'
import { describe, expect, it } from 'vitest'
import { codedError } from '#shared/kit/errors.ts'
import { serve } from '#main/account/cloud/testing.ts'
import { ACK, PREPARED, QUOTE, START } from '../testing.ts'
import { type ObservationEvent, readWithRetry } from './read-retry.ts'
import { createGenerationRunV2Http } from './run-http.ts'
import type { RunHttpOptions, SubmitHook } from './run-request.ts'

/**
 * The create that succeeds with these headers shows that neither the capitals nor the charset
 * parameter makes a reply unacceptable.
 */
const JSON_HEADERS = { 'content-type': 'Application/JSON; charset=utf-8', 'cache-control': 'no-store' }
const ACK_TEXT = JSON.stringify(ACK)

async function client(
  answer: (response: ServerResponse, path: string) => unknown,
  options: Partial<RunHttpOptions> = {},
) {
  const { access, paths, connection } = await serve(({ url = '' }, response) => void answer(response, url))
  // The test's options come last, so they can replace the fixed clock.
  return { paths, connection, http: createGenerationRunV2Http({ ...access, now: () => START, ...options }) }
}

/**
 * The padding is white space after the JSON, so the body grows to 131,072 characters and still
 * parses to the same value. One character more is a failing case below.
 */
const acknowledge = (response: ServerResponse) => response.writeHead(201, JSON_HEADERS).end(ACK_TEXT.padEnd(131_072))

describe('a create', () => {
  it('is read up to the reply limit, whatever its observer does', async () => {
    // This observer throws on every event, beginning with "started", and the create must resolve
    // all the same.
    const { http } = await client(acknowledge, { onObservation: () => expect.unreachable() })
    expect(await http.create(PREPARED, QUOTE)).toEqual(ACK)
  })

  // The first two rows carry a valid acknowledgement and fail on `no-cache` and on status 202. The
  // oversized body breaks off before its status is noted, hence "network" in spite of the 201. The
  // 502 is noted before its body is decoded, so that failure keeps its class "5xx".
  it.each<[string, ObservationEvent['httpClass'], (response: ServerResponse) => unknown]>([
    [
      'HTTP_RESPONSE',
      '2xx',
      (response) => response.writeHead(201, { ...JSON_HEADERS, 'cache-control': 'no-cache' }).end(ACK_TEXT),
    ],
    ['HTTP_RESPONSE', '2xx', (response) => response.writeHead(202, JSON_HEADERS).end(ACK_TEXT)],
    ['HTTP_UNCONFIRMED', 'network', (response) => response.writeHead(201, JSON_HEADERS).end(ACK_TEXT.padEnd(131_073))],
    ['JSON', '5xx', (response) => response.writeHead(502, JSON_HEADERS).end('[]')],
  ])('stays uncertain after %s (%#)', async (reason, httpClass, answer) => {
    const events: ObservationEvent[] = []
    const { http } = await client(answer, { onObservation: (event) => events.push(event) })
    await expect(http.create(PREPARED, QUOTE)).rejects.toMatchObject({
      code: `GENERATION_RUN_V2_${reason}`,
      requestState: 'unknown',
    })
    expect(events.at(-1)).toMatchObject({ operation: 'create', phase: 'interrupted', httpClass })
  })

  it('goes out once at most, and only by its owner and within its quote', async () => {
    let time = START
    const { http, paths } = await client(acknowledge, { now: () => time })
    const create = (hook: SubmitHook) => http.createOwned(PREPARED, QUOTE, undefined, hook)
    // This hook rejects without calling `send`, so nothing leaves.
    await expect(create(() => Promise.reject(new Error('lease lost')))).rejects.toThrow('SUBMIT_OWNER_REJECTED')
    // The first send reaches the server and is awaited; the second is refused before it goes out.
    await expect(create((send) => send().then(send))).rejects.toThrow('DISPATCH_DUPLICATE')
    // The quote still holds when its header is built. The clock moves a minute inside the hook, so
    // only the check directly before sending can notice that the quote has run out.
    const sendLate: SubmitHook = (send) => {
      time += 60_000
      return send()
    }
    await expect(create(sendLate)).rejects.toThrow('GENERATION_RUN_V2_QUOTE')
    // The one path belongs to the first send of the duplicate case.
    expect(paths).toHaveLength(1)
  })

  it('is never sent for another account', async () => {
    const { http, paths, connection } = await client(acknowledge)
    // The client took its expected account when it was built, so changing the connection
    // afterwards makes the two differ.
    connection.accountId = 'another'
    await expect(http.create(PREPARED, QUOTE)).rejects.toThrow('GENERATION_RUN_V2_ACCOUNT')
    expect(paths).toEqual([])
  })
})

it.each([
  ['GENERATION_RUN_INPUT_INVALID', 400, true],
  ['AUTH_REQUIRED', 401, false],
])('asks an older service that answers %s for the older overview: %s, %s', async (code, status, ok) => {
  const protocol = 'generation-observation-capability-v2'
  const { http, paths } = await client((response, path) => {
    // The protocol asked for stands at the end of the query, so the ending of the path tells the
    // two questions apart.
    const isKnown = path.endsWith('-v3')
    const body = isKnown
      ? { ok: true, protocol, overviewProtocols: ['generation-overview-v3'] }
      : { ok: false, protocol, code }
    response.writeHead(isKnown ? 200 : status, JSON_HEADERS).end(JSON.stringify(body))
  })
  expect([await http.observationCapability(PREPARED), await http.observationCapability(PREPARED)]).toMatchObject([
    { ok },
    { ok },
  ])
  // Both rows come to two requests. With the 400, the first call asks twice and the second uses
  // the stored answer; with the 401, each call asks once, because a refusal is not stored.
  expect(paths).toHaveLength(2)
})

// Two pauses mean that a third meeting with the same outcome ends the read. A rate limit sets its
// own pause of 1000 ms, while a lost reply waits 500 and then 1000.
it.each<[string, unknown, number[]]>([
  ['a rate limit', { ok: false, retryable: true, retryAfterMs: 1000 }, [1000, 1000]],
  ['a final refusal', { ok: false, retryable: false }, []],
  ['a lost reply', codedError('GENERATION_RUN_V2_HTTP_UNCONFIRMED'), [500, 1000]],
  ['a reply of the wrong form', codedError('GENERATION_RUN_V2_HTTP_RESPONSE'), []],
])('a read that keeps meeting %s ends with it', async (_name, outcome, pauses) => {
  const waited: number[] = []
  const read = () => (outcome instanceof Error ? Promise.reject(outcome) : Promise.resolve(outcome))
  const reading = readWithRetry({
    operation: 'status',
    read,
    // Notes the pause without sleeping. With an endless deadline, time cannot be what ends the
    // read.
    wait: async (pause) => waited.push(pause),
    deadline: Infinity,
  })
  const end = await reading.then(
    (returned) => ({ returned }),
    (thrown: unknown) => ({ thrown }),
  )
  // A refusal comes back as a value and an error is thrown, as in a single read.
  expect(end).toEqual(outcome instanceof Error ? { thrown: outcome } : { returned: outcome })
  expect(waited).toEqual(pauses)
})
