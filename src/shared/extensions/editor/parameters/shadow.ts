/*
 * Checks a shadow's parameters, returning them uncopied, and turns its blur into the radii of
 * three box blurs.
 */
import { oneOf } from '#shared/kit/records.ts'
import { color, numbers, refusing } from './rules.ts'
import type { ShadowParameters } from './types.ts'

const OFFSET = [-1_000_000, 1_000_000] as const
export const SHADOW_LIMITS = Object.freeze({
  offsetX: OFFSET,
  offsetY: OFFSET,
  blur: [0, 256],
  opacity: [0, 1],
  stretch: [0.01, 10],
} as const)

const fail = refusing('阴影参数无效。')

export function validateShadow(value: unknown): ShadowParameters {
  const { mode, color: ink } = numbers(value, SHADOW_LIMITS, fail, ['mode', 'color'])
  oneOf(mode, ['drop', 'floor'], fail)
  // Anything that is not a string goes to `color` as well, which refuses it.
  if (typeof ink !== 'string' || ink.toLowerCase() !== 'transparent') color(ink, fail)
  return value as ShadowParameters
}

/** Three box blurs one after another that come close to a Gaussian one. */
export function shadowRadii(blur: number): [number, number, number] {
  const sigma = blur / 2
  const ideal = Math.floor(Math.sqrt(4 * sigma ** 2 + 1))
  const smaller = Math.max(1, ideal % 2 === 0 ? ideal - 1 : ideal)
  // For blur 4, sigma is 2 and `ideal` 4, so `smaller` is 3. Then -24 / -16 is 1.5, rounded to 2
  // passes of width 3 and one of width 5: radii 1, 1 and 2.
  const smallPasses = Math.round((12 * sigma ** 2 - 3 * smaller ** 2 - 12 * smaller - 9) / (-4 * smaller - 4))
  const radius = (pass: number) => ((pass < smallPasses ? smaller : smaller + 2) - 1) / 2
  return [radius(0), radius(1), radius(2)]
}
