/*
 * Drives scripted runs against a local service and compares what the client reports with what the
 * service recorded: its event stream, its requests and its bill. `connect` signs in and returns
 * raw HTTP access next to a client factory, so that the client's account can be checked over plain
 * HTTP. Turns, limits and faults have to be set before the run starts, because they shape its
 * first requests. Tool calls are answered from inside the event handler, which keeps a run moving
 * unless a test replaces that handler.
 */
import { describe, expect, it } from 'vitest'
import type { StreamClientOptions } from '#main/assistant/cloud-agent/client/client-core.ts'
import { createAssistantProviderProcessStreamClientV1 } from '#main/assistant/cloud-agent/client/stream-client.ts'
import { createProviderNodeFetchV1 } from '#main/platform/http/node-fetch.ts'
import type { Fault } from '#service/control/faults.ts'
import type { ScriptedTurn } from '#service/model-turns/scripted-driver.ts'
import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import { asList, asRecord } from '#shared/kit/values.ts'
import { normalizeAssistantContextFields } from '#shared/models/cloud/assistant-context.ts'
import { until } from '../support/until.ts'
import { connectSignedIn } from './connection.ts'

// The runs that the service drives itself, through the client that the application uses.

const MODEL = 'tessary-text-writer'
const RUNS = '/runtime/process-streams'
const NO_INPUT = { type: 'object', properties: {}, additionalProperties: false }
const LOOK = { name: 'look', description: 'Looks.', inputSchema: NO_INPUT }
const LIMIT = 'PROVIDER_STREAM_INPUT_TOKEN_LIMIT_EXCEEDED'

const look = (...places: readonly string[]): ScriptedTurn => ({
  thought: '先看看。',
  calls: places.map((at) => ({ name: 'look', arguments: { at } })),
})

async function connect() {
  const connection = await connectSignedIn()
  const { service, session } = connection

  // An absent body makes a GET and a given one a POST, so a post without content has to pass `{}`,
  // as the repeated cancel does. The text stays unparsed because the same helper also reads event
  // streams.
  async function ask(path: string, body?: unknown) {
    const { appId, accessToken } = session()
    const url = new URL(path, service.baseUrl)
    url.searchParams.set('appId', appId)
    const response = await fetch(url, {
      method: body === undefined ? 'GET' : 'POST',
      headers: { authorization: `Bearer ${accessToken}`, 'content-type': 'application/json' },
      ...(body !== undefined && { body: JSON.stringify(body) }),
    })
    return { status: response.status, text: await response.text() }
  }

  async function abilitiesOf(modelId: string) {
    const { text } = await ask('/client/model-catalog')
    const models = asList(asRecord(JSON.parse(text)).models).map(asRecord)
    return normalizeAssistantContextFields(
      modelId,
      models.find(({ id }) => id === modelId)!,
    )
  }

  /** Answers the calls of a run one after the other, with `resultText`. */
  async function openClient(changes: Partial<StreamClientOptions> = {}, resultText = '{"seen":"a door"}') {
    const { processStream, contextTokens, inputTokenBudget } = await abilitiesOf(MODEL)
    const events: ProviderStreamV1Event[] = []
    // Tail of a promise chain that keeps the submissions in order. With two calls ready in one
    // batch, the second result is sent once the first has settled. The `catch` turns a failure
    // into a settled link, so later results still go out.
    let submitted: Promise<unknown> = Promise.resolve()
    const client = createAssistantProviderProcessStreamClientV1({
      ...session(),
      modelId: MODEL,
      baseUrl: service.baseUrl,
      fetchImpl: createProviderNodeFetchV1(),
      processStreamCapability: processStream!,
      contextTokens,
      inputTokenBudget,
      prompt: '画布上有什么？',
      toolDeclarations: [LOOK],
      clientRunId: 'client-run',
      onInputAdmission: () => {},
      async onEvents(batch) {
        events.push(...batch)
        for (const { type, payload } of batch) {
          if (type !== 'tool' || payload.phase !== 'call_ready') continue
          const { toolCallId } = payload
          submitted = submitted.then(() => client.submitToolResult({ toolCallId, resultText })).catch(() => {})
        }
      },
      ...changes,
    })
    const said = () => events.map((event) => (event.type === 'answer_delta' ? event.payload.text : '')).join('')
    // Gives one word per event: the phase of a tool event, the type of another. Both helpers read
    // `events` when they are called, so they can be polled during a run; with a replaced
    // `onEvents` the array stays empty.
    const phases = () => events.flatMap(({ type, payload }) => (type === 'tool' ? [payload.phase] : [type]))
    return { ...client, events, said, phases }
  }

  const posts = (path: string) => service.requests({ method: 'POST', path })
  const bill = async () => asRecord(JSON.parse((await ask('/client/billing-details')).text))
  return { ...connection, ask, abilitiesOf, openClient, posts, bill }
}

describe('a run that the service drives', () => {
  it('calls tools and hears their results before it answers, and is charged once', async () => {
    const { service, openClient, posts, bill, ask } = await connect()
    service.script([look('left', 'right'), { answer: '一扇门。🚪', pieceLength: 1 }])
    const { start, said, phases, events } = await openClient()
    const { wallet: before } = await bill()
    expect(await start()).toMatchObject({ status: 'completed', admission: { fits: true } })
    expect(said()).toBe('一扇门。🚪')
    const heardByModel = ['user', 'assistant', 'tool', 'tool']
    expect(
      service
        .runTurns()
        .at(-1)!
        .messages.map(({ role }) => role),
    ).toEqual(heardByModel)
    const call = ['call_start', 'arguments_delta']
    const heard = ['call_ready', 'call_ready', 'result_accepted', 'result_accepted']
    // One thought, two phases for each of two calls, then four for readiness and results: 1 + 2 +
    // 2 + 4 = 9. Both calls are ready before the first result is accepted.
    expect(phases().slice(0, 9)).toEqual(['reasoning_delta', ...call, ...call, ...heard])
    expect(posts(`${RUNS}*`)).toMatchObject([{ path: RUNS }, {}, {}])
    const { items, wallet } = await bill()
    const { inputTokens, outputTokens } = events.at(-1)!.payload as Record<string, unknown>
    expect(items).toMatchObject([{ status: 'succeeded', inputTokens, outputTokens }])
    expect(asRecord(wallet).balance).toBeLessThan(asRecord(before).balance as number)

    const path = `${RUNS}/${events[0]!.runId}/events`
    const { text } = await ask(path)
    expect(text.match(/^id: /gm)).toHaveLength(events.length)
    // A replay after sequence 3 has to be the tail of the full stream, which is what lets a reader
    // resume without gaps.
    expect(text.endsWith((await ask(`${path}?afterSequence=3`)).text)).toBe(true)
  })

  it.each<[string, readonly Fault[]]>([
    [
      'its stream is cut after each event',
      [
        { kind: 'cut-off', path: RUNS },
        { kind: 'cut-off', path: `${RUNS}/*`, method: 'GET', times: 'always' },
      ],
    ],
    ['the answer to its start is lost', [{ kind: 'close-after', path: RUNS }]],
    [
      'the service is away for a moment',
      [
        { kind: 'cut-off', path: RUNS },
        { kind: 'status', status: 503, path: `${RUNS}/*` },
      ],
    ],
  ])('comes to its end and is started once when %s', async (_what, faults) => {
    const { service, openClient, posts } = await connect()
    service.script([look('left'), { answer: '一扇门。' }])
    faults.forEach(service.addFault)
    const { start, said } = await openClient()
    expect(await start()).toMatchObject({ status: 'completed' })
    expect(said()).toBe('一扇门。')
    // The start is posted once although its answer was cut or lost, so the client has to find the
    // existing run again. The second count is the single tool result, which must not be repeated
    // either.
    expect(posts(RUNS)).toHaveLength(1)
    expect(posts(`${RUNS}/*`)).toHaveLength(1)
  })

  // The third column is the marker to wait for, an event type in one row and a tool phase in the
  // other. With a pause of 50 ms per one-character piece, 14 × 100 = 1,400 characters take about
  // 70 seconds, so the stop falls inside the answer.
  it.each<[string, ScriptedTurn, string]>([
    ['speaks', { answer: 'A long answer.'.repeat(100), pieceLength: 1, pauseMs: 50 }, 'answer_delta'],
    ['waits for a tool', look('left'), 'call_ready'],
  ])('can be stopped while it %s, again and again, and costs nothing', async (_what, turn, phase) => {
    const { service, openClient, ask, bill } = await connect()
    service.script([turn])
    const events: ProviderStreamV1Event[] = []
    // Replacing `onEvents` also removes the answering of calls, so in the second row the run stays
    // at its open call until it is cancelled.
    const { start, cancel } = await openClient({ onEvents: async (batch) => void events.push(...batch) })
    // The stream may say that it was stopped before the stop itself is answered.
    const ended = start().then(
      ({ reason }) => reason,
      (error: Error) => error.message,
    )
    await until('an event', () => JSON.stringify(events).includes(phase))
    await cancel()
    expect(await ended).toBe('CLIENT_CANCELLED')
    const path = `${RUNS}/${events[0]!.runId}`
    expect((await ask(`${path}/cancel`, {})).status).toBe(200)
    // Without the `m` flag, `$` is the end of the whole text. The cancel event therefore has to be
    // the last one, even after the second cancel.
    expect((await ask(`${path}/events`)).text).toMatch(/event: cancel\n.*CLIENT_CANCELLED.*\n\n$/)
    expect(await bill()).toMatchObject({ items: [{ status: 'canceled' }] })
  })

  it.each<[string, ScriptedTurn, object]>([
    [
      'calls a tool without an object',
      { calls: [{ name: 'look', arguments: '[' }] },
      { reason: 'PROVIDER_STREAM_TOOL_INVALID' },
    ],
    ['breaks off', { answer: 'A', broken: 'failed' }, { reason: 'PROVIDER_STREAM_SERVICE_UNAVAILABLE' }],
    ['says more than a stream holds', { answer: 'a'.repeat(5_000), pieceLength: 1 }, { status: 'completed' }],
  ])('ends when its model %s', async (_what, turn, outcome) => {
    const { service, openClient } = await connect()
    service.script([turn])
    expect(await (await openClient()).start()).toMatchObject(outcome)
  })

  it('ends with a service that was stopped, and the next one answers', async () => {
    const { service, startService, openClient, bill } = await connect()
    service.script([look('left')])
    // The last argument makes the tool result empty. The service refuses such a result with a 400,
    // as the last test shows, and the handler drops the failure, so the call is still open when
    // the service stops.
    const { start, phases } = await openClient({ toolDeclarations: [] }, '')
    const ended = start()
    await until('the call', () => phases().includes('call_ready'))
    await service.stop()
    await startService()
    expect(await ended).toMatchObject({ status: 'failed', reason: 'PROVIDER_STREAM_SERVICE_UNAVAILABLE' })
    expect(await bill()).toMatchObject({ items: [{ status: 'failed' }] })
    // The service finds runs by client run id, and the default one belongs to the failed run, so a
    // new run needs its own.
    const next = await openClient({ clientRunId: 'next' })
    expect(await next.start()).toMatchObject({ status: 'completed' })
    expect(next.said()).toContain('我只用文字回答')
  })
})

describe('what a model cannot take', () => {
  it('is not started', async () => {
    const { service, openClient, posts } = await connect()
    // Has to come before `openClient`, which copies the limits from the catalogue into the client.
    service.setModelTerms({ inputTokens: 2_048 })
    const { start } = await openClient({ prompt: 'a'.repeat(7_000) })
    expect(await start()).toMatchObject({ status: 'failed', code: LIMIT, stage: 'preflight', maxInputTokens: 2_048 })
    expect(posts(RUNS)).toHaveLength(0)
    expect(posts('/runtime/input-tokens')).toHaveLength(1)
  })

  it('ends the run when a tool brings it', async () => {
    const { service, openClient, ask } = await connect()
    service.setModelTerms({ inputTokens: 2_048 })
    service.script([look('left')])
    // The short default prompt passes the check before the start. The 7,000 characters arrive
    // later as the tool's result, hence the different `stage` below.
    const { start, events } = await openClient({}, 'a'.repeat(7_000))
    expect(await start()).toMatchObject({ status: 'failed', code: LIMIT, stage: 'tool-continuation' })
    expect((await ask(`${RUNS}/${events[0]!.runId}/events`)).text).toMatch(
      /event: error\n.*TOKEN_LIMIT_EXCEEDED.*\n\n$/,
    )
  })
})

it('refuses what is no request for such a run', async () => {
  const { service, ask, session, abilitiesOf } = await connect()
  const body = {
    appId: session().appId,
    capability: 'assistant',
    taskType: 'assistant.chat',
    modelId: MODEL,
    input: { prompt: '你好' },
    stream: true,
    streamProtocol: 'provider-stream-v1',
    clientRunId: 'client-run',
  }
  service.script([look('left')])
  // The run is created but its answer is lost, so its id has to be fetched by client run id.
  // `fetch failed` is the message of Node's own `fetch` error.
  service.addFault({ kind: 'close-after', path: RUNS })
  await expect(ask(RUNS, body)).rejects.toThrow('fetch failed')
  const { runId } = JSON.parse((await ask(`${RUNS}/by-client-id/client-run`)).text) as { runId: string }
  // The order matters at the end: the refused empty result leaves the call open, the next row
  // answers it, and the last row repeats that answer. `code` is matched as a substring, so
  // successful rows can give `"ok":true` there.
  const cases: [path: string, body: unknown, status: number, code: string][] = [
    [RUNS, { ...body, input: { prompt: '再见' } }, 409, 'PROVIDER_STREAM_REQUEST_IDENTITY_CONFLICT'],
    [RUNS, { ...body, clientRunId: '' }, 400, 'PROVIDER_STREAM_CLIENT_RUN_ID_REQUIRED'],
    [RUNS, { ...body, modelId: 'tessary-text-brief' }, 409, 'PROVIDER_STREAM_CAPABILITY_UNAVAILABLE'],
    [RUNS, { ...body, referenceAssets: [] }, 400, 'INVALID_REQUEST'],
    [`${RUNS}/by-client-id/other`, undefined, 404, 'PROVIDER_STREAM_RUN_NOT_FOUND'],
    [`${RUNS}/other/cancel`, {}, 404, 'PROVIDER_STREAM_RUN_NOT_FOUND'],
    [`${RUNS}/${runId}/tools/other/result`, { resultText: 'a' }, 409, 'PROVIDER_STREAM_TOOL_INVALID'],
    [`${RUNS}/${runId}/tools/${runId}-1-call-1/result`, { resultText: '' }, 400, 'INVALID_REQUEST'],
    // Taken the first time, and the same answer when it is sent again.
    [`${RUNS}/${runId}/tools/${runId}-1-call-1/result`, { resultText: 'a' }, 200, '"ok":true'],
    [`${RUNS}/${runId}/tools/${runId}-1-call-1/result`, { resultText: 'a' }, 200, '"ok":true'],
  ]
  for (const [path, given, status, code] of cases) {
    const answer = await ask(path, given)
    expect([path, answer.status, answer.text]).toEqual([path, status, expect.stringContaining(code)])
  }
  // `toEqual` ignores undefined properties, so this shows that the model offers no process stream,
  // in keeping with the 409 that a start with it got above.
  expect(await abilitiesOf('tessary-text-brief')).toEqual({ contextTokens: 32_000 })
})
