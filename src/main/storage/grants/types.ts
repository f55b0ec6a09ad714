import type { HostPage } from '#desktop/host.ts'
import type { FileIdentity } from '#main/platform/files/owned-paths.ts'

export type StorageKind = 'personal' | 'project'

/** What storage needs of a page. */
export type Sender = Pick<HostPage, 'id' | 'on' | 'isDestroyed'>

export type Owner = Pick<Sender, 'id'>

export interface SenderEvent {
  readonly sender: Sender
}

/** Two numbers: the root folder's device and inode. It lasts as long as the folder. */
export type StorageIdentity = `${string}:${string}`

/** Four numbers: device and inode of the root, then of its marker. Every save changes it. */
export type RootIdentityKey = `${string}:${string}:${string}:${string}`

/** Names the place of a canvas: a personal one by its id, a project's by root and file name. */
export interface CanvasStorageLocator {
  readonly storageKind: StorageKind
  readonly canvasId?: string
  readonly rootPath?: string
  /** Stands in for an empty `rootPath` of a project. */
  readonly projectFolderPath?: string
  readonly workflowFileName?: string
  /** The page's own id of the project: only ever compared with what the page echoes. */
  readonly projectId?: string | null
}

/** A place whose canvas file has been read strictly. */
export interface VerifiedStorageRecord {
  readonly storageKind: StorageKind
  readonly canvasId: string
  readonly locatorKey: string
  readonly rootPath: string
  readonly markerPath: string
  readonly primaryPath: string
  readonly primaryDigest: string
  readonly workflowFileName: string
}

export interface CanvasStorageSnapshot extends VerifiedStorageRecord {
  readonly markerIdentity: FileIdentity
  readonly primaryIdentity: FileIdentity
  readonly rootIdentity: FileIdentity
}

/** The authority's live record: a save or a revocation shows in it at once. */
export interface StorageGrantContext extends CanvasStorageSnapshot {
  readonly epoch: number
  readonly expiresAt: number
  readonly grantId: string
  readonly identityRevision: number
  readonly ownerId: number
  readonly rootIdentityKey: RootIdentityKey
  /** Of the version that a save is writing, until it is published. */
  readonly sentDigest?: string
}

export type RevocationReason =
  | 'destroyed'
  | 'navigation'
  | 'expired'
  | 'identity-changed'
  | 'save-unsettled'
  | 'switch-committed'
  | 'switch-rolled-back'
  | 'rollback-identity-changed'
  | 'revoked'

export type RevocationListener = (context: StorageGrantContext, reason: RevocationReason) => void

/** A grant as it was when a piece of work was prepared. */
export interface CanvasStorageContext {
  readonly canvasId: string
  readonly epoch: number
  readonly grantId: string
  readonly locatorKey: string
  readonly ownerId: number
  readonly primaryDigest: string
  readonly rootIdentity: FileIdentity
  readonly rootIdentityKey: RootIdentityKey
  readonly storageIdentity: StorageIdentity
  readonly rootPath: string
  readonly storageKind: StorageKind
  readonly workflowFileName: string
}

/** Exactly one of `canvasIdentity` (personal) and `rootIdentity` (project) is not empty. */
export interface LeaseStorageFacts {
  readonly canvasIdentity: string
  readonly kind: StorageKind
  readonly locatorKey: string
  readonly rootIdentity: StorageIdentity | ''
  readonly storageIdentity: StorageIdentity
  readonly workflowIdentity: { readonly fileName: string; readonly workflowId: string }
}

export interface GenerationLeaseContext extends LeaseStorageFacts {
  readonly authorityEpochAtIssue: number
  readonly basePrimaryDigest: string
  readonly generationAttemptId: string
  readonly inputSignature: string
  readonly nodeId: string
  readonly nodeType: 'image' | 'audio' | 'video'
  readonly resultPolicy?: 'media-result-v1' | 'text-result-v1'
  readonly ownerId: string
  readonly rootPath: string
  readonly taskId: string
  readonly workflowScopeKey: string
}

/** "detached": the storage stands, but the lease's page no longer holds the grant that it was issued under. */
export type LeaseInspection =
  | (LeaseStorageFacts & { readonly current: true; readonly state: 'active' | 'detached' })
  | { readonly current: false; readonly state: 'storage-changed' }

/** A canvas as a verified save left it. */
export interface SavedCanvas {
  readonly rootPath: string
  readonly workflowFileName: string
  readonly canvasId: string
  readonly primaryDigest: string
}
