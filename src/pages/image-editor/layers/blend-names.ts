/*
 * Gives the Chinese name of each blend mode for display; the Record type makes a mode without a
 * name a type error.
 */
import type { BlendMode } from '#shared/extensions/editor/parameters/blend-modes.ts'

export const BLEND_NAMES: Readonly<Record<BlendMode | 'pass-through', string>> = {
  'pass-through': '穿透',
  'source-over': '正常',
  multiply: '正片叠底',
  screen: '滤色',
  overlay: '叠加',
  darken: '变暗',
  lighten: '变亮',
  'color-dodge': '颜色减淡',
  'color-burn': '颜色加深',
  'hard-light': '强光',
  'soft-light': '柔光',
  difference: '差值',
  exclusion: '排除',
  hue: '色相',
  saturation: '饱和度',
  color: '颜色',
  luminosity: '明度',
}
