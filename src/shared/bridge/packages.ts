import type {
  OpenedPersonalCanvas,
  RunObservation,
  CanvasExportRequest,
  ManagedCanvasRecord,
  PersonalAnswer,
} from './personal-canvases.ts'
import { pushedEvent, request, type Result } from './channel.ts'
import type { WorkflowSummary } from './workflow-payload.ts'

// Portable packages, and copies of a canvas between personal storage and projects. Paths never cross the bridge on the
// way in: the page names what the user chose by a one-use id.

/** A project's id is the path of its verified folder. */
export type CanvasLocator = CanvasExportRequest['locator']

export type PackageAnswer<Fields = object> = Result<Fields, { readonly status: string; readonly recoveryId?: string }>

export const PACKAGE_PHASES = ['reading', 'copying', 'checking'] as const

/** Sent a few times a second while an export, an import or a copy runs. */
export interface PackageProgress {
  readonly phase: (typeof PACKAGE_PHASES)[number]
  readonly bytesDone: number
  /** 0 while it is not known. */
  readonly bytesTotal: number
}

/** What ends an export: the file that it replaced is deleted only then. */
export interface ExportReceipt {
  readonly transactionId: string
  readonly packageId: string
}

export interface ExportRecovery {
  readonly ok: boolean
  readonly status: string
  readonly recoveryId: string
  /** Of an export that only waits for its receipt. */
  readonly packageId?: string
  readonly outputName?: string
  readonly error?: string
}

interface ObservedSources {
  readonly renderer: RunObservation
  readonly removal: RunObservation
  readonly assistant: RunObservation
  readonly ownerEpoch: string | number
}

/** Every report raises all three revisions. It serves one copy or export, and only for a few seconds. */
export interface CanvasEvidenceReport extends ObservedSources {
  readonly locator: CanvasLocator
}

/** A copied canvas that still has to be shown and acknowledged. */
export interface CopiedCanvas {
  readonly recoveryId: string
  readonly locator: CanvasLocator
  readonly primaryDigest?: string
  /** Of a personal one. */
  readonly canvas?: ManagedCanvasRecord
  /** Of one in a project. */
  readonly projectWorkflow?: WorkflowSummary
}

export interface CopyReceipt {
  readonly transactionId: string
  readonly workflowId: string
  readonly primaryDigest: string
}

export type CopyRecovery =
  | Result<
      CopiedCanvas & { readonly status: 'renderer-ack-required' },
      { readonly status: string; readonly recoveryId?: string; readonly locator?: CanvasLocator }
    >
  | { readonly ok: true; readonly status: 'acknowledged-recovered'; readonly recoveryId: string }

export interface ProjectExportRequest {
  readonly sourceCapabilityId: string
  readonly outputCapabilityId: string
  readonly projectName: string
  readonly workflowFileNames: readonly string[]
  readonly evidenceTokensByWorkflow: Readonly<Record<string, string>>
}

export interface ProjectEvidenceReport {
  readonly sourceCapabilityId: string
  readonly workflowFileName: string
  readonly rendererRevision: number
  readonly removalRevision: number
  readonly assistantRevision: number
  readonly renderer: RunObservation['state']
  readonly removal: RunObservation['state']
  readonly assistant: RunObservation['state']
  readonly ownerEpoch: string
}

export interface ImportedCanvasSummary {
  readonly canvasId: string
  readonly title: string
  readonly workflowFileName: string
  readonly primaryDigest: string
}

export interface ImportedProjectRecord {
  readonly projectId: string
  readonly name: string
  readonly rootPath: string
  /** As the page's list of projects knows the folder. */
  readonly identityKey: string
  readonly workflowFiles: readonly string[]
  readonly workflowDigests: Readonly<Record<string, string>>
  readonly projectDigest: string
  readonly canvases: readonly ImportedCanvasSummary[]
}

export interface ProjectImportReceipt {
  readonly transactionId: string
  readonly projectId: string
  readonly projectDigest: string
}

export interface ProjectRecoveryOutcome {
  readonly ok: boolean
  readonly status: string
  readonly recoveryId?: string
  readonly project?: ImportedProjectRecord
  readonly packageId?: string
  readonly error?: string
  readonly cleanupError?: string
}

type CapabilityAnswer = Result<
  { readonly capabilityId: string },
  { readonly status?: string; readonly cancelled?: boolean }
>

export const PACKAGE_CHANNELS = Object.freeze({
  /** A new personal canvas, handed over like one that was just created. */
  importCanvasPackage: request<[{ readonly sourceCapabilityId: string }], PersonalAnswer<OpenedPersonalCanvas>>(
    'desktop:import-portable-canvas',
  ),
  acknowledgeCanvasExport: request<[ExportReceipt], PersonalAnswer<{ readonly status: string }>>(
    'desktop:acknowledge-portable-canvas-export',
  ),
  listCanvasExportRecoveries: request<[], { readonly ok: true; readonly recoveries: readonly ExportRecovery[] }>(
    'desktop:list-portable-canvas-export-recoveries',
  ),
  onPackageProgress: pushedEvent<PackageProgress>('desktop:portable-package-progress'),

  reportCanvasRunEvidence: request<
    [CanvasEvidenceReport],
    PackageAnswer<{ readonly status: 'registered'; readonly primaryDigest: string }>
  >('desktop:report-portable-canvas-run-evidence'),
  copyProjectCanvasToPersonal: request<[{ readonly source: CanvasLocator }], PersonalAnswer<OpenedPersonalCanvas>>(
    'desktop:copy-project-canvas-to-personal',
  ),
  copyPersonalCanvasToProject: request<
    [{ readonly source: CanvasLocator; readonly targetProjectId: string }],
    PackageAnswer<CopiedCanvas>
  >('desktop:copy-personal-canvas-to-project'),
  finalizeCanvasCopy: request<[switchId: string, CopyReceipt], PackageAnswer<{ readonly status: string }>>(
    'desktop:finalize-portable-cross-ownership-copy',
  ),
  /** Carries on what a crash left. A canvas that waits is acknowledged when it is opened. */
  listCopyRecoveries: request<[], { readonly ok: true; readonly recoveries: readonly CopyRecovery[] }>(
    'desktop:list-portable-cross-ownership-recoveries',
  ),

  authorizeProjectPackageSource: request<[folderPath: string], CapabilityAnswer>(
    'desktop:authorize-portable-project-source',
  ),
  releaseProjectCapability: request<
    [capabilityId: string],
    { readonly ok: boolean; readonly status: 'released' | 'not-releasable' }
  >('desktop:release-portable-project-capability'),
  selectProjectTargetParent: request<[], CapabilityAnswer>('desktop:select-portable-project-target-parent'),
  exportProjectPackage: request<
    [ProjectExportRequest],
    PackageAnswer<{
      readonly status: 'exported'
      readonly recoveryId: string
      readonly packageId: string
      readonly outputName: string
    }>
  >('desktop:export-portable-project'),
  importProjectPackage: request<
    [{ readonly sourceCapabilityId: string; readonly targetParentCapabilityId: string }],
    PackageAnswer<{ readonly status: string; readonly recoveryId: string; readonly project: ImportedProjectRecord }>
  >('desktop:import-portable-project'),
  acknowledgeProjectExport: request<[ExportReceipt], ProjectRecoveryOutcome>(
    'desktop:acknowledge-portable-project-export',
  ),
  acknowledgeProjectImport: request<[ProjectImportReceipt], ProjectRecoveryOutcome>(
    'desktop:acknowledge-portable-project-import',
  ),
  finalizeProjectImport: request<[ProjectImportReceipt], ProjectRecoveryOutcome>(
    'desktop:finalize-portable-project-import',
  ),
  reportProjectRunEvidence: request<
    [ProjectEvidenceReport],
    PackageAnswer<{
      readonly status: 'registered'
      readonly evidenceToken: string
      readonly primaryDigest: string
      readonly revisions: Readonly<Record<'renderer' | 'removal' | 'assistant', number>>
    }>
  >('desktop:report-portable-project-run-evidence', { rendererSession: true }),
  listProjectPackageRecoveries: request<
    [],
    {
      readonly ok: true
      readonly startupRecoveries: readonly ProjectRecoveryOutcome[]
      readonly recoveries: readonly ProjectRecoveryOutcome[]
    }
  >('desktop:list-portable-project-recoveries'),
})
