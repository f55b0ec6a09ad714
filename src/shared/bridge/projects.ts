import type { WorkflowDraft, WorkflowHeader, WorkflowPayload, WorkflowSummary } from './workflow-payload.ts'
import { request, type Result } from './channel.ts'

export type FolderClassification =
  | 'managed-personal'
  | 'tessary-project'
  | 'first-empty'
  | 'ordinary-nonempty'
  | 'blocked'

export interface SelectedFolder {
  readonly status: 'selected'
  readonly candidateId: string
  readonly classification: FolderClassification
  readonly folderPath: string
  readonly identityKey: string
  readonly workflowCount: number
  /** The page's own path of this project, when it lists it already. */
  readonly duplicateFolderPath?: string
  /** Why the folder is "blocked". */
  readonly error?: string
  /** Of a "managed-personal" folder. */
  readonly canvasId?: string
}

export type FolderSelection = { readonly status: 'cancelled' } | SelectedFolder

export interface ProjectLocation {
  readonly folderPath: string
  readonly identityKey: string
}

export type FolderResolution = Result<ProjectLocation & { readonly relocatedFrom?: ProjectLocation }>

/** The whole first content of a canvas file; the main process sets `draft.projectRoot`. */
export interface CanvasCreationRequest {
  readonly identityKey?: string
  readonly workflow: WorkflowHeader
  readonly draft: WorkflowDraft
}

export interface CreatedCanvas {
  readonly status: 'created' | 'reused'
  readonly folderPath: string
  readonly workflow: WorkflowHeader
  readonly draftHash: string
  readonly verifiedAt: number
}

export type CreationFailureStatus =
  | 'unsafe-path'
  | 'conflict'
  | 'write-failed'
  | 'verify-failed'
  | 'layout-incomplete'
  | 'busy'

export type CanvasCreation = Result<CreatedCanvas & ProjectLocation, { readonly status: CreationFailureStatus }>

export type FolderCommit = Result<
  | (CreatedCanvas & ProjectLocation)
  | ({ readonly status: 'existing-project' } & ProjectLocation)
  | { readonly status: 'managed-personal'; readonly canvasId: string; readonly folderPath: string },
  { readonly status: CreationFailureStatus | 'blocked' }
>

export interface CanvasList {
  readonly ok: boolean
  /** Newest first; empty on failure. */
  readonly workflows: readonly WorkflowSummary[]
  /** An earlier version has left canvases in the project's archive. */
  readonly hasArchivedCanvases?: boolean
  readonly error?: string
}

/** `isOwnVersion`: the page has shown this very version, so what it holds may be written over it. */
export type LoadedCanvas = WorkflowPayload & {
  readonly storageActivationId?: string
  readonly isOwnVersion?: boolean
}

export interface CanvasAddress {
  readonly folderPath: string
  readonly workflowFileName: string
}

export interface CanvasSaveRequest extends CanvasAddress {
  /** `workflowJsonPieces` of the payload: as text it never has to be parsed on the main thread. */
  readonly payloadPieces: readonly string[]
}

export interface CanvasMutationRequest extends CanvasAddress {
  readonly workflowId: string
  /** Only a lower bound of the new time. */
  readonly updatedAt?: number
}

export interface CanvasRenameRequest extends CanvasMutationRequest {
  readonly title: string
}

export interface CanvasChatMessage {
  readonly id: string
  readonly speaker: 'agent' | 'user'
  readonly body: string
  readonly createdAt?: number
  readonly [field: string]: unknown
}

export interface DetachedTurnRequest extends CanvasMutationRequest {
  readonly roleId: string
  readonly assistantId: string
  readonly statusMessageId: string
  readonly userMessage: CanvasChatMessage
  readonly message: CanvasChatMessage
}

export interface CanvasMutation {
  readonly ok: boolean
  readonly status: 'committed' | 'recovery-required' | 'identity-conflict' | 'target-missing' | 'busy' | 'unavailable'
  readonly updatedAt?: number
}

export interface CanvasDeletion {
  readonly ok: boolean
  readonly status: 'deleted' | 'not-found' | 'failed' | 'not-project-scope'
  /** Beside "deleted" it is a hint. */
  readonly error?: string
  readonly workflowId?: string
  readonly trashedBackup?: boolean
  readonly trashedDiagnostics?: number
  readonly trashedMemory?: boolean
  readonly trashedWorkflow?: boolean
}

export interface ArchiveMigration {
  readonly ok: boolean
  readonly status?: 'inspected' | 'busy' | 'not-project-scope'
  readonly failures: readonly { readonly error: string; readonly fileName: string }[]
  /** Canvases still in the archive. */
  readonly remaining: number
  readonly restored: readonly WorkflowSummary[]
}

export const PROJECT_CHANNELS = Object.freeze({
  selectProjectFolder: request<[listedFolderPaths: readonly string[]], FolderSelection>(
    'desktop:select-project-folder',
  ),
  commitProjectFolder: request<
    [candidateId: string, options?: { readonly bootstrap?: CanvasCreationRequest }],
    FolderCommit
  >('desktop:commit-project-folder'),
  resolveProjectFolder: request<[folderPath: string, identityKey?: string], FolderResolution>(
    'desktop:resolve-project-folder',
  ),
  listProjectCanvases: request<[folderPath: string], CanvasList>('desktop:list-project-canvases'),
  /** Null when the canvas file does not exist. */
  loadProjectCanvas: request<
    [folderPath: string, workflowFileName: string, options?: { readonly prepareActivation?: boolean }],
    LoadedCanvas | null
  >('desktop:load-project-canvas'),
  createProjectCanvas: request<
    [folderPath: string, request: CanvasCreationRequest & { readonly identityKey: string }],
    CanvasCreation
  >('desktop:create-project-canvas'),
  /** Only true means saved. */
  saveProjectCanvas: request<[CanvasSaveRequest], boolean>('desktop:save-project-canvas', { grant: 'rootGrantId' }),
  renameProjectCanvas: request<[CanvasRenameRequest], CanvasMutation>('desktop:rename-project-canvas'),
  commitDetachedAgentTurn: request<[DetachedTurnRequest], CanvasMutation>('desktop:commit-detached-agent-turn'),
  deleteProjectCanvas: request<[folderPath: string, workflowFileName: string], CanvasDeletion>(
    'desktop:delete-project-canvas',
  ),
  restoreArchivedCanvases: request<[folderPath: string], ArchiveMigration>('desktop:restore-archived-canvases'),
})
