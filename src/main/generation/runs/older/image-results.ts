/*
 * Checks the result of an image run, either live from the service or read back from storage, and
 * converts the first form into the second. Both kinds pass through checkResult and, for a
 * succeeded run, checkAsset. The presence of live options switches on the rules about time,
 * readiness and the signed address, and selects more specific failure codes. The status must
 * already have been checked, since the result is measured against it.
 */
import { fail, type ImageCore } from '#shared/models/protocols/image-run/core.ts'
import { cleanStatus, type ImageRunStatus } from '#shared/models/protocols/image-run/status.ts'
import { assetKeys, type StableAsset, stableAsset } from '#shared/models/protocols/run-v2/replies.ts'
import { terminal } from '#shared/models/protocols/value-rules.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { signedAssetUrl } from '#main/media/decoding/signed-asset-url.ts'
import type { LiveOptions } from './run-client.ts'

const RESULT_KEYS = ['ok', 'protocol', 'taskId', 'state', 'resultDigest', 'assets', 'expiresAt'] as const
const MIME_TYPES = ['image/png', 'image/jpeg', 'image/webp']

export type StoredImageAsset = StableAsset & {
  readonly width: number
  readonly height: number
  readonly expiresAt: string
}

export interface ImageRunResult<Asset = StoredImageAsset & { readonly url: string }> extends Pick<
  ImageRunStatus,
  'ok' | 'protocol' | 'taskId' | 'state' | 'resultDigest'
> {
  readonly assets: readonly Asset[]
  readonly expiresAt: string
}

/** Without the address, for durable records. */
export type StableImageRunResult = ImageRunResult<StoredImageAsset>

/**
 * The address and the expiry do not enter the digest, so it stays the same for the live and the
 * stored form of one result.
 */
function resultDigest({ digest }: ImageCore, taskId: string, assets: readonly StableAsset[]): string {
  return digest('result', { taskId, assets: assets.map(stableAsset) })
}

function checkAsset(core: ImageCore, result: StableImageRunResult, live?: LiveOptions): void {
  // The url key belongs to the live form only, so the list of expected keys depends on live.
  const asset: UnknownRecord = core.exact(result.assets[0], [
    ...assetKeys('image'),
    'expiresAt',
    ...(live ? ['url'] : []),
  ])
  const assetId = core.id(asset.id)
  core.sha(asset.sha256)
  for (const measure of [asset.sizeBytes, asset.width, asset.height]) core.integer(measure, 1)
  const isImage = asset.kind === 'image' && isOneOf(asset.mimeType, MIME_TYPES)
  // The asset repeats the expiry of the whole result, and the two must agree.
  if (!isImage || asset.expiresAt !== result.expiresAt) fail(live ? 'ASSET' : 'RESULT')
  // Ties the address to this asset's id and to the API origin, so an address for another asset is
  // refused.
  if (live) signedAssetUrl(asset.url, assetId, live.apiOrigin, live)
  // Comes after the field checks. A width changed from 1 to 2 is still a valid measure and is
  // caught only here.
  if (result.resultDigest !== resultDigest(core, result.taskId, result.assets)) fail(live ? 'DIGEST' : 'RESULT')
}

function checkResult(core: ImageCore, value: unknown, status: ImageRunStatus, live?: LiveOptions): unknown {
  const result = core.exact(core.clone(value), RESULT_KEYS) as StableImageRunResult
  // For a stored result the clock is minus infinity, so the expiry test below cannot fail on age.
  // Live, a result that expires at 50,000 is already refused when now is 50,000.
  const now = live ? core.integer(live.now) : -Infinity
  const { taskId, state, expiresAt, assets } = result
  const isOfStatus = taskId === status.taskId && state === status.state && expiresAt === status.resultExpiresAt
  if (result.ok !== true || result.protocol !== core.PROTOCOL || !isOfStatus || !terminal(state)) fail('RESULT')
  if (core.utc(expiresAt) <= now || !Array.isArray(assets) || result.resultDigest !== status.resultDigest)
    fail('RESULT')
  // A run that ended without success must carry no assets and a null digest; anything else
  // contradicts its state.
  if (state !== 'succeeded') return assets.length === 0 && result.resultDigest === null ? result : fail('RESULT')
  // Exactly one image is allowed. Readiness is asked for only live, because a stored result must
  // stay valid after the service has stopped offering it.
  if ((live && !status.resultReady) || assets.length !== 1) fail('RESULT')
  checkAsset(core, result, live)
  return result
}

export function createImageResultContract(contract: ImageCore) {
  return Object.freeze({
    cleanStatus: cleanStatus.bind(undefined, contract),
    resultDigest: resultDigest.bind(undefined, contract),
    signedAssetUrl,
    cleanResult: (value: unknown, status: ImageRunStatus, options: LiveOptions) =>
      checkResult(contract, value, status, options) as ImageRunResult,
    cleanStableResult: (value: unknown, status: ImageRunStatus) =>
      checkResult(contract, value, status) as StableImageRunResult,
    // Removes the address from each asset, which gives the shape that cleanStableResult expects.
    stableResult: (result: ImageRunResult): StableImageRunResult =>
      contract.clone({ ...result, assets: result.assets.map(({ url: _url, ...asset }) => asset) }),
  })
}
