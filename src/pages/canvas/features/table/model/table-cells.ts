import { tableCellText } from '#shared/canvas/table/table-text.ts'
import type { TableNodeData } from '#shared/canvas/table/types.ts'
import { clamp, finiteOr } from '#shared/kit/values.ts'

export interface TableCell {
  readonly rowIndex: number
  readonly columnIndex: number
}

/** The row of the column titles. */
export const HEADER_ROW = -1
export const FIRST_CELL: TableCell = Object.freeze({ rowIndex: 0, columnIndex: 0 })

export const isSameCell = (a: TableCell, b: TableCell): boolean =>
  a.rowIndex === b.rowIndex && a.columnIndex === b.columnIndex

export function clampActiveCell({ rows, columns }: TableNodeData, cell: TableCell): TableCell {
  return Object.freeze({
    rowIndex: clamp(Math.trunc(finiteOr(cell.rowIndex, 0)), HEADER_ROW, rows.length - 1),
    columnIndex: clamp(Math.trunc(finiteOr(cell.columnIndex, 0)), 0, columns.length - 1),
  })
}

/** Reading order from the first title to the last cell; it stops at both ends. */
export function nextTabCell({ rows, columns }: TableNodeData, cell: TableCell, backwards: boolean): TableCell {
  const width = columns.length
  const position = (cell.rowIndex - HEADER_ROW) * width + cell.columnIndex + (backwards ? -1 : 1)
  const next = clamp(position, 0, (rows.length + 1) * width - 1)
  return { rowIndex: Math.floor(next / width) + HEADER_ROW, columnIndex: next % width }
}

export function textAt({ rows, columns }: TableNodeData, { rowIndex, columnIndex }: TableCell): string {
  const [row, column] = [rows[rowIndex], columns[columnIndex]]
  if (!column) return ''
  return row ? tableCellText(row, column.id) : column.title
}

export const columnLabel = ({ columns }: TableNodeData, index: number): string =>
  columns[index]?.title || `字段 ${index + 1}`

/**
 * A spreadsheet quotes a cell only when it holds a tab, a line break or a quote. Any other quotes, such as those around
 * a line of dialogue, belong to the text.
 */
const CLIPBOARD_CELL = /(?:"((?:[^"]|"")*)"|[^\t\n]*)(\t|\n|$)/y

export function parseClipboardGrid(clipboardText: string): string[][] {
  const text = clipboardText.replace(/\r\n?/g, '\n').replace(/\n$/, '')
  if (text === '') return []
  const pattern = new RegExp(CLIPBOARD_CELL)
  const rows: string[][] = [[]]
  for (;;) {
    const [whole, quoted, separator = ''] = pattern.exec(text)!
    const plain = whole.slice(0, whole.length - separator.length)
    rows.at(-1)!.push(quoted && /["\t\n]/.test(quoted) ? quoted.replaceAll('""', '"') : plain)
    if (separator === '') return rows
    if (separator === '\n') rows.push([])
  }
}
