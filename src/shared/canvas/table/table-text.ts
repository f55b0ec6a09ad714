/*
 * Writes a table as Markdown, CSV or plain lines, and supplies its labels, character count and
 * export file name. Cells are read through bodyTexts, which goes by the column list, so the
 * columns set the order and leftover cells of removed columns stay out. Each format then does its
 * own escaping. The plain form is an excerpt with limits, while the other two write all rows.
 */
import { cutText } from '../draft/fields.ts'
import { cellText } from './table-data.ts'
import { TABLE_TEMPLATES } from './templates.ts'
import type { TableNodeData, TableRow } from './types.ts'

const UNTITLED_COLUMN = '字段'

export const tableCellText = (row: TableRow, columnId: string): string => cellText(row.cells[columnId])
export const tableTemplateLabel = (table: TableNodeData): string => TABLE_TEMPLATES[table.template].label
export const tableDisplayTitle = (table: TableNodeData): string =>
  table.title.trim() || TABLE_TEMPLATES[table.template].title

function bodyTexts({ columns, rows }: Pick<TableNodeData, 'columns' | 'rows'>): string[][] {
  return rows.map((row) => columns.map(({ id }) => tableCellText(row, id)))
}

/**
 * Counts UTF-16 units of the cells alone, without titles, so many emoji count as 2 or more.
 */
export function countTableCharacters(table: TableNodeData): number {
  return bodyTexts(table).reduce((count, cells) => count + cells.join('').length, 0)
}

/**
 * Trimming goes first, so line breaks at the ends vanish and do not turn into <br>. Inner breaks
 * must be replaced, since a raw one would end the table row.
 */
export function escapeMarkdownCell(text: string): string {
  return text
    .trim()
    .replace(/[\\|]/g, '\\$&')
    .replace(/\r\n?|\n/g, '<br>')
}

export function formatTableMarkdown(table: TableNodeData): string {
  const { columns, rows } = table
  const label = tableTemplateLabel(table)
  const line = (cells: readonly string[]) => `| ${cells.join(' | ')} |`
  return [
    `# ${escapeMarkdownCell(table.title) || label}`,
    '',
    `类型：${label}；${rows.length} 行，${columns.length} 列`,
    '',
    line(columns.map(({ title }) => escapeMarkdownCell(title) || UNTITLED_COLUMN)),
    line(columns.map(() => '---')),
    ...bodyTexts(table).map((cells) => line(cells.map(escapeMarkdownCell))),
  ].join('\n')
}

/** Cells may come from a model or a shared canvas; a spreadsheet must not run them as formulas. */
function csvField(text: string): string {
  // Plain signed numbers and percentages such as -5 or +3.2% stay as they are, while =A1 gets a
  // leading apostrophe. A lone sign is left alone because the pattern needs a second character.
  const isFormula = /^[=+\-@\t\r]./s.test(text) && !/^[+-]?\d+(?:\.\d+)?%?$/.test(text)
  const inert = isFormula ? `'${text}` : text
  // Quoting follows the apostrophe, so that it lands inside the quotes: =A1,B1 becomes "'=A1,B1".
  // Quotes within the text are doubled.
  return /[",\r\n]/.test(inert) ? `"${inert.replaceAll('"', '""')}"` : inert
}

export function formatTableCsv(table: TableNodeData): string {
  const header = table.columns.map(({ title }) => title || UNTITLED_COLUMN)
  // Column titles pass through csvField like the cells. The last line ends with a line break too.
  return [header, ...bodyTexts(table)].map((cells) => `${cells.map(csvField).join(',')}\r\n`).join('')
}

export function tableExportFileName(table: TableNodeData, extension: 'csv' | 'md'): string {
  // A run of unsuitable characters becomes a single dash, so a/:b gives a-b. The cut comes before
  // the extension is added, which therefore stays whole.
  return `${cutText(tableDisplayTitle(table).replace(/[\\/:*?"<>|\p{Cc}]+/gu, '-'), 80)}.${extension}`
}

/** The top left corner of a table as plain lines, without its empty rows; empty when no cell holds text. */
export function tableAsText(table: TableNodeData, maxRows = 8, maxColumns = 8): string {
  const columns = table.columns.slice(0, maxColumns)
  // Rows are cut off before empty ones are dropped, so empty rows use up the limit: with 8 rows
  // allowed and 3 of them empty, 5 are written. Inner line breaks collapse to spaces to keep each
  // row on one line.
  const body = bodyTexts({ columns, rows: table.rows.slice(0, maxRows) })
    .map((cells) => cells.map((cell) => cell.trim().replace(/\s+/g, ' ')))
    .filter((cells) => cells.some(Boolean))
  if (body.length === 0) return ''
  const header = columns.map(({ title }) => title.trim() || UNTITLED_COLUMN)
  return [header, ...body].map((cells) => cells.join(' | ')).join('\n')
}
