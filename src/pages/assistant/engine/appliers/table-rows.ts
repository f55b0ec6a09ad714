/*
 * Writes rows with freely named columns into a table. matchCells turns each input row into cells
 * keyed by column id, and applyTableRows places them according to the mode and counts what was
 * written; from that count its callers decide whether to block. The given table data stay
 * untouched, as each step makes a new table object. Links that leave replaced rows are removed in
 * updateTableRows, where the edges are at hand.
 */
import type { ActionTableRow } from '#shared/canvas/assistant/types.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { normalizeTableContent } from '#shared/canvas/table/table-data.ts'
import { canAddTableRow, createTableRow, findOrphanedRowOutputEdges } from '#shared/canvas/table/table-editing.ts'
import type { TableCells, TableColumn, TableNodeData, TableRow } from '#shared/canvas/table/types.ts'
import type { TableWriteMode } from '#shared/canvas/resources/classifiers.ts'
import { blockedActionResult } from '../targets/action-results.ts'
import { nodeLabelWithTitle } from '../targets/node-labels.ts'
import { parseChineseNumeral } from '../words/numerals.ts'
import { applied, isLocked, LOCKED, onNodes, withNode } from './applied.ts'

export interface TableWrite {
  /**
   * The two counts together make up the number of input rows.
   */
  readonly changedCount: number
  readonly skippedCount: number
  readonly data: TableNodeData
}

/** The 1-based number of a row named as "第3行", "row-3" or "十二"; 0 for any other text. */
export function parseTableRowIndex(text: string): number {
  const reference = text.replace(/\s+/g, '')
  // The whole text must match, with one to three digits: "第 3 行" loses its spaces and gives 3,
  // while "1234" gives 0 and can still be looked up as a name.
  const digits = /^(?:第?(\d{1,3})行?|row-?(\d{1,3}))$/i.exec(reference)
  if (digits) return Number(digits[1] ?? digits[2])
  const numeral = /^第?([一二两三四五六七八九十]{1,3})行?$/.exec(reference)?.[1]
  return numeral ? parseChineseNumeral(numeral) : 0
}

/**
 * Makes names comparable by keeping only letters and digits, in lower case and with full-width
 * forms made ordinary: "Shot No.１" gives "shotno1".
 */
const plain = (text: string): string =>
  text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '')

/** The numbers that a new shot list comes with are no content. */
function isBlankRow(columns: readonly TableColumn[], { cells }: TableRow): boolean {
  const numbers = columns.filter(({ role }) => role === 'shot-number').map(({ id }) => id)
  // A row without any cells is blank too, as every holds for an empty list.
  return Object.entries(cells).every(([id, cell]) => cell.trim() === '' || numbers.includes(id))
}

function findColumn(columns: readonly TableColumn[], name: string): TableColumn | undefined {
  const wanted = plain(name)
  if (!wanted) return undefined
  const exact = columns.find(({ id, role = '', title }) => id === name || [title, role, id].map(plain).includes(wanted))
  // A single character is too little for the partial match below, because it would fit too many
  // titles.
  if (exact || wanted.length < 2) return exact
  // "名称" is the column "角色名称", as long as no other column can be meant.
  const similar = columns.filter(({ title }) => plain(title).includes(wanted) || wanted.includes(plain(title) || '\n'))
  // Two or more similar columns give undefined rather than a guess. A column without a usable
  // title is never among them: "\n" takes the title's place and cannot occur in wanted, whereas an
  // empty string would be found in any text.
  return similar.length === 1 ? similar[0] : undefined
}

/** By column id. Undefined when the row speaks of no column of the table. */
export function matchCells(
  columns: readonly TableColumn[],
  { row: _row, ...input }: ActionTableRow,
): TableCells | undefined {
  // Names that fit no column are dropped one by one, so a row counts as long as one of its names
  // fits. When two names lead to the same column, the later text wins.
  const cells = Object.entries(input).flatMap(([name, text]) => {
    const column = findColumn(columns, name)
    return column ? [[column.id, text] as const] : []
  })
  return cells.length > 0 ? Object.fromEntries(cells) : undefined
}

/** The row that a text names: its id, its number, or what stands in its first column. */
export function findTableRow({ columns, rows }: TableNodeData, reference: string): number {
  // An exact id goes before a number, so a row whose id looks like "3" is still found by it.
  const byId = rows.findIndex(({ id }) => id === reference.trim())
  if (byId >= 0) return byId
  const number = parseTableRowIndex(reference)
  // A number beyond the table is not tried as a name: "第9行" in a table of 4 rows gives -1.
  if (number > 0) return number <= rows.length ? number - 1 : -1
  // A column with the role 'name' goes before the first column.
  const nameColumn = (columns.find(({ role }) => role === 'name') ?? columns[0])?.id ?? ''
  const wanted = plain(reference)
  return wanted ? rows.findIndex(({ cells }) => plain(cells[nameColumn] ?? '') === wanted) : -1
}

const withCells = (row: TableRow, cells: TableCells): TableRow => ({ ...row, cells: { ...row.cells, ...cells } })
/**
 * Drops blank cells, so that an update cannot wipe out existing text with them.
 */
const filledCells = (cells: TableCells): TableCells =>
  Object.fromEntries(Object.entries(cells).filter(([, text]) => text.trim() !== ''))

/** Writes rows whose cells are named freely. */
export function applyTableRows(
  data: TableNodeData,
  input: readonly ActionTableRow[],
  mode: TableWriteMode | 'create',
  now = Date.now(),
): TableWrite {
  // Rows that fit no column stay in the list as undefined, so that positions still line up with
  // the input.
  const matched = input.map((row) => matchCells(data.columns, row))
  const replaces = mode === 'replace-confirmed' || mode === 'create'
  // New rows never take the id of one that they replace: links and references would come to stand at another content.
  let table: TableNodeData = data
  const written = new Set<string>()
  let changedCount = 0

  function add(cells: TableCells): void {
    // When replacing, the new rows stand behind the old ones until the end, so the limit is tested
    // on the new ones alone: with 4 old rows and 2 new, the slice leaves 2. A row that no longer
    // fits is left out without an error and ends up among the skipped.
    if (!canAddTableRow(replaces ? { ...table, rows: table.rows.slice(data.rows.length) } : table)) return
    const row = withCells(createTableRow(table), cells)
    table = { ...table, rows: [...table.rows, row] }
    written.add(row.id)
    changedCount += 1
  }
  // The index must lie within the table, or with() throws a RangeError; the loop below checks
  // that.
  function fill(index: number, cells: TableCells): void {
    const row = table.rows[index]!
    table = { ...table, rows: table.rows.with(index, withCells(row, cells)) }
    written.add(row.id)
    changedCount += 1
  }

  for (const [position, cells] of matched.entries()) {
    if (!cells) continue
    if (replaces) {
      // A row with nothing but blank cells is not added and counts as skipped.
      if (Object.keys(filledCells(cells)).length > 0) add(cells)
      continue
    }
    const reference = input[position]!.row
    // Appending first uses up a blank row that this call has not written yet. Updating takes the
    // row that is named, or the one at the input's own position when none is. Names are looked up
    // in the table as it came in, so that cells written a moment ago cannot change which row is
    // meant.
    const index =
      mode === 'append'
        ? table.rows.findIndex((row) => !written.has(row.id) && isBlankRow(table.columns, row))
        : reference === undefined
          ? position
          : findTableRow(data, reference)
    // An index of -1 or past the end makes a new row, in update mode too: a fifth unnamed row for
    // a table of 4 is added.
    if (index >= 0 && index < table.rows.length) fill(index, mode === 'update' ? filledCells(cells) : cells)
    else add(cells)
  }

  const counts = { changedCount, skippedCount: input.length - changedCount }
  // The same data object goes back, without a new update time.
  if (changedCount === 0) return { ...counts, data }
  // The old rows go only now, and cellRefs go with them, since they belong to the content that was
  // replaced.
  if (replaces) table = { ...table, cellRefs: undefined, rows: table.rows.filter(({ id }) => written.has(id)) }
  return { ...counts, data: normalizeTableContent({ ...table, autoFocus: false, updatedAt: now }) }
}

export const skippedText = (skippedCount: number): string =>
  skippedCount > 0 ? `有 ${skippedCount} 行和表格的列对不上，没有写入。` : ''

/**
 * The modes that an action can carry; 'create' is missing because createTable alone passes it.
 */
const VERBS = { 'replace-confirmed': '替换为', update: '更新', append: '追加' }

export const updateTableRows = onNodes<'v2_update_table_rows'>((action, state, { now }, [node]) => {
  const label = nodeLabelWithTitle(node!)
  const block = (text: string) => blockedActionResult(state, text, action)
  if (node!.type !== NODE_TYPES.table) return block(`${label}不是表格，不能写入行。`)
  if (isLocked(node!)) return block(label + LOCKED)
  const { changedCount, data, skippedCount } = applyTableRows(node!.data, action.rows, action.mode, now)
  if (changedCount === 0) return block(`给出的内容和${label}的列对不上，本次没有写入。`)
  // Replaced rows come back under new ids, so an edge that left an old row has lost its start. The
  // ids that remain decide which edges stay.
  const { edges } = findOrphanedRowOutputEdges(
    state.edges,
    node!.id,
    data.rows.map(({ id }) => id),
  )
  // When no edge was dropped the old array is passed on, so that by identity the edges count as
  // unchanged.
  return applied(action, state, {
    nodes: withNode(state.nodes, { ...node!, data }),
    edges: edges.length === state.edges.length ? state.edges : edges,
    summary: `已在${label}中${VERBS[action.mode]} ${changedCount} 行。${skippedText(skippedCount)}`,
    targetIds: [node!.id],
  })
})
