import type { TableNodeData } from '#shared/canvas/table/types.ts'
import type { Point } from '#shared/canvas/types.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import type { EditResult } from '../../editing/edit-result.ts'
import { parseClipboardGrid, type TableCell } from './table-cells.ts'
import { runTableCommand, type TableEditorCommand } from './table-commands.ts'
import type { TableEditSession } from './table-edit-session.ts'

export interface TablePopover {
  readonly name: 'cell-menu'
  /** In the window. */
  readonly at: Point
}

export interface TableEditorView {
  readonly data: TableNodeData
  readonly activeCell: TableCell
  /** The active cell is being typed in; otherwise the keys move through the grid. */
  readonly editing: boolean
  readonly fullscreen: boolean
  readonly activePopover: TablePopover | null
  /** Rises whenever the input is to start again from the active cell's text. */
  readonly inputEpoch: number
}

/** The state of one open table editor. It needs no page: the surface shows it and hands it the user's input. */
export interface TableEditor extends ReadableStore<TableEditorView> {
  readonly key: string
  readonly nodeId: string
  readonly getSession: () => TableEditSession
  readonly moveTo: (cell: TableCell, editing: boolean) => void
  readonly startEditing: () => void
  readonly retireActiveCell: () => void
  /** The input's whole text. Typing in the grid starts editing. */
  readonly type: (text: string) => void
  readonly commitEditorValue: () => void
  readonly clearActiveCell: () => void
  /** False when the table had no room for all of it. */
  readonly paste: (clipboardText: string) => boolean
  /** Shows the result of edits made directly on the session. */
  readonly onMutation: () => void
  readonly setFullscreen: (fullscreen: boolean) => void
  readonly setPopover: (popover: TablePopover | null) => void
  readonly run: (command: TableEditorCommand) => Promise<EditResult>
  /** Lets the keys write again. */
  readonly endComposition: () => void
  /** Writes the edits so far and goes on. False during a composition or when the canvas refuses. */
  readonly flush: () => boolean
  /** Takes the node's content again, unless there are edits to lose. */
  readonly followNode: () => void
}

/** `openSession` gets the one undo step that all writes of this editor belong to. */
export function createTableEditor(
  nodeId: string,
  openSession: (step: string) => TableEditSession | null,
  onUnwritten: () => void = () => {},
): TableEditor | null {
  const key = crypto.randomUUID()
  const firstSession = openSession(key)
  if (!firstSession) return null
  let session = firstSession
  /** What the input holds and the session does not yet. */
  let typed: string | null = null
  const view = createStore<TableEditorView>({
    data: session.getData(),
    activeCell: session.getActiveCell(),
    editing: false,
    fullscreen: false,
    activePopover: null,
    inputEpoch: 0,
  })

  function show(changes: Partial<TableEditorView> = {}): void {
    view.set({ ...view.getSnapshot(), data: session.getData(), activeCell: session.getActiveCell(), ...changes })
    if (session.isDirty()) onUnwritten()
  }

  const restartInput = (editing: boolean) => show({ editing, inputEpoch: view.getSnapshot().inputEpoch + 1 })

  function commitEditorValue(): void {
    if (typed === null) return
    const { rows, columns } = session.getData()
    const { rowIndex, columnIndex } = session.getActiveCell()
    const [row, column] = [rows[rowIndex], columns[columnIndex]!]
    if (row) session.updateCell(row.id, column.id, typed)
    else session.updateColumnTitle(column.id, typed)
    typed = null
    show()
  }

  function moveTo(cell: TableCell, editing: boolean): void {
    commitEditorValue()
    session.endComposition()
    session.setActiveCell(cell)
    restartInput(editing)
  }

  function renewSession(): void {
    const activeCell = session.getActiveCell()
    session = openSession(key) ?? session
    session.setActiveCell(activeCell)
  }

  return Object.freeze<TableEditor>({
    key,
    nodeId,
    getSnapshot: view.getSnapshot,
    subscribe: view.subscribe,
    getSession: () => session,
    moveTo,
    startEditing: () => moveTo(session.getActiveCell(), true),
    retireActiveCell: () => moveTo(session.getActiveCell(), false),
    type(text) {
      typed = text
      onUnwritten()
      if (!view.getSnapshot().editing) show({ editing: true })
    },
    commitEditorValue,
    clearActiveCell() {
      typed = ''
      moveTo(session.getActiveCell(), false)
    },
    paste(clipboardText) {
      commitEditorValue()
      const range = session.pasteClipboard(clipboardText)
      restartInput(false)
      if (!range) return true
      const { rowStart, rowEnd, columnStart, columnEnd } = range
      const grid = parseClipboardGrid(clipboardText)
      return grid.length === rowEnd - rowStart && grid.every(({ length }) => length <= columnEnd - columnStart)
    },
    onMutation: () => show(),
    setFullscreen: (fullscreen) => show({ fullscreen, activePopover: null }),
    setPopover: (activePopover) => show({ activePopover }),
    run: (command) =>
      runTableCommand(
        {
          ...view.getSnapshot(),
          session,
          flushAfterMutation: false,
          commitEditorValue,
          onFullscreenChange: (fullscreen) => show({ fullscreen }),
          onMutation: () => restartInput(false),
        },
        command,
      ),
    endComposition() {
      session.endComposition()
      if (typed !== null) onUnwritten()
    },
    flush() {
      if (session.isComposing()) return false
      commitEditorValue()
      if (!session.isDirty()) return true
      if (!session.flush()) return false
      renewSession()
      show()
      return true
    },
    followNode() {
      if (typed !== null || session.isDirty() || session.isComposing()) return
      renewSession()
      restartInput(view.getSnapshot().editing)
    },
  })
}
