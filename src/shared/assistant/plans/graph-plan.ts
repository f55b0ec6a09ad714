/*
 * Checks a stored plan that groups, connects, disconnects or deletes canvas objects, and hands the
 * value back typed once every test has passed. The frame shared with other plans is checked first,
 * because the tool's arguments come out of that step. The ids in the operation are then tied to
 * the plan's bindings, and the operation is built again from the arguments and compared with the
 * stored one. Changes, action types, the need for confirmation, the preview and the summary
 * follow. Ids and refs are derived from digests of the source and the scope, so they can be
 * recomputed here instead of being believed.
 */
import { exactRecord, hex64, list, literal, oneOf, plainRecord, refuseBare } from '#shared/kit/records.ts'
import type { MediaCatalogFacts } from '../catalogue/types.ts'
import {
  cleanArguments,
  description,
  operationFor,
  resolvedReferences,
  TOOLS,
  type GraphOperation,
} from './graph-arguments.ts'
import type { GraphObjectBinding } from './graph-objects.ts'
import { graphObjectRef } from './graph-reference.ts'
import {
  COMMON_PLAN_KEYS,
  assertDistinct,
  assertPlanFrame,
  assertSameData,
  assertSummary,
  contentText,
  keyOf,
  MUTATION_KINDS,
  readChange,
  readPlanBindings,
  targetId,
  titleText,
} from './plan-checks.ts'
import { TABLE_ROW_OUTPUT_PREFIX } from '#shared/canvas/constants.ts'
import { utf8Length } from '#primitives'
import type { DigestPorts, MutationKind, PlanBinding, PlanCodec, PlanFrame } from './types.ts'

export type { GraphOperation } from './graph-arguments.ts'

export const SCHEMA = 'assistant-main-graph-mutation-plan-v1'
export const GRAPH_ID_PREFIX = 'main-graph'
/**
 * Counted in UTF-8 bytes of the operation's JSON, not in characters.
 */
const MAX_OPERATION_BYTES = 65_536
const MAX_CHANGES = 1024
const MAX_PREVIEW_LENGTH = 64_000

/** Groups, links or removes objects. */
export interface MainGraphPlan extends PlanFrame<typeof SCHEMA> {
  readonly nodeIds: readonly string[]
  readonly bindings: readonly PlanBinding[]
  /** Given where the change may choose another model for a media node. */
  readonly configurationFacts: MediaCatalogFacts | null
  readonly operation: GraphOperation
  readonly preview: string
  readonly resultBindings: readonly GraphObjectBinding[]
}

const PLAN_KEYS = [
  ...COMMON_PLAN_KEYS,
  'nodeIds',
  'bindings',
  'configurationFacts',
  'preview',
  'resultBindings',
] as const

const fail = refuseBare('ASSISTANT_MAIN_GRAPH_PLAN_INVALID')

/**
 * Depends on the source digest alone, so planning from the same source again leads to the same
 * identity.
 */
export const graphIdentity = ({ digest }: DigestPorts, sourceDigest: string): string =>
  digest('assistant-main-graph-identity-v1', { sourceDigest })

/** The same call gives a new group the same id, however often it is tried. */
export const allocatedGroupId = (ports: DigestPorts, sourceDigest: string): string =>
  `main-group-${graphIdentity(ports, sourceDigest)}`

const ACTION_TYPE_OF = {
  delete: 'v3_delete_nodes',
  connect: 'v2_connect_nodes',
  disconnect: 'v2_disconnect_nodes',
  group: 'v3_group_nodes',
} as const
const DISCONNECTS = 'v2_disconnect_nodes'

/**
 * Holds each change against the bindings, which record the state that the plan was made from. A
 * bound object must start from its bound digest; an object without a binding must start from null,
 * which is how a newly made group can appear.
 */
function readChanges(value: unknown, bindings: readonly PlanBinding[]): void {
  const boundDigests = new Map(bindings.map((binding) => [keyOf(binding), binding.beforeDigest]))
  const changed = list(
    value,
    { min: 1, max: MAX_CHANGES },
    (item) => {
      const change = readChange(item, fail)
      oneOf(change.kind, MUTATION_KINDS, fail)
      targetId(change.id, fail)
      // Null means that the object is gone after the change.
      if (change.afterDigest !== null) hex64(change.afterDigest, fail)
      literal(change.beforeDigest, boundDigests.get(keyOf(change)) ?? null, fail)
      // Equal digests mean that nothing happens to the object. This also refuses null to null, an
      // object that exists neither before nor after.
      return change.beforeDigest === change.afterDigest ? fail() : keyOf(change)
    },
    fail,
  )
  // One object may appear in one change only; otherwise two entries could disagree about its final
  // state.
  assertDistinct(changed, fail)
}

export function createMainGraphPlanCodec(ports: DigestPorts): PlanCodec<MainGraphPlan> {
  function readResultBindings(value: unknown, scope: unknown): readonly ReturnType<typeof readResult>[] {
    function readResult(item: unknown) {
      const result = exactRecord(item, ['kind', 'id', 'ref', 'title', 'factsDigest'], fail)
      const kind = oneOf(result.kind, MUTATION_KINDS, fail)
      const id = targetId(result.id, fail)
      titleText(result.title, fail)
      hex64(result.factsDigest, fail)
      // The ref is worked out again from scope, kind and id, so a ref made for another scope or
      // another object does not match.
      return { kind, id, ref: literal(result.ref, graphObjectRef(ports.digest, scope, kind, id), fail) }
    }
    const results = list(value, {}, readResult, fail)
    assertDistinct(results.map(keyOf), fail)
    return results
  }

  // The order matters: the arguments come from the frame check, the targets need the arguments,
  // and the expected operation needs both.
  function clean(value: unknown): MainGraphPlan {
    const plan = exactRecord(value, PLAN_KEYS, fail)
    const identity = (sourceDigest: string) => graphIdentity(ports, sourceDigest)
    const frame = { ports, schema: SCHEMA, toolNames: TOOLS, idPrefix: GRAPH_ID_PREFIX, identity }
    const stored = assertPlanFrame(plan, frame, fail)
    const { scope, sourceDigest, toolName } = plainRecord(plan.source, fail)
    const args = cleanArguments(toolName, stored)

    const bindings = readPlanBindings(plan.bindings, MUTATION_KINDS, fail)
    const operation = plainRecord(plan.operation, fail)
    const targets = resolvedReferences(args, operation)
    const refOf = (kind: MutationKind, id: string) => graphObjectRef(ports.digest, scope, kind, id)
    const boundKeys = new Set(bindings.map(keyOf))
    // Leads from the ref shown to the model back to the id, for bound objects.
    const idOfRef = new Map<string, string>(bindings.map(({ kind, id }) => [refOf(kind, id), id]))
    for (const { kind, ref, id } of targets) {
      // A target must be bound, and a ref that belongs to a bound object must lead to that
      // object's id. With A and B both bound, a target that pairs B's ref with A's id fails,
      // although A itself is bound.
      if (!boundKeys.has(keyOf({ kind, id })) || (idOfRef.get(ref) ?? id) !== id) fail()
    }
    const { sourcePort } = operation
    // A connection may start at a single table row. The port is then the row prefix followed by
    // the row id, so prefix + "r7" gives "r7"; any other port gives null.
    const isRow = typeof sourcePort === 'string' && sourcePort.startsWith(TABLE_ROW_OUTPUT_PREFIX)
    const rowId = isRow ? sourcePort.slice(TABLE_ROW_OUTPUT_PREFIX.length) : null
    const groupId = allocatedGroupId(ports, sourceDigest as string)
    const expected = operationFor(toolName, args, targets, groupId, rowId)
    // The stored operation has to equal the rebuilt one as a whole, so an extra or altered field
    // fails even if the ids are right.
    assertSameData(ports, operation, expected, fail)
    if (utf8Length(JSON.stringify(operation)) > MAX_OPERATION_BYTES) fail()

    list(plan.nodeIds, { distinct: true }, (id) => targetId(id, fail), fail)
    if (plan.configurationFacts !== null) plainRecord(plan.configurationFacts, fail)
    readChanges(plan.changes, bindings)
    const actionType = ACTION_TYPE_OF[expected.type]
    // Compared without failing, because a second form is still allowed: the operation's own action
    // followed by a disconnect. A connect plan may thus list v2_connect_nodes alone, or
    // v2_connect_nodes and then v2_disconnect_nodes, in that order.
    const isPlain = ports.canonical(plan.actionTypes) === ports.canonical([actionType])
    if (!isPlain) assertSameData(ports, plan.actionTypes, [actionType, DISCONNECTS], fail)
    // Whatever deletes or disconnects must ask the user, including a group or connect plan that
    // lists the extra disconnect. A plain group or connect plan may store either answer.
    const mustAsk = !isPlain || expected.type === 'delete' || expected.type === 'disconnect'
    oneOf(plan.requiresConfirmation, mustAsk ? [true] : [true, false], fail)
    contentText(plan.preview, MAX_PREVIEW_LENGTH, fail, true)
    readResultBindings(plan.resultBindings, scope)
    assertSummary(plan, description(toolName, args), fail)
    return value as MainGraphPlan
  }

  return Object.freeze({ clean })
}
