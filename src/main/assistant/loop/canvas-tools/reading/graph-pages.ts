/*
 * Lists the nodes, groups or connections of a captured canvas in pages, together with the bindings
 * that tie each shown reference to its object. `targets` and `page` run the same selection: the
 * first tells the capture which facts to bring, the second turns the picked objects into rows. A
 * fresh read must therefore pass both the same arguments and filter, or a row may lack its facts
 * and the read fails. All pages are built at once, and a cursor only steps from one stored page to
 * the next.
 */
import { utf8Length } from '#primitives'
import { graphObjectRef } from '#shared/assistant/plans/graph-reference.ts'
import type { GraphObjectBinding, GraphObjectKind } from '#shared/assistant/plans/graph-objects.ts'
import { queryFailure } from '#shared/assistant/query/query-data.ts'
import type { QueryEdgeEntry, QueryGroupEntry, QueryNodeEntry, QuerySource } from '#shared/assistant/query/types.ts'
import { canonicalJson, deepFreeze, digest, type JsonObject } from '#shared/kit/canonical-json.ts'
import { matches } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asText, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { type PagedCapture, rebindCapture } from './rebound-capture.ts'
import type { GraphFactTarget, GraphPage, GraphRead, HarnessQueryCapture, ReadNodeBinding } from './types.ts'

// The objects of a canvas with the exact references that grouping, connecting and deleting need.

const KINDS = ['nodes', 'groups', 'connections'] as const
/**
 * The sources of these patterns also go into `parameters`, so the schema shown to the model and
 * the check in `valid` stay alike.
 */
const CURSOR = /^cursor-[a-f0-9]{64}$/
const NODE_REF = /^node-[a-f0-9]{64}$/
const GROUP_REF = /^group-[a-f0-9]{64}$/
const MAX_QUERY = 256
const MAX_LIMIT = 32
const USUAL_LIMIT = 16
/**
 * More matches than this fail the read instead of being cut, so `total` is the real number of
 * matches. The tool description of the graph read names the number as well.
 */
const MAX_OBJECTS = 256
const MAX_MEMBERS = 16
const MAX_BYTES = 2_097_152

/**
 * Returning `never` lets a call stand after `??` or in a conditional and still leaves the other
 * branch with its narrowed type.
 */
function fail(reason: 'REFERENCE_UNAVAILABLE' | 'NODE_UNAVAILABLE' | 'FACTS_UNAVAILABLE' | 'CURSOR_INVALID'): never {
  throw new Error(`MAIN_GRAPH_${reason}`)
}

/**
 * A missing limit passes, since the default is put in later. Fractions, NaN and numeric strings
 * fail the integer test, which is what makes the casts after it sound. With a maximum of 32, both
 * 1 and 32 pass while 0 and 33 do not.
 */
export const isReadLimit = (limit: unknown, max: number): boolean =>
  limit === undefined || (Number.isSafeInteger(limit) && (limit as number) >= 1 && (limit as number) <= max)

/**
 * Control characters are refused, which includes tabs and line breaks. An empty string is allowed
 * and later matches everything.
 */
export const isQueryText = (query: unknown): boolean =>
  query === undefined ||
  (typeof query === 'string' && query.length <= MAX_QUERY && !/[\u0000-\u001f\u007f]/.test(query))

export function valid(args: UnknownRecord): boolean {
  const keys = Object.keys(args)
  // A cursor must stand alone, because kind, filter and page size were settled by the read that
  // issued it.
  if ('cursor' in args) return keys.length === 1 && matches(args.cursor, CURSOR)
  const { kind, query, nodeRef, groupRef, limit } = args
  return (
    keys.every((key) => ['kind', 'query', 'nodeRef', 'groupRef', 'limit'].includes(key)) &&
    isOneOf(kind, KINDS) &&
    isQueryText(query) &&
    (nodeRef === undefined || groupRef === undefined) &&
    (nodeRef === undefined || matches(nodeRef, NODE_REF)) &&
    (groupRef === undefined || matches(groupRef, GROUP_REF)) &&
    isReadLimit(limit, MAX_LIMIT)
  )
}

/**
 * States the rules of `valid` as a schema: either a lone cursor, or a kind without a cursor and
 * with at most one of the two references. The ban on control characters is enforced by `valid`
 * alone.
 */
export const parameters = Object.freeze({
  type: 'object',
  additionalProperties: false,
  properties: {
    kind: { type: 'string', enum: KINDS },
    query: { type: 'string', maxLength: MAX_QUERY },
    nodeRef: { type: 'string', pattern: NODE_REF.source },
    groupRef: { type: 'string', pattern: GROUP_REF.source },
    limit: { type: 'integer', minimum: 1, maximum: MAX_LIMIT },
    cursor: { type: 'string', pattern: CURSOR.source },
  },
  oneOf: [
    { required: ['cursor'], maxProperties: 1 },
    { required: ['kind'], not: { anyOf: [{ required: ['cursor'] }, { required: ['nodeRef', 'groupRef'] }] } },
  ],
})

/**
 * Holds private ids that were already resolved from the references in the call. An empty object
 * means the whole canvas.
 */
export interface GraphFilter {
  readonly nodeId?: string
  readonly groupId?: string
}

type Selected =
  | { readonly kind: 'node'; readonly entry: QueryNodeEntry }
  | { readonly kind: 'group'; readonly entry: QueryGroupEntry }
  | { readonly kind: 'edge'; readonly entry: QueryEdgeEntry }

/**
 * Gives the reference used inside the capture, which pairs an object with its facts. The
 * references shown on a page are made by `graphObjectRef` instead.
 */
const queryRefOf = (selected: Selected): string => {
  if (selected.kind === 'node') return selected.entry.descriptor.nodeRef
  return selected.kind === 'group' ? selected.entry.descriptor.groupRef : selected.entry.descriptor.edgeRef
}

/** Also names what a connection starts and ends at. */
function endsOf({ nodes, groups }: QuerySource, { descriptor }: QueryEdgeEntry) {
  // An end that isn't in the capture comes back undefined. `select` tolerates that, while `rowOf`
  // fails on a missing target, and on a missing source node unless a group is the start.
  const { sourceNodeRef, sourceGroupRef, targetNodeRef } = descriptor
  return {
    from: nodes.find((node) => node.descriptor.nodeRef === sourceNodeRef),
    group: groups.find((group) => group.descriptor.groupRef === sourceGroupRef),
    to: nodes.find((node) => node.descriptor.nodeRef === targetNodeRef),
  }
}

function select(
  source: QuerySource,
  { kind, query }: JsonObject,
  { nodeId, groupId }: GraphFilter,
): readonly Selected[] {
  const filterGroup = source.groups.find(({ privateId }) => privateId === groupId)
  // Without this check a group that has left the canvas would look like no filter at all, and the
  // read would widen to the whole canvas.
  if (groupId !== undefined && !filterGroup) fail('REFERENCE_UNAVAILABLE')
  const membersOf = ({ memberRefs }: QueryGroupEntry) => new Set(memberRefs)
  const members = filterGroup && membersOf(filterGroup)
  // A query of spaces trims to nothing, which any text includes, so it filters nothing.
  const wanted = asText(query).trim().toLocaleLowerCase()
  // The texts are joined before the search, so a query can match across them: title "Red" and
  // summary "cat" are found by "red cat".
  const says = (...texts: readonly (string | undefined)[]) => texts.join(' ').toLocaleLowerCase().includes(wanted)
  // Groups list their members by capture reference, so the private id is translated first. If the
  // node is gone, the selection simply comes out empty.
  const filterNode = source.nodes.find(({ privateId }) => privateId === nodeId)?.descriptor.nodeRef
  const isFilterNode = (entry: QueryNodeEntry | undefined) => nodeId === undefined || entry?.privateId === nodeId

  function candidates(): readonly Selected[] {
    if (kind === 'nodes') {
      return source.nodes.flatMap((entry) => {
        const { title, contentSignal, nodeRef } = entry.descriptor
        const passes = isFilterNode(entry) && (!members || members.has(nodeRef)) && says(title, contentSignal)
        return passes ? [{ kind: 'node', entry } as const] : []
      })
    }
    if (kind === 'groups') {
      return source.groups.flatMap((entry) => {
        const holds = nodeId === undefined || (filterNode !== undefined && membersOf(entry).has(filterNode))
        const passes = (!filterGroup || entry === filterGroup) && holds && says(entry.descriptor.title)
        return passes ? [{ kind: 'group', entry } as const] : []
      })
    }
    return source.edges.flatMap((entry) => {
      const { from, group, to } = endsOf(source, entry)
      // The explicit test for a missing node matters: under a group filter `nodeId` is undefined,
      // and a missing end would otherwise compare equal to it.
      const isRelated = (node: QueryNodeEntry | undefined) =>
        node !== undefined && (node.privateId === nodeId || members?.has(node.descriptor.nodeRef) === true)
      const isFree = nodeId === undefined && !filterGroup
      // One related end is enough, so a group filter keeps connections from a member to an outside
      // node. The last test needs a real group, because under a node filter both sides would be
      // undefined and each connection that starts at a node would pass.
      const passes = isFree || isRelated(from) || isRelated(to) || (group !== undefined && group === filterGroup)
      // A connection is searched by the titles of its two ends.
      const isMeant = says(from?.descriptor.title ?? group?.descriptor.title, to?.descriptor.title)
      return passes && isMeant ? [{ kind: 'edge', entry } as const] : []
    })
  }

  const selected = candidates()
  return selected.length > MAX_OBJECTS ? queryFailure('CANVAS_QUERY_LIMIT') : selected
}

/** What a fresh read will show: the capture brings the facts of each. */
export const targets = (source: QuerySource, args: JsonObject, filter: GraphFilter): readonly GraphFactTarget[] =>
  select(source, args, filter).map((selected) => ({ kind: selected.kind, queryRef: queryRefOf(selected) }))

/**
 * One object in three forms: `item` is what the model sees, `nodes` ties the node references
 * mentioned in it to ids, and `object` binds the object itself with its facts.
 */
interface Row {
  readonly item: UnknownRecord
  readonly nodes: readonly ReadNodeBinding[]
  readonly object: GraphObjectBinding
}

function rowOf(
  selected: Selected,
  source: QuerySource,
  scope: RunScope,
  facts: HarnessQueryCapture['graphFacts'],
): Row {
  const nodes: ReadNodeBinding[] = []
  const refOf = <Kind extends GraphObjectKind>(kind: Kind, id: string) => graphObjectRef(digest, scope, kind, id)
  // Naming a node also records its binding, so a node reference can't appear in a row without an
  // entry that leads back to its id.
  const nameNode = (entry: QueryNodeEntry | undefined) => {
    const { privateId, descriptor } = entry ?? fail('NODE_UNAVAILABLE')
    const nodeRef = refOf('node', privateId)
    nodes.push({ nodeRef, nodeId: privateId, kind: descriptor.kind })
    return { nodeRef, title: descriptor.title }
  }
  const { kind, entry } = selected
  const queryRef = queryRefOf(selected)
  // The facts must have been captured for this very object; a row is never bound without a digest.
  const factsDigest =
    facts?.find((fact) => fact.kind === kind && fact.queryRef === queryRef)?.factsDigest ?? fail('FACTS_UNAVAILABLE')
  const ref = refOf(kind, entry.privateId)
  const bind = (title: string): GraphObjectBinding => ({ kind, id: entry.privateId, ref, title, factsDigest })

  if (selected.kind === 'node') {
    const { title, kind: nodeKind, status, contentSignal: summary } = selected.entry.descriptor
    return { item: { ...nameNode(selected.entry), kind: nodeKind, status, summary }, nodes, object: bind(title) }
  }
  if (selected.kind === 'group') {
    const { descriptor, memberRefs } = selected.entry
    const { title, collapsed, locked } = descriptor
    // Of 20 members the first 16 are named and bound, `memberCount` says 20 and `membersComplete`
    // is false. The rest can be paged with kind `nodes` and the group's reference.
    const listed = memberRefs.slice(0, MAX_MEMBERS)
    const members = listed.map((member) => nameNode(source.nodes.find((node) => node.descriptor.nodeRef === member)))
    const memberCount = memberRefs.length
    const membersComplete = memberCount <= MAX_MEMBERS
    const item = { groupRef: ref, title, collapsed, locked, memberCount, members, membersComplete }
    return { item, nodes, object: bind(title) }
  }
  const { from, group, to } = endsOf(source, selected.entry)
  // A source group takes precedence, so `from` may be missing in that case.
  const start = group ? { groupRef: refOf('group', group.privateId), title: group.descriptor.title } : nameNode(from)
  return { item: { edgeRef: ref, source: start, target: nameNode(to) }, nodes, object: bind('连接') }
}

export function page(
  capture: PagedCapture & Pick<HarnessQueryCapture, 'graphFacts'>,
  scope: RunScope,
  args: JsonObject,
  filter: GraphFilter,
  prior?: GraphRead,
): GraphRead {
  // Continuing uses neither the capture nor the filter. Only the direct successor of the prior
  // page is served, and its cursor must equal the one that page gave out; after the last page
  // there is nothing left and the call fails.
  if (prior) {
    const next = prior.nextCursor === args.cursor ? prior.pages[prior.index + 1] : undefined
    return next ? deepFreeze({ ...next, pages: prior.pages, index: prior.index + 1 }) : fail('CURSOR_INVALID')
  }
  const { source } = rebindCapture(capture, scope)
  const { captureId, readAt } = capture.inventory
  const rows = select(source, args, filter).map((selected) => rowOf(selected, source, scope, capture.graphFacts))
  const limit = (args.limit as number | undefined) ?? USUAL_LIMIT
  // An empty result still gets one page. With 40 rows and a limit of 16 there are three, at
  // offsets 0, 16 and 32.
  const offsets = Array.from({ length: Math.ceil(Math.max(rows.length, 1) / limit) }, (_, index) => index * limit)
  const pages = offsets.map((offset): GraphPage => {
    const shown = rows.slice(offset, offset + limit)
    const end = offset + limit
    const complete = end >= rows.length
    // On the last page this is `false`, and spreading it adds no `nextCursor`. The digest covers
    // scope, capture, arguments and offset, so with 40 rows the first page's cursor stands for
    // offset 16 of this one read.
    const next = !complete && {
      nextCursor: `cursor-${digest('assistant-main-graph-cursor-v1', { scope, captureId, args, offset: end })}`,
    }
    return {
      public: {
        kind: args.kind,
        items: shown.map(({ item }) => item),
        total: rows.length,
        complete,
        mediaRead: false,
        observedAt: new Date(readAt).toISOString(),
        ...next,
      },
      nodeBindings: shown.flatMap(({ nodes }) => nodes),
      objectBindings: shown.map(({ object }) => object),
      ...next,
    }
  })
  // Measured over all pages with their bindings, because each read carries the full list along and
  // not just the page shown.
  if (utf8Length(canonicalJson(pages)) > MAX_BYTES) queryFailure('CANVAS_QUERY_LIMIT')
  // The first page always exists, as `offsets` has at least one entry. Its fields lie beside
  // `pages`, so the read can be used as a page itself.
  return deepFreeze({ ...pages[0]!, pages, index: 0 })
}
