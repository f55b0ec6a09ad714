/*
 * Checks the record methods against a run held in memory, where real reducers fold each appended
 * record. The first test calls the model turn methods directly; the other two go through the
 * journal port, which adds its own handling of versions, retries and closing. Between them they
 * pin down that repeated input is answered as a duplicate, that a run without its protocol is
 * refused, and that large drafts stay out of the records.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { HarnessJournalEvent } from '../../records/journal/types.ts'
import { createWire } from '../../records/model/testing.ts'
import { readOriginalDrafts } from '../../store/original-drafts.ts'
import { createOwnedHarnessJournalPort } from '../kernel/journal-port.ts'
import { createJournalMethods } from './journal-methods.ts'
import { createModelTurnRecordMethods } from './turn-record-methods.ts'
import { createMemoryRun, SCOPE } from './testing.ts'

test('the same turn record is written once, and another run keeps none', async () => {
  const run = createMemoryRun()
  const methods = createModelTurnRecordMethods(run.ports)
  const input = { scope: SCOPE, dataJson: canonicalJson(createWire().request()), now: 1 }
  expect(await methods.prepareHarnessModelTurn(input)).toMatchObject({ duplicate: false, state: { version: 1 } })
  expect(await methods.prepareHarnessModelTurn({ ...input, now: 2 })).toMatchObject({ duplicate: true })
  // The second call differed in its time alone, so a later clock does not make a new record.
  expect(run.records).toHaveLength(1)
  const read = await methods.readHarnessModelTurns({ scope: SCOPE })
  expect(JSON.parse(read.snapshotJson)).toEqual(read.state)

  // The run is still found, but its record no longer names the harness protocol, so the ownership
  // check refuses it.
  run.change({ runtimeProtocol: undefined })
  await expect(methods.readHarnessModelTurns({ scope: SCOPE })).rejects.toThrow('HARNESS_MODEL_RECORD_OWNER')
})

const aJournal = (run = createMemoryRun()) => {
  // An owner that runs operations at once and answers retain with itself, so the port meets no
  // limits from it.
  const owned = { run: <Result>(operation: () => Promise<Result>) => operation(), retain: () => owned, release() {} }
  const store = { captureRunStorageOwner: () => owned, runStore: createJournalMethods(run.ports) }
  return { run, port: createOwnedHarnessJournalPort(store as never, SCOPE, () => 1) }
}
const event = (type: string, payload: object) => ({ taskId: SCOPE.runId, type, payload }) as HarnessJournalEvent
const started = event('task-started', { messages: ['hello'] })

test('a journal takes an event once, and repeats it when another record of the run came in between', async () => {
  const { run, port } = aJournal()
  // Three attempts lose the race and the fourth writes, all inside one append call.
  run.conflicts = 3
  expect(await port.append(SCOPE.runId, 0, started)).toMatchObject({ version: 1, duplicate: false })
  expect(await port.append(SCOPE.runId, 0, started)).toMatchObject({ version: 1, duplicate: true })
  // Version 0 already holds another payload, so this is a conflict and no repeat.
  await expect(port.append(SCOPE.runId, 0, event('task-started', { messages: [] }))).rejects.toThrow('VERSION_CONFLICT')
  // One conflict more uses up the fourth and last attempt, and the cursor error reaches the
  // caller.
  run.conflicts = 4
  const ended = event('task-ended', { status: 'failed', reason: 'no-progress' })
  await expect(port.append(SCOPE.runId, 1, ended)).rejects.toThrow('RUN_STORE_CURSOR_CONFLICT')
  port.close()
  await expect(port.load(SCOPE.runId)).rejects.toThrow('HARNESS_STORE_SCOPE_INVALID')
})

test('the canvas of a generation plan is kept once, beside the journal', async () => {
  const root = temporaryFolder()
  const run = createMemoryRun()
  // The root is set before aJournal builds its methods, because they receive these ports when they
  // are created.
  run.ports.ownedRoot = root
  const { port } = aJournal(run)
  const originalDraft = { nodes: [{ id: 'n1' }], connections: [] }
  const plan = { schema: 'assistant-main-generation-plan-v1', originalDraft }
  // The same plan stands once at the top and once nested, yet one draft file is expected below.
  const withPlans = event('task-started', { messages: [plan, { again: plan }] })

  const stored = await port.append(SCOPE.runId, 0, withPlans)
  // The answer carries the full plans again, although the records checked next lack the nodes.
  expect(stored.events).toEqual([withPlans])
  expect(canonicalJson(run.records)).not.toContain('n1')
  expect(readdirSync(join(root, 'runs', scopeDigest(SCOPE), 'original-drafts'))).toHaveLength(1)
  expect([...readOriginalDrafts(root, SCOPE).values()]).toEqual([originalDraft])
})
