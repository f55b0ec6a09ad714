/*
 * Heals striped pictures with a red blot and measures how far the result is from the stripes that
 * the blot hid. The tests share one small picture size and a fixed seed, and also cover partly
 * marked pixels and the two refusals.
 */
import { describe, expect, it } from 'vitest'
import { heal } from './heal.ts'

const [WIDTH, HEIGHT] = [96, 80]
/** Stripes, with something on them that should go. */
function striped(isBlot: (x: number, y: number) => boolean) {
  const data = new Uint8Array(WIDTH * HEIGHT * 4)
  const mask = new Uint8Array(WIDTH * HEIGHT)
  const stripe = (x: number, y: number) => ((x + y) % 12 < 6 ? [40, 90, 160, 255] : [220, 200, 170, 255])
  for (let pixel = 0; pixel < mask.length; pixel++) {
    const [x, y] = [pixel % WIDTH, Math.floor(pixel / WIDTH)]
    // The blot is opaque red, a colour that neither stripe has.
    data.set(isBlot(x, y) ? [255, 0, 0, 255] : stripe(x, y), pixel * 4)
    mask[pixel] = isBlot(x, y) ? 255 : 0
  }
  const size = { width: WIDTH, height: HEIGHT }
  // heal writes into the pixels it is given, so it gets a copy; the mask is shared, and a test may
  // change it between runs.
  const run = (seed = 1) => heal({ ...size, data: data.slice() }, { ...size, data: mask }, { seed }).data
  /** How far the pixels are from the stripes below the blot, on average. */
  const distance = (healed: Uint8Array) => {
    let sum = 0
    for (let at = 0; at < healed.length; at++) {
      const pixel = at >> 2
      sum += Math.abs(healed[at]! - stripe(pixel % WIDTH, Math.floor(pixel / WIDTH))[at & 3]!)
    }
    // Pixels outside the blot add nothing, so the sum is divided by the four channels and the
    // marked pixels alone.
    return sum / 4 / mask.filter(Boolean).length
  }
  return { data, mask, run, distance }
}
const disc = (left: number, top: number, radius: number) => (x: number, y: number) =>
  Math.hypot(x - left, y - top) < radius

describe('a marked area', () => {
  it('goes on like its surroundings, the same for the same seed', () => {
    const { run, distance } = striped(disc(48, 40, 11))
    const healed = run()
    // A pixel of the wrong stripe is off by (180 + 110 + 10 + 0) / 4 = 75, so not even one in
    // twelve may be wrong throughout.
    expect(distance(healed)).toBeLessThan(6)
    expect(run()).toEqual(healed)
  })

  it.each([
    ['in a corner', disc(0, 0, 14)],
    ['apart from another', (x: number, y: number) => disc(12, 40, 6)(x, y) || disc(84, 40, 6)(x, y)],
    ['as thin as a hair', (x: number, y: number) => Math.abs(x - y) < 2],
  ])('is healed %s', (_case, isBlot) => {
    const { run, distance } = striped(isBlot)
    expect(distance(run())).toBeLessThan(12)
  })

  it('changes in part where it is marked in part, and nowhere else', () => {
    const { data, mask, run } = striped(disc(48, 40, 8))
    const centre = 40 * WIDTH + 48
    const whole = run()[centre * 4]!
    // 51 of 255 is a share of 0.2. Any mark above zero belongs to the gap, so the fill stays the
    // same and only the mixing differs.
    mask[centre] = 51
    const healed = run()
    // A precision of -1 allows a difference of less than 5.
    expect(healed[centre * 4]).toBeCloseTo(255 * 0.8 + whole * 0.2, -1)
    for (const [pixel, marked] of mask.entries()) {
      if (!marked) expect(healed[pixel * 4]).toBe(data[pixel * 4])
    }
  })

  it('needs a whole patch beside it', () => {
    // Lines at every sixth pixel leave clear squares of 5 by 5, too small for a whole patch.
    const { run } = striped((x, y) => x % 6 === 0 || y % 6 === 0)
    expect(() => run()).toThrow(expect.objectContaining({ code: 'EDITOR_JOB_NO_DONOR' }))
  })

  it('may not be too large', () => {
    const size = { width: 1600, height: 1000 }
    // The 62 unmarked rows at the bottom still offer patches, so it is the limit on work that
    // refuses this.
    const mask = new Uint8Array(1_600_000).fill(255, 0, 1_500_000)
    const pixels = { ...size, data: new Uint8Array(6_400_000) }
    const expected = expect.objectContaining({ code: 'EDITOR_JOB_WORK_LIMIT' })
    expect(() => heal(pixels, { ...size, data: mask }, { seed: 1 })).toThrow(expected)
  })
})
