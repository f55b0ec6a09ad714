import { TABLE_ROW_OUTPUT_PREFIX } from '../constants.ts'
import type { CanvasDraftEdge } from '../types.ts'
import { tableAsText } from './table-text.ts'
import type { TableNodeData, TableRow } from './types.ts'

type RowLinks = readonly Pick<CanvasDraftEdge, 'source' | 'sourceHandle'>[]

/** In the table's order; undefined when no link starts at a row, so that the table is linked as a whole. */
function rowsLinkedBy(links: RowLinks, tableNodeId: string, { rows }: TableNodeData): TableRow[] | undefined {
  const handles = new Set(links.filter(({ source }) => source === tableNodeId).map(({ sourceHandle }) => sourceHandle))
  if (![...handles].some((handle) => handle?.startsWith(TABLE_ROW_OUTPUT_PREFIX))) return undefined
  return rows.filter(({ id }) => handles.has(TABLE_ROW_OUTPUT_PREFIX + id))
}

/** What a table says to the node that these links lead into: a row that is linked by itself is never cut off. */
export function linkedTableText(links: RowLinks, tableNodeId: string, table: TableNodeData): string {
  const rows = rowsLinkedBy(links, tableNodeId, table)
  return rows ? tableAsText({ ...table, rows }, Infinity, Infinity) : tableAsText(table)
}

/** Such as 第 3、11 行; empty for a table that is linked as a whole. */
export function linkedRowsLabel(links: RowLinks, tableNodeId: string, table: TableNodeData): string {
  const rows = rowsLinkedBy(links, tableNodeId, table)
  return rows?.length ? `第 ${rows.map((row) => table.rows.indexOf(row) + 1).join('、')} 行` : ''
}
