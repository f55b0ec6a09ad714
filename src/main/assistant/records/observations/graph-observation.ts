/*
 * Makes and verifies a sealed record for a connect or group call that left the graph unchanged,
 * and turns it into a tool outcome. createGraphObservation adds the schema and digest and hands
 * the result to cleanGraphObservation, which derives the operation and references again from the
 * source call and refuses any difference. graphObservationResult runs the same check before it
 * writes a receipt, so a stored observation is checked anew whenever it is reported.
 */
import { sha256 } from '#primitives'
import { type GraphOperation, operationFor, requestedReferences } from '#shared/assistant/plans/graph-arguments.ts'
import type { GraphObjectBinding, GraphRowEvidence, GraphTarget } from '#shared/assistant/plans/graph-objects.ts'
import { allocatedGroupId } from '#shared/assistant/plans/graph-plan.ts'
import { graphObjectRef } from '#shared/assistant/plans/graph-reference.ts'
import { assertDistinct, DIGEST_PORTS, keyOf, targetId, titleText } from '#shared/assistant/plans/plan-checks.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { canonicalJson, digest, frozenJsonClone, snapshotExact } from '#shared/kit/canonical-json.ts'
import { hex64, isPlainObject, list, literal, refuseBare, safeInteger, text } from '#shared/kit/records.ts'
import type { HarnessToolOutcome } from '../tools/types.ts'
import { cleanObservedSource } from './observed-source.ts'

export const GRAPH_OBSERVATION_SCHEMA = 'assistant-main-graph-observation-v1'
const MAX_BINDINGS = 32

/** What the user asked to connect or to group was so already. */
export interface GraphObservation {
  readonly schema: typeof GRAPH_OBSERVATION_SCHEMA
  readonly source: ToolSource
  readonly targets: readonly GraphTarget[]
  readonly rowEvidence: GraphRowEvidence | null
  readonly operation: GraphOperation
  readonly observedAt: number
  readonly captureDigest: string
  readonly resultBindings: readonly GraphObjectBinding[]
  readonly observationDigest: string
}

const KEYS = [
  'schema',
  'source',
  'targets',
  'rowEvidence',
  'operation',
  'observedAt',
  'captureDigest',
  'resultBindings',
  'observationDigest',
] as const
const BINDING_KEYS = ['kind', 'id', 'ref', 'title', 'factsDigest'] as const

const fail = refuseBare('MAIN_GRAPH_OBSERVATION_INVALID')

/**
 * The kind and ref are left to cleanGraphObservation, which compares them with the request or
 * computes the reference again.
 */
function readBinding(value: unknown): GraphObjectBinding {
  const binding = snapshotExact(value, BINDING_KEYS) as unknown as GraphObjectBinding
  targetId(binding.id, fail)
  titleText(binding.title, fail)
  hex64(binding.factsDigest, fail)
  return binding
}

function readTarget(value: unknown): GraphTarget {
  // The call id is split off so that readBinding sees just the binding keys.
  const { sourceCallId, ...binding } = snapshotExact(value, [...BINDING_KEYS, 'sourceCallId'])
  text(sourceCallId, {}, fail)
  readBinding(binding)
  return value as GraphTarget
}

/** The row that the call names, as a read of the source table has shown it. */
function readRow(value: unknown, { arguments: args }: ToolSource, targets: readonly GraphTarget[]): string | null {
  // A call that names no row must come with null evidence, so that row facts cannot ride along
  // with a call that never asked for them.
  if (args.sourceRowRef === undefined) return literal(value, null, fail)
  if (!isPlainObject(value)) return fail()
  const row = snapshotExact(value, ['nodeId', 'rowId', 'rowRef', 'factsDigest'])
  literal(row.rowRef, args.sourceRowRef, fail)
  // Ties the row to the target that the call names as its source; a row of another node is
  // refused.
  literal(row.nodeId, targets.find(({ ref }) => ref === args.sourceRef)?.id, fail)
  hex64(row.factsDigest, fail)
  return targetId(row.rowId, fail)
}

export function cleanGraphObservation(value: unknown): GraphObservation {
  const observation = snapshotExact(value, KEYS) as unknown as GraphObservation
  const { observationDigest, ...body } = observation
  literal(body.schema, GRAPH_OBSERVATION_SCHEMA, fail)
  // The digest covers the body without itself, which is why it was split off above. The schema
  // serves as its domain and is also part of the body.
  literal(observationDigest, digest(GRAPH_OBSERVATION_SCHEMA, body), fail)
  const source = cleanObservedSource(body.source, fail)
  const { scope, sourceDigest, toolName, arguments: args } = source

  // The call decides how many targets there are and in which order: two requested references need
  // exactly two targets, each with the kind and ref at the same position.
  const requested = requestedReferences(toolName, args)
  const { length } = requested
  const targets = list(body.targets, { min: length, max: length }, readTarget, fail)
  for (const [index, { kind, ref }] of requested.entries()) {
    literal(targets[index]!.kind, kind, fail)
    literal(targets[index]!.ref, ref, fail)
  }
  const rowId = readRow(body.rowEvidence, source, targets)
  // The stored operation is not taken at its word but derived again from the call, its targets and
  // the row. The group id comes from the source digest, so the same call gives the same id each
  // time and the two canonical texts can be compared.
  const operation = operationFor(toolName, args, targets, allocatedGroupId(DIGEST_PORTS, sourceDigest), rowId)
  literal(canonicalJson(body.operation), canonicalJson(operation), fail)
  // operationFor can yield other operation types as well; only these two may be observed as
  // unchanged.
  if (operation.type !== 'connect' && operation.type !== 'group') fail()
  safeInteger(body.observedAt, { min: 0 }, fail)
  hex64(body.captureDigest, fail)

  // A result binding may describe only an object that is among the targets. Its ref is computed
  // again from scope, kind and id, so a ref cannot be paired with the id of a different object,
  // and a repeated ref is refused.
  const known = targets.map(keyOf)
  const bindings = list(body.resultBindings, { max: MAX_BINDINGS }, readBinding, fail)
  for (const binding of bindings) {
    const { kind, id, ref } = binding
    if (!known.includes(keyOf(binding))) fail()
    literal(ref, graphObjectRef(digest, scope, kind, id), fail)
  }
  assertDistinct(
    bindings.map(({ ref }) => ref),
    fail,
  )
  return observation
}

export function createGraphObservation(seen: Omit<GraphObservation, 'schema' | 'observationDigest'>): GraphObservation {
  // The digest must be taken over this body with its schema, because the cleaner rebuilds the same
  // body by removing observationDigest.
  const body = { schema: GRAPH_OBSERVATION_SCHEMA, ...seen }
  return cleanGraphObservation({ ...body, observationDigest: digest(GRAPH_OBSERVATION_SCHEMA, body) })
}

/** What a result tells the model of its objects: their ids stay in the journal. */
export const shownObjects = (bindings: readonly GraphObjectBinding[]) =>
  bindings.map(({ kind, ref, title }) => ({ kind, ref, title }))

export function graphObservationResult(value: unknown): HarnessToolOutcome {
  const { observationDigest, observedAt, resultBindings } = cleanGraphObservation(value)
  // The receipt holds nothing but its schema and the observation digest, so the same observation
  // leads to the same receipt text and hash.
  const receiptJson = canonicalJson({ schema: 'main-graph-observation-receipt-v1', observationDigest })
  // graphBindings keeps the full bindings with their ids, while content passes through
  // shownObjects.
  return frozenJsonClone<HarnessToolOutcome>({
    status: 'completed',
    effects: 'none',
    graphOutcome: 'unchanged',
    graphBindings: resultBindings as never,
    graphObservationDigest: observationDigest,
    receiptRef: `graph-observation-${observationDigest}`,
    receiptJson,
    receiptSha256: sha256(receiptJson),
    content: canonicalJson({ state: 'unchanged', objects: shownObjects(resultBindings), observedAt }),
  })
}
