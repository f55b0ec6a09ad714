/*
 * Drives the client over HTTP against a service that each test scripts as a table of routes. Most
 * tests start a client through `startClient`, call `start`, and then compare three records: the
 * outcome or error code, the log of requests in their order, and the sequence numbers that reached
 * the owner. A route key is the method and the path, so `POST ` with nothing after it starts a
 * run. The token count before it has a default answer, which is why most tables leave it out
 * although it still appears in the log.
 */
import { describe, expect, it, vi } from 'vitest'
import { FIXED_CANCELS, FIXED_ERRORS } from '#shared/assistant/provider/stream-failures.ts'
import { serializeProviderStreamV1SseEvent } from '#shared/assistant/provider/stream-frames.ts'
import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import { defer, pause } from '#shared/kit/waiting.ts'
import type { StreamClientOptions } from './client-core.ts'
import { createAssistantProviderProcessStreamClientV1 } from './stream-client.ts'
import {
  ADMISSION,
  answering,
  callOf,
  endOf,
  eventOf,
  type Exchange,
  openStream,
  type Routes,
  startService,
} from './testing.ts'

/**
 * Expected both as an error code on the wire and as the `reason` of an outcome.
 */
const LIMIT = 'PROVIDER_STREAM_INPUT_TOKEN_LIMIT_EXCEEDED'
/**
 * The order of these keys matters: the first test compares the request body as text.
 */
const NO_INPUT = { type: 'object', properties: {}, additionalProperties: false }
/**
 * The refusal has to match in every member shown here: the same body with `retryable: true` is
 * expected to count as a plain HTTP error.
 */
const TOO_LONG = { code: LIMIT, admissionTokens: 7_000, maxInputTokens: 6_000, retryable: false }

/**
 * Sends the events and closes the response. Tests that need a run to stay open call `openStream`
 * alone.
 */
const streaming =
  (...events: ProviderStreamV1Event[]) =>
  (exchange: Exchange) => {
    openStream(exchange, ...events)
    exchange.response.end()
  }

/**
 * Changes are spread last, so a test can also remove an option by setting it to undefined. Because
 * this function is async, a client that refuses its options shows up as a rejected promise, which
 * the configuration tests rely on.
 */
async function startClient(routes: Routes, changes: Partial<StreamClientOptions> = {}) {
  const service = await startService(routes)
  const client = createAssistantProviderProcessStreamClientV1({ ...service.options, ...changes })
  return { ...service, ...client }
}

describe('a run', () => {
  it('is counted, started and followed to its end, each step written down before the next', async () => {
    // One list for all callbacks, so the assertion covers the order between them and not just
    // within each one.
    const steps: unknown[] = []
    const { start, log, bodies } = await startClient(
      { 'POST ': streaming(eventOf(1), eventOf(2), endOf(3)) },
      {
        toolDeclarations: [{ description: '画', inputSchema: NO_INPUT, name: 'tool' }],
        onInputAdmission: ({ fits }) => steps.push(`admission ${fits}`),
        onAttempt: (kind) => steps.push(kind),
        onRunId: (runId) => steps.push(runId),
        onEvents: async (events) => steps.push(...events.map(({ sequence }) => sequence)),
      },
    )
    expect(await start()).toMatchObject({ status: 'completed', runId: 'cloud-run', lastSequence: 3 })
    expect(steps).toEqual(['admission true', 'start', 'cloud-run', 1, 2, 3])
    expect(log).toEqual(['POST /runtime/input-tokens', 'POST '])
    // The count and the start must carry the same text, or the tokens counted would not be those
    // of the request that is sent.
    expect(bodies[0]).toBe(bodies[1])
    // Compared as text because member order is part of the expectation: the tool was declared as
    // description, inputSchema, name, and must be sent as name, description, inputSchema.
    expect(bodies[1]).toBe(
      '{"appId":"app","capability":"assistant","taskType":"assistant.chat","modelId":"model","input":{"prompt":"画海",' +
        '"tools":[{"name":"tool","description":"画","inputSchema":{"type":"object","properties":{},' +
        '"additionalProperties":false}}]},"stream":true,' +
        '"streamProtocol":"provider-stream-v1","clientRunId":"client-run"}',
    )
  })

  it('is started once, however often its stream breaks off', async () => {
    const events = [eventOf(1), callOf(2, 'call_ready'), eventOf(3), endOf(4)]
    // Each connection delivers a single event. Sequences begin at 1 and the array at 0, so
    // `afterSequence` is also the index of the next event: after sequence 2, `events[2]` is the
    // event with sequence 3.
    const breakOff = async (exchange: Exchange, from: number) => {
      openStream(exchange, ...events.slice(from, from + 1))
      // The delay gives the event time to leave before the connection is destroyed. From index 3
      // the end itself is sent, so there is nothing left to break off.
      if (from < 3) setTimeout(() => exchange.response.destroy(), 5)
    }
    const { start, log, sequences } = await startClient({
      'POST ': (exchange) => breakOff(exchange, 0),
      'GET /cloud-run/events': (exchange) => breakOff(exchange, Number(exchange.url.searchParams.get('afterSequence'))),
    })
    expect(await start()).toMatchObject({ status: 'completed' })
    expect(sequences()).toEqual([1, 2, 3, 4])
    expect(log.filter((route) => route === 'POST ')).toHaveLength(1)
  })

  // The connection dies before any answer, so the client cannot know whether the run exists. It
  // must ask by the client's own run id, then read the events from the run id it is given. The
  // owner sees this second step as a `resume`.
  it('is found by its own id when the answer to its start was lost', async () => {
    const attempts: string[] = []
    const { start, log, sequences } = await startClient(
      {
        'POST ': ({ response }) => response.destroy(),
        'GET /by-client-id/client-run': answering(200, { ok: true, runId: 'cloud-run' }),
        'GET /cloud-run/events': streaming(eventOf(1), endOf(2)),
      },
      { onAttempt: (kind) => attempts.push(kind) },
    )
    expect(await start()).toMatchObject({ status: 'completed', runId: 'cloud-run' })
    expect(sequences()).toEqual([1, 2])
    expect(log.filter((route) => route === 'POST ')).toHaveLength(1)
    expect(attempts).toEqual(['start', 'resume'])
  })

  // With `wasStartSent` the client goes straight to the lookup, without a count or a start. An
  // unknown run is then an error and no reason to start one.
  it('is not started again when the service does not know it', async () => {
    const { start, log } = await startClient(
      { 'GET /by-client-id/client-run': answering(404, { code: 'PROVIDER_STREAM_RUN_NOT_FOUND' }) },
      { wasStartSent: true },
    )
    await expect(start()).rejects.toMatchObject({ code: 'PROVIDER_STREAM_RUN_NOT_FOUND' })
    // Compared as a set because the lookup may be repeated; what matters is that no other route
    // was called.
    expect(new Set(log)).toEqual(new Set(['GET /by-client-id/client-run']))
  })

  it('may be silent for long, but not for ever', async ({ onTestFinished }) => {
    // Only these two are faked, so sockets and promises go on working while the clock is moved by
    // hand.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    const { start, sequences } = await startClient({ 'POST ': (exchange) => openStream(exchange, eventOf(1)) })
    // The handler is attached at once, so that the later rejection is never an unhandled one.
    const ended = start().catch((error: { code: string }) => error.code)
    await vi.waitFor(() => expect(sequences()).toEqual([1]))
    // Thirty minutes of silence are still allowed; the half minute added below brings the timeout.
    vi.advanceTimersByTime(1_800_000)
    expect(await Promise.race([ended, Promise.resolve('silent')])).toBe('silent')
    vi.advanceTimersByTime(30_000)
    expect(await ended).toBe('PROVIDER_STREAM_TIMEOUT')
  })

  // Events 1 and 2 are in the record and are sent again by the service, so only event 3 may reach
  // the owner. The recorded `call_ready` must also count: without it the client would refuse the
  // result for `call:1`. The run id is known already and is not announced again.
  it('goes on from what was recorded, and takes a replay of the same events', async () => {
    const recovery = { runId: 'cloud-run', events: [eventOf(1), callOf(2, 'call_ready')] }
    const onRunId = vi.fn()
    const { start, sequences, submitToolResult } = await startClient(
      {
        'GET /cloud-run/events': (exchange) => openStream(exchange, eventOf(1), callOf(2, 'call_ready'), eventOf(3)),
        'POST /cloud-run/tools/call%3A1/result': answering(200),
        'POST /cloud-run/cancel': answering(200),
      },
      { recovery, onRunId },
    )
    // The stream stays open, so the end of this run is not awaited; the handler keeps a late
    // failure from going unhandled.
    void start().catch(() => {})
    await vi.waitFor(() => expect(sequences()).toEqual([3]))
    await submitToolResult({ toolCallId: 'call:1', resultText: 'done' })
    expect(onRunId).not.toHaveBeenCalled()
  })

  // A record is read while the client is being made, so the failure comes before `start` could be
  // called. With a gap, the second entry has sequence 3 where 2 is due. The cast to `never` lets
  // the malformed records past the type check.
  it.each<[string, unknown]>([
    ['a gap', { runId: 'cloud-run', events: [eventOf(1), eventOf(3)] }],
    ['an event after the end', { runId: 'cloud-run', events: [endOf(1), eventOf(2)] }],
    ['another run', { runId: 'other', events: [eventOf(1)] }],
    ['another member', { runId: 'cloud-run', events: [], extra: 1 }],
  ])('does not go on from a record with %s', async (_what, recovery) => {
    await expect(startClient({}, { recovery } as never)).rejects.toThrow('PROVIDER_STREAM_CLIENT_CONFIG_INVALID')
  })

  // The event after the end must be dropped without an error, so the last sequence stays 2. The
  // token limit is the one failure here that also brings `code` and `stage`; the stage is `start`
  // because no tool result has been posted.
  it.each<[string, object, ProviderStreamV1Event]>([
    ['failed', { reason: 'PROVIDER_STREAM_TIMEOUT' }, eventOf(2, 'error', FIXED_ERRORS.get('PROVIDER_STREAM_TIMEOUT'))],
    ['failed', { reason: LIMIT, code: LIMIT, stage: 'start' }, eventOf(2, 'error', FIXED_ERRORS.get(LIMIT))],
    ['cancelled', { reason: 'CLIENT_CANCELLED' }, eventOf(2, 'cancel', FIXED_CANCELS.get('CLIENT_CANCELLED'))],
  ])('ends as %s %j when its stream says so', async (status, details, end) => {
    const { start, sequences } = await startClient({ 'POST ': streaming(eventOf(1), end, eventOf(3)) })
    expect(await start()).toMatchObject({ status, ...details, lastSequence: 2 })
    expect(sequences()).toEqual([1, 2])
  })
})

describe('what the service sends', () => {
  // Native reasoning does not match the capability the test service hands out by default, although
  // the event itself is well formed.
  const reasoning = eventOf(2, 'reasoning_delta', { mode: 'native', text: 'a' })

  // A different event under sequence 1 is a conflict, while an equal one would pass as a replay.
  // The last two rows damage the bytes and not the event: one turns each `{` (0x7b) into a space,
  // which leaves no JSON object, and the other cuts off the first byte of the frame.
  it.each<[string, ProviderStreamV1Event | Uint8Array]>([
    ['SEQUENCE_GAP', eventOf(3)],
    ['SEQUENCE_CONFLICT', eventOf(1, 'answer_delta', { text: 'other' })],
    ['RUN_MISMATCH', { ...eventOf(2), runId: 'other' }],
    ['CAPABILITY_MISMATCH', reasoning],
    ['INVALID_EVENT', serializeProviderStreamV1SseEvent(eventOf(2)).map((byte) => (byte === 0x7b ? 0x20 : byte))],
    ['INVALID_EVENT', serializeProviderStreamV1SseEvent(eventOf(2)).subarray(1)],
  ])('ends the run as %s, and keeps what came before', async (code, bad) => {
    const client = await startClient({
      async 'POST '(exchange) {
        openStream(exchange, eventOf(1))
        // The bad input waits until event 1 has been delivered. Sent together, the two could be
        // read in one go, and the test would no longer show that earlier events are kept. The
        // handler may use `client` because it runs only after `start` is called below.
        await vi.waitFor(() => expect(client.sequences()).toEqual([1]))
        exchange.response.end(bad instanceof Uint8Array ? bad : serializeProviderStreamV1SseEvent(bad))
      },
    })
    await expect(client.start()).rejects.toMatchObject({ code: `PROVIDER_STREAM_${code}` })
    expect(client.sequences()).toEqual([1])
  })

  it('is bounded in all its text', async () => {
    // Sixteen deltas of 16,384 bytes make 262,144 and are taken. The seventeenth would make
    // 278,528 and fails the run, but the sixteen before it must still be delivered.
    const events = Array.from({ length: 17 }, (_, index) =>
      eventOf(index + 1, 'answer_delta', { text: 'a'.repeat(16_384) }),
    )
    const { start, sequences } = await startClient({ 'POST ': streaming(...events) })
    await expect(start()).rejects.toMatchObject({ code: 'PROVIDER_STREAM_LIMIT_EXCEEDED' })
    expect(sequences()).toHaveLength(16)
  })

  it('is taken in batches, and no faster than it is written down', async () => {
    const events = Array.from({ length: 300 }, (_, index) => eventOf(index + 1))
    // Holds back every delivery, so that events pile up behind the first batch.
    const gate = defer()
    const delivered: number[] = []
    const cadence: number[] = []
    const { start } = await startClient(
      { 'POST ': streaming(...events, endOf(301)) },
      {
        onEvents: async (batch) => {
          await gate.promise
          delivered.push(batch.length)
        },
        // A fixed clock keeps the cadence independent of real time.
        cadenceClock: () => 5,
        onCadence: ({ flushBatch }) => cadence.push(flushBatch),
      },
    )
    const outcome = start()
    // Opens the gate only after the service has had time to send; until then no batch can finish.
    setTimeout(gate.resolve, 50)
    expect(await outcome).toMatchObject({ status: 'completed', replayEventCount: 301 })
    // No batch may exceed 32 events, and together they must hold all 301: the 300 deltas and the
    // end.
    expect(Math.max(...delivered)).toBe(32)
    expect(delivered.reduce((sum, count) => sum + count)).toBe(301)
    // Cadence is reported once for each event, and `flushBatch` numbers the batch it went out in.
    // The number on the last event therefore equals the count of deliveries.
    expect([cadence.length, cadence.at(-1)]).toEqual([301, delivered.length])
  })

  it('is taken together as far as it came while its owner was busy', async () => {
    // `began` tells the service that the first delivery is under way, and `gate` keeps that
    // delivery from finishing.
    const [began, gate] = [defer(), defer()]
    const delivered: number[] = []
    let taken = 0
    const { start } = await startClient(
      {
        async 'POST '(exchange) {
          openStream(exchange, eventOf(1))
          await began.promise
          for (const event of [eventOf(2), eventOf(3), eventOf(4)]) {
            exchange.response.write(serializeProviderStreamV1SseEvent(event))
            // The pauses make the events arrive apart, so that their being delivered together
            // comes from the busy owner and not from one network chunk.
            await pause(40)
          }
          exchange.response.end(serializeProviderStreamV1SseEvent(endOf(5)))
        },
      },
      {
        async onEvents(batch) {
          delivered.push(batch.length)
          began.resolve()
          await gate.promise
        },
        cadenceClock() {
          taken += 1
          // The first delivery is released at the fourth reading of the clock. By then events 2, 3
          // and 4 must be waiting, so the second batch holds at least three; the end may join
          // them, which is why the assertion is a lower bound.
          if (taken === 4) gate.resolve()
          return taken
        },
        onCadence: () => {},
      },
    )
    expect(await start()).toMatchObject({ status: 'completed' })
    expect(delivered[0]).toBe(1)
    expect(delivered[1]).toBeGreaterThanOrEqual(3)
  })

  // Both events were accepted before the write failed, the end among them. They must be taken
  // back, so `lastSequence` is 0 again, and the run no longer counts as ended: `cancel` still asks
  // the service to stop it.
  it('is not taken when it could not be written down', async () => {
    const { start, cancel } = await startClient(
      { 'POST ': (exchange) => openStream(exchange, eventOf(1), endOf(2)), 'POST /cloud-run/cancel': answering(200) },
      { onEvents: () => Promise.reject(new Error('disk full')) },
    )
    await expect(start()).rejects.toMatchObject({ code: 'PROVIDER_STREAM_STATE_PERSIST_FAILED' })
    expect(await cancel()).toMatchObject({ status: 'cancel-requested', lastSequence: 0 })
  })
})

describe('a start', () => {
  // A 403 is classified by its status alone, and the error message is built from the code, so the
  // text in the body does not appear in it. The limit is recognised on a 413 also when it is
  // nested under `error`, but not when it claims to be retryable.
  it.each<[string, number, object]>([
    ['ACCESS_DENIED', 403, { message: 'secret' }],
    ['OWNER_DISABLED', 503, { code: 'PROVIDER_STREAM_OWNER_DISABLED' }],
    ['HTTP_ERROR', 418, {}],
    ['HTTP_ERROR', 413, { ...TOO_LONG, retryable: true }],
    ['INPUT_TOKEN_LIMIT_EXCEEDED', 413, { error: TOO_LONG }],
  ])('is refused as %s by %i %j', async (code, status, body) => {
    const { start, log } = await startClient({ 'POST ': answering(status, body) })
    await expect(start()).rejects.toMatchObject({ message: `PROVIDER_STREAM_${code}` })
    // One count and one start: a clear refusal is neither repeated nor followed by a lookup.
    expect(log).toHaveLength(2)
  })

  it('may have arrived behind a gateway that answers 504: it is looked for, not sent again', async () => {
    const { start, log } = await startClient({
      'POST ': answering(504),
      'GET /by-client-id/client-run': answering(200, { runId: 'cloud-run' }),
      'GET /cloud-run/events': (exchange) => openStream(exchange, eventOf(1), endOf(2)),
    })
    expect(await start()).toMatchObject({ status: 'completed' })
    expect(log.filter((line) => line === 'POST ')).toHaveLength(1)
    // The same doubt with the other result: the service does not know the run. Even then the start
    // is not sent a second time.
    const lost = await startClient({
      'POST ': answering(502),
      'GET /by-client-id/client-run': answering(404, { code: 'PROVIDER_STREAM_RUN_NOT_FOUND' }),
    })
    await expect(lost.start()).rejects.toMatchObject({ code: 'PROVIDER_STREAM_RUN_NOT_FOUND' })
    expect(lost.log.filter((line) => line === 'POST ')).toHaveLength(1)
  })

  it('follows a count that the service gave only when it was back', async () => {
    // One answer for each request. Unlike a start, a count may be sent again after a 502, because
    // it begins no run.
    const answers = [answering(502), answering(200, ADMISSION)]
    const { start, log } = await startClient({
      'POST /runtime/input-tokens': (exchange) => answers.shift()!(exchange),
      'POST ': streaming(endOf(1)),
    })
    expect(await start()).toMatchObject({ status: 'completed' })
    expect(log).toEqual(['POST /runtime/input-tokens', 'POST /runtime/input-tokens', 'POST '])
  })

  it('does not follow an input that does not fit', async () => {
    const answer = { ...ADMISSION, admissionTokens: 7_000, fits: false }
    const onInputAdmission = vi.fn()
    const { start, log } = await startClient(
      { 'POST /runtime/input-tokens': answering(200, answer) },
      { onInputAdmission },
    )
    // A count over the limit is an ordinary outcome, so `start` resolves here and does not reject.
    // The stage `preflight` sets it apart from a refusal by the start itself.
    expect(await start()).toMatchObject({ status: 'failed', reason: LIMIT, stage: 'preflight', admissionTokens: 7_000 })
    expect(onInputAdmission).toHaveBeenCalledWith(expect.objectContaining({ fits: false }))
    expect(log).toEqual(['POST /runtime/input-tokens'])
  })

  // Every row changes one thing in a valid admission. In the first, 7,000 tokens contradict a
  // `fits` that still says true. Setting `ok` to undefined removes it from the JSON. The last
  // makes the answer longer than 33,000 characters.
  it.each<[string, object]>([
    ['fits', { ...ADMISSION, admissionTokens: 7_000 }],
    ['extra', { ...ADMISSION, extra: 1 }],
    ['ok', { ...ADMISSION, ok: undefined }],
    ['budget', { ...ADMISSION, inputTokenBudget: { ...ADMISSION.inputTokenBudget, runtimeReserveTokens: 191 } }],
    ['length', { ...ADMISSION, extra: ' '.repeat(33_000) }],
  ])('does not follow an admission with a wrong %s', async (_what, answer) => {
    const { start, log } = await startClient({ 'POST /runtime/input-tokens': answering(200, answer) })
    await expect(start()).rejects.toMatchObject({ code: 'PROVIDER_STREAM_INPUT_TOKEN_PREFLIGHT_INVALID' })
    // A malformed answer is not asked for again, and no start follows it.
    expect(log).toHaveLength(1)
  })

  // An admission handed in from before saves the count, so the log holds only the start. It is
  // bound to the body it was given for: with another prompt the client fails before it sends
  // anything.
  it('takes an earlier admission of the same body only', async () => {
    const admissions: object[] = []
    const first = await startClient(
      { 'POST ': streaming(endOf(1)) },
      { onInputAdmission: (given) => admissions.push(given) },
    )
    await first.start()
    const again = await startClient({ 'POST ': streaming(endOf(1)) }, { inputAdmission: admissions[0] })
    expect(await again.start()).toMatchObject({ status: 'completed', admission: admissions[0] })
    expect(again.log).toEqual(['POST '])
    const other = await startClient({}, { inputAdmission: admissions[0], prompt: 'other' })
    await expect(other.start()).rejects.toMatchObject({ code: 'PROVIDER_STREAM_CLIENT_CONFIG_INVALID' })
    expect(other.log).toEqual([])
  })

  // These clients can be made, and fail only when `start` is called. The rows cover a missing
  // token budget, a NUL character in the prompt, a prompt of 16,777,216 characters, tools declared
  // next to a catalog version, and a digest that does not belong to the body.
  it.each<[string, Partial<StreamClientOptions>]>([
    ['INPUT_TOKEN_BUDGET_UNAVAILABLE', { inputTokenBudget: undefined }],
    ['REQUEST_INVALID', { prompt: 'a\0' }],
    ['REQUEST_INVALID', { prompt: 'a'.repeat(16_777_216) }],
    [
      'REQUEST_INVALID',
      {
        toolDeclarations: [{ name: 'tool', description: '画', inputSchema: NO_INPUT }],
        toolCatalogVersion: 'assistant-tool-capability-catalog-v2',
      },
    ],
    ['REQUEST_IDENTITY_CONFLICT', { requestBodyDigest: 'a'.repeat(64) }],
  ])('sends nothing and fails as %s', async (code, changes) => {
    const { start, log } = await startClient({}, changes)
    await expect(start()).rejects.toMatchObject({ code: `PROVIDER_STREAM_${code}` })
    expect(log).toEqual([])
  })

  // Unlike the requests above, these options are refused while the client is being made, so the
  // rejection comes from `startClient`.
  it.each([{ baseUrl: 'http://example.com' }, { accessToken: ' ' }, { processStreamCapability: {} }])(
    'has no client with %j',
    async (changes) => {
      await expect(startClient({}, changes as never)).rejects.toThrow('PROVIDER_STREAM_CLIENT_CONFIG_INVALID')
    },
  )
})

describe('beside the stream', () => {
  /** A run whose stream stays open after one ready call. */
  async function startOpen(routes: Routes) {
    // The routes come last, so a test could replace the start as well.
    const run = await startClient({ 'POST ': (exchange) => openStream(exchange, callOf(1, 'call_ready')), ...routes })
    // A rejection is turned into a value, so `ended` can be left alone until a test awaits it
    // without becoming an unhandled rejection.
    const ended = run.start().then(
      ({ status, reason }) => ({ status, reason }),
      (error: { code: string }) => ({ status: 'rejected', reason: error.code }),
    )
    // From here on the run has its id and `call:1` is ready, which `cancel` and `submitToolResult`
    // depend on.
    await vi.waitFor(() => expect(run.sequences()).toEqual([1]))
    return { ...run, ended }
  }
  const RESULT = { toolCallId: 'call:1', resultText: 'done' }
  // The id of the call goes into the path, where its colon must be escaped as `%3A`.
  const POST_RESULT = 'POST /cloud-run/tools/call%3A1/result'

  it('a stop is asked for once, and ends the listening when the service has taken it', async () => {
    const { cancel, ended, log } = await startOpen({ 'POST /cloud-run/cancel': answering(202) })
    // Two calls at the same moment share one request, and a third one afterwards is answered
    // without another.
    await Promise.all([cancel(), cancel()])
    expect(await cancel()).toMatchObject({ status: 'cancel-requested' })
    expect(await ended).toEqual({ status: 'rejected', reason: 'CLIENT_CANCELLED' })
    expect(log.filter((route) => route.endsWith('cancel'))).toHaveLength(1)
  })

  it('a stop that the service did not take is no stop', async () => {
    const { cancel, ended } = await startOpen({ 'POST /cloud-run/cancel': answering(500) })
    await expect(cancel()).rejects.toMatchObject({ code: 'PROVIDER_STREAM_CANCEL_FAILED' })
    // After the refused stop the run has ended as interrupted, and a second `cancel` reports that
    // end instead of a cancellation.
    expect(await cancel()).toMatchObject({ status: 'failed', reason: 'PROVIDER_STREAM_INTERRUPTED' })
    expect(await ended).toMatchObject({ status: 'failed' })
  })

  it('a stop before the service has named the run asks for nothing', async () => {
    // A handler that does nothing leaves the start unanswered, so the client never learns a run
    // id.
    const { start, cancel, log } = await startClient({ 'POST ': () => {} })
    const ended = start()
    // Waits for the count and the start to arrive. The length is still 2 at the end: without a run
    // id there is nothing to address a stop to, and the client ends the run on its own side.
    await vi.waitFor(() => expect(log).toHaveLength(2))
    expect(await cancel()).toMatchObject({ status: 'cancelled', reason: 'CLIENT_CANCELLED' })
    expect(await ended).toMatchObject({ status: 'cancelled' })
    expect(log).toHaveLength(2)
  })

  it('a result is posted once', async () => {
    const { submitToolResult, log, bodies } = await startOpen({ [POST_RESULT]: answering(200) })
    const refused = { code: 'PROVIDER_STREAM_TOOL_RESULT_INVALID' }
    const posted = submitToolResult(RESULT)
    // Called before the first post has settled, so a result on its way already blocks another one.
    // The later calls cover a result that was taken and a call that was never ready.
    await expect(submitToolResult(RESULT)).rejects.toMatchObject(refused)
    await posted
    await expect(submitToolResult(RESULT)).rejects.toMatchObject(refused)
    await expect(submitToolResult({ ...RESULT, toolCallId: 'other' })).rejects.toMatchObject(refused)
    expect(log.filter((route) => route === POST_RESULT)).toHaveLength(1)
    expect(bodies.at(-1)).toBe('{"resultText":"done"}')
  })

  // Whether the service said no or the connection broke, the call must stay ready, or the second
  // post would be refused as invalid.
  it.each<[string, Routes[string]]>([
    ['REJECTED', answering(400)],
    ['UNCERTAIN', ({ response }) => response.destroy()],
  ])('a result that is %s may be posted again', async (fault, answer) => {
    const answers = [answer, answering(200)]
    const { submitToolResult } = await startOpen({ [POST_RESULT]: (exchange) => answers.shift()!(exchange) })
    await expect(submitToolResult(RESULT)).rejects.toMatchObject({ code: `PROVIDER_STREAM_TOOL_RESULT_${fault}` })
    expect(await submitToolResult(RESULT)).toMatchObject({ status: 'streaming' })
  })

  // This refusal is the answer to `submitToolResult` and not an error, and it also ends the stream
  // that `start` is still following.
  it('a result that is too long for the next round ends the run', async () => {
    const { submitToolResult, ended } = await startOpen({ [POST_RESULT]: answering(413, TOO_LONG) })
    const outcome = { status: 'failed', reason: LIMIT, stage: 'tool-continuation', maxInputTokens: 6_000 }
    expect(await submitToolResult(RESULT)).toMatchObject(outcome)
    expect(await ended).toMatchObject({ status: 'failed', reason: LIMIT })
  })
})
