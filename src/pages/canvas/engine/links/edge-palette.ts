/**
 * Supplies the colours and alphas of links and their moving lights, together with the options that
 * adjust those lights. An option left out falls back to a default in the code that paints.
 */
export type Rgb = readonly [red: number, green: number, blue: number]

const edgeMotionColors: readonly Rgb[] = [
  [92, 132, 255],
  [104, 196, 255],
  [170, 240, 236],
]

export const EDGE_PALETTE = Object.freeze({
  edgeIdle: '#c3c9d4',
  edgeUnrelated: '#8d94a1',
  edgeSelected: '#dfe8f5',
  edgeSelectedDetail: '#ffffff',
  edgeRuntime: '#e6efff',
  edgeRuntimeHead: '#9cc3ff',
  edgeMotionColors,
  relatedAlpha: 0.6,
  selectedAlpha: 0.95,
})

/** How motion steps back while the user moves the view or nodes. */
export interface MotionFade {
  readonly fadeOutMs?: number
  readonly fadeInMs?: number
  readonly resumeDelayMs?: number
}

export interface FlowAppearance {
  /** At least two stops, from tail to head. */
  readonly colors?: readonly Rgb[]
  readonly peak?: number
  readonly softness?: number
  readonly coreAlpha?: number
  readonly bodyAlpha?: number
  /**
   * The share of white in the core, counted only when `colors` is given.
   */
  readonly coreWhiteMix?: number
  readonly coreWidth?: number
  readonly bodyWidth?: number
  readonly interaction?: MotionFade
}

/**
 * Naming `colors` matters although they equal the palette's: without them `trailRgb` greys the
 * body and gives the core a plain colour.
 */
export const DEFAULT_FLOW_APPEARANCE: FlowAppearance = Object.freeze({ colors: edgeMotionColors, bodyAlpha: 0.3 })
