/*
 * Works out the connection ports of table nodes, one input for the table and one output for each
 * eligible row. Ports come either from the stored node alone or from what a surface measured, in
 * which case they also get a centre in world coordinates. Measurements are normalised by
 * measureTableBody before they serve for anchors. Both ways build port ids with the same prefix,
 * which the link checks compare against.
 */
import { asList, asRecord, atLeast, clamp, trimmedText } from '#shared/kit/values.ts'
import { MAX_TABLE_ROW_PORTS, TABLE_BODY_TOP, TABLE_ROW_OUTPUT_PREFIX, V2_INPUT_HANDLE_ID } from '../constants.ts'
import { isTableNode } from '../nodes/node-types.ts'
import type { RuntimeNode } from '../scene/types.ts'
import { tableRowHeight } from '../table/metrics.ts'
import type { Point } from '../types.ts'

export interface TablePort {
  readonly nodeId: string
  readonly portId: string
  readonly role: 'target' | 'source'
  readonly rowId?: string
  readonly rowHeightWorld?: number
}

export interface AnchoredTablePort extends TablePort {
  readonly centerWorld: Point
}

/** What a table surface measured, in world units. */
export interface TableBodyMetrics {
  readonly bodyTop: number
  readonly frameHeight: number
  readonly frameWidth: number
  readonly nodeId: string
  /** The rows in view are those from `rowStart` up to, not including, `rowEnd`. */
  readonly rowStart: number
  readonly rowEnd: number
  readonly rowHeight: number
  readonly rowIds?: readonly string[]
  readonly rowOutputHandlesEnabled?: boolean
  readonly scrollTop: number
}

/**
 * The raw input of measureTableBody. The viewport's offset and height select the rows in view,
 * while visualScrollTop becomes the scrollTop that shifts the anchors.
 */
export interface MeasuredTableBody extends Omit<TableBodyMetrics, 'bodyTop' | 'rowStart' | 'rowEnd' | 'scrollTop'> {
  readonly bodyTop?: number
  readonly rowCount: number
  readonly viewportOffset: number
  readonly viewportHeight: number
  readonly visualScrollTop: number
}

export function measureTableBody(measured: MeasuredTableBody): TableBodyMetrics {
  const { frameHeight, frameWidth, nodeId, rowCount, rowIds, rowOutputHandlesEnabled } = measured
  const rowHeight = atLeast(1, measured.rowHeight)
  const offset = atLeast(0, measured.viewportOffset)
  // With rows of 44, an offset of 100 and a viewport height of 200, the start is floor(100 / 44) =
  // 2 and the end is ceil(300 / 44) = 7, so rows 2 to 6 are in view, partly visible ones included.
  // The end is clamped to no less than the start, so an offset past the last row gives an empty
  // range.
  const rowStart = clamp(Math.floor(offset / rowHeight), 0, rowCount)
  return Object.freeze({
    bodyTop: atLeast(0, measured.bodyTop, TABLE_BODY_TOP),
    frameHeight,
    frameWidth,
    nodeId,
    rowStart,
    rowEnd: clamp(Math.ceil((offset + atLeast(0, measured.viewportHeight)) / rowHeight), rowStart, rowCount),
    rowHeight,
    ...(rowIds && { rowIds: Object.freeze([...rowIds]) }),
    rowOutputHandlesEnabled,
    scrollTop: atLeast(0, measured.visualScrollTop),
  })
}

/** In row order, trimmed; a row without an id gives an empty text. */
export const tableRowIds = (node: RuntimeNode): string[] =>
  asList(node.content.rows).map((row) => trimmedText(asRecord(row).id))

const targetPort = (nodeId: string): TablePort => ({ nodeId, portId: V2_INPUT_HANDLE_ID, role: 'target' })

const rowPort = (nodeId: string, rowId: string, rowHeightWorld: number): TablePort => ({
  nodeId,
  portId: TABLE_ROW_OUTPUT_PREFIX + rowId,
  role: 'source',
  rowId,
  rowHeightWorld,
})

export function getTablePorts(node: RuntimeNode | undefined): readonly TablePort[] {
  if (!node || !isTableNode(node)) return []
  const rowHeight = tableRowHeight(node.content)
  // Counts whole rows below the header, at least 1 and at most 64. A frame 300 high with rows of
  // 44 leaves 248 below the body top of 52, which fits 5.
  const fitting = clamp(Math.floor((node.frame.height - TABLE_BODY_TOP) / rowHeight), 1, MAX_TABLE_ROW_PORTS)
  // The slice comes before the filter, so a row without an id still takes up one of the fitting
  // places, as it does on screen.
  const rowIds =
    node.content.rowOutputHandlesEnabled === true ? tableRowIds(node).slice(0, fitting).filter(Boolean) : []
  return [targetPort(node.id), ...rowIds.map((rowId) => rowPort(node.id, rowId, rowHeight))].map((port) =>
    Object.freeze(port),
  )
}

/** Only a row that lies wholly inside the body gets a port. */
export function getTablePortAnchors(
  node: RuntimeNode | undefined,
  metrics: TableBodyMetrics,
): readonly AnchoredTablePort[] {
  // Metrics measured for another node give no ports at all, not even the input.
  if (!node || !isTableNode(node) || metrics.nodeId !== node.id) return []
  const { id, frame, content } = node
  const anchor = (port: TablePort, dx: number, dy: number) =>
    Object.freeze({ ...port, centerWorld: Object.freeze({ x: frame.x + dx, y: frame.y + dy }) })
  const frameHeight = atLeast(1, metrics.frameHeight, frame.height)
  const ports = [anchor(targetPort(id), 0, frameHeight / 2)]
  // The measured flag wins over the stored one when present. The input port stays even when row
  // outputs are off.
  if ((metrics.rowOutputHandlesEnabled ?? content.rowOutputHandlesEnabled) !== true) return ports

  const rowHeight = atLeast(1, metrics.rowHeight, tableRowHeight(content))
  const rowIds = metrics.rowIds?.map(trimmedText) ?? tableRowIds(node)
  const start = clamp(Math.floor(metrics.rowStart), 0, rowIds.length)
  // The window is capped at 64 rows from its start, whatever the metrics claim to show.
  const end = Math.min(rowIds.length, start + MAX_TABLE_ROW_PORTS, Math.ceil(metrics.rowEnd))
  for (let index = start; index < end; index += 1) {
    // The top is relative to the node's frame. With a body top of 52, rows of 44 and a scroll of
    // 44, row 0 starts at 8 and is skipped, while row 1 starts at 52 and is anchored at 74.
    const top = metrics.bodyTop + index * rowHeight - metrics.scrollTop
    if (!rowIds[index] || top < metrics.bodyTop || top + rowHeight > frameHeight) continue
    ports.push(
      anchor(rowPort(id, rowIds[index]!, rowHeight), atLeast(1, metrics.frameWidth, frame.width), top + rowHeight / 2),
    )
  }
  return ports
}
