/*
 * Reduces the various names under which a reply states an asset's facts to one canonical set. The
 * collectors gather the values found under the alternative names, and agreedValue refuses the
 * asset as soon as two of them differ. The resulting facts serve both to compare two assets as
 * text and to complete a copy of an asset.
 */
import { sha256 } from '#primitives'
import { asRecord, trimmedText, unique, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { cloudFailure } from '#main/account/cloud/failures.ts'
import { lowerText } from '../runtime-request.ts'

// A reply may name each fact about an asset in several ways. They must all agree.

export type RuntimeAsset = UnknownRecord

/**
 * Applied before the comparison, so a type of 'cover' and a kind of 'image' agree. A name not
 * listed stays as it is.
 */
const KIND_ALIASES = new Map([
  ['song', 'audio'],
  ['cover', 'image'],
  ['picture', 'image'],
  ['thumbnail', 'image'],
])

export function ambiguousRuntimeResultEnvelopeError(): Error {
  return cloudFailure('CLIENT_AMBIGUOUS_RESULT_ENVELOPE', '生成结果包含互相冲突的资源归属，已拒绝安装。请重新生成。')
}

/** The one value that all name; nothing when there is none. */
export function agreedValue<Value>(values: readonly Value[]): Value | undefined {
  if (unique(values).length > 1) throw ambiguousRuntimeResultEnvelopeError()
  return values[0]
}

const ownValues = (record: UnknownRecord, keys: readonly string[]) =>
  keys.filter((key) => Object.hasOwn(record, key)).map((key) => record[key])

function numbersOf(record: unknown, ...keys: string[]): number[] {
  // A present key must hold a number: undefined, objects and text such as 'wide' are refused,
  // while '640' agrees with 640 and null is read as 0.
  const numbers = ownValues(asRecord(record), keys).map((value) =>
    typeof value === 'object' && value !== null ? NaN : Number(value),
  )
  if (!numbers.every(Number.isFinite)) throw ambiguousRuntimeResultEnvelopeError()
  return numbers
}

function normalizedMediaKind({ type, kind, mimeType }: RuntimeAsset): string | undefined {
  const named = [type, kind]
    .map(lowerText)
    .filter(Boolean)
    .map((name) => KIND_ALIASES.get(name) ?? name)
  // The MIME type is asked only when neither type nor kind is given: 'video/mp4' then yields
  // 'video', and 'application/pdf' yields nothing.
  return agreedValue(named) ?? /^(audio|image|video)\//.exec(lowerText(mimeType))?.[1]
}

function normalizedTaskIdentity(asset: RuntimeAsset): string | undefined {
  const taskIds = ownValues(asset, ['parentTaskId', 'parent_task_id', 'asyncTaskId', 'async_task_id']).map(trimmedText)
  // A task id that is present but blank is refused, not treated as absent.
  if (taskIds.includes('')) throw ambiguousRuntimeResultEnvelopeError()
  return agreedValue(taskIds)
}

function canonicalFacts(asset: RuntimeAsset) {
  const seconds = numbersOf(asset, 'duration', 'durationSeconds', 'duration_seconds')
  // A width on the asset and one in its dimensions count as two namings of the same fact and must
  // match.
  const side = (name: string) => agreedValue([...numbersOf(asset, name), ...numbersOf(asset.dimensions, name)])
  const taskId = normalizedTaskIdentity(asset)
  // Facts that no name supplies are left out, so they neither enter the identity nor overwrite a
  // field of the copy.
  return withoutAbsent({
    candidateIndex: agreedValue(numbersOf(asset, 'candidateIndex', 'candidate_index')),
    // Rounded, since 1.001 × 1000 is not quite 1001 in floating point.
    durationMs: agreedValue([
      ...numbersOf(asset, 'durationMs', 'duration_ms'),
      ...seconds.map((value) => Number((value * 1000).toFixed(6))),
    ]),
    height: side('height'),
    width: side('width'),
    type: normalizedMediaKind(asset),
    asyncTaskId: taskId,
    parentTaskId: taskId,
  })
}

/** A text that is equal exactly for two namings of the same asset. Every candidate has an address or inline data. */
export function canonicalAssetIdentity(asset: RuntimeAsset): string {
  const url = trimmedText(asset.url)
  // The facts are built in a fixed key order, so equal facts give equal text. Inline data counts
  // only without an address, and as a digest, which keeps the text short.
  return JSON.stringify([url ? `url:${url}` : `b64:${sha256(trimmedText(asset.b64Json))}`, canonicalFacts(asset)])
}

/**
 * The canonical facts come last and win: a type of 'song' becomes 'audio'. Alternative names such
 * as duration_ms stay on the copy, and the asset passed in is not changed.
 */
export const canonicalRuntimeAsset = (asset: RuntimeAsset): RuntimeAsset => ({ ...asset, ...canonicalFacts(asset) })
