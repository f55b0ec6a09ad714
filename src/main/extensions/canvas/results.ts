import type { ArtboardBatch, EditedResult } from '#shared/bridge/extensions.ts'
import type { ImageEditSource } from '#shared/canvas/types.ts'
import type { ExtensionManifest } from '#shared/extensions/contract.ts'
import type { Box } from '#shared/extensions/editor/jobs.ts'
import type { VerifiedExtensionPackage } from '../packages/package.ts'
import type { EditedSession, InspectImage, RootWork } from './types.ts'

// What an editing session asks of the records of its results. Everything runs while the canvas root is held.

/** One saved picture, from the first mark of its request to the saved canvas that shows it. */
export interface ResultRecord {
  readonly resultId: string
  readonly extensionDigest: string
  readonly requestId: string
  readonly state: 'staged' | 'materialized' | 'committed'
  /** Null while staged. */
  readonly result: EditedResult | null
}

export interface BatchRecord {
  readonly identity: { readonly batchId: string; readonly extensionDigest: string }
  readonly requestId: string
  readonly phase: 'staged' | 'materialized' | 'committed'
  /** Planned while staged: its files may not exist yet. */
  readonly result: ArtboardBatch
}

export interface Submission {
  readonly requestId: string
  readonly bytes: Buffer
  readonly state: unknown
  readonly document: Buffer | null
  readonly inspectImage: InspectImage
}

/** As the page sent it: `materializeBatch` checks it all, in its order. */
export interface BatchSubmission {
  readonly requestId: unknown
  readonly outputs: unknown
  readonly state: unknown
  readonly document: unknown
}

/** What an earlier edit has left. */
export interface EditableDocument {
  readonly state: unknown
  readonly bytes: Buffer
  readonly document: Buffer | null
}

export interface ResultNeeds {
  /** Throws when the package is gone or no longer verifies: then its results cannot be finished either. */
  readonly readPackage: (digest: string) => VerifiedExtensionPackage
}

/** Made by `createExtensionResults(needs: ResultNeeds)`. */
export interface ExtensionResults {
  readonly readResult: (rootPath: string, session: EditedSession) => ResultRecord | null
  /** An earlier unconfirmed result of the same picture, if it can still be finished. */
  readonly findPending: (root: RootWork, session: EditedSession) => ResultRecord | null
  readonly readEditable: (rootPath: string, source: ImageEditSource, manifest: ExtensionManifest) => EditableDocument
  readonly materializeResult: (root: RootWork, session: EditedSession, submission: Submission) => EditedResult
  readonly commitResult: (root: RootWork, session: EditedSession) => EditedResult
  readonly readBatch: (rootPath: string, session: EditedSession) => BatchRecord | null
  readonly findPendingBatch: (root: RootWork, session: EditedSession) => BatchRecord | null
  /** The answer's batch id is the session's `replacementId` when the staged batch had to give way. */
  readonly materializeBatch: (
    root: RootWork,
    session: EditedSession,
    request: BatchSubmission,
    inspectImage: InspectImage,
  ) => ArtboardBatch
  readonly commitBatch: (root: RootWork, session: EditedSession) => ArtboardBatch
  readonly blankInput: (dimensions: unknown) => { readonly bytes: Buffer; readonly bounds: Box }
}
