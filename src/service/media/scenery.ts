/*
 * Draws a landscape as a string of SVG elements, painted from back to front. `drawScenery` fixes
 * horizon, sun and palette in a `Stage`, paints the sky, and lets one scene cover the part below
 * it. All helpers draw from the same `Random`, one number after another, so adding, removing or
 * reordering a draw changes everything that follows for a given seed. Y grows downwards, so a
 * higher point has a smaller value.
 */
import { mix, type Palette, PALETTES } from './palettes.ts'
import type { Random } from './random.ts'

// Layered landscapes as SVG elements. The shorter side of the stage is always 1000 units long.

export interface StageSize {
  readonly width: number
  readonly height: number
}

interface Stage extends StageSize {
  readonly random: Random
  readonly palette: Palette
  readonly horizon: number
  readonly sun: { readonly x: number; readonly y: number; readonly radius: number }
}

type Outline = (x: number) => number

/**
 * Rounds the count, so callers may pass a fraction such as an area divided by a density.
 */
const repeat = (count: number, draw: (index: number) => string) =>
  Array.from({ length: Math.round(count) }, (_, index) => draw(index)).join('')

function verticalGradient(id: string, colours: readonly string[]): string {
  // Needs at least two colours, as a single one would divide zero by zero.
  const stops = colours.map(
    (colour, index) => `<stop offset="${index / (colours.length - 1)}" stop-color="${colour}"/>`,
  )
  return `<linearGradient id="${id}" x2="0" y2="1">${stops.join('')}</linearGradient>`
}

function glow(id: string, colour: string): string {
  const stop = (offset: number, opacity: number) =>
    `<stop offset="${offset}" stop-color="${colour}" stop-opacity="${opacity}"/>`
  return `<radialGradient id="${id}">${stop(0, 0.7)}${stop(0.35, 0.24)}${stop(0.7, 0.06)}${stop(1, 0)}</radialGradient>`
}

function stars({ width, horizon, random: { between } }: Stage): string {
  // The count follows the area of the sky: 1600 by 640 units give 228 stars.
  return repeat((width * horizon) / 4500, () => {
    const y = between(0, horizon)
    // Stars fade towards the horizon; half way down the sky they have half their opacity.
    const opacity = between(0.3, 1) * (1 - y / horizon)
    return `<circle cx="${between(0, width)}" cy="${y}" r="${between(0.7, 2.2)}" fill="#fff" opacity="${opacity}"/>`
  })
}

function birds({ width, horizon, palette, random: { between } }: Stage): string {
  const [x, y] = [between(0.2, 0.8) * width, between(0.25, 0.45) * horizon]
  const flock = repeat(between(3, 6), (index) => {
    const place = `translate(${x + index * 42} ${y + between(-40, 40)}) rotate(${between(-14, 14)})`
    return `<path transform="${place} scale(${between(0.6, 1.1)})" d="M-15-4Q-6-9 0 1Q6-9 15-4Q6-5 0 4Q-6-5-15-4"/>`
  })
  return `<g fill="${palette.near}" opacity=".6">${flock}</g>`
}

function sky(stage: Stage): string {
  const { width, height, horizon, palette, sun } = stage
  const { between } = stage.random
  const clouds = repeat(9, () => {
    const place = `cx="${between(0, width)}" cy="${between(0.15, 0.9) * horizon}"`
    return `<ellipse ${place} rx="${between(220, 520)}" ry="${between(16, 46)}" fill="url(#glow)" opacity=".55"/>`
  })
  // The first rectangle fills the whole stage with the lowest sky colour, so no gap shows where a
  // scene leaves the ground open.
  return `${verticalGradient('sky', palette.sky)}${glow('glow', palette.light)}
    <rect width="${width}" height="${height}" fill="${palette.sky[2]}"/>
    <rect width="${width}" height="${horizon}" fill="url(#sky)"/>
    ${palette.starry ? stars(stage) : clouds}
    <circle cx="${sun.x}" cy="${sun.y}" r="${sun.radius * 6}" fill="url(#glow)"/>
    <circle cx="${sun.x}" cy="${sun.y}" r="${sun.radius}" fill="${palette.light}"/>
    ${palette.starry ? '' : birds(stage)}`
}

/** Waves of rising frequency laid over each other; `jagged` folds them into peaks. */
function outline({ between }: Random, base: number, rise: number, shape: 'jagged' | 'rolling'): Outline {
  // The six weights of a jagged line add up to about 1.03 and the two of a rolling one to about
  // 0.82, so the line stays between `base` and roughly `rise` above it.
  const waves = Array.from({ length: shape === 'jagged' ? 6 : 2 }, (_, octave) => ({
    frequency: between(0.0028, 0.0044) * 2.05 ** octave,
    phase: between(0, 2 * Math.PI),
    weight: 0.56 * 0.46 ** octave,
  }))
  // Both forms stay within 0 and 1. The folded sine has a sharp tip wherever the sine crosses
  // zero.
  const lift = (angle: number) => (shape === 'jagged' ? 1 - Math.abs(Math.sin(angle)) : (1 + Math.sin(angle)) / 2)
  return (x) => base - rise * waves.reduce((sum, wave) => sum + wave.weight * lift(x * wave.frequency + wave.phase), 0)
}

function land({ width }: Stage, top: Outline, bottom: number, fill: string): string {
  // The two extra points carry the line past the right edge: a width of 1000 gives 252 points, the
  // last at 1004.
  const points = repeat(width / 4 + 2, (index) => `L${index * 4} ${top(index * 4).toFixed(1)}`)
  return `<path d="M0 ${bottom}${points}V${bottom}Z" fill="${fill}"/>`
}

function pines({ width, random: { between } }: Stage, ground: Outline, size: number, colour: string): string {
  const trees = repeat((width / size) * 2.6, () => {
    const x = between(0, width)
    // The tree is about 100 units tall around its foot, so `size` 30 gives heights of about 15 to
    // 33. The foot is sunk a little below the ground line, where the land painted afterwards hides
    // it.
    const place = `translate(${x} ${ground(x) + size * 0.12}) scale(${(size * between(0.5, 1.1)) / 100})`
    return `<path transform="${place}" d="M0-100l10 28h-5l12 26h-7l15 32H3V6h-6v-20h-22l15-32h-7l12-26h-5z"/>`
  })
  return `<g fill="${colour}">${trees}</g>`
}

/** Ranges from the horizon to the front, each darker than the one behind it and fading into mist at its foot. */
function ranges(stage: Stage, shape: 'jagged' | 'rolling', wooded: boolean): string {
  const { height, horizon, palette, random } = stage
  const count = 5
  return repeat(count, (index) => {
    const depth = index / (count - 1)
    // With the horizon at 640 of 1000, the bases run from about 662 for the farthest range to
    // about 971 for the nearest.
    const base = horizon + (height - horizon) * (0.06 + 0.86 * depth)
    // Even in a wooded scene the two farthest ranges stay bare peaks.
    const isWood = wooded && index >= 2
    const top = outline(
      random,
      base,
      shape === 'jagged' && !isWood ? 330 - 130 * depth : 150,
      isWood ? 'rolling' : shape,
    )
    const colour = mix(palette.far, palette.near, depth ** 1.15)
    // Mist is strongest at the back, with a share of 0.55, and gone at the front.
    const mist = mix(colour, palette.sky[2], 0.55 * (1 - depth))
    // Each range needs a gradient id of its own, since all of them share one document. The pines
    // come before the land so that it covers their feet.
    return (
      verticalGradient(`range${index}`, [colour, mist, mist]) +
      (isWood ? pines(stage, top, 30 + 110 * depth ** 2, colour) : '') +
      land(stage, top, height, `url(#range${index})`)
    )
  })
}

function water({ width, height, horizon, palette, sun, random: { between } }: Stage): string {
  const glints = repeat(110, (index) => {
    // The power crowds the glints near the horizon: a draw of 0.5 becomes about 0.31.
    const depth = between(0, 1) ** 1.7
    // Two of three glints lie below the sun, in a path that widens towards the front.
    const onSunPath = index % 3 > 0
    const x = onSunPath ? sun.x + between(-1, 1) * sun.radius * (0.7 + 1.8 * depth) : between(0, width)
    const shape = `rx="${between(14, 50) * (1 + 1.6 * depth)}" ry="${0.9 + 2.2 * depth}"`
    const opacity = (onSunPath ? 0.6 : 0.16) * (1 - 0.75 * depth)
    return `<ellipse cx="${x}" cy="${horizon + 4 + depth * (height - horizon)}" ${shape} opacity="${opacity}"/>`
  })
  const colours = [mix(palette.sky[2], palette.far, 0.4), mix(palette.sky[1], palette.near, 0.45), palette.near]
  return `${verticalGradient('water', colours)}
    <rect y="${horizon}" width="${width}" height="${height - horizon}" fill="url(#water)"/>
    <g fill="${palette.light}">${glints}</g>`
}

function coast(stage: Stage): string {
  const { width, height, horizon, palette, random } = stage
  // The outline's base lies 30 units below the horizon, so the land dips under in places and
  // leaves bays; the water, painted later, hides what is below.
  const shore = (rise: number, depth: number) =>
    land(stage, outline(random, horizon + 30, rise, 'jagged'), horizon + 1, mix(palette.far, palette.near, depth))
  // The boat's place is drawn before the shores take their numbers, although the boat is painted
  // last.
  const place = `translate(${random.between(0.25, 0.75) * width} ${horizon + (height - horizon) * 0.36})`
  const boat = `<g transform="${place}" fill="${palette.near}">
    <path d="M-48 0H52L34 15H-34ZM2-5V-118Q40-66 44-5ZM-4-5V-92Q-22-44-40-5Z"/>
    <ellipse cy="21" rx="60" ry="4" opacity=".3"/></g>`
  return shore(240, 0.05) + shore(130, 0.35) + water(stage) + boat
}

function litWindows({ palette, random: { between } }: Stage, left: number, top: number, width: number, height: number) {
  // A building of 62 by 104 units has 4 columns and 5 rows, of which about three windows in ten
  // are lit.
  const columns = Math.floor((width - 10) / 13)
  return repeat(columns * Math.floor((height - 14) / 18), (index) => {
    if (between(0, 1) > 0.3) return ''
    const place = `x="${left + 8 + (index % columns) * 13}" y="${top + 12 + Math.floor(index / columns) * 18}"`
    return `<rect ${place} width="6" height="8" fill="${palette.light}" opacity="${between(0.3, 0.9)}"/>`
  })
}

function skyline(stage: Stage): string {
  const { horizon, palette } = stage
  const { between } = stage.random
  const rows = repeat(3, (row) => {
    const colour = mix(palette.far, palette.near, 0.08 + row * 0.4)
    let buildings = ''
    // Starts left of the stage so that the edge may cut a building. Every turn moves on by at
    // least 44 units, so the loop ends.
    for (let left = between(-40, 0); left < stage.width;) {
      // Squaring makes tall buildings rare. The greatest height falls from 340 in the back row to
      // 280 and 220, which keeps the rows behind visible.
      const [width, height] = [between(44, 92), 50 + between(0, 1) ** 2 * (290 - row * 60)]
      const top = horizon - height
      // One unit of overlap to the right and below closes hairline gaps.
      buildings += `<path d="M${left} ${top}h${width + 1}V${horizon + 1}H${left}z" fill="${colour}"/>`
      if (height > 200) buildings += `<path d="M${left + width / 2 - 3} ${top + 1}l3-46 3 46z" fill="${colour}"/>`
      // The farthest row stays dark.
      if (row > 0) buildings += litWindows(stage, left, top, width, height)
      left += width + between(0, row * 12)
    }
    return buildings
  })
  return rows + water(stage)
}

/**
 * The first match wins, so “forest by the lake” becomes a coast.
 */
const SCENES: readonly { readonly words: RegExp; readonly draw: (stage: Stage) => string }[] = [
  { words: /城|街|楼|都市|city|street/i, draw: skyline },
  { words: /海|湖|江|河|船|岛|sea|lake|ocean|boat/i, draw: coast },
  { words: /林|树|松|竹|forest|tree/i, draw: (stage) => ranges(stage, 'jagged', true) },
  { words: /沙|丘|草原|田|desert|hill|field/i, draw: (stage) => ranges(stage, 'rolling', false) },
  { words: /山|峰|谷|mountain/i, draw: (stage) => ranges(stage, 'jagged', false) },
]

/** Words of the prompt choose the landscape and its light; chance chooses the rest. */
export function drawScenery(size: StageSize, prompt: string, random: Random): string {
  // A prompt that names nothing costs one draw, and a match costs none, so the numbers after it
  // differ.
  const named = <Choice extends { readonly words: RegExp }>(choices: readonly Choice[]) =>
    choices.find((choice) => choice.words.test(prompt)) ?? random.pick(choices)
  const horizon = size.height * random.between(0.6, 0.68)
  const sun = {
    x: size.width * random.between(0.22, 0.78),
    y: horizon - random.between(230, 350),
    radius: random.between(48, 84),
  }
  const stage = { ...size, random, palette: named(PALETTES), horizon, sun }
  // The sky must come first, both to lie behind the scene and to take its random numbers before
  // it.
  return sky(stage) + named(SCENES).draw(stage)
}
