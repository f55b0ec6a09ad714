/*
 * Turns the text that a model wrote for one of the canvas-changing tools into a frozen arguments
 * object, or throws. The text passes a size limit, JSON parsing and the tool's declared input
 * schema, in that order. After that come the rules that depend on the chosen operation, with one
 * branch for node updates and one for the other four tools. The operation checks cast without
 * looking, so they must stay behind the schema check. No state is kept between calls.
 */
import { utf8Length } from '#primitives'
import { frozenJsonClone } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asList, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { assertDeclaredArguments } from '../catalogue/declared-arguments.ts'
import { getAssistantToolCapabilityV2 } from '../catalogue/catalogues.ts'
import {
  CONNECT_NODES_TOOL_NAME,
  DELETE_NODES_TOOL_NAME,
  GROUP_NODES_TOOL_NAME,
  LAYOUT_NODES_TOOL_NAME,
  UPDATE_NODE_TOOL_NAME,
} from '../catalogue/tool-names.ts'

// The arguments of the five tools that change what is on the canvas: first as they are declared, then as each operation
// needs them. A failure here proves that the model's arguments are wrong, and nothing else.

export const MUTATION_TOOLS = [
  UPDATE_NODE_TOOL_NAME,
  LAYOUT_NODES_TOOL_NAME,
  GROUP_NODES_TOOL_NAME,
  CONNECT_NODES_TOOL_NAME,
  DELETE_NODES_TOOL_NAME,
] as const
export type MutationToolName = (typeof MUTATION_TOOLS)[number]

const MAX_ARGUMENT_BYTES = 65_536
const MAX_DELETED = 32

/**
 * Typed as never so that it can stand inside an expression, as in the table lookup of
 * assertUpdate, and also be handed to the schema check as its way to refuse.
 */
function fail(text: string): never {
  throw codedError('ASSISTANT_PROVIDER_CANVAS_MUTATION_V2_ARGUMENTS_INVALID', text)
}

/** The fields of an operation beside those that every call of its tool has. */
interface Fields {
  readonly required: readonly string[]
  readonly optional?: readonly string[]
}

/**
 * The update operations and the fields that belong to each. An operation without an entry here is
 * refused as unsupported, so a new one needs a row here as well as a case in resolveUpdate.
 */
const UPDATES: Readonly<Record<string, Fields>> = {
  'append-text': { required: ['content'] },
  'replace-text': { required: ['content'] },
  'patch-text': { required: ['patch'] },
  'append-rows': { required: ['rows'] },
  'patch-cells': { required: ['cells'] },
  'append-columns': { required: ['columns'] },
  'patch-columns': { required: ['columnPatches'] },
  'remove-rows': { required: ['rowRefs'] },
  'remove-columns': { required: ['columnRefs'] },
  'replace-table': { required: ['template', 'columns', 'rows'] },
  'switch-mode': { required: ['mode'] },
  'update-draft': { required: [], optional: ['content', 'configuration'] },
}

/**
 * Common keys are merely allowed here, while required ones must be present as own keys. A field of
 * another operation is refused: append-text with a rows key fails even if its content is fine.
 */
function assertFields(args: UnknownRecord, common: readonly string[], { optional = [], required }: Fields): void {
  const allowed = [...common, ...required, ...optional, 'snapshotDigest', 'confirmationId']
  const areExact =
    Object.keys(args).every((key) => allowed.includes(key)) && required.every((key) => Object.hasOwn(args, key))
  if (!areExact) fail('operation fields')
}

function assertDistinct(items: readonly unknown[]): void {
  if (new Set(items).size < items.length) fail('duplicate targets')
}

const refsIn = (items: unknown, key: string) => asList(items).map((item) => (item as UnknownRecord)[key])

/**
 * Without a width, the first row sets it, so only the equal length of the rows is tested. With
 * three columns given and rows of two cells, the second check refuses. No rows at all pass both
 * checks.
 */
function assertRows(rows: readonly (readonly unknown[])[], width = rows[0]?.length): void {
  if (rows.some((row) => row.length === 0 || row.length !== rows[0]!.length)) fail('rectangular rows required')
  if (rows.length > 0 && rows[0]!.length !== width) fail('column/row mismatch')
}

function assertUpdate(args: UnknownRecord): void {
  const operation = args.operation as string
  assertFields(args, ['nodeRef', 'nodeDigest', 'operation'], UPDATES[operation] ?? fail('unsupported update'))
  assertDistinct(refsIn(args.cells, 'cellRef'))
  assertDistinct(refsIn(args.columnPatches, 'columnRef'))
  assertDistinct(asList(args.rowRefs))
  assertDistinct(asList(args.columnRefs))
  const rows = asList(args.rows) as readonly (readonly unknown[])[]
  if (operation === 'append-text' && args.content === '') fail('empty append')
  if (operation === 'append-rows' && rows.length === 0) fail('empty append')
  // Only replace-table brings its own columns to compare with. For other operations undefined
  // selects the default width, which makes the column check a comparison of the first row with
  // itself.
  assertRows(rows, operation === 'replace-table' ? asList(args.columns).length : undefined)
  // Both draft fields are optional in the table above, so a call that has neither gets past
  // assertFields and has to be stopped here.
  if (operation === 'update-draft' && args.content === undefined && args.configuration === undefined) {
    fail('no draft update')
  }
}

function assertGraph(toolName: MutationToolName, args: UnknownRecord): void {
  const { edgeRefs, groupRefs, nodeRefs, operation } = args
  const lists = [nodeRefs, groupRefs, edgeRefs].map(asList)
  for (const refs of lists) assertDistinct(refs)
  switch (toolName) {
    case LAYOUT_NODES_TOOL_NAME: {
      const isMove = args.layout === 'move'
      const fields = isMove ? { required: ['direction', 'distance'] } : { required: [], optional: ['gap'] }
      return assertFields(args, ['nodeRefs', 'layout'], fields)
    }
    case GROUP_NODES_TOOL_NAME: {
      const isFolding = operation === 'set-collapsed'
      const fields =
        operation === 'create'
          ? { required: [], optional: ['title'] }
          : { required: isFolding ? ['groupRef', 'collapsed'] : ['groupRef'] }
      assertFields(args, ['operation', 'nodeRefs'], fields)
      // Folding takes no nodes, and the other group operations take at least one. Create with an
      // empty list gives true against false and is refused; set-collapsed with one node gives
      // false against true and is refused too.
      if ((asList(nodeRefs).length === 0) !== isFolding) fail('group operation targets')
      return
    }
    case CONNECT_NODES_TOOL_NAME: {
      const ends = ['sourceNodeRef', 'targetNodeRef', 'sourcePort', 'targetPort']
      // Disconnect names only the edge, replace names four ends and the edge, and any other
      // operation names the four ends alone.
      const ofLink = operation === 'disconnect' ? ['edgeRef'] : operation === 'replace' ? [...ends, 'edgeRef'] : ends
      assertFields(args, ['operation'], { required: ofLink })
      if (operation !== 'disconnect' && args.sourceNodeRef === args.targetNodeRef) fail('self connection')
      return
    }
    default: {
      assertFields(args, [], { required: [], optional: ['nodeRefs', 'groupRefs', 'edgeRefs'] })
      // The limit holds for nodes, groups and edges together: 20 nodes and 13 edges make 33 and
      // are refused.
      const count = lists.flat().length
      if (count < 1 || count > MAX_DELETED) fail('delete target limit')
    }
  }
}

/** The arguments exactly as they were written. */
export function cleanAssistantProviderCanvasMutationArgumentsV2(
  toolName: unknown,
  argumentsText: unknown,
): UnknownRecord & { readonly snapshotDigest: string } {
  // Size is measured in UTF-8 bytes, not characters, and before parsing, so that an oversized text
  // is never parsed.
  if (
    !isOneOf(toolName, MUTATION_TOOLS) ||
    typeof argumentsText !== 'string' ||
    utf8Length(argumentsText) > MAX_ARGUMENT_BYTES
  ) {
    return fail('tool or body limit')
  }
  let args: unknown
  try {
    args = JSON.parse(argumentsText)
  } catch {
    return fail('invalid JSON')
  }
  assertDeclaredArguments(args, getAssistantToolCapabilityV2(toolName)!.inputSchema, fail)
  if (toolName === UPDATE_NODE_TOOL_NAME) assertUpdate(args as UnknownRecord)
  else assertGraph(toolName, args as UnknownRecord)
  return frozenJsonClone(args) as UnknownRecord & { readonly snapshotDigest: string }
}
