/*
 * Draws the editor of one table node, in place on the canvas or, through a portal, in full screen.
 * The editor store supplies the view, both modes render `TableGrid` with the same refs, and the
 * structure buttons send commands through `onCommand`, after which the focus returns to the cell's
 * input. Switching modes mounts the grid anew, so `toggleFullscreen` first captures scroll and
 * selection and a layout effect puts them back. Leaving goes through `flushAndExit`, which closes
 * the editor only when the flush succeeds.
 */
import { Maximize2, Minimize2, Table2 } from 'lucide-react'
import { type RefObject, useLayoutEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { createPortal } from 'react-dom'
import { TABLE_INSET } from '#shared/canvas/constants.ts'
import { tableFrameSize } from '#shared/canvas/table/metrics.ts'
import { IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { keepInside } from '#pages/ui/events.ts'
import { useStore } from '#pages/ui/use-store.ts'
import { listen } from '#pages/ui/listeners.ts'
import { ownedByEditorOf, useSurfaceOutsideExit } from '../../editing/editor-exit.ts'
import { useScreenPixel } from '#pages/canvas/core/overlay/world-hooks.ts'
import { useWorkspace } from '../../use-workspace.ts'
import { useCore, useNodeElement, useSelected } from '#pages/canvas/core/workspace-context.ts'
import { readTableCommandState, type TableEditorCommand } from '../model/table-commands.ts'
import type { TableEditor } from '../model/table-editor.ts'
import { applyTableEditorRestore, captureTableEditorRestore, type TableEditorRestore } from './editor-restore.ts'
import { CellMenu, STRUCTURE_COMMANDS, StructureButtons } from './structure-controls.tsx'
import { EDITOR_CONTROL, handleEscape, handlePress, keepKeyFromCanvas, PRESERVE_CELL } from './table-editor-handlers.ts'
import { TableGrid } from './table-grid.tsx'
import './table-editor.css'

/** The margins of the full-screen view and its scroll bar. */
const FULLSCREEN_MARGINS = 58
/**
 * Relies on the adding commands standing first in the list.
 */
const ADD_COMMANDS = STRUCTURE_COMMANDS.slice(0, 2)

/**
 * Kept outside the component, as React subscribes anew whenever it is given another function.
 */
const onWindowResize = (resize: () => void) => listen(window, { resize })

/**
 * Lets code outside the editor ask for full screen by leaving a request with this node's id in the
 * table store.
 */
function useFullscreenRequest(editor: TableEditor): void {
  const { table } = useWorkspace().editing
  const request = useSelected(table, ({ fullscreenRequest }) => fullscreenRequest)
  useLayoutEffect(() => {
    if (request?.nodeId !== editor.nodeId) return
    // The typed text is committed first because the switch replaces the input. Consuming the
    // request keeps a later run of the effect from opening full screen again.
    editor.commitEditorValue()
    editor.setFullscreen(true)
    table.consumeFullscreenRequest(request.nodeId, request.id)
  }, [editor, request, table])
}

/**
 * The buttons lie under the table's right corner, away from the canvas's own controls, and under its left one while the
 * right one is out of view. A pan alone does not move them.
 */
function useFooterSide(surfaceRef: RefObject<HTMLElement | null>, tableWidth: number): 'left' | 'right' {
  const { nodeElements, rootRef } = useCore()
  const [side, setSide] = useState<'left' | 'right'>('right')
  useLayoutEffect(() => {
    let frame = 0
    function choose(): void {
      const [table, view] = [surfaceRef.current, rootRef.current]
      if (!table || !view) return
      // With the table's right edge at 900 and the view's at 800 the buttons go left; at 800 they
      // are still on the right.
      setSide(table.getBoundingClientRect().right <= view.getBoundingClientRect().right ? 'right' : 'left')
    }
    choose()
    // The new zoom is drawn in the next frame.
    const stop = nodeElements.subscribeViewportLod(() => {
      // Several changes before the next frame end in one measurement.
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(choose)
    })
    // Cancels the waiting frame too, or it would measure after the effect has ended.
    return () => {
      cancelAnimationFrame(frame)
      stop()
    }
  }, [nodeElements, rootRef, surfaceRef, tableWidth])
  return side
}

export function TableEditorSurface({ editor }: { readonly editor: TableEditor }) {
  const { camera, editing, toolbarRefs } = useWorkspace()
  const { nodeId } = editor
  const view = useStore(editor)
  const { data, activeCell, fullscreen, activePopover } = view
  const surfaceRef = useNodeElement(nodeId, { syncSize: false })
  const shellRef = useRef<HTMLDivElement>(null)
  const inputRef = useRef<HTMLTextAreaElement>(null)
  // Filled by `toggleFullscreen` and emptied by the layout effect below; null when nothing is to
  // be put back.
  const restore = useRef<TableEditorRestore>(null)
  const windowWidth = useSyncExternalStore(onWindowResize, () => innerWidth)
  const frame = useMemo(() => tableFrameSize(data), [data])
  const footerSide = useFooterSide(surfaceRef, frame.width)
  const state = readTableCommandState(editor.getSession(), { activeCell, fullscreen })

  const requestGridFocus = () => inputRef.current?.focus({ preventScroll: true })

  // Answers false and leaves the editor open when the flush does not succeed, so that the text is
  // not lost with it.
  function flushAndExit(): boolean {
    if (!editor.flush()) return false
    editing.table.closeTableEditor(nodeId)
    return true
  }

  function onCommand(command: TableEditorCommand): void {
    editor.setPopover(null)
    void editor.run(command)
    requestGridFocus()
  }

  /** The view follows the table's growth, so that the buttons stay under the pointer. */
  function onFooterCommand(command: TableEditorCommand): void {
    // `run` must have changed the data by the time it returns, since the size is read right after
    // it, while `frame` still holds the size before. A new row of 40 pans by y 40. A new column of
    // 120 pans by x 120 with the buttons under the right corner, and by 0 under the left one,
    // which stays put as the table grows.
    onCommand(command)
    const { width, height } = tableFrameSize(editor.getSnapshot().data)
    camera.panBy({ x: footerSide === 'right' ? width - frame.width : 0, y: height - frame.height })
  }

  function toggleFullscreen(): void {
    const captured = captureTableEditorRestore(editor, shellRef.current, inputRef.current)
    // During a composition nothing has been captured, so the mode stays as it is.
    if (captured.status === 'pending') return
    restore.current = captured
    editor.setFullscreen(!fullscreen)
  }

  // Runs once the grid of the new mode is mounted. The layout effects of children come first, so
  // the selection `CellInput` sets for itself is overwritten by the captured one. At the first
  // mount there is nothing to restore and the input just takes the focus.
  useLayoutEffect(() => {
    inputRef.current?.focus({ preventScroll: true })
    if (restore.current) applyTableEditorRestore(restore.current, shellRef.current, inputRef.current)
    restore.current = null
  }, [fullscreen])
  useFullscreenRequest(editor)
  useScreenPixel(surfaceRef)
  // In full screen only the title bar lies outside, and moving the window is no reason to leave.
  const onExit = () => !fullscreen && flushAndExit()
  useSurfaceOutsideExit({ ownerId: nodeId, surfaceRef, toolbarRef: toolbarRefs.node, onExit })

  const grid = { editor, view, shellRef, inputRef, flushAndExit }
  const summary = (
    <span className="canvas-v3-table-summary">{`${state.rowCount} 行 · ${state.columnCount} 列 · ${state.characterCount} 字`}</span>
  )
  // The wrapper keeps the cell active when its button is pressed, so that its selection can be
  // captured and restored.
  const fullscreenButton = (
    <span {...PRESERVE_CELL}>
      <button type="button" className="canvas-v3-table-button" {...EDITOR_CONTROL} onClick={toggleFullscreen}>
        {fullscreen ? <Minimize2 size={14} aria-hidden /> : <Maximize2 size={14} aria-hidden />}
        {fullscreen ? '退出全屏' : '全屏'}
      </button>
    </span>
  )

  // React events from the portal bubble through the component tree, so the handlers of this div
  // serve the full-screen view too, though its elements lie under the body. The div itself keeps
  // the table's size on the canvas meanwhile.
  return (
    <div
      ref={surfaceRef}
      className="canvas-v3-editor-card canvas-v3-table-editor"
      {...IGNORE_CANVAS_GESTURE}
      data-canvas-v3-node-id={nodeId}
      data-canvas-v3-table-editor={nodeId}
      style={frame}
      onKeyDownCapture={(event) => handleEscape({ editor, flushAndExit, requestGridFocus }, event)}
      onKeyDown={keepKeyFromCanvas}
      onPointerDownCapture={(event) => handlePress(editor, event)}
      // Only what takes keys of its own may take the focus from the cell's input.
      onMouseDown={(event) =>
        (event.target as Element).matches('input, textarea, [role=separator]') || event.preventDefault()
      }
      onDoubleClick={keepInside}
      onPaste={keepInside}
      onContextMenu={(event) => event.preventDefault()}
    >
      {fullscreen ? (
        createPortal(
          <div
            className="canvas-v3-table-fullscreen"
            role="dialog"
            aria-label="全屏编辑表格"
            {...IGNORE_CANVAS_GESTURE}
            {...ownedByEditorOf(nodeId)}
          >
            <header>
              <Table2 size={18} aria-hidden />
              <input
                {...EDITOR_CONTROL}
                aria-label="表格标题"
                placeholder="表格标题"
                spellCheck={false}
                value={data.title}
                onChange={({ target }) => editor.getSession().updateTitle(target.value) && editor.onMutation()}
              />
              {summary}
              <StructureButtons commands={STRUCTURE_COMMANDS} state={state} onCommand={onCommand} />
              {fullscreenButton}
            </header>
            <TableGrid {...grid} frame={null} width={windowWidth - FULLSCREEN_MARGINS} />
            <footer>Enter 编辑 · Tab 下一格 · Alt+Enter 换行 · Esc 完成</footer>
          </div>,
          document.body,
        )
      ) : (
        <>
          <TableGrid {...grid} frame={frame} width={frame.width - 2 * TABLE_INSET} />
          <div className="canvas-v3-table-footer" data-side={footerSide}>
            <StructureButtons commands={ADD_COMMANDS} state={state} onCommand={onFooterCommand} />
            {fullscreenButton}
            {summary}
          </div>
        </>
      )}
      {activePopover && <CellMenu nodeId={nodeId} popover={activePopover} state={state} onCommand={onCommand} />}
    </div>
  )
}
