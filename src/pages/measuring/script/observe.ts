/*
 * Measures what a canvas does while an action runs on it: frame lengths, node work by kind, other
 * drawing work and detail budgets. Three followers hold figures that grow, and each has a `start`
 * that answers its release; `during` starts them around one action and may be called again to add
 * to the same figures. `read` puts them together and joins node work to slow frames by the time a
 * frame began, so both sides must take that time from `frameStart`.
 */
import { resolveNodeKind } from '#shared/canvas/nodes/node-types.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { releaseAll } from '#pages/ui/listeners.ts'
import { CANVAS_PERFORMANCE_SPATIAL_DIAGNOSTIC_KINDS, type DiagnosticKind } from '#shared/measuring/ids.ts'
import {
  CANVAS_PERFORMANCE_SLOW_FRAME_ATTRIBUTION_LIMIT,
  CANVAS_PERFORMANCE_SLOW_FRAME_THRESHOLD_MS,
  type SlowFrameAttribution,
  type SpatialDetailBudget,
  type SpatialDiagnostics,
  type SpatialInteractionMetric,
} from '#shared/measuring/spatial-evidence.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { peakOf, readDetailBudget } from './detail-budget.ts'
import { frameFigures, frameStart, nextFrame } from './frames.ts'

/** What the canvas did while something was done with it. */
export interface Observed {
  readonly metric: SpatialInteractionMetric
  readonly diagnostics: SpatialDiagnostics
  /** The slowest ones, longest first. */
  readonly slowFrameAttributions: readonly SlowFrameAttribution[]
}

const BUCKETS = { paint: 'nodeRenderKinds', build: 'residentMountKinds', evict: 'residentUnmountKinds' } as const
type Tally = Record<(typeof BUCKETS)[keyof typeof BUCKETS], Record<DiagnosticKind, number>>

function createTally(): Tally {
  const zeros = () =>
    Object.fromEntries(CANVAS_PERFORMANCE_SPATIAL_DIAGNOSTIC_KINDS.map((kind) => [kind, 0])) as Record<
      DiagnosticKind,
      number
    >
  // Three separate records: a shared one would count a paint as a mount and an unmount too.
  return { nodeRenderKinds: zeros(), residentMountKinds: zeros(), residentUnmountKinds: zeros() }
}

function followNodes({ session, listen }: MeasuredCanvas) {
  const total = createTally()
  /** By the start of the frame that did the work. */
  const byFrame = new Map<number, Tally>()
  const kindOf = (nodeId: string): DiagnosticKind => {
    const kind = resolveNodeKind(session.sceneStore.getSnapshot().nodesById.get(nodeId))
    // An evicted node may already be gone from the scene; with no kind found it counts as `other`.
    return kind === 'text' ? 'textNode' : (kind ?? 'other')
  }
  const start = () =>
    listen({
      onNodeDisplay(step, nodeId) {
        const [bucket, kind, frame] = [BUCKETS[step], kindOf(nodeId), frameStart()]
        const own = byFrame.get(frame) ?? createTally()
        byFrame.set(frame, own)
        total[bucket][kind] += 1
        own[bucket][kind] += 1
      },
    })
  // A frame in which no node was touched gets zeros, not undefined.
  return { total, ofFrame: (frame: number) => byFrame.get(frame) ?? createTally(), start }
}

function followFrames(canvas: MeasuredCanvas) {
  const frames: { readonly start: number; readonly length: number }[] = []
  const budgets: SpatialDetailBudget[] = []

  function start(): Release {
    let last = frameStart()
    let request = requestAnimationFrame(step)
    // One reading before any frame, so that `read` has a last budget to report once a turn has
    // begun.
    budgets.push(readDetailBudget(canvas))

    function step(): void {
      const now = frameStart()
      // A step closes the frame before it: with `last` at 1000 and now 1120, the entry starts at
      // 1000 and is 120 long, and node work noted under 1000 belongs to it.
      frames.push({ start: last, length: now - last })
      last = now
      budgets.push(readDetailBudget(canvas))
      request = requestAnimationFrame(step)
    }
    // `step` replaces `request` each time, so this cancels the latest one and not the first.
    return () => cancelAnimationFrame(request)
  }
  return { frames, budgets, start }
}

function countWork({ listen, getCommits }: MeasuredCanvas) {
  const counts = { edgeDraws: 0, miniMapUpdates: 0, viewportFrames: 0, workspaceRenders: 0 }
  function start(): Release {
    const before = getCommits().workspace
    const stop = listen({
      onLinkDraw: () => void (counts.edgeDraws += 1),
      onMinimapUpdate: () => void (counts.miniMapUpdates += 1),
      onPresentedFrame: (_time, _ids, kinds) => void (counts.viewportFrames += kinds.includes('viewport') ? 1 : 0),
    })
    return () => {
      stop()
      // The difference to this turn's own beginning, so commits between two turns stay out.
      counts.workspaceRenders += getCommits().workspace - before
    }
  }
  return { counts, start }
}

export const sumOf = (counts: Readonly<Record<string, number>>): number =>
  Object.values(counts).reduce((all, count) => all + count, 0)

/** What is done with the canvas in several turns counts together. */
export function createObserver(canvas: MeasuredCanvas) {
  const [nodes, work, timing] = [followNodes(canvas), countWork(canvas), followFrames(canvas)]
  let durationMs = 0

  /** From the beginning of this frame, which has to be now, until that one is over in which `act` has ended. */
  async function during<Result>(act: () => Promise<Result>): Promise<Result> {
    const startedAt = performance.now()
    const stop = releaseAll(nodes.start(), work.start(), timing.start())
    try {
      const result = await act()
      // The frame in which `act` ended is still open; its length is known when the next one
      // begins. If `act` throws, this wait is skipped, but the followers are stopped all the same.
      await nextFrame()
      return result
    } finally {
      stop()
      durationMs += performance.now() - startedAt
    }
  }

  function read(): Observed {
    const { frames, budgets } = timing
    // `filter` makes a new list, so `frames` itself stays in the order of time.
    const slow = frames
      .filter(({ length }) => length > CANVAS_PERFORMANCE_SLOW_FRAME_THRESHOLD_MS)
      .toSorted((a, b) => b.length - a.length)
      .slice(0, CANVAS_PERFORMANCE_SLOW_FRAME_ATTRIBUTION_LIMIT)
    return {
      metric: {
        durationMs,
        frameCount: frames.length,
        ...work.counts,
        nodeRenders: sumOf(nodes.total.nodeRenderKinds),
        frames: frameFigures(frames.map(({ length }) => length)),
        detailBudget: { end: budgets.at(-1)!, peak: peakOf(budgets) },
      },
      diagnostics: nodes.total,
      slowFrameAttributions: slow.map(({ start, length }) => ({ frameMs: length, diagnostics: nodes.ofFrame(start) })),
    }
  }
  return Object.freeze({ during, read })
}

export async function observe<Result>(
  canvas: MeasuredCanvas,
  act: () => Promise<Result>,
): Promise<Observed & { readonly result: Result }> {
  const { during, read } = createObserver(canvas)
  // `during` has to be called as a frame begins; otherwise the first length would take in time
  // spent before `act`.
  await nextFrame()
  const result = await during(act)
  return { result, ...read() }
}
