// What painting and dragging cost on a large picture, beside a small one in the same window; and how long a task of the
// editor's frame can get.

import { createRoot } from 'react-dom/client'
import type { Benchmark, Figure } from '#shared/kit/benchmark.ts'
import type { Pixels } from '#shared/extensions/editor/pixels/loop.ts'
import { nextTask } from '#shared/kit/slices.ts'
import { layerOfPixels, updateLayer } from './document/layers.ts'
import { emptyRaster } from './document/raster.ts'
import type { EditorDocument, PixelLayer } from './document/types.ts'
import { EditorPage } from './editor-page.tsx'
import { createEditor, type EditorCore } from './editor/create-editor.ts'
import type { EditorPort } from './frame/port.ts'
import { prepareDesign } from './saving/save-design.ts'
import { createTools } from './tools.ts'
import '../ui/base.css'

/**
 * Moves that are measured in one gesture; the four before them are not counted.
 */
const MOVES = 60
/**
 * In milliseconds, as the durations of the observer are.
 */
const LONGEST_TASK = 100

/** The work of a job is done elsewhere; its result is there from the beginning. */
const portWith = (result: Pixels) =>
  ({
    compute: async () => {
      // Lets a task pass first, so that the caller meets a result that arrives later, as from a
      // real job.
      await nextTask()
      return result
    },
    readBrushes: async () => ({ version: 1, revision: 0, presets: [] }),
    markDirty: () => {},
  }) as unknown as EditorPort

/** Soft colours with fine detail, different on each layer. */
function pixelsOf(side: number, seed: number) {
  // One word for each pixel: 4096 by 4096 takes 64 MiB for a layer.
  const words = new Uint32Array(side * side)
  for (let at = 0; at < words.length; at++) {
    const [x, y] = [at % side, Math.floor(at / side)]
    // For seed 1 at x 9, y 3 this is 1 + 0 + 31 + (27 & 7) = 35.
    const value = ((x >> 3) + (y >> 4) + seed * 31 + ((x * y) & 7)) & 255
    // On a little-endian machine the lowest byte is red: value 35 with seed 1 gives red 20, green
    // 220, blue 35 and full opacity. A seed above 12 would spill over into green; the designs here
    // go up to 9.
    words[at] = (0xff000000 | (value << 16) | ((255 - value) << 8) | (seed * 20)) >>> 0
  }
  return { width: side, height: side, data: new Uint8Array(words.buffer) }
}

function designOf(side: number, layers: number): EditorDocument {
  const artboard = { id: 'a', name: '画板 1', x: 0, y: 0, width: side, height: side }
  const all = Array.from({ length: layers }, (_, seed) =>
    layerOfPixels(`图层 ${seed}`, pixelsOf(side, seed), { left: 0, top: 0 }),
  )
  return { artboards: [artboard], layers: all, files: {} }
}

/** Adds up the script of frames; what follows an event at once is measured around it. */
function meterFrames() {
  // Callbacks asked for while the wrapper stands are timed, those asked for earlier are not.
  // `stop` has to put the native function back before another meter starts, or the two would nest.
  const native = window.requestAnimationFrame
  let spent = 0
  window.requestAnimationFrame = (callback) =>
    native((time) => {
      const start = performance.now()
      callback(time)
      spent += performance.now() - start
    })
  // The array is filled from left to right, so the sum is read before it is set back to 0.
  return { take: () => [spent, (spent = 0)][0]!, stop: () => void (window.requestAnimationFrame = native) }
}

/**
 * Callbacks of a frame run in the order they were asked for, so a frame that the editor requested
 * before this call has run when the promise resolves.
 */
const nextFrame = () => new Promise<void>((resolve) => setTimeout(() => requestAnimationFrame(() => resolve()), 4))
const rest = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))

function openEditor(document: EditorDocument) {
  // The parameter hides the global `document`, which is why the window's is named here.
  const container = window.document.createElement('div')
  window.document.body.replaceChildren(container)
  const [layer] = document.layers
  const scene = { document, layerId: layer!.id, onMask: false, artboardId: 'a', selection: null }
  // The result of a job has the size of the design it is used on: 4096 for a layer wider than
  // 1024, otherwise 1024.
  const port = portWith((layer as PixelLayer).raster.width > 1024 ? pixelsOf(4096, 3) : pixelsOf(1024, 3))
  const editor = createEditor({ port, scene, fonts: [] })
  const root = createRoot(container)
  const nothing = () => {}
  root.render(<EditorPage editor={editor} tools={createTools()} save={nothing} copy={nothing} paste={nothing} />)
  return { editor, close: () => root.unmount() }
}

/** The mean script of one pointer move, with the frames that it causes. */
async function costOfGesture(editor: EditorCore, toolId: string): Promise<number> {
  editor.toolId.set(toolId)
  // Work that follows the change of tool must not fall into the measurement.
  await rest(600)
  const stage = document.querySelector('.editor-stage')!
  const meter = meterFrames()
  // Steps of 4 pixels to the right on a wave 60 high: step 5 lies at x 440, step 64 at 676.
  const at = (step: number) => ({ clientX: 420 + step * 4, clientY: 360 + Math.sin(step / 6) * 60 })
  const send = (type: string, step: number) =>
    stage.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerId: 1, button: 0, buttons: 1, ...at(step) }))
  send('pointerdown', 0)
  // The first moves put aside what does not change during the gesture.
  for (let step = 1; step < 5; step++) {
    send('pointermove', step)
    await nextFrame()
  }
  // Throws away the frames of the first moves.
  meter.take()
  let script = 0
  for (let step = 5; step < 5 + MOVES; step++) {
    // `dispatchEvent` runs the listeners before it returns, and the two awaits let work queued in
    // promises follow. Waiting for the frame stays outside, as only its script counts and the
    // meter adds that at the end.
    const start = performance.now()
    send('pointermove', step)
    await Promise.resolve()
    await Promise.resolve()
    script += performance.now() - start
    await nextFrame()
  }
  script += meter.take()
  meter.stop()
  send('pointerup', 5 + MOVES)
  // The end of the gesture is no part of the mean, but it has to be over before the next one
  // begins.
  await rest(400)
  return script / MOVES
}

/**
 * Browsers report long tasks only from 50 ms on, so 0 means that no task reached that.
 */
async function longestTask(work: () => Promise<unknown>): Promise<number> {
  let longest = 0
  const observer = new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) longest = Math.max(longest, duration)
  })
  observer.observe({ entryTypes: ['longtask'] })
  await work()
  // Entries arrive some time after their task, and those not yet delivered are lost on
  // `disconnect`.
  await rest(200)
  observer.disconnect()
  return longest
}

/**
 * Twelve previews, with clarity from 0 to 55. Each starts from the same document and not from the
 * preview before it, and none becomes an undo step.
 */
async function moveSlider(editor: EditorCore): Promise<void> {
  const { document } = editor.state.getSnapshot()
  const [layer] = document.layers
  const withClarity = (clarity: number) =>
    updateLayer(document, layer!.id, (now) => ({ ...(now as PixelLayer), adjustments: [developing(clarity)] }))
  for (let clarity = 0; clarity < 60; clarity += 5) {
    editor.preview(withClarity(clarity))
    await rest(50)
  }
  // Puts the document of the state back on the stage for the next task.
  editor.preview(null)
}

/**
 * Every other parameter stands at 0, so that clarity alone changes the pixels.
 */
function developing(clarity: number): PixelLayer['adjustments'][number] {
  const others = [
    'temperature',
    'tint',
    'exposure',
    'contrast',
    'highlights',
    'shadows',
    'whites',
    'blacks',
    'texture',
    'dehaze',
    'vibrance',
    'saturation',
  ]
  const parameters = { ...Object.fromEntries(others.map((name) => [name, 0])), clarity } as never
  return { id: 'develop', enabled: true, mask: null, adjustment: { kind: 'photoDevelop', parameters } }
}

async function applyAndSave(editor: EditorCore): Promise<void> {
  editor.change('调整', ({ document, ...scene }) => {
    const change = (now: unknown) => ({ ...(now as PixelLayer), adjustments: [developing(30)] })
    return { ...scene, document: updateLayer(document, document.layers[0]!.id, change) }
  })
  // Read after the change, so that what is saved has the new adjustment on its first layer.
  const { document } = editor.state.getSnapshot()
  const shown = { ...document, layers: document.layers.slice(0, 3) }
  await prepareDesign(shown, shown.artboards, {
    rendering: editor.rendering,
    base: emptyRaster({ width: 1, height: 1 }),
  })
}

const benchmark: Benchmark = async () => {
  // Made-up events have no pointer that could be captured.
  Element.prototype.setPointerCapture = () => {}
  // The small editor is measured and closed before the large one opens: only one stage may be on
  // the page, since the gesture takes the first it finds.
  const small = openEditor(designOf(1024, 1))
  await rest(1500)
  const baseline = {
    brush: await costOfGesture(small.editor, 'brush'),
    move: await costOfGesture(small.editor, 'move'),
  }
  small.close()

  const { editor, close } = openEditor(designOf(4096, 10))
  // The first drawing of ten large layers should be done before anything is measured.
  await rest(4000)
  const figures: Figure[] = []
  // The tasks run one after the other, so a long task is counted for the work that caused it.
  const task = async (name: string, work: () => Promise<unknown>) =>
    figures.push({ name, value: await longestTask(work), baseline: LONGEST_TASK, limit: 1 })
  // Filled within the tasks below: one run of a gesture gives both its mean cost and its longest
  // task.
  let [brush, move] = [0, 0]
  await task(
    'image editor: longest task while painting on 4096²',
    async () => (brush = await costOfGesture(editor, 'brush')),
  )
  await task(
    'image editor: longest task while dragging a layer',
    async () => (move = await costOfGesture(editor, 'move')),
  )
  await task('image editor: longest task while a slider moves', () => moveSlider(editor))
  await task('image editor: longest task while a job is applied and saved', () => applyAndSave(editor))
  close()
  return [
    { name: 'image editor: brush move on 4096² with 10 layers', value: brush, baseline: baseline.brush, limit: 2 },
    { name: 'image editor: layer drag on 4096² with 10 layers', value: move, baseline: baseline.move, limit: 2 },
    ...figures,
  ]
}

export default benchmark
