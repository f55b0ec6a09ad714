import type { Container } from 'pixi.js'

/** Each costs a draw call; with more of them, sending the batch again is the cheaper way. */
const MOST_LIFTED_NODES = 32

/**
 * Moving one card of the world's batch sends the whole batch to the graphics card again. A dragged node is therefore
 * lifted out of it, into a render group of its own whose move is one matrix.
 */
export function createDraggedNodes() {
  const lifted = new Set<Container>()

  return Object.freeze({
    lift(container: Container): void {
      if (lifted.size >= MOST_LIFTED_NODES) return
      lifted.add(container)
      container.isRenderGroup = true
    },
    putBack(): void {
      for (const container of lifted) if (!container.destroyed) container.isRenderGroup = false
      lifted.clear()
    },
  })
}
