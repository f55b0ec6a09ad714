/*
 * Plays one stage of real input, a pan or a zoom, into the page of the window that asked for it,
 * and answers with a receipt of the timing achieved. The handler finds the window, the runner
 * picks a start point inside the canvas and takes the starting time, and the loop for the stage
 * injects events at a fixed pause while it collects time stamps for the gap summary. The one thing
 * remembered between requests is when a page's last pan ended. A zoom uses that up, so a finite
 * gap between stages needs a pan of the same page before it.
 */
import type { HostPage, HostWindow, InjectedInput, MouseButton, Rectangle, Size } from '#desktop/host.ts'
import { PERFORMANCE_CHANNELS } from '#shared/bridge/performance.ts'
import { asRecord, clamp, isFiniteNumber, isOneOf } from '#shared/kit/values.ts'
import { pause } from '#shared/kit/waiting.ts'
import { CANVAS_PERFORMANCE_REAL_INPUT_SEGMENTS } from '#shared/measuring/ids.ts'
import type { PanStageReceipt, SpatialInputStageReceipt, ZoomStageReceipt } from '#shared/measuring/spatial-evidence.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'

/**
 * Nominally 18 × 16 + 32 = 320 ms; late timers make the measured duration longer.
 */
const PAN = { steps: 18, intervalMs: 16, reach: { x: 180, y: 64 }, restMs: 32 }
/**
 * The number of steps has to stay even, so that the two halves of the zoom cancel out.
 */
const ZOOM = { steps: 8, intervalMs: 24, delta: 90 }
const SPACE = { key: ' ', code: 'Space' }

/**
 * Not the wall clock, which can be set back between two stamps.
 */
const monotonicMilliseconds = (): number => performance.now()
/** To a hundredth. */
const roundedTimingMilliseconds = (value: number): number => Math.round(value * 100) / 100

export function summarizeInputEventGaps(stamps: readonly number[]): {
  readonly maxGapMs: number
  readonly p95GapMs: number
} {
  // After slice(1), the index points at the stamp before. The stamps 0, 10, 5, 30 give 10, -5 and
  // 25; the negative gap is dropped and the rest is sorted for the rank below.
  const gaps = stamps
    .slice(1)
    .map((stamp, index) => stamp - stamps[index]!)
    .filter((gap) => isFiniteNumber(gap) && gap >= 0)
    .toSorted((a, b) => a - b)
  // Nearest rank: the 17 gaps of a pan give ceil(16.15) - 1 = 16, the last index, so there the
  // 95th percentile equals the maximum. Without gaps the index is 0 and both results fall back to
  // 0.
  const index = clamp(Math.ceil(gaps.length * 0.95) - 1, 0, Math.max(0, gaps.length - 1))
  return {
    maxGapMs: roundedTimingMilliseconds(gaps.at(-1) ?? 0),
    p95GapMs: roundedTimingMilliseconds(gaps[index] ?? 0),
  }
}

/** The part of the canvas that the page named, as far as the window shows it; else everything that it shows. */
function resolveInputRect(rect: unknown, content: Size): Rectangle {
  const { x, y, width, height } = asRecord(rect)
  const whole = { x: 0, y: 0, ...content }
  if (!isFiniteNumber(x) || !isFiniteNumber(y) || !isFiniteNumber(width) || !isFiniteNumber(height)) return whole
  const [left, top] = [clamp(x, 0, content.width), clamp(y, 0, content.height)]
  // Edges are clamped, not the width: x -50 with width 200 leaves 0 to 150. A rectangle wholly
  // outside collapses to nothing, and the whole content is used instead.
  const [right, bottom] = [clamp(x + width, 0, content.width), clamp(y + height, 0, content.height)]
  return right > left && bottom > top ? { x: left, y: top, width: right - left, height: bottom - top } : whole
}

interface Stage {
  /** Does not wait for the page: the cadence is what is measured. */
  readonly send: (input: InjectedInput) => void
  readonly start: { readonly x: number; readonly y: number }
  readonly startedAt: number
}

async function runPan(
  { send, start, startedAt }: Stage,
  button: MouseButton,
): Promise<{ readonly receipt: PanStageReceipt; readonly endedAt: number }> {
  // With the left button, Space is held around the entire drag, from before the press until after
  // the release; the middle button goes without it.
  const holdsSpace = button === 'left'
  const stamps: number[] = []
  if (holdsSpace) send({ type: 'key-down', ...SPACE })
  send({ type: 'mouse-down', ...start, button, clickCount: 1 })
  for (let step = 1; step <= PAN.steps; step += 1) {
    // Runs from π/18 to π, so the path is a closed loop: step 1 is 31 right and 22 down, step 9 is
    // 180 right at the starting height, and step 18 is back at the start.
    const turn = (Math.PI * step) / PAN.steps
    stamps.push(monotonicMilliseconds())
    send({
      type: 'mouse-move',
      x: start.x + Math.round(PAN.reach.x * Math.sin(turn)),
      y: start.y + Math.round(PAN.reach.y * Math.sin(2 * turn)),
      button,
    })
    await pause(PAN.intervalMs)
  }
  send({ type: 'mouse-up', ...start, button, clickCount: 1 })
  if (holdsSpace) send({ type: 'key-up', ...SPACE })
  // The rest counts towards the duration, and the end of the pan is taken after it.
  await pause(PAN.restMs)
  const endedAt = monotonicMilliseconds()
  const receipt: PanStageReceipt = {
    durationMs: roundedTimingMilliseconds(endedAt - startedAt),
    ...summarizeInputEventGaps(stamps),
    moveSteps: PAN.steps,
    stage: 'pan',
    targetIntervalMs: PAN.intervalMs,
  }
  return { receipt, endedAt }
}

async function runZoom({ send, start, startedAt }: Stage, lastPanEnd: number): Promise<ZoomStageReceipt> {
  const stamps: number[] = []
  for (let step = 0; step < ZOOM.steps; step += 1) {
    // Four turns of -90, then four of 90, so the wheel deltas add up to 0.
    const deltaY = step < ZOOM.steps / 2 ? -ZOOM.delta : ZOOM.delta
    stamps.push(monotonicMilliseconds())
    send({ type: 'wheel', ...start, deltaX: 0, deltaY, modifiers: ['control'] })
    await pause(ZOOM.intervalMs)
  }
  return {
    durationMs: roundedTimingMilliseconds(monotonicMilliseconds() - startedAt),
    ...summarizeInputEventGaps(stamps),
    interStageGapMs: roundedTimingMilliseconds(startedAt - lastPanEnd),
    stage: 'zoom',
    targetIntervalMs: ZOOM.intervalMs,
    wheelSteps: ZOOM.steps,
  }
}

export interface InputSegmentNeeds {
  readonly registrar: Pick<Registrar, 'handle'>
  readonly activeWindowForEvent: (event: PageEvent) => HostWindow | null
}

/** Moves the pointer and turns the wheel as a user would, for the part of the script that the page cannot play itself. */
export function registerCanvasPerformanceInputSegment({ registrar, activeWindowForEvent }: InputSegmentNeeds): void {
  // Weak, so that remembering a pan does not keep a closed page in memory.
  const lastPanEnds = new WeakMap<HostPage, number>()

  async function run(page: HostPage, request: unknown): Promise<SpatialInputStageReceipt | null> {
    const { inputStage, panGesture, effectiveCanvasRect } = asRecord(request)
    // An unknown stage is answered before anything is injected.
    if (!isOneOf(inputStage, CANVAS_PERFORMANCE_REAL_INPUT_SEGMENTS)) return null
    const { x, y, width, height } = resolveInputRect(effectiveCanvasRect, await page.contentSize())
    const stage: Stage = {
      // Nobody waits for this promise, so a failed injection has to be caught here, or it would
      // surface as an unhandled rejection.
      send: (input) => void page.injectInput(input).catch(() => {}),
      start: { x: Math.round(x + width * 0.56), y: Math.round(y + height * 0.52) },
      startedAt: monotonicMilliseconds(),
    }
    if (inputStage === 'zoom') {
      // Without an earlier pan, the gap in the receipt comes out as Infinity, not as a number that
      // looks measured.
      const lastPanEnd = lastPanEnds.get(page) ?? -Infinity
      // Each pan serves one zoom; a second zoom must not report a gap that spans the first.
      lastPanEnds.delete(page)
      return runZoom(stage, lastPanEnd)
    }
    const { receipt, endedAt } = await runPan(stage, panGesture === 'middle' ? 'middle' : 'left')
    lastPanEnds.set(page, endedAt)
    return receipt
  }

  registrar.handle(PERFORMANCE_CHANNELS.runCanvasPerformanceInputSegment, (event, request) => {
    const window = activeWindowForEvent(event)
    return window ? run(window.page, request) : null
  })
}
