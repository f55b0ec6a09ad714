/*
 * Reads one captured node page by page, as text, prompt or table rows, together with the edges
 * that touch it. Opening a session finds the node in the query source and compares the given facts
 * with the digest taken at capture. Each read then checks the request, turns its cursor into a
 * place, cuts content and relations from there, and issues a new cursor unless both are finished.
 * The map of cursors is the session's only changing state: issuing fills it, reading looks places
 * up in it, and an exported copy can be replayed into a later session.
 */
import { utf8Length } from '#primitives'
import { nodeKindOfType } from '#shared/canvas/nodes/node-types.ts'
import { normalizeTableContent } from '#shared/canvas/table/table-data.ts'
import { tableCellText } from '#shared/canvas/table/table-text.ts'
import type { NodeData, NodeKind } from '#shared/canvas/types.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { asRecord, asText, withoutAbsent } from '#shared/kit/values.ts'
import type { MediaConfigurationBundle } from '../catalogue/types.ts'
import { isQueryRef } from '../formats/wire-data.ts'
import { readCurrentMediaConfiguration, type CurrentMediaConfiguration } from '../planners/current-configuration.ts'
import { nodeFactsDigest, type NodeFacts } from './build-source.ts'
import { freezeQueryJson, limitFailure, ownQueryRecord, queryDigest, queryFailure, queryScope } from './query-data.ts'
import { QUERY_SCHEMA } from './query-request.ts'
import type { QueryNodeEntry, QueryReferenceOwner, QueryScope, QuerySource } from './types.ts'

// All that a model may read of one node: its text, its prompt with the models behind it, or a table row by row.

export const DETAIL_DOMAIN = 'canvas-node-detail-v1'
const STATE_DOMAIN = 'canvas-node-detail-private-state-v1'
/**
 * Measured on the whole answer as canonical JSON. A page above it fails and is not shortened.
 */
const MAX_PAGE_BYTES = 131_072
/** Rows are taken while they leave room for the rest of a page. */
const MAX_ROWS_BYTES = 98_304
/**
 * For one page. Relations are paged beside the content, under the same cursor.
 */
const MAX_RELATIONS = 64
/**
 * Counts distinct cursors in one session, including those replayed from a prior state.
 */
const MAX_CURSORS = 20_000
const TEXT_LIMIT = { usual: 12_000, most: 12_000 }
const ROW_LIMIT = { usual: 20, most: 100 }

/**
 * Everything a cursor stands for: the node as captured, the request it continues, and the next
 * place in both content and relations.
 */
export interface DetailCursorFacts {
  readonly domain: typeof DETAIL_DOMAIN
  readonly snapshotDigest: string
  readonly nodeRef: string
  readonly nodeDigest: string
  readonly requestDigest: string
  readonly offset: number
  readonly relationOffset: number
  /**
   * Left out when it does not apply, never set to false, so the facts of an ordinary cursor do not
   * contain the key.
   */
  readonly transcriptText?: true
}

export type LocalKind = 'row' | 'column' | 'cell' | 'segment'

/** Names the parts of one node, beside the objects of its capture. */
export interface DetailReferenceOwner extends Pick<QueryReferenceOwner, 'ref'> {
  /**
   * A cell is named by its row id and column id joined with a null character, a segment by its
   * start and end, such as "0-250".
   */
  readonly localRef: (kind: LocalKind, nodePrivateId: string, localPrivateId: string) => string
  /**
   * Equal facts must give the same cursor again, because replaying a prior state compares the
   * results.
   */
  readonly cursor: (facts: DetailCursorFacts) => string
}

/** Places count code points, as a later change of the text does. */
export interface TextSegment {
  readonly text: string
  /**
   * The start is included and the end is not, so the end of one segment is the start of the next.
   */
  readonly start: number
  readonly end: number
  readonly totalCharacters: number
  /** With `namesParts`. */
  readonly rangeRef?: string
}

export interface NodeDetail {
  readonly kind: NodeKind
  readonly text?: TextSegment
  readonly prompt?: TextSegment
  readonly configuration?: CurrentMediaConfiguration
  readonly columns?: readonly { readonly columnRef: string; readonly title: string }[]
  readonly rows?: readonly {
    readonly rowRef: string
    readonly cells: readonly {
      readonly columnRef: string
      readonly text: string
      readonly reference?: true
      /** With `namesParts`, unless the cell stands for a group. */
      readonly cellRef?: string
    }[]
  }[]
  readonly rowOffset?: number
  readonly totalRows?: number
}

export interface NodeDetailPage {
  readonly schema: typeof QUERY_SCHEMA
  readonly scope: QueryScope
  readonly snapshotDigest: string
  readonly nodeRef: string
  readonly nodeDigest: string
  readonly detail: NodeDetail
  /**
   * One of the two sources is given, a node or a group. The node being read may stand on either
   * side.
   */
  readonly relations: readonly {
    readonly targetNodeRef: string
    readonly sourceNodeRef?: string
    readonly sourceGroupRef?: string
  }[]
  /**
   * True only when content and relations have both been given to the end; otherwise a next cursor
   * is present.
   */
  readonly complete: boolean
  readonly nextDetailCursor?: string
  /**
   * Covers the page together with its request digest and the cursor used, so it differs even
   * between equal pages reached in different ways.
   */
  readonly detailDigest: string
}

export interface NodeDetailRequest {
  readonly schema: typeof QUERY_SCHEMA
  readonly scope: QueryScope
  readonly nodeRef: string
  readonly snapshotDigest: string
  readonly expectedNodeDigest: string
  /** Characters of a text, rows of a table. */
  readonly detailLimit?: number
  readonly detailCursor?: string
}

export interface NodeDetailState {
  readonly nodeRef: string
  readonly nodeDigest: string
  readonly snapshotDigest: string
  readonly cursors: readonly (DetailCursorFacts & { readonly cursor: string })[]
  readonly stateDigest: string
}

export interface NodeDetailSession {
  readonly read: (request: NodeDetailRequest) => NodeDetailPage
  readonly exportState: () => NodeDetailState
}

export interface NodeDetailInput {
  readonly querySource: QuerySource
  readonly referenceOwner: DetailReferenceOwner
  readonly nodeRef: string
  /** What the page answered about the node. */
  readonly facts: { readonly node: NodeFacts; readonly selected: boolean }
  /**
   * Without it, a generation node is answered with its prompt alone.
   */
  readonly mediaBundle?: MediaConfigurationBundle | null
  /** A saved transcript is read instead of the prompt that made it. */
  readonly transcriptText?: boolean
  /** For tools that change a text or a cell by a name of its own. */
  readonly namesParts?: boolean
  /**
   * An exported state to go on from, so that cursors given out earlier keep working.
   */
  readonly prior?: NodeDetailState
}

/**
 * End and total use the unit of the content, code points or rows. The content is finished once the
 * end reaches the total.
 */
interface Slice {
  readonly detail: NodeDetail
  readonly end: number
  readonly total: number
}

const REQUEST_KEYS = [
  'schema',
  'scope',
  'nodeRef',
  'snapshotDigest',
  'expectedNodeDigest',
  'detailLimit',
  'detailCursor',
]

/**
 * A request may ask for up to 12,000 whatever the node is, and the limit of its kind then caps it.
 * For a table, 500 becomes 100 rows and no limit means 20, while 0 or 12,001 fails.
 */
function limitOf(given: number | undefined, { most, usual }: typeof TEXT_LIMIT): number {
  if (given === undefined) return usual
  return Number.isSafeInteger(given) && given >= 1 && given <= TEXT_LIMIT.most
    ? Math.min(given, most)
    : queryFailure('CANVAS_QUERY_LIMIT')
}

function textSlice(
  content: string,
  offset: number,
  limit: number | undefined,
  detailOf: (segment: TextSegment) => NodeDetail,
): Slice {
  // Splitting by code points keeps a surrogate pair whole, so an emoji is not cut in half between
  // pages.
  const points = Array.from(content)
  // A text of 30,000 code points read without a limit ends its pages at 12,000, 24,000 and 30,000.
  const end = Math.min(points.length, offset + limitOf(limit, TEXT_LIMIT))
  const segment = { text: points.slice(offset, end).join(''), start: offset, end, totalCharacters: points.length }
  return { detail: detailOf(segment), end, total: points.length }
}

function tableSlice(
  { facts, namesParts, referenceOwner }: NodeDetailInput,
  offset: number,
  limit: number | undefined,
): Slice {
  const { content, id } = facts.node
  const { localRef } = referenceOwner
  const table = normalizeTableContent(content)
  // Made once, so the cells of each row repeat the same column references as the heading.
  const columns = table.columns.map((column) => ({
    id: column.id,
    columnRef: localRef('column', id, column.id),
    title: column.title,
  }))
  const wanted = table.rows.slice(offset, offset + limitOf(limit, ROW_LIMIT))
  const rows: NonNullable<NodeDetail['rows']>[number][] = []
  let bytes = 0
  for (const row of wanted) {
    const shown = {
      rowRef: localRef('row', id, row.id),
      cells: columns.map((column) => {
        const isReference = table.cellRefs?.[row.id]?.[column.id] !== undefined
        const cell = { columnRef: column.columnRef, text: tableCellText(row, column.id) }
        // A cell that stands for a group is marked and gets no name of its own, even with
        // namesParts.
        if (isReference) return { ...cell, reference: true as const }
        return namesParts ? { ...cell, cellRef: localRef('cell', id, `${row.id}\0${column.id}`) } : cell
      }),
    }
    bytes += utf8Length(JSON.stringify(shown))
    // The first row is taken whatever its size; otherwise a single large row would leave the next
    // cursor at the same place for ever. With rows of 40,000 bytes, two fit and the third, at
    // 120,000, ends the page.
    if (rows.length > 0 && bytes > MAX_ROWS_BYTES) break
    rows.push(shown)
  }
  const detail: NodeDetail = {
    kind: 'table',
    columns: columns.map(({ columnRef, title }) => ({ columnRef, title })),
    rows,
    rowOffset: offset,
    totalRows: table.rows.length,
  }
  // Counts the rows taken, not those wanted, so a row dropped for its size opens the next page.
  return { detail, end: offset + rows.length, total: table.rows.length }
}

/**
 * The node's own type decides how it is read, and the kind noted at capture serves only when that
 * type has none.
 */
function contentSlice(input: NodeDetailInput, entry: QueryNodeEntry, offset: number, limit: number | undefined): Slice {
  const { facts, mediaBundle, namesParts, referenceOwner, transcriptText } = input
  const { node } = facts
  // Used for text nodes alone: documents, prompts and transcripts come without a range reference.
  const named = (text: TextSegment): TextSegment =>
    namesParts ? { ...text, rangeRef: referenceOwner.localRef('segment', node.id, `${text.start}-${text.end}`) } : text
  const data = asRecord(node.content)
  const kind = nodeKindOfType(node.definitionId) ?? (entry.descriptor.kind as NodeKind)
  switch (kind) {
    case 'table':
      return tableSlice(input, offset, limit)
    case 'text':
      return textSlice(asText(data.text), offset, limit, (text) => ({ kind, text: named(text) }))
    case 'document':
      return textSlice(asText(data.text), offset, limit, (text) => ({ kind, text }))
    case 'material':
      // Nothing to page through, so only the relations decide when a material node is complete.
      return { detail: { kind }, end: 0, total: 0 }
    default: {
      // The transcript is given as text, not as a prompt. Audio with another kind of output still
      // answers with its prompt.
      if (transcriptText && kind === 'audio' && data.artifactOutputKind === 'transcript') {
        return textSlice(asText(data.artifactOutput), offset, limit, (text) => ({ kind, text }))
      }
      const configuration = mediaBundle && readCurrentMediaConfiguration(kind, data as unknown as NodeData, mediaBundle)
      return textSlice(asText(data.prompt), offset, limit, (prompt) =>
        configuration ? { kind, prompt, configuration } : { kind, prompt },
      )
    }
  }
}

/** Reads one node of a capture, as it was when the capture was taken. */
export function createNodeDetailSession(input: NodeDetailInput): NodeDetailSession {
  const { facts, nodeRef, prior, querySource, referenceOwner, transcriptText } = input
  const { binding, edges, nodes, snapshotDigest } = querySource
  const entry = nodes.find(({ descriptor }) => descriptor.nodeRef === nodeRef)
  // The facts must belong to the very node that the reference names in this capture.
  if (!entry || facts.node.id !== entry.privateId) return queryFailure('CANVAS_NODE_NOT_FOUND')
  const { nodeDigest, presentation } = entry.descriptor
  // Selection is not among the digested node facts, so it is compared separately. A node selected
  // or deselected since the capture counts as stale.
  const isSame = nodeFactsDigest(facts.node) === nodeDigest && asRecord(presentation).selected === facts.selected
  if (!isSame) queryFailure('CANVAS_SNAPSHOT_STALE')

  // Takes edges that enter or leave the node. An edge from the node to itself appears once.
  const relations = edges.flatMap(({ descriptor }) => {
    const { sourceGroupRef, sourceNodeRef, targetNodeRef } = descriptor
    if (targetNodeRef !== nodeRef && sourceNodeRef !== nodeRef) return []
    return [sourceNodeRef ? { targetNodeRef, sourceNodeRef } : { targetNodeRef, sourceGroupRef: sourceGroupRef! }]
  })
  const cursors = new Map<string, NodeDetailState['cursors'][number]>()
  // The part that all cursors of this session share; issue adds the place to it.
  const bound = {
    domain: DETAIL_DOMAIN,
    snapshotDigest,
    nodeRef,
    nodeDigest,
    ...(transcriptText && { transcriptText: true as const }),
  } as const

  function issue(place: Pick<DetailCursorFacts, 'requestDigest' | 'offset' | 'relationOffset'>): string {
    const cursorFacts: DetailCursorFacts = { ...bound, ...place }
    const cursor = referenceOwner.cursor(cursorFacts)
    if (!isQueryRef(cursor, 'cursor')) queryFailure('CANVAS_CURSOR_INVALID')
    // Reading a page again may issue a cursor already held, which takes no new room and so passes
    // even at the limit.
    if (!cursors.has(cursor) && cursors.size >= MAX_CURSORS) queryFailure('CANVAS_QUERY_LIMIT')
    cursors.set(cursor, { ...cursorFacts, cursor })
    return cursor
  }

  // Cursors are listed in the order they were first issued, and that order is part of the digest.
  function exportState(): NodeDetailState {
    const state = { nodeRef, nodeDigest, snapshotDigest, cursors: [...cursors.values()] }
    return freezeQueryJson({ ...state, stateDigest: queryDigest(STATE_DOMAIN, state) })
  }

  // Each saved place is issued again and has to give the same cursor, so a state from another
  // node, snapshot or reading mode is caught when the owner's cursors reflect those facts. The
  // digest then confirms the state as a whole.
  if (prior) {
    for (const { cursor, offset, relationOffset, requestDigest } of prior.cursors) {
      if (issue({ requestDigest, offset, relationOffset }) !== cursor) queryFailure('CANVAS_CURSOR_INVALID')
    }
    if (exportState().stateDigest !== prior.stateDigest) queryFailure('CANVAS_SNAPSHOT_STALE')
  }

  function read(given: NodeDetailRequest): NodeDetailPage {
    const request = ownQueryRecord(given, REQUEST_KEYS) as unknown as NodeDetailRequest
    const { detailCursor, detailLimit } = request
    if (request.schema !== QUERY_SCHEMA) queryFailure('CANVAS_CURSOR_INVALID')
    if (canonicalJson(queryScope(request.scope)) !== canonicalJson(binding.scope)) queryFailure('CANVAS_SCOPE_MISMATCH')
    if (request.nodeRef !== nodeRef) queryFailure('CANVAS_NODE_NOT_FOUND')
    if (request.snapshotDigest !== snapshotDigest || request.expectedNodeDigest !== nodeDigest) {
      queryFailure('CANVAS_SNAPSHOT_STALE')
    }
    // The limit is part of the request, so a cursor works only with the limit it was issued under.
    // Leaving the limit out and asking for 12,000 are different requests, even where they cut
    // alike.
    const requestDigest = queryDigest('canvas-node-detail-request-v1', { nodeRef, detailLimit: detailLimit ?? null })
    const place =
      detailCursor === undefined ? { offset: 0, relationOffset: 0, requestDigest } : cursors.get(detailCursor)
    // An unknown cursor has no place and fails this comparison too, so one check covers both
    // cases.
    if (place?.requestDigest !== requestDigest) return queryFailure('CANVAS_CURSOR_INVALID')

    const { detail, end, total } = contentSlice(input, entry!, place.offset, detailLimit)
    // Content and relations advance independently. With a short text and 150 relations, three
    // pages carry 64, 64 and 22 relations, and the text segment is empty after the first.
    const relationEnd = Math.min(relations.length, place.relationOffset + MAX_RELATIONS)
    const complete = end >= total && relationEnd >= relations.length
    // A cursor is issued only when something is left, and withoutAbsent drops the key on the last
    // page.
    const page = withoutAbsent<Omit<NodeDetailPage, 'detailDigest'>>({
      schema: QUERY_SCHEMA,
      scope: binding.scope,
      snapshotDigest,
      nodeRef,
      nodeDigest,
      detail,
      relations: relations.slice(place.relationOffset, relationEnd),
      complete,
      nextDetailCursor: complete ? undefined : issue({ requestDigest, offset: end, relationOffset: relationEnd }),
    })
    // Taken before the digest is added to the page; anyone recomputing it has to leave that field
    // out.
    const detailDigest = queryDigest('canvas-node-detail-page-v1', {
      requestDigest,
      cursor: detailCursor ?? null,
      page,
    })
    const answer = freezeQueryJson<NodeDetailPage>({ ...page, detailDigest })
    return utf8Length(canonicalJson(answer)) > MAX_PAGE_BYTES ? limitFailure() : answer
  }

  // Only these two calls are handed out, so the cursor map can be changed through read alone once
  // the session is open.
  return Object.freeze<NodeDetailSession>({ read, exportState })
}
