/*
 * Reads the launch arguments into one set of measuring options, with three outcomes. Null means
 * the mode is not entered, because the scenario is missing or a switch or value is unknown.
 * Options that carry a `refusal` were understood but cannot be carried out, and prepareMeasurement
 * throws it later. Otherwise the options are complete, with the formal session loaded when a
 * manifest is named.
 */
import { codedError } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { MeasuringOptions } from '#shared/measuring/context.ts'
import {
  CANVAS_PERFORMANCE_DYNAMIC_PROBES,
  CANVAS_PERFORMANCE_LAYOUT_PROFILE_IDS,
  CANVAS_PERFORMANCE_MODES,
  CANVAS_PERFORMANCE_WINDOW_PROFILE_IDS,
  CANVAS_V3_PERFORMANCE_SCENARIO_IDS,
  MEASURED_SCENARIO_IDS,
  REAL_WORKFLOW_LOCAL_SCENARIO_ID,
  V3_LOCAL_WORKFLOW_SCENARIO_ID,
  type MeasuredScenarioId,
} from '#shared/measuring/ids.ts'
import { readArgValue } from '#main/platform/launch-arguments.ts'
import { configuredReportPath } from './report-path.ts'
import { type CanvasFormalSessionManifest, loadCanvasFormalSessionManifest } from './formal-session.ts'

/** How each of them begins. */
export const CANVAS_PERFORMANCE_SWITCHES = '--canvas-performance-'

/**
 * Both the list isKnownSwitch compares with and the type of what `read` accepts. A switch missing
 * here makes the whole result null as soon as it is given.
 */
const SWITCH_NAMES = [
  'test',
  'runs',
  'mode',
  'window-profile',
  'layout-profile',
  'probe',
  'grid',
  'minimap',
  'workflow',
  'output',
  'manifest',
] as const
const ON_OR_OFF = [undefined, 'on', 'off'] as const

export const DEFAULT_CANVAS_PERFORMANCE_RUNS = 3
export const LONG_MEMORY_CANVAS_PERFORMANCE_RUNS = 2
/**
 * Higher counts are lowered to this, not refused: `runs=10` gives 3, while `runs=0` and `runs=2.5`
 * give null.
 */
export const MAX_CANVAS_PERFORMANCE_RUNS = 3

export interface CanvasPerformanceOptions extends MeasuringOptions {
  /** Only of a scenario that measures a local canvas. */
  readonly workflowPath?: string
  readonly outputPath?: string
  readonly formalSession?: CanvasFormalSessionManifest
  /** Known switches that cannot be followed: the start ends with it before a window opens. */
  readonly refusal?: unknown
}

/** A mistyped switch would measure something else than was meant. */
const isKnownSwitch = (argument: string): boolean =>
  !argument.startsWith(CANVAS_PERFORMANCE_SWITCHES) ||
  isOneOf(argument.slice(CANVAS_PERFORMANCE_SWITCHES.length).split('=', 1)[0], SWITCH_NAMES)

/** `--canvas-performance-test=<scenario>` asks for the mode. With an unknown switch or value it is not entered. */
export function readCanvasPerformanceOptions(args: readonly string[]): CanvasPerformanceOptions | null {
  // A blank value counts as a missing one, so the defaults below apply to it as well.
  const read = (name: (typeof SWITCH_NAMES)[number]) =>
    readArgValue(args, `${CANVAS_PERFORMANCE_SWITCHES}${name}`).trim() || undefined
  const scenarioId = read('test')
  const mode = read('mode') ?? 'standard'
  const windowProfile = read('window-profile')
  const layoutProfile = read('layout-profile')
  const probe = read('probe')
  const runs = Number(read('runs') ?? DEFAULT_CANVAS_PERFORMANCE_RUNS)
  const [grid, minimap] = [read('grid'), read('minimap')]
  // Kept in a const because the return below narrows the types through it: after that `scenarioId`
  // and `mode` are no longer plain strings.
  const valid =
    args.every(isKnownSwitch) &&
    isOneOf(grid, ON_OR_OFF) &&
    isOneOf(minimap, ON_OR_OFF) &&
    isOneOf(scenarioId, MEASURED_SCENARIO_IDS) &&
    isOneOf(mode, CANVAS_PERFORMANCE_MODES) &&
    isOneOf(windowProfile, [undefined, ...CANVAS_PERFORMANCE_WINDOW_PROFILE_IDS]) &&
    isOneOf(layoutProfile, [undefined, ...CANVAS_PERFORMANCE_LAYOUT_PROFILE_IDS]) &&
    isOneOf(probe, [undefined, ...CANVAS_PERFORMANCE_DYNAMIC_PROBES])
  if (!valid || !Number.isInteger(runs) || runs < 1) return null
  // `workflow` is dropped without a word for a scenario that is not local. An absent `grid` or
  // `minimap` counts as off.
  const options: CanvasPerformanceOptions = {
    scenarioId,
    mode,
    runs: mode === 'long-memory' ? LONG_MEMORY_CANVAS_PERFORMANCE_RUNS : Math.min(runs, MAX_CANVAS_PERFORMANCE_RUNS),
    probe,
    windowProfile,
    layoutProfile,
    surfaceKind: isOneOf(scenarioId, CANVAS_V3_PERFORMANCE_SCENARIO_IDS) ? 'v3' : undefined,
    gridSnapEnabled: grid === 'on',
    miniMapVisible: minimap === 'on',
    workflowPath: isLocalScenario(scenarioId) ? read('workflow') : undefined,
    outputPath: read('output'),
  }
  // The switches are checked before the manifest is read, so a missing workflow is told first.
  // Either failure is kept beside the options instead of thrown.
  try {
    assertPossible(options)
    const manifestPath = read('manifest')
    return manifestPath ? { ...options, formalSession: loadCanvasFormalSessionManifest(manifestPath) } : options
  } catch (error) {
    return { ...options, refusal: error }
  }
}

const isLocalScenario = (scenarioId: MeasuredScenarioId): boolean =>
  isOneOf(scenarioId, [REAL_WORKFLOW_LOCAL_SCENARIO_ID, V3_LOCAL_WORKFLOW_SCENARIO_ID])

function assertPossible(options: CanvasPerformanceOptions): void {
  const { scenarioId, surfaceKind, workflowPath, probe, mode } = options
  if (isLocalScenario(scenarioId) && !workflowPath) throw codedError('WORKFLOW_REQUIRED')
  if (surfaceKind === 'v3' && (probe || mode === 'long-memory')) throw codedError('SWITCHES_NOT_FOR_SCENARIO')
  // Called for its throw alone; the path is worked out again when the report is written.
  configuredReportPath(options)
}
