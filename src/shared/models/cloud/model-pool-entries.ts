/*
 * Rebuilds stored lists of sources and pool items from unknown input, so that later code can rely
 * on the type of each field. Entries that are not records are dropped; the rest get an id from a
 * giver that knows the whole list, and then pass through a normalizer that puts defaults in place
 * of unfit values. The caller hands in one time for generated ids and missing dates. The audio
 * check at the end expects items that have already been normalized.
 */
import {
  asList,
  asRecord,
  asText,
  choiceOr,
  finiteOr,
  isOneOf,
  isRecord,
  trimmedText,
  unique,
  type UnknownRecord,
} from '#shared/kit/values.ts'
import { normalizeCloudModelBinding, type CloudModelBinding } from './model-binding.ts'
import {
  IMAGE_SIZE_PRESETS,
  MODEL_ACCESS_TYPES,
  MODEL_CAPABILITIES,
  MODEL_PROTOCOLS,
  MODEL_PROVIDERS,
  type ImageSizePreset,
  type ModelAccessSource,
  type ModelCapability,
  type ModelPoolItem,
} from './model-pool-types.ts'

export const textEntries = (value: unknown): string[] => asList(value).filter((entry) => typeof entry === 'string')

export function normalizeImageSizePresets(value: unknown): ImageSizePreset[] {
  // Putting 'auto' in front keeps the list from being empty, and unique removes a stored second
  // one: ['4k', 'auto', '9k'] comes down to auto and 4k.
  return unique(['auto', ...asList(value).filter((preset) => isOneOf(preset, IMAGE_SIZE_PRESETS))])
}

/** API keys are stored by id, so two entries that lack one must never be given the same. */
function createIdGiver(entries: readonly UnknownRecord[], now: number) {
  // The ids are collected before the first one is given, so a generated id cannot clash with one
  // stored further down the list.
  const taken = new Set(entries.map((entry) => entry.id))
  return (entry: UnknownRecord, prefix: string): string => {
    // A stored id is kept as it is, since sources, defaults and routes refer to it.
    if (typeof entry.id === 'string' && entry.id !== '') return entry.id
    let id = `${prefix}-${now}`
    // With now at 1000, three image entries without an id become image-1000, image-1000-2 and
    // image-1000-3.
    for (let count = 2; taken.has(id); count += 1) id = `${prefix}-${now}-${count}`
    taken.add(id)
    return id
  }
}

export function normalizeModelAccessSources(value: unknown, now: number): ModelAccessSource[] {
  const entries = asList(value).filter(isRecord)
  const idOf = createIdGiver(entries, now)
  return entries.map((entry) => normalizeModelAccessSource(entry, idOf(entry, 'source'), now))
}

export function normalizeModelPoolItems(value: unknown, now: number): ModelPoolItem[] {
  const entries = asList(value).filter(isRecord)
  const idOf = createIdGiver(entries, now)
  // An item of unknown capability is dropped rather than given a default one, which would offer it
  // for the wrong kind of work.
  return entries.flatMap((entry) =>
    isOneOf(entry.capability, MODEL_CAPABILITIES)
      ? [normalizeModelPoolItem(entry, idOf(entry, entry.capability), entry.capability, now)]
      : [],
  )
}

function normalizeModelAccessSource(entry: UnknownRecord, id: string, now: number): ModelAccessSource {
  // This is settled first because the provider's fallback depends on it.
  const accessType = choiceOr(entry.accessType, MODEL_ACCESS_TYPES, 'compatible')
  return {
    id,
    title: asText(entry.title),
    note: asText(entry.note),
    accessType,
    provider: choiceOr(entry.provider, MODEL_PROVIDERS, accessType === 'compatible' ? 'openai-compatible' : 'custom'),
    protocol: choiceOr(entry.protocol, MODEL_PROTOCOLS, 'openai'),
    baseUrl: asText(entry.baseUrl),
    apiKey: asText(entry.apiKey),
    availableModels: textEntries(entry.availableModels),
    createdAt: finiteOr(entry.createdAt, now),
    updatedAt: finiteOr(entry.updatedAt, now),
  }
}

function normalizeModelPoolItem(
  entry: UnknownRecord,
  id: string,
  capability: ModelCapability,
  now: number,
): ModelPoolItem {
  const cloud = bindingFor(capability, entry.cloud)
  const { imageSizePresets } = asRecord(entry.capabilities)
  // An item without a sourceId gets one made from its own id, so the pool can later build a source
  // under that name. Size presets are kept for image items alone.
  return {
    id,
    capability,
    sourceId: asText(entry.sourceId) || `source-${id}`,
    title: asText(entry.title),
    note: asText(entry.note),
    accessType: choiceOr(entry.accessType, MODEL_ACCESS_TYPES, 'compatible'),
    provider: choiceOr(entry.provider, MODEL_PROVIDERS, 'openai-compatible'),
    protocol: choiceOr(entry.protocol, MODEL_PROTOCOLS, 'openai'),
    model: asText(entry.model),
    baseUrl: asText(entry.baseUrl),
    apiKey: asText(entry.apiKey),
    availableModels: textEntries(entry.availableModels),
    capabilities: capability === 'image' ? { imageSizePresets: normalizeImageSizePresets(imageSizePresets) } : {},
    ...(cloud && { cloud }),
    createdAt: finiteOr(entry.createdAt, now),
    updatedAt: finiteOr(entry.updatedAt, now),
  }
}

/** Only an assistant model has a stream and a context size, and without them there is no budget. */
function bindingFor(capability: ModelCapability, value: unknown): CloudModelBinding | undefined {
  if (capability === 'assistant') return normalizeCloudModelBinding(value)
  return normalizeCloudModelBinding({ ...asRecord(value), processStream: undefined, contextTokens: undefined })
}

function anyWholeToken(names: readonly string[]): RegExp {
  // The lookarounds demand that no lower-case letter or digit touches the name: 'suno' is found in
  // 'suno-v4' but not in 'sunor'. Just the dot is escaped, so the names may hold no other special
  // sign of a regular expression.
  return new RegExp(`(?<![a-z0-9])(?:${names.join('|').replaceAll('.', '\\.')})(?![a-z0-9])`)
}

const RETIRED_CLOUD_AUDIO = anyWholeToken(['speech-02-turbo', 'speech-2.6-hd', 'suno-music'])
const RETIRED_OWN_AUDIO = anyWholeToken([
  'minimax',
  'hailuo',
  'suno',
  'speech-02',
  'speech-2.6',
  'speech-2.8',
  'm2.7',
  'm27',
])

export function isRetiredAudioPoolItem(item: ModelPoolItem): boolean {
  if (item.capability !== 'audio') return false
  const names = [item.id, item.model, item.title, item.note, item.cloud?.modelId, item.cloud?.provider]
  // The patterns know lower case only, hence the conversion. The space between the parts prevents
  // a name from arising across the border of two fields.
  const fingerprint = names.map(trimmedText).filter(Boolean).join(' ').toLowerCase()
  // Cloud items are held against exact versions, other items against whole families:
  // 'speech-02-hd' stays in the cloud but is retired on a relay. Title and note count as well, so
  // a family name in the note is enough.
  return (item.accessType === 'cloud' ? RETIRED_CLOUD_AUDIO : RETIRED_OWN_AUDIO).test(fingerprint)
}
