/*
 * Exercises the run store through its public operations on real folders, from creation to
 * settlement, late evidence, listing and damaged journals. `startRun` gives each test a bound run
 * plus helpers that share one `run` variable, from which `at` takes the cursor for the next write.
 * Tests that need to see what the disk holds open a second store on the same folder. The proof
 * ports agree to everything, so the refusals come from the store's own rules.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { publishJsonAtomic } from '#main/platform/files/atomic-publish.ts'
import { manifestFor } from '#main/platform/files/journal-records.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { CREATION, RUN, THREAD } from '../records/runs/testing.ts'
import type {
  AssistantRun,
  CallerEventKind,
  ExecutionReference,
  RunTerminal,
  RuntimeEvent,
} from '../records/runs/types.ts'
import { createAssistantRunStoreV1 } from './run-store.ts'
import type { ThreadProofPort } from './types.ts'

/**
 * Has the length of a hexadecimal SHA-256 digest and serves wherever a test needs a digest whose
 * content does not matter.
 */
const BINDING = 'b'.repeat(64)
const THREADS = {
  verifyRunBinding: async () => true,
  verifyMessageCommit: async () => true,
} as unknown as ThreadProofPort

/**
 * `verify` echoes the reference, which satisfies the demand that the owner's answer equal the
 * request. The default folder is evaluated on each call, so a test that reopens a store must pass
 * the folder on.
 */
const openStore = (ownedRoot = temporaryFolder()) =>
  createAssistantRunStoreV1({
    ownedRoot,
    threadStore: THREADS,
    executionOwners: { verify: (reference) => reference },
  })

/** A bound run, with its writes at the cursor that the last one left. */
async function startRun(ownedRoot = temporaryFolder()) {
  const store = openStore(ownedRoot)
  let run: AssistantRun = await store.createRun({ run: CREATION })
  // Reassigns the shared `run`. It has to follow writes whose result is not a run, or the next
  // `at()` would send an old cursor.
  const read = async () => (run = (await store.getRun({ scope: RUN }))!)
  // A function rather than a value, so the cursor is read at the moment of each write.
  const at = () => ({ expected: run.cursor, scope: RUN })
  run = await store.bindThread({ ...at(), threadBindingDigest: BINDING, now: 1001 })

  // `kind` comes after `members` and cannot be overridden by them. The id follows from the kind,
  // so appending `route-frozen` twice sends the same event id twice, which the tests of repetition
  // rely on.
  const eventOf = (kind: CallerEventKind, members: Partial<RuntimeEvent> = {}): RuntimeEvent<CallerEventKind> => ({
    eventId: `event-${kind}`,
    scope: RUN,
    goalRevision: run.goal.revision,
    at: 1002,
    ...members,
    kind,
  })
  const append = async (kind: CallerEventKind, members?: Partial<RuntimeEvent>) =>
    (run = await store.appendEvent({ expected: run.cursor, event: eventOf(kind, members) }))

  // Runs an item through start, one piece and completion, with a `read` after each step because
  // each moves the cursor.
  async function writeItem(itemId: string, kind: 'result' | 'final-answer', content: string) {
    const source = kind === 'result' ? 'harness-understanding' : 'provider-answer'
    const start = {
      schema: 'assistant-realtime-item-start-v1',
      scope: RUN,
      itemId,
      kind,
      source,
      startedAt: 1003,
    } as const
    await store.startItem({ expected: run.cursor, goalRevision: 1, item: start })
    await read()
    const delta = { goalRevision: 1, itemId, deltaIndex: 1, delta: content, now: 1004 }
    // The digest the store reports for the text so far becomes `finalDigest`, so completion is
    // tied to the content just written.
    const { contentDigest } = await store.appendItemDelta({ ...at(), ...delta })
    await read()
    const completion = { finishReason: 'stop', usage: { status: 'unknown' }, completedAt: 1005 } as const
    const done = { goalRevision: 1, itemId, finalDigest: contentDigest, completion }
    const item = await store.completeItem({ ...at(), ...done })
    await read()
    return item
  }

  // The defaults are fixed, so two calls with the same argument send equal terminals. That is how
  // a test repeats a settlement.
  const settle = async (terminal: Partial<RunTerminal> & Pick<RunTerminal, 'status'>) =>
    (run = await store.settleTerminal({ ...at(), terminal: { reasonCode: 'test', settledAt: 1009, ...terminal } }))
  const refer = async (reference: ExecutionReference) =>
    (run = await store.addExecutionReference({ ...at(), reference }))
  const stop = async () =>
    (run = await store.requestStop({
      ...at(),
      stop: { stopId: 'stop-1', goalRevision: run.goal.revision, reason: 'user-stop', requestedAt: 1006 },
    }))
  return { ownedRoot, store, at, read, append, writeItem, settle, refer, stop }
}

/**
 * `finalItemId` matches the item that tests write under the id `answer`; without that item the
 * settlement is refused.
 */
const ANSWERED = {
  status: 'succeeded',
  finalItemId: 'answer',
  finalMessageId: 'm2',
  finalMessageDigest: BINDING,
} as const

describe('a run', () => {
  it('goes from its creation to its answer, and reads the same from the journal', async () => {
    const { ownedRoot, store, append, writeItem, settle } = await startRun()
    await append('route-frozen')
    const answer = await writeItem('answer', 'final-answer', '画好了。')
    const settled = await settle(ANSWERED)
    expect(settled).toMatchObject({ status: 'succeeded', activeItemIds: [], terminal: ANSWERED })
    // The second store has none of the first one's memory, so what it answers must come from the
    // folder.
    const reopened = openStore(ownedRoot)
    expect(canonicalJson(await reopened.getRun({ scope: RUN }))).toBe(canonicalJson(settled))
    expect((await reopened.readItems({ scope: RUN, limit: 10 })).items).toEqual([answer])
    const events = await reopened.readEvents({ scope: RUN, limit: 100 })
    expect(events).toEqual(await store.readEvents({ scope: RUN, limit: 100 }))
    expect(await reopened.recover({ scope: RUN })).toMatchObject({ status: 'terminal', terminal: ANSWERED })
  })

  it('is created once', async () => {
    const { store, read } = await startRun()
    // The run has been bound since, yet the same creation input is accepted and answers with the
    // run as it is now.
    expect(await store.createRun({ run: CREATION })).toEqual(await read())
    // One changed word in the goal makes it another creation under the same scope.
    const other = { ...CREATION, goal: { ...CREATION.goal, summary: '画山' } }
    await expect(store.createRun({ run: other })).rejects.toThrow('RUN_STORE_CURSOR_CONFLICT')
  })

  it('takes each event once, for its current goal, at its current cursor', async () => {
    const { store, at, append, read } = await startRun()
    // Kept from before the first append, so that it is stale when it is used at the end.
    const before = at().expected
    const run = await append('route-frozen')
    expect(await append('route-frozen')).toEqual(run)
    // Same id and kind, but the time is 5 instead of 1002, so this is a conflict and not a repeat.
    await expect(append('route-frozen', { at: 5 })).rejects.toThrow('runtime event id conflicts')
    await expect(append('plan-revised', { goalRevision: 2 })).rejects.toThrow('goal revision is stale')
    // The cast gets past the type; the store itself must refuse a kind that settlement writes.
    await expect(append('run-failed' as CallerEventKind)).rejects.toThrow('belongs to a store operation')
    const event = { eventId: 'e', scope: RUN, goalRevision: 1, kind: 'plan-revised', at: 1 } as const
    await expect(store.appendEvent({ expected: before, event })).rejects.toThrow('RUN_STORE_CURSOR_CONFLICT')
    // None of the refused writes left a trace in the run.
    expect(await read()).toEqual(run)
  })

  it('asks one question at a time', async () => {
    const { append, writeItem } = await startRun()
    await expect(append('clarification-required', { itemId: 'prompt' })).rejects.toThrow('one completed prompt item')
    await writeItem('prompt', 'result', '{}')
    expect(await append('clarification-required', { itemId: 'prompt' })).toMatchObject({ clarificationRef: 'prompt' })
    // Needs its own `eventId`. With the helper's default id it would be taken for the event
    // already accepted, and the rule of one pending question would not be reached.
    const again = { itemId: 'prompt', eventId: 'again' }
    await expect(append('clarification-required', again)).rejects.toThrow('already has one pending clarification')
    const answer = { itemId: 'prompt', sourceMessageId: 'm2' }
    expect(await append('clarification-answered', answer)).not.toHaveProperty('clarificationRef')
  })

  it('grows its texts piece by piece, without a gap', async () => {
    const { store, at, writeItem, read } = await startRun()
    const item = await writeItem('answer', 'final-answer', '画')
    // Index 3 serves two refusals: on the completed `answer` the item is not active, and on the
    // fresh `plan` it is not contiguous, since the first piece has index 1.
    const delta = { goalRevision: 1, itemId: 'answer', deltaIndex: 3, delta: '海', now: 1 }
    await expect(store.appendItemDelta({ ...at(), ...delta })).rejects.toThrow('item is not active')
    const start = { schema: 'assistant-realtime-item-start-v1', scope: RUN, startedAt: 1 } as const
    const plan = { ...start, itemId: 'plan', kind: 'plan', source: 'harness-plan' } as const
    await store.startItem({ expected: at().expected, goalRevision: 1, item: plan })
    await read()
    await expect(store.appendItemDelta({ ...at(), ...delta, itemId: 'plan' })).rejects.toThrow('not contiguous')
    // An empty piece is accepted and takes index 1 like any other.
    await store.appendItemDelta({ ...at(), ...delta, itemId: 'plan', deltaIndex: 1, delta: '' })
    await read()
    // The same start input is refused once the item has taken a piece.
    const repeat = store.startItem({ expected: at().expected, goalRevision: 1, item: plan })
    await expect(repeat).rejects.toThrow('item id conflicts')
    expect(item).toMatchObject({ state: 'completed', content: '画', acceptedDeltaCount: 1 })
  })

  it('shows a piece of a provider once', async () => {
    const { store, at, read } = await startRun()
    const start = { schema: 'assistant-realtime-item-start-v1', scope: RUN, startedAt: 1 } as const
    const item = { ...start, itemId: 'answer', kind: 'final-answer', source: 'provider-answer' } as const
    await store.startItem({ expected: at().expected, goalRevision: 1, item })
    await read()
    const providerProjection = {
      schema: 'assistant-provider-projection-identity-v1',
      requestId: 'r',
      providerRunId: 'p',
      sequence: 1,
      eventDigest: BINDING,
      fragmentIndex: 0,
      fragmentCount: 1,
      fragmentDigest: BINDING,
    } as const
    // The projection identifies the provider's fragment independently of `deltaIndex`, which lets
    // a resent fragment be recognised.
    const piece = { goalRevision: 1, itemId: 'answer', deltaIndex: 1, delta: '海', now: 1, providerProjection }
    const shown = await store.appendItemDelta({ ...at(), ...piece })
    // No `read` came between, so this repeat carries the cursor from before the first append and
    // still gets the same item back. With other text under the same identity it is refused.
    expect(await store.appendItemDelta({ ...at(), ...piece })).toEqual(shown)
    await expect(store.appendItemDelta({ ...at(), ...piece, delta: '山' })).rejects.toThrow('identity conflicts')

    await read()
    const [second, third] = [2, 3].map((sequence) => ({
      delta: `${sequence}`,
      providerProjection: { ...providerProjection, sequence },
    }))
    const followedBy = [second!, third!]
    // Begins with fragment 1, which is already shown, and brings 2 and 3 behind it. Only the new
    // ones are added: the text grows from `海` to `海23` and the count from 1 to 3.
    const whole = await store.appendItemDelta({ ...at(), ...piece, deltaIndex: 2, followedBy })
    expect(whole).toMatchObject({ content: '海23', acceptedDeltaCount: 3 })
    await read()
    // All three fragments are known by now, so even with index 4 the item stays as it was.
    expect(await store.appendItemDelta({ ...at(), ...piece, deltaIndex: 4, followedBy })).toEqual(whole)
  })
})

describe('the end of a run', () => {
  // Enough for a reference added before the end. Evidence after a terminal needs the key, receipt
  // and readback digest as well, which a later test adds.
  const verified = { owner: 'generation-task', actionId: 'a', state: 'verified' } as const

  it('is a success only with proven work, and never after a stop', async () => {
    const { writeItem, settle, refer, stop } = await startRun()
    // The attempts follow the order of the store's conditions: here the answer is missing, next
    // the work is unproven, and each step removes one obstacle.
    await expect(settle(ANSWERED)).rejects.toThrow('completed final answer item')
    await writeItem('answer', 'final-answer', '好')
    await refer(verified)
    // This reference blocks both endings: it is not `verified`, so success fails, and it counts as
    // in flight, so cancellation fails too.
    await refer({ owner: 'generation-task', state: 'committed' })
    await expect(settle(ANSWERED)).rejects.toThrow('unverified execution references')
    await expect(settle({ status: 'canceled' })).rejects.toThrow('requires a durable stop intent')
    await stop()
    // The unproven reference is still there, but the stop is tested first and gives the message.
    await expect(settle(ANSWERED)).rejects.toThrow('late success')
    await expect(settle({ status: 'canceled' })).rejects.toThrow('RUN_STORE_RECOVERY_REQUIRED')
    // Remains possible because this status asks for neither a proven answer nor finished outside
    // work.
    await settle({ status: 'recovery-required' })
  })

  it('stands once, and only late facts follow it', async () => {
    const { store, at, append, settle } = await startRun()
    const run = await settle({ status: 'failed' })
    // An equal terminal is a repeat and returns the same run; another status after it is refused.
    expect(await settle({ status: 'failed' })).toEqual(run)
    await expect(settle({ status: 'recovery-required' })).rejects.toThrow('RUN_STORE_TERMINAL_IMMUTABLE')
    await expect(append('plan-revised')).rejects.toThrow('RUN_STORE_TERMINAL_IMMUTABLE')
    const late = {
      lateEventId: 'l',
      goalRevision: 1,
      reason: 'terminal',
      eventDigest: BINDING,
      numericEvidence: {},
    } as const
    // The event's revision equals the current goal's, so it is the terminal alone that makes it
    // late.
    const isolated = await store.quarantineLateEvent({ ...at(), evidence: { ...late, occurredAt: 1 } })
    expect(isolated).toMatchObject({ status: 'isolated', terminal: { status: 'failed' } })
    // Adds the identifiers that whole evidence needs. The owner is not `canvas-action`, so no
    // transaction ids are asked for.
    const reference = { ...verified, executionKey: 'e', receiptId: 'r', readbackDigest: BINDING }
    // Takes the cursor from the isolation result, because the helper's `run` was not updated by
    // that write.
    const input = { expected: isolated.cursor, scope: RUN, reference }
    expect(await store.addTerminalExecutionReference(input)).toMatchObject({ status: 'failed' })
    expect(await store.recover({ scope: RUN })).toMatchObject({ status: 'terminal' })
  })

  it('is not late while the run still works on that goal', async () => {
    const { store, at } = await startRun()
    // Revision 1 is current and there is no terminal or stop, so the reason decides: `stop` alone
    // proves nothing, while `scope-left` is accepted.
    const late = { lateEventId: 'l', goalRevision: 1, eventDigest: BINDING, numericEvidence: {}, occurredAt: 1 }
    await expect(store.quarantineLateEvent({ ...at(), evidence: { ...late, reason: 'stop' } })).rejects.toThrow(
      'not provably late',
    )
    await store.quarantineLateEvent({ ...at(), evidence: { ...late, reason: 'scope-left' } })
  })

  it('keeps all other writes out while it is being written', async () => {
    const { store, append, stop } = await startRun()
    // Inside the reservation a stop still goes through, as it is one of the kinds a settlement may
    // need. The same event that was refused inside is accepted once the reservation ends.
    await store.withSettlementReservation({ scope: RUN }, async () => {
      await expect(append('route-frozen')).rejects.toThrow('settlement already owns the next mutation')
      await stop()
    })
    await append('route-frozen')
  })
})

it('steers a run onto a new goal that keeps what was carried out', async () => {
  const { store, at, refer } = await startRun()
  const committed = { owner: 'generation-task', state: 'committed' } as const
  // The later `committed` reference takes the place of this `authorized` one, so the revised run
  // is expected to hold a single reference.
  await refer({ owner: 'generation-task', state: 'authorized' })
  await refer(committed)
  const transition = {
    schema: 'assistant-goal-revision-transition-v1',
    scope: RUN,
    supersededRevision: 1,
    nextGoal: { revision: 2, summary: '更亮', sourceMessageId: 'm2' },
    invalidated: { grantRefs: [], actionIntentRefs: [], itemIds: [] },
    preservedExecutionTruthRefs: [committed],
    requiresAbort: true,
    transitionedAt: 1007,
  } as const
  // Leaving out the committed work is refused: a new goal may not drop what was already carried
  // out.
  const forgetful = { ...transition, preservedExecutionTruthRefs: [] }
  await expect(store.reviseGoal({ ...at(), transition: forgetful })).rejects.toThrow('does not match canonical state')
  const revised = await store.reviseGoal({ ...at(), transition })
  expect(revised).toMatchObject({ goal: transition.nextGoal, executionTruthRefs: [committed] })
  // Repeats with the cursor from before the revision, since `run` was not reassigned, and gets the
  // revised run back.
  expect(await store.reviseGoal({ ...at(), transition })).toEqual(revised)
})

it('lists the runs of one thread, the newest first', async () => {
  const store = openStore()
  const create = (runId: string, createdAt: number, threadId = THREAD.threadId) =>
    store.createRun({ run: { ...CREATION, createdAt, scope: { ...RUN, threadId, runId } } })
  // `b` is made before `a` at the same time 1, so the expected order `c`, `a`, `b` shows newest
  // first and then ties by run id, not by creation order.
  for (const [runId, createdAt] of [
    ['b', 1],
    ['a', 1],
    ['c', 2],
  ] as const)
    await create(runId, createdAt)
  // Newest of all but in another thread, so it would head the list if threads were mixed.
  await create('d', 3, 'thread-2')
  const first = await store.listRuns({ threadScope: THREAD, limit: 2 })
  // The first page holds `c` and `a`. The second continues behind its cursor and holds `b`, with
  // nothing repeated or lost at the tie.
  const second = await store.listRuns({ threadScope: THREAD, limit: 2, before: first.nextCursor! })
  expect([...first.items, ...second.items].map(({ scope }) => scope.runId)).toEqual(['c', 'a', 'b'])
})

describe('what goes wrong on the disk', () => {
  // Each run has its own folder under `runs`, named by the digest of its scope.
  const folderOf = (ownedRoot: string) => join(ownedRoot, 'runs', scopeDigest(RUN))

  it('makes nothing when asked for a run that does not exist', async () => {
    const ownedRoot = temporaryFolder()
    const store = openStore(ownedRoot)
    expect(await store.getRun({ scope: RUN })).toBeNull()
    expect(await store.readEvents({ scope: RUN, limit: 1 })).toEqual({ items: [] })
    expect(await store.recover({ scope: RUN })).toMatchObject({ reasonCode: 'run-missing' })
    // Reading must not leave an empty folder behind, or a later listing would find a run that was
    // never created.
    expect(readdirSync(ownedRoot)).toEqual([])
  })

  it('goes on after a crash between a record and its manifest', async () => {
    const { ownedRoot, append } = await startRun()
    const manifestPath = join(folderOf(ownedRoot), 'manifest.json')
    // Taken before the append and put back after it, which leaves the folder with one record more
    // than its manifest knows of.
    const lagging = readFileSync(manifestPath)
    const run = await append('route-frozen')
    writeFileSync(manifestPath, lagging)
    const reopened = openStore(ownedRoot)
    // The cursor equals that of the last append, so the record beyond the manifest was kept and
    // writing can go on from it.
    expect(await reopened.recover({ scope: RUN })).toMatchObject({ status: 'ready', run: { cursor: run.cursor } })
    const event = { eventId: 'e', scope: RUN, goalRevision: 1, kind: 'plan-revised', at: 1 } as const
    expect(await reopened.appendEvent({ expected: run.cursor, event })).toMatchObject({ status: 'planning' })
  })

  it('names a journal that cannot be read', async () => {
    const { ownedRoot } = await startRun()
    const identity = { journal: 'events', store: 'run', scopeDigest: scopeDigest(RUN) }
    // Claims nine records and a last digest that the journal does not have, the opposite of a
    // manifest that lags behind.
    publishJsonAtomic(
      join(folderOf(ownedRoot), 'manifest.json'),
      manifestFor(identity, { sequence: 9, lastDigest: BINDING }),
    )
    const reopened = openStore(ownedRoot)
    await expect(reopened.getRun({ scope: RUN })).rejects.toThrow('RUN_STORE_TAIL_INVALID')
    // `recover` reports as a result what `getRun` throws, under the same code.
    expect(await reopened.recover({ scope: RUN })).toEqual({
      status: 'recovery-required',
      reasonCode: 'RUN_STORE_TAIL_INVALID',
    })
  })

  it('never writes a record that could not be read again', async () => {
    const ownedRoot = temporaryFolder()
    // The second argument hands out the inner ports unchanged, so the test can call
    // `appendMutation` without the public operations in front of it.
    const store = createAssistantRunStoreV1({ ownedRoot, threadStore: THREADS }, (ports) => ports)
    const run = await store.createRun({ run: CREATION })
    const state = (await store.load(RUN))!
    // The cursor is current, so the refusal is about the record itself: an empty payload for this
    // kind.
    const write = store.appendMutation(state, run.cursor, 'harness-future-recorded', {}, 1)
    await expect(write).rejects.toThrow('RUN_STORE_TAIL_INVALID')
    // A fresh store reads the run as it was created, which shows that the refused record did not
    // reach the disk.
    expect(await openStore(ownedRoot).getRun({ scope: RUN })).toEqual(run)
  })
})
