import RBush from 'rbush'
import type { SpatialBounds } from './boxes.ts'

/** From this share of changed boxes on, loading all of them at once is faster than moving each. */
const RELOAD_SHARE = 0.1

export interface BoxTree<Box extends SpatialBounds> {
  readonly load: (boxes: Iterable<Box>) => void
  readonly insert: (box: Box) => void
  readonly remove: (box: Box) => void
  readonly search: (bounds: SpatialBounds) => Box[]
}

/** An R-tree that takes its changes over when it is next asked, so that thousands of them cost little. */
export function createBoxTree<Box extends SpatialBounds>(): BoxTree<Box> {
  const tree = new RBush<Box>()
  let boxes = new Set<Box>()
  const [added, removed] = [new Set<Box>(), new Set<Box>()]

  function takeChangesOver(): void {
    if (added.size + removed.size > boxes.size * RELOAD_SHARE) tree.clear().load([...boxes])
    else {
      for (const box of removed) tree.remove(box)
      for (const box of added) tree.insert(box)
    }
    added.clear()
    removed.clear()
  }

  return Object.freeze<BoxTree<Box>>({
    load(loaded) {
      boxes = new Set(loaded)
      tree.clear().load([...boxes])
      added.clear()
      removed.clear()
    },
    insert(box) {
      boxes.add(box)
      if (!removed.delete(box)) added.add(box)
    },
    remove(box) {
      if (boxes.delete(box) && !added.delete(box)) removed.add(box)
    },
    search(bounds) {
      if (added.size + removed.size > 0) takeChangesOver()
      return tree.search(bounds)
    },
  })
}
