/*
 * Checks that media are given up when the view leaves them and come back when it returns. It picks
 * a spot with all kinds, waits until they are recognized there, moves away for a second, takes
 * both snapshots, returns and times the recovery. The verdicts come from the shared checks at the
 * end, after the first view is shown again.
 */
import { unionFrames } from '#shared/canvas/layout/frames.ts'
import { boundsOfFrame, fitViewportToBounds } from '#shared/canvas/scene/viewport.ts'
import type { Frame } from '#shared/canvas/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { MEDIA_KINDS } from '#shared/media/media-kinds.ts'
import { readMediaLifecycleEvidence } from '#shared/measuring/media-lifecycle-checks.ts'
import type { MediaLifecycleEvidence } from '#shared/measuring/standard-report.ts'
import type { Camera } from '#pages/canvas/engine/frame/boxes.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import type { RunTurn } from '../producers.ts'
import { nextFrame } from '../script/frames.ts'
import { rest, showView } from '../script/stage.ts'
import { listMediaNodes, readActivity, readElements } from './media-snapshot.ts'

const AWAY_MS = 1000
/** A medium that has not come back by then counts as lost. */
const LONGEST_RECOVERY_MS = 5000

/** The smallest part of the canvas that shows a medium of each kind. */
function findSpot(canvas: MeasuredCanvas): Frame {
  const media = listMediaNodes(canvas)
  const framesOf = (wanted: string) => media.flatMap(({ kind, node }) => (kind === wanted ? [node.frame] : []))
  const [first, ...others] = MEDIA_KINDS.map(framesOf)
  // Tries each combination of one node per kind: 2, 3 and 1 nodes give 6 united frames. A kind
  // without any node leaves no combination, and the search fails below.
  const spots = others.reduce<readonly Frame[]>(
    (found, frames) => found.flatMap((spot) => frames.map((frame) => unionFrames([spot, frame])!)),
    first ?? [],
  )
  const [smallest] = spots.toSorted((a, b) => a.width * a.height - b.width * b.height)
  if (!smallest) throw codedError('MEDIA_UNAVAILABLE')
  return smallest
}

/** Somewhere with nothing in view or near it. */
function awayFrom({ root, workspace }: MeasuredCanvas, { y, zoom }: Camera): Camera {
  const content = workspace.camera.measureContent()!
  // Content from x 100 with width 900, at zoom 0.5 in a root 1000 wide, gives -(1000 * 0.5) - 1000
  // = -1500: its right edge ends one root width left of the view.
  return { x: -(content.x + content.width) * zoom - root.clientWidth, y, zoom }
}

/** Shows that view, and answers after how long a medium of each kind is recognized in it; undefined: not in time. */
async function seeEachKind(canvas: MeasuredCanvas, view: Camera): Promise<number | undefined> {
  const startedAt = performance.now()
  showView(canvas, view)
  const isShown = () => {
    // Goes by viewportLevel, as level would call a playing medium active and so lose it here.
    const inView = new Set(
      readActivity(canvas).nodes.flatMap(({ nodeId, viewportLevel }) => (viewportLevel === 'visible' ? nodeId : [])),
    )
    const shown = readElements(canvas).nodes.filter(({ nodeId }) => inView.has(nodeId))
    return MEDIA_KINDS.every((kind) => shown.some(({ recognizable }) => recognizable[kind] > 0))
  }
  // Looks before it waits, so media that are there at once cost no frame.
  while (!isShown()) {
    if (performance.now() - startedAt > LONGEST_RECOVERY_MS) return undefined
    await nextFrame()
  }
  return performance.now() - startedAt
}

/** Leaves all media, long enough for them to be given up, and comes back to some of each kind. */
export async function visitMedia({ canvas }: RunTurn): Promise<MediaLifecycleEvidence> {
  const { workspace } = canvas
  const { viewport } = workspace.sceneStore.getSnapshot()
  const { insets } = workspace.camera.measureFreeRegion()
  const spot = fitViewportToBounds(boundsOfFrame(findSpot(canvas)), viewport, { insets, maxZoom: 1 })
  showView(canvas, spot)
  await rest(canvas)
  // The time is not used. This only gives the media a chance to load, so that there is something
  // to give up.
  await seeEachKind(canvas, spot)

  const leftAt = performance.now()
  showView(canvas, awayFrom(canvas, spot))
  while (performance.now() - leftAt < AWAY_MS) await nextFrame()
  const observationDelayMs = performance.now() - leftAt
  // Both are read while the view is still away; once it returns they would show the recovery
  // instead.
  const [activity, dom] = [readActivity(canvas), readElements(canvas)]
  const expectedNodeCount = activity.nodes.length

  const recoveryMs = await seeEachKind(canvas, spot)
  // The checks need the whole evidence first, so passed is false for now and replaced in the
  // returned copy. The recovery snapshots are taken here, before the first view comes back.
  const evidence: MediaLifecycleEvidence = {
    offscreenIdle: { passed: false, observationDelayMs, expectedNodeCount, activity, dom },
    recovery: {
      passed: false,
      timedOut: recoveryMs === undefined,
      ...(recoveryMs !== undefined && { recoveryMs }),
      activity: readActivity(canvas),
      dom: readElements(canvas),
    },
  }
  showView(canvas, viewport)
  await rest(canvas)
  const { offscreenPassed, recoveryPassed } = readMediaLifecycleEvidence(evidence, expectedNodeCount)
  return {
    offscreenIdle: { ...evidence.offscreenIdle, passed: offscreenPassed },
    recovery: { ...evidence.recovery, passed: recoveryPassed },
  }
}
