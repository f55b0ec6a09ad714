/*
 * Answers from the stored thread which attachments a message carries and which runs may hold the
 * media behind them. Each method takes its input through snapshotExact, loads the thread once,
 * finds the message by id and compares its digest before it gives anything back. The methods about
 * a single attachment go through prove, and the two that look for runs pass its result on to
 * candidatesFor. No state is kept between calls, so a later call sees the thread as it is then.
 */
import { digest, snapshotExact } from '#shared/kit/canonical-json.ts'
import { threadScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { decodeAssistantAttachmentRef } from '#shared/assistant/formats/attachment-ref.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import type { MessageMediaMethods } from '../../records/harness/store-methods.ts'
import type { MessageMediaOrigin } from '../../records/media/types.ts'
import type { DerivedThreadState, StoredMessage } from '../../records/threads/types.ts'
import type { ThreadStorePorts } from '../../store/types.ts'

// Media may be read only for an attachment that a user's message really carries, while the thread holds that message
// as it was written. These are the thread's answers to that.

const MAX_DIRECTORY = 64
const MAX_CANDIDATES = 4
const MEDIA_KINDS: readonly MediaKind[] = ['image', 'video', 'audio']

/**
 * Callers name an attachment by this digest. The reference itself is taken from the message, by
 * hashing each of its references until one matches.
 */
export const attachmentRefDigestOf = (reference: string): string => digest('main-media-attachment-ref-v1', reference)

function fail(reason: string): never {
  throw new Error(`HARNESS_${reason}`)
}

const isIntact = ({ message, messageDigest }: StoredMessage): boolean =>
  messageDigest === digest('assistant-thread-message-v1', message)

const isUserInput = ({ message }: StoredMessage): boolean => message.role === 'user' && message.source === 'user-input'

interface Attachment {
  readonly state: DerivedThreadState
  readonly stored: StoredMessage
  readonly reference: string
  readonly proof: MessageMediaOrigin
}

/** Runs of the thread that may hold the original. Too many hints are no hint. */
function candidatesFor({ state, stored }: Attachment, endIndex: number) {
  // Direct hints come first: the message's own source run, the run its media were submitted to,
  // and bindings with exactly the message's time. Being a set, it counts a run named by several of
  // these once.
  const { bindings, submissionMedia } = state
  const messages = state.messages.slice()
  const { message } = stored
  const position = messages.findIndex((candidate) => candidate.message.messageId === message.messageId)
  const hints = new Set<string | undefined>([
    message.sourceRunId,
    submissionMedia.get(message.messageId)?.targetRunId,
    ...[...bindings.values()].filter(({ now }) => now === message.createdAt).map(({ runId }) => runId),
  ])
  // Adds the runs that answered this message, up to the next user message or endIndex, whichever
  // comes first. With the user message at 2, an answer at 3, a user message at 4 and an answer at
  // 5, only the run of 3 is added.
  for (const { message: later } of messages.slice(position + 1, endIndex)) {
    if (later.role === 'user') break
    if (later.source === 'run-final-answer') hints.add(later.sourceRunId)
  }
  // Missing run ids went in as undefined. Left there, one would keep the size above 0 and the
  // fallback below would be skipped.
  hints.delete(undefined)
  // Without a direct hint, bindings are taken from the message's time up to, but not including,
  // the next user message. For a message at 100 and the next at 200, a binding at 150 counts and
  // one at 200 does not. With no later user message the range has no end.
  if (hints.size === 0) {
    const next = messages.slice(position + 1).find((later) => later.message.role === 'user')?.message.createdAt
    const isBetween = (now: number) => now >= message.createdAt && (next === undefined || now < next)
    for (const { runId, now } of bindings.values()) if (isBetween(now)) hints.add(runId)
  }
  const candidates = [...hints].flatMap((runId) => {
    const binding = bindings.get(runId!)
    return binding ? [Object.freeze({ runId: binding.runId, runDigest: binding.runDigest })] : []
  })
  // The limit applies after hints without a binding are dropped: six hints with two unbound leave
  // four and pass, while five bound ones give an empty list, not the first four.
  return Object.freeze(candidates.length > MAX_CANDIDATES ? [] : candidates)
}

export function createHarnessMessageMediaProof({ load }: Pick<ThreadStorePorts, 'load'>): MessageMediaMethods {
  const loadThread = (scope: unknown): Promise<DerivedThreadState | null> => load(threadScope(scope))

  async function prove(scope: unknown, messageId: unknown, attachmentRefDigest: unknown): Promise<Attachment> {
    const state = await loadThread(scope)
    const stored = state?.messages.get(messageId as string)
    const reference = stored?.message.attachmentRefs.find((ref) => attachmentRefDigestOf(ref) === attachmentRefDigest)
    // A missing thread, an unknown id, a message of another role and a digest that fits no
    // attachment all give the same error. Only a message that is there but fails its digest gets a
    // different one. The message's source is not checked here; callers that need real user input
    // test isUserInput themselves.
    if (!state || stored?.message.role !== 'user' || reference === undefined)
      return fail('MEDIA_MESSAGE_SOURCE_MISSING')
    if (!isIntact(stored)) return fail('MEDIA_MESSAGE_SOURCE_UNCONFIRMED')
    const proof = Object.freeze<MessageMediaOrigin>({
      kind: 'message',
      messageId: stored.message.messageId,
      messageDigest: stored.messageDigest,
      attachmentRefDigest: attachmentRefDigest as string,
    })
    return { state, stored, reference, proof }
  }

  const ATTACHMENT_KEYS = ['scope', 'messageId', 'attachmentRefDigest'] as const
  function proveInput(input: unknown): Promise<Attachment> {
    const { scope, messageId, attachmentRefDigest } = snapshotExact(input, ATTACHMENT_KEYS)
    return prove(scope, messageId, attachmentRefDigest)
  }

  return Object.freeze<MessageMediaMethods>({
    readHarnessMessageMediaProof: async (input) => (await proveInput(input)).proof,

    async readHarnessMessageMediaLabel(input) {
      const { proof, reference } = await proveInput(input)
      // A reference that does not decode still gets a label and an empty node id, not an error,
      // because the proof rests on the digest and not on the decoded fields.
      const { nodeTitle: label = '素材', nodeId = '' } = decodeAssistantAttachmentRef(reference) ?? {}
      return Object.freeze({ proof, label, nodeId })
    },

    async readHarnessMessageAttachmentLocators(input) {
      const { scope, messageId } = snapshotExact(input, ['scope', 'messageId'])
      const stored = (await loadThread(scope))?.messages.get(messageId as string)
      if (stored?.message.role !== 'user') return fail('USER_REFERENCE_MESSAGE_MISSING')
      if (!isIntact(stored)) return fail('USER_REFERENCE_MESSAGE_CHANGED')
      const { message, messageDigest } = stored
      return Object.freeze({ messageId: message.messageId, messageDigest, attachmentRefs: message.attachmentRefs })
    },

    async readHarnessMessageAttachmentDirectory(input) {
      const { scope, messageIds } = snapshotExact(input, ['scope', 'messageIds'])
      const ids = Array.isArray(messageIds) ? (messageIds as unknown[]) : []
      // Ids must be distinct, non-empty strings of at most 128 characters. An empty list is valid
      // and gives an empty directory, even when there is no thread.
      const areIds =
        Array.isArray(messageIds) &&
        ids.length <= MAX_DIRECTORY &&
        new Set(ids).size === ids.length &&
        ids.every((id) => typeof id === 'string' && id !== '' && id.length <= 128)
      if (!areIds) fail('MEDIA_DIRECTORY_INVALID')
      const state = await loadThread(scope)
      // One missing or changed message fails the whole directory, so a result has exactly one
      // entry per id, in the order asked.
      const entries = ids.map((id) => {
        const stored = state?.messages.get(id as string)
        if (!stored || !isUserInput(stored) || !isIntact(stored)) return fail('MEDIA_DIRECTORY_CHANGED')
        const { message, messageDigest } = stored
        return Object.freeze({ messageId: message.messageId, messageDigest, attachmentRefs: message.attachmentRefs })
      })
      return Object.freeze(entries)
    },

    async readHarnessHistoricalMediaCandidates(input) {
      const keys = [...ATTACHMENT_KEYS, 'currentMessageId'] as const
      const { scope, messageId, attachmentRefDigest, currentMessageId } = snapshotExact(input, keys)
      const attachment = await prove(scope, messageId, attachmentRefDigest)
      const messages = attachment.state.messages.slice()
      const at = (id: unknown) => messages.findIndex(({ message }) => message.messageId === id)
      const [earlier, current] = [at(messageId), at(currentMessageId)]
      // The order of the tests matters: an unknown current message has position -1, which no
      // position is below, so messages[current] is read only when it exists. Equal positions fail
      // too, so a message is not its own ancestor.
      const isAncestor =
        earlier < current && messages[current]!.message.role === 'user' && isUserInput(attachment.stored)
      if (!isAncestor) fail('MEDIA_HISTORY_NOT_ANCESTOR')
      return Object.freeze({ proof: attachment.proof, candidates: candidatesFor(attachment, current) })
    },

    async readHarnessMessageMediaPreviewCandidates(input) {
      const attachment = await proveInput(input)
      const locator = decodeAssistantAttachmentRef(attachment.reference)
      if (!locator || !isOneOf(locator.kind, MEDIA_KINDS) || !isUserInput(attachment.stored)) {
        return fail('MEDIA_PREVIEW_SOURCE_MISSING')
      }
      // There is no current message to stop at, so the whole thread is open to the scan, which
      // still ends at the next user message.
      const candidates = candidatesFor(attachment, attachment.state.messages.length)
      return Object.freeze({ proof: attachment.proof, label: locator.nodeTitle, type: locator.kind, candidates })
    },
  })
}
