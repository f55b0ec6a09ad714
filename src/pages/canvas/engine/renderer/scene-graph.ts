// Pages may not evaluate text, so the library's generated functions are swapped for plain ones before any renderer starts.
import 'pixi.js/unsafe-eval'
import 'pixi.js/filters'
import { Ticker, type Container, type Renderer } from 'pixi.js'

export interface SurfaceSize {
  readonly width: number
  readonly height: number
  readonly deviceScaleFactor: number
}

/** Input, focus and accessibility are the page's business: the library's own systems for them stay unloaded. */
export const BASE_RENDERER_OPTIONS = Object.freeze({
  antialias: true,
  autoDensity: true,
  backgroundAlpha: 0,
  resolution: 1,
  skipExtensionImports: true,
})

export const WEBGL_OPTIONS = Object.freeze({
  ...BASE_RENDERER_OPTIONS,
  failIfMajorPerformanceCaveat: true,
  powerPreference: 'high-performance',
  preferWebGLVersion: 2,
})

/** The library's housekeeping clock would ask for every animation frame; it is turned by `presentWorld` instead. */
export function stopHousekeepingClock(): void {
  Ticker.system.autoStart = false
  Ticker.system.stop()
}

export function presentWorld(renderer: Renderer, worldContainer: Container): void {
  renderer.render({ container: worldContainer, clear: true })
  Ticker.system.update()
}

export function discardRenderer(renderer: Renderer): void {
  try {
    renderer.destroy()
  } catch {
    // One that never started, or lost its context, has systems that cannot be destroyed.
  }
}

export function resizeSurface(renderer: Renderer, { width, height, deviceScaleFactor }: SurfaceSize): void {
  renderer.resize(Math.max(1, width), Math.max(1, height), Math.max(Number.MIN_VALUE, deviceScaleFactor))
}

export function sameSurfaceSize(a: SurfaceSize | null, b: SurfaceSize): boolean {
  return a !== null && a.width === b.width && a.height === b.height && a.deviceScaleFactor === b.deviceScaleFactor
}
