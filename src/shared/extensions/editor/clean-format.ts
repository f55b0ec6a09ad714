/*
 * Checks requests to decode, convert and export pictures, and returns them typed or throws.
 * `cleanFormatRequest` picks the cleaner by the `operation` field, and exports take a path of
 * their own. Each cleaner first demands an exact set of keys, so the results that are built by
 * spreading a request carry no unknown field. Sizes are checked before the byte lengths that are
 * calculated from them. A PSD is read recursively by a reader made for that one request, whose
 * counters and set of buffers span all its layers.
 */
import {
  boolean,
  exactRecord,
  finiteNumber,
  isPlainObject,
  list,
  oneOf,
  safeInteger,
  text,
  type Fail,
} from '#shared/kit/records.ts'
import { EXPORT_FORMATS, type FormatRequest, type ImageExport, type PageRegion, type PsdLayer } from './formats.ts'
import { BLEND_MODES } from './parameters/blend-modes.ts'
import { pictureSize, refusing } from './parameters/rules.ts'

export const MAX_FILE_BYTES = 33_554_432
export const DPI = Object.freeze({ min: 36, max: 2400 })

/**
 * `layers` counts groups as well, and `totalPixels` covers the composite, all layers and all masks
 * together.
 */
export const PSD_LIMITS = Object.freeze({ bytes: MAX_FILE_BYTES, depth: 16, layers: 256, totalPixels: 100_663_296 })
export const PDF_LIMITS = Object.freeze({ bytes: MAX_FILE_BYTES, pages: 1_000 })
/**
 * The additional mode is valid for groups only, which `readLayer` checks once it knows what it
 * has.
 */
export const PSD_BLENDS = Object.freeze([...BLEND_MODES, 'pass-through'] as const)
/**
 * Layers and masks may begin outside the picture, so negative positions are valid.
 */
const POSITION = { min: -1_000_000, max: 1_000_000 }
const NAME = { maxLength: 160, noControls: true }

const plain: Fail = () => {
  throw new Error('图像格式参数无效。')
}
const psd = (suffix: string, sentence: string) => refusing(sentence, `EDITOR_PSD_${suffix}`)
const pdf = (sentence: string) => refusing(sentence, 'EDITOR_PDF_INVALID')

interface Options {
  readonly copy?: boolean
}

/**
 * A resizable buffer could change its length after the check, so it is refused. With `min` equal
 * to `max` this asks for an exact length.
 */
function fixedBuffer(value: unknown, min: number, max: number, fail: Fail): ArrayBuffer {
  const isFixed = value instanceof ArrayBuffer && !(value as { resizable?: boolean }).resizable
  return isFixed && value.byteLength >= min && value.byteLength <= max ? value : fail()
}

function nonBlank(value: unknown, fail: Fail): string {
  const name = text(value, NAME, fail)
  // Trimming serves the test alone; the name is returned with its outer blanks.
  return name.trim() ? name : fail()
}

// --- PSD -------------------------------------------------------------------------------------------------------------

const badPsd = psd('INVALID', 'PSD操作无效。')
const badLayer = psd('INVALID', 'PSD图层属性无效。')
const badMask = psd('MASK', 'PSD蒙版属性无效。')
const badGroup = psd('GROUP', 'PSD图层组无效。')
const badSize = psd('SIZE', 'PSD尺寸无效。')
const badPixels = psd('PIXELS', 'PSD像素数据无效。')
const tooLarge = psd('LIMIT', 'PSD文件为空或超过32MB。')
const tooManyPixels = psd('LIMIT', 'PSD图层像素总量超过限制。')

const LAYER_KEYS = [
  'name',
  'left',
  'top',
  'width',
  'height',
  'opacity',
  'visible',
  'locked',
  'clipping',
  'blend',
  'children',
  'pixels',
  'mask',
] as const
const MASK_KEYS = ['left', 'top', 'width', 'height', 'defaultValue', 'enabled', 'inverted', 'pixels'] as const
type Sized = Readonly<Record<'width' | 'height', unknown>>
type Placed = Sized & Readonly<Record<'left' | 'top', unknown>>

/** Reads one document: counts its layers and pixels, and knows each buffer that it has met. */
function createPsdReader(copy: boolean) {
  // Buffers are known by identity: two with equal bytes pass, one that is used twice is refused.
  const seen = new Set<ArrayBuffer>()
  // Both counters run across the whole tree and are never reset, so a reader is good for one
  // document.
  let layerCount = 0
  let pixelCount = 0

  /** The number of pixels. A group has no size of its own. */
  function area({ width, height }: Sized, isGroup = false): number {
    // A group must state 0 by 0 and adds nothing to the pixels.
    if (isGroup) return width === 0 && height === 0 ? 0 : badSize()
    // The casts in the product rest on this check.
    pictureSize(width, height, badSize)
    return (width as number) * (height as number)
  }

  function buffer(value: unknown, length: number): ArrayBuffer {
    const bytes = fixedBuffer(value, length, length, badPixels)
    if (seen.has(bytes)) return psd('INVALID', 'PSD像素缓冲重复。')()
    seen.add(bytes)
    // The set keeps the given buffer and not the copy, so a repeated one is found in either mode.
    return copy ? bytes.slice(0) : bytes
  }

  function place({ left, top }: Placed): void {
    safeInteger(left, POSITION, badLayer)
    safeInteger(top, POSITION, badLayer)
  }

  function readMask(value: unknown): unknown {
    const mask = exactRecord(value, MASK_KEYS, badMask)
    place(mask)
    // A mask has one byte a pixel, so its area is also its length: 2 by 1 takes 2 bytes.
    const pixels = area(mask)
    safeInteger(mask.defaultValue, { min: 0, max: 255 }, badMask)
    boolean(mask.enabled, badMask)
    boolean(mask.inverted, badMask)
    pixelCount += pixels
    return { ...mask, pixels: buffer(mask.pixels, pixels) }
  }

  function readLayer(value: unknown, depth: number): PsdLayer {
    const layer = exactRecord(value, LAYER_KEYS, badLayer)
    place(layer)
    // Counted before the children are read, so a group comes before its content and reading stops
    // at entry 257.
    if (++layerCount > PSD_LIMITS.layers) return badLayer()
    nonBlank(layer.name, badLayer)
    finiteNumber(layer.opacity, { min: 0, max: 1 }, badLayer)
    for (const key of ['visible', 'locked', 'clipping'] as const) boolean(layer[key], badLayer)
    const blend = oneOf(layer.blend, PSD_BLENDS, badLayer)
    // Null marks a layer with pixels. Anything else is taken for a group, even an empty list, and
    // `readLayers` refuses what is no list.
    const isGroup = layer.children !== null
    const pixels = area(layer, isGroup)
    if (!isGroup && blend === 'pass-through') return psd('BLEND', '穿透模式只适用于图层组。')()
    if (isGroup && layer.pixels !== null) return psd('INVALID', 'PSD组不能携带像素。')()
    pixelCount += pixels
    // Four bytes a pixel for a layer. The spread keeps the checked fields, while `pixels` and
    // `mask` are replaced by what was read.
    const read = {
      ...layer,
      pixels: isGroup ? null : buffer(layer.pixels, pixels * 4),
      mask: layer.mask === null ? null : readMask(layer.mask),
    }
    // Stands after the mask, which adds to the same total, and before the children, so that
    // nothing deeper is read once the limit is passed.
    if (pixelCount > PSD_LIMITS.totalPixels) return tooManyPixels()
    return { ...read, children: isGroup ? readLayers(layer.children, depth + 1) : null } as PsdLayer
  }

  function readLayers(value: unknown, depth: number): readonly PsdLayer[] {
    // The depth is that of the list, starting at 1. A group at depth 16 is refused even when it is
    // empty, since its list would be at 17.
    return depth > PSD_LIMITS.depth ? badGroup() : list(value, {}, (layer) => readLayer(layer, depth), badGroup)
  }

  return function readDocument(request: Readonly<Record<'width' | 'height' | 'composite' | 'layers', unknown>>) {
    // The composite opens the count: a document of 1,000 by 1,000 has used 1,000,000 pixels before
    // its first layer.
    pixelCount = area(request)
    const composite = buffer(request.composite, pixelCount * 4)
    const layers = readLayers(request.layers, 1)
    // Can be judged only after the layers are read. A single empty group counts as one entry and
    // passes.
    return layerCount === 0 ? psd('LAYERS', 'PSD至少需要一个图层。')() : { composite, layers }
  }
}

export function cleanPsdRequest(
  value: unknown,
  { copy = false }: Options = {},
): FormatRequest<'psd-read' | 'psd-write'> {
  // Looks at the operation before the keys, because the two requests have different sets of them.
  if (isPlainObject(value) && value.operation === 'psd-read') {
    const request = exactRecord(value, ['operation', 'bytes'], badPsd)
    const bytes = fixedBuffer(request.bytes, 26, PSD_LIMITS.bytes, tooLarge)
    return { operation: 'psd-read', bytes: copy ? bytes.slice(0) : bytes }
  }
  const request = exactRecord(value, ['operation', 'width', 'height', 'dpi', 'layers', 'composite'], badPsd)
  if (request.operation !== 'psd-write') return badPsd()
  pictureSize(request.width, request.height, badSize)
  finiteNumber(request.dpi, DPI, psd('DPI', 'PSD分辨率无效。'))
  // The reader's `composite` and `layers` come last and replace the given ones; in the other order
  // the copies would be lost.
  return { ...request, ...createPsdReader(copy)(request) } as FormatRequest<'psd-write'>
}

// --- PDF -------------------------------------------------------------------------------------------------------------

const badPdf = pdf('PDF操作无效。')
const badRegion = pdf('PDF取样范围无效。')
const PDF_KEYS = {
  'pdf-inspect': ['operation', 'bytes'],
  'pdf-split': ['operation', 'bytes', 'page'],
  'pdf-render': ['operation', 'bytes', 'page', 'width', 'height', 'region'],
} as const
type PdfOperation = keyof typeof PDF_KEYS
/**
 * Asks for an own key, so that an inherited name such as `toString` is no operation.
 */
const isPdfOperation = (value: unknown): value is PdfOperation =>
  typeof value === 'string' && Object.hasOwn(PDF_KEYS, value)

function readRegion(value: unknown): PageRegion {
  const region = exactRecord(value, ['x', 'y', 'width', 'height'], badRegion)
  const [x, y] = [region.x, region.y].map((start) => finiteNumber(start, { min: 0, max: 1 }, badRegion))
  // The bounds are inclusive, so the smallest positive number as minimum shuts out a side of 0.
  const length = { min: Number.MIN_VALUE, max: 1 }
  const [width, height] = [region.width, region.height].map((side) => finiteNumber(side, length, badRegion))
  // Start and side are each within 0 to 1, yet together they can leave the page: 0.5 + 0.5 passes,
  // 0.5 + 0.6 does not.
  return x! + width! <= 1 && y! + height! <= 1 ? { x: x!, y: y!, width: width!, height: height! } : badRegion()
}

export function cleanPdfRequest(value: unknown, { copy = false }: Options = {}): FormatRequest<PdfOperation> {
  const named = isPlainObject(value) ? value.operation : null
  const keys = isPdfOperation(named) ? PDF_KEYS[named] : PDF_KEYS['pdf-render']
  const request: Readonly<Record<string, unknown>> = exactRecord<string>(value, keys, badPdf)
  const badBytes = pdf('PDF文件为空或超过32MB。')
  if (!isPdfOperation(named)) return badBytes()
  const bytes = fixedBuffer(request.bytes, 8, PDF_LIMITS.bytes, badBytes)
  // Pages count from 1. The file is not opened here, so a number beyond its last page still
  // passes.
  if (named !== 'pdf-inspect') safeInteger(request.page, { min: 1, max: PDF_LIMITS.pages }, pdf('PDF页码无效。'))
  const cleaned = { ...request, bytes: copy ? bytes.slice(0) : bytes }
  // The other two operations have neither a size nor a region to check.
  if (named !== 'pdf-render') return cleaned as unknown as FormatRequest<PdfOperation>
  pictureSize(request.width, request.height, pdf('PDF渲染尺寸无效。'))
  return {
    ...cleaned,
    region: request.region === null ? null : readRegion(request.region),
  } as unknown as FormatRequest<PdfOperation>
}

// --- Pictures and exports --------------------------------------------------------------------------------------------

export function cleanExport(value: unknown): ImageExport {
  const { format, name, bytes } = exactRecord(value, ['format', 'name', 'bytes'], plain)
  // Refuses both kinds of slash, so that the name cannot carry a path.
  if (/[\\/]/.test(nonBlank(name, plain))) return plain()
  return {
    format: oneOf(format, EXPORT_FORMATS, plain),
    name: name as string,
    bytes: fixedBuffer(bytes, 1, MAX_FILE_BYTES, plain),
  }
}

interface RasterRefusals {
  readonly invalid: Fail
  /** For a file that is empty or too large. */
  readonly tooLarge: Fail
}

export function cleanRasterRequest(
  value: unknown,
  { invalid, tooLarge: badLength }: RasterRefusals,
): FormatRequest<'decode' | 'tiff'> {
  if (isPlainObject(value) && value.operation === 'decode') {
    const { bytes } = exactRecord(value, ['operation', 'bytes'], invalid)
    // Any length passes here, so a value that is no fixed buffer gets `invalid`, while an empty or
    // too large file gets `badLength` on the next line.
    const file = fixedBuffer(bytes, 0, Infinity, invalid)
    return { operation: 'decode', bytes: fixedBuffer(file, 1, MAX_FILE_BYTES, badLength) }
  }
  const request = exactRecord(value, ['operation', 'bytes', 'width', 'height', 'dpi'], invalid)
  if (request.operation !== 'tiff') return invalid()
  pictureSize(request.width, request.height, invalid)
  const [width, height] = [request.width as number, request.height as number]
  // Four bytes a pixel: 2 by 1 needs exactly 8, and 7 are refused.
  const length = width * height * 4
  const bytes = fixedBuffer(request.bytes, length, length, invalid)
  return { operation: 'tiff', width, height, dpi: finiteNumber(request.dpi, DPI, invalid), bytes }
}

/** What the editor's frame sends; the buffers stay where they are. */
export function cleanFormatRequest(value: unknown, isExport: true): ImageExport
export function cleanFormatRequest(value: unknown, isExport: false): FormatRequest
export function cleanFormatRequest(value: unknown, isExport: boolean): FormatRequest | ImageExport {
  // An export has no `operation`; the caller says which kind it expects, and the value cannot
  // choose.
  if (isExport) return cleanExport(value)
  const operation = isPlainObject(value) ? value.operation : null
  if (operation === 'psd-read' || operation === 'psd-write') return cleanPsdRequest(value)
  return isPdfOperation(operation)
    ? cleanPdfRequest(value)
    : cleanRasterRequest(value, { invalid: plain, tooLarge: plain })
}
