/*
 * Writes, reads and checks the canonical text that ties a generated file to its asset, task, app
 * and account at the service. A delivered output becomes such a text, and a media asset is later
 * accepted only if the decoded text describes the same file and task. Writing and reading both go
 * through clean, so the same rules hold in each direction.
 */
import type { MediaAsset, MediaKind } from '#shared/canvas/types.ts'
import { KINDS } from '#shared/models/cloud/model-preferences.ts'
import { canonical, clone, exact, fail, id, parse, sha, utc } from '#shared/models/protocols/run-v2/core.ts'
import { literal, oneOf, safeInteger } from '#shared/kit/records.ts'
import { FILE_FACT_KEYS, isMimeTypeOf, type MediaFileFacts } from '#main/media/inputs/media-metadata.ts'

export const SCHEMA = 'runtime-generation-media-origin-v1'

const MAX_TEXT_BYTES = 2048

/** Names the service's asset that a generated file came from, so that using it as a reference needs no upload. */
export interface MediaOrigin extends MediaFileFacts {
  readonly schema: typeof SCHEMA
  readonly accountDigest: string
  readonly appId: string
  readonly taskId: string
  readonly assetId: string
  readonly kind: MediaKind
  readonly expiresAt: string
}

/**
 * The measures are optional here, but clean still demands those that apply to the kind.
 */
export interface DeliveredOutput extends Pick<MediaOrigin, 'accountDigest' | 'appId' | 'taskId'> {
  readonly resultExpiresAt: string
  readonly asset: Pick<MediaOrigin, 'sha256' | 'kind' | 'mimeType' | 'sizeBytes' | 'expiresAt'> &
    Partial<Pick<MediaOrigin, 'width' | 'height' | 'durationMs'>> & { readonly id: string }
}

const OWNER_KEYS = ['accountDigest', 'appId', 'taskId', 'assetId'] as const

const invalid = () => fail('MEDIA_ORIGIN')

/**
 * A measure that does not apply must be null, not zero or left out; one that applies must be a
 * whole number of at least 1.
 */
function checkMeasure(value: unknown, applies: boolean): void {
  if (applies) safeInteger(value, { min: 1 }, invalid)
  else literal(value, null, invalid)
}

/**
 * The kind decides the measures: an image has width and height, audio has only a duration, and any
 * other kind needs all three. The text fields are checked before the cast at the end, which itself
 * checks nothing.
 */
export function clean(value: unknown): MediaOrigin {
  const origin = exact(clone(value), ['schema', ...OWNER_KEYS, 'kind', ...FILE_FACT_KEYS, 'expiresAt'])
  literal(origin.schema, SCHEMA, invalid)
  for (const digest of [origin.accountDigest, origin.sha256]) sha(digest)
  for (const identity of [origin.appId, origin.taskId, origin.assetId]) id(identity)
  const kind = oneOf(origin.kind, KINDS, invalid)
  if (!isMimeTypeOf(kind, origin.mimeType)) invalid()
  checkMeasure(origin.sizeBytes, true)
  checkMeasure(origin.width, kind !== 'audio')
  checkMeasure(origin.height, kind !== 'audio')
  checkMeasure(origin.durationMs, kind !== 'image')
  utc(origin.expiresAt)
  return origin as MediaOrigin
}

/** An origin is accepted only in its canonical text. */
export function decode(text: unknown): MediaOrigin {
  if (typeof text !== 'string') return invalid()
  const origin = clean(parse(text, MAX_TEXT_BYTES))
  // Writing the origin again and comparing refuses a text with the same content in another form,
  // such as one with extra spaces.
  return canonical(origin) === text ? origin : invalid()
}

/**
 * The origin expires with whichever ends first, the asset or the result: an asset valid until
 * 12:00 in a result valid until 10:00 gives 10:00. A measure that applies but is missing from the
 * asset makes clean refuse the output.
 */
export function fromOutput({ accountDigest, appId, taskId, resultExpiresAt, asset }: DeliveredOutput): string {
  const { kind, sha256, mimeType, sizeBytes } = asset
  return canonical(
    clean({
      schema: SCHEMA,
      accountDigest,
      appId,
      taskId,
      assetId: asset.id,
      sha256,
      kind,
      mimeType,
      sizeBytes,
      width: kind === 'audio' ? null : asset.width,
      height: kind === 'audio' ? null : asset.height,
      durationMs: kind === 'image' ? null : asset.durationMs,
      expiresAt: new Date(Math.min(utc(asset.expiresAt), utc(resultExpiresAt))).toISOString(),
    }),
  )
}

export function assertAsset(
  text: unknown,
  asset: Partial<MediaAsset>,
  expected: Partial<Pick<MediaOrigin, 'accountDigest' | 'appId'>> = {},
): MediaOrigin {
  const origin = decode(text)
  // An owner field that the caller leaves out is compared with itself and so passes. Callers that
  // care about the account or the app must state them.
  const { accountDigest = origin.accountDigest, appId = origin.appId } = expected
  // Measures that do not apply to the kind are not compared, so an audio asset may carry any width
  // or height.
  const isSameFile =
    asset.contentSha256 === origin.sha256 &&
    asset.type === origin.kind &&
    asset.mimeType === origin.mimeType &&
    asset.sizeBytes === origin.sizeBytes &&
    (origin.kind === 'audio' || (asset.width === origin.width && asset.height === origin.height)) &&
    (origin.kind === 'image' || asset.durationMs === origin.durationMs)
  // The parent task is required, while asyncTaskId counts only when it is set; if it is, it must
  // name the same task.
  const isSameTask = asset.parentTaskId === origin.taskId && (asset.asyncTaskId ?? origin.taskId) === origin.taskId
  const isSameOwner = accountDigest === origin.accountDigest && appId === origin.appId
  return isSameFile && isSameTask && isSameOwner ? origin : invalid()
}
