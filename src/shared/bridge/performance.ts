import type { MeasuringContext } from '../measuring/context.ts'
import type { InputSegmentRequest, SpatialInputStageReceipt } from '../measuring/spatial-evidence.ts'
import type { RendererMemory, StandardReport } from '../measuring/standard-report.ts'
import type { V3Report } from '../measuring/v3-report.ts'
import { request } from './channel.ts'

/** The first two answer null unless a measurement of their kind runs; the others have a handler only then. */
export const PERFORMANCE_CHANNELS = Object.freeze({
  getCanvasPerformanceTestContext: request<[], MeasuringContext | null>('desktop:get-canvas-performance-test-context'),
  getCanvasV3PerformanceTestContext: request<[], MeasuringContext | null>(
    'desktop:get-canvas-v3-performance-test-context',
  ),
  /** Real pointer, key and wheel input. Null: it was not sent. Never two at a time. */
  runCanvasPerformanceInputSegment: request<[InputSegmentRequest], SpatialInputStageReceipt | null>(
    'desktop:run-canvas-performance-input-segment',
  ),
  readCanvasPerformanceMemory: request<[], RendererMemory>('desktop:read-canvas-performance-memory'),
  /** The end of the measurement: the process writes the report and quits. */
  finishCanvasPerformanceTest: request<[StandardReport], void>('desktop:finish-canvas-performance-test'),
  finishCanvasV3PerformanceTest: request<[V3Report], void>('desktop:finish-canvas-v3-performance-test'),
})
