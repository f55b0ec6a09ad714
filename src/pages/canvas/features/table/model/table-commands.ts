/*
 * Turns toolbar commands into calls on an edit session, and reads from that session the state by
 * which the toolbar enables them. A command first has the typed text committed, then either
 * exports, toggles fullscreen or changes the table. A change answers where the active cell goes,
 * and that move is applied only after the session took the edit. Refusals by the session, a
 * missing session and a running composition all end as canceled.
 */
import { canAddTableColumn, canAddTableRow } from '#shared/canvas/table/table-editing.ts'
import { countTableCharacters } from '#shared/canvas/table/table-text.ts'
import type { TableTemplateId } from '#shared/canvas/table/types.ts'
import { CANCELED, SUCCESS } from '#pages/canvas/core/action-result.ts'
import type { EditResult } from '../../editing/edit-result.ts'
import { FIRST_CELL, type TableCell } from './table-cells.ts'
import type { TableEditSession, TableSettings } from './table-edit-session.ts'
import { exportTableFile, type TableExportFormat } from './table-export.ts'

/**
 * The commands that reach mutate; exports and fullscreen toggles return before it.
 */
type TableMutation =
  | { readonly kind: 'add-row' | 'add-column' | 'delete-row' | 'delete-column' | 'toggle-row-outputs' }
  | { readonly kind: 'replace-template'; readonly template: TableTemplateId }
  | { readonly kind: 'patch-settings'; readonly patch: Partial<TableSettings> }

export type TableEditorCommand =
  | TableMutation
  | { readonly kind: 'toggle-fullscreen' }
  | { readonly kind: 'export'; readonly format: TableExportFormat }

/** What the toolbar shows and enables. Without an active cell both indexes are -1. */
export interface TableCommandState extends TableSettings {
  readonly activeColumnIndex: number
  readonly activeRowIndex: number
  readonly columnCount: number
  readonly rowCount: number
  readonly canAddColumn: boolean
  readonly canAddRow: boolean
  readonly canDeleteColumn: boolean
  readonly canDeleteRow: boolean
  readonly characterCount: number
  readonly fullscreen: boolean
  readonly template: TableTemplateId
}

export interface TableRunContext {
  readonly session: TableEditSession | null
  readonly activeCell: TableCell | null
  readonly fullscreen: boolean
  /**
   * When set, a change counts as a success only if the session could also be flushed.
   */
  readonly flushAfterMutation: boolean
  readonly onFullscreenChange?: (fullscreen: boolean) => void
  readonly onMutation?: () => void
  /** Hands what is typed in the active cell to the session. */
  readonly commitEditorValue?: () => void
}

/**
 * Without a session both counts are 0, so deleting is disabled while adding stays enabled, and the
 * settings take the fallbacks below.
 */
export function readTableCommandState(
  session: TableEditSession | null,
  { activeCell, fullscreen }: Pick<TableRunContext, 'activeCell' | 'fullscreen'>,
): TableCommandState {
  const table = session?.getData()
  const [columnCount, rowCount] = [table?.columns.length ?? 0, table?.rows.length ?? 0]
  const [activeColumnIndex, activeRowIndex] = [activeCell?.columnIndex ?? -1, activeCell?.rowIndex ?? -1]
  return Object.freeze({
    activeColumnIndex,
    activeRowIndex,
    columnCount,
    rowCount,
    canAddColumn: !table || canAddTableColumn(table),
    canAddRow: !table || canAddTableRow(table),
    canDeleteColumn: columnCount > 1 && activeColumnIndex >= 0,
    canDeleteRow: rowCount > 1 && activeRowIndex >= 0,
    characterCount: table ? countTableCharacters(table) : 0,
    fullscreen,
    rowDensity: table?.rowDensity ?? 'comfortable',
    rowOutputHandlesEnabled: table?.rowOutputHandlesEnabled === true,
    template: table?.template ?? 'blank',
    textAlign: table?.textAlign ?? 'left',
    textMode: table?.textMode ?? 'truncate',
    textSize: table?.textSize ?? 'medium',
  })
}

/**
 * Strict equality is enough because each field holds a number, a boolean or a string.
 */
export const sameTableCommandState = (a: TableCommandState, b: TableCommandState): boolean =>
  (Object.keys(a) as (keyof TableCommandState)[]).every((field) => a[field] === b[field])

/** Answers how the active cell moves, or false when the session refused. */
function mutate(session: TableEditSession, cell: TableCell | null, command: TableMutation): Partial<TableCell> | false {
  // Read before the edit, so the old length is the index of the new entry: with three rows,
  // add-row answers 3.
  const { rows, columns, rowOutputHandlesEnabled } = session.getData()
  const { rowIndex = -1, columnIndex = -1 } = cell ?? {}
  const [row, column] = [rows[rowIndex], columns[columnIndex]]
  switch (command.kind) {
    case 'add-row':
      return session.addRow() !== null && { rowIndex: rows.length }
    case 'add-column':
      // From a column title, where the row is -1, the move goes to row 0 of the new column.
      return session.addColumn() !== null && { rowIndex: Math.max(0, rowIndex), columnIndex: columns.length }
    case 'delete-row':
      // Deleting row 2 moves to row 1, and deleting row 0 stays at 0. The only row left is not
      // deleted, nor is anything when no row is active.
      return !!row && rows.length > 1 && session.deleteRow(row.id) && { rowIndex: Math.max(0, rowIndex - 1) }
    case 'delete-column': {
      const deleted = !!column && columns.length > 1 && session.deleteColumn(column.id)
      return deleted && { columnIndex: Math.max(0, columnIndex - 1) }
    }
    case 'replace-template':
      return session.replaceTemplate(command.template) && FIRST_CELL
    case 'patch-settings':
      // An empty object is truthy, so an accepted edit that leaves the cell where it is still
      // differs from a refusal.
      return session.patchSettings(command.patch) && {}
    case 'toggle-row-outputs':
      return session.patchSettings({ rowOutputHandlesEnabled: !rowOutputHandlesEnabled }) && {}
  }
}

async function runExport(session: TableEditSession, format: TableExportFormat): Promise<EditResult> {
  const outcome = await exportTableFile(session.getData(), format)
  if (outcome.status !== 'saved') return outcome
  return { status: 'success', message: format === 'csv' ? 'CSV 已导出' : 'Markdown 已导出' }
}

export async function runTableCommand(context: TableRunContext, command: TableEditorCommand): Promise<EditResult> {
  const { session, activeCell } = context
  if (!session || session.isComposing()) return CANCELED
  // Comes before the session is read, so an export contains the text still being typed and a
  // deletion cannot leave it to land in another cell.
  context.commitEditorValue?.()
  if (command.kind === 'export') return runExport(session, command.format)
  if (command.kind === 'toggle-fullscreen') {
    context.onFullscreenChange?.(!context.fullscreen)
    return SUCCESS
  }
  const move = mutate(session, activeCell, command)
  if (!move) return CANCELED
  // Has to follow the edit: the session clamps to the table it holds, so index 3 would not be
  // reachable before the fourth row exists.
  if (activeCell) session.setActiveCell({ ...activeCell, ...move })
  context.onMutation?.()
  // When the flush is refused the answer is canceled, yet the edit stays in the session.
  return context.flushAfterMutation && !session.flush() ? CANCELED : SUCCESS
}
