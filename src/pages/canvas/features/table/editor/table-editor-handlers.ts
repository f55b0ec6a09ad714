/*
 * Decides what keys and presses do inside the table editor. Escape and presses are caught on the
 * surface before their target hears of them; other keys go to the handlers of the cell's input,
 * one for moving through the grid and one for typing, and then bubble to `keepKeyFromCanvas`. No
 * state is kept here: the handlers read the editor's snapshot when the event comes, so they can be
 * created anew at every render.
 */
import type { KeyboardEvent, PointerEvent } from 'react'
import { closestValue, closestWith } from '#pages/canvas/engine/interaction/pointer.ts'
import { resolveEditorExit } from '../../editing/editor-exit.ts'
import { isFinishKey, isSaveKey } from '../../editing/editor-keys.ts'
import { nextTabCell } from '../model/table-cells.ts'
import type { TableEditor } from '../model/table-editor.ts'

export const POPOVER_ATTRIBUTE = 'data-canvas-v3-table-editor-popover'
const CONTROL_ATTRIBUTE = 'data-canvas-v3-table-editor-control'
const PRESERVE_CELL_ATTRIBUTE = 'data-canvas-v3-table-editor-preserve-cell'

/** A press on a control ends the editing of the active cell, unless the control lies within `PRESERVE_CELL`. */
export const EDITOR_CONTROL = Object.freeze({ [CONTROL_ATTRIBUTE]: 'true' })
export const PRESERVE_CELL = Object.freeze({ [PRESERVE_CELL_ATTRIBUTE]: 'true' })

const ARROW_STEPS: Readonly<Record<string, readonly [rows: number, columns: number]>> = {
  ArrowLeft: [0, -1],
  ArrowRight: [0, 1],
  ArrowUp: [-1, 0],
  ArrowDown: [1, 0],
}

export interface TableHandlerNeeds {
  readonly editor: TableEditor
  readonly flushAndExit: () => void
  readonly requestGridFocus: () => void
}

/**
 * An input method uses Enter, Tab and Escape for itself, so such keys must not act on the grid.
 * Either the browser's flag or the session's is enough.
 */
const isComposing = (editor: TableEditor, event: KeyboardEvent) =>
  event.nativeEvent.isComposing || editor.getSession().isComposing()

export function handleEscape(
  { editor, flushAndExit, requestGridFocus }: TableHandlerNeeds,
  event: KeyboardEvent,
): void {
  if (event.key !== 'Escape' || isComposing(editor, event)) return
  event.preventDefault()
  event.stopPropagation()
  const popoverOpen = editor.getSnapshot().activePopover !== null
  // When the answer is to close the popover, the editor stays open and the focus returns to the
  // grid, so leaving takes another Escape.
  if (resolveEditorExit({ event: 'escape', popoverOpen }) !== 'close-popover') return flushAndExit()
  editor.setPopover(null)
  requestGridFocus()
}

/**
 * The save key is let through to the handlers outside; other keys stop here, or the canvas would
 * act on them too.
 */
export function keepKeyFromCanvas(event: KeyboardEvent): void {
  if (!isSaveKey(event)) event.stopPropagation()
}

/** Any press within the editor, before its target hears of it. */
export function handlePress(editor: TableEditor, { target }: PointerEvent): void {
  const { activePopover, editing } = editor.getSnapshot()
  if (activePopover && closestValue(target, POPOVER_ATTRIBUTE) !== activePopover.name) editor.setPopover(null)
  if (!editing || !closestWith(target, CONTROL_ATTRIBUTE)) return
  editor.commitEditorValue()
  editor.getSession().endComposition()
  // The text is committed in either case; within `PRESERVE_CELL`, as at the full-screen button,
  // the cell stays active.
  if (!closestWith(target, PRESERVE_CELL_ATTRIBUTE)) editor.retireActiveCell()
}

export function createTableEditorKeyHandlers({ editor, flushAndExit }: Omit<TableHandlerNeeds, 'requestGridFocus'>) {
  type Action = (() => void) | undefined

  function step(rows: number, columns: number, editing: boolean): void {
    const { rowIndex, columnIndex } = editor.getSnapshot().activeCell
    // No bounds are checked here: a step up from row 0 asks for row -1 and leaves the answer to
    // `moveTo`.
    editor.moveTo({ rowIndex: rowIndex + rows, columnIndex: columnIndex + columns }, editing)
  }

  function openMenuAt(input: Element): void {
    const { left: x, bottom: y } = input.getBoundingClientRect()
    editor.setPopover({ name: 'cell-menu', at: { x, y } })
  }

  function commonAction(event: KeyboardEvent): Action {
    const { data, activeCell, editing } = editor.getSnapshot()
    if (isFinishKey(event)) return flushAndExit
    if (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey))
      return () => openMenuAt(event.currentTarget)
    if (event.key === 'Tab') return () => editor.moveTo(nextTabCell(data, activeCell, event.shiftKey), editing)
    return undefined
  }

  function gridAction({ key }: KeyboardEvent): Action {
    // Editor methods are handed over bare and called without a receiver, so they must not rely on
    // `this`.
    if (key === 'Enter' || key === 'F2') return editor.startEditing
    if (key === 'Delete' || key === 'Backspace') return editor.clearActiveCell
    const arrow = ARROW_STEPS[key]
    return arrow && (() => step(...arrow, false))
  }

  function inputAction({ key, altKey, shiftKey, currentTarget }: KeyboardEvent<HTMLTextAreaElement>): Action {
    if (key !== 'Enter') return undefined
    if (!altKey) return () => step(shiftKey ? -1 : 1, 0, true)
    // Left to itself the input does nothing on Alt+Enter on some systems.
    return () => {
      // `setRangeText` fires no input event, so the editor must be told of the new text.
      currentTarget.setRangeText('\n', currentTarget.selectionStart, currentTarget.selectionEnd, 'end')
      editor.type(currentTarget.value)
    }
  }

  const handle = (ownAction: typeof inputAction) => (event: KeyboardEvent<HTMLTextAreaElement>) => {
    // The common keys win over the mode's own. Without an action the default stays, so that plain
    // characters reach the input.
    const action = isComposing(editor, event) ? undefined : (commonAction(event) ?? ownAction(event))
    if (!action) return
    event.preventDefault()
    action()
  }

  return { onGridKeyDown: handle(gridAction), onInputKeyDown: handle(inputAction) }
}
