/*
 * Measures a table: its column widths, its row height and the frame that holds the grid. The frame
 * size is built from the layout metrics, so both work with the same clamped widths. Missing or
 * malformed fields fall back to defaults and do not fail.
 */
import { asList, asRecord, clamp, isFiniteNumber, isOneOf } from '#shared/kit/values.ts'
import {
  TABLE_BODY_TOP,
  TABLE_COLUMN_WIDTH,
  TABLE_INSET,
  TABLE_ROW_HEIGHTS,
  TABLE_ROW_NUMBER_WIDTH,
} from '../constants.ts'
import type { Size } from '../types.ts'
import { TABLE_ROW_DENSITIES, type TableTextSize } from './types.ts'

// These read any table data, cleaned or not, so that a frame can be measured without copying the cells.

export const TABLE_FONT_SIZES: Readonly<Record<TableTextSize, number>> = Object.freeze({
  small: 12,
  medium: 14,
  large: 16,
  'extra-large': 19,
})

const MINIMUM_FRAME_WIDTH = 320
/** Beyond these the grid scrolls inside its frame. */
const FRAME_LIMITS = { compact: { width: 1440, rows: 8 }, expanded: { width: 2400, rows: 24 } }

export interface TableLayoutMetrics {
  readonly columnWidths: readonly number[]
  readonly rowHeight: number
}

/**
 * Rounding comes before clamping. Anything that is not a finite number gets the default width.
 */
export function clampColumnWidth(width: unknown): number {
  if (!isFiniteNumber(width)) return TABLE_COLUMN_WIDTH.default
  return clamp(Math.round(width), TABLE_COLUMN_WIDTH.minimum, TABLE_COLUMN_WIDTH.maximum)
}

/**
 * An unknown density measures as 'comfortable', the same fallback that tableSettings uses, so raw
 * and cleaned data give equal heights.
 */
export function tableRowHeight(table: unknown): number {
  const { rowDensity } = asRecord(table)
  return TABLE_ROW_HEIGHTS[isOneOf(rowDensity, TABLE_ROW_DENSITIES) ? rowDensity : 'comfortable']
}

export function tableLayoutMetrics(table: unknown): TableLayoutMetrics {
  return {
    columnWidths: asList(asRecord(table).columns).map((column) => clampColumnWidth(asRecord(column).width)),
    rowHeight: tableRowHeight(table),
  }
}

export function tableFrameSize(table: unknown): Size {
  const { displayMode, rows } = asRecord(table)
  const { columnWidths, rowHeight } = tableLayoutMetrics(table)
  const limits = FRAME_LIMITS[displayMode === 'expanded' ? 'expanded' : 'compact']
  // The sum starts from the row number column, which therefore counts even when there are no
  // columns.
  const gridWidth = columnWidths.reduce((sum, width) => sum + width, TABLE_ROW_NUMBER_WIDTH)
  // Rows are clamped by count, not by pixels: a compact table with 40 rows is as tall as one with
  // 8, and an empty table is as tall as one with a single row.
  return {
    width: clamp(gridWidth + 2 * TABLE_INSET, MINIMUM_FRAME_WIDTH, limits.width),
    height: TABLE_BODY_TOP + clamp(asList(rows).length, 1, limits.rows) * rowHeight + TABLE_INSET,
  }
}
