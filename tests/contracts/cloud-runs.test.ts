/*
 * Plays scripted model turns on a real local service and checks how often the application starts a
 * run, posts a result and writes an item when something goes wrong on the way. Faults are laid on
 * the service before the run begins, tools are played by an execution bridge, and a kill is
 * imitated by watching the store steps. Most expectations come down to one rule: a start or a
 * result is not sent twice, and where it cannot be known whether a tool took effect, the run ends
 * instead of guessing. Stored state is read back to see whether a run can be continued.
 */
import { describe, expect, it } from 'vitest'
import { createAssistantProviderProductDispatchV2 } from '#main/assistant/cloud-agent/dispatch/product-dispatch.ts'
import type { ExecutionBridge } from '#main/assistant/cloud-agent/runtime/tool-calls.ts'
import { requestOfStoredRun } from '#main/assistant/cloud-agent/runtime/run-request.ts'
import { RUN } from '#main/assistant/records/runs/testing.ts'
import type { Fault } from '#service/control/faults.ts'
import type { ScriptedTurn } from '#service/model-turns/scripted-driver.ts'
import type { LocalService } from '#service/service.ts'
import { asRecord } from '#shared/kit/values.ts'
import { pause } from '#shared/kit/waiting.ts'
import { until } from '../support/until.ts'
import { type CloudRunOptions, connectCloudRun, secondGrant } from './cloud-run.ts'
import { openCloudStores, type ToolStores, watchSteps } from './cloud-task.ts'

// Runs that the service carries out, through the application's stores and the service itself.

const RUNS = '/runtime/process-streams'
const LIMIT = 'PROVIDER_STREAM_INPUT_TOKEN_LIMIT_EXCEEDED'

const PROMPT = { name: 'tessary_present_prompt', arguments: { kind: 'prompt', content: '海' } }
const ANSWER: ScriptedTurn = { thought: '好。', answer: '一扇门。' }
/**
 * Two turns: the model thinks and calls the tool, then thinks again and answers once it has the
 * result.
 */
const SCRIPT: readonly ScriptedTurn[] = [{ thought: '先给出提示词。', calls: [PROMPT] }, ANSWER]
/**
 * The items that SCRIPT leaves behind, as kind and content in order. A repeated event would show
 * as an extra item or doubled text.
 */
const WRITTEN = [
  ['reasoning', '先给出提示词。'],
  ['tool', '显示提示词'],
  ['result', '{"ok":true}'],
  ['reasoning', '好。'],
  ['final-answer', '一扇门。'],
]

/**
 * A bridge whose tool succeeds after the given work is done. If that work throws, so does the
 * tool, and no receipt is returned.
 */
const answering = (execute?: ExecutionBridge['execute'], resultText = '{"ok":true}'): ExecutionBridge => ({
  async execute(request, hooks) {
    await execute?.(request, hooks)
    return { status: 'succeeded', receiptId: 'receipt-1', resultText }
  },
  canResumeExecuting: () => true,
})

async function connect(script = SCRIPT, options: CloudRunOptions = {}) {
  const connection = await connectCloudRun(options)
  const { items, service, session } = connection
  service.script(script)
  // Counts posts as they reach the service, refused ones included. The patterns are anchored at
  // the end, so a start is not mistaken for a result.
  const posts = (path: RegExp) => service.requests({ method: 'POST' }).filter((post) => path.test(post.path)).length
  return {
    ...connection,
    // Asks the service itself for the costs, with the token and app of the current session.
    async bill() {
      const { accessToken, appId } = session()
      const address = new URL(`/client/billing-details?appId=${appId}`, service.baseUrl)
      return (await fetch(address, { headers: { authorization: `Bearer ${accessToken}` } })).json()
    },
    written: async () => (await items()).map(({ kind, content }) => [kind, content]),
    /** How often a run was started, and a result was posted. */
    sent: () => ({ starts: posts(/process-streams$/), results: posts(/\/result$/) }),
  }
}

/**
 * Serves both as the target of a fault and as the filter for counting reconnections. The start of
 * a run is a POST and is not among them.
 */
const EVENTS = { path: `${RUNS}/*`, method: 'GET' } as const

/** Each connection brings one event, until the call is whole; then there is none for as many attempts. */
function loseStream(service: Pick<LocalService, 'addFault'>, attempts = 4): void {
  // The start brings the first event and three reconnections bring one more each. With the default
  // of four failing attempts, 3 + 4 = 7 GET requests mark the stream as lost, the number that
  // tests wait for.
  service.addFault({ kind: 'cut-off', path: RUNS })
  service.addFault({ kind: 'cut-off', ...EVENTS, times: 3 })
  service.addFault({ kind: 'close-before', ...EVENTS, times: attempts })
}

describe('a run of the service', () => {
  it('has its tools executed one after the other before it answers', async () => {
    const { startProcess, readState, sent, written } = await connect([{ calls: [PROMPT, PROMPT] }, ANSWER])
    const order: string[] = []
    const { run } = startProcess(
      answering(async ({ argumentsText, executionKey, name }) => {
        order.push('begin')
        expect({ argumentsText, name }).toEqual({ argumentsText: JSON.stringify(PROMPT.arguments), name: PROMPT.name })
        expect(executionKey).toMatch(/^provider-tool-[a-f0-9]{40}$/)
        // Long enough for a second tool to begin meanwhile if the two were run side by side; the
        // order would then show two begins in a row.
        await new Promise((resolve) => setTimeout(resolve, 50))
        order.push('end')
      }),
    )
    expect(await run()).toMatchObject({ handled: true, result: { ok: true, output: '一扇门。' } })
    expect(order).toEqual(['begin', 'end', 'begin', 'end'])
    const settled = { executionState: 'succeeded', submissionState: 'submitted' }
    expect(await readState()).toMatchObject({ tools: [settled, settled], terminal: { type: 'terminal' } })
    // Two results for one start: both calls belong to the same turn of the model.
    expect(sent()).toEqual({ starts: 1, results: 2 })
    expect((await written()).at(-1)).toEqual(['final-answer', '一扇门。'])
  })

  it.each<[string, readonly Fault[], number]>([
    [
      'its stream is cut after each event',
      [
        { kind: 'cut-off', path: RUNS },
        { kind: 'cut-off', path: `${RUNS}/*`, method: 'GET', times: 'always' },
      ],
      1,
    ],
    ['the answer to its start is lost', [{ kind: 'close-after', path: RUNS }], 1],
    ['the answer to a result is lost', [{ kind: 'close-after', path: `${RUNS}/*`, method: 'POST' }], 1],
    ['a result is refused at first', [{ kind: 'status', path: `${RUNS}/*`, method: 'POST' }], 2],
  ])('comes to its end, and nothing is taken twice, when %s', async (_what, faults, results) => {
    // The number in each row is how many result posts are expected. A lost answer leads to no
    // second post, as the service had taken the result; a refused one has to be posted again,
    // which makes two.
    const { service, startProcess, sent, written } = await connect()
    faults.forEach(service.addFault)
    expect(await startProcess(answering()).run()).toMatchObject({ result: { ok: true } })
    expect(sent()).toEqual({ starts: 1, results })
    // The full list is compared, so an event that was delivered again after a reconnection must
    // not have been written again.
    expect(await written()).toEqual(WRITTEN)
  })

  it('goes on when its stream was lost while the user decided', async () => {
    const { service, startProcess, sent } = await connect([{ calls: [PROMPT] }, ANSWER])
    loseStream(service)
    const ended = startProcess(
      answering(() => until('the loss of the stream', () => service.requests(EVENTS).length === 7)),
    ).run()
    expect(await ended).toMatchObject({ result: { ok: true } })
    expect(sent()).toEqual({ starts: 1, results: 1 })
  })

  it('hears that its result was taken, although a gateway said no and the stream was lost', async () => {
    const { service, startProcess, sent } = await connect([{ calls: [PROMPT] }, ANSWER])
    // Two failing attempts instead of four: the stream can be read again after five connections,
    // and the run learns from it that the result has arrived.
    loseStream(service, 2)
    // The service handles the post before the 502 goes out, so posting again would deliver the
    // result twice.
    service.addFault({ kind: 'status-after', path: `${RUNS}/*`, method: 'POST', status: 502 })
    expect(await startProcess(answering()).run()).toMatchObject({ result: { ok: true } })
    expect(sent()).toEqual({ starts: 1, results: 1 })
  })

  it('keeps the result of a tool until the service can be reached, also over a restart', async () => {
    const { service, startProcess, readState, sent } = await connect([{ calls: [PROMPT] }, ANSWER])
    // Nine failing attempts outlast the end of the tool. The first process gives up with its
    // result still unsent.
    loseStream(service, 9)
    const execute = () => until('the loss of the stream', () => service.requests(EVENTS).length >= 7)
    const { result } = await startProcess(answering(execute)).run()
    expect([result, sent()]).toMatchObject([{ ok: false, code: 'PROVIDER_STREAM_INTERRUPTED' }, { results: 0 }])
    // The tool is known to have succeeded and its result is stored, so nothing is uncertain; the
    // run is merely interrupted.
    expect(result).not.toHaveProperty('toolResultUncertain')
    // A ready submission and no terminal are what allow the next process to go on and post the
    // result.
    expect(await readState()).toMatchObject({ tools: [{ submissionState: 'ready' }], terminal: null })
    expect(await startProcess(answering()).run()).toMatchObject({ result: { ok: true } })
    expect(sent()).toEqual({ starts: 1, results: 1 })
  })

  it.each([
    ['', 0],
    [', also while its stream is lost', 7],
  ])('ends when nobody can tell whether its tool was executed%s', async (_when, lost) => {
    const { service, startProcess, readState, bill } = await connect([{ calls: [PROMPT] }, ANSWER])
    if (lost > 0) loseStream(service)
    const failing = answering(async () => {
      // With 0 the wait ends at once, because the stream of the start is still open and nothing
      // has reconnected. With 7 the tool fails after the stream is lost.
      await until('the loss of the stream', () => service.requests(EVENTS).length === lost)
      await pause(100)
      throw new Error('the page is gone')
    })
    expect(await startProcess(failing).run()).toMatchObject({ result: { ok: false, toolResultUncertain: true } })
    // The tool stays marked as executing, since neither success nor failure can be claimed. The
    // run has no terminal of its own, yet the service is made to cancel it.
    expect(await readState()).toMatchObject({ tools: [{ executionState: 'executing' }], terminal: null })
    // Polled, because the cancellation may reach the bill after the run has returned.
    await until('the end of its costs', async () => JSON.stringify(await bill()).includes('canceled'))
  })

  it.each<[string, number, string, object]>([
    ['its prompt', 2_100, '{}', { stage: 'preflight' }],
    ['the result of its tool', 4_000, 'a'.repeat(12_000), { stage: 'tool-continuation' }],
  ])('ends with the figures when %s is too long for the model', async (_what, inputTokens, resultText, failure) => {
    const { startProcess, readState } = await connect(SCRIPT, { terms: { inputTokens } })
    const { input, run } = startProcess(answering(undefined, resultText))
    // These 7,000 characters exceed a limit of 2,100 tokens before anything is sent. Under 4,000
    // they pass, and the 12,000 characters of the tool's result are what goes over in the
    // continuation.
    const source = 'a'.repeat(7_000)
    const { result } = await run({ runtimeRequest: { ...asRecord(input.runtimeRequest), source } })
    expect(result).toMatchObject({ ok: false, code: LIMIT, maxInputTokens: inputTokens, ...failure })
    // The end is recorded locally with the reason, so the run is not taken up again.
    expect(await readState()).toMatchObject({ terminal: { type: 'local', reasonCode: LIMIT } })
  })
})

describe('a stop', () => {
  it('ends a run in the middle of its answer, and what is read then is its end', async () => {
    // 1,400 characters sent singly, 50 ms apart, would last about 70 seconds, so the stop falls
    // well inside the answer.
    const { startProcess, items, readState, bill } = await connect([
      { answer: 'A long answer.'.repeat(100), pieceLength: 1, pauseMs: 50 },
    ])
    const stop = new AbortController()
    const { cancelPersisted, input, run } = startProcess(answering())
    const ended = run({ signal: stop.signal })
    await until('the first words', async () => (await items()).length > 0)
    stop.abort()
    expect(await ended).toMatchObject({ result: { ok: false, cancelled: true, code: 'CLIENT_CANCELLED' } })
    // The run was stopped by its signal, and its stored cancellation can still be asked for.
    // Running it again then reads the cancelled end.
    expect(await cancelPersisted(input)).toEqual({ ok: true, status: 'cancel-requested' })
    expect(await run()).toMatchObject({ result: { cancelled: true } })
    expect(await readState()).toMatchObject({ terminal: { type: 'cancel' }, cancelIntent: { state: 'confirmed' } })
    // Once the cancellation is confirmed there is no open run left to cancel.
    expect(await cancelPersisted(input)).toEqual({ ok: false, status: 'not-found' })
    expect(await bill()).toMatchObject({ items: [{ status: 'canceled' }] })
  })

  it('reaches the tool that is being executed', async () => {
    const { startProcess, sent } = await connect()
    const stop = new AbortController()
    const waiting = answering(async (_request, { signal }) => {
      // Deferred, so that the tool is already waiting when the stop comes. Unless the signal
      // reached it, the tool would last a minute.
      setTimeout(() => stop.abort())
      await pause(60_000, signal)
    })
    expect(await startProcess(waiting).run({ signal: stop.signal })).toMatchObject({ result: { cancelled: true } })
    expect(sent()).toEqual({ starts: 1, results: 0 })
  })

  it('is not kept waiting by a tool that lasts while the stream is lost', async () => {
    const { service, startProcess, sent } = await connect([{ calls: [PROMPT] }, ANSWER])
    loseStream(service)
    const stop = new AbortController()
    const waiting = answering(async (_request, { signal }) => pause(60_000, signal))
    const ended = startProcess(waiting).run({ signal: stop.signal })
    await until('the loss of the stream', () => service.requests(EVENTS).length === 7)
    // Nobody reads the stream any more.
    await pause(100)
    // Comes when the stream has been given up and the tool alone keeps the run open, so the stop
    // has to end the wait by itself.
    stop.abort()
    expect(await ended).toMatchObject({ result: { cancelled: true } })
    expect(sent()).toEqual({ starts: 1, results: 0 })
  })

  it('comes before a start', async () => {
    const { startProcess, sent } = await connect()
    const { run } = startProcess(answering())
    expect(await run({ signal: AbortSignal.abort() })).toMatchObject({ result: { cancelled: true } })
    // This second run has no signal of its own and is cancelled all the same: the stop was stored
    // although nothing was started.
    expect(await run()).toMatchObject({ result: { cancelled: true } })
    expect(sent().starts).toBe(0)
  })
})

/**
 * Store steps after which the application is killed, one test for each. They reach from preparing
 * the run to the submitted result of its tool.
 */
const FIRST_STEPS = [
  'prepare',
  'recordFrozenRequest',
  'recordInputAdmission',
  'appendEvent',
  'recordAttempt',
  'bindRun',
  'append',
  'acceptEventBatch',
  'startItem',
  'appendItemDelta',
  'recordProjectedBatch',
  'completeItem',
  'recordToolRequest',
  'beginToolExecution',
  'recordToolReceipt',
  'recordToolSubmitting',
  'recordToolSubmitted',
]
/**
 * The second catalogue keeps a tool's outcome, receipt and acknowledgement through other store
 * methods, so its kills fall there.
 */
const SECOND_STEPS = [
  'recordToolRetainedOutcomeV2',
  'recordToolRetainedReceiptV2',
  'recordToolSubmitting',
  'recordToolRetainedAcknowledgementV2',
]

/** The owners of the second catalogue's tools, as the application has them. */
const owners = (runtimeStore: ToolStores) =>
  createAssistantProviderProductDispatchV2({
    runtimeStore,
    verifiedReferences: { note: () => {} },
  } as never) as unknown as ExecutionBridge

// The bridge is either a ready object or a function that builds one from the stores of the
// process, so that after the kill the product dispatch works on the newly opened stores.
describe.each([
  ['first', FIRST_STEPS, {}, answering()],
  ['second', SECOND_STEPS, { grant: secondGrant() }, owners],
] as const)('a run of the %s catalogue of tools', (_version, steps, options, bridge) => {
  it.each(steps)('sends nothing twice when the application is killed after its first %s', async (last) => {
    const { items, startProcess, readState, rootDirectory, sent } = await connect(SCRIPT, options)
    // Shared with the watched stores: once it is over it stays over, and the step that ended it is
    // the last the first process gets to count.
    const life = { isOver: false }
    const onStep = (step: string) => void (life.isOver ||= step === last)
    // Not awaited, since the test goes on from the kill and not from the outcome of this run.
    void startProcess(bridge, (stores) => watchSteps(stores, onStep, life)).run()
    await until('the end of the process', () => life.isOver)

    const state = (await readState())!
    // The second process knows only what is on disk: the request is rebuilt from the stored state
    // and start descriptor instead of being kept from the first.
    const started = await openCloudStores(rootDirectory).processRunStore.readStartDescriptor({ scope: RUN })
    if (started.status !== 'ok') throw new Error('The run cannot be gone on with.')
    const { result } = await startProcess(bridge).run(requestOfStoredRun(state, started.descriptor))
    if (last === 'recordAttempt') {
      // Whether the start was sent is not known, and the service has no such run.
      expect([result, sent()]).toMatchObject([{ ok: false, code: 'PROVIDER_STREAM_RUN_NOT_FOUND' }, { starts: 0 }])
      // The unanswerable start is closed with a local terminal, so it is not sent later either.
      expect(await readState()).toMatchObject({ terminal: { type: 'local' } })
    } else if (last === 'recordToolSubmitting') {
      // The submission was noted but the post may or may not have gone out. Posting could deliver
      // the result twice, so the run ends as uncertain with no result sent.
      expect([result, sent()]).toMatchObject([{ ok: false, toolResultUncertain: true }, { results: 0 }])
    } else {
      // After the other steps the stored records tell what was done, and the second process adds
      // what is still lacking: one start and one result over both lives.
      expect([result, sent()]).toMatchObject([
        { ok: true, output: '一扇门。' },
        { starts: 1, results: 1 },
      ])
      expect(await readState()).toMatchObject({ tools: [{ submissionState: 'submitted' }] })
      const kinds = (await items()).map(({ kind }) => kind)
      // The same five items as in an undisturbed run, with none written again by the second
      // process.
      expect(kinds).toEqual(['reasoning', 'tool', 'result', 'reasoning', 'final-answer'])
    }
  })
})
