/**
 * Turns a key press into the name of a canvas command, or undefined when there is none. Modifiers
 * are settled first, then one of two tables is read.
 */
export type CanvasShortcut =
  | 'undo'
  | 'redo'
  | 'copy'
  | 'paste'
  | 'dismiss'
  | 'delete-selection'
  | 'space-pan'
  | 'enter-primary'
  | 'edit-primary'

export type ShortcutKeyEvent = Pick<KeyboardEvent, 'key'> &
  Partial<Pick<KeyboardEvent, 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>>

const WITH_COMMAND_KEY = new Map<string, CanvasShortcut>([
  ['z', 'undo'],
  ['y', 'redo'],
  ['c', 'copy'],
  ['v', 'paste'],
])

const ALONE = new Map<string, CanvasShortcut>([
  ['escape', 'dismiss'],
  ['delete', 'delete-selection'],
  ['backspace', 'delete-selection'],
  ['enter', 'enter-primary'],
  ['f2', 'edit-primary'],
])

/** Control and Command count alike, so that every platform has the same shortcuts. */
export function mapCanvasShortcut(event: ShortcutKeyEvent): CanvasShortcut | undefined {
  const key = event.key.toLowerCase()
  const hasCommandKey = event.ctrlKey || event.metaKey
  if (event.altKey) return undefined
  // Shift leaves just redo, so Shift with Delete does nothing.
  if (event.shiftKey) return hasCommandKey && key === 'z' ? 'redo' : undefined
  if (hasCommandKey) return WITH_COMMAND_KEY.get(key)
  // An input method may report the key as "Process" while the code still says Space.
  const isSpace = event.code === 'Space' || event.key === ' ' || event.key === 'Spacebar'
  return ALONE.get(key) ?? (isSpace ? 'space-pan' : undefined)
}
