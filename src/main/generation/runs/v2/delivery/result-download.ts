import { fail, utc } from '#shared/models/protocols/run-v2/core.ts'
import {
  type GenerationRunStatus,
  type ResultAsset,
  type ResultOutput,
  type StableAsset,
  stableAsset,
} from '#shared/models/protocols/run-v2/replies.ts'
import { createQueue } from '#shared/kit/waiting.ts'
import { guard } from '#main/platform/http/guarded-request.ts'
import { assertProfileDeliverable } from '#main/generation/records/run-v2/delivery-limits.ts'
import type { PreparedRequest } from '#main/generation/records/run-v2/request.ts'
import { cleanResult } from '#main/generation/records/run-v2/result.ts'
import { type Observer, readWithRetry, type Wait, waitOnTimer } from '../run/read-retry.ts'

const MAX_DOWNLOAD_WINDOW_MS = 3_600_000

export interface ReaderOptions {
  readonly apiOrigin: string
  /** An absolute folder for the temporary file. */
  readonly cacheDirectory: string
  readonly signal?: AbortSignal
  readonly allowLoopback?: boolean
  readonly now?: () => number
}

export interface DecodedAsset {
  readonly buffer: Uint8Array
  readonly mimeType: string
  readonly sizeBytes: number
  readonly contentSha256: string
}

/** Each fetches one asset, proves its bytes and decodes it completely. Methods, so that each may name its own kind. */
export interface AssetReaders {
  downloadImageAsset(asset: Omit<ResultAsset, 'kind'>, options: ReaderOptions): Promise<DecodedAsset>
  downloadMediaAsset(asset: ResultAsset, options: ReaderOptions): Promise<DecodedAsset>
}

export interface DownloadOptions extends ReaderOptions {
  readonly readers: AssetReaders
  /** Throws when the owner may no longer deliver. */
  readonly assertDelivery: () => unknown
  readonly waitForRetry?: Wait
  readonly onObservation?: Observer
  readonly resultValidation?: unknown
}

export type DownloadedOutput = ResultOutput<StableAsset> & { readonly decoded?: DecodedAsset }

const decodeTurns = createQueue()

/**
 * The hidden decoders have no queue and refuse a job while they are busy, so results that arrive together take turns.
 * A stop ends the wait for the turn at once; a read that has begun is left to end by the signal itself.
 */
export async function inDecodeTurn<Value>(signal: AbortSignal | undefined, read: () => Promise<Value>): Promise<Value> {
  let reading: Promise<Value> | undefined
  const turn = decodeTurns(async () => (signal?.aborted ? fail('HTTP_ABORTED') : (reading = read())))
  if (!signal) return turn
  turn.catch(() => {})
  return guard(signal, () => turn).catch(() => reading ?? fail('HTTP_ABORTED'))
}

function readAsset(asset: ResultAsset, options: DownloadOptions): Promise<DecodedAsset> {
  const { readers, apiOrigin, cacheDirectory, signal, allowLoopback, now } = options
  const terms = { apiOrigin, cacheDirectory, signal, allowLoopback, now }
  const read = () =>
    asset.kind === 'image' ? readers.downloadImageAsset(asset, terms) : readers.downloadMediaAsset(asset, terms)
  const needsDecoder = asset.kind !== 'image' || asset.mimeType === 'image/webp'
  return needsDecoder ? inDecodeTurn(signal, read) : read()
}

/** One output after another, in the result's order. Nothing yielded carries a signed address. */
export async function* downloadResultOutputs(
  reply: unknown,
  status: GenerationRunStatus,
  request: PreparedRequest,
  options: DownloadOptions,
): AsyncGenerator<DownloadedOutput> {
  const { now = Date.now, signal, assertDelivery, waitForRetry = waitOnTimer, onObservation } = options
  const prepared = assertProfileDeliverable(request)
  const { state, outputs, expiresAt } = cleanResult(reply, status, prepared, { ...options, now: now() })
  if (state !== 'succeeded' || typeof assertDelivery !== 'function') fail('DELIVERY_OWNER')
  const timeLeft = () => utc(expiresAt) - now()

  async function assertWanted(): Promise<void> {
    await assertDelivery()
    if (signal?.aborted) fail('HTTP_ABORTED')
  }

  async function assertFetchable(): Promise<void> {
    await assertWanted()
    if (timeLeft() <= 0) fail('RESULT_EXPIRED')
  }

  for (const [assetIndex, output] of outputs.entries()) {
    const { role, index, asset } = output
    await assertFetchable()
    if (!asset) {
      yield { ...output }
      continue
    }
    const decoded = await readWithRetry({
      operation: 'download',
      read: () => assertWanted().then(() => readAsset(asset, options)),
      wait: waitForRetry,
      signal,
      deadline: performance.now() + Math.min(MAX_DOWNLOAD_WINDOW_MS, Math.max(0, timeLeft())),
      observer: (event) =>
        onObservation?.(Object.freeze({ ...event, assetIndex, assetCount: outputs.length, mimeFamily: asset.kind })),
    })
    await assertFetchable()
    yield { role, index, asset: stableAsset(asset), decoded }
  }
}
