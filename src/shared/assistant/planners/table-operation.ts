/*
 * Applies one requested operation to the table inside a canvas node and returns the changed node,
 * or throws a rejection. applyTableOperation normalizes the node's data and calls changeTable,
 * which handles row, cell and whole-table operations and passes other types on to
 * applyTableStructureOperation. Each handler reads its arguments strictly and returns a step: the
 * resulting table with optional counts, a confirmation flag and the edges it affects. Row outputs
 * and byte size are checked on that step before the node is rebuilt.
 */
import { utf8Length } from '#primitives'
import { MAX_TABLE_COLUMNS, MAX_TABLE_ROWS, NODE_TYPES, TABLE_ROW_OUTPUT_PREFIX } from '#shared/canvas/constants.ts'
import { tableFrameSize } from '#shared/canvas/table/metrics.ts'
import { normalizeTableContent } from '#shared/canvas/table/table-data.ts'
import {
  createTableColumn,
  createTableRow,
  findOrphanedRowOutputEdges,
  removeTableColumns,
  removeTableRows,
} from '#shared/canvas/table/table-editing.ts'
import { tableTemplateContent } from '#shared/canvas/table/templates.ts'
import { TABLE_TEMPLATE_IDS, type TableColumn, type TableNodeData, type TableRow } from '#shared/canvas/table/types.ts'
import type { CanvasDraftEdge, CanvasDraftNode } from '#shared/canvas/types.ts'
import { exactRecord, list, oneOf, plainRecord } from '#shared/kit/records.ts'
import { asText, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { contentText } from '../plans/plan-checks.ts'
import { changedNode, type NodeOperationResult } from './node-operation.ts'
import { because, invalid, rejectUpdate } from './update-rejection.ts'

/**
 * A result without its node, since the handlers see only the table; applyTableOperation adds the
 * node at the end.
 */
type TableStep = Partial<Omit<NodeOperationResult, 'node'>> & { readonly table: TableNodeData }
type Edges = readonly CanvasDraftEdge[]

const MAX_TABLE_BYTES = 2 * 1024 * 1024
const MAX_PATCHED_CELLS = 4000
const MAX_REMOVED_ROWS = 100
const MAX_TITLE_LENGTH = 80

const overLimit = because('table-limit')
const noTarget = because('table-target-invalid')
const badShape = because('table-shape-invalid')

const readCell = (value: unknown) => contentText(value, 1000, invalid, true)
const readTitle = (value: unknown, maxLength = MAX_TITLE_LENGTH) => contentText(value, maxLength, invalid, true)
/**
 * A list with too few or too many columns fails as "table-limit", while a malformed column inside
 * it fails as "invalid-operation".
 */
const readTitles = (value: unknown, max: number, maxLength?: number) =>
  list(
    value,
    { min: 1, max },
    (column) => readTitle(exactRecord(column, ['title'], invalid).title, maxLength),
    overLimit,
  )

/**
 * Finds the edges that leave this node from a row's own output. The row id is what follows the
 * prefix in the handle, and `leaves` decides by that id whether the edge counts.
 */
const rowOutputsOf = (nodeId: string, edges: Edges, leaves: (rowId: string) => boolean) =>
  edges.flatMap(({ id, source, sourceHandle }) =>
    source === nodeId &&
    sourceHandle.startsWith(TABLE_ROW_OUTPUT_PREFIX) &&
    leaves(sourceHandle.slice(TABLE_ROW_OUTPUT_PREFIX.length))
      ? [id]
      : [],
  )

function appendRows(table: TableNodeData, operation: UnknownRecord): TableStep {
  const { rows: given } = exactRecord(operation, ['type', 'rows'], invalid)
  const columnIds = new Set(table.columns.map(({ id }) => id))
  const rows = [...table.rows]
  let changedCellCount = 0
  // The maximum is the room left before any row is added. A table that is already full leaves a
  // maximum of 0, below the minimum of 1, so every append is refused.
  list(
    given,
    { min: 1, max: MAX_TABLE_ROWS - rows.length },
    (item) => {
      const cells = Object.entries(plainRecord(item, invalid)).map(([columnId, cell]) => {
        if (!columnIds.has(columnId)) noTarget()
        return [columnId, readCell(cell)]
      })
      changedCellCount += cells.length
      // The growing list is passed, not the original one, so the helper sees the rows added
      // earlier in this call. Cells left out of the item keep what the helper gave them.
      const row = createTableRow({ ...table, rows })
      rows.push({ ...row, cells: { ...row.cells, ...Object.fromEntries(cells) } })
    },
    overLimit,
  )
  return { table: { ...table, rows }, changedCellCount }
}

function patchCells(table: TableNodeData, operation: UnknownRecord): TableStep {
  const { cells } = exactRecord(operation, ['type', 'cells'], invalid)
  const columnIds = new Set(table.columns.map(({ id }) => id))
  // Setting an existing key keeps its place in a Map, so the rows come out in their old order. The
  // edits stay in this map, and a rejection halfway leaves the given table as it was.
  const rows = new Map(table.rows.map((row) => [row.id, row]))
  const seen = new Set<string>()
  let changedCellCount = 0
  list(
    cells,
    { min: 1, max: MAX_PATCHED_CELLS },
    (item) => {
      const cell = exactRecord(item, ['rowId', 'columnId', 'text'], invalid)
      const [rowId, columnId] = [asText(cell.rowId), asText(cell.columnId)]
      const row = rows.get(rowId)
      // Encoding the pair keeps different cells apart: plain joining would turn both "a" + "bc"
      // and "ab" + "c" into "abc".
      const place = JSON.stringify([rowId, columnId])
      if (!row || !columnIds.has(columnId) || seen.has(place)) return noTarget()
      seen.add(place)
      // This comes before the comparison of texts, so a cell with a reference is refused even when
      // its text would stay the same.
      if (table.cellRefs?.[rowId]?.[columnId]) rejectUpdate('cell-reference-protected')
      const text = readCell(cell.text)
      if (text === row.cells[columnId]) return
      changedCellCount += 1
      // The row was read from the map, so a second patch to the same row builds on the first.
      rows.set(rowId, { ...row, cells: { ...row.cells, [columnId]: text } })
    },
    overLimit,
  )
  // Confirmation is needed only when every cell really changes. With 3 rows and 2 columns that
  // means 6 changed cells; 5 changes and one repeated text need none.
  return {
    table: { ...table, rows: [...rows.values()] },
    changedCellCount,
    requiresConfirmation: changedCellCount === rows.size * columnIds.size,
  }
}

/**
 * Builds a new grid on the template's content and carries over only the title, the update time and
 * the text-table mode fields. All row outputs of the node are declared as affected, because the
 * old rows are gone.
 */
function replaceTable(table: TableNodeData, operation: UnknownRecord, nodeId: string, edges: Edges): TableStep {
  const given = exactRecord(operation, ['type', 'template', 'columns', 'rows'], invalid)
  const template = oneOf(given.template, TABLE_TEMPLATE_IDS, overLimit)
  const columns: TableColumn[] = []
  for (const title of readTitles(given.columns, MAX_TABLE_COLUMNS, 200)) {
    // The helper gets the old columns and the new ones made so far, so it can pick an id that
    // clashes with neither.
    const { id, width } = createTableColumn({ ...table, columns: [...table.columns, ...columns] })
    columns.push({ id, title, width })
  }
  const rows: TableRow[] = []
  const readRow = (item: unknown) => {
    // Texts are matched to columns by position, so the columns must be read first. With 4 columns,
    // a row of 3 texts fails as "table-shape-invalid".
    const texts = list(item, { min: columns.length, max: columns.length }, readCell, badShape)
    const { id } = createTableRow({ ...table, rows: [...table.rows, ...rows] })
    rows.push({ id, cells: Object.fromEntries(columns.map((column, index) => [column.id, texts[index]!])) })
  }
  list(given.rows, { min: 1, max: MAX_TABLE_ROWS }, readRow, overLimit)
  const { textTableMode, textTableModeRecovery, title, updatedAt } = table
  return {
    table: {
      ...tableTemplateContent(template),
      ...withoutAbsent({ textTableMode, textTableModeRecovery }),
      title,
      updatedAt,
      columns,
      rows,
    },
    requiresConfirmation: true,
    changedCellCount: rows.length * columns.length,
    affectedEdgeIds: rowOutputsOf(nodeId, edges, () => true),
  }
}

function appendColumns(table: TableNodeData, operation: UnknownRecord): TableStep {
  const given = exactRecord(operation, ['type', 'columns'], invalid)
  const titles = readTitles(given.columns, MAX_TABLE_COLUMNS - table.columns.length)
  const columns = [...table.columns]
  for (const title of titles) columns.push({ ...createTableColumn({ ...table, columns }), title })
  // Slicing from the old length picks out just the new columns. Each existing row gets an empty
  // cell for them, so adding 2 columns to 10 rows counts as 20 changed cells.
  const emptyCells = Object.fromEntries(columns.slice(table.columns.length).map(({ id }) => [id, '']))
  const rows = table.rows.map((row) => ({ ...row, cells: { ...row.cells, ...emptyCells } }))
  return { table: { ...table, columns, rows }, changedCellCount: rows.length * titles.length }
}

function patchColumns(table: TableNodeData, operation: UnknownRecord): TableStep {
  const given = exactRecord(operation, ['type', 'columns'], invalid)
  const titles = new Map<string, string>()
  const readColumn = (item: unknown) => {
    const column = exactRecord(item, ['columnId', 'title'], invalid)
    const columnId = asText(column.columnId)
    if (titles.has(columnId) || !table.columns.some(({ id }) => id === columnId)) noTarget()
    titles.set(columnId, readTitle(column.title))
  }
  list(given.columns, { min: 1, max: MAX_TABLE_COLUMNS }, readColumn, overLimit)
  // With `??`, only columns that were not named keep their title; an empty string, if accepted
  // above, would still replace it. No cell count is returned, since titles are not cells.
  const columns = table.columns.map((column) => ({ ...column, title: titles.get(column.id) ?? column.title }))
  return { table: { ...table, columns } }
}

/**
 * Every id must exist, and at least one item must remain. The ids are distinct, so comparing
 * lengths is enough: of 5 rows, 4 may be removed, but naming all 5 gives
 * "table-minimum-structure".
 */
function readRemoved(value: unknown, max: number, items: readonly { readonly id: string }[]): readonly string[] {
  const ids = list(value, { min: 1, max, distinct: true }, (id) => asText(id), noTarget)
  if (!ids.every((id) => items.some((item) => item.id === id))) noTarget()
  return ids.length < items.length ? ids : rejectUpdate('table-minimum-structure')
}

/**
 * Does not normalize the table or check orphaned edges and byte size. applyTableOperation does
 * that around it, and a direct caller gets the bare step.
 */
export function applyTableStructureOperation(
  table: TableNodeData,
  operation: UnknownRecord,
  nodeId: string,
  edges: Edges,
): TableStep {
  switch (operation.type) {
    case 'table-append-columns':
      return appendColumns(table, operation)
    case 'table-patch-columns':
      return patchColumns(table, operation)
    case 'table-remove-rows': {
      const given = exactRecord(operation, ['type', 'rowIds'], invalid)
      const ids = readRemoved(given.rowIds, MAX_REMOVED_ROWS, table.rows)
      return {
        table: removeTableRows(table, ids),
        requiresConfirmation: true,
        changedCellCount: ids.length * table.columns.length,
        affectedEdgeIds: rowOutputsOf(nodeId, edges, (rowId) => ids.includes(rowId)),
      }
    }
    // No edges are declared here, because outputs belong to rows and not to columns.
    case 'table-remove-columns': {
      const given = exactRecord(operation, ['type', 'columnIds'], invalid)
      const ids = readRemoved(given.columnIds, MAX_TABLE_COLUMNS, table.columns)
      return {
        table: removeTableColumns(table, ids),
        requiresConfirmation: true,
        changedCellCount: ids.length * table.rows.length,
      }
    }
    default:
      return invalid()
  }
}

function changeTable(table: TableNodeData, operation: UnknownRecord, nodeId: string, edges: Edges): TableStep {
  switch (operation.type) {
    case 'table-append-rows':
      return appendRows(table, operation)
    case 'table-patch-cells':
      return patchCells(table, operation)
    case 'table-replace':
      return replaceTable(table, operation, nodeId, edges)
    default:
      return applyTableStructureOperation(table, operation, nodeId, edges)
  }
}

export function applyTableOperation(
  node: CanvasDraftNode,
  operation: UnknownRecord,
  edges: Edges,
): NodeOperationResult {
  if (node.type !== NODE_TYPES.table) rejectUpdate('wrong-node-kind')
  const table = normalizeTableContent(node.data)
  // Must run before the handlers: they subtract the current size from these limits, and an
  // oversized table would give them a negative maximum.
  if (table.rows.length > MAX_TABLE_ROWS || table.columns.length > MAX_TABLE_COLUMNS) overLimit()
  const step = changeTable(table, operation, node.id, edges)
  const rowIds = step.table.rows.map(({ id }) => id)
  const planned = step.affectedEdgeIds ?? []
  const orphaned = findOrphanedRowOutputEdges(edges, node.id, rowIds).removedEdgeIds
  // Edges that lose their row must have been declared by the step. Otherwise the operation is
  // refused with their ids, so no connection disappears unannounced.
  const unplanned = orphaned.filter((id) => !planned.includes(id))
  if (unplanned.length > 0) rejectUpdate('row-output-change-unplanned', unplanned)
  // Normalizing again first makes the size limit and the frame apply to the data that the node
  // will hold. The limit counts UTF-8 bytes, so a Chinese character usually takes 3.
  const data = normalizeTableContent(step.table)
  if (utf8Length(JSON.stringify(data)) > MAX_TABLE_BYTES) rejectUpdate('table-content-limit')
  return changedNode({ ...node, data, style: { ...node.style, ...tableFrameSize(data) } }, step)
}
