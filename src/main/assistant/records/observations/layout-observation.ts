/*
 * Makes, checks and reports sealed records of layout calls that changed nothing. The layout
 * argument of the call selects one of two schemas, which is both a field of the record and the
 * domain of its digest, so making and checking must choose it alike through schemaFor.
 * createLayoutObservation ends in cleanLayoutObservation and layoutObservationResult begins with
 * it, so neither returns anything drawn from an unchecked record.
 */
import { sha256 } from '#primitives'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import {
  type LayoutOperation,
  layoutOperation,
  NAME,
  validLayoutArguments,
} from '#shared/assistant/plans/layout-plan.ts'
import { targetId, titleText } from '#shared/assistant/plans/plan-checks.ts'
import type { QuerySource } from '#shared/assistant/query/types.ts'
import { canonicalJson, digest, frozenJsonClone, snapshotExact } from '#shared/kit/canonical-json.ts'
import { hex64, list, literal, refuseBare, safeInteger } from '#shared/kit/records.ts'
import type { HarnessToolOutcome } from '../tools/types.ts'
import { cleanObservedSource } from './observed-source.ts'

const SCHEMA = 'assistant-main-layout-observation-v1'
const AUTO_SCHEMA = 'assistant-main-auto-layout-observation-v1'

/** The nodes stood already where the arrangement would have put them. */
export interface LayoutObservation {
  readonly schema: typeof SCHEMA | typeof AUTO_SCHEMA
  readonly source: ToolSource
  readonly nodeIds: readonly string[]
  readonly nodeTitles: readonly string[]
  readonly operation: LayoutOperation
  readonly observedAt: number
  readonly captureDigest: string
  readonly observationDigest: string
}

const KEYS = [
  'schema',
  'source',
  'nodeIds',
  'nodeTitles',
  'operation',
  'observedAt',
  'captureDigest',
  'observationDigest',
] as const

const fail = refuseBare('MAIN_LAYOUT_OBSERVATION_INVALID')

const schemaFor = (layout: unknown) => (layout === 'auto' ? AUTO_SCHEMA : SCHEMA)

export function cleanLayoutObservation(value: unknown): LayoutObservation {
  const observation = snapshotExact(value, KEYS) as unknown as LayoutObservation
  const { observationDigest, ...body } = observation
  const { toolName, arguments: args } = cleanObservedSource(body.source, fail)
  const isAuto = args.layout === 'auto'
  literal(toolName, NAME, fail)
  // The schema is settled from the call before it serves as the digest domain; a record of an auto
  // layout under the plain schema therefore fails here.
  literal(body.schema, schemaFor(args.layout), fail)
  literal(observationDigest, digest(body.schema, body), fail)
  // A move is refused even when its arguments are valid. This has to come before nodeRefs is read,
  // since the arguments have no known shape until then.
  if (!validLayoutArguments(args, isAuto) || args.layout === 'move') return fail()

  const { length } = args.nodeRefs
  // Three nodeRefs need exactly three ids, all different, and three titles; titles may repeat.
  const nodeIds = list(body.nodeIds, { min: length, max: length, distinct: true }, (id) => targetId(id, fail), fail)
  list(body.nodeTitles, { min: length, max: length }, (title) => titleText(title, fail), fail)
  // The arrangement is worked out again from the call and the ids, so a stored operation that
  // differs in any value is refused.
  literal(canonicalJson(body.operation), canonicalJson(layoutOperation(args, nodeIds, isAuto)), fail)
  safeInteger(body.observedAt, { min: 0 }, fail)
  hex64(body.captureDigest, fail)
  return observation
}

export function createLayoutObservation({
  source,
  capture,
  nodeIds,
  targets,
}: {
  readonly source: ToolSource
  readonly capture: { readonly source: QuerySource }
  readonly nodeIds: readonly string[]
  readonly targets: QuerySource['nodes']
}): LayoutObservation {
  const { arguments: args } = source
  const schema = schemaFor(args.layout)
  // Titles follow the order of nodeIds, not that of targets, and an id that no target holds gets
  // undefined. observedAt is the moment when the capture was read, not when this record is made.
  // Of the capture itself only that time and a digest are kept.
  const body = {
    schema,
    source,
    nodeIds,
    nodeTitles: nodeIds.map((id) => targets.find(({ privateId }) => privateId === id)?.descriptor.title),
    operation: layoutOperation(args, nodeIds, args.layout === 'auto'),
    observedAt: capture.source.readAt,
    captureDigest: digest('assistant-main-layout-capture-v1', capture.source),
  }
  return cleanLayoutObservation({ ...body, observationDigest: digest(schema, body) })
}

export function layoutObservationResult(value: unknown): HarnessToolOutcome {
  const { observationDigest, observedAt, source } = cleanLayoutObservation(value)
  // The receipt depends on the observation digest alone, so reporting the same record twice gives
  // the same text and hash.
  const receiptJson = canonicalJson({ schema: 'main-layout-observation-receipt-v1', observationDigest })
  const { nodeRefs } = source.arguments
  // The content repeats the nodeRefs of the call; the node ids and titles are left out of the
  // outcome.
  return frozenJsonClone<HarnessToolOutcome>({
    status: 'completed',
    effects: 'none',
    layoutOutcome: 'unchanged',
    layoutObservationDigest: observationDigest,
    receiptRef: `layout-observation-${observationDigest}`,
    receiptJson,
    receiptSha256: sha256(receiptJson),
    content: canonicalJson({ nodeRefs, state: 'already_arranged', observedAt }),
  })
}
