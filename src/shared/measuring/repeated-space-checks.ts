// Three bursts of short pans with the Space key held: do they cause no more work than a pan needs? Nothing here throws.
import { asRecord, isRecord } from '#shared/kit/values.ts'
import { checkThresholds, type Errors, isWhole, refuseOtherKeys, validateLatencyMetrics } from './v3-metric-checks.ts'

/**
 * Order matters as much as the values: validateRepeatedSpaceGestures compares entry 0 with 80,
 * entry 1 with 140 and entry 2 with 180.
 */
export const REPEATED_SPACE_INTERVALS_MS = [80, 140, 180] as const
/**
 * Three intervals of 20 cycles give the total of 60. The pointer counts, that total and the fault
 * texts are written out as literals below, so they have to change together with this number.
 */
export const REPEATED_SPACE_CYCLES = 20

const EVIDENCE_KEYS = [
  'canceledPointerEvents',
  'finalViewportMatchedFlush',
  'idleDraftProjections',
  'idleQualityRuns',
  'idleReactCommits',
  'intervals',
  'totalCompletedCycles',
]
/**
 * A name added here is at once permitted in an interval, through the spread into INTERVAL_KEYS,
 * and required to be exactly 0. A missing member is told as well, since undefined is not 0.
 */
const ZERO_WORK_KEYS = [
  'sceneTargetResolutions',
  'edgeHitTests',
  'synchronousDraftProjections',
  'qualityRunsWhileActive',
  'historyRefreshes',
]
const LATENCIES = ['firstMoveLatency', 'secondMoveLatency']
const INTERVAL_KEYS = [
  'completedCycles',
  'cycles',
  'intervalMs',
  'pointerDownsAccepted',
  'pointerMovesAccepted',
  'pointerUpsAccepted',
  'reactCommitsDuringBurst',
  ...LATENCIES,
  ...ZERO_WORK_KEYS,
]
const LATENCY_KEYS = ['count', 'longSamples50', 'longSamples100', 'maxMs', 'p50Ms', 'p95Ms']
const MAX_BURST_COMMITS = 2

const isAtMost = (value: unknown, maximum: number) => isWhole(value) && value <= maximum

function checkInterval(entry: unknown, errors: Errors, location: string): void {
  if (!isRecord(entry)) return void errors.push(`${location} must be an object`)
  refuseOtherKeys(entry, errors, location, INTERVAL_KEYS)
  const { cycles, completedCycles, pointerDownsAccepted, pointerMovesAccepted, pointerUpsAccepted } = entry
  // Planned and finished cycles share one message, so a wrong `cycles` is also told under
  // completedCycles.
  if (cycles !== REPEATED_SPACE_CYCLES || completedCycles !== REPEATED_SPACE_CYCLES) {
    errors.push(`${location}.completedCycles must equal 20`)
  }
  // One cycle is one press, two moves and one release: 20 × 1, 20 × 2 and 20 × 1. The two moves
  // are why there are two latencies.
  if (pointerDownsAccepted !== 20 || pointerMovesAccepted !== 40 || pointerUpsAccepted !== 20) {
    errors.push(`${location} pointer sequence must contain 20 down, 40 move, and 20 up`)
  }
  for (const key of ZERO_WORK_KEYS) if (entry[key] !== 0) errors.push(`${location}.${key} must be zero`)
  if (!isAtMost(entry['reactCommitsDuringBurst'], MAX_BURST_COMMITS)) {
    errors.push(`${location}.reactCommitsDuringBurst must stay within two`)
  }
  for (const key of LATENCIES) {
    const latency = entry[key]
    if (isRecord(latency)) refuseOtherKeys(latency, errors, `${location}.${key}`, LATENCY_KEYS)
    validateLatencyMetrics(latency, errors, `${location}.${key}`)
    // One sample per cycle for each of the two moves, hence 20 and not the 40 of all moves.
    if (isRecord(latency) && latency['count'] !== REPEATED_SPACE_CYCLES) {
      errors.push(`${location}.${key}.count must equal 20`)
    }
  }
}

export function validateRepeatedSpaceGestures(
  value: unknown,
  errors: Errors,
  location: string,
  scenarioId: unknown,
): void {
  if (!isRecord(value)) return void errors.push(`${location} must be an object`)
  refuseOtherKeys(value, errors, location, EVIDENCE_KEYS)
  const { intervals } = value
  // Reading through asRecord lets an entry that is no object fail the comparison. The order 80,
  // 180, 140 fails at index 1. On a mismatch the function stops after this one fault, because
  // everything below relies on three entries in known places.
  const isComplete =
    Array.isArray(intervals) &&
    intervals.length === REPEATED_SPACE_INTERVALS_MS.length &&
    REPEATED_SPACE_INTERVALS_MS.every((intervalMs, index) => asRecord(intervals[index])['intervalMs'] === intervalMs)
  if (!isComplete) return void errors.push(`${location}.intervals must contain exactly 80/140/180ms`)

  const entries: readonly unknown[] = intervals
  entries.forEach((entry, index) => checkInterval(entry, errors, `${location}.intervals[${index}]`))
  // Counts that are not whole are left out, which lowers the sum and so still shows up as a wrong
  // total.
  const completed = entries.map((entry) => asRecord(entry)['completedCycles']).filter((count) => isWhole(count))
  const total = completed.reduce((sum, count) => sum + count, 0)
  // The page's own total and the sum made here both have to be 60. Counts of 19, 21 and 20 pass
  // this line, but checkInterval has already told the first two.
  if (value['totalCompletedCycles'] !== 60 || total !== 60)
    errors.push(`${location}.totalCompletedCycles must equal 60`)
  if (value['canceledPointerEvents'] !== 0) errors.push(`${location}.canceledPointerEvents must be zero`)
  for (const key of ['idleDraftProjections', 'idleQualityRuns', 'idleReactCommits']) {
    if (!isAtMost(value[key], 1)) errors.push(`${location}.${key} must stay within one`)
  }
  if (value['finalViewportMatchedFlush'] !== true) errors.push(`${location}.finalViewportMatchedFlush must be true`)
  // A second pass, so that faults against the scenario's thresholds follow all faults of shape and
  // count.
  entries.forEach((entry, index) => {
    for (const key of LATENCIES) {
      const place = `${location}.intervals[${index}].${key}`
      checkThresholds(asRecord(entry)[key], errors, place, scenarioId, 'longSamples')
    }
  })
}
