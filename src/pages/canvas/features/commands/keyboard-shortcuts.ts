/*
 * Turns key events into canvas commands and tells the browser to keep out only when the canvas has
 * used the key. A keydown first passes the filters for a missing controller and for elements with
 * keys of their own, then Control and Ctrl+A, and is then mapped to a named command in one table.
 * Each command answers whether the key was its own, and that answer decides whether the event is
 * consumed. Keyup ends the held modes, zoom with Control and panning with Space, that keydown
 * began.
 */
import { primaryNodeId } from '#shared/canvas/scene/selection.ts'
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { screenToWorld } from '#shared/canvas/scene/viewport.ts'
import { consume } from '#pages/ui/events.ts'
import { mapCanvasShortcut, type CanvasShortcut, type ShortcutKeyEvent } from '../../document/shortcuts.ts'
import { CANVAS_ATTRIBUTES } from '../../engine/constants.ts'
import type { CanvasInputController } from '../../engine/input/canvas-input-controller.ts'
import { closestValue } from '../../engine/interaction/pointer.ts'
import type { WorkspaceSlots } from '../../core/slots.ts'
import type { WorkspaceClipboard } from './clipboard.ts'

export type CanvasKeyEvent = ShortcutKeyEvent &
  Pick<KeyboardEvent, 'target' | 'repeat' | 'preventDefault' | 'stopPropagation'>

export type KeyboardController = Pick<
  CanvasInputController,
  | 'getCurrentPointerWorld'
  | 'dismissTransientInteractions'
  | 'setControlZoomActive'
  | 'activateNodeFromKeyboard'
  | 'interruptExternalViewportNavigation'
  | 'deleteSelection'
  | 'setSpacePanActive'
>

/**
 * The getters are called while a key is handled, not once at creation, so the handlers follow a
 * controller that appears, changes or goes away.
 */
export interface KeyboardShortcutNeeds {
  readonly getSnapshot: () => SceneSnapshot
  readonly getController: () => KeyboardController | null
  readonly clipboard: Pick<WorkspaceClipboard, 'copySelection' | 'pasteAt'>
  readonly slots: Pick<WorkspaceSlots, 'openTableEditor' | 'openTextEditor' | 'activateProductionEditor'>
  readonly runHistory: (step: 'undo' | 'redo') => boolean
  readonly focusCanvas: () => void
}

export interface CanvasKeyboardShortcuts {
  readonly handleKeyDown: (event: CanvasKeyEvent) => void
  readonly handleKeyUp: (event: CanvasKeyEvent) => void
}

/** Fields, editors, popups and a video in full screen have every key to themselves, Escape included. */
const OWN_KEYS =
  'input, textarea, select, video[controls], [contenteditable]:not([contenteditable="false"]), ' +
  '[role="dialog"], [role="menu"], [role="listbox"], [role="grid"], .canvas-v3-production-editor'
/** Enter and Space press these, unless they stand for a node. */
const CONTROLS = `:is(button, a[href], summary):not([${CANVAS_ATTRIBUTES.nodeId}])`

/**
 * closest also tests the element itself. A target that is no Element, such as the document, counts
 * as lying outside.
 */
const liesIn = (target: EventTarget | null, selector: string) =>
  target instanceof Element && target.closest(selector) !== null
const hasTextSelection = () => Boolean(getSelection()?.toString())

export function createCanvasKeyboardShortcuts(needs: KeyboardShortcutNeeds): CanvasKeyboardShortcuts {
  const { getSnapshot, getController, clipboard, slots } = needs

  // Pastes at the pointer, or at the middle of the view when there is no pointer position: a view
  // of 1000 by 600 gives the screen point (500, 300), which is then converted to world
  // coordinates. The clipboard's answer is passed on, so a refused paste leaves the key to the
  // browser.
  function paste(controller: KeyboardController): boolean {
    const { viewport } = getSnapshot()
    const centre = screenToWorld({ x: viewport.width / 2, y: viewport.height / 2 }, viewport)
    return clipboard.pasteAt(controller.getCurrentPointerWorld() ?? centre)
  }

  // Tries the table editor before the text editor, and neither when the primary id is empty.
  // Viewport navigation is interrupted only once an editor has opened.
  function editPrimary(controller: KeyboardController): boolean {
    const nodeId = primaryNodeId(getSnapshot().selection)
    const opened = nodeId !== '' && (slots.openTableEditor(nodeId) || slots.openTextEditor(nodeId))
    if (opened) controller.interruptExternalViewportNavigation(true)
    return opened
  }

  /** Each answers whether the key was the canvas's. */
  type Command = (controller: KeyboardController, event: CanvasKeyEvent) => boolean
  // A held key sends repeats, which are claimed but not run, so holding undo takes back one step.
  // The result of `run` is ignored: an undo that had nothing to do is still kept from the browser.
  const oncePerPress =
    (run: (controller: KeyboardController) => unknown): Command =>
    (controller, { repeat }) => {
      if (!repeat) run(controller)
      return true
    }
  const commands: Record<CanvasShortcut, Command> = {
    // Selected text wins: the answer is false, the event stays untouched and the browser copies
    // the text.
    copy: () => !hasTextSelection() && clipboard.copySelection(),
    paste,
    undo: oncePerPress(() => needs.runHistory('undo')),
    redo: oncePerPress(() => needs.runHistory('redo')),
    'delete-selection': oncePerPress((controller) => controller.deleteSelection()),
    'space-pan': oncePerPress((controller) => controller.setSpacePanActive(true)),
    dismiss(controller) {
      // Focus moves only when something was dismissed; otherwise Escape is left for other
      // listeners.
      const dismissed = controller.dismissTransientInteractions()
      if (dismissed) needs.focusCanvas()
      return dismissed
    },
    'edit-primary': editPrimary,
    'enter-primary': oncePerPress(
      (controller) => editPrimary(controller) || slots.activateProductionEditor(primaryNodeId(getSnapshot().selection)),
    ),
  }

  /** Enter and Space on an element that stands for a node. True when nothing more is to be done. */
  function pressNodeElement(command: CanvasShortcut, controller: KeyboardController, event: CanvasKeyEvent): boolean {
    const nodeId = closestValue(event.target, CANVAS_ATTRIBUTES.nodeId)
    // No node under the key, or one that the controller does not activate, falls back to the
    // ordinary command.
    if (!nodeId || !controller.activateNodeFromKeyboard(nodeId, event.shiftKey === true)) return false
    consume(event)
    // Space ends here, or the canvas would start to pan as well. Enter returns false below, so
    // that enter-primary still runs and can open the table or text editor of the primary node.
    if (command === 'space-pan') return true
    controller.interruptExternalViewportNavigation(true)
    slots.activateProductionEditor(nodeId)
    return false
  }

  function handleKeyDown(event: CanvasKeyEvent): void {
    const controller = getController()
    // This comes before every other test, so that Escape, Delete and even Control in a field do
    // nothing to the canvas.
    if (!controller || liesIn(event.target, OWN_KEYS)) return
    if (event.key === 'Control') return controller.setControlZoomActive(true)
    const command = event.key === 'Escape' ? 'dismiss' : mapCanvasShortcut(event)
    // The browser would select the texts around the canvas, and they would be copied in place of nodes.
    if ((event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'a') return event.preventDefault()
    if (!command) return
    const presses = command === 'enter-primary' || command === 'space-pan'
    // A focused button keeps its native press. The order counts: pressNodeElement has effects and
    // must not run for a control.
    if (presses && (liesIn(event.target, CONTROLS) || pressNodeElement(command, controller, event))) return
    if (commands[command](controller, event)) consume(event)
  }

  function handleKeyUp(event: CanvasKeyEvent): void {
    // Keyup ends zoom and pan without looking at the target first. Focus may have moved into a
    // field while the key was down, and the mode would otherwise stay on.
    if (event.key === 'Control') getController()?.setControlZoomActive(false)
    if (event.code !== 'Space') return
    getController()?.setSpacePanActive(false)
    // Browsers click a focused button when Space is released, so consuming the event there would
    // swallow the click.
    if (!liesIn(event.target, `${OWN_KEYS}, ${CONTROLS}`)) consume(event)
  }

  return Object.freeze({ handleKeyDown, handleKeyUp })
}
