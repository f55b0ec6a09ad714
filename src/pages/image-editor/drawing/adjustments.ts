import { EFFECT_LIMITS } from '#shared/extensions/editor/parameters/effects.ts'
import { PHOTO_LIMITS } from '#shared/extensions/editor/parameters/photo.ts'
import type { ToneAdjustment, ToneKind } from '#shared/extensions/editor/parameters/types.ts'
import { clamp } from '#shared/kit/values.ts'
import type { Layer, LayerAdjustment } from '../document/types.ts'

/** Each pixel's new colour depends on nothing but its old one. */
const POINTWISE: readonly ToneKind[] = ['exposure', 'levels', 'curves', 'gradientMap', 'hueSaturation']

export const isPointwise = ({ kind }: ToneAdjustment): boolean => POINTWISE.includes(kind)

export const activeAdjustments = ({ adjustments }: Pick<Layer, 'adjustments'>): readonly LayerAdjustment[] =>
  adjustments.filter((each) => each.enabled)

/** The lengths among the parameters, which shrink with a smaller copy of the picture. */
const LENGTHS: { readonly [Kind in ToneKind]?: readonly (readonly [name: string, least: number])[] } = {
  motionBlur: [['distance', 0]],
  grain: [['size', 0.25]],
  // No length, but single pixels of noise average out just so.
  noise: [['amount', 0]],
  halftone: [['size', 2]],
  toneGradient: [
    ['size', 2],
    ['width', 1],
    ['height', 1],
  ],
  paperTexture: [['scale', 0.25]],
  glow: [['radius', 0]],
}

export function shrunkAdjustment(adjustment: ToneAdjustment, factor: number): ToneAdjustment {
  const lengths = LENGTHS[adjustment.kind]
  if (!lengths || factor === 1) return adjustment
  const parameters: Record<string, unknown> = { ...adjustment.parameters }
  for (const [name, least] of lengths) parameters[name] = Math.max(least, (parameters[name] as number) / factor)
  return { kind: adjustment.kind, parameters } as unknown as ToneAdjustment
}

const LIMITS: { readonly [kind: string]: { readonly [name: string]: readonly [number, number] } } = {
  ...PHOTO_LIMITS,
  ...EFFECT_LIMITS,
}

/** The same look on a layer whose pixels have become more or fewer by these factors, as far as the limits allow. */
export function resizedAdjustment(adjustment: ToneAdjustment, x: number, y: number): ToneAdjustment {
  const lengths = LENGTHS[adjustment.kind]
  if (!lengths || adjustment.kind === 'noise') return adjustment
  const parameters: Record<string, unknown> = { ...adjustment.parameters }
  for (const [name] of lengths) {
    const factor = name === 'width' ? x : name === 'height' ? y : Math.sqrt(x * y)
    const [least, most] = LIMITS[adjustment.kind]![name]!
    parameters[name] = clamp(Number(((parameters[name] as number) * factor).toFixed(2)), least, most)
  }
  return { kind: adjustment.kind, parameters } as unknown as ToneAdjustment
}
