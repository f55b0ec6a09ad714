/*
 * Keeps the page elements attached to each node and hands the display over in two steps. Attaching
 * hides the drawn waveform and requests a frame; a later call to present then tells the element to
 * show itself. Detaching goes the other way: the element is told to withdraw before the drawing is
 * made visible again.
 */
import type { Release } from '#shared/kit/disposal.ts'

export interface OverlayTrackerNeeds {
  readonly getSourceIdentity: (nodeId: string) => string
  readonly setFallbackVisible: (nodeId: string, visible: boolean) => void
  readonly requestFrame: (nodeId: string) => void
}

interface Attachment {
  readonly sourceIdentity: string
  readonly publish: (presented: boolean) => void
  presented: boolean
}

export type OverlayPresentationTracker = ReturnType<typeof createOverlayPresentationTracker>

function withdraw(attachment: Attachment): void {
  if (!attachment.presented) return
  // Cleared before the call, so a publish that throws is not called again for the same withdrawal.
  attachment.presented = false
  try {
    attachment.publish(false)
  } catch {
    // An overlay that fails must not break the frame.
  }
}

/** The drawn waveform steps back for a page element that shows the same sound, in one frame: never both, never none. */
export function createOverlayPresentationTracker(needs: OverlayTrackerNeeds) {
  const attachments = new Map<string, Set<Attachment>>()
  let disposed = false

  function sync(nodeId: string, identity = needs.getSourceIdentity(nodeId)): void {
    // One matching attachment is enough, presented or not, since the drawing has to be hidden
    // before the element is shown.
    const covered = [...(attachments.get(nodeId) ?? [])].some(({ sourceIdentity }) => sourceIdentity === identity)
    if (!disposed) needs.setFallbackVisible(nodeId, !covered)
  }

  function detach(nodeId: string, attachment: Attachment): void {
    const ofNode = attachments.get(nodeId)
    // A second release, or one after the node was dropped, finds nothing and stops here.
    if (!ofNode?.delete(attachment)) return
    withdraw(attachment)
    if (ofNode.size === 0) attachments.delete(nodeId)
    sync(nodeId)
    needs.requestFrame(nodeId)
  }

  function attach(nodeId: string, sourceIdentity: string, publish: Attachment['publish']): Release {
    if (disposed || !nodeId || !sourceIdentity) return () => {}
    const attachment = { sourceIdentity, publish, presented: false }
    attachments.set(nodeId, (attachments.get(nodeId) ?? new Set<Attachment>()).add(attachment))
    sync(nodeId)
    needs.requestFrame(nodeId)
    return () => detach(nodeId, attachment)
  }

  function presentOne(nodeId: string, attachment: Attachment): void {
    // The attachment stays in the set, so it can be presented again if the node returns to its
    // source.
    if (attachment.sourceIdentity !== needs.getSourceIdentity(nodeId)) return withdraw(attachment)
    if (attachment.presented) return
    try {
      attachment.publish(true)
      // Set only once publish has succeeded; after a throw, detach brings the drawing back without
      // publishing false.
      attachment.presented = true
    } catch {
      detach(nodeId, attachment)
    }
  }

  /** After the frame that hid the drawn waveform. */
  function present(): void {
    for (const [nodeId, ofNode] of attachments) for (const attachment of ofNode) presentOne(nodeId, attachment)
  }

  // Withdraws the elements but neither restores the drawing nor requests a frame.
  function drop(nodeId: string): void {
    attachments.get(nodeId)?.forEach(withdraw)
    attachments.delete(nodeId)
  }

  function dispose(): void {
    disposed = true
    for (const nodeId of attachments.keys()) drop(nodeId)
  }

  return Object.freeze({ attach, sync, present, drop, dispose })
}
