/*
 * Checks the verdict that decides whether a personal canvas may be deleted. In the table the
 * canvas counts as inactive, so the outcome depends on the files in its folder. The second test
 * sends page reports to a broker and moves a clock by hand, to see which report counts and for how
 * long. Both work in temporary folders and compare statuses alone.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { putFile } from '../../projects/testing.ts'
import { createTestStorage, draftWith, succeeded } from '../testing.ts'
import { canvasRootIdentityKey, createManagedCanvasRunEvidenceBroker } from './broker.ts'
import { runPreflight } from './preflight.ts'

const JOURNAL = '.tessary/generation-staging/generation-pending.json'
const ASSET = { type: 'image', id: 'a', path: '/a.png', generationAttemptId: 'g', contentSha256: 'a'.repeat(64) }

describe('a canvas that no page shows', () => {
  // A row holds its name, the fields merged into the draft, the files to put below the canvas root
  // by relative path, and the status expected.
  it.each<[string, object, Record<string, unknown>, string]>([
    ['a finished result', { generatedAsset: { ...ASSET, asyncTaskId: 't' } }, {}, 'terminal'],
    ['a queued node', { data: [{ runStatus: ' Queued ' }] }, {}, 'running-task'],
    ['a result on its way', {}, { [JOURNAL]: { entries: [{ phase: 'sealed' }] } }, 'running-task'],
    [
      'a released result',
      {},
      { [JOURNAL]: { entries: [{ phase: 'released-pending', recoveryEnvelope: {} }] } },
      'terminal',
    ],
    ['a damaged journal', {}, { [JOURNAL]: '{' }, 'state-unverified'],
    ['what a Mac leaves beside threads', {}, { '.tessary/assistant-runtime-v1/threads/.DS_Store': '' }, 'terminal'],
    ['a thread of no owner', {}, { '.tessary/assistant-runtime-v1/threads/a/b': '' }, 'state-unverified'],
  ])('with %s', async (_name, fields, files, status) => {
    const { lifecycle, create } = createTestStorage(temporaryFolder())
    const draft = { ...draftWith(''), ...fields }
    const { canvas } = succeeded(lifecycle.saveCanvasIfDigest(create().canvasId, '', { draft }))
    for (const [name, content] of Object.entries(files)) putFile(join(canvas.rootPath, name), content)
    // With `isInactive` true the preflight does not ask for page evidence, so the empty object
    // plays no part in the outcome.
    const answer = await runPreflight({ isInactive: () => true, evidenceFor: () => ({}) }, canvas)
    expect(answer.status).toBe(status)
  })
})

it('goes by the newest report of the page that shows a canvas, for eight seconds and one version', async () => {
  const { lifecycle, create } = createTestStorage(temporaryFolder())
  const canvas = create()
  // The broker reads this variable through `now`, so assigning to it ages a report without
  // waiting.
  let time = 0
  const broker = createManagedCanvasRunEvidenceBroker({ managedCanvasLifecycle: lifecycle, now: () => time })
  const context = {
    activeRootPath: canvas.rootPath,
    activeRootIdentityKey: canvasRootIdentityKey(canvas.rootPath),
    expectedPrimaryDigest: canvas.primaryDigest,
  }
  const rendererSessionId = randomUUID()
  // The defaults describe a page at rest, with three parts at one revision. `changes` replaces
  // whole parts, so a changed part must bring its own revision.
  function report(activeEpoch: number, revision: number, changes: object = {}): string {
    const idle = { state: 'terminal', revision }
    const sent = { canvasId: canvas.canvasId, rendererSessionId, renderer: idle, removal: idle, assistant: idle }
    return broker.report({ ...sent, ...changes }, { ...context, activeEpoch }).status
  }
  const verdict = async () =>
    (await runPreflight({ isInactive: () => false, evidenceFor: broker.evidenceFor }, canvas)).status

  // Nothing has been reported yet, and silence from a page does not count as rest.
  expect(await verdict()).toBe('state-unverified')
  expect(report(2, 1, { renderer: { state: 'active', revision: 1 } })).toBe('registered')
  // Elements are evaluated in order, so the verdict comes after three refused reports. Epoch 1
  // loses to 2 in spite of its higher revision 9, and one part left at revision 1 is enough to
  // refuse a report. The active report of epoch 2 still stands, hence 'running-task'.
  expect([
    report(1, 9),
    report(2, 2, { rendererSessionId: randomUUID() }),
    report(2, 2, { assistant: { state: 'terminal', revision: 1 } }),
    await verdict(),
  ]).toEqual(['stale-epoch', 'stale-session', 'stale-revision', 'running-task'])
  report(3, 1)
  // The report came at time 0, and the limit is inclusive: 8,000 still counts, 8,001 does not.
  time = 8_000
  expect(await verdict()).toBe('terminal')
  time = 8_001
  expect(await verdict()).toBe('state-unverified')
  // This report is fresh, so age cannot explain the refusals below. They come from the rename,
  // because `canvas` and `context` still describe the state before it.
  report(3, 2)
  await lifecycle.renameCanvas(canvas.canvasId, '海港')
  expect([await verdict(), report(3, 3)]).toEqual(['state-unverified', 'stale-identity'])
})
