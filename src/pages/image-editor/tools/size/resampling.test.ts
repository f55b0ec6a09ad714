/*
 * Enlarges a small picture threefold and checks what becomes of two layers that differ only in
 * their id and in whether they were drawn from a page.
 */
import { expect, it } from 'vitest'
import { layerOfPixels } from '../../document/layers.ts'
import type { PixelLayer } from '../../document/types.ts'
import { createEditor } from '../../editor/create-editor.ts'
import type { EditorPort } from '../../frame/port.ts'
import { resamplePicture } from './resampling.ts'

const port = {
  compute: async (_operation: string, _source: unknown, size: { readonly width: number; readonly height: number }) => ({
    ...size,
    data: new Uint8Array(size.width * size.height * 4).fill(255),
  }),
  markDirty() {},
} as unknown as EditorPort

it('shadows and effects grow with the picture, as far as their limits go', async () => {
  const data = new Uint8Array(10 * 10 * 4).fill(255)
  const plain = layerOfPixels('图层', { width: 10, height: 10, data }, { left: 5, top: 5 })
  const parameters = {
    mode: 'drop',
    offsetX: 4,
    offsetY: 2,
    blur: 6,
    opacity: 1,
    color: '#000000',
    stretch: 1,
  } as const
  // Three times 50 would be 150, so the expected 128 shows that the limit holds.
  const dots = { size: 50, angle: 0, shape: 'round', ink: '#000000', paper: '#ffffff' } as const
  // The shadow starts with a drawn raster so that the expected null proves it was dropped.
  const layer: PixelLayer = {
    ...plain,
    shadow: { parameters, drawn: { raster: plain.raster, left: 4, top: 2 } },
    adjustments: [{ id: 'a', enabled: true, mask: null, adjustment: { kind: 'halftone', parameters: dots } }],
  }
  const drawnFrom = { kind: 'page', file: 'b', region: null } as const
  const document = {
    artboards: [{ id: 'c', name: '画板', x: 0, y: 0, width: 20, height: 20 }],
    layers: [layer, { ...layer, id: 'd', drawnFrom }],
    files: {},
  }
  const scene = { document, layerId: null, onMask: false, artboardId: 'c', selection: null }
  const editor = createEditor({ port, scene, fonts: [] })
  // Both directions grow by 3: left goes from 5 to 15, the shadow's offsets from 4 and 2 to 12 and
  // 6, its blur from 6 to 18.
  await resamplePicture(editor, 3, 3)
  const [pixels, page] = editor.state.getSnapshot().document.layers
  const shadow = { parameters: { offsetX: 12, offsetY: 6, blur: 18 }, drawn: null }
  expect(pixels).toMatchObject({ left: 15, shadow, adjustments: [{ adjustment: { parameters: { size: 128 } } }] })
  // A page keeps its pixels and is only shown larger, with all that counts in them.
  expect(page).toMatchObject({ left: 15, shadow, adjustments: layer.adjustments })
})
