/*
 * Offers the attachments of earlier user messages to the model as a catalog of references, without
 * reading the media. prepare has to finish first: it chooses messages from the newest back, and
 * fills the two maps from which describe and locate answer. describe gives the catalog text for
 * one message, and locate turns a reference back into its entry. offered goes the other way and
 * searches a turn's messages for a reference, so it and describe must keep to the same prefix,
 * schema and limit.
 */
import type { TurnMessage } from '#shared/assistant/model/wire-records.ts'
import { type AttachmentLocator, decodeAssistantAttachmentRef } from '#shared/assistant/formats/attachment-ref.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { orNull } from '#shared/kit/records.ts'
import { asList, asRecord, isOneOf } from '#shared/kit/values.ts'
import type { AttachmentEntry } from '../harness/store-methods.ts'
import type { ThreadMessage } from '../threads/types.ts'
import type { MessageMediaOrigin } from './types.ts'
import { label } from './user-references.ts'

// The media of earlier messages are only named to the model. It asks for the one that it needs.

const PREFIX = '历史附件目录（仅定位，未读取原件）：'
const CATALOG_SCHEMA = 'main-history-media-catalog-v1'
const INSTRUCTION =
  '原文字及先前回复仍可参考。只有当前问题确实需要原图/原音频/原视频时，调用canvas_read_graph，kind=attachment并提供reference。普通聊天不需要重新读取。不能从标签猜内容，也不能把当前节点替换后的素材当成此历史原件。'
const MAX_ENTRIES = 64

export interface CatalogEntry {
  readonly origin: MessageMediaOrigin
  readonly locator: AttachmentLocator
  readonly item: { readonly reference: string; readonly type: MediaKind; readonly label: string }
}

/** One attachment of one exact version of one message, and only within the run that offers it. */
export const reference = (runDigest: string, origin: MessageMediaOrigin): string =>
  `history-media-${digest('main-history-media-reference-v1', { runDigest, origin })}`

/**
 * Gives one entry for each attachment that decodes to a wanted type, in the message's own order,
 * and an empty list for a message that is not user input. messageDigest enters the origin and
 * through it the reference, so another digest gives the same attachment another reference.
 */
export function entries(
  message: ThreadMessage,
  runDigest: string,
  types: readonly MediaKind[],
  messageDigest = digest('assistant-thread-message-v1', message),
): readonly CatalogEntry[] {
  const { role, source, messageId, attachmentRefs } = message
  if (role !== 'user' || source !== 'user-input') return []
  return attachmentRefs.flatMap((text): readonly CatalogEntry[] => {
    const locator = decodeAssistantAttachmentRef(text)
    const type = locator?.kind
    if (!locator || !isOneOf(type, types)) return []
    // The digest is taken over the raw reference text, not over the decoded locator.
    const attachmentRefDigest = digest('main-media-attachment-ref-v1', text)
    const origin = { kind: 'message', messageId, messageDigest, attachmentRefDigest } as const
    return [{ origin, locator, item: { reference: reference(runDigest, origin), type, label: label(locator) } }]
  })
}

export interface HistoryCatalog {
  /** The last message is the current one. */
  readonly prepare: (messages: readonly ThreadMessage[]) => Promise<void>
  /** What stands beside an earlier message; null when it has nothing to offer. */
  readonly describe: (message: Pick<ThreadMessage, 'messageId'>) => string | null
  readonly locate: (reference: string) => CatalogEntry | undefined
}

export function catalog({
  runDigest,
  types,
  readProofs,
}: {
  readonly runDigest: string
  readonly types: readonly MediaKind[]
  readonly readProofs?: (messageIds: readonly string[]) => Promise<readonly AttachmentEntry[]>
}): HistoryCatalog {
  const items = new Map<string, readonly CatalogEntry['item'][]>()
  const byReference = new Map<string, CatalogEntry>()

  // The maps are emptied before the proofs are awaited, so describe and locate find nothing until
  // the new ones have been read.
  async function prepare(messages: readonly ThreadMessage[]): Promise<void> {
    items.clear()
    byReference.clear()
    // The budget counts attachments, not messages, and a message is taken whole or passed over. If
    // the newest holds 60, 4 are left; the next with 5 is skipped, while an older one with 3 still
    // fits and leaves 1. The filter lowers left as it goes, so it must run on the reversed list
    // for newer messages to come first.
    let left = MAX_ENTRIES
    const taken = messages
      .slice(0, -1)
      .toReversed()
      .filter((message) => {
        // Only the number of entries matters here, so the default digest will do; the entries that
        // are offered are built again below with the proven one.
        const count = entries(message, runDigest, types).length
        const fits = count > 0 && count <= left
        if (fits) left -= count
        return fits
      })
    // Without readProofs, or with nothing taken, proofs stays undefined and each digest is
    // computed from the message at hand.
    const proofs =
      readProofs && taken.length > 0 ? await readProofs(taken.map(({ messageId }) => messageId)) : undefined
    for (const message of taken) {
      const proof = proofs?.find(({ messageId }) => messageId === message.messageId)
      // Once proofs were read, each taken message needs one with the same attachment references in
      // the same order. A missing proof counts as a change too, and the error ends the whole
      // preparation.
      const isSame = proof && canonicalJson(proof.attachmentRefs) === canonicalJson(message.attachmentRefs)
      if (proofs && !isSame) throw new Error('HARNESS_MEDIA_DIRECTORY_CHANGED')
      const proven = entries(message, runDigest, types, proof?.messageDigest)
      const offered = proven.map((entry) => entry.item)
      items.set(message.messageId, offered)
      for (const entry of proven) byReference.set(entry.item.reference, entry)
    }
  }

  return Object.freeze<HistoryCatalog>({
    prepare,
    describe({ messageId }) {
      const offered = items.get(messageId)
      return offered
        ? PREFIX + canonicalJson({ schema: CATALOG_SCHEMA, items: offered, instruction: INSTRUCTION })
        : null
    },
    locate: (wanted) => byReference.get(wanted),
  })
}

/** Whether the model was really shown this reference. */
export const offered = (messages: readonly TurnMessage[], wanted: string): boolean =>
  messages.some((message) => {
    // Text in any other role does not count, even if it quotes a catalog word for word. A catalog
    // of more than 64 items is refused whole.
    if (message.role !== 'context' || !message.content.startsWith(PREFIX)) return false
    const { schema, items } = asRecord(orNull(() => JSON.parse(message.content.slice(PREFIX.length)) as unknown))
    const listed = asList(items)
    return (
      schema === CATALOG_SCHEMA &&
      listed.length <= MAX_ENTRIES &&
      listed.some((item) => asRecord(item).reference === wanted)
    )
  })
