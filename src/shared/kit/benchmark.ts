/** One line of `npm run bench`: a cost beside a simple baseline measured in the same run. */
export interface Figure {
  readonly name: string
  readonly value: number
  readonly baseline: number
  /** The highest acceptable ratio of value to baseline. */
  readonly limit: number
  /** Milliseconds unless said otherwise. */
  readonly unit?: string
}

/** The default export of every `*.bench.ts` file. */
export type Benchmark = () => readonly Figure[] | Promise<readonly Figure[]>

export function median(samples: readonly number[]): number {
  return samples.toSorted((a, b) => a - b)[Math.floor(samples.length / 2)] ?? 0
}

/** The median time of `rounds` runs, in milliseconds. */
export async function medianTime(rounds: number, work: (round: number) => unknown): Promise<number> {
  const samples: number[] = []
  for (let round = 0; round < rounds; round += 1) {
    const start = performance.now()
    const outcome = work(round)
    if (outcome instanceof Promise) await outcome
    samples.push(performance.now() - start)
  }
  return median(samples)
}

/** The longest time for which the event loop does not turn while the work runs, in milliseconds. */
export async function longestStall(work: () => Promise<unknown>): Promise<number> {
  let longest = 0
  let lastTick = performance.now()
  const ticker = setInterval(() => {
    longest = Math.max(longest, performance.now() - lastTick)
    lastTick = performance.now()
  }, 1)
  await work().finally(() => clearInterval(ticker))
  return longest
}
