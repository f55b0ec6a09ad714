/*
 * Tests the observation store from the outside: what it folds, refuses, drops, believes of a page
 * and keeps over a restart. Each test opens a store through openStore, records events under a
 * made-up attempt name and reads them back with snapshot, where attempts stand in the order of
 * their first record. The clock is a counter, so times and counts can be compared exactly. The
 * last two tests also work on the file, opening a second store on the same folder to see what was
 * written.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createStore, FILE_NAME, type GenerationObservationBinding, type NewObservation } from './store.ts'

const ACCOUNT = 'a'.repeat(64)
/**
 * Refusals are recognized by this code alone, so their message may change without breaking a test.
 */
const INVALID = { code: 'SAFE_DIAGNOSTICS_GENERATION_SCHEMA_INVALID' }
const pathIn = (rootPath: string) => join(rootPath, 'diagnostics', FILE_NAME)

function openStore(rootPath = temporaryFolder()) {
  // The clock moves on by a second each time it is read, and record reads it once per event: the
  // first event is at 00:00:01, the third at 00:00:03.
  let time = Date.UTC(2026, 0, 1)
  const store = createStore({ rootPath, now: () => (time += 1000) })
  // What is in more comes last, so a case can replace the kind of media or add the ids of the
  // service.
  const bindingOf = (name = 'first', more: object = {}): GenerationObservationBinding => ({
    accountDigest: ACCOUNT,
    generationAttemptId: name,
    mediaKind: 'image',
    ...more,
  })
  // The events go in one by one; a refused one throws, and those after it are not recorded.
  const record = (events: readonly NewObservation[], ...binding: Parameters<typeof bindingOf>) =>
    events.forEach((event) => store.record(bindingOf(...binding), event))
  const attempts = () => store.snapshot(ACCOUNT).observations.attempts
  return { rootPath, store, record, attempts }
}

const AT_SERVICE = { protocol: 'generation-run-v2', appId: 'app', clientRunId: 'run', taskId: 'task' }
/**
 * The store writes both of these operations at once, so a test can read the file straight after
 * them without waiting for the timer.
 */
const SEALED: readonly NewObservation[] = [
  { operation: 'task-ack', phase: 'succeeded' },
  { operation: 'sealed', phase: 'succeeded' },
]

describe('the observations of generations', () => {
  it('fold repeated price failures and repeated polls, and bound the rest', () => {
    const { store, record, attempts } = openStore()
    const refused: NewObservation = { operation: 'quote', phase: 'interrupted', category: 'network' }
    record([refused, refused, refused])
    // One event stands for all three, with their number and the time of the last.
    expect(attempts()[0]!.events).toEqual([{ ...refused, at: '2026-01-01T00:00:03.000Z', occurrences: 3 }])

    const polled = (remoteRevision: number, remoteState: 'running' | 'succeeded' = 'running'): NewObservation => ({
      operation: 'status',
      phase: 'succeeded',
      remoteState,
      remoteRevision,
    })
    // Revisions 4, 5, 3 and 6 all say running and fold into one event that ends at 6. Revision 7
    // brings a new state and stands alone. The late 5 stands alone too, without taking the last
    // state or revision back.
    record([polled(4), polled(5), polled(3), polled(6), polled(7, 'succeeded'), polled(5)])
    expect(attempts()[0]!).toMatchObject({
      lastRemoteState: 'succeeded',
      lastRemoteRevision: 7,
      facts: { remoteSuccessObserved: true },
      events: [{}, { remoteRevision: 6 }, { remoteRevision: 7 }, { remoteRevision: 5 }],
    })

    // Four events are there already, so 61 more make 65, one over the 64 that are kept. Each has
    // its own attempt number, so they do not fold.
    record(Array.from({ length: 61 }, (_, attempt) => ({ operation: 'lookup', phase: 'started', attempt })))
    expect(attempts()[0]!.events).toHaveLength(64)
    // One event had to go, but the count is 3, since the oldest stood for three refused quotes.
    expect(store.snapshot(ACCOUNT).observations).toMatchObject({ evidenceTruncated: true, droppedEventCount: 3 })
  })

  it('keep the last reason of a failure, and forget it with the next outcome', () => {
    const { record, attempts } = openStore()
    const failureReason = 'CONTENT_POLICY_VIOLATION'
    record([
      { operation: 'submission', phase: 'started', intent: 'new-generation', blockedBy: 'storage' },
      { operation: 'status', phase: 'succeeded', executionOutcome: 'failed', failureReason },
    ])
    // The second event carries neither an intent nor a blocker, so those of the first still stand.
    expect(attempts()[0]).toMatchObject({
      lastIntent: 'new-generation',
      lastBlockedBy: 'storage',
      lastExecutionOutcome: 'failed',
      lastFailureReason: failureReason,
    })
    // This event brings a new outcome and a new intent at once; the earlier reason and blocker go
    // with them.
    record([{ operation: 'status', phase: 'succeeded', executionOutcome: 'succeeded', intent: 'recover-original' }])
    const [attempt] = attempts()
    expect(attempt).not.toHaveProperty('lastFailureReason')
    expect(attempt).not.toHaveProperty('lastBlockedBy')
  })

  // The first five cases break a rule of the event itself. The last three have a plain event and
  // are refused for what their binding adds.
  it.each<[string, NewObservation, object?]>([
    ['a text of a prompt', { operation: 'quote', phase: 'started', prompt: '雪山' } as NewObservation],
    ['a count of no events', { operation: 'quote', phase: 'interrupted', occurrences: 0 }],
    ['a count of polls', { operation: 'status', phase: 'interrupted', occurrences: 2 }],
    ['a subject without its reason', { operation: 'status', phase: 'interrupted', failureSubject: 'unspecified' }],
    ['a price failure of a download', { operation: 'download', phase: 'interrupted', priceFailureCode: 'X' }],
    ['another kind of media', { operation: 'quote', phase: 'started' }, { mediaKind: 'video' }],
    ['another task', { operation: 'quote', phase: 'started' }, { ...AT_SERVICE, taskId: 'other' }],
    ['an address as an id', { operation: 'quote', phase: 'started' }, { ...AT_SERVICE, appId: 'https://a/b' }],
  ])('refuse %s, and leave no trace of it', (_what, event, binding) => {
    const { record, attempts } = openStore()
    // The attempt gets its kind and ids before the case runs, so that another kind or another task
    // has something to contradict.
    record([{ operation: 'quote', phase: 'started' }], 'first', AT_SERVICE)
    const before = attempts()
    const refusal = expect.objectContaining(INVALID) as Error
    expect(() => record([event], 'first', binding)).toThrow(refusal)
    // A new attempt has no kind or task to contradict, so a count of 65 makes the event itself one
    // to refuse. No row for 'second' may remain.
    expect(() => record([{ ...event, assetCount: 65 }], 'second', binding)).toThrow(refusal)
    expect(attempts()).toEqual(before)
  })

  it('make room by what has led to nothing at the service', () => {
    const { store, record, attempts } = openStore()
    const begun: NewObservation = { operation: 'create', phase: 'dispatched' }
    // 39 attempts that have begun leave one place under the limit of 40.
    for (let index = 0; index < 39; index += 1) record([begun], `begun-${index}`)
    const paid = attempts().map(({ attemptRef }) => attemptRef)
    // The first quote takes the fortieth place. The second makes 41, and the older quote goes, as
    // the first row that has led to nothing.
    for (const name of ['quoted', 'quoted-again']) record([{ operation: 'quote', phase: 'started' }], name)
    expect(attempts().map(({ attemptRef }) => attemptRef)).toEqual([...paid, expect.any(String)])
    // This makes 41 again, and the remaining quote gives up its place.
    record([begun], 'begun-39')
    // Now all 41 have begun, so the oldest row goes and paid[1] comes to the front.
    record([begun], 'begun-40')
    expect(attempts()).toHaveLength(40)
    expect(attempts()[0]!.attemptRef).toBe(paid[1])
    // Without an account no attempts are shown, but the counts are of the whole store: two quotes
    // and one begun attempt.
    expect(store.snapshot().observations).toMatchObject({ attempts: [], droppedAttemptCount: 3 })
    expect(store.snapshot().collection.availability).toBe('account-unavailable')
  })

  it('take a page at its word only for a sealed result, each time once', () => {
    const { store, record, attempts } = openStore()
    const shown = (more: object): NewObservation => ({ operation: 'presentation', phase: 'succeeded', ...more })
    // The kind serves as the name of the attempt as well.
    const say = (...said: [kind: 'image' | 'video', event: NewObservation]) =>
      store.recordPresentation(ACCOUNT, said[0], 'task', ...said)
    // Only the task is acknowledged so far, and without a seal the page is not believed.
    record(SEALED.slice(0, 1), 'image', AT_SERVICE)
    expect(say('image', shown({}))).toBe(false)
    record(SEALED, 'image', AT_SERVICE)
    const drawn = shown({ presentationEvidence: 'image-render-frame' })
    // The second call says the same as the first: it gets true, yet adds no event.
    expect([say('image', drawn), say('image', drawn)]).toEqual([true, true])
    expect(attempts()[0]).toMatchObject({ facts: { presentationObserved: true } })
    expect(attempts()[0]!.events.filter(({ operation }) => operation === 'presentation')).toHaveLength(1)

    // A run of the other way has a task, but no id to look it up by.
    record(SEALED, 'plain', { taskId: 'task' })
    expect(['other', 'task'].map((task) => store.recordPresentation(ACCOUNT, 'plain', task, 'image', drawn))).toEqual([
      false,
      true,
    ])
    expect(store.snapshot(ACCOUNT).correlations).toHaveLength(1)

    record(SEALED, 'video', { ...AT_SERVICE, mediaKind: 'video' })
    const ready = shown({ phase: 'pending', presentationEvidence: 'media-source-ready' })
    const failed = shown({ phase: 'interrupted', category: 'preview' })
    // The first success is refused because no source was ready yet, the last because it follows an
    // interruption.
    expect([shown({}), ready, shown({}), failed, shown({})].map((event) => say('video', event))).toEqual([
      false,
      true,
      true,
      true,
      false,
    ])
  })

  it('outlive a restart, and never write over a file that cannot be read', () => {
    const { rootPath, store, record, attempts } = openStore()
    record(SEALED, 'first', AT_SERVICE)
    store.noteResourceReadFailure('journal')
    const [before, file] = [attempts(), readFileSync(pathIn(rootPath), 'utf8')]
    // The store joins the file from pieces, and this holds it to the very text that prettyJson
    // gives.
    expect(file).toBe(prettyJson(JSON.parse(file)))
    const again = openStore(rootPath)
    expect(again.attempts()).toEqual(before)
    expect(again.store.snapshot(ACCOUNT)).toMatchObject({
      correlations: [{ taskId: 'task' }],
      collection: { availability: 'partial', recordFailure: true, resourceReadFailure: 'journal' },
    })

    // In turn: broken JSON, JSON with a kind that the schema does not allow, and valid JSON whose
    // trailing spaces take it over the limit of bytes.
    for (const damaged of [file.slice(1), file.replace('"image"', '"雪山"'), file + ' '.repeat(600_000)]) {
      writeFileSync(pathIn(rootPath), damaged)
      const { store: blind, record: recordBlind } = openStore(rootPath)
      // A seal calls for a write at once. It is held back here, while the attempt still shows from
      // memory.
      recordBlind(SEALED)
      expect(blind.snapshot(ACCOUNT)).toMatchObject({
        observations: { attempts: [{}] },
        collection: { availability: 'partial', durableReadFailure: true },
      })
      expect(readFileSync(pathIn(rootPath), 'utf8')).toBe(damaged)
    }
  })

  it('stay in memory while they cannot be written, and are written with the next', () => {
    const { rootPath, store, record, attempts } = openStore()
    const folder = dirname(pathIn(rootPath))
    // A plain file now stands where the folder has to be, so the write fails.
    writeFileSync(folder, '')
    record(SEALED)
    expect(store.snapshot(ACCOUNT).collection).toMatchObject({ availability: 'partial', durableWriteFailure: true })
    rmSync(folder)
    // The failed write left the store dirty, so a flush is enough and no new event is needed.
    store.flush()
    expect(openStore(rootPath).attempts()).toEqual(attempts())
    expect(store.snapshot(ACCOUNT).collection.availability).toBe('recorded')
  })
})
