/*
 * Gives React components the state of the frame capture controller, cut down to what one video
 * node's menu needs. The hook subscribes to the controller's store, so a new snapshot renders the
 * component again, and forNode then derives the node's view from that snapshot.
 */
import { useSyncExternalStore } from 'react'
import type { FrameMode } from '#shared/media/decoding/jobs.ts'
import { useWorkspace } from '../../use-workspace.ts'

export type FrameChoice = FrameMode | 'recover' | 'stop'

/** What the frame menu of one video node shows. */
export interface NodeFrameCapture {
  readonly busy: boolean
  readonly hasPending: boolean
  readonly error: string
  readonly onSelect: (choice: FrameChoice) => void
}

export function useVideoFrameCapture() {
  const { controller, isAvailable } = useWorkspace().frameCapture
  const snapshot = useSyncExternalStore(controller.subscribe, controller.getSnapshot)
  const available = isAvailable()

  // Undefined when captures are unavailable, so a caller can leave the menu out. The snapshot
  // names one busy node and one failed node, and other nodes get false and an empty error.
  function forNode(nodeId: string): NodeFrameCapture | undefined {
    if (!available) return undefined
    return {
      busy: snapshot.busyNodeId === nodeId,
      hasPending: snapshot.pending.some(({ sourceNodeId }) => sourceNodeId === nodeId),
      error: snapshot.errorNodeId === nodeId ? snapshot.error : '',
      onSelect(choice) {
        if (choice === 'stop') void controller.stop()
        else if (choice === 'recover') void controller.recoverNode(nodeId)
        else void controller.extract(nodeId, choice)
      },
    }
  }

  return { controller, snapshot, available, forNode }
}
