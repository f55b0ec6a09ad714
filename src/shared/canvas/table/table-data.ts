/*
 * Builds complete table data from untyped input along two paths, one for the stored form and one
 * for live edits. Both end in assembleTable, which lays the cleaned grid and settings over the
 * input. On the live path columns are mapped before rows, because each row's cells move from the
 * former column ids to the new ones, and the references are remapped with both results.
 */
import {
  asList,
  asRecord,
  asText,
  finiteOr,
  trimmedText,
  withoutAbsent,
  type UnknownRecord,
} from '#shared/kit/values.ts'
import { clonePlainData } from '../draft/fields.ts'
import { normalizeTextTableMode } from './content-record.ts'
import { normalizeColumn, remapCellRefs, storedTableGrid, tableSettings, type Mapping } from './table-body.ts'
import { normalizeTableTemplate, positionalRowId, TABLE_TEMPLATES, tableTemplateContent } from './templates.ts'
import type { TableColumn, TableNodeData, TableRow } from './types.ts'

type TableGrid = Pick<TableNodeData, 'cellRefs' | 'columns' | 'rows'>

/** Starts from the input, so that fields written by a later version survive. */
function assembleTable(stored: UnknownRecord, grid: TableGrid, defaultTime: number): TableNodeData {
  const settings = tableSettings(stored)
  const { textTableMode, textTableModeRecovery } = normalizeTextTableMode(stored)
  // The order of the spreads matters, as later entries win. The mode fields are named even when
  // undefined, so that a stored value that was not accepted is overridden and then dropped, not
  // carried over from the input.
  return withoutAbsent<TableNodeData>({
    ...stored,
    autoFocus: false,
    ...grid,
    ...settings,
    textTableMode,
    textTableModeRecovery,
    title: stored.title === undefined ? TABLE_TEMPLATES[settings.template].title : asText(stored.title),
    updatedAt: finiteOr(stored.updatedAt, defaultTime),
  })
}

/** The rule of the stored form: ids stay as they are, and a table without rows gets one. */
export function normalizeTableData(data: unknown): TableNodeData {
  const stored = asRecord(data)
  return assembleTable(stored, storedTableGrid(stored), Date.now())
}

/** The rule of every live edit: ids are made unique and cells follow their columns. It never reads the clock. */
export function normalizeTableContent(content: unknown): TableNodeData {
  const stored = asRecord(clonePlainData(content))
  const isFilled = asList(stored.columns).length > 0 && asList(stored.rows).length > 0
  // The template is needed when either list is empty, and each list falls back by itself: a table
  // with columns but no rows keeps its columns and takes the template's rows.
  const template = isFilled ? { columns: [], rows: [] } : tableTemplateContent(normalizeTableTemplate(stored.template))
  const columnMappings = remapTableColumns(listOr(stored.columns, template.columns))
  const rowMappings = remapTableRows(stored.rows, columnMappings, template.rows)
  const grid = {
    cellRefs: remapCellRefs(stored.cellRefs, rowMappings, columnMappings),
    columns: columnMappings.map(({ item }) => item),
    rows: rowMappings.map(({ item }) => item),
  }
  return assembleTable(stored, grid, 0)
}

const listOr = (value: unknown, fallback: readonly unknown[]) => (asList(value).length ? asList(value) : fallback)

/** Hands out distinct ids. The first holder of an id keeps it, since links and references point at it. */
function createIdAllocator(items: readonly unknown[]): (ownId: string, positionalId: string) => string {
  // Claimed starts with the ids of the whole list, so a generated id cannot take one that a later
  // item holds. Given starts with the empty string, so a blank id is always replaced.
  const claimed = new Set(items.map((item) => trimmedText(asRecord(item).id)))
  const given = new Set([''])
  return (ownId, positionalId) => {
    // For the ids a, a, a-2 the first keeps a, the second finds a and a-2 claimed and becomes a-3,
    // and the third keeps a-2.
    const id = given.has(ownId) ? freeId(ownId || positionalId, claimed) : ownId
    claimed.add(id)
    given.add(id)
    return id
  }
}

/**
 * The wanted id is tried bare, then with suffixes from 2 upwards.
 */
function freeId(wanted: string, taken: ReadonlySet<string>): string {
  let id = wanted
  for (let suffix = 2; taken.has(id); suffix += 1) id = `${wanted}-${suffix}`
  return id
}

function remapTableColumns(columns: readonly unknown[]): Mapping<TableColumn>[] {
  const allocate = createIdAllocator(columns)
  return columns.map((stored, index) => {
    // Kept untrimmed, because cells and references are filed under the id exactly as it was
    // written. The trimmed form is what gets allocated.
    const sourceId = asText(asRecord(stored).id)
    const column = normalizeColumn(stored, index)
    return { item: { ...column, id: allocate(sourceId.trim(), column.id) }, sourceId }
  })
}

/**
 * Numbers and booleans count as content, so 0 becomes "0" and false becomes "false".
 */
export function cellText(value: unknown): string {
  return typeof value === 'number' || typeof value === 'boolean' ? String(value) : asText(value)
}

export function remapTableRows(
  rows: unknown,
  columns: readonly Mapping<TableColumn>[],
  fallbackRows: readonly TableRow[],
): Mapping<TableRow>[] {
  const source = listOr(rows, fallbackRows)
  const allocate = createIdAllocator(source)
  return source.map((value, index) => {
    const row = asRecord(value)
    const oldCells = asRecord(row.cells)
    const texts = columns.map(({ item, sourceId }) => {
      // A cell under the former column id wins even when it is empty. The new id is read when
      // there is no such cell or the column had no id.
      const key = sourceId && Object.hasOwn(oldCells, sourceId) ? sourceId : item.id
      return [item.id, cellText(oldCells[key])] as const
    })
    const sourceId = trimmedText(row.id)
    // Former cells stay beside the rekeyed ones, so a row can hold keys that no column has. Code
    // that adds or removes columns must reckon with them.
    const cells = { ...(oldCells as object), ...Object.fromEntries(texts) }
    return { item: { ...row, cells, id: allocate(sourceId, positionalRowId(index)) }, sourceId }
  })
}
