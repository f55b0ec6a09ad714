/*
 * Decides whether a stored canvas can be measured, gives it a text fit for a digest, and reduces
 * it to counts and geometry. `checkDraft` has to run first: the summary reads `data` and
 * `position` of each node without looking again. `summarize` then sorts nodes into media kinds and
 * spans a box around them, while the caller's callback decides which nodes show a local file, so
 * nothing here touches the disk. `canonicalText` stands apart and takes any JSON value.
 */
import type { LocalWorkflowSummary } from '#shared/measuring/context.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { asRecord, compareCodeUnits, isOneOf, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { failSource } from './failure.ts'

/** A canvas as it stands in a file that nobody has repaired: only what the checks below have seen is certain. */
export interface StoredDraft extends UnknownRecord {
  readonly nodes: readonly StoredNode[]
  readonly edges: readonly UnknownRecord[]
  readonly groups?: readonly unknown[]
}

export interface StoredNode extends UnknownRecord {
  readonly id: string
  readonly type: string
  readonly data: UnknownRecord
  /**
   * Its `x` and `y` have been checked to convert to finite numbers but are not converted: they may
   * still be text or null, so readers must apply `Number`.
   */
  readonly position: UnknownRecord
}

/**
 * Judges the value after conversion, so "-100" passes and null counts as 0, while undefined
 * becomes NaN and fails. A position `{ x: 700, y: null }` is therefore accepted, and `{}` is not.
 */
const convertsToFinite = (value: unknown): boolean => Number.isFinite(Number(value))

function isNode(node: unknown): boolean {
  if (!isRecord(node) || !isRecord(node['data']) || !isRecord(node['position'])) return false
  const { x, y } = node['position']
  const isNamed = typeof node['id'] === 'string' && node['id'] !== '' && typeof node['type'] === 'string'
  return isNamed && convertsToFinite(x) && convertsToFinite(y)
}

/**
 * The ends need only be strings; whether nodes with these ids exist is not looked up.
 */
const isEdge = (edge: unknown): boolean =>
  isRecord(edge) && [edge['id'], edge['source'], edge['target']].every((end) => typeof end === 'string')

function isViewport(viewport: unknown): boolean {
  if (!isRecord(viewport)) return false
  const { x, y, scale } = viewport
  return [x, y, scale].every(convertsToFinite) && Number(scale) > 0
}

/**
 * Returns the same object, not a repaired copy. The order of checks settles which code a canvas
 * with several defects gets: one that lacks both nodes and edges fails as TOO_FEW_NODES.
 * `failSource` never returns, which is what lets the lines after each check rely on it.
 */
export function checkDraft(draft: unknown, minNodeCount: number): StoredDraft {
  if (!isRecord(draft) || draft['version'] !== 1) failSource('INVALID_V2_DRAFT')
  const { nodes, edges, groups, viewport } = draft
  if (!Array.isArray(nodes) || nodes.length < minNodeCount) failSource('TOO_FEW_NODES')
  if (!Array.isArray(edges) || (groups !== undefined && !Array.isArray(groups))) {
    failSource('INVALID_V2_DRAFT', 'The workflow contains an invalid V2 canvas graph.')
  }
  if (!nodes.every(isNode)) failSource('INVALID_V2_DRAFT', 'The workflow contains an invalid V2 canvas node.')
  if (!edges.every(isEdge)) failSource('INVALID_V2_DRAFT', 'The workflow contains an invalid V2 canvas edge.')
  // Only an absent viewport is passed over. Null is examined like any other value and refused.
  if (viewport !== undefined && !isViewport(viewport)) {
    failSource('INVALID_V2_DRAFT', 'The workflow contains an invalid V2 canvas viewport.')
  }
  return draft as StoredDraft
}

/** Sorted keys and no blanks, so that a canvas saved in another order or spelling has the same text. */
export function canonicalText(value: unknown): string {
  // The order of a list carries meaning, so it is kept; only the keys of records are sorted.
  if (Array.isArray(value)) return `[${value.map(canonicalText).join(',')}]`
  if (!isRecord(value)) return JSON.stringify(value)
  // Members that are undefined are left out, as JSON does: `{ b: 1, a: undefined }` gives
  // `{"b":1}`. A caller can thus exclude a key from a digest by setting it to undefined.
  const members = Object.keys(value)
    .toSorted(compareCodeUnits)
    .flatMap((key) => (value[key] === undefined ? [] : `${JSON.stringify(key)}:${canonicalText(value[key])}`))
  return `{${members.join(',')}}`
}

const DEFAULT_SIZE = { width: 320, height: 220 }
const AUDIO_SIZE = { width: 480, height: 120 }
const MEDIA_KINDS = ['audio', 'image', 'video'] as const

/** A number, or the one that a text such as "640px" begins with; null unless above 0. */
function positive(value: unknown): number | null {
  // A text without a leading number parses to NaN, which fails the comparison below and so ends as
  // null.
  const number = typeof value === 'string' ? Number.parseFloat(value) : value
  return typeof number === 'number' && number > 0 ? number : null
}

/**
 * Each side is settled by itself: first the node's style, then for a material its preview, then
 * the usual size of the type. An audio node styled with width "640px" and no height measures 640
 * by 120.
 */
function sizeOf({ type, data, style }: StoredNode): { readonly width: number; readonly height: number } {
  const own = asRecord(style)
  const preview = type === NODE_TYPES.material ? data : {}
  const usual = type === NODE_TYPES.audio ? AUDIO_SIZE : DEFAULT_SIZE
  return {
    width: positive(own['width']) ?? positive(preview['previewWidth']) ?? usual.width,
    height: positive(own['height']) ?? positive(preview['previewHeight']) ?? usual.height,
  }
}

/**
 * A material names its kind in its data; for other nodes the type alone decides. A table whose
 * data says `image` therefore counts as no medium.
 */
function mediaKindOf({ type, data }: StoredNode): (typeof MEDIA_KINDS)[number] | null {
  const { kind } = data
  if (type === NODE_TYPES.material) return isOneOf(kind, MEDIA_KINDS) ? kind : null
  return MEDIA_KINDS.find((each) => type === NODE_TYPES[each]) ?? null
}

function boundsOf(nodes: readonly StoredNode[]): LocalWorkflowSummary['worldBounds'] {
  // The first node replaces these infinities. An empty list would keep them in `x` and `y`,
  // although width and height come out as 0, so the box needs at least one node.
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const node of nodes) {
    const [x, y] = [Number(node.position['x']), Number(node.position['y'])]
    const { width, height } = sizeOf(node)
    left = Math.min(left, x)
    top = Math.min(top, y)
    right = Math.max(right, x + width)
    bottom = Math.max(bottom, y + height)
  }
  return { height: Math.max(0, bottom - top), width: Math.max(0, right - left), x: left, y: top }
}

/** Counts and geometry: nothing that the user wrote. */
export function summarize(draft: StoredDraft, showsLocalFile: (node: StoredNode) => boolean): LocalWorkflowSummary {
  const { nodes, edges, groups = [] } = draft
  const types = new Map<string, number>()
  for (const { type } of nodes) types.set(type, (types.get(type) ?? 0) + 1)
  // Filters by kind afresh for each count; the `real` counts are subsets of the plain ones.
  const shown = (kind: (typeof MEDIA_KINDS)[number]) => nodes.filter((node) => mediaKindOf(node) === kind)
  return {
    documentCount: types.get(NODE_TYPES.document) ?? 0,
    edgeCount: edges.length,
    groupCount: groups.length,
    mediaCounts: {
      audio: shown('audio').length,
      image: shown('image').length,
      realAudio: shown('audio').filter(showsLocalFile).length,
      realImage: shown('image').filter(showsLocalFile).length,
      realVideo: shown('video').filter(showsLocalFile).length,
      video: shown('video').length,
    },
    nodeCounts: {
      byType: Object.fromEntries([...types].toSorted(([a], [b]) => compareCodeUnits(a, b))),
      total: nodes.length,
    },
    tableCount: types.get(NODE_TYPES.table) ?? 0,
    worldBounds: boundsOf(nodes),
  }
}
