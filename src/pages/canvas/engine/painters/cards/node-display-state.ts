import { Container, type Graphics } from 'pixi.js'
import type { RuntimeNode } from '#shared/canvas/scene/types.ts'
import type { Frame } from '#shared/canvas/types.ts'
import type { AudioOverview } from '../audio/audio-overview.ts'
import { createDrawing, destroyTree, type CardTone } from '../look.ts'
import { createTextureFields, type TexturedState } from '../pictures/display-textures.ts'
import { createPictureSprite, type PictureSprite } from '../pictures/picture-sprite.ts'
import type { RunChrome } from '../run/run-chrome.ts'
import type { MovingFrame } from './frame-motion.ts'
import { createIdentityLabel, type IdentityLabel } from './identity-label.ts'
import type { BorderStyle } from './material-border.ts'
import type { NodeTextBlock } from './node-text-block.ts'
import type { SliceParts } from './slice-painting.ts'

/** A node as it is to be painted: `frame` has the shape of what the node shows. */
export interface CardInput {
  readonly source: RuntimeNode
  readonly frame: Frame
  readonly selected: boolean
}

/** The display objects of one node, and what was last painted with them. Parts that few nodes need start as null. */
export interface NodeDisplayState extends TexturedState, MovingFrame {
  /** At the node's visible frame. It belongs to the node layer and outlives the state. */
  readonly container: Container
  /** Scaled and clipped while the node is a slice of a collapsed group. */
  readonly contentRoot: Container
  readonly background: Graphics
  readonly sprite: PictureSprite
  /** Holds the text or table surface, the waveform or the text block. */
  readonly body: Container
  /** Glyphs and the veil of a running card; the run chrome lies right above it. */
  decoration: Graphics | null
  /** Made when it first shows. */
  border: Graphics | null
  readonly identity: IdentityLabel
  disposed: boolean
  /** The card has been seen from afar only. */
  isCoarse: boolean
  tone: CardTone
  outline: BorderStyle
  /** Empty while the card is not drawn, as under the table editor. */
  cardSignature: string
  decorationSignature: string
  /** The decoration is only the glyph of an empty card, which the far view leaves out. */
  showsIdleGlyph: boolean
  /** The longer side, in pixels, at which the picture is held; 0 without one. */
  pictureSide: number
  slice: SliceParts | null
  textBlock: NodeTextBlock | null
  productionRunChrome: RunChrome | null
  audioOverview: AudioOverview | null
  audioPreviewSourceIdentity: string
  audioPreviewSourceUrl: string
}

export function createNodeDisplayState(nodeId: string, container: Container, isCoarse: boolean): NodeDisplayState {
  const parts = {
    background: createDrawing(),
    sprite: createPictureSprite(),
    body: new Container(),
    identity: createIdentityLabel(),
  }
  const { background, sprite, body, identity } = parts
  const children = [background, sprite.view, body, identity.root]
  return {
    ...parts,
    ...createTextureFields(),
    nodeId,
    container,
    contentRoot: container.addChild(new Container({ children })),
    decoration: null,
    border: null,
    disposed: false,
    isCoarse,
    tone: 'neutral',
    outline: { width: 0, height: 0, radius: 0, color: 0, alpha: 0 },
    cardSignature: '',
    decorationSignature: '',
    showsIdleGlyph: false,
    pictureSide: 0,
    slice: null,
    textBlock: null,
    productionRunChrome: null,
    productionAuthoritativeFrame: null,
    productionPaintedFrame: null,
    productionFrameMotion: null,
    audioOverview: null,
    audioPreviewSourceIdentity: '',
    audioPreviewSourceUrl: '',
  }
}

/** Adds a part right below another one, which is in the tree already. */
export function addBelow<Part extends Container>(
  { contentRoot }: NodeDisplayState,
  upper: Container,
  part: Part,
): Part {
  return contentRoot.addChildAt(part, contentRoot.getChildIndex(upper))
}

/** Leaves the container empty. */
export function destroyNodeDisplayState(state: NodeDisplayState): void {
  state.disposed = true
  state.contentRoot.mask = null
  for (const child of state.container.removeChildren()) destroyTree(child)
}

/** Applies a change of nothing but position or stacking; false when the node has to be painted. */
export function tryMoveNodeDisplay(state: NodeDisplayState, previous: CardInput, next: CardInput): boolean {
  const [before, after] = [previous.source, next.source]
  const looksTheSame =
    before.content === after.content &&
    before.definitionId === after.definitionId &&
    before.definitionVersion === after.definitionVersion &&
    before.status === after.status &&
    previous.selected === next.selected &&
    previous.frame.width === next.frame.width &&
    previous.frame.height === next.frame.height
  if (!looksTheSame || state.productionFrameMotion) return false
  state.container.position.set(next.frame.x, next.frame.y)
  state.container.zIndex = after.zIndex
  state.productionPaintedFrame = state.productionAuthoritativeFrame = next.frame
  return true
}
