import RBush from 'rbush'
import { overlaps, type SpatialBounds } from './boxes.ts'

/** From this share of changed boxes on, loading all of them at once is faster than moving each. */
const RELOAD_SHARE = 0.1
/** Looking at every box costs a fraction of a reload, which would be in vain while thousands move in every frame. */
const SCANS_BEFORE_RELOAD = 16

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
  let scans = 0

  const isReloadDue = () => added.size + removed.size > boxes.size * RELOAD_SHARE

  function takeChangesOver(): void {
    if (isReloadDue()) tree.clear().load([...boxes])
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
      scans = 0
      boxes.add(box)
      if (!removed.delete(box)) added.add(box)
    },
    remove(box) {
      scans = 0
      if (boxes.delete(box) && !added.delete(box)) removed.add(box)
    },
    search(bounds) {
      if (isReloadDue() && scans < SCANS_BEFORE_RELOAD) {
        scans += 1
        return [...boxes].filter((box) => overlaps(box, bounds))
      }
      if (added.size + removed.size > 0) takeChangesOver()
      return tree.search(bounds)
    },
  })
}
