/*
 * Checks what a step is charged for, how steps are undone, redone and joined, and when old ones
 * are dropped. The tests share one document with a single layer of 1024 by 1024 pixels, that is 4
 * by 4 tiles, and build their scenes from it.
 */
import { expect, it } from 'vitest'
import { layerOfPixels, updateLayer } from '../document/layers.ts'
import { writeRaster } from '../document/raster.ts'
import type { EditorDocument, PixelLayer } from '../document/types.ts'
import { bytesLeftBehind, EMPTY_HISTORY, type History, stepBack, stepForward, withStep } from './history.ts'

const TILE_BYTES = 256 * 256 * 4
const picture = { width: 1024, height: 1024, data: new Uint8Array(1024 * 1024 * 4).fill(3) }
const layer = layerOfPixels('图片', picture, { left: 0, top: 0 })
const document: EditorDocument = { artboards: [], layers: [layer], files: {} }
const sceneOf = (next: EditorDocument, note = '') => ({ document: next, selection: null, note })

/**
 * Four pixels wide: at left 10 it covers columns 10 to 13 and so touches the first tile only.
 */
const dot = { width: 4, height: 4, data: new Uint8Array(64).fill(200) }
const painted = (old: EditorDocument, left: number) =>
  updateLayer(
    old,
    layer.id,
    (now) => ({ ...now, raster: writeRaster((now as PixelLayer).raster, { left, top: 0 }, dot) }) as PixelLayer,
  )

it('costs only the tiles that a step replaced, and the whole layer when it was deleted', () => {
  const next = painted(document, 10)
  expect(bytesLeftBehind(sceneOf(document), sceneOf(next))).toBe(TILE_BYTES)
  expect(bytesLeftBehind(sceneOf(document), sceneOf({ ...document, layers: [] }))).toBe(16 * TILE_BYTES)
})

it('goes back and forth, forgets what was undone before a new step, and joins steps of one key', () => {
  // The three scenes share one document, so these steps weigh nothing; the notes alone tell them
  // apart.
  const [a, b, c] = [sceneOf(document, 'a'), sceneOf(document, 'b'), sceneOf(document, 'c')]
  let history: History<typeof a> = EMPTY_HISTORY
  history = withStep(history, { label: '一', joins: 'nudge', before: a, after: b })
  history = withStep(history, { label: '二', joins: 'nudge', before: b, after: c })
  expect(history.done).toMatchObject([{ before: a, after: c }])
  const back = stepBack(history)
  expect(stepForward(back)).toEqual(history)
  expect(withStep(back, { label: '三', joins: undefined, before: a, after: b }).undone).toEqual([])
})

it('forgets the oldest steps when they hold too much, and never the last one', () => {
  let history: History<ReturnType<typeof sceneOf>> = EMPTY_HISTORY
  const large = sceneOf(document)
  const empty = sceneOf({ ...document, layers: [] })
  // Each step holds the 16 tiles of the deleted layer, 4 MiB, and 768 / 4 = 192 of them fit. With
  // 199 steps the limit of 200 is not reached, so the bytes alone decide.
  for (let step = 0; step < 199; step++) {
    history = withStep(history, { label: String(step), joins: undefined, before: large, after: empty })
  }
  expect(history.done.length).toBe(192)
  expect(history.done.at(-1)!.label).toBe('198')
})
