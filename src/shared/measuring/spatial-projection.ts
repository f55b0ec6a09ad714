/*
 * Rebuilds the spatial part of a report member by member, so that a name no table or shape lists
 * is not copied from the page's evidence. Small projections, each from an unknown value to a kept
 * value or null, are combined into nested shapes when the module loads.
 * buildSpatialCanvasPerformanceReportFields applies them: it pairs each kept run with the
 * submitted run at the same index, adds layout and overview from the page, and takes the window
 * from the options. Nothing here tells a fault; an unfit value mostly turns into null.
 */
import { asRecord, isOneOf, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { MeasuringOptions } from './context.ts'
import {
  ASSISTANT_LENGTH_BUCKETS,
  CANVAS_PERFORMANCE_PHASE_IDS,
  CANVAS_PERFORMANCE_REAL_INPUT_SEGMENTS,
  CANVAS_PERFORMANCE_SPATIAL_DIAGNOSTIC_KINDS,
} from './ids.ts'
import { CANVAS_PERFORMANCE_SLOW_FRAME_ATTRIBUTION_LIMIT } from './spatial-evidence.ts'
import {
  DETAIL_BUDGET,
  DETAIL_BUDGET_PEAK,
  DIAGNOSTIC_BUCKETS,
  FIELD_CLASSES,
  type Fields,
  FRAME_TIMES,
  INTERACTION,
  RECT,
  STALLS,
} from './spatial-fields.ts'
import { isSpatialCanvasPerformanceOptions } from './spatial-options.ts'

// What a report keeps of the page's spatial evidence: counts, numbers, flags and bounded ids.

type Projection = (value: unknown) => unknown

const text: Projection = (value) => (typeof value === 'string' ? value : null)

/** Exactly these members, also of a record that is missing. */
const members =
  (shape: Readonly<Record<string, Projection>>) =>
  (value: unknown): UnknownRecord =>
    Object.fromEntries(Object.entries(shape).map(([name, project]) => [name, project(asRecord(value)[name])]))

/**
 * Tells a missing record from an empty one: `members` alone turns undefined into a record full of
 * nulls, while with this wrapper the whole value is null.
 */
const orNull =
  <Kept>(project: (value: unknown) => Kept) =>
  (value: unknown): Kept | null =>
    isRecord(value) ? project(value) : null

/**
 * Cuts before projecting, so entries past the limit cost nothing. An empty array stays an empty
 * array; only something that is no array becomes null.
 */
const list =
  (limit: number, project: Projection): Projection =>
  (value) =>
    Array.isArray(value) ? value.slice(0, limit).map(project) : null

const projections = (fields: Fields): Readonly<Record<string, Projection>> =>
  Object.fromEntries(Object.entries(fields).map(([name, fieldClass]) => [name, FIELD_CLASSES[fieldClass].project]))

/**
 * Not wrapped in orNull: where it is used bare, as for overlayWidths, a missing record becomes one
 * with null under each name.
 */
const numbers = (...names: readonly string[]) =>
  members(projections(Object.fromEntries(names.map((name) => [name, 'finite']))))

const rect = orNull(members(projections(RECT)))
const detailBudget = orNull(members(projections(DETAIL_BUDGET)))

const kinds = members(
  projections(Object.fromEntries(CANVAS_PERFORMANCE_SPATIAL_DIAGNOSTIC_KINDS.map((kind) => [kind, 'count']))),
)
const diagnostics = orNull(members(Object.fromEntries(DIAGNOSTIC_BUCKETS.map((name) => [name, kinds]))))

/**
 * Spread into both phases and input segments, so a member added here appears in both.
 */
const INTERACTION_SHAPE = {
  ...projections(INTERACTION),
  frames: orNull(members({ ...projections(FRAME_TIMES), stalls: orNull(members(projections(STALLS))) })),
  detailBudget: orNull(members({ end: detailBudget, peak: orNull(members(projections(DETAIL_BUDGET_PEAK))) })),
}

/**
 * The keys are also the names that projectRun looks up in a submitted run.
 */
const CAPTURED: Readonly<Record<string, Projection>> = {
  phaseMetrics: list(CANVAS_PERFORMANCE_PHASE_IDS.length, members({ phase: text, ...INTERACTION_SHAPE })),
  realInputSegments: list(
    CANVAS_PERFORMANCE_REAL_INPUT_SEGMENTS.length,
    members({
      segment: text,
      ...INTERACTION_SHAPE,
      diagnostics,
      slowFrameAttributions: list(
        CANVAS_PERFORMANCE_SLOW_FRAME_ATTRIBUTION_LIMIT,
        members({ frameMs: FIELD_CLASSES.finite.project, diagnostics }),
      ),
    }),
  ),
  detailBudget,
}

const LENGTH_BUCKET_LIMIT = 24
/**
 * Filters before it cuts, so unknown entries do not use up the limit: of 30 entries with 10
 * unknown, the 20 known ones are all kept.
 */
const lengthBuckets: Projection = (value) =>
  Array.isArray(value)
    ? value.filter((entry) => isOneOf(entry, ASSISTANT_LENGTH_BUCKETS)).slice(0, LENGTH_BUCKET_LIMIT)
    : null

const layoutProfile = orNull(
  members({
    id: text,
    shellRect: rect,
    effectiveCanvasRect: rect,
    overlayWidths: numbers('assistant', 'sidebar', 'totalReserved'),
    assistantShape: members({ ...projections({ attachmentCount: 'count', messageCount: 'count' }), lengthBuckets }),
  }),
)

/**
 * `reason` is read when rejectionReason is missing or is no string, since `text` makes null of
 * both.
 */
const wholeWorldFit = orNull((value) => ({
  ...members({
    ...projections({ fitsWholeWorld: 'flag', minProductZoom: 'finite' }),
    targetViewport: numbers('scale', 'x', 'y'),
    worldBounds: rect,
  })(value),
  rejectionReason: text(asRecord(value)['rejectionReason']) ?? text(asRecord(value)['reason']),
}))

/** From the launch and the window itself, never from the page. */
function projectWindow({ windowProfile, windowProfileEnvironment }: MeasuringOptions): UnknownRecord | null {
  // Null when the options say nothing of a window. With only a profile, the id is kept and the
  // sizes become null.
  if (!windowProfile && !windowProfileEnvironment) return null
  return {
    ...numbers('contentHeight', 'contentWidth', 'devicePixelRatio')(windowProfileEnvironment),
    displayWorkArea: orNull(numbers('height', 'width'))(windowProfileEnvironment?.displayWorkArea),
    id: text(windowProfile) ?? text(windowProfileEnvironment?.id),
  }
}

function projectRun(kept: unknown, submitted: unknown): UnknownRecord {
  const [run, raw] = [asRecord(kept), asRecord(submitted)]
  const captured = Object.entries(CAPTURED).flatMap(([name, project]) => {
    // The run's `capture` comes first, then the run itself. Only null or undefined falls through,
    // so an empty list in `capture` wins over a filled one beside it.
    const value = project(asRecord(raw['capture'])[name] ?? raw[name])
    // A null is dropped instead of stored; otherwise the merge below would overwrite a value
    // already in the kept capture.
    return value === null ? [] : [[name, value]]
  })
  // Later spreads win: what was projected here replaces members of the same name in the kept
  // capture, and its other members stay.
  return { ...run, capture: { ...asRecord(run['capture']), ...Object.fromEntries(captured) } }
}

/** To be merged into the report. `source` is what is kept of the page's report in any case, `rawSource` all of it. */
export function buildSpatialCanvasPerformanceReportFields(
  source: UnknownRecord,
  rawSource: UnknownRecord,
  options: MeasuringOptions,
): UnknownRecord {
  if (!isSpatialCanvasPerformanceOptions(options)) return {}
  const { runs } = source
  const { runs: submitted, diagnostic, spatialEvidence } = rawSource
  const raw = Array.isArray(submitted) ? submitted : []
  // When the kept runs are no array, the spread of `false` adds no `runs` member at all, so
  // merging leaves that part of the report alone. A kept run without a submitted partner gains no
  // captured members.
  return {
    ...(Array.isArray(runs) && { runs: runs.map((run, index) => projectRun(run, raw[index])) }),
    layoutProfile: layoutProfile(rawSource['layoutProfile'] ?? asRecord(spatialEvidence)['layoutProfile']),
    wholeWorldFit: wholeWorldFit(
      rawSource['wholeWorldFit'] ??
        rawSource['overview'] ??
        asRecord(diagnostic)['wholeWorldFit'] ??
        asRecord(diagnostic)['overview'],
    ),
    windowProfile: projectWindow(options),
  }
}
