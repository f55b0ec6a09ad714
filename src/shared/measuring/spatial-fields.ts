/*
 * Sorts the members of the spatial evidence into value classes, where each class carries a test, a
 * projection and the words of its fault. The tables name a class for each member; checkFields
 * looks that class up, runs its test and hands a path and a rule to a Tell. tellInto makes such a
 * Tell from a caller's array, so several checks can add to one list of faults in the order in
 * which they run.
 */
import { finiteOr, isFiniteNumber, isRecord } from '#shared/kit/values.ts'

// What the members of the spatial evidence hold. Projection and checks read the same tables.

const isCount = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 0
const toNumber = (value: unknown): number | null => finiteOr(value, null)

/** `project` keeps a value of the class and makes any other null. */
export const FIELD_CLASSES = {
  count: {
    accepts: isCount,
    // Zero is a count; 1.5, -1, NaN and the string "3" are not, and become null.
    project: (value: unknown) => (isCount(value) ? value : null),
    rule: 'must be a non-negative integer',
  },
  duration: {
    // Zero passes. The projection looks only for a finite number, not at the sign, so a negative
    // duration is left for `accepts` to refuse.
    accepts: (value: unknown) => isFiniteNumber(value) && value >= 0,
    project: toNumber,
    rule: 'must be non-negative',
  },
  finite: { accepts: isFiniteNumber, project: toNumber, rule: 'must be finite' },
  flag: {
    accepts: (value: unknown) => typeof value === 'boolean',
    project: (value: unknown) => (typeof value === 'boolean' ? value : null),
    rule: 'must be boolean',
  },
  positive: {
    // Zero is refused here, unlike in a duration, which suits scales and sizes.
    accepts: (value: unknown) => isFiniteNumber(value) && value > 0,
    project: toNumber,
    rule: 'must be positive',
  },
} as const

/** By member, in the order in which faults are told. */
export type Fields = Readonly<Record<string, keyof typeof FIELD_CLASSES>>

/**
 * `satisfies` has the compiler refuse a class that FIELD_CLASSES does not hold, while the member
 * names stay literal.
 */
export const DETAIL_BUDGET = {
  zoom: 'positive',
  isLowZoom: 'flag',
  isInteracting: 'flag',
  playbackDomGuard: 'flag',
  mountedNodes: 'count',
  effectiveVisibleNodes: 'count',
  tableControls: 'count',
  tableStaticCells: 'count',
  lowZoomTables: 'count',
  fullDetailTables: 'count',
  activeMediaNodes: 'count',
} as const satisfies Fields

export const DETAIL_BUDGET_PEAK = {
  interactingSeen: 'flag',
  lowZoomSeen: 'flag',
  playbackDomGuardSeen: 'flag',
  maxActiveMediaNodes: 'count',
  maxEffectiveVisibleNodes: 'count',
  maxFullDetailTables: 'count',
  maxLowZoomTables: 'count',
  maxMountedNodes: 'count',
  maxTableControls: 'count',
  maxTableStaticCells: 'count',
  minZoom: 'positive',
  maxZoom: 'positive',
} as const satisfies Fields

export const INTERACTION = {
  durationMs: 'duration',
  frameCount: 'count',
  edgeDraws: 'count',
  miniMapUpdates: 'count',
  nodeRenders: 'count',
  viewportFrames: 'count',
  workspaceRenders: 'count',
} as const satisfies Fields

export const FRAME_TIMES = {
  p50Ms: 'duration',
  p95Ms: 'duration',
  p99Ms: 'duration',
  maxMs: 'duration',
} as const satisfies Fields

export const STALLS = { over50Ms: 'count', over100Ms: 'count', over500Ms: 'count' } as const satisfies Fields

export const DIAGNOSTIC_BUCKETS = ['nodeRenderKinds', 'residentMountKinds', 'residentUnmountKinds'] as const

export const RECT = { x: 'finite', y: 'finite', width: 'positive', height: 'positive' } as const satisfies Fields

/** Tells what is wrong at a path of the report. */
export type Tell = (path: string, rule: string) => void

/**
 * Appends to the array it was given and keeps no copy: path `layoutProfile.shellRect.x` with the
 * rule of `finite` becomes "layoutProfile.shellRect.x must be finite".
 */
export const tellInto =
  (errors: string[]): Tell =>
  (path, rule) =>
    void errors.push(`${path} ${rule}`)

/** A missing record counts as one without members. */
export function checkFields(value: unknown, path: string, fields: Fields, tell: Tell): void {
  // Walks the table, not the value. Each listed member is therefore required, since undefined
  // passes no class, and a member outside the table goes unnoticed. Without a record, RECT gives
  // four faults.
  for (const [name, fieldClass] of Object.entries(fields)) {
    const { accepts, rule } = FIELD_CLASSES[fieldClass]
    if (!accepts(isRecord(value) ? value[name] : undefined)) tell(`${path}.${name}`, rule)
  }
}
