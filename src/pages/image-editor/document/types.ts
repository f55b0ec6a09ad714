// The editor's document. All of it is immutable: a change makes a new document that shares what stayed the same, so an
// undo step costs only the tiles that were painted on.

import type { Box, Projection, Size } from '#shared/extensions/editor/jobs.ts'
import type { BlendMode } from '#shared/extensions/editor/parameters/blend-modes.ts'
import type { ShadowParameters, ToneAdjustment } from '#shared/extensions/editor/parameters/types.ts'

export type { Box, Projection, Size }

/** Whole numbers, in the document's pixels. */
export interface Place {
  readonly left: number
  readonly top: number
}

/** The bytes of one tile; nobody writes to them once they are in a raster. */
export type Tile = Uint8Array

/** North-west, north-east, south-west, south-east. What is null is empty: transparent, or 0 in a mask. */
export interface TileBranch {
  readonly quarters: readonly [TileNode, TileNode, TileNode, TileNode]
}
export type TileNode = Tile | TileBranch | null

/**
 * A picture of any size in tiles of 256 by 256. Four channels are RGBA in sRGB, not premultiplied; one channel is a
 * mask. Read and change it with the functions of `raster.ts`.
 */
export interface Raster extends Size {
  readonly channels: 4 | 1
  /** The root covers a square of 256 << levels pixels. */
  readonly levels: number
  readonly root: TileNode
}

/** `left` and `top` count from the layer's own corner; for a group and a selection, from the document's. */
export interface Mask extends Place {
  readonly raster: Raster
  /** Its value beyond the raster: 0 hides, 255 shows. */
  readonly outside: number
  readonly enabled: boolean
  readonly inverted: boolean
}

export interface LayerAdjustment {
  readonly id: string
  readonly adjustment: ToneAdjustment
  readonly enabled: boolean
  /** Limits it to a part of the layer. Placed like the layer's own mask. */
  readonly mask: Mask | null
}

export interface TextSettings {
  readonly kind: 'text'
  readonly text: string
  readonly font: string
  readonly size: number
  readonly color: string
  readonly bold: boolean
  readonly italic: boolean
  readonly align: 'left' | 'center' | 'right'
  /** In multiples of the size. */
  readonly lineSpacing: number
}

export interface PageSettings {
  readonly kind: 'page'
  /** The split-off page's file among the document's `files`. */
  readonly file: string
  readonly region: Box | null
}

export interface LayerShadow {
  readonly parameters: ShadowParameters
  /** Its pixels, placed from the layer's corner. Null after the layer has changed: they are computed anew when needed. */
  readonly drawn: (Place & { readonly raster: Raster }) | null
}

interface LayerBase {
  readonly id: string
  readonly name: string
  /** 0 to 1 */
  readonly opacity: number
  readonly visible: boolean
  readonly locked: boolean
  /** Shows only where the next layer below that does not clip has pixels. */
  readonly clipping: boolean
  /** In the order in which they work. Of a group: on all that it holds together. */
  readonly adjustments: readonly LayerAdjustment[]
  readonly mask: Mask | null
}

/**
 * Drawn in this order: the pixels, each adjustment, the mask, the projection, and the layer's place. All but the pixels
 * stay editable.
 */
export interface PixelLayer extends LayerBase, Place {
  readonly kind: 'pixels'
  readonly blend: BlendMode
  readonly raster: Raster
  /** From the raster's pixels to the document's, counted from the layer's place. Null leaves them as they are. */
  readonly projection: Projection | null
  readonly shadow: LayerShadow | null
  /** What drew the pixels, to be drawn anew. Painting on them ends it. */
  readonly drawnFrom: TextSettings | PageSettings | null
}

export interface LayerGroup extends LayerBase {
  readonly kind: 'group'
  readonly blend: BlendMode | 'pass-through'
  /** From the lowest to the uppermost. */
  readonly layers: readonly Layer[]
}

export type Layer = PixelLayer | LayerGroup

export interface Artboard extends Box {
  readonly id: string
  readonly name: string
}

export interface EditorDocument {
  /** 1 to 16. */
  readonly artboards: readonly Artboard[]
  /** From the lowest to the uppermost. */
  readonly layers: readonly Layer[]
  /** Pages that layers were drawn from, by name. */
  readonly files: Readonly<Record<string, Uint8Array>>
}
