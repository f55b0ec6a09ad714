// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from 'vitest'
import { createMaterialGrid, importMaterialFiles, type MaterialImportBridge } from './material-import.ts'

const bridge: MaterialImportBridge = {
  registerDroppedMaterialSource: async () => ({ ok: true, capabilityId: 'capability', fileName: '', sizeBytes: 1 }),
  // The refusal carries no error text, so the importer's own message shows up in the failure.
  importMaterialFile: async ({ fileName }) =>
    fileName === 'bad.mp3' ? { ok: false } : { ok: true, filePath: `/canvas/${fileName}` },
}
const files = (...names: string[]) => names.map((name) => new File(['x'], name))
const origin = { x: 10, y: 20 }

afterEach(() => void vi.useRealTimers())

it('lays media out in threes; a failed file keeps its cell and a document takes none', async () => {
  const answer = await importMaterialFiles(
    files('a.mp3', 'n.txt', 'bad.mp3', 'b.mp3', 'c.mp3'),
    origin,
    '/canvas',
    bridge,
  )
  expect(answer.importFailures).toEqual([{ fileName: 'bad.mp3', message: '素材未能保存到当前画布。' }])
  // The text file is dropped before counting, so the indexes are a 0, bad 1, b 2, c 3. With a cell
  // of 480 by 270 and a gap of 48, b lies at 10 + 2 × 528 = 1066, and c opens the second row at 20
  // + 270 + 48 = 338.
  expect(answer.nodes).toMatchObject([
    { position: origin, data: { kind: 'audio', filePath: '/canvas/a.mp3' } },
    { position: { x: 1066, y: 20 } },
    { position: { x: 10, y: 338 } },
  ])
})

it('starts each row below the tallest file of the one above', () => {
  const place = createMaterialGrid({ x: 0, y: 0 })
  const heights = [270, 850, 270, 270, 100, 100, 270]
  // The second row starts at 850 + 48 = 898. Heights of 100 still count as the default 270, so the
  // third starts at 898 + 270 + 48 = 1216.
  expect(heights.map((height, index) => place(index, { width: 480, height }).y)).toEqual([0, 0, 0, 898, 898, 898, 1216])
})

it('fails every file while the canvas has no folder', async () => {
  // A path of blanks counts as no folder.
  const { importFailures } = await importMaterialFiles(files('a.mp3'), origin, ' ', bridge)
  expect(importFailures).toMatchObject([{ message: '当前画布的素材导入尚未就绪。' }])
})

it('imports a video whose metadata never comes at the default size', async () => {
  // Must precede the import, so that the probe's timeout runs on the fake clock.
  vi.useFakeTimers()
  const importing = importMaterialFiles(files('v.mp4'), origin, '/canvas', bridge)
  await vi.advanceTimersByTimeAsync(4000)
  expect((await importing).nodes).toMatchObject([{ style: { width: 480, height: 270 } }])
})
