import { isGenerationNode } from '#shared/canvas/nodes/node-types.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { GenerationDraftNode, GenerationNodeData } from '#shared/canvas/types.ts'

export function findGenerationNode(session: CanvasSceneSession, nodeId: string): GenerationDraftNode | undefined {
  const node = session.readDraft().nodes.find(({ id }) => id === nodeId)
  return node && isGenerationNode(node) ? node : undefined
}

/** The node's data as the scene holds it, with the progress that no draft keeps. */
export function liveNodeData(session: CanvasSceneSession, nodeId: string): GenerationNodeData | undefined {
  return session.sceneStore.getSnapshot().nodesById.get(nodeId)?.content as GenerationNodeData | undefined
}

export async function untilNoGesture({ sceneStore }: CanvasSceneSession): Promise<void> {
  // A camera move that replaces another ends one gesture and begins the next in the same breath.
  while (sceneStore.hasActiveGesture()) {
    await new Promise<void>((resolve) => {
      const stop = sceneStore.subscribe(() => {
        stop()
        resolve()
      })
    })
  }
}
