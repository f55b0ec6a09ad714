/*
 * Draws the resize handle of one table column and turns arrow keys and pointer drags into new
 * widths. Both ways start from the `width` property and end in one call to the editor's session. A
 * press stores the starting point, each move computes from it, and the end of the drag clears it.
 */
import { type KeyboardEvent, type PointerEvent, useRef } from 'react'
import { TABLE_COLUMN_WIDTH } from '#shared/canvas/constants.ts'
import { keepInside } from '#pages/ui/events.ts'
import type { TableEditor } from '../model/table-editor.ts'
import { EDITOR_CONTROL } from './table-editor-handlers.ts'

const KEY_STEPS: Readonly<Record<string, number>> = { ArrowLeft: -8, ArrowRight: 8 }

export interface ColumnResizerProps {
  readonly editor: TableEditor
  readonly columnId: string
  readonly label: string
  readonly width: number
  readonly onDragEnd: () => void
}

export function ColumnResizer({ editor, columnId, label, width, onDragEnd }: ColumnResizerProps) {
  const drag = useRef<{ readonly x: number; readonly width: number; readonly zoom: number } | null>(null)

  // The session's answer decides whether the editor hears of a mutation, so a width it turns down
  // causes none.
  function resize(next: number): void {
    if (editor.getSession().updateColumnWidth(columnId, next)) editor.onMutation()
  }

  function onKeyDown(event: KeyboardEvent): void {
    const step = KEY_STEPS[event.key]
    if (!step) return
    event.preventDefault()
    resize(width + step)
  }

  function onPointerDown(event: PointerEvent<HTMLElement>): void {
    const handle = event.currentTarget
    if (event.button !== 0) return
    event.stopPropagation()
    handle.setPointerCapture(event.pointerId)
    // The drawn height over the layout height is the zoom: 60 over 40 is 1.5, so a pointer move of
    // 30 widens the column by 20. A handle without height gives NaN, and 1 stands in.
    drag.current = { x: event.clientX, width, zoom: handle.getBoundingClientRect().height / handle.offsetHeight || 1 }
  }

  function onPointerMove({ clientX }: PointerEvent): void {
    // Measured from the start of the drag, not from the last move, so that errors do not add up.
    if (drag.current) resize(drag.current.width + (clientX - drag.current.x) / drag.current.zoom)
  }

  /** After a drag the keys go back to the grid; after a click they stay here, to resize by steps. */
  function endDrag(): void {
    // Letting go fires more than one of the end events; the cleared ref makes the later ones do
    // nothing.
    if (drag.current && drag.current.width !== width) onDragEnd()
    drag.current = null
  }

  return (
    <div
      className="canvas-v3-table-resizer"
      {...EDITOR_CONTROL}
      role="separator"
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={`调整${label}列宽`}
      aria-valuemin={TABLE_COLUMN_WIDTH.minimum}
      aria-valuemax={TABLE_COLUMN_WIDTH.maximum}
      aria-valuenow={Math.round(width)}
      onKeyDown={onKeyDown}
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onPointerUp={endDrag}
      onPointerCancel={endDrag}
      onLostPointerCapture={endDrag}
      onDoubleClick={keepInside}
    />
  )
}
