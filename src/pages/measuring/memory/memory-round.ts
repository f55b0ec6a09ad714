/*
 * Drives a repeating pan and zoom over the canvas for a fixed time, then leaves it idle, while a
 * sampler reads memory alongside both phases. One clock and one list of samples, held in the
 * closure of `sampleMemory`, run through browsing, rest and the final reading, so times can be
 * compared across phases. `captureRun` surrounds both phases, and its figures are merged at the
 * end with those of the script that a spatial request runs first.
 */
import type { Point } from '#shared/canvas/types.ts'
import { pause } from '#shared/kit/waiting.ts'
import { V2_CANVAS_LONG_MEMORY_BROWSE_MS, V2_CANVAS_LONG_MEMORY_IDLE_MS } from '#shared/measuring/long-memory.ts'
import type { MemorySample } from '#shared/measuring/standard-report.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import type { RunTurn, ScriptRun } from '../producers.ts'
import { captureRun } from '../script/capture.ts'
import { createHand } from '../script/hand.ts'
import { runScript } from '../script/run-script.ts'
import { centreOf, freeArea, gestureEnd, showView } from '../script/stage.ts'

const SAMPLE_INTERVAL_MS = 1000
/** A turn goes round a part of the canvas, out from it and in again. */
const STEPS = 40
const SPEED = 48
const ZOOM_DELTA = 6
/**
 * The deltas cancel out over one round: 40 steps of 48 go 1920 to the right, and 40 steps of -48
 * come back.
 */
const TURN: readonly (readonly [delta: Point, isZoom: boolean])[] = [
  [{ x: SPEED, y: 0 }, false],
  [{ x: 0, y: SPEED }, false],
  [{ x: 0, y: ZOOM_DELTA }, true],
  [{ x: -SPEED, y: 0 }, false],
  [{ x: 0, y: -SPEED }, false],
  [{ x: 0, y: -ZOOM_DELTA }, true],
]

/** One sample a second, from now on. */
function sampleMemory({ main }: MeasuredCanvas) {
  const startedAt = performance.now()
  const samples: MemorySample[] = []
  const getTime = () => performance.now() - startedAt

  async function take(sampleKind: MemorySample['sampleKind']): Promise<void> {
    const memory = await main.readCanvasPerformanceMemory()
    // The time is taken after the reading has arrived, so a slow reading is dated by its end.
    samples.push({ atMs: getTime(), sampleKind, ...memory })
  }

  // Runs `act` and the sampling side by side. Readings are due on a fixed grid, so the time a
  // reading takes does not add up: one that is due at 0 and takes 200 ms is followed by a pause of
  // 800 ms. If it takes longer than the interval, the pause is 0 and the next follows at once.
  async function during<Result>(kind: 'browse' | 'idle', act: () => Promise<Result>): Promise<Result> {
    let isOver = false
    const work = act().finally(() => (isOver = true))
    const sampling = (async () => {
      for (let next = getTime(); !isOver; next += SAMPLE_INTERVAL_MS) {
        await take(kind)
        // The race ends the wait as soon as the work does, so no further reading is taken for this
        // phase. The failure is swallowed only here; it still comes out through `work` below.
        await Promise.race([pause(Math.max(0, next + SAMPLE_INTERVAL_MS - getTime())), work.catch(() => {})])
      }
    })()
    // Waits for a reading that is under way too, so that samples of one phase do not land in the
    // next.
    await Promise.all([work, sampling])
    return work
  }

  return { samples, getTime, during, take }
}

async function browse(canvas: MeasuredCanvas): Promise<void> {
  const { wheel } = createHand(canvas.root)
  const middle = centreOf(freeArea(canvas))
  const view = canvas.workspace.sceneStore.getSnapshot().viewport
  const endsAt = performance.now() + V2_CANVAS_LONG_MEMORY_BROWSE_MS
  // The time is checked between rounds only, so the last round is finished and browsing can run
  // past the limit.
  while (performance.now() < endsAt) {
    for (const [delta, isZoom] of TURN) {
      await wheel(
        middle,
        Array.from({ length: STEPS }, () => delta),
        isZoom,
      )
    }
    // Each round starts from the same view, so a drift cannot build up over many rounds.
    showView(canvas, view)
  }
  await gestureEnd(canvas)
}

/** Browses the canvas for two minutes and leaves it alone for half a minute, while the page's memory is watched. */
export async function runMemoryRound(turn: RunTurn): Promise<ScriptRun> {
  const { canvas } = turn
  // A spatial report holds the script's figures too.
  const script = canvas.context.request.isSpatial ? await runScript(turn) : null
  const { capture, result } = await captureRun(turn, async () => {
    const { samples, getTime, during, take } = sampleMemory(canvas)
    await during('browse', () => browse(canvas))
    // The end of browsing is also the point from which the rest is counted.
    const measurementDurationMs = getTime()
    const leaveAlone = async () => {
      // Looks at the clock once per interval, so the rest can last somewhat longer than asked. The
      // measured duration is reported, not the constant.
      while (getTime() - measurementDurationMs < V2_CANVAS_LONG_MEMORY_IDLE_MS) await pause(SAMPLE_INTERVAL_MS)
    }
    await during('idle', leaveAlone)
    const idleDurationMs = getTime() - measurementDurationMs
    await take('idle-final')
    return { samples, times: { panZoomDurationMs: measurementDurationMs, idleDurationMs, measurementDurationMs } }
  })
  const { samples, times } = result
  // Only browsing moves the view.
  const panZoomFrames = capture.renderTrace['viewportFrames'] ?? 0
  // Later spreads win: this round's capture overrides that of the script, and the samples replace
  // the empty list from `captureRun`. Without a script, `completed` depends on the browsing frames
  // alone, as `undefined !== false` holds.
  return {
    ...script,
    capture: { ...script?.capture, ...capture, memorySamples: samples },
    interactionScript: {
      phases: ['pan-zoom', 'idle'],
      ...script?.interactionScript,
      ...times,
      panZoomFrames,
      completed: panZoomFrames > 0 && script?.interactionScript.completed !== false,
    },
  }
}
