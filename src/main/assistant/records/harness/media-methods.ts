import type { MediaKind } from '#shared/canvas/types.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { MediaEvidence, MediaSources, MediaUploads } from '../media/types.ts'
import type { MediaPresentationSource } from '../presentation/types.ts'
import type { SubmissionMedia, ThreadMessage } from '../threads/types.ts'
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

export interface OfEarlierMessage extends OnRun {
  readonly messageId: string
  readonly now: number
}

export type HistoryBatch =
  | { readonly found: false; readonly reason?: 'original-unavailable' }
  | { readonly found: true; readonly duplicate: boolean; readonly sourcesJson: string }

export type HistoryCapture =
  | { readonly found: false; readonly reason?: 'original-unavailable' }
  | { readonly found: true; readonly duplicate: boolean; readonly sourceJson: string }

export interface MediaHistoryMethods {
  /** All attachments of one message, or none. */
  readonly captureHarnessHistoricalMediaSources: (
    input: OfEarlierMessage & { readonly attachmentRefDigests: readonly string[] },
  ) => Promise<HistoryBatch>
  /** With the proof of a tool call, for that call alone. */
  readonly captureHarnessHistoricalMediaSource: (
    input: OfEarlierMessage & { readonly attachmentRefDigest: string; readonly toolSourceJson?: string },
  ) => Promise<HistoryCapture>
}

export interface CapturedMedium {
  readonly attachmentRefDigest: string
  readonly type: MediaKind
  /** As found in the bytes. */
  readonly mimeType: string
  readonly bytes: Uint8Array
}

/** For the media of messages that are sent to a working task. */
export interface SubmissionMediaMethods {
  /** Keeps the bytes for the run and names them. Nothing is recorded yet. */
  readonly writeHarnessSubmissionMediaBlob: (
    input: OnRun & CapturedMedium,
  ) => Promise<SubmissionMedia['sources'][number]>
  readonly verifyHarnessSubmissionMedia: (
    input: OnRun & { readonly capsule: SubmissionMedia; readonly message: ThreadMessage },
  ) => Promise<true>
  /** Whoever opens a source closes it. */
  readonly openHarnessSubmissionMedia: (
    input: OnRun & { readonly messageId: string; readonly attachmentRefDigest: string },
  ) => Promise<OpenedSource>
}
