import type { CanvasScope, RunScope } from '#shared/kit/runtime-scopes.ts'
import type { Owner, SenderEvent } from '#main/storage/grants/types.ts'
import type { LegacyAssistantStorage } from '#main/storage/locations/requests/needs.ts'
import type { ModelFailure } from '../watch.ts'
import type { CloudRunFacades } from './router/cloud-runs.ts'
import type { RuntimeStore } from './types.ts'

// Every canvas keeps its assistant's memory in its own folder. The router binds a page to the canvas that it shows and
// sends each call to the folder of the scope that the call names.

export interface BindResult {
  /** "legacy-central" while the data still lies in the older central store. */
  readonly mode: 'owned' | 'legacy-central'
  readonly requestedCanvasScope: CanvasScope
  readonly storedCanvasScope: CanvasScope
  /** Raised by each activation of the canvas: what was bound at an earlier one is no longer valid. */
  readonly bindingRevision: number
  readonly migrationRequired: boolean
  readonly migrationReopenStatus?: 'awaiting-restart' | 'reopen-verified' | 'cleanup-pending' | 'cleaned'
  readonly migrationTransactionId?: string
}

export interface BindingInspection extends Pick<
  BindResult,
  'mode' | 'requestedCanvasScope' | 'storedCanvasScope' | 'migrationReopenStatus' | 'migrationTransactionId'
> {
  readonly authorityEpoch: number
  readonly identityRevision: number
  readonly storageKind: 'project' | 'personal'
  readonly workflowFileName: string
}

/** Keeps a run's folder bound while the run works, whatever the pages show meanwhile. */
export interface RunStorageOwner {
  /** Store calls of the operation go to the captured folder. */
  readonly run: <Result>(operation: () => Promise<Result>) => Promise<Result>
  /** Another handle on the same folder; the last one released lets it go. */
  readonly retain: () => RunStorageOwner
  readonly release: () => void
}

export interface CapturedRunStorageOwner extends RunStorageOwner {
  /** Names for the model and the user, never a whole path; each is empty where it does not apply. */
  readonly describeLocation: () => {
    readonly source: 'accepted-canvas-owner'
    readonly storageKind: 'project' | 'personal' | 'unknown'
    readonly projectDirectory: string
    readonly canvasFile: string
  }
  readonly retain: () => CapturedRunStorageOwner
}

export type PageOrRequest = Owner | SenderEvent

/** Where the records of a canvas's imported conversations stand. */
export interface MigrationOwner {
  readonly ownedRoot: string
  readonly storedCanvasScope: CanvasScope
}

export interface OwnedRuntimeRouter extends RuntimeStore, LegacyAssistantStorage, Partial<CloudRunFacades> {
  readonly resolveMigrationOwner: (canvasScope: CanvasScope) => MigrationOwner
  readonly bind: (event: SenderEvent, canvasScope: CanvasScope) => Promise<BindResult>
  readonly bindMany: (event: SenderEvent, canvasScopes: readonly CanvasScope[]) => Promise<readonly BindResult[]>
  readonly revokeSender: (page: PageOrRequest) => boolean
  readonly hasSenderBinding: (page: PageOrRequest, canvasScope: CanvasScope, bindingRevision?: number) => boolean
  /** Null for a canvas that no page has bound. */
  readonly inspectBinding: (canvasScope: CanvasScope) => BindingInspection | null
  readonly captureRunStorageOwner: (scope: RunScope) => CapturedRunStorageOwner
  /** Only looks on. */
  readonly observeModelFailure?: (failure: ModelFailure) => unknown
}
