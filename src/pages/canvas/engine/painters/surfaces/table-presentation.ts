// What a table node shows, cut to a bounded amount of text however large the table is.

import { NODE_DEFINITION_IDS, TABLE_BODY_TOP, TABLE_INSET } from '#shared/canvas/constants.ts'
import { cutText } from '#shared/canvas/draft/fields.ts'
import { defaultNodeFrames } from '#shared/canvas/nodes/size-policies.ts'
import type { RuntimeNode } from '#shared/canvas/scene/types.ts'
import { clampColumnWidth, TABLE_FONT_SIZES, tableLayoutMetrics } from '#shared/canvas/table/metrics.ts'
import { readTableContent } from '#shared/canvas/table/table-editing.ts'
import { tableCellText } from '#shared/canvas/table/table-text.ts'
import type { TableCells, TableNodeData, TableRow } from '#shared/canvas/table/types.ts'
import type { Size } from '#shared/canvas/types.ts'
import { asText, finiteOr } from '#shared/kit/values.ts'
import { cleanLines } from './text-fitting.ts'

/** What the widest and the tallest table frame can show. */
const COLUMN_CAP = 23
const ROW_CAP = 24
/**
 * 23 × 24 = 552 cells at most, which also bounds the texts collected in auto-fit mode.
 */
export const TABLE_CELL_CAP = COLUMN_CAP * ROW_CAP
export const SUMMARY_COLUMNS = 6
export const SUMMARY_ROWS = 5
/** The narrowest letters, as a share of the font size: the painter makes the exact cut. */
const NARROW_CHARACTER = 0.25

export interface PresentedColumn {
  readonly id: string
  readonly title: string
  readonly width: number
}

export interface PresentedRow {
  readonly id: string
  /** In the whole table. */
  readonly rowIndex: number
  /**
   * Keyed by column id. In auto-fit mode empty cells have no key at all.
   */
  readonly cells: TableCells
}

export interface TablePresentation extends Pick<TableNodeData, 'rowDensity' | 'textAlign' | 'textMode' | 'textSize'> {
  readonly nodeId: string
  readonly definitionId: typeof NODE_DEFINITION_IDS.table
  readonly title: string
  readonly columns: readonly PresentedColumn[]
  readonly rows: readonly PresentedRow[]
  /**
   * This and `rowCount` describe the whole table, while `columns` and `rows` may hold only a part
   * of it.
   */
  readonly columnCount: number
  readonly rowCount: number
  readonly rowHeight: number
}

export interface PresentedCell {
  readonly columnId: string
  readonly columnIndex: number
  readonly rowId: string
  readonly rowIndex: number
  readonly text: string
}

export type TableLevel = 'full' | 'summary'

export interface TableSurfaceLayout extends Pick<TablePresentation, 'columns' | 'rows' | 'rowHeight'> {
  readonly lod: TableLevel
  readonly cells: readonly PresentedCell[]
  readonly columnTextCount: number
  readonly hiddenColumnCount: number
  readonly hiddenRowCount: number
  readonly showCellText: boolean
  readonly showColumnText: boolean
  readonly showExternalTitle: boolean
  readonly summaryText: string
}

/**
 * Keyed by the node object, so an entry can go when its node does. A node changed in place would
 * keep its old presentation; a change must arrive as a new object.
 */
const presentations = new WeakMap<RuntimeNode, TablePresentation | null>()

/**
 * Outside auto-fit the first 24 rows are taken with their empty cells. In auto-fit, rows without
 * text are passed over, so the search may reach far down the table, and the budget counts texts
 * instead of rows.
 */
export function presentTableRows(table: TableNodeData, columns: readonly PresentedColumn[]): PresentedRow[] {
  const textsOf = (row: TableRow) => columns.map(({ id }) => [id, tableCellText(row, id)] as const)
  if (table.textMode !== 'auto-fit') {
    return table.rows
      .slice(0, ROW_CAP)
      .map((row, rowIndex) => ({ id: row.id, rowIndex, cells: Object.fromEntries(textsOf(row)) }))
  }
  const rows: PresentedRow[] = []
  let room = TABLE_CELL_CAP
  for (const [rowIndex, row] of table.rows.entries()) {
    // Cutting to the remaining room keeps `room` from going below 0, so the test for exactly 0 is
    // enough to end the loop.
    const texts = textsOf(row)
      .filter(([, text]) => text !== '')
      .slice(0, room)
    // `rowIndex` is the position in the table, so rows after a gap keep their own place.
    if (texts.length > 0) rows.push({ id: row.id, rowIndex, cells: Object.fromEntries(texts) })
    room -= texts.length
    if (room === 0) break
  }
  return rows
}

function present(nodeId: string, table: TableNodeData): TablePresentation {
  const { columnWidths, rowHeight } = tableLayoutMetrics(table)
  const { rowDensity, textAlign, textMode, textSize } = table
  // Cut to the column cap before the rows are read, so no text is collected for a column that is
  // not presented.
  const columns = table.columns.slice(0, COLUMN_CAP).map(({ id, title, width }, index) => ({
    id,
    title: cutText(title, 80),
    width: columnWidths[index] ?? clampColumnWidth(width),
  }))
  return Object.freeze({
    nodeId,
    definitionId: NODE_DEFINITION_IDS.table,
    title: cutText(table.title, 96) || '文本',
    columns,
    rows: presentTableRows(table, columns),
    columnCount: table.columns.length,
    rowCount: table.rows.length,
    rowHeight,
    rowDensity,
    textAlign,
    textMode,
    textSize,
  })
}

export function projectTablePresentation(node: RuntimeNode): TablePresentation | null {
  // Asks `has` rather than testing the value, because null is a stored answer too: a node without
  // table content is read only once.
  if (!presentations.has(node)) {
    const table = readTableContent(node)
    presentations.set(node, table ? present(node.id, table) : null)
  }
  return presentations.get(node) ?? null
}

/**
 * The normalised form collapses spaces and tabs within a line but keeps line breaks. With limit 7,
 * `hello world` is cut to six characters, trimmed and becomes `hello…`. Otherwise the raw text is
 * cut without an ellipsis.
 */
export function clipTableCellText(value: unknown, maxLength: number, normalize: boolean): string {
  if (!normalize) return cutText(asText(value), maxLength)
  const limit = Math.max(1, Math.floor(maxLength))
  const lines = cleanLines(asText(value)).split('\n')
  const text = lines
    .map((line) => line.replace(/[ \t]+/g, ' ').trim())
    .join('\n')
    .trim()
  return text.length <= limit ? text : `${cutText(text, Math.max(1, limit - 1)).trimEnd()}…`
}

function cellsOf(table: TablePresentation, rows: readonly PresentedRow[]): PresentedCell[] {
  const { columns, rowHeight, textMode, textSize } = table
  // Wrapping allows one line for each 20 of row height: a row of 60 allows three, and a row below
  // 20 still one.
  const lineCount = textMode === 'wrap' ? Math.max(1, Math.floor(rowHeight / 20)) : 1
  // A generous upper bound, not the final fit. With a font size of 12, a column 132 wide allows
  // 132 / 3 = 44 characters a line, so three lines allow 132.
  const limitOf = (width: number) =>
    textMode === 'auto-fit' ? Infinity : Math.ceil(width / (TABLE_FONT_SIZES[textSize] * NARROW_CHARACTER)) * lineCount
  const cells = rows.flatMap(({ id: rowId, rowIndex, cells }) =>
    columns.map(({ id: columnId, width }, columnIndex) => {
      const text = clipTableCellText(cells[columnId], limitOf(width), textMode !== 'truncate')
      return { columnId, columnIndex, rowId, rowIndex, text }
    }),
  )
  // Empty cells stay outside auto-fit, where they still take a place. Cells run row by row, so the
  // cap drops the last ones first.
  return cells.filter(({ text }) => text !== '' || textMode !== 'auto-fit').slice(0, TABLE_CELL_CAP)
}

/** How many rows lie whole within a frame of this height; at least one. */
export function fittingRowCount(frameHeight: number, rowHeight: number): number {
  // With 300 left for the body and rows of 36, 8.33 becomes 8. A frame too low for one row gives
  // 1, even when the room is negative.
  return Math.max(1, Math.floor((frameHeight - TABLE_BODY_TOP - TABLE_INSET) / rowHeight))
}

export function layoutTableSurface(
  table: TablePresentation,
  { height, lod }: Partial<Size> & { readonly lod: TableLevel },
): TableSurfaceLayout {
  const { rowHeight, rowCount, columnCount } = table
  const full = lod === 'full'
  const fitting = fittingRowCount(finiteOr(height, defaultNodeFrames.table.height), rowHeight)
  const columns = full ? table.columns : table.columns.slice(0, SUMMARY_COLUMNS)
  // The full level compares table positions, not the count of rows kept: with room for 8, auto-fit
  // rows 0, 5 and 9 leave 0 and 5. The summary takes the first five presented rows, whatever their
  // positions.
  const rows = full ? table.rows.filter(({ rowIndex }) => rowIndex < fitting) : table.rows.slice(0, SUMMARY_ROWS)
  const cells = full ? cellsOf(table, rows) : []
  // Hidden counts are measured against the whole table: 30 columns at the full level leave 30 - 23
  // = 7 hidden. Empty rows passed over in auto-fit count as hidden too.
  return Object.freeze({
    lod,
    columns,
    rows,
    cells,
    rowHeight,
    columnTextCount: full ? columns.length : 0,
    hiddenColumnCount: Math.max(0, columnCount - columns.length),
    hiddenRowCount: Math.max(0, rowCount - rows.length),
    showCellText: cells.length > 0,
    showColumnText: full && columns.length > 0,
    showExternalTitle: full,
    summaryText: `${rowCount} 行 · ${columnCount} 列`,
  })
}
