// Small calculations that run for every pixel.

export const limited = (value: number): number => (value < 0 ? 0 : value > 1 ? 1 : value)

/** From 0 to 1 between the two limits, without a kink. */
export function smooth(from: number, to: number, value: number): number {
  const part = limited((value - from) / (to - from))
  return part * part * (3 - 2 * part)
}

/** For a byte array, which cuts off the fraction. */
export const toByte = (value: number): number => (value <= 0 ? 0 : value >= 255 ? 255 : value + 0.5)

/** The nearest place that a row of this length has. */
export const inside = (place: number, length: number): number => (place < 0 ? 0 : place >= length ? length - 1 : place)

/** A filter that keeps things sharp, with next to no halo: the weight of a pixel at this distance. */
export function cubic(distance: number): number {
  const x = Math.abs(distance)
  if (x < 1) return (1.5 * x - 2.5) * x * x + 1
  return x < 2 ? ((-0.5 * x + 2.5) * x - 4) * x + 2 : 0
}

/** The weights of four neighbours for a place between the second and the third. */
export const cubicWeights = (part: number): readonly [number, number, number, number] => [
  cubic(1 + part),
  cubic(part),
  cubic(1 - part),
  cubic(2 - part),
]
