import { combined, scaling, translation } from '../document/geometry.ts'
import type { Place, Projection } from '../document/types.ts'
import type { EditorView } from '../drawing/view.ts'

/** A projection of the plane as a CSS transform, with the element's upper left corner as its origin. */
const cssMatrix = ([a, b, c, d, e, f, g, h, i]: Projection): string =>
  `matrix3d(${[a, d, 0, g, b, e, 0, h, 0, 0, 1, 0, c, f, 0, i].join()})`

/**
 * Lays an element over something of the document that has a place and a projection. `density` is how many of the element's
 * pixels stand for one of the document's.
 */
export function onStage(
  { scale, x, y }: EditorView,
  { left, top, projection }: Place & { readonly projection: Projection | null },
  density: number,
): string {
  const place = combined(translation(x, y), scaling(scale, scale), translation(left, top))
  const shape = projection ? combined(place, projection) : place
  return cssMatrix(combined(shape, scaling(1 / density, 1 / density)))
}
