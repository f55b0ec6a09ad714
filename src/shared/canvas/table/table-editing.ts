/*
 * Creates, removes and replaces parts of a table and finds the links that such edits leave behind.
 * Edits return a new table cleaned by normalizeTableContent; a removal that cannot be carried out
 * returns the very table it was given, so a caller can tell by identity that nothing happened. The
 * create functions build an item without inserting it or checking the limits. Removing rows does
 * not touch edges, which findOrphanedRowOutputEdges handles as a separate step.
 */
import { MAX_TABLE_COLUMNS, MAX_TABLE_ROWS, TABLE_COLUMN_WIDTH, TABLE_ROW_OUTPUT_PREFIX } from '../constants.ts'
import { isTableNode, type KindedNode } from '../nodes/node-types.ts'
import type { CanvasDraftEdge } from '../types.ts'
import { defaultColumnTitle } from './table-body.ts'
import { normalizeTableContent } from './table-data.ts'
import { positionalColumnId, positionalRowId, TABLE_TEMPLATES, tableTemplateContent } from './templates.ts'
import type { TableColumn, TableNodeData, TableRow, TableTemplateId } from './types.ts'

/** Runtime content is frozen, so its cleaned form is worked out once. */
const cleanedContents = new WeakMap<object, TableNodeData>()

export function readTableContent(node: KindedNode | null | undefined): TableNodeData | undefined {
  if (!node || !isTableNode(node)) return undefined
  const { content } = node
  // Content that is not frozen may still be changed in place, so a cached result could go stale.
  // It is cleaned again on each read.
  if (typeof content !== 'object' || !content || !Object.isFrozen(content)) return normalizeTableContent(content)
  // Reading the same frozen content again returns the same table object, which keeps comparisons
  // by identity stable.
  const table = cleanedContents.get(content) ?? normalizeTableContent(content)
  cleanedContents.set(content, table)
  return table
}

export const canAddTableColumn = (table: TableNodeData): boolean => table.columns.length < MAX_TABLE_COLUMNS
export const canAddTableRow = (table: TableNodeData): boolean => table.rows.length < MAX_TABLE_ROWS

/**
 * Counting starts at the number of items, so the usual result is the id of the next position. If
 * an earlier removal left that id in use further on, the index moves up until one is free. This
 * relies on idAt giving different ids for different indexes.
 */
function unusedId(items: readonly { readonly id: string }[], idAt: (index: number) => string): string {
  const taken = new Set(items.map(({ id }) => id))
  let index = items.length
  while (taken.has(idAt(index))) index += 1
  return idAt(index)
}

export function createTableColumn({ columns, rows }: TableNodeData): TableColumn {
  // Rows may still hold cells of a column that is gone; a new column must not inherit them.
  const leftovers = new Set(rows.flatMap((row) => Object.keys(row.cells)))
  // What remains are cell keys without a column. They are passed to unusedId as if they were
  // columns, so their ids count as taken.
  for (const { id } of columns) leftovers.delete(id)
  return {
    id: unusedId([...columns, ...[...leftovers].map((id) => ({ id }))], positionalColumnId),
    title: defaultColumnTitle(columns.length),
    width: TABLE_COLUMN_WIDTH.default,
  }
}

export function createTableRow({ columns, rows }: TableNodeData): TableRow {
  return { id: unusedId(rows, positionalRowId), cells: Object.fromEntries(columns.map(({ id }) => [id, ''])) }
}

/** The items that stay, unless the ids are none, repeated, unknown or all. */
function remainingAfter<Item extends { readonly id: string }>(items: readonly Item[], removedIds: readonly string[]) {
  const remaining = items.filter(({ id }) => !removedIds.includes(id))
  // Compares how many items went with how many ids were named. Removing a, a from a, b, c takes
  // out one item for two ids, so nothing is removed.
  const removesEach = removedIds.length > 0 && items.length - remaining.length === removedIds.length
  return removesEach && remaining.length > 0 ? remaining : undefined
}

export function removeTableColumns(table: TableNodeData, columnIds: readonly string[]): TableNodeData {
  const columns = remainingAfter(table.columns, columnIds)
  if (!columns) return table
  // The cells have to be deleted here, because normalization keeps cells that belong to no column.
  const rows = table.rows.map((row) => ({
    ...row,
    cells: Object.fromEntries(Object.entries(row.cells).filter(([id]) => !columnIds.includes(id))),
  }))
  // Normalization also drops the references of the removed columns, as it looks up just those of
  // existing cells.
  return normalizeTableContent({ ...table, columns, rows })
}

export function removeTableRows(table: TableNodeData, rowIds: readonly string[]): TableNodeData {
  const rows = remainingAfter(table.rows, rowIds)
  return rows ? normalizeTableContent({ ...table, rows }) : table
}

/** The template's columns and rows with the table's display settings; a title that the user chose stays. */
export function replaceTableTemplate(table: TableNodeData, template: TableTemplateId): TableNodeData {
  const { columns, rows, rowOutputHandlesEnabled, title } = tableTemplateContent(template)
  // The references are cleared because they are found by id: a template row and column with the
  // same ids as former ones would otherwise inherit them.
  return normalizeTableContent({
    ...table,
    cellRefs: undefined,
    columns,
    rowOutputHandlesEnabled,
    rows,
    template,
    title: table.title === TABLE_TEMPLATES[table.template].title ? title : table.title,
  })
}

/**
 * The time is set here because normalizeTableContent does not read the clock and would otherwise
 * keep the old value.
 */
export function prepareTableForStorage(table: TableNodeData, updatedAt = Date.now()): TableNodeData {
  return normalizeTableContent({ ...table, updatedAt })
}

/** Splits off the links that leave a table from rows it no longer has. */
export function findOrphanedRowOutputEdges(
  edges: readonly CanvasDraftEdge[],
  tableNodeId: string,
  rowIds: Iterable<string>,
): { readonly edges: CanvasDraftEdge[]; readonly removedEdgeIds: string[] } {
  // A row's handle is the prefix followed by its id, so rowIds must be the ids that the table has
  // after the edit.
  const handles = new Set(Array.from(rowIds, (id) => TABLE_ROW_OUTPUT_PREFIX + id))
  // Links from other nodes stay, and so do links from this table whose handle lacks the row
  // prefix, since those do not depend on a row.
  const isOrphaned = ({ source, sourceHandle }: CanvasDraftEdge) =>
    source === tableNodeId && sourceHandle.startsWith(TABLE_ROW_OUTPUT_PREFIX) && !handles.has(sourceHandle)
  return {
    edges: edges.filter((edge) => !isOrphaned(edge)),
    removedEdgeIds: edges.filter(isOrphaned).map(({ id }) => id),
  }
}
