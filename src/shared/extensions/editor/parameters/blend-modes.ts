/** The W3C compositing standard's names, "source-over" for the ordinary mode. */
export const BLEND_MODES = Object.freeze([
  'source-over',
  'multiply',
  'screen',
  'overlay',
  'darken',
  'lighten',
  'color-dodge',
  'color-burn',
  'hard-light',
  'soft-light',
  'difference',
  'exclusion',
  'hue',
  'saturation',
  'color',
  'luminosity',
] as const)
export type BlendMode = (typeof BLEND_MODES)[number]
