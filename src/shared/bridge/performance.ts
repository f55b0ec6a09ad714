import type { UnknownRecord } from '#shared/kit/values.ts'
import { request } from './channel.ts'

/** Each answers the context of the measured run, or null when none runs. */
export const PERFORMANCE_CHANNELS = Object.freeze({
  getCanvasPerformanceTestContext: request<[], UnknownRecord | null>('desktop:get-canvas-performance-test-context'),
  getCanvasV3PerformanceTestContext: request<[], UnknownRecord | null>(
    'desktop:get-canvas-v3-performance-test-context',
  ),
})
