import type { CanvasDraft } from '#shared/canvas/types.ts'
import type { RuntimeNode, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { asText } from '#shared/kit/values.ts'
import { readSourceFile } from '../painters/source-file.ts'
import { mountBareCanvas } from './bare-canvas.ts'

const CARD = { width: 480, height: 300 }

const fileAddress = (path: string) => path && `file://${encodeURI(path)}`

/** What a scene graph needs to know of the cards, and nothing that a user could edit. */
function sceneOf({ nodes, edges }: CanvasDraft): SceneSnapshot {
  const cards = nodes.map(({ id, position, data }) => {
    const content = { filePath: fileAddress(asText((data as { readonly filePath?: unknown }).filePath)) }
    return [id, { id, frame: { ...position, ...CARD }, content } as unknown as RuntimeNode] as const
  })
  const links = edges.map(({ id, source, target }) => [id, { fromNodeId: source, toNodeId: target }] as const)
  return { nodesById: new Map(cards), edgesById: new Map(links) } as unknown as SceneSnapshot
}

/** Reads a canvas file and shows its first complete picture with the scene graph alone. Answers the milliseconds. */
export async function openBare(canvasFile: string, pictures: readonly string[]): Promise<number> {
  const startedAt = performance.now()
  const file = await readSourceFile(fileAddress(canvasFile), new AbortController().signal)
  const payload = JSON.parse(await file.text()) as WorkflowPayload
  const draft = payload.draft.v2Canvas as CanvasDraft
  const { x, y, scale } = draft.viewport
  const bare = await mountBareCanvas(sceneOf(draft), pictures.map(fileAddress), { x, y, zoom: scale })
  const shownAt = performance.now()
  bare.dispose()
  return shownAt - startedAt
}
