/*
 * Runs whole requests through `cleanFormatRequest`, and PSD copying through `cleanPsdRequest`. The
 * helpers build the smallest valid request, and each case overrides the part that it tests.
 * Accepted values must come back equal; refused ones must throw the right sentence and, where the
 * case names one, the right code.
 */
import { describe, expect, it } from 'vitest'
import { cleanFormatRequest, cleanPsdRequest, PSD_LIMITS } from './clean-format.ts'

const bytes = (length: number) => new ArrayBuffer(length)
/**
 * One pixel at four bytes, so `pixels` has to hold exactly 4. Each call makes a new buffer,
 * because a document may not use one twice.
 */
const layer = (change: object = {}) => ({
  name: '底图',
  left: -1,
  top: 0,
  width: 1,
  height: 1,
  opacity: 1,
  visible: true,
  locked: false,
  clipping: false,
  blend: 'multiply',
  children: null,
  pixels: bytes(4),
  mask: null,
  ...change,
})
/**
 * A group has size 0 by 0 and null pixels; `change` comes last and can break either.
 */
const group = (children: unknown, change: object = {}) =>
  layer({ width: 0, height: 0, blend: 'pass-through', children, pixels: null, ...change })
const psd = (layers: unknown, change: object = {}) => ({
  operation: 'psd-write',
  width: 1,
  height: 1,
  dpi: 72,
  layers,
  composite: bytes(4),
  ...change,
})
/**
 * One byte a pixel, and a size that is independent of its layer: 2 by 1 needs 2 bytes.
 */
const mask = {
  left: 0,
  top: 0,
  width: 2,
  height: 1,
  defaultValue: 255,
  enabled: true,
  inverted: false,
  pixels: bytes(2),
}
/**
 * `nested(1)` is a bare layer and `nested(16)` is the same layer inside 15 groups, which puts it
 * at depth 16, the deepest allowed.
 */
const nested = (depth: number): unknown[] => (depth === 1 ? [layer()] : [group(nested(depth - 1))])
const page = { operation: 'pdf-render', bytes: bytes(8), page: 1, width: 10, height: 10, region: null }
/**
 * Starts at 0.5, so a width of 0.5 ends exactly at the edge and 0.6 goes past it.
 */
const region = (width: number) => ({ x: 0.5, y: 0, width, height: 1 })

describe('a conversion', () => {
  it.each([
    ['a file to decode', { operation: 'decode', bytes: bytes(1) }],
    ['pixels for a TIFF', { operation: 'tiff', width: 2, height: 1, dpi: 36, bytes: bytes(8) }],
    ['an empty group', psd([group([])])],
    ['a masked layer in the deepest group', psd([...nested(PSD_LIMITS.depth), layer({ mask })])],
    ['half a page', { ...page, region: region(0.5) }],
    ['a page to split off', { operation: 'pdf-split', bytes: bytes(8), page: 1_000 }],
  ])('passes: %s', (_case, value) => expect(cleanFormatRequest(value, false)).toEqual(value))

  const shared = bytes(4)
  // Most of these sit just beyond a bound: 25 bytes where 26 are needed, 256 layers plus their
  // group, depth 17, 35 dpi. Rows with undefined are refused by a plain error that carries no
  // code.
  it.each([
    ['EDITOR_PSD_LIMIT', 'PSD文件为空或超过32MB。', { operation: 'psd-read', bytes: bytes(25) }],
    ['EDITOR_PSD_LAYERS', 'PSD至少需要一个图层。', psd([])],
    ['EDITOR_PSD_BLEND', '穿透模式只适用于图层组。', psd([layer({ blend: 'pass-through' })])],
    ['EDITOR_PSD_INVALID', 'PSD像素缓冲重复。', psd([layer({ pixels: shared })], { composite: shared })],
    ['EDITOR_PSD_INVALID', 'PSD图层属性无效。', psd([group(Array.from({ length: PSD_LIMITS.layers }, () => layer()))])],
    ['EDITOR_PSD_GROUP', 'PSD图层组无效。', psd(nested(PSD_LIMITS.depth + 1))],
    ['EDITOR_PSD_INVALID', 'PSD组不能携带像素。', psd([group([], { pixels: bytes(0) })])],
    ['EDITOR_PSD_MASK', 'PSD蒙版属性无效。', psd([layer({ mask: { ...mask, defaultValue: 256 } })])],
    ['EDITOR_PSD_DPI', 'PSD分辨率无效。', psd([layer()], { dpi: 35 })],
    ['EDITOR_PDF_INVALID', 'PDF取样范围无效。', { ...page, region: region(0.6) }],
    ['EDITOR_PDF_INVALID', 'PDF取样范围无效。', { ...page, region: region(0) }],
    ['EDITOR_PDF_INVALID', 'PDF文件为空或超过32MB。', { ...page, bytes: bytes(7) }],
    [undefined, '图像格式参数无效。', { operation: 'tiff', width: 2, height: 1, dpi: 72, bytes: bytes(7) }],
    [undefined, '图像格式参数无效。', { operation: 'blur', bytes: bytes(7) }],
  ])('is refused with %s: %s', (code, message, value) => {
    expect(() => cleanFormatRequest(value, false)).toThrow(expect.objectContaining({ message }))
    // The same value can be read a second time, since the set of known buffers belongs to one
    // call.
    if (code) expect(() => cleanFormatRequest(value, false)).toThrow(expect.objectContaining({ code }))
  })

  it('has its own copies of all pixels where that is asked for', () => {
    const own = cleanPsdRequest(psd([layer({ pixels: shared, mask })]), { copy: true })
    expect(own).toMatchObject({ layers: [{ pixels: bytes(4), mask: { pixels: bytes(2) } }] })
    // `in` narrows the union of the two PSD requests; the match above has already shown that there
    // are layers.
    expect('layers' in own && own.layers[0]!.pixels).not.toBe(shared)
  })
})

describe('an export', () => {
  const picture = { format: 'png', name: '海报', bytes: bytes(1) }
  it('passes', () => expect(cleanFormatRequest(picture, true)).toEqual(picture))
  // In turn: a slash, 161 characters where 160 are allowed, a blank name, an unknown format and a
  // key too many.
  it.each([{ name: 'a/b' }, { name: '字'.repeat(161) }, { name: ' ' }, { format: 'gif' }, { operation: 'tiff' }])(
    'is refused: %j',
    (change) => expect(() => cleanFormatRequest({ ...picture, ...change }, true)).toThrow(),
  )
})
