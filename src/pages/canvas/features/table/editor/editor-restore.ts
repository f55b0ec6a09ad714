import type { TableCell } from '../model/table-cells.ts'
import type { TableEditor } from '../model/table-editor.ts'
import type { ScrollOffset } from './virtual-window.ts'

/** What the grid must get back when it moves between the canvas and full screen, which makes its elements anew. */
export interface TableEditorRestore {
  readonly status: 'ready' | 'pending'
  readonly viewportRestore: ScrollOffset | null
  readonly selectionRestore: { readonly cell: TableCell; readonly start: number; readonly end: number } | null
}

export function captureTableEditorRestore(
  editor: TableEditor,
  shell: HTMLElement | null,
  input: HTMLTextAreaElement | null,
): TableEditorRestore {
  editor.commitEditorValue()
  if (editor.getSession().isComposing()) return { status: 'pending', viewportRestore: null, selectionRestore: null }
  const cell = editor.getSnapshot().activeCell
  return {
    status: 'ready',
    viewportRestore: shell && { scrollLeft: shell.scrollLeft, scrollTop: shell.scrollTop },
    selectionRestore: input && { cell, start: input.selectionStart, end: input.selectionEnd },
  }
}

export function applyTableEditorRestore(
  { viewportRestore, selectionRestore }: TableEditorRestore,
  shell: HTMLElement | null,
  input: HTMLTextAreaElement | null,
): void {
  // A grid that has scrolled already did so to reveal the active cell.
  if (shell && viewportRestore) {
    shell.scrollLeft ||= viewportRestore.scrollLeft
    shell.scrollTop ||= viewportRestore.scrollTop
  }
  if (selectionRestore) input?.setSelectionRange(selectionRestore.start, selectionRestore.end)
}
