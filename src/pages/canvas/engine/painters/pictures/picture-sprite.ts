import { Matrix, type Graphics, type Texture } from 'pixi.js'
import { cardOutline, createDrawing, type CardShape } from '../look.ts'

export interface PictureSprite {
  readonly view: Graphics
  readonly getTexture: () => Texture | null
  /** Null hides the picture. */
  readonly setTexture: (texture: Texture | null) => void
  readonly fitCard: (card: CardShape) => void
}

const equalCards = (a: CardShape, b: CardShape): boolean =>
  a.width === b.width && a.height === b.height && a.radius === b.radius && a.isCoarse === b.isCoarse

/**
 * A picture that covers a rounded card. It is the card's shape filled with the texture: a masked sprite would cost
 * three draw calls of its own, where this one joins the batch of its neighbours.
 */
export function createPictureSprite(): PictureSprite {
  const view = createDrawing({ visible: false })
  let texture: Texture | null = null
  let shape: CardShape = { width: 1, height: 1, radius: 0, isCoarse: false }

  function redraw(): void {
    view.clear().visible = texture !== null
    if (!texture) return
    const { width, height } = shape
    const scale = Math.max(width / texture.width, height / texture.height)
    const [left, top] = [(width - texture.width * scale) / 2, (height - texture.height * scale) / 2]
    // A fill repeats by default, which lets the opposite edge bleed in.
    texture.source.addressMode = 'mirror-repeat'
    const matrix = new Matrix(scale, 0, 0, scale, left, top)
    cardOutline(view, shape).fill({ texture, matrix, textureSpace: 'global' })
  }

  return Object.freeze<PictureSprite>({
    view,
    getTexture: () => texture,
    setTexture(next) {
      if (next === texture) return
      texture = next
      redraw()
    },
    fitCard(card) {
      if (equalCards(card, shape)) return
      shape = card
      if (texture) redraw()
    },
  })
}
