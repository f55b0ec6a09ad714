/*
 * Subscribes to the drag, the hover, the scene, the root element and the canvas's measuring hooks,
 * and adds up what they report under the names of the shared counter list. Readings are copies, so
 * a caller measures a stretch by subtracting an earlier one from a later one. The commits of the
 * workspace are counted elsewhere and only read here. Counting goes on until stop is called, which
 * releases all subscriptions together.
 */
import { CONNECTION_TRACE_COUNTERS, type ConnectionTrace } from '#shared/measuring/standard-report.ts'
import { listen as listenTo, releaseAll } from '#pages/ui/listeners.ts'
import { projectConnectionPortState } from '#pages/canvas/engine/input/connection-projections.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { nextFrame } from '../script/frames.ts'

const TURNS = { request: 'previewRafRequests', flush: 'previewRafFlushes', drop: 'previewRafCancels' } as const

type Counters = Record<keyof ConnectionTrace, number>

/** Counts what the canvas does while links are dragged out of it. */
export function traceLinkDrags({ getCommits, listen, root, workspace }: MeasuredCanvas) {
  const { sceneStore } = workspace
  const { connectionDrag, hover } = workspace.getController()!
  const counters = Object.fromEntries(CONNECTION_TRACE_COUNTERS.map((name) => [name, 0])) as Counters
  const count = (name: keyof Counters) => void (counters[name] += 1)
  // The page has committed before; only what comes after this point belongs to the trace.
  const firstCommits = getCommits().workspace
  let notifications = 0
  let links = sceneStore.getSnapshot().edgesById
  let snappedTo = ''

  function followDrag(): void {
    notifications += 1
    const ports = projectConnectionPortState(connectionDrag.getSnapshot(), sceneStore.getSnapshot())
    const snap = ports?.snapNodeId ? `${ports.snapNodeId} ${ports.snapPortId}` : ''
    // Counts changes, not moves: from no target to a port, on over the same port and off again
    // makes 2.
    if (snap !== snappedTo) count('snapTargetTransitions')
    snappedTo = snap
  }

  function followScene(): void {
    const { edgesById } = sceneStore.getSnapshot()
    // Compared by identity: a scene update that keeps the same map of links is no write to them.
    if (edgesById !== links) count('relationshipWrites')
    links = edgesById
  }

  // The pointer listener captures, so it counts a move even if something inside the root stops the
  // event.
  const stop = releaseAll(
    connectionDrag.subscribe(followDrag),
    hover.subscribe(() => count('nodeInteractions')),
    sceneStore.subscribe(followScene),
    // A person's mouse that lies on the window is none of it.
    listenTo(root, { pointermove: ({ isTrusted }) => isTrusted || count('pointerMoveInputs') }, { capture: true }),
    listen({
      onPointerEvent: (kind) => kind === 'move' && count('acceptedPointerUpdates'),
      onDraftSync: () => count('draftSyncs'),
      onFrameTurn(step) {
        // The pointer that only hovers has turns too.
        if (connectionDrag.getSnapshot()) count(TURNS[step])
      },
      onLinkDraw() {
        count('edgeDraws')
        // While a drag is on, a draw counts twice: as a draw of links and as one of the preview.
        if (connectionDrag.getSnapshot()) count('previewRenders')
      },
      onNodeDisplay(step, nodeId) {
        if (step !== 'paint') return
        count('nodeRenders')
        if (sceneStore.getSnapshot().selection.nodeIds.has(nodeId)) count('selectedNodeRenders')
      },
      onPresentedFrame: (_time, _ids, kinds) => kinds.includes('viewport') && count('viewportFrames'),
    }),
  )

  function read(): ConnectionTrace {
    return { ...counters, workspaceRootRenders: getCommits().workspace - firstCommits }
  }

  return Object.freeze({
    read,
    getNotifications: () => notifications,
    /** The frame that answers the moves made just now: what it commits is a new target's, or else the pointer's own. */
    async followMoves(): Promise<void> {
      // Has to be called right after the moves and before any other wait, or their frame is
      // already over. If the commits go from 4 to 6 and the target stays the same,
      // pointerStateCommits grows by 2; with a new target, snapStateCommits does.
      const before = read()
      await nextFrame()
      const after = read()
      const hasNewTarget = after.snapTargetTransitions > before.snapTargetTransitions
      const commits = after.workspaceRootRenders - before.workspaceRootRenders
      counters[hasNewTarget ? 'snapStateCommits' : 'pointerStateCommits'] += commits
    },
    stop,
  })
}

export type LinkTrace = ReturnType<typeof traceLinkDrags>
