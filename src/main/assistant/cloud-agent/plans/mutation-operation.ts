/*
 * Translates checked tool arguments into an operation that speaks of the canvas's private ids, and
 * collects the keys of the objects it touches. Objects are looked up through the query's reference
 * mapping and then confirmed against the query's own source. Rows, columns, cells and text
 * segments are looked up in the references that came with the read details. The keys gather in a
 * list as a side effect of those object lookups, so the operation has to be resolved before the
 * list is read. A name that cannot be found ends the work with an error.
 */
import type { NodeDetailPage } from '#shared/assistant/query/node-detail.ts'
import type { QuerySource } from '#shared/assistant/query/types.ts'
import type { MutationKind } from '#shared/assistant/plans/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asList, asText, pickMembers, unique, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import type { LocalReference } from '../../context/detail-references.ts'
import type { CanvasQueryReferences } from '../../context/query-references.ts'
import type { MutationToolName } from './mutation-arguments.ts'

// Puts the canvas's own ids in place of what the model calls its objects. It knows only names that the model was given:
// objects by the query, parts of a node by the details that were read of it.

export interface MutationDetail {
  /**
   * Kept for the plan, which stores these references as its record of the details that were used.
   */
  readonly reference: UnknownRecord
  /**
   * Only the column order of the page matters here: append-rows uses it to match cells to columns.
   */
  readonly page: Pick<NodeDetailPage, 'detail'>
  readonly localReferences: readonly (LocalReference & { readonly ref: string })[]
}

export interface ResolvedMutation {
  readonly operation: UnknownRecord & { readonly type: string }
  /** Kind and id of every object that the call names, each once. */
  readonly targetKeys: readonly string[]
}

export interface MutationResolution {
  readonly toolName: MutationToolName
  readonly args: UnknownRecord
  readonly source: QuerySource
  readonly references: Pick<CanvasQueryReferences, 'resolve'>
  readonly details: readonly MutationDetail[]
  /**
   * The id that a new group will get. It comes from the caller, so that resolving the same call
   * again yields the same operation; only the create operation uses it.
   */
  readonly allocatedGroupId: string
}

function fail(text: string): never {
  throw codedError('ASSISTANT_PROVIDER_CANVAS_MUTATION_OPERATION_V2_INVALID', text)
}

/** Its parts are told apart by a NUL. */
function createPartLookup(details: readonly MutationDetail[]) {
  // Parts of all the details share one map keyed by reference, so if two carry the same reference
  // the later one wins.
  const parts = new Map(details.flatMap(({ localReferences }) => localReferences).map((each) => [each.ref, each]))
  return (kind: LocalReference['kind'], ref: unknown): readonly string[] => {
    const part = parts.get(asText(ref))
    // The kind has to match as well, so a column reference given where a row is expected is
    // refused. A cell's private id such as "r1\0c2" yields ["r1", "c2"]; row, column and segment
    // users take the first piece.
    return part?.kind === kind ? part.localPrivateId.split('\0') : fail('part was never read')
  }
}

/**
 * The result leaves out the node's id. The caller resolves that separately, and the node reaches
 * the plan through targetKeys.
 */
function resolveUpdate({ args, details }: MutationResolution): ResolvedMutation['operation'] {
  const partOf = createPartLookup(details)
  const idOf = (kind: 'row' | 'column') => (ref: unknown) => partOf(kind, ref)[0]!
  const items = (key: string) => asList(args[key]) as readonly UnknownRecord[]
  const rows = asList(args.rows) as readonly (readonly string[])[]
  const titles = () => items('columns').map(({ label }) => ({ title: label }))
  switch (args.operation) {
    case 'append-text':
      return { type: 'text-append', text: args.content }
    case 'replace-text':
      return { type: 'text-replace', text: args.content }
    case 'patch-text': {
      const { rangeRef, value } = args.patch as UnknownRecord
      // A segment's private id holds its range as two numbers joined by a hyphen, so "12-20"
      // becomes start 12 and end 20.
      const [start, end] = partOf('segment', rangeRef)[0]!.split('-').map(Number)
      return { type: 'text-patch', start, end, text: value }
    }
    case 'append-rows': {
      // Columns are taken from the first detail, in page order, and each must also be among the
      // parts that were read. With no columns the list is empty, and a row with any cell is
      // refused below.
      const columnIds = (details[0]?.page.detail.columns ?? []).map(({ columnRef }) => idOf('column')(columnRef))
      // A surplus cell would have no column id and would land under the key "undefined". Shorter
      // rows pass: ["a", "b"] against columns c1, c2 and c3 becomes { c1: "a", c2: "b" }.
      if (rows.some((row) => row.length > columnIds.length)) fail('more cells than columns')
      const cells = rows.map((row) => Object.fromEntries(row.map((cell, index) => [columnIds[index]!, cell])))
      return { type: 'table-append-rows', rows: cells }
    }
    case 'patch-cells': {
      const cells = items('cells').map(({ cellRef, value }) => {
        // A cell's id has two pieces, the row first and the column second.
        const [rowId, columnId] = partOf('cell', cellRef)
        return { rowId, columnId, text: value }
      })
      return { type: 'table-patch-cells', cells }
    }
    case 'append-columns':
      return { type: 'table-append-columns', columns: titles() }
    case 'patch-columns': {
      const columns = items('columnPatches').map(({ columnRef, label }) => ({
        columnId: idOf('column')(columnRef),
        title: label,
      }))
      return { type: 'table-patch-columns', columns }
    }
    case 'remove-rows':
      return { type: 'table-remove-rows', rowIds: asList(args.rowRefs).map(idOf('row')) }
    case 'remove-columns':
      return { type: 'table-remove-columns', columnIds: asList(args.columnRefs).map(idOf('column')) }
    case 'replace-table': {
      // A table has at least one row.
      const filled = rows.length > 0 ? rows : [titles().map(() => '')]
      return { type: 'table-replace', template: args.template, columns: titles(), rows: filled }
    }
    case 'switch-mode':
      return { type: 'switch-mode', mode: args.mode }
    default:
      return withoutAbsent({ type: 'media-update', prompt: args.content, configuration: args.configuration })
  }
}

export function resolveAssistantMutationOperationV2(input: MutationResolution): ResolvedMutation {
  const { allocatedGroupId, args, references, source, toolName } = input
  const keys: string[] = []

  // Two sources must agree before an id is used. The mapping has to give an object of the wanted
  // kind, and the source's entry with that private id has to carry the very reference that was
  // asked for. The key is recorded only after both checks.
  function idOf(kind: MutationKind, ref: unknown): string {
    const named = references.resolve(ref)
    if (named?.kind !== kind) return fail('target is not in original query mapping')
    const entries: readonly { readonly privateId: string; readonly descriptor: object }[] = source[`${kind}s`]
    const object = entries.find(({ privateId }) => privateId === named.privateId)
    if ((object?.descriptor as UnknownRecord | undefined)?.[`${kind}Ref`] !== ref) {
      return fail('target differs from original query')
    }
    keys.push(`${kind}:${named.privateId}`)
    return named.privateId
  }
  const idsOf = (kind: MutationKind, refs: unknown) => asList(refs).map((ref) => idOf(kind, ref))

  function resolve(): ResolvedMutation['operation'] {
    switch (toolName) {
      case 'tessary_canvas_update_node':
        // Called for its checks and for the key it records; the returned id is not needed.
        idOf('node', args.nodeRef)
        return resolveUpdate(input)
      case 'tessary_canvas_layout_nodes': {
        const settings = pickMembers(args, ['layout', 'direction', 'distance', 'gap'])
        return withoutAbsent({ type: 'layout', nodeIds: idsOf('node', args.nodeRefs), ...settings })
      }
      case 'tessary_canvas_group_nodes': {
        const { collapsed, groupRef, nodeRefs, operation, title } = args
        const nodeIds = idsOf('node', nodeRefs)
        // Create returns before the group lookup, because the group does not exist yet and the
        // call carries no groupRef.
        if (operation === 'create') return withoutAbsent({ type: 'group', operation, nodeIds, allocatedGroupId, title })
        const group = { type: 'group', operation, groupId: idOf('group', groupRef) }
        return operation === 'set-collapsed' ? { ...group, collapsed } : { ...group, nodeIds }
      }
      case 'tessary_canvas_connect_nodes': {
        if (args.operation === 'disconnect') return { type: 'disconnect', edgeId: idOf('edge', args.edgeRef) }
        return withoutAbsent({
          type: 'connect',
          sourceNodeId: idOf('node', args.sourceNodeRef),
          targetNodeId: idOf('node', args.targetNodeRef),
          sourcePort: args.sourcePort,
          targetPort: args.targetPort,
          replaceEdgeId: args.edgeRef === undefined ? undefined : idOf('edge', args.edgeRef),
        })
      }
      case 'tessary_canvas_delete_nodes':
        return {
          type: 'delete',
          nodeIds: idsOf('node', args.nodeRefs),
          groupIds: idsOf('group', args.groupRefs),
          edgeIds: idsOf('edge', args.edgeRefs),
        }
    }
  }
  // Has to run before the return, since resolving is what fills keys.
  const operation = resolve()
  return { operation, targetKeys: unique(keys) }
}
