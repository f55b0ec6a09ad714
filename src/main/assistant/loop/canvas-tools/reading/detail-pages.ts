/*
 * Reads the content of one captured node and cuts it into pages for the model. A first read checks
 * the capture, runs a detail session until the node is complete and projects every page at once.
 * The result shows the first page and carries the whole list, so a later read with a prior result
 * only moves an index forward. Each page keeps a public part for the model apart from the bindings
 * and internal cursor that stay with the program.
 */
import { utf8Length } from '#primitives'
import {
  createNodeDetailSession,
  type NodeDetailPage,
  type NodeDetailRequest,
  type TextSegment,
} from '#shared/assistant/query/node-detail.ts'
import { QUERY_SCHEMA } from '#shared/assistant/query/query-request.ts'
import { queryFailure } from '#shared/assistant/query/query-data.ts'
import type { QueryNodeEntry } from '#shared/assistant/query/types.ts'
import { canonicalJson, deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { exactRecord } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import {
  createAssistantCanvasDetailReferencesFromQuery,
  type DetailReferences,
} from '#main/assistant/context/detail-references.ts'
import {
  failPage,
  nodeRef as visibleRef,
  type PagedCapture,
  rebindCapture,
  type ReboundCapture,
} from './rebound-capture.ts'
import type { CapturedNodeFacts, DetailPage, DetailRead, ReadNodeBinding, RetainedCapture } from './types.ts'

const MAX_PAGES = 128
/**
 * Two mebibytes, counted over all projected pages of one node together, private bindings included.
 */
const MAX_BYTES = 2_097_152

export interface DetailFlags {
  readonly tableReferences?: boolean
  readonly transcriptText?: boolean
}

export interface DetailArguments {
  /** As the model named the node. */
  readonly nodeRef?: string
  readonly limit?: number
  readonly cursor?: string
}

export type DetailCapture = PagedCapture & { readonly nodeFacts?: CapturedNodeFacts }

interface OpenNode extends ReboundCapture {
  readonly entry: QueryNodeEntry
  readonly facts: CapturedNodeFacts
  readonly details: DetailReferences
}

/**
 * Checks that the captured facts belong to the node asked for before anything is read from them.
 * The node must appear in the rebound source, and the facts must carry the same id and a boolean
 * selection.
 */
function openNode(capture: DetailCapture, scope: RunScope, nodeId: string, transcriptText: boolean): OpenNode {
  const { source, references } = rebindCapture(capture, scope)
  const entry = source.nodes.find(({ privateId }) => privateId === nodeId)
  const facts = exactRecord(capture.nodeFacts, ['node', 'selected'], failPage) as unknown as CapturedNodeFacts
  const node = exactRecord(facts.node, ['id', 'definitionId', 'status', 'frame', 'content'], failPage)
  if (!entry || node.id !== nodeId || typeof facts.selected !== 'boolean') return failPage()
  const captured = { scope, captureId: capture.inventory.captureId, source, references: capture.references }
  const details = createAssistantCanvasDetailReferencesFromQuery(captured, entry.descriptor.nodeRef, { transcriptText })
  return { source, references, entry, facts, details }
}

const isTranscript = ({ facts }: OpenNode) => asRecord(facts.node.content).artifactOutputKind === 'transcript'

/**
 * Chooses one of three shapes: a text segment, a table, or a note that the content is not
 * available. Text goes before prompt, and a table needs both columns and rows.
 */
function contentOf(
  open: OpenNode,
  { detail }: NodeDetailPage,
  { tableReferences, transcriptText }: DetailFlags,
): UnknownRecord {
  const segment: TextSegment | undefined = detail.text ?? detail.prompt
  if (segment) {
    // The source is marked as a transcript only for audio whose facts say so, and only when the
    // flag asks for it.
    const isSpoken = transcriptText && detail.kind === 'audio' && isTranscript(open)
    return { ...segment, ...(isSpoken && { source: 'transcript' }) }
  }
  if (!detail.columns || !detail.rows) return { available: false, reason: 'resource-content-not-authorized' }
  const { columns, rowOffset, totalRows } = detail
  // With table references each cell keeps its column reference and its flag, which defaults to
  // false. Without them a row is a bare list of texts, so a reader depends on the column order.
  const rows = detail.rows.map(({ rowRef, cells }) =>
    tableReferences
      ? {
          rowRef,
          cells: cells.map(({ columnRef, text, reference = false }) => ({ columnRef, text, referenced: reference })),
        }
      : cells.map(({ text }) => text),
  )
  return { columns: tableReferences ? columns : columns.map(({ title }) => title), rows, rowOffset, totalRows }
}

/** What later changes of the table may refer to. */
function tableBindingsOf(
  open: OpenNode,
  { detail, nodeDigest }: NodeDetailPage,
  captureId: string,
): DetailPage['tableBindings'] {
  const { entry, facts, details } = open
  const bind = (ref: string, kind: 'row' | 'column', label: string) => {
    const local = details.resolveLocal(ref)
    // A reference that resolves to another kind or another node fails the page, so a row can't be
    // bound where a column is meant.
    if (local?.kind !== kind || local.nodePrivateId !== entry.privateId) return failPage()
    return { ref, kind, id: local.localPrivateId, label }
  }
  // Row labels count from one over the whole table: with rowOffset 20, the first row on the page
  // (index 0) is labelled 第21行.
  const { columns = [], rows = [], rowOffset = 0 } = detail
  return {
    nodeId: entry.privateId,
    nodeDigest,
    captureId,
    factsDigest: digest('assistant-main-table-observed-facts-v1', facts.node),
    entries: [
      ...columns.map(({ columnRef, title }) => bind(columnRef, 'column', title)),
      ...rows.map(({ rowRef }, index) => bind(rowRef, 'row', `第${rowOffset + index + 1}行`)),
    ],
  }
}

/**
 * Turns a session page into its public and private halves. Relations have to be mapped before the
 * bindings are listed, because name records a binding for every node it mentions.
 */
function projectPage(
  open: OpenNode,
  page: NodeDetailPage,
  scope: RunScope,
  { inventory }: DetailCapture,
  args: DetailArguments,
  flags: DetailFlags,
): DetailPage {
  const { source, entry } = open
  const { captureId, readAt } = inventory
  const bindings = new Map<string, ReadNodeBinding>()
  const name = (queryRef: string): string => {
    const node = source.nodes.find(({ descriptor }) => descriptor.nodeRef === queryRef) ?? failPage()
    const ref = visibleRef(scope, node.privateId)
    bindings.set(ref, { nodeRef: ref, nodeId: node.privateId, kind: node.descriptor.kind })
    return ref
  }
  // The fallback covers an unknown group as well as an empty title.
  const groupTitle = (ref: string) =>
    source.groups.find(({ descriptor }) => descriptor.groupRef === ref)?.descriptor.title || '分组'
  const relations = page.relations.map(({ targetNodeRef, sourceNodeRef, sourceGroupRef }) => ({
    target: name(targetNodeRef),
    ...(sourceNodeRef ? { source: name(sourceNodeRef) } : { sourceGroup: groupTitle(sourceGroupRef!) }),
  }))

  // A node keeps the name under which it was asked for.
  const own = visibleRef(scope, entry.privateId)
  const { nodeRef = own } = args
  // A relation may already have bound this node under its usual reference. Removing that entry
  // keeps the node from being listed twice when the model used a different name.
  bindings.delete(own)
  bindings.set(nodeRef, { nodeRef, nodeId: entry.privateId, kind: entry.descriptor.kind })
  const { complete, nextDetailCursor, detailDigest, detail } = page
  // The model gets a digest over scope, capture and page in place of the session's cursor, which
  // is kept privately as nextInternalCursor.
  const nextCursor =
    nextDetailCursor &&
    `cursor-${digest('assistant-main-detail-cursor-v1', { scope, captureId, pageDigest: detailDigest })}`
  const next = nextCursor && { nextCursor }
  return {
    public: {
      nodeRef,
      title: entry.descriptor.title,
      kind: entry.descriptor.kind,
      content: contentOf(open, page, flags),
      relations,
      complete,
      mediaRead: false,
      observedAt: new Date(readAt).toISOString(),
      ...next,
    },
    nodeBindings: [...bindings.values()],
    nodeId: entry.privateId,
    ...(flags.tableReferences && detail.columns && { tableBindings: tableBindingsOf(open, page, captureId) }),
    ...next,
    ...(nextDetailCursor && { nextInternalCursor: nextDetailCursor }),
  }
}

/** The next page of a read. All pages were read together. */
function continueRead(
  capture: RetainedCapture,
  scope: RunScope,
  { cursor }: DetailArguments,
  prior: DetailRead,
): DetailRead {
  const { pages, index, nextCursor, nodeProof } = prior
  const proof = 'nodeReadProof' in capture ? capture.nodeReadProof : undefined
  // With prior index 0 this picks pages[1]. After the last page it is undefined, and the read
  // fails below.
  const page = Array.isArray(pages) && pages.length <= MAX_PAGES ? pages[index + 1] : undefined
  // Scope, proof and cursor must all fit the earlier read. A capture without a proof is compared
  // as null, so it does not match a stored proof.
  const isNext =
    canonicalJson(capture.inventory.scope) === canonicalJson(scope) &&
    canonicalJson(proof ?? null) === canonicalJson(nodeProof) &&
    cursor === nextCursor
  // The page list and the proof are passed on unchanged, so this result can serve as the prior of
  // the next read.
  return page && isNext ? deepFreeze({ ...page, pages, index: index + 1, nodeProof }) : failPage()
}

/**
 * Starts a read, or continues one when prior is given. In a continuation only the cursor of args
 * counts: limit and flags shaped the pages when they were first built and have no effect any more.
 */
export function readPage(
  capture: DetailCapture | RetainedCapture,
  scope: RunScope,
  nodeId: string,
  args: DetailArguments,
  prior?: DetailRead,
  flags: DetailFlags = {},
): DetailRead {
  if (prior) return continueRead(capture as RetainedCapture, scope, args, prior)
  const { transcriptText = false } = flags
  const given = capture as DetailCapture
  const open = openNode(given, scope, nodeId, transcriptText)
  const { source, entry, facts, details } = open
  const { nodeRef, nodeDigest } = entry.descriptor
  const session = createNodeDetailSession({
    querySource: source,
    referenceOwner: details,
    nodeRef,
    facts: facts as never,
    transcriptText,
  })
  // The digests bind each page request to this snapshot and this node, and they stay the same for
  // the whole loop. Only the cursor changes.
  const request: NodeDetailRequest = {
    schema: QUERY_SCHEMA,
    scope: source.binding.scope,
    nodeRef,
    snapshotDigest: source.snapshotDigest,
    expectedNodeDigest: nodeDigest,
    ...(args.limit !== undefined && { detailLimit: args.limit }),
  }
  const pages: DetailPage[] = []
  let bytes = 0
  // The first round has no cursor, and later rounds use the one from the page before. The loop is
  // left by a complete page or an error, or after MAX_PAGES pages.
  for (let detailCursor: string | undefined; pages.length < MAX_PAGES;) {
    const page = session.read({ ...request, ...(detailCursor && { detailCursor }) })
    const projected = projectPage(open, page, scope, given, args, flags)
    bytes += utf8Length(canonicalJson(projected))
    // Exactly MAX_BYTES still passes. One byte more fails the whole read, and the pages gathered
    // so far are dropped.
    if (bytes > MAX_BYTES) queryFailure('CANVAS_QUERY_LIMIT')
    pages.push(projected)
    if (page.complete) {
      const { captureId } = given.inventory
      const nodeProof = { nodeId, nodeDigest, captureId, querySourceDigest: source.binding.sourceDigest }
      // Only a node read to its end gets here. The first page is spread on top, and the proof
      // records which node, capture and source the pages came from, for continueRead to compare.
      return deepFreeze({ ...pages[0]!, pages, index: 0, nodeProof })
    }
    detailCursor = page.nextDetailCursor
  }
  // Reached when 128 pages did not complete the node. The read fails rather than giving a cut list
  // as if it were whole.
  return queryFailure('CANVAS_QUERY_LIMIT')
}
