/*
 * Supplies display hooks that draw a node or group as a bare rounded card. Creation makes a
 * container with a single `Graphics` child and paints it; an update runs the same paint function
 * on the existing container, clearing the old shape first. Colours are picked by key from the
 * palette, so a caller can replace the palette without touching the rules that choose between
 * them.
 */
import { Container, Graphics } from 'pixi.js'
import { MEDIA_KINDS } from '#shared/media/media-kinds.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { DisplayHooks, NodeLayerInput } from './node-layer-input.ts'

export const PLAIN_CARD_PALETTE = Object.freeze({
  selectedBorder: 0xcca356,
  unavailableBorder: 0xf2837b,
  groupBorder: 0x5a606c,
  nodeBorder: 0x4a505a,
  groupSurface: 0x8b909c,
  nodeSurface: 0x1d2126,
  nodeMediaSurface: 0x16191d,
})

export type PlainCardPalette = Readonly<Record<keyof typeof PLAIN_CARD_PALETTE, number>>

/**
 * Keyed by the input's kind. Groups are nearly transparent at 0.08, while nodes are filled
 * opaquely.
 */
const CARD_STYLES = {
  group: { radius: 14, fillAlpha: 0.08, selectedAlpha: 0.9, restingAlpha: 0.62 },
  node: { radius: 12, fillAlpha: 1, selectedAlpha: 0.92, restingAlpha: 0.72 },
} as const

/**
 * The order decides: selection hides every other state, so a selected node that is unavailable
 * still gets the selected border.
 */
function borderOf(input: NodeLayerInput): keyof PlainCardPalette {
  if (input.selected) return 'selectedBorder'
  if (input.kind === 'group') return 'groupBorder'
  // Both must hold: a node with a known projection but a status other than `normal` is drawn as
  // unavailable.
  const available = input.projection.resolutionStatus === 'resolved' && input.source.status === 'normal'
  return available ? 'nodeBorder' : 'unavailableBorder'
}

function surfaceOf({ kind, projection }: NodeLayerInput): keyof PlainCardPalette {
  if (kind === 'group') return 'groupSurface'
  // `mediaKind` takes precedence; `kind` is consulted when it is null or undefined.
  return isOneOf(projection.mediaKind ?? projection.kind, MEDIA_KINDS) ? 'nodeMediaSurface' : 'nodeSurface'
}

/** Rounded cards without content: what the node layer draws when it is given no hooks. */
export function createPlainCardHooks(palette: PlainCardPalette = PLAIN_CARD_PALETTE): DisplayHooks {
  function paint(container: Container, input: NodeLayerInput): void {
    const { frame, selected } = input
    const { radius, fillAlpha, selectedAlpha, restingAlpha } = CARD_STYLES[input.kind]
    // The container carries the position and the shape starts at 0,0. A frame at 100,50 of 200 by
    // 80 becomes a container at 100,50 holding a rectangle from 0,0 of that size.
    container.position.set(frame.x, frame.y)
    container.zIndex = input.zIndex
    container
      .getChildAt<Graphics>(0)
      .clear()
      .roundRect(0, 0, Math.max(0, frame.width), Math.max(0, frame.height), radius)
      .fill({ color: palette[surfaceOf(input)], alpha: fillAlpha })
      .stroke({
        color: palette[borderOf(input)],
        alpha: selected ? selectedAlpha : restingAlpha,
        width: selected ? 2 : 1,
      })
  }

  return Object.freeze<DisplayHooks>({
    createDisplayObject(input) {
      // `paint` fetches the `Graphics` as child 0, so it has to stay the first child.
      const container = new Container({ label: `${input.kind}:${input.id}`, children: [new Graphics()] })
      paint(container, input)
      return container
    },
    updateDisplayObject: paint,
    // Without `children`, the `Graphics` inside would outlive its container.
    destroyDisplayObject: (container) => container.destroy({ children: true }),
  })
}
