/*
 * Gives the warp, for a place in the output, the place in the source to read, moved along the line
 * from the middle by a factor that depends on the squared distance.
 */
import type { ToneParameters } from '../../parameters/types.ts'
import type { PixelPass, Pixels } from '../loop.ts'
import { mappingPasses } from '../warp.ts'

const STRONGEST = 0.3

/** Bends the picture outwards, or inwards below 0, so far enlarged that it still fills its frame. */
export function lens(source: Pixels, output: Pixels, { amount }: ToneParameters['lens']): PixelPass[] {
  const { width, height } = source
  const bend = amount * STRONGEST
  const [middleX, middleY] = [width / 2, height / 2]
  const corner = middleX * middleX + middleY * middleY
  const nearest = Math.min(middleX, middleY) ** 2 / corner
  // Makes the factor 1 at the corners, or below 0 at the middle of the nearest edge, where 400 by
  // 300 gives 0.36.
  const scale = 1 / (1 + bend * (amount > 0 ? 1 : nearest))
  return mappingPasses(source, output, amount > 0 ? 1 : 0, false, (u, v, place) => {
    const x = u - middleX
    const y = v - middleY
    const factor = scale * (1 + (bend * (x * x + y * y)) / corner)
    const change = (2 * scale * bend) / corner
    place[0] = middleX + x * factor
    place[1] = middleY + y * factor
    // The derivatives of the place by x and y; they must follow any change to the factor.
    place[2] = factor + x * x * change
    place[3] = place[4] = x * y * change
    place[5] = factor + y * y * change
    return true
  })
}
