// Does the evidence of the link drags prove what it says? Nothing here throws, whatever a report holds.
import { asList, asRecord, isFiniteNumber, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { CONNECTION_TRACE_COUNTERS } from './standard-report.ts'

export const CONNECTION_PREVIEW_SCENARIO_ID = 'planning-100-v1'
export const CONNECTION_PREVIEW_QUIESCENCE_MS = 260
/**
 * Accepted only when the caller sets allowBaselineRevision, and then held to the common counts
 * alone.
 */
const CONNECTION_PREVIEW_BASELINE_REVISION = '029-connection-preview-v1'
export const CONNECTION_PREVIEW_OPTIMIZED_REVISION = '030-connection-preview-v2'
/** The paced and the burst frames: the preview is drawn once in each. */
const CONNECTION_PREVIEW_MAX_RAF_FLUSHES = 160
/**
 * An upper bound for the optimized script only; the common contract merely asks for more than
 * zero.
 */
const CONNECTION_PREVIEW_MAX_WORKSPACE_ROOT_RENDERS = 100
const LEAST_SNAP_TARGET_TRANSITIONS = 40

/**
 * The parts add up to the total: 2 + 20 + 120 + 40 + 20 + 2 = 204, which animationFrames must
 * equal. Paced and burst frames together give the 160 allowed flushes, so a change here has to be
 * carried over to that limit.
 */
export const CONNECTION_PREVIEW_FRAME_COUNTS = Object.freeze({
  warmup: 2,
  startBoundary: 20,
  paced: 120,
  burst: 40,
  endBoundary: 20,
  cooldown: 2,
  total: 204,
})
export const CONNECTION_PREVIEW_GESTURE_BOUNDARIES = Object.freeze({ started: 20, ended: 20 })
/**
 * The burst packs 120 moves into 40 frames, three to a frame on average, while the paced part has
 * as many moves as frames.
 */
export const CONNECTION_PREVIEW_POINTER_MOVE_COUNTS = Object.freeze({ paced: 120, burst: 120, total: 240 })
/**
 * The three routes add up to 8 + 6 + 6 = 20, the number of gestures.
 */
export const CONNECTION_PREVIEW_ROUTE_COUNTS = Object.freeze({
  'normal-output': 8,
  'reverse-input': 6,
  'table-row-output': 6,
})

/** What one more drag has to show: three moves within a frame are answered once. */
export const GROUP_PREVIEW_CONTRACT = Object.freeze({
  attempted: true,
  startedFromRealHotspot: true,
  startedWithoutSnapTarget: true,
  sameFrameInputCount: 3,
  runtimeNotifications: 1,
  snapNotifications: 1,
  previewVisible: true,
  sourceAnchorMatched: true,
  snapTargetMatched: true,
  targetAnchorMatched: true,
  cleared: true,
  graphUnchanged: true,
  viewportRestored: true,
  passed: true,
})

/**
 * Compared with ===, so only primitives belong here; a nested record would be compared by identity
 * and a parsed report could never match it.
 */
const EXACT_MEMBERS: UnknownRecord = {
  schemaVersion: 1,
  observationKind: 'automatic',
  gestureCount: CONNECTION_PREVIEW_GESTURE_BOUNDARIES.started,
  pointerMoveCount: CONNECTION_PREVIEW_POINTER_MOVE_COUNTS.total,
  quiescenceMs: CONNECTION_PREVIEW_QUIESCENCE_MS,
  routeFixtureReady: true,
  animationFrames: CONNECTION_PREVIEW_FRAME_COUNTS.total,
  completed: true,
  graphUnchanged: true,
}
/**
 * Nested records of the evidence. Their key sets must match exactly, unlike the evidence itself,
 * which may carry further members.
 */
const EXACT_RECORDS: Readonly<Record<string, UnknownRecord>> = {
  frameCounts: CONNECTION_PREVIEW_FRAME_COUNTS,
  gestureBoundaries: CONNECTION_PREVIEW_GESTURE_BOUNDARIES,
  pointerMoveCounts: CONNECTION_PREVIEW_POINTER_MOVE_COUNTS,
  routeCounts: CONNECTION_PREVIEW_ROUTE_COUNTS,
}

/**
 * Asks for own members, so an inherited value does not count; members beyond the expected ones are
 * ignored.
 */
const hasMembers = (record: UnknownRecord, expected: UnknownRecord) =>
  Object.entries(expected).every(([name, value]) => Object.hasOwn(record, name) && record[name] === value)

/**
 * An equal number of keys plus the presence of every name leaves no room for an extra key, as long
 * as the names are distinct.
 */
const hasExactKeys = (value: unknown, names: readonly string[]): value is UnknownRecord =>
  isRecord(value) && Object.keys(value).length === names.length && names.every((name) => Object.hasOwn(value, name))

const hasExactCountRecord = (value: unknown, expected: UnknownRecord) =>
  hasExactKeys(value, Object.keys(expected)) && hasMembers(value, expected)

type Counters = Readonly<Record<(typeof CONNECTION_TRACE_COUNTERS)[number], number>>

/** The counters' differences, if both ends and the differences agree. */
function readTraceDelta(trace: unknown): Counters | null {
  // A missing or malformed trace becomes an empty record here, fails the key check below and ends
  // as null instead of throwing.
  const { start, end, delta } = asRecord(trace)
  const isWhole = [start, end, delta].every((counters) => hasExactKeys(counters, CONNECTION_TRACE_COUNTERS))
  if (!isWhole) return null
  // The tuple type is only asserted, so the integer test has to come before the comparisons; it
  // also refuses NaN, Infinity and numeric text. A counter going from 7 to 247 proves a difference
  // of 240 and no other.
  const isProven = CONNECTION_TRACE_COUNTERS.every((name) => {
    const [from, to, difference] = [start, end, delta].map((counters) => asRecord(counters)[name]) as [
      number,
      number,
      number,
    ]
    return [from, to, difference].every(Number.isInteger) && from >= 0 && to >= from && difference === to - from
  })
  return isProven ? (delta as Counters) : null
}

/**
 * Holds for both script revisions: exactly 240 moves, all of them accepted, at least 40 snap
 * changes, and not one viewport frame, draft sync or relationship write.
 */
function meetsCommonContract(delta: Counters): boolean {
  const { total } = CONNECTION_PREVIEW_POINTER_MOVE_COUNTS
  return (
    delta.acceptedPointerUpdates === total &&
    delta.pointerMoveInputs === total &&
    delta.previewRenders > 0 &&
    delta.workspaceRootRenders > 0 &&
    delta.snapTargetTransitions >= LEAST_SNAP_TARGET_TRANSITIONS &&
    delta.viewportFrames === 0 &&
    delta.draftSyncs === 0 &&
    delta.relationshipWrites === 0
  )
}

/** The preview is drawn less often than the pointer moves, and every frame that it asked for is accounted for. */
function drawsOncePerFrame(delta: Counters): boolean {
  // Each request must end as a flush or a cancel: 160 requests with 160 flushes and no cancel
  // balance, 161 with the same flushes do not. Since the moves are already known to be 240 at this
  // point, the limit of 160 flushes is the tighter one.
  const { previewRafRequests: requests, previewRafFlushes: flushes, previewRafCancels: cancels } = delta
  return (
    delta.pointerStateCommits === 0 &&
    requests > 0 &&
    flushes > 0 &&
    flushes < delta.pointerMoveInputs &&
    flushes <= CONNECTION_PREVIEW_MAX_RAF_FLUSHES &&
    requests <= delta.acceptedPointerUpdates &&
    requests === flushes + cancels &&
    delta.workspaceRootRenders <= CONNECTION_PREVIEW_MAX_WORKSPACE_ROOT_RENDERS
  )
}

/**
 * Goes from cheap checks to dear ones: revision, fixed members, count records, signatures and
 * duration, then the trace. The first miss gives false, without a reason.
 */
export function hasValidConnectionPreviewPerformanceEvidence(
  value: unknown,
  { allowBaselineRevision = false }: { readonly allowBaselineRevision?: boolean } = {},
): boolean {
  if (!isRecord(value)) return false
  const { durationMs, graphSignatures, scriptRevision } = value
  // The option adds the earlier revision and does not replace the current one, which stays
  // acceptable and keeps its stricter checks.
  const isBaseline = allowBaselineRevision && scriptRevision === CONNECTION_PREVIEW_BASELINE_REVISION
  if (!isBaseline && scriptRevision !== CONNECTION_PREVIEW_OPTIMIZED_REVISION) return false
  if (!hasMembers(value, EXACT_MEMBERS)) return false
  if (!Object.entries(EXACT_RECORDS).every(([name, expected]) => hasExactCountRecord(value[name], expected))) {
    return false
  }
  const { start, end } = asRecord(graphSignatures)
  // Because start has to be a non-empty text and end identical to it, end needs no type check of
  // its own.
  if (!isFiniteNumber(durationMs) || durationMs <= 0 || typeof start !== 'string' || !start || end !== start) {
    return false
  }
  const delta = readTraceDelta(value['renderTrace'])
  if (!delta || !meetsCommonContract(delta)) return false
  return (
    isBaseline ||
    (drawsOncePerFrame(delta) && hasMembers(asRecord(value['groupPreviewContract']), GROUP_PREVIEW_CONTRACT))
  )
}

const CHECK = 'connectionPreviewMeasured'

export interface ConnectionPreviewCompletion {
  readonly report: unknown
  readonly scenarioId: string
  /** Evidence of the earlier script. */
  readonly allowBaselineRevision?: boolean
  /** Reports from before there was such evidence. */
  readonly allowLegacy?: boolean
}

/**
 * Collects errors instead of stopping at the first, so one report can be told about its
 * declaration, its verdict and several runs at once. An empty list means that it is accepted.
 */
export function validateConnectionPreviewPerformanceCompletion({
  report,
  scenarioId,
  allowBaselineRevision = false,
  allowLegacy = false,
}: ConnectionPreviewCompletion): { readonly declaresConnectionPreview: boolean; readonly errors: readonly string[] } {
  const { requiredChecks, verdicts, runs } = asRecord(report)
  const evidence = asList(runs).map((run) => asRecord(run)['connectionPreviewPerformance'])
  const verdict = asRecord(verdicts)[CHECK]
  // Kept apart from the verdict's value, because a verdict that is present but wrong has to be
  // told from one that was never given.
  const hasVerdict = Object.hasOwn(asRecord(verdicts), CHECK)
  const isRequired = asList(requiredChecks).includes(CHECK)
  const isMeasuring = scenarioId === CONNECTION_PREVIEW_SCENARIO_ID
  const declares = isMeasuring && (isRequired || hasVerdict)
  // Evidence keeps one entry per run, undefined where a run has none, so the index in the message
  // is the index of the run.
  const tellRuns = (isWrong: (value: unknown) => boolean, text: string) =>
    evidence.flatMap((value, index) => (isWrong(value) ? [`runs[${index}].connectionPreviewPerformance ${text}`] : []))

  const findErrors = () => {
    // An early report may lack the evidence, as null or undefined, but may not carry it
    // undeclared. Once it names the check or a verdict, it falls through to the full rules.
    if (isMeasuring && allowLegacy && !declares) {
      return tellRuns((value) => (value ?? null) !== null, `requires the ${CHECK} report declaration`)
    }
    if (isMeasuring) {
      return [
        ...(isRequired ? [] : [`requiredChecks must include ${CHECK} for ${scenarioId}`]),
        ...(verdict === 'pass' ? [] : [`verdicts.${CHECK} must equal pass for ${scenarioId}`]),
        ...tellRuns(
          (value) => !hasValidConnectionPreviewPerformanceEvidence(value, { allowBaselineRevision }),
          'must complete the isolated 20 gesture / 240 pointer-move probe without changing the graph',
        ),
      ]
    }
    if (allowLegacy && !hasVerdict) return []
    // Here only null means not measured: a run that lacks the member is told as an error too.
    return [
      ...(verdict === 'unmeasured' ? [] : [`verdicts.${CHECK} must equal unmeasured for ${scenarioId}`]),
      ...tellRuns((value) => value !== null, `must equal null for ${scenarioId}`),
    ]
  }
  // Without the legacy allowance the scenario alone decides, even if the report omits the
  // declaration and earns errors for that.
  return { declaresConnectionPreview: allowLegacy ? declares : isMeasuring, errors: findErrors() }
}
