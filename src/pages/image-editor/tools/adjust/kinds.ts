// The kinds of adjustment as the user meets them: their names, what they begin with, and their sliders.

import { EFFECT_LIMITS } from '#shared/extensions/editor/parameters/effects.ts'
import { PHOTO_LIMITS } from '#shared/extensions/editor/parameters/photo.ts'
import { TONE_LIMITS } from '#shared/extensions/editor/parameters/tone.ts'
import type { LevelsChannel, Point, ToneKind, ToneParameters } from '#shared/extensions/editor/parameters/types.ts'
import { clamp } from '#shared/kit/values.ts'
import type { Size } from '../../document/types.ts'

/**
 * One slider for one number of an adjustment. The name is the key under which PlainFields reads
 * and writes the value, while min, max and step are in the units of the slider, so the limits are
 * already multiplied by scale. A stored value is multiplied by scale to be shown and divided by it
 * again before it is written back.
 */
export interface NumberControl {
  readonly name: string
  readonly label: string
  readonly min: number
  readonly max: number
  readonly step: number
  readonly unit: string
  /** What one of the parameter is on the slider. */
  readonly scale: number
  /** As of a `Slider`. */
  readonly bend: number
}

/**
 * What the panel needs to know of one kind. The name ties begin to the parameters of that same
 * kind, so values of another shape do not compile. Kinds whose values are not plain numbers, such
 * as curves, leave numbers empty.
 */
interface Kind<Name extends ToneKind> {
  readonly label: string
  readonly family: 'tone' | 'photo' | 'effect'
  /** Sizes are chosen so that the effect is seen on a picture of this size. */
  readonly begin: (size: Size) => ToneParameters[Name]
  readonly numbers: readonly NumberControl[]
}

type Options = Partial<Pick<NumberControl, 'step' | 'unit' | 'scale' | 'bend'>>

/** Sliders with the ranges of the parameters. */
const slidersFor =
  <Name extends string>(limits: Readonly<Record<Name, readonly [number, number]>>) =>
  (name: Name, label: string, options: Options = {}): NumberControl => {
    // The limits are held in units of the parameter, so both ends are scaled here: with a scale of
    // 100, a limit of 0.5 becomes 50 on the slider.
    const scale = options.scale ?? 1
    const [min, max] = limits[name].map((end) => end * scale) as [number, number]
    // The options are spread last so that they replace the defaults for step, unit and bend. Name,
    // label and range cannot be replaced this way, because Options does not include them.
    return { name, label, min, max, step: 1, unit: '', scale, bend: 1, ...options }
  }

/**
 * For parameters held as fractions: a stored 0.25 is shown as 25 %, and 40 on the slider is stored
 * as 0.4.
 */
const PERCENT = { scale: 100, unit: '%' } as const
const FINE = { step: 0.01 } as const
const PIXELS = { unit: 'px' } as const

/** Half a turn either way reaches every direction. */
const turn = (name: string, label: string): NumberControl => ({
  name,
  label,
  min: -180,
  max: 180,
  step: 1,
  unit: '°',
  scale: 1,
  bend: 1,
})

const longerSide = ({ width, height }: Size): number => Math.max(width, height)
/**
 * A starting length in proportion to the longer side, in whole pixels and kept between least and
 * most. With part 160 and limits 4 and 32, a side of 4000 gives 25, and a side of 400 gives 3,
 * which is raised to 4.
 */
const lengthFor = (size: Size, part: number, least: number, most: number): number =>
  clamp(Math.round(longerSide(size) / part), least, most)

/**
 * A whole number from 0 to 4294967295. It is stored with the parameters, so the seed stays the
 * same until a new one is asked for.
 */
export const newSeed = (): number => crypto.getRandomValues(new Uint32Array(1))[0]!

/**
 * The two ends of a straight line on which output equals input, the starting curve of each
 * channel.
 */
export const STRAIGHT: readonly Point[] = [
  { x: 0, y: 0 },
  { x: 1, y: 1 },
]
/**
 * Levels that map the full range onto itself. LevelsFields compares a channel with this value to
 * disable its reset button, and writes it back when the button is pressed.
 */
export const ALL_LEVELS: LevelsChannel = { black: 0, white: 255, gamma: 1, outputBlack: 0, outputWhite: 255 }

/**
 * All four channels hold the very same object, not copies. A change must therefore put a new
 * object in place of the old one, since writing into one channel would alter the others and the
 * shared constant too.
 */
const eachChannel = <Value>(value: Value) => ({ rgb: value, red: value, green: value, blue: value })

const exposure = slidersFor(TONE_LIMITS.exposure)
const hue = slidersFor(TONE_LIMITS.hueSaturation)
const develop = slidersFor(PHOTO_LIMITS.photoDevelop)
/**
 * The starting screen shared by halftone and toneGradient. The const assertion keeps the shape as
 * the literal 'round' instead of a plain string, which the parameter types would not take.
 */
const screen = (size: Size) =>
  ({ size: lengthFor(size, 160, 4, 32), angle: 45, shape: 'round', ink: '#1d2126', paper: '#ffffff' }) as const

/**
 * The mapped type demands an entry for each ToneKind, so a kind added to the union does not
 * compile until it is described here. PlainFields draws the sliders in the order in which numbers
 * lists them.
 */
export const KINDS: { readonly [Name in ToneKind]: Kind<Name> } = {
  exposure: {
    label: '曝光',
    family: 'tone',
    begin: () => ({ stops: 0, offset: 0, gamma: 1 }),
    numbers: [
      exposure('stops', '曝光', FINE),
      exposure('offset', '位移', FINE),
      exposure('gamma', '灰度系数', { ...FINE, bend: 2.4 }),
    ],
  },
  levels: { label: '色阶', family: 'tone', begin: () => eachChannel(ALL_LEVELS), numbers: [] },
  curves: { label: '曲线', family: 'tone', begin: () => eachChannel(STRAIGHT), numbers: [] },
  gradientMap: {
    label: '渐变映射',
    family: 'tone',
    // Two colours at the ends of the range from 0 to 1, a dark blue and a pale cream. Stops are a
    // list and not single numbers, so this kind has no sliders here.
    begin: () => ({
      stops: [
        { position: 0, color: '#1b1f3b' },
        { position: 1, color: '#ffe9c9' },
      ],
    }),
    numbers: [],
  },
  hueSaturation: {
    label: '色相与饱和度',
    family: 'tone',
    begin: () => ({ hue: 0, saturation: 0, lightness: 0 }),
    numbers: [hue('hue', '色相', { unit: '°' }), hue('saturation', '饱和度'), hue('lightness', '明度')],
  },
  photoDevelop: {
    label: '照片显影',
    family: 'photo',
    begin: () => ({
      temperature: 0,
      tint: 0,
      exposure: 0,
      contrast: 0,
      highlights: 0,
      shadows: 0,
      whites: 0,
      blacks: 0,
      texture: 0,
      clarity: 0,
      dehaze: 0,
      vibrance: 0,
      saturation: 0,
    }),
    numbers: [
      develop('temperature', '色温'),
      develop('tint', '色调'),
      develop('exposure', '曝光', FINE),
      develop('contrast', '对比度'),
      develop('highlights', '高光'),
      develop('shadows', '阴影'),
      develop('whites', '白色'),
      develop('blacks', '黑色'),
      develop('texture', '纹理'),
      develop('clarity', '清晰度'),
      develop('dehaze', '去雾'),
      develop('vibrance', '自然饱和'),
      develop('saturation', '饱和度'),
    ],
  },
  motionBlur: {
    label: '动感模糊',
    family: 'photo',
    // One sixtieth of the longer side: 3000 pixels give a distance of 50. Sides under about 480
    // stay at 8, and those over about 5760 at 96.
    begin: (size) => ({ angle: 0, distance: lengthFor(size, 60, 8, 96) }),
    numbers: [turn('angle', '角度'), slidersFor(PHOTO_LIMITS.motionBlur)('distance', '距离', { ...PIXELS, bend: 2 })],
  },
  lens: {
    label: '镜头畸变',
    family: 'photo',
    begin: () => ({ amount: 0.25 }),
    numbers: [slidersFor(PHOTO_LIMITS.lens)('amount', '凸起', PERCENT)],
  },
  grain: {
    label: '胶片颗粒',
    family: 'photo',
    // The seed is drawn inside begin and not once for the module, so each new grain gets a number
    // of its own.
    begin: () => ({ amount: 0.3, size: 1.5, seed: newSeed() }),
    numbers: [
      slidersFor(PHOTO_LIMITS.grain)('amount', '强度', PERCENT),
      slidersFor(PHOTO_LIMITS.grain)('size', '大小', { ...PIXELS, step: 0.25, bend: 3 }),
    ],
  },
  noise: {
    label: '杂色',
    family: 'photo',
    begin: () => ({ amount: 0.2, seed: newSeed() }),
    numbers: [slidersFor(PHOTO_LIMITS.noise)('amount', '强度', PERCENT)],
  },
  threshold: {
    label: '阈值',
    family: 'effect',
    // 128 is about the middle of the levels from 0 to 255.
    begin: () => ({ level: 128, ink: '#000000', paper: '#ffffff', keepAlpha: true }),
    numbers: [slidersFor(EFFECT_LIMITS.threshold)('level', '阈值')],
  },
  halftone: {
    label: '半调网点',
    family: 'effect',
    begin: screen,
    numbers: [slidersFor(EFFECT_LIMITS.halftone)('size', '网点', { ...PIXELS, bend: 2 }), turn('angle', '网角')],
  },
  toneGradient: {
    label: '网点渐变',
    family: 'effect',
    // The paper must come after the spread, because it replaces the opaque white of screen with a
    // fully transparent one. Width and height are kept among the parameters as they were at the
    // beginning, and no slider changes them. The density runs from 0.9 to 0, shown as 90 % and 0
    // %.
    begin: ({ width, height }) => ({
      ...screen({ width, height }),
      paper: '#ffffff00',
      start: 0.9,
      end: 0,
      direction: 90,
      width,
      height,
    }),
    numbers: [
      slidersFor(EFFECT_LIMITS.toneGradient)('size', '网点', { ...PIXELS, bend: 2 }),
      turn('angle', '网角'),
      slidersFor(EFFECT_LIMITS.toneGradient)('start', '起点浓度', PERCENT),
      slidersFor(EFFECT_LIMITS.toneGradient)('end', '终点浓度', PERCENT),
      turn('direction', '方向'),
    ],
  },
  paperTexture: {
    label: '纸张纹理',
    family: 'effect',
    // This scale is a parameter of the texture and has nothing to do with the scale of a
    // NumberControl, which stays at 1 for its slider.
    begin: () => ({ amount: 0.5, scale: 1, seed: newSeed(), style: 'paper' }),
    numbers: [
      slidersFor(EFFECT_LIMITS.paperTexture)('amount', '强度', PERCENT),
      slidersFor(EFFECT_LIMITS.paperTexture)('scale', '大小', { step: 0.25, bend: 3 }),
    ],
  },
  glow: {
    label: '辉光',
    family: 'effect',
    // The radius is a fiftieth of the longer side, so 2000 pixels give 40. A strength of 1 stands
    // at 100 % on its slider.
    begin: (size) => ({ threshold: 0.6, radius: lengthFor(size, 50, 8, 96), strength: 1 }),
    numbers: [
      slidersFor(EFFECT_LIMITS.glow)('threshold', '亮度起点', PERCENT),
      slidersFor(EFFECT_LIMITS.glow)('radius', '半径', { ...PIXELS, bend: 2 }),
      slidersFor(EFFECT_LIMITS.glow)('strength', '强度', PERCENT),
    ],
  },
}
