import { Matrix, type Graphics, type Texture } from 'pixi.js'
import type { Size } from '#shared/canvas/types.ts'
import { createDrawing } from '../look.ts'

export interface PictureSprite {
  readonly view: Graphics
  readonly getTexture: () => Texture | null
  /** Null hides the picture. */
  readonly setTexture: (texture: Texture | null) => void
  readonly fitCard: (card: Size, radius: number) => void
}

/**
 * A picture that covers a rounded card. It is the card's shape filled with the texture: a masked sprite would cost
 * three draw calls of its own, where this one joins the batch of its neighbours.
 */
export function createPictureSprite(): PictureSprite {
  const view = createDrawing({ visible: false })
  let texture: Texture | null = null
  let shape = { width: 1, height: 1, radius: 0 }

  function redraw(): void {
    view.clear().visible = texture !== null
    if (!texture) return
    const { width, height, radius } = shape
    const scale = Math.max(width / texture.width, height / texture.height)
    const [left, top] = [(width - texture.width * scale) / 2, (height - texture.height * scale) / 2]
    // A fill repeats by default, which lets the opposite edge bleed in.
    texture.source.addressMode = 'mirror-repeat'
    const matrix = new Matrix(scale, 0, 0, scale, left, top)
    view.roundRect(0, 0, width, height, radius).fill({ texture, matrix, textureSpace: 'global' })
  }

  return Object.freeze<PictureSprite>({
    view,
    getTexture: () => texture,
    setTexture(next) {
      if (next === texture) return
      texture = next
      redraw()
    },
    fitCard({ width, height }, radius) {
      if (width === shape.width && height === shape.height && radius === shape.radius) return
      shape = { width, height, radius }
      if (texture) redraw()
    },
  })
}
