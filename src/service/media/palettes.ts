/**
 * Holds the colour schemes of the landscapes, each with the prompt words that call for it, and
 * blends colours between them. The drawing code takes the first entry whose words occur in the
 * prompt, then mixes `far` and `near` to shade what lies between the horizon and the front.
 */
export interface Palette {
  /** Prompts with one of these words get this palette. */
  readonly words: RegExp
  /** From the top down to the horizon. */
  readonly sky: readonly [string, string, string]
  readonly light: string
  readonly far: string
  readonly near: string
  /**
   * Puts stars in place of the clouds and leaves out the birds.
   */
  readonly starry?: true
}

/**
 * Order matters: “sunset in winter” gets the dusk colours, which stand before the snow. The
 * expressions carry no `g` flag, since `test` would then remember its position between prompts.
 */
export const PALETTES: readonly Palette[] = [
  {
    words: /极光|aurora/i,
    sky: ['#061229', '#0f4c5c', '#5fd3a6'],
    light: '#e8fff4',
    far: '#2a7f7a',
    near: '#04141f',
    starry: true,
  },
  {
    words: /霓虹|赛博|未来|neon|cyber/i,
    sky: ['#12083a', '#5b2387', '#ff6fa5'],
    light: '#ffe3c2',
    far: '#93408f',
    near: '#0e0827',
    starry: true,
  },
  {
    words: /夜|月|星|night|moon|star/i,
    sky: ['#070d2b', '#1f3470', '#7593cf'],
    light: '#fdf6dd',
    far: '#4862a3',
    near: '#080e26',
    starry: true,
  },
  {
    words: /黄昏|夕|日落|晚霞|sunset|dusk/i,
    sky: ['#35306b', '#d8657a', '#ffc481'],
    light: '#fff3cf',
    far: '#d07a7f',
    near: '#261838',
  },
  {
    words: /雪|冬|冰|snow|winter/i,
    sky: ['#6f9fd0', '#b9d5ec', '#fbeee6'],
    light: '#ffffff',
    far: '#c3d5ea',
    near: '#2c4a73',
  },
  {
    words: /秋|沙|金|autumn|desert/i,
    sky: ['#4f8fa8', '#ecc9a0', '#ffe7b8'],
    light: '#fffaf0',
    far: '#eeb27a',
    near: '#6e2c22',
  },
  {
    words: /春|樱|花|spring|flower/i,
    sky: ['#8fa6e0', '#f0bfd6', '#ffeadb'],
    light: '#fffdf6',
    far: '#dba9c9',
    near: '#4a3569',
  },
  {
    words: /雾|竹|雨|水墨|森林|mist|forest/i,
    sky: ['#7fb5b2', '#cbe3d3', '#f7f2d9'],
    light: '#fffef2',
    far: '#a3c9b6',
    near: '#123c3b',
  },
  {
    words: /晨|日出|黎明|dawn|morning/i,
    sky: ['#4a73b8', '#e7b3b5', '#ffe2ad'],
    light: '#fffbe8',
    far: '#b9a0bd',
    near: '#20305a',
  },
]

/** The colour that lies `share` of the way between two colours of the form #rrggbb. */
export function mix(from: string, to: string, share: number): string {
  const channel = (colour: string, at: number) => Number.parseInt(colour.slice(at, at + 2), 16)
  // Half way from #000000 to #ffffff each channel is 127.5, rounded to 128, which gives #808080.
  // Keep `share` within 0 to 1, as `Buffer.from` keeps only the low byte.
  const mixed = [1, 3, 5].map((at) => Math.round(channel(from, at) * (1 - share) + channel(to, at) * share))
  return `#${Buffer.from(mixed).toString('hex')}`
}
