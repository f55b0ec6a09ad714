/*
 * Runs the recorder on fake timers against a hand-made bridge, scene and event target, and checks
 * which batches reach the bridge. `attach` collects the batches and returns `change`, which calls
 * the listener that the recorder registered with the scene. Time has to be advanced with the
 * asynchronous timer call, since the token and the answers arrive through promises between the
 * timers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { TransactionActivity } from '#shared/canvas/scene/types.ts'
import { attachDiagnosticActivityRecorder } from './activity-recorder.ts'

const CHANGE: TransactionActivity = {
  source: 'user',
  status: 'completed',
  code: 'NONE',
  sceneRevisionBefore: 1,
  sceneRevisionAfter: 2,
  contentChanged: true,
  geometryChanged: false,
  selectionChanged: false,
  nodeIds: [],
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * `begins` is used up by one answer for each attempt, so [false, true] fails the first and lets
 * the retry succeed. With `accepts: false` a batch still lands in `batches`, but its answer is a
 * refusal.
 */
function attach({ begins = [true], accepts = true } = {}) {
  const batches: (readonly Record<string, unknown>[])[] = []
  let tell = (_activity: TransactionActivity) => {}
  let hasGesture = false
  const answers = [...begins]
  const recorder = attachDiagnosticActivityRecorder({
    bridge: {
      beginDiagnosticActivity: async () => (answers.shift() ? { ok: true, activityToken: 'token' } : { ok: false }),
      async recordDiagnosticActivity({ events }) {
        batches.push(events as readonly Record<string, unknown>[])
        return { ok: accepts }
      },
    },
    scene: {
      observeTransactions(listener) {
        tell = listener
        return () => (tell = () => {})
      },
      hasActiveGesture: () => hasGesture,
      getSnapshot: () => ({ interaction: { kind: 'idle' } }) as never,
    },
    page: new EventTarget(),
  })
  return {
    recorder,
    batches,
    change: (fields: Partial<TransactionActivity> = {}) => tell({ ...CHANGE, ...fields }),
    setGesture: (is: boolean) => (hasGesture = is),
  }
}

const ids = (from: number, count: number) => Array.from({ length: count }, (_, index) => `node-${from + index}`)

test('like changes are told as one, as far as their nodes can be named', async () => {
  const { batches, change } = attach()
  for (const from of [0, 10, 20]) change({ nodeIds: ids(from, 10) })
  // 30 names and 3 more would be 33, past the limit of 32, so a second entry begins.
  change({ nodeIds: ids(30, 3) })
  change({ status: 'busy', code: 'CANVAS_BUSY' })
  // Equal to the first changes, but the busy one lies between, and only neighbours merge.
  change()
  await vi.advanceTimersByTimeAsync(1_100)
  expect(batches.flat().map(({ eventCount, nodeIds }) => [eventCount, (nodeIds as string[]).length])).toEqual([
    [3, 30],
    [undefined, 3],
    [undefined, 0],
    [undefined, 0],
  ])
})

test('what is lost is counted in the next batch', async () => {
  const { batches, change } = attach({ begins: [false, true], accepts: false })
  // Alternating `contentChanged` keeps neighbours unlike: 40 changes make 40 entries, and the
  // oldest 8 fall out of a queue of 32.
  for (let index = 0; index < 40; index += 1) change({ contentChanged: index % 2 === 0 })
  await vi.advanceTimersByTimeAsync(1_100)
  expect(batches[0]).toHaveLength(32)
  expect(batches[0]!.at(-1)).toMatchObject({ droppedEventCount: 8 })
  change()
  await vi.advanceTimersByTimeAsync(1_100)
  // The count went back to zero when the first batch was made; its refusal then added 32.
  expect(batches[1]!.at(-1)).toMatchObject({ droppedEventCount: 32 })
})

test('a gesture holds a batch back for three seconds; the last one is sent at once', async () => {
  const { recorder, batches, change, setGesture } = attach()
  // Lets the token arrive, so that only the gesture holds the batch back.
  await vi.advanceTimersByTimeAsync(1)
  setGesture(true)
  change()
  await vi.advanceTimersByTimeAsync(2_900)
  expect(batches).toEqual([])
  await vi.advanceTimersByTimeAsync(200)
  expect(batches).toHaveLength(1)
  recorder.onRendererFailure({ phase: 'frame', errorName: 'TypeError', locations: ['canvas.js:12:34', 'elsewhere'] })
  // The gesture is still on, yet the waiting error goes out without a timer.
  recorder.stop()
  recorder.onRendererFailure({ phase: 'frame', errorName: 'TypeError', locations: [] })
  await vi.advanceTimersByTimeAsync(5_000)
  expect(batches).toHaveLength(2)
  expect(batches[1]).toEqual([
    expect.objectContaining({
      stage: 'client-error',
      errorKind: 'TypeError',
      scriptPositions: [{ line: 12, column: 34 }],
    }),
  ])
})
