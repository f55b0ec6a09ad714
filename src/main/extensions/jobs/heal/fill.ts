import { chanceOf } from '#shared/extensions/editor/pixels/tones/chance.ts'
import { even } from './even.ts'
import { anyDonor, DONOR, type Level, levelsOf, PATCH, patchesOf, TORN } from './levels.ts'
import { compare, improve, type Matches } from './match.ts'
import { peel } from './peel.ts'
import { depthsOf, vote, votersOf } from './vote.ts'

/** The work begins this many levels before the last, where the gap is still a few pixels wide. */
const FIRST_STEPS = 3
/** From the finest level on: how often the gap is filled anew, how often matches are improved for it, and how far off. */
const EFFORTS = [
  { fillings: 2, rounds: 2, reach: 8 },
  { fillings: 4, rounds: 4, reach: Infinity },
  { fillings: 12, rounds: 4, reach: Infinity },
] as const
/** A level with many patches gets fewer fillings, and one with more than these keeps what the coarser one has found. */
const MAX_COMPARED = 500_000
/** How many patches have a say in the end: few, so that the result is as sharp as the rest. */
const [USUAL_BLUR, LAST_BLUR] = [1, 0.1]

interface Filled {
  readonly level: Level
  readonly patches: Uint8Array
  readonly matches: Matches
}

export const countTorn = (patches: Uint8Array): number =>
  patches.reduce((count, patch) => count + Number(patch === TORN), 0)

/** Fills the gap from coarse to fine: first what belongs where, then its details. */
export function fill(full: Level, seed: number): void {
  const chance = chanceOf(seed)
  const levels = levelsOf(full)
  let coarser: Filled | null = null
  for (let index = Math.max(0, levels.length - 1 - FIRST_STEPS); index >= 0; index--) {
    const level = levels[index]!
    const patches = patchesOf(level)
    if (!patches.includes(DONOR)) {
      coarser = null
      continue
    }
    const matches = firstMatches(level, patches, coarser, chance)
    const depths = depthsOf(level)
    const voters = votersOf(level, matches, depths, USUAL_BLUR)
    if (coarser) vote(level, voters)
    else peel(level, patches, chance)
    const { fillings, rounds, reach } = EFFORTS[Math.min(index, EFFORTS.length - 1)]!
    const search = { rounds, reach: Math.min(reach, Math.max(level.width, level.height)), chance }
    const affordable = Math.floor(MAX_COMPARED / countTorn(patches))
    for (let filling = 0; filling < Math.min(fillings, affordable); filling++) {
      compare(level, patches, matches)
      improve(level, patches, matches, search)
      vote(level, voters)
    }
    if (index === 0) {
      compare(level, patches, matches)
      const last = votersOf(level, matches, depths, LAST_BLUR)
      vote(level, last)
      even(level, last)
    }
    coarser = { level, patches, matches }
  }
}

/** Takes over what the coarser level has found, and leaves the rest to chance. */
function firstMatches(
  { width, height, gap }: Level,
  patches: Uint8Array,
  coarser: Filled | null,
  chance: () => number,
): Matches {
  const places = new Int32Array(gap.length)
  for (let at = 0; at < gap.length; at++) {
    if (patches[at] !== TORN) continue
    const place = coarser ? inherited(coarser, at % width, Math.floor(at / width), { width, height }) : -1
    places[at] = patches[place] === DONOR ? place : anyDonor(patches, chance)
  }
  return { places, costs: new Float32Array(gap.length) }
}

/** The gap is a little smaller on the coarser level, so that a patch at its rim may have to ask a neighbour there. */
function inherited({ level, patches, matches }: Filled, x: number, y: number, size: { width: number; height: number }) {
  for (const [right, down] of NEIGHBOURS) {
    const column = Math.min((x >> 1) + right, level.width - PATCH)
    const row = Math.min((y >> 1) + down, level.height - PATCH)
    const from = row * level.width + column
    if (column < 0 || row < 0 || patches[from] !== TORN) continue
    const place = matches.places[from]!
    const left = (place % level.width) * 2 + x - column * 2
    const top = Math.floor(place / level.width) * 2 + y - row * 2
    const isInside = left >= 0 && top >= 0 && left <= size.width - PATCH && top <= size.height - PATCH
    if (isInside) return top * size.width + left
  }
  return -1
}

const NEIGHBOURS = [0, 1, -1, 2, -2].flatMap((down) => [0, 1, -1, 2, -2].map((right) => [right, down] as const))
