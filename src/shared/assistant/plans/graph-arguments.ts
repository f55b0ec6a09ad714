/*
 * Checks the arguments of the group, connect and delete tools and turns them into graph
 * operations. cleanArguments is the gate: requestedReferences, operationFor and description all
 * pass through it. A call's references are first listed, then resolved elsewhere to ids, and
 * operationFor puts those ids into the operation; resolvedReferences reads them back out. The
 * tables of operations and references drive both these checks and the schema built by parameters,
 * so the two stay in step.
 */
import { boolean, exactRecord, list, matching, oneOf, plainRecord, refuseBare, text } from '#shared/kit/records.ts'
import type { LayoutOperation, PrivateGraphOperation } from '#shared/canvas/connections/operations/operation.ts'
import { TABLE_ROW_OUTPUT_PREFIX, V2_INPUT_HANDLE_ID, V2_OUTPUT_HANDLE_ID } from '#shared/canvas/constants.ts'
import { asList, asRecord, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import type { MutationChange, MutationKind } from './types.ts'

// The arguments of the three tools that group, link and remove. Objects are named as the run has shown them.

export const TOOLS = ['canvas_group', 'canvas_connect', 'canvas_delete'] as const
export type GraphTool = (typeof TOOLS)[number]
export const isGraphTool = (name: unknown): name is GraphTool => isOneOf(name, TOOLS)

interface OperationKeys {
  readonly required: readonly string[]
  readonly optional?: readonly string[]
}
/**
 * Gives the exact keys that each operation accepts. Deletion has no `operation` key, so its single
 * entry is chosen by the tool's name.
 */
const OPERATIONS: Readonly<Record<GraphTool, Readonly<Record<string, OperationKeys>>>> = {
  canvas_group: {
    create: { required: ['operation', 'nodeRefs'], optional: ['title'] },
    add: { required: ['operation', 'groupRef', 'nodeRefs'] },
    remove: { required: ['operation', 'groupRef', 'nodeRefs'] },
    'set-collapsed': { required: ['operation', 'groupRef', 'collapsed'] },
  },
  canvas_connect: {
    connect: { required: ['operation', 'sourceRef', 'targetRef'], optional: ['sourceRowRef', 'replaceEdgeRef'] },
    disconnect: { required: ['operation', 'edgeRef'] },
  },
  canvas_delete: { delete: { required: [], optional: ['nodeRefs', 'groupRefs', 'edgeRefs'] } },
}

/** The lists first: in this order a call's references are resolved. */
const REFERENCES = {
  nodeRefs: { kind: 'node', field: 'nodeIds' },
  groupRefs: { kind: 'group', field: 'groupIds' },
  edgeRefs: { kind: 'edge', field: 'edgeIds' },
  groupRef: { kind: 'group', field: 'groupId' },
  sourceRef: { kind: 'node', field: 'sourceNodeId' },
  targetRef: { kind: 'node', field: 'targetNodeId' },
  edgeRef: { kind: 'edge', field: 'edgeId' },
  replaceEdgeRef: { kind: 'edge', field: 'replaceEdgeId' },
} as const satisfies Readonly<Record<string, { readonly kind: MutationKind; readonly field: string }>>
type ReferenceKey = keyof typeof REFERENCES
const REFERENCE_KEYS = Object.keys(REFERENCES) as readonly ReferenceKey[]
/**
 * Tells lists from single references by the plural ending alone: "nodeRefs" is a list, "groupRef"
 * is not. A new reference key must follow this naming.
 */
const isList = (key: string) => key.endsWith('Refs')

const MAX_OBJECTS = 32
const MAX_TITLE_CODE_POINTS = 80
const ROW_REF = /^row-[a-f0-9]{48}$/
const refPattern = (kind: MutationKind) => new RegExp(`^${kind}-[a-f0-9]{64}$`)

const fail = refuseBare('MAIN_GRAPH_ARGUMENTS_INVALID')

export type GraphOperation = Exclude<PrivateGraphOperation, LayoutOperation>

export interface GraphArguments {
  readonly operation?: string
  readonly nodeRefs?: readonly string[]
  readonly groupRefs?: readonly string[]
  readonly edgeRefs?: readonly string[]
  readonly groupRef?: string
  readonly sourceRef?: string
  readonly targetRef?: string
  readonly edgeRef?: string
  readonly replaceEdgeRef?: string
  readonly sourceRowRef?: string
  readonly title?: string
  readonly collapsed?: boolean
}

export interface RequestedReference {
  readonly kind: MutationKind
  readonly ref: string
}
export interface ResolvedReference extends RequestedReference {
  readonly id: string
}

export function cleanArguments(toolName: unknown, value: unknown): GraphArguments {
  const tool = oneOf(toolName, TOOLS, fail)
  const named = plainRecord(value, fail).operation
  // For deletion the name is fixed here, and an `operation` key in the call is then refused below
  // as an unexpected key.
  const operation = tool === 'canvas_delete' ? 'delete' : named
  // Only own keys count, so an inherited name such as "toString" is not taken for an operation.
  if (typeof operation !== 'string' || !Object.hasOwn(OPERATIONS[tool], operation)) return fail()
  const { required, optional } = OPERATIONS[tool][operation]!
  const args: UnknownRecord = exactRecord(value, required, fail, optional)

  // Counts objects over all lists together: 20 nodes and 13 edges make 33 and are refused,
  // although each list is within 32. Single references are checked but not counted.
  let objects = 0
  for (const key of REFERENCE_KEYS) {
    if (args[key] === undefined) continue
    const readRef = (ref: unknown) => matching(ref, refPattern(REFERENCES[key].kind), fail)
    if (isList(key)) objects += list(args[key], { min: 1, max: MAX_OBJECTS, distinct: true }, readRef, fail).length
    else readRef(args[key])
  }
  // A new group needs two nodes and a deletion at least one object of some kind. For the others 0
  // is enough, as their required keys and the list minimum already apply.
  const least = { canvas_delete: 1, canvas_group: operation === 'create' ? 2 : 0, canvas_connect: 0 }[tool]
  if (objects > MAX_OBJECTS || objects < least) fail()
  if (args.sourceRowRef !== undefined) matching(args.sourceRowRef, ROW_REF, fail)
  if (args.title !== undefined) {
    const title = text(args.title, { maxCodePoints: MAX_TITLE_CODE_POINTS, noControls: true }, fail)
    if (title.trim() === '') fail()
  }
  if (args.collapsed !== undefined) boolean(args.collapsed, fail)
  // Hands back the given object itself, now checked, and not a copy.
  return value as GraphArguments
}

const referencesOf = (args: GraphArguments) =>
  REFERENCE_KEYS.flatMap((key) => {
    const refs = isList(key) ? asList(args[key]) : args[key] === undefined ? [] : [args[key]]
    return refs.map((ref) => ({ ...REFERENCES[key], ref: ref as string }))
  })

/** Each object that the call names, once. */
export function requestedReferences(toolName: unknown, value: unknown): RequestedReference[] {
  // Keyed by kind and reference, so connecting a node to itself asks for that node once.
  const named = new Map(
    referencesOf(cleanArguments(toolName, value)).map(({ kind, ref }) => [`${kind}:${ref}`, { kind, ref }]),
  )
  return [...named.values()]
}

/** The operation that a call becomes once its references are resolved. */
export function operationFor(
  toolName: unknown,
  value: unknown,
  targets: readonly ResolvedReference[],
  allocatedGroupId: string,
  rowId?: string | null,
): GraphOperation {
  const args = cleanArguments(toolName, value)
  // A reference must have exactly one target. With none, or with two entries for the same
  // reference, the call fails, so no id is guessed.
  const idOf = (kind: MutationKind, ref: string) => {
    const [target, ...others] = targets.filter((each) => each.kind === kind && each.ref === ref)
    return target && others.length === 0 ? target.id : fail()
  }
  const { nodeRefs = [], groupRefs = [], edgeRefs = [], groupRef = '', sourceRef = '', targetRef = '' } = args
  const nodeIds = nodeRefs.map((ref) => idOf('node', ref))
  switch (args.operation) {
    // Only a deletion reaches this case, since cleanArguments demands an operation name from the
    // other tools.
    case undefined:
      return {
        type: 'delete',
        nodeIds,
        groupIds: groupRefs.map((ref) => idOf('group', ref)),
        edgeIds: edgeRefs.map((ref) => idOf('edge', ref)),
      }
    case 'connect':
      // The row's id is not among the targets but comes in separately. Without it the call fails,
      // and the edge does not fall back to the node's general output.
      if (args.sourceRowRef && !rowId) fail()
      return {
        type: 'connect',
        sourceNodeId: idOf('node', sourceRef),
        targetNodeId: idOf('node', targetRef),
        sourcePort: args.sourceRowRef ? TABLE_ROW_OUTPUT_PREFIX + rowId : V2_OUTPUT_HANDLE_ID,
        targetPort: V2_INPUT_HANDLE_ID,
        ...(args.replaceEdgeRef && { replaceEdgeId: idOf('edge', args.replaceEdgeRef) }),
      }
    case 'disconnect':
      return { type: 'disconnect', edgeId: idOf('edge', args.edgeRef!) }
    case 'create': {
      const { title } = args
      return { type: 'group', operation: 'create', nodeIds, allocatedGroupId, ...(title !== undefined && { title }) }
    }
    case 'set-collapsed':
      return {
        type: 'group',
        operation: 'set-collapsed',
        groupId: idOf('group', groupRef),
        collapsed: args.collapsed!,
      }
    // Only "add" and "remove" are left here, because cleanArguments has refused unknown names.
    default:
      return {
        type: 'group',
        operation: args.operation as 'add' | 'remove',
        groupId: idOf('group', groupRef),
        nodeIds,
      }
  }
}

/** The ids that an operation gives to the references of its call; no more is known of an object made in the run. */
export function resolvedReferences(args: GraphArguments, operation: unknown): ResolvedReference[] {
  const fields = asRecord(operation)
  return REFERENCE_KEYS.flatMap((key) => {
    const { kind, field } = REFERENCES[key]
    const refs = (isList(key) ? asList(args[key]) : args[key] === undefined ? [] : [args[key]]) as readonly string[]
    // Pairs references with ids by position, which relies on operationFor having mapped the lists
    // in order. A missing or non-string id fails.
    const ids = isList(key) ? asList(fields[field]) : [fields[field]]
    return refs.map((ref, index) => ({ kind, ref, id: typeof ids[index] === 'string' ? ids[index] : fail() }))
  })
}

const DESCRIPTIONS = {
  delete: '移除画布对象',
  connect: '建立连接',
  replace: '替换连接',
  disconnect: '断开连接',
  create: '创建分组',
  add: '添加分组成员',
  remove: '移出分组成员',
  collapse: '折叠分组',
  expand: '展开分组',
} as const

export function description(toolName: unknown, value: unknown): string {
  // A deletion has no operation name, hence the default. A connect call with `replaceEdgeRef` is
  // described as a replacement.
  const { collapsed, operation = 'delete', replaceEdgeRef } = cleanArguments(toolName, value)
  if (operation === 'set-collapsed') return collapsed ? DESCRIPTIONS.collapse : DESCRIPTIONS.expand
  return DESCRIPTIONS[replaceEdgeRef ? 'replace' : (operation as keyof typeof DESCRIPTIONS)]
}

export const isGraphSummary = (value: unknown): value is string => isOneOf(value, Object.values(DESCRIPTIONS))

const SCHEMAS: Readonly<Record<string, object>> = {
  ...Object.fromEntries(
    REFERENCE_KEYS.map((key) => {
      // Takes the pattern from the expression that cleanArguments tests, so schema and check
      // accept the same references.
      const ref = { type: 'string', pattern: refPattern(REFERENCES[key].kind).source }
      const refs = { type: 'array', minItems: 1, maxItems: MAX_OBJECTS, uniqueItems: true, items: ref }
      return [key, isList(key) ? refs : ref]
    }),
  ),
  sourceRowRef: { type: 'string', pattern: ROW_REF.source },
  title: { type: 'string', minLength: 1, maxLength: MAX_TITLE_CODE_POINTS },
  collapsed: { type: 'boolean' },
}

/** What the model is told of a tool's arguments. */
export function parameters(toolName: unknown): UnknownRecord {
  const tool = oneOf(toolName, TOOLS, fail)
  const operations = Object.entries(OPERATIONS[tool])
  const branches = operations.map(([operation, { required, optional = [] }]) => {
    const properties = [...required, ...optional].map((key) => {
      if (key === 'operation') return [key, { type: 'string', const: operation }]
      // Mirrors the two-node minimum for a new group in cleanArguments; change both together.
      return [key, operation === 'create' && key === 'nodeRefs' ? { ...SCHEMAS[key], minItems: 2 } : SCHEMAS[key]]
    })
    return {
      type: 'object',
      additionalProperties: false,
      required,
      properties: Object.fromEntries(properties) as Readonly<Record<string, object>>,
      ...(tool === 'canvas_delete' && { minProperties: 1 }),
    }
  })
  const operationNames = { operation: { type: 'string', enum: operations.map(([operation]) => operation) } }
  // Merges the properties of all branches, with later ones winning. So `nodeRefs` gets the plain
  // minimum of 1 from "remove", not the 2 of "create", and the enum replaces the single constant
  // for `operation`. The stricter rules hold inside `oneOf`.
  return {
    type: 'object',
    additionalProperties: false,
    properties: {
      ...Object.assign({}, ...branches.map((branch) => branch.properties)),
      ...(tool !== 'canvas_delete' && operationNames),
    },
    oneOf: branches,
  }
}

export const EFFECT_KEYS = [
  'nodesCreated',
  'nodesUpdated',
  'nodesRemoved',
  'groupsCreated',
  'groupsUpdated',
  'groupsRemoved',
  'edgesCreated',
  'edgesUpdated',
  'edgesRemoved',
] as const
export type GraphEffects = Readonly<Record<(typeof EFFECT_KEYS)[number], number>>

export function effectsFor(changes: readonly MutationChange[]): GraphEffects {
  // Every key starts at 0, so the result always has all of them, even for an empty list of
  // changes.
  const effects = Object.fromEntries(EFFECT_KEYS.map((key) => [key, 0])) as Record<(typeof EFFECT_KEYS)[number], number>
  for (const { kind, beforeDigest, afterDigest } of changes) {
    // A null digest before means the object is new, a null digest after means it is gone. An edge
    // with only a before digest thus adds 1 to "edgesRemoved".
    const outcome = beforeDigest === null ? 'Created' : afterDigest === null ? 'Removed' : 'Updated'
    effects[`${kind}s${outcome}`] += 1
  }
  return effects
}
