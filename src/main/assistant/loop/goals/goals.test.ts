/*
 * Follows user messages from their acceptance by a working task, through their application to its
 * goal, into the body of the next model turn. The fixture brings a run to the point where the
 * model has asked for one tool and no result exists yet, and each test decides when that tool
 * settles. The goal methods, the continuation owner and the continuation builder all work on the
 * same run state, so what one writes the next one reads.
 */
import { expect, it, test } from 'vitest'
import { TOOL } from '#shared/assistant/model/testing.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import type { GoalMethods } from '../../records/harness/run-methods.ts'
import { harnessModelCallId, projectHarnessModelCalls } from '../../records/model/call-identity.ts'
import { createPortRun } from '../model/testing.ts'
import { buildHarnessContinuation } from '../model/continuation.ts'
import { createGoalMethods } from '../run-methods/goal-methods.ts'
import { SCOPE } from '../run-methods/testing.ts'
import { createGoalContinuationOwner } from './continuation-owner.ts'

const TURN = 'turn-1'
/**
 * The journal knows a tool call by an id made from the turn and the model's own call id, so
 * results must be filed under this one and not under "c1".
 */
const CALL = harnessModelCallId(TURN, 'c1')
const ready = { status: 'ready', executionRef: 'plan' }
const done = { status: 'completed', effects: 'none', content: 'Seen.', receiptRef: 'r' }

/** A working task whose model has asked for one tool. */
async function aTask() {
  const port = createPortRun()
  const { run, wire, state, runtimeStore } = port
  await port.createTask()
  const { confirmationId } = run.state.modelSession!.budgetOffer!
  const intent = { budgetOfferId: confirmationId, runDigest: run.state.record.runDigest, sources: [] }
  run.state = { ...run.state, mainMessageMediaPreparation: { phase: 'ready', intent } as never }

  // Stands for the messages that the thread has committed; the proof below is read from here.
  const committed = new Map<string, { body: string; attachmentRefs: readonly string[]; sourceRunId?: string }>()
  const threadStore = {
    readHarnessGoalMessageProof: async ({ messageId }: { messageId: string }) => ({
      message: committed.get(messageId)!,
      messageDigest: 'd'.repeat(64),
    }),
  }
  const methods: GoalMethods = createGoalMethods({ ...run.ports, threadStore: threadStore as never })
  async function add(type: string, payload: object): Promise<void> {
    const eventJson = canonicalJson({ taskId: SCOPE.runId, type, payload })
    // The version is read again for each event, because every append must name the version it
    // builds on; before the first event there is no journal and it is 0.
    const expectedVersion = run.state.harness?.version ?? 0
    await runtimeStore.runStore.appendHarnessEvent({ scope: SCOPE, expectedVersion, eventJson, now: 1 })
  }
  await add('task-started', { messages: [] })
  await add('turn-started', { id: TURN, index: 1 })
  const request = port.turnRequest(TURN)
  await state.saveRequest(request)
  const toolCalls = [{ id: 'c1', name: TOOL.name, argumentsText: '{}' }]
  const { status, result } = wire.completed(request, { toolCalls })
  await state.saveResult(TURN, status, result)
  // The journal gets the projected calls, while the saved model result keeps the raw ones with the
  // id "c1".
  const calls = projectHarnessModelCalls(TURN, [{ id: 'c1', name: TOOL.name, args: {} }])
  await add('turn-result', { id: TURN, message: { text: 'Done', toolCalls: calls } })

  // Takes the call through its three journal steps in order. It is left to each test, since an
  // open tool is itself a case under test.
  const settle = async () => {
    await add('tool-prepared', { callId: CALL, prepared: ready })
    await add('tool-started', { callId: CALL, prepared: ready })
    await add('tool-result', { callId: CALL, result: done })
  }
  // The changes reach only the thread's copy, not the message handed to the run, so a test can
  // make the two disagree.
  const say = (sourceMessageId: string, body: string, changes: object = {}) => {
    committed.set(sourceMessageId, { body, attachmentRefs: [], ...changes })
    return methods.acceptHarnessGoalInput({
      scope: SCOPE,
      now: 5,
      message: { sourceMessageId, body, attachmentRefs: [] },
    })
  }
  const owner = createGoalContinuationOwner({ runStore: { ...runtimeStore.runStore, ...methods } }, SCOPE, () => 6)
  // The version is taken at the moment of the call, because each application adds an event to the
  // journal.
  const applyNext = () => owner.applyNext({ version: run.state.harness!.version } as never)
  const continuation = (changes: object = {}) =>
    buildHarnessContinuation({
      scope: SCOPE,
      run: run.state.record,
      previous: run.state.modelTurns!.turns[0]!,
      journal: run.state.harness!,
      nextLocalTurnId: 'turn-2',
      // Tool outcomes count as confirmed unless a test overrides this; the changes are spread last
      // so that they win.
      verifyToolOutcome: async () => true,
      modelSession: run.state.modelSession!,
      goalInputs: run.state.mainGoalInputs,
      ...changes,
    })
  return { run, methods, committed, settle, say, owner, applyNext, continuation, request, result }
}

test('messages to a working task become its goal one by one, and its next turn tells them', async () => {
  const { run, settle, say, owner, applyNext, continuation, request, result, methods } = await aTask()
  await settle()
  expect(await say('m2', 'Make it blue')).toMatchObject({ duplicate: false })
  // The same id with the same body is recognized as a repeat and leaves the state at version 1, so
  // sending again is harmless.
  expect(await say('m2', 'Make it blue')).toMatchObject({ duplicate: true, state: { version: 1 } })
  await say('m3', 'And larger')
  // Sets up conflicts for the writes that follow; both messages must still be applied once each.
  run.conflicts = 3
  // Two messages wait, so the third call finds nothing and answers false.
  expect([await applyNext(), await applyNext(), await applyNext()]).toEqual([true, true, false])
  expect(await owner.pending()).toBeNull()
  // Each application raises the revision by one: from 1, "m2" makes it 2 and "m3" makes it 3, and
  // the last message is the goal.
  expect(run.state.record.goal).toEqual({ revision: 3, summary: 'And larger', sourceMessageId: 'm3' })
  expect(run.state.harness!.events.slice(-2).map(({ type }) => type)).toEqual(Array(2).fill('goal-input-applied'))

  const { body } = await continuation()
  expect(body).toMatchObject({ turnIndex: 2, previousTurnId: 'service-1' })
  // The order matters: the earlier messages, the model's answer, the tool result for that answer,
  // and only then what the user added, oldest first.
  expect(body.input.messages).toEqual([
    ...request.input.input.messages,
    result.completion.message,
    expect.objectContaining({ role: 'tool', toolCallId: 'c1', outcome: 'succeeded', resultText: 'Seen.' }),
    { role: 'user', content: [{ type: 'text', text: 'Make it blue' }] },
    { role: 'user', content: [{ type: 'text', text: 'And larger' }] },
  ])
  // The receipt keeps the revision at which the message was accepted, 1, although it later became
  // revision 3.
  const receipt = await methods.readHarnessGoalInputReceipt({ scope: SCOPE, sourceMessageId: 'm3' })
  expect(receipt).toMatchObject({ acceptedGoalRevision: 1 })
})

// The rows are a blank body, one of 2,001 characters, an id that cannot be used for a new message,
// and two where the thread's copy has another body or comes from another run.
it.each<[string, string, string, object?]>([
  ['MESSAGE', 'm2', ' \n'],
  ['MESSAGE', 'm2', 'a'.repeat(2_001)],
  ['IDENTITY', 'message-1', 'Hello again'],
  ['MESSAGE_PROOF', 'm2', 'More', { body: 'Less' }],
  ['MESSAGE_PROOF', 'm2', 'More', { sourceRunId: 'run-2' }],
])('refuses with %s the message "%s"', async (reason, id, body, changes) => {
  const { say } = await aTask()
  await expect(say(id, body, changes)).rejects.toThrow(`HARNESS_GOAL_INPUT_${reason}`)
})

test('a message waits until every tool of the turn is settled', async () => {
  const { say, applyNext } = await aTask()
  // Accepting works while the tool is open; only applying has to wait, as the next line shows.
  await say('m2', 'Make it blue')
  await expect(applyNext()).rejects.toThrow('HARNESS_GOAL_INPUT_APPLICATION_NOT_READY')
})

test('eight messages may wait, and none after a stop', async () => {
  const { say, run, methods } = await aTask()
  // Each body has exactly 2,000 characters, the longest length that is accepted, so this also
  // covers the upper edge.
  for (let index = 0; index < 8; index += 1) await say(`m-${index}`, 'a'.repeat(2_000))
  await expect(say('m-8', 'More')).rejects.toThrow('HARNESS_GOAL_INPUT_LIMIT')
  // With the queue full, a known id with another body is still reported as an identity conflict
  // and not as the limit.
  await expect(say('m-0', 'Other')).rejects.toThrow('HARNESS_GOAL_INPUT_IDENTITY')
  expect(await methods.readHarnessGoalContinuationSupport({ scope: SCOPE })).toEqual({
    canSupplement: true,
    canRefreshGenerationQuote: true,
  })
  run.change({ stopIntent: {} as never })
  // An exact repeat of "m-0", which counts as a duplicate on a working task, is refused once a
  // stop is intended.
  await expect(say('m-0', 'a')).rejects.toThrow('HARNESS_GOAL_INPUT_INACTIVE')
  expect(await methods.readHarnessGoalContinuationSupport({ scope: SCOPE })).toEqual({ canSupplement: false })
})

test('a turn only continues on results that their tools confirm', async () => {
  const { continuation, settle } = await aTask()
  // The tool has been asked for but not settled, so there is no result to continue on.
  await expect(continuation()).rejects.toThrow('HARNESS_CONTINUATION_RESULT_MISSING')
  await settle()
  // The check must answer exactly true; a truthy 1 is not enough.
  await expect(continuation({ verifyToolOutcome: async () => 1 })).rejects.toThrow('RESULT_UNVERIFIED')
  // The next turn needs an id of its own, so the id of the previous turn is refused.
  await expect(continuation({ nextLocalTurnId: TURN })).rejects.toThrow('HARNESS_CONTINUATION_NOT_READY')
  await expect(continuation({ scope: { ...SCOPE, runId: 'run-2' } })).rejects.toThrow('INACTIVE')
  const { requestDigest, sourceVersion } = await continuation()
  // The digest has 64 characters, and the source version is 6: three events from the fixture and
  // three from settling the tool.
  expect([requestDigest.length, sourceVersion]).toEqual([64, 6])
})
