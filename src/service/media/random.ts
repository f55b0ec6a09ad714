import { createHash } from 'node:crypto'

export interface Random {
  readonly between: (min: number, max: number) => number
  readonly pick: <Item>(items: readonly Item[]) => Item
}

/** The same seed gives the same numbers, and so the same bytes of media. */
export function seededRandom(seed: string): Random {
  let drawn = 0
  function between(min: number, max: number): number {
    drawn += 1
    return min + (createHash('sha256').update(`${seed}:${drawn}`).digest().readUInt32BE() / 2 ** 32) * (max - min)
  }
  return { between, pick: (items) => items[Math.floor(between(0, items.length))]! }
}
