/*
 * Joins the agent loop's groups of methods into the one type that the run store offers, and
 * declares those of the thread store. The two stores complement each other for media: the thread
 * proves where an attachment of a message comes from and may name candidate runs, and the caller
 * then looks for the original in those runs.
 */
import type { MediaKind } from '#shared/canvas/types.ts'
import type { ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { MessageMediaOrigin } from '../media/types.ts'
import type { ThreadMessage } from '../threads/types.ts'
import type {
  MediaEvidenceMethods,
  MediaHistoryMethods,
  MediaSourceMethods,
  MediaUploadMethods,
  SubmissionMediaMethods,
} from './media-methods.ts'
import type { PresentationMethods } from './presentation-methods.ts'
import type {
  MessagePreparationMethods,
  GenerationMethods,
  GoalMethods,
  JournalMethods,
  ModelSessionMethods,
  MutationConfirmationMethods,
  TurnRecordMethods,
} from './run-methods.ts'

// The operations that the agent loop adds to the two stores.

export type HarnessRunMethods = JournalMethods &
  GoalMethods &
  ModelSessionMethods &
  TurnRecordMethods &
  GenerationMethods &
  MutationConfirmationMethods &
  MediaSourceMethods &
  MediaUploadMethods &
  MediaEvidenceMethods &
  MediaHistoryMethods &
  PresentationMethods &
  MessagePreparationMethods &
  SubmissionMediaMethods

interface OfMessage {
  readonly scope: ThreadScope
  readonly messageId: string
}
/**
 * The digest names an attachment within one message, so it is passed together with the message and
 * not alone.
 */
type OfAttachment = OfMessage & { readonly attachmentRefDigest: string }

export interface AttachmentEntry {
  readonly messageId: string
  readonly messageDigest: string
  readonly attachmentRefs: readonly string[]
}

/** A run that may hold the original of an attachment: a place to look, and no proof. */
export interface CandidateRun {
  readonly runId: string
  /**
   * Stands beside the id so that a caller can compare the run it loads with the one that was
   * meant.
   */
  readonly runDigest: string
}

/**
 * Only `proof` may be relied on. The list is a set of hints and may be empty, which takes nothing
 * away from the proof.
 */
interface ProvenCandidates {
  readonly proof: MessageMediaOrigin
  readonly candidates: readonly CandidateRun[]
}

/** What the thread proves of the media that its messages carry. */
export interface MessageMediaMethods {
  readonly readHarnessMessageMediaProof: (input: OfAttachment) => Promise<MessageMediaOrigin>
  readonly readHarnessMessageMediaLabel: (
    input: OfAttachment,
  ) => Promise<{ readonly proof: MessageMediaOrigin; readonly label: string; readonly nodeId: string }>
  readonly readHarnessMessageAttachmentLocators: (input: OfMessage) => Promise<AttachmentEntry>
  readonly readHarnessMessageAttachmentDirectory: (input: {
    readonly scope: ThreadScope
    readonly messageIds: readonly string[]
  }) => Promise<readonly AttachmentEntry[]>
  /**
   * Takes two messages: the one that carries the attachment, and the current one.
   */
  readonly readHarnessHistoricalMediaCandidates: (
    input: OfAttachment & { readonly currentMessageId: string },
  ) => Promise<ProvenCandidates>
  readonly readHarnessMessageMediaPreviewCandidates: (
    input: OfAttachment,
  ) => Promise<ProvenCandidates & { readonly label: string; readonly type: MediaKind }>
}

export interface HarnessThreadMethods extends MessageMediaMethods {
  /**
   * `runId` exists only in the accepted answer, so test `accepted` before reading it.
   */
  readonly reconcileHarnessGoalSubmission: (input: {
    readonly scope: ThreadScope
    readonly submissionId: string
    readonly now: number
  }) => Promise<{ readonly accepted: false } | { readonly accepted: true; readonly runId: string }>
  readonly readHarnessGoalMessageProof: (input: {
    readonly scope: ThreadScope
    readonly messageId: string
  }) => Promise<{ readonly message: ThreadMessage; readonly messageDigest: string }>
}
