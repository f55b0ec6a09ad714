/*
 * Checks the text and table helpers and the surface layer without drawing to a screen. Text is
 * measured by a fake font, so the expected cuts can be counted by hand. Nodes go through a test
 * scene first, because the projections take runtime nodes. The surface layer gets a fake surface
 * that only records factors and counts detail paints.
 */
import { Container } from 'pixi.js'
import { describe, expect, it } from 'vitest'
import { projectTextPresentation } from '#shared/canvas/presentation/text-presentations.ts'
import type { TableNodeData } from '#shared/canvas/table/types.ts'
import { testNode, testScene } from '#shared/canvas/testing.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { NONE_HELD_BACK } from '../detail-steps.ts'
import { createSurfaceLayer } from './surface-layer.ts'
import { clipTableCellText, layoutTableSurface, projectTablePresentation } from './table-presentation.ts'
import { countTableCells, tableTexts } from './table-surface.ts'
import { fitSingleLine, fitWrappedText, type TextMeasure } from './text-fitting.ts'
import { skeletonLines } from './text-surface.ts'

const font: TextMeasure = { fontKey: 'test', lineHeight: 10, widthOf: (text) => text.length }
const inScene = (node: CanvasDraftNode) => testScene({ nodes: [node] }).nodesById.get(node.id)!

/**
 * Column ids are the indexes as strings, the same keys that `texts.entries()` yields, so a text
 * lands in the column of its position. A short row simply lacks the later cells.
 */
function tableOf(titles: string[], cells: string[][], settings: Partial<TableNodeData> = {}) {
  const columns = titles.map((title, index) => ({ id: `${index}`, title, width: 132 }))
  const rows = cells.map((texts, index) => ({ id: `r${index}`, cells: Object.fromEntries(texts.entries()) }))
  const node = inScene(testNode('table', 't', { data: { columns, rows, textMode: 'truncate', ...settings } }))
  return { table: projectTablePresentation(node)!, frame: node.frame }
}

describe('text fitting', () => {
  // The forced case gets an ellipsis although it fits. The family emoji is eight units long and is
  // dropped whole rather than split, and a width of 0 still yields the ellipsis.
  it.each([
    ['  a \n b ', 9, false, 'a b'],
    ['a b', 9, true, 'a b…'],
    ['abc defg', 5, false, 'abc…'],
    ['a👨‍👩‍👧b', 6, false, 'a…'],
    ['abc', 0, false, '…'],
  ])('cuts %j to %i', (text, width, forced, fitted) => {
    expect(fitSingleLine(text, width, font, forced)).toBe(fitted)
  })

  // In the Chinese case 点 would still fit in six, but goes down with the comma, which may not
  // begin a line. A height of 5 still gives one line. A control character vanishes, and a final
  // line break does not count as cut text.
  it.each([
    ['one two three', 7, 30, 'one two\nthree'],
    ['a 清晨六点，雾散', 6, 30, 'a 清晨六\n点，雾散'],
    ['abcdefghij', 4, 20, 'abcd\nefg…'],
    ['a\r\n\u0007b\rc', 4, 5, 'a…'],
    ['a\r\n\u0007b\n', 4, 20, 'a\nb'],
  ])('wraps %j into %i by %i', (text, width, height, fitted) => {
    expect(fitWrappedText(text, width, height, font)).toBe(fitted)
  })
})

describe('tables', () => {
  // At limit 5, `abc def` is cut to four characters, loses the trailing space and gains the
  // ellipsis. At limit 1 one character still stays before the ellipsis. Without normalising,
  // spaces are kept and the cut is bare.
  it.each([
    [' a \t b \r\n c\u0001 ', 9, true, 'a b\nc'],
    ['abc def', 5, true, 'abc…'],
    ['abc', 1, true, 'a…'],
    ['a  bcd', 4, false, 'a  b'],
  ])('clips the cell %j to %i', (text, limit, normalize, clipped) => {
    expect(clipTableCellText(text, limit, normalize)).toBe(clipped)
  })

  it('sums up a large table and lays out only the rows that its frame holds', () => {
    const { table, frame } = tableOf(
      [...'abcdefghi'],
      Array.from({ length: 12 }, () => ['x']),
    )
    // The summary keeps six of nine columns and five of twelve rows, which leaves 3 and 7 hidden.
    const summary = { hiddenColumnCount: 3, hiddenRowCount: 7, cells: [], summaryText: '12 行 · 9 列' }
    expect(layoutTableSurface(table, { ...frame, lod: 'summary' })).toMatchObject(summary)
    // The default frame holds eight whole rows. Empty cells count too, since `truncate` mode keeps
    // them.
    expect(layoutTableSurface(table, { ...frame, lod: 'full' }).cells).toHaveLength(8 * 9)
    expect(tableTexts(table, frame).at(-1)?.text).toBe('12 行 · 9 列')
  })

  it('names an untitled column, marks empty cells and cuts long ones', () => {
    const { table, frame } = tableOf(['a', 'b', ''], [['x', '长'.repeat(50)]])
    const texts = tableTexts(table, frame).map(({ text }) => text)
    expect(texts).toEqual(['a', 'b', '字段 3', 'x', expect.stringMatching(/^长+…$/), '—', '1'])
  })

  it('counts the cells that its card has room for', () => {
    // The titles are `x`, so the filter below picks out body cells only: one `a` and otherwise
    // dashes in each row.
    const { table } = tableOf(Array(20).fill('x'), Array(300).fill(['a']))
    const card = { width: 500, height: 400 }
    const drawn = tableTexts(table, card).filter(({ text }) => text === 'a' || text === '—')
    expect(countTableCells(table, card, 'full')).toBe(drawn.length)
  })

  it('in auto-fit draws only cells with text, each in its own row', () => {
    // Two empty rows and an empty first cell come before the only text; its row index must still
    // be 2, not its place among the rows kept.
    const { table, frame } = tableOf(['a', 'b'], [[], [], ['', 'x']], { textMode: 'auto-fit' })
    expect(layoutTableSurface(table, { ...frame, lod: 'full' }).cells).toMatchObject([
      { rowIndex: 2, columnIndex: 1, text: 'x' },
    ])
  })
})

describe('surfaces', () => {
  // An empty text still gets three lines. With the same 540 characters, the lower card cuts the
  // sketch from eight lines to two.
  it.each([
    [0, 200, 3],
    [540, 200, 8],
    [540, 60, 2],
  ])('sketches %i characters in a height of %i as %i lines', (length, height, lines) => {
    const text = projectTextPresentation(inScene(testNode('text', 't', { data: { text: 'x'.repeat(length) } })))!
    expect(skeletonLines(text, { width: 420, height })).toHaveLength(lines)
  })

  it('stay sharp while visible, give way on a dense canvas, and paint no text from afar', () => {
    const factors: number[] = []
    let detailPaints = 0
    const layer = createSurfaceLayer({
      project: () => ({}),
      unavailableCode: 'GONE',
      lowestFactor: 1.5,
      denseLimit: 1,
      createSurface() {
        // Each surface remembers its slot in `factors`; slots follow the order of creation, here a
        // and then b.
        const index = factors.push(1) - 1
        const containers = { root: new Container(), overview: new Container(), detailLayer: new Container() }
        return {
          ...containers,
          paintOverview() {},
          paintDetail: () => (detailPaints += 1),
          setResolution: (factor) => (factors[index] = factor),
        }
      },
    })
    // Runs the frame step and then the quiet step on one view. The string of ids becomes a set of
    // its letters, and the copy keeps later calls from changing an earlier result.
    function look(zoom: number, ids: string, dense = false): number[] {
      const view = { zoom, deviceScaleFactor: 1, visibleNodeIds: new Set(ids), heldBack: NONE_HELD_BACK, dense }
      layer.syncViewportVisibility(view)
      layer.syncViewportQuality(view)
      return [...factors]
    }
    // The far view must be set before the nodes are painted, so that the paints find them visible
    // but too small for text.
    look(0.1, 'ab')
    for (const id of 'ab') {
      const source = inScene(testNode('text', id))
      layer.paint(new Container(), { source, frame: source.frame, selected: id === 'b' })
    }
    expect(detailPaints).toBe(0)
    // Zoom 2.5 rounds up to 4, and zooming out keeps it. On the dense canvas the limit of one goes
    // to the selected b, so a falls to 1.5. Once b is out of view it drops to 1, and a takes the
    // place with 1.5 rounded up to 2.
    expect([look(2.5, 'ab'), look(1, 'ab'), look(1, 'ab', true), look(1, 'a', true)]).toEqual([
      [4, 4],
      [4, 4],
      [1.5, 4],
      [2, 1],
    ])
    // One detail paint for each node: later looks only switch visibility and resolution.
    expect(detailPaints).toBe(2)
  })
})
