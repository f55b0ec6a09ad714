import { isOneOf } from '#shared/kit/values.ts'
import type { MeasuringOptions } from './context.ts'
import {
  CANVAS_PERFORMANCE_NO_PLAYBACK_PROBES,
  CANVAS_PERFORMANCE_SPATIAL_PROBES,
  REAL_WORKFLOW_LOCAL_SCENARIO_ID,
} from './ids.ts'

type Options = Pick<MeasuringOptions, 'scenarioId' | 'windowProfile' | 'layoutProfile' | 'probe'>

/** Whether the report has to show what the canvas did in space: each phase, the real input and the shell's layout. */
export const isSpatialCanvasPerformanceOptions = (options: Options): boolean =>
  options.scenarioId === REAL_WORKFLOW_LOCAL_SCENARIO_ID &&
  (Boolean(options.windowProfile) ||
    Boolean(options.layoutProfile) ||
    isOneOf(options.probe, CANVAS_PERFORMANCE_SPATIAL_PROBES))

export const isCanvasPerformancePlaybackRequired = ({ probe }: Pick<Options, 'probe'>): boolean =>
  !isOneOf(probe, CANVAS_PERFORMANCE_NO_PLAYBACK_PROBES)
