/*
 * Turns the `--canvas-performance-*` switches into one frozen record, or null when no measurement
 * can be made from them. `readArgValue` finds each switch, defaults fill the gaps, and the
 * scenario, mode, profiles, probe and run count are checked before the record is built. One
 * unacceptable value among those refuses the whole request.
 */
import { isOneOf } from '#shared/kit/values.ts'
import {
  CANVAS_PERFORMANCE_DYNAMIC_PROBES,
  CANVAS_PERFORMANCE_LAYOUT_PROFILE_IDS,
  CANVAS_PERFORMANCE_MODES,
  CANVAS_PERFORMANCE_WINDOW_PROFILE_IDS,
  CANVAS_V3_PERFORMANCE_SCENARIO_IDS,
  MEASURED_SCENARIO_IDS,
  type LayoutProfileId,
  type MeasuredScenarioId,
  type MeasuringMode,
  type MeasuringProbe,
  type WindowProfileId,
} from '#shared/measuring/ids.ts'
import { readArgValue } from './launch-options.ts'

export const DEFAULT_CANVAS_PERFORMANCE_RUNS = 3
/**
 * Replaces the requested number in long-memory mode instead of limiting it: asking for 1 still
 * gives 2.
 */
export const LONG_MEMORY_CANVAS_PERFORMANCE_RUNS = 2
export const MAX_CANVAS_PERFORMANCE_RUNS = 3

export interface CanvasPerformanceOptions {
  readonly scenarioId: MeasuredScenarioId
  readonly mode: MeasuringMode
  readonly runs: number
  readonly probe?: MeasuringProbe
  readonly windowProfile: WindowProfileId
  readonly layoutProfile?: LayoutProfileId
  readonly surfaceKind?: 'v3'
  /**
   * True for the exact value `on` alone. Anything else counts as off and does not refuse the
   * request.
   */
  readonly gridSnapEnabled: boolean
  readonly miniMapVisible: boolean
  readonly workflowPath?: string
  readonly outputPath?: string
}

/** `--canvas-performance-test=<scenario>` asks for the mode. A switch with an unknown value means it is not entered. */
export function readCanvasPerformanceOptions(args: readonly string[]): CanvasPerformanceOptions | null {
  // `||` and not `??`: an empty value becomes undefined too, so the defaults below apply to it.
  const read = (name: string) => readArgValue(args, `--canvas-performance-${name}`) || undefined
  const scenarioId = read('test')
  const mode = read('mode') ?? 'standard'
  const windowProfile = read('window-profile') ?? 'fixed-1500'
  const layoutProfile = read('layout-profile')
  const probe = read('probe')
  const runs = Number(read('runs') ?? DEFAULT_CANVAS_PERFORMANCE_RUNS)
  const valid =
    isOneOf(scenarioId, MEASURED_SCENARIO_IDS) &&
    isOneOf(mode, CANVAS_PERFORMANCE_MODES) &&
    isOneOf(windowProfile, CANVAS_PERFORMANCE_WINDOW_PROFILE_IDS) &&
    isOneOf(layoutProfile, [undefined, ...CANVAS_PERFORMANCE_LAYOUT_PROFILE_IDS]) &&
    isOneOf(probe, [undefined, ...CANVAS_PERFORMANCE_DYNAMIC_PROBES])
  // 5 runs pass here and are cut to 3 below, while 0, 1.5 or text (NaN) give null, even in
  // long-memory mode, which would ignore the number.
  if (!valid || !Number.isInteger(runs) || runs < 1) return null
  return Object.freeze({
    scenarioId,
    mode,
    runs: mode === 'long-memory' ? LONG_MEMORY_CANVAS_PERFORMANCE_RUNS : Math.min(runs, MAX_CANVAS_PERFORMANCE_RUNS),
    probe,
    windowProfile,
    layoutProfile,
    surfaceKind: isOneOf(scenarioId, CANVAS_V3_PERFORMANCE_SCENARIO_IDS) ? 'v3' : undefined,
    gridSnapEnabled: read('grid') === 'on',
    miniMapVisible: read('minimap') === 'on',
    workflowPath: read('workflow'),
    outputPath: read('output'),
  })
}
