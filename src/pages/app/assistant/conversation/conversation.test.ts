import { expect, it, vi } from 'vitest'
import type { ProjectedMessage } from '#shared/bridge/assistant-projection.ts'
import type { ReferenceAttachment } from '#shared/assistant/nodes/reference-attachments.ts'
import { createOffer } from '#shared/assistant/runtime/execution-modes-v2.ts'
import type { UndoAction } from '#shared/assistant/undo/types.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { DEFAULT_LIMITS } from '#shared/settings/task-spending.ts'
import { CANVAS_SCOPE, createStandInRuntime, openThread, runProjection } from '../testing/stand-in-runtime.ts'
import { createAssistant } from '../assistant.ts'
import type { AssistantPlace } from './port.ts'

/**
 * The asset carries several addresses on purpose: a sent message is expected to keep path and to
 * drop url, cloudUrl and thumbnailPath.
 */
const attachment = (id: string, kind: ReferenceAttachment['kind']): ReferenceAttachment => ({
  id,
  kind,
  label: id,
  nodeTitle: id,
  targetId: id,
  targetType: 'node',
  // A result also remembers where it came from.
  asset: { id, path: `/${id}`, url: 'https://cloud/x', cloudUrl: 'https://cloud/x', thumbnailPath: '/poster' },
  textPreview: '',
})

/**
 * Shows the canvas without waiting for it to open, so a test that needs a ready conversation or a
 * thread has to wait for that first.
 */
function showCanvas(state: Parameters<typeof createStandInRuntime>[0]) {
  const runtime = createStandInRuntime(state)
  const stored = new Map<string, string>()
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  }
  const onSpent = vi.fn()
  const assistant = createAssistant({ port: runtime.port, storage, onSpent })
  // The nodes cover the cases of attaching: one text, one kind that is refused, and five images,
  // one more than the four media a message may hold. Tests delete from this map to take a node off
  // the canvas.
  const nodes = new Map(
    [
      attachment('text', 'text'),
      attachment('table', 'node'),
      ...['a', 'b', 'c', 'd', 'e'].map((id) => attachment(id, 'image')),
    ].map((each) => [each.id, each]),
  )
  const place: AssistantPlace = {
    scope: CANVAS_SCOPE,
    scopeKey: 'workflow-1',
    // Looks the nodes up at each call and leaves out an id that is gone, so a deletion takes
    // effect at once.
    describe: (ids) => ids.flatMap((id) => nodes.get(id) ?? []),
    listIds: () => [...nodes.keys()],
    selectedIds: () => [],
    summarize: () => ({}),
    revealNode() {},
  }
  assistant.conversation.show(place)
  const state_ = assistant.conversation.getSnapshot
  const sent = (type: string) => runtime.commands.filter((command) => command.type === type)
  // Asks for the key each time, so the answer follows the thread that is shown at that moment.
  const draft = () => assistant.drafts.get(assistant.sending.draftKey())
  return { ...assistant, place, runtime, nodes, state: state_, sent, draft, onSpent }
}

const working = () => ({
  threads: { t1: openThread('t1', { activeRunId: 'r1', runIds: ['r1'], title: '分镜' }) },
  runs: { r1: runProjection('r1') },
})

/**
 * Passes as soon as the value matches once. It therefore cannot prove that something stays away;
 * tests of that kind wait a fixed time as well.
 */
async function settled(read: () => unknown, expected: unknown): Promise<void> {
  await vi.waitFor(() => expect(read()).toEqual(expected))
}

it('follows a working task by its run alone, and reads the thread when it has ended', async () => {
  const { runtime, sent, state } = showCanvas(working())
  await settled(() => state().runs['r1']?.status, 'waiting-model')
  // Both openings have to be over before the changes begin; otherwise the same count further down
  // would not prove that the twenty changes added none.
  await settled(() => sent('open-canvas').length, 2)
  // Only step 20 asks for a stop, so seeing stopRequested means that the last of the twenty
  // notices has been taken in.
  for (let step = 1; step <= 20; step += 1)
    runtime.changeRun('t1', 'r1', { activities: [], goalRevision: 1, stopRequested: step === 20 })
  await settled(() => state().runs['r1']?.stopRequested, true)
  // One read was on its way, and one more took everything that had happened meanwhile.
  expect(sent('read-run').length).toBeLessThanOrEqual(2)
  expect(sent('open-canvas')).toHaveLength(2)

  // The thread gives up its run before the run ends, so a read that the end sets off already finds
  // activeRunId null.
  runtime.changeThread('t1', { activeRunId: null })
  runtime.changeRun('t1', 'r1', { status: 'succeeded' })
  await settled(() => [state().thread?.activeRunId, state().runs['r1']?.status], [null, 'succeeded'])
})

it('reads a run again that could not be read when its last notice came', async () => {
  const { runtime, sent, state } = showCanvas(working())
  await settled(() => state().thread?.activeRunId, 'r1')
  // The command being answered is already in the list, so a length of 1 means the first read.
  const isFirst = () => sent('read-run').length === 1
  runtime.on('read-run', () => (isFirst() ? 'unreadable' : undefined))
  // This is the last notice. The first read for it fails, so interrupted can arrive only through a
  // read that the conversation repeats by itself.
  runtime.changeRun('t1', 'r1', { interrupted: true })
  await settled(() => state().runs['r1']?.interrupted, true)
})

it('has the balance read again with every result and with the end of a task', async () => {
  const { onSpent, runtime, state } = showCanvas(working())
  await settled(() => state().runs['r1']?.status, 'waiting-model')
  // Opening may have called onSpent already; from here the counts start at zero.
  onSpent.mockClear()
  const activities = [{ id: 'a1', ordinal: 1, phase: 'generated', label: '' }] as const
  runtime.changeRun('t1', 'r1', { activities })
  await settled(() => onSpent.mock.calls.length, 1)
  runtime.changeThread('t1', { activeRunId: null })
  // The same activities come along with the end, so the count of 2 is one for the result and one
  // for the end, with the result not counted twice.
  runtime.changeRun('t1', 'r1', { status: 'succeeded', activities })
  await settled(() => onSpent.mock.calls.length, 2)
})

it('offers to undo a task once', async () => {
  const done = { status: 'succeeded', undo: 'available' } as const
  const { runtime, state, tasks } = showCanvas({
    threads: { t1: openThread('t1', { runIds: ['r1'] }) },
    runs: { r1: runProjection('r1', done) },
  })
  await settled(() => state().runs['r1']?.undo, 'available')
  runtime.on('request-undo', () => {
    runtime.change(
      ({ threads }) => ({
        threads: { t1: { ...threads['t1']!, runIds: ['r1', 'r2'] } },
        runs: { r1: runProjection('r1', { ...done, undo: 'requested' }), r2: runProjection('r2') },
      }),
      't1',
    )
  })
  await tasks.undo('r1')
  // Read without polling: once undo resolves, the snapshot must already show the new state, or the
  // offer could be taken a second time.
  expect(state().runs['r1']?.undo).toBe('requested')
})

it('an undo whose proof is not accepted ends all the same, after a moment in which others wrote', async () => {
  const pendingAction = { schema: 'assistant-create-node-undo-v1', undoTransactionId: 'u1' } as UndoAction
  const { conversation, place, runtime, sent } = showCanvas({
    threads: { t1: openThread('t1', { activeRunId: 'r1', runIds: ['r1'] }) },
    runs: { r1: runProjection('r1', { kind: 'run-control', status: 'executing', pendingAction }) },
  })
  // Report 1 meets 'conflict', report 2 'invalid', and report 3 finds no entry and is accepted.
  // The conflict repeats the verified result, while the refused proof turns it into
  // 'recovery-required'.
  const answers = ['conflict', 'invalid'] as const
  runtime.on('report-undo-result', () => answers[sent('report-undo-result').length - 1])
  const undo = vi.fn(async () => ({ status: 'verified', mutationCount: 1, summary: '已撤销。' }) as const)
  // The place shown first has no undo, so showing it again with one gives the pending action
  // something to run. It must run once although its result is reported three times.
  conversation.show({ ...place, undo })
  await settled(() => sent('report-undo-result').length, 3)
  const results = sent('report-undo-result').map(({ result }) => (result as UnknownRecord)['status'])
  expect(results).toEqual(['verified', 'verified', 'recovery-required'])
  expect(undo).toHaveBeenCalledTimes(1)
})

// Each row holds the final status, whether a stop was asked for, and how many start-next commands
// must follow. Only a success without a stop lets the queue go on.
it.each([
  ['succeeded', false, 1],
  ['failed', false, 0],
  ['canceled', false, 0],
  ['succeeded', true, 0],
] as const)(
  'after a task that has %s (stop asked for: %s), %i queued task starts',
  async (status, isStopped, count) => {
    const { runtime, sent, state, tasks } = showCanvas(working())
    await settled(() => state().thread?.activeRunId, 'r1')
    // The runtime turns the cancel down, so in the last row the run still succeeds. The wish to
    // stop must hold the queue back even then.
    runtime.on('cancel-run', () => 'conflict')
    if (isStopped) await tasks.stop('r1')
    runtime.changeRun('t1', 'r1', { status })
    runtime.changeThread('t1', { activeRunId: null, queueOrder: ['s1'] })
    await settled(() => sent('read-thread').length, 1)
    // A count of 0 would match at once, so a wrong start gets time to appear first.
    await new Promise((resolve) => setTimeout(resolve, 20))
    await settled(() => sent('start-next').length, count)
  },
)

/**
 * Makes the stored form of a submitted message. Its messageId is the sourceMessageId of the
 * command, which ties the stored message to the one that was sent.
 */
const messageOf = ({ sourceMessageId, body }: UnknownRecord, runId: string | null): ProjectedMessage => ({
  messageId: sourceMessageId as string,
  body: body as string,
  role: 'user',
  source: 'user-input',
  attachmentRefs: [],
  createdAt: 1,
  runId,
})

// Each row gives the answer to submit, the run of the stored message, and the problem to show. An
// undefined run means that nothing was stored, and null means stored without a task.
it.each([
  ['refused', 'invalid', undefined, /内容已留在输入框/],
  ['lost on the way', 'lost', undefined, /内容已留在输入框/],
  ['taken although its answer was lost', 'lost', 'r1', /^$/],
  ['stored although no task could start', 'unavailable', null, /^助手暂时无法处理/],
] as const)('a message that is %s is never lost and never doubled', async (_case, failure, runId, problem) => {
  const { draft, runtime, sending, sent, state } = showCanvas({ threads: { t1: openThread('t1') }, runs: {} })
  await settled(() => state().phase, 'ready')
  runtime.on('submit', (command) => {
    // Typed while the message is on its way, so it must survive beside whatever comes back.
    sending.type('还有')
    if (runId !== undefined) runtime.changeThread('t1', { messages: [messageOf(command, runId)] })
    return failure
  })
  sending.attach(['a'])
  // What a text copied from a document may hold.
  sending.type('  画一\0片海\n')
  await sending.send()
  const referenceAssets = [{ id: 'a', path: '/a', type: 'image', sourceNodeId: 'a' }]
  // One submit in all rows: a lost answer must not lead to a second one. The body has lost its
  // outer spaces, the line break and the null character.
  expect(sent('submit').map((each) => [each.body, each.referenceAssets])).toEqual([['画一片海', referenceAssets]])
  const isStored = runId !== undefined
  // A message that was not stored returns above the newer text with a blank line between them; a
  // stored one leaves just the newer text.
  expect(draft().text).toBe(isStored ? '还有' : '画一片海\n\n还有')
  expect(draft().attachments).toHaveLength(isStored ? 0 : 1)
  expect(state().outbox).toBeNull()
  expect(state().problem).toMatch(problem)
})

it('a message that is sent while another is on its way follows it, unless that one comes back', async () => {
  const { conversation, draft, runtime, sending, sent, state } = showCanvas({ threads: {}, runs: {} })
  await settled(() => state().phase, 'ready')
  // A new thread has another draft once it is stored.
  conversation.newThread()
  const bodies = () => sent('submit').map(({ body }) => body)
  runtime.on('submit', (command) => {
    if (command.body === '画一座山') return 'invalid'
    if (command.body === '画一片海') sending.type('画一座山')
    // Not awaited, because this send has to wait for the very submit that is being answered here.
    void sending.send()
    runtime.changeThread(state().threadId, { messages: [messageOf(command, 'r1')] })
    return undefined
  })
  sending.type('画一片海')
  await sending.send()
  // The second message goes out after the first is taken; it is refused in turn and returns to the
  // field.
  await settled(bodies, ['画一片海', '画一座山'])
  await settled(() => draft().text, '画一座山')

  runtime.on('submit', () => {
    sending.type('再画一只猫')
    void sending.send()
    return 'invalid'
  })
  await sending.send()
  // The third submit is refused, so the message sent behind it is held back. Both texts end up in
  // the field in their order, and no thread id stays reserved.
  expect([bodies().length, draft().text, sending.nextThreadId.getSnapshot()]).toEqual([3, '画一座山\n\n再画一只猫', ''])
})

it('a task spends no more than the limits that hold when it is sent', async () => {
  const offerOf = (image: string) =>
    createOffer(
      { accountDigest: 'a'.repeat(64), maxGenerationRequests: 8, materialLimits: { ...DEFAULT_LIMITS, image } },
      digest,
    )
  const { runtime, sending, sent } = showCanvas({ threads: { t1: openThread('t1') }, runs: {}, offer: offerOf('0') })
  await settled(() => sending.modes.getSnapshot().offer, offerOf('0'))
  // Nothing waits for the new offer to arrive, yet the submit must carry the limit of 5 and not
  // the 0 seen before.
  runtime.change((current) => ({ ...current, offer: offerOf('5') }), 't1')
  sending.type('画一片海')
  await sending.send()
  expect(sent('submit')).toMatchObject([{ executionMode: { materialLimits: { image: '5' } } }])
})

it('a refused message that is sent again unchanged stays the same message', async () => {
  const { runtime, sending, sent, state } = showCanvas({ threads: { t1: openThread('t1') }, runs: {} })
  await settled(() => state().phase, 'ready')
  runtime.on('submit', () => 'invalid')
  sending.attach(['a'])
  sending.type('画一片海')
  await sending.send()
  await sending.send()
  sending.type('画一座山')
  await sending.send()
  const ids = sent('submit').map(({ sourceMessageId }) => sourceMessageId)
  // The unchanged message keeps its id, so a repeat can be recognized as the same one; the changed
  // text gets a new id.
  expect([ids.length, ids[1] === ids[0], ids[2] === ids[0]]).toEqual([3, true, false])
})

it.each([
  ['another thread', false],
  ['another thread', true],
  ['no canvas', false],
  ['no canvas', true],
] as const)('a message whose answer is lost while %s is shown is kept once (taken: %s)', async (shown, isTaken) => {
  const { conversation, drafts, runtime, sending, state } = showCanvas({
    threads: { t1: openThread('t1', { updatedAt: 2 }), t2: openThread('t2') },
    runs: {},
  })
  await settled(() => state().thread?.scope.threadId, 't1')
  // Kept before sending, because draftKey follows the shown thread, which changes during the
  // submit.
  const key = sending.draftKey()
  runtime.on('submit', (command) => {
    if (isTaken) runtime.changeThread('t1', { messages: [messageOf(command, 'r1')] })
    if (shown === 'no canvas') conversation.show(null)
    else conversation.openThread('t2')
    return 'lost'
  })
  sending.type('画一片海')
  await sending.send()
  expect(drafts.get(key).text).toBe(isTaken ? '' : '画一片海')
  // The problem belongs to the thread that was left, so it must not appear beside what is shown
  // now.
  expect([state().outbox, state().problem]).toEqual([null, ''])
})

it('what is typed while the canvas opens or a new thread begins stays in the field', async () => {
  const { conversation, draft, runtime, sending, state } = showCanvas({ threads: { t1: openThread('t1') }, runs: {} })
  sending.type('第一句')
  await settled(() => state().thread?.scope.threadId, 't1')
  // The text was typed before any thread was known and has to move into the draft of the thread
  // that opens.
  expect(draft().text).toBe('第一句')

  conversation.newThread()
  expect(draft().text).toBe('')
  runtime.on('submit', (command) => {
    sending.type('还有')
    runtime.changeThread(state().threadId, { messages: [messageOf(command, 'r1')] })
  })
  sending.type('画一片海')
  await sending.send()
  await settled(() => state().thread?.messages.length, 1)
  expect(draft().text).toBe('还有')
  conversation.openThread('t1')
  expect(draft().text).toBe('第一句')
})

it('a message that meets the last words of the task before it is sent again by itself', async () => {
  const { draft, runtime, sending, sent, state } = showCanvas({ threads: { t1: openThread('t1') }, runs: {} })
  await settled(() => state().phase, 'ready')
  // Only the first submit meets a conflict; the single send below covers both attempts.
  runtime.on('submit', () => (sent('submit').length === 1 ? 'conflict' : undefined))
  sending.type('接着写')
  await sending.send()
  expect([sent('submit').length, draft().text, state().problem]).toEqual([2, '', ''])
})

it('one message at a time waits for a choice; the next one stays in the field', async () => {
  const { draft, runtime, sending, sent, state } = showCanvas(working())
  await settled(() => state().thread?.activeRunId, 'r1')
  const first = { submissionId: 's1', body: '再亮一点', classification: 'pending', state: 'waiting-choice' } as const
  runtime.changeThread('t1', { submissions: [{ ...first, targetRunId: 'r1', createdAt: 1 }] })
  await settled(() => state().thread?.submissions.length, 1)
  sending.type('也暖一点')
  await sending.send()
  // Refused before anything reaches the runtime, so the text stays where it was.
  expect([sent('submit'), draft().text]).toEqual([[], '也暖一点'])
  expect(state().problem).toMatch(/^请先选择上一条消息/)
})

it.each([
  [
    'to a finished answer',
    { mainPublicReply: { id: '', noteId: '', text: '好了。', current: false, truncated: false } },
  ],
  ['after a stop', { stopRequested: true }],
])('what is said %s becomes the next task', async (_case, closing) => {
  const { runtime, sending, sent, state } = showCanvas({
    ...working(),
    runs: { r1: runProjection('r1', closing) },
  })
  await settled(() => state().thread?.activeRunId, 'r1')
  sending.type('再来一版')
  // Not awaited yet: the send stays pending until the thread has no active run, which the test
  // brings about below.
  const sends = sending.send()
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(sent('submit')).toEqual([])
  runtime.changeThread('t1', { activeRunId: null })
  await sends
  expect(sent('submit')).toHaveLength(1)
})

it('attaches only what the assistant can read, within its limits, and sends nothing that is gone', async () => {
  const { draft, nodes, sending, sent, state } = showCanvas({ threads: {}, runs: {} })
  await settled(() => state().phase, 'ready')
  expect(sending.attach(['table'])).toMatch(/读不了/)
  expect(sending.attach(['gone'])).toMatch(/不在画布上/)
  // The repeated 'a' is passed over without a refusal, and 'e' would be the fifth image. 'text' is
  // no medium and still goes in, yet the refusal of 'e' is the answer.
  expect(sending.attach(['a', 'a', 'b', 'c', 'd', 'e', 'text'])).toMatch(/最多添加 4 个/)
  expect(draft().attachments.map(({ targetId }) => targetId)).toEqual(['a', 'b', 'c', 'd', 'text'])
  nodes.delete('b')
  sending.type('看看')
  await sending.send()
  expect(state().problem).toBe('「b」已经不在画布上，请移除后再发送。')
  // One character over the limit. 'b' is still attached and gone, so the problem expected here
  // also shows that the length is checked first.
  sending.type('字'.repeat(100_001))
  await sending.send()
  expect(state().problem).toMatch(/100,000/)
  expect([draft().text.length, sent('submit')]).toEqual([100_001, []])
})

it('a message is sent again with all that it pointed at, or comes back into the field', async () => {
  const { draft, nodes, runtime, sending, sent, state } = showCanvas({ threads: { t1: openThread('t1') }, runs: {} })
  await settled(() => state().thread?.scope.threadId, 't1')
  runtime.on('submit', (command) => runtime.changeThread('t1', { messages: [messageOf(command, 'r1')] }))
  sending.attach(['a', 'b'])
  const message = { body: '照着画', attachmentRefs: draft().attachments.map(({ id }) => id) }
  // Empties the field, so the assets that are sent can come only from the references in the
  // message.
  for (const { id } of draft().attachments) sending.detach(id)
  await sending.sendAgain(message)
  expect(sent('submit')).toMatchObject([{ body: '照着画', referenceAssets: [{}, {}] }])
  await settled(() => state().outbox, null)
  nodes.delete('b')
  await sending.sendAgain(message)
  // With 'b' gone nothing more is submitted; the text returns with the one attachment that can
  // still be found, 'a'.
  expect([sent('submit').length, draft().text, draft().attachments.length]).toEqual([1, '照着画', 1])
  expect(state().problem).toMatch(/^「b」已经不在画布上/)
})

it('a node that is added beside an archived thread begins a new one', async () => {
  const { conversation, draft, sending, state } = showCanvas({
    threads: { t1: openThread('t1', { state: 'archived' }) },
    runs: {},
  })
  await settled(() => state().phase, 'ready')
  conversation.openThread('t1')
  await settled(() => state().thread?.state, 'archived')
  sending.attach(['a'])
  // Attaching leaves the archived thread, and the node lands in the draft of the new one.
  expect([state().thread, draft().attachments.length]).toEqual([null, 1])
})

it('keeps what is typed for each thread, and earlier pages when a new one is read', async () => {
  const messages = Array.from({ length: 120 }, (_, index) => ({
    messageId: `m${index}`,
    role: 'user' as const,
    source: 'user-input' as const,
    body: `${index}`,
    attachmentRefs: [],
    createdAt: index,
    runId: null,
  }))
  const { conversation, draft, runtime, sending, state } = showCanvas({
    threads: { t1: openThread('t1', { messages, updatedAt: 2 }), t2: openThread('t2') },
    runs: {},
  })
  await settled(() => state().thread?.messages.length, 50)
  await conversation.loadEarlier()
  const [first] = state().thread!.messages
  sending.type('没有发出的话')
  runtime.changeThread('t1', { messages: [...messages, { ...messages[0]!, messageId: 'm120' }] })
  // The first page holds 50 messages, the earlier page adds 50, and the new message makes 101. If
  // a fresh read replaced the list, the earlier page would be lost.
  await settled(() => state().thread?.messages.length, 101)
  // toBe compares identity: the earlier message must be the same object, not an equal copy.
  expect(state().thread!.messages[0]).toBe(first)

  conversation.openThread('t2')
  await settled(() => state().thread?.scope.threadId, 't2')
  expect(draft().text).toBe('')
  conversation.openThread('t1')
  await settled(() => state().thread?.scope.threadId, 't1')
  expect(draft().text).toBe('没有发出的话')
})

it('is absent where nobody answers for the assistant', async () => {
  const { runtime, sent, state } = showCanvas({ threads: {}, runs: {} })
  runtime.on('open-canvas', () => 'lost')
  await settled(() => sent('open-canvas').length, 1)
  // Leaves time for a second attempt, which must not come.
  await new Promise((resolve) => setTimeout(resolve, 400))
  expect([state().phase, sent('open-canvas').length]).toEqual(['absent', 1])
})
