// The parameters of the image editor's operations. Each family's ranges and checks stand in the file of its name.

export type ChannelName = 'rgb' | 'red' | 'green' | 'blue'

/**
 * The black and white fields count in byte values. Black 0, white 255, gamma 1 and outputs 0 and
 * 255 leave a channel as it was.
 */
export interface LevelsChannel {
  readonly black: number
  readonly white: number
  readonly gamma: number
  readonly outputBlack: number
  readonly outputWhite: number
}

/**
 * The unit depends on the use: on a curve both run from 0 to 1, x going in and y coming out, while
 * the corners of a `quad` are in pixels of the source.
 */
export interface Point {
  readonly x: number
  readonly y: number
}

/**
 * In a valid gradient the first position is exactly 0 and the last exactly 1.
 */
export interface GradientStop {
  readonly position: number
  readonly color: string
}

/**
 * The same seed has to give the same picture again, or previews and repeated runs would differ.
 */
type Seeded<Fields extends string> = Readonly<Record<Fields | 'seed', number>>

interface Screen {
  readonly size: number
  readonly angle: number
  readonly shape: 'round' | 'line' | 'square'
  readonly ink: string
  readonly paper: string
}

/**
 * The keys are the one source of the kinds: `ToneKind` and `ToneAdjustment` are both derived from
 * them, so a new adjustment starts with an entry here.
 */
export interface ToneParameters {
  readonly exposure: Readonly<Record<'stops' | 'offset' | 'gamma', number>>
  readonly levels: Readonly<Record<ChannelName, LevelsChannel>>
  readonly curves: Readonly<Record<ChannelName, readonly Point[]>>
  readonly gradientMap: { readonly stops: readonly GradientStop[] }
  readonly hueSaturation: Readonly<Record<'hue' | 'saturation' | 'lightness', number>>
  readonly photoDevelop: Readonly<
    Record<
      | 'temperature'
      | 'tint'
      | 'exposure'
      | 'contrast'
      | 'highlights'
      | 'shadows'
      | 'whites'
      | 'blacks'
      | 'texture'
      | 'clarity'
      | 'dehaze'
      | 'vibrance'
      | 'saturation',
      number
    >
  >
  /**
   * The angle is in degrees and y grows downwards, so 90 is vertical and 30 runs along (0.87,
   * 0.5).
   */
  readonly motionBlur: Readonly<Record<'angle' | 'distance', number>>
  readonly lens: { readonly amount: number }
  readonly grain: Seeded<'amount' | 'size'>
  readonly noise: Seeded<'amount'>
  readonly threshold: {
    readonly level: number
    readonly ink: string
    readonly paper: string
    readonly keepAlpha: boolean
  }
  readonly halftone: Screen
  readonly toneGradient: Screen & Readonly<Record<'start' | 'end' | 'direction' | 'width' | 'height', number>>
  readonly paperTexture: Seeded<'amount' | 'scale'> & { readonly style: 'paper' | 'toner' | 'fibers' }
  readonly glow: Readonly<Record<'threshold' | 'radius' | 'strength', number>>
}

export type ToneKind = keyof ToneParameters
/**
 * Builds one pair for each kind and then takes their union, so that testing `kind` also narrows
 * `parameters`. An interface with two independent fields would let 'exposure' carry the parameters
 * of 'lens'.
 */
export type ToneAdjustment<Kind extends ToneKind = ToneKind> = {
  readonly [Name in Kind]: { readonly kind: Name; readonly parameters: ToneParameters[Name] }
}[Kind]

/**
 * For a floor shadow `stretch` is a share of the layer's height: 0.25 makes a layer of 40 rows
 * cast one of 10.
 */
export interface ShadowParameters {
  readonly mode: 'drop' | 'floor'
  readonly offsetX: number
  readonly offsetY: number
  readonly blur: number
  readonly opacity: number
  readonly color: string
  readonly stretch: number
}

interface SketchSize {
  readonly width: number
  readonly height: number
}

interface CleanedPaper extends SketchSize {
  readonly radius: number
  readonly strength: number
}

/**
 * The inner union ties `color` to the custom mode: line art in 'original' or 'black' has no colour
 * to give.
 */
export type SketchParameters =
  | (SketchSize & { readonly kind: 'rectify'; readonly quad: readonly [Point, Point, Point, Point] })
  | (CleanedPaper & { readonly kind: 'clean' })
  | (CleanedPaper & { readonly kind: 'lineart'; readonly threshold: number; readonly gain: number } & (
        | { readonly colorMode: 'original' | 'black' }
        | { readonly colorMode: 'custom'; readonly color: string }
      ))

export type BrushTip =
  | { readonly kind: 'round' | 'square' | 'diamond' | 'star' }
  | { readonly kind: 'image'; readonly width: number; readonly height: number; readonly alpha: string }

export interface BrushSettings {
  readonly size: number
  readonly hardness: number
  readonly opacity: number
  readonly flow: number
  readonly spacing: number
  readonly angle: number
  readonly tip: BrushTip
}

/**
 * The literal 1 lets code tell a library of another layout by its `version`; `revision` may be any
 * number.
 */
export interface BrushLibrary {
  readonly version: 1
  readonly revision: number
  readonly presets: readonly { readonly id: string; readonly name: string; readonly settings: BrushSettings }[]
}
