/*
 * Checks that the assets handed to a node are the files that the service reported for the run, in
 * the same order. assertMaterializedMedia compares them one by one, using isRecorded for the
 * contents and assetId for the names, and a single mismatch fails the lot.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import type { GeneratedAsset, NodeExecutionSuccess } from '#shared/generation/requests/answers.ts'
import { fail } from '#shared/models/protocols/run-v1/core.ts'
import type { StoredMediaAsset } from '#main/generation/runs/older/media-results.ts'
import type { MainGenerationPlan } from '../plan.ts'
import type { MediaTransportState } from './run.ts'

/**
 * The mere presence of one of these keys disqualifies an asset, even when its value is undefined.
 */
const ADDRESSES = ['url', 'cloudUrl', 'thumbnailPath'] as const

/** A file's place among the results is part of its name. */
export function assetId(
  { executionIdentity }: Pick<MainGenerationPlan, 'executionIdentity'>,
  { id }: { readonly id: string },
  ordinal: number,
): string {
  const attempt = executionIdentity.generationAttemptId
  // Attempt and ordinal go into the digest, so one file listed at places 0 and 1 gets two
  // different ids.
  return `media-${digest('main-generation-asset-v1', { attempt, assetId: id, ordinal })}`
}

function isRecorded(asset: GeneratedAsset, recorded: StoredMediaAsset): boolean {
  const { kind, sha256, sizeBytes, mimeType, durationMs, width, height } = recorded
  // Width and height are compared for videos alone; the other fields must match for each kind.
  return (
    asset.type === kind &&
    asset.contentSha256 === sha256 &&
    asset.sizeBytes === sizeBytes &&
    asset.mimeType === mimeType &&
    asset.durationMs === durationMs &&
    (kind !== 'video' || (asset.width === width && asset.height === height)) &&
    ADDRESSES.every((key) => !Object.hasOwn(asset, key))
  )
}

/** What the node is given must be exactly the files that the service reported. */
export function assertMaterializedMedia(
  plan: MainGenerationPlan,
  { taskId, assets = [] }: Pick<NodeExecutionSuccess, 'taskId' | 'assets'>,
  { ack, result, downloadClaims }: MediaTransportState,
): void {
  const { generationAttemptId } = plan.executionIdentity
  // A result counts only after the task was acknowledged and a download was claimed.
  const isOfTask = ack !== null && taskId === ack.taskId && downloadClaims > 0
  // The order matters. Without a result the lengths differ, even if assets fell back to an empty
  // list, so the loop below is reached only with a result of equal length.
  const isExact =
    isOfTask &&
    assets.length === result?.assets.length &&
    assets.every((asset, ordinal) => {
      // Equal lengths guarantee an entry at this place.
      const recorded = result.assets[ordinal]!
      return (
        isRecorded(asset, recorded) &&
        asset.id === assetId(plan, recorded, ordinal) &&
        asset.parentTaskId === taskId &&
        asset.asyncTaskId === taskId &&
        asset.generationAttemptId === generationAttemptId
      )
    })
  if (!isExact) fail('RESULT_MATERIALIZATION')
}
