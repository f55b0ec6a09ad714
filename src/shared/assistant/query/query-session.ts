/*
 * Serves a validated source as a chain of pages. `read` cleans the request, checks it against the
 * current binding, works out the matched nodes and their relations afresh, and cuts out the part
 * that the cursor's place names. The table of cursors is the only state that changes: `issue`
 * fills it, both when a page has a successor and when an exported session is restored. A cursor
 * therefore works only in a session that issued it or was restored with it.
 */
import { utf8Length } from '#primitives'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { atOnce, type Steps } from '#shared/kit/steps.ts'
import { asList, withoutAbsent } from '#shared/kit/values.ts'
import { isQueryRef } from '../formats/wire-data.ts'
import {
  freezeQueryJson,
  limitFailure,
  ownQueryRecord,
  queryAssertDigest,
  queryDigest,
  queryFailure,
} from './query-data.ts'
import {
  assertCanvasV3AssistantCurrentQueryBinding,
  cleanQueryRequest,
  matchingNodes,
  MAX_CONTENT_SIGNAL,
  MAX_PAGE_NODES,
  QUERY_SCHEMA,
} from './query-request.ts'
import { assertSourceForm, namedBy, validateQuerySource, validateSourceInSteps } from './query-source.ts'
import type {
  CanvasQuerySession,
  QueryCursorFacts,
  QueryEdgeEntry,
  QueryGroupEntry,
  QueryNodeEntry,
  QueryPage,
  QueryReferenceOwner,
  QuerySessionState,
  QuerySource,
} from './types.ts'

// Pages follow the matched nodes in canvas order. The links and groups that touch a window of nodes are spread over as
// many pages as they need.

const SESSION_SCHEMA = 'canvas-v3-assistant-query-session-v1'
const LIMITS = Object.freeze({
  nodes: MAX_PAGE_NODES,
  groupMembers: 32,
  edges: 64,
  responseUtf8Bytes: 131_072,
  contentSignal: MAX_CONTENT_SIGNAL,
})
/**
 * Counts distinct cursors: reading a page again issues the one already held and takes no new room.
 */
const MAX_CURSORS = 10_000

type CursorRecord = QuerySessionState['cursors'][number]
/**
 * The snapshot digest is left out because a session has one source; `issue` adds it for the owner.
 */
type CursorPlace = Omit<QueryCursorFacts, 'snapshotDigest'>

interface GroupChunk {
  readonly group: QueryGroupEntry
  readonly memberOffset: number
}

interface Relations {
  readonly edges: readonly { readonly edge: QueryEdgeEntry; readonly index: number }[]
  readonly groups: readonly { readonly group: QueryGroupEntry; readonly index: number }[]
}

/** Each link and group with the place of the first matched node that it touches; the others are left out. */
function relationsOf(source: QuerySource, matched: readonly QueryNodeEntry[]): Relations {
  const places = new Map(matched.map(({ descriptor }, index) => [descriptor.nodeRef, index]))
  // Infinity means that no matched node is touched, which also holds for an empty list.
  const firstOf = (refs: readonly string[]) =>
    refs.reduce((least, ref) => Math.min(least, places.get(ref) ?? Infinity), Infinity)
  // Two maps are needed. Links read a group's place from its members alone; were they to read the
  // places that other links have lowered, the result would depend on the order of the links.
  const memberPlaces = new Map(source.groups.map((group) => [group.descriptor.groupRef, firstOf(group.memberRefs)]))
  const groupPlaces = new Map(memberPlaces)
  const edges = source.edges.flatMap((edge) => {
    const { sourceGroupRef, sourceNodeRef, targetNodeRef } = edge.descriptor
    const from = sourceNodeRef ? firstOf([sourceNodeRef]) : (memberPlaces.get(sourceGroupRef!) ?? Infinity)
    const index = Math.min(firstOf([targetNodeRef]), from)
    if (index === Infinity) return []
    // Brings a group forward to the link that starts from it. If its first matched member is at 5
    // and the link's target at 2, both link and group get place 2 and fall in the same window. A
    // group without matched members is kept this way too.
    if (sourceGroupRef) groupPlaces.set(sourceGroupRef, Math.min(groupPlaces.get(sourceGroupRef)!, index))
    return [{ edge, index }]
  })
  const groups = source.groups.flatMap((group) => {
    const index = groupPlaces.get(group.descriptor.groupRef)!
    return index === Infinity ? [] : [{ group, index }]
  })
  return { edges, groups }
}

/**
 * An empty group still gets one chunk, so that its descriptor is shown. 70 members give three, at
 * offsets 0, 32 and 64.
 */
function chunksOf(group: QueryGroupEntry): GroupChunk[] {
  const count = Math.max(1, Math.ceil(group.memberRefs.length / LIMITS.groupMembers))
  return Array.from({ length: count }, (_, index) => ({ group, memberOffset: index * LIMITS.groupMembers }))
}

/**
 * Chunks of one group follow each other, so the page's own next cursor leads to its next members.
 * With 70 members, offset 32 ends at 64 and has a cursor; offset 64 ends at 96 and has none.
 */
function groupPage({ group, memberOffset }: GroupChunk, nextCursor: string | undefined): QueryPage['groups'][number] {
  const { descriptor, memberRefs } = group
  const end = memberOffset + LIMITS.groupMembers
  return withoutAbsent({
    ...descriptor,
    memberOffset,
    memberRefsPage: memberRefs.slice(memberOffset, end),
    nextMemberCursor: end < memberRefs.length ? nextCursor : undefined,
  })
}

function openSession(source: QuerySource, owner: QueryReferenceOwner) {
  const cursors = new Map<string, CursorRecord>()

  function issue(place: CursorPlace): string {
    const facts = { snapshotDigest: source.snapshotDigest, ...place }
    const cursor = owner.cursor(facts)
    // The owner is asked twice because a cursor must be repeatable: a restore mints each one again
    // and expects the same text.
    if (!isQueryRef(cursor, 'cursor') || owner.cursor(facts) !== cursor) return queryFailure('CANVAS_CURSOR_INVALID')
    const record = freezeQueryJson({ ...place, cursor })
    const held = cursors.get(cursor)
    // One cursor may stand for one place only; otherwise a later place would silently replace an
    // earlier one.
    if (held && canonicalJson(held) !== canonicalJson(record)) queryFailure('CANVAS_CURSOR_INVALID')
    if (!held && cursors.size >= MAX_CURSORS) queryFailure('CANVAS_QUERY_LIMIT')
    cursors.set(cursor, record)
    return cursor
  }

  const read: CanvasQuerySession['read'] = (given, current) => {
    const request = cleanQueryRequest(given)
    assertCanvasV3AssistantCurrentQueryBinding(source, request, current)
    const { cursor, filter, limit, order } = request
    // The limit belongs to the digest, since the offsets of a cursor make sense only with the page
    // size that produced them.
    const digestOfQuery = queryDigest('canvas-query-filter-v1', { filter, limit, order })
    const place = cursor === undefined ? { nodeOffset: 0, relationOffset: 0 } : cursors.get(cursor)
    // The starting place has no `queryDigest`, so only places from the table are compared with the
    // query.
    if (!place || ('queryDigest' in place && place.queryDigest !== digestOfQuery)) {
      return queryFailure('CANVAS_CURSOR_INVALID')
    }
    const { nodeOffset, relationOffset } = place
    const matched = matchingNodes(source, filter)
    const related = relationsOf(source, matched)
    // Each relation has one index and windows advance by `limit`, so it falls in exactly one
    // window: with limit 10, index 12 belongs to the window from 10 to 19.
    const isInWindow = ({ index }: { readonly index: number }) => index >= nodeOffset && index < nodeOffset + limit
    const edges = related.edges.filter(isInWindow)
    const chunks = related.groups.filter(isInWindow).flatMap(({ group }) => chunksOf(group))
    // Links and group chunks are paged side by side. 100 links need two pages and three chunks
    // need three, so there are three pages and the last has no links. A window without relations
    // still has one page for its nodes.
    const relationPages = Math.max(1, Math.ceil(edges.length / LIMITS.edges), chunks.length)
    // Offset 0 is allowed with no matches, so that an empty result is a complete page and not a
    // bad cursor.
    const isBeyond = nodeOffset > 0 && nodeOffset >= matched.length
    if (isBeyond || relationOffset >= relationPages) queryFailure('CANVAS_CURSOR_INVALID')

    // All relation pages of a window come before the next window. With limit 10, 25 matches and
    // two relation pages in the first window, the places run (0, 0), (0, 1), (10, 0).
    const next =
      relationOffset + 1 < relationPages
        ? { nodeOffset, relationOffset: relationOffset + 1 }
        : nodeOffset + limit < matched.length
          ? { nodeOffset: nodeOffset + limit, relationOffset: 0 }
          : undefined
    const nextCursor = next && issue({ queryDigest: digestOfQuery, ...next })
    const chunk = chunks[relationOffset]
    const { binding, readAt, snapshotDigest } = source
    const page = withoutAbsent<Omit<QueryPage, 'pageDigest'>>({
      schema: QUERY_SCHEMA,
      scope: binding.scope,
      canvasRevision: binding.canvasRevision,
      catalogRevision: binding.catalogRevision,
      descriptorDigest: binding.descriptorDigest,
      readAt,
      snapshotDigest,
      descriptors:
        relationOffset === 0 ? matched.slice(nodeOffset, nodeOffset + limit).map(({ descriptor }) => descriptor) : [],
      groups: chunk ? [groupPage(chunk, nextCursor)] : [],
      edges: edges
        .slice(relationOffset * LIMITS.edges, (relationOffset + 1) * LIMITS.edges)
        .map(({ edge }) => edge.descriptor),
      nextCursor,
      complete: !next,
      limits: LIMITS,
      counts: {
        canvasNodeCount: source.nodes.length,
        matchedNodeCount: matched.length,
        relatedGroupCount: related.groups.length,
        relatedEdgeCount: related.edges.length,
      },
    })
    // The digest ties the page to its query and cursor. A first page states null, because an unset
    // member would be dropped.
    const pageDigest = queryDigest('canvas-query-page-v1', {
      queryDigest: digestOfQuery,
      cursor: cursor ?? null,
      page,
    })
    const answer = freezeQueryJson<QueryPage>({ ...page, pageDigest })
    // A page that is too large fails as a whole; it is not shortened.
    return utf8Length(canonicalJson(answer)) > LIMITS.responseUtf8Bytes ? limitFailure() : answer
  }

  const exportState = (): QuerySessionState => {
    const state = { schema: SESSION_SCHEMA, source, cursors: [...cursors.values()] } as const
    return freezeQueryJson({ ...state, stateDigest: stateDigestOf(state) })
  }
  return { issue, session: Object.freeze<CanvasQuerySession>({ read, exportState }) }
}

/**
 * Picks its three members by name, so that a restored state, which also holds `stateDigest`, gives
 * the same digest as the one exported.
 */
const stateDigestOf = ({ cursors, schema, source }: Omit<QuerySessionState, 'stateDigest'>): string =>
  queryDigest('canvas-query-private-session-v1', { schema, source, cursors })

/** Reads a source page by page. The caller has admitted the source: a session grants nothing. */
export const createCanvasV3AssistantNodeQuerySession = (
  source: QuerySource,
  owner: QueryReferenceOwner,
): CanvasQuerySession => atOnce(openQuerySession(source, owner))

export function* openQuerySession(source: QuerySource, owner: QueryReferenceOwner): Steps<CanvasQuerySession> {
  return openSession(yield* validateSourceInSteps(source, namedBy(owner)), owner).session
}

/** Goes on with an exported session, also in another life of the process. */
export function restoreCanvasV3AssistantNodeQuerySession(
  value: QuerySessionState,
  owner: QueryReferenceOwner,
): CanvasQuerySession {
  // The steps go from form to digest to full validation, so that a malformed source, an altered
  // state and an unsound reference fail with their own checks.
  const state = ownQueryRecord(value, ['schema', 'source', 'cursors', 'stateDigest']) as unknown as QuerySessionState
  assertSourceForm(state.source)
  const isWhole =
    state.schema === SESSION_SCHEMA && Array.isArray(state.cursors) && state.stateDigest === stateDigestOf(state)
  if (!isWhole) queryFailure('CANVAS_SNAPSHOT_STALE')
  const { issue, session } = openSession(validateQuerySource(state.source, namedBy(owner)), owner)
  // Cursors are issued again instead of being copied into the table. An owner that mints other
  // cursors than the exported ones is thereby refused.
  for (const item of asList(state.cursors)) {
    const record = ownQueryRecord(item, ['cursor', 'queryDigest', 'nodeOffset', 'relationOffset'])
    const { cursor, queryDigest: digestOfQuery, nodeOffset, relationOffset } = record as unknown as CursorRecord
    queryAssertDigest(digestOfQuery)
    const isPlace = [nodeOffset, relationOffset].every((offset) => Number.isSafeInteger(offset) && offset >= 0)
    if (!isPlace || issue({ queryDigest: digestOfQuery, nodeOffset, relationOffset }) !== cursor) {
      queryFailure('CANVAS_CURSOR_INVALID')
    }
  }
  return session
}
