/*
 * Turns the argument text of the two canvas read tools into frozen queries, and stored queries
 * back into such text. Cleaning goes from size to JSON to the declared schema, and only then to
 * rules that the schema check is followed by here, such as those on cursors and repeated choices.
 * The way back exists so that a stored query can pass through the same cleaning again, which means
 * that both directions have to agree on names and nesting.
 */
import { utf8Length } from '#primitives'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asRecord, pickMembers, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import type { QueryFilter } from '#shared/assistant/query/types.ts'
import { QUERY_NODES, READ_NODE_DETAILS } from '../../catalogue/argument-schemas.ts'
import { assertDeclaredArguments } from '../../catalogue/declared-arguments.ts'
import type { ObjectSchema } from '../../catalogue/types.ts'

// What a model may ask when it reads the canvas. Stored reads are checked with these again whenever their run is read, so
// what was once accepted has to stay so, and what was refused, too.

export interface NodeQuery {
  readonly limit: number
  readonly order: 'canvas-order'
  readonly filter: QueryFilter
  /** Of an earlier query, to read on in what it captured. */
  readonly snapshotDigest?: string
  /**
   * Valid only together with snapshotDigest, which the cleaner enforces as the type cannot.
   */
  readonly cursor?: string
}

export interface NodeDetailQuery {
  readonly nodeRef: string
  readonly snapshotDigest: string
  readonly expectedNodeDigest?: string
  readonly detailCursor?: string
  readonly detailLimit?: number
}

/**
 * Has to throw: the code after a refusal goes on as if the value were good.
 */
type Refuse = (reason: string) => never

/**
 * In UTF-8 bytes, measured before parsing, so an oversized text is never parsed.
 */
const MAX_ARGUMENT_BYTES = 65_536
const FILTER_KEYS = ['kinds', 'titleOrContentSignal', 'groupRef', 'statuses', 'relation'] as const
/**
 * Tabs and line breaks fall in this range and are refused as well.
 */
const CONTROLS = /[\u0000-\u001f\u007f]/

export const QUERY_ARGUMENTS_INVALID = 'ASSISTANT_PROVIDER_CANVAS_QUERY_V2_ARGUMENTS_INVALID'
export const DETAILS_ARGUMENTS_INVALID = 'ASSISTANT_PROVIDER_CANVAS_DETAILS_V2_ARGUMENTS_INVALID'

const refusal =
  (code: string): Refuse =>
  (reason) => {
    throw codedError(code, `Canvas read arguments are invalid (${reason})`)
  }

function readDeclared(argumentsText: unknown, schema: ObjectSchema, fail: Refuse): UnknownRecord {
  if (typeof argumentsText !== 'string' || utf8Length(argumentsText) > MAX_ARGUMENT_BYTES) return fail('text too long')
  let value: unknown
  try {
    value = JSON.parse(argumentsText)
  } catch {
    return fail('not JSON')
  }
  assertDeclaredArguments(value, schema, fail)
  return value as UnknownRecord
}

export function cleanAssistantProviderCanvasQueryArgumentsV2(argumentsText: unknown): NodeQuery {
  const fail = refusal(QUERY_ARGUMENTS_INVALID)
  const given = readDeclared(argumentsText, QUERY_NODES, fail)
  const { cursor, kinds, limit, order, snapshotDigest, statuses, titleOrContentSignal } = given
  if (cursor !== undefined && snapshotDigest === undefined) fail('a cursor belongs to the snapshot that issued it')
  for (const choices of [kinds, statuses] as readonly (readonly string[] | undefined)[]) {
    // An absent list is fine, an empty one is not. A repeat shows in the set being smaller: two
    // equal kinds give a size of 1 against a length of 2.
    if (choices && (choices.length === 0 || new Set(choices).size < choices.length)) fail('empty or repeated choices')
  }
  // Only the free signal text and the statuses are searched for control characters; kinds are not.
  const texts = [titleOrContentSignal, ...((statuses as readonly string[] | undefined) ?? [])]
  if (texts.some((text) => typeof text === 'string' && CONTROLS.test(text))) fail('control character')
  // The model sends the filter members flat beside limit and order; they are nested here and
  // flattened again by queryArgumentsOf.
  const filter = withoutAbsent(pickMembers(given, FILTER_KEYS))
  return deepFreeze(withoutAbsent({ limit, order, filter, snapshotDigest, cursor })) as NodeQuery
}

export function cleanAssistantProviderCanvasDetailsArgumentsV2(argumentsText: unknown): NodeDetailQuery {
  const fail = refusal(DETAILS_ARGUMENTS_INVALID)
  // Adds a hint on where a nodeRef comes from to whatever reason is given, so the model can
  // correct its call.
  const refuseShape: Refuse = (reason) =>
    fail(`${reason}; nodeRef has to be one that tessary_canvas_query_nodes answered, not one of a creation receipt`)
  const given = readDeclared(argumentsText, READ_NODE_DETAILS, refuseShape)
  // The tool calls these cursor and limit; the stored query uses the longer names, and
  // detailsArgumentsOf changes them back.
  const { cursor: detailCursor, expectedNodeDigest, limit: detailLimit, nodeRef, snapshotDigest } = given
  const query = { nodeRef, snapshotDigest, expectedNodeDigest, detailCursor, detailLimit }
  return Object.freeze(withoutAbsent(query)) as unknown as NodeDetailQuery
}

/** The arguments that a stored query stands for. */
export const queryArgumentsOf = ({ filter, ...query }: UnknownRecord): string =>
  JSON.stringify({ ...query, ...asRecord(filter) })

/**
 * An absent cursor or limit is undefined here, and JSON.stringify leaves such members out, so the
 * text holds only what was asked.
 */
export const detailsArgumentsOf = ({ detailCursor: cursor, detailLimit: limit, ...query }: UnknownRecord): string =>
  JSON.stringify({ ...query, cursor, limit })
