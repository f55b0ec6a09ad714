/*
 * Cleans the columns, rows, cell references and settings of a table out of untyped data. Columns
 * come first because each row is given a text for each column id, and references come last because
 * they are looked up by the ids of both. A Mapping carries the former id beside the cleaned item,
 * which lets a reference follow a row or column whose id has changed.
 */
import { asList, asRecord, asText, trimmedText, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { choice, finite, flag, nonBlank, nonEmpty } from '../draft/fields.ts'
import { clampColumnWidth } from './metrics.ts'
import { normalizeTableTemplate, positionalColumnId, positionalRowId, tableTemplateContent } from './templates.ts'
import {
  TABLE_DISPLAY_MODES,
  TABLE_ROW_DENSITIES,
  TABLE_TEXT_ALIGNS,
  TABLE_TEXT_MODES,
  TABLE_TEXT_SIZES,
  type TableCellRef,
  type TableCellRefs,
  type TableColumn,
  type TableRow,
} from './types.ts'

// The rules for columns, rows and settings that the stored form and the live form of a table share.

/** A cleaned column or row with the id under which the input knew it. */
export interface Mapping<Item> {
  readonly item: Item
  readonly sourceId: string
}

export const defaultColumnTitle = (index: number): string => `字段 ${index + 1}`

/**
 * Fields without a rule here are kept. A missing id is filled in by position, but uniqueness is
 * not checked; live edits do that in remapTableColumns. A title gets the default name when it is
 * undefined, not when it is empty.
 */
export function normalizeColumn(value: unknown, index: number): TableColumn {
  const stored = asRecord(value)
  return withoutAbsent<TableColumn>({
    ...stored,
    id: trimmedText(stored.id) || positionalColumnId(index),
    role: nonBlank(stored.role),
    title: stored.title === undefined ? defaultColumnTitle(index) : asText(stored.title),
    width: clampColumnWidth(stored.width),
  })
}

/**
 * The cleaned texts are spread last, so they win over the raw cells. Cells under ids that no
 * column has stay in the row.
 */
function normalizeRow(value: unknown, index: number, columns: readonly TableColumn[]): TableRow {
  const stored = asRecord(value)
  const cells = asRecord(stored.cells)
  const texts = Object.fromEntries(columns.map(({ id }) => [id, asText(cells[id])]))
  return { ...stored, id: trimmedText(stored.id) || positionalRowId(index), cells: { ...(cells as object), ...texts } }
}

/**
 * A value outside its list falls back to the default. The lock holds just for a stored true, and
 * without a stored flag the row outputs are on for each template but 'blank'.
 */
export function tableSettings(stored: UnknownRecord) {
  const template = normalizeTableTemplate(stored.template)
  return {
    displayMode: choice(stored.displayMode, TABLE_DISPLAY_MODES) ?? 'compact',
    kind: 'table',
    locked: stored.locked === true,
    rowOutputHandlesEnabled: flag(stored.rowOutputHandlesEnabled) ?? template !== 'blank',
    rowDensity: choice(stored.rowDensity, TABLE_ROW_DENSITIES) ?? 'comfortable',
    template,
    textAlign: choice(stored.textAlign, TABLE_TEXT_ALIGNS) ?? 'left',
    textMode: choice(stored.textMode, TABLE_TEXT_MODES) ?? 'truncate',
    textSize: choice(stored.textSize, TABLE_TEXT_SIZES) ?? 'medium',
  } as const
}

export function storedTableGrid(stored: UnknownRecord) {
  const storedColumns = asList(stored.columns)
  const storedRows = asList(stored.rows)
  const columns = storedColumns.length
    ? storedColumns.map(normalizeColumn)
    : tableTemplateContent(normalizeTableTemplate(stored.template)).columns
  // The empty object stands for a first row, so a table without rows gets the positional id of
  // index 0 and an entry for each column.
  const rows = (storedRows.length ? storedRows : [{}]).map((row, index) => normalizeRow(row, index, columns))
  // Ids are already settled at this point, so source and result are the same id and remapCellRefs
  // merely filters and cleans.
  const unmoved = <Item extends { id: string }>(item: Item): Mapping<Item> => ({ item, sourceId: item.id })
  return { cellRefs: remapCellRefs(stored.cellRefs, rows.map(unmoved), columns.map(unmoved)), columns, rows }
}

/**
 * A wrong kind or a blank groupId discards the whole reference, whereas a bad label or updatedAt
 * costs just that field.
 */
function normalizeCellRef(value: unknown): TableCellRef | undefined {
  const stored = asRecord(value)
  const groupId = nonBlank(stored.groupId)
  if (stored.kind !== 'group' || !groupId) return undefined
  return withoutAbsent({ kind: 'group', groupId, label: nonEmpty(stored.label), updatedAt: finite(stored.updatedAt) })
}

/** The references of existing cells, under the cleaned ids. */
export function remapCellRefs(
  stored: unknown,
  rows: readonly Mapping<TableRow>[],
  columns: readonly Mapping<TableColumn>[],
): TableCellRefs | undefined {
  // Serves both levels: the outer call walks the rows, and its clean function is the same walk
  // over the columns.
  const remap = <Value>(
    record: unknown,
    mappings: readonly Mapping<{ readonly id: string }>[],
    clean: (value: unknown) => Value | undefined,
  ) => {
    if (record === undefined) return undefined
    const entries = mappings.flatMap(({ item, sourceId }) => {
      // The former id is tried first, then the cleaned one. A column stored as " a " becomes "a",
      // and a reference kept under " a " is found and written under "a".
      const value = clean(asRecord(record)[sourceId] ?? asRecord(record)[item.id])
      return value ? [[item.id, value] as const] : []
    })
    // Empty levels vanish: a row without a usable reference yields undefined and is left out, and
    // if no row remains the whole map is undefined and not an empty object.
    return entries.length ? Object.fromEntries(entries) : undefined
  }
  return remap(stored, rows, (rowRefs) => remap(rowRefs, columns, normalizeCellRef))
}
