/*
 * Defines the table model used both for live table nodes and for the records kept while a node
 * shows its text side. The option lists exist at run time and the union types are derived from
 * them, so stored values can be checked against the same names that the compiler knows. Cells and
 * references are both keyed by column id but live in separate maps, so renaming or removing a
 * column has to reach both.
 */
import type { Frame, TextAlign, TextTableModeFields } from '../types.ts'

export const TABLE_TEMPLATE_IDS = ['blank', 'asset-prep', 'character-assets', 'scene-assets', 'shot-list'] as const
export const TABLE_DISPLAY_MODES = ['compact', 'expanded'] as const
export const TABLE_ROW_DENSITIES = ['compact', 'comfortable', 'spacious', 'extra-spacious'] as const
/**
 * No type is derived from this list: the table uses TextAlign from the canvas types, so the two
 * have to be kept in step by hand.
 */
export const TABLE_TEXT_ALIGNS = ['left', 'center', 'right'] as const
export const TABLE_TEXT_MODES = ['truncate', 'wrap', 'auto-fit'] as const
export const TABLE_TEXT_SIZES = ['small', 'medium', 'large', 'extra-large'] as const

export type TableTemplateId = (typeof TABLE_TEMPLATE_IDS)[number]
export type TableDisplayMode = (typeof TABLE_DISPLAY_MODES)[number]
export type TableRowDensity = (typeof TABLE_ROW_DENSITIES)[number]
export type TableTextMode = (typeof TABLE_TEXT_MODES)[number]
export type TableTextSize = (typeof TABLE_TEXT_SIZES)[number]

export interface TableColumn {
  readonly id: string
  readonly role?: string
  readonly title: string
  readonly width: number
}

/** Column id to text. */
export type TableCells = Readonly<Record<string, string>>

export interface TableRow {
  readonly id: string
  /**
   * May hold keys of columns that no longer exist; repair keeps such text, so this is not a list
   * of the visible cells.
   */
  readonly cells: TableCells
}

export interface TableCellRef {
  /**
   * Groups are the one thing a cell can refer to; a kept record with the kind 'node' is refused as
   * a whole.
   */
  readonly kind: 'group'
  readonly groupId: string
  readonly label?: string
  readonly updatedAt?: number
}

/** Row id to column id to reference. */
export type TableCellRefs = Readonly<Record<string, Readonly<Record<string, TableCellRef>>>>

/**
 * What the live node and the kept record have in common. A field added here becomes part of both,
 * while one that should not survive a switch of sides belongs in TableNodeData.
 */
interface TableBody {
  readonly cellRefs?: TableCellRefs
  readonly columns: readonly TableColumn[]
  readonly kind: 'table'
  readonly locked: boolean
  readonly rowOutputHandlesEnabled: boolean
  readonly rowDensity: TableRowDensity
  readonly rows: readonly TableRow[]
  readonly template: TableTemplateId
  readonly textAlign: TextAlign
  readonly textMode: TableTextMode
  readonly textSize: TableTextSize
}

export interface TableNodeData extends TableBody, TextTableModeFields {
  readonly autoFocus: boolean
  readonly displayMode: TableDisplayMode
  /**
   * Absent from the kept record: the title belongs to the node and is passed in again when the
   * table is shown.
   */
  readonly title: string
  readonly updatedAt: number
}

/** A table with its frame, as kept while the node shows its text side. */
export interface TableContentRecord extends TableBody {
  readonly displayMode?: TableDisplayMode
  readonly frame: Frame
  readonly updatedAt?: number
}
