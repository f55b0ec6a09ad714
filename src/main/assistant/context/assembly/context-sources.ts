/*
 * Turns stored messages and earlier summaries into entries with a token count and a digest, and
 * picks those that fit a limit. messageEntries numbers the messages by position, and
 * previousSummaryEntry offers an older summary in place of the first ones. selectSources then
 * decides what is included. The digests tie these steps together: a summary is accepted only if
 * the messages it was made from are still the same and still come first.
 */
import { publicText } from '#shared/assistant/formats/public-data.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, hex64, isPlainObject, orNull, refuseBare, safeInteger, text } from '#shared/kit/records.ts'
import { scopeDigest, type RunScope, type ThreadScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord, compareTexts, isRecord, trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import type {
  CheckpointSummary,
  ContextBudget,
  ContextCheckpoint,
  ContextSource,
  ThreadMessage,
} from '../../records/threads/types.ts'
import { estimateAssistantContextTokensV1 } from '../token-estimate.ts'

export const MAX_MESSAGE_CONTEXT_CHARACTERS = 250_000
const MAX_ARTIFACTS = 32
const MAX_ARTIFACT_LENGTH = 4096
const MAX_SUMMARY_LENGTH = 4000
/**
 * Added to each estimate for what surrounds a text in the prompt, so many short entries don't look
 * free.
 */
const SOURCE_OVERHEAD = 16

export interface ContextSourceEntry extends Pick<
  ContextSource,
  'sourceType' | 'sourceId' | 'sourceDigest' | 'priority'
> {
  readonly tokenCount: number
  /** Larger is newer. */
  readonly sequence: number
  readonly text: string
  readonly role?: string
}

/** A summary that an earlier checkpoint made of the oldest messages. */
export interface CarriedSummary extends ContextSourceEntry {
  /**
   * Lets the caller tell which messages this summary replaces, so they aren't sent twice.
   */
  readonly coveredSourceIds: readonly string[]
  readonly summary: CheckpointSummary
}

export const contextError = (reason: string, message: string) =>
  codedError(`ASSISTANT_CONTEXT_RUNTIME_${reason}`, message)

/**
 * At least 1, so that even an empty text takes some room.
 */
export const tokenUpperBound = (content: string): number =>
  Math.max(1, estimateAssistantContextTokensV1(content, SOURCE_OVERHEAD))

/** What a model reads of a stored message: its text and the prompts that were shown with it. */
export function messageContextText(message: unknown, maxCharacters = MAX_MESSAGE_CONTEXT_CHARACTERS): string {
  // The return type never lets callers write "return fail(...)" where a text is expected.
  const fail = (problem: string): never => {
    throw contextError('MESSAGE_INVALID', problem)
  }
  const { body, presentationArtifacts = [] } = asRecord(message)
  if (!Array.isArray(presentationArtifacts) || presentationArtifacts.length > MAX_ARTIFACTS) {
    return fail('thread presentation artifacts are invalid')
  }
  const sections = presentationArtifacts.map((artifact: unknown) => {
    const { content, kind, label, schema } = isPlainObject(artifact) ? artifact : asRecord(null)
    const isPrompt = schema === 'assistant-presentation-artifact-v1' && kind === 'prompt'
    const bounds = { maxCodePoints: MAX_ARTIFACT_LENGTH }
    const prompt = orNull(() => text(content, bounds, refuseBare('ARTIFACT_INVALID')))
    // One bad artifact refuses the whole message. Dropping it silently would leave the model with
    // less than the user saw.
    if (!isPrompt || !prompt?.trim()) return fail('thread presentation artifact is invalid')
    return `[${trimmedText(label) || '提示词'}]\n${prompt}`
  })
  // The body goes ahead of the prompts. A blank body is left out, so a message with only prompts
  // is still valid.
  if (typeof body === 'string' && body.trim() !== '') sections.unshift(body)
  return sections.length > 0
    ? publicText(sections.join('\n\n'), maxCharacters)
    : fail('thread message has no model context content')
}

/**
 * Position becomes the sequence, so the messages must come oldest first. If currentMessageId
 * matches none, no entry is protected.
 */
export function messageEntries(messages: readonly ThreadMessage[], currentMessageId: string): ContextSourceEntry[] {
  return messages.map((message, sequence) => {
    const { messageId: sourceId, role } = message
    // The digest is taken over this combined text, so a change in a shown prompt alters it just as
    // a change in the body does.
    const content = messageContextText(message)
    return {
      sourceType: 'thread-message',
      sourceId,
      sourceDigest: digest('assistant-context-message-v1', { messageId: sourceId, role, text: content }),
      // A task without its own question would make no sense.
      priority: sourceId === currentMessageId ? 'protected' : 'normal',
      tokenCount: tokenUpperBound(content),
      sequence,
      text: content,
      role,
    }
  })
}

/**
 * Order counts: the same messages in another order give another digest.
 */
export const summaryRangeDigest = (entries: readonly ContextSourceEntry[]): string =>
  digest(
    'assistant-context-summary-range-v1',
    entries.map(({ sourceDigest, sourceId }) => ({ sourceId, sourceDigest })),
  )

function sameThread(a: RunScope, b: RunScope): boolean {
  // The run is taken out before comparing, because each task has its own run within the same
  // thread.
  const [one, other] = [a, b].map(({ runId: _run, ...thread }): ThreadScope => thread)
  return scopeDigest(one) === scopeDigest(other)
}

/**
 * System tokens are left out: a bigger envelope alone says nothing about the room for content.
 */
const sumOf = ({ canvasTokens, historyTokens, memoryTokens }: ContextBudget) =>
  memoryTokens + historyTokens + canvasTokens

/** How many of the current messages the summary covers, from the first on. */
function coveredCount(
  { sourceDigest, sourceRange }: CheckpointSummary,
  messages: readonly ContextSourceEntry[],
): number {
  const fail = () => {
    throw contextError('PREVIOUS_CHECKPOINT_INVALID', 'previous checkpoint summary sources are invalid')
  }
  const range = exactRecord(sourceRange, ['firstMessageId', 'lastMessageId', 'messageCount'], fail)
  // A summary of more messages than there are now is refused here, before anything is sliced.
  const count = safeInteger(range.messageCount, { min: 1, max: messages.length }, fail)
  const covered = messages.slice(0, count)
  // The ids at both ends and the digest over the whole range must match. For a count of 3 the
  // first three messages are checked, so an edited, removed or inserted message among them makes
  // the summary invalid.
  const isPrefix =
    covered[0]?.sourceId === range.firstMessageId &&
    covered.at(-1)?.sourceId === range.lastMessageId &&
    hex64(sourceDigest, fail) === summaryRangeDigest(covered)
  return isPrefix ? count : fail()
}

/** The summary that stands for the oldest messages, as long as it is as good as they would be here. */
export function previousSummaryEntry(
  previous: ContextCheckpoint | undefined,
  input: {
    readonly scope: RunScope
    readonly messages: readonly ContextSourceEntry[]
    readonly tokenCeiling: number
    readonly budget: ContextBudget
  },
): CarriedSummary | undefined {
  // From here on there are two ways out. A checkpoint that contradicts this thread throws, while
  // one whose summary is merely of no use returns undefined and the messages speak for themselves.
  if (!previous) return undefined
  const { budget, messages, scope, tokenCeiling } = input
  const fail = (problem: string): never => {
    throw contextError('PREVIOUS_CHECKPOINT_INVALID', problem)
  }
  if (previous.state !== 'finalized' || typeof previous.checkpointId !== 'string') {
    return fail('previous checkpoint is not finalized truth')
  }
  if (!sameThread(previous.scope, scope)) fail('previous checkpoint escaped the active thread')
  const { summary } = previous
  if (!isRecord(summary)) return undefined
  if (typeof summary.text !== 'string') return fail('previous checkpoint summary is invalid')
  if (!summary.sourceRange) return undefined
  // Runs before the checks on usefulness, so a summary with wrong sources is refused even where it
  // would have been passed over.
  const count = coveredCount(summary, messages)
  // With more room than before, messages that had to be summarised may now fit in full. Going from
  // an assumed 8192 window to 128,000 raises this sum from 2457 to 98,304 with default reserves,
  // so the old summary is dropped.
  const isOutgrown = sumOf(budget) > sumOf(previous.budget)
  if (isOutgrown || previous.compaction.mode === 'local-excerpt') return undefined
  const content = publicText(summary.text, MAX_SUMMARY_LENGTH)
  const tokenCount = tokenUpperBound(content)
  // A ceiling of zero or less means that no ceiling is applied.
  if (tokenCeiling > 0 && tokenCount > tokenCeiling) return undefined
  // It takes the sequence of the last message it covers, and so sorts just before the first one it
  // doesn't. Being protected, it must fit or the selection fails.
  return {
    sourceType: 'thread-summary',
    sourceId: previous.checkpointId,
    sourceDigest: digest('assistant-context-summary-v1', summary),
    priority: 'protected',
    tokenCount,
    sequence: count - 1,
    text: content,
    coveredSourceIds: messages.slice(0, count).map(({ sourceId }) => sourceId),
    summary,
  }
}

export interface SourceSelection {
  /** In the order of the entries. */
  readonly sources: readonly ContextSource[]
  readonly omissionCount: number
}

const RANKS = { protected: 0, high: 1, normal: 2, low: 3 } as const

/** What fits, the most important and newest first. Of a conversation only an older part is ever left out. */
export function selectSources(entries: readonly ContextSourceEntry[], limit: number): SourceSelection {
  const included = new Set<ContextSourceEntry>()
  let used = 0
  const take = (entry: ContextSourceEntry) => {
    used += entry.tokenCount
    included.add(entry)
  }
  // Protected entries are charged first and can't be omitted, so an overflow is an error and not
  // an omission.
  for (const entry of entries.filter(({ priority }) => priority === 'protected')) {
    if (used + entry.tokenCount > limit)
      throw contextError('PROTECTED_OVERFLOW', 'protected context exceeds safe capacity')
    take(entry)
  }
  // The filter makes a new array, so the sort below leaves the order of the entries alone.
  const others = entries.filter(({ priority }) => priority !== 'protected')
  // The id settles ties, so the same entries give the same choice whatever order they arrive in.
  others.sort(
    (a, b) => RANKS[a.priority] - RANKS[b.priority] || b.sequence - a.sequence || compareTexts(a.sourceId, b.sourceId),
  )
  // Messages of equal priority come newest first. Once one doesn't fit, the older ones are skipped
  // even if they are small enough. Other kinds of source aren't affected and may still fill the
  // remaining room.
  let isHistoryFull = false
  for (const entry of others) {
    const isMessage = entry.sourceType === 'thread-message'
    const fits = used + entry.tokenCount <= limit && !(isMessage && isHistoryFull)
    if (fits) take(entry)
    else if (isMessage) isHistoryFull = true
  }
  // Omitted entries are listed too, with budget as the reason, so the checkpoint can show what was
  // left out.
  const sources = entries.map((entry): ContextSource => {
    const { priority, sourceDigest, sourceId, sourceType } = entry
    const isIncluded = included.has(entry)
    const omissionReason = isIncluded ? undefined : ('budget' as const)
    return withoutAbsent({ sourceType, sourceId, sourceDigest, priority, included: isIncluded, omissionReason })
  })
  return { sources, omissionCount: entries.length - included.size }
}
