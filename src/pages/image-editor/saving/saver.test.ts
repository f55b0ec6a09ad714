/*
 * Runs the real editor and saver against a fake port and checks when a request id is reused and
 * when nothing may be sent. Both tests drive the saver through its phases and wait for each one,
 * because saving goes on after `save` has returned.
 */
import { expect, it, vi } from 'vitest'
import { emptyLayer } from '../document/layers.ts'
import { emptyRaster } from '../document/raster.ts'
import { createEditor } from '../editor/create-editor.ts'
import type { EditorPort } from '../frame/port.ts'
import { createSaver } from './saver.ts'

function setUp() {
  const size = { width: 4, height: 4 }
  const artboard = { id: 'a', name: '画板 1', x: 0, y: 0, ...size }
  const document = { artboards: [artboard], layers: [emptyLayer('图层 1', artboard)], files: {} }
  // One artboard and a source lead the saver to `submit`, so the fake port has no batch method.
  const submit = vi.fn<EditorPort['submit']>(async () => {})
  const port = { submit, markDirty: vi.fn(), close: vi.fn() } as unknown as EditorPort
  const scene = { document, layerId: null, onMask: false, artboardId: 'a', selection: null }
  const editor = createEditor({ port, scene, fonts: [] })
  const saver = createSaver({ editor, port, base: emptyRaster(size), input: { hasSource: true } })
  // Replaces the document object, and the saver tells a changed design by that identity.
  const rename = (name: string) =>
    editor.change('重命名', (now) => ({
      ...now,
      document: { ...now.document, layers: now.document.layers.map((layer) => ({ ...layer, name })) },
    }))
  return {
    editor,
    saver,
    submit,
    port,
    rename,
    whenIt: (kind: string) => vi.waitFor(() => expect(saver.phase.getSnapshot().kind).toBe(kind)),
  }
}

it('sends the same design again under the same request, also after a look at it, and a changed one under another', async () => {
  const { saver, submit, port, rename, whenIt } = setUp()
  submit.mockRejectedValue(new Error('画布没有保存。'))
  // Each step runs after a failed save, so the rename comes between the third and the fourth.
  // `leave` must come before the next round, as `save` does nothing outside the editing phase.
  for (const prepare of [saver.leave, saver.leave, () => rename('标题'), saver.leave]) {
    saver.save()
    await whenIt('failed')
    saver.leave()
    prepare()
  }
  const [first, second, third, fourth] = submit.mock.calls.map(([requestId]) => requestId)
  expect([second, third]).toEqual([first, first])
  expect(fourth).not.toBe(first)
  expect(port.close).not.toHaveBeenCalled()
  submit.mockResolvedValue()
  saver.save()
  await vi.waitFor(() => expect(port.close).toHaveBeenCalled())
})

it('saves nothing when the design changes while it is drawn, or could not be opened again', async () => {
  const { editor, saver, submit, rename, whenIt } = setUp()
  saver.save()
  // Changes the document while the first save is still preparing, so the result no longer belongs
  // to what is on screen.
  rename('改动')
  await whenIt('editing')
  editor.change('移动', (now) => ({
    ...now,
    document: { ...now.document, layers: now.document.layers.map((layer) => ({ ...layer, left: 0.5 })) },
  }))
  // The phase becomes `preparing` before `save` returns, so the wait below cannot pass on the
  // earlier `editing`.
  saver.save()
  await whenIt('editing')
  expect(submit).not.toHaveBeenCalled()
})
