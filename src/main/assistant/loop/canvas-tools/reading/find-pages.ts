/*
 * Searches a captured canvas for nodes and builds one page of results for the model. searchCapture
 * opens a query session, or restores it from an earlier page, and findPage turns the descriptors
 * it yields into rows with visible references. If content is wanted, captured texts and tables are
 * read through readPage and put into their rows as long as they fit two byte limits. The result
 * also carries the request, the session state and the internal cursor that the next page needs.
 */
import { utf8Length } from '#primitives'
import { QUERY_SCHEMA } from '#shared/assistant/query/query-request.ts'
import {
  createCanvasV3AssistantNodeQuerySession,
  restoreCanvasV3AssistantNodeQuerySession,
} from '#shared/assistant/query/query-session.ts'
import type { QueryRequest, QuerySessionState } from '#shared/assistant/query/types.ts'
import { canonicalJson, deepFreeze, digest, type JsonObject } from '#shared/kit/canonical-json.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { type DetailFlags, readPage } from './detail-pages.ts'
import { failPage, nodeRef as visibleRef, type PagedCapture, rebindCapture } from './rebound-capture.ts'
import type { DetailRead, FindPage, HarnessQueryCapture, ReadNodeBinding } from './types.ts'

const USUAL_LIMIT = 16
const MAX_PUBLIC_BYTES = 49_152
const MAX_DETAIL_BYTES = 2_097_152
const READABLE = ['text', 'table'] as const
/**
 * Passed on as the detail limit of a page, with a separate value for each readable kind.
 */
const DETAIL_LIMITS = { text: 4_000, table: 20 } as const

export interface FindFlags extends DetailFlags {
  /** Also shows the texts and tables that were captured with the search. */
  readonly queryContent?: boolean
}

export type FindCapture = PagedCapture & Pick<HarnessQueryCapture, 'nodeDetails'>

type Row = UnknownRecord & { readonly nodeRef: string; readonly kind: string }

function requestOf({ binding, snapshotDigest }: HarnessQueryCapture['source'], args: JsonObject): QueryRequest {
  const { kind, query, limit = USUAL_LIMIT } = args
  // An empty query is the same as none: kind "text" with query "" gives a filter with kinds
  // ["text"] alone.
  const filter = {
    ...(kind !== undefined && { kinds: [kind as string] }),
    ...(query !== undefined && query !== '' && { titleOrContentSignal: query as string }),
  }
  return {
    schema: QUERY_SCHEMA,
    scope: binding.scope,
    snapshotDigest,
    filter,
    order: 'canvas-order',
    limit: limit as number,
  }
}

/** The row with its node's content in place of the summary; null when there is no room or nothing that can be read. */
function withDetail(
  row: Row,
  capture: FindCapture,
  scope: RunScope,
  nodeId: string,
  flags: FindFlags,
): { readonly row: Row; readonly read: DetailRead } | null {
  const captured = capture.nodeDetails?.find((detail) => detail.nodeId === nodeId)
  if (!captured) return null
  // The caller passes only readable kinds, so this lookup finds a value.
  const limit = DETAIL_LIMITS[row.kind as keyof typeof DETAIL_LIMITS]
  const args = { nodeRef: row.nodeRef, limit }
  try {
    const read = readPage({ ...capture, nodeFacts: captured.facts }, scope, nodeId, args, undefined, flags)
    const { content, complete, relations } = read.public
    const { nextCursor } = read
    const detail = {
      content,
      complete,
      ...(nextCursor && { nextCursor }),
      ...((relations as readonly unknown[]).length > 0 && { relations }),
    }
    // The summary is dropped because the detail replaces it.
    const { summary: _summary, ...rest } = row
    return { row: { ...rest, detailAvailable: true, detail } as unknown as Row, read }
  } catch (error) {
    // Running into a size limit costs only this row its content, and the row keeps its summary.
    // Any other error goes on and fails the search.
    if (isOneOf(errorMessage(error), ['CANVAS_QUERY_LIMIT', 'CANVAS_SAFE_PROJECTION_LIMIT'])) return null
    throw error
  }
}

export type Search = ReturnType<typeof searchCapture>

export function searchCapture(capture: PagedCapture, scope: RunScope, args: JsonObject, prior?: FindPage) {
  const { source, references } = rebindCapture(capture, scope)
  // A continued search repeats the stored request, so changed arguments can't alter the filter or
  // limit between pages.
  const request = prior ? (prior.request as unknown as QueryRequest) : requestOf(source, args)
  // The stored state has no source, so the freshly rebound one is put back before the session is
  // restored.
  const session = prior
    ? restoreCanvasV3AssistantNodeQuerySession({ ...prior.state, source } as unknown as QuerySessionState, references)
    : createCanvasV3AssistantNodeQuerySession(source, references)
  const cursor = prior && { cursor: prior.nextInternalCursor! }
  return { source, request, session, page: session.read({ ...request, ...cursor }, source.binding) }
}

/** The first texts and tables that a search finds. */
export function readableOf({ page, source }: Search, limit: number): string[] {
  // Query references are turned into private node ids here. A descriptor whose node is not in the
  // source fails the page.
  const idOf = (nodeRef: string) => source.nodes.find((node) => node.descriptor.nodeRef === nodeRef)?.privateId
  return page.descriptors
    .filter(({ kind }) => isOneOf(kind, READABLE))
    .slice(0, limit)
    .map(({ nodeRef }) => idOf(nodeRef) ?? failPage())
}

/**
 * Builds the page from a search, which a caller may hand in if it has already run one. Such a
 * search should come from the same capture, scope, arguments and prior, as its source, session and
 * page are used without another check.
 */
export function findPage(
  capture: FindCapture,
  scope: RunScope,
  args: JsonObject,
  prior?: FindPage,
  flags: FindFlags = {},
  search = searchCapture(capture, scope, args, prior),
): FindPage {
  const { page, request, session, source } = search
  const { captureId, readAt } = capture.inventory

  const bindings = new Map<string, ReadNodeBinding>()
  let rows = page.descriptors.map((descriptor): Row => {
    const entry = source.nodes.find((node) => node.descriptor.nodeRef === descriptor.nodeRef) ?? failPage()
    const { title, kind, status, contentSignal: summary, presentation } = entry.descriptor
    const nodeRef = visibleRef(scope, entry.privateId)
    bindings.set(nodeRef, { nodeRef, nodeId: entry.privateId, kind })
    const { selected } = asRecord(presentation)
    // Readable rows start with detailAvailable false, which stays if their content is not captured
    // or does not fit. Other kinds don't get the field.
    const readable = flags.queryContent && isOneOf(kind, READABLE) && { detailAvailable: false }
    return { nodeRef, title, kind, status, summary, selected, ...readable }
  })
  const nextCursor =
    page.nextCursor &&
    `cursor-${digest('assistant-main-query-cursor-v1', { scope, captureId, pageDigest: page.pageDigest })}`
  // A function rather than a value, because the same public shape is measured for every candidate
  // and built once more for the result.
  const publicOf = (nodes: readonly Row[]) => ({
    nodes,
    total: page.counts.matchedNodeCount,
    complete: page.complete,
    mediaRead: false,
    observedAt: new Date(readAt).toISOString(),
    ...(nextCursor && { nextCursor }),
  })

  const details: DetailRead[] = []
  let detailBytes = 0
  // The iterator belongs to the first array, while rows.with makes a copy. Reassigning rows
  // therefore does not disturb the loop, and the indexes stay aligned.
  for (const [index, row] of rows.entries()) {
    const isWanted = flags.queryContent && isOneOf(row.kind, READABLE)
    const shown = isWanted && withDetail(row, capture, scope, bindings.get(row.nodeRef)!.nodeId, flags)
    if (!shown) continue
    const candidate = rows.with(index, shown.row)
    const bytes = utf8Length(canonicalJson(shown.read))
    // The public limit covers the whole page with this row's detail in place. The detail limit
    // adds up complete reads: with 2,000,000 bytes used, a read of 100,000 makes 2,100,000 and is
    // over 2,097,152.
    const fits =
      utf8Length(canonicalJson(publicOf(candidate))) <= MAX_PUBLIC_BYTES && detailBytes + bytes <= MAX_DETAIL_BYTES
    // Going on instead of stopping gives a smaller node further down the chance to fit.
    if (!fits) continue
    rows = candidate
    detailBytes += bytes
    details.push(shown.read)
    for (const binding of shown.read.nodeBindings) {
      // Details can mention related nodes that are not among the rows. They are added, but a
      // binding that a row has already made is kept.
      if (!bindings.has(binding.nodeRef)) bindings.set(binding.nodeRef, binding)
    }
  }

  // The source is left out of the stored state, and searchCapture supplies it again from the
  // capture.
  const { source: _source, ...state } = session.exportState()
  return deepFreeze({
    public: publicOf(rows),
    nodeBindings: [...bindings.values()],
    request: request as unknown as UnknownRecord,
    state: state as unknown as UnknownRecord,
    ...(nextCursor && { nextCursor, nextInternalCursor: page.nextCursor }),
    ...(flags.queryContent && { details }),
  })
}
