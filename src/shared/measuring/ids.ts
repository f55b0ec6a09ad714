// What a measurement can be asked for, and the bounded names that its reports may use.
import { isOneOf } from '#shared/kit/values.ts'

/** Canvases that the page makes itself. */
export const CANVAS_PERFORMANCE_SCENARIO_IDS = [
  'planning-30-v1',
  'planning-100-v1',
  'planning-300-v1',
  'media-real-30-v1',
] as const
export const REAL_WORKFLOW_LOCAL_SCENARIO_ID = 'real-workflow-local-v1'
/** The canvas is a file on the user's disk. */
export const CANVAS_PERFORMANCE_DYNAMIC_SCENARIO_IDS = [REAL_WORKFLOW_LOCAL_SCENARIO_ID] as const
export const V3_LOCAL_WORKFLOW_SCENARIO_ID = 'v3-local-workflow-readonly-v1'
export const CANVAS_V3_PERFORMANCE_SCENARIO_IDS = [
  'v3-small-7-v1',
  'v3-media-130-v1',
  V3_LOCAL_WORKFLOW_SCENARIO_ID,
] as const
export const MEASURED_SCENARIO_IDS = [
  ...CANVAS_PERFORMANCE_SCENARIO_IDS,
  ...CANVAS_PERFORMANCE_DYNAMIC_SCENARIO_IDS,
  ...CANVAS_V3_PERFORMANCE_SCENARIO_IDS,
] as const
export type StandardScenarioId =
  | (typeof CANVAS_PERFORMANCE_SCENARIO_IDS)[number]
  | (typeof CANVAS_PERFORMANCE_DYNAMIC_SCENARIO_IDS)[number]
export type V3ScenarioId = (typeof CANVAS_V3_PERFORMANCE_SCENARIO_IDS)[number]
export type MeasuredScenarioId = (typeof MEASURED_SCENARIO_IDS)[number]
export const isV3Scenario = (id: unknown): id is V3ScenarioId => isOneOf(id, CANVAS_V3_PERFORMANCE_SCENARIO_IDS)

/** Conditions that the script is run under. */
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
export type MeasuringProbe = (typeof CANVAS_PERFORMANCE_DYNAMIC_PROBES)[number]
/** Their reports carry spatial evidence. */
export const CANVAS_PERFORMANCE_SPATIAL_PROBES = CANVAS_PERFORMANCE_DYNAMIC_PROBES.filter(
  (probe) => probe !== 'minimap-off' && probe !== 'overview',
)
/** The overview has to show the whole canvas. */
export const CANVAS_PERFORMANCE_TRUE_OVERVIEW_PROBES = [
  'true-overview',
  'true-overview-no-playback',
  'true-overview-table-lod',
] as const
export const CANVAS_PERFORMANCE_NO_PLAYBACK_PROBES = ['saved-no-playback', 'true-overview-no-playback'] as const
export const CANVAS_PERFORMANCE_LOW_ZOOM_PROBES = [
  'low-zoom-resident-lod',
  'low-zoom-grid-clamp',
  'low-zoom-media-chrome-lod',
  'low-zoom-table-static-geometry',
] as const
export const CANVAS_PERFORMANCE_MINIMAP_OFF_PROBES = ['minimap-off', 'overview-minimap-off'] as const

export const CANVAS_PERFORMANCE_MODES = ['standard', 'long-memory'] as const
export type MeasuringMode = (typeof CANVAS_PERFORMANCE_MODES)[number]
export const CANVAS_PERFORMANCE_WINDOW_PROFILE_IDS = ['fixed-1500', 'maximized-display'] as const
export type WindowProfileId = (typeof CANVAS_PERFORMANCE_WINDOW_PROFILE_IDS)[number]
export const CANVAS_PERFORMANCE_LAYOUT_PROFILE_IDS = [
  'canvas-only',
  'normal-sidebar',
  'normal-sidebar-assistant-reserved',
] as const
export type LayoutProfileId = (typeof CANVAS_PERFORMANCE_LAYOUT_PROFILE_IDS)[number]

/** The parts of the script, one after another. */
export const CANVAS_PERFORMANCE_PHASE_IDS = [
  'boundary',
  'idle',
  'node-drag',
  'pan-zoom',
  'real-input',
  'selection',
] as const
export type PhaseId = (typeof CANVAS_PERFORMANCE_PHASE_IDS)[number]
export const CANVAS_PERFORMANCE_REAL_INPUT_SEGMENTS = ['pan', 'zoom'] as const
export type InputStage = (typeof CANVAS_PERFORMANCE_REAL_INPUT_SEGMENTS)[number]
export const CANVAS_PERFORMANCE_SPATIAL_DIAGNOSTIC_KINDS = [
  'audio',
  'document',
  'image',
  'table',
  'textNode',
  'video',
  'other',
] as const
export type DiagnosticKind = (typeof CANVAS_PERFORMANCE_SPATIAL_DIAGNOSTIC_KINDS)[number]

/** Why an overview does not show the whole canvas. */
export const OVERVIEW_REJECTION_REASONS = ['below-min-zoom', 'empty-canvas'] as const
export type OverviewRejectionReason = (typeof OVERVIEW_REJECTION_REASONS)[number]
/** How long the messages beside the canvas are. */
export const ASSISTANT_LENGTH_BUCKETS = ['short', 'medium', 'long'] as const
export type AssistantLengthBucket = (typeof ASSISTANT_LENGTH_BUCKETS)[number]

/** Why a page ends a measurement without one: fixed codes, for a message could name the user's files. */
export const MEASURING_FAILURE_CODES = [
  'CANVAS_NOT_READY',
  'SCRIPT_INCOMPLETE',
  'MEDIA_UNAVAILABLE',
  'INPUT_NOT_SERVED',
  'OUT_OF_TIME',
  'PAGE_FAILED',
] as const
export type MeasuringFailureCode = (typeof MEASURING_FAILURE_CODES)[number]
