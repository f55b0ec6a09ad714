import { isOneOf } from '#shared/kit/values.ts'
import { readArgValue } from './launch-options.ts'

export const CANVAS_PERFORMANCE_SCENARIO_IDS = [
  'planning-30-v1',
  'planning-100-v1',
  'planning-300-v1',
  'media-real-30-v1',
] as const
export const CANVAS_PERFORMANCE_DYNAMIC_SCENARIO_IDS = ['real-workflow-local-v1'] as const
export const CANVAS_V3_PERFORMANCE_SCENARIO_IDS = [
  'v3-small-7-v1',
  'v3-media-130-v1',
  'v3-local-workflow-readonly-v1',
] as const
const SCENARIO_IDS = [
  ...CANVAS_PERFORMANCE_SCENARIO_IDS,
  ...CANVAS_PERFORMANCE_DYNAMIC_SCENARIO_IDS,
  ...CANVAS_V3_PERFORMANCE_SCENARIO_IDS,
]

export const CANVAS_PERFORMANCE_DYNAMIC_PROBES = [
  'activity-budget',
  'activity-visible-entry-sync',
  'base-edge-freeze',
  'group-hotspot-transform',
  'image-thumbnail-sync-cache',
  'inactive-budget-subscription',
  'low-zoom-resident-lod',
  'low-zoom-grid-clamp',
  'low-zoom-media-chrome-lod',
  'low-zoom-table-static-geometry',
  'minimap-off',
  'middle-button-input',
  'node-renderer-overscan',
  'pan-sticky-residency',
  'overview',
  'overview-minimap-off',
  'playback-guard-scope',
  'saved-no-playback',
  'true-overview',
  'true-overview-no-playback',
  'true-overview-table-lod',
  'video-overview-poster-predecode',
] as const
export const CANVAS_PERFORMANCE_SPATIAL_PROBES = CANVAS_PERFORMANCE_DYNAMIC_PROBES.filter(
  (probe) => probe !== 'minimap-off' && probe !== 'overview',
)

export const CANVAS_PERFORMANCE_LAYOUT_PROFILE_IDS = [
  'canvas-only',
  'normal-sidebar',
  'normal-sidebar-assistant-reserved',
] as const
export const CANVAS_PERFORMANCE_MODES = ['standard', 'long-memory'] as const
export const CANVAS_PERFORMANCE_WINDOW_PROFILE_IDS = ['fixed-1500', 'maximized-display'] as const
export const DEFAULT_CANVAS_PERFORMANCE_RUNS = 3
export const LONG_MEMORY_CANVAS_PERFORMANCE_RUNS = 2
export const MAX_CANVAS_PERFORMANCE_RUNS = 3

export interface CanvasPerformanceOptions {
  readonly scenarioId: (typeof SCENARIO_IDS)[number]
  readonly mode: (typeof CANVAS_PERFORMANCE_MODES)[number]
  readonly runs: number
  readonly probe?: (typeof CANVAS_PERFORMANCE_DYNAMIC_PROBES)[number]
  readonly windowProfile: (typeof CANVAS_PERFORMANCE_WINDOW_PROFILE_IDS)[number]
  readonly layoutProfile?: (typeof CANVAS_PERFORMANCE_LAYOUT_PROFILE_IDS)[number]
  readonly surfaceKind?: 'v3'
  readonly gridSnapEnabled: boolean
  readonly miniMapVisible: boolean
  readonly workflowPath?: string
  readonly outputPath?: string
}

/** `--canvas-performance-test=<scenario>` asks for the mode. A switch with an unknown value means it is not entered. */
export function readCanvasPerformanceOptions(args: readonly string[]): CanvasPerformanceOptions | null {
  const read = (name: string) => readArgValue(args, `--canvas-performance-${name}`) || undefined
  const scenarioId = read('test')
  const mode = read('mode') ?? 'standard'
  const windowProfile = read('window-profile') ?? 'fixed-1500'
  const layoutProfile = read('layout-profile')
  const probe = read('probe')
  const runs = Number(read('runs') ?? DEFAULT_CANVAS_PERFORMANCE_RUNS)
  const valid =
    isOneOf(scenarioId, SCENARIO_IDS) &&
    isOneOf(mode, CANVAS_PERFORMANCE_MODES) &&
    isOneOf(windowProfile, CANVAS_PERFORMANCE_WINDOW_PROFILE_IDS) &&
    isOneOf(layoutProfile, [undefined, ...CANVAS_PERFORMANCE_LAYOUT_PROFILE_IDS]) &&
    isOneOf(probe, [undefined, ...CANVAS_PERFORMANCE_DYNAMIC_PROBES])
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
