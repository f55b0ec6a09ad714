/*
 * Drives whole measurements on a fake host, from the switches to the exit status, the printed line
 * and the written report. `start` goes through the same steps as a real launch, and `ask` then
 * plays the part of the page. The finishing request is answered before the report is written, so
 * the tests poll for the exit status before they look at the file. The session test calls
 * prepareMeasurement directly and opens no window.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { createFakeHost } from '#desktop/testing/fake-host.ts'
import { PERFORMANCE_CHANNELS } from '#shared/bridge/performance.ts'
import { asRecord } from '#shared/kit/values.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createTrustedRegistrar } from '#main/platform/requests/trusted-ipc.ts'
import { buildCanvasFormalSessionSourceTupleHash, type CanvasFormalSessionManifest } from './launch/formal-session.ts'
import { type CanvasPerformanceOptions, readCanvasPerformanceOptions } from './launch/options.ts'
import { prepareMeasurement } from './launch/prepare.ts'
import { createMeasurement, registerWithoutMeasurement } from './register.ts'
import { loadLocalWorkflowPerformanceSource } from './source/local-source.ts'

// Only the tests of the endings fake the clock, but a failing one must not leave it faked for the
// next.
afterEach(() => vi.useRealTimers())

/** A start with these switches, `…` standing for `--canvas-performance-`, up to the opened window. */
async function start(switches: readonly string[]) {
  const root = temporaryFolder()
  const host = createFakeHost({ root })
  const printed: string[] = []
  // The stream's `write` returns a boolean, and `push` returns the new length, so the comparison
  // yields true.
  const print = (text: unknown) => printed.push(String(text)) > 0
  vi.spyOn(process.stdout, 'write').mockImplementation(print)
  vi.spyOn(process.stderr, 'write').mockImplementation(print)
  // The assertion holds while the switches of a test are known ones. Those that are known but
  // impossible still give options, whose refusal comes out of `prepare` below.
  const options = readCanvasPerformanceOptions(switches.map((each) => each.replace('…', '--canvas-performance-')))!
  const installation = {
    root,
    resourcesFolder: root,
    version: '1.2.3',
    isPackaged: true,
    updatePlatform: '',
    devServerUrl: '',
  }
  const measurement = createMeasurement({ host, installation, options })
  await measurement.prepare()
  // Before the window opens, so that the first request of its page finds a handler. This also
  // starts the watchdog.
  measurement.registerRequests({
    registrar: createTrustedRegistrar(host.messages, () => true),
    activeWindowForEvent: ({ sender }) => host.windows.ofPage(sender),
  })
  const window = host.openWindow()
  measurement.placeWindow(window)
  const ask = (method: keyof typeof PERFORMANCE_CHANNELS, ...args: unknown[]) =>
    window.page.request(PERFORMANCE_CHANNELS[method].name, ...args)
  return { root, host, window, ask, printed }
}

/**
 * Two nodes show the same picture by a relative path. That is why the tests expect 2 nodes but 1
 * reference, and an absolute path in the snapshot.
 */
function saveCanvas(): string {
  const folder = temporaryFolder()
  const path = join(folder, 'My film.kelpflow.json')
  writeFileSync(join(folder, 'a.png'), 'picture')
  const nodes = ['a', 'b'].map((id) => ({
    id,
    type: 'tessary-v2-material',
    position: { x: 0, y: 0 },
    data: { kind: 'image', filePath: 'a.png' },
  }))
  writeFileSync(path, JSON.stringify({ draft: { v2Canvas: { version: 1, nodes, edges: [] } } }))
  return path
}

/**
 * The title is there to be left out of the written report, the duration to be kept.
 */
const run = {
  capture: { durationMs: 5, title: 'My film' },
  session: {},
  interactionScript: { completed: true },
  connectionPreviewPerformance: null,
}
/**
 * The unmeasured verdict is not among the required checks, so this report can still pass.
 */
const report = {
  status: 'complete',
  requiredChecks: ['scriptCompleted'],
  verdicts: { scriptCompleted: 'pass', connectionPreviewMeasured: 'unmeasured' },
  runs: [run],
}

it('measures a local canvas, and its report tells nothing of it', async () => {
  const path = saveCanvas()
  const { root, host, ask, printed } = await start(['…test=real-workflow-local-v1', `…workflow=${path}`, '…runs=1'])
  // Each start answers one of the two contexts; the other is null, which tells the page that it is
  // not meant.
  expect(await ask('getCanvasV3PerformanceTestContext')).toBeNull()
  const context = asRecord(await ask('getCanvasPerformanceTestContext'))
  expect(context).toMatchObject({
    request: { scenarioId: 'real-workflow-local-v1', layoutProfile: 'canvas-only', isSpatial: false },
    snapshot: {
      summary: { nodeCounts: { total: 2 } },
      draft: { nodes: [{ data: { filePath: join(path, '../a.png') } }, {}] },
    },
  })
  expect(await ask('readCanvasPerformanceMemory')).toMatchObject({ rendererProcessId: 4711 })
  // The page tells its display and its heap, but no process id. The id in the written report is
  // added by the main process.
  const renderer = { preload: { display: { width: 1500 }, memory: { javascriptHeap: null } } }
  await ask('finishCanvasPerformanceTest', { ...report, environment: { renderer } })
  // Status 0 is set after the file is written, so the path can be read from the printed line from
  // here on.
  await vi.waitFor(() => expect(host.machine.exitStatus).toBe(0))
  const written = /^Canvas performance: pass, (.*)\n$/.exec(printed.join(''))?.[1] ?? ''
  expect(written.startsWith(join(root, 'userData/canvas-performance-reports/real-workflow-local-v1-'))).toBe(true)
  const text = readFileSync(written, 'utf8')
  expect(JSON.parse(text)).toMatchObject({
    overallVerdict: 'pass',
    errors: [],
    inputSource: { unchanged: true, referenceCount: 1 },
    environment: { appVersion: '1.2.3', renderer: { display: { width: 1500 }, memory: { processId: 4711 } } },
    runs: [{ capture: { durationMs: 5 } }],
  })
  // Covers the title of the run, the name of the canvas file and that of the picture.
  expect(text).not.toMatch(/film|\.png/)
})

it('fails a report whose canvas has changed meanwhile, or whose run is missing', async () => {
  const path = saveCanvas()
  // The folder does not exist yet: only its nearest existing parent is checked at the start. The
  // ending in capitals is accepted because the path is compared in lower case.
  const output = join(temporaryFolder(), 'new folder', 'report.JSON')
  const switches = ['…test=real-workflow-local-v1', `…workflow=${path}`, `…output=${output}`]
  const { host, ask } = await start(switches)
  // Changed after the start took its record of the source, so the second reading differs from the
  // first.
  writeFileSync(path, readFileSync(path, 'utf8').replace('"b"', '"c"'))
  await ask('finishCanvasPerformanceTest', report)
  await vi.waitFor(() => expect(host.machine.exitStatus).toBe(2))
  // No `runs` switch means 3 runs, and the report brings one. Together with the changed canvas
  // that makes two errors, both in one file.
  expect(JSON.parse(readFileSync(output, 'utf8'))).toMatchObject({
    overallVerdict: 'fail',
    exitCode: 2,
    errors: ['runs must contain exactly 3', 'sourceIntegrity must prove an unchanged read-only source'],
  })
})

it('writes of a V3 report that names something private only what is wrong with it', async () => {
  const write = async (more: object) => {
    // A new start for each report, since a measurement takes only one and then ends the process.
    const { host, ask, printed } = await start(['…test=v3-small-7-v1', '…runs=1'])
    expect(await ask('getCanvasPerformanceTestContext')).toBeNull()
    await ask('finishCanvasV3PerformanceTest', { surface: 'production-v3', environment: {}, ...more })
    await vi.waitFor(() => expect(host.machine.exitStatus).toBe(2))
    const path = /fail, (.*canvas-v3-performance-reports.*)\n/.exec(printed.join(''))![1]!
    return asRecord(JSON.parse(readFileSync(path, 'utf8')))
  }
  // This one fails its checks too, hence status 2, but it names nothing private and is written
  // with its content.
  expect(await write({})).toMatchObject({ surface: 'production-v3', sourceIntegrity: { unchanged: true } })
  // The added field makes the privacy check object, so nothing but `errors` is left in the file.
  const { errors, ...rest } = await write({ nodeText: 'My film' })
  expect([errors, rest]).toEqual([expect.arrayContaining(['report.nodeText is not permitted']), {}])
})

it.each<[string, (started: Awaited<ReturnType<typeof start>>) => unknown]>([
  ['its window is closed', ({ window }) => window.destroy()],
  ['its page crashes', ({ window }) => window.page.crash()],
  ['it is asked to quit', ({ host }) => host.emit('before-quit')],
  ['nothing comes in 8 minutes', () => vi.advanceTimersByTime(480_000)],
])('ends with status 1 and no report when %s', async (_, happens) => {
  // Has to come before `start`, which sets the watchdog; a timer set on the real clock would not
  // move with the faked one. 480,000 ms are 8 minutes.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const started = await start(['…test=planning-30-v1'])
  happens(started)
  await vi.waitFor(() => expect(started.host.machine.exitStatus).toBe(1))
  expect(started.printed.join('')).toMatch(/^Canvas performance: no report, .*\n$/)
  // The check for a writable folder creates nothing, so an ending without a report leaves no
  // folder behind.
  expect(existsSync(join(started.root, 'userData'))).toBe(false)
})

it('ends the start when what was asked for cannot be measured', async () => {
  const canvas = ['…test=real-workflow-local-v1', `…workflow=${saveCanvas()}`]
  // Written with a capital to show that the project folder is recognised in any case.
  const project = join(temporaryFolder(), '.Tessary')
  mkdirSync(project)
  // Promise.all keeps the order of the list, so each code below belongs to the switches in the
  // same place. The fourth output lies beneath this test file: the nearest existing parent is then
  // a file, not a folder.
  const codes = await Promise.all(
    [
      ['…test=real-workflow-local-v1'],
      ['…test=v3-local-workflow-readonly-v1'],
      ['…test=v3-small-7-v1', '…probe=overview'],
      ['…test=v3-small-7-v1', '…mode=long-memory'],
      [...canvas, '…output=report.txt'],
      [...canvas, '…output=mine.kelpflow.JSON'],
      [...canvas, `…output=${project}/report.json`],
      [...canvas, `…output=${import.meta.filename}/new/report.json`],
      ['…test=real-workflow-local-v1', '…workflow=/missing.kelpflow.json'],
    ].map((switches) => start(switches).catch((error: unknown) => asRecord(error)['code'])),
  )
  expect(codes.join(' ')).toBe(
    'WORKFLOW_REQUIRED WORKFLOW_REQUIRED SWITCHES_NOT_FOR_SCENARIO SWITCHES_NOT_FOR_SCENARIO ' +
      'OUTPUT_PATH_REFUSED OUTPUT_PATH_REFUSED OUTPUT_PATH_REFUSED OUTPUT_PATH_REFUSED SOURCE_UNREADABLE',
  )
  // Told apart by its message, while the starts above are compared by code.
  await expect(start([...canvas, '…manifest=/session.json'])).rejects.toThrow('formal session manifest')
})

it('measures a planned session only on its canvas and under its profiles', async () => {
  const workflowPath = saveCanvas()
  // The session has to carry the hashes of the very canvas just saved, or binding would refuse it
  // before the profiles are compared.
  const { integrity } = await loadLocalWorkflowPerformanceSource(workflowPath)
  const planned = { cohortId: 'spec036-a', scenarioVersion: 'v1' }
  const sourceTupleHash = buildCanvasFormalSessionSourceTupleHash({
    ...planned,
    ...integrity,
    referenceManifestSha256: integrity.mediaManifestSha256,
  })
  const formalSession: CanvasFormalSessionManifest = {
    ...planned,
    schemaVersion: 'spec036-formal-session-v1',
    sessionId: 'spec036-a',
    copyMode: 'readonly-performance',
    windowProfile: 'fixed-1500',
    layoutProfile: 'normal-sidebar',
    inputProfile: 'mouse',
    playbackProfile: 'no-playback',
    sourceTupleHash,
    workingCopyHash: integrity.workflowSha256,
    expectedSemanticDeltaHash: null,
    manifestHash: 'a'.repeat(64),
  }
  const options = readCanvasPerformanceOptions(['--canvas-performance-test=planning-30-v1'])!
  // The base options name no profile. The window profile therefore falls back to `fixed-1500`,
  // which matches the session, and the layout to `canvas-only`, which does not until it is
  // changed.
  const prepare = (change: Partial<CanvasPerformanceOptions>) =>
    prepareMeasurement({ ...options, workflowPath, formalSession, ...change }, workflowPath)
  expect(await prepare({ layoutProfile: 'normal-sidebar' })).toMatchObject({
    formalSession: { sessionId: 'spec036-a', sourceBinding: 'verified-local-workflow' },
  })
  await expect(prepare({})).rejects.toMatchObject({ code: 'FORMAL_SESSION_PROFILE_MISMATCH' })
  await expect(prepare({ workflowPath: undefined })).rejects.toMatchObject({ code: 'FORMAL_SESSION_WITHOUT_WORKFLOW' })
  // One space at the end leaves the JSON the same in meaning, yet the session no longer fits: it
  // is bound to the text of the file.
  writeFileSync(workflowPath, `${readFileSync(workflowPath, 'utf8')} `)
  await expect(prepare({ layoutProfile: 'normal-sidebar' })).rejects.toThrow('does not match the loaded working copy')
})

it('answers an ordinary page that nothing is measured', async () => {
  const host = createFakeHost()
  registerWithoutMeasurement({ registrar: createTrustedRegistrar(host.messages, () => true) })
  const { page } = host.openWindow()
  const ask = (method: keyof typeof PERFORMANCE_CHANNELS) => page.request(PERFORMANCE_CHANNELS[method].name)
  expect([await ask('getCanvasPerformanceTestContext'), await ask('getCanvasV3PerformanceTestContext')]).toEqual([
    null,
    null,
  ])
  // These have no handler in an ordinary start, so the request itself fails instead of answering
  // null.
  await expect(ask('runCanvasPerformanceInputSegment')).rejects.toThrow()
  await expect(ask('finishCanvasPerformanceTest')).rejects.toThrow()
})
