/*
 * Checks an intent to create a table node by working the table out again and comparing the result
 * with the table data the intent carries. The reader takes the frame apart, holds the arguments to
 * the binding and the template to its digest, and then hands the same facts to the rebuild. The
 * rebuild reads no clock and no random source: ids come from digests of the action id and a
 * position, so equal facts give equal tables. Building and comparing are exported too, for use
 * without a whole intent.
 */
import { utf8Length } from '#primitives'
import { normalizeTableContent } from '#shared/canvas/table/table-data.ts'
import type { TableNodeData } from '#shared/canvas/table/types.ts'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { exactRecord, hex64, list, literal, optional, safeInteger } from '#shared/kit/records.ts'
import { pickMembers, type UnknownRecord } from '#shared/kit/values.ts'
import type { CreationContext } from '../formats/creation-context.ts'
import { assertDistinct } from '../plans/plan-checks.ts'
import { fail, identifier, readIntentFrame, readSafeProjection, tableText } from './intent-rules.ts'

export const TABLE_INTENT_SCHEMA = 'assistant-provider-canvas-table-create-intent-v2'
/**
 * Part of the template digest: changing this text makes the digests in existing intents fail.
 */
const TEMPLATE_DOMAIN = 'assistant-provider-canvas-table-template-v2'
/**
 * Counted in UTF-8 bytes of the serialized arguments, so a Chinese character usually weighs three.
 */
const MAX_ARGUMENT_BYTES = 65_536
const MAX_COLUMNS = 80
const MAX_ROWS = 100

export interface ProviderTableCreateIntent {
  readonly schema: typeof TABLE_INTENT_SCHEMA
  readonly actionId: string
  readonly executionKey: string
  readonly canvasTransactionId: string
  readonly undoTransactionId: string
  readonly nodeIdentity: string
  readonly binding: CreationContext
  readonly tableData: TableNodeData
  readonly intentDigest: string
}

interface WidthRange {
  readonly min: number
  readonly max: number
  readonly default: number
}

/**
 * The reader passes each of these through identifier, and KEYS spreads them in, so a name added
 * here is both an expected key and a checked one.
 */
const IDS = [
  'requestId',
  'providerRunId',
  'modelCallRef',
  'toolCallId',
  'actionId',
  'executionKey',
  'canvasTransactionId',
  'undoTransactionId',
  'nodeIdentity',
] as const
const KEYS = [
  'schema',
  'toolName',
  'capabilityId',
  'permission',
  'recoveryPolicy',
  'assistantModeId',
  ...IDS,
  'arguments',
  'binding',
  'tableDefinition',
  'templateStructureDigest',
  'tableData',
  'safeProjection',
  'intentDigest',
] as const
/**
 * Copied from the template unchanged; a call influences them only through the template it names.
 */
const SETTINGS = [
  'template',
  'displayMode',
  'rowDensity',
  'rowOutputHandlesEnabled',
  'textAlign',
  'textMode',
  'textSize',
] as const
const TEMPLATE_KEYS = [...SETTINGS, 'title', 'columns', 'rows'] as const
/**
 * A template has no say in the four added keys: a new table gets fixed values for them.
 */
const DATA_KEYS = [...TEMPLATE_KEYS, 'autoFocus', 'kind', 'locked', 'updatedAt'] as const
type Template = Readonly<Record<(typeof TEMPLATE_KEYS)[number], unknown>>

const widthIn = (value: unknown, { max, min }: WidthRange) => safeInteger(value, { min, max }, fail)
const readCell = (value: unknown) => tableText(value, 1000, true)

/**
 * Columns and rows are returned unread. They get their checks while the table is rebuilt, where
 * the template's columns and the width range are known.
 */
function readArguments(value: unknown, binding: CreationContext): UnknownRecord {
  const keys = ['kind', 'mode', 'snapshotDigest'] as const
  const args = exactRecord(value, keys, fail, ['title', 'template', 'columns', 'rows'])
  literal(args.kind, 'text', fail)
  literal(args.mode, 'table', fail)
  // Ties the call to the context of the binding, so arguments written against another context
  // fail.
  literal(args.snapshotDigest, binding.contextDigest, fail)
  if (utf8Length(JSON.stringify(value)) > MAX_ARGUMENT_BYTES) fail()
  optional(args.title, (title) => tableText(title, 48))
  optional(args.template, (template) => tableText(template, 64))
  return args
}

/**
 * Each bound is read with the one before it as its floor, so the range cannot be empty. With min
 * 80 and max 400, a default of 160 passes and one of 60 fails.
 */
function readColumnWidth(value: unknown): WidthRange {
  const range = exactRecord(value, ['min', 'max', 'default'], fail)
  const min = safeInteger(range.min, { min: 1 }, fail)
  const max = safeInteger(range.max, { min, max: 4096 }, fail)
  return { min, max, default: safeInteger(range.default, { min, max }, fail) }
}

/**
 * Checks the form of the finished table only. Whether it is the table the call asked for is left
 * to checkProviderTableData.
 */
function assertTableData(value: unknown, width: WidthRange): void {
  const data = exactRecord(value, DATA_KEYS, fail)
  literal(data.autoFocus, false, fail)
  literal(data.kind, 'table', fail)
  literal(data.locked, false, fail)
  literal(data.updatedAt, 0, fail)
  // The data must already be in normal form: a table that normalizing would alter is refused, not
  // corrected.
  literal(canonicalJson(normalizeTableContent(data)), canonicalJson(data), fail)
  // Columns are read before rows, because the ids returned here are the exact keys expected in the
  // cells of each row.
  const columnIds = list(
    data.columns,
    { min: 1, max: MAX_COLUMNS },
    (item) => {
      const column = exactRecord(item, ['id', 'title', 'width'], fail, ['role'])
      tableText(column.title, 200)
      widthIn(column.width, width)
      optional(column.role, (role) => tableText(role, 64))
      return identifier(column.id)
    },
    fail,
  )
  const rowIds = list(
    data.rows,
    { min: 1, max: MAX_ROWS },
    (item) => {
      const row = exactRecord(item, ['id', 'cells'], fail)
      for (const cell of Object.values(exactRecord(row.cells, columnIds, fail))) readCell(cell)
      return identifier(row.id)
    },
    fail,
  )
  // Ids are compared within their own list, not between columns and rows.
  for (const ids of [columnIds, rowIds]) assertDistinct(ids, fail)
}

/**
 * All that the rebuild depends on besides constants. The arguments should have come through
 * readArguments, since their title is used without another check.
 */
interface TableFacts {
  readonly actionId: string
  readonly args: UnknownRecord
  readonly template: Template
  readonly width: WidthRange
}

/**
 * The kind is part of the domain, so column 0 and row 0 of one action get different ids, while
 * repeating the action gives the same ones.
 */
const partId = (actionId: string, kind: 'column' | 'row', index: number) =>
  `provider-table-${kind}-${digest(`assistant-provider-canvas-table-${kind}-v2`, { actionId, index }).slice(0, 40)}`

/**
 * Columns get new ids even when they come from the template. The template's own ids are returned
 * beside them, since its rows still name cells by those.
 */
function rebuildColumns({ actionId, args, template, width }: TableFacts) {
  const readTemplateColumn = (item: unknown) => {
    const column = exactRecord(item, ['id', 'title', 'width'], fail, ['role'])
    return { id: identifier(column.id), title: column.title, width: column.width, role: column.role }
  }
  const templateColumns = list(template.columns, {}, readTemplateColumn, fail)
  const roles = new Set(templateColumns.map(({ role }) => role))
  const readArgumentColumn = (item: unknown) => {
    const column = exactRecord(item, ['label'], fail, ['role', 'width'])
    return { title: tableText(column.label, 80), width: column.width, role: column.role }
  }
  // Columns in a call replace the template's as a whole; the two are not merged.
  const wanted = args.columns === undefined ? templateColumns : list(args.columns, {}, readArgumentColumn, fail)
  // The lists above are read without bounds, so this one check covers both origins.
  if (wanted.length < 1 || wanted.length > MAX_COLUMNS) fail()
  const columns = wanted.map((column, index) => {
    // A call may reuse a role found in the template but not bring in a new one. A column without a
    // role passes.
    if (column.role !== undefined && !roles.has(column.role)) fail()
    return {
      id: partId(actionId, 'column', index),
      ...(column.role !== undefined && { role: column.role }),
      title: column.title,
      width: widthIn(column.width ?? width.default, width),
    }
  })
  return { columns, templateIds: templateColumns.map(({ id }) => id) }
}

/** The new table that a call asks for: the same cells and ids whoever works it out. */
export function buildProviderTableData(facts: TableFacts): UnknownRecord {
  const { actionId, args, template } = facts
  const { columns, templateIds } = rebuildColumns(facts)
  const readTemplateRow = (item: unknown) => {
    const row = exactRecord(item, ['id', 'cells'], fail)
    const cells = exactRecord(row.cells, templateIds, fail)
    // Cells leave as a plain list in template column order, so they can be put under the new
    // column ids by position.
    return templateIds.map((id) => cells[id])
  }
  // Rows in the call come first. A call with columns but no rows gets a single starting row,
  // because template rows are cut to the template's columns: three columns give one row of three
  // cells. With neither, the template's rows are used.
  const given = args.rows ?? (args.columns === undefined ? undefined : [columns.map(() => '')])
  const values = given ?? list(template.rows, {}, readTemplateRow, fail)
  // Equal bounds demand one cell for each column, which the lookup by place below relies on. With
  // three columns, a row of two cells fails.
  const width = { min: columns.length, max: columns.length }
  const texts = list(values, { min: 1, max: MAX_ROWS }, (row) => list(row, width, readCell, fail), fail)
  return {
    ...pickMembers(template, SETTINGS),
    autoFocus: false,
    kind: 'table',
    locked: false,
    title: args.title ?? template.title,
    updatedAt: 0,
    columns,
    rows: texts.map((row, index) => ({
      id: partId(actionId, 'row', index),
      cells: Object.fromEntries(columns.map(({ id }, place) => [id, row[place]!])),
    })),
  }
}

/**
 * One differing id, width, setting or cell is enough to refuse the data.
 */
export function checkProviderTableData(facts: TableFacts, data: unknown): void {
  literal(canonicalJson(data), canonicalJson(buildProviderTableData(facts)), fail)
}

export function readProviderTableCreateIntent(value: unknown): ProviderTableCreateIntent {
  const { binding, intent } = readIntentFrame(value, TABLE_INTENT_SCHEMA, KEYS)
  literal(intent.toolName, 'tessary_canvas_create_node', fail)
  literal(intent.capabilityId, 'canvas-create-node-v2', fail)
  for (const key of IDS) identifier(intent[key])
  const args = readArguments(intent.arguments, binding)
  const definition = exactRecord(intent.tableDefinition, ['templateStructure', 'columnWidth'], fail)
  const template = exactRecord(definition.templateStructure, TEMPLATE_KEYS, fail)
  // The attached template has to be the one the call named, or the blank one if it named none.
  literal(template.template, args.template ?? 'blank', fail)
  // The digest covers the whole template record, so a changed setting, column or row in it no
  // longer matches.
  literal(hex64(intent.templateStructureDigest, fail), digest(TEMPLATE_DOMAIN, template), fail)
  const width = readColumnWidth(definition.columnWidth)
  // Form is checked before content, so counts, ids and widths are known to be in bounds when the
  // table is compared with the rebuilt one.
  assertTableData(intent.tableData, width)
  checkProviderTableData({ actionId: identifier(intent.actionId), args, template, width }, intent.tableData)
  // A fixed sentence, so the projection cannot carry wording taken from the call.
  literal(readSafeProjection(intent.safeProjection, 'create', 1), '创建表格模式文本节点（草稿）', fail)
  // The cast rests on the checks above and those of the frame. A field added to the interface
  // needs its own check here.
  return intent as unknown as ProviderTableCreateIntent
}
