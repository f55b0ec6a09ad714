import type { CanvasNodeSummary } from '#shared/canvas/nodes/node-summary.ts'
import type { WorkflowPayload } from './workflow-payload.ts'
import type { CanvasTransactionReceipt } from './canvas-storage.ts'
import { message, request, type Result } from './channel.ts'

export interface ManagedCanvasRecord {
  readonly canvasId: string
  readonly formatVersion: 1
  readonly primaryDigest: string
  readonly rootPath: string
  readonly workflowFileName: string
  readonly title: string
  readonly createdAt: number
  readonly updatedAt: number
}

export interface PersonalCanvasRecovery {
  readonly recoveryId: string
  readonly canvasId: string
  readonly kind: 'damaged-primary' | 'post-commit' | 'prepared-delete' | 'blocked-delete' | 'deleted-awaiting-ack'
  readonly status: string
  readonly error?: string
}

export const RECOVERY_CHOICES = [
  'preserve-primary',
  'restore-verified-backup',
  'save-copy',
  'continue-delete',
  'cancel-delete',
] as const
export type RecoveryChoice = (typeof RECOVERY_CHOICES)[number]

export type PersonalAnswer<Fields = object> = Result<Fields, { readonly status: string; readonly recoveryId?: string }>

/** A canvas handed to the page. With `recoveryId` its transaction still waits for the page's acknowledgement. */
export interface OpenedPersonalCanvas {
  readonly canvas: ManagedCanvasRecord
  readonly payload: WorkflowPayload
  readonly storageActivationId: string
  /** The page has shown this very version, so what it holds may be written over it. */
  readonly isOwnVersion?: boolean
  readonly recoveryId?: string
}

export interface PersonalCanvasList {
  readonly canvases: readonly ManagedCanvasRecord[]
  readonly recoveries: readonly PersonalCanvasRecovery[]
  readonly recovery: PersonalCanvasRecovery | null
  /** Why some canvases are missing from the list. */
  readonly problem?: string | undefined
}

export type CanvasInformation =
  | { readonly ok: true; readonly canvasId: string; readonly summary: CanvasNodeSummary }
  | { readonly ok: false; readonly status: 'unavailable' | 'busy' }

export interface RunObservation {
  readonly state: 'terminal' | 'active' | 'contradictory'
  readonly revision: number
}

export interface RunEvidenceReport {
  readonly canvasId: string
  readonly renderer: RunObservation
  readonly removal: RunObservation
  readonly assistant: RunObservation
}

type CanvasVersion = Pick<ManagedCanvasRecord, 'canvasId' | 'primaryDigest'>
type ChangedCanvas = PersonalAnswer<{ readonly canvas: ManagedCanvasRecord }>

export type PackageKind = 'canvas' | 'project'

/** A path that the user chose, known to the page only by this one-use id. */
export type PackagePathAnswer =
  | { readonly ok: true; readonly capabilityId: string }
  | { readonly ok: false; readonly cancelled: boolean; readonly error?: string }

export interface CanvasExportRequest {
  readonly locator: {
    readonly storageKind: 'personal' | 'project'
    readonly canvasId: string
    readonly projectId?: string | null
  }
  readonly outputCapabilityId: string
}

export type CanvasExportAnswer = PersonalAnswer<{
  readonly status: 'exported'
  readonly outputName: string
  readonly packageId: string
  readonly recoveryId: string
}>

const AS_EVIDENCE = { grant: 'rootGrantId', storageEpoch: true, rendererSession: true } as const

/** A personal canvas, or the project that a canvas cannot be saved in. */
export type DraftSource = { readonly canvasId: string } | { readonly projectRoot: string }

export const PERSONAL_CANVAS_CHANNELS = Object.freeze({
  listPersonalCanvases: request<[], PersonalAnswer<PersonalCanvasList>>('desktop:list-managed-canvases'),
  /** For a listing that answers "location-required": the user shows where the canvases are. */
  locatePersonalCanvases: request<[], PersonalAnswer>('desktop:locate-managed-canvases'),
  /** The first one asks where personal canvases are to be kept; backing out answers "cancelled". */
  createPersonalCanvas: request<[], PersonalAnswer<OpenedPersonalCanvas>>('desktop:create-managed-canvas'),
  /** A new canvas of what the page holds, with the files of the canvas that it came from, which is left alone. */
  keepPersonalDraft: request<
    [{ readonly source: DraftSource; readonly payloadPieces: readonly string[] }],
    PersonalAnswer<OpenedPersonalCanvas>
  >('desktop:keep-managed-canvas-draft'),
  openPersonalCanvas: request<[CanvasVersion], PersonalAnswer<OpenedPersonalCanvas>>(
    'desktop:rehydrate-managed-canvas',
  ),
  canReopenMigratedCanvas: request<[CanvasVersion], { readonly ok: boolean; readonly allowed: boolean }>(
    'desktop:can-rehydrate-migrated-canvas',
  ),
  /** `payloadPieces` is `workflowJsonPieces` of the `WorkflowPayload`. */
  savePersonalCanvas: request<
    [{ readonly canvasId: string; readonly payloadPieces: readonly string[] }],
    ChangedCanvas
  >('desktop:save-managed-canvas', { grant: 'rootGrantId' }),
  /** A page that holds this canvas's grant keeps it. */
  renamePersonalCanvas: request<[canvasId: string, title: string], ChangedCanvas>('desktop:rename-managed-canvas'),
  deletePersonalCanvas: request<
    [canvasId: string, options: { readonly confirmed: boolean }],
    PersonalAnswer<{ readonly canvasId: string; readonly recoveryId: string }>
  >('desktop:delete-managed-canvas'),
  readCanvasInformation: request<[canvasId: string], CanvasInformation>('desktop:read-managed-canvas-information'),
  showPersonalCanvas: request<[canvasId: string], PersonalAnswer>('desktop:show-managed-canvas'),
  resolveCanvasRecovery: request<
    [recoveryId: string, choice: RecoveryChoice],
    PersonalAnswer<Partial<OpenedPersonalCanvas> & { readonly status?: string }>
  >('desktop:resolve-managed-canvas-recovery'),
  acknowledgeCanvasTransaction: request<
    [Omit<CanvasTransactionReceipt, 'primaryDigest'> & { readonly primaryDigest?: string }],
    PersonalAnswer<{ readonly status: string }>
  >('desktop:acknowledge-managed-canvas-transaction'),
  selectPackageSource: request<[PackageKind], PackagePathAnswer>('desktop:select-portable-package-source'),
  selectExportTarget: request<[PackageKind, suggestedName: string], PackagePathAnswer>(
    'desktop:select-portable-export-target',
  ),
  releasePackageCapability: request<[capabilityId: string], { readonly ok: true; readonly released: boolean }>(
    'desktop:release-portable-capability',
  ),
  exportCanvasPackage: request<[CanvasExportRequest], CanvasExportAnswer>('desktop:export-portable-canvas'),
  reportPersonalRunEvidence: request<[RunEvidenceReport], PersonalAnswer>(
    'desktop:report-managed-canvas-run-evidence',
    AS_EVIDENCE,
  ),
  notifyPersonalRunEvidence: message<[RunEvidenceReport]>('desktop:notify-managed-canvas-run-evidence', AS_EVIDENCE),
})
