/*
 * Tests which diagnostic records are saved and when, with a test canvas session and a mocked
 * bridge. setUp leads four save methods of the bridge to one mock, so saved() lists records of
 * different kinds in the order of the calls. run() plays an attempt through the session, first
 * running and then failed, the way a change of the canvas would arrive.
 */
import { expect, it, vi } from 'vitest'
import { testNode, testSession } from '#shared/canvas/testing.ts'
import { createStore } from '#shared/kit/store.ts'
import { createDeveloperRecords, type DeveloperRecordsNeeds } from './developer-records.ts'

const BUSY = { ok: false, error: '项目正在处理另一项文件操作，请稍后重试。' }

function setUp({ enabled = true, storageKind = 'project', permissions = ['developer'] } = {}) {
  const { session } = testSession({ nodes: [testNode('image', 'n', { data: { prompt: '雪' } })] })
  const save = vi.fn((_folder: string, _record: object) => Promise.resolve<object>({ ok: true }))
  const shown = {
    identity: { storageKind, rootPath: '/home/短片', workflowId: 'flow', workflowFileName: 'a.kelpflow.json' },
    session,
    title: () => '画布',
    autosave: { getSnapshot: () => ({ status: 'saved' }) },
  }
  const needs = {
    bridge: {
      saveRunDiagnostic: save,
      saveChatDiagnostic: save,
      saveRendererDiagnostic: save,
      saveCanvasSnapshotDiagnostic: save,
    },
    settings: createStore({ developerDiagnosticsEnabled: enabled, cloud: { permissions } }),
    stage: createStore({ shown, entering: null }),
    conversation: { ...createStore({}), readRun: () => Promise.resolve(true) },
  } as unknown as DeveloperRecordsNeeds
  const records = createDeveloperRecords(needs)
  const saved = () => save.mock.calls.map(([, record]) => record)
  // The fields come last in the first patch, so a test can add an owner or replace a default. The
  // second patch clears the execution key, yet the record is expected to carry it as runId, so it
  // has to be remembered from the running state.
  function run(fields: object): void {
    session.patchNodeContent('n', { runStatus: 'running', runExecutionKey: 'attempt', ...fields })
    session.patchNodeContent('n', { runStatus: 'error', runExecutionKey: undefined, runMessage: '内容被拒绝' })
  }
  return { records, save, saved, run }
}

it('records a run that the user started, once the project is free, and none of the assistant', async () => {
  const { run, save, saved } = setUp()
  run({ runOwner: 'assistant' })
  expect(saved()).toEqual([])
  // Refuses one save; the calls after it fall back to the mock's default of success.
  save.mockResolvedValueOnce(BUSY)
  run({ runOwner: undefined })
  await expect.poll(saved).toHaveLength(2)
  // Compares identity, not content: the second attempt has to hand over the very same record
  // instead of building a new one.
  expect(saved()[1]).toBe(saved()[0])
  expect(saved()[0]).toMatchObject({
    runId: 'attempt',
    workflow: { id: 'flow' },
    primaryNodes: [{ title: '图片', kind: 'image', status: 'blocked', input: '雪', output: '内容被拒绝' }],
  })
})

it('records one error a second, with the canvas as it was', async () => {
  const { records, saved } = setUp()
  records.noteError({ source: 'window-error', error: new Error('first') })
  records.noteError({ source: 'window-error', error: new Error('second') })
  await expect.poll(saved).toHaveLength(2)
  // The two entries are the first error and a snapshot of the canvas; the second error, noted
  // right after the first, leaves no record.
  expect(saved()).toMatchObject([{ message: 'Error: first' }, { nodes: [{ id: 'n' }] }])
})

// Every case changes one condition and keeps the other defaults of setUp, so each is shown to be
// enough on its own to prevent records.
it.each([{ enabled: false }, { storageKind: 'personal' }, { permissions: [] }])(
  'records nothing with %j',
  async (world) => {
    const { records, run, saved } = setUp(world)
    run({})
    // The error here is a plain string rather than an Error, and it must leave no record either.
    records.noteError({ source: 'window-error', error: 'text' })
    await records.takeSnapshot()
    expect(saved()).toEqual([])
  },
)
