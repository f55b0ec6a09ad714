/*
 * Draws up to two alignment guides by writing CSS custom properties on one element, which is
 * hidden while there is no guide. Each render turns world coordinates into screen pixels with the
 * given camera and replaces all values of the previous one. After dispose, render has no effect.
 */
import type { Camera } from '../frame/boxes.ts'
import type { Axis, DragAlignment, GuideLine } from './drag-alignment.ts'

/**
 * The order must match the array from valuesOf, because write pairs names and values by index.
 */
const VERTICAL_VARIABLES = [
  '--canvas-v3-guide-v-x',
  '--canvas-v3-guide-v-y',
  '--canvas-v3-guide-v-height',
  '--canvas-v3-guide-v-visible',
]
const HORIZONTAL_VARIABLES = [
  '--canvas-v3-guide-h-y',
  '--canvas-v3-guide-h-x',
  '--canvas-v3-guide-h-width',
  '--canvas-v3-guide-h-visible',
]

type Guides = Pick<DragAlignment, 'verticalGuide' | 'horizontalGuide'>

export interface AlignmentGuideRenderer {
  readonly render: (guides: Guides, camera: Camera) => void
  readonly clear: () => void
  readonly dispose: () => void
}

/** Position, start, length and visibility of a guide on screen; nothing without one. */
function valuesOf(guide: GuideLine | null, axis: Axis, camera: Camera): string[] {
  if (guide?.axis !== axis) return []
  const along = (world: number) => Math.round(world * camera.zoom + camera[axis === 'x' ? 'y' : 'x'])
  const start = along(guide.from)
  // The length is the difference of two rounded ends, so the far end also falls on a whole pixel.
  // From -8 to 358 at zoom 2 and offset 20, the ends are 4 and 736 and the length is 732.
  return [`${guide.position * camera.zoom + camera[axis]}px`, `${start}px`, `${along(guide.to) - start}px`, '1']
}

export function createAlignmentGuideRenderer(element: HTMLElement): AlignmentGuideRenderer {
  let disposed = false

  function write(variables: readonly string[], values: readonly string[]): void {
    variables.forEach((name, index) => {
      // An empty list gives undefined for each name, which removes the property.
      const value = values[index]
      if (value) element.style.setProperty(name, value)
      else element.style.removeProperty(name)
    })
  }

  function show(vertical: readonly string[], horizontal: readonly string[]): void {
    write(VERTICAL_VARIABLES, vertical)
    write(HORIZONTAL_VARIABLES, horizontal)
    element.hidden = vertical.length + horizontal.length === 0
  }

  show([], [])
  return Object.freeze<AlignmentGuideRenderer>({
    render({ verticalGuide, horizontalGuide }, camera) {
      if (!disposed) show(valuesOf(verticalGuide, 'x', camera), valuesOf(horizontalGuide, 'y', camera))
    },
    clear() {
      if (!element.hidden) show([], [])
    },
    dispose() {
      disposed = true
      show([], [])
    },
  })
}
