/*
 * Reduces a canvas summary to frozen JSON in which lists hold at most 12 rows, texts are masked
 * and cut, and counts outside their range become null. workspaceFacts takes one of two paths:
 * facts already present are cleaned again, while otherwise they are gathered from the canvas
 * overview first. Both paths end in clean, so the result has one shape whichever input came in.
 * workspaceLocation stands apart and shares only the label function.
 */
import { publicText } from '#shared/assistant/formats/public-data.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asRecord, isRecord, type UnknownRecord } from '#shared/kit/values.ts'

// A small picture of the canvas for the start of a task. It names no node by id.

const SCHEMA = 'assistant-workspace-facts-v1'

const MAX_ROWS = 12
const MAX_COUNT = 1_000_000
const TITLE = 80
const KIND = 32
const STATUS = 48
const PREVIEW = 160
const FILE_NAME = 100

/**
 * Slicing to twice the limit bounds the work on a huge string, since a code point takes at most
 * two UTF-16 units. Array.from then counts code points, so an emoji at the edge is kept or dropped
 * whole.
 */
const cut = (text: string, maxCharacters: number): string =>
  Array.from(text.slice(0, 2 * maxCharacters))
    .slice(0, maxCharacters)
    .join('')

/** A mask may be longer than what it hides, so the text is cut again: made of itself, a label stays the same. */
export function label(value: unknown, maxCharacters = TITLE): string {
  if (typeof value !== 'string') return ''
  const plain = cut(value, maxCharacters).replace(/[\u0000-\u001f\u007f]/g, ' ')
  return cut(publicText(plain, maxCharacters), maxCharacters)
}

const countOf = (value: unknown): number | null =>
  Number.isSafeInteger(value) && (value as number) >= 0 && (value as number) <= MAX_COUNT ? (value as number) : null

/**
 * A longer list is refused, not shortened, so workspaceFacts has to slice its lists before it
 * calls clean.
 */
function rows(value: unknown): readonly UnknownRecord[] {
  if (Array.isArray(value) && value.length <= MAX_ROWS) return value.map(asRecord)
  throw codedError('HARNESS_WORKSPACE_FACTS_INVALID')
}

function clean(value: unknown): JsonObject {
  const facts = asRecord(value)
  if (facts.schema !== SCHEMA) throw codedError('HARNESS_WORKSPACE_FACTS_INVALID')
  const nodes = rows(facts.nodes).map(({ title, kind, selected, status, preview }) => ({
    title: label(title),
    kind: label(kind, KIND),
    selected: selected === true,
    status: label(status, STATUS),
    preview: label(preview, PREVIEW),
  }))
  return Object.freeze<JsonObject>({
    schema: SCHEMA,
    source: 'submitted-canvas-overview',
    coverage: 'bounded-overview',
    nodeCount: countOf(facts.nodeCount),
    edgeCount: countOf(facts.edgeCount),
    selectedNodeCount: countOf(facts.selectedNodeCount),
    selectedGroupCount: countOf(facts.selectedGroupCount),
    selectedEdgeCount: countOf(facts.selectedEdgeCount),
    nodes,
    typeCounts: rows(facts.typeCounts).map(({ type, count }) => ({ type: label(type, KIND), count: countOf(count) })),
    truncated: facts.truncated === true,
  })
}

/** From the cleaned safe canvas summary of the task. */
export function workspaceFacts(summary: UnknownRecord): JsonObject {
  if (isRecord(summary.workspaceFacts)) return clean(summary.workspaceFacts)
  const overview = asRecord(summary.canvasOverview)
  const listed = Array.isArray(overview.nodes) ? overview.nodes.map(asRecord) : []
  const isSelected = ({ selected }: UnknownRecord) => selected === true
  // Selected nodes go first so that the cut to 12 rows drops unselected ones before them: of 20
  // nodes with 3 selected, those 3 and the first 9 others remain.
  const ordered = [...listed.filter(isSelected), ...listed.filter((node) => !isSelected(node))]
  const { nodeCount, edgeCount, typeCounts } = overview
  // The spread brings in the selected counts, and the keys after it override its own; clean then
  // copies named fields alone, so the rest of the summary goes no further. The result also counts
  // as truncated when nodeCount exceeds the list, as with 40 counted and 10 listed.
  return clean({
    ...summary,
    schema: SCHEMA,
    nodeCount,
    edgeCount,
    nodes: ordered.slice(0, MAX_ROWS).map(({ displayName, alias, kind, selected, status, contentSignal }) => ({
      title: displayName || alias,
      kind,
      selected,
      status,
      preview: contentSignal,
    })),
    typeCounts: Array.isArray(typeCounts) ? typeCounts.slice(0, MAX_ROWS) : [],
    truncated: overview.truncated === true || listed.length > MAX_ROWS || (countOf(nodeCount) ?? 0) > listed.length,
  })
}

/** Where the canvas lies, by the names of its folder and its file alone. */
export function workspaceLocation(location: unknown): JsonObject {
  const { source, storageKind, projectDirectory, canvasFile } = asRecord(location)
  if (source !== 'accepted-canvas-owner') return Object.freeze({ availability: 'unavailable' })
  return Object.freeze({
    source,
    storageKind: storageKind === 'project' || storageKind === 'personal' ? storageKind : 'unknown',
    projectDirectory: label(projectDirectory),
    canvasFile: label(canvasFile, FILE_NAME),
  })
}
