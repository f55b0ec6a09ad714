/*
 * Turns a Photoshop file into a tree of layers with eight-bit pixels, and names the layers that
 * will look different. readLayers checks the size in the raw header, lets ag-psd parse the file,
 * counts the layers and only then converts them. Each file gets its own layer reader, whose list
 * of names grows as the tree is walked. The finished document must also pass the rules for
 * writing.
 */
import { initializeCanvas, type Layer, type LayerMaskData, type Psd, readPsd } from 'ag-psd'
import { cleanPsdRequest, DPI, PSD_LIMITS } from '#shared/extensions/editor/clean-format.ts'
import type { Conversions, PsdLayer, PsdMask } from '#shared/extensions/editor/formats.ts'
import { MAX_PIXELS, MAX_SIDE } from '#shared/extensions/editor/parameters/rules.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { clamp } from '#shared/kit/values.ts'
import { failDocument } from '../document-process.ts'
import { blendOfPsd } from './blends.ts'
import { coverageOf, pixelsOf } from './pixels.ts'

type PsdResult = Conversions['psd-read']['result']

/** Leaves room for 16 bits a channel. The rules for what is handed on are stricter. */
const MEMORY_BYTES = PSD_LIMITS.totalPixels * 4 * 3
const MAX_NAME_LENGTH = 160
const CM_PER_INCH = 2.54
const USUAL_DPI = 72
const BACKGROUND = '背景'

/**
 * Groups count as well as their contents: a group of two layers makes three.
 */
const layerCount = ({ children = [] }: Pick<Layer, 'children'>): number =>
  children.reduce((count, layer) => count + 1 + layerCount(layer), 0)

function nameOf({ name = '' }: Layer): string {
  // Control characters become spaces, and a name that is blank after that gets a general one.
  const readable = name.replaceAll(/[\u0000-\u001f\u007f]/g, ' ').slice(0, MAX_NAME_LENGTH)
  return readable.trim() ? readable : '图层'
}

function placeOf({ left = 0, top = 0, right = 0, bottom = 0 }: Layer | LayerMaskData) {
  const [width, height] = [right - left, bottom - top]
  // An empty layer or mask has a place too, but a picture has at least one pixel.
  return width > 0 && height > 0 ? { left, top, width, height } : { left, top, width: 1, height: 1 }
}

function maskOf(mask: LayerMaskData): PsdMask {
  const { imageData, defaultColor = 255, disabled = false, userMaskDensity: density = 1 } = mask
  const place = placeOf(mask)
  // Density weakens the mask towards 255, where it hides nothing. A default of 0 at density 0.5
  // gives 255 - 128 = 127. coverageOf uses the same formula, so the mask's picture and the area
  // around it stay in step.
  const defaultValue = 255 - Math.round((255 - defaultColor) * density)
  const pixels = imageData
    ? coverageOf(imageData, density)
    : new Uint8Array(place.width * place.height).fill(defaultValue).buffer
  return { ...place, defaultValue, enabled: !disabled, inverted: false, pixels }
}

function hasEffects({ effects }: Layer): boolean {
  if (!effects || effects.disabled) return false
  // An entry may be one effect or a list of them, so the lists are flattened first. Entries that
  // are no effects have no enabled property and do not count.
  return Object.values(effects)
    .flat()
    .some((effect) => (effect as { enabled?: boolean } | null)?.enabled)
}

/** Whether the layer looks different without what is left behind. */
function isSimplified(layer: Layer): boolean {
  const { mask, vectorMask, vectorFill } = layer
  // A vector mask counts only while it is active, and not when the layer has a vector fill or its
  // pixel mask comes from vector data.
  const hasShape = vectorMask && !vectorMask.disable && !vectorFill && !mask?.fromVectorData
  return hasEffects(layer) || !blendOfPsd(layer.blendMode) || !!hasShape || !!mask?.userMaskFeather
}

function createLayerReader() {
  const simplified: string[] = []

  function readLayer(layer: Layer): PsdLayer[] {
    const name = nameOf(layer)
    const { children, imageData, mask, adjustment, opacity = 1, fillOpacity = 1 } = layer
    // Noted before the return below, so that a dropped adjustment layer is named too.
    if (adjustment || isSimplified(layer)) simplified.push(name)
    // It has no pixels of its own: what is left of it would be an empty layer.
    if (adjustment) return []
    // An unknown mode falls back to the normal one; isSimplified has already caught that case.
    const blend = blendOfPsd(layer.blendMode) ?? 'source-over'
    // The two opacities become one: 0.5 with a fill of 0.8 gives 0.4. A layer counts as locked
    // when everything is protected, or both its composite and its position are.
    const common = {
      name,
      opacity: opacity * fillOpacity,
      visible: !layer.hidden,
      locked: !!(layer.protected?.all || (layer.protected?.composite && layer.protected.position)),
      clipping: !!layer.clipping,
      mask: mask ? maskOf(mask) : null,
    }
    // An empty list is truthy, so a group without layers remains a group.
    if (children) {
      const empty = { left: 0, top: 0, width: 0, height: 0, pixels: null }
      return [{ ...common, ...empty, blend, children: children.flatMap(readLayer) }]
    }
    const place = placeOf(layer)
    // Without a picture the layer becomes transparent, with four zero bytes for each pixel of its
    // place.
    const pixels = imageData ? pixelsOf(imageData) : new ArrayBuffer(place.width * place.height * 4)
    // Pass-through is kept for groups only; a plain layer with it is drawn normally.
    return [{ ...common, ...place, blend: blend === 'pass-through' ? 'source-over' : blend, children: null, pixels }]
  }
  return { readLayer, simplified }
}

function dpiOf({ imageResources }: Psd): number {
  const { horizontalResolution = USUAL_DPI, horizontalResolutionUnit = 'PPI' } = imageResources?.resolutionInfo ?? {}
  // A resolution of 40 pixels per centimetre becomes 40 * 2.54 = 101.6 dpi.
  const dpi = horizontalResolution * (horizontalResolutionUnit === 'PPCM' ? CM_PER_INCH : 1)
  // Some programs write next to nothing when they do not know it.
  return dpi < 1 ? USUAL_DPI : clamp(dpi, DPI.min, DPI.max)
}

function open(file: ArrayBuffer): Psd {
  // With useImageData no canvas should be needed, so a request for one ends the reading. Image
  // data is a plain object of the same shape, as Node has no ImageData class.
  initializeCanvas(
    () => failDocument('EDITOR_PSD_UNREADABLE'),
    (width, height) => ({ width, height, data: new Uint8ClampedArray(width * height * 4) }) as never,
  )
  try {
    return readPsd(file, {
      useImageData: true,
      skipThumbnail: true,
      skipLinkedFilesData: true,
      totalMemoryLimit: MEMORY_BYTES,
      imageResourcesWhitelist: ['resolutionInfo'],
    })
  } catch (error) {
    // The library's message is all that tells this case apart; with any other wording the file
    // would count as unreadable.
    const isTooLarge = errorMessage(error) === 'Exceeded memory limit'
    return failDocument(isTooLarge ? 'EDITOR_PSD_LIMIT' : 'EDITOR_PSD_UNREADABLE')
  }
}

/** The document as it could be written again, and the names of the layers that look different in it. */
export function readLayers(file: ArrayBuffer): PsdResult {
  const header = new DataView(file)
  // Height comes before width, both big-endian, which is DataView's default. Reading them needs at
  // least 22 bytes. The check stands before open so that an oversized picture is refused before
  // its pixels are unpacked.
  const [height, width] = [header.getUint32(14), header.getUint32(18)]
  if (Math.max(width, height) > MAX_SIDE || width * height > MAX_PIXELS) return failDocument('EDITOR_PSD_LIMIT')
  const psd = open(file)
  if (layerCount(psd) > PSD_LIMITS.layers) return failDocument('EDITOR_PSD_LIMIT')
  // A file without a merged picture gets a transparent one of full size.
  const composite = psd.imageData ? pixelsOf(psd.imageData) : new ArrayBuffer(width * height * 4)
  const { readLayer, simplified } = createLayerReader()
  const read = (psd.children ?? []).flatMap(readLayer)
  const flat = { name: BACKGROUND, left: 0, top: 0, right: width, bottom: height }
  // When no layer is left, the merged picture becomes a single background layer. It gets a copy,
  // so that the layer and the composite do not share one buffer.
  const layers =
    read.length > 0 ? read : readLayer(flat).map((layer): PsdLayer => ({ ...layer, pixels: composite.slice(0) }))
  const document = { width, height, dpi: dpiOf(psd), layers, composite }
  // Called for its check alone: the result is dropped, and the document built here is what goes
  // back.
  cleanPsdRequest({ operation: 'psd-write', ...document })
  return { ...document, simplified }
}
