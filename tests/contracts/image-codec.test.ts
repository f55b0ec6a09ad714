/*
 * Builds the real codec program into a temporary folder and drives it as a child process through
 * createImageCodec. The first tests convert actual pictures and check the results with sharp. The
 * later ones replace the spawn function with small Node scripts that answer wrongly or never, to
 * pin down which error code the caller sees. The last test alters the built files themselves,
 * which all tests share, and therefore puts them back.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { appendFileSync, mkdtempSync, readFileSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import sharp from 'sharp'
import { build } from 'vite'
import { beforeAll, describe, expect, it } from 'vitest'
import { CODEC_FOLDER, CODEC_PROGRAM, CODEC_RECORD } from '#main/extensions/formats/codec/codec-files.ts'
import { createImageCodec } from '#main/extensions/formats/codec/convert-image.ts'
import { frameOf } from '#main/extensions/formats/codec/frames.ts'
import { codecBuild, codecRecord } from '../../tools/build/image-codec.ts'

const { signal } = new AbortController()
/**
 * Copies the bytes first, because a Node Buffer may be a view into a larger pool whose .buffer
 * would include foreign bytes.
 */
const buffer = (bytes: Uint8Array): ArrayBuffer => new Uint8Array(bytes).buffer
const pixels = (...values: readonly number[]) => new Uint8Array(values).buffer
/**
 * Two RGBA pixels, one nearly and one fully transparent. They reveal a loss through premultiplied
 * alpha: 200 at alpha 3 would be stored as 2 and come back as 170.
 */
const HALF_RED = pixels(200, 100, 50, 3, 0, 0, 0, 0)

describe('the image codec', () => {
  let directory = ''
  beforeAll(async () => {
    const out = realpathSync.native(mkdtempSync(join(tmpdir(), 'tessary-codec-')))
    // sharp stays outside the bundle, so the built program must find it in a node_modules folder
    // above its own. The junction type matters only on Windows.
    symlinkSync(resolve('node_modules'), join(out, 'node_modules'), 'junction')
    await build({
      configFile: false,
      logLevel: 'error',
      plugins: [codecRecord()],
      ssr: { noExternal: true, external: ['sharp'] },
      build: { ...codecBuild(out), ssr: true },
    })
    directory = join(out, 'resources', CODEC_FOLDER)
    // Vitest runs a function returned from beforeAll as the cleanup after the tests.
    return () => rmSync(out, { recursive: true, force: true })
  })
  // The empty env keeps the program from relying on variables of the test process.
  const run = (program: string) => (cwd: string) => spawn(process.execPath, [join(cwd, program)], { cwd, env: {} })
  const convert = (request: object, start: (cwd: string) => ChildProcess = run(CODEC_PROGRAM)) =>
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
    // Orientation 6 asks for a quarter turn when shown, so the stored 2 x 1 picture has to come
    // back as 1 x 2.
    const file = await print.withMetadata({ orientation: 6 }).withIccProfile('cmyk').tiff().toBuffer()
    const answer = await decode(file)
    expect(answer).toMatchObject({ width: 1, height: 2, orientation: 6, profileConverted: true })
    expect((await sharp(answer.bytes).metadata()).space).toBe('srgb')
  })

  it('tells why it cannot read a file', async () => {
    // Two rows with a page height of 1 make two pages; 2 x 2 pixels of 4 channels are the 16 bytes
    // passed below.
    const pages = { raw: { width: 2, height: 2, channels: 4, pageHeight: 1 } } as const
    const several = await sharp(new Uint8Array(16), pages).tiff().toBuffer()
    await expect(decode(several)).rejects.toMatchObject({ code: 'EDITOR_FORMAT_PAGES' })
    // sharp can render SVG by itself, so this refusal is a rule of the codec and not a limit of
    // the library.
    const drawing = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>')
    await expect(decode(drawing)).rejects.toMatchObject({ code: 'EDITOR_FORMAT_DECODE' })
    await expect(decode(Buffer.alloc(0))).rejects.toMatchObject({ code: 'EDITOR_FORMAT_LIMIT' })
  })

  // A header that fits a request for a 2 x 1 TIFF with one byte of payload. The rows below break
  // one thing at a time.
  const picture = { ok: true, width: 2, height: 1, length: 1, kind: 'tiff', orientation: 1, profileConverted: false }
  // Each row gives the expected code and message, then the header, the payload's size and the exit
  // code. A known error code is passed on, an unknown one becomes EDITOR_FORMAT_RESULT. A good
  // header is still refused if the program exits with 1, if two bytes follow where length says 1,
  // or if the kind or height is not the one requested.
  it.each([
    ['EDITOR_FORMAT_DECODE', '图像格式处理失败。', { ok: false, code: 'EDITOR_FORMAT_DECODE' }, 0, 1],
    ['EDITOR_FORMAT_RESULT', '格式处理结果无效。', { ok: false, code: 'EDITOR_OTHER' }, 0, 0],
    ['EDITOR_FORMAT_RESULT', '格式处理结果无效。', picture, 1, 1],
    ['EDITOR_FORMAT_RESULT', '格式处理结果无效。', picture, 2, 0],
    ['EDITOR_FORMAT_RESULT', '格式处理结果无效。', { ...picture, kind: 'png' }, 1, 0],
    ['EDITOR_FORMAT_RESULT', '格式处理尺寸不一致。', { ...picture, height: 2 }, 1, 0],
  ])('is not believed blindly: %s %s for %j', async (code, message, header, payload, exitCode) => {
    const answer = Buffer.concat(frameOf(header, Buffer.alloc(payload))).toString('hex')
    // Setting exitCode instead of calling process.exit lets the output drain first. Hex carries
    // the frame through the source text unharmed.
    const program = `process.exitCode = ${exitCode}; process.stdout.write(Buffer.from('${answer}', 'hex'))`
    const start = () => spawn(process.execPath, ['-e', program])
    const request = { operation: 'tiff', width: 2, height: 1, dpi: 72, bytes: HALF_RED }
    await expect(convert(request, start)).rejects.toMatchObject({ code, message })
  })

  it('is stopped when it takes too long or is not wanted any more', async () => {
    // The timer keeps this process alive for good, so only the codec's caller can end it.
    const start = () => spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'])
    const request = { operation: 'decode', bytes: pixels(1) } as const
    const late = createImageCodec({ directory, spawn: start, timeoutMs: 300 })(request, { signal })
    await expect(late).rejects.toMatchObject({ code: 'EDITOR_FORMAT_TIMEOUT' })
    // Without timeoutMs the signal fires first, after 300 ms, and the code tells cancelling apart
    // from running late.
    const canceled = createImageCodec({ directory, spawn: start })(request, { signal: AbortSignal.timeout(300) })
    await expect(canceled).rejects.toMatchObject({ code: 'EDITOR_FORMAT_CANCELED' })
  })

  it('is not started when it or its record was changed', async () => {
    const files = [CODEC_PROGRAM, CODEC_RECORD].map((name) => join(directory, name))
    for (const file of files) {
      const before = readFileSync(file)
      // Swapping the architecture leaves the record readable as JSON but no longer true for this
      // machine; the program only gains a line break.
      if (file.endsWith('.json')) writeFileSync(file, before.toString().replace(process.arch, 'other'))
      else appendFileSync(file, '\n')
      await expect(decode(Buffer.alloc(1))).rejects.toMatchObject({ message: '图像格式组件无法校验。' })
      // Restored within the loop, so that the second refusal is due to the second file alone.
      writeFileSync(file, before)
    }
  })
})
