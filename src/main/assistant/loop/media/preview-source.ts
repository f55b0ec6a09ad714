/*
 * Finds which run holds the medium of a past message and opens it there. The thread store names
 * candidate runs together with a proof of where the attachment came from, and each candidate is
 * searched under its own storage owner. Exactly one match may remain, and the thread must still
 * give the same answer at the end, otherwise the open fails. The opened source and the hold on its
 * storage then belong to the returned preview until its close.
 */
import type { MediaKind } from '#shared/canvas/types.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { canonicalJson, snapshotExact } from '#shared/kit/canonical-json.ts'
import { runScope, type ThreadScope, threadScope } from '#shared/kit/runtime-scopes.ts'
import type { MediaSourceMethods, OpenedSource, SubmissionMediaMethods } from '../../records/harness/media-methods.ts'
import type { MessageMediaMethods } from '../../records/harness/store-methods.ts'
import type { MessageMediaOrigin } from '../../records/media/types.ts'
import type { RunStorageOwner } from '../../store/router-types.ts'
import { type CapturingRuntime, captureAssistantRunStorageV1 } from '../../store/router/run-storage.ts'
import type { CoreRunStore, CoreThreadStore } from '../../store/types.ts'
import { type ActivityPreview, keptMedium } from '../presentation/activity-preview-source.ts'

export interface HistoryPreviewStore extends CapturingRuntime {
  readonly threadStore: Pick<MessageMediaMethods, 'readHarnessMessageMediaPreviewCandidates'> &
    Partial<Pick<CoreThreadStore, 'readHarnessSubmissionMedia'>>
  readonly runStore: Pick<CoreRunStore, 'getRun'> &
    Pick<MediaSourceMethods, 'readHarnessMediaSources' | 'openHarnessMediaSource'> &
    Pick<SubmissionMediaMethods, 'openHarnessSubmissionMedia'>
}

export interface HistoryPreviewSource {
  readonly open: (input: {
    readonly scope: ThreadScope
    readonly messageId: string
    readonly attachmentRefDigest: string
  }) => Promise<ActivityPreview>
}

/**
 * Pairs an opened source with a retained owner. Whoever holds a match must end both, through
 * close.
 */
interface Match {
  readonly opened: OpenedSource
  readonly owner: RunStorageOwner
  /** Its run has made it its own, and not only received it with a message. */
  readonly isJournaled: boolean
}

type Candidates = Awaited<ReturnType<MessageMediaMethods['readHarnessMessageMediaPreviewCandidates']>>

function fail(): never {
  throw new Error('HARNESS_HISTORY_PREVIEW_SOURCE_UNAVAILABLE')
}
const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

function close({ opened, owner }: Match): void {
  try {
    // The source goes before the storage it is read from, and the owner is released even when
    // closing throws.
    opened.close()
  } finally {
    owner.release()
  }
}

/** Opens the media of a message where the run that took them first keeps them. */
export function createHarnessHistoryPreviewSource({
  runtimeStore,
}: {
  readonly runtimeStore: HistoryPreviewStore
}): HistoryPreviewSource {
  const { threadStore, runStore } = runtimeStore

  return Object.freeze<HistoryPreviewSource>({
    async open(input) {
      const fields = snapshotExact(input, ['scope', 'messageId', 'attachmentRefDigest']) as unknown as typeof input
      const question = { ...fields, scope: threadScope(fields.scope) }
      const { scope: thread, messageId, attachmentRefDigest } = question
      // Kept as a function because the same question is put twice, before the search and after it.
      const ask = () => threadStore.readHarnessMessageMediaPreviewCandidates(question)
      const found = await ask()
      const held = await threadStore.readHarnessSubmissionMedia?.({ scope: thread, messageId })

      /** Null when this run never had it. */
      async function openIn(
        { runId, runDigest }: Candidates['candidates'][number],
        type: MediaKind,
        proof: MessageMediaOrigin,
      ): Promise<Omit<Match, 'owner'> | null> {
        const scope = runScope({ ...thread, runId })
        const run = await runStore.getRun({ scope })
        // A run counts when it speaks this protocol and still has the digest the thread knew.
        // Anything else makes it a non-candidate, which is no error.
        const isCandidate = run?.runtimeProtocol === MAIN_HARNESS_PROTOCOL && run.runDigest === runDigest
        if (!isCandidate || !same(run.scope, scope)) return null
        const sources = Object.values((await runStore.readHarnessMediaSources({ scope })).state.sources)
        const taken = sources.filter(
          ({ schema, origin, ...source }) =>
            (schema === 'main-media-source-v1' || schema === 'main-goal-media-source-v1') &&
            source.runDigest === runDigest &&
            source.type === type &&
            same(origin, proof),
        )
        // Two sources of the same origin in one run cannot be told apart, so this ends the whole
        // open, unlike the null that merely passes on to the next candidate.
        if (taken.length > 1) return fail()
        const [source] = taken
        if (source) {
          const { sourceId } = source
          return { opened: await runStore.openHarnessMediaSource({ scope, sourceId }), isJournaled: true }
        }
        // Reached when the run has no journaled source. A submission counts if it was aimed at
        // this very run and its message digest equals that of the proof.
        const isPending = held?.capsule.targetRunId === runId && held.messageDigest === proof.messageDigest
        if (!isPending) return null
        const opened = await runStore.openHarnessSubmissionMedia({ scope, messageId, attachmentRefDigest })
        return { opened, isJournaled: false }
      }

      const open = new Set<Match>()
      const drop = (match: Match) => {
        // Removed before closing, so that if close throws, the cleanup in the catch does not close
        // the same match again.
        open.delete(match)
        close(match)
      }
      try {
        for (const candidate of found.candidates) {
          const owner = captureAssistantRunStorageV1(runtimeStore, runScope({ ...thread, runId: candidate.runId }))
          try {
            const match = await owner.run(() => openIn(candidate, found.type, found.proof))
            // The match takes a hold of its own, because the one captured above is released in the
            // finally whether or not something was found.
            if (match) open.add({ ...match, owner: owner.retain() })
          } finally {
            owner.release()
          }
        }
        // Journaled matches outrank pending ones. One of each leaves the journaled one; two
        // pending or two journaled stay ambiguous and are refused below.
        if ([...open].some(({ isJournaled }) => isJournaled)) {
          for (const match of open) if (!match.isJournaled) drop(match)
        }
        const [match] = open
        // Asking again catches a thread that changed while the runs were searched. Failing here
        // lands in the catch, which closes what is still open.
        if (!match || open.size > 1 || !same(await ask(), found)) return fail()
        const { opened, owner } = match
        const medium = keptMedium(opened)
        let isOpen = true
        return Object.freeze<ActivityPreview>({
          ...medium,
          label: found.label,
          // Reads go through the owner for as long as the preview is open. After close they
          // reject, since the storage hold is gone by then.
          readBytes: async () => (isOpen ? owner.run(medium.readBytes) : fail()),
          async close() {
            if (!isOpen) return
            // Cleared before closing, so a second close does nothing and the owner is not released
            // twice, even if the first one threw.
            isOpen = false
            close(match)
          },
        })
      } catch (failure) {
        // Until the preview is returned the matches belong to this call, so the remaining ones are
        // closed before the failure goes on.
        for (const match of open) drop(match)
        throw failure
      }
    },
  })
}
