/*
 * Checks a generated file against its asset record and, when both agree, returns a frozen record
 * with the hash, the size and a new receipt id. Images may lie in the artifact folder or in
 * staging, and their failures tell which part of the identity was wrong. Other media must lie
 * directly in staging, and their mismatches share one code. Both paths check the declared fields
 * before they read, since a read can bring up to 1 GiB into memory, and draw the receipt id last,
 * so a rejected file uses none.
 */
import { isAbsolute, join, relative } from 'node:path'
import { sha256 } from '#primitives'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import type { GeneratedAsset } from '#shared/generation/requests/answers.ts'
import { HEX64_PATTERN, matches, orNull } from '#shared/kit/records.ts'
import { isOneOf, isRecord, trimmedText } from '#shared/kit/values.ts'
import { openStableOwnedFile, readAndClose } from '#main/platform/files/owned-files.ts'
import { isInside, isSingleName } from '#main/platform/files/paths.ts'
import { ARTIFACT_FOLDERS } from '#main/storage/projects/layout.ts'
import { assertMediaOrigin } from '../../records/results/asset-origin.ts'
import { ARTIFACTS_PREFIX, stagingFolderPath } from '#main/storage/grants/work/staging-paths.ts'
import { cleanMimeType, normalizeGeneratedMediaBuffer } from '#main/media/types/generated-media-validation.ts'
import { pick, plainCopy } from '../../records/results/plain-data.ts'
import { allowedAssetKinds, isMediaResult } from '../../records/results/result-policy.ts'
import { identityFailure, operationalFailure } from './runtime-failure.ts'
import type { GenerationResultBinding, MaterializedAssetRecord } from '../../records/results/types.ts'

// Proves that a file is what its asset record says. Blocking: these run in the file worker.

export const MAX_GENERATED_FILE_BYTES = 1_073_741_824

export interface AssetToVerify {
  readonly asset: GeneratedAsset
  readonly binding: GenerationResultBinding
  readonly rootPath: string
  readonly taskId: string
  /**
   * Supplies the receipt id. A blank one counts as a failed allocation and ends the verification.
   */
  readonly createId: () => string
}

/**
 * Zero fails too, so an empty file cannot pass as a result.
 */
const isFileSize = (value: unknown) => Number.isSafeInteger(value) && (value as number) >= 1

function readGeneratedFile({ rootPath, asset }: AssetToVerify): Buffer {
  return readAndClose(openStableOwnedFile(rootPath, asset.path, { maxBytes: MAX_GENERATED_FILE_BYTES }))
}

function recordOf(
  { asset, binding, taskId }: AssetToVerify,
  proof: Pick<MaterializedAssetRecord, 'contentSha256' | 'sizeBytes' | 'materializedAssetReceiptId'>,
): MaterializedAssetRecord {
  // Just these five members of the binding enter the record. The asset is copied before the
  // freeze, so the caller's object stays changeable.
  const run = pick(binding, ['generationAttemptId', 'inputSignature', 'nodeId', 'nodeType', 'workflowScopeKey'])
  return deepFreeze({ asset: plainCopy(asset), mediaType: asset.type as MediaKind, taskId, ...run, ...proof })
}

function exactTaskId({ asset, taskId }: AssetToVerify): void {
  // One of the two ids may be missing but not both, and each one given has to match. For task
  // "t1", a parent "t1" without an async id passes, while a parent "t1" with an async id "t2"
  // fails.
  const named = [asset.parentTaskId, asset.asyncTaskId].map(trimmedText).filter(Boolean)
  if (named.length === 0 || named.some((id) => id !== taskId)) {
    throw identityFailure('generated image belongs to another task.', 'task')
  }
}

function assertImageArtifactPath({ asset, rootPath }: AssetToVerify): void {
  const folders = [join(rootPath, ARTIFACTS_PREFIX, ARTIFACT_FOLDERS.image), stagingFolderPath(rootPath)]
  if (!folders.some((folder) => isInside(folder, asset.path))) {
    throw identityFailure('generated image lies outside the owned folders.', 'assets')
  }
}

/**
 * A file that cannot be read is an operational failure and not an identity failure: nothing has
 * been learnt about whose it is. The message of the original error is kept.
 */
function readImage(subject: AssetToVerify): Buffer {
  try {
    return readGeneratedFile(subject)
  } catch (error) {
    throw operationalFailure(errorMessage(error), 'ASSET_MATERIALIZATION_FAILED')
  }
}

export function exactGeneratedImageRecord(subject: AssetToVerify): MaterializedAssetRecord {
  const { asset, binding, createId } = subject
  // The attempt is compared before anything else, so an image of another run is reported as that
  // and not as incomplete.
  if (!isRecord(asset) || trimmedText(asset.generationAttemptId) !== binding.generationAttemptId) {
    throw identityFailure('generated image belongs to another attempt.', 'attempt')
  }
  // The declared hash is lowered before the test and the comparison, so one written in capitals
  // still matches. The lowered form is also what the record keeps.
  const contentSha256 = trimmedText(asset.contentSha256).toLowerCase()
  const isNamed = asset.type === 'image' && [asset.id, asset.path].every(trimmedText)
  if (!isNamed || !HEX64_PATTERN.test(contentSha256) || !isFileSize(asset.sizeBytes)) {
    throw identityFailure('generated image identity is incomplete.', 'assets')
  }
  exactTaskId(subject)
  assertImageArtifactPath(subject)
  const bytes = readImage(subject)
  // The length is compared first because it costs nothing. The hash is computed only when the
  // lengths agree.
  if (bytes.length !== asset.sizeBytes || sha256(bytes) !== contentSha256) {
    throw identityFailure('generated image bytes differ from their declared identity.', 'assets')
  }
  const materializedAssetReceiptId = trimmedText(createId())
  if (!materializedAssetReceiptId) {
    throw operationalFailure('materialized receipt allocation failed.', 'ASSET_MATERIALIZATION_FAILED')
  }
  const proof = { contentSha256, sizeBytes: bytes.length, materializedAssetReceiptId }
  return recordOf({ ...subject, asset: { ...asset, contentSha256 } }, proof)
}

/**
 * Stricter than the image checks: attempt and task ids must match without trimming, and
 * parentTaskId is required. A missing asyncTaskId counts as the run's own task.
 */
function isStagedMediaOfRun({ asset, binding, rootPath, taskId }: AssetToVerify): boolean {
  const isOfRun =
    isMediaResult(binding) &&
    isRecord(asset) &&
    isOneOf(asset.type, allowedAssetKinds(binding)) &&
    trimmedText(asset.id) !== '' &&
    isAbsolute(trimmedText(asset.path)) &&
    matches(asset.contentSha256, HEX64_PATTERN) &&
    isFileSize(asset.sizeBytes) &&
    asset.generationAttemptId === binding.generationAttemptId &&
    asset.parentTaskId === taskId &&
    (asset.asyncTaskId ?? taskId) === taskId
  // The origin check is run for its throw, which orNull turns into null. The strict comparison
  // lets a check that returns undefined pass.
  if (!isOfRun || orNull(() => assertMediaOrigin(asset)) === null) return false
  // The file must be a direct child of the staging folder. A path such as "sub/a.mp4" is more than
  // one name, and a file elsewhere gives a path that climbs out. The name must also be the one the
  // asset states.
  const name = relative(stagingFolderPath(rootPath), asset.path)
  return isSingleName(name) && name === asset.stagingFileName
}

export function exactGeneratedMediaRecord(subject: AssetToVerify): MaterializedAssetRecord {
  const code = 'GENERATED_MEDIA_IDENTITY_INVALID'
  // The code serves as the message and as a code member, beside the errorCode that each identity
  // failure carries.
  const invalid = () => Object.assign(identityFailure(code, 'assets'), { code })
  if (!isStagedMediaOfRun(subject)) throw invalid()
  // The verified file is the result; an address that expires is no substitute for it.
  const { url: _url, cloudUrl: _cloudUrl, ...asset } = subject.asset
  // A failed read is not converted here as it is for images: the caller gets the error as it was
  // thrown.
  const bytes = readGeneratedFile(subject)
  const contentSha256 = sha256(bytes)
  if (bytes.length !== asset.sizeBytes || contentSha256 !== asset.contentSha256) throw invalid()
  // The type is worked out from the bytes and held against the declared one after cleaning, so a
  // file of another format is turned away although its hash is right.
  const detected = orNull(() => normalizeGeneratedMediaBuffer(bytes, asset.mimeType, asset.type))
  if (detected?.mimeType !== cleanMimeType(asset.mimeType)) throw invalid()
  const materializedAssetReceiptId = trimmedText(subject.createId())
  if (!materializedAssetReceiptId) throw invalid()
  return recordOf({ ...subject, asset }, { contentSha256, sizeBytes: bytes.length, materializedAssetReceiptId })
}
