/*
 * Turns the page's request into one whose reference assets come from sources checked here. Each
 * asset is first planned: its single source is chosen, its size counted and any file opened, but
 * no file content is read. Once the whole list fits the limits, the plans run in order and yield
 * an address, a data URL or bytes. A disposal store shared by the plans holds open files and
 * capabilities, and is emptied at the end whether the request succeeded or failed.
 */
import { basename } from 'node:path'
import { createDisposalStore, type DisposalStore } from '#shared/kit/disposal.ts'
import {
  describeUploadLimit,
  PUBLIC_UPLOAD_MAX_BYTES,
  REFERENCE_TOO_LARGE,
  RUNTIME_REFERENCE_MATERIALIZE_TOTAL_MAX_BYTES,
  RUNTIME_REFERENCE_MAX_COUNT,
} from '#shared/models/references/reference-limits.ts'
import { isPlainObject } from '#shared/kit/records.ts'
import { asList, asText, choiceOr, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { openStableOwnedFile } from '#main/platform/files/owned-files.ts'
import { assertOrdinaryOwnedFile } from '#main/platform/files/owned-paths.ts'
import type { StorageGrantContext } from '../types.ts'
import type { SourceCapabilities } from './source-capabilities.ts'

/**
 * 64 MiB (64 × 1024 × 1024). It caps one asset even where the caller passes a larger
 * maxReferenceBytes.
 */
export const RUNTIME_MATERIALIZE_MAX_BYTES = 67_108_864

/** The page's other fields, and exactly one source: `url` (with `cloudUrl`), `dataUrl`, or bytes read here. */
export interface SanitizedReference extends UnknownRecord {
  readonly url?: string
  readonly cloudUrl?: string
  readonly dataUrl?: string
  readonly __mainOwnedBytes?: Buffer
}

export interface OwnedRequest extends UnknownRecord {
  readonly projectFolderPath: string
  readonly referenceAssets: readonly SanitizedReference[]
}

/** Nothing is read or used up until every asset of the request has its plan. */
interface ReferencePlan {
  readonly countedBytes: number
  readonly source: () => SanitizedReference
}

export interface ReferenceLimits {
  /** For bytes that stay on this machine; otherwise each kind has the limit of an upload. */
  readonly maxReferenceBytes?: number
}

interface Planning extends ReferenceLimits {
  readonly sources: SourceCapabilities
  readonly context: StorageGrantContext
  readonly held: DisposalStore
}

const ADDRESS_FIELDS = ['path', 'thumbnailPath', 'url', 'cloudUrl']
const SOURCE_FIELDS = [...ADDRESS_FIELDS, 'dataUrl', 'b64Json', 'sourceCapabilityId', '__mainOwnedBytes']

const isPublic = (address: string) => /^https?:\/\//i.test(address)

function isEmbedded(address: string): boolean {
  // The header needs a media type and the base64 marker; other parameters may stand between them.
  // The rest is tested for its alphabet only, so a misplaced "=" passes here and is left to the
  // size calculation.
  const head = /^data:[^;,]+(?:;[^,]*)?;base64,/i.exec(address)?.[0]
  return head !== undefined && !/[^A-Za-z0-9+/=\s]/.test(address.slice(head.length))
}

/** Answers the decoded size without decoding. */
export function assertBoundedDataUrl(dataUrl: string, maxBytes: number): number {
  // Four characters carry three bytes, less the padding: "AAAA" gives 3, "AA==" gives 3 - 2 = 1. A
  // bare "==" gives floor(1.5) - 2 = -1, which is why negative sizes are refused below. Whitespace
  // is removed first because it carries no data.
  const encoded = dataUrl.slice(dataUrl.indexOf(',') + 1).replace(/\s/g, '')
  const padding = encoded.endsWith('==') ? 2 : encoded.endsWith('=') ? 1 : 0
  const size = Math.floor((encoded.length * 3) / 4) - padding
  if (size < 0 || size > maxBytes) throw new Error('内嵌参考素材超过允许大小。')
  return size
}

const kindOf = (asset: UnknownRecord) =>
  choiceOr(asText(asset.type).toLowerCase(), ['image', 'video', 'audio'], 'image')

const byteLimitOf = ({ maxReferenceBytes }: ReferenceLimits, asset: UnknownRecord) =>
  Math.min(maxReferenceBytes ?? PUBLIC_UPLOAD_MAX_BYTES[kindOf(asset)], RUNTIME_MATERIALIZE_MAX_BYTES)

function ownedBytes(asset: UnknownRecord, bytes: Buffer, path: string): SanitizedReference {
  // The size is that of the bytes really read, and replaces a sizeBytes sent by the page. The
  // page's filename is kept as a label; it plays no part in finding the file.
  return { __mainOwnedBytes: bytes, filename: asText(asset.filename) || basename(path), sizeBytes: bytes.length }
}

function planCapability(planning: Planning, asset: UnknownRecord, id: string): ReferencePlan {
  const { sources, context, held } = planning
  const maxBytes = sources.sizeOf(context, id, 'runtime-reference')
  // Registered after sizeOf has accepted the id for this grant, so a request can't discard another
  // grant's capability, and before the size check, so an oversized file is closed as well. After a
  // successful use the discard finds nothing to do.
  held.add(() => sources.discard(id))
  if (maxBytes > byteLimitOf(planning, asset)) throw new Error('受控文件超过允许大小。')
  function source(): SanitizedReference {
    const { bytes, canonicalPath } = sources.consumeSourceCapability(context, id, 'runtime-reference', { maxBytes })
    return ownedBytes(asset, bytes, canonicalPath)
  }
  return { countedBytes: maxBytes, source }
}

function planOwnedFile(planning: Planning, asset: UnknownRecord, paths: readonly string[]): ReferencePlan {
  const { context, held } = planning
  const maxBytes = byteLimitOf(planning, asset)
  // Every local path must pass the ownership check, although only the first is opened. A good path
  // with a thumbnailPath outside the root is refused.
  const [proof] = paths.map((path) => assertOrdinaryOwnedFile(context.rootPath, path))
  if (proof!.stat.size > maxBytes)
    throw Object.assign(new Error(describeUploadLimit(kindOf(asset))), { code: REFERENCE_TOO_LARGE })
  const file = openStableOwnedFile(context.rootPath, paths[0]!, { maxBytes })
  held.add(file.close)
  // The bytes are read when the plan runs, so that must happen before the store closes the file.
  return { countedBytes: Number(file.size), source: () => ownedBytes(asset, file.readBytes(), file.canonicalPath) }
}

function planReference(planning: Planning, asset: UnknownRecord): ReferencePlan {
  const texts = (fields: readonly string[]) => fields.map((field) => trimmedText(asset[field])).filter(Boolean)
  // Field order is precedence: a public cloudUrl wins over url, and the thumbnail is the last
  // resort.
  const url = texts(['cloudUrl', 'url', 'path', 'thumbnailPath']).find(isPublic)
  const dataUrl = texts(['dataUrl', 'b64Json', 'path', 'url']).find(isEmbedded)
  // Whatever is neither public nor embedded counts as a local path, a malformed data URL in an
  // address field included. Unusable text in dataUrl or b64Json isn't collected here and gives no
  // source.
  const localPaths = texts(ADDRESS_FIELDS).filter((value) => !isPublic(value) && !isEmbedded(value))
  const capabilityId = asText(asset.sourceCapabilityId)

  if (localPaths.some((path) => /^(?:file|blob):/i.test(path))) throw new Error('本地参考素材必须使用主进程素材能力。')
  // Counts kinds of source, not fields. Two web addresses are one kind and pass; a local path
  // beside a cloudUrl makes two and is refused.
  if ([url, dataUrl, capabilityId, localPaths[0]].filter(Boolean).length > 1) {
    throw new Error('参考素材同时包含多种来源。')
  }
  // Counts as zero because nothing is downloaded here.
  if (url) return { countedBytes: 0, source: () => (asset.cloudUrl ? { url, cloudUrl: url } : { url }) }
  if (dataUrl)
    return { countedBytes: assertBoundedDataUrl(dataUrl, byteLimitOf(planning, asset)), source: () => ({ dataUrl }) }
  if (capabilityId) return planCapability(planning, asset, capabilityId)
  if (localPaths.length > 0) return planOwnedFile(planning, asset, localPaths)
  throw new Error('参考素材缺少主进程可验证来源。')
}

function otherFields(asset: UnknownRecord): UnknownRecord {
  return Object.fromEntries(Object.entries(asset).filter(([field]) => !SOURCE_FIELDS.includes(field)))
}

/** `context` is the request's grant, resolved in this turn. A capability is spent by the attempt, even a failed one. */
export function sanitizeRuntimeRequest(
  sources: SourceCapabilities,
  context: StorageGrantContext,
  request: UnknownRecord,
  limits: ReferenceLimits = {},
): OwnedRequest {
  // A malformed entry becomes an empty asset and is refused for having no source, instead of
  // vanishing from the list unnoticed.
  const assets = asList(request.referenceAssets).map((asset) => (isPlainObject(asset) ? asset : {}))
  if (assets.length > RUNTIME_REFERENCE_MAX_COUNT) {
    throw new Error(`单次生成最多允许 ${RUNTIME_REFERENCE_MAX_COUNT} 个参考素材。`)
  }
  const held = createDisposalStore()
  try {
    let total = 0
    const plans = assets.map((asset) => {
      const { countedBytes, source } = planReference({ ...limits, sources, context, held }, asset)
      total += countedBytes
      // Checked while planning, so a list that is too large in sum fails before any file's content
      // is read.
      if (total > RUNTIME_REFERENCE_MATERIALIZE_TOTAL_MAX_BYTES)
        throw new Error('单次生成参考素材累计大小超过安全上限。')
      return { asset, source }
    })
    // The source is spread last, so its fields win over the page's fields of the same name.
    const referenceAssets = plans.map(({ asset, source }) => ({ ...otherFields(asset), ...source() }))
    return { ...request, projectFolderPath: context.rootPath, referenceAssets }
  } finally {
    held.dispose()
  }
}
