/*
 * Takes in, checks and opens the media of messages sent to a run that is already under way. Bytes
 * are first written as a blob; later a capsule describing the sources is verified against the run,
 * its offer and the message, and a blob is opened by way of the capsule that the thread holds. New
 * media needs an active run, while opening kept media does not. The goal reader at the end makes
 * similar checks when a message changes the goal.
 */
import { canonicalJson, snapshotExact } from '#shared/kit/canonical-json.ts'
import { HEX64_PATTERN, isPlainObject, matches } from '#shared/kit/records.ts'
import type { SubmissionMediaMethods } from '../../records/harness/media-methods.ts'
import { harnessRuns } from '../../records/harness/owned-run.ts'
import type { GoalInputMessage } from '../../records/goals/types.ts'
import {
  assertCapability,
  clean,
  enabled,
  fail,
  offeredCapability,
  sources as sourcesOfCapsule,
} from '../../records/media/submission-media.ts'
import { nativeMode } from '../../records/media/turn-media.ts'
import type { MessageMediaSource } from '../../records/media/types.ts'
import { classifyUserReferences } from '../../records/media/user-references.ts'
import type { DerivedRunState } from '../../records/runs/types.ts'
import type { SubmissionMedia, ThreadMessage } from '../../records/threads/types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { RunStorePorts } from '../../store/types.ts'
import { openMediaBlobsLater, readMediaBlob } from '../media/blob-store.ts'
import { detectMimeType } from './media-source-methods.ts'

// The run store's operations on the media of messages that reach a working task.

type Ports = Pick<RunStorePorts, 'load' | 'threadStore' | 'ownedRoot'>

/** The offer of a run that takes media with later messages. */
function offerOf({ record, modelSession }: DerivedRunState, mustBeActive: boolean) {
  const { budgetOffer, close, cancel, fence } = modelSession ?? {}
  // Any one of these marks ends the intake of media: a stop intent or terminal on the record, or a
  // close, cancel or fence in the session.
  const isActive = !record.stopIntent && !record.terminal && !close && !cancel && !fence
  // Gives the offer itself, or a false value when the revision is missing or not enabled.
  const offer = budgetOffer?.registryRevision !== undefined && enabled(budgetOffer.registryRevision) && budgetOffer
  return offer && (isActive || !mustBeActive) ? offer : fail()
}

export function createSubmissionMediaMethods({ load, threadStore, ownedRoot }: Ports): SubmissionMediaMethods {
  const owned = harnessRuns(load, () => {
    throw new Error('HARNESS_MEDIA_SOURCE_OWNER')
  })
  // The blob store is reached through a function, so each use below calls blobs() first.
  const blobs = openMediaBlobsLater(ownedRoot)

  // Proves that a capsule belongs to this message and this run, then that the offer covers its
  // sources. Callers go on with the cleaned capsule returned here, not with the one they passed
  // in.
  function verify(
    state: DerivedRunState,
    capsule: unknown,
    message: Pick<ThreadMessage, 'messageId' | 'attachmentRefs'>,
    mustBeActive: boolean,
  ): SubmissionMedia {
    const { scope, runDigest, goal } = state.record
    const offer = offerOf(state, mustBeActive)
    const cleaned = clean(capsule, message, scope.runId)
    // The goal may have moved on since the capsule was made, so an older revision is accepted.
    // With the goal at 3, a capsule of revision 2 passes and one of 4 fails.
    const isOwn =
      cleaned.runDigest === runDigest &&
      cleaned.registryRevision === offer.registryRevision &&
      cleaned.goalRevision <= goal.revision
    if (!isOwn) return fail()
    assertCapability(cleaned.sources, offer)
    return cleaned
  }

  return Object.freeze<SubmissionMediaMethods>({
    async writeHarnessSubmissionMediaBlob(input) {
      if (!isPlainObject(input) || !(input.bytes instanceof Uint8Array)) return fail()
      // The bytes are taken out first, as snapshotExact is asked for exactly the four other
      // fields.
      const { bytes: given, ...rest } = input
      const fields = snapshotExact(rest, ['scope', 'attachmentRefDigest', 'type', 'mimeType'])
      const { scope, attachmentRefDigest, type, mimeType } = fields as unknown as typeof input
      // This copies the bytes before the first await. A caller that reuses its array meanwhile
      // cannot change what is checked and written.
      const bytes = Buffer.from(given as Uint8Array)
      const capability = offeredCapability(offerOf(await owned(scope), true))
      const mode = nativeMode(capability, type)
      // The declared type counts only if the offered mode lists it and the bytes themselves are
      // detected as the same. With no mode for this type the chain ends as undefined and the write
      // is refused.
      const isTaken =
        matches(attachmentRefDigest, HEX64_PATTERN) &&
        mode?.mimeTypes.includes(mimeType) &&
        bytes.length <= mode.maxSourceBytes &&
        detectMimeType(type, bytes) === mimeType
      if (!isTaken) return fail()
      // The limits are per run, so they are handed to the blob store together with the scope.
      const { maxPinnedBytesPerRun: maxPinnedBytes, maxUniqueAssetsPerRun: maxSources } = capability.limits
      const written = blobs().write({ scope, bytes, maxPinnedBytes, maxSources })
      return Object.freeze({ attachmentRefDigest, type, mimeType, ...written })
    },

    async verifyHarnessSubmissionMedia(input) {
      const { scope, capsule, message } = snapshotExact(input, [
        'scope',
        'capsule',
        'message',
      ]) as unknown as typeof input
      const { sources } = verify(await owned(scope), capsule, message, true)
      // The stored bytes are read again and their type detected anew, so true means that every
      // source of the capsule matched its blob.
      for (const source of sources) {
        if (detectMimeType(source.type, readMediaBlob(blobs(), scope, source)) !== source.mimeType) fail()
      }
      return true
    },

    async openHarnessSubmissionMedia(input) {
      const keys = ['scope', 'messageId', 'attachmentRefDigest'] as const
      const { scope, messageId, attachmentRefDigest } = snapshotExact(input, keys) as unknown as typeof input
      const state = await owned(scope)
      // Called for its refusal alone: a run with no fitting offer stops before the thread is read.
      // A stopped run may still open its media.
      offerOf(state, false)
      const held = await threadStore.readHarnessSubmissionMedia({ scope: threadScopeOf(scope), messageId })
      if (!held) return fail()
      const capsule = verify(state, held.capsule, held.message, false)
      // The digest must name a source of this message's capsule. The blob is then opened by the
      // hash and size kept there, so the caller chooses neither.
      const source =
        sourcesOfCapsule(capsule, held.message, held.messageDigest).find(
          ({ origin }) => origin.attachmentRefDigest === attachmentRefDigest,
        ) ?? fail()
      const blob = blobs().open({ scope, sha256: source.sha256, sizeBytes: source.sizeBytes })
      return Object.freeze({ ...blob, sourceJson: canonicalJson(source) })
    },
  })
}

/** The media of a message that steers the run, proved against what the thread kept of it. */
export function createGoalMediaReader({ threadStore, ownedRoot }: Omit<Ports, 'load'>) {
  const blobs = openMediaBlobsLater(ownedRoot)
  // Runs for a message that changes the goal, and returns its sources bound to the present goal
  // revision.
  return async function readSources(
    state: DerivedRunState,
    { sourceMessageId, attachmentRefs }: GoalInputMessage,
    messageDigest: string,
  ): Promise<readonly MessageMediaSource[]> {
    const { mediaRefs } = classifyUserReferences(attachmentRefs, { groupReferences: true })
    // A message without media needs no capsule, so the thread is not asked.
    if (mediaRefs.length === 0) return []
    const { scope, runDigest, goal } = state.record
    const question = { scope: threadScopeOf(scope), messageId: sourceMessageId }
    const held = await threadStore.readHarnessSubmissionMedia(question)
    // Optional chaining makes a missing capsule fail the first comparison, since messageDigest is
    // a string.
    const isOwn =
      held?.messageDigest === messageDigest &&
      held.capsule.runDigest === runDigest &&
      held.capsule.registryRevision === state.modelSession?.budgetOffer?.registryRevision &&
      held.capsule.goalRevision <= goal.revision
    if (!isOwn) return fail()
    const capsule = clean(held.capsule, held.message, scope.runId)
    // The bytes are not used here. Reading them lets a blob that cannot be read fail before its
    // source is handed on.
    for (const source of capsule.sources) readMediaBlob(blobs(), scope, source)
    return sourcesOfCapsule(capsule, held.message, messageDigest, goal.revision)
  }
}
