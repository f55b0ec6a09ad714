/*
 * Holds the measures, colours' shares and forces for two versions of the particle wordmark. Values
 * that depend on the layout are functions of the width or font size, mostly clamped, and the rest
 * are plain numbers. The type comes from the first profile, so a field added there is required in
 * the other as well.
 */
import { clamp } from '#shared/kit/values.ts'

export const LOGIN_WORDMARK = {
  readyClass: 'tle-particles-ready',
  isReadyWithoutParticles: true,
  highestRatio: 1.6,
  // The size drops at the limit: 640 pixels give 86.4, the cap of the first range, while 641 give
  // 64, the floor of the second.
  getFontSize: (width: number) => (width <= 640 ? clamp(0.19 * width, 51.2, 86.4) : clamp(0.08 * width, 64, 112)),
  getRadius: (width: number) => clamp(0.11 * width, 82, 142),
  getHitMargin: (fontSize: number) => Math.max(16, 0.22 * fontSize),
  // Distance between samples in pixels. Over the same ink 1.3 gives about 1.7 times as many
  // particles as 1.7. Without the return type only these three literals would be allowed in other
  // profiles.
  getSamplingStep: (width: number): number => (width <= 900 ? 1.3 : width <= 1600 ? 1.5 : 1.7),
  tones: { goldBelow: 0.16, blueAbove: 0.78 },
  jitter: 0.45,
  dash: { shortest: 1.12, spread: 0.72, stretchByEnergy: 2.05 },
  trail: { alphas: [0.24, 0.18, 0.3], scale: 1.25, scaleByStrength: 2, width: 0.7 },
  sheen: {
    rate: 0.00016,
    // A word 300 pixels wide gives 48.
    getHalfWidth: (wordWidth: number) => clamp(0.16 * wordWidth, 44, 92),
    /** Place and alpha of: where gold begins, gold, white, blue, where blue ends. */
    stops: [
      [0.24, 0],
      [0.4, 0.58],
      [0.51, 0.66],
      [0.64, 0.58],
      [0.82, 0],
    ] as [place: number, alpha: number][],
  },
  motion: {
    driftX: 0.08,
    driftY: 0.07,
    shimmer: 0.18,
    push: 0.62,
    orbit: 0.07,
    drag: 0.012,
    spring: 0.044,
    longestMove: 34,
  },
}

export type WordmarkProfile = typeof LOGIN_WORDMARK

export const WELCOME_WORDMARK: WordmarkProfile = {
  readyClass: 'twp-particles-ready',
  isReadyWithoutParticles: false,
  highestRatio: 1.5,
  getFontSize: (width) => clamp(0.158 * width, 58, 108),
  getRadius: (width) => clamp(0.16 * width, 76, 112),
  getHitMargin: (fontSize) => Math.max(15, 0.2 * fontSize),
  getSamplingStep: (width) => (width <= 520 ? 1.45 : 1.58),
  tones: { goldBelow: 0.14, blueAbove: 0.8 },
  jitter: 0.42,
  dash: { shortest: 1.1, spread: 0.68, stretchByEnergy: 1.82 },
  trail: { alphas: [0.2, 0.15, 0.25], scale: 1.15, scaleByStrength: 1.8, width: 0.68 },
  sheen: {
    rate: 0.00014,
    getHalfWidth: (wordWidth) => clamp(0.15 * wordWidth, 40, 84),
    stops: [
      [0.27, 0],
      [0.42, 0.42],
      [0.51, 0.52],
      [0.62, 0.44],
      [0.8, 0],
    ],
  },
  motion: {
    driftX: 0.07,
    driftY: 0.06,
    shimmer: 0.16,
    push: 0.52,
    orbit: 0.06,
    drag: 0.01,
    spring: 0.046,
    longestMove: 30,
  },
}
