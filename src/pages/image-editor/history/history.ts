// Undo and redo. A step keeps the scene from before it; scenes share every tile that did not change.

import type { EditorDocument, Layer, Mask, Raster, TileNode } from '../document/types.ts'

interface Remembered {
  readonly document: EditorDocument
  readonly selection: Mask | null
}

export interface Step<Scene> {
  readonly label: string
  readonly joins: string | undefined
  readonly before: Scene
  readonly after: Scene
  /** What only this step still holds. */
  readonly bytes: number
}

/**
 * The newest step is last in done, and the next one to redo is last in undone.
 */
export interface History<Scene> {
  readonly done: readonly Step<Scene>[]
  readonly undone: readonly Step<Scene>[]
}

export const EMPTY_HISTORY = Object.freeze({ done: Object.freeze([]), undone: Object.freeze([]) })

const MAX_STEPS = 200
const MAX_BYTES = 768 * 1024 * 1024

/** The bytes of the tiles under the first node that the second does not share. */
function ownBytes(node: TileNode, other: TileNode | undefined): number {
  // The same object means that the whole subtree is shared, so the walk ends here without looking
  // at its tiles.
  if (node === null || node === other) return 0
  if (!('quarters' in node)) return node.byteLength
  // Against a single tile or nothing there are no quarters to compare, and everything below this
  // node counts.
  const others = other && 'quarters' in other ? other.quarters : []
  return node.quarters.reduce((sum, quarter, index) => sum + ownBytes(quarter, others[index]), 0)
}

function rastersOf(layers: readonly Layer[], rasters = new Map<string, Raster>()): Map<string, Raster> {
  for (const layer of layers) {
    if (layer.mask) rasters.set(`${layer.id}/mask`, layer.mask.raster)
    if (layer.kind === 'pixels') rasters.set(layer.id, layer.raster)
    else rastersOf(layer.layers, rasters)
  }
  return rasters
}

export function bytesLeftBehind(before: Remembered, after: Remembered): number {
  const selection = before.selection && ownBytes(before.selection.raster.root, after.selection?.raster.root)
  if (before.document.layers === after.document.layers) return selection ?? 0
  const remaining = rastersOf(after.document.layers)
  let bytes = selection ?? 0
  for (const [key, { root, levels }] of rastersOf(before.document.layers)) {
    const next = remaining.get(key)
    // Trees of different depth do not line up quarter by quarter, so the old one is then counted
    // whole.
    bytes += ownBytes(root, next?.levels === levels ? next.root : undefined)
  }
  return bytes
}

export function withStep<Scene extends Remembered>(
  { done }: History<Scene>,
  { label, joins, before, after }: Omit<Step<Scene>, 'bytes'>,
): History<Scene> {
  const last = done.at(-1)
  // A matching key swallows the last step: a to b and then b to c becomes a to c, weighed afresh
  // from a. Steps without a key never join.
  const joined = joins !== undefined && last?.joins === joins ? last.before : before
  const kept = joined === before ? done : done.slice(0, -1)
  const step = { label, joins, before: joined, after, bytes: bytesLeftBehind(joined, after) }
  return { done: withinBudget([...kept, step]), undone: [] }
}

/** Forgets the oldest steps, but never the last one. */
function withinBudget<Scene>(steps: readonly Step<Scene>[]): readonly Step<Scene>[] {
  let bytes = 0
  // Runs from the newest step back, adding up bytes, and stops at the first that no longer fits.
  // With 201 light steps index 0 gives 201 - 0 > 200, so the slice starts at 1; if all fit, first
  // is -1 and nothing is cut.
  const first = steps.findLastIndex((step, index) => {
    bytes += step.bytes
    return index < steps.length - 1 && (bytes > MAX_BYTES || steps.length - index > MAX_STEPS)
  })
  return steps.slice(first + 1)
}

/**
 * With nothing done, both slices are empty and the history keeps its content.
 */
export function stepBack<Scene>({ done, undone }: History<Scene>): History<Scene> {
  return { done: done.slice(0, -1), undone: [...undone, ...done.slice(-1)] }
}

export function stepForward<Scene>({ done, undone }: History<Scene>): History<Scene> {
  return { done: [...done, ...undone.slice(-1)], undone: undone.slice(0, -1) }
}
