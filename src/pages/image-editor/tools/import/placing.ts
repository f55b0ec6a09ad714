/*
 * Centers a picture of the given size on the chosen artboard in whole pixels; a picture larger
 * than the artboard gets a corner outside it.
 */
import type { Place, Size } from '../../document/types.ts'
import type { Scene } from '../../editor/types.ts'

/** In the middle of the chosen artboard. */
export function placeOnArtboard({ document, artboardId }: Scene, { width, height }: Size): Place {
  const artboard = document.artboards.find(({ id }) => id === artboardId)!
  return {
    left: Math.round(artboard.x + (artboard.width - width) / 2),
    top: Math.round(artboard.y + (artboard.height - height) / 2),
  }
}
