// The image editor's larger jobs, in the worker and the child process of the built application.
import { dirname, join } from 'node:path'
import sharp from 'sharp'
import { describe, expect, inject, it } from 'vitest'
import { spawnCutout, createCutoutProcess } from '#main/extensions/jobs/cutout/process-cutout.ts'
import { createWorkerProcess } from '#main/extensions/jobs/process-in-worker.ts'
import { RUNTIME_FOLDER } from '#main/extensions/jobs/runtime-files.ts'
import { cleanJob } from '#shared/extensions/editor/clean-job.ts'

/**
 * Each picture and mask here has these dimensions, and `run` sends them with each job, so an input
 * of another size would not match its own description.
 */
const SIZE = { width: 240, height: 180 }
const EVERYTHING = { x: 0, y: 0, ...SIZE }

/**
 * The worker is looked up beside the built program and the runtime folder under the neighbouring
 * `resources`. Passing `runtime` replaces only the runtime root, for the worker and the cutout
 * process alike, so a test can take the libraries away while the programs themselves still start.
 */
function run(operation: string, parameters: object, inputs: Record<string, ArrayBuffer | null>, runtime?: string) {
  const program = inject('headlessProgram')
  const runtimeRoot = runtime ?? join(dirname(program), '..', 'resources', RUNTIME_FOLDER)
  const process = createWorkerProcess({
    runtimeRoot,
    workerPath: join(dirname(program), 'pixel-worker.worker.js'),
    processCutout: createCutoutProcess({ runtimeRoot, spawn: () => spawnCutout(program) }),
  })
  const named = { protocol: 'tessary-image-editor-job-v1', requestId: 'a', revision: 0, operation, ...SIZE }
  return process(cleanJob({ ...named, parameters, inputs }), new AbortController())
}

/**
 * The index is turned back into coordinates row by row: pixel 241 is x 1, y 1. Colours set three
 * bytes of four, so the fill of 255 is what makes each pixel opaque.
 */
function pictureOf(color: (x: number, y: number) => readonly [number, number, number]): ArrayBuffer {
  const pixels = new Uint8Array(SIZE.width * SIZE.height * 4).fill(255)
  for (let pixel = 0; pixel < SIZE.width * SIZE.height; pixel++) {
    pixels.set(color(pixel % SIZE.width, Math.floor(pixel / SIZE.width)), pixel * 4)
  }
  return pixels.buffer
}

describe('a cutout', () => {
  const isSubject = (x: number, y: number) => Math.hypot(x - 120, y - 90) < 50
  // Repeatable noise from -15 to 15, so that neither area is one flat colour. The brightest
  // channel reaches 215 and the darkest 25, so no byte wraps round.
  const grain = (x: number, y: number) => ((x * 7919 + y * 104_729) % 31) - 15
  const pixels = () =>
    pictureOf((x, y) => {
      const change = grain(x, y)
      return isSubject(x, y) ? [200 + change, 90 + change, 40] : [60 + change, 120 + x / 4, 90 + change]
    })
  // The circle spans x 70 to 170 and y 40 to 140, which leaves a margin of 15 pixels or so on each
  // side of the box.
  const box = { x: 55, y: 25, width: 130, height: 130 }
  const alphaAt = (bytes: ArrayBuffer, x: number, y: number) => new Uint8Array(bytes)[(y * SIZE.width + x) * 4 + 3]

  it('keeps the subject in the box, and what strokes say', async () => {
    const { bytes } = await run('cutout', { box }, { pixels: pixels(), marks: null })
    // The middle of the circle, a corner inside the box but outside the circle, and a point
    // outside the box.
    expect([alphaAt(bytes, 120, 90), alphaAt(bytes, 60, 30), alphaAt(bytes, 5, 5)]).toEqual([255, 0, 0])
    const wrong = Array.from({ length: SIZE.width * SIZE.height }, (_, pixel) => pixel).filter((pixel) => {
      const [x, y] = [pixel % SIZE.width, Math.floor(pixel / SIZE.width)]
      // The comparison with 127 binds tighter than `!==`, so this asks whether being in the circle
      // and being mostly opaque disagree.
      return isSubject(x, y) !== alphaAt(bytes, x, y)! > 127
    })
    // The circle's edge is about 314 pixels long, so the cut may be off by a pixel along roughly
    // half of it.
    expect(wrong.length).toBeLessThan(160)

    const marks = new Uint8Array(SIZE.width * SIZE.height)
    // Marks hold one byte per pixel. This stroke puts 2 on 40 pixels of row 88, well inside the
    // circle, and must turn a point that was kept into one that is left out.
    for (let x = 100; x < 140; x++) marks.fill(2, 88 * SIZE.width + x, 88 * SIZE.width + x + 1)
    const corrected = await run('cutout', { box }, { pixels: pixels(), marks: marks.buffer })
    expect(alphaAt(corrected.bytes, 120, 88)).toBeLessThan(128)
  })

  it('fails where nothing can be told apart, and without its library', async () => {
    const flat = pictureOf(() => [90, 90, 90])
    await expect(run('cutout', { box }, { pixels: flat, marks: null })).rejects.toMatchObject({
      code: 'EDITOR_JOB_SEGMENTATION_FAILED',
    })
    await expect(run('cutout', { box: EVERYTHING }, { pixels: pixels(), marks: null }, '/')).rejects.toMatchObject({
      code: 'EDITOR_JOB_RUNTIME_UNAVAILABLE',
    })
  })
})

it('heals a spot', async () => {
  const mask = new Uint8Array(SIZE.width * SIZE.height)
  for (let y = 80; y < 100; y++) mask.fill(255, y * SIZE.width + 110, y * SIZE.width + 130)
  // The spot is pure red on a smooth gradient, so any red that survives stands far from the
  // expected colour.
  const pixels = pictureOf((x, y) => (mask[y * SIZE.width + x] ? [255, 0, 0] : [x / 2, 100, y]))
  const { bytes } = await run('heal', { seed: 1 }, { pixels, mask: mask.buffer })
  // At x 120, y 90 the gradient would have been 60, 100, 90. An unhealed pixel would miss the red
  // value by 195.
  const [red, green, blue] = new Uint8Array(bytes, (90 * SIZE.width + 120) * 4, 3)
  expect([Math.abs(red! - 60) < 6, Math.abs(green! - 100) < 6, Math.abs(blue! - 90) < 6]).toEqual([true, true, true])
})

describe('a print preview', () => {
  const preview = (profile: Uint8Array, runtime?: string) => {
    const pixels = pictureOf((x) => (x < 120 ? [0, 255, 0] : [255, 255, 255]))
    // An unusual alpha in the first pixel shows whether the proof hands transparency through
    // unchanged.
    new Uint8Array(pixels)[3] = 7
    // `slice` gives the profile a buffer of exactly `profileLength` bytes, even if the array was a
    // view of a larger one.
    return run('proof', { profileLength: profile.length }, { pixels, profile: profile.slice().buffer }, runtime)
  }
  const profileOf = async (space: 'cmyk' | 'srgb') => {
    const picture = sharp({ create: { width: 1, height: 1, channels: 3, background: '#fff' } })
    // The picture has to be encoded first, because `metadata` describes the input that sharp was
    // given and not what it is about to write.
    const { icc } = await sharp(await picture.withIccProfile(space).tiff().toBuffer()).metadata()
    return new Uint8Array(icc!)
  }

  it('shows colours that ink cannot reach as it prints them', async () => {
    const { bytes } = await preview(await profileOf('cmyk'))
    const [red, green, , alpha] = new Uint8Array(bytes)
    expect([red! > 60, green! < 220, alpha]).toEqual([true, true, 7])
    // Byte 800 is x 200 in the first row, in the white half, which must stay pure white.
    expect([...new Uint8Array(bytes, 200 * 4, 4)]).toEqual([255, 255, 255, 255])
  })

  it('fails with another profile, and without its library', async () => {
    await expect(preview(await profileOf('srgb'))).rejects.toMatchObject({ code: 'EDITOR_JOB_PROCESSING_FAILED' })
    await expect(preview(await profileOf('cmyk'), '/')).rejects.toMatchObject({
      code: 'EDITOR_JOB_RUNTIME_UNAVAILABLE',
    })
  })
})
