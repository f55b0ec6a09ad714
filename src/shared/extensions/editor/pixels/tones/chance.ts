// Chance that is the same every time: a picture must not change when it is computed once more.

/** 32 bits that look random, for a place and a seed. */
export function hashOf(x: number, y: number, seed: number): number {
  let hash = Math.imul(x, 0x27d4eb2d) ^ Math.imul(y, 0x165667b1) ^ seed
  hash = Math.imul(hash ^ (hash >>> 15), 0x2c1b3c6d)
  hash = Math.imul(hash ^ (hash >>> 12), 0x297a2d39)
  return hash ^ (hash >>> 15)
}

/** Numbers from 0 to 1, one after another. */
export function chanceOf(seed: number): () => number {
  let count = 0
  return () => (hashOf(count++, 0x9e3779b9, seed) >>> 0) / 4_294_967_296
}

/** From 0 to 1, evenly spread over any few neighbouring pixels, so that it is not seen as noise. */
export function scatter(x: number, y: number): number {
  const place = 0.06711056 * x + 0.00583715 * y
  const value = 52.9829189 * (place - Math.floor(place))
  return value - Math.floor(value)
}
