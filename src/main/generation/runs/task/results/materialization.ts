/*
 * Turns the assets named by a finished task's reply into stored files and the records that
 * describe them. The reply is reduced to one asset list and checked against the expected task;
 * then each asset in turn is fetched or decoded, validated, cropped if needed and written. One
 * installation object carries the signal, staging, codec and request through these steps. When an
 * asset fails, the staged files of those before it are discarded. Grid marks and the shared task
 * id are added only after the whole list is installed.
 */
import { sha256 } from '#primitives'
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { isMidjourneyGridImageItem } from '#shared/models/midjourney/image-semantics.ts'
import type { GeneratedAsset } from '#shared/generation/requests/answers.ts'
import { asRecord, asText, firstText, isOneOf, trimmedText, unique, withoutAbsent } from '#shared/kit/values.ts'
import { cloudFailure } from '#main/account/cloud/failures.ts'
import { readInTurns } from '#main/platform/files/large-bytes.ts'
import { readImageSize } from '#main/media/decoding/images/image-header.ts'
import { extensionFromMimeType } from '#main/media/types/file-extension.ts'
import { isMediaResult } from '#main/generation/records/results/result-policy.ts'
import { discardStagedImage, stageGeneratedImage } from '#main/generation/delivery/staging/staged-files.ts'
import { writeGeneratedArtifact } from '#main/storage/projects/artifacts/artifact-writes.ts'
import {
  decodeBase64Payload,
  FALLBACK_MIME_TYPES,
  inferMimeTypeFromUrl,
  preferredMimeType,
  type MediaBytes,
} from '#main/media/types/mime-types.ts'
import type { ImageCodec } from '../references/image-compaction.ts'
import {
  firstWebAddress,
  nodeOf,
  settingsOf,
  type Cancellable,
  type RunHooks,
  type RuntimeItem,
  type RuntimeRequest,
} from '../runtime-request.ts'
import { isApimartRuntimeTaskId, runtimeCloudAsyncTaskId } from '../tasks/task-answers.ts'
import type { RuntimeAsset } from './canonical-asset.ts'
import { markMidjourneyGridAssets } from './grid-marks.ts'
import { normalizeGeneratedImageAspect, type AspectCorrection } from './image-aspect.ts'
import { runtimePayloadAssets } from './result-envelopes.ts'
import { wholeMedia, withResultFailure } from './whole-media.ts'

// The assets that a finished task names become files of the user's project.

export interface MaterializeOptions extends Pick<RunHooks, 'signal' | 'staging'> {
  readonly expectedTaskId?: string
  readonly markMidjourneyGridAssets?: boolean
}

const STAGING_HERE = { stageGeneratedImage, discardStagedImage }

interface Installation extends Pick<RunHooks, 'signal'> {
  readonly staging: NonNullable<RunHooks['staging']> | typeof STAGING_HERE
  readonly images: ImageCodec
  readonly item: RuntimeItem
  readonly request: RuntimeRequest
  /** Such a run promises verified local files, so nothing may be skipped or left in the cloud. */
  readonly isMediaRun: boolean
}

type AssetContent = Omit<GeneratedAsset, 'id' | 'type' | 'title'>

/**
 * Equal ids count once and blank ones are dropped, so an asset that names no task gives an empty
 * list.
 */
const taskIdsOf = ({ parentTaskId, asyncTaskId }: RuntimeAsset) =>
  unique([parentTaskId, asyncTaskId].map(trimmedText).filter(Boolean))
/**
 * Ids of the excluded kind are passed over, so an asset that names nothing else contributes no
 * task id.
 */
const cloudTaskIdOf = (asset: RuntimeAsset) => taskIdsOf(asset).find((taskId) => !isApimartRuntimeTaskId(taskId))

export function assertRuntimeAssetTaskIdentity(assets: readonly RuntimeAsset[], expectedTaskId: string): void {
  // The asset's ids and the expected one must collapse to at most one value: "other" against
  // "task" makes two and fails, while an asset that names no task passes. With an empty expected
  // id the asset need only agree with itself.
  if (assets.every((asset) => unique([...taskIdsOf(asset), expectedTaskId].filter(Boolean)).length <= 1)) return
  throw cloudFailure('CLIENT_TASK_IDENTITY_MISMATCH', '生成资源的任务身份与当前任务不匹配，已拒绝安装。')
}

function assertNotStopped(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw codedError('CLIENT_REQUEST_CANCELLED')
}

/** Nothing for an asset with neither an address nor inline data. The download carries no credentials. */
export async function readCloudAsset(
  asset: RuntimeAsset,
  fallbackMimeType: string,
  { signal }: Cancellable = {},
): Promise<MediaBytes | undefined> {
  const url = trimmedText(asset.url)
  const inline = trimmedText(asset.b64Json)
  // An address wins over inline data; without one the data is decoded and no request is made.
  if (!url) return inline ? decodeBase64Payload(inline, preferredMimeType(asset.mimeType, fallbackMimeType)) : undefined
  const response = await fetch(url, { signal })
  if (!response.ok) {
    // An unread body can keep its connection occupied, so it is cancelled before the error is
    // thrown.
    await response.body?.cancel()
    throw new Error(`Nimbrel产物下载失败：HTTP ${response.status}`)
  }
  const mimeType = preferredMimeType(
    response.headers.get('content-type'),
    asset.mimeType,
    inferMimeTypeFromUrl(url),
    fallbackMimeType,
  )
  return { bytes: await readInTurns(response.body ?? []), mimeType }
}

async function writeFile(installation: Installation, type: MediaKind, { bytes, mimeType }: MediaBytes) {
  const { item, request, isMediaRun, staging } = installation
  const extension = extensionFromMimeType(mimeType, type)
  const isPictureRun = nodeOf(request).kind === 'image' || request.generationKind === 'midjourney-image'
  // Media runs stage every kind of file, other runs only the pictures of an image node or a
  // Midjourney request. The rest is written directly as an artifact, whose record has no
  // stagingFileName and is therefore left alone by the clean-up in installAll.
  if (isMediaRun || (type === 'image' && isPictureRun)) {
    const { stagingPath: path, ...staged } = await staging.stageGeneratedImage(request, bytes, extension)
    return { path, ...staged }
  }
  const artifact = { kind: type, bytes, mimeType, modelName: item.model, extension }
  const path = writeGeneratedArtifact({ projectFolderPath: asText(request.projectFolderPath) }, artifact)
  return { path, contentSha256: sha256(bytes) }
}

/** Fetching the result again helps as soon as the user has made room for it. */
function notSaved(failure: unknown): never {
  const isDiskFull = isOneOf(errorCode(failure), ['ENOSPC', 'EDQUOT'])
  throw withResultFailure(failure, isDiskFull ? 'LOCAL_GENERATION_DISK_FULL' : 'LOCAL_GENERATION_SAVE_FAILED')
}

async function installBytes(installation: Installation, type: MediaKind, received: MediaBytes): Promise<AssetContent> {
  const { images, item, request } = installation
  // Validation has to come before the crop, because the aspect step hands an unreadable picture
  // back without an error and would let a damaged file through.
  const valid = await wholeMedia(images, received, type, `Nimbrel${CONTENT_KIND_LABELS[type]}产物`)
  // A picture that comes with another kind of run, such as a cover, is never cropped.
  const output: AspectCorrection =
    item.capability === 'image' && type === 'image'
      ? await normalizeGeneratedImageAspect(images, valid, settingsOf(request))
      : { ...valid, corrected: false }
  // Type and byte count describe the bytes that were written, after any crop. When the aspect step
  // reported no size for a picture, readImageSize is asked for it.
  return {
    ...(await writeFile(installation, type, output).catch(notSaved)),
    generationAttemptId: trimmedText(asRecord(request.executionIdentity).generationAttemptId) || undefined,
    mimeType: output.mimeType,
    sizeBytes: output.bytes.length,
    aspectRatioCorrected: output.corrected || undefined,
    ...(type === 'image' && (output.size ?? readImageSize(output.bytes, ['image/png']))),
  }
}

/** Nothing for an asset that is skipped. */
async function installAsset(
  installation: Installation,
  asset: RuntimeAsset,
  type: MediaKind,
): Promise<AssetContent | undefined> {
  const { signal, isMediaRun } = installation
  const url = trimmedText(asset.url) || undefined
  let received: MediaBytes | undefined
  assertNotStopped(signal)
  try {
    received = await readCloudAsset(asset, FALLBACK_MIME_TYPES[type], { signal })
  } catch (failure) {
    // A cancelled run keeps its own error, and so does inline data that cannot be decoded: without
    // an address there is nothing to fall back on.
    if (signal?.aborted || !url) throw failure
    if (type === 'image' || isMediaRun) throw withResultFailure(failure, 'LOCAL_GENERATION_DOWNLOAD_FAILED')
    // Other kinds may stay remote outside a media run. The address then serves as the path, and
    // cloudUrl marks the record as remote for the id that installInto builds.
    return { path: url, cloudUrl: url, url, mimeType: firstText(asset.mimeType, FALLBACK_MIME_TYPES[type]) }
  }
  // A stop that arrived during the download is caught here, before anything is written.
  assertNotStopped(signal)
  // A picture that came inline must not enter the canvas a second time, as an address of several megabytes.
  if (received) return { ...(await installBytes(installation, type, received)), url: firstWebAddress(url) || undefined }
  // From here on the asset had neither an address nor data. That is an error for a picture or a
  // media run, while other kinds are skipped.
  if (type === 'image') throw new Error('生成图片未能下载为可验证的本地文件，已保留上一张图片。请重试。')
  if (isMediaRun) throw new Error('生成素材未能保存为可验证的本地文件，请接回本次结果。')
  return undefined
}

async function installInto(
  records: GeneratedAsset[],
  installation: Installation,
  assets: readonly RuntimeAsset[],
): Promise<void> {
  const { item } = installation
  for (const asset of assets) {
    // The asset's own type wins if it is a media kind, then the item's capability; failing both,
    // the asset is treated as an image.
    const type = [asset.type, item.capability].find(isMediaKind) ?? 'image'
    const content = await installAsset(installation, asset, type)
    if (!content) continue
    // Several records can be made within one millisecond, so the growing record count keeps their
    // ids apart.
    const id = `asset-cloud-${content.cloudUrl ? 'remote-' : ''}${type}-${Date.now()}-${records.length}`
    // The first title carries no number and the second ends in 2. Skipped assets use up no number.
    const ordinal = records.length > 0 ? ` ${records.length + 1}` : ''
    const title = firstText(
      asset.title,
      `${firstText(item.title, item.model, 'Nimbrel')} 生成${CONTENT_KIND_LABELS[type]}${ordinal}`,
    )
    const taskId = cloudTaskIdOf(asset)
    // Absent task fields have to be left out, not set to undefined, or they would override the
    // shared id that materializeCloudAssets spreads in first.
    records.push(withoutAbsent({ id, type, title, ...content, parentTaskId: taskId, asyncTaskId: taskId }))
  }
}

/** All or nothing: the next attempt fetches the whole result again, and must not find the disk fuller. */
async function installAll(installation: Installation, assets: readonly RuntimeAsset[]): Promise<GeneratedAsset[]> {
  const { staging, request } = installation
  // installInto fills this list as it goes, so the catch block can still see what was installed
  // before the failure.
  const records: GeneratedAsset[] = []
  try {
    await installInto(records, installation, assets)
    return records
  } catch (failure) {
    for (const { stagingFileName, sizeBytes } of records) {
      // The async wrapper turns a synchronous throw into a rejection as well, so a failed discard
      // neither stops the remaining ones nor hides the original failure.
      const discard = async () => stagingFileName && staging.discardStagedImage(request, stagingFileName, sizeBytes!)
      await discard().catch(() => {})
    }
    throw failure
  }
}

export async function materializeCloudAssets(
  images: ImageCodec,
  reply: unknown,
  item: RuntimeItem,
  request: RuntimeRequest,
  options: MaterializeOptions = {},
): Promise<GeneratedAsset[]> {
  const isMediaRun = isMediaResult(asRecord(request.generationCommitBinding))
  const assets = runtimePayloadAssets(reply)
  const expectedTaskId = trimmedText(options.expectedTaskId)
  // This check comes before the first download or write, so a result of another task leaves no
  // file behind.
  assertRuntimeAssetTaskIdentity(assets, expectedTaskId)
  const { signal, staging = STAGING_HERE } = options
  const installed = await installAll({ signal, staging, images, item, request, isMediaRun }, assets)
  const isGrid = options.markMidjourneyGridAssets || isMidjourneyGridImageItem(item)
  const records = isGrid ? markMidjourneyGridAssets(installed) : installed
  // The first non-empty id wins: those of the assets in order, then the expected one, then, for a
  // grid alone, the one found in the reply.
  const taskId = firstText(...assets.map(cloudTaskIdOf), expectedTaskId, isGrid && runtimeCloudAsyncTaskId(reply))
  // The record is spread last, so its own task ids survive. Outside a media run only pictures
  // receive the shared id.
  return records.map((record) =>
    taskId && (isMediaRun || record.type === 'image')
      ? { parentTaskId: taskId, asyncTaskId: taskId, ...record }
      : record,
  )
}
