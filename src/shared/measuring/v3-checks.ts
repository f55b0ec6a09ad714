// Does a V3 report prove its scenario? Nothing here throws.
import { asRecord, isFiniteNumber, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { isV3Scenario, type V3ScenarioId } from './ids.ts'
import { validateRepeatedSpaceGestures } from './repeated-space-checks.ts'
import {
  CANVAS_V3_PERFORMANCE_REQUIREMENTS,
  type Errors,
  isWhole,
  validateAssistantPresentationMetrics,
  validateFocusCueMetrics,
  validateFrameMetrics,
  validateLatencyMetrics,
  validatePerformanceThresholds,
} from './v3-metric-checks.ts'
import { inspectPrivacy } from './v3-privacy.ts'
import { CANVAS_V3_PERFORMANCE_REPORT_KIND } from './v3-report.ts'

/**
 * Counted in UTF-8 bytes of the serialized report, and inclusive: 4 × 1024 × 1024.
 */
const MAX_REPORT_BYTES = 4_194_304
const MAX_RUNS = 3
const MEDIA_SCENARIO: V3ScenarioId = 'v3-media-130-v1'
/**
 * The Record type demands an entry for each scenario id, so a new id does not compile until its
 * minimum is given. These are lower bounds; more nodes are accepted.
 */
const MINIMUM_NODES: Readonly<Record<V3ScenarioId, number>> = {
  'v3-small-7-v1': 7,
  'v3-media-130-v1': 130,
  'v3-local-workflow-readonly-v1': 1,
}

/** What the launch has asked for. */
export interface V3Request {
  readonly scenarioId?: string
  /**
   * When absent, the report's own requestedRuns takes its place.
   */
  readonly runs?: number
  readonly gridSnapEnabled?: boolean
  readonly miniMapVisible?: boolean
}

export interface V3Validation {
  /** In the order found. */
  readonly errors: readonly string[]
  /**
   * True exactly when there are no errors.
   */
  readonly ok: boolean
}

function checkScenario(report: UnknownRecord, errors: Errors, request: V3Request): void {
  const { id, summary } = asRecord(report['scenario'])
  // Has to return here, since the minimum below is looked up by a known id.
  if (!isV3Scenario(id)) return void errors.push('scenario identity is invalid')
  const { nodeCount, imageCount, videoCount, audioCount } = asRecord(summary)
  if (request.scenarioId && id !== request.scenarioId) {
    errors.push('scenario does not match the main-owned request')
  }
  // A missing or fractional count fails in the same way as one that is too low.
  if (!isWhole(nodeCount, MINIMUM_NODES[id])) errors.push('scenario node count is incomplete')
  // These are minimums too: 21 images pass, 19 do not.
  if (id === MEDIA_SCENARIO && !(isWhole(imageCount, 20) && isWhole(videoCount, 6) && isWhole(audioCount, 4))) {
    errors.push('complex scenario does not contain the required real media cohort')
  }
}

/** A grid moves a node in jumps; without one it follows every move of the pointer. */
function checkMotion({ motionMetrics, gridSnapEnabled }: UnknownRecord, errors: Errors, location: string): void {
  if (!isRecord(motionMetrics)) return void errors.push(`${location}.motionMetrics must be an object`)
  const limits = CANVAS_V3_PERFORMANCE_REQUIREMENTS
  const atLeast = (key: string, minimum: number) => {
    if (!isWhole(motionMetrics[key], minimum))
      errors.push(`${location}.motionMetrics.${key} must be at least ${minimum}`)
  }
  const atMost = (key: string, maximum: number) => {
    // The form is tested first, so a missing, negative or fractional value is refused with the
    // same message as one above the maximum.
    const value = motionMetrics[key]
    if (!isWhole(value) || value > maximum) errors.push(`${location}.motionMetrics.${key} must not exceed ${maximum}`)
  }
  atLeast('samples', limits.minimumMotionSamples)
  // Only a literal true selects the snapped limit. A null or missing flag is measured as a run
  // without a grid.
  if (gridSnapEnabled === true) return atLeast('snappedTransitions', limits.minimumSnappedTransitions)
  atLeast('unsnappedSamples', limits.minimumUnsnappedMotionSamples)
  atMost('longestStationaryRun', limits.maximumStationaryRun)
  atMost('stationarySteps', limits.maximumStationarySteps)
}

/**
 * Collects findings instead of stopping at the first; only a run that is no object ends early. The
 * order of the calls is the order of the messages, which the tests compare exactly.
 */
function validateRun(value: unknown, errors: Errors, index: number, scenarioId: unknown): void {
  const location = `runs[${index}]`
  if (!isRecord(value)) return void errors.push(`${location} must be an object`)
  const limits = CANVAS_V3_PERFORMANCE_REQUIREMENTS
  const { durationMs, finalizationMs } = value
  // May be fractional, unlike the counts below: 5000 passes, 4999.9 does not.
  if (!isFiniteNumber(durationMs) || durationMs < limits.minimumDurationMs) {
    errors.push(`${location}.durationMs must be at least ${limits.minimumDurationMs}`)
  }
  const counts = {
    inputUpdates: limits.minimumInputUpdates,
    presentedFrames: limits.minimumPresentedFrames,
    scenePublishes: limits.minimumScenePublishes,
  }
  for (const [key, minimum] of Object.entries(counts)) {
    if (!isWhole(value[key], minimum)) errors.push(`${location}.${key} must be at least ${minimum}`)
  }
  // Zero and 500 are both accepted.
  if (!isFiniteNumber(finalizationMs) || finalizationMs < 0 || finalizationMs > limits.maximumFinalizationMs) {
    errors.push(`${location}.finalizationMs must not exceed ${limits.maximumFinalizationMs}`)
  }
  // Looks at the type alone. Whether the flags agree with the request is for checkRuns.
  for (const key of ['gridSnapEnabled', 'miniMapVisible']) {
    if (typeof value[key] !== 'boolean') errors.push(`${location}.${key} must be a boolean`)
  }
  checkMotion(value, errors, location)
  validateFrameMetrics(
    value['displayFrameMetrics'],
    errors,
    `${location}.displayFrameMetrics`,
    limits.minimumDisplayFrames,
  )
  validateLatencyMetrics(value['inputPresentationMetrics'], errors, `${location}.inputPresentationMetrics`)
  validateAssistantPresentationMetrics(
    value['assistantPresentationMetrics'],
    errors,
    `${location}.assistantPresentationMetrics`,
  )
  validateFocusCueMetrics(value['focusCueMetrics'], errors, `${location}.focusCueMetrics`)
  validateRepeatedSpaceGestures(value['repeatedSpaceGestures'], errors, `${location}.repeatedSpaceGestures`, scenarioId)
  // Runs after the form checks, so within a run findings about form come before those about speed.
  validatePerformanceThresholds(value, errors, location, scenarioId)
}

function provesMedia(run: unknown, summary: unknown): boolean {
  const metrics = asRecord(asRecord(run)['mediaVisualMetrics'])
  const { imageCount, videoCount, audioCount } = asRecord(summary)
  // The count from the summary must itself be whole before it serves as the minimum. Passed on as
  // undefined, it would become the default of 0, and a summary without counts would prove
  // anything.
  const observed = (key: string, count: unknown) => isWhole(count) && isWhole(metrics[key], count)
  // Seen and ready are separate demands. With an audioCount of 4, four must be observed, yet three
  // ready ones are enough.
  return (
    metrics['failed'] === 0 &&
    observed('imageObserved', imageCount) &&
    observed('videoObserved', videoCount) &&
    observed('audioObserved', audioCount) &&
    isWhole(metrics['imageReady'], 20) &&
    isWhole(metrics['videoReady'], 6) &&
    isWhole(metrics['audioReady'], 3)
  )
}

function checkRuns(report: UnknownRecord, errors: Errors, request: V3Request): void {
  const { requestedRuns, runs } = report
  const { id, summary } = asRecord(report['scenario'])
  // Without a requested number the comparison with requestedRuns always holds, and only the range
  // from 1 to 3 is left to check.
  const expected = request.runs ?? requestedRuns
  if (!isWhole(expected, 1) || expected > MAX_RUNS || expected !== requestedRuns) {
    errors.push('requestedRuns is invalid')
  }
  // With a different length no run is inspected, so the messages are not filled with findings
  // about runs nobody asked for.
  if (!Array.isArray(runs) || runs.length !== expected) {
    return void errors.push('runs must match the main-owned request')
  }
  runs.forEach((run: unknown, index) => {
    validateRun(run, errors, index, id)
    for (const key of ['gridSnapEnabled', 'miniMapVisible'] as const) {
      // Strict comparison, so a missing or null flag also counts as a mismatch with false.
      if (typeof request[key] === 'boolean' && asRecord(run)[key] !== request[key]) {
        errors.push(`runs[${index}].${key} does not match the main-owned request`)
      }
    }
  })
  if (id !== MEDIA_SCENARIO) return
  // A second pass puts the media messages after the findings of all runs.
  runs.forEach((run: unknown, index) => {
    if (!provesMedia(run, summary)) {
      errors.push(`runs[${index}].mediaVisualMetrics does not prove the real media cohort`)
    }
  })
}

/** Undefined for what JSON cannot hold. */
function serialize(value: unknown): string | undefined {
  try {
    // Throws on a cycle or a BigInt, and returns undefined by itself when toJSON gives undefined.
    // The caller sees the same result for both.
    return JSON.stringify(value)
  } catch {
    return undefined
  }
}

/**
 * Two conditions refuse at once with a single message, because nothing further can be examined.
 * Everything after them adds to one list, so a report can show several faults together.
 */
export function validateCanvasV3PerformanceReport(report: unknown, request: V3Request = {}): V3Validation {
  const refused = (error: string): V3Validation => ({ errors: [error], ok: false })
  if (!isRecord(report)) return refused('report must be an object')
  const text = serialize(report)
  // Must come before inspectPrivacy, which keeps no record of visited objects and would follow a
  // cycle without end.
  if (text === undefined) return refused('report must be JSON serializable')
  const errors: Errors = []
  // Encoded first because the length of a string counts UTF-16 units: "é" is one unit but two
  // bytes. Too large a report is noted and still checked.
  if (new TextEncoder().encode(text).length > MAX_REPORT_BYTES) errors.push('report exceeds the bounded size')
  const { reportKind, schemaVersion, status, surface, sourceIntegrity } = report
  if (reportKind !== CANVAS_V3_PERFORMANCE_REPORT_KIND) errors.push('reportKind must identify Vedore Z3')
  if (schemaVersion !== 1 || status !== 'complete' || surface !== 'production-v3') {
    errors.push('report identity is invalid')
  }
  checkScenario(report, errors, request)
  checkRuns(report, errors, request)
  if (asRecord(sourceIntegrity)['unchanged'] !== true) {
    errors.push('sourceIntegrity must prove an unchanged read-only source')
  }
  // Pushed one at a time, since spreading a very long list into a single call can exceed the
  // engine's argument limit.
  for (const error of inspectPrivacy(report)) errors.push(error)
  return { errors, ok: errors.length === 0 }
}
