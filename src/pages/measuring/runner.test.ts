/*
 * Checks that `measureStandard` and `measureV3` answer with a report, not a rejection, when a run
 * fails, the time runs out or the canvas does not open. Contexts, canvases and producers are
 * partial objects cast to their types, holding just what these paths read. The variable `failure`
 * links the first test to its producer: the test sets it before measuring, and `run` throws it.
 */
import { expect, test, vi } from 'vitest'
import { codedError } from '#shared/kit/errors.ts'
import type { MeasuringContext } from '#shared/measuring/context.ts'
import type { MeasuredScenarioId } from '#shared/measuring/ids.ts'
import { testSession } from '#shared/canvas/testing.ts'
import { makeCanvas } from './canvases/made-canvas.ts'
import type { MeasuredCanvas } from './measured-canvas.ts'
import type { Producers, RunTurn } from './producers.ts'
import { measureStandard, measureV3 } from './runner.ts'

/**
 * Three runs are asked for, so a failure in the second leaves one run before it and one that is
 * not started.
 */
const contextOf = (scenarioId: MeasuredScenarioId) =>
  ({
    request: { scenarioId, mode: 'standard', runs: 3 },
    snapshot: null,
    environment: {},
  }) as unknown as MeasuringContext

/**
 * Answers a function, as the runner opens the canvas itself and has to catch what goes wrong
 * there.
 */
const canvasOf = (context: MeasuringContext) => async () =>
  ({
    context,
    session: testSession(makeCanvas(context.request.scenarioId, (name) => name)!).session,
  }) as unknown as MeasuredCanvas

/** The second run fails. */
async function run({ runIndex }: RunTurn) {
  if (runIndex === 1) throw failure
  return { capture: { captureId: `run-${runIndex}` }, interactionScript: { completed: true } } as never
}
let failure: Error

// The first error has a code that reports may carry. The second has none and names a path, so it
// has to become the general code.
test.each([
  [codedError('MEDIA_UNAVAILABLE'), 'MEDIA_UNAVAILABLE'],
  [new Error('ENOENT: /home/someone/秘密.png'), 'PAGE_FAILED'],
])('a measurement that fails hands over the runs before, and a fixed code: %s', async (error, code) => {
  vi.spyOn(console, 'error').mockReturnValue()
  failure = error
  const producers = { runScript: run, runV3: run } as unknown as Producers
  const context = contextOf('planning-30-v1')
  const report = await measureStandard(context, canvasOf(context), producers)
  expect(report).toMatchObject({ status: 'failed', failure: { code, reason: code, submittedRuns: 1 } })
  expect(report.runs.map(({ session }) => [session.sessionId, session.outcome])).toEqual([['run-0', 'completed']])
  // The path in the message must not turn up anywhere in the report, whichever field it might slip
  // into.
  expect(JSON.stringify(report)).not.toContain('someone')

  const v3 = contextOf('v3-media-130-v1')
  const v3Report = await measureV3(v3, canvasOf(v3), producers)
  expect([v3Report.requestedRuns, v3Report.runs.length]).toEqual([3, 1])
  expect(v3Report.scenario.summary).toEqual({ nodeCount: 130, imageCount: 20, videoCount: 6, audioCount: 4 })
})

test('a machine too slow for every run hands over those that it had time for', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  let now = 1_000_000
  // The clock stands still except when a run moves it on by 170 seconds.
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  const runV3 = vi.fn(() => Promise.resolve((now += 170_000)))
  const context = contextOf('v3-media-130-v1')
  const report = await measureV3(context, canvasOf(context), { runV3 } as unknown as Producers)
  // Before the second run the sum is 170 + 170 = 340 seconds, which still fits. Before the third
  // it is 340 + 170 = 510, which does not. The expected count holds only while the runner's limit
  // lies between these two, so a change of the watchdog time can break it.
  expect([report.runs.length, report.failure]).toEqual([2, { code: 'OUT_OF_TIME' }])
})

test('a canvas that does not open is reported too', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const open = () => Promise.reject(codedError('CANVAS_NOT_READY'))
  // The producers can be empty because no run begins. The verdict is still `fail`, since no runs
  // count as not passed.
  const report = await measureStandard(contextOf('planning-30-v1'), open, {} as Producers)
  expect(report).toMatchObject({
    status: 'failed',
    runs: [],
    verdicts: { scriptCompleted: 'fail' },
    failure: { code: 'CANVAS_NOT_READY' },
  })
})
