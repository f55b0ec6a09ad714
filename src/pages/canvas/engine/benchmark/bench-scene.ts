import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { testDraft, testEdge, testNode, testSession } from '#shared/canvas/testing.ts'
import type { CanvasDraft, CanvasDraftNode } from '#shared/canvas/types.ts'
import type { Camera } from '../frame/boxes.ts'

export const CELL = Object.freeze({ width: 560, height: 400 })
/** About 300 nodes fit the window at this zoom. */
export const CROWDED_CAMERA: Camera = Object.freeze({ x: -600, y: -400, zoom: 0.145 })
const PROSE = '清晨六点，雾还没有散。镜头从湖面缓缓升起，越过一片金黄的芦苇，远处的雪山被第一缕阳光点亮。'.repeat(4)

/** What one frame of a gesture does; `step` counts from 1. */
export type GestureKind = 'pan' | 'zoom' | 'drag'
export const panAt = (step: number) => ({ x: -6 * step, y: -2 * step })
export const zoomAt = (step: number, from: number) => from * (1 + 0.2 * Math.sin(step / 12))
export const dragAt = (step: number) => ({ x: 9 * step, y: 4 * step })
export const ZOOM_ANCHOR = Object.freeze({ x: 750, y: 460 })

export async function makePicture(hue: number, width = 1024): Promise<string> {
  const canvas = new OffscreenCanvas(width, (width * 9) / 16)
  const context = canvas.getContext('2d')!
  const sky = context.createLinearGradient(0, 0, 0, canvas.height)
  sky.addColorStop(0, `hsl(${hue} 60% 30%)`)
  sky.addColorStop(1, `hsl(${hue + 50} 70% 70%)`)
  context.fillStyle = sky
  context.fillRect(0, 0, canvas.width, canvas.height)
  return URL.createObjectURL(await canvas.convertToBlob({ type: 'image/jpeg' }))
}

const placeOf = (index: number, columns: number) => ({
  x: (index % columns) * CELL.width,
  y: Math.floor(index / columns) * CELL.height,
})

/** Pictures with the same number are the same file. */
function pictureNode(index: number, columns: number, address: string, number: number): CanvasDraftNode {
  const data = { filePath: address, contentSha256: number.toString(16).padStart(64, '0') }
  return testNode('material', `n${index}`, { ...placeOf(index, columns), data })
}

/** Pictures, texts, tables and empty generation nodes, with a link for each node. `running` of them generate, in view. */
export function mixedDraft(count: number, pictures: readonly string[], running = 0): CanvasDraft {
  const columns = Math.ceil(Math.sqrt(count))
  const nodes = Array.from({ length: count }, (_, index): CanvasDraftNode => {
    const [id, place] = [`n${index}`, placeOf(index, columns)]
    const [column, row] = [index % columns, Math.floor(index / columns)]
    const generating = row >= 12 && row < 14 && column >= 15 && column < 15 + running / 2
    const run = { runStatus: 'running', runStage: 'processing', runStartedAt: Date.now() } as const
    if (generating || index % 8 === 5) return testNode('video', id, { ...place, data: generating ? run : {} })
    if (index % 8 === 7) return testNode('table', id, place)
    if (index % 4 === 2) return testNode('text', id, { ...place, data: { text: PROSE } })
    return pictureNode(index, columns, pictures[index % pictures.length]!, index % pictures.length)
  })
  const neighbourOf = (index: number) => (index % columns === columns - 1 ? index + columns : index + 1)
  const edges = nodes.flatMap(({ id }, index) =>
    neighbourOf(index) < count ? testEdge(id, `n${neighbourOf(index)}`) : [],
  )
  return testDraft({ nodes, edges })
}

/** No two of them share a texture. */
export function pictureDraft(count: number, columns: number, address: string): CanvasDraft {
  return testDraft({
    nodes: Array.from({ length: count }, (_, index) => pictureNode(index, columns, address, index)),
  })
}

export const sessionAt = (draft: CanvasDraft, { x, y, zoom }: Camera = CROWDED_CAMERA) =>
  testSession({ ...draft, viewport: { x, y, scale: zoom } }).session

export function addStage(): HTMLElement {
  const stage = document.body.appendChild(document.createElement('div'))
  stage.style.cssText = 'position:fixed;inset:0'
  return stage
}

/**
 * Without a graphics card the processor paints every pixel, which takes a thousand times as long as a frame's script
 * and keeps interrupting it. From here on the same calls are made, but no pixel is painted or shown.
 */
export function stopPaintingPixels(stage: HTMLElement): void {
  stage.style.visibility = 'hidden'
  for (const canvas of stage.querySelectorAll('canvas')) {
    const gl = canvas.getContext('webgl2')
    gl?.enable(gl.RASTERIZER_DISCARD)
  }
}

export interface Gesture {
  /** Answers the script time of one frame. */
  readonly step: (step: number) => Promise<number>
  readonly cancel: () => unknown
}

export interface BenchCanvas {
  readonly stage: HTMLElement
  readonly beginGesture: (kind: GestureKind) => Gesture
  readonly dispose: () => void
}

/** A node in the middle of the crowded view. */
export const draggedNodeOf = (scene: SceneSnapshot) => `n${Math.ceil(Math.sqrt(scene.nodesById.size)) * 10 + 16}`
