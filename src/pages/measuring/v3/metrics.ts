/*
 * Turns plain lists of times into the figures of a report, with the maximum and percentiles taken
 * from `frameFigures`.
 */
import type { FrameMetrics, LatencyMetrics } from '#shared/measuring/v3-report.ts'
import { frameFigures } from '../script/frames.ts'

/**
 * The limit itself counts, and the groups overlap: of 50, 100 and 120 ms, three reach 50 and two
 * reach 100.
 */
const countFrom = (limit: number, lengths: readonly number[]) => lengths.filter((length) => length >= limit).length

export function latencyMetrics(latencies: readonly number[]): LatencyMetrics {
  const { maxMs, p50Ms, p95Ms } = frameFigures(latencies)
  return {
    count: latencies.length,
    maxMs,
    p50Ms,
    p95Ms,
    longSamples50: countFrom(50, latencies),
    longSamples100: countFrom(100, latencies),
  }
}

/** Of the times at which the frames began. */
export function frameMetrics(starts: readonly number[]): FrameMetrics {
  // Starts at 0, 16 and 70 give intervals of 16 and 54. Fewer than two starts give none.
  const intervalsMs = starts.slice(1).map((start, index) => start - starts[index]!)
  const { maxMs, p50Ms, p95Ms } = frameFigures(intervalsMs)
  return {
    count: starts.length,
    intervalsMs,
    maxMs,
    p50Ms,
    p95Ms,
    longFrames50: countFrom(50, intervalsMs),
    longFrames100: countFrom(100, intervalsMs),
  }
}
