/*
 * Drives the prepared editor against a small scene with one image node and one text node, in a
 * root element that starts out empty. The cases call prepare twice where the answer depends on
 * what the previous call left behind.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { testNode, testSession } from '#shared/canvas/testing.ts'
import { createPreparedProductionEditor } from './prepared-editor.ts'

/**
 * The one id in lockedId is refused by canEditNode. The default "" locks neither node.
 */
function preparedOver(lockedId = '') {
  const { session } = testSession({ nodes: [testNode('image', 'picture'), testNode('text', 'note')] })
  const root = document.createElement('div')
  const setUserEditor = vi.fn()
  const canEditNode = (nodeId: string) => nodeId !== lockedId
  const editor = createPreparedProductionEditor({ session, canEditNode, getRoot: () => root, setUserEditor })
  onTestFinished(editor.dispose)

  function layOut(): Element {
    root.innerHTML = `<div class="canvas-v3-production-editor-layer" data-canvas-v3-production-editor="picture">
      <section class="canvas-v3-production-editor"></section></div>`
    const panel = root.querySelector('section')!
    // The editor counts as visible only with a positive width and height, so the box is fixed by
    // hand. Its 620 is what attachments must give back as minWidth.
    panel.getBoundingClientRect = () => new DOMRect(0, 0, 620, 200)
    return panel
  }
  return { editor, layOut, setUserEditor }
}

it('lets a cue pass only once the editor is laid out, and hands the editor over at a press inside it', () => {
  const { editor, layOut, setUserEditor } = preparedOver()
  // The second call fails too, since the id is prepared by then but root holds no layer yet.
  expect([editor.prepare('picture', 'edit-prompt'), editor.prepare('picture', 'edit-prompt')]).toEqual([false, false])
  const panel = layOut()
  expect(editor.prepare('picture', 'edit-prompt')).toBe(true)
  expect(editor.attachments('picture').minWidth).toBe(620)

  editor.onPointerDown(panel)
  expect([setUserEditor.mock.calls, editor.getSnapshot()]).toEqual([[['picture']], ''])
})

it.each([
  ['picture', 'inspect', false],
  ['note', 'edit-prompt', true],
] as const)('closes the prepared editor at a cue for %s to %s', (nodeId, presentation, passesAtOnce) => {
  const { editor } = preparedOver()
  editor.prepare('picture', 'edit-prompt')
  expect([editor.prepare(nodeId, presentation), editor.getSnapshot()]).toEqual([passesAtOnce, ''])
  // The inspect cue is refused once because it had to close the picture's editor, and passes on
  // the repeat. The text node has no production editor to wait for, so its cue passes both times.
  expect(editor.prepare(nodeId, presentation)).toBe(true)
})

it('prepares nothing for a node that may not be edited', () => {
  const { editor } = preparedOver('picture')
  expect([editor.prepare('picture', 'edit-prompt'), editor.getSnapshot()]).toEqual([false, ''])
})
