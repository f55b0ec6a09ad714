// Figures of a V3 report: are they possible, and do they keep the limits? Nothing here throws.
import { isFiniteNumber, isRecord, type UnknownRecord } from '#shared/kit/values.ts'

/**
 * Values named Exclusive must not be reached, so a maximum of exactly 50 fails for the small
 * class. The other limits include their own value. Frozen because several modules read the same
 * object.
 */
export const CANVAS_V3_PERFORMANCE_REQUIREMENTS = Object.freeze({
  smallP95Ms: 20,
  smallMaximumMsExclusive: 50,
  complexP95Ms: 33.4,
  complexMaximumMsExclusive: 100,
  minimumInputPresentations: 1,
  minimumDurationMs: 5000,
  minimumDisplayFrames: 240,
  minimumInputUpdates: 240,
  minimumMotionSamples: 2,
  minimumPresentedFrames: 1,
  minimumScenePublishes: 1,
  minimumSnappedTransitions: 8,
  minimumUnsnappedMotionSamples: 240,
  maximumStationaryRun: 2,
  maximumStationarySteps: 8,
  maximumFinalizationMs: 500,
})

/**
 * Inclusive, and applied to each interval between frames.
 */
const MAX_INTERVAL_MS = 10_000

/** One message for each finding, in the order found. */
export type Errors = string[]

/** An integer that a number holds exactly. */
export const isWhole = (value: unknown, minimum = 0): value is number =>
  Number.isSafeInteger(value) && (value as number) >= minimum

/**
 * Besides two limits it holds the names of the counters that must be zero, so one check can serve
 * both classes. The counter belongs to the maximum: below 50 ms goes with the 50 counters, below
 * 100 ms with the 100 ones.
 */
interface ThresholdClass {
  readonly p95Ms: number
  readonly maximumMs: number
  readonly longFrames: 'longFrames50' | 'longFrames100'
  readonly longSamples: 'longSamples50' | 'longSamples100'
}

const SMALL: ThresholdClass = {
  p95Ms: CANVAS_V3_PERFORMANCE_REQUIREMENTS.smallP95Ms,
  maximumMs: CANVAS_V3_PERFORMANCE_REQUIREMENTS.smallMaximumMsExclusive,
  longFrames: 'longFrames50',
  longSamples: 'longSamples50',
}
const COMPLEX: ThresholdClass = {
  p95Ms: CANVAS_V3_PERFORMANCE_REQUIREMENTS.complexP95Ms,
  maximumMs: CANVAS_V3_PERFORMANCE_REQUIREMENTS.complexMaximumMsExclusive,
  longFrames: 'longFrames100',
  longSamples: 'longSamples100',
}

/**
 * Everything but the small id gets the wider limits, an unknown or missing id included.
 */
const thresholdsOf = (scenarioId: unknown): ThresholdClass => (scenarioId === 'v3-small-7-v1' ? SMALL : COMPLEX)

/**
 * Checks the form of each figure first, then whether the figures fit together. A comparison runs
 * only if both sides have a usable form, so a missing figure is reported for itself and not again
 * through each relation.
 */
function validateMetricSummary(
  value: UnknownRecord,
  errors: Errors,
  location: string,
  [long50, long100]: readonly [string, string],
): void {
  const { count, maxMs, p50Ms, p95Ms } = value
  if (!isWhole(count)) errors.push(`${location}.count must be a non-negative integer`)
  for (const key of ['maxMs', 'p50Ms', 'p95Ms']) {
    if (!isFiniteNumber(value[key]) || value[key] < 0) errors.push(`${location}.${key} must be finite`)
  }
  for (const key of [long50, long100]) {
    if (!isWhole(value[key])) errors.push(`${location}.${key} must be a non-negative integer`)
  }
  // With 20 samples, a counter of 21 is impossible; 20 is accepted.
  for (const key of [long50, long100]) {
    const long = value[key]
    if (isWhole(count) && isWhole(long) && long > count) errors.push(`${location}.${key} exceeds the sample count`)
  }
  // A sample counted as over 100 is counted as over 50 too, so the second number can never be
  // larger than the first.
  const [over50, over100] = [value[long50], value[long100]]
  if (isWhole(over50) && isWhole(over100) && over100 > over50) {
    errors.push(`${location}.${long100} cannot exceed ${long50}`)
  }
  // Together with the next check this keeps p50 ≤ p95 ≤ maximum. Equal values are fine.
  if (isFiniteNumber(p50Ms) && isFiniteNumber(p95Ms) && p50Ms > p95Ms) {
    errors.push(`${location}.p50Ms cannot exceed p95Ms`)
  }
  if (isFiniteNumber(p95Ms) && isFiniteNumber(maxMs) && p95Ms > maxMs) {
    errors.push(`${location}.p95Ms cannot exceed maxMs`)
  }
}

/**
 * If even the slowest sample lies below a limit, none can be counted as over it. With a maximum of
 * 19 both counters must be 0; with 60 only the one for 100 must.
 */
function checkAgainstMaximum(value: UnknownRecord, errors: Errors, location: string, name: string): void {
  const { maxMs } = value
  for (const limit of [50, 100]) {
    const key = `${name}${limit}`
    // A missing counter is not 0 either, so it is reported here in addition to the message about
    // its form.
    if (isFiniteNumber(maxMs) && maxMs < limit && value[key] !== 0) {
      errors.push(`${location}.${key} conflicts with maxMs`)
    }
  }
}

export function validateFrameMetrics(value: unknown, errors: Errors, location: string, minimumCount: number): void {
  if (!isRecord(value)) return void errors.push(`${location} must be an object`)
  validateMetricSummary(value, errors, location, ['longFrames50', 'longFrames100'])
  const { count, intervalsMs } = value
  if (!isWhole(count, minimumCount)) errors.push(`${location}.count must be at least ${minimumCount}`)
  // A count of 240 needs 239 intervals, and a count of 0 needs an empty list, which is why the
  // result is held at 0. A count that is missing becomes NaN, which equals no length, so the list
  // is refused as well.
  if (!Array.isArray(intervalsMs) || intervalsMs.length !== Math.max(0, Number(count) - 1)) {
    errors.push(`${location}.intervalsMs must contain exactly count - 1 values`)
  } else if (!intervalsMs.every((each) => isFiniteNumber(each) && each >= 0 && each <= MAX_INTERVAL_MS)) {
    errors.push(`${location}.intervalsMs contains an invalid value`)
  }
  checkAgainstMaximum(value, errors, location, 'longFrames')
}

export function validateLatencyMetrics(value: unknown, errors: Errors, location: string): void {
  if (!isRecord(value)) return void errors.push(`${location} must be an object`)
  validateMetricSummary(value, errors, location, ['longSamples50', 'longSamples100'])
  const { minimumInputPresentations: minimum } = CANVAS_V3_PERFORMANCE_REQUIREMENTS
  // Zero is a valid count for the summary check but fails here, since at least one presentation is
  // needed.
  if (!isWhole(value['count'], minimum)) errors.push(`${location}.count must be at least ${minimum}`)
  checkAgainstMaximum(value, errors, location, 'longSamples')
}

export function refuseOtherKeys(
  value: UnknownRecord,
  errors: Errors,
  location: string,
  allowedKeys: readonly string[],
): void {
  // Gives one message for each extra key, in the order of the object's own keys.
  for (const key of Object.keys(value)) {
    if (!allowedKeys.includes(key)) errors.push(`${location} contains unsupported field ${key}`)
  }
}

/** False: it holds no counters. */
function validateCounterObject(
  value: unknown,
  errors: Errors,
  location: string,
  allowedKeys: readonly string[],
): value is UnknownRecord {
  if (!isRecord(value)) {
    errors.push(`${location} must be an object`)
    return false
  }
  refuseOtherKeys(value, errors, location, allowedKeys)
  // The list works both ways: a key on it is permitted and also required.
  for (const key of allowedKeys) {
    if (!isWhole(value[key])) errors.push(`${location}.${key} must be a non-negative integer`)
  }
  // True says only that the value is an object. Single counters may still be invalid, so callers
  // test them again before they compare.
  return true
}

/**
 * A new counter has to be added here, or reports that carry it are refused as having an
 * unsupported field.
 */
const ASSISTANT_PRESENTATION_METRIC_KEYS = [
  'agentChatCommits',
  'appShellCommits',
  'canvasCoreCommits',
  'projectionPublishes',
  'projectionReads',
  'scrollMeasures',
  'scrollWrites',
]

/** An answer that grows is the chat's affair alone. */
export function validateAssistantPresentationMetrics(value: unknown, errors: Errors, location: string): void {
  if (!validateCounterObject(value, errors, location, ASSISTANT_PRESENTATION_METRIC_KEYS)) return
  for (const key of ['appShellCommits', 'canvasCoreCommits']) {
    if (value[key] !== 0) errors.push(`${location}.${key} must be zero`)
  }
  const { scrollMeasures, scrollWrites } = value
  // Equal numbers pass, such as 2 writes after 2 measures.
  if (isWhole(scrollMeasures) && isWhole(scrollWrites) && scrollWrites > scrollMeasures) {
    errors.push(`${location}.scrollWrites cannot exceed scrollMeasures`)
  }
}

const FOCUS_CUE_METRIC_KEYS = ['canceled', 'executed', 'issued', 'skipped']

export function validateFocusCueMetrics(value: unknown, errors: Errors, location: string): void {
  if (!validateCounterObject(value, errors, location, FOCUS_CUE_METRIC_KEYS)) return
  // What is no number compares as false.
  const numberOf = (key: string) => (typeof value[key] === 'number' ? value[key] : NaN)
  // With 3 issued, 2 executed and 1 skipped just fit. A second skipped one makes 4 and is refused.
  if (numberOf('executed') + numberOf('skipped') > numberOf('issued')) {
    errors.push(`${location}.executed + skipped cannot exceed issued`)
  }
  // Canceled cues are compared with the executed ones and are not part of the sum above.
  if (numberOf('canceled') > numberOf('executed')) errors.push(`${location}.canceled cannot exceed executed`)
}

/** Of frames or latencies. What is missing is told elsewhere. */
export function checkThresholds(
  value: unknown,
  errors: Errors,
  location: string,
  scenarioId: unknown,
  long: 'longFrames' | 'longSamples',
): void {
  if (!isRecord(value)) return
  const limits = thresholdsOf(scenarioId)
  const { maxMs, p95Ms } = value
  // For the small class "longFrames" leads to longFrames50, for the other to longFrames100. A
  // complex run may therefore have frames over 50 without a finding here.
  const counter = limits[long]
  // The two comparisons differ at the edge: a p95 of exactly 20 passes, a maximum of exactly 50
  // does not.
  if (isFiniteNumber(p95Ms) && p95Ms > limits.p95Ms) errors.push(`${location}.p95Ms exceeds ${limits.p95Ms}ms`)
  if (isFiniteNumber(maxMs) && maxMs >= limits.maximumMs) {
    errors.push(`${location}.maxMs must stay below ${limits.maximumMs}ms`)
  }
  // Reacts only to a valid count of 1 or more, so a missing counter adds no second message.
  if (isWhole(value[counter], 1)) errors.push(`${location}.${counter} must be zero`)
}

export function validatePerformanceThresholds(
  run: UnknownRecord,
  errors: Errors,
  location: string,
  scenarioId: unknown,
): void {
  const { displayFrameMetrics, inputPresentationMetrics, spacePanFirstPresentationMs: first } = run
  const { maximumMs } = thresholdsOf(scenarioId)
  checkThresholds(displayFrameMetrics, errors, `${location}.displayFrameMetrics`, scenarioId, 'longFrames')
  checkThresholds(inputPresentationMetrics, errors, `${location}.inputPresentationMetrics`, scenarioId, 'longSamples')
  // No other check looks at this figure, so a missing or negative one must be refused here and not
  // passed over as in checkThresholds. For the small class 17 passes and 50 fails.
  if (!isFiniteNumber(first) || first < 0 || first >= maximumMs) {
    errors.push(`${location}.spacePanFirstPresentationMs must stay below ${maximumMs}ms`)
  }
}
