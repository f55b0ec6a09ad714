/*
 * Sets up a canvas of image nodes that stay in the running state, for measuring what progress
 * reports do. A stub bridge collects the requests and the progress listeners, while the session,
 * the controller and the autosave are real. The function returns only after every node has sent
 * its request, received a task and been saved, so the save count starts from zero on a settled
 * canvas.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { createCanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import { testDraft } from '#shared/canvas/testing.ts'
import type { NodeRunProgress, NodeRunProgressEvent } from '#shared/generation/requests/answers.ts'
import { catalogModel, generationNode } from '#shared/generation/requests/testing.ts'
import type { NodeExecutionRequest } from '#shared/generation/requests/types.ts'
import { createAutosave } from '#pages/app/stage/autosave.ts'
import { createImageNodeController } from '../controllers/image-controller.ts'
import { liveNodeData } from './node-access.ts'

// Fixtures for tests and benchmarks.

const MODEL = catalogModel([{ id: 'spec', available: true }], { allowedTaskTypes: ['image.generate'] })

/** Image nodes whose runs never end, on a canvas with its real autosave. Each has its task, and all is saved. */
export async function startGenerating(count: number) {
  const ids = Array.from({ length: count }, (_, index) => `node-${index}`)
  const nodes = ids.map((id) => generationNode(id, 'image', { modelId: MODEL.id, specId: 'spec', prompt: id }))
  const requests: NodeExecutionRequest[] = []
  const listeners = new Set<(progress: NodeRunProgressEvent) => void>()
  // The promise executor runs at once, so this is assigned before any request can arrive.
  let markAllSent!: () => void
  const allSent = new Promise<void>((resolve) => (markAllSent = resolve))
  let saves = 0
  const autosave = createAutosave(async () => void (saves += 1))
  const session = createCanvasSceneSession({ draft: testDraft({ nodes }), onDraftChange: autosave.markChanged })
  const bridge: Partial<DesktopBridge> = {
    runNodeExecution(request) {
      // push returns the new length, so the last expected request opens the gate. A count of 0
      // would wait forever.
      if (requests.push(request) === count) markAllSent()
      // Never settles, which keeps each run open for as long as the caller reports progress.
      return new Promise(() => {})
    },
    onNodeExecutionProgress(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
  const controller = createImageNodeController({
    bridge: bridge as DesktopBridge,
    session,
    workflowScopeKey: 'scope',
    projectFolderPath: '/project',
    getWorkflowTitle: () => '',
    getModels: () => [MODEL],
    refreshModels: async () => false,
    isCanvasShown: () => true,
    persist: autosave.save,
    onRunSettled() {},
  })

  function report(progress: Pick<NodeRunProgress, 'stage' | 'progress'>): void {
    // Each event repeats its request's own execution identity and a task id fixed by the node, so
    // repeated reports differ only in stage and progress.
    for (const { node, executionIdentity } of requests) {
      const task = { taskId: `task-${node.id}`, routeLineId: 'line', routeLineName: '线路' }
      for (const listener of listeners)
        listener({ kind: 'image', nodeId: node.id, executionIdentity, ...task, ...progress })
    }
  }

  // Not awaited, because these runs never end; allSent is the signal to go on.
  for (const id of ids) void controller.run(id, {})
  await allSent
  // The first report brings the task ids, which are saved fields. Sent before the count is reset,
  // it leaves later reports only presentation fields to change.
  report({ stage: 'submitting' })
  await autosave.save()
  // Reset after the save has finished, so that the setup's own saves are not counted.
  saves = 0
  return {
    /** One event for every node. */
    report,
    shownProgress: () => ids.map((id) => liveNodeData(session, id)?.runProgress),
    savesSinceStart: () => saves,
  }
}
