/*
 * Exercises window profiles and injected input against a fake host. The profile tests set the
 * host's displays and then look at the window's bounds or at the environment written into the
 * options. The input tests register the real handler, send requests from a page and compare the
 * receipt with the list of events that the page was given. They run on fake timers, which is why
 * durations and gaps can be expected to the millisecond.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { Display, Rectangle } from '#desktop/host.ts'
import { createFakeHost } from '#desktop/testing/fake-host.ts'
import { PERFORMANCE_CHANNELS } from '#shared/bridge/performance.ts'
import { createTrustedRegistrar } from '#main/platform/requests/trusted-ipc.ts'
import { registerCanvasPerformanceInputSegment, summarizeInputEventGaps } from './input-segment.ts'
import {
  applyCanvasPerformanceWindowProfile as apply,
  canvasPerformanceWindowOptions,
  configureCanvasPerformanceWindow,
  normalizeCanvasPerformanceWindowProfile as normalize,
} from './window-profile.ts'

// openInput switches to fake timers and does not switch back itself.
afterEach(() => vi.useRealTimers())

const PRIMARY = { x: 0, y: 0, width: 1920, height: 1040 }
/**
 * The bounds equal the work area, so two displays without ids and with one work area count as the
 * same screen.
 */
function displayOf(id: string, workArea: Rectangle, isPrimary = false): Display {
  return { id, isPrimary, workArea, bounds: workArea, scaleFactor: 1.25 }
}

// In the second case the primary screen is the widest and is still passed over. Display 3 rounds
// from 2559.5 × 1400.4 to 2560 × 1400, the same area as display 4, so the order of the list
// decides; its y of 0.5 becomes 1.
it.each<[string, readonly Display[], Rectangle]>([
  ['the only screen', [displayOf('1', PRIMARY, true)], PRIMARY],
  [
    'the largest further screen, the first of equal ones',
    [
      displayOf('1', { ...PRIMARY, width: 9000 }, true),
      displayOf('2', { x: -800, y: 0, width: 800, height: 600 }),
      displayOf('3', { x: -2560, y: 0.5, width: 2559.5, height: 1400.4 }),
      displayOf('4', { x: 9000, y: 0, width: 2560, height: 1400 }),
    ],
    { x: -2560, y: 1, width: 2560, height: 1400 },
  ],
  [
    'the primary screen when the other one is a copy of it',
    [displayOf('', PRIMARY, true), displayOf('', PRIMARY)],
    PRIMARY,
  ],
])('fills %s', async (_, displays, filled) => {
  const host = createFakeHost()
  host.machine.displays = [...displays]
  const window = host.openWindow()
  // Maximized beforehand, so that the expected false below shows that the state was really left.
  window.maximize()
  expect(await apply(' maximized-display ', host.displays, window)).toBe('maximized-display')
  expect([window.state.maximized, window.state.bounds]).toEqual([false, filled])
})

it('knows its profiles, and no others', () => {
  // A value that is not text and a blank one fall back to the default; spaces around a name do not
  // matter.
  expect([normalize(3), normalize(' '), normalize('maximized-display ')]).toEqual([
    'fixed-1500',
    'fixed-1500',
    'maximized-display',
  ])
  expect(() => canvasPerformanceWindowOptions('Fixed-1500')).toThrow(
    'Invalid canvas performance window profile: Fixed-1500. Expected one of: fixed-1500, maximized-display.',
  )
})

it('keeps what is known of the window current, also without any display', async () => {
  const host = createFakeHost()
  host.machine.displays = [displayOf('1', PRIMARY, true)]
  const window = host.openWindow()
  // Without a profile the default applies, so the window is not moved; the call fills this object
  // in.
  const options: Parameters<typeof configureCanvasPerformanceWindow>[0] = {}
  await configureCanvasPerformanceWindow(options, host.displays, window)
  const displayWorkArea = { height: 1040, width: 1920 }
  const environment = { contentHeight: 920, contentWidth: 1500, devicePixelRatio: 1.25, displayWorkArea }
  expect(options?.windowProfileEnvironment).toEqual({ ...environment, id: 'fixed-1500' })
  // Taking the displays away triggers nothing by itself. The resize in the next line starts the
  // new reading, in which 1499.6 rounds to 1500 and all that came from a display turns null.
  host.machine.displays = []
  window.setBounds({ width: 1499.6 })
  // The resize handler does not hand out its promise, so the test has to poll for the result.
  await vi.waitFor(() =>
    expect(options?.windowProfileEnvironment).toMatchObject({
      contentWidth: 1500,
      devicePixelRatio: null,
      displayWorkArea: { height: null, width: null },
    }),
  )
})

function openInput() {
  vi.useFakeTimers()
  const host = createFakeHost()
  registerCanvasPerformanceInputSegment({
    registrar: createTrustedRegistrar(host.messages, () => true),
    activeWindowForEvent: ({ sender }) => host.windows.ofPage(sender),
  })
  const { page } = host.openWindow()
  async function run(inputStage: string, more: object = {}, from = page) {
    const { name } = PERFORMANCE_CHANNELS.runCanvasPerformanceInputSegment
    // Not awaited yet: the answer depends on timers that the next line moves on, so waiting here
    // would hang.
    const answer = from.request(name, { inputStage, ...more })
    await vi.runAllTimersAsync()
    return answer
  }
  return { host, page, run }
}

it('pans in a loop while Space or the middle button is held', async () => {
  const { page, run } = openInput()
  const effectiveCanvasRect = { x: 100, y: 50, width: 1000, height: 500 }
  expect(await run('pan', { effectiveCanvasRect })).toEqual({
    durationMs: 320,
    maxGapMs: 16,
    p95GapMs: 16,
    moveSteps: 18,
    stage: 'pan',
    targetIntervalMs: 16,
  })
  // 100 + 1000 × 0.56 = 660 and 50 + 500 × 0.52 = 310.
  const start = { x: 660, y: 310 }
  // Space down, button down, 18 moves, button up, Space up.
  expect(page.injected).toHaveLength(22)
  expect(page.injected.slice(0, 3)).toEqual([
    { type: 'key-down', key: ' ', code: 'Space' },
    { type: 'mouse-down', ...start, button: 'left', clickCount: 1 },
    { type: 'mouse-move', x: 691, y: 332, button: 'left' },
  ])
  // Two events come before the first move, so index 10 is step 9, the far point of the loop, at
  // the starting height.
  expect(page.injected[10]).toMatchObject({ x: 840, y: 310 })
  expect(page.injected.slice(19)).toEqual([
    { type: 'mouse-move', ...start, button: 'left' },
    { type: 'mouse-up', ...start, button: 'left', clickCount: 1 },
    { type: 'key-up', key: ' ', code: 'Space' },
  ])
  page.injected.length = 0
  // The rectangle lies outside the window, so the start comes from the whole content of 1500 ×
  // 920: 840 and 478.4, rounded to 478. Without the two key events, 20 are left.
  await run('pan', { panGesture: 'middle', effectiveCanvasRect: { x: 5000, y: 0, width: 10, height: 10 } })
  expect(page.injected).toHaveLength(20)
  expect(page.injected[0]).toMatchObject({ type: 'mouse-down', button: 'middle', x: 840, y: 478 })
})

it('zooms there and back, and says how long ago the same page was panned', async () => {
  const { host, page, run } = openInput()
  // A pan in another window must not count as a pan of this page.
  await run('pan', {}, host.openWindow().page)
  expect(await run('zoom')).toMatchObject({ interStageGapMs: Infinity })
  await run('pan')
  // Stands for the time between the stages, and has to come back as the gap.
  vi.advanceTimersByTime(41)
  page.injected.length = 0
  expect(await run('zoom')).toEqual({
    durationMs: 192,
    maxGapMs: 24,
    p95GapMs: 24,
    interStageGapMs: 41,
    stage: 'zoom',
    targetIntervalMs: 24,
    wheelSteps: 8,
  })
  // An event that is not a wheel event would show up as false, so this also proves that nothing
  // else was sent.
  expect(page.injected.map((input) => input.type === 'wheel' && input.deltaY)).toEqual([
    -90, -90, -90, -90, 90, 90, 90, 90,
  ])
  expect(page.injected[0]).toMatchObject({ modifiers: ['control'], deltaX: 0 })
  // The first zoom has used up the pan.
  expect(await run('zoom')).toMatchObject({ interStageGapMs: Infinity })
  page.injected.length = 0
  expect([await run('scroll'), page.injected]).toEqual([null, []])
})

it('sums up the gaps between events', () => {
  // The step from 10 back to 5 is left out, which leaves gaps of 10 and 25.
  expect(summarizeInputEventGaps([0, 10, 5, 30])).toEqual({ maxGapMs: 25, p95GapMs: 25 })
  expect(summarizeInputEventGaps([7])).toEqual({ maxGapMs: 0, p95GapMs: 0 })
})
