/*
 * Checks the key mapping case by case, mostly where modifiers decide: Shift turns undo into redo,
 * Alt cancels a shortcut, and Space is recognised by its code alone.
 */
import { expect, it } from 'vitest'
import { mapCanvasShortcut } from './shortcuts.ts'

it.each([
  [{ key: 'z', ctrlKey: true }, 'undo'],
  [{ key: 'Z', metaKey: true, shiftKey: true }, 'redo'],
  [{ key: 'y', ctrlKey: true, shiftKey: true }, undefined],
  [{ key: 'z', ctrlKey: true, altKey: true }, undefined],
  [{ key: 'Backspace' }, 'delete-selection'],
  [{ key: 'Delete', shiftKey: true }, undefined],
  [{ key: 'Enter', ctrlKey: true }, undefined],
  [{ key: 'Process', code: 'Space' }, 'space-pan'],
  [{ key: 'c' }, undefined],
])('maps %j to %s', (event, command) => expect(mapCanvasShortcut(event)).toBe(command))
