/*
 * Runs the spatial checks on one hand-built report that breaks no rule, then on copies that differ
 * from it in one place, and compares the whole list of error texts. `submitted` is put together
 * from small constants that are shared between its parts. `withValue` makes the changed copy, and
 * `check` lays the projected fields over it before it runs both validators. Several figures sit
 * right on a limit, so a small step beyond them gives an error, and a change to a constant can
 * move many expectations at once.
 */
import { expect, it } from 'vitest'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { MeasuringOptions } from './context.ts'
import { CANVAS_PERFORMANCE_PHASE_IDS, CANVAS_PERFORMANCE_SPATIAL_DIAGNOSTIC_KINDS } from './ids.ts'
import { POSTER_PREDECODE_RECEIPT } from './spatial-evidence.ts'
import { buildSpatialCanvasPerformanceReportFields } from './spatial-projection.ts'
import {
  validateSpatialCanvasPerformanceCompletion,
  validateSpatialInteractionScript,
} from './spatial-report-checks.ts'

/**
 * The window content is 1500 wide while the shell rectangle below is 1501: one pixel over is
 * accepted, and the 1501.5 of the table is not. The probe makes `wholeWorldFit` obligatory.
 * `windowProfile` is the id found in the projected fields, not the `maximized-display` of the
 * environment.
 */
const options: MeasuringOptions = {
  scenarioId: 'real-workflow-local-v1',
  mode: 'standard',
  runs: 1,
  probe: 'true-overview',
  windowProfile: 'fixed-1500',
  gridSnapEnabled: false,
  miniMapVisible: true,
  windowProfileEnvironment: {
    id: 'maximized-display',
    contentWidth: 1500,
    contentHeight: 900,
    devicePixelRatio: 1,
    displayWorkArea: { width: 1920, height: 1040 },
  },
}

/**
 * Visible and mounted nodes are both 4, the most that `effectiveVisibleNodes` may be here; the
 * table tries 5. The same object is the budget of the capture and the `end` of every metric.
 */
const budget = {
  zoom: 0.5,
  isLowZoom: false,
  isInteracting: true,
  playbackDomGuard: false,
  mountedNodes: 4,
  effectiveVisibleNodes: 4,
  tableControls: 0,
  tableStaticCells: 9,
  lowZoomTables: 0,
  fullDetailTables: 1,
  activeMediaNodes: 1,
}
/**
 * The zoom bounds must stay in order: the table lifts `minZoom` to 0.6, above the `maxZoom` of
 * 0.5.
 */
const peak = {
  interactingSeen: true,
  lowZoomSeen: false,
  playbackDomGuardSeen: false,
  maxActiveMediaNodes: 1,
  maxEffectiveVisibleNodes: 4,
  maxFullDetailTables: 1,
  maxLowZoomTables: 0,
  maxMountedNodes: 4,
  maxTableControls: 0,
  maxTableStaticCells: 9,
  minZoom: 0.25,
  maxZoom: 0.5,
}
/**
 * Serves as a phase metric and, with diagnostics added, as an input segment, since both go through
 * the same interaction check.
 */
const metric = {
  durationMs: 320,
  frameCount: 20,
  edgeDraws: 3,
  miniMapUpdates: 0,
  nodeRenders: 2,
  viewportFrames: 18,
  workspaceRenders: 0,
  frames: { p50Ms: 16, p95Ms: 17, p99Ms: 18, maxMs: 50, stalls: { over50Ms: 0, over100Ms: 0, over500Ms: 0 } },
  detailBudget: { end: budget, peak },
}
/**
 * A bucket has to hold every kind, even at a count of 0. Taking the keys from the id list keeps
 * this valid when a kind is added.
 */
const kinds = Object.fromEntries(CANVAS_PERFORMANCE_SPATIAL_DIAGNOSTIC_KINDS.map((kind) => [kind, 0]))
const diagnostics = { nodeRenderKinds: kinds, residentMountKinds: kinds, residentUnmountKinds: kinds }
/**
 * A slow frame has to exceed 50 ms, so 50.01 is just enough, and the 50 of the table is not.
 */
const slowFrame = { frameMs: 50.01, diagnostics }
const segment = { ...metric, diagnostics, slowFrameAttributions: [slowFrame] }

/**
 * Pan stands before zoom because segments are checked by position. Pan lasts 360 ms, the most its
 * window allows, and zoom 180 ms, the least of its own; their p95 gaps of 33 and 49 are the limits
 * too. The gap of 41 ms between the stages stands twice, and the two must agree.
 */
const run = {
  capture: {
    phaseMetrics: CANVAS_PERFORMANCE_PHASE_IDS.map((phase) => ({ ...metric, phase })),
    realInputSegments: [
      { ...segment, segment: 'pan' },
      { ...segment, segment: 'zoom' },
    ],
    detailBudget: budget,
  },
  interactionScript: {
    realInputViewportChanged: true,
    realInputPanGesture: 'space-left',
    realInputDispatch: {
      pan: { stage: 'pan', durationMs: 360, maxGapMs: 33, p95GapMs: 33, targetIntervalMs: 16, moveSteps: 18 },
      zoom: {
        stage: 'zoom',
        durationMs: 180,
        maxGapMs: 49,
        p95GapMs: 49,
        targetIntervalMs: 24,
        wheelSteps: 8,
        interStageGapMs: 41,
      },
      interStageGapMs: 41,
    },
  },
}
/**
 * At a scale of 0.5 the world of 2000 by 1000 takes 1000 by 500 and runs from x 99.5 to 1099.5.
 * The canvas begins at 100, so the fit sticks out by half a pixel, which is accepted; at 98.5 it
 * would be 1.5 pixels, which is not.
 */
const submitted = {
  runs: [run],
  layoutProfile: {
    id: 'canvas-only',
    shellRect: { x: 0, y: 0, width: 1501, height: 900 },
    effectiveCanvasRect: { x: 100, y: 0, width: 1400, height: 900 },
    overlayWidths: { assistant: 0, sidebar: 100, totalReserved: 100 },
    assistantShape: { attachmentCount: 0, messageCount: 0, lengthBuckets: [] },
  },
  wholeWorldFit: {
    fitsWholeWorld: true,
    minProductZoom: 0.05,
    rejectionReason: null,
    targetViewport: { scale: 0.5, x: 99.5, y: 0 },
    worldBounds: { x: 0, y: 0, width: 2000, height: 1000 },
  },
}

/** The report with the value at a dotted path replaced; undefined leaves it out. */
function withValue(report: unknown, path: string, value: unknown): UnknownRecord {
  // Shared parts become separate ones.
  const copy = JSON.parse(JSON.stringify(report)) as UnknownRecord
  // An index such as the 0 of `runs.0.capture` is a property name like any other, so the walk goes
  // through arrays as well. Every part before the last must exist, or the walk throws. A path of
  // one part leaves no names, and the parent is the copy itself.
  const names = path.split('.')
  const last = names.pop()!
  const parent = names.reduce<Record<string, unknown>>((at, name) => at[name] as Record<string, unknown>, copy)
  // The value goes in after the copying, so `Infinity` arrives as it is; JSON would have made it
  // null.
  if (value === undefined) delete parent[last]
  else parent[last] = value
  return copy
}

function check(report: UnknownRecord, changed: Partial<MeasuringOptions> = {}): readonly string[] {
  // An option given as undefined still overwrites the default, which is how the last test takes
  // `windowProfile` away.
  const asked = { ...options, ...changed }
  // The first argument is the base that is kept, the second the source of the spatial evidence;
  // here one report plays both parts. The script below is read from the report as submitted, not
  // from the merged one.
  const merged = { ...report, ...buildSpatialCanvasPerformanceReportFields(report, report, asked) }
  const script = asRecord((report['runs'] as readonly unknown[])[0])['interactionScript']
  return [
    ...validateSpatialCanvasPerformanceCompletion(asked, merged),
    ...validateSpatialInteractionScript(asked, script, 0),
  ]
}

it('accepts evidence at the edge of every rule, and keeps of it what is anonymous', () => {
  expect(check(submitted)).toEqual([])
  const told = withValue(submitted, 'runs.0.capture.detailBudget.nodeId', 'my node')
  const fields = buildSpatialCanvasPerformanceReportFields(
    { runs: [{ capture: { captureId: 'a' } }] },
    {
      ...told,
      layoutProfile: { ...submitted.layoutProfile, title: 'my film', assistantShape: { lengthBuckets: ['my'] } },
    },
    options,
  )
  // `toMatchObject` lets extra members of an object through, so a `nodeId` left in the budget
  // would pass here. The search below is what finds it.
  expect(fields).toMatchObject({
    runs: [{ capture: { captureId: 'a', detailBudget: budget } }],
    layoutProfile: { assistantShape: { attachmentCount: null, lengthBuckets: [] } },
    windowProfile: { id: 'fixed-1500', contentWidth: 1500 },
  })
  // `my node` and `my film` both contain `my ` with its space. The bucket `my` does not, so its
  // removal is proven by the empty list above.
  expect(JSON.stringify(fields)).not.toContain('my ')
})

const CAPTURE = 'runs[0].capture'
const SCRIPT = 'runs[0].interactionScript'
/**
 * The table puts this metric in place of entry 5, which is `selection`, so `idle` is there twice
 * and `selection` not at all. That makes two errors, and it depends on the order of the phase ids.
 */
const [idle] = run.capture.phaseMetrics.filter(({ phase }) => phase === 'idle')

// The expected errors are the complete list in its order, so a row also proves that a broken rule
// sets off no others. A zoom receipt in the place of the pan one, for example, is told for its
// stage and not for its steps and times.
it.each<[path: string, value: unknown, errors: readonly string[]]>([
  // The shell and the overview
  ['layoutProfile', undefined, ['layoutProfile must be present for 034 spatial measurements']],
  [
    'layoutProfile.shellRect.width',
    1501.5,
    ['layoutProfile.shellRect must fit inside the measured windowProfile content bounds'],
  ],
  ['layoutProfile.effectiveCanvasRect.width', 1502, ['layoutProfile.effectiveCanvasRect must not exceed shellRect']],
  [
    'layoutProfile.assistantShape.lengthBuckets',
    'short',
    ['layoutProfile.assistantShape.lengthBuckets must use bounded anonymous buckets'],
  ],
  ['wholeWorldFit', undefined, ['wholeWorldFit must be present for a true overview probe']],
  [
    'wholeWorldFit.targetViewport.x',
    98.5,
    ['wholeWorldFit targetViewport must fit inside layoutProfile.effectiveCanvasRect'],
  ],
  [
    'wholeWorldFit.fitsWholeWorld',
    false,
    [
      'true overview probes require wholeWorldFit.fitsWholeWorld=true',
      'invalid wholeWorldFit evidence must use a bounded rejectionReason',
    ],
  ],
  ['wholeWorldFit.rejectionReason', '', ['valid wholeWorldFit evidence must not retain a rejectionReason']],
  // What a run has measured
  [
    'runs.0.capture',
    {},
    [
      `${CAPTURE}.phaseMetrics must be an array`,
      `${CAPTURE}.realInputSegments must contain exactly pan and zoom`,
      `${CAPTURE}.detailBudget must be present`,
    ],
  ],
  [
    'runs.0.capture.detailBudget.effectiveVisibleNodes',
    5,
    [`${CAPTURE}.detailBudget.effectiveVisibleNodes must not exceed mountedNodes`],
  ],
  [
    'runs.0.capture.phaseMetrics.5',
    idle,
    [`${CAPTURE}.phaseMetrics must not repeat idle`, `${CAPTURE}.phaseMetrics must include selection`],
  ],
  [
    'runs.0.capture.phaseMetrics.5.phase',
    'warmup',
    [`${CAPTURE}.phaseMetrics[5].phase must use a bounded phase id`, `${CAPTURE}.phaseMetrics must include selection`],
  ],
  ['runs.0.capture.phaseMetrics.0.frames', undefined, [`${CAPTURE}.phaseMetrics[0].frames must be measured`]],
  [
    'runs.0.capture.phaseMetrics.0.detailBudget.peak.minZoom',
    0.6,
    [`${CAPTURE}.phaseMetrics[0].detailBudget.peak.minZoom must not exceed maxZoom`],
  ],
  [
    'runs.0.capture.realInputSegments',
    run.capture.realInputSegments.toReversed(),
    [
      `${CAPTURE}.realInputSegments[0].segment must equal pan`,
      `${CAPTURE}.realInputSegments[1].segment must equal zoom`,
    ],
  ],
  [
    'runs.0.capture.realInputSegments.0.slowFrameAttributions.0.frameMs',
    50,
    [`${CAPTURE}.realInputSegments[0].slowFrameAttributions[0].frameMs must exceed 50ms`],
  ],
  [
    'runs.0.capture.realInputSegments.1.diagnostics.nodeRenderKinds.other',
    undefined,
    [`${CAPTURE}.realInputSegments[1].diagnostics.nodeRenderKinds.other must be a non-negative integer`],
  ],
  // What the main process has sent
  ['runs.0.interactionScript.realInputPanGesture', 'middle', [`${SCRIPT}.realInputPanGesture must equal space-left`]],
  [
    'runs.0.interactionScript.realInputDispatch.pan',
    run.interactionScript.realInputDispatch.zoom,
    [`${SCRIPT}.realInputDispatch.pan.stage must equal pan`],
  ],
  [
    'runs.0.interactionScript.realInputDispatch.pan.durationMs',
    360.1,
    [`${SCRIPT}.realInputDispatch.pan.durationMs must stay within the fixed pan dispatch window`],
  ],
  [
    'runs.0.interactionScript.realInputDispatch.pan.p95GapMs',
    33.5,
    [`${SCRIPT}.realInputDispatch.pan.p95GapMs must not exceed 33`],
  ],
  [
    'runs.0.interactionScript.realInputDispatch.zoom.interStageGapMs',
    Infinity,
    [`${SCRIPT}.realInputDispatch.zoom.interStageGapMs must be non-negative`],
  ],
  [
    'runs.0.interactionScript.realInputDispatch.zoom.interStageGapMs',
    41.5,
    [`${SCRIPT}.realInputDispatch.interStageGapMs must match the zoom receipt`],
  ],
  [
    'runs.0.interactionScript.videoOverviewPosterPredecode',
    null,
    [`${SCRIPT}.videoOverviewPosterPredecode is only permitted for its dedicated probe`],
  ],
])('tells what is wrong with %s = %j', (path, value, errors) => {
  expect(check(withValue(submitted, path, value))).toEqual(errors)
})

it('asks for the receipt of decoded posters, and for evidence at all, only when the launch did', () => {
  const probe = 'video-overview-poster-predecode'
  const receipt = 'runs.0.interactionScript.videoOverviewPosterPredecode'
  expect(check(submitted, { probe })).toEqual([
    `${SCRIPT}.videoOverviewPosterPredecode must equal the anonymous predecode receipt`,
  ])
  expect(check(withValue(submitted, receipt, POSTER_PREDECODE_RECEIPT), { probe })).toEqual([])
  // A run without any evidence passes when neither a window profile nor a true overview is asked
  // for. It also passes under another scenario, even though the default profile and probe are
  // still set there.
  const nothing = { runs: [{}] }
  const plain = { windowProfile: undefined, probe: 'overview' } as const
  expect(check(nothing, plain)).toEqual([])
  expect(check(nothing, { scenarioId: 'planning-100-v1' })).toEqual([])
  // The layout profile is the one difference from `plain`, and it is enough to make the same empty
  // run break seven rules. A new rule about absent evidence changes this count.
  expect(check(nothing, { ...plain, layoutProfile: 'canvas-only' })).toHaveLength(7)
})
