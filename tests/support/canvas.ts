import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { normalizeCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import { runtimeNodeFromDraft } from '#shared/canvas/scene/adapter/from-draft.ts'
import { frameToScreen } from '#shared/canvas/scene/viewport.ts'
import type { CanvasDraft, CanvasDraftNode, Frame, Point } from '#shared/canvas/types.ts'
import type { Application } from './application.ts'
import { until } from './until.ts'

// Steps on a shown canvas. Nodes are drawn, not elements, so they are found through the saved file. `folder` is the
// canvas's root folder; points are in the window.

export type NodeLabel = '文本' | '图片' | '视频' | '音频' | '表格'

export const centreOf = ({ x, y, width, height }: Frame): Point => ({ x: x + width / 2, y: y + height / 2 })

/** The canvas as it is on disk now: the one with that title, else the folder's first. */
export function readSavedCanvas(folder: string, title?: string): CanvasDraft {
  const payloads = readdirSync(folder)
    .filter((name) => name.endsWith('.kelpflow.json'))
    .map((name) => readFileSync(path.join(folder, name), 'utf8'))
    .map((text) => JSON.parse(text) as { workflow: { title: string }; draft: { v2Canvas?: CanvasDraft } })
  const payload = payloads.find(({ workflow }) => title === undefined || workflow.title === title)
  if (!payload) throw new Error(`No canvas "${title}" in ${folder}`)
  return payload.draft.v2Canvas ?? normalizeCanvasDraft(undefined)
}

/** Waits until the saved canvas passes a test, and answers it. */
export function untilCanvas(
  folder: string,
  passes: (canvas: CanvasDraft) => unknown,
  title?: string,
): Promise<CanvasDraft> {
  return until(`the saved canvas to pass ${String(passes)}`, () => {
    const canvas = readSavedCanvas(folder, title)
    return passes(canvas) ? canvas : undefined
  })
}

/** Does something that adds one node, and answers that node once it is saved. */
export async function nodeAddedBy(folder: string, act: () => Promise<unknown>): Promise<CanvasDraftNode> {
  const known = new Set(readSavedCanvas(folder).nodes.map(({ id }) => id))
  await act()
  return until('a new node', () => readSavedCanvas(folder).nodes.find(({ id }) => !known.has(id)))
}

export function createNode({ page }: Application, folder: string, label: NodeLabel): Promise<CanvasDraftNode> {
  return nodeAddedBy(folder, async () => {
    await page.getByRole('button', { name: '添加节点' }).click()
    await page.getByRole('menuitem', { name: label }).click()
  })
}

/** A point of the canvas, given as shares of its width and height. */
export async function canvasPoint({ page }: Application, across: number, down: number): Promise<Point> {
  const { x, y, width, height } = (await page.locator('.canvas-v3-root').boundingBox())!
  return { x: x + width * across, y: y + height * down }
}

/** Where a node is in the window, once the camera has come to rest. */
export async function placeOfNode({ page }: Application, node: CanvasDraftNode): Promise<Frame> {
  const camera = await page
    .locator('.canvas-v3-world-layer')
    .first()
    .evaluate(async (layer) => {
      let [last, stillFrames] = ['', 0]
      while (stillFrames < 6) {
        await new Promise(requestAnimationFrame)
        stillFrames = layer.style.transform === last ? stillFrames + 1 : 0
        last = layer.style.transform
      }
      const { x, y } = layer.getBoundingClientRect()
      return { x, y, zoom: new DOMMatrix(last).a }
    })
  return frameToScreen(visibleNodeFrame(runtimeNodeFromDraft(node, 0)!), camera)
}

export async function clickNode(
  app: Application,
  node: CanvasDraftNode,
  button: 'left' | 'right' = 'left',
): Promise<void> {
  const { x, y } = centreOf(await placeOfNode(app, node))
  await app.page.mouse.click(x, y, { button })
}

/** `whileHeld` runs before the pointer is let go. */
export async function drag(
  { page }: Application,
  from: Point,
  to: Point,
  whileHeld?: () => Promise<unknown>,
): Promise<void> {
  await page.mouse.move(from.x, from.y)
  await page.mouse.down()
  await page.mouse.move(to.x, to.y, { steps: 6 })
  await whileHeld?.()
  await page.mouse.up()
}

/** Drags a link out of a node's output, onto another node or to a point. */
export async function dragLink(
  app: Application,
  source: CanvasDraftNode,
  target: CanvasDraftNode | Point,
  whileHeld?: () => Promise<unknown>,
): Promise<void> {
  const over = centreOf(await placeOfNode(app, source))
  await app.page.mouse.move(over.x, over.y)
  const port = app.page
    .locator(`[data-canvas-v3-connection-node-id="${source.id}"][data-canvas-v3-connection-role="source"]`)
    .first()
  await port.waitFor()
  const to = 'id' in target ? centreOf(await placeOfNode(app, target)) : target
  await drag(app, centreOf((await port.boundingBox())!), to, whileHeld)
}

/** Writes a file into the user's home and answers its path. */
export function userFile(app: Application, name: string, content: Uint8Array | string): string {
  const file = path.join(app.folder('素材'), name)
  writeFileSync(file, content)
  return file
}

export async function dropFiles({ page }: Application, files: readonly string[], at: Point): Promise<void> {
  const session = await page.context().newCDPSession(page)
  const data = { items: [], files: [...files], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', { type, ...at, data })
  await session.detach()
}
