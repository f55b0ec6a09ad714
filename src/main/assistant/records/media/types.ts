import type { MediaMode, TurnMediaSnapshot } from '#shared/assistant/model/wire-records.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import type { RuntimeMediaMetadata } from '#main/media/inputs/media-metadata.ts'

// The media that a run may show to its model. A source names bytes and proves where they came from; the bytes lie
// in the run's private store under their digest.

export const MEDIA_SOURCE_KIND = 'harness-media-source-recorded'
export const MAX_MEDIA_SOURCES = 64
export const MAX_MEDIA_SOURCE_BYTES = 268_435_456

export interface MessageMediaOrigin {
  readonly kind: 'message'
  readonly messageId: string
  readonly messageDigest: string
  readonly attachmentRefDigest: string
}

export interface ToolMediaOrigin {
  readonly kind: 'tool'
  readonly localTurnId: string
  readonly toolCallId: string
  readonly sourceDigest: string
  readonly readReceiptRef: string
}

interface SourceFacts<Schema extends string, Origin> {
  readonly schema: Schema
  readonly sourceId: string
  readonly runDigest: string
  readonly goalRevision: number
  readonly origin: Origin
  readonly type: MediaKind
  readonly mimeType: string
  readonly sha256: string
  readonly sizeBytes: number
}

/** An attachment of the message that the run's goal, or a later goal input, came from. */
export type MessageMediaSource = SourceFacts<'main-media-source-v1' | 'main-goal-media-source-v1', MessageMediaOrigin>

/** A node's original, or an attachment of the thread's history, that a tool read. `readReceiptJson` proves it. */
export interface ToolMediaSource extends SourceFacts<
  'main-tool-media-source-v1' | 'main-history-tool-media-source-v1',
  ToolMediaOrigin
> {
  readonly readReceiptJson: string
}

/** Copied from an earlier run of the thread. */
export interface HistoricalMediaSource extends SourceFacts<'main-historical-media-source-v1', MessageMediaOrigin> {
  readonly history: {
    readonly runId: string
    readonly runDigest: string
    readonly sourceId: string
    readonly sourceDigest: string
  }
}

export type HarnessMediaSource = MessageMediaSource | ToolMediaSource | HistoricalMediaSource

/** The run's `mainMediaSources`, by source id in the order of recording. */
export interface MediaSources {
  readonly version: number
  readonly sources: Readonly<Record<string, HarnessMediaSource>>
}

export const MEDIA_UPLOAD_KIND = 'harness-media-upload-recorded'

export type MediaUploadEvent =
  | {
      readonly type: 'requested'
      readonly sourceId: string
      readonly accountDigest: string
      readonly mode: MediaMode
    }
  | {
      readonly type: 'reused'
      readonly sourceId: string
      readonly accountDigest: string
      readonly mode: MediaMode
      readonly originalSourceId: string
    }
  | { readonly type: 'acknowledged'; readonly sourceId: string; readonly assetId: string }
  | { readonly type: 'unknown'; readonly sourceId: string }
  | { readonly type: 'metadata'; readonly sourceId: string; readonly metadata: RuntimeMediaMetadata }

export interface HarnessMediaUploadEntry {
  readonly sourceId: string
  readonly accountDigest: string
  readonly appId: string
  readonly mode: MediaMode
  readonly state: 'requested' | 'acknowledged' | 'unknown' | 'metadata-verified' | 'reused'
  readonly assetId?: string
  readonly metadata?: RuntimeMediaMetadata
  readonly originalSourceId?: string
}

/** The run's `mainMediaUploads`, by source id. */
export interface MediaUploads {
  readonly version: number
  readonly entries: Readonly<Record<string, HarnessMediaUploadEntry>>
  readonly events: readonly string[]
}

export const MESSAGE_MEDIA_KIND = 'harness-message-media-preparation-recorded'

export interface MessageMediaIntent {
  readonly schema: 'main-message-media-preparation-v1'
  readonly runDigest: string
  readonly goalRevision: number
  readonly registryRevision: string
  readonly budgetOfferId: string
  readonly messageId: string
  readonly messageDigest: string
  readonly sources: readonly {
    readonly sourceId: string
    readonly attachmentRefDigest: string
    readonly type: MediaKind
    readonly remote: boolean
  }[]
}

export const MEDIA_PREPARATION_FAILURES = [
  'source-limit',
  'source-timeout',
  'source-changed',
  'source-unavailable',
] as const
export type MediaPreparationFailure = (typeof MEDIA_PREPARATION_FAILURES)[number]

/** The run's `mainMessageMediaPreparation`. No turn starts before it is ready, also without media. */
export interface MessageMediaPreparation {
  readonly version: number
  readonly intent: MessageMediaIntent | null
  readonly phase: 'none' | 'preparing' | 'ready' | 'failed'
  readonly failure: MediaPreparationFailure | null
}

export const MEDIA_EVIDENCE_KIND = 'harness-media-evidence-recorded'
export const MEDIA_HISTORY_KIND = 'harness-media-history-recorded'

/** The run's `mainMediaEvidence`: what the service last said of the task's media. */
export interface MediaEvidence {
  readonly version: number
  readonly snapshot: TurnMediaSnapshot | null
}
