import type { MediaKind } from '#shared/canvas/types.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { MediaEvidence, MediaSources, MediaUploads } from '../media/types.ts'
import type { MediaPresentationSource } from '../presentation/types.ts'
import type { Snapshot } from './snapshot.ts'

// The operations that the agent loop adds to the run store for the media that its model may see.

export interface BlobFacts {
  readonly sha256: string
  readonly sizeBytes: number
}

export interface BlobHandle extends BlobFacts {
  /** Checks all of it, each time. */
  readonly readBytes: () => Uint8Array
  readonly close: () => void
}

interface OnRun {
  readonly scope: RunScope
}

export interface CapturedSource {
  /** Canonical. */
  readonly sourceJson: string
  readonly duplicate: boolean
}

export interface OpenedSource extends BlobHandle {
  readonly sourceJson: string
}

export interface MediaSourceMethods {
  readonly captureHarnessMessageMediaSource: (
    input: OnRun & {
      readonly attachmentRefDigest: string
      readonly type: MediaKind
      /** As found in the bytes. */
      readonly mimeType: string
      readonly now: number
      readonly bytes: Uint8Array
    },
  ) => Promise<CapturedSource>
  readonly captureHarnessToolMediaSource: (
    input: OnRun & { readonly readReceiptJson: string; readonly now: number; readonly bytes: Uint8Array },
  ) => Promise<CapturedSource>
  /** Whoever opens a source closes it. */
  readonly openHarnessMediaSource: (input: OnRun & { readonly sourceId: string }) => Promise<OpenedSource>
  readonly readHarnessMediaSources: (input: OnRun) => Promise<Snapshot<MediaSources>>
  readonly readHarnessMediaPresentationSources: (input: OnRun) => Promise<Snapshot<readonly MediaPresentationSource[]>>
}

export interface MediaUploadMethods {
  readonly readHarnessMediaUploads: (input: OnRun) => Promise<Snapshot<MediaUploads>>
  readonly appendHarnessMediaUpload: (
    input: OnRun & {
      readonly expectedVersion: number
      /** Canonical. */
      readonly eventJson: string
      readonly now: number
    },
  ) => Promise<Snapshot<MediaUploads> & { readonly duplicate: boolean }>
}

export interface MediaEvidenceMethods {
  readonly readHarnessMediaEvidence: (input: OnRun) => Promise<Snapshot<MediaEvidence>>
  readonly appendHarnessMediaEvidence: (
    input: OnRun & { readonly expectedVersion: number; readonly snapshotJson: string; readonly now: number },
  ) => Promise<Snapshot<MediaEvidence>>
}
