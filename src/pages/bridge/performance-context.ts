/*
 * Adds what the page can measure about itself, its display and script heap, to the performance
 * contexts that the main process supplies. Both methods fetch their context and pass it through
 * the same helper; only the first also copies the memory figures to the top of the environment.
 */
import type { BridgeMethods } from '#shared/bridge/channel.ts'
import type { PERFORMANCE_CHANNELS } from '#shared/bridge/performance.ts'
import type { MeasuringContext } from '#shared/measuring/context.ts'
import { asRecord, finiteOr, isRecord } from '#shared/kit/values.ts'

type ContextMethods = Pick<
  BridgeMethods<typeof PERFORMANCE_CHANNELS>,
  'getCanvasPerformanceTestContext' | 'getCanvasV3PerformanceTestContext'
>

/** The contexts of a measured run, completed by what only the page's process can know. */
export function performanceContextMethods(main: ContextMethods): ContextMethods {
  return {
    getCanvasPerformanceTestContext: async () => withDetails(await main.getCanvasPerformanceTestContext(), true),
    getCanvasV3PerformanceTestContext: async () => withDetails(await main.getCanvasV3PerformanceTestContext(), false),
  }
}

function withDetails(context: MeasuringContext | null, addMemory: boolean): MeasuringContext | null {
  // Without a context from the main process there is nothing to complete, so no figures are
  // gathered.
  if (!context) return null
  const preload = rendererDetails()
  const environment = asRecord(context.environment)
  const renderer = { ...asRecord(environment['renderer']), preload }
  // Copies are built at each level, so the received context is not changed. Other members of
  // environment and renderer survive; `preload`, and `rendererMemory` where it is added, replace
  // earlier values.
  return { ...context, environment: { ...environment, ...(addMemory && { rendererMemory: preload.memory }), renderer } }
}

function rendererDetails() {
  // `performance.memory` is not standard and has no type here, hence the untyped read and the
  // record check. Where it is absent, `memory` ends up null.
  const heap: unknown = Reflect.get(performance, 'memory')
  const javascriptHeap = isRecord(heap) && {
    jsHeapSizeLimitBytes: finiteOr(heap['jsHeapSizeLimit'], null),
    totalJSHeapSizeBytes: finiteOr(heap['totalJSHeapSize'], null),
    usedJSHeapSizeBytes: finiteOr(heap['usedJSHeapSize'], null),
  }
  return {
    display: {
      devicePixelRatio: finiteOr(devicePixelRatio, null),
      height: finiteOr(innerHeight, null),
      width: finiteOr(innerWidth, null),
    },
    // A page of this host can read neither its process's memory nor the script engine's own statistics.
    memory: javascriptHeap ? { processMemory: null, heapStatistics: null, javascriptHeap } : null,
  }
}
