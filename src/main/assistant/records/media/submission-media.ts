/*
 * Binds the media attached to a message to the working run that the message is meant for. `clean`
 * checks a capsule against its message and run, `sources` turns the capsule's entries into message
 * sources under the run's digest, and `assertCapability` weighs media against the model's limits.
 * `applySources` records such sources on a run draft: it rebuilds the origin that each one must
 * have from the message and refuses the whole batch on the first mismatch. Position ties the parts
 * together, since the entry at index i stands for the i-th media locator of the message.
 */
import { cleanModelTurnMediaCapability } from '#shared/assistant/model/process-media.ts'
import type { ProcessMediaCapability } from '#shared/assistant/model/wire-records.ts'
import { canonicalJson, digest, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { isMimeTypeOf } from '#main/media/inputs/media-metadata.ts'
import type { GoalInputRequest } from '../goals/types.ts'
import type { ModelBudgetOffer } from '../policy/types.ts'
import { harnessRegistryPolicy } from '../registry/revisions.ts'
import type { RunDraft } from '../runs/types.ts'
import type { SubmissionMedia, ThreadMessage } from '../threads/types.ts'
import { cleanMessageSource, messageSourceId } from './message-sources.ts'
import { nativeMode } from './turn-media.ts'
import {
  type HarnessMediaSource,
  MAX_MEDIA_SOURCE_BYTES,
  MAX_MEDIA_SOURCES,
  type MediaSources,
  type MessageMediaSource,
} from './types.ts'
import { classifyUserReferences } from './user-references.ts'

// The media of a message that reaches a working task. They are taken when the message is sent, and become the task's
// own once the message does.

const SCHEMA = 'main-submission-media-v1'
export const SOURCE_SCHEMA = 'main-goal-media-source-v1'
const MAX_SOURCES = 4

export function fail(): never {
  throw codedError('HARNESS_SUBMISSION_MEDIA_UNCONFIRMED')
}
/**
 * Gives the compiler no narrowing, so code that goes on to use a checked value ends in `?? fail()`
 * or `return fail()` instead.
 */
const demand = (holds: unknown): void => (holds ? undefined : fail())

export const enabled = (revision: string): boolean => harnessRegistryPolicy(revision).goalAttachments === true

type Entry = SubmissionMedia['sources'][number]
type Content = Pick<HarnessMediaSource, 'type' | 'mimeType' | 'sha256' | 'sizeBytes'>
type Referencing = Pick<ThreadMessage, 'messageId' | 'attachmentRefs'>

const refDigestOf = (reference: string): string => digest('main-media-attachment-ref-v1', reference)

/**
 * Text and group references are accepted but dropped here, so a text, an image and a video leave
 * two locators with the image at index 0. Filtering keeps the order, which pairing by index relies
 * on.
 */
const mediaOf = (attachmentRefs: readonly string[]) => {
  const { locators, mediaRefs } = classifyUserReferences(attachmentRefs, { groupReferences: true })
  return locators.filter(({ id }) => mediaRefs.includes(id))
}

/**
 * Refuses a capsule that carries other keys, names another run or message, or has no entries; a
 * message without media therefore has no valid capsule, not an empty one.
 */
export function clean(value: unknown, message: Referencing, targetRunId: string): SubmissionMedia {
  const capsule = snapshotExact(value, [
    'schema',
    'targetRunId',
    'runDigest',
    'registryRevision',
    'goalRevision',
    'messageId',
    'sources',
  ]) as unknown as SubmissionMedia
  const { runDigest, registryRevision, goalRevision, sources: entries } = capsule
  const isCapsule =
    capsule.schema === SCHEMA &&
    capsule.targetRunId === targetRunId &&
    matches(runDigest, HEX64_PATTERN) &&
    enabled(registryRevision) &&
    Number.isSafeInteger(goalRevision) &&
    goalRevision >= 1 &&
    capsule.messageId === message.messageId &&
    Array.isArray(entries) &&
    entries.length >= 1 &&
    entries.length <= MAX_SOURCES
  demand(isCapsule)
  const media = mediaOf(message.attachmentRefs)
  // Entries are held against the message by index, so the same media in another order fail. The
  // digest is recomputed from the locator's id, because the capsule holds no reference in the
  // clear.
  const isMatching = ({ attachmentRefDigest, type, mimeType, sha256, sizeBytes }: Entry, index: number) =>
    media[index] !== undefined &&
    attachmentRefDigest === refDigestOf(media[index].id) &&
    type === media[index].kind &&
    isMimeTypeOf(type, mimeType) &&
    matches(sha256, HEX64_PATTERN) &&
    Number.isSafeInteger(sizeBytes) &&
    sizeBytes >= 1 &&
    sizeBytes <= MAX_MEDIA_SOURCE_BYTES
  for (const entry of entries) snapshotExact(entry, ['attachmentRefDigest', 'type', 'mimeType', 'sha256', 'sizeBytes'])
  // Equal lengths are needed besides the match: `every` walks the entries alone and would not
  // notice a third medium of the message when the capsule lists two.
  demand(media.length === entries.length && entries.every(isMatching))
  return capsule
}

/** The capsule's media as sources of its run. */
export const sources = (
  { runDigest, sources: entries, goalRevision: taken }: SubmissionMedia,
  { messageId }: Referencing,
  messageDigest: string,
  goalRevision = taken,
): readonly MessageMediaSource[] =>
  entries.map(({ attachmentRefDigest, ...content }) => {
    // The reference digest moves from the entry into the origin, and what remains in `content`
    // becomes the source's own facts. The source id is derived from the run digest and this
    // origin, so the revision has no part in it.
    const origin = { kind: 'message', messageId, messageDigest, attachmentRefDigest } as const
    const sourceId = messageSourceId(runDigest, origin)
    return cleanMessageSource({ schema: SOURCE_SCHEMA, sourceId, runDigest, goalRevision, origin, ...content })
  })

export const offeredCapability = ({ processInput, capability }: ModelBudgetOffer): ProcessMediaCapability =>
  cleanModelTurnMediaCapability(processInput, capability) ?? fail()

/** Whether the run's model takes all of them in one message. What the run has already counts for the whole run. */
export function assertCapability(
  added: readonly Content[],
  offer: ModelBudgetOffer,
  existing: readonly Content[] = [],
): void {
  const capability = offeredCapability(offer)
  const { limits } = capability
  const sum = (sizes: readonly number[]) => sizes.reduce((total, size) => total + size, 0)
  // `count` is the running number of media of one type. With a `maxCount` of 2, three images count
  // 1, 2, 3 and the third fails, while a video between them starts its own count. Repeated content
  // counts again here.
  const isTaken = added.every(({ type, mimeType, sizeBytes }, index) => {
    const mode = nativeMode(capability, type)
    const count = added.slice(0, index + 1).filter((other) => other.type === type).length
    return mode?.mimeTypes.includes(mimeType) && sizeBytes <= mode.maxSourceBytes && count <= mode.maxCount
  })
  // Keyed by digest, so content that the run already holds adds neither an asset nor bytes to the
  // run's totals. Holding 5 MB and adding the same 5 MB plus a new 3 MB gives two assets and 8 MB.
  const distinct = new Map([...existing, ...added].map(({ sha256, sizeBytes }) => [sha256, sizeBytes]))
  demand(
    isTaken &&
      added.length <= Math.min(MAX_SOURCES, limits.maxReferencesPerInput) &&
      sum(added.map(({ sizeBytes }) => sizeBytes)) <= limits.maxSourceBytesPerInput &&
      distinct.size <= limits.maxUniqueAssetsPerRun &&
      sum([...distinct.values()]) <= limits.maxPinnedBytesPerRun,
  )
}

/** Takes the media of an accepted goal input among the run's sources, in the same step as the input itself. */
export function applySources(
  draft: RunDraft,
  {
    message,
    mediaSources,
    sourceMessageDigest,
    acceptedGoalRevision,
  }: Omit<GoalInputRequest, 'acceptedAt' | 'sequence' | 'eventDigest'>,
): void {
  if (message.attachmentRefs.length === 0 && !mediaSources) return
  const offer = draft.modelSession?.budgetOffer ?? fail()
  demand(enabled(offer.registryRevision!))
  const media = mediaOf(message.attachmentRefs)
  // A message that names just text nodes or groups ends here without touching the draft. Sources
  // handed over without any media in the message go on and fail below.
  if (media.length === 0 && !mediaSources) return
  const isComplete = Array.isArray(mediaSources) && media.length >= 1 && media.length <= MAX_SOURCES
  if (!isComplete || mediaSources.length !== media.length) return fail()
  const held: MediaSources = draft.mainMediaSources ?? { version: 0, sources: {} }
  assertCapability(mediaSources, offer, Object.values(held.sources))
  // Advances by the number of sources, not by one per call: from 62, two more reach the limit of
  // 64 and a third would be refused.
  const version = held.version + media.length
  demand(version <= MAX_MEDIA_SOURCES)
  const known: Record<string, HarnessMediaSource> = { ...held.sources }
  for (const [index, raw] of mediaSources.entries()) {
    const source = cleanMessageSource(raw)
    const { id, kind } = media[index]!
    const origin = {
      kind: 'message',
      messageId: message.sourceMessageId,
      messageDigest: sourceMessageDigest,
      attachmentRefDigest: refDigestOf(id),
    }
    // `known` grows inside the loop, so a source id is refused when the run holds it already and
    // also when it occurs twice in this batch.
    const isOwn =
      source.schema === SOURCE_SCHEMA &&
      source.runDigest === draft.record.runDigest &&
      source.goalRevision === acceptedGoalRevision &&
      canonicalJson(source.origin) === canonicalJson(origin) &&
      source.type === kind &&
      !Object.hasOwn(known, source.sourceId)
    demand(isOwn)
    known[source.sourceId] = source
  }
  // Assigned after the last source has passed, so a failure midway leaves the draft's earlier
  // media as they were.
  draft.mainMediaSources = Object.freeze({ version, sources: Object.freeze(known) })
}
