import type { ViewportMetrics } from '#shared/canvas/scene/types.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { listen } from '#pages/ui/listeners.ts'
import './canvas-stage.css'

/** The engine's own elements inside the root. Each runtime makes new ones: a destroyed context never comes back. */
export interface CanvasStage {
  readonly groupUnderlayCanvas: HTMLCanvasElement
  readonly edgeCanvas: HTMLCanvasElement
  readonly canvas: HTMLCanvasElement
  /** Puts a fresh canvas in the place of the WebGL one. */
  readonly replaceWorldCanvas: () => HTMLCanvasElement
  readonly marqueeElement: HTMLElement
  readonly alignmentGuideElement: HTMLElement
  readonly dispose: () => void
}

function element<Tag extends 'div' | 'canvas'>(tag: Tag, className: string, ...children: Element[]) {
  return dressed(document.createElement(tag), className, ...children)
}

function dressed<Made extends HTMLElement>(made: Made, className: string, ...children: Element[]): Made {
  made.className = className
  made.ariaHidden = 'true'
  made.append(...children)
  return made
}

/** `worldCanvas` is one that a renderer draws on already. */
export function createCanvasStage(root: HTMLElement, worldCanvas?: HTMLCanvasElement): CanvasStage {
  const groupUnderlayCanvas = element('canvas', 'canvas-v3-group-underlay')
  const edgeCanvas = element('canvas', 'canvas-v3-edges')
  const canvas = dressed(worldCanvas ?? document.createElement('canvas'), 'canvas-v3-world')
  const marqueeElement = element('div', 'canvas-v3-marquee')
  const alignmentGuideElement = element('div', 'canvas-v3-alignment-guides')
  const layers = [
    element('div', 'canvas-v3-stage', groupUnderlayCanvas, edgeCanvas, canvas),
    element('div', 'canvas-v3-gesture-marks', marqueeElement, alignmentGuideElement),
  ]
  root.prepend(...layers)

  return Object.freeze<CanvasStage>({
    groupUnderlayCanvas,
    edgeCanvas,
    canvas,
    replaceWorldCanvas() {
      const replacement = element('canvas', canvas.className)
      canvas.replaceWith(replacement)
      return replacement
    },
    marqueeElement,
    alignmentGuideElement,
    dispose: () => layers.forEach((layer) => layer.remove()),
  })
}

/** Reports the root's size and the display's density, at once and on every change. */
export function watchViewportMetrics(root: HTMLElement, report: (metrics: ViewportMetrics) => unknown): Release {
  const measure = () =>
    void report({ width: root.clientWidth, height: root.clientHeight, deviceScaleFactor: devicePixelRatio })
  const observer = new ResizeObserver(measure)
  let stopWatchingDensity = () => {}

  // A move to another display changes the density without resizing anything.
  function watchDensity(): void {
    stopWatchingDensity()
    stopWatchingDensity = listen(matchMedia(`(resolution: ${devicePixelRatio}dppx)`), { change: watchDensity })
    measure()
  }

  observer.observe(root)
  watchDensity()
  return () => {
    observer.disconnect()
    stopWatchingDensity()
  }
}
