/*
 * Runs the presentation code from end to end on small journals built in memory. The helpers turn a
 * list of tool calls into journal events, load them into a memory run, take its presentation
 * snapshot and read the display back through the snapshot reader. The suites then check activity
 * rows, the nodes marked as busy, answer texts, recovery counts and file previews. Ids follow
 * position, so the first call of a journal is `call-0`, and the expected values lean on that.
 */
import { appendFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, test } from 'vitest'
import { sha256 } from '#primitives'
import { describe as describeActivity, type MainActivity } from '#shared/assistant/presentation/main-activities.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import type { MainGenerationState } from '../../records/generation/types.ts'
import { replayHarnessJournal } from '../../records/journal/replay.ts'
import type { HarnessJournalEvent } from '../../records/journal/types.ts'
import type { ContextPreparation } from '../../records/model/types.ts'
import { activityId } from '../../records/presentation/activity-ids.ts'
import { mergeContextActivities, trimSupplementalThoughts } from '../../records/presentation/activity-rows.ts'
import { presentMainAnswer } from '../../records/presentation/answer-presentation.ts'
import { readExecutionRecoveryProjection } from '../../records/presentation/execution-recovery.ts'
import type { ThreadMessage } from '../../records/threads/types.ts'
import type { PresentationFacts } from '../../records/harness/presentation-methods.ts'
import { createPresentationReadMethods } from '../run-methods/presentation-methods.ts'
import { createMemoryRun, SCOPE } from '../run-methods/testing.ts'
import { createActivityPreviewSource } from './activity-preview-source.ts'
import { readMainPresentation } from './main-presentation.ts'
import { createHarnessPresentationReader } from './presentation-reader.ts'
import { createMainThreadAnswerPresenter } from './thread-answers.ts'

const { runId, ...THREAD } = SCOPE
const NODE = `node-${'a'.repeat(64)}`

/**
 * How many parts are given decides how far a call gets: name and arguments leave it merely
 * requested, a prepared part makes it started, and a result finishes it.
 */
type Call = readonly [name: string, args?: object, prepared?: object, result?: object]

/** A journal of one turn whose calls have come as far as each of them says. */
function journalOf(...calls: readonly Call[]) {
  const event = (type: string, payload: object) => ({ taskId: runId, type, payload }) as HarnessJournalEvent
  const toolCalls = calls.map(([name, args = {}], index) => ({ id: `call-${index}`, name, args }))
  const steps = calls.flatMap(([, , prepared, result], index) => {
    const callId = `call-${index}`
    // A call without a prepared part adds no events of its own; it shows up just in the turn's
    // result.
    if (!prepared) return []
    // The spread comes last so that a test can override the status, as the confirmation test does.
    const ready = { status: 'ready', executionRef: callId, ...prepared }
    const started = [
      event('tool-prepared', { callId, prepared: ready }),
      event('tool-started', { callId, prepared: ready }),
    ]
    return result ? [...started, event('tool-result', { callId, result })] : started
  })
  // The turn's result, which lists the calls, has to come before the events that refer to them by
  // id.
  const events = [
    event('task-started', { messages: [] }),
    event('turn-started', { id: 'turn-1', index: 1 }),
    event('turn-result', { id: 'turn-1', message: { text: '', toolCalls } }),
    ...steps,
  ]
  // The version is the number of events, so whoever drops or cuts events must count again.
  return { version: events.length, events }
}

const done = (content = 'ok') => ({ status: 'completed', effects: 'none', content, receiptRef: 'receipt-1' })
const uncertain = { status: 'uncertain', effects: 'unknown', content: 'Who knows' }

function runWith(journal: ReturnType<typeof journalOf>, mainGenerations?: MainGenerationState) {
  const run = createMemoryRun({ harness: journal, mainGenerations, items: new Map(), events: eventLog() })
  // The thread store is deliberately unusable: these tests are to get by on the run's own state.
  const methods = createPresentationReadMethods({ load: run.ports.load, threadStore: undefined as never })
  // `record` is a function because tests replace the run's state later, and a value taken here
  // would go stale.
  return { ...run, run, methods, record: () => run.state.record }
}
const eventLog = () => ({ length: 0, slice: () => [] }) as never

async function presentationOf(journal: ReturnType<typeof journalOf>, generations?: MainGenerationState) {
  const { methods, record } = runWith(journal, generations)
  const snapshot = await methods.readHarnessPresentationSnapshot({ scope: SCOPE, limit: 10 })
  // Any of these store reads rejects, so a presentation that comes back shows that the snapshot
  // answered for them.
  const never = async () => Promise.reject(new Error('read twice'))
  const store = { readHarnessJournal: never, readHarnessGenerations: never, readHarnessModelSession: never }
  return (await readMainPresentation(createHarnessPresentationReader(store, SCOPE, snapshot), record()))!
}

describe('the list of what a run does', () => {
  it('tells each call by its work and its outcome', async () => {
    const { activities } = await presentationOf(
      journalOf(
        ['canvas_find_nodes', {}, { readSnapshot: { page: { nodes: [{}, {}, {}] } } }, done()],
        ['canvas_edit_table', { operation: 'append-rows' }, { plan: { nodeTitle: '分镜表' } }, done()],
        ['canvas_write_prompt', {}, {}, { status: 'rejected', effects: 'none', content: 'No' }],
        ['canvas_create_draft', {}, { plan: { command: { title: '海边', nodeIdentity: 'node-1' } } }],
        ['a_new_tool'],
      ),
    )
    // Five calls give six rows, since the model's turn has a row ahead of them. The count of 3
    // comes from the nodes in the read snapshot, a rejected call shows as failed, a call with a
    // plan but no result is running, and the unknown tool that was never prepared gets a general
    // label.
    expect(activities.map(describeActivity).map(({ summary, state }) => [state, summary])).toEqual([
      ['completed', '本段分析已结束'],
      ['completed', '已找到 3 个节点'],
      ['completed', '已添加表格行 · 分镜表'],
      ['failed', '没有执行 · 写入提示词'],
      ['running', '正在创建节点 · 海边'],
      ['running', '正在执行操作'],
    ])
  })

  it.each([
    [null, '等待你的确认 · 提交生成 镜头1'],
    [{ decision: 'approve', at: 1 }, '正在提交生成 · 镜头1'],
  ])('asks for an answer only until it is given: %o', async (decision, summary) => {
    const journal = journalOf(['canvas_generate', {}, { status: 'confirmation-required' }])
    const plan = { request: {}, confirmationSummary: { nodeTitle: '镜头1' } }
    // The operation is keyed by call id, which ties the plan and the decision to the journal's
    // only call.
    const generations = { version: 1, operations: { 'call-0': { plan, decision } }, events: [] }
    // A call that waits for confirmation hasn't started, so its start event is taken out. That
    // leaves four of the five events, and the version is counted from what remains.
    const events = journal.events.filter(({ type }) => type !== 'tool-started')
    const { activities } = await presentationOf({ version: events.length, events }, generations as never)
    expect(describeActivity(activities.at(-1)!).summary).toBe(summary)
  })

  it('never grows beyond what a page takes', async () => {
    const { activities } = await presentationOf(journalOf(...Array.from({ length: 80 }, (): Call => ['canvas_layout'])))
    // The turn and 80 calls would make 81 rows; 64 are kept, and they are the newest, since the
    // last one is still `call-79`.
    expect(activities).toHaveLength(64)
    expect(activities.at(-1)!.id).toBe(activityId(SCOPE, 'call-79'))
    // Every seventh row is a completed thought, beginning with the first, so the 70 rows hold ten
    // of them, at ordinals 1, 8, 15 and so on up to 64.
    const rows = Array.from({ length: 70 }, (_, index) => ({
      phase: index % 7 === 0 ? 'model-completed' : 'writing',
      ordinal: index + 1,
    })) as MainActivity[]
    const kept = trimSupplementalThoughts(rows)
    // Just the last four of the ten thoughts survive the trimming.
    expect(kept.filter(({ phase }) => phase === 'model-completed').map(({ ordinal }) => ordinal)).toEqual([
      43, 50, 57, 64,
    ])
  })

  it('marks the nodes that are being worked on', async () => {
    const { attention } = await presentationOf(
      journalOf(
        ['canvas_create_draft', {}, { plan: { command: { nodeIdentity: 'node-1' } } }],
        ['canvas_layout', {}, { plan: { nodeIds: ['node-2', 'a/b', 'node-1'] } }],
        ['canvas_append_text', {}, { plan: { nodeId: 'node-3' } }, done()],
      ),
    )
    // `node-1` is named by both open calls: it keeps its first place but points to the later call.
    // `a/b` is left out, and `node-3` is gone because its call has finished.
    expect(attention.map(({ nodeId, activityId: id }) => [nodeId, id])).toEqual([
      ['node-1', activityId(SCOPE, 'call-1')],
      ['node-2', activityId(SCOPE, 'call-1')],
    ])
  })

  // While the preparation is running, its row stands in for the model's row, and a stop or an end
  // of the run changes how it reads. Once completed, it stands before the model's row.
  it.each([
    ['preparing', {}, ['context-preparing']],
    ['preparing', { stopIntent: {} }, ['context-stopped']],
    ['preparing', { terminal: {} }, ['context-failed']],
    ['completed', {}, ['context-prepared', 'model']],
  ])('shows that a conversation is being shortened: %s %o', (phase, changes, phases) => {
    const journal = journalOf()
    // Cut after the first two events, so that the turn has started but has no result yet.
    const state = replayHarnessJournal({ version: 2, events: journal.events.slice(0, 2) }, runId)
    const { record } = runWith(journal)
    // The row carries the id of the turn, the same turn that the context preparation is keyed by.
    const rows = [{ id: activityId(SCOPE, 'turn-1'), ordinal: 1, phase: 'model', label: '' } as const]
    const session = { contextPreparations: { 'turn-1': { phase } as ContextPreparation } }
    const merged = mergeContextActivities({ run: { ...record(), ...changes } as never, state, session, rows })
    expect(merged.map((row) => row.phase)).toEqual(phases)
  })
})

describe('an answer', () => {
  const answer = { titles: { [NODE]: '海边' } }
  // In order: a known node is named by its title, an unknown one by a general word, an id cut off
  // at 20 characters is held back while the text still streams, and `node-1` stays as it is
  // because it lacks the long form of an id.
  it.each([
    [`已更新 ${NODE}。`, answer, false, '已更新 「海边」。'],
    [`已更新 ${NODE}。`, undefined, false, '已更新 该节点。'],
    [`已更新 ${NODE.slice(0, 20)}`, answer, true, '已更新 '],
    ['已更新 node-1。', answer, false, '已更新 node-1。'],
  ])('names what it speaks of: %s', (text, presentation, isStreaming, shown) =>
    expect(presentMainAnswer(text, presentation, isStreaming)).toBe(shown),
  )

  it('of the thread is shown by what its run knew, read once', async () => {
    const { record } = runWith(journalOf())
    const state = journalOf([
      'canvas_find_nodes',
      {},
      {},
      done(canonicalJson({ nodes: [{ ref: NODE, title: '海边' }] })),
    ])
    let reads = 0
    const present = createMainThreadAnswerPresenter({
      // The run has to have succeeded, as the presenter keeps answers between calls for such runs
      // alone.
      getRun: async () => ({ ...record(), terminal: { status: 'succeeded' } }) as never,
      // The counter goes up with each journal read, whatever the presenter does with the returned
      // object.
      readHarnessJournal: async () => ({ state, reads: (reads += 1) }) as never,
    })
    const message = { role: 'assistant', source: 'run-final-answer', sourceRunId: runId, scope: THREAD, body: NODE }
    const plain = { ...message, body: 'Done' } as ThreadMessage
    const [first, second, third] = await present([message, message, plain] as ThreadMessage[])
    expect([first!.body, second!.body]).toEqual(['「海边」', '「海边」'])
    // A body without a node reference gives back the same object, not a copy, hence `toBe`.
    expect(third).toBe(plain)
    await present([message] as ThreadMessage[])
    // The two messages of the first call share one read, and the second call is served from the
    // presenter's cache.
    expect(reads).toBe(1)
  })
})

test('a display is served from one load, and only for its own run', async () => {
  const { methods, run } = runWith(journalOf())
  const snapshot = (await methods.readHarnessPresentationSnapshot({ scope: SCOPE, limit: 10 })) as PresentationFacts
  expect(snapshot.goalSupport).toEqual({ canSupplement: false })
  expect(snapshot).not.toHaveProperty('publicReply')
  // The scope is compared on creation, so a foreign snapshot is refused before any read is made.
  expect(() => createHarnessPresentationReader({}, { ...SCOPE, runId: 'other' }, snapshot)).toThrow('SCOPE_MISMATCH')
  // A run that speaks the protocol but has no harness state is refused; without the protocol,
  // further down, the bare record comes back instead.
  run.state = { ...run.state, harness: undefined }
  await expect(methods.readHarnessPresentationSnapshot({ scope: SCOPE, limit: 10 })).rejects.toThrow(
    'PRESENTATION_OWNER',
  )
  run.change({ runtimeProtocol: undefined })
  expect(await methods.readHarnessPresentationSnapshot({ scope: SCOPE, limit: 10 })).toEqual({ run: run.state.record })
})

test('open canvas writes count until a verified reference proves them', async () => {
  // These ids are spread into the run's reference below, so the reference belongs to the uncertain
  // layout call.
  const plan = { schema: 'assistant-main-layout-plan-v1', executionKey: 'key-1', actionId: 'action-1' }
  // Both calls end uncertain, but the second has no plan for a canvas write and isn't counted, so
  // the totals come to 1 and not 2.
  const state = journalOf(['canvas_layout', {}, { plan }, uncertain], ['canvas_read_node', {}, {}, uncertain])
  const { record } = runWith(state)
  const read = (executionState: string) => {
    const executionTruthRefs = [{ ...plan, owner: 'canvas-action', state: executionState }]
    const run = { ...record(), terminal: { status: 'recovery-required' }, executionTruthRefs } as never
    return readExecutionRecoveryProjection({ readHarnessJournal: async () => ({ state }) as never }, run)
  }
  // A reference that is merely committed leaves the write pending; the same reference, once
  // verified, moves it from pending to recovered.
  expect(await read('committed')).toEqual({ state: 'pending', recovered: 0, failed: 0, pending: 1, canRecover: true })
  expect(await read('verified')).toEqual({ state: 'recovered', recovered: 1, failed: 0, pending: 0, canRecover: false })
})

describe('a preview', () => {
  // By default the digest fits the bytes written below. Passing `undefined` keeps that default
  // while another name is tried.
  async function openedFile(contentSha256 = sha256('picture'), name = 'picture.JPG') {
    const path = join(temporaryFolder(), name)
    writeFileSync(path, 'picture')
    const operation = {
      plan: {
        nodeId: 'node-1',
        confirmationSummary: { nodeTitle: '海边' },
        request: { referenceAssets: [{ type: 'image', path, contentSha256, title: 'C:\\photos\\a.jpg' }] },
      },
    }
    const mainGenerations = { version: 1, events: [], operations: { 'call-0': operation } } as never
    const { references } = await presentationOf(journalOf(['canvas_generate']), mainGenerations)
    const { ports } = runWith(journalOf(['canvas_generate']), mainGenerations)
    const runStore = {
      getRun: async () => (await ports.load(SCOPE))!.record,
      readHarnessGenerations: async () => ({ state: mainGenerations, snapshotJson: '' }),
    }
    const source = createActivityPreviewSource({ runtimeStore: { runStore } })
    // The preview is opened by the id that the presentation gave out, as a display would do it,
    // with no path passed in.
    return { path, references, open: () => source.open({ scope: THREAD, runId, activityRef: references[0]!.id }) }
  }

  it('gives the very bytes, once, and never a path', async () => {
    const { references, open } = await openedFile()
    expect(references[0]!.title).toBe('[本地路径已隐藏]')
    const preview = await open()
    // The upper-case `.JPG` still gives `image/jpeg`, and 7 is the length of `picture`.
    expect(preview).toMatchObject({ type: 'image', mimeType: 'image/jpeg', sizeBytes: 7 })
    expect(Buffer.from(await preview.readBytes()).toString()).toBe('picture')
    await preview.close()
    // Closing twice must do no harm, while reading after the close must fail.
    await preview.close()
    await expect(preview.readBytes()).rejects.toThrow('HARNESS_ACTIVITY_PREVIEW_UNAVAILABLE')
  })

  it('refuses a file that is another one, or has grown', async () => {
    // The digest is right here, but the plan calls the file an image and its name ends in `.mp3`,
    // so opening already fails.
    await expect((await openedFile(undefined, 'picture.mp3')).open()).rejects.toThrow('PREVIEW_UNAVAILABLE')
    // A wrong digest passes the opening and is noticed when the bytes are read, so the preview
    // still has to be closed.
    const changed = await (await openedFile('b'.repeat(64))).open()
    await expect(changed.readBytes()).rejects.toThrow('PREVIEW_UNAVAILABLE')
    await changed.close()
    const { path, open } = await openedFile()
    const grown = await open()
    // The file grows from 7 to 8 bytes between opening and reading, and the read must not hand out
    // either version.
    appendFileSync(path, '!')
    await expect(grown.readBytes()).rejects.toThrow('PREVIEW_UNAVAILABLE')
    await grown.close()
  })
})
