/*
 * Draws marks over the canvas nodes that the assistant reads or writes. The layer derives the
 * attention in force from the assistant's state and mounts the markers while it has targets. The
 * markers filter those targets by past interruptions and by what is in sight. A pointer, wheel or
 * key event on the canvas root records an interruption, hides the marks and asks for a new render.
 */
import { useEffect, useMemo, useReducer, useRef } from 'react'
import { framesIntersect } from '#shared/canvas/layout/frames.ts'
import { frameToScreen } from '#shared/canvas/scene/viewport.ts'
import type { ReadableStore } from '#shared/kit/store.ts'
import { useStore } from '#pages/ui/use-store.ts'
import { listen } from '#pages/ui/listeners.ts'
import type { WorkspaceCore } from '#pages/canvas/core/workspace-core.ts'
import { useScreenPixel } from '#pages/canvas/core/overlay/world-hooks.ts'
import { WorldLayer } from '#pages/canvas/core/overlay/world-layer.tsx'
import { useWorkspace } from '../../use-workspace.ts'
import { shallowEqual, useNodeElement, useSelected } from '#pages/canvas/core/workspace-context.ts'
import {
  createAttentionInterruptions,
  createAttentionSource,
  type AssistantAttentionState,
  type AssistantCanvasAttention,
  type AttentionInterruptions,
  type AttentionTarget,
} from './attention.ts'
import './attention-layer.css'

/**
 * Before the engine has a snapshot there is no layer; the node's own scene frame then decides.
 * Nodes that are collapsed, moving between slices or not presented get no mark, nor do generating
 * ones.
 */
function isInSight({ sceneStore, engine }: WorkspaceCore, { kind, nodeId }: AttentionTarget): boolean {
  const { nodesById, viewport } = sceneStore.getSnapshot()
  const [node, layer] = [nodesById.get(nodeId), engine.getSnapshot()?.materialNodeLayer]
  const slice = layer?.getPresentedSlice(nodeId)
  if (kind === 'generating' || !node || layer?.isNodePresented(nodeId) === false) return false
  if (slice?.targetCollapsed || slice?.transitioning) return false
  const onScreen = frameToScreen(layer?.getPresentedFrame(nodeId) ?? node.frame, viewport)
  // The frame is already in screen coordinates, so the view starts at 0, 0 and the camera offset
  // must not be applied twice.
  return framesIntersect(onScreen, { ...viewport, x: 0, y: 0 })
}

function AttentionMarker({ target: { nodeId, kind, activityId } }: { readonly target: AttentionTarget }) {
  const ref = useNodeElement(nodeId)
  useScreenPixel(ref)
  return (
    <div
      ref={ref}
      aria-hidden
      data-assistant-attention={kind}
      data-attention-node={nodeId}
      data-attention-activity={activityId}
    />
  )
}

/** Mounted only while there are targets, so that an idle assistant costs the canvas nothing. */
function AttentionMarkers(props: {
  readonly attention: AssistantCanvasAttention
  readonly interruptions: AttentionInterruptions
}) {
  const { attention, interruptions } = props
  const workspace = useWorkspace()
  const { rootRef, presentedFrames, getController, host } = workspace
  const ref = useRef<HTMLDivElement>(null)
  // Interruptions live in a plain object that React does not watch, so a change there needs a
  // forced render.
  const [, redraw] = useReducer((count: number) => count + 1, 0)

  // The snapshot is just the user revision; the selector reads the scene and the interruptions
  // itself. Filtering builds a new array each time, hence the comparison by shallowEqual. Without
  // a controller the revision is null and nothing is shown.
  const shown = useSelected(
    { subscribe: presentedFrames.subscribe, getSnapshot: () => getController()?.getUserInteractionRevision() ?? null },
    (userRevision) =>
      interruptions
        .visible(attention, host.runtime.activeWorkflowScopeKey, userRevision)
        .filter((target) => isInSight(workspace, target)),
    shallowEqual,
  )

  useEffect(() => {
    function interrupt(): void {
      interruptions.interrupt(attention)
      // Takes the marks away within the event, before React has rendered the shorter list.
      ref.current!.hidden = true
      redraw()
    }
    const handlers = { pointerdown: interrupt, wheel: interrupt, keydown: interrupt }
    // Capture sees the event even if an element inside the canvas stops it. The handlers do not
    // prevent the default, so they can be passive and leave scrolling undelayed.
    return listen(rootRef.current!, handlers, { capture: true, passive: true })
  }, [attention, interruptions, rootRef])
  // Runs after every render, as it has no dependency list, and so shows the element again once an
  // interrupted run is followed by new marks.
  useEffect(() => void (ref.current!.hidden = shown.length === 0))

  return (
    <div ref={ref} className="canvas-v3-assistant-attention">
      {shown.map((target) => (
        <AttentionMarker key={`${target.activityId}:${target.nodeId}`} target={target} />
      ))}
    </div>
  )
}

/** Marks the nodes that the assistant works on, until the user touches the canvas. */
export function AssistantAttentionLayer({ state }: { readonly state?: ReadableStore<AssistantAttentionState> }) {
  const scopeKey = useWorkspace().host.runtime.activeWorkflowScopeKey
  // Kept here rather than in the markers, which unmount when the targets run out; the
  // interruptions of a run would be lost with them.
  const [source, interruptions] = useMemo(
    () => [createAttentionSource(state, scopeKey), createAttentionInterruptions()] as const,
    [state, scopeKey],
  )
  const attention = useStore(source)
  if (!attention?.targets.length) return null
  return (
    <WorldLayer>
      <AttentionMarkers attention={attention} interruptions={interruptions} />
    </WorldLayer>
  )
}
