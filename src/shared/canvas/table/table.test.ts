/*
 * Runs the table helpers against one small shared table and a few damaged stored ones. It covers
 * repair, unique ids, adding and removing columns, export to Markdown and CSV, and the move
 * between the text side and the table side of a node. The shared table has been through
 * normalizeTableContent first, so checks by identity or equality start from a value that is
 * already in its final form.
 */
import { expect, it } from 'vitest'
import { defaultNodeFrames } from '../nodes/size-policies.ts'
import { normalizeTextTableMode, readTableNodeRecord } from './content-record.ts'
import { tableFrameSize } from './metrics.ts'
import { normalizeTableContent, normalizeTableData } from './table-data.ts'
import { createTableColumn, removeTableColumns } from './table-editing.ts'
import { formatTableCsv, formatTableMarkdown } from './table-text.ts'
import { createBlankTableData } from './templates.ts'
import { captureTextTableSurface, switchTextTableNodeContent } from './text-table-surface.ts'

const reference = { kind: 'group', groupId: 'g' }
const frame = { x: 1, y: 2, width: 300, height: 200 }
/**
 * The single row carries a pipe, quotes, a line break and a leading equals sign, so one table
 * reaches the escapes of both exports. Column a has an empty title, which the exports show as 字段.
 */
const table = normalizeTableContent({
  title: '表',
  columns: [
    { id: 'a', title: '' },
    { id: 'b', title: 'B' },
  ],
  rows: [{ id: 'r', cells: { a: 'x|"y"\nz', b: '=1+1' } }],
  cellRefs: { r: { a: reference } },
})

it('repairs a stored table and keeps what it does not know', () => {
  const stored = {
    future: 1,
    template: 'shot-list',
    rowDensity: 'huge',
    columns: [{ width: 1000, future: 2 }, { width: '200' }],
    rows: [{ cells: { 'column-1': 5, gone: 'kept' } }],
  }
  // Repair of stored data is stricter than normalizeTableContent: the number 5 becomes an empty
  // cell here, while the next test expects 2 to become '2'. A width of 1000 comes down to 260, and
  // the text '200' is not read as a number but replaced by 132.
  expect(normalizeTableData(stored)).toMatchObject({
    future: 1,
    title: '分镜表',
    rowDensity: 'comfortable',
    rowOutputHandlesEnabled: true,
    columns: [
      { width: 260, future: 2 },
      { width: 132, title: '字段 2' },
    ],
    rows: [{ cells: { 'column-1': '', 'column-2': '', gone: 'kept' } }],
  })
})

it('makes live ids unique without moving an id or losing a cell', () => {
  const content = normalizeTableContent({
    columns: [{}, { id: ' c ' }, { id: 'column-1' }],
    rows: [{ id: 'r', cells: { ' c ': 'one' } }, { id: 'r', cells: { c: 2 } }, { id: 'r-2' }],
    cellRefs: { 'r-2': { ' c ': reference }, gone: { c: reference } },
  })
  // The first column has no id, and column-1 is already held by the third, so the nameless one
  // gives way and becomes column-1-2.
  expect(content.columns.map(({ id }) => id)).toEqual(['column-1-2', 'c', 'column-1'])
  // The repeated r cannot become r-2, because a later row already has that id and the references
  // point to it; it goes on to r-3.
  expect(content.rows.map(({ id, cells }) => [id, cells.c])).toEqual([
    ['r', 'one'],
    ['r-3', '2'],
    ['r-2', ''],
  ])
  expect(content).toMatchObject({ updatedAt: 0, cellRefs: { 'r-2': { c: reference } } })
})

it('removes columns with their cells and references, but never all or unknown ones', () => {
  // A refused request has to return the very same object, which toBe checks by identity.
  for (const ids of [[], ['a', 'a'], ['a', 'b'], ['a', 'z']]) expect(removeTableColumns(table, ids)).toBe(table)
  const narrowed = removeTableColumns(table, ['a'])
  expect(narrowed.rows[0]?.cells).toEqual({ b: '=1+1' })
  // The sole reference sat in column a, so the whole key has to go instead of staying behind as an
  // empty map.
  expect(narrowed).not.toHaveProperty('cellRefs')
})

it('does not give a new column the cells of a vanished one', () => {
  const rows = [{ id: 'r', cells: { 'column-3': 'old', 'column-4': 'old' } }]
  // The table has two columns, so the next id by position would be column-3, and the new column
  // would show 'old'.
  expect(rows[0]?.cells).not.toHaveProperty(createTableColumn({ ...table, rows }).id)
})

it('exports cells so that they stay cells', () => {
  expect(formatTableMarkdown(table)).toBe(
    '# 表\n\n类型：空白表；1 行，2 列\n\n| 字段 | B |\n| --- | --- |\n| x\\|"y"<br>z | =1+1 |',
  )
  // Quotes are doubled inside a quoted field, and =1+1 gets a leading apostrophe so that a
  // spreadsheet reads it as text instead of a formula.
  expect(formatTableCsv(table)).toBe(`字段,B\r\n"x|""y""\nz",'=1+1\r\n`)
})

it('brings a table back from the hidden side of a node, also out of recovery', () => {
  const inactive = captureTextTableSurface({ data: table, frame })!
  // The capture leaves the title out and the switch puts back the one passed in, so equality
  // depends on passing 表 again.
  expect(switchTextTableNodeContent(inactive, 'table', '表')).toEqual({ data: table, frame })
  expect(readTableNodeRecord({ ...inactive, title: '表' })).toBeUndefined()
  expect(readTableNodeRecord({ ...inactive, cellRefs: { r: { a: { ...reference, kind: 'node' } } } })).toBeUndefined()
  const textTableModeRecovery = { rawJson: JSON.stringify({ inactive }) }
  expect(normalizeTextTableMode({ textTableModeRecovery })).toEqual({ textTableMode: { inactive } })
})

it('has the size of a blank table as its default frame', () => {
  // Ties two sizes that are kept apart: a change to the blank template that alters its measured
  // size needs the same change in defaultNodeFrames.
  expect(tableFrameSize(createBlankTableData())).toEqual(defaultNodeFrames.table)
})
