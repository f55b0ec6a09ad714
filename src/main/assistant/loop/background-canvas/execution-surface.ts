/*
 * Turns the page that shows a run's canvas into a lasting surface, from which that canvas can
 * later be activated for another page. capture resolves where the canvas is stored while the page
 * is still live and keeps that, together with a readback of its content, in the closure. prepare
 * then checks that the run is active and the destination is free, activates the storage for it and
 * returns the frozen activation, payload and scope. release makes later calls of prepare fail.
 * createBackgroundRuns takes capture as its captureSurface.
 */
import { basename } from 'node:path'
import type { PreparedStorageActivation } from '#shared/bridge/background-canvas.ts'
import { ASSISTANT_WORKSPACE_ID } from '#shared/assistant/scopes/canvas-scope.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { CanvasScope, RunScope } from '#shared/kit/runtime-scopes.ts'
import type { MessageEvent } from '#desktop/host.ts'
import { storageIdentityOf } from '#main/storage/grants/identity/snapshot.ts'
import { generationWorkflowScopeKey } from '#main/storage/grants/identity/workflow-identity.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import { identityKeyForPath } from '#main/storage/projects/roots/folder-identity.ts'
import { projectRelocatedPayload } from '#main/storage/projects/roots/relocated-payload.ts'
import { harnessUsesBackgroundCanvas } from '../../records/registry/revisions.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'
import type { CaptureReadback, ReadbackStorage } from '../canvas-tools/saved-canvas.ts'
import type { CanvasExecutionSurface, CanvasSurfacePreparation } from './types.ts'

export interface SurfaceStorage
  extends ReadbackStorage, Pick<CanvasStorageRuntime, 'prepareFoundActivation' | 'preparePersonalActivation'> {
  readonly authority: Pick<
    CanvasStorageRuntime['authority'],
    'currentContextForSender' | 'isBeingWritten' | 'revokeSender'
  >
}

export interface SurfaceNeeds {
  readonly storage: SurfaceStorage
  readonly captureReadback: CaptureReadback
  /** Where a project lay before its folder was renamed. */
  readonly projectRootAliases: (root: string) => readonly string[]
}

export interface SurfaceCapture {
  readonly registryRevision: string
  readonly isActive: () => Promise<boolean>
}

function fail(reason: 'ADMISSION' | 'INACTIVE' | 'DESTINATION'): never {
  throw codedError(`CANVAS_EXECUTION_SURFACE_${reason}`)
}

/**
 * A frame that was detached or replaced by a navigation fails here, as does a subframe.
 */
export const isLiveMainFrame = ({ sender, frame }: MessageEvent): boolean =>
  !sender.isDestroyed() && !frame.isDetached() && sender.mainFrame() === frame

/** The right of a live run to have its canvas opened in a hidden window. It follows from the page that showed it. */
export function createHarnessCanvasExecutionSurfaceOwner({
  storage,
  captureReadback,
  projectRootAliases,
}: SurfaceNeeds) {
  return async function capture(
    page: MessageEvent,
    run: RunScope,
    { registryRevision, isActive }: SurfaceCapture,
  ): Promise<CanvasExecutionSurface> {
    if (!harnessUsesBackgroundCanvas(registryRevision) || !isLiveMainFrame(page)) return fail('ADMISSION')
    // isActive is awaited, and the page may have navigated or closed meanwhile, so it is looked at
    // a second time before its context is read.
    if (!(await isActive()) || !isLiveMainFrame(page)) return fail('INACTIVE')
    const context = storage.resolveCurrentAssistantOwnedContext(page, canvasScopeOf(run))
    const { canvasId, rootPath, storageKind, workflowFileName } = context
    const readback = captureReadback(page, run)
    const { primaryPath, rootIdentity } = storage.storageSnapshot(storage.resolveStorageIdentity(context))
    const fileName = basename(primaryPath)
    // These parts name the canvas by where it is stored, and their digest becomes the key under
    // which its window is held. Windows ignores case in file names, so Flow.json and flow.json
    // must give one key there; on other platforms they stay two.
    const place = [
      storageIdentityOf(rootIdentity),
      process.platform === 'win32' ? fileName.toLowerCase() : fileName,
      canvasId,
    ]
    /** With the plain keys from which a page derives the canvas's scope. */
    const scope: CanvasScope = {
      workspaceId: ASSISTANT_WORKSPACE_ID,
      projectId: storageKind === 'personal' ? `personal-project:${canvasId}` : identityKeyForPath(rootPath).identityKey,
      canvasId,
      workflowScopeKey: generationWorkflowScopeKey(context),
    }
    // Shared by assertActive, prepare and release; once set it is never cleared.
    let isReleased = false
    const assertActive = () => (isReleased ? fail('INACTIVE') : undefined)

    /** With the file as it is known already. */
    function activate(destination: MessageEvent) {
      // Looked up at each activation and not kept from the capture, since the file can change
      // between the two.
      const { primaryDigest, primaryIdentity } = storage.storageSnapshot(storage.resolveStorageIdentity(context))
      const payload = readback.read()
      const found = { digest: primaryDigest, identity: primaryIdentity, header: payload.workflow, payload }
      return storageKind === 'personal'
        ? storage.preparePersonalActivation(destination, canvasId, '', found)
        : storage.prepareFoundActivation(destination, rootPath, workflowFileName, found)
    }

    return Object.freeze<CanvasExecutionSurface>({
      canvasKey: digest('main-canvas-physical-owner-v1', place),
      environment: readback.environment,
      async prepare(destination): Promise<CanvasSurfacePreparation> {
        assertActive()
        // The run can end or its surface be released during the awaits, hence the second
        // assertActive after them.
        await readback.settled()
        if (!(await isActive())) fail('INACTIVE')
        assertActive()
        readback.environment()
        const { authority } = storage
        const isFree = isLiveMainFrame(destination) && destination.sender !== page.sender
        // The page that the surface came from cannot be its destination, nor can one that already
        // holds a context. The second rule also means that the revocation below takes away no
        // context the page had before.
        if (!isFree || authority.currentContextForSender(destination.sender)) fail('DESTINATION')
        try {
          const { payload: stored, storageActivationId: activationId } = activate(destination)
          const earlierRoots = storageKind === 'project' ? projectRootAliases(rootPath) : []
          const payload = projectRelocatedPayload(stored, rootPath, earlierRoots)
          readback.read()
          if (isReleased || !isLiveMainFrame(destination)) fail('INACTIVE')
          const activation: PreparedStorageActivation =
            storageKind === 'personal'
              ? { activationId, storageKind, canvasId }
              : { activationId, storageKind, projectFolderPath: rootPath, workflowFileName }
          return deepFreeze({ activation, payload, scope, rootPath })
        } catch (error) {
          // A failure after activate would otherwise leave the destination with an activation that
          // the caller never received.
          authority.revokeSender(destination.sender)
          throw error
        }
      },
      // Grants already given to a destination stay; the release port of the canvas manager takes
      // those back.
      release: () => void (isReleased = true),
    })
  }
}

export type CaptureSurface = ReturnType<typeof createHarnessCanvasExecutionSurfaceOwner>
