/*
 * Checks the arguments of a table edit and turns the references in them into the ids of the table.
 * cleanArguments does the checking and gives back the same object; argumentReferences and
 * resolveOperation both start with it, so either may be handed raw input. OPERATION_FIELDS decides
 * which fields cleanArguments demands for an operation and which ones the schema in parameters
 * requires. resolveOperation also needs the entries that map a reference to an id, and refuses a
 * reference it can't place.
 */
import { exactRecord, list, matching, oneOf, plainRecord, refuseBare } from '#shared/kit/records.ts'
import { utf8Length } from '#primitives'
import { asList, unique, type UnknownRecord } from '#shared/kit/values.ts'
import { TABLE_TEMPLATE_IDS, type TableTemplateId } from '#shared/canvas/table/types.ts'
import { assertDistinct, contentText, objectKindRef, VISIBLE_NODE_REF } from './plan-checks.ts'

// The arguments of `canvas_edit_table`. Rows and columns are named as an earlier read of the node showed them.

export const TOOL = 'canvas_edit_table'

/**
 * A new operation here also needs a case in resolveOperation. In parameters the number of fields
 * plus 2, for nodeRef and operation, becomes maxProperties: 4 for append-rows, 3 for patch-cells.
 */
export const OPERATION_FIELDS = Object.freeze({
  'append-rows': ['columnRefs', 'rows'],
  'append-columns': ['titles'],
  'patch-cells': ['cells'],
  'patch-columns': ['columns'],
  'remove-rows': ['rowRefs'],
  'remove-columns': ['columnRefs'],
  'replace-table': ['template', 'titles', 'rows'],
} as const)
type OperationName = keyof typeof OPERATION_FIELDS
const OPERATIONS = Object.keys(OPERATION_FIELDS) as readonly OperationName[]

export interface CellArgument {
  readonly rowRef: string
  readonly columnRef: string
  readonly text: string
}
export interface ColumnArgument {
  readonly columnRef: string
  readonly title: string
}

/** Exactly the fields of its operation are there. */
export interface TableArguments {
  readonly nodeRef: string
  readonly operation: OperationName
  readonly columnRefs?: readonly string[]
  readonly rowRefs?: readonly string[]
  readonly titles?: readonly string[]
  readonly rows?: readonly (readonly string[])[]
  readonly cells?: readonly CellArgument[]
  readonly columns?: readonly ColumnArgument[]
  readonly template?: TableTemplateId
}

/**
 * ref is the name that the arguments use, id the one that the resolved operation carries, and
 * label the text that a preview prints.
 */
export interface TableEvidenceEntry {
  readonly ref: string
  readonly kind: 'row' | 'column'
  readonly id: string
  readonly label: string
}

/** The rows and columns of a table that the run has shown to the model. */
export interface TableEvidence {
  readonly nodeId: string
  readonly nodeDigest: string
  readonly factsDigest: string
  readonly captureId: string
  readonly entries: readonly TableEvidenceEntry[]
  /** The tool calls that showed them. */
  readonly sourceCalls: readonly string[]
}

/**
 * The edit in terms of ids. Appended rows are records keyed by column id, as their columns exist
 * already; the rows of a replacement stay positional, because its new columns carry titles but no
 * ids.
 */
export type TableOperation =
  | { readonly type: 'table-append-rows'; readonly rows: readonly Readonly<Record<string, string>>[] }
  | { readonly type: 'table-append-columns'; readonly columns: readonly { readonly title: string }[] }
  | {
      readonly type: 'table-patch-cells'
      readonly cells: readonly { readonly rowId: string; readonly columnId: string; readonly text: string }[]
    }
  | {
      readonly type: 'table-patch-columns'
      readonly columns: readonly { readonly columnId: string; readonly title: string }[]
    }
  | { readonly type: 'table-remove-rows'; readonly rowIds: readonly string[] }
  | { readonly type: 'table-remove-columns'; readonly columnIds: readonly string[] }
  | {
      readonly type: 'table-replace'
      readonly template: TableTemplateId
      readonly columns: readonly { readonly title: string }[]
      readonly rows: readonly (readonly string[])[]
    }

/**
 * Bounds the whole JSON text, since the limits per field would allow more: 100 cells of 1,000
 * characters are already twice this size.
 */
const MAX_ARGUMENT_BYTES = 48 * 1024
const MAX_ROWS = 100
const MAX_COLUMNS = 80
const MAX_NEW_COLUMNS = 8
const MAX_NEW_ROWS = 20
const MAX_CELLS = 100
const MAX_CELL_LENGTH = 1000
const MAX_TITLE_LENGTH = 80

const fail = refuseBare('MAIN_TABLE_ARGUMENTS_INVALID')

/**
 * The trimmed form serves the test alone: a title of blanks fails here, although titleSchema lets
 * it through.
 */
const readTitle = (value: unknown) => {
  const title = contentText(value, MAX_TITLE_LENGTH, fail)
  return title.trim() === '' ? fail() : title
}
const readCell = (value: unknown) => contentText(value, MAX_CELL_LENGTH, fail, true)
const readRefs = (value: unknown, kind: 'row' | 'column', max: number) =>
  list(value, { min: 1, max, distinct: true }, (ref) => objectKindRef(ref, kind, fail), fail)

/**
 * Joins the row and column reference into one key per cell, so a row may occur with two columns,
 * but naming the same cell twice fails. Otherwise two texts would compete for it.
 */
function readCells(value: unknown): void {
  const places = list(
    value,
    { min: 1, max: MAX_CELLS },
    (item) => {
      const cell = exactRecord(item, ['rowRef', 'columnRef', 'text'], fail)
      readCell(cell.text)
      return objectKindRef(cell.rowRef, 'row', fail) + objectKindRef(cell.columnRef, 'column', fail)
    },
    fail,
  )
  assertDistinct(places, fail)
}

function readColumns(value: unknown): void {
  const refs = list(
    value,
    { min: 1, max: MAX_COLUMNS },
    (item) => {
      const column = exactRecord(item, ['columnRef', 'title'], fail)
      readTitle(column.title)
      return objectKindRef(column.columnRef, 'column', fail)
    },
    fail,
  )
  assertDistinct(refs, fail)
}

/**
 * The operation has to be read first, since it decides the exact key set: for patch-cells that is
 * nodeRef, operation and cells, and a stray rows fails. The field readers are run for their
 * refusals; their results are dropped, and the caller gets the very object it passed in.
 */
export function cleanArguments(value: unknown): TableArguments {
  const operation = oneOf(plainRecord(value, fail).operation, OPERATIONS, fail)
  const args: UnknownRecord = exactRecord(value, ['nodeRef', 'operation', ...OPERATION_FIELDS[operation]], fail)
  matching(args.nodeRef, VISIBLE_NODE_REF, fail)
  const json = JSON.stringify(value)
  // UTF-8 never takes fewer bytes than a string has UTF-16 units, so the cheap length test can
  // settle an oversized input before it is encoded. The byte count is still needed: 20,000 Chinese
  // characters of three bytes each stay below 49,152 units but make 60,000 bytes.
  if (json.length > MAX_ARGUMENT_BYTES || utf8Length(json) > MAX_ARGUMENT_BYTES) fail()

  const { columnRefs, rowRefs, titles, rows, cells, columns, template } = args
  if (columnRefs !== undefined) readRefs(columnRefs, 'column', MAX_COLUMNS)
  if (rowRefs !== undefined) readRefs(rowRefs, 'row', MAX_ROWS)
  const maxTitles = operation === 'append-columns' ? MAX_NEW_COLUMNS : MAX_COLUMNS
  if (titles !== undefined) list(titles, { min: 1, max: maxTitles }, readTitle, fail)
  if (rows !== undefined) {
    // Of the operations, append-rows and replace-table carry rows. The first measures them by
    // columnRefs, the second by titles, and both lists were checked above to hold at least one
    // item. With three titles, a row of two or four cells fails.
    const width = asList(titles ?? columnRefs).length
    const readRow = (row: unknown) => list(row, { min: width, max: width }, readCell, fail)
    list(rows, { min: 1, max: MAX_NEW_ROWS }, readRow, fail)
  }
  if (cells !== undefined) readCells(cells)
  if (columns !== undefined) readColumns(columns)
  if (template !== undefined) oneOf(template, TABLE_TEMPLATE_IDS, fail)
  return value as TableArguments
}

/** Each reference once, in the order in which the arguments name it. */
export function argumentReferences(value: unknown): string[] {
  // No operation has more than one of these four fields, so the order in which they are joined
  // below doesn't affect the result. The cells (row1, col1) and (row1, col2) give row1, col1,
  // col2; append-columns and replace-table give an empty list.
  const { cells = [], columnRefs = [], columns = [], rowRefs = [] } = cleanArguments(value)
  return unique([
    ...columnRefs,
    ...rowRefs,
    ...cells.flatMap(({ rowRef, columnRef }) => [rowRef, columnRef]),
    ...columns.map(({ columnRef }) => columnRef),
  ])
}

export function resolveOperation(value: unknown, { entries }: Pick<TableEvidence, 'entries'>): TableOperation {
  const args = cleanArguments(value)
  const { cells = [], columnRefs = [], columns = [], rowRefs = [], rows = [], titles = [], template } = args
  const idOf = (kind: 'row' | 'column') => (ref: string) => {
    // Exactly one entry must have both the reference and the kind. Without a match there is no id
    // to use, and two matches would leave it ambiguous, so both cases fail.
    const [entry, ...others] = entries.filter((each) => each.ref === ref && each.kind === kind)
    return entry && others.length === 0 ? entry.id : fail()
  }
  const [rowId, columnId] = [idOf('row'), idOf('column')]
  switch (args.operation) {
    case 'append-rows': {
      const columnIds = columnRefs.map(columnId)
      // Pairs cells with columns by position: the ids [id1, id2] and the row ['x', 'y'] give {
      // id1: 'x', id2: 'y' }. The assertion on row[index] holds because cleanArguments made the
      // rows as wide as columnRefs.
      const toRecord = (row: readonly string[]) => Object.fromEntries(columnIds.map((id, index) => [id, row[index]!]))
      return { type: 'table-append-rows', rows: rows.map(toRecord) }
    }
    case 'append-columns':
      return { type: 'table-append-columns', columns: titles.map((title) => ({ title })) }
    case 'patch-cells':
      return {
        type: 'table-patch-cells',
        cells: cells.map(({ rowRef, columnRef, text }) => ({
          rowId: rowId(rowRef),
          columnId: columnId(columnRef),
          text,
        })),
      }
    case 'patch-columns':
      return {
        type: 'table-patch-columns',
        columns: columns.map(({ columnRef, title }) => ({ columnId: columnId(columnRef), title })),
      }
    case 'remove-rows':
      return { type: 'table-remove-rows', rowIds: rowRefs.map(rowId) }
    case 'remove-columns':
      return { type: 'table-remove-columns', columnIds: columnRefs.map(columnId) }
    case 'replace-table':
      // The assertion on template holds since cleanArguments demands that field for this
      // operation. The entries aren't consulted, as a replacement names no existing row or column.
      return { type: 'table-replace', template: template!, columns: titles.map((title) => ({ title })), rows }
  }
}

const refSchema = (kind: 'row' | 'column') => ({ type: 'string', pattern: `^${kind}-[a-f0-9]{48}$` })
const listSchema = (items: object, maxItems: number) => ({ type: 'array', minItems: 1, maxItems, items })
const refsSchema = (kind: 'row' | 'column', maxItems: number) => ({
  ...listSchema(refSchema(kind), maxItems),
  uniqueItems: true,
})
const titleSchema = { type: 'string', minLength: 1, maxLength: MAX_TITLE_LENGTH }
const cellSchema = { type: 'string', maxLength: MAX_CELL_LENGTH }
/**
 * Mirrors exactRecord in the readers above: the listed properties are all required and others are
 * refused.
 */
const itemSchema = (properties: object) => ({
  type: 'object',
  additionalProperties: false,
  required: Object.keys(properties),
  properties,
})

/** What the model is told of the tool's arguments. */
export const parameters = Object.freeze({
  type: 'object',
  additionalProperties: false,
  required: ['nodeRef', 'operation'],
  properties: {
    nodeRef: { type: 'string', pattern: VISIBLE_NODE_REF.source },
    operation: { type: 'string', enum: OPERATIONS },
    columnRefs: refsSchema('column', MAX_COLUMNS),
    rowRefs: refsSchema('row', MAX_ROWS),
    titles: listSchema(titleSchema, MAX_COLUMNS),
    template: { type: 'string', enum: TABLE_TEMPLATE_IDS },
    rows: listSchema(listSchema(cellSchema, MAX_COLUMNS), MAX_NEW_ROWS),
    cells: listSchema(
      itemSchema({ rowRef: refSchema('row'), columnRef: refSchema('column'), text: cellSchema }),
      MAX_CELLS,
    ),
    columns: listSchema(itemSchema({ columnRef: refSchema('column'), title: titleSchema }), MAX_COLUMNS),
  },
  oneOf: OPERATIONS.map((operation) => ({
    properties: { operation: { const: operation } },
    required: OPERATION_FIELDS[operation],
    maxProperties: OPERATION_FIELDS[operation].length + 2,
  })),
})
