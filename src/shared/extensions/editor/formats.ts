// What the image editor has converted for it, and what comes back.

import type { BlendMode } from './parameters/blend-modes.ts'
import type { Size } from './jobs.ts'

/**
 * Layers and masks both build on this, so a mask has a rectangle of its own that may differ from
 * its layer's.
 */
interface Placed extends Size {
  readonly left: number
  readonly top: number
}

export interface PsdMask extends Placed {
  readonly defaultValue: number
  readonly enabled: boolean
  readonly inverted: boolean
  readonly pixels: ArrayBuffer
}

export interface PsdLayer extends Placed {
  readonly name: string
  readonly opacity: number
  readonly visible: boolean
  readonly locked: boolean
  readonly clipping: boolean
  /**
   * "pass-through" is not among BLEND_MODES, so a merge job refuses it; it has to be resolved
   * before such a layer is merged.
   */
  readonly blend: BlendMode | 'pass-through'
  /** Null of a layer that has pixels. */
  readonly children: readonly PsdLayer[] | null
  /**
   * The type does not tie this to `children`, so both have to be tested for null before use.
   */
  readonly pixels: ArrayBuffer | null
  readonly mask: PsdMask | null
}

export interface PsdDocument extends Size {
  readonly dpi: number
  /** From the lowest to the uppermost. */
  readonly layers: readonly PsdLayer[]
  /** The flat picture. */
  readonly composite: ArrayBuffer
}

interface RasterFile extends Size {
  /** What the file said, 1 to 8. The bytes are upright already. */
  readonly orientation: number
  readonly profileConverted: boolean
  readonly bytes: ArrayBuffer
}

/** Parts of a page, in fractions of it. */
export interface PageRegion {
  /**
   * A region with x 0.5, y 0, width 0.5 and height 1 is the right half of the page, whatever its
   * size in points.
   */
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/**
 * Pairs each conversion's request with its result. ConversionName and FormatRequest are derived
 * from the keys, so a new entry here extends both.
 */
export interface Conversions {
  readonly decode: {
    readonly request: { readonly bytes: ArrayBuffer }
    readonly result: RasterFile & { readonly kind: 'png' }
  }
  readonly tiff: {
    readonly request: Size & { readonly dpi: number; readonly bytes: ArrayBuffer }
    readonly result: RasterFile & { readonly kind: 'tiff' }
  }
  readonly 'psd-read': {
    readonly request: { readonly bytes: ArrayBuffer }
    /** `simplified` names the layers whose effects, adjustments or blend mode were not kept. */
    readonly result: PsdDocument & { readonly simplified: readonly string[] }
  }
  readonly 'psd-write': { readonly request: PsdDocument; readonly result: { readonly bytes: ArrayBuffer } }
  readonly 'pdf-inspect': {
    readonly request: { readonly bytes: ArrayBuffer }
    /** In points. */
    readonly result: { readonly pages: readonly Size[] }
  }
  readonly 'pdf-split': {
    readonly request: { readonly bytes: ArrayBuffer; readonly page: number }
    readonly result: { readonly bytes: ArrayBuffer }
  }
  readonly 'pdf-render': {
    readonly request: Size & { readonly bytes: ArrayBuffer; readonly page: number; readonly region: PageRegion | null }
    readonly result: Size & { readonly bytes: ArrayBuffer }
  }
}

export type ConversionName = keyof Conversions
/**
 * Builds one object type per name and indexes it by the names again, which gives a union told
 * apart by `operation`. FormatRequest<'psd-read'> is just the bytes plus that tag.
 */
export type FormatRequest<Name extends ConversionName = ConversionName> = {
  readonly [Each in Name]: Conversions[Each]['request'] & { readonly operation: Each }
}[Name]

/**
 * ImageExport takes its `format` from this list, so a name added here widens that type too.
 */
export const EXPORT_FORMATS = ['png', 'jpeg', 'webp', 'tiff', 'psd'] as const
export interface ImageExport {
  readonly format: (typeof EXPORT_FORMATS)[number]
  readonly name: string
  readonly bytes: ArrayBuffer
}

/**
 * The name, size and hash exist only once `canceled` has been found false.
 */
export type ExportReceipt =
  | { readonly canceled: true }
  | { readonly canceled: false; readonly name: string; readonly sizeBytes: number; readonly sha256: string }

/**
 * More kinds can be picked than exported: "psb", "pdf", "ai" and "icc" are missing from
 * EXPORT_FORMATS.
 */
export type SelectedFile =
  | { readonly canceled: true }
  | {
      readonly canceled: false
      readonly name: string
      readonly kind: 'png' | 'jpeg' | 'webp' | 'tiff' | 'psd' | 'psb' | 'pdf' | 'ai' | 'icc'
      readonly sha256: string
      readonly bytes: ArrayBuffer
    }

/**
 * "written" and "empty" carry no data; size and bytes come with "image" alone.
 */
export type ClipboardAnswer =
  | { readonly kind: 'written' | 'empty' }
  | (Size & { readonly kind: 'image'; readonly mimeType: string; readonly bytes: ArrayBuffer })
