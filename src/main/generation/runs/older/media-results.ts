/*
 * Checks the result of an audio or video run against both its status and the request that ordered
 * it, and strips the addresses for storage. Live and stored results share checkResult; live
 * options add the expiry, the readiness and the signed address of each asset. Whether the assets
 * are what was ordered is judged from the prepared request, which is therefore validated again
 * first. The digest is recomputed last, over assets whose fields have already been checked.
 */
import { clone, digest, exact, fail, id, integer, PROTOCOL, sha, utc } from '#shared/models/protocols/run-v1/core.ts'
import { ackFields } from '#shared/models/protocols/run-v1/replies.ts'
import { assertPrepared, inputProfile, type MediaRunPrepared } from '#shared/models/protocols/run-v1/request.ts'
import type { MediaRunStatus } from '#shared/models/protocols/run-v1/status.ts'
import { assetKeys, type StableAsset, stableAsset } from '#shared/models/protocols/run-v2/replies.ts'
import { terminal } from '#shared/models/protocols/value-rules.ts'
import { orNull } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { signedAssetUrl } from '#main/media/decoding/signed-asset-url.ts'
import type { LiveOptions } from './run-client.ts'

const RESULT_KEYS = ['ok', 'protocol', 'taskId', 'mediaKind', 'state', 'resultDigest', 'assets', 'expiresAt'] as const

export type StoredMediaAsset = StableAsset & { readonly expiresAt: string }

export interface MediaRunResult<Asset = StoredMediaAsset & { readonly url: string }> extends Pick<
  MediaRunStatus,
  'ok' | 'protocol' | 'taskId' | 'mediaKind' | 'state' | 'resultDigest'
> {
  readonly assets: readonly Asset[]
  readonly expiresAt: string
}

/** Without addresses, for durable records. */
export type StableMediaRunResult = MediaRunResult<StoredMediaAsset>

/**
 * Includes the media kind, unlike the digest of an image result.
 */
export function resultDigest(taskId: string, mediaKind: string, assets: readonly StableAsset[]): string {
  return digest('result', { taskId, mediaKind, assets: assets.map(stableAsset) })
}

/**
 * Returns false when a valid value differs from the order, but integer raises its own failure when
 * a value is no proper number. The caller turns only the false into ASSET.
 */
function isAsOrdered(asset: UnknownRecord, { body, selection }: MediaRunPrepared): boolean {
  if (body.mediaKind === 'audio') {
    integer(asset.sampleRateHz, 1)
    integer(asset.channels, 1)
    // Every format other than mp3 is expected as WAV.
    return asset.mimeType === (body.input.format === 'mp3' ? 'audio/mpeg' : 'audio/wav')
  }
  // The ratio is compared by cross-multiplying whole numbers, which avoids the rounding of a
  // division. For 16:9, 1920 × 9 and 1080 × 16 both give 17280; a width of 1921 gives 17289 and is
  // refused. BigInt keeps the products exact at any size.
  const [width, height] = [BigInt(integer(asset.width, 1)), BigInt(integer(asset.height, 1))]
  const [across = 0n, down = 0n] = body.input.aspectRatio.split(':').map(BigInt)
  const profile = inputProfile(selection.capability, body)
  // Without a tolerance in the profile the length must match exactly. With 200, an order of 5
  // seconds accepts 4800 to 5200 milliseconds.
  const tolerance = 'durationToleranceMs' in profile ? profile.durationToleranceMs : 0
  return (
    asset.mimeType === 'video/mp4' &&
    width * down === height * across &&
    Math.abs(integer(asset.durationMs) - body.input.durationSeconds * 1000) <= tolerance &&
    asset.hasAudio === body.input.audioEnabled
  )
}

function checkAssets(
  { assets, expiresAt }: StableMediaRunResult,
  prepared: MediaRunPrepared,
  live?: LiveOptions,
): void {
  const { mediaKind } = prepared.body
  // Ids must be unique within one result, so the same asset cannot fill two places of the ordered
  // count.
  const seen = new Set<string>()
  for (const value of assets) {
    // Stored assets are checked against a list without url, live ones against a list with it.
    const asset: UnknownRecord = exact(value, [...assetKeys(mediaKind), 'expiresAt', ...(live ? ['url'] : [])])
    const assetId = id(asset.id)
    sha(asset.sha256)
    integer(asset.sizeBytes, 1, prepared.selection.capability.limits.maxAssetBytes)
    // Applies to audio as well, whose length is not compared with the order.
    integer(asset.durationMs, 1)
    if (seen.has(assetId) || asset.kind !== mediaKind || asset.expiresAt !== expiresAt) fail('ASSET')
    seen.add(assetId)
    if (!isAsOrdered(asset, prepared)) fail('ASSET')
    // A refusal of the address is reported as ASSET_URL, whatever its cause. The stored form has
    // no address to check.
    if (live && !orNull(() => signedAssetUrl(asset.url, assetId, live.apiOrigin, live))) fail('ASSET_URL')
  }
}

function checkResult(value: unknown, status: MediaRunStatus, request: MediaRunPrepared, live?: LiveOptions): unknown {
  const copy = clone(value)
  const prepared = assertPrepared(request)
  const { outputCount } = inputProfile(prepared.selection.capability, prepared.body)
  // Called for its checks on the status alone; the return value is not used.
  ackFields({ ...status }, prepared)
  const result = exact(copy, RESULT_KEYS) as StableMediaRunResult
  const { taskId, mediaKind, state, assets } = result
  const isOfStatus =
    taskId === status.taskId &&
    mediaKind === status.mediaKind &&
    state === status.state &&
    result.expiresAt === status.resultExpiresAt
  if (result.ok !== true || result.protocol !== PROTOCOL || !isOfStatus || !terminal(state) || !Array.isArray(assets))
    fail('RESULT')
  const expiry = utc(result.expiresAt)
  // A result is already expired at the very moment of its expiry. This has its own code, so a late
  // result can be told from a malformed one.
  if (live && integer(live.now) >= expiry) fail('RESULT_EXPIRED')
  if (state !== 'succeeded') {
    // An unsuccessful run must have no assets, and both the result and the status must hold a null
    // digest.
    return assets.length === 0 && result.resultDigest === null && status.resultDigest === null ? result : fail('RESULT')
  }
  const countFits = assets.length >= outputCount.min && assets.length <= outputCount.max
  // Together with the recomputed digest below, this ties the assets to the status: the status
  // names the digest, and the digest covers the assets.
  if ((live && !status.resultReady) || result.resultDigest !== status.resultDigest || !countFits) fail('RESULT')
  checkAssets(result, prepared, live)
  return result.resultDigest === resultDigest(taskId, mediaKind, result.assets) ? result : fail('DIGEST')
}

export const cleanResult = (value: unknown, status: MediaRunStatus, prepared: MediaRunPrepared, options: LiveOptions) =>
  checkResult(value, status, prepared, options) as MediaRunResult

export const cleanStableResult = (value: unknown, status: MediaRunStatus, prepared: MediaRunPrepared) =>
  checkResult(value, status, prepared) as StableMediaRunResult

/**
 * The address must go, because cleanStableResult does not list url among the keys of a stored
 * asset.
 */
export function stableResult(result: MediaRunResult): StableMediaRunResult {
  return clone({ ...result, assets: result.assets.map(({ url: _url, ...asset }) => asset) })
}
