/*
 * Checks table editing at three levels: the edit session alone, whole canvases with the table
 * editor and the command store, and the pure functions for exporting and for choosing the mounted
 * cells. The canvas tests share a fixture with two tables and an image linked to a row of the
 * first, and they judge results by the scene and the number of undo steps.
 */
import { describe, expect, it, vi } from 'vitest'
import { measureTableBody } from '#shared/canvas/connections/table-ports.ts'
import { MAX_TABLE_COLUMNS, MAX_TABLE_ROWS, TABLE_BODY_TOP, TABLE_ROW_OUTPUT_PREFIX } from '#shared/canvas/constants.ts'
import { readTableContent } from '#shared/canvas/table/table-editing.ts'
import { createBlankTableData } from '#shared/canvas/table/templates.ts'
import type { TableNodeData } from '#shared/canvas/table/types.ts'
import { testEdge, testNode } from '#shared/canvas/testing.ts'
import { createEdgeRoutes } from '../../engine/links/edge-routes.ts'
import { testEditing } from '../editing/testing.ts'
import { computeTableVirtualWindow, MOUNTED_CELL_BUDGET, scrollToReveal } from './editor/virtual-window.ts'
import { HEADER_ROW, parseClipboardGrid } from './model/table-cells.ts'
import type { TableEditorCommand } from './model/table-commands.ts'
import { createTableEditSession } from './model/table-edit-session.ts'
import { exportTableFile } from './model/table-export.ts'

const cell = (rowIndex: number, columnIndex: number) => ({ rowIndex, columnIndex })
/**
 * Shows each row as its cell texts joined by a bar, so an empty row of three columns reads "||".
 */
const linesOf = (table?: TableNodeData) =>
  table?.rows.map(({ cells }) => table.columns.map(({ id }) => cells[id]).join('|'))

describe('an edit session', () => {
  function open(onCommit = vi.fn(() => true)) {
    return { session: createTableEditSession({ initialData: createBlankTableData(), onCommit }), onCommit }
  }

  // A final line break adds no row, while a final tab adds an empty cell. Quoted cells may hold
  // line breaks, and their doubled quotes become single ones. In the last case text follows a
  // closing quote, so the quotes are kept as plain characters, even around "Stop".
  it.each([
    ['', []],
    ['a\tb\r\nc\r\n', [['a', 'b'], ['c']]],
    ['"two\nlines"\t"say ""hi"""\t', [['two\nlines', 'say "hi"', '']]],
    ['"Stop"\t"Go," she said', [['"Stop"', '"Go," she said']]],
  ])('reads the clipboard %j', (text, grid) => expect(parseClipboardGrid(text)).toEqual(grid))

  it('pastes a block, growing the table and blanking what a short row leaves out', () => {
    const { session } = open()
    // Fills row 2 first, so that the second paste has something to blank and something to spare:
    // "a" is a short line in a block two columns wide, which empties the second cell, while "kept"
    // lies outside the block.
    session.pasteClipboard('x\tx\tkept', cell(2, 0))
    expect(session.pasteClipboard('a\nb\tc', cell(2, 0))).toEqual({
      rowStart: 2,
      rowEnd: 4,
      columnStart: 0,
      columnEnd: 2,
    })
    expect(linesOf(session.getData())).toEqual(['||', '||', 'a||kept', 'b|c|'])
    expect(session.getActiveCell()).toEqual(cell(3, 1))
    // The first paste goes to the active cell, which already holds "c", and the second aims at the
    // column titles. Neither changes anything.
    expect([session.pasteClipboard('c'), session.pasteClipboard('t', cell(HEADER_ROW, 0))]).toEqual([null, null])
  })

  it('never grows past the last allowed column', () => {
    const { session } = open()
    // Adds columns until the session answers null at the limit.
    while (session.addColumn());
    expect(session.pasteClipboard('a\tb\tc', cell(0, 999))).toMatchObject({ columnEnd: MAX_TABLE_COLUMNS })
    expect(session.getData().columns).toHaveLength(MAX_TABLE_COLUMNS)
  })

  it('takes only valid settings', () => {
    const { session } = open()
    // One value is not a valid size and the other key is not a setting, so nothing remains to
    // apply.
    expect(session.patchSettings({ textSize: 'huge', title: 'x' } as never)).toBe(false)
    // The valid half of a mixed patch still goes through.
    expect(session.patchSettings({ textSize: 'huge' as never, textAlign: 'center' })).toBe(true)
    expect(session.getData()).toMatchObject({ textSize: 'medium', textAlign: 'center' })
  })

  it('flushes neither during a composition nor twice, and keeps its edits when refused', () => {
    // The first commit is refused and later ones are accepted.
    const { session, onCommit } = open(vi.fn(() => true).mockReturnValueOnce(false))
    session.addRow()
    session.beginComposition()
    expect(session.flush()).toBe(false)
    session.endComposition()
    // In order: the commit is refused, the edits are still there, the second try succeeds, and the
    // closed session refuses the third.
    expect([session.flush(), session.isDirty(), session.flush(), session.flush()]).toEqual([false, true, true, false])
    // Only two flushes reached onCommit; the one during the composition and the one after closing
    // stopped earlier.
    expect([onCommit.mock.calls.length, session.addRow()]).toEqual([2, null])
  })
})

describe('tables on a canvas', () => {
  function canvas() {
    const nodes = [testNode('table', 'a'), testNode('table', 'b', { x: 900 }), testNode('image', 'shot', { y: 900 })]
    // The link starts at the output of row-1 in table a, so it depends on that row's position and
    // existence.
    const editing = testEditing({ nodes, edges: [testEdge('a', 'shot', `${TABLE_ROW_OUTPUT_PREFIX}row-1`)] })
    const { commandStore } = editing.table
    return {
      ...editing,
      lines: (nodeId: string) => linesOf(readTableContent(editing.nodeOf(nodeId))),
      // By default a command is sent with a fresh snapshot; passing an older one makes the request
      // stale.
      send: (command: TableEditorCommand, seen = commandStore.refresh()!) =>
        commandStore.dispatch({ ...seen, command }),
      open(nodeId: string) {
        editing.table.openTableEditor(nodeId)
        return editing.table.getSnapshot().editor!
      },
    }
  }
  type Canvas = ReturnType<typeof canvas>

  // Each entry is a different way for an open editor to end or be written.
  it.each<[string, (canvas: Canvas) => unknown]>([
    ['is closed', ({ table }) => table.closeTableEditor()],
    ['loses the selection', ({ session }) => session.selectNode(null)],
    ['gives way to another', ({ open }) => open('b')],
    ['is flushed for saving', ({ core }) => core.draftFlush.flush()],
    ['goes with the canvas', ({ core }) => core.owned.dispose()],
  ])('writes all that was typed, as one undo step, when the editor %s', (_, leave) => {
    const shown = canvas()
    const editor = shown.open('a')
    // "one" is committed by the move to the next cell, but "two" is still only in the input when
    // the editor is left. Both have to arrive in the same undo step.
    editor.type('one')
    editor.moveTo(cell(1, 1), true)
    editor.type('two')
    leave(shown)
    expect([shown.lines('a'), shown.undoSteps()]).toEqual([['one||', '|two|', '||'], 1])
    expect(shown.reportedDrafts.at(-1)!.nodes[0]!.data).toMatchObject({
      rows: readTableContent(shown.nodeOf('a'))!.rows,
    })
  })

  it('moves the link of a row with the scrolled editor, and back when that closes', () => {
    const { open, table, scene, nodeOf } = canvas()
    const routes = createEdgeRoutes(undefined, table.getPortAnchorOverride)
    const link = [...scene().edgesById.keys()][0]!
    // Routes the links of table a again and gives the height at which the link begins.
    const startOfLink = () => routes.sync(scene(), ['a'], false) && routes.get(link)!.geometry.bezier.start.y
    routes.sync(scene(), [], true)
    const atRest = startOfLink()
    open('a')
    const { width: frameWidth, height: frameHeight } = nodeOf('a').frame
    // row-1 comes last here, so its link has to start at the third row.
    const body = {
      nodeId: 'a',
      frameWidth,
      frameHeight,
      rowHeight: 64,
      rowCount: 3,
      rowIds: ['row-2', 'row-3', 'row-1'],
    }
    const seen = { viewportOffset: 64, viewportHeight: 128, visualScrollTop: 64, rowOutputHandlesEnabled: true }
    table.reportVisibleRowWindow(measureTableBody({ ...body, ...seen }))
    // The third row begins at 2 × 64 = 128. Scrolled by 64 it shows at 64, and half a row height,
    // 32, leads to its middle.
    expect(startOfLink()).toBe(nodeOf('a').frame.y + TABLE_BODY_TOP + 64 + 32)
    table.closeTableEditor()
    // With the editor closed, the reported window no longer counts.
    expect(startOfLink()).toBe(atRest)
  })

  it('goes on editing through saves, as one undo step, and follows the node while it holds no edits', () => {
    const { open, core, lines, undo, redo, undoSteps } = canvas()
    const editor = open('a')
    editor.type('one')
    core.draftFlush.writeAndStay()
    // The input hands over its whole text, so this replaces "one" and does not append to it.
    editor.type('one more')
    core.draftFlush.writeAndStay()
    // Both writes share one undo step, and the editor is still in typing mode after them.
    expect([lines('a')![0], undoSteps(), editor.getSnapshot().editing]).toEqual(['one more||', 1, true])
    // All edits are written by now, so the editor takes over what undo and redo make of the node.
    undo()
    expect(linesOf(editor.getSnapshot().data)![0]).toBe('||')
    redo()
    expect(linesOf(editor.getSnapshot().data)![0]).toBe('one more||')
  })

  it('tells when it had no room for all that was pasted', () => {
    const editor = canvas().open('a')
    // The first block fits into the table. The second has one line more than a table may have
    // rows, so some of it is left out from whichever cell it starts.
    expect(['x\ty\nz', 'x\n'.repeat(MAX_TABLE_ROWS + 1)].map(editor.paste)).toEqual([true, false])
  })

  it('saves nothing of a table while a text is being composed in it', () => {
    const { open, core, lines } = canvas()
    const editor = open('a')
    editor.getSession().beginComposition()
    editor.type('yi')
    // The save names the table as left out and the node keeps its empty row; the text waits in the
    // editor until the composition ends.
    expect([core.draftFlush.writeAndStay().leftOut, lines('a')![0]]).toEqual([['table'], '||'])
    editor.endComposition()
    expect([core.draftFlush.writeAndStay().leftOut, lines('a')![0]]).toEqual([[], 'yi||'])
  })

  it('removes the link of a deleted row and shrinks the node in the same step', async () => {
    const { open, send, table, scene, nodeOf, undo } = canvas()
    const { height } = nodeOf('a').frame
    open('a')
    await send({ kind: 'delete-row' })
    // The deletion is so far only in the edit session, so the scene still has the link.
    expect(scene().edgesById.size).toBe(1)
    table.closeTableEditor()
    // The frame loses the 64 of one row.
    expect([scene().edgesById.size, nodeOf('a').frame.height]).toEqual([0, height - 64])
    // A single undo restores link and height, which shows that they were written together.
    undo()
    expect([scene().edgesById.size, nodeOf('a').frame.height]).toEqual([1, height])
  })

  it('runs commands on the selected table at once, and refuses stale and simultaneous ones', async () => {
    const { session, send, table, lines, revision } = canvas()
    session.selectNode('a')
    const seen = table.commandStore.getSnapshot()!
    // Both are sent before either is awaited. The second takes a fresh snapshot, but is refused
    // because the first is still in flight.
    const [first, second] = [send({ kind: 'add-row' }), send({ kind: 'add-row' })]
    expect([await first, await second]).toEqual([{ status: 'success', revision: revision() }, { status: 'canceled' }])
    // This snapshot has the revision from before the added row.
    expect(await send({ kind: 'add-row' }, seen)).toEqual({ status: 'canceled' })
    // A deletion needs an active row, and a table that is only selected has none to offer.
    expect(await send({ kind: 'delete-row' })).toEqual({ status: 'canceled' })
    // Three rows and a single accepted add-row make four.
    expect(lines('a')).toHaveLength(4)

    // On a selected table this opens the editor, whose active cell then makes deleting possible.
    await send({ kind: 'toggle-fullscreen' })
    expect(table.getSnapshot().fullscreenRequest).toEqual({ id: 1, nodeId: 'a' })
    expect(table.commandStore.getSnapshot()).toMatchObject({ mode: 'editor', state: { canDeleteRow: true } })
  })
})

// Passing undefined selects the default save function, which does not exist in the test
// environment. The last case answers with the final property of the request, the suggested file
// name, so the outcome shows that name; it depends on the order in which the request lists its
// properties.
it.each([
  [undefined, { status: 'error', message: '当前环境不能导出表格' }],
  [async () => ({ ok: false, canceled: true }), { status: 'canceled' }],
  [async () => ({ ok: false, error: '' }), { status: 'error', message: '表格导出失败' }],
  [
    async (request: object) => ({ ok: true, filePath: Object.values(request).at(-1) }),
    { status: 'saved', filePath: '表格.md' },
  ],
])('answers an export (%#)', async (save, outcome) => {
  expect(await exportTableFile(createBlankTableData(), 'markdown', save as never)).toEqual(outcome)
})

describe('the mounted cells', () => {
  // 80 columns of 100 and 1000 rows of 50 make 80,000 cells.
  const grid = { rowCount: 1000, rowHeight: 50, headerHeight: 40, columnWidths: Array<number>(80).fill(100) }

  it('cover the view and its overscan', () => {
    // A width of 250 from 1000 shows columns 10 to 12. One more on each side gives 9 to 13, hence
    // the exclusive end 14. Rows 10 to 13 widen in the same way to 9 to 14.
    const view = { viewportWidth: 250, viewportHeight: 200, scrollLeft: 1000, scrollTop: 540 }
    expect(computeTableVirtualWindow({ ...grid, ...view, overscanRows: 1, overscanColumns: 1 })).toMatchObject({
      columnStart: 9,
      columnEnd: 14,
      rowStart: 9,
      rowEnd: 15,
      coverageTruncated: false,
    })
  })

  it('stay within the budget', () => {
    // The view is larger than the whole grid, so only the budget limits what is mounted.
    const all = computeTableVirtualWindow({
      ...grid,
      viewportWidth: 1e5,
      viewportHeight: 1e5,
      scrollLeft: 0,
      scrollTop: 0,
    })
    expect(all).toMatchObject({ coverageTruncated: true, mountedCellCount: MOUNTED_CELL_BUDGET })
  })

  // The view covers 1000 to 1250 across and 500 to 700 down. Cell 11, 11 lies inside, so nothing
  // moves. Cell 2, 3 lies before it and is aligned to its start, at 300 and 100. Cell 20, 20 lies
  // beyond and is aligned to its end: 2100 - 250 = 1850 and 1050 - 200 = 850.
  it.each([
    [cell(11, 11), [1000, 500]],
    [cell(2, 3), [300, 100]],
    [cell(20, 20), [1850, 850]],
  ])('scroll as little as reveals %j', (target, expected) => {
    const { scrollLeft, scrollTop } = scrollToReveal(target, grid, {
      width: 250,
      height: 200,
      scrollLeft: 1000,
      scrollTop: 500,
    })
    expect([scrollLeft, scrollTop]).toEqual(expected)
  })
})
