import type { FrameFigures } from '#shared/measuring/spatial-evidence.ts'

export const nextFrame = (): Promise<number> => new Promise((resolve) => requestAnimationFrame(resolve))

/** When the frame began that the page is working on. Work between two frames belongs to the earlier one. */
export const frameStart = (): number => Number(document.timeline.currentTime)

/** The length of every frame in milliseconds, in any order. */
export function frameFigures(lengths: readonly number[]): FrameFigures {
  const sorted = lengths.toSorted((a, b) => a - b)
  const percentile = (share: number) => sorted[Math.ceil(sorted.length * share) - 1] ?? 0
  const longerThan = (limit: number) => sorted.filter((length) => length > limit).length
  return {
    p50Ms: percentile(0.5),
    p95Ms: percentile(0.95),
    p99Ms: percentile(0.99),
    maxMs: sorted.at(-1) ?? 0,
    stalls: { over50Ms: longerThan(50), over100Ms: longerThan(100), over500Ms: longerThan(500) },
  }
}
