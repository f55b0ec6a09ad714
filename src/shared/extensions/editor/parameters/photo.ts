/*
 * Checks the parameters of a photo adjustment against the ranges of its kind and returns the same
 * object, typed. PHOTO_LIMITS serves as the list of kinds, the list of required fields and the
 * ranges at once.
 */
import type { ToneParameters } from './types.ts'
import { MAX_SEED, numbers, refusing, type Ranges } from './rules.ts'

const PERCENT = [-100, 100] as const
const SEED = [0, MAX_SEED] as const

/** By kind, the range of each slider, in the order in which they are shown. */
export const PHOTO_LIMITS = Object.freeze({
  photoDevelop: {
    temperature: PERCENT,
    tint: PERCENT,
    exposure: [-5, 5],
    contrast: PERCENT,
    highlights: PERCENT,
    shadows: PERCENT,
    whites: PERCENT,
    blacks: PERCENT,
    texture: PERCENT,
    clarity: PERCENT,
    dehaze: PERCENT,
    vibrance: PERCENT,
    saturation: PERCENT,
  },
  motionBlur: { angle: [-360, 360], distance: [0, 256] },
  lens: { amount: [-1, 1] },
  grain: { amount: [0, 1], size: [0.25, 64], seed: SEED },
  noise: { amount: [0, 1], seed: SEED },
} as const satisfies { readonly [Kind in keyof ToneParameters]?: Ranges<keyof ToneParameters[Kind] & string> })
export type PhotoKind = keyof typeof PHOTO_LIMITS

const fail = refusing('照片调整参数无效。')

export function validatePhoto<Kind extends PhotoKind>(kind: Kind, parameters: unknown): ToneParameters[Kind] {
  // Asks for an own key, so an inherited name such as "toString" is refused before it is used for
  // the lookup.
  if (!Object.hasOwn(PHOTO_LIMITS, kind)) return fail()
  numbers(parameters, PHOTO_LIMITS[kind], fail)
  return parameters as ToneParameters[Kind]
}
