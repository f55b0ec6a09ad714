/*
 * Draws the table editor's grid: a header row, the body rows and columns inside the current
 * window, and one input placed over the active cell. Data and width become metrics, the viewport
 * hook and `windowOf` pick the range to mount from them, and the same metrics place the cells and
 * the input. Presses on cells go to the editor, and the active cell that comes back in `view`
 * makes a layout effect scroll it into sight. The handlers share `scrolledByUser`: the wheel and a
 * press on the shell itself, such as on its scroll bars, set it; keys, presses on cells and the
 * grid's own scrolling clear it.
 */
import {
  type CSSProperties,
  type MouseEvent,
  type RefObject,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
} from 'react'
import { TABLE_HEADER_HEIGHT, TABLE_INSET, TABLE_ROW_NUMBER_WIDTH } from '#shared/canvas/constants.ts'
import { TABLE_FONT_SIZES } from '#shared/canvas/table/metrics.ts'
import type { TableNodeData } from '#shared/canvas/table/types.ts'
import type { Size } from '#shared/canvas/types.ts'
import { useWheelToCanvas } from '#pages/canvas/core/overlay/world-hooks.ts'
import { columnLabel, HEADER_ROW, isSameCell, textAt, type TableCell } from '../model/table-cells.ts'
import { CellInput, type CellInputProps } from './cell-input.tsx'
import { ColumnResizer } from './column-resizer.tsx'
import { useTableEditorViewport } from './use-table-viewport.ts'
import { layOutGrid, scrollToReveal, windowOf } from './virtual-window.ts'

const SCROLLBAR = 8
const CELL_PADDING = 10

export interface TableGridProps extends Omit<CellInputProps, 'place'> {
  readonly shellRef: RefObject<HTMLDivElement | null>
  /** The editor's size over the canvas; null in full screen. */
  readonly frame: Size | null
  /** The width that the columns are to fill. */
  readonly width: number
}

function textStyle({ textSize, textAlign, textMode }: TableNodeData, rowHeight: number, detailMix: number) {
  const fontSize = TABLE_FONT_SIZES[textSize]
  // Rounded up to whole pixels, and the same figure divides the row below, so the line count fits
  // the drawn lines. A font size of 14 gives 21, and 13 gives 20.
  const lineHeight = Math.ceil(fontSize * 1.5)
  // Counts the whole lines that fit between the paddings: a row of 64 with lines of 21 has 44 to
  // fill and shows 2. A row too low for one line still shows one.
  const lines = textMode === 'truncate' ? 1 : Math.max(1, Math.floor((rowHeight - 2 * CELL_PADDING) / lineHeight))
  return { fontSize, lineHeight: `${lineHeight}px`, textAlign, '--cell-lines': lines, '--detail': detailMix }
}

/** Over the canvas the scroll bars lie in the card's margin, so that the cells stay where the card draws them. */
function shellOverCanvas(frame: Size, content: Size): CSSProperties & { readonly scrolls: boolean } {
  const [width, height] = [frame.width - 2 * TABLE_INSET, frame.height - 2 * TABLE_INSET]
  // An excess of up to one pixel counts as fitting, so that fractions in the stretched column
  // widths bring up no scroll bar.
  const [across, down] = [content.width > width + 1, content.height > height + 1]
  return {
    width: width + (down ? SCROLLBAR : 0),
    height: height + (across ? SCROLLBAR : 0),
    overflowX: across ? 'scroll' : 'hidden',
    overflowY: down ? 'scroll' : 'hidden',
    scrolls: across || down,
  }
}

/**
 * `end` is left out: `indexes(2, 5)` gives 2, 3, 4, and equal bounds give an empty list.
 */
const indexes = (start: number, end: number) => Array.from({ length: end - start }, (_, offset) => start + offset)

export function TableGrid({ shellRef, frame, width, ...input }: TableGridProps) {
  const { editor, view, inputRef } = input
  const { data, activeCell, editing, inputEpoch } = view
  // Keep this memoized: the viewport hook measures the shell again whenever the identity of
  // `metrics` changes.
  const metrics = useMemo(() => layOutGrid(data, width), [data, width])
  const viewport = useTableEditorViewport({ editor, shellRef, metrics, frame })
  const mounted = windowOf(metrics, viewport)
  const { columnWidths, rowHeight } = metrics
  // The window counts the header into its height but leaves the row numbers out of its width, so
  // just the width needs an addition here.
  const content = { width: TABLE_ROW_NUMBER_WIDTH + mounted.totalWidth, height: mounted.totalHeight }
  // In full screen the shell gets no inline size and `scrolls` stays true, so the wheel belongs to
  // the grid. Over the canvas, a table that fits whole passes the wheel on to the canvas.
  const { scrolls = true, ...shellStyle } = frame ? shellOverCanvas(frame, content) : {}
  const wheelToCanvas = useWheelToCanvas()
  /** The page also scrolls by itself, to follow the caret; that must not end the editing. */
  const scrolledByUser = useRef(false)
  // Without `preventScroll` the browser would scroll the input into view by itself, in competition
  // with `revealActiveCell`.
  const focusInput = () => inputRef.current?.focus({ preventScroll: true })

  // An effect event, so that it reads the newest cell and metrics without making the layout
  // effects below depend on them.
  const revealActiveCell = useEffectEvent(() => {
    const shell = shellRef.current!
    const { clientWidth, clientHeight, scrollLeft, scrollTop } = shell
    const room = { width: clientWidth - TABLE_ROW_NUMBER_WIDTH, height: clientHeight - TABLE_HEADER_HEIGHT }
    const offset = scrollToReveal(activeCell, metrics, { ...room, scrollLeft, scrollTop })
    // Cleared before scrolling, because the scroll event arrives later and `onScroll` must not
    // take it for the user's.
    scrolledByUser.current = false
    shell.scrollTo(offset.scrollLeft, offset.scrollTop)
  })
  const { rowIndex: activeRow, columnIndex: activeColumn } = activeCell
  // Folds two facts into one dependency: -1 while not editing, otherwise the epoch, so the effect
  // runs when editing starts or ends and at each new epoch.
  const editedEpoch = editing ? inputEpoch : -1
  useLayoutEffect(() => {
    // When editing ends because the user scrolled away, the reveal is skipped; otherwise the grid
    // would jump straight back to the cell.
    if (!scrolledByUser.current || editedEpoch >= 0) revealActiveCell()
  }, [editedEpoch])
  useLayoutEffect(() => revealActiveCell(), [activeRow, activeColumn])

  function onScroll(): void {
    const shell = shellRef.current!
    // Written straight to the element, so the input over a column title follows the scrolling
    // without a render; `activePlace` reads the property as its `top`.
    shell.style.setProperty('--scroll-top', `${shell.scrollTop}px`)
    // Applies in full screen alone. A running composition of an input method is left to finish,
    // since retiring the cell would cut it off.
    const endsEditing = !frame && editing && scrolledByUser.current && !editor.getSession().isComposing()
    if (endsEditing) editor.retireActiveCell()
  }

  // Offsets exist for all columns, not just the mounted ones, so the active cell can be placed
  // even when its column lies outside the window.
  const placeOf = (columnIndex: number) => ({
    left: TABLE_ROW_NUMBER_WIDTH + mounted.columnOffsets[columnIndex]!,
    width: columnWidths[columnIndex],
  })

  const cellProps = (cell: TableCell) => ({
    className: 'canvas-v3-table-cell',
    'aria-colindex': cell.columnIndex + 1,
    'aria-selected': isSameCell(cell, activeCell),
    style: placeOf(cell.columnIndex),
    onPointerDown(event: MouseEvent) {
      event.preventDefault()
      editor.moveTo(cell, false)
      focusInput()
    },
    onDoubleClick: editor.startEditing,
    onContextMenu: ({ clientX: x, clientY: y }: MouseEvent) => editor.setPopover({ name: 'cell-menu', at: { x, y } }),
  })

  // The input is a child of the grid and not of a row, so it stays mounted when its row leaves the
  // window; its place is therefore worked out from the indexes alone.
  function activePlace(): CSSProperties {
    const across = placeOf(activeColumn)
    if (activeRow === HEADER_ROW) return { ...across, top: 'var(--scroll-top, 0px)', minHeight: TABLE_HEADER_HEIGHT }
    // A long text grows towards the middle of the table, where there is room.
    const fromBottom = (data.rows.length - 1 - activeRow) * rowHeight
    const fromTop = TABLE_HEADER_HEIGHT + activeRow * rowHeight
    // With 10 rows of 40, row 8 has 40 below it, less than 80 and less than the 320 above, so its
    // bottom edge is pinned and it grows upwards; row 7 has 80 below and grows down. The second
    // test keeps the first row of a two-row table growing down.
    const growsUp = fromBottom < 2 * rowHeight && fromBottom < activeRow * rowHeight
    return { ...across, minHeight: rowHeight, ...(growsUp ? { bottom: fromBottom } : { top: fromTop }) }
  }

  const columns = indexes(mounted.columnStart, mounted.columnEnd)
  return (
    <div
      ref={shellRef}
      className="canvas-v3-table-shell canvas-v3-editor-scroll"
      style={shellStyle}
      onScroll={onScroll}
      onWheel={(event) => (scrolls ? (scrolledByUser.current = true) : wheelToCanvas(event))}
      onPointerDown={({ target, currentTarget }) => (scrolledByUser.current = target === currentTarget)}
      onKeyDownCapture={() => (scrolledByUser.current = false)}
    >
      <div
        className="canvas-v3-table-grid"
        role="grid"
        aria-label={data.title}
        aria-rowcount={data.rows.length + 1}
        aria-colcount={data.columns.length}
        data-text-mode={data.textMode}
        style={{ ...content, ...textStyle(data, rowHeight, viewport.detailMix) }}
      >
        <div className="canvas-v3-table-header" role="row" aria-rowindex={1}>
          <div className="canvas-v3-table-row-number" />
          {columns.map((columnIndex) => {
            // The resizer gets the width kept in the data, which differs from the drawn one when
            // the columns are stretched.
            const { id, width: storedWidth } = data.columns[columnIndex]!
            const label = columnLabel(data, columnIndex)
            return (
              <div key={id} role="columnheader" {...cellProps({ rowIndex: HEADER_ROW, columnIndex })}>
                <span>{label}</span>
                {data.textMode !== 'auto-fit' && (
                  <ColumnResizer
                    editor={editor}
                    columnId={id}
                    label={label}
                    width={storedWidth}
                    onDragEnd={focusInput}
                  />
                )}
              </div>
            )
          })}
        </div>
        {indexes(mounted.rowStart, mounted.rowEnd).map((rowIndex) => (
          <div
            key={data.rows[rowIndex]!.id}
            className="canvas-v3-table-row"
            role="row"
            aria-rowindex={rowIndex + 2}
            data-active={rowIndex === activeRow}
            style={{ top: TABLE_HEADER_HEIGHT + rowIndex * rowHeight, height: rowHeight }}
          >
            <div className="canvas-v3-table-row-number" aria-hidden>
              {rowIndex + 1}
            </div>
            {columns.map((columnIndex) => (
              <div key={data.columns[columnIndex]!.id} role="gridcell" {...cellProps({ rowIndex, columnIndex })}>
                <span>{textAt(data, { rowIndex, columnIndex })}</span>
              </div>
            ))}
          </div>
        ))}
        <CellInput {...input} place={activePlace()} />
      </div>
    </div>
  )
}
