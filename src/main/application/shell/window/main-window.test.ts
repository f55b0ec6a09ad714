/*
 * Drives a shell started by startShell and checks its main window through opening, a second
 * launch, visibility, resizing, crashes and the loss of the engine. Events go in through the host,
 * the page or the window, and results are read from the window, the messages sent to the page and
 * the machine. The machine's window list still counts destroyed windows.
 */
import { expect, it, vi } from 'vitest'
import { BRIDGE_OWN_CHANNELS, SHELL_CHANNELS } from '#shared/bridge/shell.ts'
import { startShell } from '../testing/running-shell.ts'

it.each([
  [[], 'Tessary Hub', '', true],
  [
    ['--self-test', 'local', '--canvas-performance-test=planning-30-v1'],
    'Tessary Hub Self Test',
    '?selfTest=local',
    false,
  ],
  [
    [
      '--canvas-performance-test=v3-small-7-v1',
      '--canvas-performance-mode=long-memory',
      '--canvas-performance-grid=on',
    ],
    'Tessary Hub Performance · v3-small-7-v1',
    '?canvasPerformanceMode=long-memory&canvasPerformanceGrid=on&canvasPerformanceMiniMap=off&canvasPerformanceRuns=2&canvasPerformanceTest=v3-small-7-v1',
    true,
  ],
])('opens the window of the launch %j', async (args, title, query, shown) => {
  // The second row asks for a self-test and a measurement at once: the self-test decides title and
  // query, and the window stays hidden.
  const { window, machine } = await startShell({ args })
  expect([window.options.title, new URL(window.options.url).search, window.isVisible()]).toEqual([title, query, shown])
  expect(machine.trays).toHaveLength(args.length === 0 ? 1 : 0)
})

it('answers a second launch with the window it has, or with a new one', async () => {
  const { host, window, machine } = await startShell()
  window.hide()
  host.emit('activate')
  host.emit('second-launch', [])
  expect([machine.windows.length, window.state]).toMatchObject([1, { visible: true, focused: true }])
  window.destroy()
  host.emit('second-launch', [])
  expect([machine.windows.length, machine.exitStatus]).toEqual([2, null])
})

it('tells the page whether the user can see it', async () => {
  const { host, window, page } = await startShell()
  // Messages from the start are dropped, so the three payloads belong to the page's own question,
  // the minimizing and the restoring. The question from the other window must add none.
  page.sent.length = 0
  host.openWindow(window.options.url).page.post(BRIDGE_OWN_CHANNELS.askCompanionVisibility.name)
  page.post(BRIDGE_OWN_CHANNELS.askCompanionVisibility.name)
  window.minimize()
  window.restore()
  expect(page.sent.map(({ payload }) => payload)).toEqual([true, false, true])
})

it.each([
  [
    { x: 0, y: 0, width: 1920, height: 1040 },
    { x: 210, y: 60, width: 1500, height: 920 },
  ],
  [
    { x: 5, y: 30, width: 1400, height: 800 },
    { x: 5, y: 30, width: 1400, height: 800 },
  ],
])('maximizes for a project and comes back after sign-out in %j', async (workArea, bounds) => {
  const { shell, window, page, machine } = await startShell()
  // The first area centres the default size: x = (1920 - 1500) / 2 = 210 and y = (1040 - 920) / 2
  // = 60. The second is smaller than that size, so the window takes all of it.
  machine.displays = [{ ...machine.displays[0]!, workArea }]
  vi.useFakeTimers()
  const maximizing = page.request(SHELL_CHANNELS.maximizeWindow.name)
  await vi.advanceTimersByTimeAsync(72)
  expect(await maximizing).toBe(true)
  shell.restoreSignedOutWindow(page.event())
  // Lets the delayed second placing run too, which must end at the same bounds.
  await vi.advanceTimersByTimeAsync(80)
  expect(window.state).toMatchObject({ maximized: false, bounds })
})

it('reloads a crashed page, and asks first when it keeps crashing', async () => {
  const { window, page, machine } = await startShell()
  page.crash()
  page.crash()
  expect([page.mainFrame() !== null, machine.dialogs.length]).toEqual([true, 0])
  // The third crash within a minute passes the two silent reloads. No answer to reopen is queued,
  // and the window goes.
  page.crash()
  await vi.waitFor(() => expect(window.isDestroyed()).toBe(true))
})

it.each([
  [0, 2, null],
  [1, 1, 0],
])(
  'after losing the engine, the answer %i leaves %i windows opened and the exit status %s',
  async (answer, opened, status) => {
    const { host, window, machine } = await startShell()
    // Queued before the engine is lost, because the question follows at once. Answer 0 opens a
    // second window, and answer 1 ends the application with status 0.
    machine.dialogAnswers.push(answer)
    window.destroy()
    host.emit('engine-lost')
    await vi.waitFor(() => expect([machine.windows.length, machine.exitStatus]).toEqual([opened, status]))
  },
)
