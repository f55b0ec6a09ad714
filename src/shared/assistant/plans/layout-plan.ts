/*
 * Checks layout arguments, combines them with node ids into a layout operation, and checks stored
 * layout plans. Refs and ids are matched by position, so both lists must keep the same length and
 * order from the arguments through to the operation. The `automatic` flag picks one of two
 * schemas, and the codec made for one refuses the other's plans. When a plan is read back, its
 * operation is rebuilt from its own arguments and node ids and must equal the stored one.
 */
import { exactRecord, hex64, isPlainObject, list, literal, refuseBare } from '#shared/kit/records.ts'
import type { LayoutOperation } from '#shared/canvas/connections/operations/operation.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import {
  COMMON_PLAN_KEYS,
  assertDistinct,
  assertPlanFrame,
  assertSameData,
  assertSummary,
  keyOf,
  readChange,
  readPlanBindings,
  targetId,
  titleText,
  VISIBLE_NODE_REF,
} from './plan-checks.ts'
import type { DigestPorts, PlanBinding, PlanCodec, PlanFrame } from './types.ts'

export const SCHEMA = 'assistant-main-layout-plan-v1'
export const AUTO_SCHEMA = 'assistant-main-auto-layout-plan-v1'
export const NAME = 'canvas_layout'
const OBSERVATION_SCHEMAS = ['assistant-main-layout-observation-v1', 'assistant-main-auto-layout-observation-v1']
const SUMMARY = '已整理节点位置并保存。'
const DIRECTIONS = ['left', 'right', 'up', 'down'] as const
const ARRANGEMENTS = ['grid', 'horizontal', 'vertical'] as const
const MAX_NODES = 32
const MAX_AUTO_NODES = 256
/**
 * Counts groups as well as nodes, so a plan can hold more changes than the nodes it names.
 */
const MAX_CHANGES = 256

export type { LayoutOperation }
export type LayoutArguments = { readonly nodeRefs: readonly string[] } & ChoiceOf<LayoutOperation>
/**
 * The conditional type makes `Omit` run on each member of the union by itself. A plain `Omit` on
 * the union would keep only the keys that all members share and lose settings such as `gap`.
 */
type ChoiceOf<Operation> = Operation extends unknown ? Omit<Operation, 'type' | 'nodeIds'> : never

/** Moves or arranges nodes; it never needs the user's confirmation. */
export interface MainLayoutPlan extends PlanFrame<typeof SCHEMA | typeof AUTO_SCHEMA> {
  readonly nodeIds: readonly string[]
  readonly nodeTitles: readonly string[]
  readonly bindings: readonly PlanBinding[]
  readonly operation: LayoutOperation
}

const PLAN_KEYS = [...COMMON_PLAN_KEYS, 'nodeIds', 'nodeTitles', 'bindings'] as const

const fail = refuseBare('ASSISTANT_MAIN_LAYOUT_PLAN_INVALID')

export const isLayoutPlan = (value: unknown): boolean => isOneOf(asRecord(value).schema, [SCHEMA, AUTO_SCHEMA])
export const isLayoutObservation = (value: unknown): boolean => isOneOf(asRecord(value).schema, OBSERVATION_SCHEMAS)

const isWithin = (value: unknown, min: number, max: number) =>
  Number.isInteger(value) && (value as number) >= min && (value as number) <= max

/**
 * Accepts a closed set of keys for each layout: nothing more for "auto", `direction` and
 * `distance` for "move", `gap` for the rest. Two valid refs with layout "grid" and gap 16 pass;
 * gap 15 or an added `distance` does not.
 */
export function validLayoutArguments(value: unknown, automatic = false): value is LayoutArguments {
  if (!isPlainObject(value) || !Array.isArray(value.nodeRefs)) return false
  const { nodeRefs, layout, ...settings } = value
  // Without the flag, "auto" gets no branch of its own. It reaches the last test, is not among the
  // arrangements and is refused.
  const isAuto = automatic && layout === 'auto'
  const refs: unknown[] = nodeRefs
  const areRefs =
    refs.length >= 1 &&
    refs.length <= (isAuto ? MAX_AUTO_NODES : MAX_NODES) &&
    new Set(refs).size === refs.length &&
    refs.every((ref) => typeof ref === 'string' && VISIBLE_NODE_REF.test(ref))
  // Equal count plus presence of each key means exactly these keys. `nodeRefs` and `layout` were
  // already taken out of `settings`.
  const hasOnly = (...keys: string[]) =>
    Object.keys(settings).length === keys.length && keys.every((key) => Object.hasOwn(settings, key))
  if (!areRefs) return false
  if (isAuto) return hasOnly()
  if (layout === 'move') {
    const { direction, distance } = settings
    // A single node can be moved, by a whole distance from 1 to 240.
    return hasOnly('direction', 'distance') && isOneOf(direction, DIRECTIONS) && isWithin(distance, 1, 240)
  }
  // Arranging needs at least two nodes, since a gap lies between nodes.
  return hasOnly('gap') && isOneOf(layout, ARRANGEMENTS) && refs.length >= 2 && isWithin(settings.gap, 16, 160)
}

/**
 * Swaps the refs for ids and keeps the rest of the choice. A move to the left by 40 becomes type
 * "layout" with the ids, layout "move", direction "left" and distance 40.
 */
export function layoutOperation(args: unknown, nodeIds: unknown, automatic = false): LayoutOperation {
  const isResolved =
    validLayoutArguments(args, automatic) && Array.isArray(nodeIds) && nodeIds.length === args.nodeRefs.length
  if (!isResolved) throw codedError('MAIN_LAYOUT_ARGUMENTS_INVALID')
  const { nodeRefs: _refs, ...choice } = args
  return { type: 'layout', nodeIds: nodeIds as readonly string[], ...choice } as LayoutOperation
}

export function createMainLayoutPlanCodec(
  ports: DigestPorts,
  automatic = false,
): PlanCodec<MainLayoutPlan> & { readonly schema: MainLayoutPlan['schema'] } {
  const schema = automatic ? AUTO_SCHEMA : SCHEMA

  function clean(value: unknown): MainLayoutPlan {
    const plan = exactRecord(value, PLAN_KEYS, fail)
    const args = assertPlanFrame(
      plan,
      {
        ports,
        schema,
        toolNames: [NAME],
        idPrefix: 'main-layout',
        // The node ids are part of the identity, so the same source resolved to other nodes gives
        // another plan id.
        identity: (sourceDigest) =>
          ports.digest('assistant-main-layout-identity-v1', { sourceDigest, nodeIds: plan.nodeIds }),
      },
      fail,
    )
    // The validator also lets ordinary layouts through when `automatic` is set. The second test
    // closes that gap, so the automatic schema carries "auto" and nothing else.
    if (!validLayoutArguments(args, automatic) || automatic !== (args.layout === 'auto')) return fail()
    const { length } = args.nodeRefs
    // As many ids as refs, and no id twice: two refs may not stand for the same node.
    const nodeIds = list(plan.nodeIds, { min: length, max: length, distinct: true }, (id) => targetId(id, fail), fail)
    list(plan.nodeTitles, { min: length, max: length }, (title) => titleText(title, fail), fail)
    assertSameData(ports, plan.operation, layoutOperation(args, nodeIds, automatic), fail)
    literal(plan.requiresConfirmation, false, fail)
    const actionType = args.layout === 'move' ? 'v2_move_node' : 'v2_arrange_canvas'
    assertSameData(ports, plan.actionTypes, [actionType], fail)

    const bindings = readPlanBindings(plan.bindings, ['node', 'group'], fail)
    const boundDigests = new Map(bindings.map((binding) => [keyOf(binding), binding.beforeDigest]))
    // Each named node needs a binding. Bindings may also cover groups, which the arguments never
    // name.
    if (!nodeIds.every((id) => boundDigests.has(`node:${id}`))) fail()
    const changed = list(
      plan.changes,
      { min: 1, max: MAX_CHANGES },
      (item) => {
        const change = readChange(item, fail)
        // Unlike a graph plan, a layout creates nothing, so a change to an unbound object fails
        // instead of counting as new.
        literal(change.beforeDigest, boundDigests.get(keyOf(change)) ?? fail(), fail)
        // The object must still have a digest afterwards, and a different one: a layout neither
        // removes an object nor lists one that stays as it was.
        return hex64(change.afterDigest, fail) === change.beforeDigest ? fail() : keyOf(change)
      },
      fail,
    )
    assertDistinct(changed, fail)
    assertSummary(plan, SUMMARY, fail)
    return value as MainLayoutPlan
  }

  return Object.freeze({ schema, clean })
}
