/*
 * Builds the controllers, the feedback store and the poster sync of one canvas and registers them
 * with the workspace's `owned`. The three controllers share one set of needs, and the models reach
 * them through a store that follows the catalog. Scene changes are followed a microtask later:
 * nodes that appear with an unfinished run are handed to the controllers for resuming, and pending
 * video artifacts are checked. The first pass looks at all nodes, later ones at the changed nodes
 * only.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { MediaKind, VideoNodeData } from '#shared/canvas/types.ts'
import { byKind } from '#shared/models/cloud/model-preferences.ts'
import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import type { WorkspaceCore } from '../../core/workspace-core.ts'
import type { ImageReports } from '../../document/presentation-confirmation.ts'
import { type AudioNodeController, createAudioNodeController } from './controllers/audio-controller.ts'
import { createImageNodeController, type ImageNodeController } from './controllers/image-controller.ts'
import type { NodeControllerNeeds } from './controllers/node-controller.ts'
import { checkPendingVideo } from './controllers/playback-check.ts'
import { createVideoNodeController, type VideoNodeController } from './controllers/video-controller.ts'
import { createRunFeedbackStore, type RunFeedbackStore } from './feedback/feedback-store.ts'
import { createVideoThumbnailSync, type PosterCandidate, type VideoThumbnailSync } from './posters/video-posters.ts'

export type ModelOptions = Readonly<Record<MediaKind, readonly PageCatalogModel[]>>

/** The generation nodes of one shown canvas. Made once: disposing it cancels paid image tasks. */
export interface GenerationNodes {
  readonly models: ReadableStore<ModelOptions>
  readonly image: ImageNodeController
  readonly video: VideoNodeController
  readonly audio: AudioNodeController
  readonly feedback: RunFeedbackStore
  readonly posters: VideoThumbnailSync
}

function followModels({ modelCatalog, owned }: WorkspaceCore): ReadableStore<ModelOptions> {
  const read = () => byKind((kind) => modelCatalog.getSnapshot()[`${kind}ModelOptions`])
  const models = createStore<ModelOptions>(read())
  owned.add(modelCatalog.subscribe(() => read().image !== models.getSnapshot().image && models.set(read())))
  return models
}

export function createGenerationNodes(
  core: WorkspaceCore,
  bridge: DesktopBridge,
  imageReports?: ImageReports,
): GenerationNodes {
  const { host, session, sceneStore, owned } = core
  const { runtime } = host
  const models = followModels(core)
  const needs: NodeControllerNeeds = {
    bridge,
    session,
    workflowScopeKey: runtime.activeWorkflowScopeKey,
    projectFolderPath: host.canvas.rootPath,
    // The title is read at each call, as are the models below, so a controller gets the current
    // value and not the one from when it was made.
    getWorkflowTitle: () => runtime.activeWorkflowTitle,
    getModels: (kind) => models.getSnapshot()[kind],
    refreshModels: host.refreshModels,
    isCanvasShown: core.isCurrent,
    // Asks whether the current mount is still this runtime's own, which is a separate question
    // from whether the canvas is shown.
    isCanvasKept: () => runtime.getCurrentMountKey() === runtime.mountKey,
    persist: () => runtime.persistCanvasArtifacts(runtime.activeWorkflowScopeKey),
    onRunSettled: host.refreshBalance,
    onQuoteRefused: host.refreshBalance,
    imageReports,
  }
  const image = owned.own(createImageNodeController(needs))
  const video = owned.own(createVideoNodeController(needs))
  const audio = owned.own(createAudioNodeController(needs))
  // Holds the tokens whose check is under way. A token is released when its check ends, so a later
  // change of the node can have it checked again.
  const checkedTokens = new Set<string>()
  let seen: SceneSnapshot['nodesById'] | undefined

  /** Nodes that appear with a run of their own: all at the opening, later those that an undo brings back. */
  function followScene(): void {
    const [before, nodes] = [seen, sceneStore.getSnapshot().nodesById]
    // Leaving during a gesture happens before `seen` is replaced. The next pass therefore compares
    // with the older nodes and still finds what changed in the meantime.
    if (nodes === before || sceneStore.hasActiveGesture()) return
    seen = nodes
    const appeared: string[] = []
    // Without an earlier snapshot there is nothing to compare with, so each node is visited.
    for (const nodeId of before ? nodes.changedKeys(before) : nodes.keys()) {
      const data = nodes.get(nodeId)?.content as Partial<VideoNodeData> | undefined
      const pending = data?.pendingGeneratedArtifact
      if (pending && !checkedTokens.has(pending.token)) {
        checkedTokens.add(pending.token)
        void checkPendingVideo(session, video, nodeId, pending).finally(() => checkedTokens.delete(pending.token))
      }
      // Only nodes absent from the earlier snapshot qualify. A run that starts on a node already
      // seen is not resumed from here; on the first pass no node counts as seen.
      if (
        !before?.has(nodeId) &&
        (data?.runExecutionKey || data?.runAsyncTaskId || data?.runStatus === 'queued' || data?.runStatus === 'running')
      )
        appeared.push(nodeId)
    }
    // Each controller gets the same full list; the ids are not sorted by kind here.
    if (appeared.length > 0) for (const controller of [image, video, audio]) controller.resumePending(appeared)
  }

  // Never inside the change that was noticed, nor while the workspace is being rendered.
  const followSoon = () => queueMicrotask(() => core.isCurrent() && followScene())
  // Several changes in a row queue several passes. Once one has taken the latest nodes, the others
  // find the same object and return at once.
  owned.add(sceneStore.subscribe(followSoon))
  owned.add(core.fillSlots({ selectImageCandidate: image.selectMidjourneyCandidate }))
  // The opening pass must not depend on a scene change, or unfinished runs would wait for the
  // first edit.
  followSoon()

  // A refusal becomes an empty path, which the poster sync takes as a failure and does not ask
  // about again.
  async function requestPoster({ fileName, sourceFilePath }: PosterCandidate): Promise<string> {
    const answer = await bridge.ensureMaterialVideoThumbnail({
      fileName,
      sourceFilePath,
      projectFolderPath: host.canvas.rootPath,
    })
    return answer.ok ? answer.thumbnailPath : ''
  }

  return Object.freeze({
    models,
    image,
    video,
    audio,
    feedback: owned.own(createRunFeedbackStore(sceneStore, runtime.activeWorkflowScopeKey)),
    posters: owned.own(createVideoThumbnailSync(session, requestPoster)),
  })
}
