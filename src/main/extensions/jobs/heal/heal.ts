// Fills a marked area with patches from the rest of the picture, from coarse to fine.

import type { Box, Size } from '#shared/extensions/editor/jobs.ts'
import type { MaskPixels, Pixels } from '#shared/extensions/editor/pixels/loop.ts'
import { codedError } from '#shared/kit/errors.ts'
import { type Areas, areasOf } from './areas.ts'
import { countTorn, fill } from './fill.ts'
import { BARRED, CHANNELS, DONOR, type Level, MISSING, patchesOf } from './levels.ts'

/** How much it counts whether a picture is restless or calm: without this, blurred parts would fill any gap. */
const RESTLESSNESS = 4
/** How much of the surroundings is searched at least. */
const LEAST_MARGIN = 96
/** More patches cannot be compared within the time that a job has. */
const MAX_TORN = 1_200_000

/** Replaces what the mask covers, in part where it covers in part. */
export function heal(pixels: Pixels, mask: MaskPixels, { seed }: { readonly seed: number }): Pixels {
  const areas = areasOf(mask)
  const everything = { x: 0, y: 0, width: pixels.width, height: pixels.height }
  // All areas are measured before the first is filled, so that either error leaves the picture
  // untouched.
  const gaps = areas.boxes.map((box, number) => {
    // A box of 200 by 50 gets a margin of 200 on each side, a small one the least of 96.
    const near = surroundings(box, pixels, Math.max(LEAST_MARGIN, box.width, box.height))
    // The whole picture is searched only if no whole patch lies nearby.
    for (const region of [near, everything]) {
      const patches = patchesOf({ ...region, gap: gapOf(mask, region, areas, number) })
      if (patches.includes(DONOR)) return { region, torn: countTorn(patches) }
    }
    throw codedError('EDITOR_JOB_NO_DONOR', 'no whole patch lies outside the marked areas')
  })
  // The limit is for all areas together, not for each.
  if (gaps.reduce((sum, { torn }) => sum + torn, 0) > MAX_TORN) {
    throw codedError('EDITOR_JOB_WORK_LIMIT', 'the marked areas are too large')
  }
  for (const [number, { region }] of gaps.entries()) {
    const level = levelOf(pixels, region, gapOf(mask, region, areas, number))
    fill(level, seed)
    blend(pixels, mask, region, level)
  }
  return pixels
}

function gapOf({ data, width }: MaskPixels, region: Box, { numberAt }: Areas, number: number): Uint8Array {
  const gap = new Uint8Array(region.width * region.height)
  for (let y = region.y, own = 0; y < region.y + region.height; y++) {
    for (let x = region.x; x < region.x + region.width; x++, own++) {
      // Marks of other areas may lie in this region too. They are kept apart from the gap, so that
      // this pass does not write to them.
      if (data[y * width + x]) gap[own] = numberAt(x, y) === number ? MISSING : BARRED
    }
  }
  return gap
}

function levelOf({ data, width }: Pixels, region: Box, gap: Uint8Array): Level {
  const size = { width: region.width, height: region.height }
  const values = new Uint8Array(gap.length * CHANNELS)
  for (let y = 0, own = 0; y < size.height; y++) {
    for (let x = 0, pixel = (region.y + y) * width + region.x; x < size.width; x++, pixel++, own++) {
      const alpha = data[pixel * 4 + 3]!
      const at = own * CHANNELS
      // Colours are multiplied by alpha, so that hidden colours of transparent pixels have no
      // weight. The half rounds, as a byte array cuts off fractions: 200 at alpha 128 gives 100.39
      // and is stored as 100.
      values[at] = (data[pixel * 4]! * alpha) / 255 + 0.5
      values[at + 1] = (data[pixel * 4 + 1]! * alpha) / 255 + 0.5
      values[at + 2] = (data[pixel * 4 + 2]! * alpha) / 255 + 0.5
      values[at + 3] = alpha
    }
  }
  const step = size.width * CHANNELS
  const light = (at: number) => values[at]! + 2 * values[at + 1]! + values[at + 2]!
  // A difference in light of 64 or more already reaches the cap of 255.
  const apart = (at: number, other: number) => Math.min(255, Math.abs(light(at) - light(other)) * RESTLESSNESS)
  for (let own = 0, at = 0; own < gap.length; own++, at += CHANNELS) {
    const x = own % size.width
    // Without a known pixel to the left, the pixel is compared with itself, which gives 0. The
    // test of x keeps the first column from reading the end of the row above.
    values[at + 4] = apart(at, x > 0 && gap[own - 1] !== MISSING ? at - CHANNELS : at)
    values[at + 5] = apart(at, own >= size.width && gap[own - size.width] !== MISSING ? at - step : at)
  }
  return { ...size, values, gap }
}

function blend({ data, width }: Pixels, mask: MaskPixels, region: Box, { values, gap }: Level): void {
  for (let y = 0, own = 0; y < region.height; y++) {
    // Here pixel counts in the whole picture and own in the region.
    for (let x = 0, pixel = (region.y + y) * width + region.x; x < region.width; x++, pixel++, own++) {
      if (gap[own] !== MISSING) continue
      const share = mask.data[pixel]! / 255
      // Old and new are mixed by alpha. For an opaque pixel and a mask of 51, before is 204 and
      // alpha 255; an old 255 and a new 40 give (52020 + 2040) / 255 = 212.
      const before = data[pixel * 4 + 3]! * (1 - share)
      const alpha = before + values[own * CHANNELS + 3]! * share
      for (let channel = 0; channel < 3; channel++) {
        const at = pixel * 4 + channel
        // The fill is already multiplied by its alpha, so it takes 255 where the old colour takes
        // its alpha.
        const value = data[at]! * before + values[own * CHANNELS + channel]! * 255 * share
        // Channels are filled independently, so a colour can exceed its alpha and needs the cap.
        // With alpha 0 there is nothing to divide by.
        data[at] = alpha > 0 ? Math.min(255, value / alpha + 0.5) : 0
      }
      data[pixel * 4 + 3] = alpha + 0.5
    }
  }
}

function surroundings({ x, y, width, height }: Box, limits: Size, margin: number): Box {
  // The clipped edge is subtracted below, so a cut on the left does not move the right edge: x 10,
  // width 32 and margin 96 give 0 to 138.
  const [left, top] = [Math.max(0, x - margin), Math.max(0, y - margin)]
  return {
    x: left,
    y: top,
    width: Math.min(limits.width, x + width + margin) - left,
    height: Math.min(limits.height, y + height + margin) - top,
  }
}
