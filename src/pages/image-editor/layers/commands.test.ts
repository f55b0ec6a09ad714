/*
 * Checks that layer commands refuse to touch what they must not, using a real editor whose port
 * has nothing but a fake markDirty. Refusal is proved by identity: the document afterwards is the
 * same object as before.
 */
import { expect, it, vi } from 'vitest'
import { emptyLayer, layerGroup } from '../document/layers.ts'
import { createEditor } from '../editor/create-editor.ts'
import type { EditorPort } from '../frame/port.ts'
import { addMask, applyMask, deleteLayer, mergeDown, mergeGroup, ungroupLayer } from './commands.ts'

it.each(Object.entries({ addMask, applyMask, deleteLayer, mergeDown, mergeGroup, ungroupLayer }))(
  'a locked group stays as it is: %s',
  async (_name, act) => {
    const artboard = { id: 'a', name: '画板 1', x: 0, y: 0, width: 4, height: 4 }
    // Lies under the group, so that mergeDown has something to merge into and the lock is what
    // stops it.
    const below = emptyLayer('图层 1', artboard)
    const group = { ...layerGroup('组 1', [emptyLayer('图层 2', artboard)]), locked: true }
    const document = { artboards: [artboard], layers: [below, group], files: {} }
    const scene = { document, layerId: group.id, onMask: false, artboardId: 'a', selection: null }
    const editor = createEditor({ port: { markDirty: vi.fn() } as unknown as EditorPort, scene, fonts: [] })
    await act(editor, group.id)
    // undo stays null as long as no step was recorded.
    expect(editor.state.getSnapshot()).toMatchObject({ onMask: false, undo: null })
    expect(editor.state.getSnapshot().document).toBe(document)
  },
)

it('a layer is not merged into one that shows only a part of it', async () => {
  const artboard = { id: 'a', name: '画板 1', x: 0, y: 0, width: 4, height: 4 }
  // From the bottom up: merged into the clipped layer, the title would be clipped to the base as
  // well and could lose most of what it shows.
  const [base, clipped, title] = ['底', '剪贴', '标题'].map((name) => emptyLayer(name, artboard))
  const document = { artboards: [artboard], layers: [base!, { ...clipped!, clipping: true }, title!], files: {} }
  const scene = { document, layerId: title!.id, onMask: false, artboardId: 'a', selection: null }
  const editor = createEditor({ port: { markDirty: vi.fn() } as unknown as EditorPort, scene, fonts: [] })
  await mergeDown(editor, title!.id)
  expect(editor.state.getSnapshot().document).toBe(document)
})
