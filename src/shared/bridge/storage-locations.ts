import { pushedEvent, request, type Result } from './channel.ts'

export const LOCATION_KINDS = ['personal', 'cache'] as const
export type LocationKind = (typeof LOCATION_KINDS)[number]

/** "assistant": the records of one canvas that still lie in the central assistant folder. */
export type MoveKind = LocationKind | 'assistant'

export const CLEANUP_STATES = [
  'switch-pending',
  'awaiting-restart',
  'eligible',
  'cleanup-pending',
  'cleaned',
  'rolled-back',
  'retained-before-restart',
] as const
export type CleanupState = (typeof CLEANUP_STATES)[number]

export interface DirectorySize {
  readonly available: boolean
  readonly bytes: number
  readonly complete: boolean
  readonly reason: 'complete' | 'limit' | 'canceled' | 'permission' | 'unavailable'
}

export interface StorageMigrationProgress {
  readonly transactionId: string
  readonly kind: MoveKind
  readonly phase: 'preparing' | 'copying' | 'verifying' | 'switching'
  readonly copiedBytes: number
  readonly totalBytes: number
  readonly canCancel: boolean
  readonly cancelRequested: boolean
  readonly startedAt: number
}

/** What the page sees of a move's proof. */
export interface CleanupListing {
  readonly transactionId: string
  readonly kind: MoveKind
  /** "prepared": the copy was never finished. */
  readonly state: CleanupState | 'prepared' | 'recovery-required'
  readonly sourcePath: string
  readonly targetPath: string
  readonly totalBytes: number
  readonly targetBytes?: number
}

export interface LocationOverview {
  readonly path: string
  /** False until the first personal canvas has been given a place. */
  readonly chosen: boolean
  readonly size: DirectorySize
  readonly restartPending: boolean
  /** Where the location will be after the restart, when that is known. */
  readonly pendingPath?: string
}

export interface StorageOverview extends Readonly<Record<LocationKind, LocationOverview>> {
  readonly moves: readonly StorageMigrationProgress[]
  /** The newest first. */
  readonly proofs: readonly CleanupListing[]
  /** Copies of the personal canvases that a fresh one replaced at a restart, and that are still there. */
  readonly retainedCopies: readonly string[]
}

export interface SelectedLocation {
  readonly selectionId: string
  readonly displayPath: string
  readonly availableBytes: number
  readonly estimatedBytes: number
  readonly requiresMigration: boolean
  readonly requiresRestart: boolean
  readonly warning: string
}

export interface ReopenResult {
  readonly ok: boolean
  readonly status: 'eligible' | 'rolled-back' | 'recovery-required'
  readonly transactionId: string
}

export type StorageChangeReason =
  | 'migration-progress'
  | 'migration-finished'
  | 'personal-restart-required'
  | 'cache-restart-required'
  | 'assistant-migrated'
  | 'old-storage-released'
  | 'old-assistant-storage-released'
  | 'personal-restart-deferred'
  | 'personal-ready-to-restart'
  | 'personal-initialized'

export interface StorageNotice {
  readonly reason: StorageChangeReason
  /** Comes along so that following a move does not measure the folders again and again. */
  readonly moves: readonly StorageMigrationProgress[]
}

export type SelectionAnswer =
  | Result<SelectedLocation & { readonly status: 'selected' }, { readonly status: 'invalid' | 'blocked' }>
  | { readonly ok: false; readonly status: 'cancelled' }

export type MoveRequest =
  | { readonly kind: LocationKind; readonly selectionId: string }
  | { readonly kind: 'assistant'; readonly canvasScope: object }

export type MoveAnswer = Result<
  {
    readonly status: string
    readonly transactionId?: string
    readonly copiedBytes: number
    readonly totalBytes: number
  },
  { readonly status: string }
>

export type ReleaseAnswer = Result<
  { readonly status: string; readonly releasedBytes?: number; readonly preservedCount?: number },
  { readonly status: string }
>

type OfKind = { readonly kind: LocationKind }
type OfMove = { readonly transactionId: string }

export const STORAGE_LOCATION_CHANNELS = Object.freeze({
  getStorageOverview: request<[], StorageOverview>('desktop:get-storage-overview'),
  selectStorageLocation: request<[OfKind], SelectionAnswer>('desktop:select-storage-location'),
  startStorageMove: request<[MoveRequest], MoveAnswer>('desktop:start-storage-move'),
  cancelStorageMove: request<[OfMove], Result>('desktop:cancel-storage-move'),
  /** Answers once the verification of this start has ended. */
  verifyStorageAfterRestart: request<[], Result<{ readonly results: readonly ReopenResult[] }>>(
    'desktop:verify-storage-after-restart',
  ),
  releaseOldStorage: request<[OfMove & { readonly confirmed: boolean }], ReleaseAnswer>('desktop:release-old-storage'),
  clearCache: request<[], Result<{ readonly releasedBytes: number }>>('desktop:clear-cache'),
  showStorageLocation: request<[OfKind], Result>('desktop:show-storage-location'),
  deferStorageRestart: request<[], Result<{ readonly status: 'deferred' }>>('desktop:defer-storage-restart'),
  /** Saves the shown canvas, finishes a pending move of personal storage and starts the application again. */
  restartApp: request<[], Result>('desktop:restart-app'),
  onStorageChanged: pushedEvent<StorageNotice>('desktop:storage-changed'),
})
