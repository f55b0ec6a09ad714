import { CanvasRenderer, type Container } from 'pixi.js'
import type { FrameInput } from './frame-results.ts'
import {
  BASE_RENDERER_OPTIONS,
  presentWorld,
  resizeSurface,
  sameSurfaceSize,
  stopHousekeepingClock,
  type SurfaceSize,
} from './scene-graph.ts'

export interface CompatibilityResult {
  /** False while the renderer is still starting; it asks for another frame when it is ready. */
  readonly drawn: boolean
}

export interface CompatibilityRenderer {
  readonly renderFrame: (input: FrameInput, worldContainer: Container) => CompatibilityResult
  readonly dispose: () => void
}

export interface CompatibilityRendererNeeds {
  /** Called once, on first use: a canvas that has had a WebGL context never gives a 2D one. */
  readonly takeCanvas: () => HTMLCanvasElement
  readonly onReady: () => void
  readonly onFailure: (error: unknown) => void
}

/** Canvas2D has no meshes: they are passed over, and the painters draw a plain stand-in. */
const SKIPPING_PIPE = Object.freeze({
  addRenderable() {},
  updateRenderable() {},
  destroyRenderable() {},
  validateRenderable: () => false,
})

/** Instructions that were built for WebGL mean nothing to another renderer. */
function discardInstructions({ renderGroup }: Container): void {
  renderGroup.structureDidChange = true
  for (const child of renderGroup.renderGroupChildren) discardInstructions(child.root)
}

/** Draws the very display objects that WebGL would draw, so nodes look the same without a graphics card. */
export function createCompatibilityRenderer(needs: CompatibilityRendererNeeds): CompatibilityRenderer {
  let renderer: CanvasRenderer | null = null
  let size: SurfaceSize | null = null
  let started = false
  let disposed = false

  async function start(worldContainer: Container): Promise<void> {
    const starting = new CanvasRenderer()
    stopHousekeepingClock()
    await starting.init({ ...BASE_RENDERER_OPTIONS, canvas: needs.takeCanvas() })
    if (disposed) return starting.destroy()
    Object.assign(starting.renderPipes, { mesh: SKIPPING_PIPE })
    discardInstructions(worldContainer)
    renderer = starting
    needs.onReady()
  }

  return Object.freeze<CompatibilityRenderer>({
    renderFrame({ snapshot: { viewport } }, worldContainer) {
      if (!started) start(worldContainer).catch(needs.onFailure)
      started = true
      if (!renderer) return { drawn: false }
      if (!sameSurfaceSize(size, viewport)) resizeSurface(renderer, viewport)
      size = viewport
      // A resize puts this back to "low", which crumbles texts and pictures that are shown small.
      renderer.canvasContext.rootContext.imageSmoothingQuality = 'medium'
      presentWorld(renderer, worldContainer)
      return { drawn: true }
    },
    dispose() {
      disposed = true
      renderer?.destroy()
      renderer = null
    },
  })
}
