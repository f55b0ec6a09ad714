/*
 * Admits a page request, ties it to one snapshot and picks the nodes it asks for.
 * `cleanQueryRequest` refuses unknown keys and values out of range and answers a frozen copy; the
 * binding check compares that copy with the source and with the binding that holds now;
 * `matchingNodes` then applies the filter. The functions share no state and fail by throwing a
 * code, so that callers can tell a limit, a wrong scope and a stale snapshot apart.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codePointLength, isOneOf } from '#shared/kit/values.ts'
import { NODE_KINDS } from '../capabilities/policy.ts'
import { isQueryRef } from '../formats/wire-data.ts'
import {
  freezeQueryJson,
  limitFailure,
  ownQueryRecord,
  queryAssertDigest,
  queryFailure,
  queryScope,
} from './query-data.ts'
import { assertBinding, BINDING_KEYS } from './query-source.ts'
import type { QueryFilter, QueryNodeEntry, QueryRequest, QuerySource, QuerySourceBinding } from './types.ts'

export const QUERY_SCHEMA = 'assistant-canvas-node-capability-v1'
/** Nodes on one page; every page states it with its other limits. */
export const MAX_PAGE_NODES = 32
export const MAX_CONTENT_SIGNAL = 320

const REQUEST_KEYS = ['schema', 'scope', 'snapshotDigest', 'canvasRevision', 'cursor', 'limit', 'filter', 'order']
const FILTER_KEYS = ['kinds', 'statuses', 'titleOrContentSignal', 'groupRef', 'relation']
const RELATIONS = ['incoming', 'outgoing', 'connected', 'isolated'] as const

/**
 * An empty list is refused and not read as "no restriction"; leaving the member out says that.
 * Repeated choices are refused too.
 */
function assertChoices(value: unknown): void {
  const isSound =
    Array.isArray(value) &&
    value.length > 0 &&
    value.length <= 32 &&
    new Set(value).size === value.length &&
    value.every((choice) => typeof choice === 'string' && codePointLength(choice) <= 80)
  if (!isSound) queryFailure('CANVAS_QUERY_LIMIT')
}

function cleanFilter(value: unknown): QueryFilter {
  const filter = ownQueryRecord(value, FILTER_KEYS) as QueryFilter
  const { groupRef, kinds, relation, statuses, titleOrContentSignal: signal } = filter
  if (kinds !== undefined) {
    assertChoices(kinds)
    // `assertChoices` has to run first: it proves that this is an array.
    if (!kinds.every((kind) => isOneOf(kind, NODE_KINDS))) queryFailure('CANVAS_NODE_UNSUPPORTED')
  }
  if (statuses !== undefined) assertChoices(statuses)
  // An empty text passes here, and `matchingNodes` then ignores it.
  if (signal !== undefined && (typeof signal !== 'string' || codePointLength(signal) > MAX_CONTENT_SIGNAL)) {
    queryFailure('CANVAS_QUERY_LIMIT')
  }
  if (groupRef !== undefined && !isQueryRef(groupRef, 'group')) queryFailure('CANVAS_CURSOR_INVALID')
  if (relation !== undefined && !isOneOf(relation, RELATIONS)) queryFailure('CANVAS_CURSOR_INVALID')
  return filter
}

export function cleanQueryRequest(value: unknown): QueryRequest {
  const request = ownQueryRecord(value, REQUEST_KEYS)
  const { cursor, limit, snapshotDigest } = request
  if (request.schema !== QUERY_SCHEMA || request.order !== 'canvas-order') queryFailure('CANVAS_CURSOR_INVALID')
  if (!Number.isInteger(limit) || (limit as number) < 1 || (limit as number) > MAX_PAGE_NODES) {
    queryFailure('CANVAS_QUERY_LIMIT')
  }
  const filter = cleanFilter(request.filter)
  if (snapshotDigest !== undefined) queryAssertDigest(snapshotDigest)
  // A cursor must come with its snapshot digest. The binding check skips an absent digest, so a
  // cursor alone would not say which snapshot it goes on with.
  if (cursor !== undefined && (!isQueryRef(cursor, 'cursor') || snapshotDigest === undefined)) {
    queryFailure('CANVAS_CURSOR_INVALID')
  }
  return freezeQueryJson({ ...request, filter, scope: queryScope(request.scope) }) as unknown as QueryRequest
}

/** A request reads only the snapshot that it means, and only while that is still what the canvas shows. */
export function assertCanvasV3AssistantCurrentQueryBinding(
  source: QuerySource,
  request: QueryRequest,
  given: QuerySourceBinding,
): void {
  const { binding, expiresAt, readAt, snapshotDigest } = source
  assertBinding(binding)
  const current = freezeQueryJson(given)
  // `ownQueryRecord` is not applied to the given binding, so absent members are looked for here.
  if (!BINDING_KEYS.every((key) => current[key] !== undefined)) limitFailure()
  const isSame = (a: unknown, b: unknown) => canonicalJson(a) === canonicalJson(b)
  // Scope is compared before the rest, so that another canvas gives a mismatch and not a stale
  // snapshot.
  if (!isSame(request.scope, binding.scope) || !isSame(current.scope, binding.scope)) {
    queryFailure('CANVAS_SCOPE_MISMATCH')
  }
  const { checkedAt } = current
  // `checkedAt` may differ from the source's own, but has to lie within its lifetime, both ends
  // included: with `readAt` 1000 and `expiresAt` 5000, 5000 passes and 5001 is stale.
  const isCurrent =
    BINDING_KEYS.every((key) => key === 'checkedAt' || isSame(current[key], binding[key])) &&
    Number.isInteger(checkedAt) &&
    checkedAt >= readAt &&
    checkedAt <= expiresAt &&
    (request.snapshotDigest === undefined || request.snapshotDigest === snapshotDigest) &&
    (!request.canvasRevision || isSame(request.canvasRevision, binding.canvasRevision))
  if (!isCurrent) queryFailure('CANVAS_SNAPSHOT_STALE')
}

export function matchingNodes({ groups, nodes }: QuerySource, filter: QueryFilter): readonly QueryNodeEntry[] {
  const { groupRef, kinds, relation, statuses } = filter
  // An unknown group is an error; a known one without matching nodes gives an empty result.
  if (groupRef !== undefined && !groups.some(({ descriptor }) => descriptor.groupRef === groupRef)) {
    queryFailure('CANVAS_NODE_NOT_FOUND')
  }
  const signal = (filter.titleOrContentSignal ?? '').toLocaleLowerCase('en-US')
  return nodes.filter(({ descriptor }) => {
    const { incoming, outgoing } = descriptor.relationSummary
    const isRelated = { incoming, outgoing, connected: incoming || outgoing, isolated: !incoming && !outgoing }
    // The members of the filter narrow each other, while one list accepts any of its choices.
    // Title and content are joined by a line break, so that a signal without one cannot match
    // across the two.
    return (
      (!kinds || kinds.includes(descriptor.kind)) &&
      (!statuses || statuses.includes(descriptor.status)) &&
      (groupRef === undefined || descriptor.groupRefs.includes(groupRef)) &&
      (!signal || `${descriptor.title}\n${descriptor.contentSignal}`.toLocaleLowerCase('en-US').includes(signal)) &&
      (!relation || Boolean(isRelated[relation]))
    )
  })
}
