/*
 * Turns the editor's document into the tree of plain objects that ag-psd takes, and that tree into
 * the bytes of a file. writeLayers builds the tree once; layerOf walks down through groups by
 * calling itself and adds mask and picture where a layer has them. The same tree is then written
 * at most twice, until a result fits MAX_FILE_BYTES.
 */
import { type Layer, type PixelData, type Psd, writePsdUint8Array } from 'ag-psd'
import { arrayBufferOf } from '#shared/extensions/byte-buffers.ts'
import { MAX_FILE_BYTES } from '#shared/extensions/editor/clean-format.ts'
import type { PsdDocument, PsdLayer, PsdMask } from '#shared/extensions/editor/formats.ts'
import type { Size } from '#shared/extensions/editor/jobs.ts'
import { failDocument } from '../document-process.ts'
import { psdBlendOf } from './blends.ts'
import { greyOf } from './pixels.ts'

/**
 * A view on the given buffer, not a copy of it: the pixels must stay unchanged until the file is
 * written.
 */
const pictureOf = ({ width, height }: Size, pixels: ArrayBuffer): PixelData => ({
  width,
  height,
  data: new Uint8ClampedArray(pixels),
})

/**
 * Right and bottom lie one past the last pixel: left 10 and width 5 cover columns 10 to 14 and
 * give right 15.
 */
const placeOf = ({ left, top, width, height }: PsdLayer | PsdMask) => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
})

/** The inversion is drawn: the file knows it only as something obsolete. */
function maskOf(mask: PsdMask): NonNullable<Layer['mask']> {
  // Pixels and default value must flip together, or the area outside the mask's rectangle would
  // contradict the inside: a default of 0 becomes 255 when inverted.
  const { width, height, enabled, inverted, defaultValue, pixels } = mask
  return {
    ...placeOf(mask),
    disabled: !enabled,
    defaultColor: inverted ? 255 - defaultValue : defaultValue,
    imageData: { width, height, data: greyOf(pixels, inverted) },
  }
}

/**
 * Having children, even an empty list, makes a layer a group, which gets no place of its own.
 */
function layerOf(layer: PsdLayer): Layer {
  const { name, opacity, visible, locked, clipping, blend, children, pixels, mask } = layer
  return {
    name,
    opacity,
    clipping,
    hidden: !visible,
    blendMode: psdBlendOf(blend),
    ...(locked && { transparencyProtected: true, protected: { transparency: true, composite: true, position: true } }),
    ...(mask && { mask: maskOf(mask) }),
    ...(children ? { children: children.map(layerOf), opened: true } : placeOf(layer)),
    ...(pixels && { imageData: pictureOf(layer, pixels) }),
  }
}

/** A PSD with all layers, packed closer when it would be too large otherwise. */
export function writeLayers({ width, height, dpi, layers, composite }: PsdDocument): ArrayBuffer {
  const psd: Psd = {
    width,
    height,
    imageData: pictureOf({ width, height }, composite),
    children: layers.map(layerOf),
    imageResources: {
      resolutionInfo: {
        horizontalResolution: dpi,
        horizontalResolutionUnit: 'PPI',
        widthUnit: 'Inches',
        verticalResolution: dpi,
        verticalResolutionUnit: 'PPI',
        heightUnit: 'Inches',
      },
    },
  }
  // The compressed attempt runs only when the plain one exceeds the limit; a file of exactly
  // MAX_FILE_BYTES still passes.
  for (const compress of [false, true]) {
    const file = writePsdUint8Array(psd, { noBackground: true, compress })
    if (file.length <= MAX_FILE_BYTES) return arrayBufferOf(file)
  }
  return failDocument('EDITOR_PSD_LIMIT')
}
