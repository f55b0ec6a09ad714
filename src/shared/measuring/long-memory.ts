// Does the page's memory return to its level after long browsing? Two rounds in the same process tell.
import { asList, asRecord, isFiniteNumber, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { LongMemoryRound, LongMemorySummary } from './standard-report.ts'

export const V2_CANVAS_LONG_MEMORY_MODE = 'long-memory'
export const V2_CANVAS_LONG_MEMORY_ROUNDS = 2
export const V2_CANVAS_LONG_MEMORY_BROWSE_MS = 120_000
export const V2_CANVAS_LONG_MEMORY_IDLE_MS = 30_000
/** The end of the browsing, over which memory counts as stable. */
const V2_CANVAS_LONG_MEMORY_STABLE_WINDOW_MS = 30_000
/** A sample may come this much after the browsing. */
const STABLE_WINDOW_GRACE_MS = 1000
/**
 * Count and span are both asked for, since a burst could meet the one and two far-apart samples
 * the other. Twenty samples one second apart span 19 000 ms and still fall short; at that pace it
 * takes 21.
 */
export const V2_CANVAS_LONG_MEMORY_MIN_STABLE_SAMPLES = 20
export const V2_CANVAS_LONG_MEMORY_MIN_STABLE_SPAN_MS = 20_000
export const V2_CANVAS_LONG_MEMORY_MIN_PAN_ZOOM_FRAMES = 1200
export const V2_CANVAS_LONG_MEMORY_RATIO_LIMIT = 1.2

type MemorySource = NonNullable<LongMemoryRound['memorySource']>
/** In the order in which they are tried. */
const SOURCES: readonly (readonly [MemorySource, member: string])[] = [
  ['renderer-private-bytes', 'rendererPrivateBytes'],
  ['renderer-resident-set', 'rendererResidentSetBytes'],
]

const isMeasure = (value: unknown): value is number => isFiniteNumber(value) && value >= 0
const isProcessId = (value: unknown): value is number => Number.isInteger(value) && Number(value) > 0
const isAtLeast = (value: unknown, least: number): value is number => isFiniteNumber(value) && value >= least

/**
 * The input must not be empty; the caller asks for a least number of samples first. An even count
 * averages the middle pair: 10, 20, 40, 90 gives 30.
 */
function median(values: readonly number[]): number {
  const sorted = values.toSorted((a, b) => a - b)
  const middle = sorted.length >> 1
  return sorted.length % 2 === 1 ? sorted[middle]! : (sorted[middle - 1]! + sorted[middle]!) / 2
}

/** Null: this source does not measure the round. */
function summarizeRoundForSource(run: UnknownRecord, samples: readonly unknown[], member: string) {
  const { panZoomDurationMs: browseMs, idleDurationMs: idleMs, measurementDurationMs: endMs } = run
  // A sample lacking this source's figure is dropped and does not spoil the round, so the least
  // counts below apply to what remains.
  const usable = samples.flatMap((sample) => {
    const { atMs, rendererProcessId, sampleKind, [member]: bytes } = asRecord(sample)
    return isMeasure(atMs) && isProcessId(rendererProcessId) && isMeasure(bytes)
      ? [{ atMs, rendererProcessId, sampleKind, bytes }]
      : []
  })
  // Ids are positive, so a falsy one means no usable sample. One usable sample from another
  // process, anywhere in the round, rejects it: figures of two processes cannot be set against
  // each other.
  const rendererProcessId = usable[0]?.rendererProcessId
  if (!rendererProcessId || usable.some((sample) => sample.rendererProcessId !== rendererProcessId)) return null

  if (!isAtLeast(browseMs, V2_CANVAS_LONG_MEMORY_BROWSE_MS)) return null
  // For 120 000 ms of browsing the window runs from 90 000 to 121 000 ms, both ends included.
  const stable = usable.filter(
    ({ atMs }) =>
      atMs >= browseMs - V2_CANVAS_LONG_MEMORY_STABLE_WINDOW_MS && atMs <= browseMs + STABLE_WINDOW_GRACE_MS,
  )
  if (stable.length < V2_CANVAS_LONG_MEMORY_MIN_STABLE_SAMPLES) return null
  // Nothing sorts the samples, so the list has to be in time order for first and last to give the
  // span.
  const stableSampleSpanMs = stable.at(-1)!.atMs - stable[0]!.atMs
  if (stableSampleSpanMs < V2_CANVAS_LONG_MEMORY_MIN_STABLE_SPAN_MS) return null

  if (!isAtLeast(idleMs, V2_CANVAS_LONG_MEMORY_IDLE_MS) || !isFiniteNumber(endMs)) return null
  // The last matching sample wins. With a measurement that ends at 125 000 ms it must come at 155
  // 000 ms or later.
  const idle = usable.findLast(
    ({ atMs, sampleKind }) => sampleKind === 'idle-final' && atMs >= endMs + V2_CANVAS_LONG_MEMORY_IDLE_MS,
  )
  if (!idle) return null
  return {
    rendererProcessId,
    stableSampleCount: stable.length,
    stableSampleSpanMs,
    stableValueBytes: median(stable.map(({ bytes }) => bytes)),
    idle30sBytes: idle.bytes,
    idleSampleAtMs: idle.atMs,
  }
}

function summarizeRound(value: unknown, index: number): LongMemoryRound {
  const { interactionScript, capture } = asRecord(value)
  const script = asRecord(interactionScript)
  const memorySamples = asList(asRecord(capture)['memorySamples'])
  const round = {
    roundIndex: index + 1,
    browseDurationMs: script['panZoomDurationMs'],
    idleDurationMs: script['idleDurationMs'],
    memorySamples,
  }
  // A round takes the first source that passes every check, so figures of two sources are not
  // mixed within it. The two rounds can still end up on different ones, which
  // `expectedLongMemorySummary` looks for.
  for (const [memorySource, member] of SOURCES) {
    const measured = summarizeRoundForSource(script, memorySamples, member)
    if (measured) return { ...round, memorySource, ...measured, status: 'measured' }
  }
  return {
    ...round,
    memorySource: null,
    rendererProcessId: null,
    stableSampleCount: 0,
    stableSampleSpanMs: null,
    stableValueBytes: null,
    idle30sBytes: null,
    idleSampleAtMs: null,
    status: 'unmeasured',
  }
}

function readEnvironmentProcessId(environment: unknown): number | null {
  const { processId } = asRecord(asRecord(asRecord(environment)['renderer'])['memory'])
  return isProcessId(processId) ? processId : null
}

/** What the runs of a report prove. */
export function expectedLongMemorySummary(report: unknown): LongMemorySummary {
  const { runs, environment } = asRecord(report)
  // Runs beyond the second are left out of the summary, though `validateLongMemoryCompletion`
  // still checks their frames.
  const rounds = asList(runs).slice(0, V2_CANVAS_LONG_MEMORY_ROUNDS).map(summarizeRound)
  const environmentRendererProcessId = readEnvironmentProcessId(environment)
  const [first, second] = rounds
  const isSameSource = first?.memorySource === second?.memorySource
  // The environment's id has to match as well, so the figures belong to the process that the
  // report describes.
  const isSameProcess =
    first?.rendererProcessId === second?.rendererProcessId && first?.rendererProcessId === environmentRendererProcessId
  const stable = first?.stableValueBytes ?? 0
  const idle = second?.idle30sBytes ?? null
  // A zero or missing stable level gives no ratio. With 200 MB stable in the first round and 230
  // MB idle in the second the ratio is 1.15, a pass; 250 MB gives 1.25, a fail. Exactly 1.2 still
  // passes.
  const ratio = isSameSource && isSameProcess && stable > 0 && idle !== null ? idle / stable : null
  // With no runs both sources are undefined and so count as the same; asking for `second` first
  // keeps `first!` from being read then.
  return {
    rounds,
    environmentRendererProcessId,
    memorySource: second && isSameSource ? first!.memorySource : null,
    rendererProcessId: second && isSameProcess ? first!.rendererProcessId : null,
    ratio,
    verdict: ratio === null ? 'unmeasured' : ratio <= V2_CANVAS_LONG_MEMORY_RATIO_LIMIT ? 'pass' : 'fail',
  }
}

function approximatelyEqual(left: unknown, right: unknown, tolerance = 1e-9): boolean {
  if (typeof left !== 'number' || typeof right !== 'number') return false
  // The tolerance grows with the larger value but does not fall below 1e-9, so near zero it is
  // absolute. At 200 000 000 bytes it allows 0.2, less than one byte.
  return Math.abs(left - right) <= tolerance * Math.max(1, Math.abs(left), Math.abs(right))
}

const SAMPLE_MEMBERS = [
  'atMs',
  'rendererPrivateBytes',
  'rendererProcessId',
  'rendererResidentSetBytes',
  'rendererUsedHeapBytes',
  'sampleKind',
  'usedJsHeapBytes',
]

/**
 * Order and length count, and the listed members are compared strictly. A member outside the list
 * is ignored.
 */
function sameMemorySamples(left: unknown, right: unknown): boolean {
  if (!Array.isArray(left) || !Array.isArray(right) || left.length !== right.length) return false
  return left.every((sample, index) =>
    SAMPLE_MEMBERS.every((name) => asRecord(sample)[name] === asRecord(right[index])[name]),
  )
}

const isSame = (left: unknown, right: unknown) => left === right || approximatelyEqual(left, right)

/** Every member of the summary, and of its rounds, as the runs prove it. */
function compareMembers(claimed: unknown, expected: object, path: string): readonly string[] {
  // The expected record drives the walk, so a member that only the claim has goes unnoticed.
  // Rounds are compared one level down, under a path such as `longMemory.rounds[0]`.
  return Object.entries(expected).flatMap(([name, value]) => {
    const claim = asRecord(claimed)[name]
    if (name === 'rounds') {
      const rounds = value as readonly object[]
      // A wrong number of rounds is told once, in place of a message for each missing member.
      if (asList(claim).length !== rounds.length) return [`${path}.rounds must contain exactly ${rounds.length}`]
      return rounds.flatMap((round, index) => compareMembers(asList(claim)[index], round, `${path}.rounds[${index}]`))
    }
    const isProven = name === 'memorySamples' ? sameMemorySamples(claim, value) : isSame(claim, value)
    return isProven ? [] : [`${path}.${name} must equal what the runs prove`]
  })
}

/** Whether the page says what its runs prove. That its verdict is no pass is told by the required checks. */
export function validateLongMemoryCompletion(report: unknown, mode: string): readonly string[] {
  const { longMemory, runs, verdicts } = asRecord(report)
  const verdict = asRecord(verdicts)['longMemoryStable']
  if (mode !== V2_CANVAS_LONG_MEMORY_MODE) {
    return (longMemory ?? verdict) === undefined
      ? []
      : [`longMemory is only permitted in the ${V2_CANVAS_LONG_MEMORY_MODE} mode`]
  }
  // Worked out from the runs and the environment, not from the claimed summary, so that the claim
  // is held against the raw samples.
  const expected = expectedLongMemorySummary(report)
  const tooFew = asList(runs).flatMap((run, index) => {
    const { panZoomFrames } = asRecord(asRecord(run)['interactionScript'])
    return isAtLeast(panZoomFrames, V2_CANVAS_LONG_MEMORY_MIN_PAN_ZOOM_FRAMES)
      ? []
      : [`runs[${index}].interactionScript.panZoomFrames must reach ${V2_CANVAS_LONG_MEMORY_MIN_PAN_ZOOM_FRAMES}`]
  })
  return [
    ...tooFew,
    ...(isRecord(longMemory) ? compareMembers(longMemory, expected, 'longMemory') : ['longMemory must be present']),
    ...(verdict === expected.verdict ? [] : [`verdicts.longMemoryStable must equal ${expected.verdict}`]),
  ]
}
