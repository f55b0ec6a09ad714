import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { readStoredCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import { type CanvasSceneSession, createCanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import { type WorkflowHeader, workflowJsonPieces, type WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import type { CanvasIdentity, EditorFlushes, WorkspaceHost } from '#pages/canvas/core/workspace-host.ts'
import { userSentence } from '#pages/ui/user-sentence.ts'
import { type Autosave, createAutosave } from './autosave.ts'

/** A canvas as the main process hands it over. */
export interface HandedCanvas {
  readonly identity: CanvasIdentity
  readonly payload: WorkflowPayload
  readonly storageActivationId: string
  /** The transaction that waits until the page has shown this canvas. */
  readonly awaited?: { readonly transactionId: string; readonly primaryDigest: string }
}

export interface ShownCanvas {
  readonly identity: CanvasIdentity
  readonly scopeKey: string
  readonly mountKey: string
  readonly session: CanvasSceneSession
  readonly autosave: Autosave
  readonly refusedNodeCount: number
  readonly title: () => string
  /** The file was renamed behind the page; later saves must keep that title. */
  readonly adoptTitle: (title: string) => void
  readonly registerDraftFlush: WorkspaceHost['registerDraftFlush']
  /** Saves everything before the canvas is left, and closes the editors for that. */
  readonly saveAll: () => Promise<boolean>
  readonly surfaceReady: Promise<unknown>
  readonly registerSurface: (ready: Promise<unknown>) => void
}

export interface ShownCanvasNeeds {
  readonly bridge: Pick<DesktopBridge, 'saveProjectCanvas' | 'savePersonalCanvas'>
  readonly onProjectCanvasSaved: (folderPath: string, workflow: WorkflowHeader) => void
  readonly onPersonalCanvasSaved: (canvas: ManagedCanvasRecord) => void
}

export function scopeKeyOf({
  storageKind,
  rootPath,
  canvasId,
}: Omit<CanvasIdentity, 'workflowId' | 'workflowFileName'>): string {
  return storageKind === 'personal' ? `personal:${canvasId}` : `${rootPath}::${canvasId}`
}

/** A refusal that asks nothing of the user speaks of the main process's own affairs: it counts as a plain "not saved". */
function keepAdvice(refusal: unknown): false {
  if (userSentence(refusal, '').includes('请')) throw refusal
  return false
}

export function createShownCanvas({ identity, payload }: HandedCanvas, needs: ShownCanvasNeeds): ShownCanvas {
  const { draft, refusedNodes } = readStoredCanvasDraft(payload.draft.v2Canvas)
  const { v2Canvas: _stored, ...otherFields } = payload.draft
  const editors = new Set<EditorFlushes>()
  const writeEditors = () => ![...editors].map((each) => each.write()).includes(false)
  const autosave = createAutosave(write, writeEditors)
  const session = createCanvasSceneSession({ draft, onDraftChange: autosave.markChanged })
  let header = payload.workflow
  let registerSurface!: ShownCanvas['registerSurface']
  const surfaceReady = new Promise((resolve) => (registerSurface = resolve)).catch(() => {})

  async function write(): Promise<void> {
    const { canvasId, rootPath: folderPath, workflowFileName } = identity
    header = { ...header, updatedAt: Math.max(Date.now(), header.updatedAt + 1) }
    const payloadPieces = workflowJsonPieces({
      ...payload,
      workflow: header,
      draft: { ...otherFields, projectRoot: folderPath, v2Canvas: session.flushDraft() },
    })
    if (identity.storageKind === 'personal') {
      const answer = await needs.bridge.savePersonalCanvas({ canvasId, payloadPieces })
      if (!answer.ok) throw new Error(answer.error)
      needs.onPersonalCanvasSaved(answer.canvas)
    } else {
      const saved = await needs.bridge
        .saveProjectCanvas({ folderPath, workflowFileName, payloadPieces })
        .catch(keepAdvice)
      if (!saved) throw new Error('not saved')
      needs.onProjectCanvasSaved(folderPath, header)
    }
  }

  return Object.freeze<ShownCanvas>({
    identity,
    scopeKey: scopeKeyOf(identity),
    mountKey: crypto.randomUUID(),
    session,
    autosave,
    refusedNodeCount: refusedNodes.length,
    title: () => header.title,
    adoptTitle: (title) => void (header = { ...header, title }),
    registerDraftFlush(flushes) {
      editors.add(flushes)
      return () => void editors.delete(flushes)
    },
    async saveAll() {
      for (const each of editors) each.leave()
      return (await autosave.save()) && writeEditors()
    },
    surfaceReady,
    registerSurface,
  })
}
