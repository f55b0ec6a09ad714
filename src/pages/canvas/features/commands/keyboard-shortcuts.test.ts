/*
 * Drives the handler from createCanvasKeyboardShortcuts with one keydown per row, its needs
 * replaced mostly by stubs that record a name when called. The recorded order and the event's
 * defaultPrevented flag together show which branch a key took. The event starts at an element
 * inside the root and bubbles up to the listener, so the markup of a row decides whether a field,
 * a button or a node receives the key.
 */
import { expect, it } from 'vitest'
import { testNode, testScene } from '#shared/canvas/testing.ts'
import { createCanvasKeyboardShortcuts } from './keyboard-shortcuts.ts'

const NODE_ELEMENT = '<div data-canvas-v3-node-id="note"></div>'

// Each row gives a title, the key, the markup, the calls in order and whether the default is
// prevented. Enter on a node expects 'production' twice: once when the element is pressed, and
// again when enter-primary has found no table or text editor.
it.each<[string, KeyboardEventInit, string, string[], boolean]>([
  ['undo', { key: 'z', ctrlKey: true }, '<div></div>', ['undo'], true],
  ['a held undo', { key: 'z', ctrlKey: true, repeat: true }, '<div></div>', [], true],
  ['paste with nothing copied', { key: 'v', ctrlKey: true }, '<div></div>', ['paste'], false],
  ['Ctrl+A on the canvas', { key: 'a', ctrlKey: true }, '<div></div>', [], true],
  ['Ctrl+A in a field', { key: 'a', ctrlKey: true }, '<textarea></textarea>', [], false],
  ['Delete in a field', { key: 'Delete' }, '<textarea></textarea>', [], false],
  ['Escape with nothing to dismiss', { key: 'Escape' }, '<div></div>', ['dismiss'], false],
  ['Space on the canvas', { key: ' ' }, '<div></div>', ['pan'], true],
  ['Space on a button', { key: ' ' }, '<button></button>', [], false],
  ['Space on a node', { key: ' ' }, NODE_ELEMENT, ['activate'], true],
  ['Enter on a node', { key: 'Enter' }, NODE_ELEMENT, ['activate', 'production', 'table', 'text', 'production'], true],
  ['F2 without an editor', { key: 'F2' }, '<div></div>', ['table', 'text'], false],
])('%s', (_, init, markup, expectedCalls, consumed) => {
  const calls: string[] = []
  // push returns the new length, which is above zero here, so a stub answers with `answer`. False
  // by default, it makes the editors refuse and lets the fallbacks show.
  const call =
    (name: string, answer = false) =>
    () =>
      calls.push(name) > 0 && answer
  const { handleKeyDown } = createCanvasKeyboardShortcuts({
    getSnapshot: () => testScene({ nodes: [{ ...testNode('text', 'note'), selected: true }] }),
    getController: () => ({
      getCurrentPointerWorld: () => null,
      dismissTransientInteractions: call('dismiss'),
      setControlZoomActive: call('zoom'),
      activateNodeFromKeyboard: call('activate', true),
      interruptExternalViewportNavigation() {},
      deleteSelection: call('delete'),
      setSpacePanActive: call('pan'),
    }),
    clipboard: { copySelection: call('copy'), pasteAt: call('paste') },
    slots: {
      openTableEditor: call('table'),
      openTextEditor: call('text'),
      activateProductionEditor: call('production'),
    },
    runHistory: (step) => call(step)(),
    focusCanvas() {},
  })
  const root = Object.assign(document.createElement('div'), { innerHTML: markup })
  root.addEventListener('keydown', handleKeyDown)
  // Without cancelable, defaultPrevented would stay false; without bubbles, the listener on the
  // root would hear nothing.
  const event = new KeyboardEvent('keydown', { ...init, bubbles: true, cancelable: true })
  root.firstElementChild!.dispatchEvent(event)
  expect([calls, event.defaultPrevented]).toEqual([expectedCalls, consumed])
})
