/*
 * Walks back from the newest earlier message and has the store capture the media of those that fit
 * the room left beside the current message. `prepare` must run before `selected`, which answers
 * from the set that the latest preparation filled. A message that does not qualify, or that the
 * store cannot capture, is passed over and the walk goes on to older ones.
 */
import type { ProcessMediaCapability } from '#shared/assistant/model/wire-records.ts'
import { decodeAssistantAttachmentRef } from '#shared/assistant/formats/attachment-ref.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { nativeMode } from '../../records/media/turn-media.ts'
import { isMedia } from '../../records/media/user-references.ts'
import type { ThreadMessage } from '../../records/threads/types.ts'
import { withRunCursor } from '../kernel/journal-port.ts'
import type { MediaHistoryMethods } from '../../records/harness/media-methods.ts'
import { attachmentRefDigestOf } from './message-proof.ts'
import { failMedia, type MediaLocator } from './message-plan.ts'

/**
 * Covers the current message's media as well as the earlier ones.
 */
const MAX_MEDIA = 4
/**
 * Counts attempts to capture, failed ones included, which bounds the store calls of one
 * preparation.
 */
const MAX_MESSAGES = 4

export interface HistoricalMediaPlan {
  readonly selected: (messageId: string) => boolean
  /** The last message is the current one; its media keep their places. */
  readonly prepare: (messages: readonly ThreadMessage[], options: { readonly signal?: AbortSignal }) => Promise<void>
}

export interface HistoricalMediaPlanNeeds {
  readonly runtimeStore: {
    readonly runStore: Pick<MediaHistoryMethods, 'captureHarnessHistoricalMediaSources'>
  }
  readonly scope: RunScope
  readonly capability: ProcessMediaCapability
  readonly clock: () => number
}

/** Chooses the earlier messages whose media the model sees again: the newest that fit, each whole or not at all. */
export function createHistoricalMessageMediaPlan(needs: HistoricalMediaPlanNeeds): HistoricalMediaPlan {
  const { runtimeStore, scope, capability, clock } = needs
  const chosen = new Set<string>()

  // Drops what cannot be decoded or is no medium. `prepare` compares the lengths to notice a
  // message that holds something else too.
  const mediaOf = (refs: readonly string[]): readonly MediaLocator[] =>
    refs.map(decodeAssistantAttachmentRef).filter((locator): locator is MediaLocator => !!locator && isMedia(locator))

  async function capture({ messageId, attachmentRefs }: ThreadMessage): Promise<boolean> {
    // All attachments go in one request, so the answer holds for the message as a whole.
    const attachmentRefDigests = attachmentRefs.map(attachmentRefDigestOf)
    const request = { scope, messageId, attachmentRefDigests }
    try {
      const take = () => runtimeStore.runStore.captureHarnessHistoricalMediaSources({ ...request, now: clock() })
      return (await withRunCursor(take)).found
    } catch (failure) {
      // The message does not fit what the model takes; an older one may.
      if (errorMessage(failure) === 'HARNESS_TOOL_MEDIA_BINDING_UNCONFIRMED') return false
      // Any other failure ends the preparation, and messages chosen before it stay chosen.
      throw failure
    }
  }

  return Object.freeze<HistoricalMediaPlan>({
    selected: (messageId) => chosen.has(messageId),
    async prepare(messages, { signal }) {
      chosen.clear()
      const { maxReferencesPerInput, maxUniqueAssetsPerRun } = capability.limits
      const current = mediaOf(messages.at(-1)?.attachmentRefs ?? []).length
      // With limits of 3 and 8 and one current medium, min(4, 3, 8) - 1 leaves room for 2. The
      // result can be negative, which the loop treats as full.
      let left = Math.min(MAX_MEDIA, maxReferencesPerInput, maxUniqueAssetsPerRun) - current
      let considered = 0
      for (const message of messages.slice(0, -1).toReversed()) {
        if (signal?.aborted) failMedia('STOPPED')
        if (left <= 0 || considered === MAX_MESSAGES) return
        const { role, source, attachmentRefs, messageId } = message
        const media = mediaOf(attachmentRefs)
        const isFitting =
          role === 'user' &&
          source === 'user-input' &&
          media.length > 0 &&
          media.length === attachmentRefs.length &&
          media.length <= left &&
          media.every(({ kind }) => nativeMode(capability, kind))
        // Skipping costs no attempt. With room for 1, a message with two media is passed over and
        // an older one with a single medium can still be taken.
        if (!isFitting) continue
        considered += 1
        if (!(await capture(message))) continue
        chosen.add(messageId)
        // Room is used up after a successful capture, so a failed one leaves it to older messages.
        left -= media.length
      }
    },
  })
}
