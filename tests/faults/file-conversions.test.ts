/*
 * Starts the real codec and document programs as child processes and checks round trips, refusals
 * and the error codes callers get. `createImageCodec` and `createDocumentProcess` take the
 * function that spawns the process, so a test can put a small Node script in the program's place
 * that lies, hangs or dies. Pixels travel as raw RGBA buffers, four bytes to a pixel.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { appendFileSync, cpSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import sharp from 'sharp'
import { describe, expect, inject, it } from 'vitest'
import { type ChildProgram, startChildProgram } from '#desktop/child-programs.ts'
import { CODEC_FOLDER, CODEC_PROGRAM, CODEC_RECORD } from '#main/extensions/formats/codec/codec-files.ts'
import { createImageCodec } from '#main/extensions/formats/codec/convert-image.ts'
import { frameOf } from '#main/extensions/formats/codec/frames.ts'
import { createDocumentProcess } from '#main/extensions/formats/document-process.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'

// The programs that read and write the image editor's files, started as the application starts them.

const entry = inject('headlessProgram')
/**
 * The resources lie beside the folder of the entry: an entry `/x/out/main.js` leads to
 * `/x/resources` and the codec's folder in it.
 */
const directory = join(dirname(entry), '..', 'resources', CODEC_FOLDER)
const start = (program: ChildProgram, cwd?: string): ChildProcess =>
  startChildProgram(program, { env: {}, cwd, stdio: 'pipe', entry })
const startCodec = (cwd: string) => start('codec', cwd)

/**
 * This signal is never aborted; it stands for a caller who keeps waiting.
 */
const { signal } = new AbortController()
/**
 * The copy matters: a Node `Buffer` can be a view into a larger shared pool, and its own `.buffer`
 * would then hand over the whole pool instead of just these bytes.
 */
const buffer = (bytes: Uint8Array): ArrayBuffer => new Uint8Array(bytes).buffer
const pixels = (...values: readonly number[]) => new Uint8Array(values).buffer
/**
 * Two pixels, one with alpha 3 and one fully transparent. They reveal any premultiplying on the
 * way: 200 × 3 / 255 rounds to 2, and 2 × 255 / 3 gives 170 instead of 200.
 */
const HALF_RED = pixels(200, 100, 50, 3, 0, 0, 0, 0)

describe('the image codec', () => {
  // The cast lets the tests pass loosely typed requests. `start` can be replaced by an impostor
  // for a single call.
  const convert = (request: object, start = startCodec) =>
    createImageCodec({ directory, spawn: start })(request as never, { signal })
  const decode = (file: Uint8Array) => convert({ operation: 'decode', bytes: buffer(file) })

  it('writes a TIFF and reads it again', async () => {
    const request = { operation: 'tiff', width: 2, height: 1, dpi: 300, bytes: HALF_RED }
    const tiff = await convert(request)
    expect(tiff).toMatchObject({ kind: 'tiff', width: 2, height: 1 })
    expect(await sharp(tiff.bytes).metadata()).toMatchObject({ density: 300, format: 'tiff' })
    const png = await decode(new Uint8Array(tiff.bytes))
    expect(buffer(await sharp(png.bytes).raw().toBuffer())).toEqual(HALF_RED)
  })

  it('turns pictures upright and into sRGB', async () => {
    const print = sharp({ create: { width: 2, height: 1, channels: 3, background: '#ff8000' } }).toColourspace('cmyk')
    // Orientation 6 asks for a quarter turn, so the 2 × 1 picture comes back as 1 × 2, while the
    // answer still reports the orientation the file had.
    const file = await print.withMetadata({ orientation: 6 }).withIccProfile('cmyk').tiff().toBuffer()
    const answer = await decode(file)
    expect(answer).toMatchObject({ width: 1, height: 2, orientation: 6, profileConverted: true })
    expect((await sharp(answer.bytes).metadata()).space).toBe('srgb')
  })

  it('tells why it cannot read a file', async () => {
    // A page height of 1 in a raw picture 2 rows high makes a TIFF of two pages. The 16 bytes are
    // 2 × 2 pixels of 4 channels.
    const pages = { raw: { width: 2, height: 2, channels: 4, pageHeight: 1 } } as const
    const several = await sharp(new Uint8Array(16), pages).tiff().toBuffer()
    await expect(decode(several)).rejects.toMatchObject({ code: 'EDITOR_FORMAT_PAGES' })
    // The drawing is well-formed SVG, so it is refused for its kind and not for damage.
    const drawing = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>')
    await expect(decode(drawing)).rejects.toMatchObject({ code: 'EDITOR_FORMAT_DECODE' })
    // An empty file is reported as a breach of the limits, not as a failed decoding.
    await expect(decode(Buffer.alloc(0))).rejects.toMatchObject({ code: 'EDITOR_FORMAT_LIMIT' })
  })

  // A header that would be accepted for the request below if one payload byte followed and the
  // process ended with 0. The rows of the table each break one of these conditions.
  const picture = { ok: true, width: 2, height: 1, length: 1, kind: 'tiff', orientation: 1, profileConverted: false }
  // The columns are the expected code and message, the header, the number of payload bytes and the
  // exit code. A known failure code is passed on; an unknown one, a success with exit code 1, two
  // bytes where the header says one, the wrong kind and the wrong height all become an invalid
  // result.
  it.each([
    ['EDITOR_FORMAT_DECODE', '图像格式处理失败。', { ok: false, code: 'EDITOR_FORMAT_DECODE' }, 0, 1],
    ['EDITOR_FORMAT_RESULT', '格式处理结果无效。', { ok: false, code: 'EDITOR_OTHER' }, 0, 0],
    ['EDITOR_FORMAT_RESULT', '格式处理结果无效。', picture, 1, 1],
    ['EDITOR_FORMAT_RESULT', '格式处理结果无效。', picture, 2, 0],
    ['EDITOR_FORMAT_RESULT', '格式处理结果无效。', { ...picture, kind: 'png' }, 1, 0],
    ['EDITOR_FORMAT_RESULT', '格式处理尺寸不一致。', { ...picture, height: 2 }, 1, 0],
  ])('is not believed blindly: %s %s for %j', async (code, message, header, payload, exitCode) => {
    // Hex lets the binary frame survive being written into the source text of a script.
    const answer = Buffer.concat(frameOf(header, Buffer.alloc(payload))).toString('hex')
    // Setting `process.exitCode` lets the output drain before the process ends; `process.exit`
    // could cut the frame short.
    const program = `process.exitCode = ${exitCode}; process.stdout.write(Buffer.from('${answer}', 'hex'))`
    const impostor = () => spawn(process.execPath, ['-e', program])
    const request = { operation: 'tiff', width: 2, height: 1, dpi: 72, bytes: HALF_RED }
    await expect(convert(request, impostor)).rejects.toMatchObject({ code, message })
  })

  it('is stopped when it takes too long or is not wanted any more', async () => {
    // The interval keeps the process alive without it ever answering.
    const idle = () => spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'])
    const request = { operation: 'decode', bytes: pixels(1) } as const
    const late = createImageCodec({ directory, spawn: idle, timeoutMs: 300 })(request, { signal })
    await expect(late).rejects.toMatchObject({ code: 'EDITOR_FORMAT_TIMEOUT' })
    // No timeout is given here, so it is the signal that ends the wait after 300 ms, and the code
    // has to tell the two endings apart.
    const canceled = createImageCodec({ directory, spawn: idle })(request, { signal: AbortSignal.timeout(300) })
    await expect(canceled).rejects.toMatchObject({ code: 'EDITOR_FORMAT_CANCELED' })
  })

  it.each([CODEC_PROGRAM, CODEC_RECORD])('is not started when %s was changed', async (name) => {
    // The change is made to a copy, since the other tests use the original folder.
    const changed = join(temporaryFolder(), CODEC_FOLDER)
    cpSync(directory, changed, { recursive: true })
    const file = join(changed, name)
    // In the record, the name of the processor architecture is swapped for another. The program
    // gets one more newline, which would hardly alter how it runs, so that a comparison of its
    // content has to notice.
    if (name === CODEC_RECORD) writeFileSync(file, readFileSync(file, 'utf8').replace(process.arch, 'other'))
    else appendFileSync(file, '\n')
    const codec = createImageCodec({ directory: changed, spawn: startCodec })
    const failure = { code: 'EDITOR_FORMAT_RUNTIME', message: '图像格式组件无法校验。' }
    await expect(codec({ operation: 'decode', bytes: pixels(1) }, { signal })).rejects.toMatchObject(failure)
  })
})

describe('documents', () => {
  const psd = createDocumentProcess('psd', { spawn: start })
  const pdf = createDocumentProcess('pdf', { spawn: start })

  it('are written and read in a process of their own', async () => {
    const place = { left: 0, top: 0, width: 2, height: 1 }
    const look = { opacity: 1, visible: true, locked: false, clipping: false, blend: 'multiply' }
    const layers = [{ name: '底图', ...place, ...look, children: null, pixels: HALF_RED, mask: null }]
    // The composite differs from what the single layer shows, so getting it back unchanged proves
    // that it is stored and not worked out from the layers. Reading adds the `simplified` list,
    // which is empty here.
    const document = { width: 2, height: 1, dpi: 72, layers, composite: pixels(1, 2, 3, 255, 4, 5, 6, 255) }
    const written = await psd({ operation: 'psd-write', ...document }, { signal })
    expect(await psd({ operation: 'psd-read', ...written }, { signal })).toEqual({ ...document, simplified: [] })
  })

  it('that are damaged are refused with a reason', async () => {
    const bytes = new ArrayBuffer(100)
    const unreadable = (code: string) => expect.objectContaining({ code })
    await expect(psd({ operation: 'psd-read', bytes }, { signal })).rejects.toEqual(unreadable('EDITOR_PSD_UNREADABLE'))
    await expect(pdf({ operation: 'pdf-inspect', bytes }, { signal })).rejects.toEqual(
      unreadable('EDITOR_PDF_UNREADABLE'),
    )
  })

  it('do not hold up the application when their process breaks down', async () => {
    const broken = createDocumentProcess('psd', { spawn: () => spawn(process.execPath, ['-e', 'process.exit(1)']) })
    await expect(broken({}, { signal })).rejects.toMatchObject({ code: 'EDITOR_FORMAT_RESULT' })
    // For a program that does not exist, `spawn` does not throw but emits an `error` event later.
    // That has to end as a rejection with its own code, different from that of a process that
    // started and died without an answer.
    const missing = createDocumentProcess('psd', { spawn: () => spawn('/nowhere/at-all') })
    await expect(missing({}, { signal })).rejects.toMatchObject({ code: 'EDITOR_FORMAT_RUNTIME' })
  })
})
