// Which cells of a table are mounted, and how the grid scrolls. All in table pixels, without the row numbers.

import {
  TABLE_BODY_TOP,
  TABLE_COLUMN_WIDTH,
  TABLE_HEADER_HEIGHT,
  TABLE_INSET,
  TABLE_ROW_HEIGHTS,
  TABLE_ROW_NUMBER_WIDTH,
} from '#shared/canvas/constants.ts'
import type { SceneViewport } from '#shared/canvas/scene/types.ts'
import { tableFrameSize, tableLayoutMetrics } from '#shared/canvas/table/metrics.ts'
import type { TableNodeData } from '#shared/canvas/table/types.ts'
import type { Frame, Point, Size } from '#shared/canvas/types.ts'
import { atLeast, clamp } from '#shared/kit/values.ts'
import { worldBoundsOf } from '#pages/canvas/engine/frame/boxes.ts'
import { detailAtZoom } from '#pages/canvas/engine/painters/look.ts'
import { HEADER_ROW, type TableCell } from '../model/table-cells.ts'
import type { CellRange } from '../model/table-edit-session.ts'

/**
 * Upper bound for mounted cells, with the header's cells counted in. Twenty columns leave room for
 * 1600 / 20 - 1 = 79 body rows.
 */
export const MOUNTED_CELL_BUDGET = 1600
/**
 * Extra cells mounted on each side beyond the visible ones, so that small movements find them
 * already there.
 */
const OVERSCAN = { rows: 3, columns: 1 }
/** Full screen has room for whole paragraphs: columns widen up to this factor to fill it. */
const LARGEST_FULLSCREEN_STRETCH = 3

export interface GridMetrics {
  readonly rowCount: number
  readonly rowHeight: number
  /**
   * Where it is missing, the window takes the header to be as high as a row.
   */
  readonly headerHeight?: number
  readonly columnWidths: readonly number[]
}

export interface ScrollOffset {
  readonly scrollLeft: number
  readonly scrollTop: number
}

/** The part of the table's content that can be seen. */
export interface TableViewport extends Size, ScrollOffset {
  readonly zoom: number
  /** 0 from so far away that texts are left out. */
  readonly detailMix: number
}

export interface VirtualWindowRequest extends GridMetrics, ScrollOffset {
  readonly viewportWidth: number
  readonly viewportHeight: number
  readonly overscanRows?: number
  readonly overscanColumns?: number
}

/**
 * The range's end indexes are exclusive.
 */
export interface TableVirtualWindow extends CellRange {
  /** The left edge of every column, then the total width. */
  readonly columnOffsets: readonly number[]
  /**
   * Leaves out the row number column, whereas `totalHeight` includes the header.
   */
  readonly totalWidth: number
  readonly totalHeight: number
  readonly mountedCellCount: number
  /**
   * True when the cell budget cut the range short of what the viewport and its overscan asked for.
   */
  readonly coverageTruncated: boolean
}

/** The columns fill `width`. */
export function layOutGrid(data: TableNodeData, width: number): GridMetrics {
  const { columnWidths, rowHeight } = tableLayoutMetrics(data)
  const natural = columnWidths.reduce((sum, each) => sum + each, 0)
  // Columns are never narrowed. For natural widths of 400 in all, room for 1000 stretches them by
  // 2.5, room for 1600 is capped at 3, and room for 300 leaves them as they are, so the grid
  // scrolls.
  const stretch = Math.min(LARGEST_FULLSCREEN_STRETCH, Math.max(1, (width - TABLE_ROW_NUMBER_WIDTH) / natural))
  return {
    columnWidths: columnWidths.map((each) => each * stretch),
    headerHeight: TABLE_HEADER_HEIGHT,
    rowCount: data.rows.length,
    rowHeight,
  }
}

/** The cell that a closed table shows at a point of its frame. */
export function cellOfCard(data: TableNodeData, { x, y }: Point): TableCell | undefined {
  // Uses the width inside the card's margins, so that the columns tested are those of the closed
  // card and not of a full screen layout.
  const { columnWidths, rowCount, rowHeight } = layOutGrid(data, tableFrameSize(data).width - 2 * TABLE_INSET)
  // Everything above the body counts as header at first; the check below then drops points in the
  // margin above it.
  const rowIndex = y < TABLE_BODY_TOP ? HEADER_ROW : Math.floor((y - TABLE_BODY_TOP) / rowHeight)
  let right = TABLE_INSET + TABLE_ROW_NUMBER_WIDTH
  if (x < right || y < TABLE_INSET || rowIndex >= rowCount) return undefined
  // `right` moves along with the search, so the first column whose right edge lies beyond `x`
  // wins. With widths 100 and 150, a point 120 past the row numbers fails at 100 and matches at
  // 250, which is column 1. Right of the last column nothing matches.
  const columnIndex = columnWidths.findIndex((width) => x < (right += width))
  return columnIndex < 0 ? undefined : { rowIndex, columnIndex }
}

const NO_CELLS = { columnStart: 0, columnEnd: 0, rowStart: 0, rowEnd: 0, mountedCellCount: 0, coverageTruncated: false }
const count = (value: unknown, fallback = 0) => Math.floor(atLeast(0, value, fallback))

/**
 * Turns sizes and scroll offsets into the range of cells to mount. Every number is brought into
 * its valid range first, so the arithmetic below needs no further checks.
 */
export function computeTableVirtualWindow(request: VirtualWindowRequest): TableVirtualWindow {
  const rowCount = count(request.rowCount)
  const rowHeight = atLeast(1, request.rowHeight, TABLE_ROW_HEIGHTS.comfortable)
  const headerHeight = atLeast(0, request.headerHeight, rowHeight)
  const [width, height] = [atLeast(0, request.viewportWidth), atLeast(0, request.viewportHeight)]
  const columnCount = request.columnWidths.length
  let totalWidth = 0
  // A running sum that also fills `totalWidth`, so it has to finish before `extent` is built.
  // Widths 100 and 150 give the offsets 0, 100, 250.
  const rightEdges = request.columnWidths.map((each) => (totalWidth += atLeast(1, each, TABLE_COLUMN_WIDTH.default)))
  const extent = { columnOffsets: [0, ...rightEdges], totalWidth, totalHeight: headerHeight + rowCount * rowHeight }
  // With nothing to show the range is empty, yet the extent stays true, so the scrollable size
  // does not collapse.
  if ([rowCount, columnCount, width, height].includes(0)) return { ...NO_CELLS, ...extent }

  // An `x` exactly on an edge belongs to the column on its right: with edges 100 and 250, 99 gives
  // column 0 and 100 gives column 1. Anything past the end gives the last column.
  const columnAt = (x: number) => Math.min(columnCount - 1, rightEdges.findLastIndex((edge) => edge <= x) + 1)
  const extraColumns = count(request.overscanColumns, OVERSCAN.columns)
  const left = atLeast(0, request.scrollLeft)
  const columnStart = Math.max(0, columnAt(left) - extraColumns)
  const wantedColumns = Math.min(columnCount, columnAt(left + width) + 1 + extraColumns) - columnStart

  const extraRows = count(request.overscanRows, OVERSCAN.rows)
  // Converts the offset to body pixels, where row 0 starts at 0. With a header and rows of 40, an
  // offset of 400 and a height of 200, `top` is 360; rows 9 to 13 are in view and the overscan
  // widens that to 6 to 16.
  const top = Math.max(0, atLeast(0, request.scrollTop) - headerHeight)
  // Held at the last row, so an offset past the end, as after rows were deleted, still mounts
  // something.
  const rowStart = clamp(Math.floor(top / rowHeight) - extraRows, 0, rowCount - 1)
  const wantedRows = Math.min(rowCount, Math.ceil((top + height) / rowHeight) + extraRows) - rowStart

  // Capping the columns at half the budget leaves room for the header and one body row even in the
  // widest table.
  const columns = Math.min(wantedColumns, Math.floor(MOUNTED_CELL_BUDGET / 2))
  // The subtracted row is the header. Ten columns allow 160 rows in all, so 159 of the body.
  const rows = Math.min(wantedRows, Math.floor(MOUNTED_CELL_BUDGET / columns) - 1)
  return {
    ...extent,
    columnStart,
    columnEnd: columnStart + columns,
    rowStart,
    rowEnd: rowStart + rows,
    mountedCellCount: columns * (rows + 1),
    coverageTruncated: columns < wantedColumns || rows < wantedRows,
  }
}

/**
 * Both the drawing and `showsSameCells` go through here, so the comparison concerns exactly the
 * range that gets mounted.
 */
export const windowOf = (metrics: GridMetrics, viewport: TableViewport): TableVirtualWindow =>
  computeTableVirtualWindow({ ...metrics, ...viewport, viewportWidth: viewport.width, viewportHeight: viewport.height })

/** Whether the editor can stay as it is drawn. */
export function showsSameCells(metrics: GridMetrics, before: TableViewport, after: TableViewport): boolean {
  const [a, b] = [windowOf(metrics, before), windowOf(metrics, after)]
  const fields = ['columnStart', 'columnEnd', 'rowStart', 'rowEnd', 'coverageTruncated'] as const
  // Detail counts as well, because the grid passes it to its styles while rendering; differences
  // up to 0.01 are ignored.
  return Math.abs(before.detailMix - after.detailMix) <= 0.01 && fields.every((field) => a[field] === b[field])
}

/** What the camera sees of a grid that lies at `frame` in the world and is scrolled inside it. */
export function viewportOverCanvas(camera: SceneViewport, frame: Frame, scroll: ScrollOffset): TableViewport {
  const zoom = Math.max(0.0001, camera.zoom)
  const { minX, minY, maxX, maxY } = worldBoundsOf({ ...camera, zoom })
  // How much of the grid is cut off at the left and top of the screen. For a grid at x 100, 500
  // wide, and a camera that sees 250 to 450, `left` is 150 and the visible width is 350 - 150 =
  // 200.
  const [left, top] = [Math.max(0, minX - frame.x), Math.max(0, minY - frame.y)]
  return {
    scrollLeft: scroll.scrollLeft + left,
    scrollTop: scroll.scrollTop + top,
    width: Math.max(1, Math.min(frame.width, maxX - frame.x) - left),
    height: Math.max(1, Math.min(frame.height, maxY - frame.y) - top),
    zoom,
    detailMix: detailAtZoom(zoom),
  }
}

/** The least scrolling that shows a body cell whole. `view` is the room beside the row numbers and below the header. */
export function scrollToReveal(
  { rowIndex, columnIndex }: TableCell,
  { columnWidths, rowHeight }: GridMetrics,
  view: Size & ScrollOffset,
): ScrollOffset {
  if (rowIndex < 0) return view
  // With room 200 and a row from 240 to 280, offset 0 becomes 80, 300 becomes 240, and 100 stays.
  // The outer `min` decides when the cell is larger than the room: its start is shown.
  const reveal = (offset: number, room: number, start: number, size: number) =>
    Math.min(start, Math.max(offset, start + size - room))
  const left = columnWidths.slice(0, columnIndex).reduce((sum, width) => sum + width, 0)
  return {
    scrollLeft: reveal(view.scrollLeft, view.width, left, columnWidths[columnIndex] ?? 0),
    scrollTop: reveal(view.scrollTop, view.height, rowIndex * rowHeight, rowHeight),
  }
}
