/*
 * Asks three times for the view to go to a node, and counts what the canvas tells of these cues by
 * the name of each event. The first two requests name the same node and get time to finish; the
 * third is met by a wheel turn while it may still be moving the view. The counts are returned only
 * after the last rest, so late events are still in them.
 */
import { codedError } from '#shared/kit/errors.ts'
import { pause } from '#shared/kit/waiting.ts'
import type { FocusCueMetrics } from '#shared/measuring/v3-report.ts'
import { NAVIGATION_DURATION_MS } from '#pages/canvas/engine/constants.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { nextFrame } from '../script/frames.ts'
import { createHand } from '../script/hand.ts'
import { centreOf, freeArea, rest } from '../script/stage.ts'

/** The assistant asks for a node, for the same one again, and for another one while the user takes the view. */
export async function followFocusCues(canvas: MeasuredCanvas): Promise<FocusCueMetrics> {
  const { listen, root, session, workspace } = canvas
  const { attention } = workspace
  const nodeIds = [...session.sceneStore.getSnapshot().nodesById.keys()]
  // An empty canvas has neither and ends here, before anything listens. With a single node both
  // are the same one.
  const [first, last] = [nodeIds[0], nodeIds.at(-1)]
  if (!attention || !first || !last) throw codedError('SCRIPT_INCOMPLETE')
  const counts = { issued: 0, executed: 0, skipped: 0, canceled: 0 }
  const stop = listen({ onFocusCue: (event) => void (counts[event] += 1) })

  const ask = (nodeId: string) =>
    attention.focusVerifiedTargets({
      cueId: crypto.randomUUID(),
      scope: {
        workspaceId: 'measured',
        projectId: 'measured',
        canvasId: 'measured',
        threadId: 'measured',
        workflowScopeKey: attention.workflowScopeKey,
      },
      actionKind: 'focus-request',
      behavior: 'center-single',
      targetNodeIds: [nodeId],
      userInteractionRevision: attention.getUserInteractionRevision() ?? 0,
    })

  try {
    for (const nodeId of [first, first]) {
      ask(nodeId)
      // Twice the length of a navigation, so that one request is over before the next is made.
      await pause(NAVIGATION_DURATION_MS * 2)
      await rest(canvas)
    }
    ask(last)
    // Two frames let the cue begin; a longer wait would let it end before the wheel turns.
    await nextFrame()
    await nextFrame()
    await createHand(root).wheel(centreOf(freeArea(canvas)), [{ x: 1, y: 0 }])
    await rest(canvas)
    return counts
  } finally {
    stop()
  }
}
