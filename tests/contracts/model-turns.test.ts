/*
 * Speaks the model task and turn protocols to a local service, as a client would, and judges the
 * answers with the shared codec. The set-up signs in, reads the catalogue, creates one task and
 * returns functions bound to it. A turn goes from input to admission, start, event stream and
 * accepted result, and the accepted turns are kept so that the next input can continue from them.
 * A watermark carries what was seen of the task's funding from one read to the next. One group of
 * tests runs for all five protocols, and the rest pin down single rules with one or two of them.
 */
import { describe, expect, it } from 'vitest'
import { sha256 } from '#primitives'
import { modelAccountDigest } from '#main/account/cloud/model-http/model-account.ts'
import { createModelTurnHttp, type JsonRequest } from '#main/account/cloud/model-http/model-turn-http.ts'
import type { ScriptedTurn } from '#service/model-turns/scripted-driver.ts'
import type { LocalServiceOptions } from '#service/service.ts'
import type { CompletionExpectation, ModelCodec } from '#shared/assistant/model/codec-types.ts'
import { cleanContextCapability } from '#shared/assistant/model/context/contract.ts'
import { prepareContextProjection } from '#shared/assistant/model/context/plan.ts'
import type { FundingWatermark } from '#shared/assistant/model/funding-records.ts'
import { observeFunding } from '#shared/assistant/model/funding-watermark.ts'
import { modelCodec } from '#shared/assistant/model/model-codec.ts'
import { mergeContextCapability } from '#shared/assistant/model/wallet/task-v5-input.ts'
import type {
  AcceptedTurn,
  MediaReference,
  TaskProtocol,
  TerminalEvent,
  TurnAck,
  TurnAdmissionV2,
  TurnEvent,
  TurnInput,
  TurnMessage,
} from '#shared/assistant/model/wire-records.ts'
import { ACCOUNT_CHANNELS } from '#shared/bridge/account.ts'
import { canonical } from '#shared/kit/plain-json.ts'
import { asList, asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { writePicture } from '#service/media/picture.ts'
import { until } from '../support/until.ts'
import { connectSignedIn } from './connection.ts'

const MODEL = 'tessary-text-writer'
const TOOL = { name: 'look', description: 'Looks.', inputSchema: { type: 'object' } }
const PROTOCOLS = ['model-task-v1', 'model-task-v2', 'model-task-v3', 'model-task-v4', 'model-task-v5'] as const

/**
 * The first two protocols name no task protocol. The fifth asks with the fourth's query, because
 * what sets it apart comes from the context capability that is merged in later.
 */
const CATALOG_QUERIES: Readonly<Record<TaskProtocol, string>> = {
  'model-task-v1': 'modelTurnProtocol=model-turn-v1',
  'model-task-v2': 'modelTurnProtocol=model-turn-v2',
  'model-task-v3': 'modelTurnProtocol=model-turn-v2&modelTaskProtocol=model-task-v3',
  'model-task-v4': 'modelTurnProtocol=model-turn-v2&modelTaskProtocol=model-task-v4',
  'model-task-v5': 'modelTurnProtocol=model-turn-v2&modelTaskProtocol=model-task-v4',
}

const user = (text: string): TurnMessage => ({ role: 'user', content: [{ type: 'text', text }] })

/** One model task as a client holds it: the codec judges every answer, and the watermark the order of them all. */
async function openTask(protocol: TaskProtocol, options?: Partial<LocalServiceOptions>) {
  // The offset is read at each use, so a test can move time after the task is open. Options are
  // spread after now and may replace it.
  const clock = { offset: 0 }
  const connection = await connectSignedIn({ now: () => Date.now() + clock.offset, ...options })
  const { service, session } = connection
  // The session is read afresh for every request, so a new sign-in takes effect without building
  // the HTTP client again.
  const readConnection = () => ({ ...session(), accountId: session().user!.id })
  const { appId } = session()
  // The digest is fixed here while the connection is read again later, which ties the client to
  // the account that opened the task.
  const http = createModelTurnHttp({
    readConnection,
    expectedAccountDigest: modelAccountDigest(readConnection()),
    allowLoopback: true,
  })
  // A body makes the request a POST, its absence a GET. The remaining options come last and can
  // override what is set here.
  const ask = (path: string, request: Partial<JsonRequest> & { body?: unknown } = {}) => {
    const { body, ...rest } = request
    const bodyJson = body === undefined ? undefined : canonical(body)
    return http.json({ path, maxBytes: 20_000_000, method: body === undefined ? 'GET' : 'POST', bodyJson, ...rest })
  }

  const catalog = await ask(`/client/model-catalog?appId=${appId}&${CATALOG_QUERIES[protocol]}`)
  const offered = asList(catalog.body?.models).map(asRecord)
  const modelTurn = offered.find(({ id }) => id === MODEL)!.modelTurn as never
  const context = await ask(`/runtime/v2/model-context-capability?appId=${appId}&modelId=${MODEL}`)
  // Fetched and cleaned under every protocol, but merged into the capability only for the fifth.
  const projection = cleanContextCapability(context.body, { appId, modelId: MODEL })
  const codec: ModelCodec = modelCodec(
    protocol === 'model-task-v5' ? mergeContextCapability(modelTurn, projection) : modelTurn,
  )
  const { capability, tasksPath, turnsPath } = codec
  const isWallet = codec.isWalletTask === true
  // Wallet tasks are funded turn by turn, the others have a ceiling of 1 point for the whole task.
  // The same object goes into the creation and the grant, so the two cannot disagree.
  const money = isWallet ? { funding: 'per-turn-wallet-v1' } : { maxChargePoints: '1' }
  const creation = codec.cleanCreateTask({
    protocol,
    appId,
    clientTaskId: 'client-task-1',
    modelId: MODEL,
    budget: { currency: 'points', maxTurns: 16, ...money },
    ...(codec.contextPolicy && { contextPolicy: codec.contextPolicy }),
  })
  const ofApp = `?appId=${appId}`
  const created = await ask(tasksPath, { body: creation })
  expect(created.status).toBe(201)
  const ack = codec.cleanTaskAck(created.body)
  // What the client agreed to, kept on its own side. Later statuses are checked against this and
  // not against what the service repeats.
  const grant = { taskId: ack.taskId, clientTaskId: 'client-task-1', modelId: MODEL, maxTurns: 16, ...money }

  // Null until the first observation. Each one is judged against the state the last one left, so
  // the order of reads matters.
  let watermark: FundingWatermark | null = null
  function observe(kind: Parameters<typeof observeFunding>[1]['kind'], value: unknown): void {
    // The first protocol has no such funding records, so its watermark stays null.
    if (!codec.isV2) return
    const options = { authorization: grant as never, expiresAt: ack.expiresAt, taskProtocol: protocol as never }
    watermark = observeFunding(watermark, { kind, value }, options).state
  }

  // Reading the status is also a check: it is cleaned against the grant and then shown to the
  // watermark.
  async function taskStatus() {
    const status = codec.cleanTaskStatus((await ask(`${tasksPath}/${ack.taskId}${ofApp}`)).body, grant as never)
    observe('task-status', status)
    return status
  }

  async function turnStatus(turnId: string) {
    const status = codec.cleanTurnStatus((await ask(`${turnsPath}/${turnId}${ofApp}`)).body)
    observe('turn-status', status)
    return status
  }

  // Holds accepted turns only. A turn that was merely started, or that failed or was cancelled,
  // does not move the next index on.
  const sent: { readonly input: TurnInput; readonly accepted?: AcceptedTurn }[] = []

  function inputOf(messages: readonly TurnMessage[], more: Partial<TurnInput> = {}): TurnInput {
    const previous = sent.at(-1)
    // With nothing accepted the index is 1 and there is no previous turn; after one accepted turn
    // it is 2, named client-turn-2. Two inputs made without an acceptance between them share one
    // name, which the tests of conflicts rely on.
    const turnIndex = sent.length + 1
    const source = {
      protocol: codec.isV2 ? 'model-turn-input-v2' : 'model-turn-input-v1',
      appId,
      taskId: ack.taskId,
      modelId: MODEL,
      clientTurnId: `client-turn-${turnIndex}`,
      turnIndex,
      previousTurnId: previous?.accepted?.result.turnId ?? null,
      input: { messages, tools: [TOOL] },
      referenceAssets: [],
      ...more,
    }
    // The fifth protocol does not send its source as it is: it is first projected against the
    // previous input and the capability, and the projected body is what gets cleaned and sent.
    if (!codec.isTaskV5) return codec.cleanTurnInput(source)
    const request = {
      source,
      capability,
      previous: previous?.input ?? null,
      fundingRevision: 1,
      id: `context-${turnIndex}`,
    }
    return codec.cleanTurnInput(prepareContextProjection(request).body)
  }

  async function admit(input: TurnInput) {
    const answer = await ask(`${turnsPath}/input-tokens`, { body: input })
    // A refusal is returned as a cleaned record and not thrown, so a test can match either a
    // decision or a code on the same value.
    if (answer.status !== 200) return codec.cleanModelInputError(answer.body, answer.status, true)
    return codec.cleanTurnAdmissionResponse(answer.body)
  }

  // Gives back the raw answer, as tests also start turns that must be refused.
  const begin = (input: TurnInput, admissionId: string) =>
    ask(turnsPath, { body: input, admissionId, admissionHeader: codec.admissionHeader })

  async function start(input: TurnInput): Promise<TurnAck> {
    const admission = await admit(input)
    // The admission must fit this very input and still be valid at the moved time before its id is
    // used.
    codec.assertAdmissionConsumable(admission, input, Date.now() + clock.offset)
    const { id, quote } = (admission as TurnAdmissionV2).turnAdmission!
    // Arguments are evaluated from left to right, so the status is read, and moves the watermark,
    // before the watermark is passed. Taking the watermark earlier would compare a new status with
    // an old state.
    codec.assertTurnBudget(await taskStatus(), grant as never, quote, Date.now(), watermark)
    const answer = await begin(input, id)
    expect(answer.body).toMatchObject({ ok: true })
    const turn = codec.cleanTurnAck(answer.body)
    // The acknowledgement must name the turn that was sent, or its id would lead to another turn's
    // events.
    codec.assertSameTurnIdentity(turn, input)
    return turn
  }

  /** The events as bytes and as records; ends with the stream. */
  async function events(turnId: string, afterSequence = 0) {
    // Fetched directly, since the tests compare the bytes of a replay and need the text as it
    // came.
    const response = await fetch(
      `${service.baseUrl}${turnsPath}/${turnId}/events${ofApp}&afterSequence=${afterSequence}`,
      {
        headers: { authorization: `Bearer ${session().accessToken}` },
      },
    )
    // Resolves only when the service ends the stream, so awaiting the events also waits for the
    // end of the turn. A cut connection rejects here.
    const text = await response.text()
    // Each event ends with a blank line, so splitting leaves one extra part at the end. Two events
    // give three parts, of which the last is dropped.
    const lines = text.split('\n\n').slice(0, -1)
    const cleaned = lines.map((line) => codec.cleanTurnEvent(JSON.parse(line.slice('data: '.length)), ack.taskId))
    const terminal = cleaned.at(-1) as TerminalEvent
    // An empty stream has no last event, hence the optional access despite the cast.
    const observation = terminal?.payload.fundingObservation
    if (observation) observe('terminal-snapshot', observation)
    return { text, events: cleaned, terminal }
  }

  // Only for completed turns: the result has to match the digest and sequence that the terminal
  // event told, and a failed turn has no digest.
  async function accept(turnId: string, input: TurnInput, terminal: TerminalEvent): Promise<AcceptedTurn> {
    const { body } = await ask(`${turnsPath}/${turnId}/result${ofApp}`)
    const { reasoning, limits } = capability
    const accepted = codec.acceptCompletedTurn(body, {
      taskId: ack.taskId,
      turnId,
      terminalSequence: terminal.sequence,
      expectedDigest: terminal.payload.completionDigest!,
      declarations: input.input.tools,
      reasoningMode: reasoning,
      maxResultBytes: limits.resultJsonBytes,
      maxToolCalls: limits.toolCallsPerTurn,
      maxArgumentsBytes: limits.toolArgumentsBytes,
      // Lets any arguments pass, so these tests do not judge them against the tool's schema.
      validateArguments: () => true,
    } satisfies CompletionExpectation)
    // This is the step that makes the next input follow on from this turn; without it the next one
    // would again be turn 1.
    sent.push({ input, accepted })
    return accepted
  }

  /** A whole turn, as a client takes it. */
  async function converse(messages: readonly TurnMessage[], script?: ScriptedTurn) {
    // The script has to be queued before the turn starts, since the turn takes its words from it.
    if (script) service.script([script])
    const input = inputOf(messages)
    const { turnId } = await start(input)
    const stream = await events(turnId)
    return { turnId, input, stream, accepted: await accept(turnId, input, stream.terminal) }
  }

  const control = (path: string, body: UnknownRecord) => ask(`${tasksPath}/${path}`, { body: { appId, ...body } })
  return {
    ...connection,
    clock,
    codec,
    ack,
    creation,
    ask,
    ofApp,
    admit,
    begin,
    start,
    events,
    accept,
    converse,
    inputOf,
    taskStatus,
    turnStatus,
    control,
    http,
    /** In points. */
    async balance() {
      // The profile is requested first so that the session's wallet is brought up to date before
      // the balance is read.
      await connection.page.request(ACCOUNT_CHANNELS.getProfile)
      return session().wallet!.balance
    },
  }
}

/**
 * Joins the pieces of one kind in stream order; events of other kinds add nothing.
 */
const textOf = (events: readonly TurnEvent[], type: TurnEvent['type']) =>
  events.map((event) => (event.type === type && 'text' in event.payload ? event.payload.text : '')).join('')

describe.each(PROTOCOLS)('a task of %s', (protocol) => {
  it('takes turns with thoughts, answers and tool calls, and counts what they cost', async () => {
    const task = await openTask(protocol)
    const script = {
      thought: '先查看画布。',
      answer: '好的。',
      calls: [{ name: 'look', arguments: { at: '画布' } }],
      pieceLength: 2,
    }
    const first = await task.converse([user('看看')], script)
    expect(textOf(first.stream.events, 'reasoning_delta')).toBe(script.thought)
    expect(textOf(first.stream.events, 'answer_delta')).toBe(script.answer)
    expect(first.accepted.toolCalls).toMatchObject([{ name: 'look', args: { at: '画布' } }])

    const { message } = first.accepted.result.completion
    // The tool result names both the turn and the call that it answers, taken from the accepted
    // message.
    const result: TurnMessage = {
      role: 'tool',
      sourceTurnId: first.turnId,
      toolCallId: message.toolCalls[0]!.id,
      outcome: 'succeeded',
      resultText: JSON.stringify({ nodes: [{ ref: 'node-1' }] }),
      mediaAssetIds: [],
      receipt: { id: 'receipt-1', sha256: 'a'.repeat(64) },
    }
    // The scripted argument is looked up in the earlier tool result: nodes.0.ref leads to node-1
    // there. The check below therefore shows that the result really reached the model's side.
    const second = await task.converse([user('看看'), message, result], {
      calls: [{ name: 'look', arguments: { at: { $result: 'look', path: 'nodes.0.ref' } } }],
    })
    expect(second.accepted.toolCalls).toMatchObject([{ args: { at: 'node-1' } }])
    // The second turn carries three messages: the user's, the model's own and the tool result.
    expect(task.service.turns()).toMatchObject([{ turnIndex: 1 }, { turnIndex: 2, messages: { length: 3 } }])

    // Every later read agrees with what the stream said, and a replay has the same bytes.
    expect(await task.events(first.turnId)).toEqual(first.stream)
    // Reading after sequence 3 must begin with event 4 and give exactly the tail of the first
    // stream's bytes.
    const skipped = await task.events(first.turnId, 3)
    expect(first.stream.text.endsWith(skipped.text)).toBe(true)
    expect(skipped.events[0]?.sequence).toBe(4)
    const status = await task.turnStatus(first.turnId)
    expect(task.codec.terminalFacts(status)).toMatchObject({
      completionDigest: first.stream.terminal.payload.completionDigest,
    })
    const charges = [status, await task.turnStatus(second.turnId)].map(({ settlement }) =>
      Number(settlement.chargedPoints),
    )
    const { budget } = await task.taskStatus()
    expect(budget).toMatchObject({ createdTurns: 2, reservedPoints: '0' })
    // Compared to six places, because sums of decimal fractions are not exact as numbers.
    expect(Number(budget.spentPoints)).toBeCloseTo(charges[0]! + charges[1]!, 6)
    // The account starts with 10,000 points, so the balance must have fallen by just what the task
    // says it spent.
    expect(await task.balance()).toBeCloseTo(10_000 - Number(budget.spentPoints), 6)
    expect(charges.every((points) => points > 0 && points < 0.05)).toBe(true)

    const closed = await task.control(`${task.ack.taskId}/close`, { clientCloseId: 'close-1' })
    const expected = { taskId: task.ack.taskId, clientCloseId: 'close-1' }
    expect(task.codec.cleanTaskCloseAck(closed.body, expected)).toMatchObject({ closeReason: 'completed' })
    expect(await task.taskStatus()).toMatchObject({ state: 'closed' })
  })

  it('is created once, and finds its turns again by the client’s names', async () => {
    const { ask, codec, creation, ack, ofApp, converse } = await openTask(protocol)
    const { tasksPath } = codec
    const again = await ask(tasksPath, { body: creation })
    // A repeated creation is answered with 200 where the first gave 201, and with the very same
    // acknowledgement.
    expect([again.status, codec.cleanTaskAck(again.body)]).toEqual([200, ack])
    // Keeps the client's task name but changes the budget, which makes it a different request
    // under a used name.
    const other = await ask(tasksPath, { body: { ...creation, budget: { ...creation.budget, maxTurns: 2 } } })
    expect(codec.cleanErrorEnvelope(other.body, other.status)).toMatchObject({ code: 'MODEL_TASK_CONFLICT' })
    expect((await ask(`${tasksPath}/by-client-id/client-task-1${ofApp}`)).body).toEqual(ack)

    // Asked before the turn exists, so that the same address is seen first without and then with a
    // turn.
    const missing = await ask(`${tasksPath}/${ack.taskId}/turns/by-client-id/client-turn-1${ofApp}`)
    expect(codec.cleanErrorEnvelope(missing.body, missing.status)).toMatchObject({ code: 'MODEL_TURN_NOT_FOUND' })
    const { turnId, input } = await converse([user('你好')])
    const found = await ask(`${tasksPath}/${ack.taskId}/turns/by-client-id/client-turn-1${ofApp}`)
    const turn = codec.cleanTurnAck(found.body)
    codec.assertSameTurnIdentity(turn, input)
    expect(turn).toMatchObject({ turnId, state: 'completed' })
  })

  it('stops a turn at work, and then closes', async () => {
    const task = await openTask(protocol)
    // 5,000 characters at 20 ms each would take 100 seconds, so the turn cannot end by itself. The
    // stop delay leaves two seconds in which the stopping state can be observed.
    task.service.script([{ answer: '很长的回答'.repeat(1_000), pieceLength: 1, pauseMs: 20, stopDelayMs: 2_000 }])
    const { turnId } = await task.start(task.inputOf([user('说吧')]))
    // Opened before the cancellation and left pending, because it ends only with the turn.
    const following = task.events(turnId)
    // Without this wait the cancellation could meet a turn that is still queued.
    await until('the turn to run', async () => (await task.turnStatus(turnId)).state === 'running')
    const answer = await task.control(`${task.ack.taskId}/cancel`, { clientCancelId: 'cancel-1' })
    // The acknowledgement comes before the turn has ended, so there is no terminal sequence yet.
    expect(task.codec.cleanCancelAck(answer.body)).toMatchObject({ turnId, terminalSequence: null })
    expect(await task.taskStatus()).toMatchObject({ state: 'stopping' })
    // Awaiting the stream waits out the stop itself; only after that is the task expected to be
    // closed.
    expect((await following).terminal.payload).toMatchObject({ state: 'cancelled', code: 'CLIENT_CANCELLED' })
    expect(await task.taskStatus()).toMatchObject({ state: 'closed', closeReason: 'cancelled' })
    expect((await task.turnStatus(turnId)).settlement).toEqual({ state: 'released', chargedPoints: null })
  })
})

const codeOf = (answer: object) => asRecord(answer).code

it('admits a body any number of times, and starts it once', async () => {
  const task = await openTask('model-task-v4')
  const input = task.inputOf([user('你好')])
  const admission = (await task.admit(input)) as TurnAdmissionV2
  const before = await task.taskStatus()
  expect(await task.admit(input)).toMatchObject({ decision: 'admissible' })
  // The unchanged revision shows that a repeated admission does not touch the task's funding.
  expect((await task.taskStatus()).fundingRevision).toBe(before.fundingRevision)
  const { id } = admission.turnAdmission!

  // Nothing has been accepted yet, so this input has the same turn name and index as the first and
  // differs only in its text.
  const other = task.inputOf([user('再见')])
  // An admission belongs to the body it was given for. Before the turn exists, its id with another
  // body counts as stale; once the turn has started, the same request is a conflict.
  expect((await task.begin(other, id)).body).toEqual({
    ok: false,
    code: 'MODEL_TURN_ADMISSION_STALE',
    retryable: false,
  })
  const started = await task.begin(input, id)
  const { turnId } = task.codec.cleanTurnAck(started.body)
  await task.events(turnId)
  // The repeat gets 200 and the same turn id, and the count below confirms that no second turn
  // came of it.
  const again = await task.begin(input, id)
  expect([started.status, again.status, task.codec.cleanTurnAck(again.body).turnId]).toEqual([201, 200, turnId])
  expect((await task.begin(other, id)).body).toMatchObject({ code: 'MODEL_TURN_CONFLICT' })
  expect(task.service.turns()).toHaveLength(1)

  // Index and previous turn are given by hand, as the finished turn was never accepted here and
  // the helper would say 1 again. The messages leave out the first turn's conversation, and that
  // is what gets refused.
  const rewritten = task.inputOf([user('别的')], {
    clientTurnId: 'client-turn-2',
    turnIndex: 2,
    previousTurnId: turnId,
  })
  expect(codeOf(await task.admit(rewritten))).toBe('MODEL_TURN_CONTEXT_INCOMPLETE')
})

it('refuses what is too long or cannot be paid, before and at the start', async () => {
  const task = await openTask('model-task-v4')
  const input = task.inputOf([user('你好')])
  // Obtained while the balance still suffices, so that the wallet can be emptied between admission
  // and start.
  const { turnAdmission } = (await task.admit(input)) as TurnAdmissionV2
  task.service.setBalance(0.01)
  expect(await task.admit(input)).toMatchObject({ decision: 'wallet_rejected', turnAdmission: null })
  // The earlier admission does not guarantee the start: the wallet is checked again at this point.
  const refused = await task.begin(input, turnAdmission!.id)
  expect(task.codec.cleanErrorEnvelope(refused.body, refused.status)).toMatchObject({
    code: 'MODEL_WALLET_INSUFFICIENT',
  })
  // The balance is still 0.01, yet the answer speaks of capacity, so the length is judged before
  // the wallet.
  expect(await task.admit(task.inputOf([user('长'.repeat(910_000))]))).toMatchObject({ decision: 'capacity_rejected' })
  expect((await task.taskStatus()).budget.createdTurns).toBe(0)

  // A task with a ceiling reports the same lack of points under a different decision.
  const ceiling = await openTask('model-task-v2')
  ceiling.service.setBalance(0.01)
  expect(await ceiling.admit(ceiling.inputOf([user('你好')]))).toMatchObject({ decision: 'funding_rejected' })
})

// Each row holds a title, a script or a fault, the expected end of the stream and the expected
// settlement. A turn that breaks off is settled, whereas a failed one is released.
it.each<[string, ScriptedTurn | undefined, 'fail-task' | undefined, object, object]>([
  [
    'breaks off',
    { answer: '半句', broken: 'incomplete' },
    undefined,
    { state: 'incomplete', finishReason: 'length' },
    { state: 'settled' },
  ],
  [
    'fails',
    { answer: '半句', broken: 'failed' },
    undefined,
    { state: 'failed', completionDigest: null },
    { state: 'released' },
  ],
  ['fails on request', undefined, 'fail-task', { state: 'failed' }, { state: 'released' }],
])(
  'tells when a turn %s, and takes points only for what can be used',
  async (_, script, fault, payload, settlement) => {
    const task = await openTask('model-task-v4')
    if (script) task.service.script([script])
    if (fault) task.service.addFault({ kind: fault, method: 'POST', path: task.codec.turnsPath })
    const { turnId } = await task.start(task.inputOf([user('你好')]))
    expect((await task.events(turnId)).terminal.payload).toMatchObject(payload)
    expect((await task.turnStatus(turnId)).settlement).toMatchObject(settlement)
    // No row has a result to fetch, not even the broken-off turn that was settled.
    const result = await task.ask(`${task.codec.turnsPath}/${turnId}/result${task.ofApp}`)
    expect(task.codec.cleanErrorEnvelope(result.body, result.status).code).toBe('MODEL_TURN_RESULT_UNAVAILABLE')
  },
)

it('holds a turn, answers its result as pending, and lets a cut stream be read on', async () => {
  const task = await openTask('model-task-v4')
  const { turnsPath } = task.codec
  // Keeps the turn queued until release is called, which gives the time to see a pending result.
  task.service.addFault({ kind: 'hold-task', method: 'POST', path: turnsPath })
  task.service.script([{ answer: '一二三四', pieceLength: 1 }])
  const input = task.inputOf([user('数')])
  const { turnId } = await task.start(input)
  const pending = await task.ask(`${turnsPath}/${turnId}/result${task.ofApp}`)
  expect([pending.status, task.codec.cleanResultPending(pending.body).state]).toEqual([202, 'queued'])

  // Added before the release so that it is in place when the events are read. One read uses it up,
  // and the next goes through without clearing anything.
  task.service.addFault({ kind: 'cut-off', path: `${turnsPath}/${turnId}/events` })
  task.service.release()
  await expect(task.events(turnId)).rejects.toThrow()
  // The remaining text begins with the second character, so the event with sequence 1 carried the
  // first.
  const rest = await task.events(turnId, 1)
  expect(textOf(rest.events, 'answer_delta')).toBe('二三四')
  // The result holds the whole answer, however the client came by the pieces.
  expect((await task.accept(turnId, input, rest.terminal)).result.completion.message.content).toBe('一二三四')
})

it('shows a model the media of a message, and says which of them it read', async () => {
  const task = await openTask('model-task-v4')
  const { tasksPath } = task.codec
  // Real PNG bytes are needed, since both the upload and the digest are taken from them.
  const bytes = await writePicture({ width: 64, height: 64, prompt: '', seed: 'picture' }, 'png')
  const upload = { appId: task.session().appId, type: 'image', mimeType: 'image/png', bytes } as const
  const { assetId } = await task.http.uploadMedia(upload)
  const picture = { id: assetId, type: 'image', sha256: sha256(bytes), mode: 'native-image' } as const
  const message: TurnMessage = { role: 'user', content: [{ type: 'media', assetId }] }
  // Only the reference varies, so the refusal below can come only from its digest.
  const withMedia = (reference: MediaReference) =>
    task.inputOf([message], { referenceAssets: [reference], inputMediaProtocol: 'runtime-media-input-v1' })
  expect(await task.admit(withMedia({ ...picture, sha256: 'a'.repeat(64) }))).toMatchObject({
    code: 'MEDIA_DIGEST_MISMATCH',
    assetIds: [assetId],
  })

  const input = withMedia(picture)
  const { turnId } = await task.start(input)
  await task.events(turnId)
  // The option lets a 304 come back as an answer, which the last check needs.
  const read = (query = '') =>
    task.ask(`${tasksPath}/${task.ack.taskId}/media${task.ofApp}${query}`, { allowNotModified: true })
  const snapshot = task.codec.cleanTurnMediaSnapshot((await read()).body)
  expect(snapshot.items).toMatchObject([{ id: assetId, source: 'initial', deliveryState: 'explicit_asset_ack' }])
  // Nothing changed after the revision just read, so the service answers that there is nothing
  // new.
  expect((await read(`&afterRevision=${snapshot.revision}`)).status).toBe(304)
})

it('bars a creation that was fenced, and stops the task of one that had arrived', async () => {
  const task = await openTask('model-task-v4')
  const { codec, ask, creation, ofApp } = task
  const fence = async (clientTaskId: string) => {
    const body = { clientCancelId: 'cancel-1', protocol: 'model-task-v4' }
    const answer = await task.control(`by-client-id/${clientTaskId}/cancel`, body)
    return codec.cleanTaskCreationFenceAck(answer.body, { clientTaskId, clientCancelId: 'cancel-1' }).taskId
  }
  // No task has this name yet, so the fence has none to report. It still holds the name, and the
  // creation that comes after it is refused.
  expect(await fence('client-task-2')).toBeNull()
  const late = await ask(codec.tasksPath, { body: { ...creation, clientTaskId: 'client-task-2' } })
  expect(codec.cleanErrorEnvelope(late.body, late.status).code).toBe('MODEL_TASK_CREATION_FENCED')
  // Here the task exists: the fence gives its id, and repeating the fence gives the same answer.
  expect([await fence('client-task-1'), await fence('client-task-1')]).toEqual([task.ack.taskId, task.ack.taskId])
  expect(await task.taskStatus()).toMatchObject({ state: 'closed', closeReason: 'cancelled' })
  const unknown = await ask(`${codec.tasksPath}/by-client-id/client-task-2${ofApp}`)
  expect(codec.cleanErrorEnvelope(unknown.body, unknown.status).code).toBe('MODEL_TASK_NOT_FOUND')
})

it('ends a task after a day, and takes no more turns', async () => {
  const task = await openTask('model-task-v4')
  // 25 hours is one hour past the day that a task lasts.
  task.clock.offset = 25 * 60 * 60_000
  await task.signIn()
  // Nobody closed the task; the first read after the day is over already finds it expired.
  expect(await task.taskStatus()).toMatchObject({ state: 'closed', closeReason: 'expired' })
  expect(codeOf(await task.admit(task.inputOf([user('还在吗')])))).toBe('MODEL_TASK_CLOSED')
})

it('ends a turn that a restart broke off, free of charge, and goes on from what it had said', async () => {
  const task = await openTask('model-task-v4')
  // 400 characters at 100 ms each take 40 seconds, so the service stops while the turn is still
  // speaking.
  task.service.script([{ answer: '一二三四'.repeat(100), pieceLength: 1, pauseMs: 100 }])
  const { turnId } = await task.start(task.inputOf([user('数')]))
  await until('the turn to run', async () => (await task.turnStatus(turnId)).state === 'running')
  await task.service.stop()
  await task.startService()
  // Read from the restarted service, so these events must have outlived the stop.
  const { events, terminal } = await task.events(turnId)
  expect(terminal.payload).toMatchObject({ state: 'failed', code: 'SERVER_SHUTDOWN' })
  // The sequences run from 1 without a gap, so the closing event follows directly on the last one
  // kept.
  expect(events.map(({ sequence }) => sequence)).toEqual(events.map((__, index) => index + 1))
  // The full opening balance shows that the broken turn cost nothing, and the budget below that no
  // points stay reserved for it.
  expect(await task.balance()).toBe(10_000)
  expect((await task.taskStatus()).budget).toMatchObject({ spentPoints: '0', reservedPoints: '0' })
})
