/*
 * Derives the id and cloud origin of each generated asset, and proves that a kept result matches
 * the one recorded in the submission state. The check starts with the result as a whole, then
 * pairs kept assets with recorded outputs by position, so the order of both lists matters.
 * Expected values are computed again from the state instead of being read from the kept copy. A
 * mismatch throws, and success returns nothing.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import type { GeneratedAsset } from '#shared/generation/requests/answers.ts'
import { fail } from '#shared/models/protocols/run-v2/core.ts'
import type { ResultOutput, StableAsset, StableResult, StoredAsset } from '#shared/models/protocols/run-v2/replies.ts'
import { assertAsset, fromOutput } from '../references/media-origin.ts'
import { type PreparedRequest, profileOf } from './request.ts'
import type { SubmissionState } from './submission-state.ts'
import * as textOutput from './text-output.ts'
import { fields } from './image-semantics.ts'

// What a delivered output is called on the canvas, and the proof that what an owner keeps is the recorded result.

export interface DeliveryBinding {
  readonly kind: MediaKind
  readonly generationAttemptId: string
  readonly nodeTitle: string
  readonly modelTitle: string
  /** With it, every asset names the cloud asset that it came from, and needs no upload as a reference. */
  readonly accountDigest?: string
}

export interface KeptResult {
  readonly taskId: string
  readonly assets: readonly GeneratedAsset[]
  readonly output?: string
}

/**
 * The checks need only the attempt id, so a caller can verify a kept result without knowing its
 * titles.
 */
type Attempt = Pick<DeliveryBinding, 'generationAttemptId'>
type MediaOutput<Asset> = Extract<ResultOutput<Asset>, { asset: Asset }>

const differs = () => fail('RESULT_MATERIALIZATION')

/** Equal bytes under two outputs are still two assets. */
export function assetId(
  { generationAttemptId: attempt }: Attempt,
  { role, index, asset }: MediaOutput<StableAsset>,
  ordinal: number,
): string {
  // The ordinal is part of the digest, so one asset id delivered at positions 0 and 1 yields two
  // media ids. Equal inputs give the same id again, which lets the check recompute it.
  return `media-${digest('main-generation-asset-v2', { attempt, role, index, assetId: asset.id, ordinal })}`
}

export function originOf(
  accountDigest: string,
  { body }: PreparedRequest,
  result: StableResult,
  asset: StoredAsset,
): string {
  return fromOutput({
    accountDigest,
    appId: body.appId,
    taskId: result.taskId,
    resultExpiresAt: result.expiresAt,
    asset,
  })
}

function assertKeptAsset(
  binding: Attempt,
  kept: GeneratedAsset | undefined,
  ordinal: number,
  result: StableResult,
  state: SubmissionState,
): void {
  const { prepared, accountDigest } = state
  const { taskId, outputKind: kind } = result
  const output = result.outputs[ordinal]
  // An output without an asset cannot back a kept asset, so it fails here before any field is
  // read.
  if (!kept || !output?.asset) return differs()
  const { asset } = output
  const { semanticGroupId, semanticRole, candidateIndex } = fields(
    { ...binding, kind },
    taskId,
    profileOf(prepared),
    output,
  )
  // Keys set to undefined are checks too: a kept asset that has a url, cloudUrl or thumbnailPath
  // is refused. Width and height are left out for audio, so they are not compared there.
  const expected: Partial<GeneratedAsset> = {
    id: assetId(binding, output, ordinal),
    type: asset.kind,
    contentSha256: asset.sha256,
    sizeBytes: asset.sizeBytes,
    mimeType: asset.mimeType,
    durationMs: asset.durationMs,
    parentTaskId: taskId,
    asyncTaskId: taskId,
    generationAttemptId: binding.generationAttemptId,
    ...(asset.kind !== 'audio' && { width: asset.width, height: asset.height }),
    url: undefined,
    cloudUrl: undefined,
    thumbnailPath: undefined,
    semanticGroupId,
    semanticRole,
    candidateIndex,
  }
  if (Object.entries(expected).some(([key, value]) => kept[key as keyof GeneratedAsset] !== value)) differs()

  const origin = kept.cloudMediaOriginJson
  // The origin is optional, but one that is present must equal the recomputed string exactly.
  if (origin === undefined) return
  if (origin !== originOf(accountDigest, prepared, result, asset)) fail('MEDIA_ORIGIN')
  assertAsset(origin, kept, { accountDigest, appId: prepared.body.appId })
}

export function assertMaterialized(binding: Attempt, kept: KeptResult, state: SubmissionState): void {
  const { result, downloadClaims, ack, prepared } = state
  // With no acknowledgement the right side is undefined, which no task id equals, so the result is
  // refused.
  if (!result || downloadClaims === 0 || kept.taskId !== ack?.taskId) return differs()
  const isText = result.outputKind === 'text'
  // Text keeps no assets. For other kinds the equal lengths mean that no recorded output is left
  // over when the loop below pairs them.
  if (!Array.isArray(kept.assets) || kept.assets.length !== (isText ? 0 : result.outputs.length)) differs()
  if (isText && kept.output !== textOutput.read(result, prepared)) differs()
  kept.assets.forEach((asset, ordinal) => assertKeptAsset(binding, asset, ordinal, result, state))
}
