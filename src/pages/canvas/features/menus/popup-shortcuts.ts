/*
 * Picks out the few keys that a popup passes on to the canvas, using the canvas's own shortcut
 * mapping for all but Tab.
 */
import { mapCanvasShortcut, type CanvasShortcut, type ShortcutKeyEvent } from '../../document/shortcuts.ts'

export type MenuShortcut = 'history-undo' | 'history-redo' | 'dismiss-and-restore' | 'space-pan'

const HANDED_BACK = new Map<CanvasShortcut | undefined, MenuShortcut>([
  ['undo', 'history-undo'],
  ['redo', 'history-redo'],
  ['space-pan', 'space-pan'],
])

/** The keys that a focused popup hands back to the canvas. */
export function mapPopupCanvasShortcut(event: ShortcutKeyEvent): MenuShortcut | undefined {
  // Shift is not checked, so Shift+Tab dismisses as well.
  if (event.key === 'Tab' && !event.ctrlKey && !event.metaKey && !event.altKey) return 'dismiss-and-restore'
  return HANDED_BACK.get(mapCanvasShortcut(event))
}
