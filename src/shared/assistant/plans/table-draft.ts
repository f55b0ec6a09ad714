/*
 * Checks a new table written as titles and rows, compares it with a saved one, and extends a tool
 * schema so that it takes such a table. clean fails or gives back the object it was handed;
 * matches runs it first, so an invalid draft simply doesn't match. parameters repeats the count
 * and length limits from the constants that clean uses, while the equal width of rows, the byte
 * limit and the ban on control characters are left to clean.
 */
import { exactRecord, list, orNull, refuseBare, text } from '#shared/kit/records.ts'
import { utf8Length } from '#primitives'
import { asList, asRecord, isRecord, type UnknownRecord } from '#shared/kit/values.ts'

const MAX_BYTES = 48 * 1024
const MAX_TITLES = 80
const MAX_ROWS = 100
const MAX_TITLE_LENGTH = 80
const MAX_CELL_LENGTH = 1000
/** Tabs and line breaks may stand in a cell. */
const CONTROL = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/

/** A new table as the model writes it. */
export interface TableDraft {
  readonly titles: readonly string[]
  readonly rows: readonly (readonly string[])[]
}

const fail = refuseBare('ASSISTANT_TABLE_DRAFT_INVALID')

function readText(value: unknown, maxLength: number): string {
  const content = text(value, { maxLength, allowEmpty: true }, fail)
  return CONTROL.test(content) ? fail() : content
}

export function clean(value: unknown): TableDraft {
  const draft = exactRecord(value, ['titles', 'rows'], fail)
  const readTitle = (title: unknown) => (readText(title, MAX_TITLE_LENGTH).trim() === '' ? fail() : title)
  // The number of titles sets the width of the rows: with two titles, a row of one or three cells
  // fails.
  const { length } = list(draft.titles, { min: 1, max: MAX_TITLES }, readTitle, fail)
  const readRow = (row: unknown) =>
    list(row, { min: length, max: length }, (cell) => readText(cell, MAX_CELL_LENGTH), fail)
  list(draft.rows, { min: 1, max: MAX_ROWS }, readRow, fail)
  return utf8Length(JSON.stringify(value)) > MAX_BYTES ? fail() : (value as TableDraft)
}

const areDistinctIds = (items: readonly UnknownRecord[]) =>
  items.every(({ id }) => typeof id === 'string' && id !== '') &&
  new Set(items.map(({ id }) => id)).size === items.length

/** Whether a saved table holds exactly the draft, whatever ids its rows and columns got. */
export function matches(value: unknown, data: unknown): boolean {
  const draft = orNull(() => clean(value))
  const table = asRecord(data)
  const [columns, rows] = [asList(table.columns).map(asRecord), asList(table.rows).map(asRecord)]
  if (!draft || table.kind !== 'table') return false
  // Has to come before the comparisons below, which walk the saved columns and rows: a saved table
  // that lacks the draft's last row would otherwise pass.
  if (columns.length !== draft.titles.length || rows.length !== draft.rows.length) return false
  // Cells are looked up by column id, so two columns sharing an id would read the same cell.
  if (!areDistinctIds(columns) || !areDistinctIds(rows)) return false
  // A draft holds plain text, so a table with cell references contains something the draft
  // doesn't.
  if (Object.keys(asRecord(table.cellRefs)).length > 0) return false
  return (
    columns.every(({ title }, index) => title === draft.titles[index]) &&
    rows.every(({ cells }, rowIndex) => {
      // The key count compared below catches a cell stored under an id that belongs to no column,
      // which the lookup by column would miss.
      const texts = draft.rows[rowIndex]!
      return (
        isRecord(cells) &&
        Object.keys(cells).length === columns.length &&
        columns.every(({ id }, index) => cells[id as string] === texts[index])
      )
    })
  )
}

const ONLY_FOR_OTHERS = ['content', 'aspectRatio', 'configurationRef', 'purpose', 'voiceDescription']

/** The schema of the tool that creates drafts, which also takes a table. */
export function parameters(base: UnknownRecord & { readonly properties: UnknownRecord }): UnknownRecord {
  // The base list of kinds, without table. The second branch of oneOf uses it as it stands, so
  // table fits the first branch alone.
  const kind = asRecord(base.properties.kind)
  // Refuses an object that has even one of the keys. A single required list under not would refuse
  // just those objects that have all the keys together.
  const never = (keys: readonly string[]) => ({ not: { anyOf: keys.map((key) => ({ required: [key] })) } })
  return {
    ...base,
    required: ['kind'],
    properties: {
      ...base.properties,
      content: {
        ...asRecord(base.properties.content),
        description: 'text/image/video/audio的正文或提示词，必填字符串；table不传，表格内容使用titles和rows。',
      },
      kind: { ...kind, enum: [...asList(kind.enum), 'table'] },
      titles: {
        type: 'array',
        minItems: 1,
        maxItems: MAX_TITLES,
        items: { type: 'string', minLength: 1, maxLength: MAX_TITLE_LENGTH },
      },
      rows: {
        type: 'array',
        minItems: 1,
        maxItems: MAX_ROWS,
        items: {
          type: 'array',
          minItems: 1,
          maxItems: MAX_TITLES,
          items: { type: 'string', maxLength: MAX_CELL_LENGTH },
        },
      },
    },
    oneOf: [
      {
        properties: { kind: { const: 'table' } },
        required: ['titles', 'rows'],
        ...never(ONLY_FOR_OTHERS.filter((key) => Object.hasOwn(base.properties, key))),
      },
      { properties: { kind }, required: ['content'], ...never(['titles', 'rows']) },
    ],
  }
}
