import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import type { BindResult } from '../router-types.ts'
import type { BoundRoot } from './root-turns.ts'

export interface VerifiedBinding extends BoundRoot {
  readonly mode: BindResult['mode']
  /** The canvas as the pages name it. */
  readonly requestedCanvasScope: CanvasScope
  readonly requestedDigest: string
  /** The canvas as its data names it: a project's folder may have been renamed since. */
  readonly storedCanvasScope: CanvasScope
  readonly storedDigest: string
  /** Where store calls go: the canvas's own folder, or the central one that earlier versions used. */
  readonly rootPath: string
  /** The canvas's own runtime folder. */
  readonly runtimeRoot: string
  readonly ownerRootPath: string
  readonly canvasId: string
  readonly storageKind: 'project' | 'personal'
  readonly workflowFileName: string
  readonly authorityEpoch: number
  readonly identityRevision: number
  /** Of the canvas's own folder, as the page's grant names it. */
  readonly rootIdentityKey: string
  /** Of the central folder, when it was looked at. */
  readonly centralFingerprint: string | null
  readonly migrationReopenStatus?: BindResult['migrationReopenStatus']
  readonly migrationTransactionId?: string
}

/** One for each canvas, changed in place: calls that wait for their turn see where it leads now. */
export type OwnedRuntimeBinding = { -readonly [Field in keyof VerifiedBinding]: VerifiedBinding[Field] } & {
  /** Each page that shows the canvas, with the epoch at which it was attached. */
  readonly senderEpochs: Map<number, number>
}

/** Of a run that was accepted: it stays as it was, with the very folder. */
export type CapturedBinding = VerifiedBinding & { readonly fixedStorageIdentity: string }
