/*
 * Checks that nodes, and the rows and columns of each table, have distinct ids, then drops table
 * cells that point at something gone. The group ids are gathered once and used for each table. The
 * clone is changed in place, so callers must pass a copy of their own.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { asList, asRecord, isRecord } from '#shared/kit/values.ts'
import { failAt } from './failure.ts'
import type { MutableRecord } from './record-check.ts'

// Relations that the document's reader does not mend by itself.

function assertUniqueIds(records: unknown, path: string): ReadonlySet<unknown> {
  const ids = new Set<unknown>()
  for (const [index, record] of asList(records).entries()) {
    const { id } = asRecord(record)
    // A missing or empty id is refused like a duplicate.
    if (!id || ids.has(id)) failAt('PORTABLE_GRAPH_ID_INVALID', `${path}[${index}].id`)
    ids.add(id)
  }
  return ids
}

/** A cell outlives the group that it names, and the row and the column that it stood in. */
function keepLiveCells(
  data: MutableRecord,
  rows: ReadonlySet<unknown>,
  columns: ReadonlySet<unknown>,
  groups: ReadonlySet<unknown>,
) {
  if (!isRecord(data.cellRefs)) return
  const liveCells = (cells: unknown) =>
    Object.entries(asRecord(cells)).filter(
      ([column, cell]) => columns.has(column) && groups.has(asRecord(cell).groupId),
    )
  // If r1 holds c1 in a known group and c2 in an unknown one, r1 keeps c1 alone. A row left with
  // no cells is dropped.
  const liveRows = Object.entries(data.cellRefs)
    .filter(([row]) => rows.has(row))
    .map(([row, cells]) => [row, Object.fromEntries(liveCells(cells))] as const)
    .filter(([, cells]) => Object.keys(cells).length > 0)
  data.cellRefs = Object.fromEntries(liveRows)
}

export function checkGraph(clone: MutableRecord): void {
  const { nodes, groups } = asRecord(asRecord(clone.draft).v2Canvas)
  const path = '$.draft.v2Canvas.nodes'
  assertUniqueIds(nodes, path)
  const groupIds = new Set(asList(groups).map((group) => asRecord(group).id))
  for (const [index, node] of asList(nodes).entries()) {
    const { type, data } = asRecord(node)
    if (type !== NODE_TYPES.table) continue
    // The cast relies on the earlier descriptor pass: with undefined data the next read would
    // throw.
    const table = data as MutableRecord
    const rowIds = assertUniqueIds(table.rows, `${path}[${index}].data.rows`)
    const columnIds = assertUniqueIds(table.columns, `${path}[${index}].data.columns`)
    keepLiveCells(table, rowIds, columnIds, groupIds)
  }
}
