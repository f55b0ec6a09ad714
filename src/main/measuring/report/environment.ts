/*
 * Gathers what a performance report says about its surroundings: application, process, window and
 * renderer, in one frozen object. Parts that cannot be had become null, so a missing window or a
 * page without details does not stop the report.
 */
import type { HostWindow } from '#desktop/host.ts'
import { asRecord, finiteOr, isRecord } from '#shared/kit/values.ts'
import { readPackagedBuildMetadata } from '#main/platform/build-metadata.ts'
import type { Installation } from '#main/platform/installation.ts'

export type MeasuredApplication = Pick<Installation, 'version' | 'isPackaged' | 'resourcesFolder' | 'root'>

export type CanvasPerformanceEnvironment = Awaited<ReturnType<typeof collectCanvasV3PerformanceEnvironment>>

/** `rendererDetails` is what the bridge has added to the page's context. */
export async function collectCanvasV3PerformanceEnvironment(
  application: MeasuredApplication,
  window: Pick<HostWindow, 'bounds'> | null,
  rendererDetails?: unknown,
) {
  // With no window the whole chain, `catch` included, is skipped and gives undefined; a rejected
  // call gives null. Both are falsy, so the report's `window` is null in either case.
  const bounds = await window?.bounds().catch(() => null)
  const { display = null, memory = null } = asRecord(rendererDetails)
  return Object.freeze({
    appVersion: application.version,
    arch: process.arch,
    build: readPackagedBuildMetadata(application),
    platform: process.platform,
    renderer: isRecord(rendererDetails) ? { display, memory } : null,
    window: bounds ? { height: finiteOr(bounds.height, null), width: finiteOr(bounds.width, null) } : null,
  })
}

/** The page hands back the context's environment with its report. */
export const rendererDetailsOf = (environment: unknown): unknown =>
  asRecord(asRecord(environment)['renderer'])['preload']
