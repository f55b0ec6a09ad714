/*
 * Moves the media of a submitted message into the storage of the run it is meant for, and back out
 * again when that message starts a task after all. Preparing writes the blobs under the run's
 * storage owner and returns a capsule that ties them to the run, its goal and the message.
 * Restoring reads that capsule from the thread, opens the blobs in the run it names and returns
 * them as reference assets, the same context field that preparing accepts. Both directions hold
 * the storage owner until their work has settled.
 */
import type { RemoteMediaReader } from '#main/media/inputs/remote-media-bytes.ts'
import { decodeAssistantAttachmentRef } from '#shared/assistant/formats/attachment-ref.ts'
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { type RunScope, runScope, type ThreadScope, threadScope } from '#shared/kit/runtime-scopes.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { clean, enabled, fail } from '../../records/media/submission-media.ts'
import { classifyUserReferences, isMedia } from '../../records/media/user-references.ts'
import type { SubmissionMedia, ThreadMessage } from '../../records/threads/types.ts'
import type { RunStorageOwner } from '../../store/router-types.ts'
import type { CoreRunStore, CoreThreadStore } from '../../store/types.ts'
import type { EphemeralContext } from '../../tasks/model-task-runtime.ts'
import type { SubmissionMediaMethods } from '../../records/harness/media-methods.ts'
import { attachmentRefDigestOf } from './message-proof.ts'
import type { MediaTerms } from './message-plan.ts'
import { createMessageMediaPreparationWork } from './preparation-work.ts'

/** What somebody who works on a run holds of it. */
export interface SubmissionEntry {
  /**
   * Belongs to the entry. Work that outlasts a single call retains it first, so the entry may end
   * without taking the storage away.
   */
  readonly owner: RunStorageOwner
  readonly revision: string
  readonly selection: MediaTerms
  /** A stop of the run, and the end of the entry, abort them all. */
  readonly submissionCaptures: Set<AbortController>
}

export interface SubmissionMediaNeeds {
  readonly runtimeStore: {
    readonly captureRunStorageOwner: (scope: RunScope) => RunStorageOwner
    readonly runStore: Pick<CoreRunStore, 'getRun'> & SubmissionMediaMethods
    readonly threadStore: Pick<CoreThreadStore, 'readHarnessSubmissionMedia'>
  }
  /** The live entry of a run, or a recovered one. */
  readonly entryOf: (scope: RunScope) => Promise<SubmissionEntry>
  readonly readRemoteMedia?: RemoteMediaReader
}

export interface SubmissionMediaRuntime {
  /** Null when the message brings no media. */
  readonly prepareSubmissionMedia: (
    request: { readonly scope: RunScope; readonly message: ThreadMessage },
    context?: Partial<EphemeralContext>,
  ) => Promise<SubmissionMedia | null>
  /** The media of a message that starts a task after all. */
  readonly restoreSubmissionMedia: (request: {
    readonly scope: ThreadScope
    readonly messageId: string
  }) => Promise<Partial<EphemeralContext>>
}

export function createSubmissionMediaRuntime(needs: SubmissionMediaNeeds): SubmissionMediaRuntime {
  const { runtimeStore, entryOf, readRemoteMedia } = needs
  const { runStore, threadStore } = runtimeStore

  async function capture(
    entry: SubmissionEntry,
    scope: RunScope,
    message: ThreadMessage,
    referenceAssets: readonly UnknownRecord[],
    signal: AbortSignal,
  ): Promise<SubmissionMedia | null> {
    const { revision, selection } = entry
    const run = enabled(revision) ? await runStore.getRun({ scope }) : null
    // This stands before the count of media, so a message without any still fails here when the
    // revision is not enabled or the run is missing, stopping or ended. Null is the answer for a
    // run in good standing.
    if (!run || run.stopIntent || run.terminal) return fail()
    const { mediaRefs } = classifyUserReferences(message.attachmentRefs, { groupReferences: true })
    const input = { attachmentRefs: mediaRefs, referenceAssets, selection }
    const work = createMessageMediaPreparationWork(input, readRemoteMedia)
    if (work.count === 0) return null
    const sources: SubmissionMedia['sources'][number][] = []
    await work.capture({
      signal,
      async write(medium) {
        // The list grows in the order in which the writes complete, and the capsule names the
        // blobs by what the store returned for them.
        sources.push(await runStore.writeHarnessSubmissionMediaBlob({ scope, ...medium }))
      },
    })
    const { runDigest, goal } = run
    // The digest and goal revision come from the run as read before the capture, so the capsule
    // states which run and goal the media were taken for, even if the goal moves on during a long
    // read.
    const capsule = {
      schema: 'main-submission-media-v1',
      targetRunId: scope.runId,
      runDigest,
      registryRevision: revision,
      goalRevision: goal.revision,
      messageId: message.messageId,
      sources,
    }
    // The capsule leaves through clean, together with the message and run it must fit, and is not
    // returned as built here.
    return clean(capsule, message, scope.runId)
  }

  return Object.freeze<SubmissionMediaRuntime>({
    async prepareSubmissionMedia(request, { referenceAssets = [] } = {}) {
      const { scope: given, message } = snapshotExact(request, ['scope', 'message']) as unknown as typeof request
      const scope = runScope(given)
      const entry = await entryOf(scope)
      // From here to the registration of the controller nothing is awaited, so a stop of the run
      // cannot slip in between getting the entry and being able to abort this capture.
      const owner = entry.owner.retain()
      const stop = new AbortController()
      entry.submissionCaptures.add(stop)
      try {
        // Awaited so that the finally runs after the capture has settled. A bare return would
        // release the storage and drop the controller while blobs are still being written.
        return await owner.run(() => capture(entry, scope, message, referenceAssets, stop.signal))
      } finally {
        entry.submissionCaptures.delete(stop)
        owner.release()
      }
    },

    async restoreSubmissionMedia(request) {
      const { scope: given, messageId } = snapshotExact(request, ['scope', 'messageId']) as unknown as typeof request
      const thread = threadScope(given)
      const held = await threadStore.readHarnessSubmissionMedia({ scope: thread, messageId })
      // No held media gives an empty context, not null, so the caller can use the result as it is.
      if (!held) return {}
      // The run is taken from the capsule. The caller knows just the thread and the message.
      const scope = runScope({ ...thread, runId: held.capsule.targetRunId })
      const owner = runtimeStore.captureRunStorageOwner(scope)

      async function restore(reference: string): Promise<readonly UnknownRecord[]> {
        const locator = decodeAssistantAttachmentRef(reference)
        // A reference that does not decode or is no medium adds nothing. The list has zero or one
        // element, so the caller can spread it either way.
        if (!locator || !isMedia(locator)) return []
        const attachmentRefDigest = attachmentRefDigestOf(reference)
        const source = await runStore.openHarnessSubmissionMedia({ scope, messageId, attachmentRefDigest })
        try {
          // Buffer.from copies the bytes, so they stay valid after the source is closed and the
          // owner released.
          const __mainOwnedBytes = Buffer.from(source.readBytes())
          const { nodeId: sourceNodeId, kind: type } = locator
          return [{ sourceNodeId, type, contentSha256: source.sha256, __mainOwnedBytes }]
        } finally {
          source.close()
        }
      }

      try {
        return await owner.run(async () => {
          const referenceAssets: UnknownRecord[] = []
          // One after another, which keeps the order of the message's references and has one
          // source open at a time. A single failure rejects the whole restore, so no partial list
          // is returned.
          for (const reference of held.message.attachmentRefs) referenceAssets.push(...(await restore(reference)))
          return { referenceAssets }
        })
      } finally {
        owner.release()
      }
    },
  })
}
