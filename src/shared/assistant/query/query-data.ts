import { digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { copyPlainData } from '#shared/kit/plain-copy.ts'
import { HEX64_PATTERN, isPlainObject, matches, type Fail } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { isQueryRef } from '../formats/wire-data.ts'
import type { QueryObjectKind } from '../formats/main-canvas.ts'
import type { QueryReferenceOwner, QueryScope } from './types.ts'

// What every record of a canvas query has in common. Page and main process compute the same digests over it.

export type QueryFailureCode =
  | 'CANVAS_SAFE_PROJECTION_LIMIT'
  | 'CANVAS_SCOPE_UNAVAILABLE'
  | 'CANVAS_SCOPE_MISMATCH'
  | 'CANVAS_SNAPSHOT_STALE'
  | 'CANVAS_CURSOR_INVALID'
  | 'CANVAS_QUERY_LIMIT'
  | 'CANVAS_NODE_UNSUPPORTED'
  | 'CANVAS_NODE_NOT_FOUND'

/** The message is the code alone: callers compare it. */
export function queryFailure(code: QueryFailureCode): never {
  throw codedError(code)
}

export const limitFailure: Fail = () => queryFailure('CANVAS_SAFE_PROJECTION_LIMIT')

const BOUNDS = { maxValues: Infinity, maxDepth: 64, maxItems: Infinity, maxKeys: Infinity, asSaved: true }

/** An immutable copy without unset members. */
export const freezeQueryJson = <Value>(value: Value): Value => copyPlainData(value, BOUNDS, limitFailure)

export const queryDigest = (domain: string, value: unknown): string => digest(domain, freezeQueryJson(value))

/** A record that may lack some of the keys and has no others. */
export function ownQueryRecord(value: unknown, keys: readonly string[]): UnknownRecord {
  return isPlainObject(value) && Object.keys(value).every((key) => keys.includes(key)) ? value : limitFailure()
}

export function queryAssertDigest(value: unknown): void {
  if (!matches(value, HEX64_PATTERN)) limitFailure()
}

const SCOPE_KEYS = ['workspaceRef', 'projectRef', 'canvasRef', 'threadRef', 'runRef'] as const

export function queryScope(value: unknown): QueryScope {
  const scope = ownQueryRecord(value, SCOPE_KEYS)
  const isSound = SCOPE_KEYS.every((key) => isQueryRef(scope[key], key.slice(0, -'Ref'.length)))
  return isSound ? (freezeQueryJson(scope) as unknown as QueryScope) : queryFailure('CANVAS_SCOPE_UNAVAILABLE')
}

/** The owner's reference of an object: always the same one, and never its id. */
export function queryRef(owner: Pick<QueryReferenceOwner, 'ref'>, kind: QueryObjectKind, privateId: string): string {
  const ref = owner.ref(kind, privateId)
  const isSound = isQueryRef(ref, kind) && owner.ref(kind, privateId) === ref && ref !== privateId
  return isSound ? ref : limitFailure()
}
