/*
 * Runs a Pixi WebGL renderer for the world container and proves, before and after each
 * presentation, that a live WebGL 2 context is behind it. The start begins when the driver is
 * created; `ready` settles with its outcome, and rendering earlier throws. A viewport size that
 * arrives in the meantime is kept and applied once the renderer is up. Context events go to the
 * installed handlers, which decide what a loss means. `initialized` and `disposed` settle whether
 * the start or `dispose` has to discard the renderer.
 */
import { WebGLRenderer, type Container, type WebGLOptions } from 'pixi.js'
import { codedError } from '#shared/kit/errors.ts'
import { nextTask } from '#shared/kit/slices.ts'
import type { FrameReceipt } from '../frame/frame-scheduler.ts'
import { createGpuCompletionFence } from './gpu-completion-fence.ts'
import type { StartedRenderer } from './renderer-ahead.ts'
import {
  discardRenderer,
  presentWorld,
  resizeSurface,
  stopHousekeepingClock,
  type SurfaceSize,
  WEBGL_OPTIONS,
} from './scene-graph.ts'
import { probeWebgl2Capability, type BackendCapability } from './webgl-capability.ts'

export interface ContextLifecycleHandlers {
  readonly lost: (reason: string) => void
  readonly restored: () => void
}

export interface BackendDriver {
  readonly actualBackend: string
  readonly backend: string
  /**
   * A driver that leaves this out counts as started at once.
   */
  readonly ready?: Promise<void>
  readonly render: (frame: { readonly frameReceipt: FrameReceipt }) => {
    readonly backendCapability: BackendCapability
    readonly frameId: number
    readonly status: string
  }
  readonly probeBackendCapability: () => BackendCapability
  readonly resizeSurfaceForViewport: (viewport: SurfaceSize) => void
  readonly setContextLifecycleHandlers: (handlers: ContextLifecycleHandlers) => void
  readonly handleContextRestored: () => void
  readonly whenGpuWorkDone?: () => Promise<void>
  readonly dispose: () => void
}

export interface WebglDriverNeeds {
  readonly worldContainer: Container
  readonly canvas?: HTMLCanvasElement
  readonly rendererOptions?: Partial<WebGLOptions>
  /** Drawn with in place of a new one. */
  readonly started?: StartedRenderer | null
}

export function createWebglBackendDriver(needs: WebglDriverNeeds): BackendDriver {
  const { worldContainer, canvas, rendererOptions, started } = needs
  const renderer = started?.renderer ?? new WebGLRenderer()
  const listening = new AbortController()
  let initialized = false
  let disposed = false
  let size: SurfaceSize | null = null
  let handlers: ContextLifecycleHandlers | null = null

  // Until the start has ended, the probe and the fence get null, not the `gl` of a half-started
  // renderer.
  const getContext = () => (initialized ? renderer.gl : null)
  const probeBackendCapability = () => probeWebgl2Capability(getContext())
  const fence = createGpuCompletionFence({ getContext, isDisposed: () => disposed })

  function onContextLost(event: Event): void {
    // Without this the browser never gives the context back.
    event.preventDefault()
    handlers?.lost('webgl-context-lost-event')
  }

  async function start(): Promise<void> {
    // Where the processor draws, the page would stand still for the picture of an empty surface too.
    if (canvas) canvas.style.visibility = 'hidden'
    stopHousekeepingClock()
    // Making a context takes a good part of a tenth of a second, so it does not join the task that mounts the canvas.
    if (!started) await nextTask()
    // Disposed during the pause: the new renderer was never initialised, so nothing has to be
    // given back. A renderer started elsewhere goes on to the wait below and is discarded once its
    // start has ended.
    if (disposed && !started) return
    try {
      await (started?.ready ?? renderer.init({ ...WEBGL_OPTIONS, ...rendererOptions, ...(canvas && { canvas }) }))
    } catch (error) {
      // A failed start counts as a disposal: `render` then throws, resizes are only remembered,
      // and a later `dispose` returns early instead of discarding a second time.
      disposed = true
      discardRenderer(renderer)
      throw error
    }
    // `dispose` ran during the wait and left the renderer alone because `initialized` was still
    // false, so discarding it falls to the start.
    if (disposed) return discardRenderer(renderer)
    initialized = true
    const { signal } = listening
    renderer.canvas.addEventListener('webglcontextlost', onContextLost, { signal })
    renderer.canvas.addEventListener('webglcontextrestored', () => handlers?.restored(), { signal })
    if (size) resizeSurface(renderer, size)
  }

  function requireContext(problem: string): BackendCapability {
    const capability = probeBackendCapability()
    // The same code is thrown for a loss before and during presentation; only the message tells
    // them apart.
    if (!capability.verified) throw codedError('RENDERER_WEBGL_CONTEXT_LOST', problem)
    return capability
  }

  return Object.freeze<BackendDriver>({
    actualBackend: 'webgl',
    backend: 'scene-webgl',
    ready: start(),
    render({ frameReceipt }) {
      if (disposed) throw codedError('RENDERER_WEBGL_BACKEND_DISPOSED')
      if (!initialized) throw codedError('RENDERER_WEBGL_BACKEND_NOT_READY', 'await renderer.ready before presenting')
      requireContext('WebGL2 context is unavailable before presentation')
      // Undoes the hiding done in `start`, in the same task that draws, so the surface first shows
      // with a picture on it.
      renderer.canvas.style.visibility = ''
      presentWorld(renderer, worldContainer)
      const backendCapability = requireContext('WebGL2 context was lost during presentation')
      return Object.freeze({ backendCapability, frameId: frameReceipt.frameId, status: 'presented' })
    },
    probeBackendCapability,
    resizeSurfaceForViewport(viewport) {
      size = viewport
      if (initialized && !disposed) resizeSurface(renderer, viewport)
    },
    setContextLifecycleHandlers: (installed) => void (handlers = installed),
    handleContextRestored() {
      // A restored context begins with default GL state, so what the library remembers of the old
      // state must be dropped before the next draw.
      if (initialized && !disposed) renderer.resetState()
    },
    whenGpuWorkDone: fence.wait,
    dispose() {
      if (disposed) return
      disposed = true
      fence.dispose()
      // Aborted before the renderer is destroyed, so context events caused by the destruction
      // reach no handler.
      listening.abort()
      if (initialized) discardRenderer(renderer)
    },
  })
}
