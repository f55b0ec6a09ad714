/*
 * Checks the parameters of an effect and hands the same object back, typed by its kind.
 * validateEffect picks the check from CHECKS; that check takes the numeric ranges from
 * EFFECT_LIMITS and looks at colours, shapes and flags itself. Whatever does not fit throws
 * through `fail`.
 */
import { boolean, oneOf } from '#shared/kit/records.ts'
import type { ToneParameters } from './types.ts'
import { color, MAX_SEED, MAX_SIDE, numbers, refusing } from './rules.ts'

export const EFFECT_KINDS = Object.freeze(['threshold', 'halftone', 'toneGradient', 'paperTexture', 'glow'] as const)
export type EffectKind = (typeof EFFECT_KINDS)[number]

export const SCREEN_SHAPES = Object.freeze(['round', 'line', 'square'] as const)
export const PAPER_STYLES = Object.freeze(['paper', 'toner', 'fibers'] as const)

const ANGLE = [-360, 360] as const
/**
 * The keys are also the list of required fields: `numbers` demands each of them, so a field added
 * here becomes compulsory in the parameters.
 */
export const EFFECT_LIMITS = Object.freeze({
  threshold: { level: [0, 255] },
  halftone: { size: [2, 128], angle: ANGLE },
  toneGradient: {
    size: [2, 128],
    angle: ANGLE,
    start: [0, 1],
    end: [0, 1],
    direction: ANGLE,
    width: [1, MAX_SIDE],
    height: [1, MAX_SIDE],
  },
  paperTexture: { amount: [0, 1], scale: [0.25, 64], seed: [0, MAX_SEED] },
  glow: { threshold: [0, 1], radius: [0, 256], strength: [0, 4] },
} as const)

const fail = refusing('效果参数无效。')

/**
 * Both screens share these three fields and differ only in their ranges.
 */
function validateScreen(parameters: unknown, kind: 'halftone' | 'toneGradient'): void {
  const { ink, paper, shape } = numbers(parameters, EFFECT_LIMITS[kind], fail, ['ink', 'paper', 'shape'])
  color(ink, fail)
  color(paper, fail)
  oneOf(shape, SCREEN_SHAPES, fail)
}

/**
 * What a check returns is ignored; it refuses by throwing.
 */
const CHECKS: Readonly<Record<EffectKind, (parameters: unknown) => unknown>> = {
  threshold(parameters) {
    const { ink, paper, keepAlpha } = numbers(parameters, EFFECT_LIMITS.threshold, fail, ['ink', 'paper', 'keepAlpha'])
    return [color(ink, fail), color(paper, fail), boolean(keepAlpha, fail)]
  },
  halftone: (parameters) => validateScreen(parameters, 'halftone'),
  toneGradient: (parameters) => validateScreen(parameters, 'toneGradient'),
  paperTexture: (parameters) =>
    oneOf(numbers(parameters, EFFECT_LIMITS.paperTexture, fail, ['style']).style, PAPER_STYLES, fail),
  glow: (parameters) => numbers(parameters, EFFECT_LIMITS.glow, fail),
}

export function validateEffect<Kind extends EffectKind>(kind: Kind, parameters: unknown): ToneParameters[Kind] {
  // Has to precede the lookup, as an unknown kind would find no check to call.
  if (!EFFECT_KINDS.includes(kind)) return fail()
  CHECKS[kind](parameters)
  return parameters as ToneParameters[Kind]
}
