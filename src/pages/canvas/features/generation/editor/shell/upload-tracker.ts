/**
 * Tells a late upload result from the current one by a node id and a counter. `begin` hands out a
 * ticket, and `isCurrent` accepts it until another upload begins, the node changes or `invalidate`
 * is called.
 */
export interface UploadTicket {
  readonly nodeId: string
  readonly token: number
}

/** Only the newest upload may report its outcome. */
export interface ReferenceUploadTracker {
  readonly activateNode: (nodeId: string) => void
  readonly begin: (nodeId: string) => UploadTicket
  readonly invalidate: (nodeId?: string) => void
  readonly isCurrent: (ticket: UploadTicket, nodeId: string) => boolean
}

export function createReferenceUploadTracker(initialNodeId = ''): ReferenceUploadTracker {
  let current: UploadTicket = Object.freeze({ nodeId: initialNodeId.trim(), token: 0 })
  // The counter never goes back, so returning to a node does not revive its old ticket. A ticket
  // a/2 stays stale after switching to b (3) and back to a (4).
  const advance = (nodeId: string) => (current = Object.freeze({ nodeId: nodeId.trim(), token: current.token + 1 }))

  function activateNode(nodeId: string): void {
    if (nodeId.trim() !== current.nodeId) advance(nodeId)
  }

  return Object.freeze<ReferenceUploadTracker>({
    activateNode,
    begin(nodeId) {
      if (!nodeId.trim()) throw new Error('reference upload requires a node id')
      activateNode(nodeId)
      return advance(nodeId)
    },
    // Without an argument the node stays active and only its ticket lapses. With another id, that
    // node also becomes the active one.
    invalidate: (nodeId = current.nodeId) => void advance(nodeId),
    isCurrent: (ticket, nodeId) =>
      ticket.nodeId !== '' &&
      ticket.nodeId === current.nodeId &&
      ticket.nodeId === nodeId.trim() &&
      ticket.token === current.token,
  })
}
