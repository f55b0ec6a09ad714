/*
 * Paints a table card in two looks: a coarse, evenly divided grid for the far view, and a detailed
 * one with column lines, titles, cells and row numbers. For the detailed look, gridOf works out
 * once which columns and rows fit, and both the lines and the texts are placed from that one
 * result, so they agree. Texts are first computed as plain data by tableTexts and then put on
 * labels that the surface keeps in a pool between paints.
 */
import { Container, type Graphics, type Text } from 'pixi.js'
import { TABLE_BODY_TOP, TABLE_HEADER_HEIGHT, TABLE_INSET, TABLE_ROW_NUMBER_WIDTH } from '#shared/canvas/constants.ts'
import { TABLE_FONT_SIZES } from '#shared/canvas/table/metrics.ts'
import type { Size } from '#shared/canvas/types.ts'
import { clamp } from '#shared/kit/values.ts'
import { ANCHOR_OF_ALIGN, createLabel, fontOf, restyle, setRasterFactor, type Font } from '../fonts.ts'
import { COLORS, createDrawing, polyline } from '../look.ts'
import { createSurfaceLayer, type Surface } from './surface-layer.ts'
import {
  fittingRowCount,
  layoutTableSurface,
  projectTablePresentation,
  SUMMARY_COLUMNS,
  SUMMARY_ROWS,
  type TableLevel,
  type TablePresentation,
} from './table-presentation.ts'
import { fitSingleLine, fitWrappedText } from './text-fitting.ts'

/**
 * Taken off both sides of a cell's width, and off the top and bottom of a row when its text wraps.
 */
const CELL_PADDING = 10
/** A column of which less than this lies within the frame is left out. */
const NARROWEST_COLUMN = 48
const DENSE_SHARP_TABLES = 6

interface Grid {
  readonly right: number
  readonly bottom: number
  /** The columns that lie within the frame. */
  readonly columns: readonly { readonly start: number; readonly end: number }[]
  /**
   * Body rows only; the header is not counted.
   */
  readonly rowCount: number
}

export interface TableText {
  /**
   * Already cut or wrapped to its place, so the label can show it as it is.
   */
  readonly text: string
  readonly font: Font
  /**
   * The point the anchor refers to: the text's left end at anchor 0, its centre at 0.5, its right
   * end at 1.
   */
  readonly x: number
  /** The text's middle. */
  readonly y: number
  readonly anchor: number
  readonly alpha: number
}

/** Columns keep their widths; they stretch to fill a wider frame, and a narrower one cuts them off. */
function gridOf(table: TablePresentation, { width, height }: Size): Grid {
  // At least one unit past the inset, so that a very narrow card still gives a frame of positive
  // width.
  const right = Math.max(TABLE_INSET + 1, width - TABLE_INSET)
  let cursor = TABLE_INSET + TABLE_ROW_NUMBER_WIDTH
  // With 600 units free, columns of 100 and 300 are stretched by 1.5 to 150 and 450. If they add
  // up to 800, the ratio of 0.75 is raised to 1 and they keep their widths. Without columns the
  // sum is zero, but then the factor is never applied.
  const stretch = Math.max(1, (right - cursor) / table.columns.reduce((sum, column) => sum + column.width, 0))
  // The start must be read before the end moves the cursor on. The cursor advances by the full
  // width even where the end is cut: with the frame ending at 730, an unstretched column of 100 at
  // 700 keeps 30 and is dropped, and the next one, from 800, gets a negative width and is dropped
  // too.
  const columns = table.columns
    .map((column) => ({ start: cursor, end: Math.min(right, (cursor += column.width * stretch)) }))
    .filter(({ start, end }) => end - start >= NARROWEST_COLUMN)
  const rowCount = Math.min(table.rowCount, fittingRowCount(height, table.rowHeight))
  return { right, bottom: Math.max(TABLE_BODY_TOP + 1, height - TABLE_INSET), columns, rowCount }
}

/** Of a table at this level, those that its card has room for. */
export function countTableCells(table: TablePresentation, card: Size, level: TableLevel): number {
  // The full level counts places in the painted grid, so cells without text count as well.
  if (level === 'full') {
    const { columns, rowCount } = gridOf(table, card)
    return columns.length * rowCount
  }
  const { columns, rows } = layoutTableSurface(table, { ...card, lod: level })
  return columns.length * rows.length
}

function paintOverviewGrid(drawing: Graphics, table: TablePresentation, card: Size): void {
  const layout = layoutTableSurface(table, { ...card, lod: 'summary' })
  // At least one column and one row, so an empty table still gives a grid and nothing is divided
  // by zero.
  const columns = clamp(layout.columns.length, 1, SUMMARY_COLUMNS)
  // One band more than the rows, for the header. Four rows make five equal bands, the header
  // taking the top fifth.
  const bands = clamp(layout.rows.length, 1, SUMMARY_ROWS) + 1
  const [inset, width, height] = [TABLE_INSET, card.width - 2 * TABLE_INSET, card.height - 2 * TABLE_INSET]
  drawing.clear().rect(inset, inset, width, height).fill(COLORS.tableBody)
  drawing.rect(inset, inset, width, height / bands).fill({ color: COLORS.tableHeader, alpha: 0.9 })
  // Starts at 1 because the outline drawn last supplies the outer edges; three columns need two
  // lines between them.
  for (let column = 1; column < columns; column += 1) {
    const x = inset + (width * column) / columns
    polyline(drawing, x, inset, x, inset + height)
  }
  for (let band = 1; band < bands; band += 1) {
    const y = inset + (height * band) / bands
    polyline(drawing, inset, y, inset + width, y)
  }
  // Only the far view shows this grid, so its lines are as wide as they must be to reach a pixel there.
  drawing.rect(inset, inset, width, height).stroke({ color: COLORS.gridLine, alpha: 0.42, width: 4 })
}

function paintDetailGrid(drawing: Graphics, { right, bottom, columns, rowCount }: Grid, rowHeight: number): void {
  const [left, top, color] = [TABLE_INSET, TABLE_INSET, COLORS.gridLine]
  drawing
    .clear()
    .rect(left, top, right - left, bottom - top)
    .fill(COLORS.tableBody)
  drawing.rect(left, top, right - left, TABLE_HEADER_HEIGHT).fill(COLORS.tableHeader)
  // Only the starts are drawn, since a column ends where the next begins; the frame's own edges
  // close the two sides.
  for (const x of [left, ...columns.map(({ start }) => start), right]) polyline(drawing, x, top, x, bottom)
  drawing.stroke({ color, alpha: 0.52, width: 0.8 })
  // One edge more than there are rows: three rows give four edges, and none gives just the one at
  // the top of the body. Edges past the frame are held at its bottom.
  const rowEdges = Array.from({ length: rowCount + 1 }, (_, row) => Math.min(bottom, TABLE_BODY_TOP + row * rowHeight))
  for (const y of [top, ...rowEdges]) polyline(drawing, left, y, right, y)
  drawing.stroke({ color, alpha: 0.58, width: 0.85 })
}

/** Column titles, cells and row numbers, each fitted to its place. */
export function tableTexts(table: TablePresentation, card: Size, grid = gridOf(table, card)): TableText[] {
  const { rowHeight, textAlign: align, textMode } = table
  const layout = layoutTableSurface(table, { ...card, lod: 'full' })
  const size = TABLE_FONT_SIZES[table.textSize]
  // Titles stay at 12 or more even where the cells are set smaller.
  const titleFont = fontOf({ size: Math.max(12, size), weight: '500', align })
  const cellFont = fontOf({ size, align })
  const faintFont = fontOf({ size: 12, color: COLORS.secondaryText })
  const anchor = ANCHOR_OF_ALIGN[align]
  // With rows 40 high, row 2 has its middle 100 below the top of the body.
  const middleOf = (rowIndex: number) => TABLE_BODY_TOP + (rowIndex + 0.5) * rowHeight
  const places = grid.columns.map(({ start, end }) => {
    // A column from 100 to 300 leaves room for 180; its text is then placed at 110, 200 or 290 for
    // an anchor of 0, 0.5 or 1.
    const room = end - start - 2 * CELL_PADDING
    return { room, x: start + CELL_PADDING + room * anchor }
  })

  const titles = places.map(({ room, x }, index) => {
    // A missing title and one of spaces alone both get the numbered name, as the fallback also
    // catches an empty string.
    const text = fitSingleLine(layout.columns[index]?.title.trim() || `字段 ${index + 1}`, room, titleFont)
    return { text, font: titleFont, x, y: TABLE_INSET + TABLE_HEADER_HEIGHT / 2, anchor, alpha: 0.94 }
  })
  const cells = layout.cells.flatMap(({ columnIndex, rowIndex, text }): TableText[] => {
    const place = places[columnIndex]
    // The layout may hold cells that the grid has no place for: those of columns cut off by the
    // frame, and those of rows whose middle is not above its bottom.
    if (!place || middleOf(rowIndex) >= grid.bottom) return []
    const at = { x: place.x, y: middleOf(rowIndex), anchor }
    if (text.trim() === '') return [{ ...at, text: '—', font: faintFont, alpha: 0.34 }]
    // Wrapped text gets the row's height less the padding, so a row of 60 leaves 40 for its lines;
    // at least one line is kept however low the row is.
    const fitted =
      textMode === 'truncate'
        ? fitSingleLine(text, place.room, cellFont)
        : fitWrappedText(text, Math.max(24, place.room), rowHeight - 2 * CELL_PADDING, cellFont)
    return [{ ...at, text: fitted, font: cellFont, alpha: 0.92 }]
  })
  const numberLook = { font: faintFont, x: TABLE_INSET + TABLE_ROW_NUMBER_WIDTH / 2, anchor: 0.5, alpha: 0.6 }
  const numbers = Array.from({ length: grid.rowCount }, (_, row) => ({
    ...numberLook,
    text: `${row + 1}`,
    y: middleOf(row),
  }))
  // The summary appears only if some rows or columns are not shown. It sits below the card's lower
  // edge, flush with the frame's right side.
  const cutOff = grid.rowCount < table.rowCount || places.length < table.columnCount
  const summary = { ...numberLook, text: layout.summaryText, x: grid.right, y: card.height + 14, anchor: 1 }
  return [...titles, ...cells, ...numbers, ...(cutOff ? [summary] : [])]
}

export function createTableNodeSurface(): Surface<TablePresentation> {
  const [overviewGrid, gridLines] = [createDrawing(), createDrawing()]
  // The lines are the first child, so labels added later are drawn over them.
  const detailLayer = new Container<Container>({ children: [gridLines] })
  // Grows to the largest number of texts painted so far and never shrinks.
  const textPool: Text[] = []
  let resolution = 1

  // A slot belongs to a position in the list, not to a cell: one more column moves every later
  // text to another label. Font, anchor, position and visibility are therefore all set anew on
  // each paint.
  function place({ text, font, x, y, anchor, alpha }: TableText, index: number): void {
    const label = (textPool[index] ??= detailLayer.addChild(createLabel(font, { resolution })))
    restyle(label, font)
    label.anchor.set(anchor, 0.5)
    Object.assign(label, { text, x, y, alpha, visible: true })
  }

  return Object.freeze<Surface<TablePresentation>>({
    root: new Container({ label: 'canvas-v3:table-node-surface', children: [overviewGrid, detailLayer] }),
    overview: overviewGrid,
    detailLayer,
    paintOverview: (table, card) => paintOverviewGrid(overviewGrid, table, card),
    paintDetail(table, card) {
      const grid = gridOf(table, card)
      const texts = tableTexts(table, card, grid)
      paintDetailGrid(gridLines, grid, table.rowHeight)
      texts.forEach(place)
      // Labels left over from a longer paint are hidden and kept for reuse; otherwise their old
      // texts would still show.
      for (const unused of textPool.slice(texts.length)) unused.visible = false
    },
    setResolution(factor) {
      // Remembered for labels that are created later; the existing ones are updated right after.
      resolution = factor
      for (const label of textPool) setRasterFactor(label, factor)
    },
  })
}

export const createTableSurfaceLayer = () =>
  createSurfaceLayer({
    project: projectTablePresentation,
    createSurface: createTableNodeSurface,
    unavailableCode: 'CANVAS_V3_TABLE_SURFACE_UNAVAILABLE',
    lowestFactor: 1.5,
    denseLimit: DENSE_SHARP_TABLES,
  })
