/*
 * Finds scene entries by box or by point and answers them sorted from top to bottom. A map by id
 * and a box tree hold the same leaf objects, and each edit has to change both; a leaf carries the
 * box for the tree and the values for sorting. The union of all boxes is kept beside them, grown
 * on insertion and dropped when a removed box touched its edge, so it is measured again only on
 * demand. Entries are checked before any state changes, so a refused one leaves the index as it
 * was.
 */
import type { Point } from '#shared/canvas/types.ts'
import { isFiniteNumber, isRecord } from '#shared/kit/values.ts'
import { createBoxTree } from './box-tree.ts'
import { orderBounds, unite, type SpatialBounds } from './boxes.ts'

export interface SpatialEntry extends SpatialBounds {
  readonly id: string
  /** "node" or "group" on a canvas. */
  readonly kind: string
  readonly zIndex: number
  readonly geometryRevision: number
}

/** Queries answer the topmost entry first: every node before every group, then by `zIndex`, then the later one. */
export interface SpatialIndex {
  readonly size: number
  readonly bulkLoad: (entries: Iterable<SpatialEntry>) => void
  readonly clear: () => void
  readonly get: (id: string) => SpatialEntry | null
  readonly getBounds: () => SpatialBounds | null
  readonly query: (bounds: SpatialBounds) => SpatialEntry[]
  readonly queryPoint: (point: Point) => SpatialEntry[]
  readonly remove: (id: string) => boolean
  readonly upsert: (entry: SpatialEntry) => void
}

interface Leaf extends SpatialBounds {
  readonly entry: SpatialEntry
  /**
   * 1 for a group and 0 for any other kind, so a plain subtraction sorts groups last.
   */
  readonly isGroup: number
  /** Kept while an id stays in the index, as a node keeps its place in the scene's map. */
  readonly arrival: number
}

function leafOf(entry: SpatialEntry, arrival: number): Leaf {
  const { minX, minY, maxX, maxY } = entry
  return { minX, minY, maxX, maxY, entry, isGroup: Number(entry.kind === 'group'), arrival }
}

/**
 * Each difference counts only when the ones before it are 0. A node with z-index 0 comes before a
 * group with 99, since 0 - 1 is already negative. The last two are subtracted the other way round
 * to put larger values first.
 */
const topmostFirst = (a: Leaf, b: Leaf) =>
  a.isGroup - b.isGroup || b.entry.zIndex - a.entry.zIndex || b.arrival - a.arrival

const isFiniteBox = ({ minX, minY, maxX, maxY }: SpatialBounds) =>
  isFiniteNumber(minX) && isFiniteNumber(minY) && isFiniteNumber(maxX) && isFiniteNumber(maxY)

const isName = (value: unknown) => typeof value === 'string' && value !== ''

/**
 * The id is checked before the messages that quote it, and finiteness before order, since
 * comparisons with NaN are false and would let such a box pass as ordered. A box without width or
 * height is accepted.
 */
function checkEntry(entry: SpatialEntry): void {
  if (!isRecord(entry)) throw new TypeError('Spatial entry must be an object')
  if (!isName(entry.id)) throw new TypeError('Spatial entry id must be a non-empty string')
  if (!isName(entry.kind)) throw new TypeError(`Spatial entry ${entry.id} must declare kind`)
  if (!isFiniteBox(entry) || !isFiniteNumber(entry.zIndex) || !isFiniteNumber(entry.geometryRevision)) {
    throw new TypeError(`Spatial entry ${entry.id} contains a non-finite coordinate or revision`)
  }
  if (entry.minX > entry.maxX || entry.minY > entry.maxY) {
    throw new RangeError(`Spatial entry ${entry.id} has inverted bounds`)
  }
}

/**
 * Equality counts, because the box may be the one that set that edge. In a union of 0..10 on both
 * axes, taking out 2..8 changes nothing, but taking out 0..5 may shrink it.
 */
const reachesEdge = (box: SpatialBounds, union: SpatialBounds) =>
  box.minX <= union.minX || box.minY <= union.minY || box.maxX >= union.maxX || box.maxY >= union.maxY

export function createSpatialIndex(initialEntries: Iterable<SpatialEntry> = []): SpatialIndex {
  const tree = createBoxTree<Leaf>()
  let leaves = new Map<string, Leaf>()
  // The next arrival number. Numbers of removed entries are not given out again until a load
  // restarts the count.
  let arrivals = 0
  /** Null while it has to be measured again. */
  let union: SpatialBounds | null = null

  function bulkLoad(entries: Iterable<SpatialEntry>): void {
    // Filled apart from the live map and swapped in only after the whole input has passed, so an
    // error halfway loses nothing.
    const loaded = new Map<string, Leaf>()
    for (const entry of entries) {
      checkEntry(entry)
      if (loaded.has(entry.id)) throw new Error(`Duplicate spatial entry id: ${entry.id}`)
      // The size is read before the entry goes in, which numbers the entries 0, 1, 2 in input
      // order.
      loaded.set(entry.id, leafOf(entry, loaded.size))
    }
    tree.load(loaded.values())
    leaves = loaded
    arrivals = loaded.size
    union = null
  }

  function remove(id: string): boolean {
    const leaf = leaves.get(id)
    if (!leaf) return false
    takeFromTree(leaf)
    return leaves.delete(id)
  }

  function takeFromTree(leaf: Leaf): void {
    tree.remove(leaf)
    if (union && reachesEdge(leaf, union)) union = null
  }

  function upsert(entry: SpatialEntry): void {
    checkEntry(entry)
    const previous = leaves.get(entry.id)
    // The same object is taken as unchanged, so a changed entry has to be passed as a new object.
    if (previous?.entry === entry) return
    if (previous) takeFromTree(previous)
    // A known id keeps its arrival, even 0, and the counter moves on only for a new one.
    const leaf = leafOf(entry, previous?.arrival ?? arrivals++)
    leaves.set(entry.id, leaf)
    tree.insert(leaf)
    // A null union stays null: starting it from this leaf alone would leave out all the others.
    union &&= unite(union, leaf)
  }

  function getBounds(): SpatialBounds | null {
    // Starts from the first leaf and takes in the rest; an empty index stays at null. The caller
    // gets a copy, so writing to it cannot shift the kept union.
    if (!union) for (const leaf of leaves.values()) union = unite(union ?? leaf, leaf)
    return union && { ...union }
  }

  function search(bounds: SpatialBounds): SpatialEntry[] {
    return tree
      .search(bounds)
      .sort(topmostFirst)
      .map((leaf) => leaf.entry)
  }

  bulkLoad(initialEntries)
  return Object.freeze<SpatialIndex>({
    get size() {
      return leaves.size
    },
    bulkLoad,
    // Loading nothing also restarts the arrival count and drops the union.
    clear: () => bulkLoad([]),
    get: (id) => leaves.get(id)?.entry ?? null,
    getBounds,
    query(bounds) {
      if (!isRecord(bounds)) throw new TypeError('Spatial query bounds are required')
      if (!isFiniteBox(bounds)) throw new TypeError('Spatial query bounds must be finite')
      return search(orderBounds(bounds))
    },
    queryPoint({ x, y }) {
      if (!isFiniteNumber(x) || !isFiniteNumber(y)) {
        throw new TypeError('Spatial query point must contain finite x/y values')
      }
      return search({ minX: x, minY: y, maxX: x, maxY: y })
    },
    remove,
    upsert,
  })
}
