import { type ClipboardEvent, type CSSProperties, type RefObject, useLayoutEffect } from 'react'
import { MAX_TABLE_COLUMNS, MAX_TABLE_ROWS } from '#shared/canvas/constants.ts'
import { useWorkspace } from '../../use-workspace.ts'
import { columnLabel, HEADER_ROW, parseClipboardGrid, textAt } from '../model/table-cells.ts'
import type { TableEditor, TableEditorView } from '../model/table-editor.ts'
import { createTableEditorKeyHandlers } from './table-editor-handlers.ts'

const CUT_OFF = `表格最多 ${MAX_TABLE_ROWS} 行、${MAX_TABLE_COLUMNS} 列，放不下的内容没有粘贴。`

export interface CellInputProps {
  readonly editor: TableEditor
  readonly view: TableEditorView
  readonly inputRef: RefObject<HTMLTextAreaElement | null>
  readonly place: CSSProperties
  readonly flushAndExit: () => void
}

/**
 * The frame of the active cell, and the one input that keeps the focus as long as the editor is open. While the keys
 * move through the grid it is invisible and holds the cell's text selected, so that copying works and typing, also
 * through an input method, replaces the text from its first key on.
 */
export function CellInput({ editor, view, inputRef, place, flushAndExit }: CellInputProps) {
  const { toasts } = useWorkspace().host
  const { data, activeCell, editing, inputEpoch } = view
  const { onGridKeyDown, onInputKeyDown } = createTableEditorKeyHandlers({ editor, flushAndExit })
  const inHeader = activeCell.rowIndex === HEADER_ROW
  const column = columnLabel(data, activeCell.columnIndex)

  useLayoutEffect(() => {
    const input = inputRef.current!
    const now = editor.getSnapshot()
    input.value = textAt(now.data, now.activeCell)
    input.setSelectionRange(now.editing ? input.value.length : 0, input.value.length)
  }, [editor, inputRef, inputEpoch])

  /** Text without a tab, pasted while typing, is the cell's own, however many lines it has. */
  function onPaste(event: ClipboardEvent): void {
    const text = event.clipboardData.getData('text/plain')
    const isBlock = parseClipboardGrid(text).some((cells) => cells.length > 1)
    if (inHeader || (editing && !isBlock)) return
    event.preventDefault()
    if (!editor.paste(text)) toasts.show({ text: CUT_OFF, tone: 'warning' })
  }

  function keepTextSelected(): void {
    if (!editor.getSnapshot().editing) inputRef.current?.select()
  }

  return (
    <div className="canvas-v3-table-active-cell" data-editing={editing} data-header={inHeader} style={place}>
      <textarea
        ref={inputRef}
        className="canvas-v3-editor-input canvas-v3-editor-scroll"
        aria-label={inHeader ? `${column}列名` : `${column}，第 ${activeCell.rowIndex + 1} 行`}
        spellCheck={false}
        onKeyDown={editing ? onInputKeyDown : onGridKeyDown}
        // Home, End and the like would leave the unseen text unselected.
        onKeyUp={keepTextSelected}
        onInput={(event) => editor.type(event.currentTarget.value)}
        onCompositionStart={() => editor.getSession().beginComposition()}
        onCompositionEnd={editor.endComposition}
        onPaste={onPaste}
      />
    </div>
  )
}
