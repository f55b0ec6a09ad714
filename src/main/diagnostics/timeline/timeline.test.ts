/*
 * Checks the timeline from recording to summary, using real temporary folders for the store. Most
 * store tests record events, flush so that the writing is done, and then look at the file or read
 * it back; opening a second store on the same folder plays the part of a restart. The last three
 * tests need no files: they pin down which values the schema accepts, the lines of the summary,
 * and what the projection makes of streamed model events. Each test gets its own folder, removed
 * when it finishes.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { defer } from '#shared/kit/waiting.ts'
import { tryAcquireCanonicalObjects } from '#main/platform/files/file-gate.ts'
import { createLedgerAccess } from '../ledger/safe-ledger.ts'
import { createGenerationDiagnosticTurns, type WriteTurns } from '../writes/write-turns.ts'
import { recordsOfCanvas } from './canvas-records.ts'
import { createStoreProjection } from './projection.ts'
import { emptyTimeline, validateTimeline } from './schema.ts'
import { createAssistantDiagnosticsStore, MAX_BYTES } from './store.ts'
import { describeAssistantTimeline } from './summary.ts'
import type { TimelineInput } from './types.ts'

const CHANGE: TimelineInput = { stage: 'canvas-change', status: 'completed', source: 'user', nodeIds: ['node-1'] }
const START: TimelineInput = { stage: 'run-start', status: 'active', source: 'main', runId: 'run-1' }

let rootPath: string
const location = () => ({ rootPath, workflowId: 'workflow-1' })
const timelines = () => join(rootPath, '.tessary', 'diagnostics', 'safe', 'timelines')
/**
 * Reads the first file of the folder, which is enough because these tests keep one timeline per
 * root. It throws while the folder does not exist, and the waiting test relies on that to try
 * again.
 */
const fileText = () => readFileSync(join(timelines(), readdirSync(timelines())[0]!), 'utf8')

/**
 * The turns can be replaced, so a test can hold a write back and run it at a moment of its
 * choosing.
 */
function openStore(turns: Pick<WriteTurns, 'run'> = createGenerationDiagnosticTurns()) {
  return createAssistantDiagnosticsStore({ openLedger: createLedgerAccess(), turns, readRetainCount: () => 3 })
}

beforeEach(() => {
  rootPath = mkdtempSync(join(tmpdir(), 'timeline-'))
  // rootPath is assigned anew before each test, so the cleanup keeps the value that belongs to its
  // own test.
  const made = rootPath
  onTestFinished(() => rmSync(made, { recursive: true, force: true }))
})

test('a timeline survives a restart, tells runs from the canvas, and holds no identity', () => {
  const store = openStore()
  expect(store.read(location())).toEqual(emptyTimeline())
  store.record(location(), [START, CHANGE, { ...START, stage: 'model-terminal', code: 'SOMETHING_NEW' }])
  store.flush()

  const later = openStore()
  later.record(location(), [{ ...START, stage: 'run-terminal', status: 'completed' }])
  const timeline = validateTimeline(later.read(location()))
  // Three events before the restart take sequences 1 to 3 and the one after it takes 4, which
  // leaves 5 as the next. Numbering therefore goes on from the file and not from memory.
  expect(timeline).toMatchObject({ availability: 'recorded', nextSequence: 5, evidenceTruncated: false })
  expect(timeline.runs).toHaveLength(1)
  // CHANGE has no runId and goes to the canvas events, so the run holds three events, not four.
  // The code outside the list was replaced by UNKNOWN.
  expect(timeline.runs[0]).toMatchObject({ terminal: true, events: [{}, { code: 'UNKNOWN' }, { sequence: 4 }] })
  expect(timeline.canvasEvents[0]!.nodeRefs![0]).toMatch(/^node_[0-9a-f]{32}$/)
  // Neither the ids given by the caller nor the workflow id may appear in the file in plain form.
  expect(fileText()).not.toMatch(/run-1|node-1|workflow-1/)
})

test('nothing is written while somebody holds the folder, and it is made up for afterwards', async () => {
  const store = openStore()
  // While this lease is held the flush cannot write, and it must neither throw nor lose the event.
  const lease = tryAcquireCanonicalObjects([rootPath])!
  store.record(location(), [CHANGE])
  store.flush()
  expect(readdirSync(rootPath)).toEqual([])
  lease.release()
  // No second flush is called: the store has to try again by itself once the lease is released.
  await vi.waitFor(() => expect(fileText()).toContain('canvas-change'))
})

test('a write whose turn comes after the deletion of its canvas writes nothing', async () => {
  const turn = defer<() => unknown>()
  // The write is handed to the test instead of being run, and the promise given to the store stays
  // open. That leaves room to end the canvas between the asking for a turn and the turn itself.
  const store = openStore({ run: (write) => new Promise(() => turn.resolve(write)) })
  store.record(location(), [CHANGE])
  const write = await turn.promise
  store.end(location())
  write()
  expect(readdirSync(rootPath)).toEqual([])
})

test('what is still told of a deleted canvas does not bring its timeline back, unless it is shown again', () => {
  const store = openStore()
  store.record(location(), [CHANGE])
  store.flush()
  // The file is removed at the path that recordsOfCanvas names, so this also checks that the path
  // matches where the store writes.
  const [path] = recordsOfCanvas(location())
  rmSync(path!)
  // This event is still pending when the canvas ends, and it must be dropped along with it.
  store.record(location(), [CHANGE])
  store.end(location())
  // A late unmount is refused after the end, while a mount opens the canvas again. The new
  // timeline starts without the events from before the deletion.
  expect(store.record(location(), [{ stage: 'canvas-unmount', status: 'completed', source: 'main' }])).toBe(false)
  store.flush()
  expect(readdirSync(timelines())).toEqual([])
  expect(store.record(location(), [{ stage: 'canvas-mount', status: 'completed', source: 'main' }])).toBe(true)
  store.flush()
  expect(fileText()).not.toContain('canvas-change')
})

test('no folder is made again, or written into when another took its place', () => {
  const store = openStore()
  store.record(location(), [CHANGE])
  const moved = `${rootPath}-moved`
  onTestFinished(() => rmSync(moved, { recursive: true, force: true }))
  // The event was recorded while the folder existed, but the flush comes after the move. Creating
  // missing parents at that point would bring back a folder that the user has moved.
  renameSync(rootPath, moved)
  store.flush()
  expect(store.record(location(), [CHANGE])).toBe(false)
  mkdirSync(rootPath)
  // A folder exists at the path again, but its identity is not the expected one, so the path alone
  // is not enough to accept the event.
  expect(store.record(location(), [CHANGE], { expectedRoot: '1:1' })).toBe(false)
  store.flush()
  expect(readdirSync(rootPath)).toEqual([])

  // One that cannot even be looked at, as on a drive that is gone, is no error of whoever saw something there.
  writeFileSync(join(rootPath, 'file'), '')
  expect(store.record({ rootPath: join(rootPath, 'file', 'canvas'), workflowId: 'workflow-1' }, [CHANGE])).toBe(false)
})

test('a damaged file is left as it is, and the timeline counts as unavailable', () => {
  const store = openStore()
  store.record(location(), [CHANGE])
  store.flush()
  const [name] = readdirSync(timelines())
  // The JSON is cut off in the middle, as after an interrupted write. A new store must not replace
  // it with a fresh timeline, because that would destroy what is left of the evidence.
  writeFileSync(join(timelines(), name!), '{"schemaVersion":1')
  const later = openStore()
  later.record(location(), [CHANGE])
  later.flush()
  expect(later.read(location())).toEqual(emptyTimeline('unavailable'))
  expect(fileText()).toBe('{"schemaVersion":1')
})

test('a full timeline stays readable: old canvas events go first, then old ended runs', () => {
  const store = openStore()
  const nodeIds = Array.from({ length: 32 }, (_, index) => `node-${index}`)
  store.record(location(), [START])
  // With run-1 this makes 59 runs, above the limit of 50, and each added run brings 41 events, 40
  // of them with 32 nodes. Both the count and the size in bytes come under pressure.
  for (let run = 2; run < 60; run += 1) {
    const events = Array.from({ length: 40 }, () => ({ ...CHANGE, runId: `run-${run}`, nodeIds }))
    store.record(location(), [CHANGE, ...events, { ...START, stage: 'run-terminal', runId: `run-${run}` }])
    store.read(location())
  }
  store.flush()
  expect(Buffer.byteLength(fileText())).toBeLessThanOrEqual(MAX_BYTES)
  const { runs, canvasEvents, evidenceTruncated, droppedEventCount } = validateTimeline(JSON.parse(fileText()))
  expect(canvasEvents).toEqual([])
  // run-1 is the oldest but has no end, so it outlives ended runs that are newer.
  expect(runs[0]).toMatchObject({ terminal: false, events: [{ stage: 'run-start' }] })
  expect(runs.length).toBeGreaterThan(2)
  expect(evidenceTruncated && droppedEventCount > 0).toBe(true)
})

test('the form of a timeline is closed', () => {
  const event = { stage: 'canvas-save', status: 'completed', source: 'main', at: 1, sequence: 1 }
  const run = { runRef: `run_${'a'.repeat(32)}`, firstObservedAt: 1, updatedAt: 1, terminal: false, events: [event] }
  const base = { ...emptyTimeline('recorded'), runs: [run], canvasEvents: [event] }
  // The very same object comes back, so validation neither copies nor repairs.
  expect(validateTimeline(base)).toBe(base)
  const runsOf = (events: readonly object[]) => ({ ...base, runs: [{ ...run, events }] })
  // Each value breaks one rule of the valid base: a repeated run, a null run, one canvas event
  // above 512, a run without events, a plain id, a time above the largest safe integer, a
  // reference with the wrong prefix, a position without a column, and an unlisted field in the
  // cloud part.
  const refused = [
    { ...base, runs: [run, run] },
    { ...base, runs: [null] },
    { ...base, canvasEvents: Array.from({ length: 513 }, () => event) },
    runsOf([]),
    runsOf([{ ...event, runId: 'run-1' }]),
    runsOf([{ ...event, at: 2 ** 53 }]),
    runsOf([{ ...event, taskRef: `attempt_${'a'.repeat(32)}` }]),
    runsOf([{ ...event, scriptPositions: [{ line: 1 }] }]),
    runsOf([{ ...event, cloud: { status: 'completed', prompt: 'x' } }]),
  ]
  for (const value of refused) expect(() => validateTimeline(value)).toThrow('SAFE_ASSISTANT_DIAGNOSTICS_INVALID')
})

test('the summary tells how the latest tasks ended', () => {
  const event = { status: 'failed', source: 'main', at: 1, sequence: 1 } as const
  // Both terminal stages are present and the model's comes last, so the test shows that the run's
  // status wins by its stage and not by its position.
  const runs = Array.from({ length: 7 }, (_, index) => ({
    runRef: `run_${String(index).padStart(32, '0')}` as const,
    firstObservedAt: 1,
    updatedAt: index,
    terminal: true,
    events: [
      { ...event, stage: 'run-terminal', status: 'cancelled' } as const,
      { ...event, stage: 'model-terminal' } as const,
    ],
  }))
  const lines = describeAssistantTimeline({ ...emptyTimeline('recorded'), runs })
  expect(lines.filter((line) => line.startsWith('最近任务'))).toHaveLength(5)
  // Four head lines come first, so the newest run starts at index 4. Its updatedAt is 6, which
  // gives the time ending in .006Z.
  expect(lines.slice(4, 7)).toEqual([
    '最近任务1：已停止；最后记录 1970-01-01T00:00:00.006Z',
    '  模型终态：原因未记录；结束原因未记录',
    '  首段正文：未记录（不能据此推断完全没有输出）；工具结果记录：0',
  ])
  expect(describeAssistantTimeline()).toHaveLength(2)
})

test('a long answer tells of its first words and of its end only', () => {
  // One projection serves all the calls below, because it has to remember which first events it
  // has already told.
  const project = createStoreProjection()
  const binding = { ownerRootPath: rootPath, canvasId: 'workflow-1' }
  const append = (...records: readonly object[]) =>
    project({
      storeName: 'runStore',
      method: 'appendHarnessModelSession',
      input: {
        scope: { runId: 'run-1' },
        eventJson: JSON.stringify({ localTurnId: 'turn-1', records, type: 'stream-events' }),
      },
      result: { duplicate: false },
      binding,
    }).map(({ stage, status, finishReason }) => [stage, status, ...(finishReason ? [finishReason] : [])])
  const word = { sequence: 2, terminal: null, publicReplyEvent: { type: 'answer_delta' } }
  expect(append({ sequence: 1, terminal: null })).toEqual([['model-first-event', 'completed']])
  expect(append(word)).toEqual([['model-first-answer', 'completed']])
  // The first answer was told by the call before, so further words of the same turn yield nothing.
  expect(append(word, word)).toEqual([])
  const end = { type: 'turn_terminal', payload: { state: 'incomplete', finishReason: 'length', code: null } }
  // A turn that ends as incomplete counts as failed, and its finish reason is kept beside the
  // status.
  expect(append({ sequence: 3, terminal: end })).toEqual([['model-terminal', 'failed', 'length']])
})
