/*
 * Finds the resources in a reply whose layout is not fixed and reduces them to one asset list. A
 * walk through the reply collects an envelope for each field that yields assets. The envelopes
 * must name the same assets in the same order, and the one with the longest JSON is made canonical
 * and returned. A contradiction, within an asset or between envelopes, throws.
 */
import { firstText, asList, asRecord, isRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import {
  agreedValue,
  ambiguousRuntimeResultEnvelopeError,
  canonicalAssetIdentity,
  canonicalRuntimeAsset,
  type RuntimeAsset,
} from './canonical-asset.ts'

// A finished task names its files in many shapes, often twice. They become one list, or the reply is refused.

export interface ResourceEnvelope {
  readonly assets: readonly RuntimeAsset[]
  /** The path of the field, such as "root.data.images". */
  readonly label: string
}

const DEFAULT_TITLE_PREFIX = 'Nimbrel生成结果'
const ASSET_LIST_FIELDS = ['assets', 'outputAssets', 'generatedAssets', 'files', 'images']
const ADDRESS_FIELDS = ['resultUrl', 'downloadUrl', 'outputUrl', 'imageUrl', 'image_url', 'videoUrl', 'audioUrl', 'url']
const ADDRESS_LIST_FIELDS = ['resultUrls', 'outputUrls', 'imageUrls', 'image_urls', 'urls']
const INLINE_FIELDS = ['b64Json', 'b64_json', 'base64', 'dataUrl', 'data_url']

/**
 * Blank or missing fields have no say, so agreement is asked only among the texts that are
 * present.
 */
const agreedText = (values: readonly unknown[]) => agreedValue(values.map(trimmedText).filter(Boolean))
const jsonLength = (value: unknown) => JSON.stringify(value).length

function assetFromString(text: string, title: string): RuntimeAsset | undefined {
  if (/^(?:https?:|data:(?:audio|image|video)\/)/i.test(text)) return { title, url: text }
  // The length keeps ordinary words out: "word" is ignored, while 81 times "A" is taken as inline
  // data.
  return text.length > 80 && !/[^\w+/=\s-]/.test(text) ? { title, b64Json: text } : undefined
}

function assetFromRecord(record: UnknownRecord, defaultTitle: string): RuntimeAsset | undefined {
  const image = asRecord(record.image)
  // image_url is looked up here as well as in ADDRESS_FIELDS because it may be a text or an object
  // that holds a url.
  const nestedUrls = [record.image_url, image, record.file].map((holder) => asRecord(holder).url)
  // flat() opens fields that hold a list, so the addresses inside them are compared too.
  const url = agreedText([...ADDRESS_FIELDS.map((field) => record[field]), ...nestedUrls].flat())
  const b64Json = agreedText([...INLINE_FIELDS.map((field) => record[field]), image.b64_json, image.base64].flat())
  if (url && b64Json) throw ambiguousRuntimeResultEnvelopeError()
  if (!url && !b64Json) return undefined
  return { ...record, ...(url ? { url } : { b64Json }), title: firstText(record.title, record.name, defaultTitle) }
}

const assetFromElement = (element: unknown, title: string) =>
  isRecord(element) ? assetFromRecord(element, title) : assetFromString(trimmedText(element), title)

const assetFromAddress = (element: unknown, title: string) =>
  trimmedText(element) ? { title, url: trimmedText(element) } : undefined

/** An asset named twice keeps its first place and its fuller naming. */
function withoutRepeats(candidates: readonly RuntimeAsset[]): RuntimeAsset[] {
  const byIdentity = new Map<string, RuntimeAsset>()
  for (const candidate of candidates) {
    const identity = canonicalAssetIdentity(candidate)
    const earlier = byIdentity.get(identity)
    // Setting an existing key of a Map keeps its position, so the longer candidate takes the place
    // of the earlier one. At equal length the earlier one stays.
    if (!earlier || jsonLength(candidate) > jsonLength(earlier)) byIdentity.set(identity, candidate)
  }
  return [...byIdentity.values()]
}

function directEnvelopes(record: UnknownRecord, path: string, titlePrefix: string): ResourceEnvelope[] {
  function envelope(
    name: string,
    elements: unknown,
    read: (element: unknown, title: string) => RuntimeAsset | undefined,
  ) {
    const candidates = asList(elements)
      .map((element, index) => read(element, index === 0 ? titlePrefix : `${titlePrefix} ${index + 1}`))
      .filter(isRecord)
    return { assets: withoutRepeats(candidates), label: `${path}.${name}` }
  }
  // The scalar address fields together form one envelope with a single asset and must agree,
  // whereas each list field forms an envelope of its own.
  return [
    ...ASSET_LIST_FIELDS.map((field) => envelope(field, record[field], assetFromElement)),
    envelope('scalar-url', [agreedText(ADDRESS_FIELDS.map((field) => record[field]))], assetFromAddress),
    ...ADDRESS_LIST_FIELDS.map((field) => envelope(field, record[field], assetFromAddress)),
    envelope('data', record.data, assetFromElement),
  ].filter(({ assets }) => assets.length > 0)
}

export function runtimeResourceEnvelopes(reply: unknown, titlePrefix = DEFAULT_TITLE_PREFIX): ResourceEnvelope[] {
  const envelopes: ResourceEnvelope[] = []
  const visited = new Set<object>()
  function visit(record: unknown, path: string): void {
    // The visited set ends the walk when a reply refers back to itself and keeps a shared record
    // from being read twice.
    if (!isRecord(record) || visited.has(record)) return
    visited.add(record)
    envelopes.push(...directEnvelopes(record, path, titlePrefix))
    // These fields must be walked before asyncTask, which is consulted only while no envelope has
    // been found.
    for (const field of ['data', 'result', 'output']) visit(record[field], `${path}.${field}`)
    // The task record may name the same result under a differently signed address.
    if (envelopes.length === 0) visit(record.asyncTask, `${path}.asyncTask`)
  }
  visit(reply, 'root')
  return envelopes
}

/** Empty when the reply names no resource. */
export function runtimePayloadAssets(reply: unknown, titlePrefix?: string): RuntimeAsset[] {
  const namings = runtimeResourceEnvelopes(reply, titlePrefix).map(({ assets }) => assets)
  // Called for its check alone. The identities of an envelope are joined in order, so [A] beside
  // [A, B] is a conflict.
  agreedValue(namings.map((assets) => assets.map(canonicalAssetIdentity).join('\n')))
  // The namings agree by now, so the longest one adds detail, not assets. Without an envelope the
  // default gives an empty list.
  const [fullest = []] = namings.toSorted((a, b) => jsonLength(b) - jsonLength(a))
  return fullest.map(canonicalRuntimeAsset)
}
