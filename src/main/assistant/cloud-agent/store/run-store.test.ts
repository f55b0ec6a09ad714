/*
 * Runs the store against temporary folders and checks both the states it returns and the journal
 * files it leaves. The first group covers preparing a run: repeats, interrupted writes, the step
 * to the next model call, and what a later start may change. The second drives single operations
 * from tables and counts records, so a refusal or a repeat that writes something fails. The last
 * covers batches, damaged files and two stores sharing one folder. Opening a second store on the
 * same root shows what was really kept on disk.
 */
import { appendFileSync, existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { withOpenFile } from '#main/platform/files/atomic-publish.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { RUN } from '../../records/runs/testing.ts'
import {
  CALL,
  eventsFrom,
  hash,
  IDENTITY,
  identityOf,
  openRunStore,
  REQUEST,
  START,
  START_V2,
  startRun,
  type TestStore,
} from './testing.ts'

/**
 * The store names a run's folder by the digest of its scope, so the tests need it to find the
 * files.
 */
const OWNER = scopeDigest(RUN)
const BOUND = { ...REQUEST, providerRunId: 'cloud-1' }
/**
 * Looks only at files directly in the run's folder. Journals of later generations lie in a
 * subfolder and are not found. A journal must already exist, or join is given undefined and
 * throws.
 */
const journalOf = (root: string, folder = 'provider-process-runs') => {
  const directory = join(root, folder, OWNER)
  return join(
    directory,
    readdirSync(directory).find((name) => name.endsWith('.jsonl'))!,
  )
}
/**
 * The file ends with a line break, so the split leaves one empty item at the end, which the slice
 * removes.
 */
const linesOf = (file: string) => readFileSync(file, 'utf8').split('\n').slice(0, -1)
const kindsIn = (root: string) => linesOf(journalOf(root)).map((line) => (JSON.parse(line) as { kind: string }).kind)

/**
 * Ties the question that ended call-a to the opening of call-b. The model call references have to
 * match the run's current identity and the next one.
 */
const PROOF = {
  previousModelCallRef: 'call-a',
  nextModelCallRef: 'call-b',
  clarificationItemId: 'item',
  completedEventId: 'e1',
  requiredEventId: 'e2',
  answeredEventId: 'e3',
  preparedEventId: 'e4',
  evidenceDigest: hash('evidence'),
}
/**
 * Carries no start descriptor. Some runs may advance that way and others may not, and the tests
 * below rely on the difference.
 */
const NEXT = { identity: identityOf('call-b'), generationProof: PROOF }

/**
 * Sends events 1 and 2, the second of them terminal, so it fits only a bound run that has accepted
 * nothing yet.
 */
const end = (store: TestStore) => store.acceptEventBatch({ ...BOUND, events: eventsFrom(1, 2, 'terminal'), now: 1003 })

describe('preparing', () => {
  it('leaves a fresh run, which a repeat does not write again', async () => {
    const root = temporaryFolder()
    const store = openRunStore(root)
    expect(await store.read({ scope: RUN })).toEqual({ status: 'missing' })
    // Reading a run that does not exist must not create a folder or a file.
    expect(readdirSync(root)).toEqual([])
    const { state } = await store.prepare({ identity: IDENTITY })
    expect(state).toEqual({
      generation: 1,
      identity: IDENTITY,
      inputAdmission: null,
      providerRunId: '',
      phase: 'prepared',
      detached: null,
      cancelIntent: { state: 'none' },
      finalization: { phase: 'none' },
      afterSequence: 0,
      eventDigest: '',
      projectedSequence: 0,
      projectedDigest: '',
      startAttempts: 0,
      resumeAttempts: 0,
      terminal: null,
      tools: [],
    })
    // A new store has nothing in memory, so the equal state must have come from the disk.
    expect(await openRunStore(root).prepare({ identity: IDENTITY })).toEqual({ status: 'prepared', state })
    expect(kindsIn(root)).toEqual(['provider-process-prepared'])
    // The run exists but belongs to another request, and this is reported as corrupt, not as
    // missing.
    expect(await store.read({ scope: RUN, requestId: 'request-0' })).toEqual({ status: 'corrupt' })
  })

  // Cuts prepare off at the first flush, then at the second, and so on. After each cut a plain
  // repeat must finish the work.
  it.each([START, START_V2])('is completed by a repeat, wherever it was cut off', async (startDescriptor) => {
    // Node does not export the FileHandle class, so its prototype is taken from an open handle. A
    // spy placed there catches the flushes of every handle.
    const handles = await withOpenFile(import.meta.filename, 'r', async (file) => Object.getPrototypeOf(file))
    const flush = (handles as FileHandle).sync
    // Has no end condition of its own; the return at the bottom leaves the loop once prepare gets
    // through without a failed flush.
    for (let fatal = 1; ; fatal += 1) {
      const root = temporaryFolder()
      let flushes = 0
      const spy = vi.spyOn(handles as FileHandle, 'sync').mockImplementation(function (this: FileHandle) {
        flushes += 1
        // From the fatal flush on, all later ones fail too. With fatal at 3, two flushes succeed
        // and nothing after them does.
        return flushes >= fatal ? Promise.reject(new Error('power is gone')) : flush.call(this)
      })
      const cut = await openRunStore(root)
        .prepare({ identity: IDENTITY, startDescriptor })
        .catch(() => null)
      // Must come before the repeat, or the recovery itself would run into the failing flush.
      spy.mockRestore()
      const store = openRunStore(root)
      await store.prepare({ identity: IDENTITY, startDescriptor })
      // There is exactly one record, whether the cut came before the first attempt had written it
      // or after.
      expect(kindsIn(root)).toEqual(['provider-process-prepared'])
      expect(await store.readStartDescriptor(REQUEST)).toEqual({ status: 'ok', descriptor: startDescriptor })
      await startRun(store, startDescriptor)
      await end(store)
      // The catch turns a refusal into a string, so one expectation serves both starts: START
      // advances to generation 2 without a descriptor, while START_V2 is refused over its tool
      // catalog.
      expect((await store.prepare(NEXT).catch(String)) as unknown).toMatchObject(
        startDescriptor === START ? { state: { generation: 2 } } : expect.stringContaining('tool catalog'),
      )
      // Both conditions are needed, since prepare might succeed in spite of a failed flush. If the
      // spy caught nothing, the first round would return with fatal at 1 and fail here. Ending
      // above 8 means that at least eight cut points were tried.
      if (cut && flushes < fatal) return expect(fatal).toBeGreaterThan(8)
    }
  })

  it('opens the next model call only after the end of the last, with the proof of an answer', async () => {
    const root = temporaryFolder()
    const store = openRunStore(root)
    await startRun(store)
    // The run is started but has no terminal yet, so even a proper proof does not help.
    await expect(store.prepare(NEXT)).rejects.toThrow('cannot advance without terminal clarification proof')
    await end(store)
    // The proof starts from call-0 while the run stands at call-a, so the two calls are not
    // adjacent.
    const foreign = { ...NEXT, generationProof: { ...PROOF, previousModelCallRef: 'call-0' } }
    await expect(store.prepare(foreign)).rejects.toThrow('does not match adjacent model calls')
    await store.prepare({ ...NEXT, startDescriptor: { ...START, modelCallRef: 'call-b' } })
    expect(await store.read(REQUEST)).toMatchObject({ state: { generation: 2, identity: { modelCallRef: 'call-b' } } })
    // The folder of a later generation starts with its number, here 2, followed by 32 hexadecimal
    // digits.
    const [folder] = readdirSync(join(root, 'provider-process-runs', OWNER, 'generations'))
    expect(folder).toMatch(/^2-[0-9a-f]{32}$/)
    expect(await store.readStartDescriptor(REQUEST)).toMatchObject({ descriptor: { modelCallRef: 'call-b' } })
  })

  it.each([
    ['another prompt', { identity: IDENTITY, startDescriptor: { ...START_V2, prompt: '画山' } }, 'descriptor changed'],
    ['no start', { identity: IDENTITY }, 'cannot change its frozen tool catalog'],
    ['one tool more', { ...START_V2, toolNames: [...START.toolNames, 'more'] }, 'cannot expand its frozen permissions'],
    ['another mode', { ...START_V2, assistantModeId: 'ask-each-step' }, 'cannot expand its frozen permissions'],
    ['other nodes', { ...START_V2, nodeCapabilityCatalogRevision: 'r2' }, 'cannot replace its frozen node capability'],
    ['another run', { ...START_V2, nodeCapabilityScopeDigest: hash('x') }, 'belongs to another run'],
  ])('refuses %s in a run of the second catalogue', async (_name, change, refusal) => {
    const store = openRunStore()
    await startRun(store, START_V2)
    await end(store)
    // Rows with an identity are whole inputs that repeat the first call. The others are only a
    // start descriptor and are put into a step to the next call.
    const input = 'identity' in change ? change : { ...NEXT, startDescriptor: change }
    await expect(store.prepare(input)).rejects.toThrow(refusal)
    // Dropping a tool is allowed, unlike adding one. That this works after the refusal also shows
    // that the refused attempt did not block the run.
    const fewer = { ...START_V2, toolNames: START.toolNames.slice(1), modelCallRef: 'call-b' }
    expect(await store.prepare({ ...NEXT, startDescriptor: fewer })).toMatchObject({ state: { generation: 2 } })
  })

  it.each([START, START_V2])('never makes up the journal of a run that was started', async (startDescriptor) => {
    const root = temporaryFolder()
    await startRun(openRunStore(root), startDescriptor)
    // Only the journals are removed. What the store keeps elsewhere under the root still shows
    // that the run existed, so it must refuse instead of beginning afresh.
    rmSync(join(root, 'provider-process-runs'), { recursive: true })
    const again = openRunStore(root).prepare({ identity: IDENTITY, startDescriptor })
    await expect(again).rejects.toThrow('missing provider process facts cannot be recreated')
  })

  it('counts a run that was written before there was a ledger as one generation', async () => {
    const root = temporaryFolder()
    // An identity without a generation key and a model call reference stands for the older form of
    // a run.
    const { generationKey: _key, modelCallRef: _call, ...older } = IDENTITY
    await openRunStore(root).prepare({ identity: older })
    // Preparing such an identity must not create a ledger.
    expect(existsSync(join(root, 'provider-process-generation-ledgers'))).toBe(false)
    // The fuller identity is accepted as the same run, but the stored one is returned as it was
    // written, without the two added fields.
    expect(await openRunStore(root).prepare({ identity: IDENTITY })).toMatchObject({ state: { identity: older } })
    expect(await openRunStore(root).read(REQUEST)).toMatchObject({ status: 'ok' })
  })
})

/**
 * The numbers must agree with one another: 6144 + 1024 + 512 + 512 gives the 8192 context tokens,
 * and 100 admission tokens stay below the input limit of 6144. The request digest is the one that
 * FREEZE records.
 */
const SNAPSHOT = {
  schema: 'provider-input-admission-v1',
  protocol: 'runtime-input-tokens-v1',
  requestDigest: hash('body'),
  contextTokens: 8192,
  admissionTokens: 100,
  maxInputTokens: 6144,
  fits: true,
  inputTokenBudget: {
    protocol: 'runtime-input-tokens-v1',
    maxInputTokens: 6144,
    outputReasoningReserveTokens: 1024,
    toolContinuationReserveTokens: 512,
    runtimeReserveTokens: 512,
  },
  checkedAt: 1000,
}

describe('an operation', () => {
  type Step = readonly [keyof TestStore, object]
  // The step's own input is spread last, so a row can replace the request id or the time.
  const do_ = (store: TestStore, [name, input]: Step) =>
    (store[name] as (given: object) => Promise<object>)({ ...REQUEST, now: 1010, ...input })

  // The digest depends on the sequence alone, so projected(1) matches event(1) unless a row passes
  // another text.
  const event = (sequence: number, eventType = 'answer_delta') => ({
    providerRunId: 'cloud-1',
    sequence,
    eventDigest: hash(`event ${sequence}`),
    eventType,
  })
  const projected = (sequence: number, text = `event ${sequence}`) => ({
    providerRunId: 'cloud-1',
    sequence,
    eventDigest: hash(text),
  })
  const FREEZE: Step = ['recordFrozenRequest', { requestBodyDigest: hash('body') }]
  const START_ATTEMPT: Step = ['recordAttempt', { kind: 'start' }]
  const BIND: Step = ['bindRun', { providerRunId: 'cloud-1' }]
  const FIRST: Step = ['acceptEvent', event(1)]
  const END: Step = ['acceptEvent', event(1, 'terminal')]
  // Ends a run locally and needs no binding, which makes it the shortest way to a run with a
  // terminal.
  const FAIL_: Step = ['recordTerminal', { reasonCode: 'X_RECOVERY_REQUIRED' }]
  const TOOL: Step = [
    'recordToolRequest',
    { providerRunId: 'cloud-1', toolCallId: 'call-1', requestSequence: 1, nameDigest: hash('tool') },
  ]
  const DETACH: Step = ['recordDetached', { reasonCode: 'LOST', phase: 'waiting-recovery' }]
  const CANCEL: Step = ['recordCancelRequested', {}]
  const FINAL: Step = ['recordFinalization', { phase: 'finalized' }]
  // The reference is the model call of IDENTITY, as a question can be claimed only for the call
  // that the run is on.
  const asked = { disposition: 'clarification', modelCallRef: 'call-a', itemId: 'item', evidenceDigest: hash('e') }
  const ASKED: Step = ['recordFinalization', { phase: 'finalized', ...asked }]

  // Each row gives the steps that must succeed first, the step to be refused, and a part of the
  // message. Every earlier step has to write exactly one record, because the test counts them.
  it.each<readonly [string, readonly Step[], Step, string]>([
    ['an id that changes', [BIND], ['bindRun', { providerRunId: 'cloud-2' }], 'IDENTITY_CONFLICT: provider run id'],
    ['binding after the end', [BIND, FAIL_], BIND, 'TERMINAL: provider process run is already terminal'],
    ['an event of an unbound run', [], FIRST, 'SEQUENCE_INVALID'],
    ['an event again', [BIND, FIRST], FIRST, 'SEQUENCE_INVALID'],
    ['an event after the end', [BIND, END], ['acceptEvent', event(2)], 'SEQUENCE_INVALID'],
    ['an unknown event', [BIND], ['acceptEvent', event(1, 'noise')], 'TAIL_INVALID'],
    ['showing what has not come', [BIND], ['recordProjected', projected(1)], 'SEQUENCE_INVALID'],
    ['showing another event', [BIND, FIRST], ['recordProjected', projected(1, 'x')], 'digest differs from the durable'],
    ['a tool after a stop', [BIND, CANCEL], TOOL, 'TRANSITION_INVALID: provider tool request follows terminal'],
    ['a changed tool', [BIND, TOOL], [TOOL[0], { ...TOOL[1], requestSequence: 2 }], 'IDENTITY_CONFLICT'],
    ['a tool without a place', [BIND], [TOOL[0], { ...TOOL[1], requestSequence: 0 }], 'TAIL_INVALID'],
    ['an unknown phase', [], ['recordDetached', { reasonCode: 'LOST', phase: 'prepared' }], 'detach is not allowed'],
    ['a reason in small letters', [], ['recordTerminal', { reasonCode: 'lost' }], 'terminal reason is invalid'],
    ['detaching after the end', [FAIL_], DETACH, 'provider detach is not allowed'],
    ['a stop after the end', [FAIL_], CANCEL, 'provider cancel intent follows terminal'],
    [
      'another end',
      [FAIL_],
      ['recordTerminal', { reasonCode: 'OTHER' }],
      'provider process terminal is already locked',
    ],
    ['finishing an open run', [BIND], FINAL, 'provider finalization is not allowed'],
    ['a step back', [FAIL_, FINAL], ['recordFinalization', { phase: 'projecting' }], 'cannot move backwards'],
    ['a question of a failed run', [FAIL_], ASKED, 'provider clarification finalization is not allowed'],
    ['a question found later', [BIND, END, FINAL], ASKED, 'provider finalization disposition is already locked'],
    ['an attempt after the end', [FAIL_], START_ATTEMPT, 'provider process attempt is not allowed'],
    ['an unknown attempt', [], ['recordAttempt', { kind: 'retry' }], 'provider process attempt is not allowed'],
    ['another request', [FREEZE], [FREEZE[0], { requestBodyDigest: hash('x') }], 'frozen request digest changed'],
    ['a request after the start', [START_ATTEMPT], FREEZE, 'provider request cannot be frozen after start'],
    ['an admission of no request', [], ['recordInputAdmission', { snapshot: SNAPSHOT }], 'admission is not allowed'],
    [
      'an admission that does not fit',
      [FREEZE],
      ['recordInputAdmission', { snapshot: { ...SNAPSHOT, admissionTokens: 7000 } }],
      'provider input admission snapshot is invalid',
    ],
    ['another request id', [], ['recordTerminal', { reasonCode: 'X', requestId: 'request-2' }], 'SCOPE_MISMATCH'],
    ['a key too many', [], ['recordTerminal', { reasonCode: 'X', more: 1 }], 'contains unknown keys'],
  ])('refuses %s and writes nothing', async (_name, before, step, refusal) => {
    const root = temporaryFolder()
    const store = openRunStore(root)
    await store.prepare({ identity: IDENTITY })
    for (const each of before) await do_(store, each)
    await expect(do_(store, step)).rejects.toThrow(refusal)
    // One record comes from prepare and one from each earlier step: after [BIND, FIRST] there are
    // 3, and the refused step adds none.
    expect(kindsIn(root)).toHaveLength(1 + before.length)
    // A refusal must also leave the journal readable.
    expect(await store.read(REQUEST)).toMatchObject({ status: 'ok' })
  })

  it.each<readonly [string, readonly Step[], object]>([
    ['binding', [BIND], { providerRunId: 'cloud-1', phase: 'streaming' }],
    ['a frozen request', [FREEZE], { inputAdmission: { requestBodyDigest: hash('body') } }],
    [
      'an admission',
      [FREEZE, ['recordInputAdmission', { snapshot: SNAPSHOT }]],
      { inputAdmission: { snapshot: SNAPSHOT } },
    ],
    ['a tool', [BIND, TOOL], { tools: [{ toolCallId: 'call-1', owner: { state: 'none' } }] }],
    ['detaching', [DETACH], { phase: 'waiting-recovery', detached: DETACH[1] }],
    ['a stop', [CANCEL], { cancelIntent: { state: 'requested' } }],
    ['an end', [FAIL_], { terminal: { type: 'local', reasonCode: 'X_RECOVERY_REQUIRED' } }],
    ['a question', [BIND, END, ASKED], { finalization: { phase: 'finalized', ...asked } }],
  ])('takes %s once', async (_name, steps, expected) => {
    const root = temporaryFolder()
    const store = openRunStore(root)
    await store.prepare({ identity: IDENTITY })
    for (const step of steps) await do_(store, step)
    // Repeats the last step, which must answer with the same facts as before.
    expect(await do_(store, steps.at(-1)!)).toMatchObject(expected)
    // For [BIND, TOOL] three calls are made after prepare, but the journal holds 3 records in all:
    // prepared, bound and one tool request.
    expect(kindsIn(root)).toHaveLength(1 + steps.length)
  })

  it('knows that the service has taken a stop', async () => {
    const store = openRunStore()
    await startRun(store)
    await do_(store, CANCEL)
    // The cancel event from the service both ends the run and turns the earlier request into a
    // confirmed one.
    const state = await do_(store, ['acceptEvent', { ...event(1, 'cancel'), reasonCode: 'USER' }])
    expect(state).toMatchObject({
      cancelIntent: { state: 'confirmed' },
      terminal: { type: 'cancel', reasonCode: 'USER' },
    })
  })

  it('needs a prepared run', async () => {
    // No run was prepared here, so even the operation that needs the least state is refused.
    await expect(do_(openRunStore(), FAIL_)).rejects.toThrow('SCOPE_MISMATCH')
  })
})

/**
 * Projection takes only the sequence and the digest, so the event types are dropped.
 */
const entriesOf = (events: ReturnType<typeof eventsFrom>) =>
  events.map(({ sequence, eventDigest }) => ({ sequence, eventDigest }))

describe('a journal', () => {
  it('takes the events of a long answer in batches', async () => {
    const store = openRunStore()
    await startRun(store)
    // The batches begin at 1, 501, 1001 and 1501, and the last one ends with the terminal at event
    // 2000.
    for (let first = 1; first <= 2000; first += 500) {
      const events = eventsFrom(first, 500, first === 1501 ? 'terminal' : undefined)
      await store.acceptEventBatch({ ...BOUND, events, now: 1003 })
      // The last batch is projected after the run has ended: a terminal stops new events, but not
      // the showing of those already accepted.
      await store.recordProjectedBatch({ ...BOUND, entries: entriesOf(events), now: 1003 })
    }
    const answer = await store.read(REQUEST)
    expect(answer).toMatchObject({ state: { afterSequence: 2000, projectedSequence: 2000, phase: 'ended' } })
  })

  // Events 1 to 3 are accepted before each batch is tried. Thus eventsFrom(3, 2) begins with one
  // that is already there, and entries up to 4 reach past what has come. The oversized batch
  // begins rightly at 4, so its length is what is refused.
  it.each([
    ['no event', { events: [] }],
    ['too many', { events: eventsFrom(4, 20_001) }],
    ['a replay', { events: eventsFrom(3, 2) }],
    ['an end in the middle', { events: [...eventsFrom(4, 1, 'error'), ...eventsFrom(5, 1)] }],
    ['more than has come', { entries: entriesOf(eventsFrom(1, 4)) }],
    ['another last event', { entries: [...entriesOf(eventsFrom(1, 2)), { sequence: 3, eventDigest: hash('x') }] }],
  ])('refuses a batch with %s', async (_name, batch) => {
    const store = openRunStore()
    await startRun(store)
    await store.acceptEventBatch({ ...BOUND, events: eventsFrom(1, 3), now: 1003 })
    // The methods are taken off the store and called without it, so they must not depend on this.
    const write = 'events' in batch ? store.acceptEventBatch : store.recordProjectedBatch
    await expect(write({ ...BOUND, ...batch, now: 1004 })).rejects.toThrow('SEQUENCE_INVALID')
  })

  // The first case leaves half a line at the end. The second keeps valid JSON of the same length,
  // so parsing alone would not notice the change.
  it.each([
    ['a torn tail', (file: string) => appendFileSync(file, '{"schema":"assis')],
    ['a changed byte', (file: string) => writeFileSync(file, readFileSync(file, 'utf8').replace('cloud-1', 'cloud-2'))],
  ])('with %s is corrupt, takes no record and is left as it is', async (_name, damage) => {
    const root = temporaryFolder()
    await startRun(openRunStore(root))
    damage(journalOf(root))
    // Read after the damage was done, so the comparison at the end shows that neither the read nor
    // the refused write repaired or cut the file.
    const bytes = readFileSync(journalOf(root))
    // Opened after the damage, so it cannot answer from a state folded earlier.
    const store = openRunStore(root)
    expect(await store.read(REQUEST)).toEqual({ status: 'corrupt' })
    await expect(store.recordCancelRequested({ ...REQUEST, now: 1 })).rejects.toThrow('TAIL_INVALID')
    expect(readFileSync(journalOf(root)).equals(bytes)).toBe(true)
  })

  it('lets two stores of one folder take turns', async () => {
    const root = temporaryFolder()
    await startRun(openRunStore(root))
    const stores = [openRunStore(root), openRunStore(root)]
    const request = (store: TestStore) =>
      store.recordToolRequest({ ...CALL, requestSequence: 1, nameDigest: hash('t'), now: 1 })
    // Both stores send the same tool request at once. Whichever comes second must see the record
    // of the first and write nothing, which leaves a single request in the journal.
    await Promise.all(stores.map(request))
    expect(kindsIn(root).filter((kind) => kind.endsWith('tool-requested'))).toHaveLength(1)
  })
})
