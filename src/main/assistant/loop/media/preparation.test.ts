/*
 * Exercises the proof of message media and the preparation that gates a run's first turn. The
 * proof tests run against a small in-memory thread state, built so that a message's stored digest
 * can be made to disagree with its content. The preparation tests take a port run with an offered
 * budget and use such a thread as its thread store. They then follow the run state from begin
 * through finish to the two assertions that decide whether a turn may start and how a failed run
 * may settle.
 */
import { expect, it, test } from 'vitest'
import { encodeAssistantAttachmentRef } from '#shared/assistant/formats/attachment-ref.ts'
import { MEDIA_INPUT } from '#shared/assistant/model/testing.ts'
import type { ProcessMediaCapability } from '#shared/assistant/model/wire-records.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { assertFailureSettlement, assertReady } from '../../records/media/message-preparation.ts'
import type { RunTerminal } from '../../records/runs/types.ts'
import type { DerivedThreadState, ThreadMessage } from '../../records/threads/types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import { createPortRun } from '../model/testing.ts'
import { createMessageMediaPreparationMethods } from '../run-methods/preparation-methods.ts'
import { SCOPE } from '../run-methods/testing.ts'
import { attachmentRefDigestOf, createHarnessMessageMediaProof } from './message-proof.ts'

const reference = (kind: 'image' | 'text', nodeId = 'n1') =>
  encodeAssistantAttachmentRef({ kind, nodeId, label: 'A', nodeTitle: 'Sea', createdAt: 1 })!

const scope = threadScopeOf(SCOPE)
const message = (messageId: string, changes: Partial<ThreadMessage> = {}) =>
  ({
    messageId,
    role: 'user',
    source: 'user-input',
    body: 'Hello',
    attachmentRefs: [],
    createdAt: 5,
    ...changes,
  }) as ThreadMessage

/** A thread that holds these messages as they were written, but for the named one. */
function aThread(messages: readonly ThreadMessage[], bindings: readonly [string, number][] = [], changedId?: string) {
  // The named message gets a digest that is not computed from its content, which is how a message
  // altered after writing looks to the proof.
  const stored = messages.map((each) => ({
    message: each,
    messageDigest: each.messageId === changedId ? '0'.repeat(64) : digest('assistant-thread-message-v1', each),
  }))
  const state = {
    messages: {
      length: stored.length,
      get: (id: string) => stored.find((each) => each.message.messageId === id),
      // Ignores its arguments and returns the whole list, so a thread built here must stay short
      // enough for that to be harmless to the code under test.
      slice: () => stored,
    },
    bindings: new Map(bindings.map(([runId, now]) => [runId, { runId, runDigest: 'r', now }])),
    submissionMedia: new Map(),
  }
  return createHarnessMessageMediaProof({ load: async () => state as unknown as DerivedThreadState })
}

const image = reference('image')
const attachment = { scope, messageId: 'm1', attachmentRefDigest: attachmentRefDigestOf(image) }

test('an attachment is proven by the message that carries it, as long as that stands as it was', async () => {
  const messages = [message('m1', { attachmentRefs: [image] })]
  expect(await aThread(messages).readHarnessMessageMediaLabel(attachment)).toMatchObject({ label: 'Sea', nodeId: 'n1' })
  const changed = aThread(messages, [], 'm1')
  await expect(changed.readHarnessMessageMediaProof(attachment)).rejects.toThrow('SOURCE_UNCONFIRMED')
  // This digest belongs to no attachment of the message, so the message itself is confirmed and
  // the lookup fails one step later, with a different code than for the changed message.
  const missing = { ...attachment, attachmentRefDigest: 'a'.repeat(64) }
  await expect(aThread(messages).readHarnessMessageMediaProof(missing)).rejects.toThrow('SOURCE_MISSING')
})

it.each<[string, readonly [string, number][], Partial<ThreadMessage>, readonly string[]]>([
  [
    'the run bound with it',
    [
      ['a', 5],
      ['b', 6],
    ],
    {},
    ['a'],
  ],
  ['the run that answered it', [['a', 9]], { sourceRunId: 'a' }, ['a']],
  [
    'the runs up to the next message',
    [
      ['a', 6],
      ['b', 7],
      ['c', 9],
    ],
    {},
    ['a', 'b'],
  ],
  ['none, when there are too many', [1, 2, 3, 4, 5].map((index) => [`r${index}`, 6]), {}, []],
])('finds the original in %s', async (_, bindings, answered, runIds) => {
  // The table's changes are spread last, so a row can name the answering run. The question is
  // written at 5, this answer at 7 and the next user message at 8, and the rows' binding times are
  // read against those.
  const answer = message('a1', { role: 'assistant', source: 'run-final-answer', createdAt: 7, ...answered })
  const messages = [message('m1', { attachmentRefs: [image] }), answer, message('m2', { createdAt: 8 })]
  const question = { ...attachment, currentMessageId: 'm2' }
  const { candidates } = await aThread(messages, bindings).readHarnessHistoricalMediaCandidates(question)
  // With bindings at 5 and 6, the exact match at 5 wins alone. Without one, 6 and 7 fall before
  // the next message at 8 and 9 does not. A binding at 9 still counts when the answer names its
  // run, and five runs in the window give no candidates.
  expect(candidates.map(({ runId }) => runId)).toEqual(runIds)
})

/** A run with an approved budget, before its first turn. */
async function aTask(attachmentRefs: readonly string[], processInput?: ProcessMediaCapability) {
  const port = createPortRun()
  // Without the second argument the selection stays as the port run made it, which the refusal
  // test relies on.
  const selection = { ...port.selection, ...(processInput && { processInput }) }
  await port.budgetOwner({ selection }).offer()
  const proof = aThread([message('message-1', { attachmentRefs })])
  const methods = createMessageMediaPreparationMethods({ ...port.run.ports, threadStore: proof as never })
  const begin = (remote: readonly string[] = []) =>
    methods.beginHarnessMessageMediaPreparation({ scope: SCOPE, remoteAttachmentRefDigests: remote, now: 1 })
  return { ...port, methods, begin }
}

test('a message without media is ready as soon as that is written', async () => {
  const { run, begin } = await aTask([reference('text')])
  expect(() => assertReady(run.state)).toThrow('HARNESS_MESSAGE_MEDIA_PREPARATION_NOT_READY')
  expect((await begin()).state).toMatchObject({ version: 1, phase: 'ready', intent: { sources: [] } })
  expect(() => assertReady(run.state)).not.toThrow()
  // Beginning again must leave the record as it is: the version stays 1 instead of rising to 2.
  await begin()
  expect(run.state.mainMessageMediaPreparation!.version).toBe(1)
})

test('media that the model does not take are refused before anything is written', async () => {
  const { run, begin } = await aTask([image])
  await expect(begin()).rejects.toThrow('HARNESS_MESSAGE_MEDIA_NOT_QUALIFIED')
  expect(run.state.mainMessageMediaPreparation).toBeUndefined()
})

test('media that are not there hold the first turn back, and end the task while nothing was sent', async () => {
  const { run, begin, methods } = await aTask([image], MEDIA_INPUT)
  // A remote digest that matches no attachment of the message is refused, and the correct call
  // after it still succeeds, so the refusal leaves nothing behind that blocks a begin.
  await expect(begin(['a'.repeat(64)])).rejects.toThrow('PREPARATION_INTENT')
  expect((await begin([attachmentRefDigestOf(image)])).state).toMatchObject({
    phase: 'preparing',
    intent: { sources: [{ type: 'image', remote: true }] },
  })
  const finish = (status: 'ready' | 'failed', reason: 'source-timeout' | null) =>
    methods.finishHarnessMessageMediaPreparation({ scope: SCOPE, status, reason, now: 2 })
  // Nothing has been captured for the one image, so ready is refused, and the phase can still move
  // from preparing to failed.
  await expect(finish('ready', null)).rejects.toThrow('PREPARATION_INCOMPLETE')
  expect((await finish('failed', 'source-timeout')).state).toMatchObject({ phase: 'failed', failure: 'source-timeout' })
  expect(() => assertReady(run.state)).toThrow('NOT_READY')

  const terminal = { status: 'failed', reasonCode: 'main-task-preparation-failed' } as RunTerminal
  expect(() => assertFailureSettlement(run.state, terminal)).not.toThrow()
  // A changed copy, so that the one difference from the accepted case is the dispatched flag. Once
  // a request may have gone out, a preparation failure no longer suffices to settle the run.
  const sent = { ...run.state, modelSession: { ...run.state.modelSession!, dispatched: true } }
  expect(() => assertFailureSettlement(sent, terminal)).toThrow('DISPATCH_UNCONFIRMED')
})
