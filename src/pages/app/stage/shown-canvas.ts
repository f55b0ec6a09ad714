import { readStoredCanvasDraft, readStoredCanvasDraftInSlices } from '#shared/canvas/draft/canvas-draft.ts'
import { prepareSceneDraft } from '#shared/canvas/scene/prepare-draft.ts'
import { startSlices } from '#shared/kit/slices.ts'
import { pickMembers } from '#shared/kit/values.ts'
import type { SceneRevisions } from '#shared/canvas/scene/types.ts'
import { type CanvasSceneSession, createCanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { CopyReceipt } from '#shared/bridge/packages.ts'
import type { WorkflowDraft, WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import type { CanvasIdentity, EditorFlushes, WorkspaceHost } from '#pages/canvas/core/workspace-host.ts'
import { type Autosave, createAutosave } from './autosave.ts'
import { type CanvasFileNeeds, createCanvasFile } from './canvas-file.ts'
import type { SceneProgress } from './scene-progress.ts'

/** A canvas as the main process hands it over. */
export interface HandedCanvas {
  readonly identity: CanvasIdentity
  readonly payload: WorkflowPayload
  readonly storageActivationId: string
  /** The page has shown this very version, so what it holds may be written over it. */
  readonly isOwnVersion?: boolean
  /** The transaction that waits until the page has shown this canvas. */
  readonly awaited?: { readonly transactionId: string; readonly primaryDigest: string }
  /** The same for a copy in a project, which has a transaction of its own kind. */
  readonly copied?: CopyReceipt
}

export interface ShownCanvas {
  readonly identity: CanvasIdentity
  readonly scopeKey: string
  readonly mountKey: string
  readonly session: CanvasSceneSession
  readonly autosave: Autosave
  readonly refusedNodeCount: number
  /** As it was opened. */
  readonly storedDraft: WorkflowDraft
  readonly title: () => string
  /** The file was renamed behind the page; later saves must keep that title. */
  readonly adoptTitle: (title: string) => void
  readonly registerDraftFlush: WorkspaceHost['registerDraftFlush']
  /** Saves everything before the canvas is left, and closes the editors for that. */
  readonly saveAll: () => Promise<boolean>
  /** Takes a new grant when the page has lost its own, so that it can go on working with the canvas's files. */
  readonly keepGrant: () => Promise<void>
  /** For a canvas whose project takes no save. Throws the sentence of its failure; false when the user backed out. */
  readonly moveToPersonal: () => Promise<boolean>
  readonly surfaceReady: Promise<unknown>
  readonly registerSurface: (ready: Promise<unknown>) => void
}

export function scopeKeyOf({
  storageKind,
  rootPath,
  canvasId,
}: Omit<CanvasIdentity, 'workflowId' | 'workflowFileName'>): string {
  return storageKind === 'personal' ? `personal:${canvasId}` : `${rootPath}::${canvasId}`
}

export interface ShownCanvasNeeds extends CanvasFileNeeds {
  readonly progress?: SceneProgress
}

/** Like `createShownCanvas`, without holding the page for a large canvas. */
export async function openShownCanvas(handed: HandedCanvas, needs: ShownCanvasNeeds): Promise<ShownCanvas> {
  const slices = startSlices()
  const { draft, refusedNodes } = await readStoredCanvasDraftInSlices(handed.payload.draft.v2Canvas, slices)
  return createShownCanvas(handed, needs, { draft: await prepareSceneDraft(draft, slices), refusedNodes })
}

export function createShownCanvas(
  handed: HandedCanvas,
  needs: ShownCanvasNeeds,
  { draft, refusedNodes } = readStoredCanvasDraft(handed.payload.draft.v2Canvas),
): ShownCanvas {
  const { identity, payload } = handed
  const scopeKey = scopeKeyOf(identity)
  const editors = new Set<EditorFlushes>()
  const writeEditors = () => ![...editors].map((each) => each.write()).includes(false)
  let written: SceneRevisions
  const file = createCanvasFile(handed, needs, () => {
    written = session.sceneStore.getSnapshot()
    return session.flushDraft()
  })
  async function write(): Promise<void> {
    await file.write()
    const revisions = pickMembers(written, ['contentRevision', 'geometryRevision', 'sceneRevision'])
    needs.progress?.note(scopeKey, { updatedAt: file.updatedAt(), revisions })
  }
  const autosave = createAutosave(
    write,
    writeEditors,
    () => session.sceneStore.getSnapshot().interaction.kind !== 'idle',
  )
  const session = createCanvasSceneSession({
    draft,
    revisions: needs.progress?.continuedFrom(scopeKey, file.updatedAt()),
    onDraftChange() {
      autosave.markChanged()
      needs.onDraftSync?.()
    },
  })
  let registerSurface!: ShownCanvas['registerSurface']
  const surfaceReady = new Promise((resolve) => (registerSurface = resolve)).catch(() => {})

  return Object.freeze<ShownCanvas>({
    identity,
    scopeKey,
    mountKey: crypto.randomUUID(),
    session,
    autosave,
    refusedNodeCount: refusedNodes.length,
    storedDraft: payload.draft,
    title: file.title,
    adoptTitle: file.adoptTitle,
    registerDraftFlush(flushes) {
      editors.add(flushes)
      return () => void editors.delete(flushes)
    },
    async saveAll() {
      for (const each of editors) each.leave()
      return (await autosave.save()) && writeEditors()
    },
    // What fails here is told by the next save.
    keepGrant: () =>
      autosave.exclusively(async () => (autosave.isRetired() ? undefined : file.keepGrant())).catch(() => {}),
    async moveToPersonal() {
      for (const each of editors) each.leave()
      return (await autosave.exclusively(file.moveToPersonal)) && autosave.save()
    },
    surfaceReady,
    registerSurface,
  })
}
