import type { ToneAdjustment, ToneKind } from '#shared/extensions/editor/parameters/types.ts'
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
