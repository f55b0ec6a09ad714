/*
 * Checks the PSD reader and writer against each other and against files made directly with ag-psd,
 * then the rules by which conversions are run, cancelled and refused. The PSD cases share one
 * small document and vary its layers or damage its bytes. The conversion cases replace the process
 * with a fake, so no program is started and the outcome depends on the checks around it.
 */
import { type Layer, writePsdUint8Array } from 'ag-psd'
import { describe, expect, it } from 'vitest'
import type { PsdLayer } from '#shared/extensions/editor/formats.ts'
import { createEditorFormats } from './editor-formats.ts'
import { readLayers } from './psd/read-psd.ts'
import { writeLayers } from './psd/write-psd.ts'

const pixels = (...values: readonly number[]) => new Uint8Array(values).buffer
/**
 * Two RGBA pixels, one with alpha 3 and one fully transparent. Colours this faint show any
 * rounding through premultiplied alpha: 200 at alpha 3 would be stored as 2 and come back as 170.
 */
const HALF_RED = pixels(200, 100, 50, 3, 0, 0, 0, 0)

describe('a PSD', () => {
  // Each layer gets its own copy of the pixels, so one that is changed or handed over cannot
  // affect the others.
  const layer = (change: Partial<PsdLayer>): PsdLayer => ({
    name: '底图',
    left: -1,
    top: 2,
    width: 2,
    height: 1,
    opacity: 1,
    visible: true,
    locked: false,
    clipping: false,
    blend: 'source-over',
    children: null,
    pixels: HALF_RED.slice(0),
    mask: null,
    ...change,
  })
  // Differs from its layer in position and size, and is disabled, so a mask that merely took over
  // the layer's values would not pass.
  const mask = { left: 0, top: 1, width: 1, height: 2, defaultValue: 255, enabled: false, pixels: pixels(10, 250) }
  const group = { left: 0, top: 0, width: 0, height: 0, pixels: null }
  const layers = [
    layer({ locked: true, mask: { ...mask, inverted: false } }),
    layer({
      ...group,
      name: '组',
      blend: 'pass-through',
      children: [layer({ blend: 'soft-light', visible: false }), layer({ ...group, blend: 'multiply', children: [] })],
    }),
    layer({ name: '高光', blend: 'color-dodge', clipping: true }),
  ]
  const composite = pixels(1, 2, 3, 255, 4, 5, 6, 255)
  const document = { width: 2, height: 1, dpi: 300, layers, composite }

  it('comes back with its layers, groups and masks', () => {
    // An empty list of simplified layers is part of the expectation: nothing that the writer
    // produces may be reported as changed when it is read.
    expect(readLayers(writeLayers(document))).toEqual({ ...document, simplified: [] })
  })

  it('keeps an inverted mask as it looks', () => {
    const inverted = [layer({ mask: { ...mask, inverted: true } })]
    const { layers: read } = readLayers(writeLayers({ ...document, layers: inverted }))
    // The inversion is worked into the values instead of being kept as a flag: 10 becomes 245, 250
    // becomes 5 and the default 255 becomes 0.
    expect(read[0]!.mask).toEqual({ ...mask, defaultValue: 0, inverted: false, pixels: pixels(245, 5) })
  })

  it('of another program names the layers that look different', () => {
    const imageData = { width: 1, height: 1, data: new Uint8ClampedArray(4) }
    // One layer for each rule. A fill opacity is folded into the opacity, a shadow counts only
    // while enabled, an adjustment is named but left out of the layers, an unsupported blend mode
    // is named while its layer stays, and a tab in a name turns into a space.
    const children: Layer[] = [
      { name: '文字', imageData, fillOpacity: 0.5 },
      { name: '投影', imageData, effects: { dropShadow: [{ enabled: true }, { enabled: false }] } },
      { name: '关闭的投影', imageData, effects: { dropShadow: [{ enabled: false }] } },
      { name: '色阶', adjustment: { type: 'levels' } },
      { name: '线性加深', imageData, blendMode: 'linear burn' },
      { name: '空\t图层' },
    ]
    const file = writePsdUint8Array({ width: 1, height: 1, imageData, children })
    const read = readLayers(new Uint8Array(file).buffer)
    expect(read.simplified).toEqual(['投影', '色阶', '线性加深'])
    expect(read.layers.map(({ name }) => name)).toEqual(['文字', '投影', '关闭的投影', '线性加深', '空 图层'])
    expect(read.layers[0]!.opacity).toBeCloseTo(0.5)
    // The file was written without a resolution, so this is the reader's default.
    expect(read.dpi).toBe(72)
  })

  it.each([
    ['EDITOR_PSD_UNREADABLE', () => writeLayers(document).slice(0, 90)],
    [
      'EDITOR_PSD_LIMIT',
      () => {
        const file = writeLayers(document)
        // The height in a PSD header starts at byte 14 and is big-endian, as setUint32 writes by
        // default. The file now claims 30,000 rows while its content is unchanged.
        new DataView(file).setUint32(14, 30_000)
        return file
      },
    ],
  ])('that cannot be used is refused with %s', (code, file) => {
    expect(() => readLayers(file())).toThrow(expect.objectContaining({ code }))
  })
})

describe('conversions', () => {
  const authorize = () => true as const
  const request = { action: 'format-convert', requestId: 'a', value: { operation: 'decode', bytes: pixels(1) } }

  it('run one at a time, and can be cancelled', async () => {
    let asked: unknown
    const formats = createEditorFormats({
      process: (given, options) => {
        asked = given
        // The fake ends only on abort, and then with an ordinary result. The cancellation error
        // therefore has to come from perform looking at the signal.
        return new Promise((done) => options.signal.addEventListener('abort', () => done({})))
      },
    })
    const running = formats.perform({ id: 'one' }, request, authorize)
    // Polled because perform lets two turns of the event loop pass before it calls the process.
    await expect.poll(() => asked).toEqual(request.value)
    // Equal but not the same object: the process works on a copy.
    expect(asked).not.toBe(request.value)
    await expect(formats.perform({ id: 'two' }, request, authorize)).rejects.toMatchObject({
      code: 'EDITOR_FORMAT_BUSY',
    })
    const cancel = (id: string, requestId: string) =>
      formats.perform({ id }, { action: 'cancel-format', requestId }, authorize)
    // Each of these matches only half: the first has another requestId, the second another
    // session. Both must match to cancel.
    await Promise.all([cancel('one', 'b'), cancel('two', 'a')])
    expect(await Promise.race([running.catch(() => 'ended'), Promise.resolve('running')])).toBe('running')
    await cancel('one', 'a')
    await expect(running).rejects.toMatchObject({ code: 'EDITOR_FORMAT_CANCELED' })
  })

  it('are refused with the code of their family', async () => {
    // The fake would succeed, so each refusal below comes from cleaning the request. An operation
    // that belongs to neither PSD nor PDF is judged as an image request.
    const formats = createEditorFormats({ process: async () => ({}) })
    const perform = (value: object) => formats.perform({ id: 'one' }, { ...request, value }, authorize)
    await expect(perform({ operation: 'psd-read', bytes: pixels(1) })).rejects.toMatchObject({
      code: 'EDITOR_PSD_LIMIT',
    })
    await expect(perform({ operation: 'pdf-split' })).rejects.toMatchObject({ code: 'EDITOR_PDF_INVALID' })
    await expect(perform({ operation: 'blur' })).rejects.toMatchObject({ code: 'EDITOR_FORMAT_INVALID' })
  })
})
