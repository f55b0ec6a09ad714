import { Graphics, WebGLRenderer, type WebGLOptions } from 'pixi.js'
import { createTimer } from '../frame/timer.ts'
import { discardRenderer, stopHousekeepingClock, WEBGL_OPTIONS } from './scene-graph.ts'

/** A renderer that draws on a canvas of its own, which stands in no document yet. */
export interface StartedRenderer {
  readonly renderer: WebGLRenderer
  readonly canvas: HTMLCanvasElement
  readonly ready: Promise<void>
}

export interface RendererAhead {
  /** A canvas is being fetched that will need a renderer. */
  readonly begin: () => void
  /** Gives the renderer away to be drawn with in this size; null when there is none. */
  readonly take: (size: Partial<WebGLOptions>) => StartedRenderer | null
}

/** By then a small canvas is there already, and the request for a large one has left the page. */
const BEGIN_AFTER_MS = 30
const LONGEST_KEPT_MS = 20_000

/** The first thing that is drawn waits for the shaders. */
function drawAnything(renderer: WebGLRenderer): void {
  const drawing = new Graphics().rect(0, 0, 1, 1).fill(0)
  renderer.render(drawing)
  drawing.destroy()
}

/** Makes the context of the next canvas, which holds the page for a tenth of a second, while that is still read. */
export function createRendererAhead(): RendererAhead {
  const timer = createTimer()
  let started: StartedRenderer | null = null
  let lastSize: Partial<WebGLOptions> = {}

  function drop(): void {
    const unused = started
    started = null
    const discard = () => discardRenderer(unused!.renderer)
    unused?.ready.then(discard, discard)
  }

  function start(): void {
    stopHousekeepingClock()
    const [renderer, canvas] = [new WebGLRenderer(), document.createElement('canvas')]
    const ready = renderer.init({ ...WEBGL_OPTIONS, ...lastSize, canvas }).then(() => drawAnything(renderer))
    // The canvas then makes one itself. Whoever has taken this one hears of it.
    ready.catch(() => started?.renderer === renderer && drop())
    started = { renderer, canvas, ready }
    timer.start(drop, LONGEST_KEPT_MS)
  }

  return Object.freeze<RendererAhead>({
    begin() {
      if (!started) timer.start(start, BEGIN_AFTER_MS)
    },
    take(size) {
      timer.stop()
      lastSize = size
      if (started?.renderer.gl?.isContextLost()) drop()
      const taken = started
      started = null
      return taken
    },
  })
}
