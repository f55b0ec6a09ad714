/** How many nodes out of view keep their display objects, and how much memory their pictures may take together. */
export const RESTING_LIMITS = Object.freeze({ nodes: 600, pictureBytes: 96 * 1024 * 1024 })

export interface NodeResidencyNeeds {
  /** Takes the node's display objects and picture away; they are made anew when it comes back. */
  readonly evict: (nodeId: string) => void
  readonly limits?: { readonly nodes: number; readonly pictureBytes: number }
}

/** Keeps the nodes that left the view last ready for a pan back. */
export function createNodeResidency({ evict, limits = RESTING_LIMITS }: NodeResidencyNeeds) {
  /** The one that left first comes first. */
  const resting = new Map<string, number>()
  let pictureBytes = 0

  function forget(nodeId: string): void {
    pictureBytes -= resting.get(nodeId) ?? 0
    resting.delete(nodeId)
  }

  /** The newest always stays, however large: its result may still wait to be confirmed. */
  function rest(nodeId: string, bytes: number): void {
    forget(nodeId)
    resting.set(nodeId, bytes)
    pictureBytes += bytes
    for (const oldest of resting.keys()) {
      if (oldest === nodeId || (resting.size <= limits.nodes && pictureBytes <= limits.pictureBytes)) return
      forget(oldest)
      evict(oldest)
    }
  }

  return Object.freeze({ rest, forget })
}
