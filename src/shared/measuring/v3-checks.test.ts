/*
 * Checks the report validator by building one valid report from small factories, changing a single
 * value in it and comparing the complete list of messages. The factories return new objects on
 * each call, and the path helper works on a clone, so no case can disturb another. Since whole
 * lists are compared in order, a case fails as well when an unrelated check starts to fire or when
 * two checks swap places. The later tests cover what one changed value cannot show: limits by
 * scenario, the grid, the number of runs, size and private data.
 */
import { expect, it } from 'vitest'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { REPEATED_SPACE_INTERVALS_MS } from './repeated-space-checks.ts'
import { validateCanvasV3PerformanceReport, type V3Request } from './v3-checks.ts'

/**
 * Must stay ordered, p50 16 up to p95 18 up to maximum 19, and within the strictest limits, 20 for
 * p95 and below 50 for the maximum.
 */
const FIGURES = { maxMs: 19, p50Ms: 16, p95Ms: 18 }
const latency = (count: number) => ({ ...FIGURES, count, longSamples50: 0, longSamples100: 0 })
/**
 * The three intervals with 20 completed cycles each give the total of 60, so a change to one
 * number needs the other.
 */
const gestures = () => ({
  intervals: REPEATED_SPACE_INTERVALS_MS.map((intervalMs) => ({
    intervalMs,
    cycles: 20,
    completedCycles: 20,
    pointerDownsAccepted: 20,
    pointerMovesAccepted: 40,
    pointerUpsAccepted: 20,
    firstMoveLatency: latency(20),
    secondMoveLatency: latency(20),
    reactCommitsDuringBurst: 2,
    sceneTargetResolutions: 0,
    edgeHitTests: 0,
    synchronousDraftProjections: 0,
    qualityRunsWhileActive: 0,
    historyRefreshes: 0,
  })),
  totalCompletedCycles: 60,
  canceledPointerEvents: 0,
  idleDraftProjections: 1,
  idleQualityRuns: 1,
  idleReactCommits: 1,
  finalViewportMatchedFlush: true,
})

/**
 * Many values sit exactly on their limit: 5000 ms of duration, 240 updates, 500 ms of
 * finalization, 8 stationary steps. One step further must therefore fail, as the row with 9
 * stationary steps shows. The 239 intervals are the frame count of 240 less one.
 */
const run = () => ({
  durationMs: 5000,
  inputUpdates: 240,
  presentedFrames: 1,
  scenePublishes: 1,
  finalizationMs: 500,
  gridSnapEnabled: false,
  miniMapVisible: true,
  spacePanFirstPresentationMs: 17,
  displayFrameMetrics: {
    ...FIGURES,
    count: 240,
    intervalsMs: Array.from({ length: 239 }, () => 16),
    longFrames50: 0,
    longFrames100: 0,
  },
  inputPresentationMetrics: latency(1),
  motionMetrics: {
    samples: 240,
    snappedTransitions: 0,
    unsnappedSamples: 240,
    longestStationaryRun: 2,
    stationarySteps: 8,
  },
  assistantPresentationMetrics: {
    agentChatCommits: 5,
    appShellCommits: 0,
    canvasCoreCommits: 0,
    projectionPublishes: 5,
    projectionReads: 5,
    scrollMeasures: 2,
    scrollWrites: 2,
  },
  focusCueMetrics: { issued: 3, executed: 2, skipped: 1, canceled: 1 },
  repeatedSpaceGestures: gestures(),
  mediaVisualMetrics: {
    failed: 0,
    imageObserved: 20,
    videoObserved: 6,
    audioObserved: 4,
    imageReady: 20,
    videoReady: 6,
    audioReady: 3,
  },
})

/**
 * The summary is large enough for the most demanding scenario, so the same body is valid under
 * each of the three ids.
 */
const report = (id = 'v3-small-7-v1') => ({
  reportKind: 'tessary-v3-canvas-performance',
  schemaVersion: 1,
  status: 'complete',
  surface: 'production-v3',
  scenario: { id, summary: { nodeCount: 130, imageCount: 20, videoCount: 6, audioCount: 4 } },
  requestedRuns: 1,
  runs: [run()],
  sourceIntegrity: { unchanged: true },
})

/** The same report with the value at the dotted path replaced. */
function withChange(whole: object, path: string, value: unknown): UnknownRecord {
  // The clone leaves the argument untouched, which lets a changed report be changed again.
  const copy = structuredClone(whole)
  const keys = path.split('.')
  // Walks down to the object that holds the last key. Array positions work as plain keys, so
  // "runs.0.maxMs" passes through "0". Each step before the last must exist, because Reflect.get
  // throws on anything but an object.
  const holder = keys.slice(0, -1).reduce<object>((within, key) => Reflect.get(within, key) as object, copy)
  // Also adds a key that was absent, which the row for minMs relies on.
  Reflect.set(holder, keys.at(-1)!, value)
  return copy as UnknownRecord
}

/**
 * Names no scenario, so it fits a report of any id.
 */
const REQUEST: V3Request = { runs: 1, gridSnapEnabled: false, miniMapVisible: true }
const errorsOf = (checked: unknown, request = REQUEST) => validateCanvasV3PerformanceReport(checked, request).errors

it.each(['v3-small-7-v1', 'v3-media-130-v1', 'v3-local-workflow-readonly-v1'])('accepts a whole report of %s', (id) => {
  // Passing the id as well makes the comparison with the requested scenario run, which the other
  // tests leave out.
  expect(validateCanvasV3PerformanceReport(report(id), { ...REQUEST, scenarioId: id })).toEqual({
    errors: [],
    ok: true,
  })
})

/**
 * Two notations for places in the report: dotted paths go to withChange, bracketed ones appear in
 * messages.
 */
const SPACE = 'runs.0.repeatedSpaceGestures'
const FRAMES = 'runs[0].displayFrameMetrics'
// Rows with an empty list mark the last accepted value beside a refused one, such as 10000 against
// 10000.5. A null grid flag gives two messages, since the type check and the comparison with the
// request both refuse it.
it.each<[string, unknown, readonly string[]]>([
  ['schemaVersion', 2, ['report identity is invalid']],
  ['scenario.id', 'v3-other', ['scenario identity is invalid']],
  ['scenario.summary.nodeCount', 6, ['scenario node count is incomplete']],
  ['sourceIntegrity.unchanged', 1, ['sourceIntegrity must prove an unchanged read-only source']],
  [
    'runs.0.gridSnapEnabled',
    null,
    ['runs[0].gridSnapEnabled must be a boolean', 'runs[0].gridSnapEnabled does not match the main-owned request'],
  ],
  ['runs.0.displayFrameMetrics.maxMs', 50, [`${FRAMES}.maxMs must stay below 50ms`]],
  ['runs.0.displayFrameMetrics.maxMs', 20, []],
  [
    'runs.0.displayFrameMetrics.longFrames50',
    1,
    [`${FRAMES}.longFrames50 conflicts with maxMs`, `${FRAMES}.longFrames50 must be zero`],
  ],
  ['runs.0.displayFrameMetrics.intervalsMs.7', 10_000.5, [`${FRAMES}.intervalsMs contains an invalid value`]],
  ['runs.0.displayFrameMetrics.intervalsMs.7', 10_000, []],
  ['runs.0.spacePanFirstPresentationMs', undefined, ['runs[0].spacePanFirstPresentationMs must stay below 50ms']],
  [
    'runs.0.assistantPresentationMetrics.appShellCommits',
    1,
    ['runs[0].assistantPresentationMetrics.appShellCommits must be zero'],
  ],
  ['runs.0.focusCueMetrics.skipped', 2, ['runs[0].focusCueMetrics.executed + skipped cannot exceed issued']],
  ['runs.0.motionMetrics.stationarySteps', 9, ['runs[0].motionMetrics.stationarySteps must not exceed 8']],
  [
    `${SPACE}.intervals`,
    gestures().intervals.toReversed(),
    ['runs[0].repeatedSpaceGestures.intervals must contain exactly 80/140/180ms'],
  ],
  [`${SPACE}.intervals.1.edgeHitTests`, 1, ['runs[0].repeatedSpaceGestures.intervals[1].edgeHitTests must be zero']],
  [
    `${SPACE}.intervals.0.firstMoveLatency.minMs`,
    1,
    ['runs[0].repeatedSpaceGestures.intervals[0].firstMoveLatency contains unsupported field minMs'],
  ],
  [`${SPACE}.intervals.2.secondMoveLatency.p95Ms`, 18.5, []],
])('says of %s = %j what is wrong', (path, value, errors) => {
  expect(errorsOf(withChange(report(), path, value))).toEqual(errors)
})

it('holds each scenario against the limits of its class', () => {
  // A maximum of 49.9 lies above every p95 tried here and still below 50, so the zero counters
  // stay consistent and only p95 can fail.
  const slow = (id: string, p95Ms: number) =>
    errorsOf(withChange(report(id), 'runs.0.displayFrameMetrics', { ...run().displayFrameMetrics, p95Ms, maxMs: 49.9 }))
  // The limit itself passes: 20 is accepted, 20.5 is not.
  expect([slow('v3-small-7-v1', 20), slow('v3-small-7-v1', 20.5)]).toEqual([[], [`${FRAMES}.p95Ms exceeds 20ms`]])
  expect([slow('v3-media-130-v1', 33.4), slow('v3-media-130-v1', 33.5)]).toEqual([
    [],
    [`${FRAMES}.p95Ms exceeds 33.4ms`],
  ])
})

it('binds the limits of a smooth drag to runs without a grid, and those of jumps to runs with one', () => {
  const snapped = withChange(report(), 'runs.0.gridSnapEnabled', true)
  // The request has to change along with the run, or a mismatch would be reported too.
  const request = { ...REQUEST, gridSnapEnabled: true }
  expect(errorsOf(snapped, request)).toEqual(['runs[0].motionMetrics.snappedTransitions must be at least 8'])
  // Breaks all three limits for runs without a grid, with 0 unsnapped samples, a stationary run of
  // 90 and 200 stationary steps. The empty result shows that they are not applied here.
  const jumps = {
    samples: 300,
    snappedTransitions: 8,
    unsnappedSamples: 0,
    longestStationaryRun: 90,
    stationarySteps: 200,
  }
  expect(errorsOf(withChange(snapped, 'runs.0.motionMetrics', jumps), request)).toEqual([])
})

it('inspects only as many runs as were asked for', () => {
  // The third run is empty and would give many messages if it were inspected. The wrong length
  // ends the check before that.
  const three = { ...report(), requestedRuns: 3, runs: [run(), run(), {}] }
  expect(errorsOf(three, { runs: 2 })).toEqual(['requestedRuns is invalid', 'runs must match the main-owned request'])
})

it('wants the shipped media seen in every run', () => {
  // Three observed against an audioCount of 4 in the summary.
  const unseen = withChange(report('v3-media-130-v1'), 'runs.0.mediaVisualMetrics.audioObserved', 3)
  expect(errorsOf(unseen)).toEqual(['runs[0].mediaVisualMetrics does not prove the real media cohort'])
})

it('takes reports of up to 4 MiB, and only what JSON can hold', () => {
  const sized = (bytes: number) => {
    const note = { ...report(), note: '' }
    // Each added "x" is one byte in UTF-8 and needs no escape in JSON, so the text comes out at
    // exactly the wanted size.
    return { ...note, note: 'x'.repeat(bytes - JSON.stringify(note).length) }
  }
  expect([errorsOf(sized(4_194_304)), errorsOf(sized(4_194_305))]).toEqual([[], ['report exceeds the bounded size']])
  const cyclic: Record<string, unknown> = report()
  // JSON.stringify throws on a cycle, and the validator turns that into a message.
  cyclic['self'] = cyclic
  expect([errorsOf([]), errorsOf(cyclic)]).toEqual([['report must be an object'], ['report must be JSON serializable']])
})

it('refuses whatever could name something private', () => {
  // An empty value does not excuse a forbidden key, as nodeIds and modelText show. draftCommits
  // passes because it is on the list of permitted counters, although it contains "draft".
  const more = {
    nodeIds: [],
    draftCommits: 1,
    imageUrl: { ContentHeight: 1 },
    urls: ['C:\\film', 'see file:///home', '\\\\host\\share', '/home/me', 'FILE://x'],
    modelTexts: '',
    modelText: '',
  }
  // A refused key is still entered, so imageUrl is followed by its own ContentHeight before urls
  // is reached.
  expect(errorsOf({ ...report(), more })).toEqual([
    'report.more.nodeIds is not permitted',
    'report.more.imageUrl is not permitted',
    'report.more.imageUrl.ContentHeight is not permitted',
    'report.more.urls[0] contains a path-shaped value',
    'report.more.urls[1] contains a path-shaped value',
    'report.more.urls[2] contains a path-shaped value',
    'report.more.modelText is not permitted',
  ])
})
