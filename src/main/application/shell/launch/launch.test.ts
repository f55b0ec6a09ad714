/*
 * Checks how arguments become a launch, how a measurement is prepared, and how the primary
 * application starts, fails and reopens its window. The argument tests call the readers directly,
 * while the others run against a fake host whose recorded state they inspect afterwards. Two tests
 * replace the write to standard error, so the exact lines can be counted and compared.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { HOST_UNAVAILABLE } from '#desktop/host.ts'
import { createFakeHost } from '#desktop/testing/fake-host.ts'
import { codedError } from '#shared/kit/errors.ts'
import { readUpdateWindowOptions } from './launch-options.ts'
import { prepareLaunch, readLaunch } from './launch.ts'
import { registerPrimaryAppLifecycle } from './lifecycle.ts'

/**
 * Mixes the joined and the spaced form of a switch, so both get read. The default path holds '..'
 * to show that the result is normalised to '/attempt.json'.
 */
const attempt = (id: string, path = '/updates/../attempt.json') => [
  `--tessary-update-attempt=${id}`,
  '--tessary-update-transaction',
  path,
]

// Only the fields named in a row are compared. The rows fix the order of precedence and the
// fallbacks: '--self-test=local' wins over an earlier 'model', an empty switch yields to the
// assistant one, a self-test rules out a measurement, and 9 requested runs become 3. A switch with
// an unknown value or an unknown name beside it leaves the launch normal.
it.each<[string[], object]>([
  [['--self-test', 'model', '--self-test=local'], { isNormal: false, selfTest: { mode: 'local' } }],
  [['--self-test=', '--assistant-self-test', 'model'], { selfTest: { mode: 'model', outputPath: '' } }],
  [['--self-test=LOCAL'], { isNormal: true }],
  [['--self-test'], { isNormal: true }],
  [['--self-test=local', '--canvas-performance-test=planning-30-v1'], { canvasPerformance: null }],
  [attempt('Abcd-123'), { isNormal: true, updateAck: { attemptId: 'Abcd-123', transactionPath: '/attempt.json' } }],
  [attempt('abcd123'), { updateAck: null }],
  [attempt('-bcd1234'), { updateAck: null }],
  [attempt('abcd1234', 'attempt.json'), { updateAck: null }],
  [['--canvas-performance-test=planning-30-v1', '--canvas-performance-runs=9'], { canvasPerformance: { runs: 3 } }],
  [['--canvas-performance-test=planning-31-v1'], { isNormal: true }],
  [['--canvas-performance-test=planning-30-v1', '--canvas-performance-prob=overview'], { isNormal: true }],
  [['--canvas-performance-test=v3-small-7-v1', '--canvas-performance-grid=yes'], { isNormal: true }],
])('reads %j', (args, launch) => {
  expect(readLaunch(args)).toMatchObject(launch)
})

it('starts a measurement without what an earlier one has left, and says when there is none', async () => {
  const { application, machine } = createFakeHost()
  const sessions = join(application.folder('temp'), 'tessary-canvas-performance')
  const sessionOf = (processId: number) => join(sessions, `session-${processId}`, 'windows')
  // The parent of the test process is alive while the test runs, so its session folder stands for
  // a measurement still in progress and has to survive the cleanup.
  const [abandoned, running] = [sessionOf(4_194_305), sessionOf(process.ppid)]
  for (const folder of [abandoned, running]) mkdirSync(folder, { recursive: true })
  const written = vi.spyOn(process.stderr, 'write').mockReturnValue(true)

  await prepareLaunch(application, ['--canvas-performance-test=planning-31-v1'])
  // An unknown measurement name yields one explanatory line and touches nothing: the abandoned
  // folder stays and the engine settings remain empty.
  expect(written.mock.calls).toEqual([[expect.stringMatching(/^Canvas performance: nothing is measured, .*\n$/)]])
  expect([existsSync(abandoned), machine.engineSettings]).toEqual([true, {}])

  await prepareLaunch(application, ['--canvas-performance-test=planning-30-v1'])
  // The count is still 1 because the spy also holds the line from the first call, so the valid
  // measurement itself wrote nothing.
  expect([existsSync(abandoned), existsSync(running), written.mock.calls.length]).toEqual([false, true, 1])
  expect(machine.engineSettings).toEqual({ autoplayWithoutGesture: true, preciseHeapSizes: true })
})

// The page switch alone decides between null and options. Preview needs exactly '1', so 'true'
// reads as false, and a missing status becomes an empty path.
it.each<[string[], object | null]>([
  [['--tessary-update-window='], null],
  [
    ['--tessary-update-window=page.html', '--tessary-update-preview=true'],
    { windowPath: 'page.html', statusPath: '', preview: false },
  ],
  [
    ['--tessary-update-preview', '1', '--tessary-update-status=s.json', '--tessary-update-window', 'page.html'],
    { windowPath: 'page.html', statusPath: 's.json', preview: true },
  ],
])('is the update window and nothing else for %j', (args, options) => {
  expect(readUpdateWindowOptions(args)).toEqual(options)
})

// The first error carries a private path in its message, and the expected line shows only its
// code. The second keeps its message, which tells the user what to do.
it.each([
  [codedError('STORE_DAMAGED', 'a private path'), 'Canvas performance source initialization failed (STORE_DAMAGED).'],
  [codedError(HOST_UNAVAILABLE, 'Install a browser.'), `${HOST_UNAVAILABLE}: Install a browser.`],
])('ends with one line and status 1, and opens no window, when the start-up fails with %s', async (error, line) => {
  const host = createFakeHost()
  const written = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  const createMainWindow = vi.fn()
  // Telling the user fails as well, which must not keep the line from being written or the exit
  // status from becoming 1.
  const tellFailure = vi.fn(() => Promise.reject(new Error('There is no screen.')))
  await registerPrimaryAppLifecycle({
    ...host,
    launch: readLaunch([]),
    appTray: { createAppTray() {}, markAppQuitRequested() {}, shouldCloseToTrayOnWindowClose: () => false },
    getMainWindow: () => null,
    createMainWindow,
    focusMainWindow() {},
    askToReopen: () => Promise.resolve(false),
    tellFailure,
    // This rejection is the start-up failure under test, and no main window may have been created
    // by the time it is handled.
    registerIpc: () => Promise.reject(error),
  })
  expect(tellFailure).toHaveBeenCalledExactlyOnceWith(expect.stringContaining(line))
  expect(written.mock.calls).toEqual([[`${line}\n`]])
  expect([host.machine.exitStatus, createMainWindow.mock.calls]).toEqual([1, []])
})

it('opens the window again when the user returns to the application, also while hidden ones work', async () => {
  const host = createFakeHost()
  const createMainWindow = vi.fn()
  await registerPrimaryAppLifecycle({
    ...host,
    launch: readLaunch([]),
    appTray: { createAppTray() {}, markAppQuitRequested() {}, shouldCloseToTrayOnWindowClose: () => true },
    getMainWindow: () => null,
    createMainWindow,
    focusMainWindow() {},
    askToReopen: () => Promise.resolve(false),
    tellFailure: null,
    registerIpc() {},
  })
  // A hidden window is open but getMainWindow still answers null, so activation must not take the
  // hidden one for the main window.
  host.windows.openHidden({ url: 'tessary-bundle://app/executor.html' })
  host.emit('activate')
  // One call belongs to the start-up and the other to the activation.
  expect(createMainWindow).toHaveBeenCalledTimes(2)
})
