/*
 * Draws the outline around the node that a dragged link would attach to, with a message when the
 * link is refused. ConnectionTargetOutline derives the feedback from the drag state and the scene,
 * and ConnectionTargetFeedback renders it. The latter keeps the last feedback in its own state, so
 * that the outline can fade after the target is gone.
 */
import { type CSSProperties, useEffect, useState } from 'react'
import { CARD_CORNER_RADIUS } from '#shared/canvas/constants.ts'
import type { PortRole } from '#shared/canvas/scene/definitions/registry.ts'
import { frameToScreen } from '#shared/canvas/scene/viewport.ts'
import type { Frame } from '#shared/canvas/types.ts'
import { classNames } from '#pages/ui/class-names.ts'
import type { ConnectionDragState } from '../../engine/input/connection-projections.ts'
import { useConnectionDrag } from '../../core/overlay/attended-nodes.ts'
import { useWorkspace } from '../use-workspace.ts'
import { shallowEqual, useSelected } from '../../core/workspace-context.ts'
import { connectionRejectionMessage } from './rejection-messages.ts'
import './connections.css'

/** In canvas pixels. */
export interface TargetFeedback extends Frame {
  readonly nodeId: string
  readonly role: PortRole
  readonly state: 'allowed' | 'rejected'
  readonly radius: number
  readonly reason?: string
}

const FADE_OUT_MS = 140

export function ConnectionTargetFeedback({ feedback }: { readonly feedback: TargetFeedback | null }) {
  const [drawn, setDrawn] = useState(feedback)
  // Setting state during render makes React render again at once, so a new target is not first
  // painted with the old frame. A null feedback is skipped here, which leaves the last outline in
  // place for the fade.
  if (feedback && feedback !== drawn) setDrawn(feedback)
  useEffect(() => {
    if (feedback) return undefined
    // The element is removed 140 ms after the feedback ends. If a target returns sooner, the
    // cleanup cancels the timer and the outline stays.
    const timer = setTimeout(() => setDrawn(null), FADE_OUT_MS)
    return () => clearTimeout(timer)
  }, [feedback])
  if (!drawn) return null

  const { nodeId, role, state, radius, reason, x, y, width, height } = drawn
  const style = {
    width,
    height,
    transform: `translate(${x}px, ${y}px)`,
    '--canvas-v3-connection-target-radius': `${radius}px`,
  }
  return (
    <div
      key={nodeId}
      className={classNames(
        'canvas-v3-connection-target-feedback',
        `is-${role}`,
        `is-${state}`,
        feedback && 'is-visible',
      )}
      style={style as CSSProperties}
      aria-hidden
      data-canvas-v3-connection-target-overlay={nodeId}
      data-message={state === 'rejected' ? connectionRejectionMessage(reason) : undefined}
    >
      <div className="canvas-v3-connection-target-side" />
    </div>
  )
}

/** Outlines the node that a dragged link would attach to. */
export function ConnectionTargetOutline() {
  const { sceneStore, presentedFrames } = useWorkspace()

  function feedbackOf(drag: ConnectionDragState | null): TargetFeedback | null {
    const { nodesById, viewport } = sceneStore.getSnapshot()
    const node = drag?.candidate && nodesById.get(drag.candidate.nodeId)
    if (!node || !drag.candidate) return null
    const { role, status: state, reason } = drag.candidate
    // The presented frame goes first, so the outline matches a card shown away from its stored
    // frame.
    const frame = frameToScreen(presentedFrames.getNodeFrame(node.id) ?? node.frame, viewport)
    return { ...frame, nodeId: node.id, role, state, reason, radius: CARD_CORNER_RADIUS * viewport.zoom }
  }

  // feedbackOf builds a new object when it runs, so shallowEqual compares the fields instead of
  // the identity.
  return <ConnectionTargetFeedback feedback={useSelected(useConnectionDrag(), feedbackOf, shallowEqual)} />
}
