/*
 * Holds a normalized working copy of one table and replaces it with a new object on each accepted
 * edit, until a flush hands the result to onCommit. Edits go through accept, which refuses once
 * the session is closed, marks it dirty and fits the active cell to the new table. Composition
 * blocks the flush but not the edits. A refused commit leaves the session open and dirty, so the
 * flush can be tried again; after a successful one a new session is needed for further edits.
 */
import { MAX_TABLE_COLUMNS, MAX_TABLE_ROWS } from '#shared/canvas/constants.ts'
import { clampColumnWidth } from '#shared/canvas/table/metrics.ts'
import { normalizeTableContent } from '#shared/canvas/table/table-data.ts'
import {
  canAddTableColumn,
  canAddTableRow,
  createTableColumn,
  createTableRow,
  prepareTableForStorage,
  removeTableColumns,
  removeTableRows,
  replaceTableTemplate,
} from '#shared/canvas/table/table-editing.ts'
import { tableCellText } from '#shared/canvas/table/table-text.ts'
import {
  TABLE_ROW_DENSITIES,
  TABLE_TEXT_ALIGNS,
  TABLE_TEXT_MODES,
  TABLE_TEXT_SIZES,
  type TableColumn,
  type TableNodeData,
  type TableTemplateId,
} from '#shared/canvas/table/types.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { clampActiveCell, FIRST_CELL, parseClipboardGrid, type TableCell } from './table-cells.ts'

/**
 * Serves both as the list of fields that patchSettings looks at and as the values each may take.
 * Adding a field here also adds it to TableSettings.
 */
const SETTING_CHOICES = {
  rowOutputHandlesEnabled: [true, false],
  rowDensity: TABLE_ROW_DENSITIES,
  textAlign: TABLE_TEXT_ALIGNS,
  textMode: TABLE_TEXT_MODES,
  textSize: TABLE_TEXT_SIZES,
} as const

export type TableSettings = Pick<TableNodeData, keyof typeof SETTING_CHOICES>

/** The ends are exclusive. */
export interface CellRange {
  readonly rowStart: number
  readonly rowEnd: number
  readonly columnStart: number
  readonly columnEnd: number
}

/** A copy of a table that takes edits one by one and writes them as one. A refused edit answers false or null. */
export interface TableEditSession {
  readonly addColumn: () => string | null
  readonly addRow: () => string | null
  readonly deleteColumn: (columnId: string) => boolean
  readonly deleteRow: (rowId: string) => boolean
  readonly updateCell: (rowId: string, columnId: string, text: string) => boolean
  readonly updateColumnTitle: (columnId: string, title: string) => boolean
  readonly updateColumnWidth: (columnId: string, width: number) => boolean
  readonly updateTitle: (title: string) => boolean
  readonly patchSettings: (patch: Partial<TableSettings>) => boolean
  readonly replaceTemplate: (template: TableTemplateId) => boolean
  readonly pasteClipboard: (text: string, target?: TableCell) => CellRange | null
  /** A successful flush closes the session for good. */
  readonly flush: () => boolean
  readonly beginComposition: () => void
  readonly endComposition: () => void
  readonly isComposing: () => boolean
  readonly isDirty: () => boolean
  readonly getData: () => TableNodeData
  readonly getActiveCell: () => TableCell
  readonly setActiveCell: (cell: TableCell) => TableCell
  readonly moveActiveCell: (rowDelta: number, columnDelta: number) => TableCell
}

export interface TableEditSessionNeeds {
  readonly initialData: unknown
  /** Answers false when the canvas refused the content. */
  readonly onCommit: (data: TableNodeData) => boolean
}

function withNewColumn(table: TableNodeData): TableNodeData {
  const column = createTableColumn(table)
  // Existing rows get an empty cell under the new id, so that they cover all columns.
  const rows = table.rows.map((row) => ({ ...row, cells: { ...row.cells, [column.id]: '' } }))
  return { ...table, columns: [...table.columns, column], rows }
}

const withNewRow = (table: TableNodeData): TableNodeData => ({ ...table, rows: [...table.rows, createTableRow(table)] })

/**
 * Cuts the block off at the table limits. Two lines pasted at row 2 give rowStart 2 and rowEnd 4,
 * and the longest line sets the width. Taking the larger of limit and present size lets a paste
 * still reach the existing rows and columns of a table that is already over the limit.
 */
function pastedRange({ rows, columns }: TableNodeData, grid: readonly string[][], start: TableCell): CellRange {
  const longestRow = grid.reduce((longest, texts) => Math.max(longest, texts.length), 0)
  return {
    rowStart: start.rowIndex,
    rowEnd: Math.min(start.rowIndex + grid.length, Math.max(MAX_TABLE_ROWS, rows.length)),
    columnStart: start.columnIndex,
    columnEnd: Math.min(start.columnIndex + longestRow, Math.max(MAX_TABLE_COLUMNS, columns.length)),
  }
}

/** The same table when the block changes nothing. */
function withPastedBlock(original: TableNodeData, grid: readonly string[][], range: CellRange): TableNodeData {
  let table = original
  // The table grows before the slice below, which could otherwise not return the ids of the new
  // columns.
  while (table.columns.length < range.columnEnd) table = withNewColumn(table)
  while (table.rows.length < range.rowEnd) table = withNewRow(table)
  const columns = table.columns.slice(range.columnStart, range.columnEnd)
  const rows = table.rows.map((row, rowIndex) => {
    // Undefined for rows above and below the block, which then pass through as the same objects.
    const texts = grid[rowIndex - range.rowStart]
    // A line shorter than the block blanks the rest of its width: in a block two columns wide, the
    // line "a" writes "a" and an empty text.
    const pasted = texts ? columns.map(({ id }, index) => [id, texts[index] ?? ''] as const) : []
    const differs = pasted.some(([id, text]) => tableCellText(row, id) !== text)
    return differs ? { ...row, cells: { ...row.cells, ...Object.fromEntries(pasted) } } : row
  })
  // Compares by identity, so a block that neither grows the table nor alters a text gives back the
  // original object. pasteClipboard relies on that to detect a paste without effect.
  return rows.every((row, index) => row === table.rows[index]) ? table : { ...table, rows }
}

export function createTableEditSession({ initialData, onCommit }: TableEditSessionNeeds): TableEditSession {
  let data = normalizeTableContent(initialData)
  let activeCell = FIRST_CELL
  // Only a successful flush sets closed, and nothing resets it.
  let [composing, dirty, closed] = [false, false, false]

  const setActiveCell = (cell: TableCell) => (activeCell = clampActiveCell(data, cell))

  function accept(next: TableNodeData): boolean {
    if (closed) return false
    data = next
    dirty = true
    // The edit may have removed the row or column the active cell was in, so it is clamped again
    // to the new data.
    setActiveCell(activeCell)
    return true
  }

  function updateColumn<Field extends 'title' | 'width'>(columnId: string, field: Field, value: TableColumn[Field]) {
    const index = data.columns.findIndex(({ id }) => id === columnId)
    const column = data.columns[index]
    // An unknown column or an equal value is refused, which keeps the session from becoming dirty
    // without a change.
    if (!column || column[field] === value) return false
    return accept({ ...data, columns: data.columns.with(index, { ...column, [field]: value }) })
  }

  return Object.freeze<TableEditSession>({
    // The id is read after accept has replaced data, so the last column is the one just added.
    addColumn: () => (canAddTableColumn(data) && accept(withNewColumn(data)) ? data.columns.at(-1)!.id : null),
    addRow: () => (canAddTableRow(data) && accept(withNewRow(data)) ? data.rows.at(-1)!.id : null),
    deleteColumn: (columnId) => accept(removeTableColumns(data, [columnId])),
    deleteRow: (rowId) => accept(removeTableRows(data, [rowId])),
    updateCell(rowId, columnId, text) {
      const index = data.rows.findIndex(({ id }) => id === rowId)
      const row = data.rows[index]
      // An equal text is refused too, so committing an untouched input does not make the session
      // dirty.
      if (!row || !data.columns.some(({ id }) => id === columnId) || tableCellText(row, columnId) === text) return false
      return accept({ ...data, rows: data.rows.with(index, { ...row, cells: { ...row.cells, [columnId]: text } }) })
    },
    updateColumnTitle: (columnId, title) => updateColumn(columnId, 'title', title),
    updateColumnWidth: (columnId, width) => updateColumn(columnId, 'width', clampColumnWidth(width)),
    updateTitle: (title) => title !== data.title && accept({ ...data, title }),
    patchSettings(patch) {
      // Walks the known settings and not the patch, so foreign keys are ignored. Invalid or
      // unchanged values drop out one by one while the rest of the patch still applies.
      const changes = (Object.keys(SETTING_CHOICES) as (keyof TableSettings)[])
        .filter((field) => isOneOf<unknown>(patch[field], SETTING_CHOICES[field]) && patch[field] !== data[field])
        .map((field) => [field, patch[field]] as const)
      return changes.length > 0 && accept({ ...data, ...Object.fromEntries(changes) })
    },
    replaceTemplate: (template) => template !== data.template && accept(replaceTableTemplate(data, template)),
    pasteClipboard(text, target = activeCell) {
      const grid = parseClipboardGrid(text)
      const start = clampActiveCell(data, target)
      // Column titles, at a negative row index, do not take a pasted block.
      if (closed || grid.length === 0 || start.rowIndex < 0) return null
      const range = pastedRange(data, grid, start)
      const next = withPastedBlock(data, grid, range)
      if (next === data) return null
      accept(next)
      // The ends are exclusive, so a range up to row 4 and column 2 makes row 3, column 1 active.
      setActiveCell({ rowIndex: range.rowEnd - 1, columnIndex: range.columnEnd - 1 })
      return range
    },
    flush() {
      if (closed || composing || !dirty) return false
      // The answer of onCommit decides: false leaves the session open with its edits.
      closed = onCommit(prepareTableForStorage(data))
      return closed
    },
    // A closed session cannot enter a composition, since it has nothing left to write.
    beginComposition: () => void (composing = !closed),
    endComposition: () => void (composing = false),
    isComposing: () => composing,
    isDirty: () => dirty && !closed,
    getData: () => data,
    getActiveCell: () => activeCell,
    setActiveCell,
    // Fractions of a step are cut off toward zero, so a delta of 1.7 moves by 1 and -0.5 does not
    // move.
    moveActiveCell: (rowDelta, columnDelta) =>
      setActiveCell({
        rowIndex: activeCell.rowIndex + Math.trunc(rowDelta),
        columnIndex: activeCell.columnIndex + Math.trunc(columnDelta),
      }),
  })
}
