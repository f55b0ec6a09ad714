/*
 * Checks that a tool source is handed out only when the model record, the journal and the registry
 * agree, and only at the matching step of the call. aRun builds a run in memory through the real
 * journal and turn methods, up to a turn whose model asked for one tool. The tests then add tool
 * events, stop the run or swap a part, and look at which read still answers.
 */
import { expect, test } from 'vitest'
import { TOOL } from '#shared/assistant/model/testing.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { harnessModelCallId, projectHarnessModelCalls } from '../../records/model/call-identity.ts'
import { createWire } from '../../records/model/testing.ts'
import { createJournalMethods } from '../run-methods/journal-methods.ts'
import { createMemoryRun, SCOPE } from '../run-methods/testing.ts'
import { createModelTurnRecordMethods } from '../run-methods/turn-record-methods.ts'
import { createHarnessToolSource, type ToolSourceRegistry } from './tool-source.ts'

const TURN = 'turn-1'
/**
 * The journal knows the call by an id derived from the turn and the model's own c1, and the key
 * has to use that derived id.
 */
const CALL = harnessModelCallId(TURN, 'c1')
const key = { scope: SCOPE, localTurnId: TURN, toolCallId: CALL }
const wire = createWire()
const request = wire.request(TURN)
const { status, result } = wire.completed(request, {
  toolCalls: [{ id: 'c1', name: 'look', argumentsText: '{"at":1}' }],
})
const calls = projectHarnessModelCalls(TURN, [{ id: 'c1', name: 'look', args: { at: 1 } }])
const registry: ToolSourceRegistry = {
  revision: request.registryRevision,
  declarations: [TOOL],
  // Accepts the one argument value used in the wire answer, so other arguments fail validation.
  validate: (_, args) => args.at === 1,
}

/** A run whose model asked for one tool. */
async function aRun(heardOf = calls) {
  // heardOf is what the journal records as the model's calls. Passing something else makes the
  // journal differ from the accepted model result.
  const run = createMemoryRun()
  const journal = createJournalMethods(run.ports)
  const turns = createModelTurnRecordMethods(run.ports)
  let version = 0
  // Each append names the version it expects, so the events have to be added one after another,
  // each awaited.
  const add = async (type: string, payload: object) => {
    const eventJson = canonicalJson({ taskId: SCOPE.runId, type, payload })
    await journal.appendHarnessEvent({ scope: SCOPE, expectedVersion: version, eventJson, now: 1 })
    version += 1
  }
  await add('task-started', { messages: [] })
  await add('turn-started', { id: TURN, index: 1 })
  // The model turn is prepared and accepted between turn-started and turn-result, so the model
  // record and the journal both hold the answer.
  await turns.prepareHarnessModelTurn({ scope: SCOPE, dataJson: canonicalJson(request), now: 1 })
  const answer = canonicalJson({ localTurnId: TURN, status, result })
  await turns.acceptHarnessModelTurn({ scope: SCOPE, dataJson: answer, now: 1 })
  await add('turn-result', { id: TURN, message: { text: 'Done', toolCalls: heardOf } })
  const store = { ...journal, getRun: async () => run.state.record }
  return { run, add, sourceFor: (own = registry) => createHarnessToolSource(store, own) }
}

const prepared = { status: 'ready', executionRef: 'plan' }

test('a tool gets exactly the call that the model made, at its own step', async () => {
  const { run, add, sourceFor } = await aRun()
  const source = sourceFor()
  expect(await source.read(key)).toMatchObject({
    toolName: 'look',
    modelToolCallId: 'c1',
    arguments: { at: 1 },
    completionDigest: status.completionDigest,
    resultEventDigest: run.state.modelTurns!.turns[0]!.resultEventDigest,
  })
  // The call has not started yet, so the read meant for execution refuses it.
  await expect(source.readStarted(key)).rejects.toThrow('HARNESS_TOOL_SOURCE_CALL_UNAVAILABLE')
  await add('tool-prepared', { callId: CALL, prepared })
  await add('tool-started', { callId: CALL, prepared })
  // Once started, the call can no longer be read as one to prepare.
  await expect(source.read(key)).rejects.toThrow('CALL_UNAVAILABLE')
  const started = await source.readStarted(key)

  // A stop intent ends the reads that lead to execution, while recovery still gets the same source
  // as before.
  run.change({ stopIntent: {} as never })
  await expect(source.readStarted(key)).rejects.toThrow('HARNESS_TOOL_SOURCE_INACTIVE')
  expect(await source.readForRecovery(key)).toEqual(started)
  // Without a result there is no outcome to read, even though the call has started.
  await expect(source.readOutcome(key)).rejects.toThrow('CALL_UNAVAILABLE')
  await add('tool-result', {
    callId: CALL,
    result: { status: 'completed', effects: 'none', content: '', receiptRef: 'r' },
  })
  // The source holds nothing about the step of the call, so it is equal before the stop, in
  // recovery and after the result.
  expect(await source.readOutcome(key)).toEqual(started)
})

test('nothing runs when the journal, the tools or their rules say otherwise', async () => {
  // The journal says at is 2 while the accepted model result says 1.
  const other = await aRun([{ ...calls[0]!, args: { at: 2 } }])
  await expect(other.sourceFor().read(key)).rejects.toThrow('HARNESS_TOOL_SOURCE_JOURNAL_CONFLICT')
  const { sourceFor } = await aRun()
  // The revision is unchanged here; the differing declarations alone are enough for a refusal.
  await expect(sourceFor({ ...registry, declarations: [] }).read(key)).rejects.toThrow('REGISTRY_CHANGED')
  await expect(sourceFor({ ...registry, validate: () => false }).read(key)).rejects.toThrow()
  // No model record exists for turn-2, so the read fails before the call id is looked at.
  await expect(sourceFor().read({ ...key, localTurnId: 'turn-2' })).rejects.toThrow('UNCONFIRMED')
})
