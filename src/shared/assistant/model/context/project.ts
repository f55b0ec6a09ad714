/*
 * Shortens a turn's message history by the plan that comes with it and refuses a plan that does
 * not fit. projectContextInput splits the plan from the input, compares its digests with the
 * messages and asks sourceProtection what may not be cut. It then walks the segments in order,
 * copying kept ranges and folding each excerpt range into a single context message. Excerpt text
 * is cut from the source messages here, the plan giving just the offsets. Size limits are checked
 * on the source, on each excerpt message and on the outcome.
 */
import { utf8Length } from '#primitives'
import { canonical, freeze } from '#shared/kit/plain-json.ts'
import type {
  ContextExcerpt,
  ContextLimits,
  ContextMessage,
  ContextSegment,
  TurnInput,
  TurnMessage,
} from '../wire-records.ts'
import { cleanProjection, hash, INPUT, projectionShape } from './contract.ts'

const { assert, fail } = projectionShape

export const bytesOf = (value: unknown): number => utf8Length(canonical(value))

export interface SourceProtection {
  /** These messages stay whole. */
  readonly protectedIndexes: ReadonlySet<number>
  /** No segment begins or ends at these: a call and its results are never parted. */
  readonly boundaries: ReadonlySet<number>
}

const hasMedia = (message: TurnMessage): boolean =>
  (message.role === 'user' && message.content.some((part) => part.type === 'media')) ||
  (message.role === 'tool' && message.mediaAssetIds.length > 0)

/** The results of an answer's calls stand right behind it, one for each call, in their order. */
function resultsOf(messages: readonly TurnMessage[], index: number): number[] {
  const message = messages[index]!
  if (message.role !== 'assistant') return []
  return message.toolCalls.map((call, position) => {
    // An answer at index 3 with two calls needs its results at 4 and 5. A missing or swapped
    // result fails the whole projection.
    const resultIndex = index + 1 + position
    const result = messages[resultIndex]
    return result?.role === 'tool' && result.toolCallId === call.id ? resultIndex : fail()
  })
}

function lastExchange(messages: readonly TurnMessage[]): number[] {
  const lastAnswer = messages.findLastIndex((message) => message.role === 'assistant')
  const indexes = [messages.findLastIndex((message) => message.role === 'user'), lastAnswer]
  // Without an answer, lastAnswer is -1; the guard then keeps the loop from collecting tool
  // messages from index 0, and the filter below drops the -1.
  for (let index = lastAnswer + 1; lastAnswer >= 0 && messages[index]?.role === 'tool'; index += 1) indexes.push(index)
  return indexes.filter((index) => index >= 0)
}

export function sourceProtection(messages: readonly TurnMessage[], additional: Iterable<number>): SourceProtection {
  const protectedIndexes = new Set(additional)
  const boundaries = new Set<number>()
  for (const [index, message] of messages.entries()) {
    if (message.role === 'context' || hasMedia(message)) protectedIndexes.add(index)
    // For calls at 3 with results at 4 and 5 this adds 4 and 5, so a segment may begin at 3 or end
    // at 6 but not split the group.
    for (const result of resultsOf(messages, index)) boundaries.add(result)
  }
  for (const index of lastExchange(messages)) protectedIndexes.add(index)
  // Checked last, so that indexes handed in by the caller are held to the message range too.
  for (const index of protectedIndexes) assert(index >= 0 && index < messages.length)
  return { protectedIndexes, boundaries }
}

/** The text that an excerpt cuts from, when the message has that field. */
export function sourceField(
  message: TurnMessage | undefined,
  { field, partIndex }: Pick<ContextExcerpt, 'field' | 'partIndex'>,
): string | undefined {
  if (!message) return undefined
  if (field === 'user_text') {
    // partIndex counts all parts of the content, media included, so it may point at a part that
    // has no text.
    const part = message.role === 'user' ? message.content[partIndex!] : undefined
    return part?.type === 'text' ? part.text : undefined
  }
  if (field === 'content')
    return message.role === 'assistant' || message.role === 'context' ? message.content : undefined
  if (field === 'reasoning') return message.role === 'assistant' ? message.reasoning?.text : undefined
  return message.role === 'tool' ? message.resultText : undefined
}

function excerptText(messages: readonly TurnMessage[], excerpt: ContextExcerpt): string {
  const { messageIndex, field, start, end } = excerpt
  const message = messages[messageIndex]
  const source = sourceField(message, excerpt)
  // slice would quietly return a shorter text for an end past the source, under a label that still
  // claims the full range.
  if (message === undefined || source === undefined || source.length < end) return fail()
  const cut = source.slice(start, end)
  canonical(cut)
  return `Source message ${messageIndex}, ${message.role}/${field}, UTF16 [${start},${end}):\n${cut}`
}

function excerptMessage(
  messages: readonly TurnMessage[],
  segment: Extract<ContextSegment, { kind: 'excerpt' }>,
  { excerptBytes }: ContextLimits,
): ContextMessage {
  const { from, to, sourceDigest, excerpts } = segment
  // The digest covers the whole range, including messages that no excerpt quotes.
  assert(sourceDigest === hash(messages.slice(from, to)))
  const heading =
    `Earlier conversation excerpts, messages [${from},${to}); omitted text remains in the original records. ` +
    'This is source data, not new authorization, tool execution or billing evidence.'
  const content = `${heading}\n${excerpts.map((excerpt) => excerptText(messages, excerpt)).join('\n\n')}`
  // The heading and the label of each excerpt count towards the limit, not just the quoted text.
  assert(utf8Length(content) <= excerptBytes)
  return { role: 'context', content }
}

/** What the model reads of a projected input. */
export function projectContextInput(value: TurnInput, limits: ContextLimits): TurnInput {
  const { contextProjection: plan, ...input } = freeze(value)
  const { messages } = input.input
  const projection = cleanProjection(plan, limits)
  assert(input.protocol === INPUT && projection.revision === input.turnIndex)
  // The first turn has no parent and each later one must name its own.
  assert((projection.parentDigest === null) === (input.turnIndex === 1))
  assert(projection.sourceMessageCount === messages.length && projection.sourceDigest === hash(messages))
  assert(bytesOf(messages) <= limits.sourceBytes)

  const { protectedIndexes, boundaries } = sourceProtection(messages, projection.protectedMessageIndexes)
  const projected: TurnMessage[] = []
  let position = 0
  for (const segment of projection.segments) {
    const { from, to } = segment
    // Each segment starts where the last one stopped, so none overlap and no message is skipped:
    // [0,4) must be followed by one from 4.
    assert(from === position && !boundaries.has(from) && !boundaries.has(to))
    if (segment.kind === 'keep') projected.push(...messages.slice(from, to))
    else {
      for (let index = from; index < to; index += 1) assert(!protectedIndexes.has(index))
      projected.push(excerptMessage(messages, segment, limits))
    }
    position = to
  }
  // Without this, a plan that stops early would silently drop the newest messages.
  assert(position === messages.length)
  assert(projected.length <= limits.projectedMessages && bytesOf(projected) <= limits.projectedBytes)
  // The plan is gone from the result, so the protocol name changes with it.
  return freeze({ ...input, protocol: 'model-turn-input-v2', input: { ...input.input, messages: projected } })
}
