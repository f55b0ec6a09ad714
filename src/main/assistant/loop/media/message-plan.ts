/*
 * Matches the media that a message names to the canvas's assets and to what the run's model
 * accepts, and gives back one planned source per reference in the order named. References are
 * decoded to locators, counted, then bound to an asset by node id and kind, each with its native
 * mode and byte limit. Nothing is fetched here, and a mismatch throws a coded error, so a caller
 * gets a whole plan or none.
 */
import { cleanModelTurnMediaCapability } from '#shared/assistant/model/process-media.ts'
import type {
  ModelTurnCapability,
  ProcessMediaCapability,
  ProcessMediaMode,
} from '#shared/assistant/model/wire-records.ts'
import { type AttachmentLocator, decodeAssistantAttachmentRef } from '#shared/assistant/formats/attachment-ref.ts'
import { MAX_ATTACHMENTS } from '#shared/assistant/runtime/thread-terms.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { nativeMode } from '../../records/media/turn-media.ts'

// Binds each medium that a message names to the one asset that the canvas handed out for it.

const MAX_MESSAGE_MEDIA = 4

export function failMedia(reason: string): never {
  throw codedError(`HARNESS_MESSAGE_MEDIA_${reason}`)
}

export interface MediaLocator extends AttachmentLocator {
  readonly kind: MediaKind
}

/** Every reference must be one of a medium. */
export function locators(refs: unknown): readonly MediaLocator[] {
  // Repeated references are refused, not merged: three refs with one repeat make a set of 2 and
  // fail. An empty list passes here and is turned down by the count check in
  // planMessageMediaSources.
  if (!Array.isArray(refs) || refs.length > MAX_ATTACHMENTS || new Set(refs).size !== refs.length) {
    return failMedia('REFERENCES')
  }
  return refs.map((ref) => {
    const locator = decodeAssistantAttachmentRef(ref)
    const isMedium = locator && isOneOf(locator.kind, ['image', 'video', 'audio'])
    return isMedium ? (locator as MediaLocator) : failMedia('SOURCE_NOT_CONNECTED')
  })
}

/** What the run's model takes, as its offer or its selection holds it. */
export interface MediaTerms {
  readonly processInput?: ProcessMediaCapability
  readonly capability: ModelTurnCapability
}

export interface MessageMediaInput {
  readonly attachmentRefs: readonly string[]
  /** From the canvas's storage authority, never from a page. */
  readonly referenceAssets: readonly UnknownRecord[]
  readonly selection: MediaTerms
}

export interface PlannedSource {
  readonly locator: MediaLocator
  readonly asset: UnknownRecord
  readonly mode: ProcessMediaMode
  readonly maxBytes: number
}

export interface SourcePlan {
  readonly cap: ProcessMediaCapability
  readonly sources: readonly PlannedSource[]
}

export function planMessageMediaSources({ attachmentRefs, referenceAssets, selection }: MessageMediaInput): SourcePlan {
  const cap = cleanModelTurnMediaCapability(selection.processInput, selection.capability) ?? failMedia('NOT_QUALIFIED')
  const named = locators(attachmentRefs)
  const { maxReferencesPerInput, maxUniqueAssetsPerRun, maxSourceBytesPerInput, maxPinnedBytesPerRun } = cap.limits
  // As many assets as references are needed, so with one asset bound per reference none is left
  // over. If the model allows 6 per input but 2 per run, the smallest number, 2, holds.
  const isCounted =
    Array.isArray(referenceAssets) &&
    named.length > 0 &&
    named.length <= Math.min(MAX_MESSAGE_MEDIA, maxReferencesPerInput, maxUniqueAssetsPerRun) &&
    named.length === referenceAssets.length
  if (!isCounted) return failMedia('REFERENCE_COUNT')

  const bound = new Set<unknown>()
  const sources = named.map((locator, index): PlannedSource => {
    const { nodeId, kind } = locator
    const fitting = referenceAssets.filter(({ sourceNodeId, type }) => sourceNodeId === nodeId && type === kind)
    const [asset] = fitting
    // Two assets that fit one node and kind are ambiguous and refused. The set catches two
    // different references that decode to the same node and kind.
    if (!asset || fitting.length > 1 || bound.has(asset)) return failMedia('SOURCE_BINDING')
    bound.add(asset)
    const mode = nativeMode(cap, kind) ?? failMedia('NATIVE_MODE_UNAVAILABLE')
    // Counts this kind up to and including the current reference: in image, video, image the third
    // has count 2 and fails if maxCount is 1.
    const count = named.slice(0, index + 1).filter((other) => other.kind === kind).length
    if (count > mode.maxCount) failMedia('SOURCE_LIMIT')
    // Limits this source alone; createMessageMediaPreparationWork holds the sum of all sources to
    // its own limit.
    const maxBytes = Math.min(mode.maxSourceBytes, maxSourceBytesPerInput, maxPinnedBytesPerRun)
    return { locator, asset, mode, maxBytes }
  })
  return { cap, sources }
}
