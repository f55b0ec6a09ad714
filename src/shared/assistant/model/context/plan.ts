/*
 * Decides which messages of a long conversation the model reads whole and which only in excerpts,
 * and builds the body that carries both the conversation and that plan. Messages are grouped into
 * kept and open ranges, reduced to the number of segments allowed, and then tried with ever
 * shorter excerpts until the projected input fits the token target. A conversation that fits as it
 * is gets a plan that keeps everything. When no length fits, the caller gets PROTECTED_LIMIT
 * instead of a plan that drops protected messages.
 */
import { utf8Length } from '#primitives'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { cleanTurnInput as cleanSourceInput } from '../v2/input.ts'
import { cleanModelTurnCapability, cleanTurnInput } from '../wallet/task-v5-input.ts'
import type {
  ContextExcerpt,
  ContextLimits,
  ContextProjection,
  ContextProjectionTerms,
  ContextSegment,
  ModelTurnCapability,
  TurnInput,
  TurnMessage,
} from '../wire-records.ts'
import { hash, INPUT, POLICY, projectionDigest, PROTOCOL } from './contract.ts'
import { bytesOf, projectContextInput, type SourceProtection, sourceProtection } from './project.ts'

export const PROTECTED_LIMIT = 'HARNESS_CONTEXT_PROTECTED_LIMIT'

/** Bytes for each token that the model takes. The rest is left for what the service adds. */
const BYTES_PER_TOKEN = 0.75
/**
 * In a plain conversation these are the last two exchanges.
 */
const RECENT_MESSAGES = 4
/**
 * Characters taken from either end of a text, tried from the longest to the shortest.
 */
const EXCERPT_LENGTHS = [1_024, 384, 128]
const MAX_CANDIDATES = 16
/**
 * Room set aside for the heading of a context message, and below it for the label in front of each
 * excerpt. Only excerptsFor counts with these two; the real size is measured after projection.
 */
const HEADING_BYTES = 512
const LABEL_BYTES = 200

export interface ProjectionRequest {
  /** The whole conversation. */
  readonly source: TurnInput
  readonly capability: ModelTurnCapability
  /** The body of the turn before, or null. */
  readonly previous: TurnInput | null
  /**
   * Goes into the plan unchanged as expectedFundingRevision.
   */
  readonly fundingRevision: number
  readonly id: string
}

export interface PreparedProjection {
  readonly body: TurnInput
  /** Whether anything was shortened. */
  readonly organized: boolean
  readonly projectedMessageCount: number
}

/**
 * A target of 70,000 tokens allows 52,500 bytes. The whole input is measured, not its messages
 * alone.
 */
const fitsTokens = (input: TurnInput['input'], { capacity }: ContextProjectionTerms): boolean =>
  bytesOf(input) <= Math.floor(BYTES_PER_TOKEN * capacity.inputTargetTokens)

export function needsContextPreparation({ input }: TurnInput, terms: ContextProjectionTerms): boolean {
  const { projectedMessages, projectedBytes } = terms.limits
  const isLong = input.messages.length > projectedMessages || bytesOf(input.messages) > projectedBytes
  return isLong || !fitsTokens(input, terms)
}

interface Group {
  readonly from: number
  readonly to: number
  readonly isKept: boolean
}

/** Neighbours of the same kind are one group. */
function merged(groups: readonly Group[]): Group[] {
  const result: Group[] = []
  for (const group of groups) {
    const last = result.at(-1)
    // Joining relies on groups that adjoin and come in order. For the first group last is
    // undefined, which equals neither true nor false, so the group is pushed.
    if (last?.isKept === group.isKept) result[result.length - 1] = { ...last, to: group.to }
    else result.push(group)
  }
  return result
}

/** An answer and its tool results are kept or shortened together. */
function groupsOf(messages: readonly TurnMessage[], { protectedIndexes, boundaries }: SourceProtection): Group[] {
  const units: Group[] = []
  for (let from = 0; from < messages.length;) {
    let to = from + 1
    // An index in boundaries is one where no cut may fall, so the unit grows past it. An answer at
    // 2 with results at 3 and 4 becomes the unit from 2 to 5.
    while (boundaries.has(to)) to += 1
    // One protected message keeps its whole unit, since a call without its result, or the reverse,
    // would not hold.
    const isKept = messages.slice(from, to).some((_, offset) => protectedIndexes.has(from + offset))
    units.push({ from, to, isKept })
    from = to
  }
  return merged(units)
}

/** Every answer between two user messages is a group of its own: the smallest stay whole until the plan has room. */
function withinSegments(groups: Group[], messages: readonly TurnMessage[], maxSegments: number): Group[] {
  // Sizes are looked up by the start of an open group. That start does not change in the loop,
  // because two open groups are always separated by a kept one and only kept groups get joined.
  const sizes = new Map(groups.map((group) => [group.from, bytesOf(messages.slice(group.from, group.to))]))
  let current = groups
  while (current.length > maxSegments) {
    const open = current.filter((group) => !group.isKept)
    // Also guards the reduce below, which throws on an empty list without a starting value.
    if (open.length === 0) break
    // Of equally small groups the earliest is chosen, because only a strictly smaller one replaces
    // it.
    const smallest = open.reduce((least, group) => (sizes.get(group.from)! < sizes.get(least.from)! ? group : least))
    current = merged(current.map((group) => (group === smallest ? { ...group, isKept: true } : group)))
  }
  return current
}

const isHighSurrogate = (text: string, index: number): boolean => /[\ud800-\udbff]/.test(text[index] ?? '')
const isLowSurrogate = (text: string, index: number): boolean => /[\udc00-\udfff]/.test(text[index] ?? '')

interface Candidate {
  readonly excerpt: ContextExcerpt
  readonly text: string
}

/** The beginning of a text and, of a longer one, its end. No character is cut in half. */
function endsOf(text: string, length: number, place: Pick<ContextExcerpt, 'messageIndex' | 'field'>): Candidate[] {
  // For two emoji, four units long, and a length of 3, the cut would follow the first half of the
  // second emoji. The head therefore ends at 2, and the tail takes 2 to 4.
  let headEnd = Math.min(text.length, length)
  if (headEnd < text.length && isHighSurrogate(text, headEnd - 1)) headEnd -= 1
  // The tail does not begin before the head ends, so nothing is quoted twice: 1,500 characters at
  // length 1,024 give 0 to 1,024 and 1,024 to 1,500. A text that the head covers leaves an empty
  // tail, which the filter drops.
  let tailStart = Math.max(headEnd, text.length - length)
  if (isLowSurrogate(text, tailStart)) tailStart += 1
  return [
    { start: 0, end: headEnd },
    { start: tailStart, end: text.length },
  ]
    .filter(({ start, end }) => start < end)
    .map((range) => ({ excerpt: { ...place, ...range }, text: text.slice(range.start, range.end) }))
}

/**
 * User messages give no texts because they are protected and stay whole. The names and arguments
 * of tool calls are not among the texts of an answer.
 */
function textsOf(message: TurnMessage): (readonly [ContextExcerpt['field'], string])[] {
  if (message.role === 'tool') return [['resultText', message.resultText]]
  if (message.role !== 'assistant') return []
  return [
    ['content', message.content],
    ['reasoning', message.reasoning?.text ?? ''],
  ]
}

export function excerptsFor(
  messages: readonly TurnMessage[],
  { from, to }: Pick<Group, 'from' | 'to'>,
  length: number,
  { excerptsPerSegment, excerptBytes }: ContextLimits,
): ContextExcerpt[] {
  const candidates = messages
    .slice(from, to)
    .flatMap((message, offset) =>
      textsOf(message).flatMap(([field, text]) => endsOf(text, length, { messageIndex: from + offset, field })),
    )
  const most = Math.min(excerptsPerSegment, MAX_CANDIDATES)
  // An odd number favours the beginning: five become three and two. The end is sliced from a
  // computed index because with a limit of one its share is zero, and slice(-0) would return the
  // whole list.
  const kept =
    candidates.length > most
      ? [...candidates.slice(0, Math.ceil(most / 2)), ...candidates.slice(candidates.length - Math.floor(most / 2))]
      : candidates
  const excerpts: ContextExcerpt[] = []
  // At a limit of 32,768 bytes, sixteen ASCII excerpts of 1,024 characters need 512 + 16 × 1,224 =
  // 20,096 and fit. In three-byte characters one costs 3,272, so nine fit.
  let size = HEADING_BYTES
  for (const { excerpt, text } of kept) {
    const cost = utf8Length(text) + LABEL_BYTES
    // Skips this excerpt but goes on, since a later, smaller one may still fit.
    if (size + cost > excerptBytes) continue
    size += cost
    excerpts.push(excerpt)
  }
  return excerpts
}

function segmentOf(
  messages: readonly TurnMessage[],
  { from, to, isKept }: Group,
  length: number,
  limits: ContextLimits,
): ContextSegment {
  const excerpts = isKept ? [] : excerptsFor(messages, { from, to }, length, limits)
  // Reached for kept groups, and also for open ones without text or whose excerpts were all too
  // large. They stay whole, because an excerpt segment may not be empty.
  if (excerpts.length === 0) return { kind: 'keep', from, to }
  return { kind: 'excerpt', from, to, sourceDigest: hash(messages.slice(from, to)), excerpts }
}

function plannedProtection(messages: readonly TurnMessage[]): SourceProtection {
  const planned = messages.flatMap((message, index) => {
    const isUnknown = message.role === 'tool' && message.outcome === 'unknown'
    // With four messages or fewer the right side is zero or negative, so all of them are
    // protected.
    return message.role === 'user' || isUnknown || index >= messages.length - RECENT_MESSAGES ? [index] : []
  })
  return sourceProtection(messages, planned)
}

const limitReached = () => codedError(PROTECTED_LIMIT)

/** Null when the plan breaks a rule of the projection: the next, shorter length may not. */
function projected(body: TurnInput, limits: ContextLimits): TurnInput | null {
  try {
    return projectContextInput(body, limits)
  } catch (failure) {
    // This code is expected while lengths are being tried. Another error is not about the plan and
    // must not be mistaken for a length that did not fit.
    if (errorCode(failure) === 'MODEL_CONTEXT_PROJECTION_UNCONFIRMED') return null
    throw failure
  }
}

/** Plans how the model will read the conversation. The plan is proven by applying it. */
export function prepareContextProjection(request: ProjectionRequest): PreparedProjection {
  const terms = cleanModelTurnCapability(request.capability).contextProjection!
  const source = cleanSourceInput(request.source)
  const { messages } = source.input
  const { limits } = terms
  // Shortening cannot help here: the body carries the whole conversation, and these limits apply
  // to that source.
  if (messages.length > limits.sourceMessages || bytesOf(messages) > limits.sourceBytes) throw limitReached()

  const protection = plannedProtection(messages)
  const groups = groupsOf(messages, protection)
  // Taken before withinSegments runs, so answers kept only to save segments are not listed as
  // protected. The other messages of a protected unit are listed with it.
  const whole = groups.filter((group) => group.isKept)
  const protectedMessageIndexes = whole.flatMap(({ from, to }) =>
    messages.slice(from, to).map((_, offset) => from + offset),
  )
  const core: Omit<ContextProjection, 'segments'> = {
    protocol: PROTOCOL,
    algorithm: POLICY,
    id: request.id,
    revision: source.turnIndex,
    parentDigest: request.previous && projectionDigest(request.previous),
    sourceDigest: hash(messages),
    sourceMessageCount: messages.length,
    expectedFundingRevision: request.fundingRevision,
    protectedMessageIndexes,
  }
  // The messages in the body are the full source; only the segments differ from one attempt to the
  // next.
  const bodyWith = (segments: readonly ContextSegment[]): TurnInput => ({
    ...source,
    protocol: INPUT,
    contextProjection: { ...core, segments },
  })

  if (!needsContextPreparation(source, terms)) {
    const body = cleanTurnInput(bodyWith([{ kind: 'keep', from: 0, to: messages.length }]))
    return { body, organized: false, projectedMessageCount: messages.length }
  }

  const planned = withinSegments(groups, messages, limits.segments)
  if (planned.length > limits.segments) throw limitReached()
  // A low excerptChars can make lengths equal, and the Set drops the repeats: a limit of 256
  // leaves 256 and 128 to try.
  const lengths = new Set(EXCERPT_LENGTHS.map((length) => Math.min(length, limits.excerptChars)))
  for (const length of lengths) {
    const segments = planned.map((group) => segmentOf(messages, group, length, limits))
    const body = bodyWith(segments)
    const result = projected(body, limits)
    // Size is judged on the projected input, headings and labels included. As lengths fall from
    // long to short, the first that fits also quotes the most.
    if (result === null || !fitsTokens(result.input, terms)) continue
    return {
      body: cleanTurnInput(body),
      organized: segments.some(({ kind }) => kind === 'excerpt'),
      projectedMessageCount: result.input.messages.length,
    }
  }
  // Even the shortest excerpts left too much, so what remains is mainly text that has to stay
  // whole.
  throw limitReached()
}
