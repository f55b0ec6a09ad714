/*
 * Opens a handed-over canvas in a window without a user, so that the assistant can work on it. The
 * bootstrap is turned into the same kind of canvas that the visible page uses, its storage is
 * taken, and only then does the assistant start to listen. Alongside, pending videos in the scene
 * are picked up and checked for playback as they appear.
 */
import type { BackgroundBootstrap } from '#shared/bridge/background-canvas.ts'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { VideoNodeData } from '#shared/canvas/types.ts'
import { createStore } from '#shared/kit/store.ts'
import type { PublicDesktopSettings } from '#shared/settings/desktop-settings.ts'
import { createModelCatalog } from '#pages/canvas/core/model-catalog.ts'
import type { CanvasIdentity } from '#pages/canvas/core/workspace-host.ts'
import { checkPendingVideo } from '#pages/canvas/features/generation/controllers/playback-check.ts'
import { createVideoNodeController } from '#pages/canvas/features/generation/controllers/video-controller.ts'
import { createAssistantCanvas } from '../app/stage/assistant-canvas.ts'
import { createShownCanvas, type HandedCanvas, type ShownCanvas } from '../app/stage/shown-canvas.ts'
import { takeStorage } from '../app/stage/storage-grant.ts'

function identityOf({ activation, payload, session }: BackgroundBootstrap): CanvasIdentity {
  const { canvasId } = session.scope
  const { storageKind } = activation
  // A project canvas takes its file name from the activation; any other kind takes it from the
  // workflow itself.
  const workflowFileName = storageKind === 'project' ? activation.workflowFileName : payload.workflow.fileName
  return { storageKind, canvasId, rootPath: session.rootPath, workflowId: payload.workflow.id, workflowFileName }
}

/** Somebody else changed the file: what the assistant wrote here counts only if it reached it before. */
const nowhere = () => Promise.reject(new Error('the canvas is open elsewhere'))

/** Holds a video back until it has played, as the shown canvas does. Runs of the user are not taken up. */
function followPendingVideos(
  bridge: DesktopBridge,
  { autosave, identity, scopeKey, session, title }: ShownCanvas,
  getModels: ReturnType<typeof createModelCatalog>['getSnapshot'],
): void {
  const videos = createVideoNodeController({
    bridge,
    session,
    workflowScopeKey: scopeKey,
    projectFolderPath: identity.rootPath,
    getWorkflowTitle: title,
    // The kind picks the member by name, so 'video' reads `videoModelOptions`, from the newest
    // snapshot at each call.
    getModels: (kind) => getModels()[`${kind}ModelOptions`],
    refreshModels: async () => false,
    isCanvasShown: () => true,
    persist: autosave.save,
    onRunSettled: () => {},
    onQuoteRefused: () => {},
  })
  // Holds tokens, not node ids, so a node that gets a new video is checked again.
  const checked = new Set<string>()
  const follow = () => {
    for (const [nodeId, { content }] of session.sceneStore.getSnapshot().nodesById) {
      // Every node passes through here, whatever its type; one without a pending artifact is
      // skipped.
      const { pendingGeneratedArtifact: pending } = content as Partial<VideoNodeData>
      if (!pending || checked.has(pending.token)) continue
      // Noted before the check begins, because scene changes made during the check run `follow`
      // again and would otherwise start a second one for the same video.
      checked.add(pending.token)
      void checkPendingVideo(session, videos, nodeId, pending)
    }
  }
  // Put off to a microtask, so the scan runs after the code that changed the store has finished,
  // not in the middle of it.
  session.sceneStore.subscribe(() => queueMicrotask(follow))
  // Videos that were already pending when the canvas opened cause no store change, so they need
  // this first pass.
  follow()
}

/** Opens the canvas that was handed over, and carries out what the main process asks of it. */
export async function openBackgroundCanvas(
  bridge: DesktopBridge,
  bootstrap: BackgroundBootstrap,
  settings: PublicDesktopSettings,
): Promise<ShownCanvas> {
  const { activation, payload, session } = bootstrap
  const handed: HandedCanvas = {
    identity: identityOf(bootstrap),
    payload,
    storageActivationId: activation.activationId,
  }
  // There is no user here to choose another place for the canvas: looking for it again finds
  // nothing, and both ways of keeping a copy reject.
  const canvas = createShownCanvas(handed, {
    bridge,
    places: { findAgain: async () => null, keepBeside: nowhere, keepInPersonal: nowhere, onMoved: () => {} },
    onProjectCanvasSaved: () => {},
    onPersonalCanvasSaved: () => {},
  })
  // Must succeed before anything below runs: if it rejects, the opening fails, the assistant never
  // listens and no video is checked. The last argument says whether any node was refused while the
  // canvas was built.
  await takeStorage(bridge, handed, canvas.refusedNodeCount > 0)
  const { getSnapshot: getModels } = createModelCatalog(createStore(settings))
  createAssistantCanvas({
    bridge,
    canvas,
    // The project is fixed by the session, and the canvas always counts as shown, since this
    // window holds no other.
    getProjectKey: () => session.scope.projectId,
    isShown: () => true,
    getModels,
  }).listen()
  followPendingVideos(bridge, canvas, getModels)
  return canvas
}
