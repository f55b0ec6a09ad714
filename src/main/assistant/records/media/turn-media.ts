/*
 * Works out which media references a turn has to carry and checks them against what the model
 * takes. `createMediaTurnInputAdapter` is the main path: it collects the ids that the messages
 * name, has their references read, compares them with earlier turns and lets
 * `buildTurnMediaManifest` pick those of the new messages. The helpers beside it decide whether
 * media fit one input, whether uploaded metadata suit a mode, and whether a medium keeps its
 * representation. Failures throw a code with a common prefix and a short reason.
 */
import { modelCodec } from '#shared/assistant/model/model-codec.ts'
import { cleanModelTurnMediaCapability } from '#shared/assistant/model/process-media.ts'
import { cleanMediaReference } from '#shared/assistant/model/v1/turn-input.ts'
import {
  MEDIA_INPUT_PROTOCOL,
  type MediaReference,
  type ProcessMediaCapability,
  type ProcessMediaMode,
  type TurnAdmission,
  type TurnInput,
  type TurnMessage,
} from '#shared/assistant/model/wire-records.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { freeze } from '#shared/kit/plain-json.ts'
import { matches } from '#shared/kit/records.ts'
import { unique } from '#shared/kit/values.ts'
import { cleanRuntimeMediaMetadata } from '#main/media/inputs/media-metadata.ts'
import type { HarnessModelSession } from '../model/types.ts'
import type { HarnessMediaSource } from './types.ts'

// How media get into a turn's input: a turn lists exactly the media that its new messages name.

export const ASSET_ID = /^[A-Za-z0-9._:-]{1,80}$/

export function failInput(reason: string): never {
  throw codedError(`HARNESS_MEDIA_INPUT_${reason}`)
}
const demand = (holds: unknown, reason: string): void => (holds ? undefined : failInput(reason))
const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

/** How the model takes an original of this kind. */
export const nativeMode = ({ modes }: ProcessMediaCapability, type: MediaKind): ProcessMediaMode | undefined =>
  modes.find((mode) => mode.type === type && mode.mode === `native-${type}`)

type Content = Pick<HarnessMediaSource, 'type' | 'mimeType' | 'sha256' | 'sizeBytes'>

const CONTENT = ['type', 'mimeType', 'sha256', 'sizeBytes'] as const

export const sameContent = (a: Content | undefined, b: Content | undefined): boolean =>
  a !== undefined && b !== undefined && CONTENT.every((fact) => a[fact] === b[fact])

/** Whether the model takes all of them together, as they are. The same content counts once. */
export function fitsOneInput(media: readonly Content[], capability: ProcessMediaCapability): boolean {
  // The first of several equal contents is kept. Equal means all four facts agree, so the same
  // digest under another MIME type counts as a second medium.
  const distinct = media.filter((medium, index) => !media.slice(0, index).some((other) => sameContent(other, medium)))
  const { maxReferencesPerInput, maxSourceBytesPerInput } = capability.limits
  // The count runs within one type: with two images and a video, the images count 1 and 2 and the
  // video 1. A kind without a native mode has no `mode`, which makes the test fail.
  const isTaken = distinct.every(({ type, mimeType, sizeBytes }, index) => {
    const mode = nativeMode(capability, type)
    const count = distinct.slice(0, index + 1).filter((other) => other.type === type).length
    return mode?.mimeTypes.includes(mimeType) && count <= mode.maxCount && sizeBytes <= mode.maxSourceBytes
  })
  const totalBytes = distinct.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0)
  return isTaken && distinct.length <= maxReferencesPerInput && totalBytes <= maxSourceBytesPerInput
}

/** The kinds that a tool's answer may carry as they are. */
export function toolMediaTypes(capability: ProcessMediaCapability | undefined): readonly MediaKind[] {
  // Without a capability, or when it rules out media in tool results, the list is empty rather
  // than an error.
  const kinds = (capability?.toolResultMedia ? capability.modes : []).filter(
    ({ type, mode }) => mode === `native-${type}`,
  )
  return Object.freeze(unique(kinds.map(({ type }) => type)).toSorted())
}

export const nativeToolMediaTypes = (processInput: unknown, modelTurn: unknown): readonly MediaKind[] =>
  toolMediaTypes(cleanModelTurnMediaCapability(processInput, modelTurn))

/** Holds what the service says of an uploaded asset against what is needed of it. */
export function assertMediaMetadataMode(
  metadata: unknown,
  reference: unknown,
  capability: ProcessMediaCapability,
): MediaReference {
  const { asset } = cleanRuntimeMediaMetadata(metadata)
  const named = cleanMediaReference(reference)
  // Type and mode name must both match, since one type may be offered in several modes with
  // different limits.
  const mode = capability.modes.find(({ type, mode: name }) => type === named.type && name === named.mode)
  if (!mode) return failInput('MODE_UNAVAILABLE')
  const { maxPixels, maxDurationMs, maxSourceBytes } = mode
  const { width, height, durationMs } = asset
  // An unknown width or height counts as infinitely large. It therefore fails wherever the mode
  // sets a pixel limit and passes where it sets none; a missing duration is treated alike below.
  const pixels = width === null || height === null ? Infinity : width * height
  // Identity and limits are tested together, so a foreign asset and an oversized one fail with the
  // same reason. 4000 by 3000 gives 12,000,000 pixels, which passes a limit of exactly that
  // number.
  const isWithin =
    asset.id === named.id &&
    asset.type === named.type &&
    asset.sha256 === named.sha256 &&
    mode.mimeTypes.includes(asset.mimeType) &&
    asset.sizeBytes <= maxSourceBytes &&
    (!maxPixels || pixels <= maxPixels) &&
    (!maxDurationMs || (durationMs ?? Infinity) <= maxDurationMs)
  return isWithin ? named : failInput('MODE_UNAVAILABLE')
}

/** In the order of the messages, each as often as it is named. */
export function messageMediaIds(messages: readonly TurnMessage[]): readonly string[] {
  demand(Array.isArray(messages), 'MESSAGES')
  // Tool messages name their media in a field of their own, user messages in content parts; other
  // roles contribute nothing.
  const ids = messages.flatMap((message): readonly string[] => {
    if (message.role === 'tool') return message.mediaAssetIds
    if (message.role !== 'user') return []
    return message.content.flatMap((part) => (part.type === 'media' ? [part.assetId] : []))
  })
  demand(
    ids.every((id) => matches(id, ASSET_ID)),
    'ASSET_ID',
  )
  return ids
}

export interface ManifestInput {
  readonly messages: readonly TurnMessage[]
  /** How many of them belong to earlier turns. */
  readonly prefixLength?: number
  /** Of media that the new messages name. */
  readonly references?: readonly MediaReference[]
  /**
   * Those that earlier turns listed. They vouch for ids in the older messages and for an old id
   * that a new message names again.
   */
  readonly priorReferences?: readonly MediaReference[]
  readonly capability?: ProcessMediaCapability
}

/**
 * Returns the references of the media that the messages after `prefixLength` name, each once and
 * in order of first mention. With messages naming a, then b twice, and a prefix of 1, the result
 * is b alone, while a must still be known from `priorReferences`.
 */
export function buildTurnMediaManifest(input: ManifestInput): readonly MediaReference[] {
  const { prefixLength = 0, capability } = input
  const [messages, references, priorReferences] = [
    freeze(input.messages),
    freeze(input.references ?? []),
    freeze(input.priorReferences ?? []),
  ]
  const isPrefix = Number.isSafeInteger(prefixLength) && prefixLength >= 0 && prefixLength <= messages.length
  demand(isPrefix, 'PREFIX')
  const all = unique(messageMediaIds(messages))
  const increment = unique(messageMediaIds(messages.slice(prefixLength)))
  // A conversation without media needs no capability, but references handed in for it are an
  // error.
  if (all.length === 0) return references.length > 0 ? failInput('UNUSED_REFERENCES') : []
  if (!capability) return failInput('NOT_QUALIFIED')

  const known = new Map<string, MediaReference>()
  // The same id may come from both lists as long as the references are identical. An id must not
  // stand for other content later in a run.
  for (const reference of [...priorReferences, ...references].map(cleanMediaReference)) {
    const held = known.get(reference.id)
    demand(!held || same(held, reference), 'ASSET_IDENTITY_CHANGED')
    known.set(reference.id, reference)
  }
  // Older media count here too: the limit on unique assets applies to the whole conversation, not
  // to the increment, and exceeding it gives the same reason as a missing reference.
  const isBound = all.every((id) => known.has(id)) && all.length <= capability.limits.maxUniqueAssetsPerRun
  demand(isBound, 'BINDING_MISSING')
  const fresh = references.map(({ id }) => id)
  // A new reference must belong to a new message and occur once. One that only an older message
  // names is refused, so callers filter before they pass references in.
  const isUsed = fresh.every((id) => increment.includes(id)) && unique(fresh).length === fresh.length
  demand(isUsed, 'UNUSED_REFERENCES')
  const manifest = increment.map((id) => known.get(id)!)
  const isTaken = ({ type, mode }: MediaReference) =>
    capability.modes.some((offered) => offered.type === type && offered.mode === mode)
  return manifest.every(isTaken) ? freeze(manifest) : failInput('MODE_UNAVAILABLE')
}

export type ReadReferences = (input: {
  readonly assetIds: readonly string[]
  readonly appId: string
  readonly taskId: string
  readonly signal: AbortSignal
}) => Promise<readonly MediaReference[]>

export interface MediaTurnInputAdapter {
  readonly processInput: ProcessMediaCapability
  /** Adds the media of the new messages to a turn's raw input; `earlier` are the inputs of the turns before it. */
  readonly prepare: (raw: TurnInput, earlier: readonly TurnInput[], signal: AbortSignal) => Promise<TurnInput>
}

export function createMediaTurnInputAdapter({
  processInput,
  modelTurn,
  readReferences,
}: {
  readonly processInput: unknown
  readonly modelTurn: unknown
  readonly readReferences: ReadReferences
}): MediaTurnInputAdapter {
  const capability = cleanModelTurnMediaCapability(processInput, modelTurn)
  const codec = modelCodec(modelTurn)
  // A codec's cleaner for source input takes precedence where it has one.
  const clean = codec.cleanSourceTurnInput ?? codec.cleanTurnInput
  if (!capability || typeof readReferences !== 'function') return failInput('NOT_QUALIFIED')

  async function prepare(raw: TurnInput, earlier: readonly TurnInput[] = [], signal: AbortSignal): Promise<TurnInput> {
    const body = freeze(raw)
    const { messages } = body.input
    const assetIds = unique(messageMediaIds(messages))
    // Called before the read and again after it, because the signal may be aborted while the
    // references are being fetched.
    const stop = () => demand(!signal.aborted, 'STOPPED')
    stop()
    const isSameTask = earlier.every(
      ({ protocol, appId, taskId, modelId }) =>
        protocol === body.protocol && appId === body.appId && taskId === body.taskId && modelId === body.modelId,
    )
    demand(isSameTask, 'TASK_MISMATCH')
    // Each turn holds the conversation from its start, so the last earlier turn is the whole
    // beginning that this one must repeat. If that had three messages, the first three here must
    // equal them; without earlier turns the prefix is empty and fits.
    const prefix = earlier.at(-1)?.input.messages ?? []
    demand(same(messages.slice(0, prefix.length), prefix), 'PREFIX')
    if (assetIds.length === 0) return clean({ ...body, referenceAssets: [] })

    const { appId, taskId } = body
    // Asks for the media of the older messages as well, so that their present references can be
    // compared with those listed before.
    const found = await readReferences({ assetIds, appId, taskId, signal })
    stop()
    // `assetIds` has no duplicates, so equal length plus a hit for each id also excludes extra and
    // repeated references.
    const covers =
      Array.isArray(found) &&
      found.length === assetIds.length &&
      assetIds.every((id) => found.some((one) => one.id === id))
    demand(covers, 'BINDING_MISSING')
    const priorReferences = earlier.flatMap(({ referenceAssets }) => referenceAssets)
    const held = new Map(priorReferences.map((reference) => [reference.id, reference]))
    const isUnchanged = found.every((one) => !held.has(one.id) || same(held.get(one.id), cleanMediaReference(one)))
    demand(isUnchanged, 'ASSET_IDENTITY_CHANGED')
    // May hold repeats, which does no harm as it serves only as a filter; the manifest removes
    // them itself.
    const increment = messageMediaIds(messages.slice(prefix.length))
    const referenceAssets = buildTurnMediaManifest({
      messages,
      prefixLength: prefix.length,
      references: found.filter(({ id }) => increment.includes(id)),
      priorReferences,
      capability,
    })
    // The protocol is set even when no new medium is listed, since older messages in the input
    // still name some.
    return clean({ ...body, inputMediaProtocol: MEDIA_INPUT_PROTOCOL, referenceAssets })
  }

  return Object.freeze<MediaTurnInputAdapter>({ processInput: capability, prepare })
}

const mediaOf = (admission: TurnAdmission | undefined) => admission?.turnAdmission?.media ?? []

/** The model is shown a medium the same way throughout a task. */
export function assertMediaRepresentationContinuity(
  admission: TurnAdmission,
  { turns }: Pick<HarnessModelSession, 'turns'>,
): true {
  const now = new Map(mediaOf(admission).map((entry) => [entry.id, entry]))
  // Turns that were not dispatched, or not acknowledged, do not bind later ones: what they planned
  // to show is left out of the comparison.
  const shown = Object.values(turns).flatMap((turn) => (turn.dispatched && turn.ack ? mediaOf(turn.admission) : []))
  // A medium that appears on one side alone is no conflict. For one on both sides the entire entry
  // must be equal, not just its id.
  const isSame = shown.every((entry) => !now.has(entry.id) || same(now.get(entry.id), entry))
  return isSame || failInput('REPRESENTATION_CHANGED')
}
